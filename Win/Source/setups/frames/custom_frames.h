// The changes that the user can make to custom frames. A frame with several apertures is a holder of its own:
// position 0 is the whole frame, and each aperture is another custom frame that is linked to it.
#pragma once

#include <span>
#include <string>

#include "engine/devices/scanner/scanner_types.h"

class CFrameManager;

constexpr std::size_t kLongestFrameName = 31;

// Both return the new frame's id; kNoFrame when the scanner takes no custom frame on the model's holder.
FrameId CreateCustomFrame(CFrameManager& frames, FrameId modelId, const std::string& name);
// There must be at least one aperture.
FrameId CreateMeasuredFrame(CFrameManager& frames, FrameId modelId, const std::string& name,
                            std::span<const HolderAperture> apertures);

// In centimetres. The frame is moved and shortened until it lies on its holder.
void ResizeCustomFrame(CFrameManager& frames, FrameId id, float offset, float width, float length);
void SplitCustomFrame(CFrameManager& frames, FrameId id, std::uint32_t partCount);
// Its apertures stay, as frames of their own.
void RemoveCustomFrame(CFrameManager& frames, FrameId id);
