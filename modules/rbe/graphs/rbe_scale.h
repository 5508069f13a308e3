// The scale of an axis: its limits, and the round values that are marked on it.
#pragma once

#include "host/descriptors/fngraphdata.h"
#include "rbe/rows/rbe_value.h"

#include <cmath>

namespace rbe {

// What an axis has to show.
struct Extent {
    void take(const Value& value);
    bool empty() const { return low > high; }

    double low = HUGE_VAL, high = -HUGE_VAL;
    double lowest_positive = HUGE_VAL;
    RbType type = RbType::Number; // or that of the dates or times among the values
    bool is_whole = true;         // No value has a fraction.
};

class Scale {
public:
    // There is room for about so many steps. Columns need a scale that reaches 0.
    Scale(const FN_GRAPH_AXIS& axis, const Extent& extent, int32_t room, bool reaches_zero);

    // It runs from 0 to 1 between the limits, and stays within reach beyond them.
    double share(double place) const;
    bool shows(double place) const;
    bool is_logarithmic() const { return is_logarithmic_; }
    bool shows_origin() const { return !rb_is_moment(type_) && shows(0); }
    double base() const { return rb_is_moment(type_) ? low_ : 0; } // Columns begin here.

    std::vector<double> marks() const { return places(1); }
    std::vector<double> minor_marks() const;

    Value value_at(double mark) const;
    int32_t decimals(double mark) const; // So many tell the marks apart.

private:
    // A logarithmic scale is a plain one of the exponents.
    double inner(double place) const;
    double outer(double inner) const { return is_logarithmic_ ? std::pow(10, inner) : inner; }
    double round_step(double least) const;
    void follow_calendar(double least, bool is_automatic);
    double mark(int32_t number) const; // The first is 0.
    std::vector<double> places(int32_t parts) const;

    RbType type_;
    bool is_logarithmic_;
    int32_t minor_parts_;
    double low_, high_, step_, first_; // They are inner values.

    // Long steps through dates are so many months, which count from the year 0.
    int32_t months_ = 0, first_month_ = 0;
};

} // namespace rbe
