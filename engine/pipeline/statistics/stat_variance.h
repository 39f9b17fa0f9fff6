// Mean, variance and extremes of one channel of each line, with a record of the first lines.
#pragma once

#include <cstdint>
#include <vector>

class CStatVariance {
public:
    // Of how many lines to keep a record; the samples of a line; and the samples of a pixel.
    CStatVariance(std::int32_t lineCount, std::int32_t sampleSpan, std::int32_t stride) {
        Init(lineCount, sampleSpan, stride);
    }
    void Init(std::int32_t lineCount, std::int32_t sampleSpan, std::int32_t stride);

    // Measure the first sample and each that follows by a whole number of pixels. The sample count is that of
    // all channels; 0 stands for the whole line.
    void AddLine(const std::uint16_t* samples, std::int32_t sampleCount = 0, std::int32_t first = 0);
    void AddLine32(const std::uint32_t* samples, std::int32_t sampleCount = 0, std::int32_t first = 0);
    void AddLineSigned(const std::int16_t* samples, std::int32_t sampleCount = 0, std::int32_t first = 0);

    // Of the last line.
    double GetVariance() const { return m_variance; }
    double GetMean() const { return m_mean; }
    std::int64_t GetMinimum() const { return m_minimum; }
    std::int64_t GetMaximum() const { return m_maximum; }

    // One figure of each line. What is too large for a number here is the largest one.
    struct Record {
        std::vector<std::int32_t> lines;
        std::int32_t smallest = 0;
        std::int32_t largest = 0;
    };
    const Record& GetVariances() const { return m_variances; }
    const Record& GetMeans() const { return m_means; }
    const Record& GetMaxima() const { return m_maxima; }
    const Record& GetMinima() const { return m_minima; }
    std::int32_t GetLineCount() const { return m_linesAdded; }

private:
    template <typename Sum, typename Sample>
    void Measure(const Sample* samples, std::int32_t sampleCount, std::int32_t first, std::int64_t highStart,
                 std::int64_t lowStart);
    void Note(Record& record, double value) const;

    std::int32_t m_sampleSpan = 0;
    std::int32_t m_stride = 1;
    std::int32_t m_linesAdded = 0;
    double m_variance = 0;
    double m_mean = 0;
    std::int64_t m_minimum = 0;
    std::int64_t m_maximum = 0;
    Record m_variances;
    Record m_means;
    Record m_maxima;
    Record m_minima;
};
