// Measuring the apertures of a holder, by moving it through the light and watching the middle of the sensor.

#include <algorithm>
#include <cmath>

#include "engine/devices/scanner/calibration/white_line.h"
#include "engine/devices/scanner/scan/description_override.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/frames/frame_manager.h"

namespace {

// In group kMessFrameStuff.
constexpr std::int32_t kHolderCalibrationTitle = 7;
constexpr std::int32_t kReadingCodeText = 8;
constexpr std::int32_t kMeasuringText = 9;

// Places count in centimetres from the home position.
constexpr double kStepsPerCentimetre = 11300;
// These steps only show between which two places an edge lies; the fine ones then pin it down to
// 0.025 cm.
constexpr double kCoarseStep = 0.2;
constexpr double kFineStep = 0.025;
// Holes up to this length are skipped, and the search ends when no more than this is left before
// its end.
constexpr double kShortestAperture = 1.2;
// The least that lies between two apertures.
constexpr double kBar = 0.4;

float RoundDecimals(std::int32_t count, double value) {
    const double scale = std::pow(10, count);
    return static_cast<float>(std::round(value * scale) / scale);
}

// How long the holder with a code is.
double GetSearchLength(std::int32_t code) {
    // Target codes are grouped in blocks of 4096: 9000 / 4096 is 2, which gives 18.5 cm, and codes
    // from 16384 up share the last length. A negative code would index before the table, so it
    // must be ruled out first, as MeasureApertures does.
    if (GetFrameManager().IsTargetCode(code)) {
        constexpr double lengthsByRange[] = {11.7, 12.5, 18.5, 24.5, 28.0};
        return lengthsByRange[std::min(code / 4096, 4)];
    }
    if (code == 30469 || code == 30475 || code == 30476) return 22.5;
    return code >= 30470 && code <= 30472 ? 16.5 : 11.7;
}

// A frame starts 3 mm before its aperture.
HolderAperture MakeAperture(std::int32_t code, std::size_t number, double start, double length,
                            double width) {
    // An aperture from 4.1 with length 5.6 gives a frame from 3.8 with length 6.3, which ends 0.4
    // cm after the aperture. A start of 0.2 gives -0.1, which is near enough to the origin to
    // become 0.
    const double frameOffset = start - 0.3;
    return {.holderCode = code,
            .index = static_cast<std::uint8_t>(number),
            .scanStart = RoundDecimals(2, start),
            .length = RoundDecimals(1, length),
            .width = RoundDecimals(1, width),
            .frameOffset = std::abs(frameOffset) <= 0.15 ? 0 : RoundDecimals(2, frameOffset),
            .frameLength = RoundDecimals(1, length + 0.7),
            .frameWidth = RoundDecimals(1, width + 0.4)};
}

}  // namespace

// Walks along the holder from the origin to the end and takes each stretch of light between two
// dark places for an aperture. The edge finders hand their results to Run through m_top, m_bottom
// and m_width. An object serves for one search, because m_width also tells whether light has been
// reached before.
class CScannerSCSI::ApertureSearch {
public:
    // The scanner delivers single lines, and its light has been measured.
    ApertureSearch(CScannerSCSI& scanner, double origin, double end)
        : m_scanner(scanner),
          m_take(scanner.m_light.take),
          m_home(scanner.GetHomePosition(false)),
          m_open(scanner.m_light.centreMeans[1] * 4 / 5),
          m_shut(m_open / 3),
          m_origin(origin),
          m_end(end) {}

    // Apertures found before a failure or a stop stay in the list, so the caller must go by the
    // status.
    ScanStatus Run(std::int32_t code, std::vector<HolderAperture>& apertures) {
        double start = m_origin;
        Outcome outcome;
        while ((outcome = FindFocusRange(start)) == Outcome::kFound) {
            apertures.push_back(
                MakeAperture(code, apertures.size() + 1, m_top - m_origin, m_bottom - m_top, m_width));
            start = m_bottom;
        }
        // This must be asked first: a stopped search reads 0 everywhere, which looks like a holder
        // without more light.
        if (m_scanner.m_link.IsStopped()) return ScanStatus::kCancelled;
        if (outcome != Outcome::kNoMoreLight || apertures.empty()) return ScanStatus::kInvalidFrame;
        // The stretch from the last aperture's lower end to the end of the search becomes one more
        // entry, with the width that was measured last.
        apertures.push_back(
            MakeAperture(code, apertures.size() + 1, start - m_origin, m_end - start, m_width));
        return ScanStatus::kOK;
    }

private:
    // Running out of light is the regular end of a search, while an edge that isn't found makes
    // Run fail.
    enum class Outcome { kFound, kNoMoreLight, kEdgeNotFound };

    // A hole that is too short for a frame is passed over once.
    Outcome FindFocusRange(double start) {
        // The width stays 0 until light is first reached. Later searches begin at the end of an
        // aperture and must step over part of the bar to stand in the dark.
        const bool isFirst = m_width == 0;
        if (!isFirst) start += kBar;
        for (std::int32_t attempt = 0; attempt < 2; ++attempt) {
            if (const Outcome outcome = FindLowerEdge(start); outcome != Outcome::kFound) return outcome;
            // Light up to the end comes from behind the holder.
            if (!FindUpperEdge(m_top + kBar)) return isFirst ? Outcome::kEdgeNotFound : Outcome::kNoMoreLight;
            if (m_bottom - m_top > kShortestAperture) return Outcome::kFound;
            start = m_bottom + kBar;
        }
        return Outcome::kEdgeNotFound;
    }

    // Coarsely forwards into the light, then finely back out of it.
    Outcome FindLowerEdge(double start) {
        if (start + kShortestAperture >= m_end) return Outcome::kNoMoreLight;
        // The start must lie in the dark, or the edge would be somewhere before it.
        if (MeasureAt(start) > m_shut) return Outcome::kEdgeNotFound;
        // Skipping 0.6 cm loses no edge, since the fine steps can go back as far as the start.
        double place = start + 3 * kCoarseStep;
        while (MeasureAt(place) < m_open) {
            place += kCoarseStep;
            if (place > m_end) return Outcome::kNoMoreLight;
        }
        // The width must be taken now, while the last line is fully lit; the fine steps replace it
        // with darker ones.
        m_width = MeasureWidth();
        // With light first seen at 4.1 and the edge at 4.01, this looks at 4.075, 4.05, 4.025 and
        // 4.0, and stops there. The top is thus the first place that is shut, just outside the
        // aperture.
        do {
            place -= kFineStep;
            if (place < start) return Outcome::kEdgeNotFound;
        } while (MeasureAt(place) > m_shut);
        m_top = place;
        return Outcome::kFound;
    }

    // False means either that the light isn't open at the start or that no shadow comes before the
    // end.
    bool FindUpperEdge(double start) {
        if (start + kCoarseStep >= m_end || MeasureAt(start) < m_open) return false;
        const auto findShadow = [this](double place, double step) {
            while (place <= m_end && MeasureAt(place) > m_shut)
                place += step;
            return place;
        };
        const double shadow = findShadow(start + kCoarseStep, kCoarseStep);
        if (shadow > m_end) return false;
        // If the shadow was met at 8.0, then 7.8 was still lit, and the fine steps begin at 7.7 to
        // be surely in the light.
        m_bottom = findShadow(shadow - 1.5 * kCoarseStep, kFineStep);
        return m_bottom <= m_end;
    }

    // The green level in the middle of the sensor; 0 once the search is stopped.
    double MeasureAt(double place) {
        // A level of 0 counts as dark, so the loops of both edge finders run out without moving
        // the motor any more.
        if (m_scanner.m_link.IsStopped()) return 0;
        m_scanner.MovePositionMotor(m_home + ClampPosition(place * kStepsPerCentimetre));
        m_scanner.m_link.GetProgress().SetFraction(
            std::clamp((place - m_origin) / (m_end - m_origin), 0.0, 1.0));
        m_line = m_scanner.ReadFullLine(m_take);
        const std::int32_t centre = m_scanner.GetCentreAtTake(m_take);
        return GetColourMeans(m_line, centre - 50, centre + 50)[1];
    }

    // Of the light in the last line, between the third dark pixel on each side.
    double MeasureWidth() const {
        const auto end = static_cast<std::int32_t>(m_line.size() / 3);
        const auto walk = [&](std::int32_t direction) {
            std::int32_t pixel = m_scanner.GetCentreAtTake(m_take);
            // Dark pixels needn't be neighbours, so up to two specks of dust on each side don't
            // end the walk. Without a third one it ends at the border of the line.
            for (std::int32_t dark = 0; pixel > 0 && pixel < end; pixel += direction) {
                if (m_line[3 * pixel + 1] <= m_shut && ++dark == 3) break;
            }
            return pixel;
        };
        // With take 2 and 4000 pixels per inch, 2000 pixels are one inch, or 2.54 cm.
        return (walk(1) - walk(-1)) * m_take * kCentimetresPerInch / m_scanner.m_opticResolution;
    }

    CScannerSCSI& m_scanner;
    std::int32_t m_take;
    std::int32_t m_home;
    // The levels above which the light path is open, and below which it is shut.
    std::int32_t m_open;
    // For a measured green level of 30000 the light is open from 24000 and shut up to 8000. Levels
    // between count as neither, so a blurred edge isn't taken for full light.
    std::int32_t m_shut;
    double m_origin;
    double m_end;
    // The line read at the latest place, which MeasureWidth looks at again.
    Samples m_line;
    double m_top = 0;
    double m_bottom = 0;
    double m_width = 0;
};

// The widest frame that the inserted holder can have.
FrameId CScannerSCSI::GetApertureSearchFrame() const {
    if (GetHolderType() == kHolderFocusTarget) return kFrameFeeder;
    if (IsModel({kScannerT50, kScannerT70}) && m_pageStatus.IsSlideInPosition()) return kFrameSlide;
    return m_model == kScannerT70 ? kFrame4x5 : m_model == kScannerT20 ? kFrameFixed24x36x4 : kFrame120x170;
}

ScanStatus CScannerSCSI::MeasureApertures(std::vector<HolderAperture>& apertures) {
    CProgress& progress = m_link.GetProgress();
    // The frame is the one that CalibrateHolderFocus has put into the description, so that
    // override must be in force here.
    SetFrame(Describe().GetFrame(), -1);
    std::int32_t code = 0;
    if (m_model == kScannerT20) {
        MeasureLight();
        SendFrameIdWindow(m_light.take);
    } else {
        progress.SetTitle(GetCatalogueText(kMessFrameStuff, kReadingCodeText).c_str());
        // Unlike the branch above, this one has no light measurement of its own: the search uses
        // the figures as they stand after the code was read.
        if (const ScanStatus status = ReadHolderCode(code, true, nullptr); status != ScanStatus::kOK)
            return status;
        if (code < 0) return ScanStatus::kInvalidFrame;
    }
    const double origin = m_model == kScannerT20 ? 5.86 : 2.9;
    // On the T20 the search runs from 5.86 to 5.86 + 1 + 15.4 = 22.26 cm. The code is still 0
    // there and doesn't choose the length.
    double length = m_model == kScannerT20 ? 15.4 : GetSearchLength(code);
    if (const double longest = GetFrameManager().GetMaxHolderLength(m_formatKind); longest > 0) {
        length = std::min(length, longest);
    }
    progress.SetTitle(GetCatalogueText(kMessFrameStuff, kMeasuringText).c_str());
    return ApertureSearch(*this, origin, origin + 1 + length).Run(code, apertures);
}

ScanStatus CScannerSCSI::CalibrateHolderFocus(std::vector<HolderAperture>& apertures) {
    apertures.clear();
    // Declared before the operation, which holds a pointer to it, so that the window is destroyed
    // after it.
    const std::unique_ptr<CProgress> window = gMessageFactory ? gMessageFactory->CreateProgress() : nullptr;
    const Operation operation(m_link, window.get());
    if (!EnsureConnected()) return GetConnectionFailure();
    if (!HasModePages()) return ScanStatus::kNotSupported;
    m_link.GetProgress().Start(1000, GetCatalogueText(kMessFrameStuff, kHolderCalibrationTitle).c_str());
    m_link.GetProgress().SetCancelable(false);
    m_scanActive = true;

    const DescriptionOverride description(*this, GetApertureSearchFrame());
    const ScanStatus status = FinishCalibrationScan(MeasureApertures(apertures));
    // Reached after a failed measurement too, and while the override still holds.
    SetScannerMode(kModeHome);
    return status;
}
