// Writing directories: their place, the links that lead to them, their entries, and the arrays that they own.

#include <algorithm>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/rawfiles/tiff/file_block.h"

bool CImageFileDirectory::Write() {
    if (!m_bDirty) return true;
    // What a failed write leaves must still describe the file.
    const std::uint32_t previousOffset = m_nOffset;
    const std::vector<CTag> previousTags = m_Tags;
    const std::vector<Strip> previousStrips = m_Strips;

    m_bWriting = true;
    m_bWriteOK = m_bImage ? PrepareImageTags() : PrepareDirectory();
    if (m_bWriteOK) {
        WriteLinkToThis();
        UpdateLinks();
        WriteEntries();
        WriteOffsetArrays();
        WriteImageArrays();
        SeekFirstStrip();
        m_bValid = true;
        m_bDirty = false;
    } else {
        m_nOffset = previousOffset;
        m_Tags = previousTags;
        m_Strips = previousStrips;
    }
    m_bWriting = false;
    return m_bWriteOK;
}

bool CImageFileDirectory::WriteAll() {
    bool isWritten = true;
    for (CImageFileDirectory* directory = this; directory; directory = directory->m_pNext.get()) {
        isWritten = directory->Write() && isWritten;
        isWritten = std::ranges::all_of(directory->m_SubIFDs,
                                        [](const auto& subIFD) { return subIFD->WriteAll(); }) &&
                    isWritten;
        if (directory->m_pChild) directory->m_pChild->WriteAll();
    }
    return isWritten;
}

bool CImageFileDirectory::WriteFromRoot() {
    return GetRoot().WriteAll();
}

// --- Preparing a directory without an image ---

bool CImageFileDirectory::PrepareDirectory() {
    if (m_Tags.empty()) return false;
    const bool isMakerNote =
        m_pParent && m_pParent->m_pChild.get() == this && m_pParent->m_nChildTag == kTagMakerNote;
    CTag* const pointer = isMakerNote ? m_pParent->FindTagToChange(kTagMakerNote) : nullptr;
    return pointer ? PrepareMakerNote(*pointer) : PlaceDirectory();
}

// The entry that leads to a maker note tells the size of all that belongs to it. Where the file promises that
// it can be copied as one block, its data follow it directly.
bool CImageFileDirectory::PrepareMakerNote(CTag& pointer) {
    std::uint64_t dataBytes = 0;
    for (const CTag& tag : m_Tags) {
        if (tag.IsOutOfLine()) dataBytes += tag.GetDataSize();
    }
    const std::uint64_t directoryBytes = m_Tags.size() * CTag::kEntryBytes + 6;
    pointer.m_nCount = static_cast<std::uint32_t>(directoryBytes + dataBytes);

    const CImageFileDirectory* const image = m_pParent->m_pParent;
    const bool staysTogether = image && image->GetTagValue(kTagMakerNoteSafety) != 0;
    if (!staysTogether || dataBytes == 0) return PlaceDirectory();
    m_nOffset = 0;
    m_nOffset = FindSpace(directoryBytes + dataBytes, 0, 0);
    if (m_nOffset == 0) return false;
    std::uint64_t place = m_nOffset + directoryBytes;
    for (CTag& tag : m_Tags) {
        if (!tag.IsOutOfLine()) continue;
        if (!CopyBytes(*m_pStream, tag.m_nValue, *m_pStream, place, tag.GetDataSize())) return false;
        tag.m_nValue = static_cast<std::uint32_t>(place);
        place += tag.GetDataSize();
    }
    return true;
}

// --- Links ---

// In one piece, so that the disk has either the old one or the new one.
void CImageFileDirectory::WriteHeader() {
    CStreamMemory header;
    header.SetBigEndian(IsBigEndian());
    header.Write(IsBigEndian() ? "MM" : "II", 2);
    header.WriteUInt16(42);
    header.WriteUInt32(m_nOffset);
    m_pStream->Seek(0);
    m_pStream->Write(header.GetBytes().data(), kHeaderBytes);
}

void CImageFileDirectory::WriteLinkToThis() {
    if (std::optional<Update>& update = GetRoot().m_update) {
        update->hasWrittenDirectory = true;
        return;
    }
    if (!m_pParent) return WriteHeader();
    CImageFileDirectory& parent = *m_pParent;
    parent.UpdateLinks();
    if (parent.m_nOffset == 0) return;
    if (m_bTopLevel) {
        // Nobody needs to write a directory again only because pixels were put into its strip.
        m_pStream->Seek(std::int64_t{parent.m_nOffset} + 2 + parent.m_nEntryCount * CTag::kEntryBytes);
        m_pStream->WriteUInt32(m_nOffset);
    } else if (!parent.m_bDirty) {
        // A parent that has changed is written later, and then with its links.
        parent.WriteEntries();
        parent.WriteOffsetArrays();
    }
}

// Brings the places of what this directory leads to into its entries.
void CImageFileDirectory::UpdateLinks() {
    if (m_pChild) {
        if (CTag* const tag = FindTagToChange(m_nChildTag)) tag->m_nValue = m_pChild->m_nOffset;
    }
    if (m_SubIFDs.size() == 1) {
        if (CTag* const tag = FindTagToChange(kTagSubIFDs)) tag->m_nValue = m_SubIFDs.front()->m_nOffset;
    }
    if (m_Strips.size() == 1) {
        if (CTag* const tag = FindTagToChange(kTagStripOffsets)) tag->m_nValue = m_Strips.front().offset;
    }
}

// After blocks have moved.
void CImageFileDirectory::RewriteLinks() {
    if (!m_pParent) WriteLinkToThis();
    for (CImageFileDirectory* directory = this; directory; directory = directory->m_pNext.get()) {
        directory->UpdateLinks();
        directory->WriteEntries();
        directory->WriteOffsetArrays();
        for (const auto& subIFD : directory->m_SubIFDs) {
            subIFD->RewriteLinks();
        }
        if (directory->m_pChild) directory->m_pChild->RewriteLinks();
    }
}

void CImageFileDirectory::WriteEntries() {
    m_nEntryCount = static_cast<std::uint16_t>(m_Tags.size());
    CStreamMemory entries;
    entries.SetBigEndian(IsBigEndian());
    entries.WriteUInt16(m_nEntryCount);
    for (const CTag& tag : m_Tags) {
        tag.Write(entries);
    }
    entries.WriteUInt32(m_pNext ? m_pNext->m_nOffset : 0);
    m_pStream->Seek(m_nOffset);
    m_pStream->Write(entries.GetBytes().data(), static_cast<std::int32_t>(entries.GetSize()));
}

void CImageFileDirectory::WriteOffsetArrays() {
    if (m_SubIFDs.size() > 1 && FindTag(kTagSubIFDs)) {
        m_pStream->Seek(GetTagValue(kTagSubIFDs));
        for (const auto& subIFD : m_SubIFDs) {
            m_pStream->WriteUInt32(subIFD->m_nOffset);
        }
    }
    const CTag* const stripOffsets = m_Strips.size() > 1 ? FindTag(kTagStripOffsets) : nullptr;
    if (!stripOffsets || !stripOffsets->IsOutOfLine()) return;
    m_pStream->Seek(stripOffsets->m_nValue);
    for (const Strip& strip : m_Strips) {
        if (stripOffsets->m_nType == kTiffShort) {
            m_pStream->WriteUInt16(static_cast<std::uint16_t>(strip.offset));
        } else {
            m_pStream->WriteUInt32(strip.offset);
        }
    }
}
