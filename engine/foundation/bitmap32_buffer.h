#pragma once

#include <span>
#include <vector>

#include "engine/foundation/streamable.h"
#include "engine/foundation/xrect.h"

// A mask of one bit for each pixel, in 32-bit words: the leftmost pixel of each 32 is the most significant
// bit. It knows the box around its set bits and can turn the points that are set.
class CBitMap32Buffer : public CStreamable {
public:
    CBitMap32Buffer(std::int32_t width, std::int32_t height);
    // A window onto a stored mask: Read puts only the rows and word columns of `bounds`, `windowWordsPerRow`
    // words for each row, into the caller's words.
    CBitMap32Buffer(std::span<std::uint32_t> words, const CXRect& bounds, std::int32_t windowWordsPerRow);

    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;

    std::int32_t GetWidth() const { return m_width; }
    std::int32_t GetHeight() const { return m_height; }
    std::int32_t GetWordsPerRow() const { return m_wordsPerRow; }
    std::int32_t GetMinX() const { return m_minX; }
    std::int32_t GetMaxX() const { return m_maxX; }
    std::int32_t GetMinY() const { return m_minY; }
    std::int32_t GetMaxY() const { return m_maxY; }

    // Gives the existing words another size; the caller keeps within the size that they were made for.
    void SetSize(std::int32_t width, bool clear, std::int32_t height);
    void Clear();
    // 0, 90, 180 or 270 degrees.
    void SetRotation(std::int16_t degrees) { m_rotation = degrees; }
    void SetBit(std::int32_t x, std::int32_t y);
    bool GetBit(std::int32_t x, std::int32_t y) const;
    // Null for a row without set bits above or below it.
    const std::uint32_t* GetRow(std::int32_t y) const;
    std::span<std::uint32_t> GetWords();
    std::span<const std::uint32_t> GetWords() const;
    // To be called after the words were changed directly.
    void UpdateBounds();
    bool AnyBitInRect(std::int32_t left, std::int32_t top, std::int32_t right, std::int32_t bottom) const;

private:
    void ClearBounds();
    void ReadWindow(CStream& stream);

    std::int32_t m_width = 0;
    std::int32_t m_height = 0;
    std::int32_t m_wordsPerRow = 0;
    std::vector<std::uint32_t> m_words;
    std::span<std::uint32_t> m_windowWords;
    std::int32_t m_minX;
    std::int32_t m_maxX;
    std::int32_t m_minY;
    std::int32_t m_maxY;
    std::int16_t m_rotation = 0;
    std::int32_t m_allocatedWidth = 0;
    std::int32_t m_allocatedHeight = 0;
    std::int32_t m_windowWordsPerRow = 0;
};
