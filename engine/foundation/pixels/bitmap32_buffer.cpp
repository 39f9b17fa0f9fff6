/*
 * Keeps a mask of bits in rows of whole 32-bit words, together with the box around the set bits.
 * SetBit widens the box as it goes, while reading and resizing have UpdateBounds search the words
 * again; GetRow and AnyBitInRect rely on the box to skip empty parts. An object made as a window
 * has no pixels of its own, and its Read copies part of a stored mask into the caller's words.
 * Rotation affects SetBit alone: the other methods take stored coordinates.
 */
#include "engine/foundation/pixels/bitmap32_buffer.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "engine/foundation/streams/stream.h"

namespace {

constexpr std::int32_t kBitsPerWord = 32;
constexpr std::uint32_t kAllBits = 0xFFFFFFFF;

// Rounds up to whole words: a width of 33 needs 2. The sum is 64 bits wide because a width near
// the largest 32-bit value would overflow.
std::int32_t WordsFor(std::int32_t width) {
    return static_cast<std::int32_t>((std::int64_t{width} + kBitsPerWord - 1) / kBitsPerWord);
}

std::uint32_t BitOf(std::int32_t x) {
    return 0x80000000U >> (x % kBitsPerWord);
}

// The bits of pixel x and of those to its right in the same word.
std::uint32_t BitsFrom(std::int32_t x) {
    // Pixel 40 has offset 8 in its word, which gives 0x00FFFFFF.
    return kAllBits >> (x % kBitsPerWord);
}

// The bits of pixel x and of those to its left in the same word.
std::uint32_t BitsUpTo(std::int32_t x) {
    // Pixel 39 has offset 7, so the shift is 31 - 7 = 24 and the result 0xFF000000, the first
    // eight pixels.
    return kAllBits << (kBitsPerWord - 1 - x % kBitsPerWord);
}

bool StreamHoldsWords(CStream& stream, std::int32_t width, std::int32_t height) {
    if (width < 0 || height < 0) return false;
    const std::int64_t wordsLeft = (stream.GetSize() - stream.Tell()) / 4;
    // Dividing the words that are left by the height avoids a product of two sizes from the file.
    // A height of 0 needs no words and must not reach the division.
    return height == 0 || WordsFor(width) <= wordsLeft / height;
}

}  // namespace

// A width of 0 or less leaves a mask without pixels, whatever the height.
CBitMap32Buffer::CBitMap32Buffer(std::int32_t width, std::int32_t height) {
    ClearBounds();
    if (width <= 0) return;
    m_allocatedWidth = width;
    m_allocatedHeight = std::max(height, 0);
    Reshape(m_allocatedWidth, m_allocatedHeight);
}

CBitMap32Buffer::CBitMap32Buffer(std::span<std::uint32_t> words, const CXRect& bounds,
                                 std::int32_t windowWordsPerRow)
    : m_windowWords(words), m_windowBounds(bounds), m_windowWordsPerRow(windowWordsPerRow) {
    ClearBounds();
}

// The word vector grows but never shrinks, so it can be longer than GetWordCount, which gives the
// part in use. The rotation returns to 0, so SetRotation has to follow a change of size.
void CBitMap32Buffer::Reshape(std::int32_t width, std::int32_t height) {
    m_width = width;
    m_height = height;
    m_wordsPerRow = WordsFor(width);
    m_rotation = 0;
    if (m_words.size() < GetWordCount()) m_words.resize(GetWordCount());
}

void CBitMap32Buffer::ClearBounds() {
    // Reversed limits make the first min and max take over the first pixel's coordinates, and
    // until then every test against the box fails.
    m_minX = m_minY = std::numeric_limits<std::int32_t>::max();
    m_maxX = m_maxY = -1;
}

void CBitMap32Buffer::IncludeInBounds(std::int32_t firstX, std::int32_t lastX, std::int32_t y) {
    m_minX = std::min(m_minX, firstX);
    m_maxX = std::max(m_maxX, lastX);
    m_minY = std::min(m_minY, y);
    m_maxY = std::max(m_maxY, y);
}

// The order of the four sizes and the words is the stored format and must match Read. Unused bits
// at the end of a row are written as they are.
void CBitMap32Buffer::Write(CStream& stream) const {
    CStreamable::Write(stream);
    stream.WriteInt32(m_allocatedWidth);
    stream.WriteInt32(m_allocatedHeight);
    stream.WriteInt32(m_width);
    stream.WriteInt32(m_height);
    stream.WriteInt32Array(m_words.data(), static_cast<std::int32_t>(GetWordCount()));
}

void CBitMap32Buffer::Read(CStream& stream) {
    CStreamable::Read(stream);
    const std::int32_t allocatedWidth = stream.ReadInt32();
    const std::int32_t allocatedHeight = stream.ReadInt32();
    const std::int32_t width = stream.ReadInt32();
    const std::int32_t height = stream.ReadInt32();
    // The sizes are checked before any memory is requested for them, so a damaged record can't ask
    // for more words than the stream still has.
    const bool sound = StreamHoldsWords(stream, width, height);

    if (m_windowWordsPerRow > 0) {
        // Sizes of 0 make ReadWindow clear the caller's words and read nothing.
        ReadWindow(stream, sound ? width : 0, sound ? height : 0);
        return;
    }
    if (!sound) {
        SetSize(0, true, 0);
        return;
    }
    if (allocatedWidth > m_allocatedWidth || allocatedHeight > m_allocatedHeight) {
        m_allocatedWidth = std::max(allocatedWidth, width);
        m_allocatedHeight = std::max(allocatedHeight, height);
    }
    Reshape(width, height);
    stream.ReadInt32Array(m_words.data(), static_cast<std::int32_t>(GetWordCount()));
    // The box isn't stored, so it has to be found from the words.
    UpdateBounds();
}

// Leaves zeros where the window reaches beyond the stored mask.
void CBitMap32Buffer::ReadWindow(CStream& stream, std::int32_t width, std::int32_t height) {
    std::fill(m_windowWords.begin(), m_windowWords.end(), 0);
    const std::int64_t firstWord = stream.Tell();
    const std::int32_t storedWordsPerRow = WordsFor(width);
    // Columns are whole words: a left edge of 40 gives column 1, so the window's first bit is
    // pixel 32, not 40.
    const std::int32_t firstColumn = std::max(m_windowBounds.m_left, 0) / kBitsPerWord;
    // A stored width of 100 has 4 words for each row; from column 1 at most 3 can be read, even if
    // the window has room for 8.
    const std::int32_t columnCount = std::min(m_windowWordsPerRow, storedWordsPerRow - firstColumn);
    const std::int32_t lastRow = std::min(m_windowBounds.m_bottom, height);
    if (columnCount <= 0) return;

    for (std::int32_t row = std::max(m_windowBounds.m_top, 0); row < lastRow; ++row) {
        // Counted from the window's own top, so with a top of -2 the stored row 0 lands in the
        // window's row 2 and the two rows before it stay zero.
        const std::size_t target = std::size_t(row - m_windowBounds.m_top) * m_windowWordsPerRow;
        if (target + columnCount > m_windowWords.size()) return;
        stream.Seek(firstWord + (std::int64_t{row} * storedWordsPerRow + firstColumn) * 4);
        stream.ReadInt32Array(&m_windowWords[target], columnCount);
    }
}

void CBitMap32Buffer::SetSize(std::int32_t width, bool clear, std::int32_t height) {
    Reshape(std::max(width, 0), std::max(height, 0));
    if (clear) {
        Clear();
    } else {
        // The old bits now stand for other pixels, so the old box no longer fits them.
        UpdateBounds();
    }
}

void CBitMap32Buffer::Clear() {
    // Clears the whole vector, also words beyond the present size, so that a later growth without
    // clearing finds zeros there.
    std::fill(m_words.begin(), m_words.end(), 0);
    m_rotation = 0;
    ClearBounds();
}

void CBitMap32Buffer::SetBit(std::int32_t x, std::int32_t y) {
    std::int32_t storedX = x;
    std::int32_t storedY = y;
    // Turns the point into stored coordinates. In a mask 100 wide, the point (5, 2) at 90 degrees
    // is stored at (97, 5). For quarter turns x runs along the stored height and y along the
    // stored width.
    if (m_rotation == 90) {
        storedX = m_width - 1 - y;
        storedY = x;
    } else if (m_rotation == 180) {
        storedX = m_width - 1 - x;
        storedY = m_height - 1 - y;
    } else if (m_rotation == 270) {
        storedX = y;
        storedY = m_height - 1 - x;
    }
    // Tested after turning, because the limits are those of the stored mask; points outside are
    // dropped.
    if (!Holds(storedX, storedY)) return;
    m_words[std::size_t(storedY) * m_wordsPerRow + storedX / kBitsPerWord] |= BitOf(storedX);
    IncludeInBounds(storedX, storedX, storedY);
}

bool CBitMap32Buffer::GetBit(std::int32_t x, std::int32_t y) const {
    return Holds(x, y) && (m_words[std::size_t(y) * m_wordsPerRow + x / kBitsPerWord] & BitOf(x)) != 0;
}

const std::uint32_t* CBitMap32Buffer::GetRow(std::int32_t y) const {
    return y >= m_minY && y <= m_maxY ? &m_words[std::size_t(y) * m_wordsPerRow] : nullptr;
}

void CBitMap32Buffer::UpdateBounds() {
    ClearBounds();
    // Without this, BitsUpTo would get -1 and shift by 32, which is undefined.
    if (m_width == 0) return;
    const std::uint32_t lastWordBits = BitsUpTo(m_width - 1);
    for (std::int32_t y = 0; y < m_height; ++y) {
        const std::uint32_t* row = &m_words[std::size_t(y) * m_wordsPerRow];
        for (std::int32_t i = 0; i < m_wordsPerRow; ++i) {
            // Bits behind the last pixel of a row can hold anything after a read or a change of
            // size; they must not widen the box. With a width of 40 the second word keeps its top
            // 8 bits.
            const std::uint32_t word = i == m_wordsPerRow - 1 ? row[i] & lastWordBits : row[i];
            if (word == 0) continue;
            // The zeros before and after the set bits give the first and last pixel. Word 1 with
            // 0x00F00000 has 8 leading and 20 trailing zeros, so it covers pixels 32 + 8 = 40 to
            // 32 + 31 - 20 = 43.
            IncludeInBounds(i * kBitsPerWord + std::countl_zero(word),
                            i * kBitsPerWord + kBitsPerWord - 1 - std::countr_zero(word), y);
        }
    }
}

bool CBitMap32Buffer::AnyBitInRect(std::int32_t left, std::int32_t top, std::int32_t right,
                                   std::int32_t bottom) const {
    // Cutting at the box also keeps the word indexes inside the mask. An empty mask ends here, as
    // its left limit is the largest integer and its right limit 0.
    left = std::max(left, m_minX);
    right = std::min(right, m_maxX + 1);
    top = std::max(top, m_minY);
    bottom = std::min(bottom, m_maxY + 1);
    if (left >= right) return false;

    const std::int32_t firstWord = left / kBitsPerWord;
    const std::int32_t lastWord = (right - 1) / kBitsPerWord;
    for (std::int32_t y = top; y < bottom; ++y) {
        const std::uint32_t* row = &m_words[std::size_t(y) * m_wordsPerRow];
        for (std::int32_t i = firstWord; i <= lastWord; ++i) {
            std::uint32_t word = row[i];
            // For 40 to 70 the words are 1 and 2: the first loses pixels 32 to 39, the last keeps
            // 64 to 69. If both edges lie in one word, both masks apply to it.
            if (i == firstWord) word &= BitsFrom(left);
            if (i == lastWord) word &= BitsUpTo(right - 1);
            if (word != 0) return true;
        }
    }
    return false;
}
