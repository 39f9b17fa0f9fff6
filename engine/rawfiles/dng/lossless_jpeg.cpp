#include "engine/rawfiles/dng/lossless_jpeg.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <stdexcept>
#include <vector>

#include "common/hot_loop.h"

namespace {

enum Marker : std::uint8_t {
    kStartOfLosslessFrame = 0xC3,
    kHuffmanTable = 0xC4,
    kStartOfImage = 0xD8,
    kEndOfImage = 0xD9,
    kStartOfScan = 0xDA,
};

constexpr std::uint8_t kPrecision = 16;
constexpr std::uint8_t kPredictor = 1;
constexpr std::size_t kChunkBytes = 4096;

// How many codes have 1 to 16 bits, and the categories in the order of their codes.
constexpr std::array<std::uint8_t, 16> kCodeCounts = {0, 2, 1, 4, 2, 3, 1, 1, 1, 1, 1};
constexpr std::array<std::uint8_t, 17> kCategories = {6, 7, 5,  4, 8,  9,  10, 3, 11,
                                                      1, 2, 12, 0, 13, 14, 15, 16};

// A category's canonical Huffman code, with room after it for the bits of the difference.
struct Code {
    std::uint32_t bits;
    std::uint32_t differenceMask;
    std::uint32_t length;
};

constexpr std::array<Code, 17> kCodes = [] {
    std::array<Code, 17> codes{};
    std::uint32_t code = 0;
    std::size_t next = 0;
    for (std::uint32_t length = 1; length <= kCodeCounts.size(); ++length, code *= 2) {
        for (int i = 0; i < kCodeCounts[length - 1]; ++i) {
            const std::uint32_t category = kCategories[next++];
            // Category 16 has only one difference.
            const std::uint32_t extra = category % 16;
            codes[category] = {code++ << extra, (1u << extra) - 1, length + extra};
        }
    }
    return codes;
}();

std::vector<std::uint8_t> MakeHeaders(std::uint8_t components, std::uint16_t width, std::uint16_t height) {
    std::vector<std::uint8_t> bytes;
    const auto add = [&](auto... values) { (bytes.push_back(static_cast<std::uint8_t>(values)), ...); };
    add(0xFF, kStartOfImage);
    add(0xFF, kStartOfLosslessFrame, 0, 8 + 3 * components, kPrecision, height >> 8, height, width >> 8,
        width, components);
    for (int component = 0; component < components; ++component)
        add(component, 0x11, 0);
    add(0xFF, kHuffmanTable, 0, 3 + kCodeCounts.size() + kCategories.size(), 0);
    for (const std::uint8_t count : kCodeCounts)
        add(count);
    for (const std::uint8_t category : kCategories)
        add(category);
    add(0xFF, kStartOfScan, 0, 6 + 2 * components, components);
    for (int component = 0; component < components; ++component)
        add(component, 0);
    add(kPredictor, 0, 0);
    return bytes;
}

// From the sample of the same component to the left, modulo 65536.
HOT_LOOP void FindDifferences(std::span<const std::uint16_t> row, std::size_t components,
                              std::int16_t* __restrict differences) {
    for (std::size_t x = components; x < row.size(); ++x)
        differences[x] = static_cast<std::int16_t>(row[x] - row[x - components]);
}

// Packs the codes of one row after the other, the most significant bit first.
class BitPacker {
public:
    explicit BitPacker(std::size_t width) : m_bytes(4 * width + sizeof m_bits) {}

    // The whole bytes; the bits that are left wait for the next row.
    std::span<const std::uint8_t> Pack(std::span<const std::int16_t> differences) {
        std::uint8_t* next = m_bytes.data();
        std::uint64_t bits = m_bits;
        std::uint32_t count = m_count;
        for (const std::int32_t difference : differences) {
            const Code& code = kCodes[std::bit_width(2u * std::abs(difference) + 1) - 1];
            bits = bits << code.length | code.bits | ((difference - (difference < 0)) & code.differenceMask);
            count += code.length;
            // Storing all eight bytes each time is quicker than asking how many are full.
            static_assert(std::endian::native == std::endian::little);
            const std::uint64_t word = __builtin_bswap64(bits << (64 - count));
            std::memcpy(next, &word, sizeof word);
            next += count / 8;
            count %= 8;
        }
        m_bits = bits;
        m_count = count;
        return {m_bytes.data(), next};
    }

    // The last byte, filled up with ones; none when no bits are left.
    std::span<const std::uint8_t> Finish() {
        m_bytes[0] = static_cast<std::uint8_t>(m_bits << (8 - m_count) | 0xFF >> m_count);
        return {m_bytes.data(), m_count > 0 ? 1u : 0u};
    }

private:
    std::uint64_t m_bits = 0;
    std::uint32_t m_count = 0;
    std::vector<std::uint8_t> m_bytes;
};

// A zero after each 0xFF tells it from a marker.
void AppendStuffed(std::span<const std::uint8_t> bytes, std::vector<std::uint8_t>& output) {
    while (!bytes.empty()) {
        const auto* const found =
            static_cast<const std::uint8_t*>(std::memchr(bytes.data(), 0xFF, bytes.size()));
        const std::size_t count = found ? found - bytes.data() + 1 : bytes.size();
        output.insert(output.end(), bytes.begin(), bytes.begin() + count);
        if (found) output.push_back(0);
        bytes = bytes.subspan(count);
    }
}

// In chunks, as long as there are that many bytes.
void HandOver(std::vector<std::uint8_t>& output, std::size_t leastBytes, const JpegSink& sink) {
    std::span<const std::uint8_t> rest = output;
    while (rest.size() >= leastBytes) {
        const std::size_t count = std::min(rest.size(), kChunkBytes);
        sink(rest.first(count));
        rest = rest.subspan(count);
    }
    output.erase(output.begin(), output.end() - std::ssize(rest));
}

}  // namespace

void EncodeLosslessJPEG(std::uint8_t components, std::span<const std::uint16_t> samples, std::uint16_t width,
                        std::uint16_t height, const JpegSink& sink) {
    const std::size_t rowSamples = std::size_t{components} * width;
    if (rowSamples == 0 || samples.size() / rowSamples < height)
        throw std::invalid_argument("The samples don't fill the image.");
    std::vector<std::uint8_t> output = MakeHeaders(components, width, height);
    std::vector<std::int16_t> differences(rowSamples);
    BitPacker packer(rowSamples);
    // A row's first pixel is predicted from the one above it.
    std::vector<std::uint16_t> above(components, 1 << (kPrecision - 1));
    for (std::size_t y = 0; y < height; ++y) {
        const std::span<const std::uint16_t> row = samples.subspan(y * rowSamples, rowSamples);
        for (std::size_t component = 0; component < components; ++component)
            differences[component] = static_cast<std::int16_t>(row[component] - above[component]);
        FindDifferences(row, components, differences.data());
        std::ranges::copy(row.first(components), above.begin());
        AppendStuffed(packer.Pack(differences), output);
        HandOver(output, kChunkBytes, sink);
    }
    AppendStuffed(packer.Finish(), output);
    output.push_back(0xFF);
    output.push_back(kEndOfImage);
    HandOver(output, 1, sink);
}
