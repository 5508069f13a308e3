/*
 * Tells whether a built-in function is on a fixed list of pure ones, by comparing its address with
 * the entries; a function that is not listed counts as impure.
 */
#include "h/kxpure.h"

#include <algorithm>

bool kx_is_pure_builtin(KX_BUILTIN_FUNCTION function) {
    // Being listed doesn't promise the same result at every call: fnNow and fnToday are here,
    // while fnRand and fnRandomize are not.
    static constexpr KX_BUILTIN_FUNCTION PURE[] = {
        fnAbs,       fnArcCos,       fnArcSin,       fnArcTan,   fnAsc,       fnBlobMid,      fnByte,
        fnCeiling,   fnChar,         fnClassName,    fnCos,      fnDate,      fnDateTime,     fnDay,
        fnDayName,   fnDayNumber,    fnDaysAfter,    fnDec,      fnDouble,    fnExp,          fnFact,
        fnFill,      fnFillW,        fnHour,         fnInt,      fnInteger,   fnIntHigh,      fnIntLow,
        fnLastPos,   fnLastPosW,     fnLeft,         fnLeftTrim, fnLeftTrimW, fnLeftW,        fnLen,
        fnLenW,      fnLog,          fnLogTen,       fnLong,     fnLong2,     fnLonglong,     fnLonglong2,
        fnLower,     fnMatch,        fnMatchW,       fnMax,      fnMid,       fnMidW,         fnMin,
        fnMinute,    fnMod,          fnMonth,        fnNow,      fnPi,        fnPos,          fnPosW,
        fnReal,      fnRelativeDate, fnRelativeTime, fnReplace,  fnReplaceW,  fnReverse,      fnRight,
        fnRightTrim, fnRightTrimW,   fnRightW,       fnRound,    fnSecond,    fnSecondsAfter, fnSign,
        fnSin,       fnSpace,        fnSqrt,         fnString,   fnTan,       fnTime,         fnToday,
        fnTrim,      fnTrimW,        fnTruncate,     fnUpper,    fnWordCap,   fnYear};
    // Any count but 0 becomes true. Names that are aliases share one address, so fnLeft is counted
    // twice, once for itself and once for fnLeftW.
    return std::ranges::count(PURE, function);
}
