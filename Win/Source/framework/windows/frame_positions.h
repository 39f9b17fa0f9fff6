#pragma once

#include <cstdint>

// Places in the list of frames that the user can choose from, counted from 1.

// 1 when the frame is not in the list.
std::int32_t GetFramePosition(std::int32_t frameId);
// -1 after the end of the list.
std::int32_t GetFrameIdAt(std::int32_t position);
