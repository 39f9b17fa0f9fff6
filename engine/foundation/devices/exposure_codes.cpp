#include "engine/foundation/devices/exposure_codes.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

constexpr int kFirstApertureValue = 20;
constexpr int kFirstShutterValue = 30;

// The thirds lie 3 and 7 tenths into a stop.
std::uint16_t TenthsToThirds(int tenths, int lastIndex) {
    if (tenths <= 0) return 0;
    const int thirds = 3 * (tenths / 10) + (tenths % 10 >= 3) + (tenths % 10 >= 7);
    return static_cast<std::uint16_t>(std::min(thirds, lastIndex));
}

int ThirdsToTenths(int thirds) {
    constexpr int withinStop[] = {0, 3, 7};
    return 10 * (thirds / 3) + withinStop[thirds % 3];
}

// Doubling alone would miss the customary times of 1/60 s, 1/8 s and 15 s.
double TimeOneStopAbove(int value, double microseconds) {
    switch (value) {
        case 60:
            return 16667;
        case 90:
            return 125000;
        case 160:
            return 15000000;
        default:
            return 2 * microseconds;
    }
}

}  // namespace

std::uint16_t ApertureValueToIndex(std::uint16_t value) {
    return TenthsToThirds(value - kFirstApertureValue, kLastApertureIndex);
}

std::uint16_t ApertureIndexToValue(std::uint16_t index) {
    return static_cast<std::uint16_t>(kFirstApertureValue + ThirdsToTenths(index));
}

std::uint16_t ShutterValueToIndex(std::uint16_t value) {
    return TenthsToThirds(value - kFirstShutterValue, kLastShutterIndex);
}

std::uint16_t ShutterIndexToValue(std::uint16_t index) {
    return static_cast<std::uint16_t>(kFirstShutterValue + ThirdsToTenths(index));
}

std::int64_t ShutterValueToMicroseconds(std::int16_t value) {
    double microseconds = 125;
    int stop = 0;
    for (; value >= stop + 10; stop += 10) {
        microseconds = TimeOneStopAbove(stop, microseconds);
    }
    if (value > stop) microseconds *= std::exp2((value - stop) / 10.0);
    constexpr double longest = 9e18;
    return static_cast<std::int64_t>(std::min(microseconds, longest));
}

std::uint8_t ExposureTimeToShutterValue(std::uint32_t numerator, std::uint32_t denominator) {
    constexpr std::uint8_t unknown = 254;
    // In seconds: where each stop ends.
    static constexpr double ends[] = {0.0002, 0.0003, 0.0007, 0.0015, 0.003, 0.006, 0.011, 0.022, 0.045, 0.09,
                                      0.18,   0.36,   0.71,   1.4,    2.8,   5.6,   11,    22,    45};
    if (denominator == 0) return unknown;
    const double* end = std::ranges::upper_bound(ends, double(numerator) / denominator);
    return end == std::end(ends) ? unknown : static_cast<std::uint8_t>(10 * (end - ends));
}

std::uint8_t FNumberToApertureValue(std::uint16_t fNumber10) {
    // The highest f-number of each half stop.
    static constexpr std::uint16_t lasts[] = {10,  12,  14,  17,  21,  25,  30,  36,  43,
                                              51,  61,  72,  86,  103, 122, 146, 173, 206,
                                              246, 292, 348, 414, 493, 586, 697, 829, 986};
    return static_cast<std::uint8_t>(5 * (std::ranges::lower_bound(lasts, fNumber10) - lasts));
}
