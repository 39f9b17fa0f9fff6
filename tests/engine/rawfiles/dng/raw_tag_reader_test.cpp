/*
 * Checks what is read from capture files that MakeEditionRawFile builds in memory. A callback can
 * alter the directories of such a file, so a test states just what differs from the default one.
 * Three tests drive a CRawTagReader: ReadCaptureTags comes first, then the parameters, the preview
 * and the raw image are asked for, and reader and test share one stream. The last test goes
 * through CRawImageFile, which finds the same kind of file by name in a MemoryStreamFactory.
 */
#include "engine/rawfiles/dng/raw_tag_reader.h"

#include <gtest/gtest.h>

#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/engine/edition_raw_file.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

TEST(RawTagReaderTest, ReadsTheParametersAndFindsTheImages) {
    CStreamMemory file(MakeEditionRawFile(4, 2));
    CRawTagReader reader(&file);
    ASSERT_TRUE(reader.ReadCaptureTags());
    const CRawCaptureParams& p = reader.GetParams();
    EXPECT_EQ(std::tuple(p.m_nSharpness, p.m_nSaturation, p.m_nContrast), std::tuple(1, 3, 2));
    EXPECT_EQ(std::tuple(p.m_nISO, p.m_nExposureDen, p.m_nFNumber10, p.m_nFocalLength),
              std::tuple(400, 60, 28, 80));
    EXPECT_EQ(std::tuple(p.m_nUniqueID1, p.m_nUniqueID2), std::tuple(0x01234567u, 0x89ABCDEFu));
    EXPECT_EQ(std::tuple(p.m_nYear, p.m_nMonth, p.m_nDay, p.m_nHour, p.m_nMinute, p.m_nSecond),
              std::tuple(2005, 11, 30, 14, 5, 59));
    EXPECT_EQ(std::tuple(p.m_nMaker5, p.m_nColorTemperature), std::tuple(0xC000, 3400));
    EXPECT_EQ(p.m_WhiteBalance, CColorVector(2, 1, 1.25));
    EXPECT_EQ(p.m_ColorMatrix, CColorMatrix(1, -0.5, 0, 0, 1, 0, 0, 0.25, 1));
    EXPECT_EQ(reader.GetMake(), "Marlo Camera AG");
    EXPECT_EQ(reader.ReadPreviewImage().back(), 130);
    EXPECT_FALSE(reader.SeekFullRawImage());
    ASSERT_TRUE(reader.SeekRawImage());
    // SeekRawImage moves the stream that the test also holds, so the first raw sample can be read
    // from the file itself.
    EXPECT_EQ(file.ReadUInt16(), 0x1234);
}

TEST(RawTagReaderTest, PrefersTheMakersValuesAndKeepsDefaultsForUnusableOnes) {
    CStreamMemory file(MakeEditionRawFile(1000, 2, [](EditionDirectories directories) {
        // The default file gives a saturation of 3; the maker's tag 16 must win with 4.
        directories.maker.AddValueTag(16, 4, kTiffLong);
        directories.maker.AddValueTag(1, 0, kTiffByte);
        AddFractionTag(directories.exif, kTagShutterSpeedValue, 3, 250);
        // A zero denominator gives no f-number, so m_nFNumber10 stays at 56.
        AddFractionTag(directories.exif, kTagFNumber, 28, 0);
        // The g is no hexadecimal digit, so m_nUniqueID1 stays 0.
        directories.exif.AddStringTag(kTagImageUniqueID, "g0000000000000000123456789abcdef");
        // TIFF separates the parts of a date by colons; with hyphens the year stays 0.
        directories.first.AddStringTag(kTagDateTime, "2005-11-30 14:05:59");
    }));
    CRawTagReader reader(&file);
    ASSERT_TRUE(reader.ReadCaptureTags());
    const CRawCaptureParams& p = reader.GetParams();
    EXPECT_EQ(std::tuple(p.m_nSaturation, p.m_nExposureNum, p.m_nExposureDen), std::tuple(4, 3, 250));
    EXPECT_EQ(std::tuple(p.m_nFNumber10, p.m_nUniqueID1, p.m_nYear), std::tuple(56, 0u, 0));
    EXPECT_FALSE(reader.SeekRawImage());
    EXPECT_TRUE(reader.ReadPreviewImage().empty());

    // Subfile type 0 marks a full image, not a reduced one. Without a preview in the first
    // directory ReadCaptureTags fails as a whole.
    CStreamMemory noPreview(MakeEditionRawFile(
        4, 2, [](EditionDirectories directories) { directories.first.SetSubfileType(0); }));
    EXPECT_FALSE(CRawTagReader(&noPreview).ReadCaptureTags());
}

TEST(RawTagReaderTest, TellsHowTheCameraWasTurned) {
    const std::pair<std::uint16_t, int> cases[] = {{1, 0}, {3, 180}, {6, 90}, {8, 270}};
    for (const auto& [orientation, degrees] : cases) {
        CStreamMemory file(MakeEditionRawFile(4, 2, [&](EditionDirectories directories) {
            directories.first.AddValueTag(kTagOrientation, orientation, kTiffShort);
        }));
        CRawTagReader reader(&file);
        ASSERT_TRUE(reader.ReadCaptureTags());
        EXPECT_EQ(reader.GetOrientationAngle(), degrees);
    }
}

TEST(RawTagReaderTest, MakesSuchAFileARawImageFileThatIsOnlyRead) {
    MemoryStreamFactory factory;
    const CFileSpec name = NamedFile("A.qvx.dng");
    const std::vector<std::uint8_t> bytes = MakeEditionRawFile(400, 300);
    factory.WriteFile(name, bytes);
    CRawImageFile file(name);
    EXPECT_TRUE(file.IsKnownRawFile());
    EXPECT_EQ(file.GetFileKind(), RawFileKind::kDNG);
    EXPECT_EQ(file.GetBaseName(), "A.qvx");
    EXPECT_EQ(file.GetCaptureDate().DateValue(), 20051130);
    const CRawCaptureInfo capture = *file.ReadSourceInfo()->GetCaptureInfo();
    EXPECT_EQ(std::tuple(capture.m_nShutterCode, capture.m_nApertureCode, capture.m_nModelCode),
              std::tuple(70, 3, 13));
    EXPECT_EQ(capture.RawBufferOutputWidth(), 12);

    std::vector<std::uint8_t> rgb(kThumbnailBytes);
    std::int32_t width = 0, height = 0;
    ASSERT_EQ(file.ReadThumbnail(width, height, rgb), RawFileStatus::kOK);
    EXPECT_EQ(std::tuple(width, height, file.GetWidth()), std::tuple(300, 225, 20));
    // Row 224 is the last one, and columns 149 and 150 meet at its middle: a red of 10 on the
    // left, a blue of 130 on the right.
    EXPECT_EQ(rgb[3 * (224 * 300 + 149)], 10);
    EXPECT_EQ(rgb[3 * (224 * 300 + 150) + 2], 130);

    // The approval is accepted in memory, but saving must fail and leave the stored bytes as they
    // were.
    EXPECT_TRUE(file.SetApproved(true));
    EXPECT_EQ(file.SaveChanges(), RawFileStatus::kFailed);
    EXPECT_EQ(factory.files.at(name.GetFullPath())->GetBytes(), bytes);
}

}  // namespace
