// The mathematical functions that have rules of their own, for their opcodes and their built-in forms alike.
#pragma once

#include "engine/operators/otoperator.h"
#include "numbers/errors.h"

#include <numbers>

inline double ot_exp(double x) {
    return std::pow(std::numbers::e, x);
}

inline double ot_times_pi(double x) {
    return x * std::numbers::pi;
}

inline OT_RESULT<double> ot_log(double x) {
    return x > 0 ? OT_RESULT<double>{std::log(x)} : OT_RESULT<double>{x, errors::negative_argument};
}

// That of 0 is 0.
inline OT_RESULT<double> ot_log_ten(double x) {
    return x > 0 ? OT_RESULT<double>{std::log10(x)}
                 : OT_RESULT<double>{x, x == 0 ? 0 : errors::negative_argument};
}

inline OT_RESULT<double> ot_sqrt(double x) {
    return x >= 0 ? OT_RESULT<double>{std::sqrt(x)} : OT_RESULT<double>{x, errors::negative_argument};
}

// Nothing for one that no double can hold.
inline std::optional<double> ot_factorial(int16_t n) {
    if (n > 170)
        return std::nullopt;
    double product = 1;
    for (; n > 1; --n)
        product *= n;
    return product;
}
