// Watches the lines of a film scan while they arrive and tells about the film in the holder: whether there is
// any and of which type, where its edges lie, how light and how dark it is, and where a strip's frames end.
// The film scanner owns a detector and feeds it.
//
// Init begins a scan, Begin a pass in it. Each line is given to ProcessLine; Evaluate makes the results.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/pipeline/film_detection/film_classifier.h"
#include "engine/pipeline/film_detection/film_frame_tracker.h"
#include "engine/pipeline/statistics/stat_histogram.h"
#include "engine/pipeline/statistics/stat_variance.h"
#include "engine/pipeline/statistics/stat_ycc_histogram.h"
#include "engine/pipeline/statistics/stat_ycc_variance.h"

class CFilmDetector {
public:
    // What to look for, and the geometry of the scan.
    struct Setup {
        // Frames and gaps of a strip.
        bool tracksGaps = false;
        // The left and right edge of the film.
        bool findsEdges = false;
        // The line with the most structure.
        bool profilesJumps = false;
        // Black-and-white film is told from colour film by them.
        bool countsColors = false;
        // Even lines with some light are gaps, and those in the colour of a negative's mask also when they
        // are a little uneven. Otherwise only black ones are.
        bool mayHaveMask = true;
        // In pixels. Only the analysis window is looked at; it lies inside the line.
        std::int32_t lineWidth = 0;
        std::int32_t analysisStart = 0;
        std::int32_t analysisLength = 0;
        // Pixels and lines per inch. 0 lines stand for as many as pixels.
        float horizontalResolution = 0;
        float lineResolution = 0;
        // Leaves the lowest and the highest levels out of the histograms.
        bool reducedRange = false;
    };
    explicit CFilmDetector(const Setup& setup);
    ~CFilmDetector();
    CFilmDetector(const CFilmDetector&) = delete;
    CFilmDetector& operator=(const CFilmDetector&) = delete;

    void Init(const Setup& setup);
    // 1 to 16 levels for each bin of the channel histograms, from the next Begin on.
    void SetBinWidth(std::int32_t width);
    // Corrects lines with the scanner's dark levels and gains, which are in ten-thousandths: one of both for
    // each sample, not owned, or for all pixels alike. Null switches the correction off.
    void SetPixelCorrection(const float* gains, const std::int32_t* offsets, float factor);
    void SetChannelCorrection(const std::array<float, 3>* gains, std::int32_t offset, float factor);
    // What the frames of a strip and the gaps between them measure, in centimetres.
    void SetFrameLengths(float frameLength, float gapLength) { m_frames.SetLengths(frameLength, gapLength); }

    void Begin();
    // Takes a line, and then what it tells.
    void ProcessLine(const std::uint16_t* line);
    void AddLine(const std::uint16_t* line);
    void CollectStatistics();
    void Evaluate();
    // Ends the pass without results.
    void Stop() { m_active = false; }
    bool IsActive() const { return m_active; }

    // --- Results of the pass ---

    bool HasFilm() const { return m_film.found; }
    // -1 without film, 0 positive, 1 colour negative; 2 black and white, where that is allowed.
    std::int32_t GetFilmType(bool allowBlackAndWhite) const;
    // The level below which so many thousandths of each channel's samples lie. False without film.
    bool GetChannelLevels(std::array<std::int32_t, 3>& levels, std::int32_t permille) const;
    const CStatHistogram& GetChannelHistogram(std::int32_t channel) const { return m_histograms[channel]; }
    const FilmLevels& GetLevels() const { return m_levels; }

    // In pixels.
    struct Edges {
        std::int32_t left = 0;
        std::int32_t right = 0;
    };
    Edges GetFilmEdges() const { return m_filmEdges; }
    // The line with the most structure, counted from the pass's first; -1 for none.
    std::int32_t GetEdgeLine() const { return m_edgeLine; }

    // --- The present line ---

    Edges GetPixelLimits();
    // Whether the line lies in a gap between frames or outside of the film. Tells its mean levels.
    bool IsEdgeLine(std::array<std::int32_t, 3>& means);
    // The line as it was looked at: corrected and smoothed.
    const std::uint16_t* GetLineBuffer() const { return m_line.data(); }
    std::int32_t GetLineCount() const { return m_lineCount; }

    // --- The frames of a strip ---

    // From the start of the scan to the end of the present frame, in centimetres.
    float GetFrameLength() const { return m_frames.GetFrameLength(m_lineCount); }
    // A frame has been seen; the film has ended.
    bool HasFrameContent() const { return m_frames.HasFrameContent(); }
    bool IsStripEnd() const { return m_frames.IsStripEnd(); }
    const std::vector<FilmFrameTracker::Gap>& GetGaps() const { return m_frames.GetGaps(); }

    // Follows one frame by counting lines, in place of the gap tracking. Called once for each line.
    void TrackFramesByCount() { m_frames.TrackByCount(ClassifyLine()); }
    // In centimetres.
    float GetFramePosition() const { return m_frames.GetFramePosition(m_lineCount); }

private:
    enum class Correction { kNone, kPixels, kChannels };
    struct LineStatistics;
    // What is lighter is the lamp without film in front of it.
    static constexpr std::int32_t kBrightLevel = 15000;

    void CorrectLine(const std::uint16_t* line);
    void SmoothLine(const std::uint16_t* line);
    std::int32_t FindLeftEdge() const;
    std::int32_t FindRightEdge() const;
    std::int32_t FindEdge(std::int32_t outermost, std::int32_t innermost) const;
    void CollectEdges();
    std::int32_t GetMedian(const std::vector<std::uint16_t>& positions, std::int32_t usual);
    std::int32_t FindEdgeLine() const;

    bool IsOutsideOfFilm(const Edges& edges) const;
    LineStatistics MeasureLine(const Edges& edges);
    bool IsFlat(const LineStatistics& line);
    FilmFrameTracker::Line ClassifyLine();

    Setup m_setup;
    std::int32_t m_binWidth = 2;

    bool m_active = false;
    // Lines since Init, also across passes.
    std::int32_t m_lineCount = 0;
    std::int32_t m_passStart = 0;

    Correction m_correction = Correction::kNone;
    const float* m_pixelGains = nullptr;
    const std::int32_t* m_pixelOffsets = nullptr;
    std::array<float, 3> m_channelGains{1, 1, 1};
    std::int32_t m_channelOffset = 0;
    float m_correctionFactor = 1;
    std::vector<std::uint16_t> m_correctedLine;
    std::vector<std::uint16_t> m_line;

    std::array<CStatHistogram, 3> m_histograms;
    CStatYccHistogram m_colors;
    CStatVariance m_lineStatistics;
    CStatYCCVariance m_jumps;
    FilmLevels m_levels;
    FilmClassification m_film;

    Edges m_filmEdges;
    // The present line's edges; they are looked for when somebody asks.
    Edges m_lineEdges;
    bool m_knowsLineEdges = false;
    // One figure for each line; further lines than there is room for are not recorded.
    std::size_t m_mostRecords = 0;
    std::vector<std::uint16_t> m_leftEdges;
    std::vector<std::uint16_t> m_rightEdges;
    std::vector<double> m_jumpScores;
    std::int32_t m_edgeLine = -1;

    std::int32_t m_lastFlatLine = 0;
    FilmFrameTracker m_frames;
};
