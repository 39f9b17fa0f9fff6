// How far the reading of a TIFF file's tree has come. A sound file has each directory once, and refers to
// each of its bytes hardly more than once; so a damaged one can cost no more time and memory than its size
// allows.
#pragma once

#include <algorithm>
#include <cstdint>
#include <set>

#include "engine/rawfiles/tiff/image_file_directory.h"

class CImageFileDirectory::TreeReading {
public:
    // The size is -1 when the stream doesn't know it.
    explicit TreeReading(std::int64_t fileSize)
        : m_bytesLeft(fileSize < 0 ? kMaximumBytes : std::min<std::uint64_t>(2 * fileSize, kMaximumBytes)) {}

    // False for a directory that was read before, and for too many of them.
    bool EnterDirectory(std::uint32_t offset) {
        if (m_offsets.size() == kMaximumDirectories) return false;
        const bool isNew = m_offsets.insert(offset).second;
        m_hasCircle = m_hasCircle || !isNew;
        return isNew;
    }
    bool HasCircle() const { return m_hasCircle; }

    // False when the file has had its fraction.
    bool Take(std::uint64_t bytes) {
        if (bytes > m_bytesLeft) return false;
        m_bytesLeft -= bytes;
        return true;
    }

    // Goes one level down while it lives.
    class Level {
    public:
        explicit Level(TreeReading& reading) : m_reading(reading) { ++m_reading.m_level; }
        ~Level() { --m_reading.m_level; }
        Level(const Level&) = delete;
        Level& operator=(const Level&) = delete;
        bool IsTooDeep() const { return m_reading.m_level > kMaximumLevels; }

    private:
        TreeReading& m_reading;
    };

private:
    // Of all that isn't pixels.
    static constexpr std::uint64_t kMaximumBytes = 100000000;
    static constexpr std::size_t kMaximumDirectories = 4000;
    static constexpr std::int32_t kMaximumLevels = 10;

    std::set<std::uint32_t> m_offsets;
    std::uint64_t m_bytesLeft;
    std::int32_t m_level = 0;
    bool m_hasCircle = false;
};
