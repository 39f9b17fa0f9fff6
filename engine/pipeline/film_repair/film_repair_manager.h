// Removes dust, scratches and holes from the lines of a scan. Lines go in at one end and come out repaired at
// the other, some lines later; in between the manager keeps a ring of them for its damage objects.
//
// A pass configures it, calls Setup, puts and gets lines, tells after the last that the input is finished,
// gets lines until kAllDelivered and calls Release. One thread at a time uses it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/pipeline/film_repair/cosine_transform.h"
#include "engine/pipeline/film_repair/film_repair_settings.h"

class CFilmRepairDamage;

class CFilmRepairManager {
public:
    enum Status : std::int16_t {
        kOK = 0,
        kInvalidParameters = 1,
        kOutOfMemory = 2,
        kNotActive = 3,
        // Take a line out first.
        kRingFull = 4,
        // Put more lines in first.
        kNeedsMoreLines = 5,
        kAllDelivered = 6,
        kNothingPut = 7,
    };
    using DamageList = std::vector<std::unique_ptr<CFilmRepairDamage>>;

    CFilmRepairManager(std::int16_t inputBits, double gamma);
    ~CFilmRepairManager();
    CFilmRepairManager(const CFilmRepairManager&) = delete;
    CFilmRepairManager& operator=(const CFilmRepairManager&) = delete;

    // --- Before Setup ---

    void SetWidth(std::int32_t pixels) { m_width = pixels; }
    void SetFilmType(std::int32_t type) { m_filmType = type; }
    void SetGamma(double gamma) { m_gamma = gamma; }
    void SetResolution(double pixelsPerInch) { m_resolution = pixelsPerInch; }
    void SetInputBits(std::int16_t bits) { m_inputBits = bits; }
    void ResetSettings() { m_settings.Reset(m_filmType); }
    CFilmRepairSettings& GetSettings() { return m_settings; }
    const CFilmRepairSettings& GetSettings() const { return m_settings; }
    std::int32_t GetWidth() const { return m_width; }
    double GetResolution() const { return m_resolution; }
    // How many lines more than its output a scan has to deliver.
    std::int32_t GetScratchExtraLines();

    // --- A pass ---

    // Repairs what the settings ask for.
    Status Setup();
    // Repairs with these objects, made for this manager after it was configured. Each works on what the one
    // before it has finished.
    Status Setup(DamageList damages);
    bool IsActive() const { return m_active; }
    Status PutLine(const std::uint16_t* line);
    void SetInputFinished() { m_inputFinished = true; }
    Status GetLine(std::uint16_t* line);
    void Release();

    // A whole pass over an image in memory.
    Status RepairImage(std::int32_t width, std::uint16_t* image, std::int32_t lineCount);

    // --- Services for the damage objects; lines are numbered as they came in ---

    const std::uint16_t* GetRingLine(std::int32_t line) const {
        return m_ring.data() + std::size_t(line % m_ringLength) * m_samplesPerLine;
    }
    const std::uint16_t* GetPixel(std::int32_t x, std::int32_t line) const {
        return GetRingLine(line) + 3 * std::ptrdiff_t{x};
    }
    std::uint16_t GetSample(std::int32_t x, std::int32_t line, std::int32_t channel) const {
        return GetPixel(x, line)[channel];
    }
    // A negative component leaves its sample as it is.
    void SetPixel(std::int32_t x, std::int32_t line, std::int32_t red, std::int32_t green, std::int32_t blue);
    void SetPixelClamped(std::int32_t x, std::int32_t line, double red, double green, double blue);
    // The labels that early examination leaves for detection.
    std::uint8_t GetMask(std::int32_t x, std::int32_t line) const { return GetMaskLine(line)[x]; }
    void SetMask(std::int32_t x, std::int32_t line, std::uint8_t label) { GetMaskLine(line)[x] = label; }
    const std::uint8_t* GetMaskLine(std::int32_t line) const {
        return m_mask.data() + std::size_t(line % m_ringLength) * m_width;
    }
    std::uint8_t* GetMaskLine(std::int32_t line) {
        return m_mask.data() + std::size_t(line % m_ringLength) * m_width;
    }

    using Color = std::array<double, 3>;
    // Luma and the two colour differences.
    Color ToLumaChroma(const Color& color) const;
    std::array<std::uint16_t, 3> FromLumaChroma(const Color& lumaChroma) const;
    std::uint16_t CrossMean(std::int32_t x, std::int32_t line, std::int32_t channel) const;
    // How bright the three pixels along a direction (one of the line labels) are, less what surrounds them.
    std::uint16_t DirectionalContrast(std::int32_t x, std::int32_t line, std::int32_t channel,
                                      std::int32_t direction) const;
    // The luma of a pixel and those above it, without their mean.
    void LumaColumn(std::int32_t x, std::int32_t line, double* values, std::int32_t count) const;
    // The grain of the pixels above one, for each channel.
    void ColumnDetail(std::int32_t x, std::int32_t line, std::array<std::int32_t, 3>* details,
                      std::int32_t count) const;
    // The fine structure of the 8 x 8 pixels from this one on, around a middle of 32768.
    void TextureBlock(std::uint16_t* block, std::int32_t x, std::int32_t line) const;

private:
    static void BuildLut(std::vector<std::uint16_t>& table, std::int32_t inputBits, std::int32_t outputBits,
                         double exponent);
    void Activate(DamageList damages);
    bool IsValid() const;
    bool Smooths() const { return m_labels.empty() && m_settings.GetSmoothing(); }

    void RepairMore();
    void RepairBand(std::int32_t lastLine);
    void CopyLabels(const std::uint8_t* mask, std::int32_t firstLine, std::int32_t lastLine, bool isFirst);
    void PaintLabels(std::int32_t lastLine);
    std::uint8_t* GetLabelLine(std::int32_t line) {
        return m_labels.data() + std::size_t(line % m_labelLength) * m_width;
    }
    void MedianOutputLine(std::int32_t line, std::uint16_t* output);

    CCosineTransform m_transform;
    std::int32_t m_width = 0;
    std::int32_t m_ringLength = 0;
    // Lines that detection stays after the newest line.
    std::int32_t m_extraLines = 0;
    std::int32_t m_samplesPerLine = 0;
    std::int32_t m_lookAhead = 0;
    double m_gamma;
    std::int16_t m_inputBits;
    double m_resolution = 300;
    std::int32_t m_filmType = 0;
    std::vector<std::uint16_t> m_forwardTable;
    std::vector<std::uint16_t> m_inverseTable;
    CFilmRepairSettings m_settings;
    DamageList m_damages;

    // One sample longer than its lines, so that the last pixel can be read as four samples.
    std::vector<std::uint16_t> m_ring;
    std::vector<std::uint8_t> m_mask;
    std::vector<std::uint8_t> m_bandMask;
    // The labels to paint, only when defects are shown.
    std::vector<std::uint8_t> m_labels;
    std::int32_t m_labelLength = 0;
    std::int32_t m_nextLineToPaint = 0;

    struct MedianBuffers {
        std::vector<std::uint16_t> vertical;
        std::vector<std::uint16_t> horizontal;
    };
    MedianBuffers m_median;

    std::int32_t m_linesPut = 0;
    std::int32_t m_linesGot = 0;
    std::int32_t m_linesRepaired = 0;
    bool m_active = false;
    bool m_inputFinished = false;
};
