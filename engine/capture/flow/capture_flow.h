#pragma once

// The controller that camera and film scanner share. It takes pictures and scans into raw capture files,
// knows the current image with its preview, finishes captures in the background, and queues the background
// tasks. The preview window owns the one CCaptureFlowPC; everything here runs on the main thread. Each group
// of functions names the file that holds it.

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "engine/camera/camera_codes.h"
#include "engine/camera/capture/exposure_watch.h"
#include "engine/capture/browser/crop_fractions.h"
#include "engine/capture/flow/capture_queue.h"
#include "engine/capture/flow/hand_over.h"
#include "engine/capture/flow/neutral_gains.h"
#include "engine/foundation/time/date_time.h"
#include "engine/imagemodel/capture_settings.h"
#include "engine/imagemodel/frames/frame_format.h"
#include "engine/imagemodel/jpeg_options.h"
#include "engine/pipeline/source/scan_status.h"
#include "engine/pipeline/view/drawn_rows.h"
#include "engine/rawfiles/capture_file/source_info.h"
#include "engine/rawfiles/tiff/iptc_handler.h"
#include "engine/rawprocessing/previews/raw_preview.h"

class CBitMap32Buffer;
class CCameraPixelCorrection;
class CColorManager;
class CDeviceManager;
class CExportJob;
class CFullImageReader;
class CImageCorrection;
class CImageData;
class CImageDescription;
class CLargeCopy;
class CLineCorrection;
class CPlanesLease;
class CPreferences;
class CPreviewLineHandler;
class CProgress;
class CReservedName;
class CScannerSCSI;
class CScannerTIFF;
class CSetupHandler;
class CSourceInfo;
class CStream;
class CTaskContext;
class CTaskManager;
class CThumbnailHandler;
class CXMutex;
struct Credits;
struct ImageSize;
struct ViewBits;
enum ScannerMode : std::uint8_t;

// What the preview shows.
enum class DisplayState : std::uint32_t { kScan = 0, kCapture = 1, kNothing = 2 };

enum class [[nodiscard]] ProcessResult : std::int16_t{kFailed = -1, kOK = 0, kCancelled = 1};

enum class CaptureEvent : std::int32_t { kNewImage = 2, kImageReloaded = 3, kApprovalChanged = 4 };
enum class ScanEvent : std::int32_t { kFrameChanged = 0, kScanStarts = 1, kFrameSaved = 2 };
// Undo brings it when a picture is shown again. Null for none.
struct SettingForUndo {
    const CImageSetting* setting = nullptr;
    // The file holds the user's changes, and this is how it was before the last one. Otherwise these are
    // changes that no file could take.
    bool isFormer = false;
};
using ScanEventSink = std::function<void(ScanEvent event, FrameId frameId)>;

// What the controller works with. Nothing is owned, and all must outlive it.
struct CaptureFlowParts {
    CImageData& imageData;
    CPreferences& preferences;
    // Each of these may be null or empty.
    CDeviceManager* deviceManager = nullptr;
    CCamera* camera = nullptr;
    CThumbnailHandler* thumbnailHandler = nullptr;
    // Gets the small picture of a shot in place of OnCaptureLines, which it is to call.
    PreviewSink lineCallback = {};
    std::function<void(CaptureEvent)> notify = {};
};

struct SaveOptions {
    bool openWhenDone = false;
    bool addSettingToFile = false;
    JpegOptions jpegOptions = {};
    // The order that the file belongs to, which must know it already; null for none.
    std::shared_ptr<CExportJob> exportJob = {};
};

class CCaptureFlow : public CCaptureSettings {
public:
    // In place of the index of a setting: the file's current one.
    static constexpr std::int16_t kCurrentSetting = -1;

    explicit CCaptureFlow(CaptureFlowParts parts);
    // A derived class calls Shutdown() in its own destructor.
    ~CCaptureFlow() override;
    CCaptureFlow(const CCaptureFlow&) = delete;
    CCaptureFlow& operator=(const CCaptureFlow&) = delete;

    // --- Its parts; the pointers may be null ---

    CImageData& GetImageData() const { return m_imageData; }
    CPreferences& GetPreferences() const { return m_preferences; }
    void SetDeviceManager(CDeviceManager* manager) { m_pDeviceManager = manager; }
    CCamera* GetCamera() const { return m_pCamera; }
    CThumbnailHandler* GetThumbnailHandler() const { return m_pThumbnailHandler; }
    CThumbnailHandler* ExchangeThumbnailHandler(CThumbnailHandler* handler);
    // The model of the browser over a back's own storage.
    CThumbnailHandler* GetBankHandler() const { return m_pBankHandler; }
    void SetBankHandler(CThumbnailHandler* handler) { m_pBankHandler = handler; }
    // Where batch scans find the setup for each type of film.
    void SetSetupHandler(CSetupHandler* setups) { m_pSetups = setups; }
    CSetupHandler* GetSetupHandler() const { return m_pSetups; }
    CTaskManager& GetTaskManager() const { return *m_pTaskManager; }
    // To be held while a raw capture file is changed.
    CXMutex& GetRawFileLock() const;

    // --- The current image and its preview (capture_flow.cpp) ---

    const CFileSpec& GetCurrentImageSpec() const;
    // Its file has another name now.
    void SetCurrentImageSpec(const CFileSpec& spec);
    // Before a file is shown. When it is the current image's, moved here by somebody else, the user's changes
    // go with it.
    void FollowMovedImage(const CFileSpec& file);
    bool IsCurrentImage(const CFileSpec& file) const;
    // What Undo brings back of the time before the user was taken away from it.
    SettingForUndo FindLeftSetting() const;
    // Before another image takes the place of the current one, or other settings that of its own: stores what
    // the user has changed, or asks when the file can't be written. From then on there is none.
    void LeaveCurrentImage();
    // The same, and the preview shows nothing.
    void ClearCurrentImage();
    // A file, or a preview scan.
    bool IsCurrentImageSet() const { return !GetCurrentImageSpec().GetName().empty() || m_bScanImage; }
    // A file that is not temporary.
    bool IsCurrentImageReal() const;
    // The crop of a scanner's preview isn't part of a picture: it chooses a frame in the holder.
    bool IsFileShown() const { return !GetCurrentImageSpec().GetName().empty() || IsOpenedFileShown(); }
    // A back's form is for its pictures before one is shown, too.
    bool AreSettingsOfPicture() const;
    // What the user may call a copy of the file, without an extension. A temporary one has no name yet; it is
    // called as the next capture will be.
    std::string GetNameToPropose(const CFileSpec& file) const;
    bool IsCurrentUnprocessed() const { return m_bCurrentUnprocessed; }
    // The file scanner holds a full-size image.
    bool IsLoadedProcessed() const { return m_bLoadedProcessed; }
    const CFileSpec& GetLoadedImageSpec() const { return m_LoadedImageSpec; }
    // The image data's preview was read from the file and needs no pass.
    bool IsPreviewFromFile() const { return m_bPreviewFromFile; }
    DisplayState GetDisplayState() const { return m_nDisplayState; }
    // A camera's capture, from its file; no scan, and no other kind of file.
    bool IsCaptureShown() const;
    void SetDisplayState(DisplayState state) { m_nDisplayState = state; }
    // Which of the file's settings is applied; negative for none.
    std::int16_t GetSettingIndex() const;
    void SetSettingIndex(std::int16_t index);
    // After other settings of the file were deleted.
    void RenumberSetting(std::int16_t index);
    void NotifyIfCurrent(const CFileSpec& file) const;

    // Of the image data's preview.
    std::int32_t GetPreviewWidth() const;
    std::int32_t GetPreviewHeight() const;
    // The large copy of the image for zooming: 16-bit RGB, empty when there is no room for one.
    std::span<const std::uint16_t> GetLargeCopy() const;
    // Its size, or without it the preview's.
    std::int32_t GetPreviewWidthOrBuffer() const;
    std::int32_t GetPreviewHeightOrBuffer() const;
    // Of the image in its file.
    std::int32_t GetFullWidth() const;
    std::int32_t GetFullHeight() const;
    // Of what the back delivers next.
    ImageSize GetSizeOfNextCapture() const;
    // The clipped pixels.
    const CBitMap32Buffer& GetMask() const;

    // Takes the preview's size from the camera, and tells the camera which preview is wanted.
    void UpdatePreviewGeometry();
    // Makes the chain that corrects a shot's lines and draws them.
    CLineCorrection& BuildPreviewChain();
    CPreviewLineHandler* GetPreviewHandler() const { return m_pPreviewHandler; }
    // A PreviewSink. Row 0 updates the geometry and builds the chain; the rows go into the image data's
    // preview and through the chain; null pixels end the picture.
    void OnCaptureLines(std::int32_t firstRow, std::int32_t rowCount, std::int32_t width,
                        const std::uint16_t* pixels);
    // How many pictures have arrived that no capture has accounted for.
    std::int16_t GetPreviewRefresh() const { return m_nPreviewRefresh; }

    // --- The camera (capture_flow_camera.cpp) ---

    // Before the shown picture is let go: whether Capture could take one now. A refusal is shown to the user.
    CaptureResult CheckCapture() const;
    // Takes a picture into a new file of the browser's folder, or into the temporary one. Failures are shown
    // to the user.
    CaptureResult Capture(bool temporary);
    // The number of a result's text in the catalogue's group of capture errors; 0 for none.
    static std::int32_t ResultToMessageIndex(CaptureResult result);
    // In the same group: what the user is told of a capture that failed.
    static std::int32_t GetFailureIndex(CaptureResult result);
    // For a timer: looks after the background captures, and gives the back what it asks for. A picture that
    // could not be fetched is not announced without end; Capture still fetches it.
    BackStatus PollCameraStatus();
    // A picture that waits in the back could not be fetched, and is not asked for again yet.
    bool HasFailedFetch() const { return m_failedFetch.has_value(); }
    // Another one has taken its place, and the user was told, since this was last asked.
    bool TakeReplacedShot() { return std::exchange(m_hasReplacedShot, false); }
    // The next poll tells of the picture again.
    void RetryFailedFetch() { m_failedFetch.reset(); }
    // Develops the preview of the capture that is shown again. With x >= 0 the gains are measured at that
    // point, given in fractions of the upright image; otherwise they are the caller's.
    NeutralizeResult SetCameraGain(NeutralGains& gains, NeutralGains& previous, bool findTarget, double x,
                                   double y);
    // The capture that is shown evens out light and colour of later ones.
    WhiteResult UseAsCustomWhite(CProgress& progress);
    // `alsoChange` may make further changes to the open file. All take effect together, or none does.
    NeutralizeResult ApplyNeutralGainsToFile(CRawImageFile& file, const NeutralGains& gains,
                                             CProgress& progress,
                                             const std::function<bool()>& alsoChange = {});

    CaptureKind GetCaptureKind() const;
    // Of the picture that is shown, or was the last one.
    CaptureType GetCaptureType() const { return m_nCaptureType; }
    // A sixteen-shot has twice the width and height.
    void FitCropToNextCapture();
    // Where no picture is shown, the sizes in the form are those of the type that is chosen.
    void FitCropToChosenType();
    // For settings that wait for the next capture while others are in use, and when they come back.
    void FitToItsType(CImageDescription& description) const;
    void TakeOverType(const CImageDescription& description);
    // The user's next one has the crop from before those that came between, of another type.
    void SetShotBetween(bool isBetween) { m_isShotBetween = isBetween; }
    // While the user chooses a device: the search takes the back away, and its start would go on without it.
    void HoldStartOfBack(bool hold) { m_isStartHeld = hold; }
    bool IsStartingBack() const { return m_isStartingBack; }
    void SetTemporary(bool temporary) { m_bTemporary = temporary; }
    bool IsImageJustTaken() const { return m_bHasCapture; }
    // By the program itself: its jobs and what it remembers follow.
    void OnFileRenamed(const CFileSpec& from, const CFileSpec& to);
    bool IsCameraReady() const { return m_bCameraReady; }
    // The reporter in the preview's status bar, or the image data's.
    CProgress& GetCaptureProgress(bool inPreview) const;

    // --- Processing in the background (capture_flow_pending.cpp) ---

    // For a timer: one short step of handing a processed capture over into its file.
    PendingStatus ProcessPending();
    bool IsIdle() const;
    // True when the file was being handed over.
    bool WaitIfCapturing(const CFileSpec& file);
    void SuspendPending(bool suspend);
    // Null when none runs.
    CActiveCapture* GetActiveCapture() const { return m_captures.GetActive().get(); }
    void DeleteActiveCapture();
    // The development of captures and the full-image reader.
    void StopBackgroundWork();
    void AdoptQueuedCaptures();
    void PollBackgroundCaptures();
    // Returns when a stored capture has its full-size image. A progress that is running gets its first half.
    ProcessResult ProcessFileNow(CProgress& progress, const CFileSpec& file);

    // False for one that isn't chosen.
    bool IsOfConnectedBack(const CSourceInfo& source) const;
    bool IsOfConnectedScanner(const CSourceInfo& source) const;

    // Fills the preview buffer from the file.
    void StartFullImageReader(const CFileSpec& file);
    bool IsFullImageReaderRunning() const;
    void StopFullImageReader();
    // The same, and the next pending step reports it. False when there was none.
    bool AbortFullImageReader();
    // Only that report; a reader goes on.
    void SetFullImageReaderAbort() { m_deferredStatus = PendingStatus::kReaderEnded; }

    // --- The film scanner (capture_flow_scans.cpp) ---

    // Errors are shown to the user. Both callbacks may be empty.
    ScanStatus ScanPreview(const RowsDrawn& rowsDrawn, const ScanEventSink& onEvent);
    // A number for the holder or feeder that the last preview has shown, and for the one that is in the
    // scanner now. 0 where they aren't recognized.
    std::int32_t GetHolderOfPreview() const { return m_holderOfPreview; }
    // Each gets the next one.
    int GetNumberOfPreview() const { return m_numberOfPreview; }
    // For a preview whose frame was known before.
    void SetHolderOfPreview(std::int32_t holder) { m_holderOfPreview = holder; }
    // Another scanner has taken the cable since, and has another film. Also tells the device manager which
    // one is there.
    bool HasOtherScannerThanPreview();
    // The film that it has shown is no longer on the screen.
    void ForgetFilmOfPreview();
    // Nothing when the scanner didn't answer.
    std::optional<std::int32_t> ReadHolder();
    // What was chosen in the preview, its crop for example, isn't for the film that is there now.
    bool HasOtherHolderThanPreview();
    // The place of a feeder that it has shown; 0 before the first one.
    std::int16_t GetPlaceOfPreview() const { return m_placeOfPreview; }
    // Scans all frames at the positions that the preferences name, each into a new file of the browser's
    // folder. A batch of two positions or more adds a line to `errors` for each that failed,
    // and for those that a failure has left out.
    ScanStatus ScanToRawFiles(std::string& errors, const ScanEventSink& onEvent);
    // Chooses the resolution for a raw file by the preferences.
    void SetupScanResolution(bool keepCrop);
    // Scans the description's crop; the file becomes the current image.
    ScanStatus ScanFrameToRawFile(const std::string& settingName);
    // The last file of the batch; empty when it wrote none.
    const CFileSpec& GetLastScannedFile() const { return m_FrameSpec; }
    void ForgetLastScannedFile() { m_FrameSpec.Clear(); }
    // The first place of a magazine that the last run left out, because the two before it are empty; else 0.
    std::int32_t GetPlaceAfterSlides() const { return m_placeAfterSlides; }
    // The same for one that the end of the program has cut short.
    std::int32_t GetPlaceAtExit() const { return m_placeAtExit; }

    // --- Stored files (capture_flow_files.cpp) ---

    // A file is shown with the profile of the device that made it. The connected one's comes back with this.
    void SelectConnectedDevice();

    // Makes a raw capture file the current image. False when it is none or cannot be read.
    bool OpenImage(const CFileSpec& file, std::int16_t settingIndex = kCurrentSetting, bool apply = true);
    // The same for the user: the preview is notified, and a failure is shown.
    bool PreprocessFile(const CFileSpec& file, std::int16_t settingIndex = kCurrentSetting,
                        bool apply = true);
    // After its file has changed. The settings stay.
    void ReloadCurrentImage();
    // `alsoChange` as in ApplyNeutralGainsToFile.
    bool UnprocessFile(CRawImageFile& file, const std::function<bool()>& alsoChange = {});
    // Deletes a file for good; true when it was the current image.
    bool RemoveFile(const CFileSpec& file);
    // The same for the browser's work list.
    void RemoveQueuedFiles();

    void StampIPTC(CRawImageFile& file, const CDateTime& created, const Credits& credits);
    void ReadIPTCFromCurrentImage();
    void WriteIPTCTo(CImageFileDirectory& target);
    // Clears a stored crop that does not fit the image; true when it fits or there is none.
    static bool ValidateCrop(CRawImageFile& file);
    static bool ValidateCrop(CRawImageFile& file, CImageDescription& description);
    // Of the current image for null.
    bool StampSoftwareName(const CFileSpec* file = nullptr);

    // Nothing for what is no camera capture.
    static std::optional<NeutralGains> GetNeutralGains(CRawImageFile& file);
    std::optional<NeutralGains> GetCurrentNeutralGains() const;
    bool AddNeutralizationPreset(CRawImageFile& file);
    // Saves the preview of a file of the browser as a TIFF file, or with options as a JPEG file.
    bool ExportPreviewImage(const CFileSpec& file, const CFileSpec& target,
                            const std::optional<JpegOptions>& asJpeg);

    // --- The settings of stored files (capture_flow_settings.cpp) ---

    void AddCaptureSetting(CRawImageFile& file, const std::string& name, bool keepCrop);
    // Notes in the file's list what was made of the image. Its current setting stays: that is the user's.
    [[nodiscard]] bool AddSettingToFile(const CFileSpec& file, const std::string& name,
                                        const CImageSetting& setting);
    // What the user has changed of the current image's settings goes into its file, and the image stays.
    // False when it can't be written.
    [[nodiscard]] bool StoreChangedSettings();
    // Changes that began with a setup, or were added to the file's list, become a setting of their own.
    void KeepOwnSettingBesideChanges();
    // For callers that go on either way. What can't be written stays in use, and leaving the image asks.
    void StoreChangedSettingsIfPossible();
    // The same for what could not be written when other images were left.
    void StoreLeftSettings(const CFileSpec* picture = nullptr);
    // False when the disk of the shown image has been pulled out.
    bool IsDiskOfShownThere() const;
    void StoreWhereDiskIsBack();
    // What a listed image looks like to the user, whether the changes of the current one could be stored or
    // not. Null for a file without settings.
    std::unique_ptr<CImageSetting> CopySettingAsSeen(CRawImageFile& image);
    // Its file has another picture now: a memory card was exchanged, for example.
    bool IsShownPictureReplaced() const;
    // What others may be given of the shown picture. Whoever asks questions before copies it first: a shot
    // can take the picture's place meanwhile.
    struct ShownSettings {
        CFileSpec file;
        std::shared_ptr<const CImageSetting> settings;
        CropFractions crop;
        // See GetProfileOfShownPicture.
        CFileSpec profile;
        bool isOpenedFile = false;
        std::optional<CSourceInfo> source;
    };
    ShownSettings CopyShownSettings() const;
    // The settings in use, or others, for a stored image that may be another one: it stays rotated and
    // mirrored as it is now, on the screen when it is shown there, otherwise in its file.
    std::unique_ptr<CImageSetting> MakeSettingFor(CRawImageFile& image,
                                                  const CImageSetting* source = nullptr) const;
    std::unique_ptr<CImageSetting> MakeSettingFor(CRawImageFile& image, const ShownSettings& shown) const;
    // A file that is no capture.
    bool IsOpenedFileShown() const;
    // The input profile that a file which is no capture brought along. It says what that file's colours mean,
    // so no other picture may get it, unlike a profile that the user has chosen. Empty when none is shown.
    CFileSpec GetProfileOfOpenedFile() const;
    void SetProfileOfOpenedFile(const CFileSpec& profile) { m_profileOfOpenedFile = profile; }
    // The input profile that says what the shown picture's colours mean: that of an opened file, or of the
    // device that a stored picture comes from. Empty when none is shown.
    CFileSpec GetProfileOfShownPicture() const;
    // The same, where it doesn't hold for the other picture. Empty where it holds.
    static CFileSpec GetProfileBeside(const ShownSettings& shown, CRawImageFile& other);
    // That of the chosen device, when the picture isn't from it.
    CFileSpec GetProfileOfOtherDevice(CRawImageFile& image) const;
    // That of the device which has taken the picture.
    void UseProfileOfDevice(CRawImageFile& image, CImageCorrection& correction) const;
    // In its place comes that of the picture's own setting, or the device's when there is none. True when it
    // was replaced.
    static bool ReplaceProfileOfFile(CImageCorrection& correction, const CFileSpec& profileOfFile,
                                     const CImageSetting* own);
    // See ShownPicture.
    void SetChangesAside();
    void KeepFormerSetting(std::unique_ptr<CImageSetting> former);
    std::vector<CFileSpec> ListLeftUnasked() const;
    // It is not to be kept: the file will be deleted, or has got other settings.
    void DropChangedSettings();
    // See ShownPicture.
    void MarkAsLastOfRun();
    void NoteWorkBeforeSetup();
    void NoteChosenSetup();
    // The shown picture's file doesn't have it yet.
    bool HasNewSetup() const;
    bool BeginNextFilm(bool isThere);
    const CImageSetting* GetCurrentImageSetting(std::int16_t index) const override;

    // --- Background tasks (capture_flow_tasks.cpp). Those that start one return its id, or 0. ---

    std::uint32_t StartTask(std::unique_ptr<CTaskContext> context, const std::string& title);
    std::uint32_t QueueReadThumbnail(const CFileSpec& file);
    std::uint32_t QueueReadDirectory(const CFileSpec& folder, CThumbnailHandler& owner);
    std::uint32_t QueuePreprocessTask(const CFileSpec& file, const std::string& name);
    // The target's extension chooses TIFF, "jpg" or "dng". A null setting stands for the image data's.
    std::uint32_t QueueSaveTask(const CFileSpec& source, const CFileSpec& target,
                                std::unique_ptr<CImageSetting> setting, const SaveOptions& options = {});
    // The same for an image that the given model lists.
    std::uint32_t QueueReadThumbnail(CRawImageFile& image, CThumbnailHandler& owner);
    // For idle time.
    void PollTasks();

    // --- What the platform supplies ---

    virtual CDateTime GetCurrentDateTime();
    // Seconds east of Greenwich, if known.
    virtual std::optional<std::int32_t> GetTimeZoneOffset();
    virtual std::string GetSoftwareName() = 0;
    // May be called from any thread.
    virtual bool ConvertTIFFToJPEG(const CFileSpec& tiff, const CFileSpec& jpeg,
                                   const JpegOptions& options) = 0;
    // Unless it is forced, the preferences decide.
    virtual bool OpenInEditor(const CFileSpec& file, bool force) = 0;
    virtual void ShowTaskWindow(bool show) = 0;
    virtual void OnSettingListChanged() = 0;
    virtual void OnNeutralizationPresetsChanged() = 0;
    virtual void RefreshDetailViews() = 0;
    // The file's stored preview, without making it the current image.
    virtual void ShowFileInPreview(const CFileSpec& file) = 0;

protected:
    struct PreviewImage {
        std::int32_t width = 0;
        std::int32_t height = 0;
        std::vector<std::uint8_t> rgb;
    };

    // Empty when the user cancels.
    virtual std::string AskNeutralizationPresetName(const std::string& baseName) = 0;
    virtual std::unique_ptr<CActiveCapture> CreateActiveCapture(std::int32_t id, const CFileSpec& target,
                                                                CaptureKind kind, bool fileExists) = 0;
    virtual std::unique_ptr<CFullImageReader> CreateFullImageReader(const CFileSpec& file,
                                                                    std::int64_t pixelBudget,
                                                                    std::uint16_t* output) = 0;
    // Where a preview of that size is drawn, and who is told of it. Without bits nothing is drawn.
    virtual ViewBits GetPreviewView(std::int32_t width, std::int32_t height) = 0;
    virtual void AttachPreviewCallback(CPreviewLineHandler& handler) = 0;
    // The large copy and its mask are about to be replaced. Returns when nobody reads them any more.
    virtual void StopPreviewRendering() = 0;
    // The setting may be null.
    virtual bool SavePreviewAsJpeg(CRawImageFile& file, const CImageSetting* setting, PreviewImage image,
                                   const CFileSpec& target, const JpegOptions& options) = 0;
    virtual void OnTasksChanged() = 0;

    // For the constructor of a derived class. The save jobs need image data of their own.
    void AllocateLargeCopy();
    void SetPreviewProgress(std::unique_ptr<CProgress> progress);
    void RegisterTaskServers(std::unique_ptr<CTaskManager> manager,
                             std::unique_ptr<CImageData> saveImageData);
    // Ends all work on other threads.
    void Shutdown();

private:
    using CapturePointer = CCaptureQueue::Capture;
    // 14-bit RGB, whole only with a good result.
    struct RawPreview {
        CaptureResult result = CaptureResult::kFailed;
        std::int32_t width = 0;
        std::vector<std::uint16_t> pixels;
        std::int32_t GetHeight() const { return static_cast<std::int32_t>(pixels.size() / 3 / width); }
    };
    // The picture that waits in the back could not be fetched, under these conditions.
    struct FailedFetch {
        CaptureResult result;
        std::int32_t waitingPictures;
        std::int32_t cameraType;
        // Where new pictures went.
        std::string folder;
        // For the next shots.
        ExposureWatch watch;
        bool wasRetried = false;
        // The retry has been announced, and has not run yet.
        bool isRetrying = false;
    };
    class FrameScan;
    class ScanBatch;
    class ShownPicture;

    void SetPreview(std::span<const std::uint16_t> levels, std::int32_t width, std::int32_t height);
    void SetCameraPreviewRequest();
    void PutPreviewLine(const std::uint16_t* line, std::int32_t width, std::uint16_t* keptLine);
    void FlushPreviewChain();
    CScannerTIFF& GetFileScanner() const;
    bool OpenInFileScanner(const CFileSpec& file, bool previewOnly);
    void SelectCurrentImage() const;
    void RefreshInBrowser(const CFileSpec& file, bool changed) const;
    void ShowProcessingProgress(const CFileSpec& file, std::int16_t tenths) const;
    bool HasRoomFor(std::int64_t bytes) const;
    CRawImageFile* FindInBrowser(const CFileSpec& file) const;
    CRawImageFile* FindCurrentFile() const;

    CaptureResult RunCapture(bool temporary);
    void FitToType(CImageDescription& description, CaptureType type) const;
    CaptureResult TakePicture(bool temporary);
    // Where the browser's pictures go by now. False when the file's own folder is still there.
    bool MoveToOtherFolder(CRawImageFile& file);
    // Until the picture is there. Without a name there can be none.
    CFileSpec ReserveNewImage();
    bool KeepCaptureToSave();
    CaptureResult RunFetch(bool temporary, bool& isReported);
    // Which has made a fetch fail, and is still there.
    bool HasObstacleOnDisk(CaptureResult failure) const;
    bool HoldsBackWaitingPicture();
    void PrepareCamera(const CPlanesLease& planes, bool temporary);
    CaptureResult ShootInto(const CPlanesLease& planes, const CFileSpec& target);
    void CompleteCaptureFile(CRawImageFile& file);
    bool WritePreviews(CRawImageFile& file);
    bool ShowNewCapture(const CPlanesLease& planes, const CapturePointer& capture);
    void ReportFailure(CaptureResult result) const;
    void ShowCaptureWarning() const;
    NeutralizeResult Redevelop(const CPlanesLease& planes, CRawImageFile& file);
    // Gives the disk back what the processed picture took. A file that can't be compacted is whole all the
    // same. The caller holds the raw file lock, and no job reads the file.
    static void CompactUnprocessed(CRawImageFile& file);
    RawPreview DevelopPreview(const CPlanesLease& planes, CRawImageFile& file);
    void ServeBack(BackStatus status);
    void TakeBlackReference();
    void StartBack();

    PendingStatus RunPendingStep();
    PendingStatus RunHandOverStep();
    PendingStatus EndHandOver();
    PendingStatus DropHandOver(PendingStatus status);
    bool ShowFinishedCapture(const CFileSpec& file, const TransferImage& image);
    // Keeps what the step reports for the next ProcessPending.
    void RunPendingStepQuietly();
    void WaitUntilIdle();
    // For whoever takes a lease of the camera's planes.
    void EndDevelopment();
    // False when none ran. A temporary capture is taken up again later, unless it is deleted.
    bool StopActiveCapture();
    bool LoadIntoCamera(const CPlanesLease& planes, CRawImageFile& file);
    void ForgetCaptures(const CFileSpec& file);
    void StartBackgroundCapture(const CapturePointer& capture);
    bool LoadAndStart(const CapturePointer& capture);
    bool IsHandingOver(const CFileSpec& file) const;
    bool IsBeingProcessed(const CFileSpec& file) const;
    ProcessResult RunProcessing(CProgress& progress, const CFileSpec& file, double weight);

    // Null where the image data has no film scanner, or another kind of source in its place.
    CScannerSCSI* GetFilmScanner() const;
    void SelectScannerProfile(CScannerSCSI& scanner) const;
    std::string GetNameOfConnectedScanner(const CScannerSCSI& scanner) const;
    // As the colour manager knows it, with the profile that all devices of its family begin with.
    struct ColorDevice {
        std::string name;
        std::string family;
    };
    std::optional<ColorDevice> FindColorDevice(const CSourceInfo& source) const;
    // The one that is there now.
    std::string FindScanner();
    std::int32_t DescribeHolder(const CScannerSCSI& scanner, std::int32_t code) const;
    ScanStatus RecognizeFrame(CScannerSCSI& scanner, ScannerMode modeAfterwards);
    void KeepCustomFrame(FrameId chosen);

    void ApplyFileSetting(CRawImageFile& file, std::int16_t index);
    // All but the settings. Afterwards the file is closed.
    bool LoadPicture(CRawImageFile& file);
    // In the background.
    void LoadFullImage();
    void SelectFileDevice(const CSourceInfo& source);
    void LoadPreviews(CRawImageFile& file);
    std::unique_ptr<CImageSetting> MakeDatedSetting(const std::string& name,
                                                    const CImageSetting* source = nullptr);
    std::unique_ptr<CImageSetting> CopySettingsInUse() const;
    // `change` may return false to leave the file alone.
    bool ChangeStoredSettings(const CFileSpec& spec, const std::function<bool(CRawImageFile&)>& change);
    std::unique_ptr<CImageSetting> MakeShownSetting(CRawImageFile& image);
    static std::optional<PreviewImage> ReadStoredPreview(CRawImageFile& file);
    std::optional<PreviewImage> RenderPreviewImage(CRawImageFile& file, CImageCorrection& correction);
    bool SavePreviewAsTiff(CRawImageFile& file, const CImageSetting* setting, const PreviewImage& image,
                           CFileSpec target);

    CImageData& m_imageData;
    CPreferences& m_preferences;
    CDeviceManager* m_pDeviceManager;
    CCamera* const m_pCamera;
    CThumbnailHandler* m_pThumbnailHandler;
    mutable std::unique_ptr<CRawImageFile> m_unlistedFile;
    CThumbnailHandler* m_pBankHandler = nullptr;
    CSetupHandler* m_pSetups = nullptr;
    const PreviewSink m_pLineCallback;
    const std::function<void(CaptureEvent)> m_pNotify;
    std::unique_ptr<CProgress> m_pProgress;
    std::unique_ptr<CTaskManager> m_pTaskManager;

    const std::unique_ptr<ShownPicture> m_pShown;
    CFileSpec m_LoadedImageSpec;
    // That of each back, by its serial number.
    std::map<std::uint32_t, CFileSpec> m_lastCaptures;
    CFileSpec m_profileOfOpenedFile;
    CFileSpec m_FrameSpec;
    std::int32_t m_placeAfterSlides = 0;
    std::int32_t m_placeAtExit = 0;
    CIPTCHandler m_IPTC;
    DisplayState m_nDisplayState = DisplayState::kNothing;
    CaptureType m_nCaptureType = CaptureType::kSingleShot;
    struct FramingBefore;
    std::shared_ptr<const FramingBefore> m_beforeShotBetween;
    bool m_isShotBetween = false;
    bool m_isStartHeld = false;
    bool m_isStartingBack = false;
    bool m_bHasCapture = false;
    bool m_bTemporary = false;
    bool m_bScanImage = false;
    // The custom frame of the last preview, and what was recognized in its place.
    FrameId m_customFrame = kNoFrame;
    FrameId m_frameOfHolder = kNoFrame;
    std::int32_t m_holderOfPreview = 0;
    int m_numberOfPreview = 0;
    // By model and name; empty without a preview.
    std::string m_scannerOfPreview;
    InsertedHolder m_holderTypeOfPreview = kHolderNone;
    std::int16_t m_placeOfPreview = 0;
    bool m_bCurrentUnprocessed = false;
    bool m_bLoadedProcessed = false;
    bool m_bPreviewFromFile = false;
    bool m_bCameraReady = false;
    bool m_bShooting = false;

    const std::unique_ptr<CLargeCopy> m_pLargeCopy;
    std::unique_ptr<CCameraPixelCorrection> m_pPixelCorrection;
    std::unique_ptr<CLineCorrection> m_pLineCorrection;
    // The chain's.
    CPreviewLineHandler* m_pPreviewHandler = nullptr;
    std::vector<std::uint16_t> m_previewLine;
    // How many more lines the chain takes; nothing once it was flushed.
    std::optional<std::int32_t> m_chainLinesLeft;
    std::int16_t m_nPreviewRefresh = 0;
    bool m_bDeveloping = false;

    PendingStatus m_deferredStatus = PendingStatus::kNothing;
    CCaptureQueue m_captures;
    // Null while none goes on.
    std::unique_ptr<CHandOver> m_pHandOver;
    bool m_bSuspended = false;
    // What one step of a hand-over may copy.
    std::int64_t m_nMemoryMB = 1;
    std::int32_t m_nPollCount = 0;
    bool m_bDiskSpaceWarned = false;
    std::optional<FailedFetch> m_failedFetch;
    bool m_hasReplacedShot = false;
    // Temporary captures that were set aside until they are saved.
    std::vector<CFileSpec> m_capturesToSave;
    // Of the picture that is being taken.
    std::vector<std::unique_ptr<CReservedName>> m_reservedNames;
};
