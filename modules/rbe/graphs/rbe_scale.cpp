/*
 * Turns the settings of an axis and the extent of its data into limits, a step and a first mark,
 * then uses them to place values and list marks. Extent::take gathers the data first; the Scale
 * constructor makes the choices once, and the const methods read them. Limits and steps are held
 * as inner values: exponents on a logarithmic axis, days on one of dates or times. Marks come from
 * mark, which counts equal steps, or months once follow_calendar has set months_.
 */
#include "rbe/graphs/rbe_scale.h"

#include "rbe/graphs/rbe_series.h"

#include <algorithm>
#include <chrono>
#include <span>

namespace rbe {
namespace {

constexpr double HOUR = 1.0 / 24, MINUTE = HOUR / 60, SECOND = MINUTE / 60;
constexpr double FARTHEST = 1e300; // No difference of two places overflows.
constexpr double FINEST = 1e-12;   // of the limits' size: a narrower scale would show rounding errors
constexpr double SLACK = 1e-9;     // of a step
constexpr int32_t MOST_STEPS = 100;
constexpr double FORTNIGHT = 14;                       // in days; longer steps are months
constexpr int32_t YEAR = 12, LAST_MONTH = 9999 * YEAR; // in months

double days_in(enums::graphroundunit unit) {
    switch (unit) {
    case enums::graphroundunit::roundunithour: return HOUR;
    case enums::graphroundunit::roundunitminute: return MINUTE;
    case enums::graphroundunit::roundunitsecond: return SECOND;
    default: return 1;
    }
}

constexpr double ROUND[] = {1, 2, 5, 10};
constexpr double ROUND_YEARS[] = {1, 2, 3, 4, 5, 10};
constexpr double NEARLY_ROUND[] = {1, 1.5, 2, 2.5, 3, 4, 5, 6, 8, 10};

// Needs a least above 0, as its logarithm is taken. 0.03 has the power 0.01 and the quotient 3, so
// the result is 0.05. The search leaves out the last choice, so it ends there at worst and the
// result can be dereferenced.
double round_number(double least, std::span<const double> choice = ROUND) {
    const double power = std::pow(10, std::floor(std::log10(least)));
    return *std::lower_bound(choice.begin(), choice.end() - 1, least / power) * power;
}

// Months count from the year 0, and days from this one.
constexpr std::chrono::sys_days FIRST_DAY = std::chrono::year(1900) / 1 / 1;

int32_t month_of(double day) {
    const std::chrono::year_month_day date = FIRST_DAY + std::chrono::days(std::lround(std::floor(day)));
    return static_cast<int>(date.year()) * YEAR + static_cast<unsigned>(date.month()) - 1;
}

double first_day_of(int32_t month) {
    const std::chrono::year year(month / YEAR);
    const std::chrono::sys_days day = year / (month % YEAR + 1) / 1;
    return (day - FIRST_DAY).count();
}

// The limits that a script has set; the first is the lower one where they make sense.
std::pair<double, double> limits_of(const FN_GRAPH_AXIS& axis, RbType type) {
    if (!rb_is_moment(type))
        return {axis.minimum, axis.maximum};
    const RbType part = type == RbType::Time ? type : RbType::DateTime;
    return {*plotted(marked(axis.minimum_moment, part)), *plotted(marked(axis.maximum_moment, part))};
}

} // namespace

// A value without a place changes nothing, so an extent of such values stays empty. The last date
// or time taken sets the type; plain numbers leave it alone.
void Extent::take(const Value& value) {
    const std::optional<double> place = plotted(value);
    if (!place)
        return;
    low = std::min(low, *place);
    high = std::max(high, *place);
    lowest_positive = *place > 0 ? std::min(lowest_positive, *place) : lowest_positive;
    type = rb_is_moment(type_of(value)) ? type_of(value) : type;
    is_whole &= *place == std::floor(*place);
}

Scale::Scale(const FN_GRAPH_AXIS& axis, const Extent& extent, int32_t room, bool reaches_zero)
    : type_(extent.type),
      is_logarithmic_(axis.scale_type == static_cast<int32_t>(enums::graphscaletype::scaletypelogarithmic) &&
                      extent.high > 0 && !rb_is_moment(type_)),
      minor_parts_(std::clamp(axis.minor_divisions, 1, MOST_STEPS)) {
    auto [low, high] = limits_of(axis, type_);
    // The script's limits hold only if they are in order and, on a logarithmic axis, above 0.
    // Otherwise the data decide.
    const bool is_automatic = axis.auto_scale || !(low < high) || (is_logarithmic_ && low <= 0);
    if (is_automatic && extent.empty()) {
        low = high = 0;
    } else if (is_automatic) {
        low = is_logarithmic_ ? extent.lowest_positive : extent.low;
        high = extent.high;
        if (reaches_zero && !is_logarithmic_ && !rb_is_moment(type_))
            std::tie(low, high) = std::pair(std::min(low, 0.0), std::max(high, 0.0));
    }
    low_ = inner(low);
    high_ = inner(high);
    // Equal limits would make share divide by 0. A single value 5 gets the limits 5 and 6; on an
    // axis of times the upper one lies an hour later.
    if (const double finest = std::max(std::abs(low_) * FINEST, 1 / FARTHEST); high_ - low_ < finest)
        high_ = low_ + std::max(finest * MOST_STEPS, type_ == RbType::Time ? HOUR : 1);

    const int32_t divisions = std::clamp(axis.major_divisions, 0, MOST_STEPS);
    const double wanted = axis.round_to * days_in(static_cast<enums::graphroundunit>(axis.round_to_unit));
    const double least = (high_ - low_) / (divisions ? divisions : std::clamp(room, 1, MOST_STEPS));
    const bool has_whole_steps = is_logarithmic_ || (is_automatic && extent.is_whole);
    // Fixed limits with given divisions are cut exactly: 0 to 7 in 4 parts makes steps of 1.75.
    // Failing that, the script's rounding counts in whole multiples: if 5 is wanted and 12 is the
    // least, the step is 15. Comparing with least / FARTHEST keeps that quotient finite.
    if (divisions && !is_automatic)
        step_ = least;
    else if (wanted >= least / FARTHEST && wanted > 0 && wanted < FARTHEST && !is_logarithmic_)
        step_ = wanted * std::ceil(least / wanted);
    else if (divisions && !is_logarithmic_ && !rb_is_moment(type_)) {
        // Their number is given, so a long step would leave much of the picture empty.
        step_ = round_number(least * (1 - SLACK), NEARLY_ROUND);
        step_ = has_whole_steps ? std::ceil(step_) : step_;
    } else
        step_ = round_step(has_whole_steps ? std::max(least, 1.0) : least);
    if (rb_is_moment(type_) && step_ > FORTNIGHT && !divisions && !wanted && low_ >= first_day_of(YEAR) &&
        high_ <= first_day_of(LAST_MONTH))
        follow_calendar(least, is_automatic);
    if (months_)
        return;

    const double grain =
        rb_is_moment(type_) ? std::min(step_, 1.0) : step_; // Any day is as round as another.
    if (is_automatic) {
        // Limits of 3.2 and 17 with a step of 5 become 0 and 20. The upper one is measured from
        // the lowered low_, so the order matters. The slack stops a tiny rounding error from
        // adding a whole step.
        low_ = std::floor(low_ / grain + SLACK) * grain;
        high_ = low_ +
                step_ * std::max<double>(std::ceil((high_ - low_) / step_ - SLACK), std::max(divisions, 1));
    }
    // With fixed limits 3 and 17 and a step of 5 the first mark is 5, but given divisions start at
    // the limit itself.
    first_ = divisions ? low_ : std::ceil(low_ / grain - SLACK) * grain;
}

double Scale::inner(double place) const {
    return is_logarithmic_ ? std::log10(std::clamp(place, 1 / FARTHEST, FARTHEST))
                           : std::clamp(place, -FARTHEST, FARTHEST);
}

double Scale::round_step(double least) const {
    constexpr double OF_MOMENTS[] = {SECOND,      5 * SECOND, 15 * SECOND, MINUTE,   5 * MINUTE, 15 * MINUTE,
                                     30 * MINUTE, HOUR,       3 * HOUR,    6 * HOUR, 12 * HOUR,  1,
                                     2,           7,          14,          28};
    least *= 1 - SLACK;
    if (const auto* found = std::ranges::lower_bound(OF_MOMENTS, least);
        rb_is_moment(type_) && found != std::end(OF_MOMENTS))
        return *found;
    return round_number(least);
}

void Scale::follow_calendar(double least, bool is_automatic) {
    constexpr double DAYS_IN_MONTH = 30.5;
    constexpr int32_t OF_YEAR[] = {1, 2, 3, 4, 6, YEAR};
    // 70 days are about 2.3 months, which makes steps of 3; 1000 days are about 2.7 years, which
    // makes steps of 36 months.
    const double months = least / DAYS_IN_MONTH;
    const auto* found = std::ranges::lower_bound(OF_YEAR, months);
    months_ = found != std::end(OF_YEAR) ? *found : YEAR * round_number(months / YEAR, ROUND_YEARS);
    // Rounding down to a multiple lets steps of 3 months begin in January, April, July or October.
    // With fixed limits this mark may lie before low_, where places drops it.
    first_month_ = month_of(low_) / months_ * months_;
    if (!is_automatic)
        return;
    low_ = mark(0);
    int32_t last = 1;
    while (mark(last) < high_)
        ++last;
    high_ = mark(last);
}

double Scale::share(double place) const {
    constexpr double REACH = 1000;
    return std::clamp((inner(place) - low_) / (high_ - low_), -REACH, REACH);
}

bool Scale::shows(double place) const {
    return share(place) >= -SLACK && share(place) <= 1 + SLACK;
}

double Scale::mark(int32_t number) const {
    if (months_)
        return first_day_of(std::clamp(first_month_ + number * months_, 0, 3 * LAST_MONTH));
    const double exact = first_ + number * step_;
    return outer(std::abs(exact) < step_ * SLACK ? 0 : exact);
}

// Each step is cut into so many equal parts.
std::vector<double> Scale::places(int32_t parts) const {
    std::vector<double> found;
    // Begins a step early for the minor marks before the first main one: with limits 3 and 17, a
    // first mark at 5 and 5 parts, the step from 0 to 5 adds 3 and 4. On a logarithmic axis a mark
    // beyond the limits can overflow, hence the test for finite places.
    for (int32_t number = -1; number <= MOST_STEPS + 1; ++number) {
        const double from = mark(number), to = mark(number + 1);
        for (int32_t part = 0; part < parts; ++part) {
            if (const double place = from + (to - from) * part / parts; std::isfinite(place) && shows(place))
                found.push_back(place);
        }
    }
    return found;
}

std::vector<double> Scale::minor_marks() const {
    // The main marks are among these, as part 0 of each step.
    return minor_parts_ > 1 ? places(minor_parts_) : std::vector<double>();
}

Value Scale::value_at(double mark) const {
    return unplotted(mark, type_ == RbType::DateTime && step_ >= 1 ? RbType::Date : type_);
}

int32_t Scale::decimals(double mark) const {
    constexpr double PRECISION = 1e-3;
    constexpr int32_t MOST = 12;
    // A step of 0.25 becomes 2.5 and then 25, so it needs 2 decimals. Logarithmic marks differ in
    // size, so each is measured by itself.
    double step = is_logarithmic_ ? mark : step_;
    int32_t count = 0;
    for (; count < MOST && std::abs(step - std::round(step)) > step * PRECISION; ++count)
        step *= 10;
    return count;
}

} // namespace rbe
