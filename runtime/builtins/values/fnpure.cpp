#include "h/kxpure.h"

#include <algorithm>

bool kx_is_pure_builtin(KX_BUILTIN_FUNCTION function) {
    static constexpr KX_BUILTIN_FUNCTION PURE[] = {
        fnAbs,       fnArcCos,       fnArcSin,    fnArcTan,    fnAsc,        fnByte,         fnCeiling,
        fnChar,      fnCos,          fnDate,      fnDateTime,  fnDay,        fnDayName,      fnDayNumber,
        fnDaysAfter, fnDec,          fnDouble,    fnExp,       fnFact,       fnFill,         fnFillW,
        fnHour,      fnInt,          fnIntHigh,   fnIntLow,    fnInteger,    fnLastPos,      fnLastPosW,
        fnLeft,      fnLeftTrim,     fnLeftTrimW, fnLeftW,     fnLen,        fnLenW,         fnLog,
        fnLogTen,    fnLong,         fnLong2,     fnLonglong,  fnLonglong2,  fnLower,        fnMatch,
        fnMatchW,    fnMax,          fnMid,       fnMidW,      fnMin,        fnMinute,       fnMod,
        fnMonth,     fnPi,           fnPos,       fnPosW,      fnReal,       fnRelativeDate, fnRelativeTime,
        fnReplace,   fnReplaceW,     fnRight,     fnRightTrim, fnRightTrimW, fnRightW,       fnRound,
        fnSecond,    fnSecondsAfter, fnSign,      fnSin,       fnSpace,      fnSqrt,         fnString,
        fnTan,       fnTime,         fnTrim,      fnTrimW,     fnTruncate,   fnUpper,        fnWordCap,
        fnYear};
    return std::ranges::count(PURE, function);
}
