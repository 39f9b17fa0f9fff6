#pragma once

// The tool window in which the user prepares a film scanner's batch into raw capture files. It keeps the
// choices in the preferences, and leaves the scanning to the preview window. The application owns it.
//
// Each group of functions names the file that holds it.

#include <array>
#include <optional>
#include <utility>
#include <vector>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/controls/accel_aware_edit.h"
#include "Win/Source/framework/controls/notifying_controls.h"
#include "Win/Source/framework/disclosure/disclosure_window.h"
#include "Win/Source/tools/tool_window.h"
#include "engine/imagemodel/setups/setup_list.h"

class CPreferences;
enum FrameId : std::int32_t;

class CScanQvxWindow : public CDisclosureWindow<CToolWindow> {
public:
    using CDisclosureWindow::CDisclosureWindow;

    // Follows the scanner and the image. With `readPreferences`, after the window was closed, and for another
    // scanner or feeder, it starts again from the preferences. The window does this by itself when it is
    // shown or activated.
    void Refresh(bool readPreferences = false);
    // Shows the changes that the picture's frame and crop bring.
    void FollowImage();
    // Sets gScanQvxDestination as for a window that is opened now.
    static void ChooseDefaultDestination();
    // Scans as the window is set up, also when nobody has pressed its button since.
    static void ScanForClient(CPreviewWindow& form);

    bool OnInitDialog() override;
    void OnCancel() override;
    bool HandleKeyDown(MSG* message) override;
    void SetAllGroupsExpanded(bool expanded) override;
    void ToggleGroupOfButton(int buttonId) override;

protected:
    const MessageMap& GetMessageMap() const override;
    void InitDisclosureGroups() override;
    std::unique_ptr<CDisclosureManager> CreateDisclosureManager() override;
    void OnDestroyDisclosure() override;
    void OnShowWindow(bool show, UINT status) override;
    void OnActivate(UINT state, CWnd* other, bool minimized) override;

private:
    // What the choices depend on.
    struct Scanner {
        std::int32_t model = 0;
        // 0 without a feeder.
        int feederPlaces = 0;

        bool operator==(const Scanner&) const = default;
        bool HasModePages() const;
        bool IsRollFilm() const;
        bool MakesFolders() const;
        bool CanDetect() const { return HasModePages() && !IsRollFilm(); }
        bool CanFocus() const;
    };
    struct SetupList {
        CThemeComboBox combo;
        std::int32_t filmType = 0;
        // The setup of each item, by its id, which a new name doesn't change; nothing for the current setup.
        std::vector<std::optional<std::int32_t>> choices;
    };
    static constexpr std::int32_t kNoFilmType = 255;
    // Only such a feeder has a holder of its own in each place.
    static constexpr int kSlideFeederPlaces = 10;

    // --- scan_qvx_window.cpp ---

    std::pair<bool, FrameId> ReadImage() const;
    static CPreferences& GetPreferences();
    static Scanner ReadScanner();
    void RefreshFully(const Scanner& scanner, bool readPreferences);
    void LoadTypedFields();
    void RefreshLightly();
    void LoadLayout();
    void SaveLayout() const;
    void OnScanSizeChanged(UINT id);
    void OnScanSizeLeft(UINT id);
    void OnScan();
    // True if there is another scanner or holder than the window showed.
    bool FollowScanner();
    void ScanAsShown(CPreviewWindow& form);
    void StoreChoices();

    // --- Frame, crop, setups and destination (scan_qvx_choices.cpp) ---

    bool HasUsableCrop() const;
    void LoadFrame(bool afterClose);
    void FollowImageFrame();
    void FillFrames();
    void LoadCropAndFilmType();
    void OfferCurrentCrop();
    // In the preferences, in place of what was scanned with.
    void KeepChosenCropAndFilmType() const;
    bool IsFrameModeForced() const;
    bool RecognizesNextFrames() const;
    bool IsRecognitionForced() const;
    void ApplyFrameRules();
    void ShowFrame(FrameId frameId);
    void OnFrameChosen();
    void OnCropChosen();
    void StoreFrameAndCrop();

    void LoadSetups();
    void FillSetups();
    void FillSetupList(SetupList& list, std::int32_t filmType);
    void OnFilmTypeChosen();
    void OnSetupChosen(UINT id);
    void StoreSetups();

    void ShowDestination();
    void FollowFolder();
    void OnDestinationChosen();

    // --- Feeder and roll film (scan_qvx_transport.cpp) ---

    bool ScansFeederRange() const;
    void LoadFeeder();
    void ShowFeeder();
    void CouplePositions();
    void OnUseFeeder();
    void OnPositionChanged(UINT id);
    void OnPositionLeft(UINT id);
    void OnMaintenance();
    void StoreFeeder();
    void FollowMagazine(bool isFinished);
    void OnRollFilmHeader();
    void OnRollFilmButton(UINT id);
    void DriveRollFilm(UINT button);

    // As of the last full refresh.
    Scanner m_scanner;
    // What the lists offer depends on it: whether there is a crop to scan, and the frame.
    std::pair<bool, FrameId> m_image{false, FrameId{-1}};
    bool m_refreshed = false;
    // The user's choice holds until the window is closed.
    CFileSpec m_folderOfBrowser;
    bool m_hasChosenDestination = false;
    // The controls are being set from here.
    bool m_updating = false;

    // The items that the user has chosen. The lists may show others that this scanner has in their place.
    int m_chosenCrop = 0;
    int m_chosenFilm = 0;
    FrameId m_frame{-1};
    FrameId m_frameOfImage{-1};
    bool m_recognizeFrame = false;
    // Before the scanner's own rules.
    bool m_hadRecognition = true;
    // By film type, and the type for which the current setup is used.
    std::array<std::int32_t, 3> m_chosenSetups{};
    std::int32_t m_currentSetupType = kNoFilmType;
    // The last valid values.
    int m_percentage = 0;
    int m_maximumSize = 0;
    int m_feederPosition = 1;
    int m_fromPosition = 1;
    int m_toPosition = 1;
    // Of the magazine whose rest is still to be scanned.
    std::optional<std::pair<int, int>> m_unfinishedRange;

    CThemeComboBox m_frames;
    CThemeComboBox m_crops;
    CThemeComboBox m_filmTypes;
    CThemeComboBox m_destinations;
    std::array<SetupList, 2> m_setupLists;
    std::array<CWordsEdit, 7> m_edits;
    CNotifySpinButtonCtrl m_fromSpin;
    CNotifySpinButtonCtrl m_toSpin;
    std::array<CXPStyleButtonST, 3> m_rollFilmButtons;
    std::array<CDisclosureButton, 6> m_groupButtons;
    std::array<CDisclosureGroup, 6> m_groups;
};
