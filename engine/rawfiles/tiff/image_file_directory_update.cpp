// Changing a file by copy-on-write: the header is the only thing that is overwritten, and it is written last.

#include <algorithm>

#include "engine/foundation/streams/stream.h"
#include "engine/rawfiles/tiff/file_block.h"

bool CImageFileDirectory::IsWhole(std::span<const std::uint16_t> roomyTags) {
    for (const CImageFileDirectory* directory = this; directory; directory = directory->m_pNext.get()) {
        if (!directory->m_bValid || directory->m_bLostEntries) return false;
    }
    constexpr std::uint64_t mostSpareBytes = 1 << 20;
    std::uint64_t endOfAll = kHeaderBytes;
    std::uint64_t endOfStrips = 0;
    for (const Block& block : GetFileBlocks()) {
        const bool isRoomy = block.kind == Block::kTagData &&
                             std::ranges::count(roomyTags, block.directory->m_Tags[block.index].m_nTag) > 0;
        if (!Holds(block.offset, block.size - (isRoomy ? std::min(block.size, mostSpareBytes) : 0)))
            return false;
        // Strips are written in place, so they must share no bytes with anything.
        const bool isStrip = block.kind == Block::kStrip;
        if (block.offset < std::max<std::uint64_t>(isStrip ? endOfAll : endOfStrips, kHeaderBytes))
            return false;
        endOfAll = std::max(endOfAll, block.GetEnd());
        if (isStrip) endOfStrips = block.GetEnd();
    }
    return true;
}

void CImageFileDirectory::BeginUpdate() {
    m_update.emplace(Update{});
    m_update->formerFileSize = m_pStream->GetSize();
    for (const Block& block : GetFileBlocks())
        m_update->keptRanges.push_back({block.offset, block.GetEnd()});
}

bool CImageFileDirectory::IsKept(std::uint32_t offset) {
    const std::optional<Update>& update = GetRoot().m_update;
    return update && std::ranges::count(update->keptRanges, offset, &Range::offset) > 0;
}

// Each directory holds the place of the next, so all of them get new places, and then their links.
bool CImageFileDirectory::WriteChainAnew() {
    for (CImageFileDirectory* directory = this; directory; directory = directory->m_pNext.get()) {
        directory->m_bDirty = true;
    }
    if (!WriteAll()) return false;
    for (CImageFileDirectory* directory = this; directory; directory = directory->m_pNext.get()) {
        directory->UpdateLinks();
        directory->WriteEntries();
        directory->WriteOffsetArrays();
    }
    return true;
}

bool CImageFileDirectory::CommitUpdate() {
    bool hasChanged = m_update->hasWrittenDirectory;
    for (const CImageFileDirectory* directory = this; directory; directory = directory->m_pNext.get()) {
        hasChanged = hasChanged || directory->m_bDirty;
    }
    if (!hasChanged) return true;
    if (!WriteChainAnew()) return false;

    const auto end =
        static_cast<std::int64_t>(std::ranges::max(GetFileBlocks(), {}, &Block::GetEnd).GetEnd());
    // A strip may be placed before its pixels are written.
    if (m_pStream->GetSize() < end) m_pStream->SetLength(end);
    m_pStream->Flush();
    m_update->formerFileSize.reset();
    WriteHeader();
    // Only now may the former blocks be given up.
    m_pStream->Flush();
    if (m_pStream->GetSize() > end && IsTreeKnown()) m_pStream->SetLength(end);
    BeginUpdate();
    return true;
}

void CImageFileDirectory::AbandonUpdate() {
    const std::optional<std::int64_t> size = m_update->formerFileSize;
    if (size && *size >= 0 && m_pStream->GetSize() > *size) m_pStream->SetLength(*size);
}

// The last block first, so that the file's end comes free. The directories find their places in the commit.
bool CImageFileDirectory::MoveBlocksIntoGaps() {
    bool hasMoved = false;
    std::vector<Block> blocks = GetFileBlocks();
    std::ranges::reverse(blocks);
    for (const Block& block : blocks) {
        if (block.kind == Block::kDirectory || !block.directory->m_bTopLevel) continue;
        if (block.directory->m_Strips.size() != 1) continue;
        const std::uint32_t place = FindSpace(block.size, 0, 0);
        if (place == 0 || place > block.offset) continue;
        if (!CopyBytes(*m_pStream, block.offset, *m_pStream, place, block.size)) continue;
        block.MoveTo(place);
        hasMoved = true;
    }
    return hasMoved;
}

// What a round leaves behind is free for the next one.
bool CImageFileDirectory::CompactUpdate() {
    if (!CommitUpdate()) return false;
    constexpr int mostRounds = 4;
    for (int round = 0; round < mostRounds && IsTreeKnown(); ++round) {
        const std::int64_t sizeBefore = m_pStream->GetSize();
        const bool hasMoved = MoveBlocksIntoGaps();
        m_bDirty = true;
        if (!CommitUpdate()) return false;
        if (!hasMoved && m_pStream->GetSize() == sizeBefore) break;
    }
    return true;
}
