// The list of frames: look-ups, custom frames, the lists that show frames, and the stored form.

#include "engine/imagemodel/frames/frame_manager.h"

#include <algorithm>
#include <cctype>
#include <tuple>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_strict.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/imagemodel/frames/frame_scanner.h"
#include "engine/imagemodel/frames/frame_tables.h"

namespace {

// The first name in the string table.
constexpr std::int32_t kFirstFrameNameString = 31000;
// Applied to names that come from a stream: ReadCustomFrame cuts them to this many characters
// before the frame is stored.
constexpr std::size_t kMaxNameLength = 31;

// Holder frames whose custom frames keep their own width on models with the alternate optics.
constexpr std::int32_t kHoldersOfAnyWidth[] = {13, 14, 15, 28, 31, 44, 45, 50};

// Model bits that share a rule for the holder kind to scan with.
constexpr std::int32_t kModelsWithOwnHolders = 0x43;
// A model's bit is 1 << (model - 1), so model 7 is 1 << 6 = 0x40. It is also one of the bits in
// 0x43, next to models 1 and 2.
constexpr std::int32_t kModel7 = 0x40;
constexpr std::int32_t kModel13 = 0x1000;
constexpr std::int32_t kModelsWithStandardHolder = 0x420;
// 0xA1C has bits 2, 3, 4, 9 and 11 set, which are models 3, 4, 5, 10 and 12. GetHolderType tests
// these groups one after the other, so a model put into two of them gets the rule of the group
// tested first.
constexpr std::int32_t kModelsWithTransmissionHolder = 0xA1C;
constexpr std::int32_t kModelsWithDrum = 0x180;
// Models 7, 8 and 9. This mask overlaps the groups above because it serves another purpose: on
// these models RebuildFrameList also puts a separator between two categories.
constexpr std::int32_t kFlatbedModels = 0x1C0;

// The message factory has the first say; without one, or when it gives an empty text, the string
// table is asked. Name numbers count from 1, so number 1 leads to string 31000 and number 5 to
// 31004.
std::string GetShownName(const BuiltInFrame& frame) {
    const std::string name =
        gMessageFactory ? gMessageFactory->GetMessage(kMessFrameName, frame.nameNumber) : "";
    if (!name.empty()) return name;
    return GetLocalizedString(frame.englishName, kFirstFrameNameString + frame.nameNumber - 1);
}

// linkPosition and linkName are not taken from the table and keep their defaults here. The name is
// looked up now and stored, so it does not follow a later change of language by itself.
FrameFormat MakeFrame(const BuiltInFrame& builtIn) {
    FrameFormat frame;
    frame.id = FrameId{builtIn.id};
    frame.holderKind = FrameId{builtIn.holderKind};
    frame.offset = builtIn.offset;
    frame.widthA = builtIn.widthA;
    frame.widthB = builtIn.widthB;
    frame.widthC = builtIn.widthC;
    frame.widthD = builtIn.widthD;
    frame.length = builtIn.length;
    frame.modelMask = builtIn.modelMask;
    frame.enabledMask = builtIn.enabledMask;
    frame.reflective = builtIn.reflective;
    frame.category = FrameCategory{builtIn.category};
    frame.name = GetShownName(builtIn);
    frame.linkId = FrameId{builtIn.linkId};
    frame.sortOrder = builtIn.sortOrder;
    return frame;
}

// Designated initializers have to follow the order in which HolderPosition declares its fields;
// moving a field there means moving it here too.
HolderPosition MakePosition(const BuiltInPosition& builtIn) {
    return {.holderCode = builtIn.holderCode,
            .alias = builtIn.alias,
            .index = builtIn.index,
            .hasGeometry = builtIn.hasGeometry,
            .frameId = FrameId{builtIn.frameId},
            .variantId = FrameId{builtIn.variantId},
            .offset = builtIn.offset,
            .scanStart = builtIn.scanStart,
            .width = builtIn.width,
            .length = builtIn.length,
            .modelMask = builtIn.modelMask};
}

// Optics class 1 chooses between widthD and widthC. Any other class, the 0 used without a scanner
// included, gets widthA whatever alternateOptics says.
float GetWidth(const FrameFormat& frame, std::int32_t opticsClass, bool alternateOptics) {
    if (opticsClass != 1) return frame.widthA;
    return alternateOptics ? frame.widthD : frame.widthC;
}

// The frame moves back, and then shrinks, until it lies on the holder.
void MoveOntoHolder(FrameFormat& frame, float holderLength) {
    // On a holder of 25 cm, offset 20 and length 10 reach 5 too far, so the frame moves back to 15
    // at full length. Offset 2 and length 30 reach 7 too far, which gives offset -5, and the next
    // step makes that offset 0 and length 25.
    const float excess = frame.offset + frame.length - holderLength;
    if (excess > 0) frame.offset -= excess;
    // A negative offset, from the move above or from the caller, means that this much of the frame
    // lies before the holder. That part is cut off the length, so the far end stays where it was.
    if (frame.offset < 0) {
        frame.length += frame.offset;
        frame.offset = 0.0f;
    }
    // A frame that lay wholly before the holder would end up with a negative length: offset -8 and
    // length 6 give -2, which becomes 0.
    frame.length = std::max(frame.length, 0.0f);
}

// A linked frame is shown under the name of the frame it belongs to. The result refers into the
// frame passed in and lives no longer than that.
const std::string& GetDisplayName(const FrameFormat& frame) {
    return frame.linkId == kNoFrame ? frame.name : frame.linkName;
}

// Built-in frames come before custom ones. This order gives RebuildFrameList its groups, which it
// finds by comparing neighbours.
bool IsBeforeByCategory(const FrameFormat& left, const FrameFormat& right) {
    if (left.IsCustom() != right.IsCustom()) return right.IsCustom();
    if (left.IsCustom()) {
        // Of frames with the same name those without a link come first, by id.
        const auto key = [](const FrameFormat& frame) {
            // kNoFrame is -1, so unlinked frames sort before linked ones of the same name. Linked
            // frames with equal name and link compare as equal here, and the stable sort leaves
            // them in the order they had.
            return std::tuple(UpperCase(frame.name), frame.linkId, frame.linkId == kNoFrame ? frame.id : 0);
        };
        return key(left) < key(right);
    }
    const auto key = [](const FrameFormat& frame) {
        // Slides count as film, so the two mix by size in the list and do not form two blocks.
        const FrameCategory category = frame.category == kCategorySlide ? kCategoryFilm : frame.category;
        return std::tuple(category, frame.reflective, frame.widthD, frame.length);
    };
    return key(left) < key(right);
}

// Built-in frames follow their sortOrder, custom ones the name they are shown under. As linked
// frames carry the name of their main frame, a main frame is followed by its linked frames,
// ordered by link and then by position.
bool IsBeforeForDisplay(const FrameFormat& left, const FrameFormat& right) {
    if (left.IsCustom() != right.IsCustom()) return right.IsCustom();
    if (!left.IsCustom()) return left.sortOrder < right.sortOrder;
    const auto key = [](const FrameFormat& frame) {
        const bool linked = frame.linkId != kNoFrame;
        return std::tuple(UpperCase(GetDisplayName(frame)), linked, linked ? frame.linkId : frame.id,
                          frame.linkPosition);
    };
    return key(left) < key(right);
}

}  // namespace

// The manager is built on the first call, and its constructor fetches the frame names. The message
// factory therefore has to exist before that call if the names are to come from it.
CFrameManager& GetFrameManager() {
    static CFrameManager manager;
    return manager;
}

CFrameManager::CFrameManager() {
    m_positions.reserve(kBuiltInPositionCount);
    std::ranges::transform(kBuiltInPositions, std::back_inserter(m_positions), MakePosition);
    m_frames.reserve(kBuiltInFrameCount);
    std::transform(std::begin(kBuiltInFrames), std::end(kBuiltInFrames), std::back_inserter(m_frames),
                   MakeFrame);
}

// Without a scanner the result is 0, which matches no mask, so a test such as enabledMask &
// modelBit then fails for every frame.
std::int32_t CFrameManager::GetModelBit() const {
    return m_scanner ? m_scanner->GetModelBit() : 0;
}

// --- Look-ups ---

const FrameFormat* CFrameManager::FindFrame(FrameId id, bool validOnly) const {
    // Records may share an id and differ in their model mask. With validOnly the first one that
    // suits the scanner and its holder is taken, without it simply the first in the present sort
    // order.
    for (const FrameFormat& frame : m_frames) {
        if (frame.id == id && (!validOnly || IsFrameValidForHolder(frame))) return &frame;
    }
    return nullptr;
}

// The cast is sound because this method is not const, so the frames are not const either. The
// pointer leads into m_frames: sorting puts another frame behind it, and adding or erasing frames
// can leave it dangling.
FrameFormat* CFrameManager::FindFrameToChange(FrameId id, bool validOnly) {
    return const_cast<FrameFormat*>(FindFrame(id, validOnly));
}

// Validity is not asked for, so a custom frame can be changed while another scanner or holder is
// in use. Built-in ids give null, which protects those frames from the methods that edit custom
// ones.
FrameFormat* CFrameManager::FindCustomFrame(FrameId id) {
    return id >= kFirstCustomFrame ? FindFrameToChange(id, false) : nullptr;
}

// A negative position means the frame itself; from 0 on, the id is first resolved to the frame for
// that position.
const FrameFormat* CFrameManager::FindFrameAt(FrameId id, std::int32_t position) const {
    return FindFrame(position >= 0 ? ResolveFrameId(id, position) : id);
}

// The frame that stands for a holder is the one that names itself as its holder kind. It is found
// whether or not the present scanner accepts it.
const FrameFormat* CFrameManager::FindHolderFrame(FrameId holderKind) const {
    const auto found = std::find_if(m_frames.begin(), m_frames.end(), [&](const FrameFormat& frame) {
        return frame.id == holderKind && frame.holderKind == holderKind;
    });
    return found == m_frames.end() ? nullptr : &*found;
}

bool CFrameManager::IsFrameValidForHolder(const FrameFormat& frame) const {
    // Before a scanner is known every frame may be chosen.
    if (!m_scanner || m_scanner->GetModel() == 0) return true;
    const std::int32_t modelBit = GetModelBit();
    if (!(frame.modelMask & modelBit)) return false;
    // Model 13 goes by the category of its holder. On other models the feeder decides in both
    // directions: with it just the kCategorySlideFeeder frames are valid, without it all but
    // those.
    if (modelBit == kModel13) {
        if (frame.category != m_scanner->GetHolderCategory()) return false;
    } else {
        const bool hasFeeder = m_scanner->GetHolderType() == kHolderStripFeeder;
        if ((frame.category == kCategorySlideFeeder) != hasFeeder) return false;
    }
    // A custom frame also needs a holder kind that the model has in its table; place 0 means that
    // it is not there.
    return !frame.IsCustom() || GetHolderKindPlace(frame.holderKind) > 0;
}

// Case is ignored. If several valid frames bear the name, the first in the present order wins, and
// that order depends on the last SortFrames call.
FrameId CFrameManager::FindFrameByName(const std::string& name) const {
    const std::string wanted = UpperCase(name);
    for (const FrameFormat& frame : m_frames) {
        if (UpperCase(frame.name) == wanted && IsFrameValidForHolder(frame)) return frame.id;
    }
    return kNoFrame;
}

// The value is the frame's width for the current optics, in centimetres, or 0 when no frame is
// found.
float CFrameManager::GetMaxResolution(FrameId id, std::int32_t position) const {
    const FrameFormat* frame = FindFrameAt(id, position);
    return frame ? GetCurrentWidth(*frame) : 0.0f;
}

float CFrameManager::GetCurrentWidth(const FrameFormat& frame) const {
    if (!m_scanner) return frame.widthA;
    return GetWidth(frame, m_scanner->GetOpticsClass(), m_scanner->HasAlternateOptics());
}

// The variant may raise the limit by no more than a tenth above its own value: a frame width of
// 6.3 with a variant value of 5 gives 5.5, while a variant value of 6 leaves 6.3.
float CFrameManager::GetEffectiveMaxResolution(FrameId id, std::int32_t position) const {
    return std::min(GetMaxResolution(id, position), 1.1f * GetVariantMaxResolution(id, position));
}

float CFrameManager::GetFrameLength(FrameId id, std::int32_t position) const {
    const FrameFormat* frame = FindFrameAt(id, position);
    return frame ? frame->length : 0.0f;
}

std::string CFrameManager::GetFrameName(FrameId id, std::int32_t position) const {
    const FrameFormat* frame = FindFrameAt(id, position);
    return frame ? frame->name : std::string();
}

bool CFrameManager::IsReflective(FrameId id) const {
    const FrameFormat* frame = FindFrame(id);
    return frame && frame->reflective;
}

FrameCategory CFrameManager::GetCategory(FrameId id) const {
    const FrameFormat* frame = FindFrame(id);
    return frame ? frame->category : kCategoryFilm;
}

FrameId CFrameManager::GetHolderKind(FrameId id) const {
    const FrameFormat* frame = FindFrame(id);
    return frame ? frame->holderKind : kNoFrame;
}

FrameId CFrameManager::GetLinkId(FrameId id) const {
    const FrameFormat* frame = FindFrame(id);
    return frame ? frame->linkId : kNoFrame;
}

// Picks the holder to scan the frame with, which on many models is not the frame's own holderKind.
// Reflective frames are settled first, so a print is not given one of the film holders below.
FrameId CFrameManager::GetHolderType(FrameId id) const {
    const FrameFormat* frame = FindFrame(id);
    if (!frame) return kNoFrame;
    const std::int32_t modelBit = GetModelBit();
    if (frame->reflective || (modelBit & kModelsWithOwnHolders) || modelBit == kModel13) {
        return frame->holderKind;
    }
    const bool isPlainFilm = frame->category == kCategoryFilm;
    if (modelBit & kModelsWithStandardHolder) return isPlainFilm ? kFrameStandardHolder : frame->holderKind;
    if (modelBit & kModelsWithTransmissionHolder) return isPlainFilm ? kFrameTransmission : frame->holderKind;
    if (modelBit & kModelsWithDrum) return isPlainFilm ? kFrameDrumTransmission : kFrameFlatbedTransmission;
    // The groups above cover models 1 to 13, so this is reached when no scanner is set, or for a
    // higher model.
    return kNoFrame;
}

FrameId CFrameManager::GetDefaultFrame() const {
    if (!m_scanner) return kFrame60x60;
    if (m_scanner->GetModelBit() == kModel13) {
        switch (m_scanner->GetHolderCategory()) {
            case kCategoryStrip:
                return kFrameStrip24x36;
            case kCategoryMediumFormat:
                return kFrame60x90MediumFormat;
            default:
                return kFrame60x60;
        }
    }
    const bool hasSlideFeeder =
        m_scanner->GetProtocolClass() == 2 && m_scanner->GetStatusHolderByte() == kHolderStripFeeder;
    return hasSlideFeeder ? kFrameFeeder : kFrame60x60;
}

namespace {

const HolderLimits* FindHolderLimits(std::int32_t modelBit, FrameCategory category) {
    // The callers use the category as an index into maxLength and maxWidth, so values outside the
    // arrays, such as kNoCategory (-2), have to be stopped here.
    if (category < 0 || category >= kCategoryCount) return nullptr;
    const auto found = std::find_if(std::begin(kHolderLimits), std::end(kHolderLimits),
                                    [&](const HolderLimits& limits) { return limits.modelMask & modelBit; });
    return found == std::end(kHolderLimits) ? nullptr : found;
}

const HolderKinds* FindHolderKinds(std::int32_t modelBit) {
    const auto found = std::find_if(std::begin(kHolderKinds), std::end(kHolderKinds),
                                    [&](const HolderKinds& kinds) { return kinds.modelMask & modelBit; });
    return found == std::end(kHolderKinds) ? nullptr : found;
}

}  // namespace

float CFrameManager::GetMaxHolderLength(FrameCategory category) const {
    const HolderLimits* limits = FindHolderLimits(GetModelBit(), category);
    return limits ? limits->maxLength[category] : 0.0f;
}

float CFrameManager::GetMaxHolderWidth(FrameCategory category) const {
    const HolderLimits* limits = FindHolderLimits(GetModelBit(), category);
    return limits ? limits->maxWidth[category] : 0.0f;
}

// Places count from 1, so 0 can say that the model does not take this kind. GetHolderKindAt is the
// reverse and subtracts the 1 again.
std::int32_t CFrameManager::GetHolderKindPlace(FrameId holderKind) const {
    const HolderKinds* kinds = FindHolderKinds(GetModelBit());
    if (!kinds) return 0;
    const auto end = kinds->kinds + kinds->kindCount;
    const auto found = std::find(kinds->kinds, end, holderKind);
    return found == end ? 0 : static_cast<std::int32_t>(found - kinds->kinds) + 1;
}

FrameId CFrameManager::GetHolderKindAt(std::int32_t place) const {
    const HolderKinds* kinds = FindHolderKinds(GetModelBit());
    return kinds && place >= 1 && place <= kinds->kindCount ? FrameId{kinds->kinds[place - 1]} : kNoFrame;
}

float CFrameManager::GetMaxAspectRatio() const {
    float largest = 0.0f;
    for (const FrameFormat& frame : m_frames) {
        // The width check keeps frames with no real width from giving a huge ratio or a division
        // by zero.
        if (!frame.IsCustom() && frame.widthC > 0.1f)
            largest = std::max(largest, frame.length / frame.widthC);
    }
    return largest;
}

bool CFrameManager::SnapWidth(float& width) {
    // Sorting by id puts the built-in frames first, so the loop may stop at the first custom one.
    // It also reorders m_frames for everyone else.
    SortFrames(kSortById);
    for (const FrameFormat& frame : m_frames) {
        if (frame.IsCustom()) break;
        const float frameWidth = GetCurrentWidth(frame);
        // The first frame by id within 0.1 cm wins, not the nearest: for 6.30, a frame of 6.25
        // with a lower id beats one of 6.31. Without a match the caller's width stays as it was.
        if (std::abs(frameWidth - width) < 0.1f) {
            width = frameWidth;
            return true;
        }
    }
    return false;
}

// --- Custom frames ---

// The scanners that take a holder kind when nothing else is known of a frame.
std::uint16_t CFrameManager::GetDefaultModelMask(FrameId holderKind) const {
    // These kinds and the flatbed range below get a fixed mask. Other kinds take over the mask of
    // their holder frame; if there is none, the mask is 0 and the frame is valid for no known
    // scanner.
    if (holderKind == kFrame24x36 || holderKind == kFrame60x60 || holderKind == kFrame4x5 ||
        holderKind == kFrame120x170) {
        return kModelsWithOwnHolders;
    }
    if (holderKind >= kFrameFlatbed60x180 && holderKind <= kFrameFlatbedA3) return kModel7;
    const FrameFormat* holder = FindHolderFrame(holderKind);
    return holder ? holder->modelMask : 0;
}

FrameId CFrameManager::SetCustomFrame(FrameId holderKind, FrameId id, float offset, float width, float length,
                                      const std::string& name) {
    // kNoFrame asks for a new frame. This has to come before the look-up below, because finding a
    // free id sorts m_frames and would change what the pointer leads to.
    if (id == kNoFrame) id = NextFreeCustomFrameId();
    if (id < kFirstCustomFrame) return kNoFrame;
    const FrameFormat* existing = FindCustomFrame(id);
    // Starting from the existing frame keeps its link, its sort order and the widths for the other
    // optics.
    FrameFormat frame = existing ? *existing : FrameFormat();
    frame.id = id;
    frame.holderKind = holderKind;
    frame.modelMask = GetDefaultModelMask(holderKind);
    // An existing frame keeps its enabled mask, so editing it does not bring it back into lists
    // from which the user has removed it.
    if (!existing) frame.enabledMask = frame.modelMask;
    frame.name = name;
    frame.offset = offset;
    frame.length = length;
    // This and the width need holderKind to be set, and MoveOntoHolder needs the final offset and
    // length, so these steps come after the assignments above.
    TakeKindOfHolder(frame);
    SetCustomWidth(frame, width);
    if (const FrameFormat* holder = FindHolderFrame(holderKind)) {
        MoveOntoHolder(frame, GetMaxHolderLength(holder->category));
    }
    StoreCustomFrame(frame);
    return id;
}

void CFrameManager::TakeKindOfHolder(FrameFormat& frame) const {
    const FrameFormat* holder = FindHolderFrame(frame.holderKind);
    frame.reflective = holder && holder->reflective;
    frame.category = holder ? holder->category : kCategoryFilm;
}

// Most holders are as wide as their frames.
void CFrameManager::SetCustomWidth(FrameFormat& frame, float width) const {
    const std::int32_t opticsClass = m_scanner ? m_scanner->GetModelOpticsClass() : 0;
    const bool alternateOptics = m_scanner && m_scanner->HasAlternateOptics();
    // The caller's width counts just with alternate optics and one of the listed holder kinds.
    // Otherwise the holder's own width replaces it, or 0 if the holder is unknown.
    const bool keepsWidth = alternateOptics && std::count(std::begin(kHoldersOfAnyWidth),
                                                          std::end(kHoldersOfAnyWidth), frame.holderKind);
    if (!keepsWidth) {
        const FrameFormat* holder = FindHolderFrame(frame.holderKind);
        width = holder ? GetWidth(*holder, opticsClass, alternateOptics) : 0.0f;
    }
    // One of the four widths is written, the one for the optics in use; the other three keep their
    // values.
    if (opticsClass == 1) {
        (alternateOptics ? frame.widthD : frame.widthC) = width;
    } else {
        (alternateOptics ? frame.widthB : frame.widthA) = width;
    }
}

void CFrameManager::StoreCustomFrame(const FrameFormat& frame) {
    // A frame with a known id is replaced in place, so ids of custom frames stay unique. A new one
    // is appended, which can move the whole list in memory and make older pointers into it
    // invalid.
    if (FrameFormat* existing = FindCustomFrame(frame.id)) {
        *existing = frame;
    } else {
        m_frames.push_back(frame);
    }
    SetChanged();
}

void CFrameManager::CopyAsCustomFrame(FrameId id, FrameId sourceId, const std::string& name) {
    const FrameFormat* source = FindFrame(sourceId);
    if (!source || id < kFirstCustomFrame) return;
    // Copied by value because source leads into m_frames, which StoreCustomFrame may change. The
    // copy keeps the size and the category, but gets the holder for the present scanner and loses
    // its link, so it stands on its own.
    FrameFormat frame = *source;
    frame.id = id;
    frame.holderKind = GetHolderType(sourceId);
    frame.modelMask = frame.enabledMask = GetDefaultModelMask(frame.holderKind);
    frame.name = name;
    frame.linkId = kNoFrame;
    frame.linkPosition = 0;
    frame.linkName.clear();
    frame.sortOrder = 0;
    StoreCustomFrame(frame);
}

void CFrameManager::DeleteCustomFrame(FrameId id) {
    // Keeps built-in frames from being erased; an unknown custom id changes nothing.
    if (id < kFirstCustomFrame) return;
    const auto found = std::find_if(m_frames.begin(), m_frames.end(),
                                    [&](const FrameFormat& frame) { return frame.id == id; });
    if (found != m_frames.end()) m_frames.erase(found);
}

FrameId CFrameManager::NextFreeCustomFrameId() {
    // The search for the lowest gap relies on this order: ids 100, 101 and 103 move id to 101,
    // then to 102, which is free. Unsorted, 101 before 100 would yield 101, which is taken.
    SortFrames(kSortById);
    FrameId id = kFirstCustomFrame;
    for (const FrameFormat& frame : m_frames) {
        if (frame.id == id) id = FrameId{id + 1};
    }
    return id;
}

void CFrameManager::RenameCustomFrame(FrameId id, const std::string& name) {
    if (FrameFormat* frame = FindCustomFrame(id)) {
        frame->name = name;
        SetChanged();
    }
}

// --- Which frames the lists show ---

void CFrameManager::EnableFrame(FrameId id, bool enabled) {
    FrameFormat* frame = FindFrameToChange(id, true);
    const std::uint16_t modelBit = static_cast<std::uint16_t>(GetModelBit());
    if (!frame || static_cast<bool>(frame->enabledMask & modelBit) == enabled) return;
    // The check above has made sure that the bit differs from the wish, so flipping it sets the
    // right state. The bits of other models stay untouched.
    frame->enabledMask ^= modelBit;
    SetChanged();
}

void CFrameManager::SetEnabledMask(FrameId id, std::uint16_t modelMask, std::uint16_t enabledMask) {
    for (FrameFormat& frame : m_frames) {
        // The id alone is not enough, as records can share it. A stored setting whose model mask
        // no longer matches any frame is passed over.
        if (frame.id != id || frame.modelMask != modelMask) continue;
        frame.enabledMask = enabledMask;
        return SetChanged();
    }
}

void CFrameManager::RestoreEnabledFrames() {
    const std::int32_t modelBit = GetModelBit();
    for (const BuiltInFrame& builtIn : kBuiltInFrames) {
        // Going through EnableFrame limits this to the current model and to frames valid for its
        // present holder. Custom frames keep their state.
        if (builtIn.modelMask & modelBit) EnableFrame(FrameId{builtIn.id}, builtIn.enabledMask & modelBit);
    }
}

void CFrameManager::RebuildFrameList(bool force) {
    if (!m_changed && !force) return;
    m_frameList.clear();
    SortFrames(kSortByCategory);
    const std::int32_t modelBit = GetModelBit();
    const FrameFormat* previous = nullptr;
    for (const FrameFormat& frame : m_frames) {
        if (!IsFrameValidForHolder(frame) || !(frame.enabledMask & modelBit)) continue;
        // previous is the last frame that was put into the list, so skipped frames cause no empty
        // groups and the list cannot start with a separator. Film, film, print, custom becomes
        // film, film, separator, print, separator, custom; custom frames are not divided among
        // themselves.
        const bool beginsGroup = previous && !previous->IsCustom() &&
                                 (frame.IsCustom() || frame.reflective != previous->reflective ||
                                  (frame.category != previous->category && (modelBit & kFlatbedModels)));
        if (beginsGroup) m_frameList.push_back(kFrameSeparator);
        m_frameList.push_back(frame.id);
        previous = &frame;
    }
    m_frameList.push_back(kEndOfFrames);
    m_changed = false;
}

// n counts all entries of the list from 0, built-in frames and separators included. Outside the
// list the end mark comes back, so a loop that waits for it stops in any case.
FrameId CFrameManager::GetCustomFrameId(std::int32_t n) const {
    return n >= 0 && n < static_cast<std::int32_t>(m_frameList.size()) ? m_frameList[n] : kEndOfFrames;
}

// This reorders m_frames itself, not a view of it, so it also decides which frame a first-match
// search finds. The sort is stable: frames that compare as equal keep their order.
void CFrameManager::SortFrames(std::int32_t order) {
    const auto sort = [this](auto isBefore) { std::stable_sort(m_frames.begin(), m_frames.end(), isBefore); };
    switch (order) {
        case kSortById:
            sort([](const FrameFormat& left, const FrameFormat& right) { return left.id < right.id; });
            break;
        case kSortByName:
            sort([](const FrameFormat& left, const FrameFormat& right) {
                return std::tuple(UpperCase(left.name), left.id) <
                       std::tuple(UpperCase(right.name), right.id);
            });
            break;
        case kSortByCategory:
            sort(IsBeforeByCategory);
            break;
        default:
            sort(IsBeforeForDisplay);
            break;
    }
}

std::vector<std::pair<FrameId, bool>> CFrameManager::GetFrameSelection(std::int32_t order) {
    SortFrames(order);
    const std::int32_t modelBit = GetModelBit();
    std::vector<std::pair<FrameId, bool>> selection;
    for (const FrameFormat& frame : m_frames) {
        // Ids 13 to 16 stand for the holders that GetHolderType hands out, and are not offered for
        // choice.
        const bool isHolder = frame.id >= kFrameTransmission && frame.id <= kFrameStandardHolder;
        if (isHolder || !IsFrameValidForHolder(frame)) continue;
        selection.emplace_back(frame.id, (frame.enabledMask & modelBit) != 0);
    }
    return selection;
}

std::int32_t CFrameManager::GetCustomFrameNumber(FrameId id) {
    if (id < kFirstCustomFrame || !FindFrame(ResolveFrameId(id, 1))) return 0;
    // GetCustomFrameByNumber has to sort and count in the same way, or a number would lead back to
    // another frame. Both count valid custom frames from 1, so 0 is free to mean none.
    SortFrames(kSortByName);
    std::int32_t number = 0;
    for (const FrameFormat& frame : m_frames) {
        if (frame.IsCustom() && IsFrameValidForHolder(frame)) ++number;
        if (frame.id == id) return number;
    }
    return 0;
}

FrameId CFrameManager::GetCustomFrameByNumber(std::int32_t number) {
    SortFrames(kSortByName);
    std::int32_t current = 0;
    for (const FrameFormat& frame : m_frames) {
        // The order of the tests matters: current goes up just for custom frames that are valid.
        if (frame.IsCustom() && IsFrameValidForHolder(frame) && ++current == number) return frame.id;
    }
    return kNoFrame;
}

// --- The stored form ---

void CFrameManager::Write(CStream& stream) const {
    // Pointers are sorted here because the method is const and must leave the order of m_frames
    // alone.
    std::vector<const FrameFormat*> builtIn;
    std::vector<const FrameFormat*> custom;
    for (const FrameFormat& frame : m_frames) {
        (frame.IsCustom() ? custom : builtIn).push_back(&frame);
    }
    const auto hasLowerId = [](const FrameFormat* left, const FrameFormat* right) {
        return left->id < right->id;
    };
    std::stable_sort(builtIn.begin(), builtIn.end(), hasLowerId);
    std::stable_sort(custom.begin(), custom.end(), hasLowerId);

    stream.WriteUInt8(GetVersion());
    stream.WriteInt16(static_cast<std::int16_t>(builtIn.size()));
    // Of a built-in frame just the user's choice is stored, with the model mask that
    // SetEnabledMask needs to find the right record again.
    for (const FrameFormat* frame : builtIn) {
        stream.WriteInt16(static_cast<std::int16_t>(frame->id));
        stream.WriteUInt16(frame->modelMask);
        stream.WriteUInt16(frame->enabledMask);
    }
    stream.WriteInt16(static_cast<std::int16_t>(custom.size()));
    for (const FrameFormat* frame : custom) {
        // Ids are stored in 16 bits. The order and types of these fields must match
        // ReadCustomFrame exactly. widthA and widthC are not written; on reading they come from
        // the frame of the holder kind.
        stream.WriteInt16(static_cast<std::int16_t>(frame->id));
        stream.WriteInt16(static_cast<std::int16_t>(frame->holderKind));
        stream.WriteFloat(frame->offset);
        stream.WriteFloat(frame->widthB);
        stream.WriteFloat(frame->widthD);
        stream.WriteFloat(frame->length);
        stream.WriteUInt16(frame->modelMask);
        stream.WriteUInt16(frame->enabledMask);
        stream.WriteString(frame->name);
    }
    WritePositions(stream);
}

void CFrameManager::Read(CStream& stream) {
    m_readVersion = stream.ReadUInt8();
    CStreamStrict record(stream);
    // All reading goes into a copy that replaces this object at the end, so if a read throws, the
    // lists stay as they were. The copy starts with the present frames, so stored data is merged
    // into them.
    CFrameManager read = *this;
    read.ReadEnabledMasks(record);
    read.ReadCustomFrames(record);
    read.ReadPositions(record);
    // Records of version 1 have no geometry after the positions; asking for it would read past
    // their end.
    if (m_readVersion > 1) read.ReadPositionGeometry(record);
    read.ApplyFrameLinks(kNoFrame);
    *this = std::move(read);
}

void CFrameManager::ReadEnabledMasks(CStream& stream) {
    const std::int16_t count = stream.ReadInt16();
    for (std::int16_t i = 0; i < count; ++i) {
        const FrameId id{stream.ReadInt16()};
        // Read into a variable of its own because the order in which function arguments are
        // evaluated is not fixed, and two reads in one call could swap the masks.
        const std::uint16_t modelMask = stream.ReadUInt16();
        SetEnabledMask(id, modelMask, stream.ReadUInt16());
    }
}

void CFrameManager::ReadCustomFrames(CStream& stream) {
    const std::int16_t count = stream.ReadInt16();
    for (std::int16_t i = 0; i < count; ++i) {
        ReadCustomFrame(stream);
    }
}

void CFrameManager::ReadCustomFrame(CStream& stream) {
    FrameFormat frame;
    frame.id = FrameId{stream.ReadInt16()};
    frame.holderKind = FrameId{stream.ReadInt16()};
    frame.offset = stream.ReadFloat();
    frame.widthB = stream.ReadFloat();
    frame.widthD = stream.ReadFloat();
    frame.length = stream.ReadFloat();
    frame.modelMask = stream.ReadUInt16();
    frame.enabledMask = stream.ReadUInt16();
    frame.name = CutCharacters(stream.ReadString(), kMaxNameLength);
    // This check comes after the last field has been read, so a skipped record still leaves the
    // stream at the start of the next one. If the id is already in use, the frame in memory wins.
    if (!frame.IsCustom() || FindFrame(frame.id, false)) return;

    const FrameFormat* widths = FindFrame(frame.holderKind);
    frame.widthA = widths ? widths->widthA : 0.0f;
    frame.widthC = widths ? widths->widthC : 0.0f;
    // A record without a model mask would fit no scanner, so both masks get the default for its
    // holder kind.
    if (frame.modelMask == 0) {
        frame.modelMask = frame.enabledMask = GetDefaultModelMask(frame.holderKind);
    }
    // Reflective and category are not part of the record and are derived from the holder again.
    TakeKindOfHolder(frame);
    StoreCustomFrame(frame);
}
