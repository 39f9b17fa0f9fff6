#pragma once

// The main control form, which fills the main frame beside the picture and drives everything that the user
// does with a device. The document template makes the one object. It owns the view, the camera, the device
// manager, the browser's model and the capture controller. Main thread only, unless a function says
// otherwise.
//
// Each group of functions names the file that holds it.

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Win/Source/browser/capture_destination.h"
#include "Win/Source/framework/state_vector.h"
#include "Win/Source/preview/devices/device_watch.h"
#include "Win/Source/preview/form_codes.h"
#include "Win/Source/shell/save_result.h"
#include "Win/Source/tools/tool_kind.h"
#include "engine/capture/flow/neutral_gains.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/time/date_time.h"
#include "engine/imagemodel/image_description.h"
#include "engine/pipeline/source/scan_status.h"
#include "platform/base/file_system.h"
#include "platform/window/frames/view.h"

class CBitMap32Buffer;
class CCamera;
class CCameraPC;
class CCaptureFlowPC;
class CDevice;
class CDeviceListDialog;
class CDeviceManagerPC;
class CFormControls;
class CImageDIB;
class CImageSetting;
class COleDataObject;
class CPreview;
class CPreviewUpdater;
class CShotNames;
class CSourceInfo;
class CThumbnailHandlerPC;
class CToolManager;
enum class BackType : std::int32_t;
enum class CaptureEvent : std::int32_t;
enum class CaptureType : std::int32_t;
enum class PendingStatus : std::int32_t;
enum class RemoteCaptureType : std::int32_t;
enum class ScanEvent : std::int32_t;
struct CaptureWindows;
struct ViewBits;
enum FrameId : std::int32_t;

class CPreviewWindow : public CFormView {
public:
    CPreviewWindow();
    ~CPreviewWindow() override;

    // --- What it owns (preview_window.cpp). The devices' objects are null before SetupDevices. ---

    CPreview* GetPreview() const { return m_pPreview; }
    CPreviewUpdater* GetPreviewUpdater() const { return m_pPreviewUpdater.get(); }
    virtual CCameraPC* GetCamera() const { return m_pCamera.get(); }
    CDeviceManagerPC* GetDeviceManager() const { return m_pDeviceManager.get(); }
    CThumbnailHandlerPC* GetThumbnailHandler() const { return m_pThumbnailHandler.get(); }
    CCaptureFlowPC* GetCaptureFlow() const { return m_pCaptureFlow.get(); }
    CToolManager* GetToolManager() const { return m_pToolManager.get(); }

    // --- Its state ---

    // True when any of the FormState bits is set. CFormStateScope changes one for a while.
    bool HasState(std::uint32_t states) const { return m_States.IsAnySet(states); }
    void SetState(FormState state, bool on = true) { on ? m_States.Set(state) : m_States.Clear(state); }
    // A final scan, a calibration or a service command runs.
    bool IsOperationRunning() const { return m_bOperationRunning; }
    bool IsServiceCommandRunning() const { return m_bServiceCommandRunning; }
    // For remote clients: 0, or one of the kCaptureError codes.
    std::int32_t GetLastCaptureError() const { return m_nLastCaptureError; }
    std::int32_t GetCurrentSetupId() const { return m_nCurrentSetupId; }
    // True during a slide show.
    bool IsFullScreen() const;
    // Where the image is shown, on the screen.
    CRect GetPictureRect() const;
    // For other windows that take drops. False without a view, or when it doesn't know the data.
    bool DropOnPreview(COleDataObject* data);
    // The timer that runs the application's idle handler, also while a dialog is open.
    void StartTimer();
    void StopTimer();

    // --- Devices (devices/) ---

    // Start-up calls it once, when everything else exists.
    void SetupDevices();
    // The selected device; each is null when there is none of that kind.
    CDevice* GetCurrentDevice() const;
    CCamera* GetCurrentCamera() const;
    bool IsCameraMode() const;
    bool IsCurrentDeviceHardware(bool rejectVirtual) const;
    // What the user does to a picture is for the next ones of its own back only.
    bool IsBackOfImageConnected() const;
    // Whether a stored capture is shown that this very back has taken, maybe long ago, or one of another
    // model.
    bool IsPictureOfConnectedBack() const;
    bool IsPictureOfOtherModel() const;
    // One of the same model counts, too.
    bool IsPictureOfOtherBack() const;
    // Replaces the device manager, searches again and brings the form into line with the result.
    void ReInititializeDeviceManager(bool keepCurrent);
    void ShowDeviceList();
    bool IsDeviceListOpen() const { return m_pDeviceListDialog != nullptr; }
    // What the last poll returned.
    BackStatus GetCameraStatus() const { return m_deviceWatch.GetStatus(); }
    // Switches the whole form to the kind of the selected device.
    void ApplyDeviceMode();
    // Otherwise the former one's film goes, as if the user had chosen the new one, and a message says so.
    bool HasScannerOfPreview();
    // Without `force` the form's own kind counts, not `cameraSetups`.
    void SwitchSetupList(bool force, bool cameraSetups);
    // To its own setups and settings, from those of the other kind or of a stored scan.
    bool HasForeignSettings() const;
    void ReturnToDevice();
    void RefreshDeviceListDialog();
    void UpdateUpgradeMenuItem(bool cameraMode);
    void UpdateDeviceStatus(bool repaint = false);
    CameraBackState ReadBackState() const;
    // The idle handler polls, and hands the result back.
    BackStatus PollDeviceStatus();
    void HandleDeviceStatus(BackStatus status);
    void ReportNoDevice();
    void SelectMonitorProfile();
    void ApplyDefaultProfiles();
    void SizePreviewBitmaps();
    // After the preferences were changed.
    void ApplyPreferencesToDevice();
    // Somebody may have chosen another input profile for it than the former one.
    void GiveInputProfileToDevice(const CFileSpec& former);
    void ApplyCameraPreferences();
    CameraLinkState GetCameraLinkState() const;

    // --- Capture, scan and save (capture/) ---

    void OnCaptureClicked();
    void OnCapture();
    // The same, whatever keys are held.
    void CaptureImage();
    // At each letter of the next name. The photographer goes on meanwhile.
    void FollowNextName();
    // What stands in its field counts, though somebody may type on there.
    void FinishNextName();
    // The last one that counted before that which is being typed.
    const std::string& GetFormerName() const;
    // During a capture, which may need the back for itself.
    void NoteShotsBetweenKeys();
    // Before the next ones go to another folder.
    void NoteShotsSoFar();
    // All that wait in the back, so that the next capture takes a new one. False when it can't.
    bool FetchReleasedShots();
    // Before the back is left. The photographer may have gone on, and it may be just taking one.
    void FetchLastShots();
    // That could not be stored, also in a back that was left.
    bool HasWaitingShots() const;
    // One picture of the chosen device: a camera's capture or a film scanner's preview.
    void ScanPreview();
    void OnSave();
    // The final scan of the current settings, for a batch. Throws when the file cannot be created.
    SaveResult ScanBatchItem(CString path);
    // Whoever has choices for the scan stores them when asked: the scanner's own settings are in use only
    // then, and no longer those of a shown image. False when nothing was scanned, or when an exception ended
    // the scan.
    bool ScanToQvxFiles(const std::function<void()>& storeChoices = {});
    // True when the crop must be kept, and nothing has changed.
    bool ResetCrop();
    void UpdateSaveButtonText() { UpdateSaveAndCaptureButtons(); }
    void UpdateCaptureMenuItems(const CString& capture, const CString& save);
    // For the idle handler: one step of the background work on the current capture.
    PendingStatus CheckFullReady();
    // With a point of the upright image (not negative) it measures the gains there, otherwise it applies
    // them.
    virtual NeutralizeResult SetCameraGain(double x, double y, NeutralGains& gains, NeutralGains& formerGains,
                                           bool detectChart);
    // In the status bar; a negative fraction clears it.
    void ShowProgress(const char* text, double fraction);
    void ClearProgress() { ShowProgress("", -1); }
    bool IsCameraInUse() const;
    // The row callback of passes that draw into the preview.
    void OnPreviewLinesReady(std::int32_t first, std::int32_t last);
    // Draws a region of `target`, which shows all of the 16-bit RGB rows in the image's orientation, through
    // the correction. The mask of clipped pixels may be null.
    static void RenderRawPreview(const std::uint16_t* rows, CSize size, const CBitMap32Buffer* mask,
                                 CImageDIB& target, const CRect& region);

    // --- Calibrations and maintenance (devices/maintenance_commands.cpp) ---

    // With Alt and Ctrl or Shift held these two open service dialogs instead.
    void OnFocusCalibration();
    void OnWhiteCalibration();
    // Runs the work as a device command, unless another service command runs. The status is a string's
    // number.
    void RunServiceCommand(const std::function<void()>& work, std::int32_t statusId = 0);
    bool CanMaintainFeeder() const;
    void OpenFeederMaintenance();
    // Takes the feeder's real position into the description.
    void SyncFeederPosition();
    bool IsCameraSystemUpgradeAvailable() const;
    void OnCameraSystemUpgrade();

    // --- The camera's setup for remote clients (capture/remote_camera_setup.cpp) ---

    // Outside camera mode the lists are empty and the setters refuse. Entries read "code!text", those of the
    // ISO list only "text".
    std::vector<std::string> ListRemoteCaptureTypes() const;
    std::vector<std::string> ListRemoteShutterSpeeds() const;
    std::vector<std::string> ListRemoteApertures() const;
    std::vector<std::string> ListRemoteISOs() const;
    RemoteCaptureType GetRemoteCaptureType() const;
    std::int32_t GetRemoteShutterSpeed() const;
    std::int32_t GetRemoteAperture() const;
    float GetRemoteISO() const;
    // False, with the reason, when nothing was changed because the value is refused.
    bool SetRemoteCaptureType(RemoteCaptureType type, std::string& reason, bool tries = false);
    bool SetRemoteShutterSpeed(std::int32_t code, std::string& reason, bool tries = false);
    bool SetRemoteAperture(std::int32_t code, std::string& reason, bool tries = false);
    bool SetRemoteISO(float iso, std::string& reason, bool tries = false);
    // Also while the back is away.
    void RestoreCameraSetup(RemoteCaptureType type, const CImageDescription& exposure);
    bool IsCaptureTypeSupported(CaptureType type) const;

    // --- Image files (files/) ---

    // While its disk answers.
    void NoteSourceOfShownCapture() const;
    // The browser's first one.
    void ShowSelectedImage();
    // The index is that of a setting in the file, -1 its current one.
    bool ShowImage(const CFileSpec& file, std::int16_t settingIndex = -1, bool applySetting = true);
    // To be asked before a command of the user puts something else in the shown image's place. False when the
    // user keeps it for changes that would be lost: no file can take them.
    bool ConfirmLeavingImage();
    // Shows the first file. The browser lists the other captures, and the user is told what cannot be seen.
    void OpenFiles(const std::vector<CString>& paths);
    void OpenTiff(const CFileSpec& file);
    // Meanwhile shots arrive. One takes the place of an opened TIFF, which is shown again after an answer.
    bool AskBesideShots(const std::function<bool()>& ask);
    // By another program, or by a save. The picture on the screen is no longer in it.
    bool IsOpenedTiffWritten() const;
    // Before a picture takes its place that nobody here has asked for. Undo brings the user's changes when
    // the file is opened again.
    void KeepTiffChanges(bool isUserAsked);
    // The same for any picture, before that of a client.
    void LeaveUnasked();
    // Those that its file can't take now.
    void KeepChangesForLater();
    // What the photographer has set at the back would be in the way of a client's settings.
    void ReadSettingsOfBack();
    // At the program's end, about changes that nobody was asked about.
    bool ConfirmForgettingChanges() const;
    // Shows it anew then, without corrections. True when that was so.
    bool FollowOpenedTiff();
    // Setups ask for the device's profile, which says nothing about the colours of an opened file, and have
    // levels for what the device delivers.
    void FitSetupToOpenedTiff();
    // Before it is saved.
    void RenewProfileOfOpenedTiff();
    // Shows the small picture that the file holds.
    bool DisplayImageFile(const CFileSpec& file);
    // Shows the browser's image at the index, or for -1 the neighbour in the direction of the arrow key; with
    // the settings of the shown one, if wanted, in place of its own.
    bool StepImage(std::int32_t index, UINT key, bool carrySettingsOver);
    void DeleteSelectedImages();
    static CString DescribeReplacedPicture(const CFileSpec& file);
    // Without a file: the browser's work list.
    void RefreshAfterDelete(const CFileSpec* file, bool movedToRecycleBin);
    // One that somebody else has deleted or moved leaves the list and the preview. With changes that its file
    // can't take any more it stays shown, and leaving it asks. After the last call OnImagesRemoved.
    void ForgetDeletedFile(const CFileSpec& file);
    void OnImagesRemoved();
    void OnNewImage(std::int32_t settingIndex);
    void FollowControllerSetup(std::int32_t settingIndex);
    void ReselectCurrentSetup(bool controllerFirst, bool intoCurrent);
    void UpdateApprovalState();
    // Returns the state that the file has afterwards.
    bool SetApproved(bool approved);
    void ToggleApproved();
    // A click that was aimed before a shot from the camera took the picture's place. All next captures would
    // lie or look like the new one.
    bool IsMeantForReplaced(const MSG& press) const;
    // For what was shown when its key fell into a shot, which then took its place.
    void ApproveLate();
    void SetImageTitle(const CString& text) { SetMainWindowTitle(text); }

    // --- Editing (edit_commands.cpp) ---

    // These act on the control that has the focus.
    void EditClear();
    void EditCopy();
    void EditCut();
    void EditPaste();
    void EditSelectAll();
    void OnUndo();
    void OnRedo();
    // For the idle handler: ends a drag whose button went up unnoticed.
    void FinishPendingTool();

    // --- The form and its controls (controls/) ---

    void OnInitialUpdate() override;
    bool PreTranslateMessage(MSG* message) override;
    bool OnRefusedKey(const CWnd& focus, UINT key) override;
    void OnRefusedClick(const CWnd& clicked, UINT flags, CPoint point) override;
    // After a client's request.
    void TakeWantedShot();
    CFormControls& GetControls() const { return *m_pControls; }
    // Start-up hands it over; the form adds the crop tool and the neutralization picker.
    void SetToolManager(std::unique_ptr<CToolManager> manager);
    // The name of the image, after that of the program.
    void SetMainWindowTitle(const CString& text);
    // A star after the title while the view renders in high resolution.
    void SetWorkingTitle(bool working);
    virtual void CheckToolButton(ToolKind kind, bool checked);
    // With `reset` the image is dropped and the setup selected again.
    void SetupControlsForDevice(bool reset);
    // Shows the image's settings in all controls.
    void UpdateFromImageSetting(bool keepDisplayedSize);
    void UpdateSaveAndCaptureButtons();
    void UpdateCaptureButton();
    // For the idle handler: the controls offer what the device can do now.
    void FollowDevice();
    void UpdateAutoFocusCheck();
    void UpdateFocusIndicator();
    void UpdateOverlayControls();
    void RefreshColorReadout();
    void ShowZoomPercent();
    // With a scan, a capture, a save or a calibration.
    bool IsDeviceAtWork() const;
    bool CanCapture() const;
    bool CanSave() const;
    // Any stored image, or only a TIFF file that was opened, which no capture stands behind.
    bool IsTiffImageShown() const;
    bool IsOpenedTiffShown() const;
    bool IsCurrentBackOfType(BackType type) const;
    void UpdateCaptureCommandUI(CCmdUI* item);
    void UpdateSaveCommandUI(CCmdUI* item);
    void UpdateCalibrationCommandUI(CCmdUI* item);
    void ReportScanError(SaveResult result);
    // F5 to F9.
    void OnCaptureKey(UINT key);
    bool NeedsNewPreview() const;
    // False when the last preview serves.
    bool PreviewForBatchItem(bool force);

    // --- Commands that change the view or the corrections (controls/view_commands.cpp) ---

    void OnRotateClockwise() { Rotate(90); }
    void OnRotateCounterClockwise() { Rotate(270); }
    void OnMirror();
    void OnFitToWindow();
    void OnZoomIn();
    void OnZoomOut();
    void OnZoomActualSize();
    // These three toggle; with Alt alone they open their options instead.
    void OnGrid();
    void OnCropMask();
    void OnOverlay();
    void OnAutoCorrections();
    void OnReloadCorrections();
    void OnSoftProof();
    bool IsSoftProofOn() const;
    bool IsSoftProofPossible() const;
    // Ends an adjustment in real time.
    void RestoreDisplayGammaRamp();
    void ApplyCropFromTracker();

    // --- Stepping through the browser's images (slide_show/) ---

    // With Ctrl and Shift they offer a slide show.
    void OnPreviousImage();
    void OnNextImage();
    void ShowImageAt(std::int32_t index);
    void ExitSlideShow();

    // --- Layout (layout/) ---

    // Controls are shown and enabled through these, since they may be in the column.
    void SetControlShown(CWnd* control, bool show);
    void SetControlEnabled(CWnd* control, bool enable);
    void LayoutPreviewView();
    // For each move of the mouse over the view.
    void TrackToolColumn(CPoint screen);

    // --- Output size (output/) ---

    void UpdateOutputSize();
    void FillResolutionCombo();
    // Width and height then change the zoom and keep the crop; otherwise each resizes its side of the crop.
    bool IsSizeLocked() const;

    // --- Setups, frames and capture types (setups/) ---

    // By the image that is shown, and without one by the device.
    bool UseCameraSetups() const;
    void ReloadSetupList(bool refillOnly);
    // Without `intoCurrent` the image keeps its settings, which are only compared with the setup's. A setup
    // that cannot be loaded gives way to the default one; false when that fails too.
    bool SelectSetup(std::int32_t id, bool intoCurrent);
    bool SelectSetupByName(const std::string& name, bool userDefined, bool intoCurrent);
    // As if the user had chosen it. False when the combo lacks it, or it is current already.
    bool ChooseSetupInCombo(std::int32_t id);
    // After the settings were replaced. One that was scanned in other light is brighter or darker than a scan
    // would be now.
    void DropPictureOfOtherLight();
    // After many settings were replaced at once: the controls and the view follow.
    void ShowChangedSettings(bool fitToWindow);
    bool SetCurrentSetupId(std::int32_t id);
    CString GetCurrentSetupName() const;
    // True when the settings are the setup's.
    bool UpdateSetupChangedIndicator();
    // -1 keeps the description's frame.
    void SelectFrame(FrameId frameId);

protected:
    const MessageMap& GetMessageMap() const override;
    bool OnCommand(WPARAM wParam, LPARAM lParam) override;
    void OnSize(UINT type, int width, int height) override;
    bool OnScrollBy(CSize by, bool scroll = true) override;
    void OnMouseMove(UINT flags, CPoint point) override;
    void OnLButtonDown(UINT flags, CPoint point) override;
    bool OnSetCursor(CWnd* window, UINT hitTest, UINT message) override;
    void OnTimer(std::uintptr_t id) override;
    void OnDestroy() override;
    LRESULT DefWindowProc(UINT message, WPARAM wParam, LPARAM lParam) override;

private:
    // --- Private to the controls ---

    // For the constructor, and for the end of SetupDevices.
    void CreateControls();
    void FinishControlsSetup();
    // False when the timer is none of theirs.
    bool OnControlsTimer(std::uintptr_t id);
    void ApplyPendingLayout();
    void OnOutputPageChanged(bool alsoResolution);
    void ApplyOverlayOpacity();
    void OnLayoutButton(UINT id);
    void OnSizeLock();
    void OnToolSelected(UINT id);
    void OnAutoFocus();
    void OnAutoFrameRecognition();
    void Rotate(int degrees);
    void ChangeOrientation(int rotation, bool mirror);
    bool HandleKeyDown(const MSG& message);
    void ResetForDevice(bool camera);

    // setups/
    // Film scanner and cameras each have a list. False when it was that one already.
    bool ReadSetupsOf(bool camera);
    void OnSetupComboChanged();
    void OnSetupConfirmed();
    bool LeaveStoredSetting(std::int32_t next);
    void ApplyChosenSetup(std::int32_t id);
    void ShowCurrentSetupInCombo();
    void MakeSetupCurrent(std::int32_t id);
    void OnModeComboChanged();
    void OnTypeChanged();
    void OnCustomFrames();
    void RefillTypeCombo();
    void OfferCaptureTypes();
    void ShowTypeInCombo();
    void FallBackToSupportedCaptureType();
    // For the next captures. A temporary one is a single shot into the temporary file.
    void ChooseCaptureType(CaptureType type, bool temporary);
    void CaptureWithType(CaptureType type, bool temporary, const std::function<void()>& capture);
    void ChangeCaptureType(CaptureType type, bool temporary);
    void ChangeFrame(FrameId frameId);
    // One that was scanned with the former frame shows what no scan would give.
    void DropPictureOfOtherFrame();
    // In the title of the slide show's controller, if there is one.
    void ShowSlidePosition(std::int32_t index, std::int32_t count);

    // --- Private to the devices, captures and files ---

    // preview_window.cpp, private_messages.cpp
    void FreeDevices();
    void SelectCropTool();
    // When the detail window's picker is active.
    void LeaveDetailPicker();
    void OnIdleTimer();
    void OnFormMessage(FormMessage message, WPARAM wParam, LPARAM lParam);
    void OpenWaitingFiles();

    // devices/
    void PrepareScanner();
    bool CreateCamera();
    void InitializeCamera();
    void UseSettingsOfBack();
    // For settings that no longer belong to a picture of the former device.
    void UseInputProfileOfDevice();
    // Empty while it is unknown.
    std::string FindDeviceOfProfile();
    void AskForModelOfOtherBack();
    // Another back is held otherwise.
    void StraightenNextImage();
    std::shared_ptr<const CSourceInfo> ReadSourceOfShownCapture() const;
    void ChooseFirstCameraBody();
    void SyncCameraBody();
    void CreatePreviewView();
    void CreateCaptureFlow();
    CaptureWindows MakeCaptureWindows();
    void SelectFirstSetup();
    void ReplaceDeviceManager();
    // True when the user has been shown the device list.
    bool FindDevices(bool interactive, bool previousDevicePresent);
    bool TellDeviceListChanged(bool previousDevicePresent);
    void RunDeviceListDialog();
    void RememberCurrentDevice();
    void SetCaptureMode(bool camera);
    BackStatus PollCamera();

    // capture/
    // Otherwise the user has been told why.
    bool CanStartCapture();
    bool HasCameraModel();
    void RunCapturePasses();
    void FetchReleasedShot();
    void BeginNewImage();
    // Both true when there is an image to show.
    bool TakePicture();
    bool ScanFilmPreview();
    void TakeOverCapture();
    void SelectPreferredSetup();
    void ShowAcquiredImage();
    void ClearCrop();
    bool IsFreeWhileSaved() const;
    bool SaveOnce();
    void PrepareRawFileScan();
    void ScanFramesInto(const CFileSpec& folder);
    void ShowLastScannedFile();
    void ReportRawScanFailure();
    void FitNewImage();
    void FollowImageSize();
    ViewBits GetPreviewBits(std::int32_t width, std::int32_t height);
    void OnCaptureLines(std::int32_t firstRow, std::int32_t rowCount, std::int32_t width,
                        const std::uint16_t* pixels);
    void OnCaptureEvent(CaptureEvent event);
    void OnScanEvent(ScanEvent event, FrameId frameId);
    // The capture controller's copy for zooming in is complete.
    bool HasLargeImage() const;
    void ShowLargeImage();

    // files/
    void BringMainFrameToFront();
    bool SwitchToFile(const CFileSpec& file, std::int16_t settingIndex, bool applySetting);
    void FitControlsToFile();
    void PresentCurrentFile();
    ScanStatus ReadSourceIntoPreview();
    void OpenTiffAsSource();
    // Begins a question: what the user has changed of an opened TIFF file is in no file. Empty when nothing
    // would be lost.
    CString DescribeTiffLoss() const;
    // Before something that the user can't refuse takes its place.
    void OfferToSaveTiff();
    void SetSavedTiffSetting(std::unique_ptr<CImageSetting> setting);
    void SelectControllerSetup(bool intoCurrent);
    void OnFileSettingsChanged();
    void OnFileSettingAdded();
    // Its index among the browser's visible images.
    std::int32_t FindCurrentImage() const;
    // The browser's commands are for it then.
    void SelectShownImage();
    void ForgetShownImage();
    void RemoveImageFile(const CFileSpec& file, bool toRecycleBin);
    // So that nothing shows it or writes into it.
    void ReleaseImageFile(const CFileSpec& file);
    void StopDeveloping(const CFileSpec& file);
    void CloseShownImage();
    void SelectInBrowser(const CFileSpec& file);

    // It deletes itself with its window.
    CPreview* m_pPreview = nullptr;
    std::unique_ptr<CFormControls> m_pControls;
    std::unique_ptr<CPreviewUpdater> m_pPreviewUpdater;
    std::unique_ptr<CCameraPC> m_pCamera;
    std::unique_ptr<CDeviceManagerPC> m_pDeviceManager;
    std::unique_ptr<CThumbnailHandlerPC> m_pThumbnailHandler;
    std::unique_ptr<CCaptureFlowPC> m_pCaptureFlow;
    std::unique_ptr<CToolManager> m_pToolManager;
    // Not owned; null unless it is open.
    CDeviceListDialog* m_pDeviceListDialog = nullptr;

    CStateVector m_States;
    // -1 for none; from kFirstControllerSetupId on, a setting of the current capture.
    std::int32_t m_nCurrentSetupId = -1;
    // Beside the description's capture type, see ChooseCaptureType.
    bool m_bTemporaryCapture = false;
    bool m_bOperationRunning = false;
    // The form's own, after a shot.
    static constexpr UINT kMessageLateApprovals = 8940;
    // Stored, and about to lose its place on the screen; empty outside of a shot.
    CFileSpec m_pictureBeforeShot;
    // By the last shot.
    CFileSpec m_replacedPicture;
    std::uint64_t m_replacedAt = 0;
    bool m_isReplacedUnasked = false;
    std::vector<CFileSpec> m_lateApprovals;
    // A run has ended whose user may be writing in another program by now.
    bool m_isRunShown = false;
    bool m_bServiceCommandRunning = false;
    CDeviceWatch m_deviceWatch;
    // The model that the form's controls were set up for.
    std::optional<std::int32_t> m_scannerOfControls;
    ScanKind m_nLastScanKind = ScanKind::kNone;
    std::int32_t m_nLastCaptureError = 0;
    // A remote client wanted the last picture.
    bool m_isTakenForClient = false;
    // The user has pressed Capture meanwhile.
    bool m_isShotWanted = false;
    // The serial number of the back that was there when the last picture was begun.
    std::uint32_t m_backOfImage = 0;
    // Null for none. The next shot mustn't wait for the disk of the shown one.
    mutable std::optional<std::pair<CFileSpec, std::shared_ptr<const CSourceInfo>>> m_sourceOfShown;
    // When the film in the scanner was last previewed, or else the program's start. Older scans may be of
    // another one.
    CDateTime m_filmSince;
    // The frame of the last good preview.
    FrameId m_nScannedFrameId{-1};
    std::uint8_t m_nScannedLight = 0;
    // As it was when it was opened.
    FileInformation m_openedTiff;
    // Nobody misses the picture with these: as it was opened or last saved, or with only a setup since. None
    // when its changes may go.
    std::vector<std::unique_ptr<CImageSetting>> m_safeTiffSettings;
    // Those that went when another program wrote the opened TIFF; Undo brings them.
    std::unique_ptr<CImageSetting> m_replacedTiffChanges;
    void RememberTiffChanges(std::unique_ptr<CImageSetting> changes, bool isUserAsked);
    struct LeftTiff {
        CFileSpec file;
        FileInformation version;
        std::unique_ptr<CImageSetting> changes;
        bool isUserAsked;
    };
    std::vector<LeftTiff> m_leftTiffs;
    void AskToCheckName();
    void RenameFetchedShot(const CaptureDestination& destination);
    // Asks the back. Returns how many shots wait there.
    std::int32_t LookForShots();
    const std::unique_ptr<CShotNames> m_shotNames;
    // The last one that didn't take a shot.
    CFileSpec m_refusedFolder;
    bool m_isFetching = false;
    void KeepExposureForBack();
};

// Sets or clears one state of the form for a scope, and then restores that one alone.
class CFormStateScope {
public:
    CFormStateScope(CPreviewWindow& form, FormState state, bool on = true)
        : m_form(form), m_state(state), m_wasOn(form.HasState(state)) {
        form.SetState(state, on);
    }
    ~CFormStateScope() { m_form.SetState(m_state, m_wasOn); }
    CFormStateScope(const CFormStateScope&) = delete;
    CFormStateScope& operator=(const CFormStateScope&) = delete;

private:
    CPreviewWindow& m_form;
    const FormState m_state;
    const bool m_wasOn;
};
