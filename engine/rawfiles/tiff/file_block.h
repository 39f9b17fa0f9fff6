// The blocks of which a TIFF file consists, for the code that places and moves them.
#pragma once

#include "engine/rawfiles/tiff/image_file_directory.h"

inline constexpr std::uint32_t kHeaderBytes = 8;

// Every block begins at an even place.
constexpr std::uint64_t RoundUp(std::uint64_t position) {
    return position + position % 2;
}

// A part of the file that an entry, a strip or a directory stands for.
struct CImageFileDirectory::Block {
    enum Kind { kTagData, kDirectory, kStrip };

    std::uint32_t offset;
    std::uint64_t size;
    Kind kind;
    CImageFileDirectory* directory;
    // Of the entry or of the strip.
    std::size_t index;
    // Of the directory in the tree.
    std::int32_t depth;

    std::uint64_t GetEnd() const { return offset + size; }

    void MoveTo(std::uint32_t place) const {
        switch (kind) {
            case kTagData:
                directory->m_Tags[index].m_nValue = place;
                break;
            case kDirectory:
                directory->m_nOffset = place;
                break;
            case kStrip:
                directory->m_Strips[index].offset = place;
        }
    }
};
