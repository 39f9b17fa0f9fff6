// Turns the frames of a camera back's live picture, raw samples of a colour filter array, into small
// pictures, and measures on them. The camera owns one; it keeps the exposure and the gains from frame to
// frame.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/pipeline/live_video/live_video_params.h"

// Writes the pixels of the view that shows the picture.
class CLiveVideoPixelWriter {
public:
    virtual ~CLiveVideoPixelWriter() = default;
    // Returns the place after the pixel.
    virtual std::uint8_t* PutPixel(std::uint8_t* destination, std::uint8_t first, std::uint8_t second,
                                   std::uint8_t third) const = 0;
};

class CLiveVideoCorrection {
public:
    using Gains = std::array<float, 3>;

    explicit CLiveVideoCorrection(const CLiveVideoPixelWriter& pixelWriter);

    // --- Settings ---

    // The phase tells which colour the first sample has: bit 1 is set when it is in an odd row of the sensor,
    // bit 0 when in an odd column.
    void SetGeometry(bool color, std::int32_t width, std::int32_t height, std::int32_t kind,
                     std::int32_t smearDivisor, std::int32_t phase);
    void BuildToneTable(std::int32_t low, std::int32_t high);
    // Returns whether the exposure changed.
    bool SetExposure(double exposure);
    double GetExposure() const { return m_exposure * (1 << m_halvings); }
    void SetExposureRange(double minimum, double maximum, std::int32_t maximumHalvings);
    void SetOffsetRange(double minimum, double maximum);
    void SetOffset(double offset);
    struct Window {
        std::int32_t top = 0;
        std::int32_t left = 0;
        std::int32_t bottom = 0;
        std::int32_t right = 0;
    };
    // Where automatic levels and the exposure measure.
    void SetMeteringWindow(const Window& window) { m_metering = window; }
    // One value for each column of the sensor; a column below 4096 is bad.
    void BuildBadColumnMap(std::int32_t count, const std::uint16_t* values);
    // Samples of kind 3 come most significant byte first, unless this is set.
    void SetNativeOrder(bool native) { m_nativeOrder = native; }
    std::int32_t GetWidth() const { return m_width; }
    std::int32_t GetHeight() const { return m_height; }
    // First channel, green and third channel, in 1/256.
    const std::array<std::int32_t, 3>& GetGains() const { return m_gains; }
    const std::vector<std::uint8_t>& GetToneTable() const { return m_tones; }

    // --- Frames ---

    // Converts an 8-bit frame. Returns whether the automatic exposure changed.
    bool ProcessFrame8(std::uint8_t* destination, std::int32_t stride, const std::uint8_t* frame,
                       bool detailView, bool automaticExposure);
    // Converts a frame of kind 3, whose samples are brought into the machine's byte order first.
    void RenderFrame16(std::uint8_t* destination, std::int32_t stride, std::uint16_t* frame,
                       std::int32_t factor);

    // --- Measurements ---

    // Makes a point of the last 8-bit frame neutral, as it is shown: without smear and dark levels. For kind
    // 3 it remembers the point, and the next frame measures it when SetWhiteBalanceTarget has told where to
    // put the gains.
    void MeasureWhiteBalance(std::int32_t column, std::int32_t row);
    void SetWhiteBalanceTarget(Gains* target) { m_whiteBalanceTarget = target; }
    // How sharp the picture is around a point, or around the middle for a negative column or row. 0 where
    // nothing can be measured.
    double MeasureFocus(std::int32_t column, std::int32_t row, const std::uint8_t* frame) const;
    double MeasureFocus16(const std::uint16_t* frame, std::int32_t column, std::int32_t row) const;

private:
    friend void SetupLiveVideoCorrection(const CLiveVideoParams& params, CLiveVideoCorrection& correction);

    struct Pixel {
        std::int32_t first;
        std::int32_t green;
        std::int32_t third;
    };

    std::int32_t GetActiveRows() const { return m_height - m_margins.top - m_margins.bottom; }
    std::int32_t GetActiveColumns() const { return m_width - m_margins.left - m_margins.right; }
    // Where an output row begins and how far its pixels are apart.
    std::uint8_t* GetRowAddress(std::ptrdiff_t& step, std::uint8_t* base, std::int32_t row,
                                std::int32_t stride) const;
    bool IsBadColumn(std::int32_t column) const;

    // --- 8-bit frames ---

    enum class Site { kFirst, kThird, kGreenInFirstRow, kGreenInThirdRow };
    Site GetSite(std::int32_t row, std::int32_t column) const;
    struct Levels {
        std::int32_t smallest = 255;
        std::int32_t windowMaximum = 0;
    };
    void FindDarkLevels(const std::uint8_t* frame);
    void PrepareRow(const std::uint8_t* input, std::uint8_t* output);
    Levels PrepareFrame(const std::uint8_t* frame);
    bool AdjustExposure(std::int32_t windowMaximum);
    void RenderBayer8(std::uint8_t* destination, std::int32_t stride) const;
    Pixel Demosaic8(std::int32_t row, std::int32_t column) const;
    Pixel CombineChannels(const Pixel& pixel) const;

    // --- 16-bit frames ---

    struct Frame16;
    Frame16 PrepareFrame16(std::uint16_t* frame, std::int32_t factor);
    void MeasureFrame16(const Frame16& frame);
    void DrawFrame16(const Frame16& frame, std::uint8_t* destination, std::int32_t stride);
    template <class Visit>
    void VisitPixels(const Frame16& frame, bool applyColumnGains, Visit visit);
    Pixel MergeCell(const Frame16& frame, std::int32_t row, std::int32_t column, std::int32_t outputColumn,
                    bool applyColumnGains);
    Pixel Demosaic16(const Frame16& frame, std::int32_t row, std::int32_t column) const;
    void BuildToneTable16();
    void ComputeColumnGains();
    void FinishWhiteBalance(const std::array<std::int64_t, 3>& sums);
    Pixel ApplyGains(const Pixel& pixel) const;

    void UseCentreWithout(std::int32_t& column, std::int32_t& row) const;
    // The sums and the numbers of the samples of each channel around a point.
    struct ChannelSums {
        std::array<std::int32_t, 3> sums{};
        std::array<std::int32_t, 3> counts{};
    };
    ChannelSums SumChannelsAround(std::int32_t column, std::int32_t row) const;
    template <class Sample>
    double MeasureContrast(const Sample* frame, std::int32_t stride, std::int32_t rows, std::int32_t column,
                           std::int32_t row) const;

    const CLiveVideoPixelWriter& m_pixelWriter;
    std::ptrdiff_t m_pixelBytes;

    std::int32_t m_width = 0;
    std::int32_t m_stride = 0;
    std::int32_t m_height = 0;
    std::int32_t m_referenceRow = -1;
    CLiveVideoParams::Margins m_margins;
    Window m_metering;
    std::int32_t m_smearDivisor = 10000;
    std::int32_t m_sampleCount = 0;
    std::int32_t m_rotation = 0;
    std::int32_t m_kind = CLiveVideoParams::kSmearCorrected;
    bool m_color = true;
    bool m_binned = false;
    bool m_nativeOrder = false;
    std::int32_t m_phase = 0;

    // The exposure is m_exposure times two to the power of m_halvings.
    double m_exposure = 4.08;
    double m_minimumExposure = 4.08;
    double m_maximumExposure = 10.0;
    double m_offset = 0.0;
    double m_minimumOffset = -400.0;
    double m_maximumOffset = 400.0;
    std::int32_t m_halvings = 0;
    std::int32_t m_maximumHalvings = 7;
    std::array<std::int32_t, 3> m_gains{256, 256, 256};

    std::vector<std::uint8_t> m_tones;
    std::vector<std::uint32_t> m_histogram;

    // The 8-bit frame without its smear or dark level, and what the columns have added to the smear.
    std::vector<std::uint8_t> m_prepared;
    std::vector<std::int32_t> m_smearSums;
    std::vector<std::uint8_t> m_darkLevels;

    struct ColumnBalance {
        float gain = 1.0f;
        std::int64_t upperSum = 0;
        std::int64_t lowerSum = 0;
    };
    // For each column of a binned picture, how the two greens of its cells compare.
    std::vector<ColumnBalance> m_columnBalance;
    // What each column of a 16-bit frame reads without light, and whether it is bad.
    std::vector<std::uint16_t> m_darkColumns;
    std::vector<std::uint8_t> m_columnIsBad;
    // The column of the map that the frame's first column is.
    std::int32_t m_badColumnOrigin = 0;
    std::int32_t m_badColumnCount = 0;
    std::vector<std::uint8_t> m_badColumns;

    Gains* m_whiteBalanceTarget = nullptr;
    std::int32_t m_whiteBalanceColumn = 0;
    std::int32_t m_whiteBalanceRow = 0;
};

// Prepares a correction for the frames that a camera back sends with these parameters.
void SetupLiveVideoCorrection(const CLiveVideoParams& params, CLiveVideoCorrection& correction);
