// Output files, rotated copies and blocks of pixels.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/pipeline/image/image_directory.h"
#include "engine/pipeline/image/image_rotation.h"
#include "tests/engine/pipeline/image_fixture.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Pixels that tell their column and row.
CStreamMemory& FillWithPlaces(CStreamMemory& stream, const ImageToRotate& image) {
    // Even bytes of a pixel tell the column, 100 higher from pair to pair, and odd ones the row.
    // Pixel 5, 9 with 48 bits becomes 5, 9, 105, 9, 205, 9. With one byte per pixel just the
    // column is told.
    for (std::int32_t y = 0; y < image.height; ++y) {
        for (std::int32_t x = 0; x < image.width; ++x) {
            for (std::int32_t i = 0; i < image.pixelBits / 8; ++i) {
                stream.WriteUInt8(static_cast<std::uint8_t>(i % 2 ? y : x + 100 * (i / 2)));
            }
        }
    }
    return stream;
}

TEST(ImageRotationTest, TurnsPixelsOfEverySizeLikeTheView) {
    for (const std::int32_t pixelBytes : {1, 2, 3, 4, 6}) {
        for (const std::int16_t degrees : {90, 180, 270}) {
            const ImageToRotate image{37, 70, 8 * pixelBytes};
            CStreamMemory source;
            FillWithPlaces(source, image);
            CStreamMemory output;
            // Four bytes in front: the turned image has to start where the output stands, not at
            // its beginning.
            output.WriteInt32(7);
            ASSERT_TRUE(RotateImage(source, output, image, degrees, 0, [] { return false; }));
            ASSERT_EQ(output.GetSize(), source.GetSize() + 4);

            CImageDescription description;
            description.SetRotation(degrees);
            const std::int32_t outputWidth = degrees == 180 ? image.width : image.height;
            for (std::int32_t y = 0; y < image.height; ++y) {
                for (std::int32_t x = 0; x < image.width; ++x) {
                    std::int32_t toX = x;
                    std::int32_t toY = y;
                    // MapPoint takes the source pixel to its place in the output, so the turned
                    // file and the description's own mapping have to agree. Sides of 37 and 70
                    // keep a mix-up of width and height from passing.
                    description.MapPoint(toX, toY, image.height - 1, image.width - 1, false);
                    const std::uint8_t* const pixel =
                        output.GetBytes().data() + 4 + (toY * outputWidth + toX) * pixelBytes;
                    const std::uint8_t* const expected =
                        source.GetBytes().data() + (y * image.width + x) * pixelBytes;
                    ASSERT_TRUE(std::equal(expected, expected + pixelBytes, pixel)) << degrees << pixelBytes;
                }
            }
        }
    }
}

TEST(ImageRotationTest, TurnsSingleBits) {
    // 10 x 4 pixels; the last six bits of a row are none.
    const Bytes shape = {0b11111111, 0b11'111111, 0b11000110, 0b00'000000,
                         0b11000110, 0b00'000000, 0b11000000, 0b00'000000};
    // A row is padded to whole bytes, so turning by 90 makes 4 rows of two bytes into 10 rows of
    // one. Output row 5 is source column 5 read from the bottom up: 0, 1, 1, 1, and then four
    // empty bits, 0b01110000.
    const std::pair<int, Bytes> turned[] = {
        {90,
         {0b1111'0000, 0b1111'0000, 0b0001'0000, 0b0001'0000, 0b0001'0000, 0b0111'0000, 0b0111'0000,
          0b0001'0000, 0b0001'0000, 0b0001'0000}},
        {180,
         {0b00000000, 0b11'000000, 0b00011000, 0b11'000000, 0b00011000, 0b11'000000, 0b11111111,
          0b11'000000}},
        {270,
         {0b1000'0000, 0b1000'0000, 0b1000'0000, 0b1110'0000, 0b1110'0000, 0b1000'0000, 0b1000'0000,
          0b1000'0000, 0b1111'0000, 0b1111'0000}}};
    for (const auto& [degrees, expected] : turned) {
        CStreamMemory source(shape);
        CStreamMemory output;
        ASSERT_TRUE(RotateImage(source, output, {10, 4, 1}, degrees, 0, [] { return false; }));
        EXPECT_EQ(output.GetBytes(), expected) << degrees;
    }
}

// Bands that are lower than the image; the memory's least size is reached with long rows.
TEST(ImageRotationTest, JoinsItsBands) {
    const ImageToRotate image{60000, 100, 48};
    CStreamMemory source;
    // Columns up to 59999 still fit a 16-bit sample, so the first two samples name a pixel's place
    // exactly; the third stays 0. A row has 360000 bytes and the image 36 million.
    std::vector<std::uint16_t> row(3 * image.width);
    for (std::int32_t y = 0; y < image.height; ++y) {
        for (std::int32_t x = 0; x < image.width; ++x) {
            row[3 * x] = static_cast<std::uint16_t>(x);
            row[3 * x + 1] = static_cast<std::uint16_t>(y);
        }
        source.Write(row.data(), image.width * 6);
    }
    for (const std::int32_t degrees : {90, 180, 270}) {
        CStreamMemory output;
        ASSERT_TRUE(RotateImage(source, output, image, degrees, 0, [] { return false; }));
        const auto* const samples = reinterpret_cast<const std::uint16_t*>(output.GetBytes().data());
        const std::int32_t last = 3 * (image.width * image.height - 1);
        // The corners: first and last pixel of the turned image.
        const std::int32_t firstColumn = degrees == 90 ? 0 : 59999;
        // Turned by 90 the output starts with column 0, row 99 and ends with column 59999, row 0;
        // the last pixel is the opposite corner in the other two cases too.
        const std::int32_t firstRow = degrees == 270 ? 0 : 99;
        EXPECT_EQ(samples[0], firstColumn) << degrees;
        EXPECT_EQ(samples[1], firstRow);
        EXPECT_EQ(samples[last], 59999 - firstColumn);
        EXPECT_EQ(samples[last + 1], 99 - firstRow);
    }
}

TEST(ImageRotationTest, CanBeCancelledAndTellsAShortSource) {
    const ImageToRotate image{10, 200, 24};
    CStreamMemory source;
    FillWithPlaces(source, image);
    CStreamMemory output;
    EXPECT_FALSE(RotateImage(source, output, image, 180, 0, [] { return true; }));
    // 200 rows of 30 bytes are needed and 100 bytes are left. That is an error and throws, while a
    // cancel just returns false.
    source.SetLength(100);
    EXPECT_THROW(RotateImage(source, output, image, 90, 0, [] { return false; }), std::runtime_error);
}

// The directory of a file in a test: its sizes and the profile stand in front of the pixels.
class TestDirectory : public CImageDirectory {
public:
    explicit TestDirectory(CStream& stream) : m_stream(stream) {}
    CStream* AddTagBlock(std::uint16_t tag, std::uint16_t, std::uint32_t) override {
        m_stream.WriteUInt16(tag);
        // The block's content goes straight behind its tag, as the caller writes into the stream
        // it gets back.
        return &m_stream;
    }
    bool SetImage(std::uint32_t length, std::uint32_t width, std::int32_t outputMode,
                  std::uint16_t resolution, std::uint16_t unit) override {
        // Five values of two bytes each, so the pixels start 10 bytes further on.
        for (const std::uint32_t value :
             {length, width, std::uint32_t(outputMode), std::uint32_t{resolution}, std::uint32_t{unit}}) {
            m_stream.WriteUInt16(static_cast<std::uint16_t>(value));
        }
        return true;
    }

private:
    CStream& m_stream;
};

class FileImage : public TestImage {
public:
    using TestImage::TestImage;
    std::unique_ptr<CImageDirectory> CreateDirectory(CStream& output) override {
        return std::make_unique<TestDirectory>(output);
    }
};

TEST(SavedImageTest, IsTurnedAndCarriesItsProfile) {
    MemoryStreamFactory factory;
    FileImage image(40, 30);
    image.correction.SetUSMAmount(-120);
    image.correction.SetEmbedProfile(true);
    image.colors.profile = "PP";
    image.description.SetRotation(90);
    const CFileSpec file("saved.tif", 0, 0, false, 0, 0);
    // An older, longer file.
    factory.OpenFileStream(file)->Write(Bytes(10000, 1).data(), 10000);
    EXPECT_EQ(image.SaveProcessedImage(*factory.MakeNewFile(file)), ScanStatus::kFinished);

    Bytes bytes = factory.files.at(file.GetFullPath())->GetBytes();
    const Bytes start(bytes.begin(), bytes.begin() + 14);
    // Tag 34675, the profile, 40 lines of 30 pixels, RGB, 300 pixels per inch.
    EXPECT_EQ(start, (Bytes{0x87, 0x73, 'P', 'P', 0, 40, 0, 30, 0, 0, 1, 44, 0, 2}));
    // Two bytes of tag, two of profile and ten of sizes, then 3600 bytes of pixels. The exact size
    // shows that nothing is left of the 10000 older bytes.
    ASSERT_EQ(bytes.size(), 14u + 40 * 30 * 3);
    // The upper left pixel is the lower left one of the scan.
    EXPECT_EQ(bytes[14], image.scanner->picture(0, 29, 0) >> 6);
    // The last pixel is the scan's upper right one. Shifting by 6 takes the scanner's 14 bits to
    // the file's 8.
    EXPECT_EQ(bytes.back(), image.scanner->picture(39, 0, 2) >> 6);

    image.correction.SetMode(kModeLineArt);
    image.correction.SetEmbedProfile(false);
    EXPECT_EQ(image.SaveProcessedImage(*factory.MakeNewFile(file)), ScanStatus::kFinished);
    bytes = factory.files.at(file.GetFullPath())->GetBytes();
    // Without the profile there is no tag, so the sizes come first. A line of 30 single-bit pixels
    // takes 4 bytes.
    EXPECT_EQ(bytes.size(), 10u + 40 * 4);
    EXPECT_EQ(bytes[1], 40);
}

TEST(SavedImageTest, ReplacesAnOlderOneOnlyWhenItIsWhole) {
    MemoryStreamFactory factory;
    FileImage image(40, 30);
    image.description.SetCrop(0, 0, 0, 0);
    const CFileSpec file("saved.tif", 0, 0, false, 0, 0);
    for (const std::int16_t rotation : {0, 90}) {
        image.description.SetRotation(rotation);
        // Takes back the failing line that the round before has set.
        image.scanner->failingLine = -1;
        EXPECT_EQ(image.SaveProcessedImage(*factory.MakeNewFile(file)), ScanStatus::kFinished);
        const Bytes older = factory.files.at(file.GetFullPath())->GetBytes();
        // A crop of nothing means the whole area.
        EXPECT_EQ(older.size(), 10u + 40 * 30 * 3);
        image.scanner->failingLine = 20;
        image.scanner->failure = ScanStatus::kBadWhite;
        EXPECT_EQ(image.SaveProcessedImage(*factory.MakeNewFile(file)), ScanStatus::kBadWhite);
        image.scanner->failure = ScanStatus::kFinished;
        EXPECT_EQ(image.SaveProcessedImage(*factory.MakeNewFile(file)), ScanStatus::kImageIncomplete);
        // Both failures leave the older file as it was, byte for byte.
        EXPECT_EQ(factory.files.at(file.GetFullPath())->GetBytes(), older);
    }
}

TEST(PixelBlockTest, ResizesWithoutTheBorder) {
    TestImage image(10, 10);
    // 8 x 6 pixels with a border of 2 on the left, 1 on the right, 3 above and 1 below.
    const ScannedSizes sizes{11, 10, 2, 3};
    CStreamMemory source;
    for (std::uint16_t y = 0; y < sizes.lines; ++y) {
        for (std::uint16_t x = 0; x < sizes.linePixels; ++x) {
            const std::uint16_t pixel[] = {x, y, 5};
            source.Write(pixel, 6);
        }
    }
    // Writing left the source at its end, so it is wound back here and again before the later
    // calls.
    source.Seek(0);
    CStreamMemory output;
    image.ResizeLines({&source, &output, sizes, 8, 6, 8, 6, 300});
    ASSERT_EQ(output.GetSize(), 8 * 6 * 6);
    const auto* const samples = reinterpret_cast<const std::uint16_t*>(output.GetBytes().data());
    EXPECT_EQ(samples[0], 2);
    EXPECT_EQ(samples[1], 3);
    // Pixel 47 is the last of 8 by 6: column 2 + 7 and row 3 + 5, still inside the border.
    EXPECT_EQ(samples[3 * 47], 9);
    EXPECT_EQ(samples[3 * 47 + 1], 8);

    source.Seek(0);
    CStreamMemory halved;
    image.ResizeLines({&source, &halved, sizes, 8, 6, 4, 3, 300});
    EXPECT_EQ(halved.GetSize(), 4 * 3 * 6);
    source.Seek(0);
    CStreamMemory doubled;
    image.ResizeLines({&source, &doubled, sizes, 8, 6, 16, 12, 300});
    EXPECT_EQ(doubled.GetSize(), 16 * 12 * 6);
}

TEST(PixelBlockTest, ConvertsLongBlocksInPieces) {
    TestImage image(10, 10);
    image.correction.SetMode(kModeGray);
    std::vector<std::uint16_t> pixels(3 * 12000);
    for (std::size_t i = 0; i < pixels.size(); i += 3) {
        // Red counts the pixels, green and blue stay 0. A piece that was skipped or done twice
        // would move the last value.
        pixels[i] = static_cast<std::uint16_t>(i / 3);
    }
    CStreamMemory source;
    source.Write(pixels.data(), 12000 * 6);
    source.Seek(0);
    CStreamMemory output;
    image.PrepareCorrections();
    // More is asked for than the source holds; the output ends with the source.
    image.ConvertLines(source, output, 20000);
    ASSERT_EQ(output.GetSize(), 12000 * 6);
    const auto* const samples = reinterpret_cast<const std::uint16_t*>(output.GetBytes().data());
    // Gray takes 0.2125 of red: 11999 gives 2549, in the first sample and in the third.
    EXPECT_EQ(samples[3 * 11999], static_cast<std::uint16_t>(11999 * 0.2125));
    EXPECT_EQ(samples[3 * 11999 + 2], samples[3 * 11999]);
}

TEST(PixelBlockTest, ConvertsWithoutTheLightness) {
    TestImage image(10, 10);
    const auto convert = [&image] {
        CStreamMemory source(Bytes(600, 7));
        CStreamMemory output;
        // Prepared anew in each run, so the second one works with the changed lightness in force
        // and still has to give the same bytes.
        image.PrepareCorrections();
        image.ConvertLines(source, output, 100);
        return output.GetBytes();
    };
    const Bytes usual = convert();
    EXPECT_EQ(usual.size(), 600u);
    image.correction.SetLightness(50);
    EXPECT_EQ(convert(), usual);
}

TEST(PixelBlockTest, CorrectsABlock) {
    TestImage image(10, 10);
    image.correction.SetGamma(3.0f);
    image.correction.SetUSMAmount(-120);
    std::vector<std::uint16_t> source(3 * 4 * 5, 4096);
    // One sample more than the block's 60; it has to keep its 1, which shows that nothing is
    // written right behind the block.
    std::vector<std::uint16_t> output(source.size() + 1, 1);
    image.CorrectBlock(4, 5, source.data(), output.data());
    // A quarter becomes half with an exponent of 1/2.
    EXPECT_NEAR(output.front(), 8192, 2);
    EXPECT_NEAR(output[59], 8192, 2);
    EXPECT_EQ(output[60], 1);
}

}  // namespace
