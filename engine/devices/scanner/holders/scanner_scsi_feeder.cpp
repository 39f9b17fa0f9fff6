// The slide and strip feeders, and the transport of a film strip.

#include <algorithm>
#include <cstdlib>
#include <sstream>

#include "engine/devices/scanner/scanner_codes.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/imagemodel/image_description.h"

namespace {

constexpr std::uint8_t kHwiFeederTest = 0xCF;
// Flags of a feeder move.
constexpr std::uint8_t kMoveAgain = 1;
constexpr std::uint8_t kMoveBackwards = 4;

constexpr const char* kStripCounterFile = "VodazadiRidevir";

// A missing label or text that is no number gives 0, and a negative number becomes 0 as well. The
// upper limit leaves room for CountStripEvent to add 1 without overflow.
std::int32_t ReadNumberAfter(const std::string& text, std::string_view label) {
    const std::size_t place = text.find(label);
    std::int32_t number = 0;
    if (place != std::string::npos) std::istringstream(text.substr(place + label.size())) >> number;
    return std::clamp(number, 0, 1'000'000'000);
}

}  // namespace

std::int32_t CScannerSCSI::GetHolderSlotCount() const {
    return GetHolderType() == kHolderSlideFeeder ? 10 : GetHolderType() == kHolderStripFeeder ? 50 : 0;
}

FeederResult CScannerSCSI::MoveFeederToCurrentSlot() {
    return MoveFeederToPosition(Describe().GetFeederPosition());
}

// Position -1 sends the feeder to its reference, 0 puts the slide back, and higher numbers ask for
// a slot. Without a holder there is nothing to move, which counts as success.
FeederResult CScannerSCSI::MoveFeederToPosition(std::int32_t position) {
    if (GetHolderType() == kHolderNone) return FeederResult::kOK;
    const Operation operation(m_link);
    m_link.WaitUntilReady();
    m_link.WaitUntilIdle();
    // What has stumbled before the slide moves isn't the feeder's failure.
    m_link.ReportTransportErrors();
    FeederResult result = FeederResult::kOK;
    if (position == -1) {
        MoveMotor(0, MotorOperation::kReference, ScannerMotor::kFeeder);
    } else {
        result = ChangeSlide(position);
    }
    m_link.WaitUntilReady();
    // Errors of the move outrank what ChangeSlide returned, but a stuck slide is still remembered
    // as such.
    const bool hadErrors = m_link.ReportTransportErrors();
    m_isSlideStuck = result == FeederResult::kSlideNotPlaced;
    m_hasToldOfJam = hadErrors || m_isSlideStuck;
    return hadErrors || m_link.IsAborted() ? FeederResult::kDeviceError : result;
}

void CScannerSCSI::PutSlideBack() {
    // After a jam or an error that was already reported, another move would only bring up the same
    // trouble again.
    if (!m_hasToldOfJam) (void)MoveFeederToPosition(0);
}

FeederResult CScannerSCSI::ChangeSlide(std::int32_t position) {
    // Slots run from 1 to one below the count, so 1 to 9 in the slide feeder.
    const auto isPlace = [this](std::int32_t slot) { return slot >= 1 && slot < GetHolderSlotCount(); };
    const std::optional<std::int32_t> current = ReadFeederPosition();
    if (!current) return FeederResult::kDeviceError;
    // A reading outside the slots says nothing about the slide, so the slot remembered from
    // earlier stays in force.
    if (isPlace(*current)) m_feederSlot = *current;
    // The slide in the gate must go back to its own slot before the feeder turns to another. If
    // the wanted slot is the present one, this is skipped.
    if (position != m_feederSlot && m_feederSlot >= 1 && !ReturnSlide())
        return m_link.IsStopped() ? FeederResult::kDeviceError : OfferStuckSlide();
    // The remembered slot changes only once the move is accepted. MoveFeederToPosition still
    // replaces this result if it finds transport errors.
    if (!MoveFeederToSlot(position)) return FeederResult::kOK;
    m_feederSlot = position;
    // Another slide in the gate would be taken for the one that was asked for.
    const std::optional<std::int32_t> reached = ReadFeederPosition();
    // Only a readable slot that differs from the wanted one proves a wrong slide: asked for 5 and
    // reading 3, the feeder is remembered at 3 and the slide is offered as stuck.
    if (position < 1 || !reached || *reached == position || !isPlace(*reached)) return FeederResult::kOK;
    m_feederSlot = *reached;
    return OfferStuckSlide();
}

// Where the user can reach it.
FeederResult CScannerSCSI::OfferStuckSlide() {
    const std::int32_t feederHome = m_pageDrum.GetPosition(DrumPosition::Fhom);
    // A drum position of -1 stands for none, and a fixed distance is used. At the 11300 steps per
    // centimetre of the aperture search, it is about 10.8 cm before home.
    MovePositionMotor(GetHomePosition(false) + (feederHome == -1 ? -122500 : ClampPosition(feederHome)));
    ShowCatalogueText(kMessScanner, kTextSlideNotPlaced);
    SetScannerMode(kModeHome);
    return FeederResult::kSlideNotPlaced;
}

// The feeder must not move on while a slide is stuck halfway.
bool CScannerSCSI::ReturnSlide() {
    constexpr std::int32_t firstFirmwareThatRetries = 162;
    MoveMotor(0, MotorOperation::kSelectSlot, ScannerMotor::kFeeder);
    // The strip feeder is taken at its word, as the check below looks for the picture of a slide
    // holder's line.
    if (GetHolderType() == kHolderStripFeeder) return true;
    for (std::int32_t attempt = 0; attempt < 3 && !m_link.IsAborted(); ++attempt) {
        if (CheckSlidePosition()) return true;
        // From version 162 on, the loop only looks again. For older firmware it moves to the slot
        // and back once more before the next look.
        if (m_firmwareVersion >= firstFirmwareThatRetries || m_link.IsStopped()) continue;
        MoveMotor(m_feederSlot, MotorOperation::kSelectSlot, ScannerMotor::kFeeder);
        MoveMotor(0, MotorOperation::kSelectSlot, ScannerMotor::kFeeder, kMoveAgain);
    }
    return false;
}

// The long feeder has play, so it always reaches a slot from below.
bool CScannerSCSI::MoveFeederToSlot(std::int32_t slot, std::uint8_t extra) {
    const Operation operation(m_link);
    const std::optional<std::int32_t> current = ReadFeederPosition();
    if (!current) return false;
    // From slot 20 to slot 5 the feeder first goes back to 4 and then up to 5. Nothing lies below
    // slot 1, so there it goes to the reference first.
    if (GetHolderType() == kHolderStripFeeder && slot > 0 && slot < *current &&
        *current < GetHolderSlotCount()) {
        MoveMotor(std::max(slot - 1, 1), MotorOperation::kSelectSlot, ScannerMotor::kFeeder, kMoveBackwards);
        if (slot == 1) MoveMotor(0, MotorOperation::kReference, ScannerMotor::kFeeder);
    }
    // The result tells only that the command was accepted, not that the slot was reached, which is
    // why ChangeSlide reads the position again.
    const bool isAccepted = WriteParameter(slot, MotorOperation::kSelectSlot, ScannerMotor::kFeeder, extra);
    m_link.WaitUntilIdle();
    return isAccepted;
}

// 0 when the line is bright for 1.5 cm around its centre and dark from 2.2 to 5.5 cm on both sides; else the
// motor steps to the next place to look at.
std::int32_t CScannerSCSI::JudgeSlideLine(Samples line) const {
    const std::int32_t take = m_light.take;
    // A dark mean of 200 gives a limit of 600, and one of 400 is held at 1000. The bright limit is
    // 20000 for a centre mean of 30000, but never below 2500.
    const std::int32_t dark = std::min(3 * m_light.darkMean, 1000);
    const std::int32_t bright = std::max(m_light.centreMeans[1] * 2 / 3, 2500);
    const Samples pixels = line.subspan(3 * GetSensor().GetEdgeMargin(take));
    // At take 4 and 4000 pixels per inch, 1.5 cm are about 590 pixels from the centre. Places
    // beyond the sensor are moved to its border.
    const auto toPixel = [&](double centimetres) {
        const double pixel =
            GetCentreAtTake(take) + centimetres * m_opticResolution / (take * kCentimetresPerInch);
        return std::clamp(SaturateToInt(pixel), 0, GetSensor().pixels / take);
    };
    const auto hasMany = [&](double from, double to, auto isWrong) {
        std::int32_t count = 0;
        for (std::int32_t x = toPixel(from), end = toPixel(to); x < end; ++x) {
            count += isWrong(pixels[3 * x + 1]);
        }
        // Up to nine wrong pixels are put down to dust or noise.
        return count >= 10;
    };
    const auto isLit = [dark](std::int32_t level) { return level > dark; };
    // The order decides when several things are wrong: a fully lit line gives -1000 here, while a
    // fully dark one passes this test and gives 1000 at the next.
    if (hasMany(-5.5, -2.2, isLit)) return -1000;
    if (hasMany(-1.5, 1.5, [bright](std::int32_t level) { return level < bright; })) return 1000;
    return hasMany(2.2, 5.5, isLit) ? -1000 : 0;
}

bool CScannerSCSI::CheckSlidePosition() {
    // Where the place can't be checked, the slide counts as returned.
    if (!HasModePages() || !GetTransport()) return true;
    const Operation operation(m_link);
    // The light comes first, since both the line's exposure and the limits in JudgeSlideLine are
    // taken from it.
    MeasureLight();
    SendLineWindow(m_light.take, m_light.integrationTime);
    MoveMotor(0, MotorOperation::kReference, ScannerMotor::kPosition);
    if (m_link.HasFailed()) return false;
    SetScannerMode(kModeFrameID);
    m_link.WaitUntilIdle();
    m_link.RefreshPage(m_pageDrum);

    std::int32_t position = RequirePosition();
    // Five lines are judged at most, so the last of them lies no more than 4000 steps from the
    // first. The move after the fifth isn't looked at any more.
    for (std::int32_t attempt = 0; attempt < 5 && !m_link.IsAborted(); ++attempt) {
        const std::int32_t move = JudgeSlideLine(ReadFullLine(m_light.take));
        if (move == 0) return true;
        position += move;
        MovePositionMotor(position);
    }
    return false;
}

// --- The strip transport ---

void CScannerSCSI::MoveStrip(float centimetres) {
    constexpr double stepsPerCentimetre = 3100;
    const Operation operation(m_link);
    SetScannerMode(kModeHome);
    m_link.WaitUntilIdle();
    // The strip has a motor at each end, and both must count alike.
    const std::optional<std::int32_t> first = ReadParameter(ScannerMotor::kFeeder);
    const std::optional<std::int32_t> second = ReadParameter(ScannerMotor::kStripCounter);
    if (!first || !second || m_link.HasFailed()) return;
    // Differences of up to 10 steps are tolerated; beyond that the second counter takes over the
    // value of the first.
    if (std::abs(ClampPosition(*first) - ClampPosition(*second)) > 10)
        WriteParameter(ClampPosition(*first), MotorOperation::kSetCounter, ScannerMotor::kStripCounter);
    // The count falls as the strip advances: from 20000, an advance of 3.5 cm is 10850 steps and
    // leads to 9150.
    MoveMotor(ClampPosition(*first) - ClampPosition(centimetres * stepsPerCentimetre),
              MotorOperation::kMoveTo, ScannerMotor::kStrip);
}

// The flag is added as a number, so one call raises exactly one of the two counts: 12 pictures and
// 3 returns become 13 and 3, or 12 and 4. The file is written anew with just these two lines.
void CScannerSCSI::CountStripEvent(bool isReturn) {
    const CFileSpec file = GetFileInFolder(m_folder, kStripCounterFile);
    const std::string text = ReadScannerFile(file).value_or("");
    WriteScannerFile(file, "Pictures:\t" + std::to_string(ReadNumberAfter(text, "Pictures:") + !isReturn) +
                               "\nReturn:\t" + std::to_string(ReadNumberAfter(text, "Return:") + isReturn) +
                               "\n");
}

// --- Maintenance ---

void CScannerSCSI::SendFeederCommand(std::int32_t index) {
    // The index picks a single bit of the command's last byte, so 3 sends 8; other indexes than 0
    // to 4 are ignored.
    if (!HasModePages() || index < 0 || index > 4) return;
    const Operation operation(m_link);
    (void)m_link.Send({kHwiFeederTest, 0, 0, static_cast<std::uint8_t>(1 << index)});
    m_link.WaitUntilReady();
}

void CScannerSCSI::SendFeederMountCommand() {
    if (!HasModePages()) return;
    const Operation operation(m_link);
    // Its size is also sent in the command, so the two stay in step if the record changes.
    constexpr std::uint8_t record[] = {7, 3, 0, 1};
    (void)m_link.Send({kHwiIOSet, 0, 0, 0, 1, 0, 0, 0, sizeof record}, record);
    m_link.Delay(10);
}
