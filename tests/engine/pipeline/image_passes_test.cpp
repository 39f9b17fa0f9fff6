// Every pass ends, whatever happens in it, and brings the picture out whole.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/lines/output_line_handlers.h"
#include "tests/engine/pipeline/damaged_picture.h"
#include "tests/engine/pipeline/image_fixture.h"

namespace {

using testing::ElementsAre;
using Bytes = std::vector<std::uint8_t>;

// The bytes an unchanged picture has in an RGB file: rows from the top, three samples a pixel, 14
// bits cut to 8, so 16383 becomes 255.
Bytes MakeRGB(const ScriptedScanner& scanner) {
    Bytes bytes;
    for (std::int32_t y = 0; y < scanner.height; ++y) {
        for (std::int32_t x = 0; x < scanner.width; ++x) {
            for (std::int32_t channel = 0; channel < 3; ++channel) {
                bytes.push_back(static_cast<std::uint8_t>(scanner.picture(x, y, channel) >> 6));
            }
        }
    }
    return bytes;
}

// The correction adds sharpening for film scanners, which these tests don't look at.
void SwitchSharpeningOff(TestImage& image) {
    image.correction.SetUSMAmount(-120);
    image.correction.SetApplyUSM(true);
}

TEST(FinalPassTest, WritesEveryLine) {
    TestImage image(40, 300);
    SwitchSharpeningOff(image);
    image.scanner->pausesAfterLine = 1;
    CStreamMemory stream;
    EXPECT_EQ(image.WriteProcessedImage(stream, "Saving"), ScanStatus::kFinished);
    EXPECT_EQ(stream.GetBytes(), MakeRGB(*image.scanner));
    EXPECT_THAT(image.progress->titles, ElementsAre("P", "Saving"));
    // Positions count lines, and the last one told is the image's height. The scanner is ended
    // once and not sent home, as it ran to its end.
    EXPECT_EQ(image.progress->positions.back(), 300u);
    EXPECT_EQ(image.progress->ends, 1);
    EXPECT_EQ(image.scanner->ends, 1);
    EXPECT_EQ(image.scanner->homeMoves, 0);
}

TEST(FinalPassTest, ReadsBeforeItWorksWhileTheScannerIsBusy) {
    TestImage image(40, 300);
    SwitchSharpeningOff(image);
    image.scanner->bufferFreePercent = 10;
    image.scanner->pausesAfterLine = 1;
    // At the scanner's last line no position has been told yet, so the work on the lines begins
    // after the reading.
    image.scanner->onLine = [&](std::int32_t line) {
        if (line == 299) {
            EXPECT_TRUE(image.progress->positions.empty());
        }
    };
    CStreamMemory stream;
    EXPECT_EQ(image.WriteProcessedImage(stream, "Saving"), ScanStatus::kFinished);
    EXPECT_EQ(stream.GetBytes(), MakeRGB(*image.scanner));
    EXPECT_EQ(image.progress->positions.back(), 300u);
}

// The heights lie around the ends of bands and of batches.
TEST(FinalPassTest, BandsGiveTheBytesOfOneLineChain) {
    for (const std::int32_t height : {1, 2, 15, 17, 31, 32, 64, 126, 128, 255, 256, 257, 512, 1100}) {
        TestImage image(23, height);
        // Stays between 3000 and 11999, inside 14 bits. The row goes in as a square, so the step
        // between rows changes on the way down and a misplaced row shows in the bytes.
        image.scanner->picture = [](std::int32_t x, std::int32_t y, std::int32_t channel) {
            return static_cast<std::uint16_t>(3000 + (x * 977 + y * y * 131 + channel * 1500) % 9000);
        };
        // The height picks the settings: odd ones write RGB with 6 bytes a pixel, even ones CMYK
        // with 4, and multiples of three have the small radius. Height 255 gives 16-bit RGB,
        // radius 8 and 23 * 255 * 6 = 35190 bytes.
        image.correction.SetMode(height % 2 ? kModeRGB16 : kModeCMYK);
        image.correction.SetApplyUSM(true);
        image.correction.SetUSMAmount(150);
        image.correction.SetUSMRadius(height % 3 ? 20 : 8);
        CStreamMemory banded;
        CStreamMemory serial;
        banded.SetBigEndian(height < 100);
        serial.SetBigEndian(height < 100);
        ASSERT_EQ(image.WriteProcessedImage(banded, nullptr), ScanStatus::kFinished);
        // Scans the same picture again through the chain that takes one line at a time; its bytes
        // are the measure for the bands.
        ASSERT_EQ(image.ScanToStream(serial, "", true, false), ScanStatus::kFinished);
        EXPECT_EQ(banded.GetSize(), 23 * height * (height % 2 ? 6 : 4));
        EXPECT_TRUE(banded.GetBytes() == serial.GetBytes()) << height;
    }
}

// A stream that has room for some lines only.
class SmallDisk : public CStreamMemory {
public:
    bool throws = false;
    void Write(const void* source, std::int32_t count) override {
        // Looks at the size before writing, so the write that passes 4000 still goes through. With
        // 120 bytes a time, 34 writes fit and the next one throws.
        if (throws && GetSize() >= 4000) throw std::runtime_error("The disk is full.");
        CStreamMemory::Write(source, count);
    }
};

struct Interruption {
    const char* name;
    // What the pass has to return; not compared when the stream throws.
    ScanStatus status;
    std::function<void(TestImage&, SmallDisk&)> prepare;
    // Whether the source had to be told to stop.
    std::int32_t stops;
};

class InterruptedPassTest : public testing::TestWithParam<Interruption> {};

TEST_P(InterruptedPassTest, LeavesNothingRunning) {
    const Interruption& interruption = GetParam();
    // Three ways into a pass: as a processed image, to a stream, and to a handler that the caller
    // brings. Each round gets a new image, since the counts of ends must start at zero.
    for (std::int32_t pass = 0; pass < 3; ++pass) {
        TestImage image(40, 300);
        image.correction.SetApplyDust(true);
        SmallDisk stream;
        interruption.prepare(image, stream);
        const auto run = [&]() -> ScanStatus {
            if (pass == 0) return image.WriteProcessedImage(stream, "Saving");
            if (pass == 1) return image.ScanToStream(stream, "Detail view", true, false);
            return image.ScanToHandler(std::make_unique<CRGBLineHandler>(40, &image.colors, &stream), "R");
        };
        if (stream.throws) {
            // The exception has to reach the caller, but not before the scanner and the progress
            // are closed, as the checks below hold for this case too.
            EXPECT_THROW((void)run(), std::runtime_error);
        } else {
            EXPECT_EQ(run(), interruption.status) << pass;
        }
        EXPECT_FALSE(image.scanner->running);
        EXPECT_EQ(image.scanner->ends, interruption.stops);
        EXPECT_EQ(image.progress->ends, 1);
        EXPECT_FALSE(image.progress->IsActive());
        EXPECT_EQ(image.scanner->GetRepairManager(), nullptr);
    }
}

INSTANTIATE_TEST_SUITE_P(
    All, InterruptedPassTest,
    testing::Values(Interruption{"NoStart", ScanStatus::kInvalidFrame,
                                 [](TestImage& image, SmallDisk&) {
                                     // The source refuses to start, yet it is to be ended once
                                     // like one that ran.
                                     image.scanner->startStatus = ScanStatus::kInvalidFrame;
                                 },
                                 1},
                    Interruption{"CancelledAtStart", ScanStatus::kCancelled,
                                 [](TestImage& image, SmallDisk&) { image.progress->cancelAtCheck = 1; }, 1},
                    Interruption{"Cancelled", ScanStatus::kCancelled,
                                 [](TestImage& image, SmallDisk&) { image.progress->cancelAtCheck = 5; }, 1},
                    Interruption{"SourceError", ScanStatus::kNoWhiteCalibration,
                                 [](TestImage& image, SmallDisk&) { image.scanner->failingLine = 20; }, 1},
                    Interruption{"FullDisk", ScanStatus::kOK,
                                 [](TestImage&, SmallDisk& stream) { stream.throws = true; }, 1},
                    Interruption{"ProgramEnds", ScanStatus::kCancelled,
                                 [](TestImage& image, SmallDisk&) {
                                     // The progress window tells it as a cancel.
                                     GetApplicationStandIn().quitting = true;
                                     // The first check passes and the second cancels. The quitting
                                     // state lies outside the image, and the next TestImage resets
                                     // it.
                                     image.progress->cancelAtCheck = 2;
                                 },
                                 1}),
    [](const auto& info) { return info.param.name; });

TEST(FinalPassTest, MovesTheFilmScannerHomeWhenItWasStopped) {
    TestImage image(40, 300);
    image.scanner->failingLine = 20;
    CStreamMemory stream;
    EXPECT_EQ(image.WriteProcessedImage(stream, nullptr), image.scanner->failure);
    EXPECT_EQ(image.scanner->homeMoves, 1);
}

// The pass gives up on a source that never has data as soon as the user does.
TEST(FinalPassTest, CanBeCancelledWhileItWaits) {
    TestImage image(40, 300);
    // So many pauses that the data does not come within the test. The tenth check has to end the
    // waiting, so the pass must keep asking while it waits.
    image.scanner->pausesAfterLine = 1 << 30;
    image.progress->cancelAtCheck = 10;
    CStreamMemory stream;
    EXPECT_EQ(image.WriteProcessedImage(stream, nullptr), ScanStatus::kCancelled);
}

TEST(ScanPassTest, GoesOnWithoutAutoFocusAndTellsIt) {
    TestImage image(40, 30);
    // This status at the start is a warning: the scan goes through in full, and the status comes
    // back in place of kFinished.
    image.scanner->startStatus = ScanStatus::kNoAutoFocus;
    CStreamMemory raw;
    image.SetRawMode(true);
    auto handler = std::make_unique<CRGB16LineHandler>(40, &image.colors, &raw, false);
    EXPECT_EQ(image.ScanToHandler(std::move(handler), nullptr), ScanStatus::kNoAutoFocus);
    EXPECT_EQ(raw.GetSize(), 40 * 30 * 6);
    // Back to corrected output, with 3 bytes a pixel where the raw lines had 6.
    image.SetRawMode(false);
    CStreamMemory file;
    EXPECT_EQ(image.WriteProcessedImage(file, nullptr), ScanStatus::kNoAutoFocus);
    EXPECT_EQ(file.GetSize(), 40 * 30 * 3);
}

// The lines come out of the repair late, but none is lost.
TEST(FinalPassTest, RepairsDustOnTheWay) {
    Picture picture = MakeGrainyPicture(300, 400, 60);
    picture.Darken(150, 200, 3, 0.3);
    // This speck lies close to the end, at row 380 of 400, so the repair must still give out its
    // last lines after the scanner has delivered everything.
    picture.Darken(40, 380, 2, 0.4);
    TestImage image(300, 400);
    SwitchSharpeningOff(image);
    image.scanner->scanResolution = 4000;
    // Before it started, the device would have read other pixels.
    image.scanner->scale = 0.75f;
    image.scanner->onStart = [&] { image.scanner->scale = 1; };
    image.scanner->picture = [&](std::int32_t x, std::int32_t y, std::int32_t channel) {
        return picture.Line(y)[3 * x + channel];
    };
    image.correction.SetApplyDust(true);
    CStreamMemory stream;
    EXPECT_EQ(image.WriteProcessedImage(stream, nullptr), ScanStatus::kFinished);
    ASSERT_EQ(stream.GetSize(), 300 * 400 * 3);
    // Both specks and the very last pixel, compared with the picture's clean samples at 8 bits.
    for (const auto& [x, y] : {std::pair{150, 200}, {40, 380}, {299, 399}}) {
        const std::size_t sample = 3 * (std::size_t(y) * 300 + x);
        EXPECT_NEAR(stream.GetBytes()[sample], picture.clean[sample] >> 6, 8) << x;
    }
    EXPECT_FALSE(image.GetRepairManager()->IsActive());
}

// The same picture from the film scanner and from a file.
class TwoSourcesImage : public TestImage {
public:
    // The base constructor has set scanner by now, so the picture can be put in here.
    TwoSourcesImage() : TestImage(300, 400) { SetUp(*scanner); }

protected:
    // Delivers the same picture as the film scanner, so a difference in the repaired pixel comes
    // from the kind of source.
    std::unique_ptr<CScanner> CreateFileScanner() override {
        auto source = std::make_unique<ScriptedScanner>(300, 400);
        SetUp(*source);
        return source;
    }

private:
    // A step with a square speck on it.
    static void SetUp(ScriptedScanner& source) {
        source.scanResolution = 4000;
        source.picture = [](std::int32_t x, std::int32_t y, std::int32_t) -> std::uint16_t {
            // Three by three pixels around column 150, row 200, right on the step, so the repair
            // has 8000 on one side and 11000 on the other.
            const bool isSpeck = std::abs(x - 150) <= 1 && std::abs(y - 200) <= 1;
            return isSpeck ? 100 : x < 150 ? 8000 : 11000;
        };
    }
};

// Light adds up in its own measure: a file holds its square root.
TEST(FinalPassTest, RepairsFilesByTheirLight) {
    for (const bool fromFile : {false, true}) {
        TwoSourcesImage image;
        image.SelectImageSource(fromFile ? kSourceFile : kSourceScanner);
        if (!fromFile) SwitchSharpeningOff(image);
        image.correction.SetMode(kModeRGB16);
        image.correction.SetApplyDust(true);
        CStreamMemory stream;
        ASSERT_EQ(image.WriteProcessedImage(stream, nullptr), ScanStatus::kFinished);
        // Six bytes a pixel in 16-bit RGB. The shift by 2 in the check brings the sample back to
        // the scanner's 14 bits.
        stream.Seek(6 * (200 * 300 + 150));
        // The middle between 8000 and 11000, or the root of that between their squares.
        EXPECT_NEAR(stream.ReadUInt16() >> 2, fromFile ? 9618 : 9500, 2);
    }
}

TEST(PreviewScanTest, FillsThePreviewAndTheView) {
    TestImage image(450, 600);
    SwitchSharpeningOff(image);
    image.CreatePreviewBuffer();
    // 900 pixels wide.
    std::vector<std::uint32_t> view(900 * 1200, 0xFFFFFFFF);
    std::vector<std::pair<std::int32_t, std::int32_t>> drawn;
    const ViewBits bits{reinterpret_cast<std::uint8_t*>(view.data()), 900 * 4, 900, 1200};
    const auto rowsDrawn = [&](std::int32_t from, std::int32_t to) { drawn.emplace_back(from, to); };
    EXPECT_EQ(image.ScanPreview(bits, rowsDrawn), ScanStatus::kFinished);
    EXPECT_EQ(image.GetPreviewBuffer()->GetPixelsWritten(), 900u * 1200);
    for (const std::int32_t y : {0, 599, 1199}) {
        for (const std::int32_t x : {0, 450, 899}) {
            // The preview is twice as large as the scan, so preview columns 898 and 899 both show
            // scan column 449. The buffer keeps 14 bits, the view 8.
            const std::uint32_t level = image.scanner->picture(x / 2, y / 2, 0);
            EXPECT_EQ(image.GetPreviewBuffer()->GetPixel(x, y).m_red, level);
            EXPECT_EQ(view[y * 900 + x] >> 16, level >> 6);
        }
    }
    // Rows are told with both ends included: the first 20 rows are 0 to 19.
    EXPECT_EQ(drawn.front(), std::make_pair(0, 19));
    EXPECT_EQ(drawn.back().second, 1199);

    // Drawing it again gives the same picture.
    const std::vector<std::uint32_t> scanned = view;
    // Cleared, so that what is compared comes from the buffer and not from the drawing during the
    // scan.
    std::fill(view.begin(), view.end(), 0);
    EXPECT_TRUE(image.RenderPreview(bits.bits, bits.rowBytes, false));
    EXPECT_EQ(view, scanned);

    // The view of another frame has no room for it.
    image.scanner->MakePreviewScanSpec(200000);
    EXPECT_FALSE(image.RenderPreview(bits.bits, bits.rowBytes, false));
}

// A monitor shows colours brighter than they are.
class BrightMonitor : public PlainColors {
public:
    void RGBToRGB(ColorTarget target, std::uint16_t* pixels, std::int32_t count, ColorKind) override {
        // This target keeps its levels. For others black 0 becomes 8192 and white 16383 stays, so
        // line art that went through here would show its black as gray.
        if (target == kSourceDestination) return;
        std::transform(pixels, pixels + 3 * count, pixels,
                       [](std::uint16_t level) { return level / 2 + 8192; });
    }
};

TEST(PreviewScanTest, ShowsLineArtAsItIsInTheFile) {
    TestImage image(900, 10);
    SwitchSharpeningOff(image);
    BrightMonitor colors;
    image.SetColorManager(&colors);
    image.correction.SetMode(kModeLineArt);
    image.CreatePreviewBuffer();
    CStreamMemory file;
    ASSERT_EQ(image.WriteProcessedImage(file, nullptr), ScanStatus::kFinished);
    std::vector<std::uint32_t> view(900 * 10);
    const ViewBits bits{reinterpret_cast<std::uint8_t*>(view.data()), 900 * 4, 900, 10};
    const auto expectPictureOfFile = [&] {
        const std::int32_t rowBytes = (900 + 7) / 8;
        for (std::int32_t x = 0; x < 900; ++x) {
            // Eight pixels share a byte, the leftmost in the highest bit: column 10 is bit 5 of
            // byte 1. A row of 900 takes 113 bytes.
            const bool isWhite = file.GetBytes()[5 * rowBytes + x / 8] >> (7 - x % 8) & 1;
            ASSERT_EQ(view[5 * 900 + x], isWhite ? 0xFFFFFFu : 0u) << x;
        }
    };
    ASSERT_EQ(image.ScanPreview(bits, {}), ScanStatus::kFinished);
    expectPictureOfFile();
    // The drawing from the buffer has to match the file as well as the drawing during the scan.
    ASSERT_TRUE(image.RenderPreview(bits.bits, bits.rowBytes, false));
    expectPictureOfFile();
}

TEST(PreviewScanTest, MarksClippedPixelsWhenAskedTo) {
    TestImage image(900, 10);
    SwitchSharpeningOff(image);
    image.CreatePreviewBuffer();
    image.scanner->picture = [](std::int32_t x, std::int32_t, std::int32_t channel) -> std::uint16_t {
        // Just the blue sample reaches the limit, and just left of column 450. 16301 and 16300
        // both give 254 at 8 bits, so without the mark the two halves look alike.
        return channel < 2 ? 1000 : x < 450 ? 16301 : 16300;
    };
    std::vector<std::uint32_t> view(900 * 10);
    const ViewBits bits{reinterpret_cast<std::uint8_t*>(view.data()), 900 * 4, 900, 10};
    ASSERT_EQ(image.ScanPreview(bits, {}), ScanStatus::kFinished);
    for (const bool showClipping : {false, true}) {
        ASSERT_TRUE(image.RenderPreview(bits.bits, bits.rowBytes, showClipping));
        EXPECT_EQ(view[5 * 900 + 449], showClipping ? 0xFF00FFu : 0x0F0FFEu);
        EXPECT_EQ(view[5 * 900 + 450], 0x0F0FFEu);
    }
}

TEST(PreviewScanTest, LeavesNothingToMeasureWhenItFails) {
    TestImage image(40, 30);
    image.CreatePreviewBuffer();
    const CScanSpec spec = image.MakePreviewScanSpec();
    const auto width = static_cast<std::int32_t>(spec.GetWidth());
    const auto height = static_cast<std::int32_t>(spec.GetHeight());
    std::vector<std::uint8_t> view(4 * spec.GetPixelCount());
    image.scanner->startStatus = ScanStatus::kNotConnected;
    EXPECT_EQ(image.ScanPreview({view.data(), 4 * width, width, height}, {}), ScanStatus::kNotConnected);
    EXPECT_FALSE(image.GetPreviewBuffer()->HasPicture());
    image.correction.SetShadow(1, 700);
    image.correction.SetHighlight(1, 15000);
    // With no picture in the buffer the measuring has nothing to go by and must keep the levels
    // set before.
    image.MeasureLevels(0);
    EXPECT_EQ(image.correction.GetShadow(1), 700);
    EXPECT_EQ(image.correction.GetHighlight(1), 15000);
}

TEST(PreviewScanTest, DrawsAStoredImageCorrected) {
    TestImage image(450, 600);
    SwitchSharpeningOff(image);
    image.CreatePreviewBuffer();
    image.MakePreviewScanSpec();
    std::vector<std::uint32_t> view(900 * 1200);
    std::int32_t lastRow = 0;
    std::vector<std::uint16_t> reduced(45 * 60 * 3);
    EXPECT_EQ(image.ApplyCorrectionsToPreview(
                  reinterpret_cast<std::uint8_t*>(view.data()), 900 * 4,
                  [&](std::int32_t, std::int32_t to) { lastRow = to; }, reduced.data(), 45),
              ScanStatus::kFinished);
    EXPECT_EQ(lastRow, 1199);
    EXPECT_EQ(view[1199 * 900 + 899] >> 16, std::uint32_t(image.scanner->picture(449, 599, 0)) >> 6);
    // The small copy takes pixels at a step of 10: its last one, 44, 59, is scanner pixel 440,
    // 590. It holds 16 bits, hence the shift by 2.
    EXPECT_EQ(reduced.back(), image.scanner->picture(440, 590, 2) << 2);
    EXPECT_EQ(image.progress->ends, 1);
}

}  // namespace
