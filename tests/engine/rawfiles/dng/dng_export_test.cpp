// Exported DNG files, as other programs read them.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

#include "engine/foundation/threads/progress.h"
#include "engine/rawfiles/dng/lossless_jpeg.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using testing::HasSubstr;
using testing::Not;

// Serves as a byline: tests repeat an export with it and expect the same picture as with
// "Somebody".
constexpr char kUncompressed[] = "tznoiqhda";

// Samples lie row by row, one for each pixel of a PGM file and three for each of a PPM file. They
// stay empty if the file couldn't be read.
struct Picture {
    int width = 0;
    int height = 0;
    std::vector<std::uint16_t> samples;
};

// Export makes the DNG file in memory and copies it to a real folder, where Run starts a program
// on it; ReadPicture and DevelopCorners then read what that program has left. The calls must come
// in this order, as they are linked only by the files in the folder.
class DngExportTest : public testing::Test {
protected:
    MemoryStreamFactory factory;
    // The process number keeps test processes that run side by side out of each other's folder.
    const std::filesystem::path folder = testing::TempDir() + "dng-" + std::to_string(getpid());

    void SetUp() override { std::filesystem::create_directories(folder); }
    void TearDown() override { std::filesystem::remove_all(folder); }

    // Empties the memory first, so that a.qvx is the only file if no DNG file comes about; tests
    // count the files to check this. After a failure nothing is copied, and the folder keeps what
    // it had.
    RawFileStatus Export(const TestCapture& capture, const CImageDescription& description = {},
                         OutputMode mode = kModeRGB) {
        factory.files.clear();
        capture.Write(NamedFile("a.qvx"));
        CImageCorrection correction;
        correction.SetMode(mode);
        const RawFileStatus status =
            CRawImageFile(NamedFile("a.qvx")).ExportDNG(NamedFile("a.dng"), description, correction, nullptr);
        if (status != RawFileStatus::kOK) return status;
        const Bytes& bytes = factory.files.at(NamedFile("a.dng").GetFullPath())->GetBytes();
        // The temporary stream closes at the end of this statement, so the file is complete before
        // a program opens it.
        std::ofstream(folder / "a.dng", std::ios::binary)
            .write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
        return status;
    }

    // Appends a.dng as the last argument and returns what the program prints, errors included. An
    // exit code other than 0 fails the test, but the text is returned all the same.
    std::string Run(const std::string& program) {
        EXPECT_EQ(std::system(("cd " + folder.string() + " && " + program + " a.dng > output 2>&1").c_str()),
                  0)
            << program;
        std::ifstream output(folder / "output");
        return {std::istreambuf_iterator<char>(output), {}};
    }

    // A 16-bit PGM or PPM file.
    Picture ReadPicture(const std::string& name) {
        std::ifstream file(folder / name, std::ios::binary);
        Picture picture;
        std::string kind, maximum;
        file >> kind >> picture.width >> picture.height >> maximum;
        // Skips the single white space after the maximum; the samples begin right behind it, and
        // formatted reading would leave it in the stream.
        file.get();
        for (unsigned char bytes[2]; file.read(reinterpret_cast<char*>(bytes), 2);) {
            // The high byte comes first: 0x12 and 0x34 make 0x1234.
            picture.samples.push_back(static_cast<std::uint16_t>(bytes[0] << 8 | bytes[1]));
        }
        // Without this, a program that writes nothing could pass with the picture of the one
        // before.
        std::filesystem::remove(folder / name);
        return picture;
    }

    // A letter for each corner of the developed picture, row by row: its strongest colour, or w for grey.
    std::string DevelopCorners(const std::string& program = "dcraw_emu -w -4 -q 0") {
        // Whatever program is given, it must write a.dng.ppm. The default one uses the white
        // balance stored in the file and writes 16 linear bits, so the colours depend on the
        // exported tags.
        Run(program);
        const Picture picture = ReadPicture("a.dng.ppm");
        if (picture.samples.empty()) return "unreadable";
        std::string corners;
        // Takes the middle of each quarter, far from the blurred borders between colours: rows 15
        // and 45 and columns 20 and 60 in a picture of 80 by 60.
        for (const int y : {picture.height / 4, picture.height * 3 / 4}) {
            for (const int x : {picture.width / 4, picture.width * 3 / 4}) {
                const std::uint16_t* const pixel = &picture.samples[3 * (y * picture.width + x)];
                const auto [least, most] = std::minmax_element(pixel, pixel + 3);
                // Grey means that the channels differ by less than a fiftieth of the strongest:
                // for 30000, by less than 600. A black pixel doesn't count as grey, since 0 is not
                // less than 0.
                corners += *most - *least < *most / 50 ? 'w' : "rgb"[most - pixel];
            }
        }
        return corners;
    }
};

// Red, green, blue and grey quarters, as a sensor sees them that needs the capture's white balance.
std::uint16_t SceneSample(int x, int y, int width, int height, int channel) {
    // Grey is recorded as 15000, 30000 and 24000, so it becomes grey again only if the reader
    // applies the white balance.
    constexpr double sensitivity[] = {0.5, 1, 0.8};
    // Numbers the quarters 0 to 3 row by row, so that the first three match the channel that is
    // bright there. At x 60, y 10 of 90 by 70 the quarter is 1: green gets 30000, red 4000 and
    // blue 6400.
    const int quarter = 2 * (y >= height / 2) + (x >= width / 2);
    return static_cast<std::uint16_t>(sensitivity[channel] *
                                      (quarter == channel || quarter == 3 ? 30000 : 8000));
}

TestCapture MakeScene(std::int32_t leftMargin, int width = 90, int height = 70) {
    TestCapture capture(width, height);
    capture.GetCapture().m_BufferInfo.m_nLeft = leftMargin;
    // Lays out the colour mosaic: red and green alternate in even rows, green and blue in odd
    // ones. The column's parity is taken from i, which is right only for an even width.
    for (int i = 0; i < width * height; ++i)
        capture.samples[i] = SceneSample(i % width, i / width, width, height, i % 2 + i / width % 2);
    return capture;
}

// Sixteen shots of a turned camera, which are upright already and have a pixel for each half one.
TestCapture MakeSeries(int sensorWidth, int sensorHeight) {
    TestCapture capture(sensorWidth, sensorHeight);
    capture.GetCapture().m_BufferInfo.m_nShotKind = CRawImageBufferInfo::kSixteenShots;
    capture.GetCapture().m_fRotation = 90;
    // The sensor's sides are swapped because the shots are already turned, and doubled after 10
    // are taken off for the margins: 50 by 40 gives 60 by 80 pixels. All three channels are
    // present at each pixel, without a mosaic.
    const int width = 2 * (sensorHeight - 10), height = 2 * (sensorWidth - 10);
    capture.samples.resize(std::size_t{3} * width * height);
    for (int i = 0; i < 3 * width * height; ++i)
        capture.samples[i] = SceneSample(i / 3 % width, i / 3 / width, width, height, i % 3);
    return capture;
}

TEST_F(DngExportTest, GivesBackTheExactSamples) {
    // Noise needs every category of the code, and more room than the plain samples.
    std::mt19937 random(5);
    // An even and an odd visible width; the sensor is 10 columns wider and has 10 rows more than
    // the 51 that are visible.
    for (const int width : {64, 63}) {
        TestCapture capture(width + 10, 61);
        // Three of four samples use all 16 bits; the others keep between 1 and 16, so that small
        // values occur as well. The fixed seed repeats the same noise in each run.
        for (std::uint16_t& sample : capture.samples)
            sample = static_cast<std::uint16_t>(random() >> (random() % 4 ? 16 : 16 + random() % 16));
        // Sets the first two visible samples to 0. Lossless JPEG predicts 32768 for the first
        // sample of 16 bits, and the difference of -32768 is the one that needs the highest
        // category.
        std::fill_n(&capture.samples[6 * (width + 10) + 3], 2, 0);
        for (const char* const byline : {"Somebody", kUncompressed}) {
            capture.byline = byline;
            ASSERT_EQ(Export(capture), RawFileStatus::kOK);
            Run("unprocessed_raw");
            const Picture picture = ReadPicture("a.dng.pgm");
            ASSERT_EQ(std::pair(picture.width, picture.height), std::pair(width, 51));
            for (int i = 0; i < width * 51; ++i) {
                // The visible part starts at row 6, column 3. For a width of 64 a sensor row has
                // 74 samples, so pixel 0 must equal sample 447.
                ASSERT_EQ(picture.samples[i], capture.samples[(6 + i / width) * (width + 10) + 3 + i % width])
                    << width << " " << byline << " " << i;
            }
        }
    }
}

TEST_F(DngExportTest, DevelopsWithTheRightColorsAndOrientation) {
    // Corners are read row by row. A quarter turn clockwise brings the blue lower left corner to
    // the upper left and red to the upper right, hence "brwg".
    const std::pair<float, const char*> rotations[] = {
        {0, "rgbw"}, {90, "brwg"}, {180, "wbgr"}, {270, "gwrb"}};
    for (const auto& [rotation, corners] : rotations) {
        for (const char* const byline : {"Somebody", kUncompressed}) {
            // The margins of the newer and of the older sensors.
            for (const std::int32_t leftMargin : {3, 4}) {
                TestCapture capture = MakeScene(leftMargin);
                capture.GetCapture().m_fRotation = rotation;
                // Code 13 has a colour matrix of its own, as HasValidTags shows, so one
                // combination checks the colours with that matrix too.
                capture.GetCapture().m_nModelCode = rotation == 90 && leftMargin == 4 ? 13 : 4;
                capture.byline = byline;
                ASSERT_EQ(Export(capture), RawFileStatus::kOK);
                EXPECT_EQ(DevelopCorners(), corners) << rotation << " " << byline << " " << leftMargin;
            }
        }
    }
}

TEST_F(DngExportTest, IsTurnedAndMirroredAsTheUserHasDone) {
    // The order matters: first the camera's rotation, then the mirroring from left to right, then
    // the user's rotation. For 0, 90 and mirrored, "rgbw" becomes "grwb" and then "wgbr"; turning
    // before mirroring would give "rbgw".
    const struct {
        float heldRotation;
        std::int16_t rotation;
        bool mirrors;
        const char* corners;
    } cases[] = {{0, 90, false, "brwg"}, {90, 90, false, "wbgr"}, {0, 0, true, "grwb"},
                 {0, 90, true, "wgbr"},  {90, 180, true, "wgbr"}, {270, 90, true, "bwrg"}};
    CImageDescription description;
    for (const auto& [heldRotation, rotation, mirrors, corners] : cases) {
        description.SetRotation(rotation);
        description.SetMirror(mirrors);
        TestCapture capture = MakeScene(4);
        capture.GetCapture().m_fRotation = heldRotation;
        ASSERT_EQ(Export(capture, description), RawFileStatus::kOK);
        EXPECT_EQ(DevelopCorners(), corners) << heldRotation << ", " << rotation << ", " << mirrors;
    }
    // The description still has the last case's 90 degrees and mirroring. As the series is upright
    // already, the result is that of a camera held at 0.
    ASSERT_EQ(Export(MakeSeries(50, 40), description), RawFileStatus::kOK);
    EXPECT_EQ(DevelopCorners(), "wgbr");
}

TEST_F(DngExportTest, HasThePreviewTurnedLikeTheRawImage) {
    // The places in the upright preview where its first two pixels come from.
    using Place = std::pair<int, int>;
    // The preview is stored unturned like the raw samples, and a reader turns both alike. At 90
    // degrees its first row therefore runs down the right column of the upright preview, from (7,
    // 0) to (7, 1), and is 6 pixels long.
    const std::tuple<float, Place, Place> rotations[] = {
        {0, {0, 0}, {1, 0}}, {90, {7, 0}, {7, 1}}, {180, {7, 5}, {6, 5}}, {270, {0, 5}, {0, 4}}};
    for (const auto& [rotation, first, second] : rotations) {
        TestCapture capture;
        capture.GetCapture().m_fRotation = rotation;
        ASSERT_EQ(Export(capture), RawFileStatus::kOK);
        CImageFileDirectory preview(factory.files.at(NamedFile("a.dng").GetFullPath()).get(), true);
        EXPECT_EQ(preview.GetImageWidth(), rotation == 90 || rotation == 270 ? 6u : 8u);
        std::array<std::uint16_t, 3 * 8> row;
        ASSERT_TRUE(preview.ReadRow(0, row.data()));
        // Computes the fixture's red value at a place and brings it to 8 bits: at (7, 0) it is
        // 9000 + 777 * 7 = 14439, which gives 56. The rows read back need a shift by 6 to be on
        // the same scale.
        const auto red = [](Place place) { return (9000 + 259 * 3 * (8 * place.second + place.first)) >> 8; };
        EXPECT_EQ(row[0] >> 6, red(first)) << rotation;
        EXPECT_EQ(row[3] >> 6, red(second)) << rotation;
    }
}

TEST_F(DngExportTest, HoldsSeveralShotsAsLinearRGB) {
    ASSERT_EQ(Export(MakeSeries(50, 40)), RawFileStatus::kOK);
    // MakeSeries sets a rotation of 90, which must not turn the picture a second time.
    EXPECT_EQ(DevelopCorners(), "rgbw");
    EXPECT_THAT(Run("exiftool -validate -error -a"), Not(HasSubstr("Error")));
}

// They have readers of their own, which know fewer forms of a DNG file.
TEST_F(DngExportTest, OpensInOtherRawConverters) {
    // Run changes to the test's folder first, so the programs find no settings of the user and
    // leave theirs where TearDown deletes them. It also appends a.dng, which sh -c takes as $0;
    // thus both commands below write the a.dng.ppm that DevelopCorners reads.
    const std::string home = "HOME=. XDG_CONFIG_HOME=. XDG_CACHE_HOME=. XDG_DATA_HOME=. ";
    // Darktable 5 leaves most of the picture black when only OMP_NUM_THREADS tells it to use one thread.
    const std::string programs[] = {
        home + "sh -c 'darktable-cli $0 $0.ppm --core -t 1 --disable-opencl --library :memory:'",
        home +
            "OMP_NUM_THREADS=1 "
            "sh -c 'rawtherapee-cli -Y -o out.tif -t -c $0 && convert -quiet out.tif -strip $0.ppm'"};
    TestCapture turned = MakeScene(4, 300, 240);
    turned.GetCapture().m_fRotation = 90;
    // Covers both forms of export, a turned mosaic and linear RGB, with each program.
    for (const auto& [capture, corners] : {std::pair(turned, "brwg"), {MakeSeries(160, 120), "rgbw"}}) {
        ASSERT_EQ(Export(capture), RawFileStatus::kOK);
        for (const std::string& program : programs)
            EXPECT_EQ(DevelopCorners(program), corners) << program;
    }
}

TEST_F(DngExportTest, HasValidTags) {
    TestCapture capture;
    for (const char* const byline : {"Somebody", kUncompressed}) {
        capture.byline = byline;
        ASSERT_EQ(Export(capture), RawFileStatus::kOK);
        const std::string tags = Run("exiftool -validate -all -a -S");
        EXPECT_THAT(tags, Not(HasSubstr("Error")));
        // Entries with a line end must match to the end of the value, the others only its
        // beginning. CFAPattern2 begins at the first visible sample, in row 6 and column 3: green
        // and red, then blue and green, where 0 is red, 1 green and 2 blue.
        for (const char* const line :
             {"Make: Korvelunde/Tavrin\n", "Model: Solvane 40 - Contax 645\n",
              "UniqueCameraModel: Solvane 40\n", "ISO: 100\n", "ExposureTime: 1/60\n",
              "ShutterSpeedValue: 1/60\n", "FNumber: 6.4\n", "ApertureValue: 6.4\n",
              "CreateDate: 2005:11:30 14:05:59\n", "ModifyDate: 2005:11:30 14:05:59\n",
              "AsShotNeutral: 0.5 1 0.7999", "CFAPattern2: 1 0 2 1\n", "ColorMatrix1: 0.852 -0.32"}) {
            EXPECT_THAT(tags, HasSubstr(line));
        }
        EXPECT_THAT(tags, HasSubstr(std::string("By-line: ") + byline));
    }
    capture.GetCapture().m_nModelCode = 13;
    capture.GetCapture().m_nApertureCode = 11;
    ASSERT_EQ(Export(capture), RawFileStatus::kOK);
    EXPECT_THAT(Run("exiftool -S -FNumber -ColorMatrix1"),
                testing::StartsWith("FNumber: 7.2\nColorMatrix1: 1.742999999 -0.92"));
    // With these codes neither exposure time nor aperture may be written. The whole output is
    // compared, so a tag with a made-up value would show; without levels the neutral colour is 1 1
    // 1.
    capture.GetCapture().m_nShutterCode = 47;
    capture.GetCapture().m_nApertureCode = 34;
    capture.GetCapture().m_BufferInfo.m_fLevel = {};
    ASSERT_EQ(Export(capture), RawFileStatus::kOK);
    EXPECT_EQ(Run("exiftool -S -ExposureTime -FNumber -AsShotNeutral"), "AsShotNeutral: 1 1 1\n");
}

TEST_F(DngExportTest, MakesNoFileOfTooFewSamples) {
    TestCapture capture;
    // One sample less than the size demands is enough to refuse the export; the one file left is
    // the capture itself.
    capture.samples.pop_back();
    EXPECT_EQ(Export(capture), RawFileStatus::kFailed);
    EXPECT_EQ(factory.files.size(), 1u);
}

TEST_F(DngExportTest, HasAGrayPreviewOfAGrayPicture) {
    // Reads the last pixel of the 8 by 6 preview: row 5, and column 7 at 21 to 23. It returns a
    // value, so it can't use the ASSERT macros, which return nothing.
    const auto readPixel = [&](OutputMode mode) {
        EXPECT_EQ(Export(TestCapture(), {}, mode), RawFileStatus::kOK);
        CImageFileDirectory preview(factory.files.at(NamedFile("a.dng").GetFullPath()).get(), true);
        std::vector<std::uint16_t> row(3 * 8);
        EXPECT_TRUE(preview.ReadRow(5, row.data()));
        return std::vector<int>{row[21] >> 6, row[22] >> 6, row[23] >> 6};
    };
    const std::vector<int> color = readPixel(kModeRGB);
    // If the colour preview were grey already, the comparison below would prove nothing.
    ASSERT_NE(color[0], color[2]);
    // The weights add up to 10000, so a pixel with three equal channels keeps its value.
    const int gray = (2125 * color[0] + 7154 * color[1] + 721 * color[2]) / 10000;
    EXPECT_THAT(readPixel(kModeGray), testing::Each(gray));
}

TEST_F(DngExportTest, MakesNoFileWhenCancelled) {
    // Cancels at the first question. The test calls ExportDNG itself because the fixture's Export
    // passes no progress.
    struct : CProgress {
        bool CheckCancel() override { return true; }
    } progress;
    TestCapture().Write(NamedFile("a.qvx"));
    EXPECT_EQ(
        CRawImageFile(NamedFile("a.qvx")).ExportDNG(NamedFile("a.dng"), {}, CImageCorrection(), &progress),
        RawFileStatus::kFailed);
    EXPECT_EQ(factory.files.size(), 1u);
}

TEST(LosslessJpegTest, HasTheBytesWorkedOutByHand) {
    Bytes bytes;
    // Two pixels of two components in each row. The differences are 0, 0, -1, 0, and -32768, 1, 1, 0: codes
    // 1111110, 1111110, 111100 0, 1111110, and 11111111110, 111100 1, 111100 1, 1111110.
    const std::uint16_t samples[] = {32768, 32768, 32767, 32768, 0, 32769, 1, 32769};
    // A sample is predicted by the same component to its left, the first of a row by the one
    // above, and the very first by 32768. In the second row, 0 after 32768 above gives -32768, and
    // 1 after 0 gives 1.
    EncodeLosslessJPEG(2, samples, 2, 2,
                       [&](auto chunk) { bytes.insert(bytes.end(), chunk.begin(), chunk.end()); });
    // The table's length of 36 is made up of 2 bytes for itself, 1 for the class, 16 counts and 17
    // categories. Its last 33 bytes aren't compared, which is why the next check begins at 23 + 33
    // = 56.
    EXPECT_THAT(Bytes(bytes.begin(), bytes.begin() + 23),
                testing::ElementsAre(0xFF, 0xD8, 0xFF, 0xC3, 0, 14, 16, 0, 2, 0, 2, 2, 0, 0x11, 0, 1, 0x11, 0,
                                     0xFF, 0xC4, 0, 36, 0));
    // Codes follow one another without regard to bytes or rows: 1111110 and the first 1 of the
    // next code make 0xFD. The 60 bits are filled up with four ones to 8 bytes, so the last one is
    // 1110 1111, or 0xEF, before the end marker.
    EXPECT_THAT(Bytes(bytes.begin() + 56, bytes.end()),
                testing::ElementsAre(0xFF, 0xDA, 0, 10, 2, 0, 0, 1, 0, 1, 0, 0, 0xFD, 0xFB, 0xC7, 0xEF, 0xFD,
                                     0xE7, 0xCF, 0xEF, 0xFF, 0xD9));
}

}  // namespace
