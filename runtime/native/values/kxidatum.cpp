// Dates, times, date-times and decimals: the objects that hold one datum of a fixed size, or none.
#include "native/values/kxiblob.h"
#include "native/values/kxiobject.h"
#include "numbers/texts.h"
#include "shr/text/shr_format.h"
#include "shr/values/shr_datetime.h"
#include "shr/values/shr_decimal.h"
#include "shr/values/shr_scan.h"

#include <algorithm>
#include <cstring>
#include <functional>

namespace {

// It implements what the four interfaces and their companions have under the same names.
template <class Self, class Datum, class Primary, class Runtime, class... Conversions>
class DatumObject : public KXIObject<Primary, Conversions..., Runtime> {
public:
    explicit DatumObject(const Datum* datum) {
        if (datum)
            datum_ = *datum;
    }

    KXRESULT GetData(const Datum** out) override { return kxi_put(out, get()); }
    KXRESULT Copy(Primary** out) override { return kxi_create<Self>(out, get()); }
    KXRESULT IsNull(KXBOOL* out) override { return kxi_put(out, !datum_); }
    KXRESULT ToBlob(KXIBlob** out) override { return CreateKXIBlob(datum_ ? sizeof(Datum) : 0, get(), out); }

    KXRESULT FromBlob(KXIBlob* blob) override {
        const auto bytes = kxi_bytes_of(blob);
        if (!bytes || bytes->size() < sizeof(Datum))
            return KXRESULT_FAIL;
        std::memcpy(&datum_.emplace(), bytes->data(), sizeof(Datum));
        return KXRESULT_OK;
    }

protected:
    const Datum* get() const { return datum_ ? &*datum_ : nullptr; }

    // Gives what `part`, a member or a function, reads from the datum.
    template <class Out>
    KXRESULT give(Out* out, auto part) const {
        return datum_ ? kxi_put(out, static_cast<Out>(std::invoke(part, *datum_))) : kxi_refuse(out);
    }

    KXRESULT give_difference(Primary* other, int32_t* out, auto difference) const {
        const Datum* other_datum;
        if (!datum_ || !kxi_read_datum<Runtime>(other, &other_datum) || !other_datum)
            return kxi_refuse(out);
        return kxi_put(out, difference(*datum_, *other_datum));
    }

    KXRESULT parse(KXIString* string, ShrMomentKind kind) {
        const char16_t* text = kxi_text_of(string);
        const std::optional<ShrDateTime> parsed = text ? shr_datetime_parse(text, kind) : std::nullopt;
        if (parsed)
            datum_ = *parsed;
        return parsed ? KXRESULT_OK : KXRESULT_FAIL;
    }

    std::optional<Datum> datum_;
};

// --- Dates and times ---------------------------------------------------------------------------------------

int32_t first_difference(std::initializer_list<int32_t> differences) {
    const auto found = std::ranges::find_if(differences, std::identity());
    return found == differences.end() ? 0 : *found;
}

int32_t compare_dates(const ShrDateTime& a, const ShrDateTime& b) {
    return first_difference({a.year() - b.year(), a.month_from_0 - b.month_from_0, a.day - b.day});
}

int32_t compare_times(const ShrDateTime& a, const ShrDateTime& b) {
    return first_difference({a.hour - b.hour, a.minute - b.minute, a.second - b.second,
                             static_cast<int32_t>(a.microsecond - b.microsecond)});
}

int32_t compare_moments(const ShrDateTime& a, const ShrDateTime& b) {
    return first_difference({compare_dates(a, b), compare_times(a, b)});
}

class KXIDateImpl final
    : public DatumObject<KXIDateImpl, ShrDateTime, KXIDate, KXIDateRuntime, KXIDateToBlob, KXIDateToString> {
public:
    using DatumObject::DatumObject;

    KXRESULT GetYear(uint16_t* out) override { return give(out, &ShrDateTime::year); }
    KXRESULT GetMonth(uint32_t* out) override { return give(out, &ShrDateTime::month); }
    KXRESULT GetDay(uint32_t* out) override { return give(out, &ShrDateTime::day); }
    KXRESULT GetDayOfWeek(uint32_t* out) override { return give(out, shr_date_day_of_week); }
    KXRESULT DaysAfter(KXIDate* other, int32_t* out) override {
        return give_difference(other, out, shr_date_days_between);
    }
    KXRESULT RelativeDate(int32_t days, KXIDate** out) override {
        ShrDateTime date;
        return datum_ && shr_date_relative(&date, *datum_, days) ? kxi_create<KXIDateImpl>(out, &date)
                                                                 : kxi_refuse(out);
    }
    KXRESULT Compare(KXIDate* other, int32_t* out) override {
        return give_difference(other, out, compare_dates);
    }

    KXRESULT ToString(KXIString** out) override { return kxi_refuse(out); }
    KXRESULT FromString(KXIString* text) override { return parse(text, SHR_DATE); }
    KXRESULT GetDayName(KXIString** out) override {
        return datum_ ? kxi_give_text(out, kx_message(texts::sunday + shr_date_day_of_week(*datum_)))
                      : kxi_refuse(out);
    }
};

class KXITimeImpl final : public DatumObject<KXITimeImpl, ShrDateTime, KXITime, KXITimeRuntime> {
public:
    using DatumObject::DatumObject;

    KXRESULT QueryInterface(const KXIID& id, void** out) override {
        const bool converts = id == IID_KXITimeToBlob || id == IID_KXITimeToString;
        return DatumObject::QueryInterface(converts ? KXITime::ID : id, out);
    }

    KXRESULT GetHour(uint32_t* out) override { return give(out, &ShrDateTime::hour); }
    KXRESULT GetMinute(uint32_t* out) override { return give(out, &ShrDateTime::minute); }
    KXRESULT GetSecond(uint32_t* out) override { return give(out, &ShrDateTime::second); }
    KXRESULT SecondsAfter(KXITime* other, int32_t* out) override {
        return give_difference(other, out, shr_time_seconds_between);
    }

    KXRESULT RelativeTime(int32_t seconds, KXITime** out) override {
        constexpr int64_t MINUTE = 60;
        constexpr int64_t HOUR = 60 * MINUTE;
        constexpr int64_t DAY = 24 * HOUR;
        if (!datum_)
            return kxi_refuse(out);
        const int64_t now = datum_->hour * HOUR + datum_->minute * MINUTE + datum_->second;
        const int64_t then = std::clamp<int64_t>(now + seconds, 0, DAY - 1);
        return CreateKXITime(static_cast<uint8_t>(then / HOUR), static_cast<uint8_t>(then % HOUR / MINUTE),
                             static_cast<uint8_t>(then % MINUTE), out);
    }

    KXRESULT Compare(KXITime* other, int32_t* out) override {
        return give_difference(other, out, compare_times);
    }
    KXRESULT ToString(KXIString** out) override { return kxi_refuse(out); }
    KXRESULT FromString(KXIString* text) override { return parse(text, SHR_TIME); }
};

class KXIDateTimeImpl final : public DatumObject<KXIDateTimeImpl, ShrDateTime, KXIDateTime,
                                                 KXIDateTimeRuntime, KXIDateTimeToBlob, KXIDateTimeToString> {
public:
    using DatumObject::DatumObject;

    KXRESULT GetDate(KXIDate** out) override {
        return datum_ ? kxi_create<KXIDateImpl>(out, get()) : kxi_refuse(out);
    }
    KXRESULT GetTime(KXITime** out) override {
        return datum_ ? kxi_create<KXITimeImpl>(out, get()) : kxi_refuse(out);
    }
    KXRESULT Compare(KXIDateTime* other, int32_t* out) override {
        return give_difference(other, out, compare_moments);
    }

    KXRESULT ToString(KXIString** out) override {
        if (!datum_)
            return kxi_give_text(out, u"(Null)");
        return kxi_give_text(out, shr_format(u"%hd/%d/%d %d:%d:%d", datum_->year(), datum_->month(),
                                             datum_->day, datum_->hour, datum_->minute, datum_->second));
    }
    KXRESULT FromString(KXIString*) override { return KXRESULT_FAIL; }
};

// --- Decimals ----------------------------------------------------------------------------------------------

class KXIDecimalImpl final : public DatumObject<KXIDecimalImpl, ShrDecimal, KXIDecimal, KXIDecimalRuntime,
                                                KXIDecimalToBlob, KXIDecimalToString> {
public:
    using DatumObject::DatumObject;

    KXRESULT Compare(KXIDecimal* other, int32_t* out) override {
        return give_difference(other, out, shr_dec_compare);
    }
    KXRESULT GetDouble(double* out) override { return give(out, shr_dec_to_double); }
    KXRESULT SetDouble(double value) override {
        datum_ = shr_dec_from_double(value);
        return KXRESULT_OK;
    }

    KXRESULT ToString(KXIString** out) override { return kxi_refuse(out); }
    KXRESULT FromString(KXIString* string) override {
        constexpr size_t TOO_LONG = 100;
        if (!string)
            return KXRESULT_FAIL;
        const char16_t* text = kxi_text_of(string);
        const bool is_number =
            text && std::u16string_view(text).size() < TOO_LONG && shr_is_number_text(text);
        ShrDecimal number;
        datum_ = is_number && shr_dec_from_text(&number, text) ? number : SHR_DEC_NULL;
        return KXRESULT_OK;
    }
};

} // namespace

// --- Factories ---------------------------------------------------------------------------------------------

KXRESULT CreateKXIDate(uint16_t year, uint8_t month, uint8_t day, KXIDate** out) {
    const ShrDateTime date = shr_datetime_set(year, month, day, 0, 0, 0, 0);
    return shr_date_is_valid(year, month, day) ? kxi_create<KXIDateImpl>(out, &date) : kxi_refuse(out);
}

KXRESULT CreateKXIDateToday(KXIDate** out) {
    const ShrDateTime now = shr_datetime_now();
    return kxi_create<KXIDateImpl>(out, &now);
}

KXRESULT CreateKXIDateRuntime(const ShrDateTime* date, KXIDateRuntime** out) {
    return kxi_create<KXIDateImpl>(out, date);
}

KXRESULT CreateKXITime(uint8_t hour, uint8_t minute, uint8_t second, KXITime** out) {
    const ShrDateTime time = shr_datetime_set(0, 0, 0, hour, minute, second, 0);
    return shr_time_is_valid(hour, minute, second, 0) ? kxi_create<KXITimeImpl>(out, &time) : kxi_refuse(out);
}

KXRESULT CreateKXITimeNow(KXITime** out) {
    const ShrDateTime now = shr_datetime_now();
    return kxi_create<KXITimeImpl>(out, &now);
}

KXRESULT CreateKXITimeRuntime(const ShrDateTime* time, KXITimeRuntime** out) {
    return kxi_create<KXITimeImpl>(out, time);
}

KXRESULT CreateKXIDateTime(KXIDate* date, KXITime* time, KXIDateTime** out) {
    const ShrDateTime* day;
    const ShrDateTime* clock;
    if (!kxi_read_datum<KXIDateRuntime>(date, &day) || !kxi_read_datum<KXITimeRuntime>(time, &clock))
        return kxi_refuse(out);
    ShrDateTime moment = {};
    if (day)
        moment = shr_datetime_set(day->year(), day->month(), day->day, 0, 0, 0, 0);
    if (clock) {
        moment.hour = clock->hour;
        moment.minute = clock->minute;
        moment.second = clock->second;
    }
    return kxi_create<KXIDateTimeImpl>(out, &moment);
}

KXRESULT CreateKXIDateTimeRuntime(const ShrDateTime* moment, KXIDateTimeRuntime** out) {
    return kxi_create<KXIDateTimeImpl>(out, moment);
}

KXRESULT CreateKXIDecimal(KXIDecimal** out) {
    return kxi_create<KXIDecimalImpl>(out, nullptr);
}

KXRESULT CreateKXIDecimalRuntime(const ShrDecimal* decimal, KXIDecimalRuntime** out) {
    return kxi_create<KXIDecimalImpl>(out, decimal);
}
