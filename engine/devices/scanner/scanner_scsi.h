// A Rolvenfax film scanner, driven over SCSI or FireWire. The image data owns the one object; the device
// manager lends it the transport of the selected device. One thread uses it at a time, and every call blocks
// until the scanner has done it, the user has cancelled, or a time limit has run out.
//
// Its functions are spread over the subfolders by subject: protocol, scan, calibration, optics and holders.
// Positions are motor steps, lengths centimetres, resolutions pixels per inch. A progress may be null.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "engine/devices/pages/scanner_pages.h"
#include "engine/devices/scanner/calibration/shading.h"
#include "engine/devices/scanner/calibration/stored_calibration.h"
#include "engine/devices/scanner/calibration/white_tables.h"
#include "engine/devices/scanner/protocol/scan_window.h"
#include "engine/devices/scanner/protocol/scanner_inquiry.h"
#include "engine/devices/scanner/protocol/scanner_link.h"
#include "engine/devices/scanner/scan/scan_line_chain.h"
#include "engine/devices/scanner/scan/sensor_window.h"
#include "engine/devices/scanner/scanner_files.h"
#include "engine/devices/scanner/scanner_types.h"
#include "engine/imagemodel/frames/frame_scanner.h"
#include "engine/pipeline/source/read_buffer.h"
#include "engine/pipeline/source/scan_line_analyzer.h"
#include "engine/pipeline/source/scanner.h"

class CColorManager;
class CFilmDetector;
class CStatVStribes;

class CScannerSCSI : public CScanner,
                     public CFrameScanner,
                     public CLineFocusMeter,
                     private CScanDataSource,
                     private CLineSupply {
public:
    // Becomes the frame manager's scanner.
    CScannerSCSI();
    ~CScannerSCSI() override;

    // --- The device (scanner_scsi.cpp) ---

    // For the device search: whether the device is a scanner to list. Leaves this object as it is.
    bool IdentifyDevice(CHWInterface& transport, const InquiryData& inquiry, std::string& serial,
                        std::string& modelName) const;
    // Model bits; 0 accepts all.
    void SetAcceptedModels(std::int32_t mask) { m_acceptedModels = mask; }
    // Identifies the scanner, updates its firmware and loads its calibration. Null detaches.
    void AttachTransport(CHWInterface* transport);
    CHWInterface* GetTransport() const { return m_link.GetTransport(); }
    const CFileSpec& GetFolder() const { return m_folder; }
    void SetFolder(const CFileSpec& folder) { m_folder = folder; }

    bool Identify();
    // Identifies a connected scanner again, and goes offline when it does not answer.
    void Reidentify();
    // Reidentify, then attach again if need be. True when the scanner is there.
    [[nodiscard]] bool EnsureConnected();
    // Why the scanner isn't there: kNotConnected, kBusy, or kCancelled when the user didn't want to wait for
    // it.
    ScanStatus GetConnectionFailure() const { return m_link.GetLossReason(); }
    bool IsConnected() const { return m_connected; }
    void SetOffline() { m_connected = false; }
    // The model whose frames and resolutions are offered until a scanner has answered.
    void AssumeModel(std::int32_t model);

    std::int32_t GetDeviceName(std::string& name) override;
    const std::string& GetSerialText() const { return m_serialText; }
    // While set, attaching stops early when the same scanner has come back.
    void SetKeepScanner(bool on) { m_keepScanner = on; }
    // False once after another scanner has taken this one's place.
    bool CheckSerialNumber();
    std::string GetFirmwareVersionText() const {
        return m_calibration.GetIdentity().GetText(CScannerIdentity::kSerialText);
    }
    std::int32_t GetFirmwareVersion() const { return m_firmwareVersion; }
    bool IsFirmwareFileNewer();
    bool UsesExtendedWindow() const;
    bool HasOption(ScannerOption option) const;

    // The colour manager is not owned. SetDeviceProfile returns the result of its SelectDevice.
    void SetColorManager(CColorManager* colorManager) { m_colorManager = colorManager; }
    std::int32_t SetDeviceProfile(const std::string& deviceProfileName, bool force);
    // 0 is this scanner's model. Empty for an unknown one.
    std::string GetProfileFamilyName(std::int32_t model = 0) const;

    std::int32_t GetModel() const override { return m_model; }
    std::int32_t GetModelBit() const override { return GetModelMask(); }
    std::int32_t GetModelOpticsClass() const override { return GetScannerModel(m_model).opticsClass; }
    bool HasAlternateOptics() const override { return GetVariantFlag(); }
    std::int32_t GetProtocolClass() const override { return GetScannerModel(m_model).protocolClass; }
    std::int32_t GetOpticsClass() const override { return GetSensor().kind; }
    // An InsertedHolder, as last read.
    InsertedHolder GetHolderType() const override;
    FrameCategory GetHolderCategory() const override { return m_holderConfiguration; }
    InsertedHolder GetStatusHolderByte() const override {
        return static_cast<InsertedHolder>(m_pageStatus.GetHolderType());
    }

    // --- Resolutions and takes (scan/scanner_scsi_geometry.cpp) ---

    float GetMaxHeight() override;
    float GetMaxWidth(bool highResolution = false, const CImageDescription* description = nullptr) override;
    std::int32_t GetTopOffset() override;
    bool IsMirrored() const override { return m_kind == ScannerKind::kFixedResolution; }
    float GetScanResolution() override;
    float ChooseScanResolution() override;
    float GetScanScale() override;
    std::int32_t GetTakeCount(FrameId frameId, std::int32_t variant) override;
    float GetTakeResolution(std::int32_t index, const CImageDescription* description = nullptr) override;
    std::int32_t GetTakeFactor(bool largest, const CImageDescription* description = nullptr) override;
    bool CanReachScale(std::int32_t resolution) override;

    float GetFrameWidth(FrameId frameId, std::int32_t variant) const;
    // The frame may have changed since the crop was chosen. What lies outside is not scanned, and the rest
    // must not be stretched in its place.
    bool IsCropInFrame(const CImageDescription& description) const;
    // The width that the sensor covers at a resolution, and its limits for a frame category.
    float GetScanWidthAt(float resolution) const;
    float GetHolderResolution(FrameCategory category) const;
    float GetHolderResolutionLow(FrameCategory category) const;
    // The coarsest take, counted from 1, that may be used at an optical resolution.
    std::int32_t GetTakeIndex(float resolution) const;
    // At true resolution the lens zooms so that the lines need no resizing.
    bool IsHighResolutionMode(const CImageDescription* description = nullptr) const;
    float GetFrameOpticalResolution(const CImageDescription* description = nullptr);
    // In seconds.
    std::int32_t EstimateScanDuration(const CImageDescription* description, std::int64_t outputBytes);

    // --- A scan (scan/scanner_scsi_scan.cpp, scan/scanner_scsi_lines.cpp) ---

    // A device error shows its message and gives kCancelled. After kNoAutoFocus the lines can still be read.
    // The caller calls EndScan after any result.
    StartedScan StartScan(const ScanRequest& request) override;
    ScanStatus ReadLine(std::uint16_t* line, std::int32_t& sampleCount) override;
    void EndScan() override;
    std::int32_t GetBufferFreePercent() override;
    bool IsLineReady() override;
    void ApplyOutputTable(std::uint16_t* line, std::int32_t pixelCount) override;
    float GetNoiseLevel() override;

    // The next scan uses this focus correction in place of its autofocus.
    void SetPresetFocus(std::int32_t focus) { m_presetFocus = focus; }
    // The next scan focuses at this fraction of its length.
    void SetFocusLine(float fraction) { m_focusLine = fraction; }
    // The last scan's focus correction, -1 when none was found.
    std::int32_t GetFocusResult() const { return m_focusResult; }
    std::int32_t GetAutofocusRange() const;
    // While set, a scan leaves the feeder where it is and keeps the measured drum offset.
    bool GetNoFeederMoves() const { return m_noFeederMoves; }
    void SetNoFeederMoves(bool on) { m_noFeederMoves = on; }
    bool GetFixFaultyPixels() const { return m_fixFaultyPixels; }
    void SetFixFaultyPixels(bool on) { m_fixFaultyPixels = on; }
    // Prints are evened out with the white tables, on most scanners in any case.
    void SetUseStoredWhite(bool on) { m_useStoredWhite = on; }
    bool NeedsStoredWhite() const { return m_calibration.HasPrintOption(); }
    // While on, the film detector sees the lines of each scan. The lengths are those of a strip's frames and
    // gaps.
    void SetDetectFilm(bool on) { m_detectFilm = on; }
    void SetStripLengths(float frameLength, float gapLength);
    // Null before its first use.
    const CFilmDetector* GetFilmDetector() const { return m_filmDetector.get(); }

    // --- Single commands (protocol/scanner_scsi_commands.cpp). Most do nothing on the older protocols. ---

    // False when the scanner was lost on the way, which the user is told.
    bool SetScannerMode(ScannerMode mode, std::uint8_t options = 0, bool moveDrum = true);
    void MoveHome() override;
    // Ends a calibration or scan, and parks.
    void StopAndPark();
    // Whatever needs the light switches it on again, and waits until it is steady.
    void SwitchLight(bool on);
    // False too when the scanner hasn't said that it has switched it on.
    bool IsLightOn() const { return !m_darkLamp; }
    // Whether its last change is over.
    bool IsLightSteady() const { return m_lampTimer.IsExpired(); }
    // Null when the scanner doesn't say.
    [[nodiscard]] std::optional<std::int32_t> ReadParameter(ScannerMotor motor, std::uint8_t flag = 0);
    bool WriteParameter(std::int32_t value, MotorOperation operation, ScannerMotor motor,
                        std::uint8_t flag = 0);
    [[nodiscard]] std::optional<std::int32_t> ReadPositionCounter();
    std::int32_t ReadIntegrationTime(bool readAgain) override;
    // The memory test. False when it failed, and null without a result; the errors were shown.
    std::optional<bool> SendSelfTest();
    // Only in service mode.
    void ResetLogCounters();
    bool SendDebugValues(std::int32_t a, std::int32_t b, std::int32_t c, std::uint8_t channelMask);
    [[nodiscard]] std::optional<ScannerTiming> ReadTimingSettings();
    // Changes what is given.
    void WriteTimingSettings(const ScannerTimingChange& change);
    // For the service windows. Null or false after a failure, which was shown.
    template <class Page>
    [[nodiscard]] std::optional<Page> ReadPage() {
        const Operation operation(m_link);
        std::optional<Page> page;
        if (HasModePages()) page = m_link.ReadPage<Page>();
        return m_link.ReportTransportErrors() ? std::nullopt : page;
    }
    bool WritePage(CModePage& page, PageSet set);
    bool ReportTransportErrors() { return m_link.ReportTransportErrors(); }

    // --- The stored calibration (calibration/scanner_scsi_records.cpp) ---

    // Always into the scanner's working memory. False when it did not arrive.
    bool StoreCalibration(CalibrationParts permanent = {});
    [[nodiscard]] const FaultyPixelTable* ReadFaultyPixelTable(bool stored);
    // Null when the scanner doesn't say.
    std::optional<FaultyPixelOrigin> CheckFaultyPixelTable();
    // False when the file is no such log, or the scanner does not take it.
    bool ImportFaultyPixelLog(const CFileSpec& file);
    CFileSpec GetWhiteCalibrationPath(WhiteSet set) const;
    void OpenWhiteCalibrationFile(WhiteSet set);
    const COpticsTable& GetOpticsTable() const { return m_calibration.GetOptics(); }
    // The scanner learns of it with StoreCalibration.
    void SetOpticsTable(const COpticsTable& optics);

    // --- Service calibrations (calibration/scanner_scsi_runs.cpp) ---

    ScanStatus CalibrateCCD(CProgress* progress);
    ScanStatus CalibrateWhiteAllFormats(CProgress* progress);
    ScanStatus CalibrateWhiteOneFormat(FrameId format, std::int32_t take, CProgress* progress);
    // For the TQ, before a strip: calibrates on a clear piece of it.
    ScanStatus RunPreScanCalibration(CImageDescription& description, CProgress* progress);
    // Whether the light path is clear at a position of the drum; -1 is its white calibration position.
    bool CheckWhiteLevels(std::int32_t position);
    // An exposure that brings the brightest sample near full scale; 0 when none was found.
    std::int32_t TestIntegrationTime(std::int32_t startPosition);

    // --- Optics (optics/scanner_scsi_optics.cpp, optics/scanner_scsi_focus.cpp) ---

    // A series of CalibrateOptics starts with this and ends with StopAndPark.
    void BeginOpticsCalibration();
    // With fixed windows the newer scanners step from focus to focus, as the older ones always do.
    ScanStatus CalibrateOptics(CProgress* progress, FrameCategory category, std::int32_t key,
                               bool transmission, bool fixedWindows = false);
    void FillDefaultTables(FrameCategory category);
    ScanStatus EvaluateFocus(float resolution, FrameCategory category, FocusEvaluation& results,
                             CProgress* progress);
    // Index 0 to 3 of the standard keys.
    ScanStatus EvaluateFocusAtKey(std::int32_t index, FrameCategory category, std::int32_t& resolution,
                                  FocusEvaluation& results, CProgress* progress);
    Result MeasureLineFocus(const std::uint16_t* line, std::int32_t segmentStart, std::int32_t segmentLength,
                            const LevelRange& range) override;

    // --- Holders and frames (holders/scanner_scsi_frames.cpp, holders/scanner_scsi_frame_search.cpp) ---

    // The code is -1 when none was read.
    ScanStatus ReadHolderCode(std::int32_t& code, bool moveFeeder, CProgress* progress);
    // The code that was read last; 0 before the first one.
    std::int32_t GetHolderCode() const { return m_holderCode; }
    // Gives the frame of the inserted holder, or kFrameNoCodeRead, kFrameNotRecognised or kFrameEmptyPlace.
    ScanStatus DetectFrame(FrameId& frameId, bool findVariant, CProgress* progress);
    // Whether there is film at a position of the holder, and its FilmType or -1.
    bool FindFramePosition(FrameId frameId, std::int32_t variant, std::int32_t& filmType);
    // After a cancel the list holds what was found so far. The description stays as it is.
    ScanStatus FindFramesOnHolder(std::vector<FoundFrame>& frames, const FrameSearch& search,
                                  CProgress* progress);
    std::vector<FoundFrame> ListFramesWithoutScan(const FrameSearch& search) const;
    // For the TQ: advances the strip to the next frame. The list stays empty at the strip's end.
    ScanStatus FindFramesOnStrip(std::vector<FoundFrame>& frames, FrameId frameId, CProgress* progress);
    // Measures the apertures of the inserted holder, in a progress window of its own.
    // The last record is no aperture, but the dark rest of the holder.
    ScanStatus CalibrateHolderFocus(std::vector<HolderAperture>& apertures);

    // --- Feeders (holders/scanner_scsi_feeder.cpp) ---

    std::int32_t GetHolderSlotCount() const;
    // Position 0 puts the slide back; -1 resets the feeder.
    FeederResult MoveFeederToPosition(std::int32_t position);
    FeederResult MoveFeederToCurrentSlot();
    // After a scan, unless the user has just been told that the feeder is stuck.
    void PutSlideBack();
    // Found by the last move, which has told the user.
    bool IsSlideStuck() const { return m_isSlideStuck; }
    bool MoveFeederToSlot(std::int32_t slot, std::uint8_t extra = 0);
    [[nodiscard]] std::optional<std::int32_t> ReadFeederPosition() {
        return ReadParameter(ScannerMotor::kFeeder, 1);
    }
    bool CheckSlidePosition();
    void MoveStrip(float centimetres);
    void CountStripEvent(bool isReturn);
    // Index 0 to 4.
    void SendFeederCommand(std::int32_t index);
    void SendFeederMountCommand();

    // --- Positions of the mechanics (holders/scanner_scsi_positions.cpp) ---

    std::int32_t GetHomePosition(bool flatbed);
    // -1 when something is in the light path, 0 when the mark was not found.
    std::int32_t FindHomePosition(bool flatbed);
    // Where the holder really lies; scans start from there.
    void MeasureDrumOffset();
    std::int32_t GetDrumOffset() const { return m_drumOffset; }
    ScanStatus PrepareMonitor(FrameId frameId, bool keepFrame, bool keepPosition);
    // After PrepareMonitor: the sensor's raw line, valid until the next command. Empty after a failure.
    std::span<const std::uint16_t> ReadMonitorLine();
    // Also switches the scanner off.
    ScanStatus ParkRailForCleaning();

protected:
    // --- What the platform's class fills in ---

    virtual bool IsReady(CalibrationAccess access) const { return true; }
    virtual bool IsKeyDown(ScannerKey key) const { return false; }
    virtual void ConvertRawLine(std::span<std::uint16_t> samples) {}
    virtual void ShowScannerError(ScanStatus error) {}
    virtual void OnScanHook() {}
    virtual std::uint8_t GetReadDataType() const { return 81; }
    virtual bool IsStatusCondition(ScannerCondition condition, bool refresh) { return false; }

    bool HasModePages() const { return GetProtocolClass() == kModePageProtocol; }
    const CScannerInquiry& GetInquiry() const { return m_inquiry; }
    CScannerLink& GetLink() { return m_link; }

private:
    // Steps with state of their own, each in the file of its subject.
    class DescriptionOverride;
    class OpticsRun;
    class FrameSweep;
    class ApertureSearch;

    using Operation = CScannerLink::Operation;
    using Samples = std::span<std::uint16_t>;

    static constexpr std::uint8_t kSixteenBitSamples = 1;
    static constexpr std::int32_t kNoFocusFound = -1;
    static constexpr std::int32_t kNarrowestDetectedLine = 16;
    // The pre-scans need no more light than this exposure gives, and are quicker with it.
    static constexpr std::int32_t kLongestPreScanExposure = 9000;

    // The light as it was last measured, and under which conditions.
    struct LightFigures {
        std::array<std::int32_t, 3> centreMeans{};
        // The lit part of the raw line; 0 when unknown.
        std::int32_t leftEdge = 0;
        std::int32_t rightEdge = 0;
        std::array<float, 3> gains{kUnityWhiteGain, kUnityWhiteGain, kUnityWhiteGain};
        std::int32_t darkMean = 0;
        std::int32_t integrationTime = 0;
        std::int32_t model = 0;
        std::int32_t take = 1;
        float opticResolution = 0;
    };
    // In centimetres along the holder.
    struct Stretch {
        double top = 0;
        double bottom = 0;
    };
    // Whether there is light enough for take 4 is tested below the first resolution, and known to be false
    // below the second.
    struct LightTestLimits {
        float testedLimit = 2400;
        float takeReductionThreshold = 0;
    };
    enum class DarkResult { kGood = 0, kTooLow = 1, kTooHigh = 2 };
    enum class ScanCommand : std::uint8_t { kScan = 1, kFocusSweep = 4, kAutofocus = 6, kFlatbedScan = 8 };

    // scanner_scsi.cpp
    bool IsModel(std::initializer_list<ScannerModelCode> models) const;
    void SetModelDefaults(std::int32_t model, std::int32_t sensorKind);
    void ReadFirmwareRevision();
    void TakeFirmwareVersion();
    bool CheckFirmware();
    bool IsUpdateForced() const { return IsKeyDown(ScannerKey::kAlt) && IsKeyDown(ScannerKey::kCtrl); }
    void ShowProgressTitle(std::int32_t text);
    CScannerLog OpenDebugFile(std::string_view name) const;
    ScanStatus GetStopStatus() const { return m_link.IsStopped() ? ScanStatus::kCancelled : ScanStatus::kOK; }
    // Shows the queued errors; kCancelled after any, and after a stop.
    ScanStatus ReportStop();

    // scan/scanner_scsi_geometry.cpp
    const SensorLayout& GetSensor() const { return m_window.GetSensor(); }
    std::int32_t GetTake(std::int32_t takeIndex) const {
        return GetTakeTableFactor(GetSensor().kind, takeIndex - 1);
    }
    float GetFullResolution(FrameId frameId, std::int32_t variant) const;
    float GetHighResolution(FrameId frameId, std::int32_t take) const;
    float GetZoomedResolution(const CImageDescription& description, std::int32_t take) const;
    float GetExactScale();
    std::int32_t FindTakeIndex(std::int32_t takeCount, const CImageDescription& description);
    std::int32_t GetCentreAtTake(std::int32_t take) const {
        return GetOpticsTable().GetSensorCentre() / take;
    }
    std::int32_t GetFrameCropOffset();
    // The frame lies on the flatbed, whether it is a print or film.
    bool IsReflectiveHolder() const;
    void SetFrame(FrameId frameId, std::int32_t variant, bool keep = false);
    void SetStartPosition(bool nominal);
    void SetOptics(float resolution);
    void ApplyDescreen();

    // scan/scanner_scsi_scan.cpp
    ScanStatus SetUpScan(const ScanRequest& request);
    // Of the lines that are read, and the number of those that are delivered.
    ScannedSizes GetImageSizes() const;
    std::uint32_t GetOutputLineCount() const;
    ScanStatus PrepareScan(const ScanRequest& request);
    bool IsHolderStateRefused() const;
    bool CheckHolderAgainstFrame(FrameId frameId, bool checkSlideHolder);
    std::int32_t ChooseTake(const CScanSpec* spec);
    bool PassesLightTest();
    bool WaitForFlatbed();
    void ComputeOutputSize(const CScanSpec* spec);
    void ComputeWindow(std::int32_t border);
    void ResetScanCounters();
    ScanWindow GetScanArea(std::int32_t integration) const;
    void ProgramScanWindow(std::int32_t integration = 0);
    ScanStatus StartLines();
    bool Focus();
    void StopScan();

    // scan/scanner_scsi_lines.cpp
    std::int16_t ReadScanData(std::uint16_t* buffer, std::int32_t sampleCount, std::uint8_t dataType,
                              std::int32_t lineCount) override;
    std::int32_t GetMaxTransferSize() const override;
    bool ReadsSeveralLines() const override { return HasModePages(); }
    std::uint32_t GetReadAddress(std::uint8_t dataType, std::int32_t lineCount) const;
    // Valid until the next call. Zeros after a failure.
    Samples ReadRawLine(std::int32_t pixels);
    // The line of SendLineWindow, with the masked pixels where the scanner sends them.
    Samples ReadFullLine(std::int32_t take);
    // Gives each of so many raw lines to the function; false when stopped before the end.
    bool ReadRawLines(std::int32_t count, const std::function<void(std::int32_t, Samples)>& take);
    void DarkMonitor(Samples line);
    void CorrectDark(Samples line);
    void DumpRawPixels(Samples line);
    bool FillRing();
    void StartLineChain();
    bool SupplyLine(std::uint16_t* line) override;
    bool IsExhausted() const override { return m_lastLineRead; }
    void ComposeLine(Samples line);
    bool ReadNextRawLine();
    void RefreshBufferCounters();
    void BeginFilmDetection();
    // Reads and composes the programmed window as it is. kOK when all lines came.
    ScanStatus ReadAllLines(const std::function<void(std::int32_t, Samples)>& take);

    // protocol/scanner_scsi_commands.cpp
    // The window with the scanner's current positions and optics.
    ScanWindow MakeWindow(ScanWindow area) const;
    void SetWindow(const ScanWindow& window);
    // Both wait for the scanner.
    void SendWindow(const ScanWindow& area);
    void SendLineWindow(std::int32_t take, std::int32_t integration = 0);
    void SendEmptyWindow();
    std::uint16_t GetWindowModeBits() const { return UsesExtendedWindow() ? kWindowExtended : 0; }
    void SendScanCommand(ScanCommand command, std::uint8_t flags);
    std::uint8_t GetScanFlags() const { return m_scanFlag ? 0 : 8; }
    void StopScanMotion();
    void MoveMotor(std::int32_t value, MotorOperation operation, ScannerMotor motor, std::uint8_t flag = 0);
    void MovePositionMotor(std::int32_t position);
    // For moves from there. Aborts the operation when the scanner doesn't say.
    std::int32_t RequirePosition();
    void WriteExposureRegisters(std::int32_t percent);
    void RequireLight();
    void CheckLightWarmUp(bool noWindowReset = false);
    void ReadTestLines();

    // calibration/scanner_scsi_records.cpp
    void LoadCalibration();
    bool IsGlassWhiteInUse();
    WhiteSet ChooseWhiteSet(FrameId frameId);
    bool LoadWhiteTables(WhiteSet set);
    bool LoadWhiteTableFile(WhiteSet set);
    bool ReadWhiteTableFromScanner(WhiteSet set, std::size_t table);
    bool SaveWhiteTables(WhiteSet set);
    bool WriteWhiteTableFile(WhiteSet set);
    Samples GetWhiteTableSection();
    std::optional<std::size_t> FindLampTable(FrameId frameId) const;
    std::int32_t GetWhiteWindowIntegration(FrameId frameId) const;

    // calibration/scanner_scsi_calibrate.cpp
    bool IsCalibrationValid();
    bool TakesWhiteEveryScan() const;
    ScanStatus Calibrate();
    ScanStatus CalibrateWindow(const CSensorWindow& scanWindow);
    bool FocusDuringCalibration(const CSensorWindow& scanWindow);
    void SetWhiteExposure();
    ScanStatus PrepareStoredWhite();
    void RunWhitePass();
    void RunDarkPass();
    void MeasureDarkAndWhite();
    void RestartDriftMonitor();
    std::int32_t WithAdaptiveLight(std::int32_t time) const;
    DarkResult MeasureDarkLines();
    DarkResult MeasureDarkWithAdaptiveLight();
    std::pair<std::int32_t, std::int32_t> GetLitSpan();
    void AdjustDarkLevels();
    ShadingConditions GetShadingConditions() const;
    void RecordLightConditions(std::int32_t take, std::int32_t integrationTime);
    std::int32_t LimitIntegrationTime();
    std::int32_t GetDarkLineCount() const;
    std::int32_t GetWhiteLineCount() const;

    // calibration/scanner_scsi_light.cpp
    std::span<float> ClearWhite();
    void MeasureWhite();
    float GetWhiteTarget() const;
    std::span<float> GetRawGains() { return m_shading.GetWhiteGains().first(m_window.GetRawSamples()); }
    bool SumWhiteLines(std::span<float> white, std::int32_t smoothing);
    bool KeepBrightestLevels(std::int32_t lineCount, std::span<float> white);
    std::int32_t GetWhiteCord() const;
    bool CheckWhiteSmoothness();
    void TakeGainsFromTable();
    ScanStatus WhiteOnFly();
    void FindLitEdges();
    void ForgetMeasurements();
    void MeasureLight();
    bool SelectCalibrationFrame();
    void CalibrateForFrameScan();

    void AdjustLightLevel(std::int32_t take);

    // calibration/scanner_scsi_runs.cpp
    ScanStatus BeginCalibrationScan(std::int32_t take, std::int32_t top, std::int32_t lines);
    ScanStatus RunCalibrationScan(std::int32_t integration, CStatVStribes& stripes);
    ScanStatus CalibrateWhiteFormat(FrameId format, std::int32_t take, bool onTheFly);
    ScanStatus MeasureWhiteSheet(FrameId format, bool onTheFly);
    ScanStatus CalibrateWhiteAllTakes(FrameId format, std::int32_t warmUpRuns);
    ScanStatus FinishWhiteCalibration(ScanStatus status, WhiteSet set);
    void MeasureReflectiveLamp(FrameId format);
    ScanStatus FinishCalibrationScan(ScanStatus status);

    // optics/scanner_scsi_focus.cpp
    // Focuses on the window; false when stopped.
    bool Autofocus();
    MotorPositions GetSharpPositions() const;
    std::vector<Stretch> ListSeenPictures(const Stretch& window) const;
    std::vector<double> ListFocusPlaces() const;
    ScanWindow MakeAutofocusWindow(std::int32_t range, double place);
    // The sharpness of each line, and of its part away from the ends.
    struct FocusSweep {
        std::vector<std::int32_t> whole;
        std::vector<std::int32_t> inside;
        std::optional<std::int32_t> FindPeak() const;
    };
    FocusSweep SweepFocus(const ScanWindow& window);
    void PlaceFocusEvaluation(float resolution, FrameCategory category);
    void CalibrateForFocusEvaluation();

    // holders/scanner_scsi_frames.cpp
    void SendFrameIdWindow(std::int32_t take);
    std::int32_t DecodeHolderLine(std::int32_t take);
    ScanStatus ChooseVariant(FrameId& frameId);

    // holders/scanner_scsi_frame_search.cpp
    void PlacePreScan();
    void SweepHolder(std::vector<FoundFrame>& frames, const FrameSearch& search);
    void FocusFrame(FoundFrame& frame, const FrameSearch& search);
    ScanStatus FinishFrameSearch();

    // holders/scanner_scsi_apertures.cpp
    FrameId GetApertureSearchFrame() const;
    ScanStatus MeasureApertures(std::vector<HolderAperture>& apertures);

    // holders/scanner_scsi_feeder.cpp
    FeederResult ChangeSlide(std::int32_t position);
    FeederResult OfferStuckSlide();
    bool ReturnSlide();
    std::int32_t JudgeSlideLine(Samples line) const;

    // holders/scanner_scsi_positions.cpp
    std::int32_t FindDrumEdge();
    std::int32_t SearchHomeMark(bool flatbed);
    bool HoldsFilmHolder();

    // --- The device ---

    CScannerLink m_link;
    CFileSpec m_folder;
    CColorManager* m_colorManager = nullptr;
    CScannerInquiry m_inquiry;
    bool m_connected = false;
    bool m_keepScanner = false;
    std::int32_t m_acceptedModels = 0;
    std::string m_serialText = "NotOK";
    std::int32_t m_firmwareVersion = 12;
    // The dark lines that come before a window's other lines.
    std::int32_t m_lineDelay = 60;
    // The category of the frames that the TQ's holder takes.
    FrameCategory m_holderConfiguration = kNoCategory;
    CModePageMainboard m_pageMainboard;
    CModePageDrum m_pageDrum;
    CModePageScannerStatus m_pageStatus;
    ScannerTiming m_timing;

    // --- The stored calibration ---

    CStoredCalibration m_calibration{m_link, kScannerBirchII, 1};
    CWhiteTables m_whiteTables{kScannerBirchII, 1};
    bool m_replacementReported = false;

    // --- The light and the calibration of the last scan ---

    CShading m_shading;
    std::vector<float> m_whiteReference;
    LightFigures m_light;
    LightTestLimits m_lightTest;
    float m_darkNoise = 0;
    // The exposure that the calibration chose for this scan; 0 leaves it to the scanner.
    std::int32_t m_scanIntegration = 0;
    bool m_whiteBad = false;
    CTickTimer m_warmUpTimer;
    // By its number in the command that has switched it off.
    std::optional<std::uint8_t> m_darkLamp;
    CTickTimer m_lampTimer;
    std::int32_t m_lampCycles = 0;
    // The lamp's brightness on the older protocols.
    std::uint8_t m_flashSetting = 0;

    // --- Switches ---

    std::optional<std::int32_t> m_presetFocus;
    float m_focusLine = 0;
    bool m_noFeederMoves = false;
    bool m_fixFaultyPixels = false;
    bool m_useStoredWhite = false;
    bool m_detectFilm = false;
    float m_stripFrameLength = 0;
    float m_stripGapLength = 0;
    std::int32_t m_holderCode = 0;
    // StartScan only calibrates.
    bool m_calibrationMode = false;
    // Clear during a series of optics calibrations.
    bool m_scanFlag = true;
    bool m_calibrationPrepared = false;
    // Where keys 3 and 7 saw the middle of the target.
    std::int32_t m_centreA = 0;
    std::int32_t m_centreB = 0;

    // --- The frame and the mechanics ---

    // The frame is a print, which is shaded with the white tables.
    bool m_isReflective = false;
    // The frame's.
    FrameCategory m_formatKind = kCategoryFilm;
    float m_opticResolution = 0;
    MotorPositions m_positions;
    std::int32_t m_startPosition = 0;
    std::int32_t m_focusResult = 0;
    std::int32_t m_drumOffset = 0;
    std::int32_t m_feederSlot = -2;
    // By the last move of the feeder.
    bool m_isSlideStuck = false;
    bool m_hasToldOfJam = false;

    CSensorWindow m_window{GetSensorLayout(kScannerBirchII, 1)};
    // How much longer the motor's steps are than it is told.
    double m_resolutionFactor = 1.0;

    // --- The running scan ---

    std::optional<Operation> m_scanOperation;
    bool m_scanActive = false;
    bool m_scanArmed = false;
    LineArea m_output;
    float m_scale = 1.0f;
    bool m_unscaledOutput = false;
    bool m_linesResized = false;
    // Raw lines, until those of all three colour rows have come.
    std::vector<std::vector<std::uint16_t>> m_lineRing;
    // The next line arrives here while the others are composed.
    std::vector<std::uint16_t> m_rawLine;
    std::vector<std::uint16_t> m_singleLine;
    bool m_readStarted = false;
    bool m_lastLineRead = false;
    std::int32_t m_linesRead = 0;
    std::uint32_t m_linesDelivered = 0;
    bool m_isComplete = false;
    // Since the scan began it has been switched off and on, or another one has its place.
    bool m_hasRestarted = false;
    CResizedLines m_lineResizer;
    CScanLineChain m_chain;
    std::unique_ptr<CFilmDetector> m_filmDetector;
    std::vector<std::uint16_t> m_outputTable;
    CScannerLog m_darkLevelLog;
    CScannerLog m_rawLineLog;
};
