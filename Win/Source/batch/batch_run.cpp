#include "Win/Source/batch/batch_run.h"

#include <algorithm>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/colour/missing_profile.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/progress_pc.h"
#include "Win/Source/batch/vol_check.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"

namespace {

const char* GetNoRoomText() {
    return GetLocalizedString("Not enough disk space on selected drive!", 41459);
}

// A final scan would save that file instead; only a preview brings the form back to the scanner.
bool ShowsStoredImage(const CPreviewWindow& form) {
    return IsTiffSourceActive() || form.UseCameraSetups();
}

}  // namespace

CString FindMissingScanner(const CPreviewWindow& form, const CBatchEntry& entry) {
    const bool hasScanner = form.IsCurrentDeviceHardware(true) && !form.IsCameraMode();
    return hasScanner ? entry.GetOtherScanner(*form.GetCurrentDevice()) : CString();
}

void ShowMissingScanner(const CString& name) {
    ShowErrorMessage(FormatText(
        GetLocalizedString(
            "This was added with another scanner, %s. Choose that one under Maintenance > Devices first.",
            62215),
        {name}));
}

bool IsInOtherHolder(CPreviewWindow& form, const CBatchEntry& entry, std::optional<std::int32_t>& holder) {
    if (entry.GetHolder() == 0) return false;
    const CDeviceCommand command;
    constexpr int mostAttempts = 2;
    for (int attempt = 0; attempt < mostAttempts && !holder; ++attempt)
        holder = form.GetCaptureFlow()->ReadHolder();
    // Another film may be in a scanner that can't tell. Why one that has gone doesn't scan, its scan says.
    if (!holder) return GetDeviceScanner()->EnsureConnected();
    return *holder != 0 && *holder != entry.GetHolder();
}

bool ShowBatchEntry(CPreviewWindow& form, const CBatchEntry& entry, bool newPreview) {
    const CImageDescription& wanted = entry.GetDescription();
    // Another place may have been typed for the next frame.
    newPreview |= wanted.GetFeederPosition() != form.GetCaptureFlow()->GetPlaceOfPreview();
    newPreview |= ShowsStoredImage(form) || form.GetCaptureFlow()->HasOtherScannerThanPreview();
    // A failure or a Stop may have left half a picture.
    newPreview |= form.GetLastCaptureError() != 0;
    // The same frame of another film may be on the screen.
    const std::int32_t shownHolder = form.GetCaptureFlow()->GetHolderOfPreview();
    newPreview |= shownHolder != 0 && entry.GetHolder() != 0 && shownHolder != entry.GetHolder();
    form.GetControls().modeSettings.BeginNextFilm(form);
    form.GetCaptureFlow()->LeaveCurrentImage();
    form.SelectFrame(wanted.GetFrame());
    entry.CopySettingsTo(*GetImageData());
    form.UpdateFromImageSetting(true);

    const bool hasPreviewed = form.PreviewForBatchItem(newPreview);
    if (IsAppQuitting()) return false;
    form.GetCaptureFlow()->SetHolderOfPreview(entry.GetHolder());
    // Leaving a stored image may have brought the settings of the last scan back.
    entry.CopySettingsTo(*GetImageData());
    form.SelectSetupByName(entry.GetSetupName(), entry.IsUserSetup(), false);
    form.ShowChangedSettings(true);
    return !hasPreviewed || (form.GetLastCaptureError() == 0 && !ShowsStoredImage(form));
}

CBatchRun::CBatchRun(CPreviewWindow& form, BatchList& list, CWnd* parent, std::function<void()> showEntries)
    : m_form(form), m_list(list), m_parent(parent), m_showEntries(std::move(showEntries)) {}

void CBatchRun::Run() {
    const CDeviceCommand command;
    m_form.GetDeviceManager()->RefreshSelectedScanner();
    const std::vector<CBatchEntry*> entries = ChooseEntries();
    if (entries.empty()) return;
    std::vector<CBatchEntry::Outcome> former;
    std::ranges::transform(entries, std::back_inserter(former), &CBatchEntry::GetOutcome);
    for (CBatchEntry* entry : entries)
        entry->SetState(BatchState::Waiting);
    const bool mayScan = CheckFiles(entries) && CheckProfiles(entries) && m_form.ConfirmLeavingImage();
    for (std::size_t i = 0; i < entries.size() && !mayScan; ++i)
        entries[i]->Restore(former[i]);
    m_showEntries();
    if (mayScan) ScanEntries(entries);
}

void CBatchRun::Stop() {
    m_stopped = true;
    const CProgressPC* progress = GetApp()->GetProgressWindow();
    if (progress && progress->IsWindowVisible()) progress->SendMessage(WM_COMMAND, IDCANCEL);
}

// --- Before the first scan ---

std::vector<CBatchEntry*> CBatchRun::ChooseEntries() {
    const auto isDone = [](const auto& entry) { return entry->GetState() == BatchState::Done; };
    const bool repeats = std::ranges::all_of(m_list, isDone);
    std::vector<CBatchEntry*> entries;
    CString missingScanner;
    for (const auto& entry : m_list) {
        if (isDone(entry) && !repeats) continue;
        const CString missing = FindMissingScanner(m_form, *entry);
        if (missing.IsEmpty())
            entries.push_back(entry.get());
        else
            missingScanner = missing;
    }
    if (entries.empty()) ShowMissingScanner(missingScanner);
    return entries;
}

bool CBatchRun::CheckFiles(const std::vector<CBatchEntry*>& entries) {
    std::vector<CVolCheck> accounts;
    const auto getAccount = [&](const CString& drive) -> CVolCheck& {
        const auto account = std::ranges::find(accounts, drive, &CVolCheck::GetDrive);
        return account != accounts.end() ? *account : accounts.emplace_back(drive, m_parent);
    };

    bool replaceAll = false;
    std::vector<std::int64_t> sizes;
    for (CBatchEntry* entry : entries) {
        // A new destination may lie on another drive.
        CString drive;
        std::int64_t before = 0;
        do {
            drive = entry->GetDrive();
            before = getAccount(drive).GetNeededBytes();
            if (!getAccount(drive).AddEntry(replaceAll, *entry)) return false;
        } while (entry->GetDrive() != drive);
        sizes.push_back(getAccount(drive).GetNeededBytes() - before);
    }
    FailNamesakes(entries);
    std::ranges::for_each(entries, &CBatchEntry::NoteFile);

    const auto isWaiting = [](const CBatchEntry* entry) { return entry->GetState() == BatchState::Waiting; };
    const auto hasNoRoom = [&](const CBatchEntry* entry) {
        return isWaiting(entry) && !getAccount(entry->GetDrive()).HasRoom();
    };
    std::vector<std::size_t> crowded;
    for (std::size_t i = 0; i < entries.size(); ++i)
        if (hasNoRoom(entries[i])) crowded.push_back(i);
    if (!crowded.empty() && std::ssize(crowded) == std::ranges::count_if(entries, isWaiting)) {
        ShowErrorMessage(GetNoRoomText());
        return false;
    }
    // Those that fit are scanned all the same.
    for (const std::size_t i : crowded)
        getAccount(entries[i]->GetDrive()).Take(-sizes[i]);
    for (const std::size_t i : crowded) {
        getAccount(entries[i]->GetDrive()).Take(sizes[i]);
        if (!hasNoRoom(entries[i])) continue;
        entries[i]->SetFailed(GetNoRoomText());
        getAccount(entries[i]->GetDrive()).Take(-sizes[i]);
    }
    return true;
}

bool CBatchRun::CheckProfiles(const std::vector<CBatchEntry*>& entries) const {
    std::vector<const CImageCorrection*> corrections;
    for (const CBatchEntry* entry : entries)
        corrections.push_back(&entry->GetCorrection());
    CICMColorManager* colors = GetApp()->GetColorManager();
    return !colors || ConfirmOutputProfiles(corrections, *GetApp()->GetPreferences(), *colors);
}

// One frame's scan must not replace another's, also on a disk where letter case doesn't count.
void CBatchRun::FailNamesakes(const std::vector<CBatchEntry*>& entries) {
    for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
        const auto hasSameFile = [&](const CBatchEntry* other) {
            return other->GetPath().CompareNoCase((*entry)->GetPath()) == 0;
        };
        if (std::none_of(entries.begin(), entry, hasSameFile)) continue;
        (*entry)->SetFailed(GetLocalizedString("Another frame has this file", 62008));
        // Its leave was for an older file. The next run must ask about the other frame's scan.
        (*entry)->SetPath((*entry)->GetPath());
    }
}

// --- Scanning ---

void CBatchRun::ScanEntries(const std::vector<CBatchEntry*>& entries) {
    const CPreferences::Loan loan(*GetApp()->GetPreferences());
    m_form.GetControls().modeSettings.BeginNextFilm(m_form);
    const std::unique_ptr<CImageSetting> own = CModeSettings::CopyOwnOfScanner();
    CBatchEntry userSettings;
    userSettings.SetSettings(*own->GetCorrection(), *own->GetDescription());
    userSettings.SetSetup(own->GetName(), own->GetFlags() & CPreferences::kIsUserSetup);
    const bool wasFitted = m_form.GetPreview()->IsFitted();

    // The frames after one that fails shall not wait for the user.
    const CNoticesForLater notices(CNoticesForLater::Show);
    for (CBatchEntry* entry : entries) {
        if (m_stopped || IsAppQuitting() || IsExitPending()) break;
        // Another scanner may have taken the place of one that was unplugged.
        m_form.GetDeviceManager()->RefreshSelectedScanner();
        if (entry->GetState() == BatchState::Failed || !FindMissingScanner(m_form, *entry).IsEmpty())
            continue;
        entry->SetState(BatchState::Scanning);
        m_showEntries();
        Scan(*entry);
        // After the last one it may have been taken out since. That costs a look, and a white picture is
        // worse.
        if (entry->GetState() == BatchState::Done && IsFilmGone(*entry))
            entry->SetFailed("The film was taken out meanwhile: look at the file");
        // Somebody may have had to open the scanner.
        if (entry->GetState() != BatchState::Done) m_holder.reset();
        m_showEntries();
    }
    if (IsAppQuitting()) return;
    // A stored picture that is still shown would be left without its file.
    if (!m_hasUsedSettings) return;
    userSettings.CopySettingsTo(*GetImageData());
    if (m_pShownEntry) KeepShownFrame();
    m_form.SelectSetupByName(userSettings.GetSetupName(), userSettings.IsUserSetup(), false);
    m_form.ShowChangedSettings(wasFitted);
    m_form.DropPictureOfOtherLight();
}

void CBatchRun::KeepShownFrame() const {
    CImageDescription& description = *GetImageDescription();
    const CImageDescription& shown = m_pShownEntry->GetDescription();
    description.SetFrame(shown.GetFrame(), shown.GetFrameVariant());
    description.SetFeederPosition(shown.GetFeederPosition());
    description.SetCrop(shown.GetCropLeft(), shown.GetCropTop(), shown.GetCropRight(), shown.GetCropBottom());
}

void CBatchRun::Scan(CBatchEntry& entry) try {
    CNoticesForLater::TakeLastText();
    // Knows the holder again: the magazine may have taken the place of a strip.
    CScannerSCSI& scanner = *GetDeviceScanner();
    if (!scanner.EnsureConnected())
        return entry.SetFailed(CScanner::GetScanErrorText(scanner.GetConnectionFailure()).c_str());
    if (!entry.HasFrame() || IsInOtherHolder(entry)) {
        CString reason = m_holder ? CString() : CNoticesForLater::TakeLastText();
        if (reason.IsEmpty()) reason = GetLocalizedString("The scanner has no such frame", 62009);
        return entry.SetFailed(reason);
    }
    if (entry.IsCropOfFormerFrame())
        return entry.SetFailed(
            GetLocalizedString("The frame has been changed: show this and update it", 62290));
    if (!GetDeviceScanner()->IsCropInFrame(entry.GetDescription()))
        return entry.SetFailed(GetLocalizedString("The crop lies outside the frame", 62217));
    if (!entry.HasFolder()) return entry.SetFailed(GetLocalizedString("The folder does not exist", 62022));
    if (!entry.HasFileAsNoted())
        return entry.SetFailed(GetLocalizedString("Another file has this name by now", 62232));
    m_hasUsedSettings = true;
    if (GetApp()->GetPreferences()->GetPreviewBatch() || ShowsStoredImage(m_form)) {
        m_pShownEntry = &entry;
        if (!ShowBatchEntry(m_form, entry, true) || m_stopped) return BreakOff(entry);
    }

    entry.CopySettingsTo(*GetImageData());
    const SaveResult result = m_form.ScanBatchItem(entry.GetPath());
    // Its disk may have gone since, and the file lies in the empty folder under it.
    if (IsSaved(result) && !entry.HasFolder())
        entry.SetFailed(GetLocalizedString("The folder does not exist", 62022));
    else if (IsSaved(result))
        entry.SetDone(result == SaveResult::kDefaultFocus
                          ? GetLocalizedString("Done, with the default focus", 64614)
                          : "");
    else if (result == SaveResult::kCancelled)
        BreakOff(entry);
    else if (result == SaveResult::kNoDiskSpace)
        entry.SetFailed(GetNoRoomText());
    else
        entry.SetFailed(FormatText(GetLocalizedString("Failed (%i)", 62010), {result}));
} catch (...) {
    EndShownProgress();
    entry.SetFailed(GetLocalizedString("The file cannot be written", 62011));
}

// The next frame is scanned out of what is found here.
bool CBatchRun::IsFilmGone(const CBatchEntry& entry) {
    m_holder.reset();
    return GetDeviceScanner()->EnsureConnected() && IsInOtherHolder(entry) && m_holder;
}

bool CBatchRun::IsInOtherHolder(const CBatchEntry& entry) {
    return ::IsInOtherHolder(m_form, entry, m_holder);
}

// By the user, unless the scanner has said what was wrong. The next frame may come all the same.
void CBatchRun::BreakOff(CBatchEntry& entry) {
    if (const CString failure = CNoticesForLater::TakeLastText(); !failure.IsEmpty() && !m_stopped)
        return entry.SetFailed(failure);
    m_stopped = true;
    entry.SetFailed(GetLocalizedString("Stopped", 62012));
}
