#pragma once

#include <atomic>
#include <cstdint>

#include "engine/imagemodel/image_kinds.h"

class CRawImageFile;
class CRawProcessor;

enum class CaptureState : std::int32_t {
    kPrepared = 0,
    kProcessing = 1,
    kDone = 2,
    kSaveCancelled = 3,
    kWaitingForShot = 4,
    kImageReady = 5,
    kNoData = 6,
    kLightChanged = 8,
    kMoved = 9,
    kNoProcessor = 10,
    kProcessingCancelled = 11,
    kMoreToHandOver = 12,
};

// How the running capture stands. The camera holds one; nothing that it points to is owned. The state and
// the result may be read from another thread.
class CCaptureInfo {
public:
    CCaptureInfo() = default;
    CCaptureInfo(CRawImageFile* destination, CaptureType shotKind, std::int32_t parameter) {
        Init(destination, shotKind, parameter, nullptr);
    }

    void Init(CRawImageFile* destination, CaptureType shotKind, std::int32_t parameter,
              CRawProcessor* processor) {
        SetDestination(destination);
        m_shotKind = shotKind;
        m_parameter = parameter;
        m_processor = processor;
    }
    // Begins a new capture: the result and the state start over.
    void SetDestination(CRawImageFile* destination) {
        m_destination = destination;
        m_result = CaptureState::kProcessing;
        m_state = CaptureState::kPrepared;
    }
    void SetResult(CaptureState result) { m_result = result; }
    void SetState(CaptureState state) { m_state = state; }
    void SetRawProcessor(CRawProcessor* processor) { m_processor = processor; }

    CRawImageFile* GetDestination() const { return m_destination; }
    CaptureState GetResult() const { return m_result; }
    CaptureState GetState() const { return m_state; }
    CaptureType GetShotKind() const { return m_shotKind; }
    // The shutter index that the capture was prepared with.
    std::int32_t GetParameter() const { return m_parameter; }
    CRawProcessor* GetRawProcessor() const { return m_processor; }

private:
    CRawImageFile* m_destination = nullptr;
    std::atomic<CaptureState> m_result = CaptureState::kProcessing;
    std::atomic<CaptureState> m_state = CaptureState::kPrepared;
    CaptureType m_shotKind = CaptureType::kSingleShot;
    std::int32_t m_parameter = 0;
    CRawProcessor* m_processor = nullptr;
};
