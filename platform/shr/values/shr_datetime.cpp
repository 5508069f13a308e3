#include "shr/values/shr_datetime.h"

#include "shr/values/shr_local_time.h"
#include "shr/values/shr_moment_parts.h"

#include <atomic>
#include <chrono>
#include <ctime>
#include <mutex>

using namespace std::chrono;

namespace {

constexpr sys_days FIRST_DAY = year{1} / January / 1;
constexpr sys_days LAST_DAY = year{9999} / December / 31;

// Months and days that the calendar doesn't have count on into the next or the previous ones.
sys_days day_of(const ShrDateTime& date) {
    const bool is_month = date.month_from_0 < 12;
    const auto first = is_month ? year{date.year()} / month{date.month()}
                                : year{date.year()} / January + months{date.month_from_0};
    return sys_days{first / 1} + days{date.day - 1};
}

// localtime_r stays in the time zone that the process has met first. To look whether the computer has got
// another one takes much longer than all the rest, so that is done once a second.
void follow_time_zone() {
    static std::mutex lock;
    static std::atomic<time_t> last_look = 0;
    const time_t now = time(nullptr);
    if (last_look == now)
        return;
    const std::scoped_lock guard(lock);
    tzset();
    last_look = now;
}

} // namespace

bool shr_date_is_valid(int32_t year, uint32_t month, uint32_t day) {
    return year >= 1 && year <= 9999 && month <= 12 && day <= 31 &&
           year_month_day{std::chrono::year{year}, std::chrono::month{month}, std::chrono::day{day}}.ok();
}

bool shr_time_is_valid(uint32_t hour, uint32_t minute, uint32_t second, uint32_t microsecond) {
    return hour < 24 && minute < 60 && second < 60 && microsecond < 1'000'000;
}

int32_t shr_date_days_between(const ShrDateTime& a, const ShrDateTime& b) {
    if (a.year_from_1900 == b.year_from_1900 && a.month_from_0 == b.month_from_0)
        return a.day - b.day;
    return static_cast<int32_t>((day_of(a) - day_of(b)).count());
}

int32_t shr_time_seconds_between(const ShrDateTime& a, const ShrDateTime& b) {
    return shr_second_of_day(a) - shr_second_of_day(b);
}

int shr_time_compare_fraction(const ShrDateTime& a, const ShrDateTime& b) {
    return (a.microsecond > b.microsecond) - (a.microsecond < b.microsecond);
}

bool shr_date_relative(ShrDateTime* out, const ShrDateTime& from, int32_t days) {
    const int64_t reached = int64_t{day_of(from).time_since_epoch().count()} + days;
    if (reached < FIRST_DAY.time_since_epoch().count() || reached > LAST_DAY.time_since_epoch().count())
        return false;
    const year_month_day date = sys_days{std::chrono::days{reached}};
    shr_datetime_store(out,
                       shr_datetime_set(static_cast<int>(date.year()), static_cast<unsigned>(date.month()),
                                        static_cast<unsigned>(date.day()), from.hour, from.minute,
                                        from.second, from.microsecond));
    return true;
}

uint32_t shr_date_day_of_week(const ShrDateTime& date) {
    return weekday{day_of(date)}.c_encoding();
}

ShrDateTime shr_datetime_local(int64_t seconds_since_1970, uint32_t microsecond) {
    const time_t second = seconds_since_1970;
    tm local = {};
    follow_time_zone();
    localtime_r(&second, &local);
    return shr_datetime_set(local.tm_year + 1900, static_cast<uint32_t>(local.tm_mon + 1),
                            static_cast<uint32_t>(local.tm_mday), static_cast<uint32_t>(local.tm_hour),
                            static_cast<uint32_t>(local.tm_min), static_cast<uint32_t>(local.tm_sec),
                            microsecond);
}

ShrDateTime shr_datetime_now() {
    const auto now = floor<microseconds>(system_clock::now());
    return shr_datetime_local(system_clock::to_time_t(floor<seconds>(now)),
                              static_cast<uint32_t>((now - floor<seconds>(now)).count()));
}
