#pragma once

#include <cstdint>

// How a final scan or a save has ended. Any other value is a ScanStatus, whose text has been shown.
enum class [[nodiscard]] SaveResult : std::int16_t{
    kFinished = -1,
    kOK = 0,
    // Also for a failure that has been reported.
    kCancelled = 1,
    // The scanner could not focus, and has scanned with its default focus.
    kDefaultFocus = 8,
    kNoDiskSpace = 1000,
};

constexpr bool IsSaved(SaveResult result) {
    return result == SaveResult::kOK || result == SaveResult::kFinished ||
           result == SaveResult::kDefaultFocus;
}
