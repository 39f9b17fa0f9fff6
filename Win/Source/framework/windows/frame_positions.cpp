#include "Win/Source/framework/windows/frame_positions.h"

#include "engine/imagemodel/frames/frame_manager.h"

std::int32_t GetFramePosition(std::int32_t frameId) {
    for (std::int32_t position = 1;; ++position) {
        const std::int32_t id = GetFrameIdAt(position);
        if (id == CFrameManager::kEndOfFrames) return 1;
        if (id == frameId) return position;
    }
}

std::int32_t GetFrameIdAt(std::int32_t position) {
    return GetFrameManager().GetCustomFrameId(position - 1);
}
