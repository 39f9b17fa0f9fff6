// The changes that the user can make to custom frames. A frame with several apertures is a holder of its own:
// position 0 is the whole frame, and each aperture is another custom frame that is linked to it.
#pragma once

#include <span>
#include <string>

#include "engine/devices/scanner/scanner_types.h"

class CFrameManager;

constexpr std::size_t kLongestFrameName = 31;

// Both return the new frame's id; -1 when the scanner takes no custom frame on the model's holder.
std::int32_t CreateCustomFrame(CFrameManager& frames, std::int32_t modelId, const std::string& name);
// There must be at least one aperture.
std::int32_t CreateMeasuredFrame(CFrameManager& frames, std::int32_t modelId, const std::string& name,
                                 std::span<const HolderAperture> apertures);

// In centimetres. The frame is moved and shortened until it lies on its holder.
void ResizeCustomFrame(CFrameManager& frames, std::int32_t id, float offset, float width, float length);
void SplitCustomFrame(CFrameManager& frames, std::int32_t id, std::uint32_t partCount);
// Its apertures stay, as frames of their own.
void RemoveCustomFrame(CFrameManager& frames, std::int32_t id);
