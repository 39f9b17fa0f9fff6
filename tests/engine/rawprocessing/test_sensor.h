// A raw processor with its planes and preferences, and a way to expose it to a scene.
#pragma once

#include <functional>
#include <utility>
#include <vector>

#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/pipeline/tasks/task_queues.h"
#include "engine/rawprocessing/raw_processor.h"

using Samples = std::vector<std::uint16_t>;

// The camera preferences as long as it lives.
struct TestPreferences : CCameraPreferences {
    TestPreferences() : previous(std::exchange(gCameraPreferences, this)) {}
    ~TestPreferences() override { gCameraPreferences = previous; }

    CCameraPreferences* previous;
};

// The same noise for the same place and seed, from -amplitude to amplitude.
inline std::int32_t NoiseAt(std::int32_t row, std::int32_t column, std::int32_t amplitude,
                            std::uint32_t seed = 0) {
    std::uint32_t hash = (row * 7919U + seed) * 0x9E3779B1U ^ column * 0x85EBCA6BU;
    hash = (hash ^ hash >> 15) * 0xC2B2AE35U;
    return static_cast<std::int32_t>((hash ^ hash >> 13) % (2 * amplitude + 1)) - amplitude;
}

class TestSensor {
public:
    // Of a row and a column of the frame.
    using Readout = std::function<double(std::int32_t, std::int32_t)>;

    // With the margins of sensor kind 3: 3 left, 7 right, 6 above and 4 below.
    TestSensor(std::int32_t activeWidth, std::int32_t activeHeight)
        : m_blocks(3, std::vector<std::uint8_t>(
                          CRawProcessor::PlaneBlockSize(activeWidth + 10, activeHeight + 10))),
          processor(activeWidth + 10, activeHeight + 10, m_blocks[0].data(), m_blocks[1].data(),
                    m_blocks[2].data()),
          frame(processor.GetFrame()) {
        processor.SetupSensorKind3();
    }

    void Fill(RawPlane plane, const Readout& readout) {
        for (std::int32_t row = 0; row < frame.height; ++row) {
            std::uint16_t* samples = processor.GetPlaneRow(plane, row);
            for (std::int32_t column = 0; column < frame.width; ++column) {
                samples[column] = static_cast<std::uint16_t>(
                    std::min(static_cast<std::int32_t>(readout(row, column)), 65535));
            }
        }
    }

    // What has not arrived yet is garbage. A chunk of 0 samples is the whole frame.
    bool Shoot(const Readout& readout, std::size_t chunk = 0, std::int32_t index = 0,
               RawShotKind kind = RawShotKind::kImage) {
        processor.StartShot(index, kind);
        while (!processor.AnalyzeImage()) {
        }
        Fill(RawPlane::kRaw, readout);
        const Samples sent = Raw();
        std::ranges::fill(processor.GetRawPlane(), 0xABCD);
        for (std::size_t done = 0; done < sent.size();) {
            const std::size_t count = std::min(chunk > 0 ? chunk : sent.size(), sent.size() - done);
            std::copy_n(&sent[done], count, &processor.GetRawPlane()[done]);
            processor.ProcessReceivedData(2 * (done += count));
        }
        return processor.FinishShot();
    }

    Samples Raw() const { return {processor.GetRawPlane().begin(), processor.GetRawPlane().end()}; }
    std::uint16_t& At(std::int32_t row, std::int32_t column, RawPlane plane = RawPlane::kRaw) {
        return processor.GetPlaneRow(plane, row)[column];
    }
    bool IsActive(std::int32_t row, std::int32_t column) const {
        return frame.IsActiveRow(row) && column >= frame.leftMargin && column < frame.EndColumn();
    }
    double WorstError(const Readout& expected, RawPlane plane = RawPlane::kRaw) {
        double worst = 0;
        for (std::int32_t row = frame.topMargin; row < frame.EndRow(); ++row) {
            for (std::int32_t column = frame.leftMargin; column < frame.EndColumn(); ++column) {
                worst = std::max(worst, std::abs(At(row, column, plane) - expected(row, column)));
            }
        }
        return worst;
    }

private:
    std::vector<std::vector<std::uint8_t>> m_blocks;

public:
    CRawProcessor processor;
    const RawFrame& frame;
};

// Cancels once it has been asked so often.
class CountingQueues : public CTaskQueues {
public:
    explicit CountingQueues(std::int32_t cancelAfter = INT32_MAX) : m_cancelAfter(cancelAfter) {}
    bool IsCancelRequested() override { return ++questions > m_cancelAfter; }
    void SetProgressValue(std::int32_t packed) override { positions.push_back(packed & 0xFFFF); }

    std::int32_t questions = 0;
    std::vector<std::int32_t> positions;

private:
    std::int32_t m_cancelAfter;
};
