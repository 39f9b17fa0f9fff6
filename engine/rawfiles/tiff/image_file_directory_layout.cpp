// Where everything stands in the file: finding room for a block, and closing gaps.

#include <algorithm>

#include "engine/foundation/streams/stream.h"
#include "engine/rawfiles/tiff/file_block.h"

// Finds room in the file without keeping a list of free places: a place is free when nothing in
// the tree, nor in the ranges kept by an update, refers to it. CollectBlocks gathers what the tree
// occupies, and FindSpace walks the sorted list to the first sufficient gap. Its callers store the
// offset at once, which makes the place taken for the next search, so blocks are placed one after
// another. Compact uses the same list to move blocks forward and cut the end. Where parts of the
// tree are unknown, new blocks go behind the file's end and Compact does nothing.
void CImageFileDirectory::CollectBlocks(std::vector<Block>& blocks, std::int32_t depth) {
    // The chain is followed in a loop, the levels below by recursion. Depth grows along the chain
    // too, because a directory counts as an ancestor of the next one.
    for (CImageFileDirectory* directory = this; directory; directory = directory->m_pNext.get(), ++depth) {
        const std::vector<CTag>& tags = directory->m_Tags;
        for (std::size_t i = 0; i < tags.size(); ++i) {
            // The entry's value is the place of the child directory, which adds its own block with
            // its real size further down.
            const bool leadsToChild = directory->m_pChild && tags[i].m_nTag == directory->m_nChildTag;
            if (!tags[i].IsOutOfLine() || tags[i].m_nValue == 0 || leadsToChild) continue;
            blocks.push_back({tags[i].m_nValue, tags[i].GetDataSize(), Block::kTagData, directory, i, depth});
        }
        // A directory that is being written has its new size already.
        const std::size_t entries = directory->m_bWriting ? tags.size() : directory->m_nEntryCount;
        // Besides the entries there are 2 bytes for their number and 4 for the link to the next
        // directory: ten entries of 12 bytes make 126.
        if (directory->m_nOffset != 0 && entries != 0) {
            blocks.push_back({directory->m_nOffset, entries * CTag::kEntryBytes + 6, Block::kDirectory,
                              directory, 0, depth});
        }
        for (std::size_t i = 0; i < directory->m_Strips.size(); ++i) {
            const Strip& strip = directory->m_Strips[i];
            if (strip.offset == 0 || strip.byteCount == 0) continue;
            blocks.push_back({strip.offset, strip.byteCount, Block::kStrip, directory, i, depth});
        }
        for (const auto& subIFD : directory->m_SubIFDs) {
            subIFD->CollectBlocks(blocks, depth + 1);
        }
        if (directory->m_pChild) directory->m_pChild->CollectBlocks(blocks, depth + 1);
    }
}

std::vector<CImageFileDirectory::Block> CImageFileDirectory::GetFileBlocks() {
    std::vector<Block> blocks;
    GetRoot().CollectBlocks(blocks, 0);
    // Starts at the root, whichever directory asks, since they all share the file. Of blocks at
    // the same offset the one nearer to the root comes first.
    std::ranges::stable_sort(blocks, {},
                             [](const Block& block) { return std::pair(block.offset, block.depth); });
    return blocks;
}

// False when the file has directories of which only the place is known, but not what belongs to them.
bool CImageFileDirectory::IsTreeKnown() const {
    for (const CImageFileDirectory* directory = this; directory; directory = directory->m_pNext.get()) {
        // These lead to directories that are never read.
        if (directory->FindTag(kTagGPSDirectory) || directory->FindTag(kTagInteroperability)) return false;
        // A directory without a place, or one that is just being written, has nothing in the file
        // that could be overlooked.
        const bool isInFile = directory->m_nOffset != 0 && !directory->m_bWriting;
        if (isInFile &&
            (!directory->m_bValid || (directory->m_Tags.empty() && directory->m_nEntryCount > 0))) {
            return false;
        }
        if (directory->m_pChild && !directory->m_pChild->IsTreeKnown()) return false;
        for (const auto& subIFD : directory->m_SubIFDs) {
            if (!subIFD->IsTreeKnown()) return false;
        }
    }
    return true;
}

// The first gap that is large enough. The block's present place counts as free, and is kept when the size is
// the same.
std::uint32_t CImageFileDirectory::FindSpace(std::uint64_t size, std::uint32_t currentOffset,
                                             std::uint64_t currentSize) {
    if (currentOffset != 0 && size == currentSize) return currentOffset;
    std::uint64_t position = kHeaderBytes;
    if (!GetRoot().IsTreeKnown()) {
        // Unknown data may be anywhere in the file, so the search begins behind all of it.
        position = RoundUp(std::max<std::int64_t>(m_pStream->GetSize(), kHeaderBytes));
    }
    const std::optional<Update>& update = GetRoot().m_update;
    std::vector<Range> taken = update ? update->keptRanges : std::vector<Range>();
    for (const Block& block : GetFileBlocks()) {
        const bool isOwnPlace = currentOffset != 0 && block.offset == currentOffset;
        // The block's own range ends where it starts and so takes up nothing. A block that grows
        // can stay where it is if the room behind it is enough.
        taken.push_back({block.offset, isOwnPlace ? block.offset : block.GetEnd()});
    }
    std::ranges::stable_sort(taken, {}, &Range::offset);
    for (const Range& range : taken) {
        // Position is the end of what is taken so far. For 100 bytes from position 8, with ranges
        // 8 to 64 and 200 to 300, the first moves it to 64, and the second starts beyond 164, so
        // the result is 64. The maximum below is needed because a long range may reach beyond the
        // ones after it.
        if (range.offset >= position + size) break;
        position = std::max(position, RoundUp(range.end));
    }
    constexpr std::uint64_t largestFile = UINT32_MAX;
    // Offsets in the file have 32 bits. 0 can mean failure because the header is there and no
    // block ever starts at it.
    return position + size <= largestFile ? static_cast<std::uint32_t>(position) : 0;
}

std::uint32_t CImageFileDirectory::AllocateSpace(std::uint16_t number, std::uint64_t size) {
    const CTag* const tag = FindTag(number);
    // Data that an update keeps are treated as having no place. Otherwise FindSpace would return
    // the old offset for an unchanged size, and the kept bytes would be overwritten.
    const bool hasPlace = tag && tag->IsOutOfLine() && !IsKept(tag->m_nValue);
    return FindSpace(size, hasPlace ? tag->m_nValue : 0, hasPlace ? tag->GetDataSize() : 0);
}

// Short data are in the entry.
bool CImageFileDirectory::Place(CTag& tag, std::uint64_t size) {
    if (size <= 4) return true;
    tag.m_nValue = AllocateSpace(tag.m_nTag, size);
    return tag.m_nValue != 0;
}

bool CImageFileDirectory::PlaceDirectory() {
    // Taken out of the list of blocks first, so that the directory's former place counts as free.
    // During an update the kept ranges still protect it.
    m_nOffset = 0;
    m_nOffset = FindSpace(m_Tags.size() * CTag::kEntryBytes + 6, 0, 0);
    return m_nOffset != 0;
}

// Not everybody fills the room that he reserves. Other programs refuse a tag whose data go beyond the file.
void CImageFileDirectory::ReserveInFile(std::uint32_t offset, std::uint64_t size) {
    const std::int64_t fileSize = m_pStream->GetSize();
    const auto end = static_cast<std::int64_t>(offset + size);
    if (fileSize < 0 || fileSize >= end) return;
    // A single byte at the end makes the file long enough: for 50 bytes at 100 it is written at
    // 149. The stream stands elsewhere afterwards.
    m_pStream->Seek(end - 1);
    m_pStream->WriteUInt8(0);
}

// Copies what is there; false when that is less.
bool CImageFileDirectory::CopyBytes(CStream& source, std::uint64_t from, CStream& target, std::uint64_t to,
                                    std::uint64_t size) {
    constexpr std::uint64_t chunkBytes = 1048576;
    std::vector<std::uint8_t> chunk(std::min(size, chunkBytes));
    for (std::uint64_t done = 0; done < size;) {
        const auto wanted = static_cast<std::int32_t>(std::min(size - done, chunkBytes));
        // Both streams may be the same one, so each step seeks anew. Going upwards, overlapping
        // ranges of one file are copied correctly only towards its beginning, which is how Compact
        // uses it.
        source.Seek(static_cast<std::int64_t>(from + done));
        const std::int32_t count = source.Read(chunk.data(), wanted);
        target.Seek(static_cast<std::int64_t>(to + done));
        target.Write(chunk.data(), count);
        if (count != wanted) return false;
        done += count;
    }
    return true;
}

std::uint32_t CImageFileDirectory::Compact() {
    CImageFileDirectory& root = GetRoot();
    // The directories are written first, so that the tree and the file agree. In a tree with
    // unknown parts their bytes would be overwritten or cut off.
    if (!root.m_bValid || !root.IsTreeKnown() || !root.WriteAll()) return 0;

    constexpr std::uint64_t smallGap = 255;
    const std::vector<Block> blocks = GetFileBlocks();
    std::uint64_t position = kHeaderBytes;
    bool moves = false;
    for (auto first = blocks.begin(); first != blocks.end();) {
        // Blocks that share bytes move together.
        const std::uint32_t start = first->offset;
        std::uint64_t end = first->GetEnd();
        auto last = first + 1;
        for (; last != blocks.end() && last->offset < end; ++last) {
            end = std::max(end, last->GetEnd());
        }
        // Gaps of up to 255 bytes are left alone until a larger one is found; from there on
        // everything moves. After position 8 a block at 200 stays, one at 300 moves.
        moves = moves || start > position + smallGap;
        const auto target =
            moves ? static_cast<std::uint32_t>(std::min<std::uint64_t>(position, start)) : start;
        if (target != start) {
            // The last block may have been reserved beyond the file's end and never filled.
            CopyBytes(*m_pStream, start, *m_pStream, target, end - start);
            for (; first != last; ++first) {
                // Distances within the group are kept: blocks at 500 and 540 go to 300 and 340.
                first->MoveTo(first->offset - (start - target));
            }
        }
        first = last;
        position = RoundUp(target + (end - start));
    }
    // The links in the file still have the old offsets until this is done.
    if (moves) root.RewriteLinks();
    // The length is set even when nothing was moved, so a result of 0 doesn't mean that the file
    // is as long as before.
    m_pStream->SetLength(static_cast<std::int64_t>(position));
    return moves ? static_cast<std::uint32_t>(position) : 0;
}
