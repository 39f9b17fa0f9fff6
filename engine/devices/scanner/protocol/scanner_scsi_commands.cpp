// The scanner's single commands: windows, modes, motors, the light and the service commands.

#include <algorithm>

#include "common/saturate.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/imagemodel/image_description.h"

namespace {

constexpr std::uint8_t kHwiResetLog = 0xEE;
constexpr std::uint8_t kHwiDebugValues = 0xEF;

constexpr std::uint8_t Byte(auto value) {
    return static_cast<std::uint8_t>(value);
}

}  // namespace

// --- Windows ---

ScanWindow CScannerSCSI::MakeWindow(ScanWindow area) const {
    // The scanner's own state overwrites these fields, whatever the caller put in them. A window
    // that needs other positions has to go to SetWindow directly.
    area.startPosition = m_startPosition;
    area.zoomPosition = m_positions.zoom;
    area.focusPosition = m_positions.focus;
    area.opticResolution = m_opticResolution;
    area.reflectiveFrame = m_isReflective;
    area.onFlatbed = IsReflectiveHolder();
    return area;
}

// The factors, the line offset and the ring depth come from m_window, not from the window passed
// in. A refusal is not returned: it stays among the link's sense errors.
void CScannerSCSI::SetWindow(const ScanWindow& window) {
    if (!GetTransport()) return;
    const std::vector<std::uint8_t> list = BuildWindowList(
        window, {.model = m_model,
                 .resolutionFactor = m_resolutionFactor,
                 .lineFactor = m_window.GetLineFactor(),
                 .colourLineOffset = m_window.GetColourLineOffset(),
                 .ringDepth = m_window.GetRingDepth(),
                 .whiteLines = GetWhiteLineCount(),
                 .darkLines = GetDarkLineCount(),
                 .glassWhiteInUse = window.onFlatbed && window.reflectiveFrame && IsGlassWhiteInUse(),
                 .adaptiveLight = Describe().GetAdaptiveLight(),
                 .lightLevel = m_flashSetting});
    (void)m_link.Send(MakeCdb(kHwiSetWindow, 0, static_cast<std::uint32_t>(list.size())), list);
    m_link.WaitUntilReady();
}

void CScannerSCSI::SendWindow(const ScanWindow& area) {
    SetWindow(MakeWindow(area));
}

void CScannerSCSI::SendLineWindow(std::int32_t take, std::int32_t integration) {
    SendWindow({.width = GetSensor().pixels / take, .length = 1, .take = take, .integration = integration});
}

// On the older protocols this ends a scan and parks.
void CScannerSCSI::SendEmptyWindow() {
    SendWindow({.purpose = WindowPurpose::kTestLines, .modeBits = GetWindowModeBits()});
}

// After parking, the older scanners must deliver a line before they hold their position for more.
void CScannerSCSI::ReadTestLines() {
    // The empty window parks, a one-line window is read twice into the same buffer, and only then
    // is that window sent again with the flag that holds the position.
    SendEmptyWindow();
    ScanWindow line{.purpose = WindowPurpose::kTestLines,
                    .width = GetSensor().pixels,
                    .length = 1,
                    .modeBits = GetWindowModeBits()};
    SendWindow(line);
    for (std::int32_t read = 0; read < 2; ++read) {
        ReadScanData(m_singleLine.data(), GetSensor().pixels, kSixteenBitSamples, 1);
    }
    m_link.WaitUntilReady();
    line.modeBits |= kWindowHoldsPosition;
    SendWindow(line);
}

// --- Modes and motion ---

bool CScannerSCSI::SetScannerMode(ScannerMode mode, std::uint8_t options, bool moveDrum) {
    // Without mode pages there is no mode to set, which counts as success. Otherwise true means
    // only that the operation was not aborted: a refusal leaves a sense error and still gives
    // true.
    if (!HasModePages()) return true;
    const Operation operation(m_link);
    m_link.WaitUntilIdle();
    // The options are split over two command bytes: bit 0 goes into byte 4, the others move down
    // by one into byte 2. Options 5 thus send 1 and 2.
    constexpr std::uint8_t data[2] = {};
    (void)m_link.Send(
        {kHwiSetScanMode, 0, Byte(options >> 1), mode, Byte(options & 1), moveDrum, 0, 0, sizeof data}, data);
    m_link.WaitUntilReady();
    return !m_link.IsAborted();
}

void CScannerSCSI::MoveHome() {
    const Operation operation(m_link);
    if (HasModePages()) {
        SetScannerMode(kModeHome);
    } else {
        SendEmptyWindow();
    }
}

void CScannerSCSI::StopAndPark() {
    m_scanFlag = true;
    EndScan();
    MoveHome();
}

void CScannerSCSI::SendScanCommand(ScanCommand command, std::uint8_t flags) {
    if (command == ScanCommand::kScan && IsReflectiveHolder()) command = ScanCommand::kFlatbedScan;
    constexpr std::uint8_t windowId[2] = {};
    (void)m_link.Send({kHwiScan, 0, flags, Byte(command), 1}, windowId);
    m_link.WaitUntilReady();
}

void CScannerSCSI::StopScanMotion() {
    (void)m_link.Send({kHwiScanStop});
}

std::optional<std::int32_t> CScannerSCSI::ReadParameter(ScannerMotor motor, std::uint8_t flag) {
    // A scanner without mode pages reads as 0; an empty result is kept for a read that failed.
    if (!HasModePages()) return 0;
    const Operation operation(m_link);
    std::array<std::uint8_t, 4> bytes;
    const Cdb cdb{kHwiMotorGet, 0, 0, 0, flag, Byte(motor), 0, 0, bytes.size()};
    if (m_link.Receive(cdb, bytes) != ScsiStatus::Good) return std::nullopt;
    // Lowest byte first: 10 27 00 00 is 0x2710, or 10000, and FF FF FF FF is -1. The array holds
    // no values until Receive has returned Good.
    return bytes[0] | bytes[1] << 8 | bytes[2] << 16 | bytes[3] << 24;
}

bool CScannerSCSI::WriteParameter(std::int32_t value, MotorOperation motion, ScannerMotor motor,
                                  std::uint8_t flag) {
    const Operation operation(m_link);
    // ReadPositionCounter makes the same exchange, so that a position read and a position written
    // concern the same motor.
    if (motor == ScannerMotor::kPosition && IsReflectiveHolder()) motor = ScannerMotor::kFeeder;
    const std::uint8_t bytes[] = {Byte(value), Byte(value >> 8), Byte(value >> 16), Byte(value >> 24)};
    const ScsiStatus status =
        m_link.Send({kHwiMotorMove, 0, Byte(motion), Byte(motor), flag, 0, 0, 0, sizeof bytes}, bytes);
    m_link.WaitUntilReady();
    return status == ScsiStatus::Good;
}

void CScannerSCSI::MoveMotor(std::int32_t value, MotorOperation operation, ScannerMotor motor,
                             std::uint8_t flag) {
    // WriteParameter waits until the scanner is ready, which does not say that the motors stand,
    // so the idle wait follows. A refused move shows only as a sense error.
    WriteParameter(value, operation, motor, flag);
    m_link.WaitUntilIdle();
}

void CScannerSCSI::MovePositionMotor(std::int32_t position) {
    MoveMotor(position, MotorOperation::kMoveTo, ScannerMotor::kPosition);
}

// Limited so that adding a move to whatever the device states cannot overflow.
std::optional<std::int32_t> CScannerSCSI::ReadPositionCounter() {
    const auto position =
        ReadParameter(IsReflectiveHolder() ? ScannerMotor::kFeeder : ScannerMotor::kPosition);
    return position ? std::optional(ClampPosition(*position)) : std::nullopt;
}

std::int32_t CScannerSCSI::RequirePosition() {
    const std::optional<std::int32_t> position = ReadPositionCounter();
    // The 0 returned below could pass for a real position, so callers must look for the abort
    // before they use it.
    if (!position) m_link.Abort();
    return position.value_or(0);
}

// --- The light and the exposure ---

// On goes the lamp that was off, whatever frame has been chosen since.
void CScannerSCSI::SwitchLight(bool on) {
    constexpr std::int32_t ticksUntilDark = 220;
    constexpr std::int32_t ticksUntilSteady = 600;
    if (!HasModePages()) return;
    const Operation operation(m_link);
    const std::uint8_t usual = m_isReflective ? 2 : m_model == kScannerT55 ? 8 : 1;
    const std::uint8_t source = on ? m_darkLamp.value_or(usual) : usual;
    const ScsiStatus status = m_link.Send({kHwiLightSet, 0, source, !on});
    // Without an answer it may be off.
    const bool isOff = status == ScsiStatus::Good ? !on : m_darkLamp || status != ScsiStatus::CheckCondition;
    // Good settles it as asked. After CHECK CONDITION the lamp counts as dark only if one was dark
    // before; after any other status it does, so that RequireLight switches it on again.
    m_darkLamp = isOff ? std::optional(source) : std::nullopt;
    // Started before the wait for ready, so that this wait counts towards the 10 seconds after
    // switching on, or the nearly 4 after switching off.
    m_lampTimer.Start(on ? ticksUntilSteady : ticksUntilDark);
    m_link.WaitUntilReady();
}

void CScannerSCSI::RequireLight() {
    if (m_darkLamp) SwitchLight(true);
    if (m_darkLamp) m_link.Abort();
    // Waits one tick at a time, so that an abort or a cancel ends the warm-up early.
    while (!m_lampTimer.IsExpired() && !m_link.IsStopped() && !m_link.Delay(1)) {
    }
}

// A lamp drifts while it warms up, so the dark level is trimmed again after 1, 2, 4, 8 and then every 15
// minutes.
void CScannerSCSI::CheckLightWarmUp(bool noWindowReset) {
    // Call it within an Operation: otherwise the scope in SetScannerMode is the outermost one,
    // which starts afresh and forgets an abort from RequireLight or RefreshPage.
    if (!HasModePages()) return;
    RequireLight();
    m_link.RefreshPage(m_pageMainboard);
    constexpr std::int16_t offsetAfterReset = 0x0800;
    const bool wasReset = std::ranges::all_of(std::array{0, 1, 2}, [this](int colour) {
        return m_pageMainboard.GetOffset(colour) == offsetAfterReset;
    });
    if (!wasReset && m_lampCycles != 0 && !m_warmUpTimer.IsExpired()) return;
    if (wasReset && !noWindowReset) {
        ProgramScanWindow(10000);
        ProgramScanWindow();
    }
    SetScannerMode(kModeBlackCalibration, 1);
    // Doubles the minutes until the next trim: 0 gives 1, then 2, 4 and 8, and 16 is cut to 15,
    // which makes 54000 ticks. A count of 0 also forces a trim above.
    m_lampCycles = std::clamp(2 * m_lampCycles, 1, 15);
    m_warmUpTimer.Start(m_lampCycles * 60 * kTicksPerSecond);
    if (m_model != kScannerTQ && GetDebugValue(DebugValue::kCalibrationReuse) != 3) m_shading.Invalidate();
}

std::int32_t CScannerSCSI::ReadIntegrationTime(bool readAgain) {
    if (!HasModePages()) return 0;
    if (readAgain) m_link.RefreshPage(m_pageMainboard);
    constexpr std::int32_t farBeyondLongest = 1'000'000;
    return std::clamp(m_pageMainboard.GetIntegrationTime(), 0, farBeyondLongest);
}

// Closes the electronic shutter of all three colours for a share of the exposure.
void CScannerSCSI::WriteExposureRegisters(std::int32_t percent) {
    if (!HasModePages()) return;
    constexpr double usualFactors[] = {1.0, 1.2, 1.3, 1.5};
    constexpr double fastFactors[] = {0.6, 0.6, 0.8, 1.0};
    const std::int32_t index = std::clamp(m_window.GetTake(), 1, 4) - 1;
    const double factor = IsModel({kScannerT70, kScannerTQ}) ? fastFactors[index] : usualFactors[index];
    // At 0 percent the page is not even read. Otherwise, with factor 1.0, an integration time of
    // 6411 gives (6411 - 11) / 64 = 100, and 50 percent of that is 50.
    const std::int32_t offset =
        percent == 0 ? 0 : SaturateToInt((ReadIntegrationTime(true) / factor - 11) / 64 * percent * 0.01);
    std::vector<std::uint8_t> records;
    for (std::int32_t colour = 1; colour <= 3; ++colour) {
        // The colour fills the high half of the third byte, with the offset's upper bits below it:
        // colour 1 and offset 300 (0x12C) give 5, 4, 0x11, 0x2C.
        records.insert(records.end(), {5, 4, Byte(16 * colour + (offset >> 8)), Byte(offset)});
    }
    (void)m_link.Send({kHwiIOSet, 0, 0, 0, 1, 0, 0, 0, Byte(records.size())}, records);
}

// --- Service ---

std::optional<bool> CScannerSCSI::SendSelfTest() {
    if (!HasModePages()) return std::nullopt;
    const Operation operation(m_link);
    if (!EnsureConnected()) {
        ShowScannerError(GetConnectionFailure());
        return std::nullopt;
    }
    // What has stumbled before it says nothing about the memory.
    m_link.ClearErrors();
    const ScsiStatus status = m_link.Send({kHwiSendDiagnostic, 0, 1});
    m_link.WaitUntilReady();
    // Reported before the verdict, so that a refusal is shown as well. Good together with errors
    // leaves the outcome open, hence no verdict; false means that the command was not accepted.
    const bool hadErrors = m_link.ReportTransportErrors();
    const bool isAccepted = status == ScsiStatus::Good;
    if (m_link.IsAborted() || (isAccepted && hadErrors)) return std::nullopt;
    return isAccepted;
}

void CScannerSCSI::ResetLogCounters() {
    if (!GetTransport() || GetDebugValue(DebugValue::kServiceMode) != 1) return;
    const Operation operation(m_link);
    (void)m_link.Send({kHwiResetLog, 0, 0xFF, 1, 1, 0x20});
}

bool CScannerSCSI::SendDebugValues(std::int32_t a, std::int32_t b, std::int32_t c, std::uint8_t channelMask) {
    const Operation operation(m_link);
    // Older errors are reported first, so that those found at the end belong to this command.
    m_link.ReportTransportErrors();
    (void)m_link.Send({kHwiDebugValues, 0, Byte(std::clamp(a, 0, 64)), Byte(std::clamp(b, 0, 255)),
                       Byte(std::clamp(c, 0, 100)), channelMask});
    m_link.WaitUntilReady();
    // The errors come first because && would skip their report after an abort.
    return !m_link.ReportTransportErrors() && !m_link.IsAborted();
}

bool CScannerSCSI::WritePage(CModePage& page, PageSet set) {
    const Operation operation(m_link);
    return HasModePages() && m_link.WriteModePage(page, set);
}

std::optional<ScannerTiming> CScannerSCSI::ReadTimingSettings() {
    if (!HasModePages()) return m_timing;
    const Operation operation(m_link);
    const auto page = m_link.ReadPage<CModePageTiming>();
    if (!page) return std::nullopt;
    // Part minutes are dropped: 119 seconds read as 1.
    return ScannerTiming{page->GetPowerDownSeconds() / 60, page->GetLightOff()};
}

void CScannerSCSI::WriteTimingSettings(const ScannerTimingChange& change) {
    // Remembered before anything is sent, since ReadTimingSettings answers from it when there are
    // no mode pages. A field without a request keeps its former value.
    m_timing = {change.powerDownMinutes.value_or(m_timing.powerDownMinutes),
                change.lightOff.value_or(m_timing.lightOff)};
    if (!HasModePages()) return;
    const Operation operation(m_link);
    auto page = m_link.ReadPage<CModePageTiming>();
    if (!page) return;
    const std::pair before(page->GetPowerDownSeconds(), page->GetLightOff());
    // 0xFFFF / 60 is 1092, so at most 65520 seconds are stored, which still fits 16 bits. Without
    // a request the page keeps its exact seconds, even 90.
    if (const auto minutes = change.powerDownMinutes)
        page->SetPowerDownSeconds(static_cast<std::uint16_t>(std::clamp(*minutes, 0, 0xFFFF / 60) * 60));
    if (change.lightOff) page->SetLightOff(static_cast<std::uint16_t>(*change.lightOff));
    if (before != std::pair(page->GetPowerDownSeconds(), page->GetLightOff())) m_link.WriteModePage(*page);
}
