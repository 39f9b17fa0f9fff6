// The film-holder frames of the program, built-in and custom, with the positions that holders have for them.
// Describes the scanner that is connected. One instance, GetFrameManager(), serves the program; one thread
// at a time uses it. Its binary form keeps the user's frames, positions and choice of shown frames.
//
// A frame can be asked for alone (position -1) or at a position of its holder, where another frame may
// describe it. Lengths and widths are in centimetres. Unknown frames return 0, false, -1 or an empty text.
// Only FindFrame, GetDefaultFrame and the look-ups without a position work before a scanner is connected.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "engine/foundation/streams/streamable.h"
#include "engine/imagemodel/frames/frame_format.h"

class CFrameScanner;

class CFrameManager : public CStreamable {
public:
    CFrameManager();

    // Throws std::runtime_error for data that end too early, and takes nothing of them.
    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    std::uint8_t GetVersion() const override { return 2; }

    // The connected scanner, not owned; null for none.
    void SetScanner(const CFrameScanner* scanner) { m_scanner = scanner; }
    const CFrameScanner* GetScanner() const { return m_scanner; }

    // --- Frames ---

    const std::vector<FrameFormat>& GetFrames() const { return m_frames; }
    // The first frame with the id; with validOnly the first that the connected scanner and holder take.
    const FrameFormat* FindFrame(FrameId id, bool validOnly = true) const;
    bool IsFrameValidForHolder(const FrameFormat& frame) const;
    FrameId FindFrameByName(const std::string& name) const;

    // The frame's width for the scanner's optics. The names come from a time when it told a resolution.
    float GetMaxResolution(FrameId id, std::int32_t position) const;
    // The same, but not much wider than the aperture.
    float GetEffectiveMaxResolution(FrameId id, std::int32_t position) const;
    float GetFrameLength(FrameId id, std::int32_t position) const;
    std::string GetFrameName(FrameId id, std::int32_t position) const;
    bool IsReflective(FrameId id) const;
    FrameCategory GetCategory(FrameId id) const;
    FrameId GetHolderKind(FrameId id) const;
    FrameId GetLinkId(FrameId id) const;
    // The holder kind to scan the frame with, -1 when there is none.
    FrameId GetHolderType(FrameId id) const;
    FrameId GetDefaultFrame() const;
    // The longest and widest area of a frame category on the connected model.
    float GetMaxHolderLength(FrameCategory category) const;
    float GetMaxHolderWidth(FrameCategory category) const;

    // Length / width of the most elongated built-in frame.
    float GetMaxAspectRatio() const;
    // Takes the width of a built-in frame that is less than 1 mm away; false when there is none.
    bool SnapWidth(float& width);

    // --- Custom frames ---

    // Makes a frame (id -1, or an id that is still free) or changes one; returns its id.
    FrameId SetCustomFrame(FrameId holderKind, FrameId id, float offset, float width, float length,
                           const std::string& name);
    void CopyAsCustomFrame(FrameId id, FrameId sourceId, const std::string& name);
    // Leaves it to the caller to call SetChanged.
    void DeleteCustomFrame(FrameId id);
    FrameId NextFreeCustomFrameId();
    void RenameCustomFrame(FrameId id, const std::string& name);

    // The holder kinds that the connected model takes for custom frames: the place of a kind, counted from
    // 1 (0 when it is not among them), and the kind at a place (-1).
    std::int32_t GetHolderKindPlace(FrameId holderKind) const;
    FrameId GetHolderKindAt(std::int32_t place) const;

    // --- Which frames the lists show ---

    void EnableFrame(FrameId id, bool enabled);
    void SetEnabledMask(FrameId id, std::uint16_t modelMask, std::uint16_t enabledMask);
    void RestoreEnabledFrames();

    // Lists that show frames ask for a rebuild before they read entries. An entry is a frame id or
    // kFrameSeparator; kEndOfFrames stands after the last.
    static constexpr FrameId kEndOfFrames{-1};
    static constexpr FrameId kFrameSeparator{-2};
    void RebuildFrameList(bool force = false);
    // The n-th entry, whatever kind of frame it is.
    FrameId GetCustomFrameId(std::int32_t n) const;
    void SetChanged() { m_changed = true; }
    bool IsChanged() const { return m_changed; }

    enum SortOrder { kSortById = 0, kSortByName = 1, kSortByCategory = 2, kSortForDisplay = 3 };
    void SortFrames(std::int32_t order);
    // Every valid frame with whether the lists show it.
    std::vector<std::pair<FrameId, bool>> GetFrameSelection(std::int32_t order);
    // Custom frames are numbered from 1 in the order of their names: the number of one (0 when it is
    // unknown, built in or not valid), and the frame with a number (-1).
    std::int32_t GetCustomFrameNumber(FrameId id);
    FrameId GetCustomFrameByNumber(std::int32_t number);

    // --- Holder positions ---

    const std::vector<HolderPosition>& GetPositions() const { return m_positions; }
    // How many positions the holder has for the frame, at least 1; withWhole counts the whole holder too.
    std::int32_t CountFrameVariants(FrameId frameId, bool withWhole) const;
    // The frame that describes a position, or the frame itself.
    FrameId ResolveFrameId(FrameId frameId, std::int32_t index) const;
    // Where the scan of a position starts along the holder.
    float GetFrameFactor(FrameId frameId, std::int32_t index) const;
    // The lowest index of the frame's positions, -1 for none.
    std::int32_t GetDefaultVariant(FrameId frameId, bool withGeometryOnly = false) const;
    bool HasPositionGeometry(FrameId frameId, std::int32_t index) const;
    float GetPositionScanStart(FrameId frameId, std::int32_t index) const;
    float GetPositionLength(FrameId frameId, std::int32_t index) const;
    // The width of the aperture at a position.
    float GetVariantMaxResolution(FrameId frameId, std::int32_t index) const;
    bool HasVariantPosition(FrameId frameId, FrameId variantId) const;

    // The pairs of frame and index to scan: the positions with an aperture, those of them that the variant
    // describes, or all. The first position always counts as one with an aperture.
    enum PositionKind { kPositionsWithGeometry = 0, kPositionsOfVariant = 1, kAllPositions = 2 };
    using FramePosition = std::pair<FrameId, std::int32_t>;
    std::int32_t ListFramePositions(FrameId frameId, FrameId variantId, std::int32_t kind,
                                    std::vector<FramePosition>& positions) const;

    // --- Holder codes ---

    static constexpr FrameId kUnknownHolderCode{-2};
    static constexpr FrameId kNoFrameForScanner{-3};
    FrameId FindFrameForCode(std::int32_t code, std::int32_t index) const;
    // Returns the start of the position too.
    FrameId GetFrameForCode(std::int32_t code, std::int32_t index, float& offset) const;
    // For the codes 4096 to 20479, whatever the scanner; -1 for all others.
    FrameId GetFrameOfCustomCode(std::int32_t code) const;
    // True for a code in that range that no built-in holder has.
    bool IsTargetCode(std::int32_t code) const;
    std::uint16_t GetHolderCode(FrameId frameId) const;

    // --- Custom holder positions ---

    std::uint16_t NextFreeHolderCode();
    // A code that already has a position 1 gets none: that position becomes the whole holder.
    void AddPosition(std::uint16_t code, std::uint8_t index, FrameId frameId, FrameId variantId, float offset,
                     std::uint16_t modelMask);
    void AddOrUpdatePosition(std::uint16_t code, std::uint8_t index, bool hasGeometry, FrameId frameId,
                             FrameId variantId, float offset, std::uint16_t modelMask);
    void SetPositionGeometry(std::uint16_t code, std::uint8_t index, float scanStart, float width,
                             float length);
    void SetOffsetForVariant(FrameId variantId, float offset);
    void RenumberPositions(std::uint16_t code);
    void DeleteCode(std::uint16_t code);
    void DeleteVariant(FrameId variantId);
    void DeleteFramePositions(FrameId frameId);
    // Removes the frame's holder positions and the links to it, and keeps the frame.
    void DetachCustomFrame(FrameId id);

    // Tell custom frames which frame's holder positions they describe; -1 for all frames.
    void ApplyFrameLinks(FrameId frameId);
    void Unlink(FrameId frameId);
    void SetLink(FrameId frameId, std::uint8_t position, const std::string& name, FrameId linkId);

private:
    std::int32_t GetModelBit() const;
    FrameFormat* FindFrameToChange(FrameId id, bool validOnly);
    // Custom ids are given once, so these are found whatever scanner is connected.
    FrameFormat* FindCustomFrame(FrameId id);
    const FrameFormat* FindFrameAt(FrameId id, std::int32_t position) const;
    const FrameFormat* FindHolderFrame(FrameId holderKind) const;
    float GetCurrentWidth(const FrameFormat& frame) const;
    std::uint16_t GetDefaultModelMask(FrameId holderKind) const;
    void TakeKindOfHolder(FrameFormat& frame) const;
    void SetCustomWidth(FrameFormat& frame, float width) const;
    void StoreCustomFrame(const FrameFormat& frame);

    bool IsPositionOf(const HolderPosition& position, FrameId frameId) const;
    const HolderPosition* FindPosition(FrameId frameId, std::int32_t index) const;
    const HolderPosition* FindCode(std::int32_t code, std::int32_t index) const;
    HolderPosition* FindCodeToChange(std::int32_t code, std::int32_t index);
    void SortPositions();

    void ReadEnabledMasks(CStream& stream);
    void ReadCustomFrames(CStream& stream);
    void ReadCustomFrame(CStream& stream);
    void WritePositions(CStream& stream) const;
    void ReadPositions(CStream& stream);
    void ReadPositionGeometry(CStream& stream);

    const CFrameScanner* m_scanner = nullptr;
    std::vector<FrameFormat> m_frames;
    std::vector<HolderPosition> m_positions;
    std::vector<FrameId> m_frameList;
    bool m_changed = true;
};

// Made on the first call. The message catalogue must be there, or the frames keep their English names.
CFrameManager& GetFrameManager();

// The distance between the frames of a film strip and the gap between them, by the format's code character.
float GetStripPitch(char format);
float GetStripGap(char format);
