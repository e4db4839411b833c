#pragma once

#include <cmath>

/// Equal within 1e-7.
inline bool is_equal(double a, double b) { return std::fabs(a - b) <= 1e-7; }

/// Rounds to `digits` decimals, halves away from zero.
inline double round(double x, int digits) {
    const double scale = std::pow(10.0, digits);
    return std::round(x * scale) / scale;
}

/// Both give whole numbers. `digits` is a tolerance of half a unit of that decimal: floor(2.9999999, 6) is 3.
inline double floor(double x, int digits) { return std::floor(x + 5 * std::pow(0.1, digits + 1.0)); }
inline double ceil(double x, int digits) { return std::ceil(x - 5 * std::pow(0.1, digits + 1.0)); }

inline void set_status_bit(unsigned long long bit, unsigned long long* flags) {
    if (flags) *flags |= bit;
}

inline void clear_status_bit(unsigned long long bit, unsigned long long* flags) {
    if (flags) *flags &= ~bit;
}

inline bool check_status_bit(unsigned long long bit, unsigned long long flags) { return (flags & bit) != 0; }
