// The list of holder positions: which frame lies where on a holder.

#include <algorithm>
#include <tuple>

#include "engine/foundation/streams/stream.h"
#include "engine/imagemodel/frames/frame_manager.h"

namespace {

// Codes of holders that the user made positions for.
constexpr bool IsCustomCode(std::int32_t code) {
    return code >= 2048 && code <= 20479;
}
// Codes 2048 to 4095 are custom too but fall outside this range. They are the ones that
// NextFreeHolderCode goes through.
constexpr bool IsTargetRange(std::int32_t code) {
    return code >= 4096 && code <= 20479;
}

// Puts the records of one holder side by side with the whole holder, index 0, in front of its
// positions. RenumberPositions and NextFreeHolderCode rely on this order.
bool IsBeforeByCode(const HolderPosition& left, const HolderPosition& right) {
    return std::tuple(left.holderCode, left.index) < std::tuple(right.holderCode, right.index);
}

}  // namespace

// --- Look-ups by frame ---

// An alias only translates a code; the other records count for the models that they name.
bool CFrameManager::IsPositionOf(const HolderPosition& position, FrameId frameId) const {
    return !position.alias && position.frameId == frameId && (position.modelMask & GetModelBit());
}

// The first match in list order wins. The pointer leads into m_positions, so it must not be kept
// across a call that adds, erases or sorts records.
const HolderPosition* CFrameManager::FindPosition(FrameId frameId, std::int32_t index) const {
    const auto found =
        std::find_if(m_positions.begin(), m_positions.end(), [&](const HolderPosition& position) {
            return position.index == index && IsPositionOf(position, frameId);
        });
    return found == m_positions.end() ? nullptr : &*found;
}

std::int32_t CFrameManager::CountFrameVariants(FrameId frameId, bool withWhole) const {
    const auto count =
        std::count_if(m_positions.begin(), m_positions.end(), [&](const HolderPosition& position) {
            return IsPositionOf(position, frameId) && (withWhole || position.index != 0);
        });
    // A frame without any holder position still counts as one, the frame itself.
    return std::max(static_cast<std::int32_t>(count), 1);
}

FrameId CFrameManager::ResolveFrameId(FrameId frameId, std::int32_t index) const {
    const HolderPosition* position = FindPosition(frameId, index);
    return position ? position->variantId : frameId;
}

float CFrameManager::GetFrameFactor(FrameId frameId, std::int32_t index) const {
    // The record of a holder position takes precedence. The frame's own offset serves only when
    // this model has no such position, for instance with index -1.
    if (const HolderPosition* position = FindPosition(frameId, index)) return position->offset;
    const FrameFormat* frame = FindFrame(frameId);
    return frame ? frame->offset : 0.0f;
}

std::int32_t CFrameManager::GetDefaultVariant(FrameId frameId, bool withGeometryOnly) const {
    std::int32_t lowest = -1;
    for (const HolderPosition& position : m_positions) {
        // The list need not be sorted here, as additions go to its end, so the lowest index is
        // searched for over all records.
        if (!IsPositionOf(position, frameId) || (withGeometryOnly && !position.hasGeometry)) continue;
        if (lowest == -1 || position.index < lowest) lowest = position.index;
    }
    return lowest;
}

bool CFrameManager::HasPositionGeometry(FrameId frameId, std::int32_t index) const {
    const HolderPosition* position = FindPosition(frameId, index);
    return position && position->hasGeometry;
}

float CFrameManager::GetPositionScanStart(FrameId frameId, std::int32_t index) const {
    // The values may be set in a record whose hasGeometry is false, and then they do not count.
    // The second look-up cannot give null, since the test has just found the same record.
    return HasPositionGeometry(frameId, index) ? FindPosition(frameId, index)->scanStart : 0.0f;
}

float CFrameManager::GetPositionLength(FrameId frameId, std::int32_t index) const {
    return HasPositionGeometry(frameId, index) ? FindPosition(frameId, index)->length : 0.0f;
}

// Looks for an aperture in steps: the position itself, then the whole holder or, for index 0, the
// widest position, and last the plain frame width. With index 0 lacking geometry and apertures of
// 2.4 and 3.6, the answer is 3.6. With index 3 lacking geometry and a whole holder 5.6 wide,
// position 3 gets 5.6.
float CFrameManager::GetVariantMaxResolution(FrameId frameId, std::int32_t index) const {
    const float frameWidth = GetMaxResolution(frameId, index);
    if (index < 0) {
        // A frame that describes one position of another frame has that position's aperture.
        const FrameId linkId = GetLinkId(frameId);
        const auto linked =
            std::find_if(m_positions.begin(), m_positions.end(), [&](const HolderPosition& position) {
                // The test for kNoFrame keeps a frame without a link from being matched with any
                // record. The position must also count for the connected model, which IsPositionOf
                // checks for the linked frame, not for the one asked about.
                return linkId != kNoFrame && position.variantId == frameId && position.hasGeometry &&
                       IsPositionOf(position, linkId);
            });
        if (linked == m_positions.end()) return frameWidth;
        // From here on the search runs as if the caller had asked for the linked frame at the
        // position found.
        frameId = linkId;
        index = linked->index;
    }

    float best = -1.0f;
    for (const HolderPosition& position : m_positions) {
        if (!position.hasGeometry || !IsPositionOf(position, frameId)) continue;
        if (position.index == index) {
            if (position.width > 0) return position.width;
            break;
        }
        // The whole holder is as wide as its widest aperture; an aperture at most as wide as the whole.
        if (index == 0) {
            best = std::max(best, position.width);
        } else if (position.index == 0) {
            best = position.width;
            break;
        }
    }
    // best is still -1 when no aperture helped, and a stored width of 0 does not count as one
    // either. Both cases fall back to the width of the frame.
    return best > 0 ? best : frameWidth;
}

bool CFrameManager::HasVariantPosition(FrameId frameId, FrameId variantId) const {
    return std::any_of(m_positions.begin(), m_positions.end(), [&](const HolderPosition& position) {
        return position.variantId == variantId && position.hasGeometry && IsPositionOf(position, frameId);
    });
}

// Picks a range of indexes first, then filters it by kind. The result can be empty only for
// kPositionsOfVariant, when the variant describes none of the positions.
std::int32_t CFrameManager::ListFramePositions(FrameId frameId, FrameId variantId, std::int32_t kind,
                                               std::vector<FramePosition>& positions) const {
    positions.clear();
    std::int32_t first = GetDefaultVariant(frameId);
    if (first == -1) {
        // The frame has no holder position on this model, so it is listed alone with index -1,
        // whatever the kind and the variant.
        positions.emplace_back(frameId, -1);
        return 1;
    }

    // The count serves as the highest index, which holds while positions are numbered without
    // gaps. A holder with indexes 0 to 4 gives 4, or 5 when the whole is counted; index 5 then has
    // no record and is dropped by the aperture test below.
    std::int32_t last = CountFrameVariants(frameId, kind == kPositionsOfVariant);
    if (last >= 2 && kind == kAllPositions) {
        // A holder with several positions is listed without its whole, from index 1 on. The feeder
        // is the exception and gets exactly the indexes 0 and 1.
        first = frameId == kFrameFeeder ? 0 : 1;
        if (frameId == kFrameFeeder) last = 1;
    } else if (last >= 2 && kind == kPositionsWithGeometry) {
        // When no position has an aperture this gives -1, and the loop then lists just the frame
        // alone.
        first = GetDefaultVariant(frameId, true);
    }
    // The upper bound is never below first, so a frame whose only position has index 3 (count 1)
    // still gets one pass. The first index passes without an aperture, but for kPositionsOfVariant
    // it must still belong to the variant.
    for (std::int32_t index = first; index <= std::max(first, last); ++index) {
        const bool counts = index == first || kind == kAllPositions || HasPositionGeometry(frameId, index);
        if (!counts || (kind == kPositionsOfVariant && ResolveFrameId(frameId, index) != variantId)) continue;
        positions.emplace_back(frameId, index);
    }
    return static_cast<std::int32_t>(positions.size());
}

// --- Look-ups by holder code ---

FrameId CFrameManager::FindFrameForCode(std::int32_t code, std::int32_t index) const {
    // Three answers are possible: the frame, kNoFrameForScanner when the code is known but not
    // with this index on this model, and kUnknownHolderCode when no record has the code. Aliases
    // take part here, unlike in the look-ups by frame.
    FrameId answer = kUnknownHolderCode;
    for (const HolderPosition& position : m_positions) {
        if (position.holderCode != code) continue;
        if (position.index == index && (position.modelMask & GetModelBit())) return position.frameId;
        answer = kNoFrameForScanner;
    }
    return answer;
}

FrameId CFrameManager::GetFrameForCode(std::int32_t code, std::int32_t index, float& offset) const {
    const FrameId frameId = FindFrameForCode(code, index);
    offset = frameId == kUnknownHolderCode ? 0.0f : GetFrameFactor(frameId, index);
    return frameId;
}

// Unlike FindPosition this looks at neither the model mask nor the alias flag, so it works
// whatever scanner is connected.
const HolderPosition* CFrameManager::FindCode(std::int32_t code, std::int32_t index) const {
    const auto found =
        std::find_if(m_positions.begin(), m_positions.end(), [&](const HolderPosition& position) {
            return position.holderCode == code && position.index == index;
        });
    return found == m_positions.end() ? nullptr : &*found;
}

HolderPosition* CFrameManager::FindCodeToChange(std::int32_t code, std::int32_t index) {
    return const_cast<HolderPosition*>(FindCode(code, index));
}

FrameId CFrameManager::GetFrameOfCustomCode(std::int32_t code) const {
    const HolderPosition* position = IsTargetRange(code) ? FindCode(code, 1) : nullptr;
    return position ? position->frameId : kNoFrame;
}

bool CFrameManager::IsTargetCode(std::int32_t code) const {
    if (!IsTargetRange(code)) return false;
    const HolderPosition* position = FindCode(code, 1);
    // A code without a position 1 is still free and counts as a target. Only an alias at position
    // 1 rules the code out.
    return !position || !position->alias;
}

// Gives the code of the first record in list order, for whatever model, and 0 when the frame has
// none. DeleteCode and RenumberPositions ignore 0, so the result can be handed on unchecked.
std::uint16_t CFrameManager::GetHolderCode(FrameId frameId) const {
    for (const HolderPosition& position : m_positions) {
        if (!position.alias && position.frameId == frameId) return position.holderCode;
    }
    return 0;
}

// --- Custom positions ---

void CFrameManager::SortPositions() {
    std::stable_sort(m_positions.begin(), m_positions.end(), IsBeforeByCode);
}

std::uint16_t CFrameManager::NextFreeHolderCode() {
    SortPositions();
    std::uint16_t code = 2048;
    for (const HolderPosition& position : m_positions) {
        // Codes outside 2048 to 4095 belong to other ranges and must not move the candidate.
        if (position.holderCode < 2048 || position.holderCode > 4095) continue;
        // The candidate is always above the codes already passed, so the first larger code proves
        // it free. A holder with several records moves it once for each: codes 2048, 2048, 2051
        // give 2050, which is unused although 2049 is too.
        if (position.holderCode > code) break;
        ++code;
    }
    return code;
}

void CFrameManager::AddPosition(std::uint16_t code, std::uint8_t index, FrameId frameId, FrameId variantId,
                                float offset, std::uint16_t modelMask) {
    // For a new code, a first call with index 1 adds the record. A second call only turns that
    // record into index 0 and drops its own arguments. A third call finds no position 1 any more
    // and adds its record.
    if (HolderPosition* first = FindCodeToChange(code, 1)) {
        first->index = 0;
        return;
    }
    HolderPosition position;
    position.holderCode = code;
    position.index = index;
    position.hasGeometry = false;
    position.frameId = frameId;
    position.variantId = variantId;
    position.offset = offset;
    position.modelMask = modelMask;
    m_positions.push_back(position);
}

// Code and index together are the key: a match is overwritten, otherwise a record is appended. The
// geometry values are not touched, so SetPositionGeometry has to follow for them.
void CFrameManager::AddOrUpdatePosition(std::uint16_t code, std::uint8_t index, bool hasGeometry,
                                        FrameId frameId, FrameId variantId, float offset,
                                        std::uint16_t modelMask) {
    HolderPosition* position = FindCodeToChange(code, index);
    if (!position) {
        m_positions.emplace_back();
        position = &m_positions.back();
    }
    position->holderCode = code;
    position->alias = false;
    position->index = index;
    position->hasGeometry = hasGeometry;
    position->frameId = frameId;
    position->variantId = variantId;
    position->offset = offset;
    position->modelMask = modelMask;
}

void CFrameManager::SetPositionGeometry(std::uint16_t code, std::uint8_t index, float scanStart, float width,
                                        float length) {
    HolderPosition* position = FindCodeToChange(code, index);
    // The record must exist already; values for an unknown position are dropped. hasGeometry is
    // not changed here, so the values take effect only if AddOrUpdatePosition has set it.
    if (!position) return;
    position->scanStart = scanStart;
    position->width = width;
    position->length = length;
}

void CFrameManager::SetOffsetForVariant(FrameId variantId, float offset) {
    // Built-in frames keep the offsets of their positions.
    if (variantId < kFirstCustomFrame) return;
    for (HolderPosition& position : m_positions) {
        if (position.variantId == variantId) position.offset = offset;
    }
}

void CFrameManager::RenumberPositions(std::uint16_t code) {
    if (!IsCustomCode(code)) return;
    // The sort brings the records of the code together, so that first and end enclose all of them,
    // in the order of their old indexes.
    SortPositions();
    const auto hasCode = [&](const HolderPosition& position) { return position.holderCode == code; };
    const auto first = std::find_if(m_positions.begin(), m_positions.end(), hasCode);
    const auto end = std::find_if_not(first, m_positions.end(), hasCode);
    if (first == end) return;
    // 0 is the whole of a holder with several positions.
    std::uint8_t index = end - first == 1 ? 1 : 0;
    for (auto position = first; position != end; ++position) {
        position->index = index++;
    }
    // Links hold a copy of the position number, so they must be set again after the indexes have
    // changed.
    ApplyFrameLinks(std::prev(end)->frameId);
}

void CFrameManager::DeleteCode(std::uint16_t code) {
    if (!IsCustomCode(code)) return;
    std::erase_if(m_positions, [&](const HolderPosition& position) {
        return position.holderCode == code && !position.alias;
    });
}

void CFrameManager::DeleteVariant(FrameId variantId) {
    if (variantId < kFirstCustomFrame) return;
    // Stays 0 when nothing is erased, and RenumberPositions then does nothing.
    std::uint16_t code = 0;
    std::erase_if(m_positions, [&](const HolderPosition& position) {
        if (position.variantId != variantId) return false;
        code = position.holderCode;
        return true;
    });
    RenumberPositions(code);
}

void CFrameManager::DeleteFramePositions(FrameId frameId) {
    if (frameId < kFirstCustomFrame) return;
    std::erase_if(m_positions, [&](const HolderPosition& position) {
        // A frame can own a holder or describe a position on another frame's holder; both kinds of
        // record go. Remaining positions keep their indexes, as no renumbering follows.
        return position.frameId == frameId || position.variantId == frameId;
    });
}

void CFrameManager::DetachCustomFrame(FrameId id) {
    if (id < kFirstCustomFrame) return;
    // The code must be looked up before its records are erased, because they are the only place
    // that ties it to the frame.
    DeleteCode(GetHolderCode(id));
    Unlink(id);
}

void CFrameManager::ApplyFrameLinks(FrameId frameId) {
    for (const HolderPosition& position : m_positions) {
        // Only links between two custom frames are kept; records that involve a built-in frame are
        // passed over.
        if (position.frameId < kFirstCustomFrame || position.variantId < kFirstCustomFrame) continue;
        if (frameId != kNoFrame && position.frameId != frameId) continue;
        const FrameFormat* frame = FindCustomFrame(position.frameId);
        // The name is stored as a copy, so a renamed holder frame shows in the links only after
        // another call. If one variant has several positions, the last in list order decides.
        SetLink(position.variantId, position.index, frame ? frame->name : std::string(), position.frameId);
    }
}

void CFrameManager::Unlink(FrameId frameId) {
    for (FrameFormat& frame : m_frames) {
        if (frame.linkId != frameId) continue;
        frame.linkId = kNoFrame;
        frame.linkPosition = 0;
        frame.linkName.clear();
    }
}

void CFrameManager::SetLink(FrameId frameId, std::uint8_t position, const std::string& name, FrameId linkId) {
    FrameFormat* frame = FindCustomFrame(frameId);
    if (!frame) return;
    frame->linkId = linkId;
    frame->linkPosition = position;
    frame->linkName = name;
}

// --- The stored form ---

void CFrameManager::WritePositions(CStream& stream) const {
    // Works on a sorted copy, because a const method cannot sort the list itself. Built-in
    // positions are left out.
    std::vector<HolderPosition> custom;
    std::copy_if(m_positions.begin(), m_positions.end(), std::back_inserter(custom),
                 [](const HolderPosition& position) { return position.IsCustom(); });
    std::stable_sort(custom.begin(), custom.end(), IsBeforeByCode);

    stream.WriteInt16(static_cast<std::int16_t>(custom.size()));
    for (const HolderPosition& position : custom) {
        stream.WriteUInt16(position.holderCode);
        stream.WriteUInt8(position.index);
        stream.WriteBool(position.hasGeometry);
        stream.WriteFloat(position.offset);
        stream.WriteInt16(static_cast<std::int16_t>(position.frameId));
        stream.WriteInt16(static_cast<std::int16_t>(position.variantId));
        stream.WriteUInt16(position.modelMask);
    }
    // The geometry follows as a second list with its own count and repeats code and index, by
    // which ReadPositionGeometry finds the records again.
    stream.WriteInt16(static_cast<std::int16_t>(custom.size()));
    for (const HolderPosition& position : custom) {
        stream.WriteUInt16(position.holderCode);
        stream.WriteUInt8(position.index);
        stream.WriteFloat(position.scanStart);
        stream.WriteFloat(position.width);
        stream.WriteFloat(position.length);
    }
}

void CFrameManager::ReadPositions(CStream& stream) {
    const std::int16_t count = stream.ReadInt16();
    for (std::int16_t i = 0; i < count; ++i) {
        const std::uint16_t code = stream.ReadUInt16();
        const std::uint8_t index = stream.ReadUInt8();
        const bool hasGeometry = stream.ReadBool();
        const float offset = stream.ReadFloat();
        const FrameId frameId{stream.ReadInt16()};
        const FrameId variantId{stream.ReadInt16()};
        // Only the last read may stand inside the call. C++ does not fix the order in which
        // arguments are evaluated, so several reads there could take the fields in the wrong
        // order.
        AddOrUpdatePosition(code, index, hasGeometry, frameId, variantId, offset, stream.ReadUInt16());
    }
}

// Must run after ReadPositions, since SetPositionGeometry drops values for positions that are not
// in the list yet.
void CFrameManager::ReadPositionGeometry(CStream& stream) {
    const std::int16_t count = stream.ReadInt16();
    for (std::int16_t i = 0; i < count; ++i) {
        const std::uint16_t code = stream.ReadUInt16();
        const std::uint8_t index = stream.ReadUInt8();
        const float scanStart = stream.ReadFloat();
        const float width = stream.ReadFloat();
        SetPositionGeometry(code, index, scanStart, width, stream.ReadFloat());
    }
}

// --- Film strips ---

float GetStripPitch(char format) {
    switch (format) {
        case '-':
            return 3.6f;
        case '2':
            return 8.5f;
        case '3':
            return 4.2f;
        case '4':
            return 5.5f;
        case '5':
            return 7.0f;
        case '6':
            return 7.5f;
        default:
            // An unknown format gives 0, so a caller must check before dividing by the pitch.
            // GetStripGap differs and returns 0.1 for such a format.
            return 0.0f;
    }
}

float GetStripGap(char format) {
    if (format == '-') return 0.15f;
    return format >= '2' && format <= '6' ? 0.5f : 0.1f;
}
