// The lists of the window that scans into raw capture files: frame, crop, film type, setups and destination.

#include <algorithm>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/disk_of_folder.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/browser/scan/scan_qvx_items.h"
#include "Win/Source/browser/scan/scan_qvx_window.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/setups/device_combos.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/source/scanner_models.h"
#include "platform/base/path.h"
#include "platform/window/drawing/window_dc.h"

using namespace ScanQvx;

namespace {

constexpr int kRecognitionItem = 0;
constexpr int kFirstFrameItem = 2;
constexpr int kChooseLocationItem = 0;
// Item 1 is the separator. This item exists only when there is a folder to show.
constexpr int kFolderItem = 2;
constexpr LocationId kScanLocation = 28;
constexpr std::int32_t kCurrentSetupText = 3;

// The preferences count the items without the separator.
int ToItem(std::int32_t option) {
    // Options 0, 1 and 2 become items 0, 2 and 3; a negative option counts as 0.
    return option <= 0 ? 0 : option + 1;
}

std::int32_t ToOption(int item) {
    // The reverse of ToItem: items 0, 2 and 3 become 0, 1 and 2, and the separator would count as
    // 0.
    return std::max(item - 1, 0);
}

bool IsValidFrame(FrameId frameId) {
    // Without a scanner no frame is valid, whatever its number.
    return GetFrameManager().GetScanner() && GetFrameManager().FindFrame(frameId);
}

// Nothing can be detected on the flatbed.
bool IsFlatbedFrame(FrameId frameId) {
    return IsValidFrame(frameId) && GetFrameManager().GetCategory(frameId) == kCategoryFlatbed;
}

const char* GetChooseLocationText() {
    return GetLocalizedString("Choose Location...", 41849);
}

// Empty when there can be none.
CFileSpec FindJobFolder(const CPreferences& preferences) {
    const CString stored = JoinFolder(StoredPath(preferences.GetJobFolder().GetFullPath()));
    // A stored folder that no longer exists is not created again; the one on the desktop is used
    // instead, and made if need be.
    if (!stored.IsEmpty() && PathExists(stored, true)) return MakeFileSpec(stored);
    const CString folder = JoinFolder(GetShellFolderPath("Desktop"), "LumiVista QV Jobfolder");
    return !folder.IsEmpty() && CreateFolderTree(folder) ? MakeFileSpec(folder) : CFileSpec();
}

// The film scanner's setups, also while the form lists those of cameras.
class CFilmSetups {
public:
    // SwitchList hands back which list was in use before, which the destructor needs.
    CFilmSetups() : m_wereCameras(m_setups.SwitchList(false)) { m_setups.ReadSetupList(); }
    // Objects may be nested, as when LoadSetups calls FillSetups while it holds one: the inner one
    // goes back to the film list, and the outer one to the list that the form had.
    ~CFilmSetups() { m_setups.SwitchList(m_wereCameras); }
    CFilmSetups(const CFilmSetups&) = delete;
    CFilmSetups& operator=(const CFilmSetups&) = delete;

    const CSetupHandler* operator->() const { return &m_setups; }

private:
    // Must stay declared before m_wereCameras, whose initializer already uses it.
    CSetupHandler& m_setups = *GetApp()->GetSetups();
    const bool m_wereCameras;
};

}  // namespace

// --- Frame and crop ---

bool CScanQvxWindow::HasUsableCrop() const {
    return ::GetPreview() && ::GetPreview()->HasImage() && IsValidFrame(GetImageDescription()->GetFrame());
}

void CScanQvxWindow::LoadFrame(bool afterClose) {
    // m_frameOfImage remembers which frame was taken over from the image, so that FollowImageFrame
    // can notice a new one.
    if (afterClose) m_frame = m_frameOfImage = GetImageDescription()->GetFrame();
    // Kept apart from m_recognizeFrame, which is false for a scanner that can't focus.
    // RecognizesNextFrames can thus still return the stored wish.
    m_hadRecognition = GetPreferences().GetAutoFrame();
    m_recognizeFrame = m_hadRecognition && m_scanner.CanFocus();
    if (!IsValidFrame(m_frame)) m_frame = GetFrameManager().GetDefaultFrame();
    FillFrames();
}

void CScanQvxWindow::FollowImageFrame() {
    const FrameId frame = GetImageDescription()->GetFrame();
    // Compared with the frame taken over last, not with m_frame: a frame that the user has chosen
    // stays until the image itself gets another one.
    if (IsValidFrame(frame) && frame != m_frameOfImage && !m_recognizeFrame && !IsRecognitionForced())
        m_frame = m_frameOfImage = frame;
}

void CScanQvxWindow::FillFrames() {
    // Ours takes the place of its first item.
    FillFrameComboBox(m_frames, true);
    m_frames.ReplaceItemText(kRecognitionItem, MF_BYPOSITION, GetLocalizedString("Frame recognition", 44191));
}

void CScanQvxWindow::LoadCropAndFilmType() {
    const bool canDetect = m_scanner.CanDetect() && !IsFlatbedFrame(m_frame);
    m_crops.EnableWindow(!m_scanner.IsRollFilm());
    m_crops.SetItemEnabled(kDetectCrop, canDetect);
    m_filmTypes.SetItemEnabled(kDetectFilm, m_scanner.CanDetect());

    // The upper limit catches a stored option beyond the end of the list.
    m_chosenCrop = std::min<int>(ToItem(GetPreferences().GetCropOption()), kFullSize);
    OfferCurrentCrop();
    m_chosenFilm = std::min<int>(ToItem(GetPreferences().GetFilmTypeOption()), kLastFilm);
    // Only the list falls back to positive film. m_chosenFilm keeps the wish for detection, which
    // KeepChosenCropAndFilmType can store.
    m_filmTypes.SetCurSel(m_chosenFilm == kDetectFilm && !canDetect ? kPositiveFilm : m_chosenFilm);
}

// What can't be had now is replaced in the list, and comes back when it can.
void CScanQvxWindow::OfferCurrentCrop() {
    const bool offered = HasUsableCrop() && !m_scanner.IsRollFilm();
    const bool canDetect = m_scanner.CanDetect() && !IsFlatbedFrame(m_frame);
    // The replacement goes in two steps: the current crop becomes detection, and where nothing can
    // be detected, that becomes full size. m_chosenCrop stays untouched, so the wish can return.
    const int crop = m_chosenCrop == kCurrentCrop && !offered ? kDetectCrop : m_chosenCrop;
    m_crops.SetCurSel(crop == kDetectCrop && !canDetect ? kFullSize : crop);
    m_crops.SetItemEnabled(kCurrentCrop, offered);
}

void CScanQvxWindow::KeepChosenCropAndFilmType() const {
    // Stores the wishes, not what the lists show in their place; StoreFrameAndCrop takes the crop
    // from the list instead.
    GetPreferences().SetCropOption(ToOption(m_chosenCrop));
    GetPreferences().SetFilmTypeOption(ToOption(m_chosenFilm));
}

bool CScanQvxWindow::IsFrameModeForced() const {
    return !m_scanner.CanFocus() || m_scanner.IsRollFilm() || ScansFeederRange();
}

// Which frames the next holder has is for the scanner to find out, unless the user chooses one. A scanner
// that can't says nothing about what was chosen for another one.
bool CScanQvxWindow::RecognizesNextFrames() const {
    // Where the mode is forced, a scanner that can focus gives true, and another one passes on the
    // stored preference. Otherwise the user's choice in the frame list counts.
    return IsFrameModeForced() ? m_hadRecognition || m_scanner.CanFocus() : m_recognizeFrame;
}

bool CScanQvxWindow::IsRecognitionForced() const {
    return ScansFeederRange() && m_scanner.feederPlaces == kSlideFeederPlaces;
}

void CScanQvxWindow::ApplyFrameRules() {
    // The list's item counts here, not m_chosenCrop, since OfferCurrentCrop may have put another
    // one in its place.
    const bool usesImageFrame = m_crops.GetCurSel() == kCurrentCrop;
    const FrameId frame = usesImageFrame ? GetImageDescription()->GetFrame() : m_frame;
    bool mayRecognize = !IsFrameModeForced();
    // For this model the frame alone decides, and the result of IsFrameModeForced is replaced:
    // recognition is possible except on the flatbed.
    if (m_scanner.model == kScannerT55) {
        mayRecognize = !IsFlatbedFrame(frame);
        // The selection moves away before the item is disabled, or the list would go on showing a
        // crop that can't be had.
        if (!mayRecognize && m_crops.GetCurSel() == kDetectCrop) m_crops.SetCurSel(kFullSize);
        m_crops.SetItemEnabled(kDetectCrop, mayRecognize);
    }
    // The current crop belongs to the image's frame, so it rules out recognition even where that
    // is forced.
    const bool recognizes = !usesImageFrame && (IsRecognitionForced() || (mayRecognize && m_recognizeFrame));
    // Forced recognition selects this item although the user may not choose it, so it has to be
    // enabled then, too.
    m_frames.SetItemEnabled(kRecognitionItem, mayRecognize || recognizes);
    m_frames.EnableWindow(!usesImageFrame && !IsRecognitionForced());
    if (recognizes) {
        m_frames.SetCurSel(kRecognitionItem);
    } else {
        ShowFrame(frame);
    }
}

void CScanQvxWindow::ShowFrame(FrameId frameId) {
    // A frame that is not listed shows the first one. m_frame keeps its value until
    // StoreFrameAndCrop takes over what the list shows.
    m_frames.SetCurSel(std::max(FindFrameComboIndex(m_frames, frameId), kFirstFrameItem));
}

void CScanQvxWindow::OnFrameChosen() {
    if (!m_frames.ValidateSelection()) return;
    const int item = m_frames.GetCurSel();
    m_recognizeFrame = item == kRecognitionItem;
    // With recognition chosen, m_frame keeps the last frame, which the flatbed tests go on using.
    if (!m_recognizeFrame) m_frame = static_cast<FrameId>(m_frames.GetItemData(item));
    ApplyFrameRules();
}

void CScanQvxWindow::OnCropChosen() {
    if (!m_crops.ValidateSelection()) return;
    m_chosenCrop = m_crops.GetCurSel();
    ApplyFrameRules();
}

void CScanQvxWindow::StoreFrameAndCrop() {
    // Comes before SetAutoFrame and is left out when the mode is free, where the user's choice is
    // enough.
    if (IsFrameModeForced()) GetPreferences().ForceAutoFrame(IsRecognitionForced());
    GetPreferences().SetAutoFrame(RecognizesNextFrames());
    const bool recognizes = GetPreferences().GetAutoFrame();
    // The picture of a scan without it would bring the current crop back, and the same button would scan the
    // next film in another way.
    if (m_chosenCrop == kCurrentCrop && m_crops.GetCurSel() != kCurrentCrop) m_chosenCrop = kDetectCrop;
    GetPreferences().SetCropOption(ToOption(m_crops.GetCurSel()));
    // With the current crop the image already has its frame, and with recognition the scanner
    // finds it. The one model excepted here still gets a frame.
    if (m_crops.GetCurSel() == kCurrentCrop || (recognizes && m_scanner.model != kScannerT55)) return;
    // The frame that the list shows, which is its first one when the chosen one is not listed.
    if (const int item = m_frames.GetCurSel(); item >= kFirstFrameItem)
        m_frame = static_cast<FrameId>(m_frames.GetItemData(item));
    GetImageDescription()->SetFrame(m_frame, -1);
}

// --- Setups ---

// While a stored picture is shown, the next frames don't get its settings, but those of the last preview.
static FilmType GetCurrentFilmType(CPreferences& preferences) {
    const bool areInUse = preferences.GetSettingsOwner() == SettingsOwner::kScanner;
    // TakeBack hands over the settings that were set aside; null means that there are none, and
    // the correction in use gives the film type.
    std::unique_ptr<CImageSetting> own = areInUse ? nullptr : preferences.TakeBack(false);
    if (!own) return GetImageCorrection()->GetFilmType();
    const FilmType type = own->GetCorrection()->GetFilmType();
    // They were taken out just to be read, so they have to be put back, or the next preview would
    // lose them. The type is read before the move empties own.
    preferences.SetAside(false, std::move(own));
    return type;
}

void CScanQvxWindow::LoadSetups() {
    const CPreferences& preferences = GetPreferences();
    m_currentSetupType = preferences.GetUseCurrentSetupForQvx();
    const CFilmSetups setups;
    // The index is the film type. The preferences hold names, so the ids are looked up anew here,
    // and the film list must be switched on by then.
    for (std::int32_t type = 0; type < std::ssize(m_chosenSetups); ++type)
        m_chosenSetups[type] = setups->FindSetupByName(preferences.GetCustomSetup(type),
                                                       preferences.IsCustomSetupUserDefined(type));
    FillSetups();
}

void CScanQvxWindow::FillSetups() {
    // The current settings suit just their own film type. When that has changed, the choice of
    // them lapses, so FillSetupList can rely on their row being there.
    if (m_currentSetupType != GetCurrentFilmType(GetPreferences())) m_currentSetupType = kNoFilmType;
    // With detection a film may turn out to be either kind, so a setup is chosen for positive and
    // for colour negative.
    const bool detects = m_filmTypes.GetCurSel() == kDetectFilm;
    DlgItemSetText(
        this, kFirstSetupLabel,
        detects ? GetLocalizedString("Positive Setup", 64511) : GetLocalizedString("Setup", 64512));
    DlgItemShow(this, kSecondSetupLabel, detects);
    DlgItemShow(this, kSecondSetup, detects);
    // The items follow the order of the film types: the positive item gives 0, the next one 1.
    FillSetupList(m_setupLists[0], detects ? kFilmPositive : m_filmTypes.GetCurSel() - kPositiveFilm);
    if (detects) FillSetupList(m_setupLists[1], kFilmColorNegative);
}

void CScanQvxWindow::FillSetupList(SetupList& list, std::int32_t filmType) {
    list.combo.ResetContent();
    list.choices.clear();
    list.filmType = filmType;
    // The current settings are offered just in the list for their film type, as its first row. An
    // empty choice stands for them.
    if (GetCurrentFilmType(GetPreferences()) == filmType) {
        list.combo.AddString(GetCatalogueText(kMessPrefixes, kCurrentSetupText).c_str());
        list.choices.emplace_back();
    }
    const CFilmSetups setups;
    int chosenItem = CB_ERR;
    int defaultItem = CB_ERR;
    for (std::int32_t number = 1; number <= setups->GetItemCount(filmType); ++number) {
        const std::optional<SetupItem> setup = setups->GetItem(number, filmType);
        // The settings of the shown capture have no name under which a batch would find them.
        if (!setup || setup->id >= CSetupHandler::kFirstCaptureId) continue;
        // Each row of the combo box gets its entry in choices at the same index. Headers get one
        // too, though they are disabled; without it the rows below would lead to the wrong setup.
        const int item = list.combo.AddString(setup->name.c_str());
        list.choices.push_back(setup->id);
        if (setup->isHeader) list.combo.DisableItem(item);
        if (setup->id == m_chosenSetups[filmType]) chosenItem = item;
        if (setup->id == setups->GetDefaultSetupIdForFilmType(filmType)) defaultItem = item;
    }
    // The first row holds the current settings if they were chosen. It also serves when neither
    // the chosen nor the default setup was found.
    if (m_currentSetupType == filmType || (chosenItem == CB_ERR && defaultItem == CB_ERR)) {
        list.combo.SelectFirst();
    } else {
        // The user's setup goes before the default one, which steps in when the former is no
        // longer listed.
        list.combo.SetCurSel(chosenItem != CB_ERR ? chosenItem : defaultItem);
    }
}

void CScanQvxWindow::OnFilmTypeChosen() {
    if (!m_filmTypes.ValidateSelection()) return;
    m_chosenFilm = m_filmTypes.GetCurSel();
    // The film type decides both the labels and how many lists there are, so they are filled
    // again.
    FillSetups();
}

void CScanQvxWindow::OnSetupChosen(UINT id) {
    // The controls of the setup lists have consecutive ids, from which the index follows.
    SetupList& list = m_setupLists[id - kFirstSetup];
    if (!list.combo.ValidateSelection() || list.combo.GetCurSel() == CB_ERR) return;
    const std::optional<std::int32_t> choice = list.choices[list.combo.GetCurSel()];
    // An empty choice is the row of the current settings. The named setup in m_chosenSetups is
    // kept beside it.
    if (!choice) {
        m_currentSetupType = list.filmType;
        return;
    }
    m_chosenSetups[list.filmType] = *choice;
    // A named setup ends the use of the current settings for this film type; a choice made in the
    // other list stays.
    if (m_currentSetupType == list.filmType) m_currentSetupType = kNoFilmType;
}

void CScanQvxWindow::StoreSetups() {
    CPreferences& preferences = GetPreferences();
    preferences.SetFilmTypeOption(ToOption(m_filmTypes.GetCurSel()));
    // Cleared first, since the loop sets it again only if a list has the current settings
    // selected.
    preferences.SetUseCurrentSetupForQvx(kNoFilmType);
    const CFilmSetups setups;
    // Without detection the second list is hidden and may still hold old rows, so it must not be
    // stored.
    const std::size_t listCount = m_filmTypes.GetCurSel() == kDetectFilm ? 2 : 1;
    for (const SetupList& list : std::span(m_setupLists).first(listCount)) {
        if (list.combo.GetCurSel() == CB_ERR) continue;
        if (const std::optional<std::int32_t> choice = list.choices[list.combo.GetCurSel()]) {
            // Stored by name and kind, not by id, to match the lookup in LoadSetups.
            preferences.SetCustomSetup(list.filmType, setups->GetSetupName(*choice),
                                       setups->IsUserSetup(*choice));
        } else {
            preferences.SetUseCurrentSetupForQvx(static_cast<std::uint8_t>(list.filmType));
        }
    }
}

// --- Destination ---

void CScanQvxWindow::ChooseDefaultDestination() {
    const CPreferences& preferences = GetPreferences();
    const CPreviewWindow* form = GetMainPreviewWindow();
    const CFileSpec parent = preferences.GetJobFolder();
    const CFileSpec shown =
        form && form->GetThumbnailHandler() ? form->GetThumbnailHandler()->GetCurrentFolder() : CFileSpec();
    // The folder of a magazine was opened by its scan, and is for that order alone. Who has chosen another
    // one since means that for the next order.
    const bool isOfLastOrder = IsJobFolder(shown, parent);
    // A shown folder counts as chosen when both paths are known and it is not the folder of an
    // order.
    const bool isChosen = !isOfLastOrder && !parent.GetFullPath().empty() && !shown.GetFullPath().empty();
    // A scanner that makes folders gets the job folder, unless the user has chosen another one in
    // the browser.
    gScanQvxDestination =
        ReadScanner().MakesFolders() && !isChosen ? FindJobFolder(preferences) : CFileSpec();
    // Also reached when no job folder could be found or made. After an order, its parent is used,
    // so that the next order does not end up inside the last one.
    if (gScanQvxDestination.GetFullPath().empty()) gScanQvxDestination = isOfLastOrder ? parent : shown;
}

// Captures go there, too, and who has chosen a folder for the next order means its film.
void CScanQvxWindow::FollowFolder() {
    const CPreviewWindow* form = GetMainPreviewWindow();
    // Returns before the folder is remembered, so a change made while the program is busy is
    // noticed at a later call.
    if (!form || !form->GetThumbnailHandler() || CBusyLock::IsBusy()) return;
    const CFileSpec folder = form->GetThumbnailHandler()->GetCurrentFolder();
    // Remembered even if the user's own choice of a destination then wins, so that later calls
    // compare with the latest folder.
    const CFileSpec former = std::exchange(m_folderOfBrowser, folder);
    if (m_hasChosenDestination || folder.IsEqual(former)) return;
    ChooseDefaultDestination();
    ShowDestination();
}

// A path that is too long for the list loses its beginning.
void CScanQvxWindow::ShowDestination() {
    const CString path = gScanQvxDestination.GetFullPath();
    const std::string folder = path.IsEmpty() ? std::string() : HostPath(path);
    std::string shown = folder;
    constexpr int arrowAndBorders = 40;
    const int width = m_destinations.GetClientRect().Width() - arrowAndBorders;
    const CClientDC dc(&m_destinations);
    const std::string omission = "...";
    // With /data/jobs/order, start moves to 5 and then 10, which gives .../jobs/order and then
    // .../order.
    for (std::size_t start = 0; dc.GetTextExtent(shown.c_str()).cx > width;) {
        start = folder.find('/', start + 1);
        // The last part is kept even if it is too wide, and a slash at the end is not taken for
        // the start of one.
        if (start == folder.npos || start + 1 == folder.size()) break;
        // Cut from the whole path, not from the shortened text, so that the dots stand there once.
        shown = omission + folder.substr(start);
    }
    m_destinations.ResetContent();
    m_destinations.AddString(GetChooseLocationText());
    m_destinations.AddString(kComboSeparator);
    if (!folder.empty()) m_destinations.AddString(shown.c_str());
    m_destinations.SetCurSel(folder.empty() ? kChooseLocationItem : kFolderItem);
}

void CScanQvxWindow::OnDestinationChosen() {
    // Choosing the folder's own item changes nothing, since it is the destination already.
    if (!m_destinations.ValidateSelection() || m_destinations.GetCurSel() != kChooseLocationItem) return;
    // Stays set until the method returns, and so also while the dialog is open and the list is
    // refilled.
    const ScopedValue updating(m_updating, true);
    const auto dialog = CreateFolderDialog(kScanLocation, this, GetChooseLocationText());
    if (!gScanQvxDestination.GetFullPath().empty())
        dialog->m_initialFolder = gScanQvxDestination.GetFullPath();
    if (DoModalWithAppDisabled(dialog.get()) == IDOK && ConfirmFolderWithoutDisk(dialog->GetChosenFolder())) {
        const CString path = JoinFolder(dialog->GetChosenFolder());
        // An empty result means that the path can't be used. The former destination stays, and the
        // user is told.
        if (const CFileSpec folder = MakeFileSpec(path); !folder.GetFullPath().empty()) {
            gScanQvxDestination = folder;
            // From now on FollowFolder leaves the destination alone when the browser shows another
            // folder.
            m_hasChosenDestination = true;
        } else {
            ShowMessageBoxEx(CString(GetLocalizedString("Illegal file path", 41949)) + " \"" + path + "\".",
                             -1, "Warning", MB_OK | MB_ICONERROR, this);
        }
    }
    // Needed after a cancelled dialog, too, because the list still has its first item selected
    // instead of the folder.
    ShowDestination();
}
