#pragma once

#include <span>
#include <vector>

#include "engine/foundation/geometry/xrect.h"
#include "engine/foundation/streams/streamable.h"

// A mask of one bit for each pixel, in 32-bit words: the leftmost pixel of each 32 is the most significant
// bit. It knows the box around its set bits and can turn the points that are set.
class CBitMap32Buffer : public CStreamable {
public:
    CBitMap32Buffer(std::int32_t width, std::int32_t height);
    // A window onto a stored mask: Read puts only the rows and word columns of `bounds`, `windowWordsPerRow`
    // words for each row, into the caller's words. It has no pixels of its own.
    CBitMap32Buffer(std::span<std::uint32_t> words, const CXRect& bounds, std::int32_t windowWordsPerRow);

    // A record whose sizes ask for more than the stream holds leaves a mask of no pixels.
    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;

    std::int32_t GetWidth() const { return m_width; }
    std::int32_t GetHeight() const { return m_height; }
    std::int32_t GetWordsPerRow() const { return m_wordsPerRow; }

    // The box around the set bits, its edges included. An empty mask has a box that no pixel can be in.
    std::int32_t GetMinX() const { return m_minX; }
    std::int32_t GetMaxX() const { return m_maxX; }
    std::int32_t GetMinY() const { return m_minY; }
    std::int32_t GetMaxY() const { return m_maxY; }

    // Gives the words another size. What they hold stays, as bits of other pixels, unless they are cleared.
    void SetSize(std::int32_t width, bool clear, std::int32_t height);
    void Clear();
    // 0, 90, 180 or 270 degrees, for the points that are set from now on.
    void SetRotation(std::int16_t degrees) { m_rotation = degrees; }
    void SetBit(std::int32_t x, std::int32_t y);
    bool GetBit(std::int32_t x, std::int32_t y) const;
    // Null for the rows above and below the box around the set bits.
    const std::uint32_t* GetRow(std::int32_t y) const;
    std::span<std::uint32_t> GetWords() { return {m_words.data(), GetWordCount()}; }
    std::span<const std::uint32_t> GetWords() const { return {m_words.data(), GetWordCount()}; }
    // To be called after the words were changed directly.
    void UpdateBounds();
    bool AnyBitInRect(std::int32_t left, std::int32_t top, std::int32_t right, std::int32_t bottom) const;

private:
    std::size_t GetWordCount() const { return std::size_t(m_wordsPerRow) * m_height; }
    bool Holds(std::int32_t x, std::int32_t y) const {
        return x >= 0 && x < m_width && y >= 0 && y < m_height;
    }
    void Reshape(std::int32_t width, std::int32_t height);
    void ClearBounds();
    void IncludeInBounds(std::int32_t firstX, std::int32_t lastX, std::int32_t y);
    void ReadWindow(CStream& stream, std::int32_t width, std::int32_t height);

    std::int32_t m_width = 0;
    std::int32_t m_height = 0;
    std::int32_t m_wordsPerRow = 0;
    std::vector<std::uint32_t> m_words;
    std::int32_t m_minX;
    std::int32_t m_maxX;
    std::int32_t m_minY;
    std::int32_t m_maxY;
    std::int16_t m_rotation = 0;

    // The largest size that the mask had; stored with it.
    std::int32_t m_allocatedWidth = 0;
    std::int32_t m_allocatedHeight = 0;

    // Used by a window only, which has words for each row.
    std::span<std::uint32_t> m_windowWords;
    CXRect m_windowBounds;
    std::int32_t m_windowWordsPerRow = 0;
};
