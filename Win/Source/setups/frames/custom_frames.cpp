/*
 * Creates, resizes, splits and removes custom frames, and records under a holder code where their
 * apertures lie. A new frame starts as a copy of a model. Measuring and splitting both describe
 * the result as apertures and pass them to AddApertures, which creates a part frame for each if
 * there are several. Resizing a frame later finds those parts through the recorded positions and
 * scales them too.
 */
#include "Win/Source/setups/frames/custom_frames.h"

#include <algorithm>
#include <set>
#include <vector>

#include "engine/foundation/texts/text_helpers.h"
#include "engine/imagemodel/frames/frame_manager.h"

namespace {

// "Strip 1", "Strip 2", ...: the first that no frame has.
std::string FindPartName(const CFrameManager& frames, const std::string& wholeName) {
    for (int number = 1;; ++number) {
        const std::string suffix = " " + std::to_string(number);
        // The whole name is shortened to make room for the suffix, so that the number survives in
        // a long name; " 10" takes three characters.
        const std::string name = CutText(wholeName, kLongestFrameName - suffix.size()) + suffix;
        if (frames.FindFrameByName(name) == kNoFrame) return name;
    }
}

void AddApertures(CFrameManager& frames, FrameId id, std::uint16_t code,
                  std::span<const HolderAperture> apertures) {
    // A copy, since new frames move the list.
    const FrameFormat whole = *frames.FindFrame(id);
    const bool hasParts = apertures.size() > 1;
    // Position 0 stands for the whole frame and has the frame itself as its variant, which is how
    // ResizeCustomFrame tells it from a part.
    if (hasParts) frames.AddOrUpdatePosition(code, 0, false, id, id, whole.offset, whole.modelMask);

    // Apertures count from 1 even when there is only one and position 0 is not added. A single
    // aperture refers to the frame itself instead of a new part.
    std::uint8_t index = 1;
    for (const HolderAperture& aperture : apertures) {
        const FrameId part =
            hasParts
                ? frames.SetCustomFrame(whole.holderKind, kNoFrame, aperture.frameOffset, aperture.frameWidth,
                                        aperture.frameLength, FindPartName(frames, whole.name))
                : id;
        frames.AddOrUpdatePosition(code, index, true, id, part, aperture.frameOffset, whole.modelMask);
        frames.SetPositionGeometry(code, index++, aperture.scanStart, aperture.width, aperture.length);
    }
    frames.ApplyFrameLinks(id);
}

// A holder that has a code of its own is recognized by it from now on, in place of an earlier measurement.
std::uint16_t ClaimHolderCode(CFrameManager& frames, std::int32_t readCode) {
    if (!frames.IsTargetCode(readCode)) return frames.NextFreeHolderCode();
    frames.DetachCustomFrame(frames.GetFrameOfCustomCode(readCode));
    return static_cast<std::uint16_t>(readCode);
}

}  // namespace

FrameId CreateCustomFrame(CFrameManager& frames, FrameId modelId, const std::string& name) {
    const FrameId id = frames.NextFreeCustomFrameId();
    frames.CopyAsCustomFrame(id, modelId, name);
    // Whether the copy succeeded shows only in the id being found. Otherwise the id is deleted
    // again and callers get kNoFrame, which they have to test for.
    if (frames.FindFrame(id)) return id;
    frames.DeleteCustomFrame(id);
    return kNoFrame;
}

FrameId CreateMeasuredFrame(CFrameManager& frames, FrameId modelId, const std::string& name,
                            std::span<const HolderAperture> apertures) {
    const FrameId id = CreateCustomFrame(frames, modelId, name);
    if (id == kNoFrame) return id;

    // The apertures must not be empty and must be in order along the frame, since the first gives
    // the start and the last the end. Offsets 10 and 50 with lengths of 36 give a frame from 10 to
    // 86, so 76 long.
    const float start = apertures.front().frameOffset;
    const float end = apertures.back().frameOffset + apertures.back().frameLength;
    const float width = std::ranges::max(apertures, {}, &HolderAperture::frameWidth).frameWidth;
    // Resized before the parts are added, so that their measured sizes are not scaled.
    ResizeCustomFrame(frames, id, start, width, end - start);
    AddApertures(frames, id, ClaimHolderCode(frames, apertures.front().holderCode), apertures);
    return id;
}

void ResizeCustomFrame(CFrameManager& frames, FrameId id, float offset, float width, float length) {
    // The former measures are copied before SetCustomFrame replaces them, because the scaling of
    // the parts needs both old and new ones.
    const FrameFormat former = *frames.FindFrame(id);
    const float formerWidth = frames.GetMaxResolution(id, -1);
    frames.SetCustomFrame(former.holderKind, id, offset, width, length, former.name);
    frames.SetOffsetForVariant(id, frames.FindFrame(id)->offset);

    // The parts of a split frame lie in it as before.
    std::set<FrameId> parts;
    // Collected before anything is resized, so the recursion does not disturb this loop. The set
    // keeps a part with several positions from being scaled twice, and leaving out the frame
    // itself keeps the recursion from calling itself without end.
    for (const HolderPosition& position : frames.GetPositions())
        if (position.frameId == id && position.variantId != id) parts.insert(position.variantId);
    for (const FrameId part : parts) {
        const FrameFormat* place = frames.FindFrame(part);
        // Frames that are not custom keep their size, and a former length or width of zero would
        // make the scale a division by zero.
        if (!place || !place->IsCustom() || former.length <= 0 || formerWidth <= 0) continue;
        const float scale = length / former.length;
        // Keeps the part's relative place. If a frame at 10 of length 100 moves to 20 with length
        // 200, a part at 35 of length 25 goes to 20 + 25 * 2 = 70 with length 50.
        ResizeCustomFrame(frames, part, offset + (place->offset - former.offset) * scale,
                          frames.GetMaxResolution(part, -1) * width / formerWidth, place->length * scale);
    }
}

void SplitCustomFrame(CFrameManager& frames, FrameId id, std::uint32_t partCount) {
    const FrameFormat whole = *frames.FindFrame(id);
    const float width = frames.GetMaxResolution(id, -1);
    // The part count must be at least 1. A frame at 10 of length 120 in three parts gives lengths
    // of 40 that start at 10, 50 and 90.
    const float length = whole.length / static_cast<float>(partCount);
    std::vector<HolderAperture> apertures;
    for (std::uint32_t part = 0; part < partCount; ++part) {
        const float start = whole.offset + static_cast<float>(part) * length;
        apertures.push_back({.scanStart = start,
                             .length = length,
                             .width = width,
                             .frameOffset = start,
                             .frameLength = length,
                             .frameWidth = width});
    }
    AddApertures(frames, id, frames.NextFreeHolderCode(), apertures);
}

void RemoveCustomFrame(CFrameManager& frames, FrameId id) {
    // What refers to the frame is removed while the id still names it; the frame itself goes last.
    frames.DetachCustomFrame(id);
    frames.DeleteVariant(id);
    frames.DeleteCustomFrame(id);
    frames.SetChanged();
}
