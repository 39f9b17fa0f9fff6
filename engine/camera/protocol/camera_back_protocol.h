// Talks to one camera back over SCSI: knows its type, keeps its records, builds every command, and turns what
// the transport reports into BackResult. The camera owns it; one thread uses it at a time. The files of this
// folder each hold one of the subjects below.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/camera/protocol/back_codes.h"
#include "engine/camera/protocol/back_records.h"
#include "engine/camera/protocol/command_trace.h"
#include "engine/devices/transport/scsi.h"

class CBackPage;
class CCamera;
class CDateTime;
class CHWInterface;
class CModePage;
class CModePageCameraBody;
class CModePageCapture;
class CModePageDisplaySetup;
class CModePageMemory;
class CModePageStatus;
class CProgress;
class CY58_ImageDirectory;
struct CLiveVideoParams;

// A firmware image on its way to an old back; the caller keeps it between calls of DownloadFirmwareImage.
struct FirmwareDownload {
    std::uint32_t bytesSent = 0;
    std::vector<std::uint8_t> block;
    std::size_t fill = 0;
    // Of the caller's data, which must stay alive.
    std::span<const std::uint8_t> leftOver{};
    BackResult lastResult = BackResult::kOK;
    bool segmentPending = false;
};

class CCameraBackProtocol {
public:
    static constexpr std::uint32_t kStatusInterval = 100;
    // Reads of a bank back are multiples of this.
    static constexpr std::uint32_t kBankBlockSize = 2048;

    // The camera is not owned. Without one, settings that change at the back are passed on to nobody.
    explicit CCameraBackProtocol(CCamera* camera = nullptr);
    ~CCameraBackProtocol();
    CCameraBackProtocol(const CCameraBackProtocol&) = delete;
    CCameraBackProtocol& operator=(const CCameraBackProtocol&) = delete;

    // --- Connection and identification (identification.cpp, old_back_info.cpp) ---

    // The transport is not owned.
    void SetInterface(CHWInterface* transport);
    // Gives the back's controls to the photographer again, then forgets the transport.
    void Detach();
    CHWInterface* GetInterface() const { return m_pInterface; }
    bool IsConnected() const { return m_pInterface && m_connected; }
    // A command is under way, or still to be repeated.
    bool IsReading() const { return m_asyncRunning || m_pending; }
    // Until InitializeBack identifies the back again.
    void MarkDisconnected() { m_connected = false; }
    // A back that failed to answer when it was attached may do so later.
    bool MissedIdentification() const { return m_missedIdentification && !IsConnected(); }
    // With `release` the transport lets go of the device; without, it gets up to 8 s to find it again.
    BackResult Disconnect(bool release);

    bool Identify(std::span<const std::uint8_t> inquiry, bool keepType);
    bool InquireAndIdentify(bool verify);
    BackResult InitializeBack(std::uint32_t minimumFirmware);
    BackResult ReadIdentification();
    bool VerifyIdentification();
    void RefreshIdentification();
    BackResult ReadBackInfo();
    // Whether the back on the cable has the serial number that is known. Nothing when it doesn't answer.
    std::optional<bool> IsSameBack();
    bool VerifyBackInfo();
    BackResult EnsureBackInfo();

    BackType GetBackType() const { return m_nBackType; }
    const BackIdentification& GetIdentification() const { return m_Ident; }
    const BackInfo& GetInfo() const { return m_Info; }
    // For the service, which corrects values here and then calls WriteBackEeprom.
    void SetInfo(const BackInfo& info) { m_Info = info; }
    // `adjusted` asks for a bank back's saved FPGA versions instead of the running ones.
    std::uint32_t GetIdentValue(bool adjusted, std::int32_t kind) const;
    BackResult SetIdentValue(std::int32_t kind, std::uint16_t value);

    // --- Values derived from the records; 0 or a default while these are not valid (derived_values.cpp) ---

    bool HasIdentification() const { return IsConnected() && m_Ident.valid; }
    bool HasInfo() const { return IsConnected() && m_Info.valid; }
    std::uint32_t GetSerialNumber() const;
    std::uint32_t GetControllerSerial() const { return HasIdentification() ? m_Ident.serial : 0; }
    std::uint32_t GetControllerType() const { return HasIdentification() ? m_Ident.hardware : 0; }
    // The controller's firmware, which all firmware thresholds mean.
    std::uint32_t GetControllerFirmware() const { return HasIdentification() ? m_Ident.firmware : 0; }
    std::uint32_t GetMemoryMegabytes() const { return HasIdentification() ? m_Ident.memorySize >> 20 : 0; }
    // The version word of the sensor unit's data, which names an old back's calibration files.
    std::uint16_t GetFirmwareVersion() const;
    std::int32_t GetVariantCode() const;
    std::int32_t GetBackModel() const;
    std::int32_t GetFirmwareClass() const;
    std::uint16_t GetModelFlags() const;
    std::uint16_t GetHardwareRevision();
    double GetLevelFactor() const;
    // Volts at the sensor for one count.
    double GetLevelScale() const;
    // In millivolts; of old backs.
    double DecodeOffset() const;
    static std::int32_t GetSensorWidth(std::int32_t variant);
    static std::int32_t GetSensorHeight(std::int32_t variant);
    // How the sensor is mounted, in degrees.
    std::int32_t GetOrientationAngle() const;
    std::uint32_t GetImageByteCount() const;
    // Test backs, which sit on no camera body.
    bool IsNoBodySerial() const;
    // The model whose sensor has 3070 rows.
    bool IsInternalModel() const;
    // The back only waits for its firmware.
    bool HasNoImageDirectory() const;
    // True for a back whose sensor cannot be moved.
    bool HasFixedSensor() const;
    bool CanTakePictures() const;
    bool CanTakeSeries() const;
    bool HasLiveVideo() const;
    std::uint16_t GetLiveVideoCapabilities() const;

    // --- Commands (commands.cpp, old_commands.cpp) ---

    // With `resend` a command that meets a busy back is kept, IsBusy sends it again, and the data must stay
    // alive until then.
    BackResult SendNumberedCommand(std::int32_t command, std::span<std::uint8_t> data = {},
                                   bool async = false, bool resend = false);
    BackResult ReadModePage(CModePage& page);
    // Waits until the back is ready again.
    BackResult WriteModePage(CModePage& page);
    BackResult ReadMemory(std::uint32_t address, std::uint8_t kind, std::span<std::uint8_t> data,
                          bool async = false);
    BackResult WriteMemory(std::uint32_t address, std::uint8_t kind, std::span<const std::uint8_t> data);
    // Without data only the command goes out; else the data holds at least the size of that kind of block.
    BackResult SendBlock(std::uint8_t kind, std::span<const std::uint8_t> data);
    // 0 for a kind that doesn't exist.
    static std::size_t GetBlockSize(std::uint8_t kind);
    BackResult RestartBack(std::uint8_t mode);
    // A write takes the value's low byte; a read sets it.
    BackResult RelayI2C(bool write, std::uint8_t device, std::uint8_t deviceRegister, std::uint16_t& value);
    BackResult SendDiagnostic(std::uint8_t test);
    // False when the memory module is exactly the known one, true for any other and when it cannot be read.
    bool CheckMemoryModule();
    std::uint32_t GetMaxTransferSize() const;
    ScsiStatus GetLastTransportStatus() const { return m_lastStatus; }

    void SetTraceEnabled(bool on);
    void FlushTrace() { m_trace.Flush(); }
    void TraceDownloadStep(std::uint8_t step, std::uint8_t shot);

    // --- Waiting and status (status.cpp) ---

    // Waits move this progress, which is not owned, from now on over that many milliseconds.
    void SetProgress(CProgress* progress, std::uint32_t duration);
    // Keeps the progress going meanwhile.
    void Wait(std::uint32_t milliseconds);
    bool IsBusy();
    // How the last asynchronous command ended, once IsBusy is false. A short transfer has failed.
    BackResult GetAsyncResult() const { return m_asyncResult; }
    // Waits for a running command, repeats it while the back refuses it as busy, and returns how it ended.
    // Any other result is passed through. Afterwards the command's data is no longer used.
    BackResult Finish(BackResult started, std::uint32_t timeOut);
    // The same for a read, which the user may give up on. The time-out only counts for a back that refuses
    // it: one that is still busy with it would take no other command either.
    BackResult FinishRead(BackResult started, std::uint32_t timeOut);
    // True while the back is busy. The result is only set on a failure.
    bool PollBusyStatus(bool force, BackResult& result);
    BackResult WaitUntilReady(std::uint32_t timeOut, bool progressOnly = false);

    // A status that is younger than the interval is used again.
    BackResult GetStatus(std::uint32_t minimumInterval, BackStatusReport& report);
    // False too when the status cannot be read.
    bool IsIdle();
    // An interval of 0 forces a read.
    BackResult PollStatusPage(std::uint32_t minimumInterval);
    // Reads a longer form of the status page, and notes its events like any other poll.
    BackResult PollStatusPage(CBackPage& page);
    // With `abort` it stops a running series; without, it frees the slots of finished images and returns
    // kRunning while one is still being filled.
    BackResult UpdateStatusFlags(bool abort);
    // Of the last status of a bank back; else 0.
    std::uint8_t GetBankState() const { return m_nBackType == BackType::kBank ? m_bankState : 0; }
    std::uint8_t GetBackState() const { return m_nBackType == BackType::kBank ? m_backState : 0; }
    const BackEvents& GetEvents() const { return m_events; }
    void SetRebooted(bool rebooted) { m_events.rebooted = rebooted; }
    // What stands at a back that the program has never met, whose first pictures may wait already. Nothing
    // for others.
    std::optional<float> ReadIsoOfNewBack();
    // Until they are read, the back is sent no settings.
    bool HasUnreadSettings() const { return HasBankPages() && m_events.remoteSetupChanged; }
    void ClearRemoteSetupChanged() { m_events.remoteSetupChanged = false; }
    // How many shots at the camera the edition back has told of, and no longer telling of the last one.
    std::uint32_t GetRemoteShotCount() const { return m_remoteShotCount; }
    void ForgetRemoteShot() { m_events.remoteExposure = m_events.takeImage = false; }
    // The one that waits has taken the place of another one, which nobody has fetched.
    bool HasReplacedShot() const { return m_hasReplacedShot; }
    // The user knows.
    void ForgetReplacedShot() { m_hasReplacedShot = false; }

    // --- Images (image_transfer.cpp, stored_images.cpp) ---

    // `length` is set to the bytes that were asked of the back, never more than the buffer holds.
    BackResult ReadImageData(std::span<std::uint8_t> buffer, const ImageChunk& chunk, std::uint32_t& length);
    // Ends a transfer with a read of no bytes.
    BackResult CloseTransfer();
    // A block of an old back whose last word tells how many bytes arrived, and the step back to read it
    // again.
    BackResult ReadVerifiedImageData(std::span<std::uint8_t> buffer, bool first);
    BackResult SeekImageData(std::uint32_t byteOffset);
    BackResult ReadImageHeader(std::vector<std::uint8_t>& header, bool rounded, bool keepSelection);
    // Large ones take seconds: onPart can serve the user between their parts.
    BackResult ReadWholeImage(std::span<std::uint8_t> buffer, const std::function<void()>& onPart = {});
    // Reads the held image with the lowest id from `minimumId` on; an empty `image` reads its header only.
    BackResult ReadStoredImage(std::span<std::uint8_t> image, std::vector<std::uint8_t>& header,
                               std::uint32_t minimumId, bool restoreSelection, std::uint32_t& id);

    // True when an image was found. With `readyOnly` it is only announced in the status.
    bool SelectNextStoredImage(bool readyOnly);
    std::int32_t CountStoredImages();
    // Without those that the program takes itself. Null when the back doesn't tell.
    std::optional<std::int32_t> CountReleasedImages();
    // With the one that is being fetched, of which the back may have let go already. During a transfer the
    // back tells it with each part, and null stands for nothing new since the last call.
    std::optional<std::int32_t> TakeImageCount();
    // The next fetch begins.
    void ForgetFetchedImage() {
        m_fetchedImage.reset();
        m_hasGivenOldImage = false;
    }
    void DiscardStoredImages();
    // Has the status announce a picture that was taken at the camera and waits in a bank back, after shots
    // have ended its announcement. Frees what is left of these shots. Null when the back doesn't tell, or is
    // still taking one that nobody wants any more.
    std::optional<bool> FindWaitingImage();
    // Frees the slot of the image that SelectNextStoredImage chose.
    void ReleaseFetchedImage();
    // The edition back tells of an image only once. The status announces it until it is said here that it is
    // being fetched, and again when it was not.
    void TakeAnnouncedImage() { m_events.takeImage = false; }
    void KeepWaitingImage();
    BackResult WriteDataSelection(std::uint32_t imageId, std::uint32_t serial);
    // Selects the image of a shot of the running series.
    BackResult SelectShotImage(std::int32_t idIndex);
    std::uint32_t GetImageId(std::int32_t idIndex = 0) const;
    BackResult SetArmImage(std::uint32_t address, bool firstFlag, bool secondFlag, std::int32_t idIndex);
    BackResult ArmEditionBack();
    BackResult DeleteImageId(const StoredImageId& id, bool flag);
    BackResult DeleteImageIds(std::span<const StoredImageId> ids);
    BackResult ReleaseCollectedIds();

    void ExtractImageDirectory();
    // Null when the back has none.
    CY58_ImageDirectory* GetImageDirectory();
    // Forgets the directory and what was read with it.
    void ReleaseImageDirectory();
    // Of the edition back.
    BackResult ReadFileCount();
    std::uint32_t GetFileCount() const { return m_Ident.editionFileCount; }
    // Whether the last command failed since the back could not read its disk there.
    bool HadMediumError() const { return m_hadMediumError; }
    void SetCalibrationKeys(std::vector<CalibrationKey> keys) { m_calibrationKeys = std::move(keys); }
    // Null when the disk has no calibration of that back.
    const CalibrationKey* FindCalibrationKey(std::uint32_t serial) const;

    // --- Files and firmware of old backs (old_back_files.cpp, firmware_versions.cpp) ---

    // Has the back copy that many bytes of a file from its flash memory; ReadImageData then reads them.
    BackResult SelectBackFile(std::uint32_t length, BackFile file);
    BackResult ReadBackFile(BackFile file, std::span<std::uint8_t> buffer, std::uint32_t offset);
    // Reads the next bytes of the selected file in pieces that the transport can take.
    BackResult ReadFileChunks(std::span<std::uint8_t> buffer, bool first);
    // Has the back store what WriteFirmwareBlock sent as one of its files.
    BackResult FlashArea(std::uint32_t length, BackFile file);
    BackResult ReadMemoryWords(std::span<std::uint16_t> words, std::uint16_t wordAddress);
    BackResult RestartOldBack(bool start, bool keepIdentification);
    // Returns kRunning while it wants to be called again, with no data unless there is more. A failure stays
    // in state.lastResult; when that is kRunning at the end, the last block has yet to Finish.
    BackResult DownloadFirmwareImage(FirmwareDownload& state, std::span<const std::uint8_t> data, bool fpga,
                                     bool firstCall, bool pad);
    BackResult WriteFirmwareBlock(std::span<std::uint8_t> data, bool start);
    // True when the file's version is the back's. An empty file is not examined: true, and `update` stays.
    bool CheckFirmwareFile(std::int32_t kind, std::span<const std::uint8_t> file, bool& update) const;
    bool CheckFpgaFile(std::span<const std::uint8_t> file) const;

    // --- Shots (shots.cpp) ---

    BackResult WriteShotSettings(BackShot kind, const ShotRequest& request = {});
    // The result tells a back that doesn't answer from one that isn't done yet.
    bool IsShotDone(bool respectRechargeTime, BackResult& result);
    // `result` starts as that of WriteShotSettings. True when the shot is complete.
    bool PollShotProgress(BackResult& result, std::int32_t& percent);
    bool IsExposureStarted();
    // The kind is a ShotSequence.
    BackResult ShotDone(std::uint8_t kind);
    std::uint32_t GetShotDuration(bool series) const;
    // Until the running shot should end; 0 after that.
    std::uint32_t GetRemainingShotTime() const;
    const EditionImageInfo& GetEditionImageInfo() const { return m_editionImage; }
    BackResult SendCaptureMode(std::uint8_t mode, std::uint8_t second = 0, std::uint8_t third = 0);
    BackResult SetExtraShotTime(std::uint32_t milliseconds);

    // All in milliseconds.
    std::uint32_t GetExposureTime() const { return m_exposureTime; }
    void SetExposureTime(std::uint32_t time) { m_exposureTime = time; }
    std::uint32_t GetReleaseDelay() const { return m_releaseDelay; }
    std::uint32_t GetFlashRechargeTime() const { return m_flashRechargeTime; }
    std::uint32_t GetRemainingRechargeTime() const;
    void SetFlashRechargeTime(std::uint32_t time) { m_flashRechargeTime = time; }
    static std::uint32_t ShutterIndexToTime(std::int32_t index);

    // --- The camera body (camera_body.cpp, digital_body.cpp) ---

    struct BodyTimings {
        std::uint16_t first;
        std::uint16_t second;
    };
    static BodyTimings GetBodyTimingDefaults(std::int32_t body);
    static bool IsKnownOldBackBody(std::int32_t body);
    bool BodyHasControls(std::int32_t body) const;
    bool BodySupportsShutterControl(std::int32_t body) const;
    bool BodySupportsApertureControl(std::int32_t body) const;
    std::int32_t GetCameraBody() const;
    BackResult SetCameraBody(std::int32_t body, bool keep);
    BackResult ReadCameraBody();
    BackResult SyncCameraBody(bool keep);
    void RefreshCameraBody();
    // Null for backs that only wait for firmware.
    std::optional<BodySettings> GetBodySettings();
    BackResult SetShutterIndex(std::int32_t index);
    BackResult SetAperture(std::int32_t index, bool noDisplay);

    BackResult SendBodyText(const BodyText& text, std::string& reply);
    BackResult WriteBodyTimings(std::span<const float, 5> values, bool onlyIfChanged);
    // One byte to or from the body of an old back. A read fails while the body has nothing to say.
    BackResult WriteAuxByte(std::uint8_t value);
    BackResult ReadAuxByte(std::uint8_t& value);

    // --- The back's display, live video and sensors (back_settings.cpp, live_video.cpp, eeprom.cpp) ---

    BackResult UpdateDisplaySetup();
    BackResult ReadDisplaySettings();
    // The host's didn't reach it.
    bool HasDisplayOtherIso() const;
    BackResult RefreshCameraSettings(std::uint32_t releaseDelay);
    BackResult SetRemoteMode(bool on);
    bool GetRemoteMode() const;

    // A bank back puts the frame's layout into the parameters.
    BackResult SetupLiveVideo(CLiveVideoParams& params);
    BackResult StartLiveVideo(bool on);
    BackResult SetLiveVideoMode(bool on);
    static std::uint16_t EncodeGain(double gain);
    static std::uint16_t EncodeOffset(double offset);

    // In degrees Celsius.
    BackResult GetTemperature(std::int16_t& temperature);
    BackResult GetSensorTemperatures(double& first, double& second);
    std::int16_t GetLastTemperature() const { return m_lastTemperature; }
    // How the back is held, in degrees.
    double GetOrientation();
    std::uint8_t GetAdapter();
    BackResult GetBackClock(CDateTime& time);
    BackResult SetBackClock(const CDateTime& time);

    // The production record may be null.
    BackResult WriteBackEeprom(std::uint8_t hardwareType, std::uint8_t ccdType, bool reset,
                               const ProductionRecord* production);
    BackResult WriteEepromCalibration(const BackStatistics& statistics, const PiezoTable& piezo,
                                      std::uint32_t imageId);

private:
    // What the back has to be told about the body before the next shot.
    enum class BodySync { kUpToDate, kSendSettings, kReread };
    enum class BodyChange { kNone, kRead, kLimitsChanged };
    // Apertures and shutter times are ten times their APEX values. A limit of 0 is not known.
    struct BodyLimits {
        std::uint16_t lowerAperture = 0;
        std::uint16_t upperAperture = 0;
        std::uint8_t apertureControl = 0;
        std::uint16_t lowerShutter = 0;
        std::uint16_t upperShutter = 0;
        std::uint8_t shutterControl = 0;
        bool operator==(const BodyLimits&) const = default;
    };
    struct Body {
        BodySync sync = BodySync::kUpToDate;
        BodyChange change = BodyChange::kNone;
        std::int32_t code = kBodyNone;
        bool newForDisplay = false;
        std::uint16_t aperture = 0;
        std::uint16_t shutter = 0;
        std::optional<BodyLimits> limits{};
        std::uint8_t battery = 0;
        // As an old back reports them.
        BodySettings oldSettings{.highestAperture = 34, .fastestShutter = 46};
    };
    struct DigitalBody {
        std::int32_t version = 11;
        double factor = 1.0;
        std::array<std::int32_t, 5> timings{-1, -1, -1, -1, -1};
        // Timings were given that the next shot uses.
        bool pending = false;
    };
    struct Command {
        Cdb cdb{};
        std::span<std::uint8_t> data;
        bool async = false;
    };
    // Tells whether an interval has passed since the last poll; the first poll is always due.
    class PollTimer {
    public:
        bool IsDue(std::uint32_t interval) const;
        void Note(std::uint32_t holdOff = 0);
        void Clear() { m_last.reset(); }

    private:
        std::optional<std::uint32_t> m_last;
        std::uint32_t m_holdOff = 0;
    };

    bool Is(BackType type) const { return m_nBackType == type; }
    bool IsOld() const { return Is(BackType::kOld) || Is(BackType::kOldBoot); }
    bool HasBankPages() const { return Is(BackType::kBank) || Is(BackType::kBankBoot); }
    bool CanSendVendorCommands() const { return m_pInterface && !IsOld(); }
    bool HasFirmware(std::uint32_t lowest, std::uint32_t highest = UINT32_MAX) const;
    std::uint16_t GetInfoWord(std::size_t offset) const;

    // That the edition back still holds one, before another back is asked.
    void NoteLeftPicture();
    void SetBackType(BackType type);
    BackResult InitializeOldBack(std::uint32_t minimumFirmware);
    BackResult InitializePageBack();
    BackResult ReadOldIdentification();
    BackResult ReadBankIdentification();
    void ReadDiskSize();
    void ReadMemorySizes();
    BackResult ReadEditionIdentification();
    BackResult ReadDeviceIdPage();
    struct Identity {
        std::uint32_t hardware;
        std::uint32_t serial;
    };
    BackResult ReadOldIdentity(std::int32_t command, Identity& identity);
    std::optional<Identity> ReadIdentity(bool ofSensorUnit);
    BackResult ReadOldInfo();
    BackResult ReadOldInfoBlock(std::array<bool, 2>& filesPresent);
    BackResult ReadOldFileRecords(const std::array<bool, 2>& filesPresent);
    BackResult ReadCurves(std::uint32_t position);
    BackResult ReadBankInfo();
    BackResult ReadEditionInfo();
    BackResult AcknowledgeRestart();

    BackResult Send(const Cdb& cdb, std::span<std::uint8_t> data, bool async);
    BackResult SendVendorCommand(const Cdb& cdb, std::span<std::uint8_t> data = {});
    BackResult SendOldCdb(const Cdb& cdb, std::span<std::uint8_t> data, bool async, bool resend);
    BackResult SendOldBytes(std::int32_t command, std::initializer_list<std::uint8_t> bytes);
    // False without a transport.
    bool AwaitTransport();
    bool IsCommandRunning();
    // Its data is never touched again.
    void AbandonCommand(BackResult result);
    BackResult Evaluate(const Cdb& cdb, ScsiStatus status);
    BackResult NoteStatus(ScsiStatus status);
    bool WasRejected() const;

    void UpdateProgress();
    void Idle();
    // False when the time ran out first.
    bool WaitFor(std::uint32_t timeOut, const std::function<bool()>& isDone);
    BackResult FinishCommand(BackResult started, std::uint32_t timeOut,
                             const std::function<bool()>& hasEnded);
    BackResult ReadBusyStatus(bool& busy);
    BackResult PollOldStatus(std::uint32_t minimumInterval);
    bool IsOldBackIdle();
    BackResult GetOldStatus(std::uint32_t minimumInterval, BackStatusReport& report);
    BackResult GetShortOldStatus(BackStatusReport& report);
    void DecodeOldStatus(BackStatusReport& report) const;
    void ReportBankStatus(BackStatusReport& report) const;
    void ReportEditionStatus(BackStatusReport& report);
    void NoteBankEvents(std::uint16_t bits);
    void NoteEditionEvents(std::uint16_t bits);
    BackResult FreeHeldSlots();

    BackResult ReadOldImageData(std::span<std::uint8_t> buffer, const ImageChunk& chunk,
                                std::uint32_t& length);
    BackResult ReadLiveData(std::span<std::uint8_t> buffer, const ImageChunk& chunk, std::uint32_t& length);
    BackResult ReadBankData(std::span<std::uint8_t> buffer, ImageChunk chunk, std::uint32_t& length);
    BackResult ReadEditionData(std::span<std::uint8_t> buffer, const ImageChunk& chunk,
                               std::uint32_t& length);
    BackResult ReadCounted(std::uint8_t kind, std::span<std::uint8_t> buffer, bool async,
                           std::uint32_t& length);
    bool IsImageHeld();
    std::optional<CModePageMemory> ReadMemoryPage();
    void SelectSlot(std::int32_t slot, std::uint32_t id, bool held);
    void CheckSelectedSlot();
    bool DiscardSlot(std::int32_t slot, std::uint32_t id);
    std::uint32_t FindUnansweredShot();
    BackResult SendFileCommand(std::int32_t command, std::uint32_t length, BackFile file);

    BackResult WriteOldShotSettings(BackShot kind);
    BackResult WriteBankShotSettings(BackShot kind, const ShotRequest& request);
    BackResult WriteEditionShotSettings(BackShot kind);
    void SetShotTimes(CModePageCapture& page) const;
    BackResult WriteIdleCapturePage();
    BackResult WriteSequenceType(std::uint8_t type);
    std::int32_t GetShotPercent() const;
    bool PollOldShot(BackResult& result, std::int32_t& percent);
    bool PollPageShot(BackResult& result, std::int32_t& percent);
    BackResult ReadBankShotResult();
    BackResult ReadEditionShotResult();

    BackResult ReadOldBody();
    BackResult ReadBankBody();
    BackResult SetOldBody(std::int32_t body);
    BackResult SetBankBody(std::int32_t body, bool keep);
    BackResult SetEditionBody(std::int32_t body);
    std::int32_t ForceBodyForAdapter(std::int32_t body);
    bool AdapterAllowsBody();
    BackResult AskBodyForLimits(CModePageCameraBody& page);
    BackResult ChangeBodyOnPage(CModePageCameraBody& page);
    void TakeBodyLimits(const CModePageCameraBody& page, bool noteChange);
    void SetApertureOnPage(CModePageCameraBody& page) const;
    BackResult SendBodySettings(CModePageCameraBody& page);
    BackResult SendApertureAlone();
    bool IsBodyControlOn() const;
    void GreetDigitalBody();
    BackResult SendOldBodyText(const BodyText& text, std::string& reply);
    BackResult SendBankBodyText(const BodyText& text, std::string& reply);
    BackResult ReadBodyReply(std::size_t maxLength, std::string& reply);
    BackResult SendTimingsAsText(std::span<const float, 5> values, bool onlyIfChanged);
    void DrainOldBody();
    bool HasAuxPort() const { return Is(BackType::kOld) && (HasFirmware(5018, 5026) || HasFirmware(6091)); }

    BackResult WriteDisplayPage();
    // As last read or written; see CPreferences::GetIsoOfDisplay.
    std::optional<std::uint32_t> GetKnownIsoOfDisplay() const;
    void NoteIsoOfDisplay(std::uint32_t iso);
    void TakeIsoOfDisplay(std::uint32_t iso);
    void TakeDisplaySettings(const CModePageDisplaySetup& page);
    BackResult SetupOldLiveVideo(CLiveVideoParams& params);
    BackResult SetupBankLiveVideo(CLiveVideoParams& params);
    std::optional<CModePageStatus> ReadFullStatus();

    CCamera* m_camera;
    CHWInterface* m_pInterface = nullptr;
    bool m_connected = false;
    bool m_missedIdentification = false;
    BackType m_nBackType = BackType::kOld;
    BackIdentification m_Ident;
    BackInfo m_Info;
    Body m_Body;
    DigitalBody m_digitalBody;
    bool m_remoteMode = false;
    std::int16_t m_lastTemperature = 28;

    CCommandTrace m_trace;
    ScsiStatus m_lastStatus = ScsiStatus::Good;
    PollTimer m_commandPacing;
    Command m_asyncCommand;
    // One that met a busy back, for IsBusy to send again.
    std::optional<Command> m_pending;
    bool m_asyncRunning = false;
    BackResult m_asyncResult = BackResult::kOK;

    CProgress* m_progress = nullptr;
    std::uint32_t m_progressStart = 0;
    std::uint32_t m_progressDuration = 0;

    PollTimer m_statusPoll;
    PollTimer m_busyPoll;
    bool m_hadMediumError = false;
    std::uint32_t m_remoteShotCount = 0;
    bool m_hasReplacedShot = false;
    std::array<std::uint8_t, 6> m_oldStatus{};
    std::uint8_t m_bankState = 0;
    std::uint8_t m_backState = 0;
    bool m_wasReady = false;
    BackEvents m_events;
    // It announces a picture once. This is the serial number of one that was left with it.
    std::optional<std::uint32_t> m_editionWithPicture;

    TransferState m_nTransferState = TransferState::kNone;
    std::uint32_t m_imageByteCount = 0;
    std::uint32_t m_bytesTransferred = 0;
    // The first is the image to download; the others follow it in a series.
    std::array<std::uint32_t, 17> m_imageIds{};
    std::int32_t m_selectedSlot = -1;
    std::int32_t m_lastImageCount = 0;
    // Told since the last TakeImageCount().
    bool m_isImageCountNew = false;
    std::optional<std::uint32_t> m_fetchedImage;
    // An old back doesn't count what it has handed over.
    bool m_hasGivenOldImage = false;
    bool m_isFetchedImageThere = false;
    // Of the host's own shots and of fetched pictures. What is left of these only takes up a bank back's
    // slots.
    std::vector<std::uint32_t> m_unwantedIds;
    bool m_imageHeld = false;
    bool m_liveVideoArmed = false;
    std::vector<CalibrationKey> m_calibrationKeys;
    // Shared only so that this header and the destructor need not know the class.
    std::shared_ptr<CY58_ImageDirectory> m_directory;
    std::uint32_t m_backOfDirectory = 0;
    std::array<std::uint8_t, 32> m_writtenHeader{};

    std::uint32_t m_releaseDelay = 80;
    std::uint32_t m_exposureTime = 125;
    std::uint32_t m_flashRechargeTime = 3000;
    std::uint32_t m_extraShotTime = 0;
    std::optional<std::uint32_t> m_shotStart;
    std::uint32_t m_shotEnd = 0;
    EditionImageInfo m_editionImage;
    // In degrees, from the last status.
    std::int32_t m_editionOrientation = 0;
};
