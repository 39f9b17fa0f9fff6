/*
 * Translates between frame ids and list places counted from 1, by scanning from the front until
 * the id or the manager's end mark appears.
 */
#include "Win/Source/framework/windows/frame_positions.h"

#include "engine/imagemodel/frames/frame_manager.h"

std::int32_t GetFramePosition(FrameId frameId) {
    for (std::int32_t position = 1;; ++position) {
        const FrameId id = GetFrameIdAt(position);
        if (id == CFrameManager::kEndOfFrames) return 1;
        if (id == frameId) return position;
    }
}

FrameId GetFrameIdAt(std::int32_t position) {
    return GetFrameManager().GetCustomFrameId(position - 1);
}
