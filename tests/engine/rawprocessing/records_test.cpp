/*
 * Checks the sample codes and two calibration records against literal bytes, so that a change of
 * the stored layout cannot pass unnoticed. A record is given its geometry first, since that fixes
 * the size of the block that Packed allocates, and is then packed and compared byte by byte. The
 * way back goes through a second record, which fills a buffer supplied by the test. Short blocks
 * and small buffers must be refused, with the destination left as it was.
 */
#include <gmock/gmock.h>

#include <numeric>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "engine/rawprocessing/records/color_calibration.h"
#include "engine/rawprocessing/sample_codes.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

using Bytes = std::vector<std::uint8_t>;
using Words = std::vector<std::uint16_t>;

Bytes Slice(const Bytes& bytes, std::size_t first, std::size_t count) {
    return {bytes.begin() + first, bytes.begin() + first + count};
}

// The block starts as 0xEE, so a byte that Pack leaves out shows up in the comparisons.
Bytes Packed(const auto& record) {
    Bytes block(StoredSizeOfBlock(record.GetHeader().size), 0xEE);
    EXPECT_TRUE(record.Pack(block));
    return block;
}

TEST(SampleCodes, CompandedCodesRise) {
    const std::pair<std::uint8_t, std::uint16_t> cases[] = {{15, 240},   {16, 256},    {40, 1024},
                                                            {120, 6144}, {232, 32768}, {255, 63488}};
    for (const auto& [code, value] : cases) {
        EXPECT_EQ(DecodeCompandedSample(code), value);
    }
    for (std::uint8_t code = 0; code < 255; ++code) {
        EXPECT_LT(DecodeCompandedSample(code), DecodeCompandedSample(code + 1));
    }
}

TEST(SampleCodes, FourteenBitsArePackedWithoutGaps) {
    Words values = {0xFFFF, 0x0002, 0x8001, 5, 6, 7, 8, 0x1234, 0xFFFC};
    EXPECT_EQ(PackTable14Bit(values), 8U);
    // Nine samples of 14 bits are 126 bits, hence 8 words. 0xFFFF becomes fourteen ones, and 2
    // rounds up to 1, whose first two zero bits complete 0xFFFC. Its other twelve bits and the
    // first four of 0x2000 make 0x0018.
    EXPECT_THAT(std::span(values).first(3), ElementsAre(0xFFFC, 0x0018, 0x0000));
    ExpandTable14Bit(values);
    // Expanding gives multiples of 4: 2 and 6 were ties and went up to 4 and 8, and 0xFFFF was
    // held at 0xFFFC, as rounding it up would overflow.
    EXPECT_THAT(values, ElementsAre(0xFFFC, 4, 0x8000, 4, 8, 8, 8, 0x1234, 0xFFFC));
}

class CCDRecord : public testing::Test {
protected:
    CCDRecord() {
        record.SetGeometry(2, 1, 9, 0x11223344, gains);
        record.SetLevels({0x8001, 0x8002, 0x8003});
        copy.SetData(readGains);
    }

    Words gains = {0x8102, 0x0304};
    Words readGains = {0, 0};
    CY58_CCDCalibration record;
    CY58_CCDCalibration copy;
};

TEST_F(CCDRecord, HasTheseBytesAsABlock) {
    // The fields are little-endian, and then the two bytes of each 16-bit word change places.
    // Fields at odd offsets look torn by this: the serial lies at offset 33 as 44 33 22 11 and
    // appears as 44 at 32, 22 33 at 34 and 11 at 37.
    Bytes block = Packed(record);
    // The check word is 0x065B.
    EXPECT_THAT(
        Slice(block, 0, 38),
        ElementsAreArray({0x00, 0x44, 0x00, 0x00, 0x00, 0x01, 0xFF, 0xFF, 0x00, 0x02, 0x00, 0x09, 0x07,
                          0xD2, 19,   8,    21,   13,   0x00, 58,   0x02, 0x00, 0x01, 0x00, 0x5B, 0x00,
                          0x01, 0x06, 0x02, 0x80, 0x03, 0x80, 0x44, 0x80, 0x22, 0x33, 0x00, 0x11}));
    EXPECT_THAT(Slice(block, 62, 6), ElementsAre(0, 0, 0x81, 0x02, 0x03, 0x04));

    // The block is swapped in two pieces, the second with its offset of 66. UnpackBlock must then
    // recognise the other byte order by itself.
    CY58_CCDCalibration::SwapBlockData(std::span(block).first(66), 0);
    CY58_CCDCalibration::SwapBlockData(std::span(block).subspan(66), 66);
    EXPECT_THAT(Slice(block, 8, 2), ElementsAre(2, 0));
    ASSERT_TRUE(copy.UnpackBlock(block, false));
    EXPECT_TRUE(copy.IsSwapped());
    EXPECT_EQ(readGains, gains);
    EXPECT_EQ(copy.GetSerial(), 0x11223344U);
}

TEST_F(CCDRecord, HasTheseBytesAsAFile) {
    CStreamMemory file;
    record.Write(file);
    EXPECT_THAT(
        Slice(file.GetBytes(), 0, 37),
        ElementsAreArray({0, 0, 0, 68, 255, 255, 0, 1, 0,   2, 0,   9, 7,   210, 8,    19,   13,   21,  58,
                          0, 0, 0, 2,  0,   1,   0, 0, 128, 1, 128, 2, 128, 3,   0x11, 0x22, 0x33, 0x44}));
    // The stream is big-endian and has no exchanged bytes. Writing leaves the position at the end,
    // so it has to go back before reading.
    file.Seek(0);
    ASSERT_TRUE(copy.Read(file));
    EXPECT_EQ(readGains, gains);
    EXPECT_EQ(copy.GetLevels(), record.GetLevels());
}

TEST_F(CCDRecord, FillsNothingFromWhatDoesNotFit) {
    Bytes block = Packed(record);
    EXPECT_FALSE(copy.UnpackBlock(std::span(block).first(66), false));
    EXPECT_FALSE(copy.UnpackBlock(block, true));
    copy.SetData(std::span(readGains).first(1));
    EXPECT_FALSE(copy.UnpackBlock(block, false));
    EXPECT_THAT(readGains, ElementsAre(0, 0));
    // Byte 9 is the low byte of the width. Unpack still accepts 10 columns, although the gain
    // buffer has one entry, and refuses 11.
    block[9] = 10;
    EXPECT_TRUE(copy.Unpack(block));
    block[9] = 11;
    EXPECT_FALSE(copy.Unpack(block));
}

TEST_F(CCDRecord, ScramblingHidesTheGainsAtTheCorners) {
    Words map(1100 * 1100, 0x8000);
    map[20 * 1100 + 1] = 4095;
    record.SetGeometry(1100, 1100, 0, 1, map);
    record.SetSwapped(true);
    const Bytes block = Packed(record);
    const auto isPlain = [&](std::size_t row, std::size_t column) {
        return CPackedReader(block, 64 + 2 * (row * 1100 + column)).ReadUInt16() == map[row * 1100 + column];
    };
    // The places bound the scrambled corners: rows 20 to 518 and again from 601, in the first 500
    // columns and from column 600. The entry at (20, 1) lies in a corner but stays plain, as its
    // value is only 4095.
    EXPECT_TRUE(isPlain(19, 0) && isPlain(20, 1) && isPlain(20, 500) && isPlain(518, 599) &&
                isPlain(519, 0) && isPlain(600, 0));
    EXPECT_FALSE(isPlain(20, 0) || isPlain(20, 499) || isPlain(518, 600) || isPlain(601, 1099));

    EXPECT_EQ(CY58_CCDCalibration::CheckBlock(block), 64 + 2 * 1100 * 1100);
    record.SetGeometry(1100, 499, 0, 1, map);
    EXPECT_EQ(CY58_CCDCalibration::CheckBlock(Packed(record)), 0);
}

TEST_F(CCDRecord, TheActiveAreaIsCutOutOfAWholeSensor) {
    Words map(4134 * 4112);
    std::iota(map.begin(), map.end(), 0);
    record.SetGeometry(4134, 4112, 0, 1, map);
    Words active(4090 * 4090);
    copy.SetData(active);
    ASSERT_TRUE(copy.UnpackBlock(Packed(record), true));
    EXPECT_EQ(copy.GetHeader().size, 33456264);
    // The cut is not one rectangle. Rows shift by 10 at 0 and 5 but by 22 at 6 and 4089; columns
    // shift by 24 at 0, by 34 at 3 and 4082, and by 44 at 4089.
    const std::array<std::size_t, 4> places[] = {
        {0, 0, 10, 24}, {5, 3, 15, 37}, {6, 4082, 28, 4116}, {4089, 4089, 4111, 4133}};
    for (const auto& [row, column, storedRow, storedColumn] : places) {
        EXPECT_EQ(active[row * 4090 + column], map[storedRow * 4134 + storedColumn]);
    }
}

TEST(ColorRecord, HasTheseBytes) {
    CY58_ColorCalibration record;
    EXPECT_EQ(record.GetHeader().size, 227);
    Words table = {0x0102, 0x0304};
    record.SetGeometry(2, 1, 0, 5);
    record.SetCoefficients({2e-6, -1, 1e-6});
    record.SetTable(15000, 0x0A0B, table, false);
    Bytes block = Packed(record);
    EXPECT_THAT(Slice(block, 4, 4), ElementsAre(0x80, 0x01, 0xFF, 0xFF));
    // The table's offset, six illuminants; 5400 K, 8271, 4096, 4832, 6893, -4340.
    EXPECT_THAT(Slice(block, 32, 18), ElementsAreArray({0, 227, 0, 0, 0, 6, 0x15, 0x18, 0x20, 0x4F, 0x10,
                                                        0x00, 0x12, 0xE0, 0x1A, 0xED, 0xEF, 0x0C}));
    EXPECT_THAT(Slice(block, 194, 8), ElementsAre(0x03, 0xE8, 0x07, 0xD0, 0, 0, 0, 0));
    // 15000 is 0x3A98, at the odd offset 223. The table starts at 227, so its four bytes end at
    // 230, but the exchange of pairs moves the last one to 231. This is why 231 bytes are too few.
    EXPECT_THAT(Slice(block, 222, 10), ElementsAre(0x98, 0, 0x0B, 0x3A, 0x02, 0x0A, 0x04, 0x01, 0, 0x03));
    EXPECT_FALSE(record.Pack(std::span(block).first(231)));

    record.SetGeometry(4090, 4090, 0, 5);
    EXPECT_EQ(record.GetHeader().size, 33456427);
    record.SetTable(0, 0, table, true);
    // The packed size rounds each row up to whole words: 4090 * 14 bits need 3579 words, and 227 +
    // 4090 * 2 * 3579 = 29276447.
    EXPECT_EQ(record.GetHeader().size, 29276447);
}

TEST(ColorRecord, ComesBackWithMoreIlluminantsAndAnExpandedTable) {
    Words table(4001 * 4001, 400);
    table.back() = 8000;
    PackTable14Bit(table);
    CY58_ColorCalibration record;
    record.SetGeometry(4001, 4001, 0, 5);
    record.SetIlluminant(8, 2850.7, {1.5, 1, 2.25}, {});
    record.SetTable(15000, 3, table, true);
    const Bytes block = Packed(record);

    CY58_ColorCalibration copy;
    Words expanded(table.size() - 1, 7);
    copy.SetTableBuffer(expanded);
    EXPECT_FALSE(copy.Unpack(block, true));
    EXPECT_EQ(expanded[0], 7);
    // Appending can move the vector's memory, so the buffer has to be set again afterwards.
    expanded.push_back(7);
    copy.SetTableBuffer(expanded);
    EXPECT_FALSE(copy.Unpack(std::span(block).first(block.size() - 1), true));
    ASSERT_TRUE(copy.Unpack(block, true));
    EXPECT_THAT((std::array{expanded[0], expanded.back(), copy.GetHeader().flags}),
                ElementsAre(400, 8000, 0));
    EXPECT_EQ(copy.GetIlluminants().at(8).temperature, 2850);
    EXPECT_THAT(copy.GetIlluminants().at(8).gains, ElementsAre(1.5, 1, 2.25));

    record.SetDefaults();
    record.SetGeometry(4001, 4200, 0, 6);
    CY58_ColorCalibration header;
    // The result is false, but the header has been read by then and can be used.
    EXPECT_FALSE(header.Unpack(Packed(record), false));
    EXPECT_EQ(header.GetSerial(), 6U);
}

}  // namespace
