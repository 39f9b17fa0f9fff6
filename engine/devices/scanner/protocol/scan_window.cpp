/*
 * Turns a scan window into the byte list that a scanner expects. BuildWindowList first adjusts the
 * window to its purpose and holder, then hands it to one of two builders: a little-endian list for
 * scanners with mode pages, a big-endian one for the older models. Both write through the same
 * small writer and share the layout of the area. The list with mode pages carries the integration
 * as a time, so the conversion between index and time is here too.
 */
#include "engine/devices/scanner/protocol/scan_window.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "common/saturate.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/pipeline/source/scanner_models.h"

namespace {

// Byte offsets in the list. The area is the same in both protocols; the rest is not.
enum : std::size_t {
    kDescriptorLength = 7,
    kResolution = 10,
    kLeft = 14,
    kTop = 18,
    kWidth = 22,
    kLength = 26
};
constexpr std::size_t kListHeaderSize = 8;

// Bytes that nobody puts keep the zero of the fresh vector. The descriptor length leaves out the
// header, so a list of 68 bytes states 60.
class ListWriter {
public:
    ListWriter(std::size_t size, bool bigEndian) : m_bytes(size), m_bigEndian(bigEndian) {
        Put(kDescriptorLength, 1, static_cast<std::int64_t>(size - kListHeaderSize));
    }

    void Put(std::size_t offset, std::size_t size, std::int64_t value) {
        for (std::size_t i = 0; i < size; ++i) {
            // The lowest byte is written first and goes to the far end of the field if the order
            // is big-endian. 300 in two bytes becomes 1, 44 there and 44, 1 in the other order.
            // Bits beyond the field are dropped.
            m_bytes[offset + (m_bigEndian ? size - 1 - i : i)] = static_cast<std::uint8_t>(value >> 8 * i);
        }
    }

    void PutArea(const ScanWindow& window, std::int32_t resolutionCode) {
        Put(kResolution, 4, resolutionCode);
        Put(kLeft, 4, window.left);
        Put(kTop, 4, window.top);
        Put(kWidth, 4, window.width);
        Put(kLength, 4, window.length);
    }

    void PutPositions(std::size_t offset, const ScanWindow& window) {
        Put(offset, 4, window.focusPosition);
        Put(offset + 4, 4, window.zoomPosition);
        Put(offset + 8, 4, window.startPosition);
    }

    // Moves the bytes out, so the writer is finished after this call.
    std::vector<std::uint8_t> Take() { return std::move(m_bytes); }

private:
    std::vector<std::uint8_t> m_bytes;
    bool m_bigEndian;
};

// Lines per inch, in ten-thousandths.
std::int32_t GetResolutionCode(const ScanWindow& window, const WindowContext& context) {
    // The code for white lines depends on their number alone; 10 lines give 317500.
    if (window.purpose == WindowPurpose::kWhiteLines) return context.whiteLines * 31750;
    // The take divides the resolution: 1000 at take 2 gives 5000000, which is 500 lines per inch.
    const std::int32_t plain = SaturateToInt(window.opticResolution * 10000.0 / window.take);
    return SaturateToInt(SaturateToInt(plain * context.resolutionFactor) * context.lineFactor);
}

void AdjustPositions(ScanWindow& window, const WindowContext& context) {
    constexpr std::int32_t glassThickness = 17066;
    if (window.onFlatbed && !(window.reflectiveFrame && context.glassWhiteInUse)) {
        // Focus and zoom move by the same amount, so the distance between them stays as
        // calibrated.
        window.zoomPosition += glassThickness;
        window.focusPosition += glassThickness;
    }
    // Comes after the glass is added, so that zero stays zero on a flatbed too.
    if (window.purpose == WindowPurpose::kOpticsToZero) window.zoomPosition = window.focusPosition = 0;
}

std::vector<std::uint8_t> BuildModePageList(ScanWindow window, const WindowContext& context) {
    // Has to come before the resolution code, which is divided by the take.
    if (window.purpose == WindowPurpose::kFocusLines) window.take = 1;
    const std::int32_t resolutionCode = GetResolutionCode(window, context);
    // 100 stands for a hundredth of a line per inch. Anything below is reported to the user and
    // thrown, and no list is built.
    if (resolutionCode < 100) {
        constexpr const char* text = "SetWindow - dpi too low";
        ShowMessageText(text);
        throw std::runtime_error(text);
    }
    // The lines that fill the ring, and the one that is read ahead.
    window.length += context.ringDepth + 1;

    enum : std::size_t { kTransmission = 48, kTake = 49, kIntegration = 50, kPositions = 54, kFlatbed = 66 };
    ListWriter list(68, false);
    list.PutArea(window, resolutionCode);
    list.Put(kTransmission, 1, !window.reflectiveFrame);
    list.Put(kTake, 1, window.take);
    list.Put(kIntegration, 4, IntegrationIndexToTime(context.model, window.integration, window.take));
    list.PutPositions(kPositions, window);
    list.Put(kFlatbed, 1, window.onFlatbed);
    return list.Take();
}

std::vector<std::uint8_t> BuildOlderList(ScanWindow window, const WindowContext& context) {
    enum : std::size_t {
        kReversed = 49,
        kTake = 50,
        kCalibrationLines = 52,
        kColourLineOffset = 54,
        kPositions = 56,
        kReflective = 69,
        kModeBits = 70,
        kAdaptiveLight = 72,
        kLightLevel = 76,
        kExtendedMark = 77,
        kDarkLines = 82,
    };
    const bool isExtended = window.modeBits & kWindowExtended;
    // Windows other than image and white lines get two calibration lines and, in the extended
    // list, the light level of the context in place of the window's integration.
    const bool isSpecial =
        window.purpose != WindowPurpose::kImage && window.purpose != WindowPurpose::kWhiteLines;
    const bool isMirrored = GetScannerModel(context.model).kind == ScannerKind::kFixedResolution;
    // An exact comparison: a window with any further mode bit keeps its start position.
    if (window.modeBits == kWindowExtended) window.startPosition -= 1300;

    ListWriter list(isExtended ? 84 : 72, true);
    list.PutArea(window, GetResolutionCode(window, context));
    list.Put(kReversed, 1, isMirrored || window.onFlatbed);
    list.Put(kTake, 2, window.take);
    list.Put(kCalibrationLines, 2, isSpecial ? 2 : context.whiteLines + context.darkLines);
    list.Put(kColourLineOffset, 2, context.colourLineOffset);
    list.PutPositions(kPositions, window);
    list.Put(kReflective, 1, window.reflectiveFrame);
    list.Put(kModeBits, 2, window.modeBits);
    if (isExtended) {
        list.Put(kAdaptiveLight, 1, std::min<std::uint8_t>(context.adaptiveLight, 50));
        list.Put(kLightLevel, 1, isSpecial ? context.lightLevel : window.integration);
        list.Put(kExtendedMark, 1, 1);
        list.Put(kDarkLines, 2, context.darkLines);
    }
    return list.Take();
}

// Times for index 1 and index 1001, before the fast factor is applied.
struct IntegrationRange {
    std::int64_t low;
    std::int64_t high;
    // The T70 and the TQ read their sensor faster.
    double fastFactor;
};

IntegrationRange GetIntegrationRange(std::int32_t model, std::int32_t take) {
    constexpr IntegrationRange ranges[] = {
        {8203, 262091, 0.6}, {4926, 314509, 0.5}, {3592, 340718, 0.6153846}, {3059, 393160, 0.6666667}};
    // There is one row per take, so takes below 1 use the first and takes above 4 the last.
    IntegrationRange range = ranges[std::clamp(take, 1, 4) - 1];
    if (model != kScannerT70 && model != kScannerTQ) range.fastFactor = 1;
    return range;
}

}  // namespace

std::vector<std::uint8_t> BuildWindowList(ScanWindow window, WindowContext context) {
    // Focus lines are used as they come, and their resolution is the speed of the focus motor.
    if (window.purpose == WindowPurpose::kFocusLines) {
        // Set back before the top is scaled below, so the top of focus lines stays as given. Both
        // parameters are copies, and the caller's window and context do not change.
        context.resolutionFactor = context.lineFactor = 1.0;
        context.ringDepth = 0;
    }
    window.top = SaturateToInt(window.top * context.resolutionFactor);
    AdjustPositions(window, context);
    const bool hasModePages = GetScannerModel(context.model).protocolClass == kModePageProtocol;
    return hasModePages ? BuildModePageList(window, context) : BuildOlderList(window, context);
}

std::int32_t IntegrationIndexToTime(std::int32_t model, std::int32_t value, std::int32_t take,
                                    std::int32_t currentTime) {
    // One number carries four meanings: up to 0 keeps the current time, 1 to 1001 is an index,
    // 1002 to 2000 is a time with 1000 added, and anything above is the time itself.
    if (value <= 0) return currentTime;
    if (value > 2000) return value;
    if (value > 1001) return value - 1000;
    const IntegrationRange range = GetIntegrationRange(model, take);
    // At take 1 without the fast factor, index 501 lies halfway: 8203 + 253888 * 500 / 1000 =
    // 135147.
    return SaturateToInt((range.low + (range.high - range.low) * (value - 1) / 1000) * range.fastFactor);
}

std::int32_t IntegrationTimeToIndex(std::int32_t model, std::int32_t time, std::int32_t take) {
    const IntegrationRange range = GetIntegrationRange(model, take);
    // The fast factor is divided out first, because the table holds times without it. At take 1,
    // any plain time up to 8203 then gives index 1.
    const double plainTime = std::round(time / range.fastFactor);
    if (plainTime <= range.low) return 1;
    return SaturateToInt((plainTime - range.low) * 1000 / (range.high - range.low) + 0.5) + 1;
}
