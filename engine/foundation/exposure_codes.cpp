#include "engine/foundation/exposure_codes.h"

#include <algorithm>
#include <cmath>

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
