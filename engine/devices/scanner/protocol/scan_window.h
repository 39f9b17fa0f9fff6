// The parameter list of SET WINDOW, and the integration (exposure) values that it carries.
#pragma once

#include <cstdint>
#include <vector>

enum class WindowPurpose : std::int32_t {
    // The scanner steps over the flatbed's white strip.
    kWhiteLines = -1,
    kImage = 0,
    // Lines without the dark and white ones before them.
    kTestLines = 1,
    // At full sensor resolution, for the focus.
    kFocusLines = 2,
    kMotorReset = 10,
    kOpticsToZero = 100,
};

// Mode bits of the older protocols.
constexpr std::uint16_t kWindowHoldsPosition = 1;
constexpr std::uint16_t kWindowExtended = 2;

// Pixels and lines count at the take; positions are motor steps.
struct ScanWindow {
    WindowPurpose purpose = WindowPurpose::kImage;
    std::int32_t left = 0;
    std::int32_t top = 0;
    std::int32_t width = 0;
    std::int32_t length = 0;
    std::int32_t take = 1;
    std::uint16_t modeBits = 0;
    // See IntegrationIndexToTime; a lamp value for the older protocols.
    std::int32_t integration = 0;

    std::int32_t startPosition = 0;
    std::int32_t zoomPosition = 0;
    std::int32_t focusPosition = 0;
    float opticResolution = 0;
    // A print, lit from above; and anything on the flatbed.
    bool reflectiveFrame = false;
    bool onFlatbed = false;
};

// What else the list tells of the scanner's state.
struct WindowContext {
    std::int32_t model = 0;
    double resolutionFactor = 1.0;
    double lineFactor = 1.0;
    std::int32_t colourLineOffset = 0;
    std::int32_t ringDepth = 1;
    std::int32_t whiteLines = 0;
    std::int32_t darkLines = 0;
    bool glassWhiteInUse = false;
    std::uint8_t adaptiveLight = 0;
    std::uint8_t lightLevel = 0;
};

// Shows a message and throws std::runtime_error for a resolution that the scanner cannot step.
std::vector<std::uint8_t> BuildWindowList(ScanWindow window, WindowContext context);

// Values 1 to 1001 span the take's range of times, 1002 to 2000 stand for 2 to 1000, and larger ones are
// times. 0 keeps the current time.
std::int32_t IntegrationIndexToTime(std::int32_t model, std::int32_t value, std::int32_t take,
                                    std::int32_t currentTime = 0);
std::int32_t IntegrationTimeToIndex(std::int32_t model, std::int32_t time, std::int32_t take);

// The resolution with which a window makes the focus motor move so many steps for each line.
constexpr float GetSweepResolution(std::int32_t stepsPerLine) {
    return 325120.0f / (3 * stepsPerLine);
}
