/*
 * Loads, decodes and saves pictures through CRasterImage and asks FindTiffObstacle about TIFF
 * files. The pictures are made by the command line tools of ImageMagick, so the readers are tested
 * on files that this program did not write itself. The fixture's folder holds them and goes with
 * the test. Host gives a file's path for the shell, Program the path for the classes under test.
 */
#include "platform/image/raster_image.h"

#include <gmock/gmock.h>

#include "platform/image/tiff_obstacle.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/full_disk.h"

namespace {

using testing::ElementsAre;

class RasterImageTest : public testing::Test {
protected:
    // Red above blue, 18 x 32 pixels, written by another program.
    void Convert(const std::string& options, const std::string& name) {
        // Two tiles of 18 x 16 stacked give 18 x 32. The options stand directly before the path
        // without a space, so that a last one such as BMP3: can act as a format prefix of the file
        // name.
        const std::string command =
            "convert -size 18x16 xc:'#c81e28' xc:'#1428dc' -append " + options + folder.Host(name);
        ASSERT_EQ(std::system(command.c_str()), 0);
    }
    // The three levels of tolerance leave room for JPEG losses and for the way through CMYK. The
    // colours above are 200, 30, 40 and 20, 40, 220 in decimal.
    static auto IsNear(int red, int green, int blue) {
        const auto near = [](int level) {
            return testing::AllOf(testing::Ge(level - 3), testing::Le(level + 3));
        };
        return ElementsAre(near(red), near(green), near(blue));
    }
    static std::vector<int> GetPixel(const CRasterImage& image, int row) {
        const ImagePixels& pixels = image.GetPixels();
        // Takes the last of the 18 columns, where a wrong row length or padding would show. With
        // three channels, row 2 starts reading at 3 * (2 * 18 + 17) = sample 159.
        const auto start = pixels.samples.begin() + pixels.channels * (row * pixels.width + 17);
        return {start, start + 3};
    }

    TemporaryFolder folder;
};

TEST_F(RasterImageTest, ReadsEachFormatAndSurvivesItsTruncation) {
    const std::pair<const char*, const char*> files[] = {{"-type TrueColor -depth 8 ", "a.tif"},
                                                         {"-type TrueColor -depth 16 -endian MSB ", "b.tif"},
                                                         {"-colorspace CMYK -depth 8 ", "c.tif"},
                                                         {"-type Palette -compress LZW ", "d.tif"},
                                                         {"", "e.png"},
                                                         {"-quality 100 ", "f.jpg"},
                                                         {"-type TrueColor BMP3:", "g.bmp"}};
    for (const auto& [options, name] : files) {
        SCOPED_TRACE(name);
        Convert(options, name);
        CRasterImage image;
        ASSERT_TRUE(image.Load(folder.Program(name))) << image.GetLastError();
        EXPECT_EQ(std::pair(image.GetWidth(), image.GetHeight()), std::pair(18, 32));
        // Rows 0 to 15 are red and 16 to 31 blue, so rows 2 and 29 also tell whether the picture
        // is upside down.
        EXPECT_THAT(GetPixel(image, 2), IsNear(200, 30, 40));
        EXPECT_THAT(GetPixel(image, 29), IsNear(20, 40, 220));

        const std::string bytes = folder.Read(name);
        // Tries the first 0, 3, 6 and so on up to 99 bytes. The image held a whole picture before,
        // and a failed decoding must not leave that one behind as valid.
        for (std::size_t size = 0; size < 100; size += 3) {
            EXPECT_FALSE(image.Decode({reinterpret_cast<const std::uint8_t*>(bytes.data()), size})) << size;
            EXPECT_FALSE(image.IsValid());
        }
    }
}

TEST_F(RasterImageTest, RefusesMorePixelsThanItsUserWants) {
    for (const char* name : {"a.tif", "b.png", "c.jpg", "d.bmp"}) {
        Convert("-type TrueColor -depth 8 ", name);
        CRasterImage image;
        // The picture has 576 pixels: a limit of 575 refuses it and 576 lets it in, so the limit
        // itself is allowed. The same object must load again after a refusal.
        image.SetMostPixels(18 * 32 - 1);
        EXPECT_FALSE(image.Load(folder.Program(name))) << name;
        image.SetMostPixels(18 * 32);
        EXPECT_TRUE(image.Load(folder.Program(name))) << name;
    }
}

TEST_F(RasterImageTest, TellsWhyATiffFileCannotBeReadRowByRow) {
    // Where several obstacles apply, the table fixes which one is told: a compressed palette
    // picture counts as OtherColours, not as Compressed.
    const std::pair<const char*, TiffObstacle> files[] = {
        {"-type TrueColor -depth 8 ", TiffObstacle::None},
        {"-colorspace Gray -depth 16 -endian MSB ", TiffObstacle::None},
        {"-type TrueColorAlpha ", TiffObstacle::None},
        {"-type TrueColor -compress LZW ", TiffObstacle::Compressed},
        {"-type TrueColor -define tiff:tile-geometry=16x16 ", TiffObstacle::Scattered},
        {"-type TrueColor -interlace plane ", TiffObstacle::Scattered},
        {"-colorspace CMYK ", TiffObstacle::OtherColours},
        {"-colorspace Lab ", TiffObstacle::OtherColours},
        {"-type Palette -compress LZW ", TiffObstacle::OtherColours},
        {"-monochrome -depth 1 ", TiffObstacle::OtherSamples},
        {"-type TrueColor -depth 32 ", TiffObstacle::OtherSamples},
        {"-type TrueColor -define tiff:subfiletype=REDUCEDIMAGE ", TiffObstacle::OnlyPreview},
        {"-type TrueColor TIFF64:", TiffObstacle::BigTiff},
    };
    for (const auto& [options, obstacle] : files) {
        // The default comes first, so a -compress among the options that follow replaces it.
        Convert(std::string("-compress None ") + options, "a.tif");
        EXPECT_EQ(FindTiffObstacle(folder.Program("a.tif")), obstacle) << options;
    }
    Convert("-type TrueColor -compress None ", "whole.tif");
    const std::string whole = folder.Read("whole.tif");
    // Without its last 100 bytes the file still begins like a TIFF file, unlike notes.tif below,
    // and gets an answer of its own.
    folder.Write("cut.tif", whole.substr(0, whole.size() - 100));
    EXPECT_EQ(FindTiffObstacle(folder.Program("cut.tif")), TiffObstacle::Incomplete);
    folder.Write("notes.tif", "no picture");
    EXPECT_EQ(FindTiffObstacle(folder.Program("notes.tif")), TiffObstacle::NotReadable);
    EXPECT_EQ(FindTiffObstacle(folder.Program("missing.tif")), TiffObstacle::NotReadable);
}

TEST_F(RasterImageTest, SavesQualityResolutionAndProfileOrLeavesTheOlderFile) {
    Convert("-type TrueColor -units PixelsPerInch -density 450 ", "in.tif");
    folder.Write("out.jpg", "older");
    CRasterImage loaded;
    ASSERT_TRUE(loaded.Load(folder.Program("in.tif")));
    // A copy, because the loaded image gives its pixels out for reading only.
    ImagePixels pixels = loaded.GetPixels();
    // Any bytes will do as a profile here; they only have to be found again in the saved file.
    pixels.profile = {'i', 'n', 'k', 's'};
    CRasterImage image(std::move(pixels));
    image.SetJpegQuality(60);
    {
        // Lives for this block only, so the save that must fail ends before the one that must
        // succeed.
        const FullDisk full(100);
        EXPECT_FALSE(image.SaveJpeg(folder.Program("out.jpg")));
    }
    EXPECT_EQ(folder.Read("out.jpg"), "older");

    ASSERT_TRUE(image.SaveJpeg(folder.Program("out.jpg")));
    EXPECT_THAT(folder.Read("out.jpg"), testing::HasSubstr("inks"));
    // The format prints the JPEG quality and the horizontal resolution, so the file is judged by
    // another program. The 450 comes from in.tif, carried along in the pixels.
    const std::string command =
        "identify -quiet -format '%Q %x' " + folder.Host("out.jpg") + " > " + folder.Host("facts");
    ASSERT_EQ(std::system(command.c_str()), 0);
    EXPECT_EQ(folder.Read("facts"), "60 450");
}

// One pixel wide lines of red and blue, which half the resolution turns into purple.
TEST_F(RasterImageTest, TheBestQualitiesKeepTheColoursOfFineLines) {
    ImagePixels lines{.width = 32, .height = 32, .channels = 3, .samples = {}, .profile = {}};
    for (int i = 0; i < lines.width * lines.height; ++i) {
        // The width is even, so each row starts with the same colour and the lines stand upright:
        // even columns are 20, 20, 230 and odd ones 230, 20, 20.
        const std::uint8_t red = i % 2 ? 230 : 20;
        lines.samples.insert(lines.samples.end(), {red, 20, static_cast<std::uint8_t>(250 - red)});
    }
    for (const int quality : {80, 100}) {
        CRasterImage image(lines);
        image.SetJpegQuality(quality);
        ASSERT_TRUE(image.SaveJpeg(folder.Program("lines.jpg")) && image.Load(folder.Program("lines.jpg")));
        const std::vector<std::uint8_t>& samples = image.GetPixels().samples;
        // Samples 30 to 35 are the pixels 10 and 11 of the first row, one blue and one red. Colour
        // averaged over the pair would bring red and blue of both near 125 and miss the limits.
        EXPECT_THAT(std::vector(samples.begin() + 30, samples.begin() + 36),
                    ElementsAre(testing::Lt(60), testing::_, testing::Gt(190), testing::Gt(190), testing::_,
                                testing::Lt(60)))
            << quality;
    }
}

}  // namespace
