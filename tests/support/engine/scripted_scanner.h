#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "engine/pipeline/source/scanner.h"

// A scanner that delivers a picture which the test knows, in the size that the test says, and does on the way
// what real ones do: it pauses, fills its own buffer, refuses to start, fails in the middle, and passes its
// lines through the repair manager that it is given. It records what was asked of it.
class ScriptedScanner : public CScanner {
public:
    ScriptedScanner(std::int32_t pictureWidth, std::int32_t pictureHeight)
        : width(pictureWidth), height(pictureHeight) {}

    // The picture, by column, row and channel.
    std::function<std::uint16_t(std::int32_t, std::int32_t, std::int32_t)> picture =
        [](std::int32_t x, std::int32_t y, std::int32_t channel) {
            return static_cast<std::uint16_t>((x * 7 + y * 13 + channel * 4001) % 16384);
        };
    std::int32_t width;
    std::int32_t height;
    float scanResolution = 300;
    float scale = 1.0f;
    float noiseLevel = 0;

    std::int32_t bufferFreePercent = 100;
    // After each line IsLineReady returns false this many times.
    std::int32_t pausesAfterLine = 0;
    ScanStatus startStatus = ScanStatus::kOK;
    // The line that fails, and how.
    std::int32_t failingLine = -1;
    ScanStatus failure = ScanStatus::kNoWhiteCalibration;
    // The device may settle its resolution as late as this.
    std::function<void()> onStart;
    // Called before each line.
    std::function<void(std::int32_t)> onLine;

    bool running = false;
    std::int32_t starts = 0;
    std::int32_t ends = 0;
    std::int32_t linesRead = 0;
    std::int32_t homeMoves = 0;

    StartedScan StartScan(const ScanRequest& request) override {
        ++starts;
        if (!HasStarted(startStatus)) return {startStatus};
        if (onStart) onStart();
        m_description = request.description;
        m_columns = request.wholeArea ? GetSpecPixels() : width;
        m_lines = request.wholeArea ? GetSpecLines() : height;
        linesRead = 0;
        m_linesMade = 0;
        m_pausesLeft = 0;
        running = true;
        if (request.reducedImage) WriteReducedImage(request.reducedImage, request.reducedWidth);
        return {.status = startStatus,
                .sizes = {m_columns, m_lines, 0, 0},
                .resolution = scanResolution,
                .scale = scale,
                .lineCount = static_cast<std::uint32_t>(m_lines)};
    }

    ScanStatus ReadLine(std::uint16_t* line, std::int32_t& sampleCount) override {
        if (onLine) onLine(linesRead);
        if (linesRead == failingLine) return failure;
        if (linesRead >= m_lines) {
            EndScan();
            return ScanStatus::kFinished;
        }
        const bool repairs = m_repair && m_repair->IsActive();
        do {
            if (m_linesMade < m_lines) MakeLine(m_linesMade++, line);
            if (repairs) m_repair->PutLine(line);
            if (repairs && m_linesMade == m_lines) m_repair->SetInputFinished();
        } while (repairs && m_repair->GetLine(line) == CFilmRepairManager::kNeedsMoreLines);
        ++linesRead;
        m_pausesLeft = pausesAfterLine;
        sampleCount += 3 * m_columns;
        return ScanStatus::kOK;
    }

    void EndScan() override {
        ++ends;
        running = false;
        m_repair = nullptr;
    }

    std::int32_t GetBufferFreePercent() override { return bufferFreePercent; }
    bool IsLineReady() override { return m_pausesLeft == 0 || m_pausesLeft-- == 0; }

    float GetMaxHeight() override { return height * 2.54f / scanResolution; }
    float GetMaxWidth(bool, const CImageDescription*) override { return width * 2.54f / scanResolution; }
    float GetScanResolution() override { return scanResolution; }
    float ChooseScanResolution() override { return scanResolution; }
    float GetScanScale() override { return scale; }
    float GetNoiseLevel() override { return noiseLevel; }
    void MoveHome() override { ++homeMoves; }

private:
    void MakeLine(std::int32_t lineNumber, std::uint16_t* line) const {
        const std::int32_t y = lineNumber * height / m_lines;
        for (std::int32_t x = 0; x < m_columns; ++x) {
            for (std::int32_t channel = 0; channel < 3; ++channel) {
                line[3 * x + channel] = picture(x * width / m_columns, y, channel);
            }
        }
    }

    void WriteReducedImage(std::uint16_t* image, std::int32_t reducedWidth) const {
        const std::int32_t reducedHeight = reducedWidth * height / width;
        for (std::int32_t i = 0; i < reducedWidth * reducedHeight; ++i) {
            const std::int32_t x = i % reducedWidth * width / reducedWidth;
            const std::int32_t y = i / reducedWidth * height / reducedHeight;
            for (std::int32_t channel = 0; channel < 3; ++channel) {
                image[3 * i + channel] = static_cast<std::uint16_t>(picture(x, y, channel) << 2);
            }
        }
    }

    std::int32_t m_columns = 0;
    std::int32_t m_lines = 0;
    std::int32_t m_linesMade = 0;
    std::int32_t m_pausesLeft = 0;
};
