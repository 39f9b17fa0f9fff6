#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

// The mean and the sample standard deviation of whole numbers; 0 while there are too few.
struct Moments {
    std::int64_t count = 0;
    std::int64_t sum = 0;
    std::int64_t sumOfSquares = 0;

    void Add(std::int64_t value) {
        ++count;
        sum += value;
        sumOfSquares += value * value;
    }
    void Add(const Moments& other) {
        count += other.count;
        sum += other.sum;
        sumOfSquares += other.sumOfSquares;
    }
    double Mean() const { return count > 0 ? static_cast<double>(sum) / count : 0; }
    double Deviation() const {
        return count > 1 ? std::sqrt(std::max(sumOfSquares - Mean() * sum, 0.0) / (count - 1)) : 0;
    }
};
