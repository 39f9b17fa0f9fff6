/*
 * Checks the decoders that turn header bytes, file tags and storage tables into records, and the
 * figures derived from them. The header tests start from HeaderBytes, which unpacks as it stands,
 * and overwrite single fields with Put by offset, size and value; Unpacked gives the record to
 * compare. The table tests build their input by hand and mix entries that must be kept with others
 * that must be dropped. Each test makes its own input, so none depends on another.
 */
#include <gmock/gmock.h>

#include "engine/backstorage/records/image_data.h"
#include "engine/camera/files/capture_output.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/storage/storage_tables.h"
#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/rawfiles/dng/raw_tag_reader.h"
#include "tests/support/engine/bank_readout.h"
#include "tests/support/engine/edition_raw_file.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

using testing::ElementsAre;
using testing::FieldsAre;

CY58_ImageData Unpacked(const HeaderBytes& header) {
    CY58_ImageData image;
    EXPECT_TRUE(image.Unpack(header.bytes, false));
    return image;
}

TEST(ImageRecord, ReadsEveryKindOfField) {
    const HeaderBytes header;
    // The four bytes are two 16-bit words, low word first, each with its high byte first: 3, 4 and
    // 1, 2 give 0x0304 and 0x0102, together 0x01020304.
    ASSERT_THAT(std::span(header.bytes).subspan(6, 4), ElementsAre(3, 4, 1, 2));
    const CY58_ImageData image = Unpacked(header);
    EXPECT_THAT(std::tie(image.imageNumber, image.shotIndex, image.name, image.serial, image.date.year,
                         image.date.day),
                FieldsAre(0x01020304, 2, "Lake", 2011456, 2005, 30));
    EXPECT_THAT(std::tie(image.bodyCode, image.temperatures[0], image.apertureValue, image.shutterValue,
                         image.integrationTime, image.angle),
                FieldsAre(108, 30.5f, 53, 77, 1725, 90.5f));
    EXPECT_THAT(std::tie(image.imageCorrection, image.crop.m_bottom, image.piezoPositions[15][1], image.iso,
                         image.matrix[1], image.revision),
                FieldsAre(4, 4108, 22, 200, -0.5f, 3));
    EXPECT_THAT(std::tie(image.flushTime, image.flushRate, image.readRate, image.preFlushRate),
                FieldsAre(140, 15000, 2400, 2400));
    EXPECT_THAT(image.gains, ElementsAre(2, 1, 1.25));
    ASSERT_EQ(image.thumbnail.size(), 96);
    EXPECT_EQ(image.thumbnail[95], 95);
    EXPECT_THAT(Unpacked(HeaderBytes().Put(204, 2, 3500)).gains, ElementsAre(1.6592f, 1, 1.9888f));
    EXPECT_THAT(Unpacked(HeaderBytes().Put(208, 2, 0)).gains, ElementsAre(1.952f, 1, 1.2769f));
    // The angle is stored in 64ths of a degree: 23040 / 64 = 360, which comes out as 0.
    EXPECT_EQ(Unpacked(HeaderBytes().Put(112, 2, 23040)).angle, 0);
}

TEST(ImageRecord, TheShortSensorLosesItsMarginsOnce) {
    CY58_ImageData image = Unpacked(HeaderBytes().Put(0, 1, 0).Put(58, 4, 2'013'456).Put(230, 4, 0));
    EXPECT_THAT(std::tie(image.model, image.crop.m_top, image.crop.m_bottom, image.previewHeight,
                         image.thumbnailCropRows, image.flushRate),
                FieldsAre(14, 538, 3598, 6, 1, 30182));
    CY58RawCorrector corrector(false, false);
    ASSERT_TRUE(corrector.ConfigureForImage(image));
    std::vector<std::uint16_t> readout(4134 * 4112), plane(image.GetSampleCount());
    // This sample lands in row 6, column 3 of a plane 4090 wide, so 538 - 6 = 532 rows and 37 - 3
    // = 34 columns have been cut off; a second cut would move it. Its two bytes change places on
    // the way.
    readout[538 * 4134 + 37] = 0x3412;
    corrector.AttachImageBuffer(plane);
    corrector.SetCorrectionsEnabled(false);
    EXPECT_EQ(corrector.ProcessChunk(readout), 3070);
    EXPECT_EQ(plane[6 * 4090 + 3], 0x1234);
}

TEST(ImageRecord, RefusesWhatCannotBe) {
    // Offset, size and value.
    for (const auto& [offset, size, value] : {std::array{0, 1, 2},
                                              {1, 1, 5},
                                              {1, 1, 0},
                                              {128, 2, 4135},
                                              {130, 2, 27},
                                              {124, 2, -1},
                                              {196, 1, 4},
                                              {114, 1, 0x80},
                                              {306, 2, 5000},
                                              {311, 2, -1},
                                              {311, 2, 4000},
                                              {198, 2, -4},
                                              {200, 2, 9}}) {
        // A fresh record and header for each row keep the bad values apart, so a refusal comes
        // from the one field that was overwritten.
        EXPECT_FALSE(CY58_ImageData().Unpack(HeaderBytes().Put(offset, size, value).bytes, false))
            << offset << " " << value;
    }
    const HeaderBytes header;
    // The thumbnail takes 96 bytes from byte 316, so a whole header needs 412 and 411 is one
    // short.
    for (const std::size_t length : {0, 65, 240, 310, 411})
        EXPECT_FALSE(CY58_ImageData().Unpack(std::span(header.bytes).first(length), false));
}

TEST(ImageRecord, DecodesAndTurnsTheThumbnail) {
    HeaderBytes header;
    // Without a colour correction: the square root of the values, times the gains.
    header.Put(214, 2, 0).Put(220, 2, 4096).Put(228, 2, 4096);
    std::ranges::copy(std::array{28, 255, 96}, &header.bytes[316]);
    // The angle, and the place among the 32 pixels where the first one must land. Turned by 90
    // degrees the picture has rows of eight, so 7 is its top right corner; 31 is the last pixel,
    // and 24 the bottom left corner at 270.
    for (const auto& [angle, place] : {std::pair{0, 0}, {90, 7}, {180, 31}, {270, 24}}) {
        CY58_ImageData image = Unpacked(header.Put(112, 2, 64 * angle));
        std::vector<std::uint8_t> rgb(96), again(96);
        image.CopyRotatedThumbnail(rgb);
        // 768 x 39 / 16 x 2, 65024, and 8192 x 289 / 256 x 1.25.
        EXPECT_THAT(std::span(&rgb[3 * place], 3), ElementsAre(60, 254, 107)) << angle;
        // After the conversion the record must hand out the same bytes, so CopyRotatedThumbnail
        // may not put the values through the square root again.
        image.ConvertPreview(nullptr);
        image.CopyRotatedThumbnail(again);
        EXPECT_EQ(again, rgb);
    }
}

TEST(ImageRecord, ComesFromTheTagsOfAFile) {
    CStreamMemory file(MakeEditionRawFile(8, 4, [](EditionDirectories directories) {
        directories.first.AddValueTag(kTagOrientation, 8, kTiffShort);
        directories.exif.AddStringTag(kTagImageUniqueID, "00000000000000000000000000000000");
    }));
    CRawTagReader reader(&file);
    ASSERT_TRUE(reader.ReadCaptureTags());
    CY58_ImageData image;
    ASSERT_TRUE(image.FromRawTags(&reader, "L1002034", 12));
    // The number joins the 12 and the digits of the name: 12 x 10,000,000 + 1002034 = 121002034.
    EXPECT_THAT(std::tie(image.imageNumber, image.angle, image.crop.m_right, image.exposureTime,
                         image.apertureValue, image.iso, image.whiteBalance),
                FieldsAre(121002034, 270, 16, 16, 30, 400, 5000));
    EXPECT_THAT(image.gains, ElementsAre(2, 1, 1.25));
}

TEST(CaptureRecord, ReadsBothByteOrdersAndWritesItsText) {
    HeaderBytes header;
    header.Put(124, 2, 35).Put(126, 2, 0).Put(116, 4, 6);
    CY58_ImageCaptureData record;
    ASSERT_TRUE(record.Unpack(true, header.bytes));
    EXPECT_THAT(std::tie(record.crop.m_left, record.crop.m_top, record.crop.m_right, record.crop.m_bottom),
                FieldsAre(37, 28, 4117, 4108));
    MemoryStreamFactory files;
    CFileSpec spec;
    spec.SetName("shot.txt");
    record.WriteInfoText(spec);
    const auto& text = files.files.at(spec.GetFullPath())->GetBytes();
    EXPECT_THAT(std::string(text.begin(), text.end()),
                testing::HasSubstr("Orientation = 90.5\nImage correction = 4\nError code = 6\n"));

    ASSERT_TRUE(record.Unpack(false, header.bytes));
    // 4134 is 0x1026, which read in the other byte order becomes 0x2610. Such a width is not
    // refused here.
    EXPECT_EQ(record.width, 0x2610);
}

TEST(PreviewLayout, IsAtMost900Wide) {
    BackShotValues image;
    image.crop = CXRect(0, 0, 4000, 5300);
    EXPECT_THAT(PreviewLayout::Of(image), FieldsAre(8, 500, 662));
    image.crop = CXRect(0, 0, 3876, 2584);
    EXPECT_THAT(PreviewLayout::Of(image), FieldsAre(6, 646, 430));
    image.SetAngle(-90);
    // At -90 the sides change places: the width is 2584 / 4 = 646, and the height of 3876 / 4 =
    // 969 may exceed 900. Unturned, a step of 4 would make the width 969, hence the 6 above.
    EXPECT_THAT(PreviewLayout::Of(image), FieldsAre(4, 646, 969));
}

TEST(StorageTables, TheFatKeepsEntriesOnTheDisk) {
    std::vector<std::uint8_t> bytes(5 * 16);
    // Four words make an entry: its start, its end and the pair that identifies it. A start of 0
    // lies before block 100, 500 lies behind its own end of 300 and 101 behind 99, so these three
    // are dropped.
    const std::uint32_t words[] = {100, 300, 7,   1,   0, 300, 7,   2,  0x80000064, 300,
                                   7,   3,   500, 300, 7, 4,   101, 99, 7,          5};
    for (std::size_t i = 0; i < std::size(words); ++i)
        WriteLittleEndian(bytes, 4 * i, 4, words[i]);
    const std::vector<FatEntry> entries =
        DecodeFat(bytes, {.entryCount = 9, .firstBlock = 100, .lastBlock = 500, .version = 1});
    ASSERT_THAT(entries, ElementsAre(FieldsAre(100, 300, FieldsAre(7, 1)),
                                     FieldsAre(0x80000064, 300, FieldsAre(7, 3))));
    EXPECT_FALSE(entries[1].IsLive());
}

TEST(StorageTables, EachBackGetsItsNewestPairOfCalibrations) {
    std::vector<StoredImageId> records{{3000123, 0xFFFF0580}, {3000123, 0xFFFF0780}, {3000123, 0xFFFF0100},
                                       {3000124, 0xFFFF0180}, {12, 0xFFFF0900},      {12, 0xFFFF0101},
                                       {12, 0xFFFF0180}};
    // Bit 0x80 separates the two kinds, and a back without both, such as 3000124, gets no keys. Of
    // 0580 and 0780 the higher counts; for 12 the 0101 is preferred to 0900, so the last byte
    // weighs more than the one before it.
    EXPECT_THAT(MakeCalibrationKeys(records), ElementsAre(FieldsAre(12, 0xFFFF0101, 0xFFFF0180),
                                                          FieldsAre(3000123, 0xFFFF0100, 0xFFFF0780)));
    PurgeCalibrationRecords(records);
    EXPECT_THAT(records, ElementsAre(FieldsAre(3000123, 0xFFFF0100), FieldsAre(3000123, 0xFFFF0780)));
}

TEST(StorageTables, TheFileTableListsRawFilesWithTheirPlaces) {
    std::vector<std::uint8_t> bytes;
    for (const std::string name : {"DIR.TIF", "IMG.JPG", "dcim\\100\\img_0001.tif", "DCIM\\101\\IMG_0001.DNG",
                                   "IMG-0002.TIF", "NONE", "A.B\\C", "V1.2_LONG\\B.DNG"}) {
        // The new bytes are zero, so the name, which starts at byte 20 of the 48, is followed by a
        // zero. Growing comes first because it can invalidate iterators.
        bytes.resize(bytes.size() + 48);
        std::ranges::copy(name, bytes.end() - 28);
    }
    bytes[0] = 0x10;
    const std::vector<CY58_FileEntry> files = DecodeFileTable(bytes);
    ASSERT_EQ(files.size(), 2);
    EXPECT_THAT(std::tie(files[0].tableIndex, files[0].name, files[1].tableIndex),
                FieldsAre(2, "DCIM\\100\\IMG_0001.TIF", 7));
}

TEST(StorageTables, BadSectorsEndBeforeTheSecondNumber) {
    // Touches(100, 8) asks about 100 to 107. The second number of a range is the first sector
    // after it, so 90-101 reaches 100 while 90-100 stops at 99.
    for (const auto& [text, touches] : {std::pair{" 107\n", true},
                                        {" 108\n", false},
                                        {" 99\n", false},
                                        {" 5\n 90-101\n", true},
                                        {" 90-100\n", false}})
        EXPECT_EQ(CBadSectors(text).Touches(100, 8), touches) << text;
    EXPECT_EQ(CBadSectors::FormatRange(90, 10) + CBadSectors::FormatRange(7, 1), " 90-100\n 7\n");
}

}  // namespace
