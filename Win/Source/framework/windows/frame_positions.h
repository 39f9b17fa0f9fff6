#pragma once

#include <cstdint>

enum FrameId : std::int32_t;

// Places in the list of frames that the user can choose from, counted from 1.

// 1 when the frame is not in the list.
std::int32_t GetFramePosition(FrameId frameId);
// -1 after the end of the list.
FrameId GetFrameIdAt(std::int32_t position);
