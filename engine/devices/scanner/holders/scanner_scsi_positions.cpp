// Known places of the drum and the carriage, and the searches that find them.

#include <algorithm>
#include <array>
#include <string>

#include "engine/devices/scanner/calibration/white_line.h"
#include "engine/devices/scanner/scan/description_override.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/frames/frame_manager.h"

namespace {

// Marks a home position that the drum page doesn't hold. Zero can't serve for that, since it is a
// valid position.
constexpr std::int32_t kUnsetPosition = -1;
// The window sent by FindHomePosition and the lines read by SearchHomeMark must use the same take.
constexpr std::int32_t kHomeSearchTake = 4;

// Whether the left, the middle and the right of a line are bright.
using LightPattern = std::array<bool, 3>;
constexpr LightPattern kAllDark = {false, false, false};
constexpr LightPattern kAllBright = {true, true, true};
constexpr LightPattern kNotch = {false, true, false};

// The sign of limit minus start gives the direction of the coarse search. The pattern atStart must
// show at start before anything moves towards limit.
struct HomeSearch {
    std::int32_t start = 0;
    std::int32_t limit = 0;
    LightPattern atStart = kAllBright;
    LightPattern sought = kNotch;
    // How many samples beside the middle the line is looked at.
    std::size_t reach = 2400;
};

// Only the kScannerTQ plan uses home. An unlisted model gets start and limit both 0, so its search
// takes no step and finds nothing.
HomeSearch PlanHomeSearch(std::int32_t model, bool flatbed, std::int32_t home) {
    switch (model) {
        case kScannerT50:
        case kScannerT70:
            return {5000, -35000};
        case kScannerT55:
            return flatbed ? HomeSearch{40000, 60000, kAllDark, kAllBright} : HomeSearch{180000, 143000};
        case kScannerT40:
            return {-30000, -67000};
        case kScannerT20:
            return {0, 35000};
        case kScannerTQ:
            return {home + 15000, home + 45000, kAllDark, kAllBright, 1800};
        default:
            return {};
    }
}

}  // namespace

// --- The home position ---

std::int32_t CScannerSCSI::GetHomePosition(bool flatbed) {
    if (!HasModePages() || !GetTransport()) return 0;
    const Operation operation(m_link);
    const bool isMediumFormat = m_holderConfiguration == kCategoryMediumFormat;
    DrumPosition which = m_model != kScannerTQ ? DrumPosition::Home
                         : isMediumFormat      ? DrumPosition::SecondHome
                                               : DrumPosition::ThirdHome;
    if (flatbed) which = DrumPosition::FlatbedHome;

    // The places are tried in order: the current page, then the stored page, then a fixed value
    // for the model. Only a position read from a page is clamped.
    m_link.RefreshPage(m_pageDrum, PageSet::Any);
    std::int32_t home = m_pageDrum.GetPosition(which);
    if (home == kUnsetPosition && m_model == kScannerTQ && !isMediumFormat)
        home = m_pageDrum.GetPosition(DrumPosition::Home);
    if (home == kUnsetPosition) {
        CModePageDrum stored;
        m_link.RefreshPage(stored, PageSet::Stored);
        home = stored.GetPosition(which);
    }
    if (home != kUnsetPosition) return ClampPosition(home);

    if (flatbed) return 44000;
    if (m_model == kScannerTQ && isMediumFormat) return -19200;
    return m_model == kScannerT55   ? 159000
           : m_model == kScannerT40 ? -38000
           : m_model == kScannerT20 ? 0
                                    : 26500;
}

// Zero and negative codes both count as no holder. The feeder is left where it is, but
// ReadHolderCode still overwrites m_holderCode.
bool CScannerSCSI::HoldsFilmHolder() {
    std::int32_t code = 0;
    if (!IsModel({kScannerT50, kScannerT55, kScannerT70})) return false;
    return ReadHolderCode(code, false, nullptr) == ScanStatus::kOK && code > 0;
}

// Returns -1 if a film holder is in or the start looks wrong, and 0 if the mark isn't found. Other
// negative results can be real positions, as the searches of several models run below zero.
std::int32_t CScannerSCSI::FindHomePosition(bool flatbed) {
    const Operation operation(m_link);
    // Its edges look like the mark.
    if (!flatbed && HoldsFilmHolder()) return -1;
    const FrameId frameId = m_model == kScannerTQ ? GetFrameManager().GetDefaultFrame()
                            : flatbed             ? kFrameFlatbed60x180
                                                  : kFrame60x60;
    const DescriptionOverride description(*this, frameId);
    CheckLightWarmUp();
    SetFrame(frameId, -1);
    SendLineWindow(kHomeSearchTake, 15000);
    MoveMotor(0, MotorOperation::kReference, ScannerMotor::kPosition);
    SetScannerMode(kModeWhiteCalibration);

    const std::int32_t position = SearchHomeMark(flatbed);
    // The scanner keeps the search's exposure, in which no holder's code can be read.
    m_light = {};
    SetScannerMode(kModeHome);
    if (position <= 0) return position;
    // On these two models the mark lies beyond home. A kScannerTQ edge found at 60000 gives 60000
    // - 33500 = 26500.
    return position - (m_model == kScannerT20 ? 7500 : m_model == kScannerTQ ? 33500 : 0);
}

// Coarsely to the mark, then finely to where all light ends.
std::int32_t CScannerSCSI::SearchHomeMark(bool flatbed) {
    const HomeSearch plan =
        PlanHomeSearch(m_model, flatbed, m_model == kScannerTQ ? GetHomePosition(false) : 0);
    // Compares three places on the line with the pattern. With a reach of 2400 these are samples
    // 600, 3000 and 5400. An aborted read never matches, whatever the line holds.
    const auto shows = [&](std::int32_t position, const LightPattern& pattern) {
        constexpr std::size_t middle = 3000;
        MovePositionMotor(position);
        const Samples line = ReadFullLine(kHomeSearchTake);
        const auto isBright = [&](std::size_t sample) { return AverageAround(line, sample, 40) > 3000; };
        return !m_link.IsAborted() && pattern == LightPattern{isBright(middle - plan.reach), isBright(middle),
                                                              isBright(middle + plan.reach)};
    };
    // Steps before it looks, so the starting position itself is never tested. From 5000 down to
    // -35000 by 500, the first look is at 4500 and the last at -35000.
    const auto search = [&](std::int32_t position, std::int32_t limit, std::int32_t step,
                            const LightPattern& pattern) -> std::optional<std::int32_t> {
        while ((step > 0 ? position < limit : position > limit) && !m_link.IsStopped()) {
            position += step;
            // Position 0 would read as a failure.
            if (shows(position, pattern) && (position != 0 || pattern != kAllDark)) return position;
        }
        return std::nullopt;
    };

    // A wrong pattern here means that the carriage isn't on the expected side of the mark, so a
    // search in the planned direction would prove nothing.
    if (!shows(plan.start, plan.atStart)) return -1;
    const bool runsUp = plan.limit > plan.start;
    const std::optional<std::int32_t> mark = search(plan.start, plan.limit, runsUp ? 500 : -500, plan.sought);
    if (!mark) return 0;
    // Either way the fine search runs downwards. After an upward coarse search it goes back at
    // most 1000, which is two coarse steps; after a downward one it carries on, up to 7000 past
    // the limit.
    if (m_model != kScannerT20)
        return search(*mark, runsUp ? *mark - 1000 : plan.limit - 7000, -100, kAllDark).value_or(0);

    // The T20 has passed its edge from the other side, and comes back to it.
    const std::optional<std::int32_t> edge = search(*mark, plan.limit + 7000, 100, kAllDark);
    // Starts 600 above the edge so that the notch is again met on the way down. For an edge at
    // 20000 the looks run from 20500 to 13000 at the furthest.
    return edge ? search(*edge + 600, *edge - 7000, -100, kNotch).value_or(0) : 0;
}

// --- The drum offset ---

// The last offset at which the holder's code can still be read.
std::int32_t CScannerSCSI::FindDrumEdge() {
    // DecodeHolderLine multiplies by this mean, so zero would give it no light level.
    // FindHomePosition leaves m_light cleared.
    if (m_light.centreMeans[1] == 0) MeasureLight();
    // DecodeHolderLine divides by the take, which therefore mustn't be zero.
    const std::int32_t take = std::max(m_light.take, 1);
    SendFrameIdWindow(take);
    const std::int32_t base = RequirePosition();
    ReadIntegrationTime(true);
    std::optional<std::int32_t> edge;
    // Coarse steps look for the first readable code, then fine ones follow it until it is lost. If
    // it reads from 2500 to 2900, the offsets are 0, 2500, 2700, 2900 and 3100, and the result is
    // 2900. A negative code ends the loop at once.
    for (std::int32_t offset = 0; !m_link.IsStopped();) {
        const std::int32_t code = DecodeHolderLine(take);
        if (code > 0) {
            edge = offset;
            offset += 200;
        } else if (code == 0 && !edge && offset <= 5000) {
            offset += 2500;
        } else {
            break;
        }
        // A code that still reads at 10000 ends here with that edge, which MeasureDrumOffset
        // rejects because no end was found.
        if (offset > 10000) break;
        MovePositionMotor(base + offset);
    }
    return edge.value_or(0);
}

void CScannerSCSI::MeasureDrumOffset() {
    constexpr std::int32_t usualEdge = 2835;
    if (!HasModePages()) return;
    const Operation operation(m_link);
    // Cleared first, so that a failed measurement leaves no correction instead of the previous
    // one.
    m_drumOffset = 0;
    SelectCalibrationFrame();
    const std::int32_t edge = FindDrumEdge();
    // An edge of 0 can mean that no code was read, so it isn't used. An edge of 2900 gives an
    // offset of 65.
    if (edge > 0 && edge < 10000) m_drumOffset = edge - usualEdge;
    // FindDrumEdge leaves the window for reading holder codes in place, so the one for scanning
    // has to be sent again.
    ProgramScanWindow(m_scanIntegration);
    if (GetDebugValue(DebugValue::kScannerService) == 3) {
        m_link.GetProgress().SetText(("Drum offset: " + std::to_string(m_drumOffset)).c_str());
    }
}

// --- Service positions ---

ScanStatus CScannerSCSI::PrepareMonitor(FrameId frameId, bool keepFrame, bool keepPosition) {
    const Operation operation(m_link);
    if (!EnsureConnected()) return GetConnectionFailure();
    // Read before the warm-up and the frame change, either of which may move the drum; it is put
    // back below if it did.
    const std::int32_t position = keepPosition ? RequirePosition() : 40000;
    CheckLightWarmUp();
    SetFrame(frameId, -1, keepFrame);
    if (HasModePages()) {
        if (keepPosition && RequirePosition() != position) MovePositionMotor(position);
        m_startPosition = position + m_drumOffset;
        SendLineWindow(1);
        SetScannerMode(kModeMonitor);
    } else {
        MoveHome();
        ReadTestLines();
    }
    return ReportStop();
}

// Expects the window that PrepareMonitor set up with take 1. Taking the samples from the end of
// the line drops whatever precedes the three channels. The result is a view, not a copy, and is
// empty after a stop or a failure.
std::span<const std::uint16_t> CScannerSCSI::ReadMonitorLine() {
    const Operation operation(m_link);
    const Samples line = ReadFullLine(1).last(3 * std::size_t(GetSensor().pixels));
    return ReportStop() == ScanStatus::kOK ? line : Samples();
}

ScanStatus CScannerSCSI::ParkRailForCleaning() {
    const Operation operation(m_link);
    if (!EnsureConnected()) return GetConnectionFailure();
    if (!UsesExtendedWindow()) return ScanStatus::kNotSupported;
    SetFrame(kFrame24x36, -1);
    MoveHome();
    SendWindow({.purpose = WindowPurpose::kTestLines, .length = 1, .modeBits = kWindowExtended});

    SetFrame(kFrame60x60, -1);
    // Has to follow SetFrame and precede the window, so that the shift applies to the second
    // frame.
    m_startPosition += 75000;
    SendWindow({.purpose = WindowPurpose::kTestLines,
                .width = GetSensor().pixels,
                .length = 1,
                .modeBits = kWindowExtended});
    ReadFullLine(1);
    ReadFullLine(1);
    m_link.WaitUntilReady();
    m_link.Delay(60);
    // Checked before the power is cut, so a stop or a failure up to here leaves the scanner on.
    // Either one is returned as cancelled.
    if (ReportStop() != ScanStatus::kOK) return ScanStatus::kCancelled;

    constexpr std::uint8_t powerOff[] = {0};
    m_link.WriteBufferBlock({.code = 1, .address = 792, .last = true}, powerOff);
    // It may go off before it has answered.
    m_link.Resume();
    return ScanStatus::kOK;
}
