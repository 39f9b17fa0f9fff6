/*
 * Runs a batch of scans over the places of a feeder, or a single pass without one. Run fetches
 * each place and decides after a failure whether to go on; ScanPosition prepares the scanner and
 * has the holder or strip searched; each frame found then gets its setup, crop, resolution and
 * focus before ScanCrop writes it to a file. All of them work on the one description of the image
 * data, so the order of changes to it matters. Places that were left out are gathered as text for
 * the caller.
 */
#include "engine/capture/flow/scan_batch.h"

#include <algorithm>

#include "engine/capture/flow/frame_scan.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/lines/sample_levels.h"

namespace {

// The preferences' choices.
enum CropOption { kAutomaticCrop = 0, kCurrentCrop = 1 };
// The other choices are a film type plus one.
constexpr std::int32_t kAutomaticFilmType = 0;

constexpr std::int32_t kSlideFeederPlaces = 10;
constexpr std::int32_t kStripFeederPlaces = 50;

}  // namespace

CCaptureFlow::ScanBatch::ScanBatch(CCaptureFlow& flow, const ScanEventSink& onEvent)
    : m_flow(flow),
      m_onEvent(onEvent),
      m_imageData(flow.m_imageData),
      m_description(*m_imageData.GetDescription()),
      m_preferences(flow.m_preferences),
      m_scanner(flow.GetFilmScanner()),
      m_feeder(FindFeeder()),
      m_setting(m_imageData.MakeImageSetting()),
      m_nameOfSetting(m_imageData.GetNameOfCopy()),
      m_nameInFile(m_nameOfSetting) {
    if (m_preferences.GetCropOption() != kCurrentCrop || !m_description.HasCrop() ||
        m_flow.HasOtherScannerThanPreview() || m_flow.HasOtherHolderThanPreview())
        return;
    const float width = m_imageData.GetActiveSource()->GetMaxWidth();
    const float height = m_imageData.GetActiveSource()->GetMaxHeight();
    // Fractions of the source's largest size: a crop from 600 to 1800 on a width of 2400 gives
    // 0.25 and 0.75.
    m_limits = {m_description.GetCropLeft() / width, m_description.GetCropTop() / height,
                m_description.GetCropRight() / width, m_description.GetCropBottom() / height};
}

CCaptureFlow::ScanBatch::~ScanBatch() = default;

// No scanner counts as no feeder. So wherever m_feeder is not kHolderNone, m_scanner may be used
// without a check.
InsertedHolder CCaptureFlow::ScanBatch::FindFeeder() const {
    const InsertedHolder holder = m_scanner ? m_scanner->GetHolderType() : kHolderNone;
    return holder == kHolderSlideFeeder || holder == kHolderStripFeeder ? holder : kHolderNone;
}

// A scanner that doesn't answer is not taken for a changed one. The first that answers sets the
// serial number with which later calls compare.
bool CCaptureFlow::ScanBatch::HasScannerChanged() {
    if (!m_scanner || !m_scanner->EnsureConnected()) return false;
    (void)m_scanner->CheckSerialNumber();
    if (!m_serial) m_serial = m_scanner->GetSerialText();
    return m_scanner->GetSerialText() != *m_serial;
}

CCaptureFlow::ScanBatch::Positions CCaptureFlow::ScanBatch::ChoosePositions() {
    if (m_feeder == kHolderNone) return {};
    if (m_preferences.GetFeederStickToCurrPos())
        return {m_description.GetFeederPosition(), m_description.GetFeederPosition()};
    // Each place of this feeder may have another holder.
    if (m_feeder == kHolderSlideFeeder) m_preferences.SetAutoFrame(true);
    const std::int32_t places = m_feeder == kHolderSlideFeeder ? kSlideFeederPlaces : kStripFeederPlaces;
    const std::int32_t last = m_preferences.GetFeederToPosition();
    // 0 stands for the last place of the feeder: from 3 to 0 on a slide feeder means 3 to 10.
    return {m_preferences.GetFeederFromPosition(), last == 0 ? places : last};
}

// So that the user can stop the run while the feeder works, too.
void CCaptureFlow::ScanBatch::ShowFeederRun() const {
    CProgress& progress = *m_imageData.GetProgress();
    if (m_feeder != kHolderNone && !progress.IsActive()) progress.Start(1, "P");
}

// Each part of the work may have ended the progress window by itself, and without one nobody hears Escape.
bool CCaptureFlow::ScanBatch::IsStopped() {
    CProgress& progress = *m_imageData.GetProgress();
    // Once set it stays set, so a stop that was taken from the progress window is not lost for
    // later callers.
    m_isStopped |= IsExitPending() || progress.TakeStopOfEndedRun();
    if (m_isStopped) return true;
    ShowFeederRun();
    return m_isStopped = progress.CheckCancel();
}

// Lists this place and all after it: 4 with a last place of 6 adds three lines. Beyond the last
// place, or in a run of one place, it adds nothing.
void CCaptureFlow::ScanBatch::ListFrom(std::int32_t position) {
    for (; m_listsErrors && position <= m_positions.last; ++position)
        m_errors += "Pos. " + std::to_string(position) + "\n";
}

// After their own Stop, the users know what is left out.
bool CCaptureFlow::ScanBatch::PassesOver(std::int32_t position) {
    if (IsStopped()) return false;
    // The count is the last condition, so it grows only if the others hold. A first failure is
    // passed over; if the next place fails as well, the count is 2, and that place and the rest
    // are listed as left out. Run resets the count after a success or an empty place.
    const bool goesOn =
        m_listsErrors && !IsAppQuitting() && !m_scanner->IsSlideStuck() && ++m_failuresInARow == 1;
    if (goesOn)
        m_errors += "Pos. " + std::to_string(position) + "\n";
    else
        ListFrom(position);
    return goesOn;
}

bool CCaptureFlow::ScanBatch::FetchSlide(std::int32_t position) {
    ShowFeederRun();
    m_description.SetFeederPosition(static_cast<std::int16_t>(position));
    // Perhaps the former one, as the scanner put it back.
    const bool wasStuck = position > m_positions.first && m_scanner->IsSlideStuck();
    // After a stuck slide the feeder is not moved at all, and Run treats that like a slide that
    // did not come.
    return !wasStuck && m_scanner->MoveFeederToPosition(position) == FeederResult::kOK;
}

// With several places the texts are collected, so that no message holds up the run. Otherwise the
// text is shown at once, except for kNoFrameFound.
void CCaptureFlow::ScanBatch::Report(ScanStatus status, std::int32_t position) {
    const std::string text = CScanner::GetScanErrorText(status);
    if (m_listsErrors && !text.empty()) {
        m_errors += (position > 0 ? "Pos. " + std::to_string(position) + ": " : "") + text + "\n";
    } else if (!text.empty() && status != ScanStatus::kNoFrameFound) {
        m_imageData.GetProgress()->End();
        gMessageFactory->ShowText(text.c_str());
    }
    // Run ends after this status. The place itself has its line already, hence the next one.
    if (status == ScanStatus::kUnknownHolder) ListFrom(position + 1);
}

ScanStatus CCaptureFlow::ScanBatch::Run(std::string& errors) {
    m_positions = ChoosePositions();
    m_listsErrors = m_positions.last > m_positions.first;
    CProgress& progress = *m_imageData.GetProgress();
    (void)progress.TakeStopOfEndedRun();
    // Keeps the last failure; a later success does not clear it. In a run of several places, empty
    // ones don't count as failures.
    ScanStatus result = ScanStatus::kOK;
    std::int32_t emptyPlaces = 0;
    for (std::int32_t position = m_positions.first; position <= m_positions.last; ++position) {
        const bool isStopped = position > m_positions.first && IsStopped();
        const bool isThere = !isStopped && (m_feeder == kHolderNone || FetchSlide(position));
        // A stop and a slide that did not come share this status. isStopped tells them apart
        // below, where a stop leaves the loop without a report.
        ScanStatus status = isThere ? ScanPosition() : ScanStatus::kCancelled;
        // The scan itself succeeded, but another holder is in now, so the places that follow can't
        // be trusted to be the same film.
        if (status == ScanStatus::kOK && m_feeder != kHolderNone && IsFilmGone())
            status = ScanStatus::kUnknownHolder;
        if (status == ScanStatus::kOK) {
            emptyPlaces = m_failuresInARow = 0;
            continue;
        }
        if (status == ScanStatus::kNoFrameFound && m_listsErrors) {
            m_failuresInARow = 0;
            // One empty place is passed over, two in a row end the run. If 5 and 6 are empty and
            // 10 is the last, 7 is noted as the place after the slides.
            if (++emptyPlaces < 2) continue;
            // That is taken as the end of the slides.
            if (position < m_positions.last) m_flow.m_placeAfterSlides = position + 1;
            break;
        }
        emptyPlaces = 0;
        result = status;
        // Noted before any of the exits below, so that it is kept whichever of them is taken.
        if (IsExitPending()) m_flow.m_placeAtExit = position;
        if (isStopped) break;
        Report(status, position);
        if (status == ScanStatus::kUnknownHolder) break;
        // Only cancelled places go through PassesOver. After other errors the run goes on, as long
        // as it is the same scanner.
        if (status == ScanStatus::kCancelled && !PassesOver(position)) break;
        // It may have been silent for one command only.
        if (!HasScannerChanged()) continue;
        ListFrom(position + 1);
        break;
    }
    // Reached from every break as well, so the last slide is put back after a failure, too.
    if (m_feeder != kHolderNone) m_scanner->PutSlideBack();
    if (progress.IsActive()) progress.End();
    errors += m_errors;
    return result;
}

ScanStatus CCaptureFlow::ScanBatch::ScanPosition() {
    // The reader fills the large copy, which the scan is about to use.
    m_flow.StopFullImageReader();
    if (!m_scanner) {
        // Without a film scanner there is no search for frames: the description's crop is scanned
        // as it is.
        m_flow.SetupScanResolution(m_description.HasCrop());
        return ScanCrop();
    }
    // Also tells of a scanner that has been switched off and on.
    if (!m_scanner->EnsureConnected()) return m_scanner->GetConnectionFailure();
    if (HasScannerChanged()) return ScanStatus::kNotConnected;
    m_flow.SelectScannerProfile(*m_scanner);
    // Recognition and each found frame change these two. They are put back at the end, also after
    // a failure, so that the next place starts from the same choice.
    const FrameId frame = m_description.GetFrame();
    const std::int8_t variant = m_description.GetFrameVariant();

    ScanStatus status = m_flow.RecognizeFrame(*m_scanner, kModeHome);
    // No holder has the code of a custom frame, and the crop was drawn in that one.
    const FrameFormat* former = GetFrameManager().FindFrame(frame);
    if (former && former->IsCustom() && m_preferences.GetCropOption() == kCurrentCrop)
        m_description.SetFrame(frame, variant);
    // IsFilmGone later compares the holder with this one.
    m_holder = m_flow.DescribeHolder(*m_scanner, m_scanner->GetHolderCode());
    if (status == ScanStatus::kOK) {
        if (m_description.GetFrame() != frame) Notify(ScanEvent::kFrameChanged);
        // Only this model with automatic cropping goes along a strip frame by frame; all else has
        // the whole holder searched at once.
        const bool onStrip =
            m_scanner->GetModel() == kScannerTQ && m_preferences.GetCropOption() == kAutomaticCrop;
        status = onStrip ? ScanStrip() : ScanHolder();
    }
    m_flow.m_bScanImage = false;
    m_description.SetFrame(frame, variant);
    m_scanner->SetScannerMode(kModeHome);
    return status;
}

FrameSearch CCaptureFlow::ScanBatch::MakeSearch() const {
    const std::int32_t crop = m_preferences.GetCropOption();
    // Nominal frames are allowed only if neither the levels nor the film type are to be automatic,
    // since ApplySetup takes both from what the search found.
    return {.frameId = m_description.GetFrame(),
            .variant = m_description.GetFrameVariant(),
            .mode = crop == kAutomaticCrop ? FrameSearchMode::kDetectEdges
                    : crop == kCurrentCrop ? FrameSearchMode::kNominalOfVariant
                                           : FrameSearchMode::kNominalOfAll,
            .limits = m_limits,
            .nominalAllowed =
                !m_preferences.GetAutoLevels() && m_preferences.GetFilmTypeOption() != kAutomaticFilmType,
            .isPositive = m_preferences.GetFilmTypeOption() == 1 + kFilmPositive,
            .zoomPercent = m_preferences.GetQvxDPIResize(),
            .maxMegabytes = m_preferences.GetQvxMaxSize()};
}

ScanStatus CCaptureFlow::ScanBatch::ScanHolder() {
    std::vector<FoundFrame> frames;
    ScanStatus status = m_scanner->FindFramesOnHolder(frames, MakeSearch(), m_imageData.GetProgress());
    // On a strip feeder an empty list means an empty place. Elsewhere it passes as kOK with
    // nothing scanned.
    if (status == ScanStatus::kOK && frames.empty() && m_feeder == kHolderStripFeeder)
        return ScanStatus::kNoFrameFound;
    for (auto frame = frames.begin(); frame != frames.end() && status == ScanStatus::kOK; ++frame) {
        // The holder is checked between frames, not before the first, as the search has only just
        // been made.
        if (frame != frames.begin() && IsFilmGone()) return ScanStatus::kUnknownHolder;
        if (IsStopped()) return ScanStatus::kCancelled;
        status = ScanFoundFrame(*frame);
    }
    return status;
}

bool CCaptureFlow::ScanBatch::IsFilmGone() {
    // Without a known holder there is nothing to compare. Silence, a failed reading and code 0
    // don't count as a change either; only another code does.
    if (m_holder == 0 || !m_scanner->EnsureConnected()) return false;
    const std::optional<std::int32_t> holder = m_flow.ReadHolder();
    return holder && *holder != 0 && *holder != m_holder;
}

// Each round searches anew, scans the first frame found and moves on. An empty search is the
// normal end and leaves kOK.
ScanStatus CCaptureFlow::ScanBatch::ScanStrip() {
    const FrameId frameId = m_description.GetFrame();
    ScanStatus status = m_scanner->RunPreScanCalibration(m_description, m_imageData.GetProgress());
    while (status == ScanStatus::kOK) {
        std::vector<FoundFrame> frames;
        status = m_scanner->FindFramesOnStrip(frames, frameId, m_imageData.GetProgress());
        if (status != ScanStatus::kOK || frames.empty()) break;
        status = ScanFoundFrame(frames.front());
        if (status != ScanStatus::kOK) break;
        m_scanner->CountStripEvent(false);
        // The next search needs this move past the scanned frame, else it would meet the same one
        // again.
        m_scanner->MoveStrip(frames.front().bottom);
    }
    return status;
}

ScanStatus CCaptureFlow::ScanBatch::ScanFoundFrame(const FoundFrame& frame) {
    // The frame comes before ApplySetup, which copies the description into the setting and back
    // into the image data. Crop and resolution follow, since the resolution is set up for the
    // crop.
    m_description.SetFrame(frame.frameId, frame.variant);
    ApplySetup(frame);
    m_description.SetCrop(frame.left, frame.top, frame.right, frame.bottom);
    m_flow.SetupScanResolution(true);
    m_scanner->SetFocusLine(frame.focusLine);
    if (frame.focus) m_scanner->SetPresetFocus(*frame.focus);
    return ScanCrop();
}

// Any whole scan becomes kOK here, so that the loops over the frames go on. kFrameSaved is sent
// for whole scans only.
ScanStatus CCaptureFlow::ScanBatch::ScanCrop() {
    Notify(ScanEvent::kScanStarts);
    const ScanStatus status = m_flow.ScanFrameToRawFile(m_nameInFile);
    if (!IsWholeScan(status)) return status;
    Notify(ScanEvent::kFrameSaved);
    return ScanStatus::kOK;
}

// The correction comes from the setup that the user has chosen for this type of film, else it is the one that
// the batch began with.
void CCaptureFlow::ScanBatch::ApplySetup(const FoundFrame& frame) {
    // A fresh copy of the setting that the batch began with, so that the setup of one frame does
    // not carry over to the next.
    CImageSetting setting(*m_setting);
    m_nameInFile = m_nameOfSetting;
    CImageCorrection& correction = *setting.GetCorrection();
    const std::int32_t option = m_preferences.GetFilmTypeOption();
    // Choice 0 takes the type that was found, choice 2 gives type 1. A type out of range falls
    // back to that of the starting correction.
    std::int32_t type = option == kAutomaticFilmType ? frame.filmType : option - 1;
    if (type < kFilmPositive || type > kFilmBlackWhiteNegative) type = correction.GetFilmType();

    if (CSetupHandler* setups = m_flow.m_pSetups;
        setups && type != m_preferences.GetUseCurrentSetupForQvx()) {
        std::int32_t id = setups->FindSetupByName(m_preferences.GetCustomSetup(type),
                                                  m_preferences.IsCustomSetupUserDefined(type));
        // If the chosen setup can't be found, the default one for the type is used. If there is
        // none either, the starting correction remains.
        if (id < 0) id = setups->GetDefaultSetupIdForFilmType(type);
        if (id >= 0 && setups->LoadSettingById(id, correction, *setting.GetDescription()))
            setting.SetName(m_nameInFile = setups->GetSetupName(id));
    }
    // Set after loading, as the setup is loaded into this same correction.
    correction.SetFilmType(static_cast<FilmType>(type));
    // These two belong to the setup, and all else tells where and how large the frame is.
    m_description.SetDescreen(setting.GetDescription()->GetDescreen());
    m_description.SetAdaptiveLight(setting.GetDescription()->GetAdaptiveLight());
    FoundFrame levels = frame;
    // Levels equal to those of an empty FoundFrame tell nothing, and then the setup's own levels
    // stay.
    if (m_preferences.GetAutoLevels() &&
        (frame.lowLevels != FoundFrame().lowLevels || frame.highLevels != FoundFrame().highLevels)) {
        // They were measured in the plain light.
        const std::int32_t light = 100 + m_description.GetAdaptiveLight();
        // With an adaptive light of 20 the factor is 120, and a level of 10000 becomes 12000.
        // Higher results are held at kMaxLevel.
        for (auto* points : {&levels.lowLevels, &levels.highLevels}) {
            for (std::uint16_t& level : *points)
                level = static_cast<std::uint16_t>(std::min(level * light / 100, kMaxLevel));
        }
        correction.SetLevelsFromPoints(levels.lowLevels, levels.highLevels);
    }
    *setting.GetDescription() = m_description;
    // The description in the setting was just replaced by the current one, so the frame and the
    // feeder's place survive this copy.
    m_imageData.CopySettingsFrom(setting);
}

void CCaptureFlow::ScanBatch::Notify(ScanEvent event) const {
    // The sink may be empty. It is given the frame that the description has at this moment, so a
    // frame must be set before its event is sent.
    if (m_onEvent) m_onEvent(event, m_description.GetFrame());
}
