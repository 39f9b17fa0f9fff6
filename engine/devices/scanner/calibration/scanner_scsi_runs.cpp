// The calibrations that the user or service staff start: the sensor's faulty pixels, and the white tables.

#include <algorithm>
#include <utility>

#include "common/scope_exit.h"
#include "engine/devices/scanner/calibration/faulty_pixels.h"
#include "engine/devices/scanner/calibration/white_line.h"
#include "engine/devices/scanner/scan/description_override.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/devices/transport/device_name.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/pipeline/statistics/stat_v_stribes.h"

// Places a window over the whole sensor for the description's frame, without sending it.
ScanStatus CScannerSCSI::BeginCalibrationScan(std::int32_t take, std::int32_t top, std::int32_t lines) {
    // The older scanners take this long to come back from their last run.
    if (!HasModePages()) m_link.Delay(480);
    if (!EnsureConnected()) return GetConnectionFailure();
    m_link.WaitUntilReady();
    // Clears what earlier reads left behind, so that the same call in FinishCalibrationScan
    // answers for this run alone.
    m_link.TakeMadeUpData();
    ResetScanCounters();
    // Without a drift monitor GetDarkFactor gives 1.0, so the dark level is subtracted unscaled
    // during a calibration.
    m_shading.StopDriftMonitor();
    m_scanActive = true;
    // The run overwrites dark levels and gains, so no later scan may take them for valid.
    m_shading.Invalidate();
    m_window.SetFullWidth(take, lines, top);
    // Uses the frame of the description in force, so callers must have put their
    // DescriptionOverride in place before.
    SetFrame(Describe().GetFrame(), -1);
    return GetStopStatus();
}

// Ends a run on success and on failure, also when BeginCalibrationScan gave up early. The link's
// state is read before EndScan, so it describes the measurement and not the clean-up.
ScanStatus CScannerSCSI::FinishCalibrationScan(ScanStatus status) {
    // A picture can do with half a line of its neighbour. What follows from this one lasts.
    const bool isTrue = !m_link.TakeMadeUpData() && !m_link.HasFailed() && !m_link.IsStopped();
    // Only a success is turned into a cancellation. An earlier failure keeps its own, more exact
    // status.
    if (status == ScanStatus::kOK && !isTrue) status = ScanStatus::kCancelled;
    m_link.GetProgress().End();
    EndScan();
    m_link.WaitUntilReady();
    return status;
}

// --- Faulty pixels ---

ScanStatus CScannerSCSI::RunCalibrationScan(std::int32_t integration, CStatVStribes& stripes) {
    constexpr std::int32_t lineCount = 4000;
    // Must precede BeginCalibrationScan, which takes its frame from the description, and stays in
    // force until the function returns.
    DescriptionOverride description(*this, kFrame24x36x2);
    m_link.GetProgress().Start(1000, "P");
    ScanStatus status = BeginCalibrationScan(1, 2000, lineCount);
    if (status != ScanStatus::kOK) return FinishCalibrationScan(status);
    SendWindow(GetScanArea(integration));
    MeasureDarkAndWhite();
    // Scanners with mode pages get an explicit scan command, after the dark and white measurement.
    if (HasModePages()) SendScanCommand(ScanCommand::kScan, 0);
    AdjustDarkLevels();

    CProgress& progress = m_link.GetProgress();
    progress.Start(lineCount, GetCatalogueText(kMessScannerProgress, kTextCcdCalibration).c_str());
    const bool showsCount = GetDebugValue(DebugValue::kShowFaultyPixels) != 0;
    // One column for each colour of each pixel. The caller's object is replaced here because the
    // width is known only once the window has been placed.
    stripes = CStatVStribes(3 * m_window.GetPixels());
    stripes.Begin();
    status = ReadAllLines([&](std::int32_t, Samples line) {
        const std::int32_t standingOut = stripes.AddLine(line.data());
        if (showsCount) progress.SetTitle(std::to_string(standingOut).c_str());
    });
    // Closes the statistics also after a failed read. The caller looks at them only when the
    // status is kOK.
    stripes.End();
    return FinishCalibrationScan(status);
}

// Scans the sensor at two exposures and feeds both into one search, so that the table covers what
// either of them shows. Nothing is stored unless both runs succeed, have clear light and are
// acceptable.
ScanStatus CScannerSCSI::CalibrateCCD(CProgress* progress) {
    const Operation operation(m_link, progress);
    if (!EnsureConnected()) return GetConnectionFailure();
    std::array<std::int32_t, 3> percents = {GetDebugValue(DebugValue::kFaultyLimitRed),
                                            GetDebugValue(DebugValue::kFaultyLimitGreen),
                                            GetDebugValue(DebugValue::kFaultyLimitBlue)};
    // Red decides for all three: while it is 0, values set for green and blue are replaced as
    // well.
    if (percents[0] == 0) percents = {500, 450, 400};
    std::array<std::int32_t, 2> exposures = HasModePages() ? std::array{1002, 1025} : std::array{1, 45};
    // A debug value of 0 keeps the default. Another one replaces the second exposure only.
    if (const std::int32_t chosen = GetDebugValue(DebugValue::kSecondPassIntegration)) exposures[1] = chosen;

    CFaultyPixelSearch search(percents, GetSensor().maskedPixels);
    bool isAcceptable = true;
    for (const std::int32_t exposure : exposures) {
        CStatVStribes stripes(0);
        // While the correction is on, faulty pixels would be mended before the statistics see
        // them, so it is off during the scan.
        const bool fixedThem = std::exchange(m_fixFaultyPixels, false);
        const ScanStatus status = RunCalibrationScan(exposure, stripes);
        // Restored before the status is looked at, since the returns below would otherwise leave
        // the correction switched off.
        m_fixFaultyPixels = fixedThem;
        if (status != ScanStatus::kOK) return status;
        if (!IsClearLight(stripes.GetColumnMeans())) return ScanStatus::kNoClearLight;
        // An unacceptable first pass does not end the loop, so the second is still measured and
        // can be logged.
        isAcceptable &= search.AnalyseFaultyPixels({stripes.GetHighPass(), stripes.GetTrends(),
                                                    stripes.GetDeviations(), CStatVStribes::GetThreshold()});
        if (GetDebugValue(DebugValue::kShowFaultyPixels) == 0) continue;
        // The log is named after the firmware version, with a plain name as fallback if that file
        // cannot be opened.
        CScannerLog log = OpenDebugFile(MakeSafeDeviceName(GetFirmwareVersionText()) + "-CCD calibration");
        if (!log.IsOpen()) log = OpenDebugFile("s-pixels");
        log.Write(search.GetLogText());
    }
    if (!isAcceptable) return ScanStatus::kNoClearLight;
    FaultyPixelTable table = search.GetTable();
    // The flag is how CheckFaultyPixelTable later tells a service table from others.
    table.flag = GetDebugValue(DebugValue::kServiceMode) == 1;
    m_calibration.SetFaultyPixels(std::move(table));
    return StoreCalibration({.ccd = true}) ? ScanStatus::kOK : ScanStatus::kCancelled;
}

// --- White tables ---

ScanStatus CScannerSCSI::CalibrateWhiteFormat(FrameId format, std::int32_t take, bool onTheFly) {
    DescriptionOverride description(*this, format);
    m_link.GetProgress().Start(1000, "P");
    // The top depends on the take. With mode pages it is 1000 + 5000 = 6000 at take 1 and 500 +
    // 2500 = 3000 at take 2; without them it is 1000 and 500.
    ScanStatus status = BeginCalibrationScan(take, 1000 / take + (HasModePages() ? 5000 / take : 0), 500);
    // Has to run before the window for the sheet is sent. MeasureWhiteSheet then sets the sheet in
    // proportion to m_whiteReference.
    if (status == ScanStatus::kOK && onTheFly) status = WhiteOnFly();
    if (status != ScanStatus::kOK) return FinishCalibrationScan(status);

    SendWindow(GetScanArea(GetWhiteWindowIntegration(format)));
    SetScannerMode(kModeBlackCalibration);
    // The dark level is measured before the scan of the sheet starts, with the same window and so
    // the same integration.
    MeasureDarkLines();
    if (HasModePages()) {
        SendScanCommand(ScanCommand::kScan, 0);
    } else {
        // The white lines of the scanner's own strip come first, and are not wanted.
        m_link.Delay(150);
        ReadRawLines(GetWhiteLineCount(), [](std::int32_t, Samples) {});
        m_link.Delay(150);
    }
    // The sheet must be recorded as the sensor sees it. Gains left from an earlier white would
    // correct the very levels that are to be measured.
    m_shading.SetUnityGains();
    return FinishCalibrationScan(MeasureWhiteSheet(format, onTheFly));
}

ScanStatus CScannerSCSI::MeasureWhiteSheet(FrameId format, bool onTheFly) {
    constexpr std::size_t shownSample = 800;
    // Choice 1 logs each measurement, 2 only those made on the fly. With another choice the log
    // stays closed.
    const std::uint16_t dumpChoice = GetDebugValue(DebugValue::kDumpWhiteTables);
    CScannerLog log =
        dumpChoice == 1 || (dumpChoice == 2 && onTheFly) ? OpenDebugFile("fwdump") : CScannerLog();
    const std::string text =
        GetCatalogueText(kMessScannerProgress, kTextWhiteCalibration,
                         {GetFrameManager().GetFrameName(format, -1), std::to_string(m_window.GetTake())});
    CProgress& progress = m_link.GetProgress();
    progress.Start(m_window.GetLines() + 1, "W");
    progress.SetText(text.c_str());
    log.Write(text + "\n");

    // 32 bits are enough for the sums: 500 lines of 65535 add up to 32767500.
    std::vector<std::int32_t> sums(3 * m_window.GetPixels());
    const ScanStatus status = ReadAllLines([&](std::int32_t number, Samples line) {
        std::ranges::transform(sums, line, sums.begin(), std::plus());
        // Lines count from 0, so the first title appears at number 9 and divides the sum by the 10
        // lines added so far.
        if (number % 10 == 9) progress.SetTitle(std::to_string(sums[shownSample] / (number + 1)).c_str());
    });
    if (status != ScanStatus::kOK) return status;

    std::vector<float> levels(sums.size());
    std::ranges::transform(sums, levels.begin(), [this](std::int32_t sum) {
        return static_cast<float>(sum) / m_window.GetLines();
    });
    const auto reference = std::span(m_whiteReference).first(levels.size());
    // Both checks come before the section is touched, so a wrong or missing sheet leaves the
    // table's old values in place. The reference is tested only when the levels will be divided by
    // it.
    if (!IsWhiteSheet(levels, m_window.GetTake()) ||
        (onTheFly && !IsWhiteSheet(reference, m_window.GetTake())))
        return ScanStatus::kNoWhiteSheet;

    const Samples section = GetWhiteTableSection();
    // The section and the scanned line may differ in length, and only what they share is filled.
    const std::size_t count = std::min(levels.size(), section.size());
    for (std::size_t i = 0; i < count; ++i) {
        // On the fly, 10000 stands for a sheet as bright as the reference: 30000 over a reference
        // of 40000 gives 7500. A reference of 0 gives 0 instead of a division by zero.
        if (onTheFly) levels[i] = reference[i] > 0 ? levels[i] / reference[i] * 10000 : 0;
        // Capped before the cast, because a ratio can exceed 16 bits: 40000 over 5000 would give
        // 80000.
        section[i] = static_cast<std::uint16_t>(std::min(levels[i], 65535.0f));
    }
    // Writes one row for each pixel with its sums, reference and stored values. The limit keeps i
    // + 2 inside the part that was filled.
    for (std::size_t i = 0; onTheFly && log.IsOpen() && i + 2 < count; i += 3) {
        const float* const reference = &m_whiteReference[i];
        log.Print("%i\t%i\t%i\t\t%i\t%i\t%i\t\t%i\t%i\t%i\n", sums[i], sums[i + 1], sums[i + 2],
                  int(reference[0]), int(reference[1]), int(reference[2]), section[i], section[i + 1],
                  section[i + 2]);
    }
    return ScanStatus::kOK;
}

// Adjusts the light on the given format and keeps the resulting m_flashSetting as its lamp value.
// GetWhiteWindowIntegration hands that out on scanners without mode pages, so the takes must be
// measured after this.
void CScannerSCSI::MeasureReflectiveLamp(FrameId format) {
    const DescriptionOverride description(*this, format);
    SetFrame(format, -1);
    MoveHome();
    ReadTestLines();
    m_link.Delay(120);
    AdjustLightLevel(GetTake(1));
    MoveHome();
    if (const std::optional<std::size_t> table = FindLampTable(format))
        m_whiteTables.SetLamp(*table, m_flashSetting);
}

// The first runs only warm the lamp up; Alt cuts them short.
ScanStatus CScannerSCSI::CalibrateWhiteAllTakes(FrameId format, std::int32_t warmUpRuns) {
    const bool onTheFly = HasOption(ScannerOption::kWhiteOnFly);
    ScanStatus status = ScanStatus::kOK;
    // The key is tested before each run, so one that has begun is finished. A warm-up that fails
    // ends the whole calibration, as the later loops test the same status.
    for (std::int32_t run = 0; run < warmUpRuns && status == ScanStatus::kOK && !IsKeyDown(ScannerKey::kAlt);
         ++run) {
        status = CalibrateWhiteFormat(format, 1, onTheFly);
    }
    if (status == ScanStatus::kOK && IsModel({kScannerCedar, kScannerCedarIII}))
        MeasureReflectiveLamp(format);
    for (std::int32_t takeIndex = 1; takeIndex <= m_takeCount && status == ScanStatus::kOK; ++takeIndex) {
        status = CalibrateWhiteFormat(format, GetTake(takeIndex), onTheFly);
    }
    return status;
}

// Tables that were measured only in part are dropped, so that the next scan loads the saved ones.
ScanStatus CScannerSCSI::FinishWhiteCalibration(ScanStatus status, WhiteSet set) {
    // A measurement that cannot be saved is reported as cancelled, though its tables stay marked
    // as loaded.
    if (status == ScanStatus::kOK) return SaveWhiteTables(set) ? status : ScanStatus::kCancelled;
    m_whiteTables.SetLoaded(std::nullopt);
    return status;
}

ScanStatus CScannerSCSI::CalibrateWhiteAllFormats(CProgress* progress) {
    const Operation operation(m_link, progress);
    if (!EnsureConnected()) return GetConnectionFailure();
    const std::vector<FrameId> formats =
        m_kind == ScannerKind::kFlatbed
            ? std::vector<FrameId>{kFrameFlatbed4x6Print, kFrameFlatbedA4Print, kFrameFlatbedA3Print}
            : std::vector<FrameId>{kFrame4x6Print, kFrameA4Print};
    const WhiteSet set = ChooseWhiteSet(formats.back());
    // With Alt held nothing is scanned: the tables are read from their file and written back to
    // the file, not to the scanner.
    if (IsKeyDown(ScannerKey::kAlt)) {
        return LoadWhiteTableFile(set) && WriteWhiteTableFile(set) ? ScanStatus::kOK
                                                                   : ScanStatus::kNoWhiteCalibration;
    }
    ScanStatus status = ScanStatus::kOK;
    // After a failure the remaining formats are skipped. The first format gets two warm-up runs,
    // the following ones a single run.
    for (const FrameId format : formats) {
        if (status == ScanStatus::kOK)
            status = CalibrateWhiteAllTakes(format, format == formats.front() ? 2 : 1);
    }
    return FinishWhiteCalibration(status, set);
}

ScanStatus CScannerSCSI::CalibrateWhiteOneFormat(FrameId format, std::int32_t take, CProgress* progress) {
    const Operation operation(m_link, progress);
    if (!EnsureConnected()) return GetConnectionFailure();
    bool hasTake = false;
    for (std::int32_t takeIndex = 1; takeIndex <= m_takeCount; ++takeIndex) {
        hasTake |= GetTake(takeIndex) == take;
    }
    // An unknown take is refused before any table is loaded or changed.
    if (!hasTake) return ScanStatus::kNotSupported;
    // On a flatbed the general print formats stand for its own frames, which decide the table and
    // the exposure.
    if (m_kind == ScannerKind::kFlatbed && format == kFrameA4Print) format = kFrameFlatbedA4Print;
    if (m_kind == ScannerKind::kFlatbed && format == kFrame4x6Print) format = kFrameFlatbed4x6Print;

    const WhiteSet set = ChooseWhiteSet(format);
    // Saving writes the whole set, so the other sections have to be there before one is replaced.
    // If none can be loaded, new tables keep leftovers from being saved along.
    if (!LoadWhiteTables(set)) m_whiteTables = CWhiteTables(m_model, GetSensor().kind);
    // LoadWhiteTables may have fallen back to the other set. The result is saved under the one
    // that is really in memory.
    const WhiteSet loadedSet = m_whiteTables.GetLoadedSet().value_or(set);
    // The new section must be of the same kind as the others, and as the version that is saved says.
    return FinishWhiteCalibration(CalibrateWhiteFormat(format, take, HasOption(ScannerOption::kWhiteOnFly)),
                                  loadedSet);
}

// --- Before a strip ---

ScanStatus CScannerSCSI::RunPreScanCalibration(CImageDescription& description, CProgress* progress) {
    const Operation operation(m_link, progress);
    if (!EnsureConnected()) return GetConnectionFailure();
    // A caller may have started the progress already, and its title is then kept.
    if (!m_link.GetProgress().IsActive()) {
        m_link.GetProgress().Start(1000,
                                   GetCatalogueText(kMessScannerProgress, kTextPreScanCalibration).c_str());
    }
    SetScannerMode(kModeWhiteCalibration);
    m_link.WaitUntilIdle();
    const std::int32_t position = RequirePosition() + 25000;
    // At most four checks are made. The strip moves by -3 after each failed one, while the
    // position to check stays the one computed above; the fourth failure gives kBadWhiteLevels.
    for (std::int32_t attempt = 1; !CheckWhiteLevels(position); ++attempt) {
        // Read once, so that the move, the decision to go on and the returned status agree even if
        // the stop comes in between.
        const bool isStopped = m_link.IsStopped();
        if (!isStopped) MoveStrip(-3);
        if (!isStopped && attempt < 4) continue;
        m_link.ReportTransportErrors();
        return isStopped ? ScanStatus::kCancelled : ScanStatus::kBadWhiteLevels;
    }

    m_calibrationMode = true;
    // Ends the mode on leaving the function, so it covers StartScan and the closing strip move but
    // no later scan.
    const ScopeExit endMode([this] { m_calibrationMode = false; });
    const ScanStatus status = StartScan({.description = &description, .progress = progress}).status;
    if (status == ScanStatus::kOK) MoveStrip(2);
    return status;
}

// Searches for the time at which the brightest sample lies above 13000 and up to 15000. Returns 0
// if 20 rounds do not find it or the user stops.
std::int32_t CScannerSCSI::TestIntegrationTime(std::int32_t startPosition) {
    const Operation operation(m_link);
    CScannerLog log = OpenDebugFile("Calibration");
    std::int32_t time = std::max(ReadIntegrationTime(true), 8000);
    std::int32_t found = 0;
    std::int32_t brightest = 0;
    std::int32_t round = 0;
    for (; round < 20 && found == 0 && !m_link.IsStopped(); ++round) {
        ScanWindow window = MakeWindow({.purpose = WindowPurpose::kFocusLines,
                                        .width = GetSensor().pixels,
                                        .length = 1,
                                        .integration = time});
        window.startPosition = startPosition;
        window.opticResolution = 1000;
        SetWindow(window);
        if (round == 0) SetScannerMode(kModeScanStart);
        // Leaves out 100 samples at the start of the line and 300 at its end, so that the edges
        // cannot decide the maximum.
        brightest = std::ranges::max(ReadFullLine(1).subspan(100, 3 * GetSensor().pixels - 400));
        log.Print("TestIntTime: %i\tValue: %i\tIter: %i\n", time, brightest, round);
        if (brightest > 13000 && brightest <= 15000) found = time;
        // Too bright halves the time and very dark doubles it; between these it aims at 15000, so
        // a value of 10000 gives a factor of 1.5. Testing for below 5000 first also keeps a black
        // line from dividing by zero.
        const double factor = brightest > 15000 ? 0.5 : brightest < 5000 ? 2 : 15000.0 / brightest;
        time = ClampPosition(time * factor);
    }
    log.Print("IntegrationTime: %i\tValue: %i\tIter: %i\n", found, brightest, round);
    return found;
}
