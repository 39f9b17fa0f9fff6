#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "engine/foundation/geometry/xpoint.h"
#include "engine/foundation/geometry/xrect.h"
#include "engine/rawprocessing/corrections/ccd_correction.h"
#include "engine/rawprocessing/corrections/column_correction.h"
#include "engine/rawprocessing/defect_map.h"
#include "engine/rawprocessing/moments.h"
#include "engine/rawprocessing/multishot/shot_offsets.h"
#include "engine/rawprocessing/previews/raw_preview.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/rgb_image.h"

class CBitMap32Buffer;
class CLabConverter;
class CMultiShotImage;
class CProgress;
class CProgressRange;
class CRawColorCorrection;
class CStream;
class CTaskQueues;
struct CCalibrationSummary;
struct RawImageBuffer;

// What the data of a shot are.
enum class RawShotKind : std::int32_t {
    kImage = 0,
    kRegionPreview = 1,
    // These two are received into the dark plane and judged when the shot is finished.
    kLooseDarkTest = 2,
    kStrictDarkTest = 3,
    kDarkPair = 4,
    kCCDCalibration = 5,
    kServiceAccumulation = 9987,
};

enum class RawPlane : std::int32_t {
    kRaw = 0,
    kMultiShot = 3,
    kDark = 4,
    kGain = 5,
    kDefectMap = 6,
};

// Bits of a capture's flag word that concern its development.
enum ProcessingFlag : std::uint16_t {
    // Set for bodies with shutter control. Earlier versions smooth only their series of 16.
    kProcessingSmoothMicroSteps = 0x1000,
    kProcessingNoCrosstalkEstimate = 0x2000,
};

// What the header of a black reference file says about its dark plane.
struct BlackShotRecord {
    std::uint16_t readNoise = 0;
    std::int16_t darkMean = 0;
    std::uint16_t darkNoise = 0;
    std::vector<ColumnRamp> ramps;
};

// Where the image lies in a dark frame of the whole sensor, as the frame's capture record tells.
struct DarkFrameLayout {
    std::int32_t stride = 0;
    std::int32_t firstColumn = 0;
    std::int32_t firstRow = 0;
    std::int32_t lastRow = 0;
    // Its thousands digit tells the model.
    std::int32_t serial = 0;
};

// The colour correction for a sensor kind (1 to 7), set up from the camera preferences.
std::unique_ptr<CRawColorCorrection> CreateColorCorrection(std::int32_t sensorKind, double colorTemperature);

// Corrects the rows of a camera back's sensor while they arrive, keeps the back's calibration, and develops
// the finished capture. The camera owns it and its three planes; one thread uses it at a time.
//
// For each capture: BeginCapture; for each shot StartShot, AnalyzeImage, ProcessReceivedData as often as
// data have come into the raw plane, FinishShot; at last ProcessFullSize.
class CRawProcessor {
public:
    // Each plane lies in a block of PlaneBlockSize bytes, which is not owned.
    CRawProcessor(std::int32_t width, std::int32_t height, void* rawBlock, void* darkBlock, void* gainBlock);
    ~CRawProcessor();
    CRawProcessor(const CRawProcessor&) = delete;
    CRawProcessor& operator=(const CRawProcessor&) = delete;
    static std::size_t PlaneBlockSize(std::int32_t width, std::int32_t height);

    // The sensor.
    void SetupSensorKind12(bool shiftedMargins);
    void SetMarginsOfSensorKind12(bool shiftedMargins);
    void SetupSensorKind3();
    void SetupSensorKind46(std::int32_t sensorKind);
    void SetupSensorKind7(std::int32_t sensorKind = 7);
    // Takes the margins of a stored capture. False, and no change, for another size or without an active
    // area.
    bool SetFrame(const RawFrame& frame);
    const RawFrame& GetFrame() const { return m_frame; }
    std::int32_t GetWidth() const { return m_frame.width; }
    std::int32_t GetHeight() const { return m_frame.height; }
    CXRect GetActiveRect() const;
    // A shot count of 0 means that of the current capture.
    std::int32_t OutputWidth(bool rotated, std::int32_t shotCount = 0) const;
    std::int32_t OutputHeight(bool rotated, std::int32_t shotCount = 0) const;
    // Rounds to quarter turns.
    void SetRotation(double degrees);
    std::int16_t GetRotation() const { return m_Rotation; }
    // From a point of the rotated output, in fractions of its size or in pixels, to the frame.
    CXPoint ToRawPosition(double x, double y) const;
    CXPoint ToRawPosition(const CXPoint& point) const;

    // Planes and maps. The dark plane's values are signed.
    std::span<std::uint16_t> GetRawPlane() { return m_RawPlane; }
    std::span<const std::uint16_t> GetRawPlane() const { return m_RawPlane; }
    std::span<std::uint16_t> GetDarkPlane() { return m_DarkPlane; }
    std::span<std::uint16_t> GetGainPlane() { return m_GainPlane; }
    // Null for a row or a plane that does not exist.
    std::uint16_t* GetPlaneRow(RawPlane plane, std::int32_t row);
    CDefectMap& GetDefectMap() { return m_DefectMap; }
    const CDefectMap& GetDefectMap() const { return m_DefectMap; }
    // The clipped pixels of the rotated output. Null before a sensor is set up.
    CBitMap32Buffer* GetClipMap() const { return m_ClipMap.get(); }
    // One cell for 2 x 2 samples; null unless PlaceShot found movement.
    const CBitMap32Buffer* GetMotionMap() const { return m_MotionMap.get(); }
    // Marks the output pixel that a sample of the current shot goes to, unless the sample is a defect.
    void MarkClipped(std::int32_t row, std::int32_t column);
    // The RGB buffer in which series are assembled; not owned.
    void SetOutputBuffer(std::span<std::uint16_t> buffer);

    // Colours.
    void SetupColorCorrection(std::int32_t sensorKind);
    CRawColorCorrection* GetColorCorrection() const { return m_ColorCorrection.get(); }
    // Used from the next set-up or capture on.
    void SetColorTemperature(std::int16_t kelvin) { m_ColorTemperature = kelvin; }
    std::int16_t GetColorTemperature() const { return m_ColorTemperature; }
    // The exposure scale, applied while rows arrive.
    void SetGains(const ChannelGains& gains) { m_Gains = gains; }
    const ChannelGains& GetGains() const { return m_Gains; }
    // The white balance, applied to previews and to the full-size image.
    void SetPreviewGains(const ChannelGains& gains) { m_PreviewGains = gains; }
    const ChannelGains& GetPreviewGains() const { return m_PreviewGains; }
    // The gains that make the 6 x 6 samples at a point of the output grey; the lowest is 1.
    ChannelGains MeasureNeutralGains(double x, double y) const;
    double MapTone(double value) const;

    // Receiving.
    void BeginCapture(std::int32_t shotCount, std::int32_t sensorKind, const PreviewRequest* preview,
                      double rotation);
    // onData is called whenever ProcessReceivedData sees new bytes.
    void StartShot(std::int32_t index, RawShotKind kind, std::function<void()> onData = {});
    // Prepares a series, or merges the previous shot: call it until it returns true, before new data come.
    bool AnalyzeImage();
    void ProcessReceivedData(std::size_t bytesReceived, bool final = false);
    // False for a shot that is too dark to be used, or a dark frame that saw light.
    bool FinishShot();
    // Until the next BeginCapture, gets the number of samples received (0 from AnalyzeImage) and the
    // processor does nothing itself.
    void SetExternalSink(std::function<void(std::size_t)> sink) { m_ExternalSink = std::move(sink); }
    // The charge-transfer and gain corrections alone, for the active rows of a range.
    void ApplyRowCorrections(std::int32_t firstRow, std::int32_t endRow);

    // The state of a capture, also for storing it and putting it back.
    void SetShotCount(std::int32_t count) { m_ShotCount = count; }
    std::int32_t GetShotCount() const { return m_ShotCount; }
    // Clamped to 0 ... 15.
    void SetShotIndex(std::int32_t index);
    std::int32_t GetShotIndex() const { return m_ShotIndex; }
    void SetShotKind(RawShotKind kind) { m_ShotKind = kind; }
    // The channel means of a finished shot; null for an index outside 0 ... 15.
    const ChannelLevels* GetShotSums(std::int32_t shot) const;
    void SetShotSums(std::int32_t shot, const ChannelLevels& means);
    // The back's number for the image that the planes hold.
    void SetImageId(std::int32_t id) { m_imageId = id; }
    std::int32_t GetImageId() const { return m_imageId; }

    // Series of 4 and 16 shots. A table of another length is ignored.
    void SetShotOffsets(MultiShotKind kind, std::span<const ShotOffset> offsets);
    // Empty unless they were set.
    std::span<const ShotOffset> GetShotOffsets(MultiShotKind kind) const;
    // Places the next 512 rows, or all, without a CMultiShotImage. True when the shot is placed.
    bool PlaceShot(std::int32_t shot, bool allRows);
    void ExtractShot(std::int32_t shot);
    void RepairMultiShotDefects();
    bool CheckShotBrightness(std::int32_t shot) const;
    // False when too much has moved between the shots.
    bool CheckMotionAmount() const;
    std::uint32_t GetMovedPixels() const { return m_MovedPixels; }
    void SetMovedPixels(std::uint32_t count) { m_MovedPixels = count; }
    void ApplyGains(const ChannelGains& gains, bool markClipped);

    // Previews.
    void SetPreviewSampling(const PreviewRequest& request);
    const PreviewRequest& GetPreviewRequest() const { return m_Preview.request; }
    // Both rotated.
    PreviewSize GetSampledSize() const;
    PreviewSize GetRegionSize(std::int32_t step) const;
    // The preview of GetSampledSize; empty when no rows were made.
    std::span<const std::uint16_t> GetPreviewPixels() const;
    void ProducePreviewLines(std::int32_t rowsAvailable);
    void ProduceRegionPreviewLines(std::int32_t rowsAvailable);
    void ProduceSampledPreviewLines(std::int32_t rowsAvailable);
    // Makes the preview anew from the raw plane and copies it to a destination of GetRegionSize(step), if
    // there is one. The progress moves on by up to 700.
    void MakePreviewFromRaw(std::int32_t step, bool ignoreSink, std::span<std::uint16_t> destination,
                            CProgressRange* progress);
    // Decodes a back's own preview for the sink, brighter by `shift` stops. False when there is no sink or
    // the bytes are fewer than the header says.
    bool ProcessHardwarePreview(std::span<const std::uint8_t> bytes, const HardwarePreviewHeader& header,
                                std::int32_t shift, bool crop);

    // Calibration files; every stream may be null. For backs of types 3 and 5: true when both were loaded.
    bool LoadCalibrations(CStream* gainMap, CStream* darkReference, std::int32_t serial, CProgress* progress);
    // For the older backs. Both streams stand at their 32-byte headers; the list's header has its length.
    void LoadCalibration(CStream* gainMap, CStream* defectList);
    // The same for the defects alone; the gain map stays.
    void LoadDefectList(CStream* defectList);
    void SetCCDCalibration(const CCDCalibrationBlock* block, bool fixedSections);
    // The version of the loaded gain map: 0 without a file, -1 for one that was missing or rejected.
    std::int16_t GetGainMapVersion() const { return m_GainMapVersion; }
    // -1 without a calibration.
    std::int16_t GetCalibrationKind() const { return m_CalibrationKind; }
    // Null before LoadCalibrations.
    const CCalibrationSummary* GetCalibrationHeader() const { return m_CalibrationHeader.get(); }
    CCCDCorrection& GetCCDCorrection() { return m_CCDCorrection; }

    // Bad columns.
    CColumnCorrection& GetColumnCorrection() { return m_ColumnCorrection; }
    void CorrectColumns(const DarkFrameLayout& layout, std::span<const std::uint16_t> darkFrame);
    bool ReadColumnCorrection(CStream* stream);
    // Replaces what the stream holds. Throws when it cannot be written.
    void WriteColumnCorrection(CStream& stream) const;

    // Calibrating from dark and flat frames.
    void DarkStatistics(bool byColumns);
    bool CheckDarkStripe(bool loose) const;
    // kScaledBlackShot takes the one frame in the raw plane; any other mode averages the dark pairs.
    void FinishDarkSeries(DarkCorrection mode, CProgressRange* progress);
    // Whether the raw plane has an evenly lit, neutral and well exposed surface that fills the frame.
    bool ShowsWhiteSurface() const;
    // Adds the shading of the flat shot in the raw plane to the gain map. False on cancel.
    bool ComputeShadingMap(CProgress* progress);
    // Takes the slow colour drift out of the gain map; the window is in cells of 2 x 2 samples.
    void NormalizeGainMapColor(std::int32_t window);
    void DetectBrightColumns();
    // Returns the number of new defects.
    std::int32_t MarkDarkOutliers(DarkCorrection mode);
    // The stream stands at a dark plane in host byte order; without one the present plane is used.
    void InstallBlackShot(CStream* stream, const BlackShotRecord* record, CProgressRange* progress);
    std::int32_t MeasureCCDDarkStatistics() { return m_CCDCorrection.MeasureDarkStatistics(); }
    void DefectMapFromGainMap();
    // The luminances between which colour fades out of the noise; false when it shall not.
    bool NoiseLevels(std::int32_t& low, std::int32_t& high) const;
    void SetDarkStatistics(std::int16_t mean, std::uint16_t noise);
    std::int16_t GetDarkMean() const { return m_DarkMean; }
    std::uint16_t GetDarkNoise() const { return m_DarkNoise; }

    // Developing. The output has room for the whole frame in RGB, or holds the assembled series; it gets the
    // rotated active area. False on cancel.
    static std::size_t ScratchSize(std::int32_t frameWidth);
    bool ProcessFullSize(std::span<std::uint8_t> scratch, std::span<std::uint16_t> output,
                         CTaskQueues& progress, bool fast, std::uint16_t captureFlags, bool renderMultiShot);
    void MakeHalfSize(std::span<std::uint16_t> output, std::span<const std::uint16_t> input,
                      CTaskQueues* progress) const;
    // Develops the data rectangle of a stored capture into packed rows, rotated. False on cancel; throws when
    // the rectangles do not fit the buffers.
    static bool ProcessRawBuffer(RawImageBuffer& buffer, std::span<std::uint16_t> destination,
                                 CTaskQueues* progress);

private:
    void SetMargins(std::int32_t left, std::int32_t right, std::int32_t top, std::int32_t bottom);
    void UseMarginsAsReferences();
    void ResetForSensor(std::int32_t sensorKind);
    void ApplyCapturePreferences(std::int32_t sensorKind);
    bool IsSideways() const { return m_Rotation == 90 || m_Rotation == 270; }
    CXPoint UndoRotation(double x, double y) const;
    std::uint16_t* RawRow(std::int32_t row) const { return m_RawPlane.data() + m_frame.RowStart(row); }
    std::uint16_t* DarkRow(std::int32_t row) const { return m_DarkPlane.data() + m_frame.RowStart(row); }
    std::uint16_t* GainRow(std::int32_t row) const { return m_GainPlane.data() + m_frame.RowStart(row); }
    // Empty when the output buffer is too small for the capture.
    RgbImage GetOutputImage() const;
    CCCDCorrection::ClipReport GetClipReport();

    bool IsImageShot() const {
        return m_ShotKind == RawShotKind::kImage || m_ShotKind == RawShotKind::kRegionPreview;
    }
    void BeginSeries();
    bool MergeShot(std::int32_t shot, bool allRows);
    void ReceiveBands(std::int32_t rowsReceived, bool flush);
    bool EstimateDarkSignal(DarkCorrection mode, std::int32_t rowsReceived);
    void ProcessRows(DarkCorrection mode, std::int32_t endRow);
    void ProcessRegionRows(DarkCorrection mode, std::int32_t firstRow, std::int32_t endRow);
    void ReturnLostCharge(std::int32_t row);
    bool ConvertsWithBlackShot(DarkCorrection mode) const;
    void CorrectRows(DarkCorrection mode, std::int32_t firstRow, std::int32_t endRow);
    ParityMeans ConvertRow(DarkCorrection mode, std::int32_t row);
    ParityMeans ConvertRowWithBlackShot(std::int32_t row);
    void FinishRows(DarkCorrection mode, std::int32_t endRow);
    void CopyRow(std::int32_t from, std::int32_t to);
    void FillSideMargins(std::int32_t row);
    bool FinishImageShot();
    bool IsShotBrightEnough() const;

    void MatchShotBrightness(std::int32_t shot);
    std::span<const ShotOffset> GetPlacementOffsets() const;
    void StampShotIndex(std::int32_t shot);
    void PlaceRow(const RgbImage& target, std::int32_t shot, std::int32_t row);
    void CountMovement(std::int32_t row, std::int32_t column, std::int32_t earlier, std::int32_t later);

    void AllocatePreview(bool withColumnTables);
    bool IsBlockClipped(const CXRect& block) const;
    void SamplePreviewRow(std::int32_t y, bool corrected, std::span<std::uint16_t> line) const;
    void ProducePreviewRows(std::int32_t rowsAvailable, bool corrected);

    bool LoadGainRecord(CStream* stream);
    bool LoadDarkRecord(CStream* stream, CProgress* progress);
    void ResetGainMap(std::int16_t version);
    void ReadDefectList(CStream* stream, std::int32_t columnShift);
    void AccumulateServiceRow(std::int32_t row);
    void ReceiveDarkPairRow(std::int32_t row);
    void AccumulateDarkPair();
    void TakeSingleDarkFrame(CProgressRange* progress);

    bool RenderMultiShot(CTaskQueues& progress);
    // True when the colours are converted too.
    bool ProcessSingleShot(std::span<std::uint8_t> scratch, CTaskQueues& progress, bool fast,
                           std::uint16_t captureFlags, bool renderMultiShot);
    void CutOutActiveArea();
    void FilterMultiShot(CTaskQueues& progress);
    void FilterMultiShot16(CTaskQueues& progress);

    RawFrame m_frame;
    std::int16_t m_Rotation = 0;
    std::span<std::uint16_t> m_RawPlane;
    std::span<std::uint16_t> m_DarkPlane;
    std::span<std::uint16_t> m_GainPlane;
    std::span<std::uint16_t> m_RGBBuffer;
    CDefectMap m_DefectMap;
    std::unique_ptr<CBitMap32Buffer> m_ClipMap;
    std::unique_ptr<CBitMap32Buffer> m_MotionMap;

    std::int32_t m_ShotCount = 1;
    std::int32_t m_ShotIndex = 0;
    RawShotKind m_ShotKind = RawShotKind::kImage;
    std::int32_t m_imageId = 0;
    // Of the current shot: the rows that are corrected, and those whose defects are repaired too.
    std::int32_t m_rowsDone = 0;
    std::int32_t m_rowsFinished = 0;
    std::function<void()> m_Progress;
    std::function<void(std::size_t)> m_ExternalSink;
    CRawPreviewRecord m_Preview;

    std::vector<ShotOffset> m_ShotOffsets4;
    std::vector<ShotOffset> m_ShotOffsets16;
    std::unique_ptr<CMultiShotImage> m_MultiShot;
    std::int32_t m_NextPlaceRow = 0;
    // Sums of the rows' channel means while a shot arrives; its channel means once it is finished.
    std::array<ChannelLevels, 16> m_ShotSums{};
    std::uint32_t m_MovedPixels = 0;
    // Both in percent.
    std::int32_t m_MotionThreshold = 25;
    std::int32_t m_ShotTolerance = 15;

    std::unique_ptr<CRawColorCorrection> m_ColorCorrection;
    std::unique_ptr<CLabConverter> m_LumaChroma;
    ChannelGains m_Gains{1.0, 1.0, 1.0};
    ChannelGains m_PreviewGains{1.0, 1.0, 1.0};
    std::int16_t m_ColorTemperature = 5700;

    std::int16_t m_GainMapVersion = -1;
    bool m_gainMapNormalized = false;
    std::int16_t m_CalibrationKind = -1;
    std::unique_ptr<CCalibrationSummary> m_CalibrationHeader;
    CCCDCorrection m_CCDCorrection;
    CColumnCorrection m_ColumnCorrection;

    std::int16_t m_DarkMean = 0;
    std::uint16_t m_DarkNoise = 0;
    // Of the differences in the pair that is arriving.
    Moments m_darkPair;
    // The weighted differences of the dark pairs so far, one for each active sample.
    std::vector<std::int32_t> m_darkPairSums;
};
