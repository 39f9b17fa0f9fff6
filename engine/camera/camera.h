// One digital camera back: its protocol object, the raw processor with its planes, the capture buffers, and
// the state between single commands. The preview window owns the one CCameraPC. Everything runs on the main
// thread, except CreateFull (capture thread) and LoadCalibrationFiles (task thread). Each group of functions
// below names the files that hold it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/backstorage/records/calibration_file_spec.h"
#include "engine/camera/camera_codes.h"
#include "engine/camera/protocol/back_codes.h"
#include "engine/camera/protocol/back_records.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/time/date_time.h"
#include "engine/rawprocessing/capture_info.h"
#include "engine/rawprocessing/previews/raw_preview.h"

class CBackDarkFrame;
class CBackLiveVideo;
class CBitMap32Buffer;
class CCameraBackProtocol;
class CColorManager;
class CHWInterface;
class CImageData;
class CPlanesLease;
class CPreferences;
class CProgress;
class CProgressRange;
class CRawImageFile;
class CRawProcessor;
class CStream;
class CTaskManager;
class CTaskQueues;
class CXMutex;
class CXRect;
struct BlackShotRecord;
struct CLiveVideoParams;
struct ShotRecord;
enum class DarkCorrection : std::int16_t;
enum class DiagnosticsResult;

struct BackName {
    std::string serial;
    std::string family;
};

// A processed image on its way to the preview. The camera owns pixels and mask.
struct TransferImage {
    std::int32_t width = 0;
    std::int32_t height = 0;
    const std::uint16_t* pixels = nullptr;
    const CBitMap32Buffer* mask = nullptr;
};

struct ImageSize {
    std::int32_t width = 0;
    std::int32_t height = 0;
    bool operator==(const ImageSize&) const = default;
};

// A window of the live picture. With a binning above 1 it is the whole sensor.
struct LiveVideoRequest {
    bool detail = false;
    std::int32_t binning = 1;
    std::int32_t firstRow = 0;
    std::int32_t firstColumn = 0;
    std::int32_t rows = 0;
    std::int32_t columns = 0;
    std::int16_t angle = 0;
};

struct LiveExposure {
    bool automatic = false;
    double gain = 1.0;
    double level = 0.0;
};

class CCamera {
public:
    using Gains = std::array<float, 3>;
    using Block = std::unique_ptr<std::uint16_t[]>;
    // Stands for the connected back's serial number.
    static constexpr std::int32_t kConnectedBack = -1;
    static constexpr std::int16_t kDefaultColorTemperature = 5700;

    // The image data's preview buffer gets the small picture of each capture. Not owned; may be null.
    explicit CCamera(CImageData* context);
    virtual ~CCamera();
    CCamera(const CCamera&) = delete;
    CCamera& operator=(const CCamera&) = delete;

    // --- What it works with; none of these is owned, and each may be null ---

    CImageData* GetContext() const { return m_pContext; }
    void SetColorManager(CColorManager* manager) { m_pColorManager = manager; }
    void SetTaskManager(CTaskManager* manager) { m_pTaskManager = manager; }
    CPreferences* GetPreferences() const { return m_pPreferences; }
    void SetPreferences(CPreferences* preferences) { m_pPreferences = preferences; }

    // --- Who uses the planes (device/planes_lease.h) ---

    // For whoever develops captures in them while they are not lent: `end` is called for each new lease, and
    // returns when they are free.
    void SetEndDevelopment(std::function<void()> end) { m_endDevelopment = std::move(end); }
    bool ArePlanesLent() const { return m_leaseCount > 0; }

    // A back may have handed out its only copy when the folder is gone. `find` gives the file another one,
    // and is false when it has none.
    void SetFindOtherFolder(std::function<bool(CRawImageFile&)> find) { m_findOtherFolder = std::move(find); }
    // Whether somebody can make room for a picture that was taken from here, and is asked to.
    void SetAttended(bool isAttended) { m_isAttended = isAttended; }

    // --- What the platform supplies ---

    virtual std::uint32_t GetMilliseconds();
    virtual std::string GetSoftwareVersion() = 0;
    virtual CDateTime GetHostDateTime();
    // Called in every pass of a wait.
    virtual void Idle();
    virtual void OnBackInitialized() {}
    // For the device manager: after AttachInterface, and before the transport is taken away.
    virtual void PrepareBackForShot() {}
    virtual void ReleaseCaptureResources() {}
    // Images for an old back in place of those of the firmware folder; valid until the next call.
    struct FirmwareOverrides {
        std::span<const std::uint8_t> firmware;
        std::span<const std::uint8_t> fpga;
    };
    virtual FirmwareOverrides GetFirmwareOverrides() { return {}; }
    // A calibration file of an old back that isn't in its folder; null when there is none.
    virtual std::unique_ptr<CStream> FetchCCDFile() = 0;
    virtual std::unique_ptr<CStream> FetchPixelFile() = 0;
    virtual SimulationResult LoadSimulatedShot(CRawProcessor& processor, CProgressRange& progress);
    virtual SimulationResult LoadSimulatedMultiShot(CRawProcessor& processor, CProgressRange& progress,
                                                    std::int32_t shotCount);
    // Null when the memory is not there.
    virtual Block AllocateBlock(std::size_t samples);
    // The cursor shows that the user has to wait as long as the result lives.
    virtual std::shared_ptr<void> ShowWaitCursor() { return nullptr; }

    // --- Connection and start-up (device/connection.cpp, start_up.cpp, status_poll.cpp) ---

    // Never null.
    CCameraBackProtocol* GetProtocol() const { return m_pProtocol.get(); }
    CHWInterface* GetTransport() const;
    // Null takes the transport away.
    void AttachInterface(CHWInterface* transport, bool readDirectory);
    // Null when the device is no camera back of ours.
    std::optional<BackName> IdentifyDevice(std::span<const std::uint8_t> inquiry, CHWInterface& transport);
    BackName GetSerialName() const;
    BackReadiness CheckBackReady(bool reidentify);
    // One phase of the start-up for each call. The progress may be null, here and wherever it is a pointer.
    void InitializeBack(const CPlanesLease& planes, CProgress* progress);
    BackStatus PollBackStatus();
    // The back takes no commands, perhaps only since the last poll.
    bool IsOccupied();
    // At idle time, too: as the poll, it doesn't wait long for the back.
    std::int32_t CountWaitingPictures();
    // During other work. While one of them is fetched it counts, too. Nothing when the back can't be asked at
    // the moment.
    std::optional<std::int32_t> CountPicturesMeanwhile(bool isFetching);
    // Taken at the camera, and not fetched yet.
    bool HasPictureOfCamera();
    // The next capture then takes a new one. False for backs that have no room for both.
    bool PassOverWaitingPicture();
    BackStatus GetBackStatus() const { return m_nBackStatus; }
    // Setting it is refused while live video runs.
    bool SetBusy(bool busy);
    bool IsBusy() const { return m_bBusy; }
    bool IsOldBack() const;
    // While the device search runs, a profile is applied even when it is unchanged.
    void SetRescanning(bool rescanning) { m_rescanning = rescanning; }
    // Of the edition back. The series is CaptureLensCalibrationSeries.
    void RunLensCalibration(const CPlanesLease& planes,
                            const std::function<bool(CCamera&, std::string& message)>& series);

    // --- Firmware and service (firmware/back_firmware_update.cpp, diagnostics/) ---

    // Sends what differs from the firmware folder's files. False when that was begun and not completed.
    bool UpdateBackFirmware(CProgress* progress);
    // Writes "CameraDiagnostics.txt" into the firmware folder; for bank backs only.
    DiagnosticsResult RunDiagnostics(const CPlanesLease& planes);
    // By another shot, which came at the camera while the last capture was on its way.
    bool IsCaptureDamaged() const { return m_isCaptureDamaged; }
    // One that waited was lost: another shot at the camera has taken its place in the back.
    bool HasReplacedShot() const { return m_hasReplacedShot; }

    // --- Clock, names and versions (device/back_clock.cpp, names_and_versions.cpp) ---

    // The host's time when the back has none.
    CDateTime GetBackClock();
    BackResult SetBackClock(const CDateTime& time);
    BackResult SyncBackClock(std::int32_t maxDifferenceSeconds);
    static const char* GetBackModelName(std::int32_t model);
    static const char* GetCameraBodyName(std::int32_t body);
    // The name of the family's colour profile. Model 0 is the connected back's.
    std::string GetFamilyText(std::int32_t model = 0) const;
    // The back's name in colour management; `extra` may be null.
    virtual std::string ComposeBackName(bool isBack, std::string_view name, const char* extra);
    // Makes the device with that name the current one of colour management.
    void SetDeviceProfile(const std::string& deviceName, bool force);
    void ShowBackName(bool force);

    // For the about box: the controller's firmware, serial number and type, and the same of the sensor unit.
    struct Versions {
        std::uint32_t version = 0;
        std::uint32_t serial = 0;
        std::uint32_t hardware = 0;
    };
    struct VersionTexts {
        std::string version;
        std::string serial;
        std::string hardware;
    };
    Versions GetBackInfo() const;
    VersionTexts FormatBackInfo() const;
    Versions GetBackVersions() const;
    VersionTexts FormatBackVersions() const;
    std::uint32_t GetBoardRevision() const;

    // --- Raw processor and buffers (device/sensor_setup.cpp) ---

    // `shiftedMargins` chooses between the two layouts of the smallest sensors.
    bool SetSensorVariant(const CPlanesLease& planes, std::int32_t variant, bool shiftedMargins);
    std::int32_t GetSensorVariant() const { return m_nSensorVariant; }
    // Null until a sensor is known.
    CRawProcessor* GetRawProcessor() const { return m_pRawProcessor.get(); }
    std::int64_t GetMaxRawPixels() const { return std::int64_t{m_maxRawSize.width} * m_maxRawSize.height; }
    bool CanHoldRawFile(CRawImageFile& file) const;
    // Empty when there is none.
    std::span<std::uint16_t> GetCaptureBuffer() const;
    // The active area, turned as the picture is.
    ImageSize GetImageSize() const;
    // Asks the back how it is held, and turns the next pictures and live video.
    void FollowOrientation(const CPlanesLease& planes);

    // --- Camera body and exposure (device/body_settings.cpp, exposure.cpp) ---
    // The functions that end in "Code" only store the value; the others tell the back too.

    BackResult SetCameraBody(std::int32_t body, bool keep);
    void SetCameraBodyCode(std::int32_t body) { m_nCameraBody = body; }
    std::int32_t GetCameraBody() const { return m_nCameraBody; }
    // With `all`, whatever adapter the back has.
    bool IsBodyAccepted(std::int32_t body, bool all);
    bool BodyHasShutterControl() const;
    bool BodyHasApertureControl() const;
    bool IsBodyOfFamily() const;
    bool HasStandardBodyClass();
    void RefreshBody();
    void SetShutterIndex(std::int32_t index);
    void SetShutterIndexCode(std::int32_t index) { m_nShutterIndex = index; }
    std::int32_t GetShutterIndex() const { return m_nShutterIndex; }
    void SetAperture(std::int32_t index);
    void SetApertureCode(std::int32_t index) { m_nApertureIndex = m_chosenAperture = index; }
    // That of the last picture. One that was released during live video has another than was chosen.
    std::int32_t GetAperture() const { return m_nApertureIndex; }
    std::int32_t GetChosenAperture() const { return m_chosenAperture; }
    void SetBodyTiming(std::uint16_t milliseconds);
    void SetBodyTimingCode(std::uint16_t milliseconds) { m_nBodyTiming = milliseconds; }
    std::uint16_t GetBodyTiming() const { return m_nBodyTiming; }
    std::optional<std::uint16_t> GetBodyTimingValue();
    static std::uint16_t GetDefaultBodyTiming(std::int32_t body);
    void SetShotDurationSeconds(std::uint16_t seconds);
    std::uint16_t GetShotDurationSeconds() const { return m_nShotDurationSeconds; }
    // The indices that the body can be set to.
    struct BodyLimits {
        std::int32_t highestAperture = 0;
        std::int32_t lowestAperture = 0;
        std::int32_t lowestShutter = 0;
    };
    std::optional<BodyLimits> GetBodySettings();
    struct CaptureSettings {
        std::int32_t aperture = 0;
        std::int32_t shutter = 0;
        float exposureScale = 0;
    };
    // Also stores the body and its timing in the preferences.
    CaptureSettings ExportCaptureSettings(CPreferences& preferences) const;
    std::optional<std::int16_t> ReadTemperature();

    void SetNeutralGains(float red, float green, float blue);
    Gains GetNeutralGains() const { return m_neutralGains; }
    void SetPreviewGains(const CPlanesLease& planes, float red, float green, float blue);
    // Null without a raw processor.
    std::optional<Gains> GetPreviewGains() const;
    // Balances on a point, given as fractions of the picture. True when a grey target gave the temperature.
    bool SetNeutralFromPoint(const CPlanesLease& planes, Gains& gains, bool findTarget, double x, double y);
    // The scale is the ISO speed.
    void SetExposureScale(float scale);
    void SetExposureScaleAndDisplay(float scale);
    // Of the picture that the planes hold.
    float GetExposureScale() const;
    // That of the next picture. Null until one is set.
    std::optional<float> GetChosenExposureScale() const { return m_exposureScale; }
    static double GetVariantScale() { return 50.0; }
    const std::array<double, 3>& GetVariantFactors() const { return m_adVariantFactors; }
    std::int32_t GetSensitivityLimit() const;
    double GetLog2Exposure(double level) const;
    double ExposureFromLog2(double stops) const;
    // Takes kelvin or the code of a preset, and returns kelvin.
    std::int16_t SetColorTemperature(std::int16_t value);
    std::int16_t GetColorTemperature() const;
    void ApplyColorCorrection(std::uint16_t* destination, const std::uint16_t* source, std::int32_t pixels);

    // --- Calibration data (calibration/) ---

    const CFileSpec& GetCalibrationFolder() const { return m_CalibrationFolder; }
    void SetCalibrationFolder(const CFileSpec& folder) { m_CalibrationFolder = folder; }
    CFileSpec GetCalibrationFileSpec(std::int32_t serial, CalibrationFile kind) const;
    std::unique_ptr<CStream> OpenCalibrationFile(std::int32_t serial, CalibrationFile kind,
                                                 CalibrationFileUse access);
    // Without the custom white for a picture from before it, which may be of another lens or light.
    void LoadCalibrationFiles(std::int32_t serial, CProgress* progress, bool withCustomWhite = true);
    void WaitForPreparation();
    bool IsCalibrationLoadedFor(std::int32_t serial);
    std::int32_t GetLoadedCalibrationSerial() const { return m_nLoadedCalibrationSerial; }
    void SetCalibrationsPrepared(bool prepared) { SetFlag(kCalibrationsPrepared, prepared); }
    void SaveColumnCorrection(std::int32_t serial, bool force);
    CaptureResult CopyCalibrationFilesFromBack(std::int32_t serial, CProgress* progress, bool& textShown);
    // The picture of a white surface that the planes hold evens out the colours of the back's later ones,
    // also after a new start, until the custom white is removed. The date is that of the picture.
    WhiteResult ApplyCustomWhite(const CPlanesLease& planes, const CDateTime& captured, CProgress* progress);
    WhiteResult RemoveCustomWhite(const CPlanesLease& planes);
    bool HasCustomWhite() const;
    // Of that back; empty without one.
    CDateTime GetDateOfCustomWhite(std::int32_t serial) const;

    void PrepareBlackCalibration(const CPlanesLease& planes, CProgress* progress);
    // Of a bank back, in a new dark frame.
    void FindBadColumns(const CPlanesLease& planes);
    // The same in the last one. False when there is none of that back.
    bool ApplyBackDarkFrame(std::int32_t serial, bool markBand);
    bool NeedsBlackReference(std::int32_t shutterIndex);
    void RecordBlackReference(bool succeeded);
    bool HasBlackReference() const { return HasFlag(kBlackReferenceValid); }
    static bool IsAutoBlackReference();
    void SetAutoBlackReference(bool on);

    // --- Capture (capture/) ---

    // Where the small picture goes while a shot arrives, and which part of the sensor it shows.
    void SetCaptureRect(const PreviewRequest& request) { m_CaptureRect = request; }
    const PreviewRequest& GetCaptureRect() const { return m_CaptureRect; }
    bool PrepareCapture(const CPlanesLease& planes, CaptureType type);
    virtual bool CanCapture(CaptureType type);
    // The size of the processed picture, not turned; it takes 6 bytes for each pixel.
    ImageSize GetCaptureBufferSize(CaptureType type) const;
    std::int64_t EstimateCaptureFileSize(CaptureType type) const;
    // The destination is not owned and may be null.
    CaptureResult Capture(const CPlanesLease& planes, CaptureType type, CRawImageFile* destination,
                          std::int32_t shutterIndex, CProgress* progress);
    const CCaptureInfo& GetCaptureInfo() const { return m_CaptureInfo; }
    std::uint16_t GetProcessingFlags() const { return m_nProcessingFlags; }

    // The full-size processing. The queues may be null.
    CaptureState CreateFull(CTaskQueues* queues, std::int32_t kind);
    // With `whole` it begins: it fills `image` and writes into the file, which may be null. Without, it
    // copies the next `budget` bytes. Throws when the file cannot be written.
    CaptureState HandOverCapture(bool whole, CRawImageFile* file, TransferImage& image, std::int64_t budget);
    // Null without a raw processor.
    std::optional<TransferImage> GetTransferImage() const;

    // --- Stored captures (files/) ---

    CaptureResult WriteCaptureToFile(const CPlanesLease& planes, CRawImageFile* destination,
                                     CProgress* progress);
    // kOK or kFailed. The file becomes the capture's destination. Without `reload`, samples that the raw
    // processor still holds are not read again.
    CaptureResult LoadCaptureFromFile(const CPlanesLease& planes, CRawImageFile* file, bool reload = false);
    // Develops a stored capture at full size into 16-bit RGB rows: a region of it, or all, into `output`, or
    // without one all into the file's own image. The lock, which may be null, is held while the file is read
    // and written. These two leave the camera's own capture alone and may run on any thread.
    bool RenderRawFile(std::span<std::uint16_t> output, CRawImageFile& file, CProgress* progress,
                       CXMutex* lock, const CXRect* crop);
    bool RenderRawRegion(std::span<std::uint16_t> output, CRawImageFile& file, const CXRect& region);
    // The index that the image had in the back's directory, or the negative result of the search.
    std::int32_t DeleteStoredImage(const StoredImageId& id, std::string_view name, bool markOnly);

    // --- Live video (live_video/) ---

    bool HasLiveVideo() const;
    // 0 without live video.
    std::uint16_t GetLiveVideoCapabilities() const;
    bool IsLiveVideoOn() const;
    bool HasPictureBesideLiveVideo() const;
    // Pointing at the picture, and its levels. Waits for the calibration, which it uses.
    CBackLiveVideo& GetLiveVideo();
    void InitLiveVideoGeometry();
    const CLiveVideoParams& GetLiveVideoSettings(bool detail = false);
    bool ConfigureLiveVideo(const LiveVideoRequest& request);
    bool SwitchLiveVideoOn(const CPlanesLease& planes);
    void SwitchLiveVideoOff();
    // Moves one chunk. The output has four bytes for each pixel and may be null, like the rate text.
    LiveFrame ReadLiveFrame(const CPlanesLease& planes, bool detail, std::uint8_t* output,
                            std::int32_t stride, std::string* rateText);
    std::int32_t GetLiveAperture() const { return m_nLiveAperture; }
    void SetLiveAperture(std::int32_t index);

protected:
    // The next connection runs the whole start-up again.
    void ForgetStartUp() { m_nFlags = 0; }
    // The first size is the largest for ever.
    bool SetRawSize(std::int32_t width, std::int32_t height, bool& recreated);

private:
    friend class CPlanesLease;

    enum Flag : std::uint16_t {
        kStartValuesApplied = 0x01,
        kIdentitySetUp = 0x02,
        kMayHoldPictures = 0x04,
        kBlackReferenceValid = 0x08,
        kCalibrationsPrepared = 0x10,
        kCalibrationCopyFailed = 0x20,
        kHeldImagesCleared = 0x40,
        kPlatformNotified = 0x80,
        kFirmwareUpdateFailed = 0x100,
        // The back has failed, or the user has stopped it. The next capture takes it in place of the poll,
        // which would try it without end.
        kBlackReferenceFailed = 0x200,
        // The user has stopped the copy of an old back's calibration. The next capture makes it first.
        kCalibrationCopyStopped = 0x400,
        // It was switched on, or put on the cable.
        kMayBeOtherBack = 0x800,
        // It was busy or away when shutter and aperture were set.
        kOwesExposure = 0x1000,
    };
    struct Buffer {
        Block block;
        std::size_t size = 0;
        std::span<std::uint16_t> GetSamples() const { return {block.get(), block ? size : 0}; }
    };

    bool HasFlag(Flag flag) const { return (m_nFlags & flag) != 0; }
    void SetFlag(Flag flag, bool on = true) { on ? m_nFlags |= flag : m_nFlags &= ~flag; }

    // Sets the busy flag for a scope.
    class BusyScope {
    public:
        explicit BusyScope(CCamera& camera) : m_busy(camera.m_bBusy), m_before(std::exchange(m_busy, true)) {}
        ~BusyScope() { m_busy = m_before; }
        BusyScope(const BusyScope&) = delete;
        BusyScope& operator=(const BusyScope&) = delete;

    private:
        bool& m_busy;
        bool m_before;
    };

    BackType GetBackType() const;
    std::int32_t GetBackSerial() const;
    bool IsBackReady() const {
        return m_nBackStatus == BackStatus::kReady || m_nBackStatus == BackStatus::kReadyWithFeature;
    }
    bool IsSensorTooLarge() const;
    bool IsBodyRefused() const;

    void IdentifyBack(bool readDirectory);
    void RunFirstPhase(CProgress* progress);
    void RunFirstPhaseOfOldBack();
    void ApplyBackValuesFix();
    void StartBankBack(CProgress* progress);
    void StartOldBack(const CPlanesLease& planes, CProgress* progress);
    void SetUpBankIdentity(CProgress* progress);
    void CopyCalibrationAtNextRestart();
    void CopyCalibrationOfOldBack(CProgress* progress);
    void SendCameraBody();

    BackStatus ReadBackStatus(BackStatus former);
    // True when a command of the running poll took too long; no other reaches the back then.
    bool HasLostPatience() const;
    BackStatus FollowBackStatus();
    void LookForMissingBack();
    bool IsOtherBack();
    BackStatus PollStartingBack(BackResult result, const BackStatusReport& report);
    BackStatus PollStartedBack(const BackStatusReport& report);
    BackStatus GetWorkingStatus(const BackStatusReport& report) const;
    bool WelcomeRestartedBack();
    // Exposure that it couldn't take when it was chosen.
    void GiveOwedSettings();
    bool FindWaitingPicture();

    bool SetUpSensor(std::int32_t variant, ImageSize size, bool shiftedMargins);
    bool SetUpSensorOfSize(ImageSize size);
    void FollowBackSensor();
    void FollowBackFrame();
    bool HoldsOtherSensor() const;
    void DropRawProcessor();
    bool Allocate(Buffer& buffer, std::size_t samples);
    void AllocateCaptureBuffers();
    void FreeCaptureBuffers();
    void FreeSecondCaptureBuffer();

    void PrepareCalibrations(CProgress* progress);
    void PrepareBankCalibrations(CProgress* progress);
    void PrepareOldCalibrations();
    void LoadOldGainMap(bool withGains);
    void RestoreGainMap();
    bool StoreCustomWhite(std::int32_t serial);
    // When the back has come, unless it is known already.
    void ReadCustomWhite(std::int32_t serial);
    void LoadCustomWhite(std::int32_t serial);

    bool ReadBackDarkFrame(CProgress* progress, bool withoutColumnFile, bool zeroExposure);
    std::unique_ptr<CStream> OpenReusableBlackFile(DarkCorrection mode, BlackShotRecord& record);
    void WriteBlackFile(DarkCorrection mode, const BlackShotRecord& record, CProgressRange& range);
    CaptureResult TakeDarkShot(ShotKind kind, std::uint32_t exposureTime, CProgressRange& range,
                               std::int32_t index);
    CaptureResult TakeBlackReference(bool mayReuse, CProgress* progress);
    void ReinstallBlackFile();
    void ResendReleaseDelay();
    bool TakeThreeDarkFrames(CProgressRange& range);
    bool TakeLongBlackShot(CProgressRange& range);
    bool TakeDarkPairs(CProgressRange& range);
    bool TakePlainBlackShot(CProgressRange& range);
    bool TakeStreamedBlackShot(DarkCorrection mode, CProgressRange& range);

    CaptureResult RunCapture(CaptureType type, CRawImageFile* destination, std::int32_t shutterIndex,
                             CProgressRange& range);
    CaptureResult CheckCapture(CaptureType type, std::int32_t shutterIndex);
    CaptureResult CheckCalibrationAndBody();
    CaptureResult BeginCapture(CaptureType type, CRawImageFile* destination, std::int32_t shutterIndex);
    CaptureResult CaptureWithBack(CaptureType type, std::int32_t shutterIndex, CProgressRange& range);
    CaptureResult TakeShots(ShotKind kind, bool expose, CProgressRange& range, std::int32_t index);
    CaptureResult TakeBlackBeforeShot(std::int32_t shutterIndex, CProgressRange& range);
    CaptureResult WaitForStillScene(CProgressRange& range);
    CaptureResult CaptureSimulated(CaptureType type, CProgressRange& range);
    CaptureResult StoreCapture(CProgressRange& range, std::int32_t end);
    CaptureResult JudgeSeries();
    void TakeOverShotRecord(const ShotRecord& record);
    void ShowHeldImagePreview();
    void CopyPreviewToContext();

    bool LoadCaptureFromRawFile(CRawImageFile& file, bool reload);
    bool ReadStoredSamples(CRawImageFile& file, std::size_t sampleCount);

    CImageData* m_pContext;
    CColorManager* m_pColorManager = nullptr;
    CTaskManager* m_pTaskManager = nullptr;
    CPreferences* m_pPreferences = nullptr;
    std::unique_ptr<CCameraBackProtocol> m_pProtocol;
    bool m_bBusy = false;
    bool m_rescanning = false;
    BackStatus m_nBackStatus = BackStatus::kNoBack;
    std::uint32_t m_nLastLookForBack = 0;
    // The task that loads the calibration changes these too.
    std::atomic<std::uint16_t> m_nFlags = 0;
    std::atomic<std::int32_t> m_nLoadedCalibrationSerial = -1;

    std::int32_t m_nCameraBody = kBodyNone;
    std::int32_t m_nShutterIndex = 12;
    std::int32_t m_nApertureIndex = 0;
    std::int32_t m_chosenAperture = 0;
    std::int32_t m_nLiveAperture = 9;
    std::uint16_t m_nBodyTiming = 0;
    std::uint16_t m_nShotDurationSeconds = 0;
    Gains m_neutralGains{1.0f, 1.0f, 1.0f};
    // The user's choice. The raw processor's gains go with it, and a stored capture brings its own.
    std::optional<float> m_exposureScale;
    std::array<double, 3> m_adVariantFactors{};

    ImageSize m_maxRawSize;
    std::int32_t m_nSensorVariant = kSensorNone;
    // Raw mosaic, dark reference and gain map. They outlive the processor, which works on them.
    std::array<Buffer, 3> m_apPlanes;
    std::function<void()> m_endDevelopment;
    std::function<bool(CRawImageFile&)> m_findOtherFolder;
    bool m_isAttended = false;
    std::int32_t m_leaseCount = 0;
    // The second is that of a sixteen-shot.
    Buffer m_firstBuffer;
    Buffer m_secondBuffer;
    bool m_firstBufferActive = true;
    std::vector<std::uint8_t> m_workBuffer;
    std::unique_ptr<CRawProcessor> m_pRawProcessor;

    CFileSpec m_CalibrationFolder;
    // Of the last copy of the back's calibration files; a capture without them ends with it.
    CaptureResult m_calibrationResult = CaptureResult::kShotError3;
    std::atomic<std::int32_t> m_nCalibratedSerial = -1;
    std::optional<std::uint32_t> m_nPrepareTaskId;
    std::optional<std::int16_t> m_nBlackTemperature;
    std::unique_ptr<CBackDarkFrame> m_darkFrame;
    struct CustomWhite {
        CDateTime captured;
        // The planes lose theirs to other backs and their pictures.
        std::vector<std::uint16_t> gainMap;
    };
    // By the back's serial number.
    std::map<std::int32_t, CustomWhite> m_customWhites;

    CCaptureInfo m_CaptureInfo;
    PreviewRequest m_CaptureRect;
    std::atomic<std::uint16_t> m_nProcessingFlags = kProcessingDefault;
    std::int32_t m_nLastImageId = -1;
    std::uint32_t m_nExtraExposure = 0;
    std::int64_t m_bytesHandedOver = 0;
    // The identity of the stored capture whose samples the raw plane still holds unchanged; 0 for none.
    std::atomic<std::uint64_t> m_heldCapture = 0;
    // A back may begin its numbers anew.
    CDateTime m_dateOfHeldCapture;
    bool m_isCaptureDamaged = false;
    bool m_hasReplacedShot = false;

    std::unique_ptr<CBackLiveVideo> m_liveVideo;
};
