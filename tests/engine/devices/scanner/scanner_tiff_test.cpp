/*
 * Writes small TIFF files into memory and scans them, with levels that follow from a pixel's
 * place, so that each expected value can be worked out by hand. Open creates a file and gives it
 * to the scanner along with the description; Scan then starts a scan and collects lines until the
 * status is no longer kOK. Open must come first, and a crop or zoom put into the description stays
 * there for later scans. Damaged and unsupported files are tried without Scan, which expects a
 * good start.
 */
#include "engine/devices/scanner/scanner_tiff.h"

#include "engine/rawfiles/tiff/image_file_directory.h"
#include "tests/engine/devices/scanner/scanner_fixture.h"

using testing::ElementsAre;

namespace {

constexpr int kWidth = 100;
constexpr int kHeight = 80;

// 100 pixels are one centimetre. Sample s of pixel (x, y) is x + y + 20 s, of 255.
class FileScanner : public ScannerSurroundings {
protected:
    void Open(OutputMode mode, int samplesPerPixel) {
        // The mode is part of the name, so a test that opens several kinds gets a file for each.
        file.SetName("picture" + std::to_string(mode));
        const std::unique_ptr<CStream> stream = files.OpenFileStream(file);
        const CImageFileDirectory directory(stream.get(), kHeight, kWidth, mode, 100, 3);
        for (int i = 0; i < kWidth * kHeight * samplesPerPixel; ++i) {
            const int pixel = i / samplesPerPixel;
            // The largest value is 99 + 79 + 40 = 218, so no sample wraps around.
            stream->WriteUInt8(
                static_cast<std::uint8_t>(pixel % kWidth + pixel / kWidth + 20 * (i % samplesPerPixel)));
        }
        ASSERT_TRUE(scanner.OpenFile(file));
        // 254 ppi are 100 pixels per centimetre, so without zoom one output pixel is one of the
        // file's.
        description.SetResolution(254);
        scanner.SetDescription(&description);
    }

    // In 8 bits.
    std::vector<std::vector<int>> Scan(ScanRequest request, int width) {
        request.description = &description;
        started = scanner.StartScan(request);
        EXPECT_EQ(started.status, ScanStatus::kOK);
        std::vector<std::vector<int>> lines;
        std::vector<std::uint16_t> line(3 * width);
        // The count goes back to 0 before each line, which shows that ReadLine sets it anew.
        for (int count = 0; scanner.ReadLine(line.data(), count) == ScanStatus::kOK; count = 0) {
            EXPECT_EQ(count, 3 * width);
            // The samples have 14 bits: 16383 >> 6 is 255.
            std::ranges::transform(line, std::back_inserter(lines.emplace_back()),
                                   [](int level) { return level >> 6; });
        }
        EXPECT_FALSE(scanner.IsImageOpen());
        return lines;
    }

    CFileSpec file;
    CImageDescription description;
    CScannerTIFF scanner;
    StartedScan started;
};

TEST_F(FileScanner, DeliversACropOfEachKindOfFileAsRGB) {
    const std::tuple<OutputMode, int, std::vector<int>> cases[] = {{kModeRGB, 3, {41, 61, 81}},
                                                                   {kModeGray, 1, {41, 41, 41}}};
    for (const auto& [mode, samples, pixel] : cases) {
        Open(mode, samples);
        EXPECT_FLOAT_EQ(scanner.GetMaxHeight(), 0.8f);
        description.SetCrop(0.1f, 0.3f, 0.11f, 0.35f);
        const auto lines = Scan({}, 1);
        ASSERT_EQ(lines.size(), 5u);
        EXPECT_EQ(lines[1], pixel);
    }
}

TEST_F(FileScanner, ABorderBeyondTheImageRepeatsItsLastPixel) {
    Open(kModeRGB, 3);
    description.SetCrop(0.04f, 0.3f, 1.0f, 0.8f);
    const auto lines = Scan({.unscaled = true, .border = [](double) { return 10; }}, 110);
    const ScannedSizes sizes = started.sizes;
    // Only 4 of the 10 border columns exist left of the crop, but 10 are added on the right: 4 +
    // 96 + 10 = 110. Rows run from 20 to 89, which makes 70.
    EXPECT_THAT((std::array{sizes.linePixels, sizes.lines, sizes.marginPixels, sizes.marginLines}),
                ElementsAre(110, 70, 4, 10));
    ASSERT_EQ(lines.size(), 70u);
    EXPECT_EQ(lines[0][0], 20);
    EXPECT_EQ(lines[69][3 * 109], 99 + 79);
}

TEST_F(FileScanner, APreviewHasItsOwnSizeAndFillsTheReducedCopy) {
    Open(kModeRGB, 3);
    const CScanSpec spec(50, 50, 39);
    std::vector<std::uint16_t> reduced(3 * 25 * 20);
    const auto lines = Scan(
        {.wholeArea = true, .previewSpec = &spec, .reducedImage = reduced.data(), .reducedWidth = 25}, 50);
    ASSERT_EQ(lines.size(), 39u);
    EXPECT_NEAR(lines[10][3 * 20], 61, 1);
    // The last of 25 x 20 pixels averages columns 96 to 99 and rows 76 to 79. These samples have
    // 16 bits, hence the shift by 8.
    EXPECT_NEAR(reduced.back() >> 8, 97.5 + 77.5 + 40, 1);

    description.SetCrop(0.2f, 0.2f, 0.4f, 0.4f);
    description.SetZoom(200);
    EXPECT_FLOAT_EQ(scanner.GetScanScale(), 2) << "the preview's scale ends with it";
    EXPECT_NEAR(Scan({}, 40).at(20)[3 * 20], 60, 1);

    // A reduced file stands for the whole image.
    scanner.SetRealSize(403, 322);
    EXPECT_FLOAT_EQ(scanner.GetMaxWidth(), 4.03f);
    EXPECT_FLOAT_EQ(scanner.GetMaxHeight(), 3.22f);
    scanner.SetForcedResolution(1016);
    EXPECT_FLOAT_EQ(scanner.ChooseScanResolution(), 1016);
}

TEST_F(FileScanner, RefusesWhatItCannotRead) {
    file.SetName("missing");
    EXPECT_FALSE(scanner.OpenFile(file));
    EXPECT_EQ(scanner.StartScan({.description = &description}).status, ScanStatus::kImageNotOpened);
    EXPECT_FALSE(files.FileExists(file));

    std::unique_ptr<CStream> stream = files.OpenFileStream(file);
    for (const OutputMode mode : {kModeLineArt, kModeCMYK}) {
        const CImageFileDirectory directory(stream.get(), 8, 8, mode, 100, 2);
        stream->Write(std::array<char, 256>().data(), 256);
        EXPECT_FALSE(scanner.OpenStream(stream)) << mode;
        // A refused stream stays with its caller, which lets the next mode use it again.
        EXPECT_TRUE(stream);
    }
}

TEST_F(FileScanner, TellsThatRowsAreMissing) {
    Open(kModeRGB, 3);
    scanner.ReleaseImage();
    const std::unique_ptr<CStream> stream = files.OpenFileStream(file);
    // One byte less leaves only the last row incomplete.
    stream->SetLength(stream->GetSize() - 1);
    description.SetCrop(0, 0, 1.0f, 0.8f);
    std::vector<std::uint16_t> line(3 * kWidth);
    ASSERT_EQ(scanner.StartScan({.description = &description}).status, ScanStatus::kOK);
    ScanStatus status = ScanStatus::kOK;
    // The failing read is counted too, so starting at -1 leaves the number of good lines: 79 of
    // 80.
    int lines = -1;
    for (int count = 0; status == ScanStatus::kOK; ++lines)
        status = scanner.ReadLine(line.data(), count);
    EXPECT_EQ(status, ScanStatus::kImageIncomplete);
    EXPECT_EQ(lines, kHeight - 1);
}

}  // namespace
