#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "engine/backstorage/correction/black_level.h"
#include "engine/backstorage/correction/crosstalk.h"
#include "engine/backstorage/correction/defect_repair.h"
#include "engine/backstorage/correction/line_splitter.h"
#include "engine/backstorage/records/image_capture_data.h"
#include "engine/rawprocessing/previews/bayer_bins.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/rgb_image.h"

class CBitMap32Buffer;
class CColumnCorrection;
class CFileSpec;
class CRawProcessor;
class CY58Calibration;
struct CCalibrationSummary;

// Turns the readout of a bank back, while it arrives in chunks, into a corrected Bayer image of 4090 columns.
// How the readout was cut into chunks changes nothing in the image. Tables, maps and buffers are not owned.
//
// For each image: the calibration, Configure, saturation map and preview, then ProcessChunk until IsComplete.
class CY58RawCorrector {
public:
    static constexpr std::int32_t kImageWidth = 4090;

    // What the rows above the picture told about bad columns.
    enum class ColumnStatus { kFine = 0, kNewColumns = 1, kTooMany = 2, kMarkedAsDefects = 3, kTooNoisy = 4 };

    // The short sensor's picture has 3070 rows of the 4090 that its tables have. The old mode is the
    // correction of the first backs, which runs when the image is complete.
    CY58RawCorrector(bool shortSensor, bool oldMode) : m_isShortSensor(shortSensor), m_isOldMode(oldMode) {}
    CY58RawCorrector(const CY58RawCorrector&) = delete;
    CY58RawCorrector& operator=(const CY58RawCorrector&) = delete;

    // --- Calibration. Each part may be null or empty; a table that is too small counts as missing. ---

    void SetCalibration(CY58Calibration* calibration);
    void SetCalibration(CRawProcessor& processor);
    void SetGainMap(std::span<std::uint16_t> gainMap) { m_gainMap = gainMap; }
    void SetDarkTable(std::span<const std::uint16_t> darkTable) { m_darkTable = darkTable; }
    // Takes the place of black level and dark table wherever it is not 0.
    void SetBlackShot(std::span<const std::uint16_t> blackShot) { m_blackShot = blackShot; }
    void SetColumnCorrection(CColumnCorrection* columns) { m_columns = columns; }
    void SetDiffusionParameters(const CCalibrationSummary& parameters);
    // Marks the pixels around the start of each bad column as defects.
    void FlagColumnDefects();

    // --- The image ---

    // Gives the record the size and crop of the corrected image, which goes into its raw buffer. False for a
    // readout that cannot hold such an image.
    bool Configure(CY58_ImageCaptureData& record);
    // The same for a stored image, whose ISO speed is taken too; AttachImageBuffer must follow.
    bool ConfigureForImage(CY58_ImageData& record);
    void AttachImageBuffer(std::span<std::uint16_t> buffer) { m_record.rawBuffer = buffer; }
    void SetIntegrationTime(std::int32_t milliseconds);
    void SetIsoSpeed(double iso);
    void SetMultiShot(bool isMultiShot) { m_isMultiShot = isMultiShot; }
    // Without corrections the rows are only put in their places.
    void SetCorrectionsEnabled(bool enabled) { m_wantsCorrections = enabled; }
    // Sizes and clears the map for the rotated active area.
    void SetSaturationMap(CBitMap32Buffer* map);
    // In place of a map: gets the row and the column of every saturated sample of the active area.
    void SetSaturationSink(std::function<void(std::int32_t, std::int32_t)> sink) {
        m_onSaturated = std::move(sink);
    }
    // The output gets the rotated active area as RGB. An odd bin size, or too small an output, switches the
    // preview off.
    void SetBinnedPreview(std::int32_t binSize, const ChannelGains& gains, std::span<std::uint16_t> output);
    // The same image starts anew.
    void Reset();

    // Takes samples in the back's byte order. Returns how many rows are final.
    std::int32_t ProcessChunk(std::span<const std::uint16_t> values);
    bool IsComplete() const { return m_state.rowsFinished > 0 && m_state.rowsFinished == m_record.height; }
    ChannelLevels GetChannelMeans() const;
    ColumnStatus GetColumnStatus() const { return m_columnStatus; }

    // --- To see whether the scene is still (raw_corrector_frames.cpp) ---

    // In place of ProcessChunk: puts the middle third of the rows, uncorrected, at the start of the raw
    // buffer. True when it is complete.
    bool PlaceMiddleBand(std::span<const std::uint16_t> values);
    // True when the two differ in little but their brightness.
    bool CompareMiddleBand(std::span<const std::uint16_t> earlier,
                           std::span<const std::uint16_t> later) const;

    // Marks the pixels of a dark frame that are far above its noise as defects, and flattens the frame.
    static void DetectHotPixels(std::span<std::uint16_t> darkFrame, std::span<std::uint16_t> gainMap,
                                std::int32_t width);
    // For diagnosis: the black shot, or else the dark table around mid-grey.
    void SaveDarkTable(const CFileSpec& file) const;

private:
    // Where the image lies in the readout.
    struct Readout {
        std::int32_t lineLength = 0;
        std::int32_t rows = 0;
        std::int32_t leadingRows = 0;
        // Between the masked rows and the active area.
        std::int32_t gapRows = 0;
        std::int32_t leadingValues = 0;
        // Between the active area and the masked columns.
        std::int32_t gapValues = 0;
    };
    struct Switches {
        bool blackLevel = false;
        bool darkTable = false;
        bool gains = false;
        bool chargeTransfer = false;
    };
    // All that Reset clears.
    struct State {
        CLineSplitter lines;
        CorrectionPlanes planes;
        Switches switches;
        std::int32_t rowsReceived = 0;
        std::int32_t rowsCorrected = 0;
        std::int32_t rowsFinished = 0;
        // The first rows of the readout, in which bad columns are looked for.
        std::vector<std::uint16_t> firstRows;
        std::vector<std::uint16_t> columnOffsets;
        std::vector<std::int32_t> offsetColumns;
        CBlackLevel black;
        // What follows the correction of single pixels, in order; each takes a row.
        std::vector<std::function<void(std::int32_t)>> stages;
        CBayerBins bins;
        std::array<double, 3> channelSums{};
        std::array<std::int64_t, 3> channelCounts{};
    };

    bool ConfigureReadout(BackShotValues& record);
    CorrectionPlanes MakePlanes() const;
    // The image row of a readout line; negative for a line that is dropped.
    std::int32_t GetImageRow(std::int32_t line) const;
    void CopySamples(std::span<const std::uint16_t> source, std::uint16_t* target) const;
    void PlaceRow(std::span<const std::uint16_t> line, std::uint16_t* row) const;
    void ReceiveLine(std::span<const std::uint16_t> line, std::int32_t index);
    void KeepForColumnAnalysis(std::span<const std::uint16_t> line, std::int32_t index);
    void AnalyzeColumns();
    void RecordColumnOffsets(std::span<const std::uint16_t> levels);
    void MarkListedColumns(std::span<const std::uint16_t> levels);

    // raw_corrector_rows.cpp
    void ProcessRows();
    void BeginStages();
    void AddNoiseStages();
    void AddColumnStages();
    void MeasureBlack();
    std::int32_t FindDriftRow() const;
    void CorrectRow(std::int32_t y);
    void ReportSaturated(std::int32_t y) const;
    void RunStages(std::int32_t newestRow);
    void PaintBadColumns(std::int32_t y) const;
    void AddToStatistics(std::int32_t y);
    void AddToPreview(std::int32_t y);

    // raw_corrector_old_mode.cpp
    void PlaceOldModeRow(std::span<const std::uint16_t> line, std::uint16_t* row) const;
    void FinishOldMode();

    bool m_isShortSensor;
    bool m_isOldMode;
    bool m_isMultiShot = false;
    bool m_wantsCorrections = true;
    CY58_ImageCaptureData m_record;
    Readout m_readout;
    std::int32_t m_integrationTime = 0;
    std::int32_t m_gainShift = 0;

    std::span<std::uint16_t> m_gainMap;
    std::span<const std::uint16_t> m_darkTable;
    std::span<const std::uint16_t> m_blackShot;
    CColumnCorrection* m_columns = nullptr;
    ColumnStatus m_columnStatus = ColumnStatus::kFine;
    std::uint16_t m_columnThreshold = 0;
    std::int32_t m_darkTableTime = 0;
    // The fraction of its charge that a pixel loses with each row that it is moved, in units of 2^-24.
    std::int32_t m_chargeLoss = 90;
    Diffusion m_diffusion;

    std::function<void(std::int32_t, std::int32_t)> m_onSaturated;
    // As the sensor sees it; empty without a preview.
    RgbImage m_preview;
    std::int32_t m_binSize = 6;
    ChannelGains m_previewGains{1, 1, 1};

    State m_state;
};
