// The models that the simulator doesn't have: the oldest drums, the flatbeds, the mirrored ones and the TQ.

#include <cstring>

#include "common/scope_exit.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/pipeline/film_detection/film_detector.h"
#include "tests/engine/devices/scanner/model_scanner.h"
#include "tests/engine/devices/scanner/scanner_fixture.h"

using testing::FloatNear;
using testing::IsEmpty;
using testing::Pointwise;

namespace {

const ModelScanner::Model kT10{"", "L1.2", 0}, kBirch{"", "83.0", 0}, kAlder{"", "A4.0"},
    kCedar{"Cedar III", "B5.0"}, kT55{"Rolvenfax T55", "R162"}, kT20{"Rolvenfax T20", "R162"},
    kTQ{"Rolvenfax TQ", "R162"}, kT50{"Rolvenfax T50", "R162"}, kT40{"Rolvenfax T40", "R162"};

// Connect puts a fresh ModelScanner behind the scanner, Show gives it a picture, Scan runs a whole
// scan, and ExpectCorner checks where the picture's edges landed. Since Connect replaces the
// device, a test has to set its pictures, pages and brightness afterwards.
class Models : public ScannerSurroundings {
protected:
    using Line = std::vector<std::uint16_t>;

    void Connect(const ModelScanner::Model& model, std::int32_t frame) {
        // The emplace below destroys the previous device, so the scanner has to let go of it
        // first.
        scanner.AttachTransport(nullptr);
        scanner.AttachTransport(&device.emplace(model));
        ASSERT_TRUE(scanner.IsConnected());
        scanner.SetDescription(&description);
        description.SetFrame(FrameId{frame}, -1);
        description.SetAutoFocus(false);
        // Read after the frame is set, as it belongs to the frame. The device derives the distance
        // of its colour rows from it.
        device->opticResolution = scanner.GetFrameOpticalResolution();
        // The T20 is always exposed for longer.
        if (scanner.GetModel() == kScannerT20) device->brightness = 0.7;
    }

    void TearDown() override { EXPECT_THAT(catalogue.shown, IsEmpty()); }

    // A picture by centimetres from the frame's left edge, as the user sees it.
    void Show(std::function<double(double, double, int)> picture) {
        // Width and mirroring are copied now, so Show has to follow Connect. On a mirrored scanner
        // the fraction 0.25 becomes 0.75 of the width.
        device->picture = [picture, width = scanner.GetMaxWidth(), mirrored = scanner.IsMirrored()](
                              double across, double along, int colour) {
            return picture((mirrored ? 1 - across : across) * width, along, colour);
        };
    }

    // Reads until the status is no longer kOK. If the start fails, no line is read, the check of
    // the status fails and the result is empty. EndScan runs in either case.
    std::vector<Line> Scan(ScanRequest request = {}) {
        request.description = &description;
        ScanStatus status = scanner.StartScan(request).status;
        Line line(3 * (request.previewSpec ? request.previewSpec->GetWidth() : description.GetOutputWidth()));
        std::vector<Line> lines;
        for (std::int32_t count = 0; status == ScanStatus::kOK;) {
            status = scanner.ReadLine(line.data(), count);
            if (status == ScanStatus::kOK) lines.push_back(line);
        }
        scanner.EndScan();
        EXPECT_EQ(status, ScanStatus::kFinished);
        return lines;
    }

    // Each colour must turn bright at that pixel and line, and have these levels on both sides.
    static void ExpectCorner(const std::vector<Line>& lines, double x, double y, double white) {
        // The picture is 0.8 bright past both edges and 0.2 elsewhere, so half of white separates
        // the two. Counting the dark pixels of a late line gives x, and the dark lines in a
        // right-hand column give y. Doing this for each colour also catches colour rows that are
        // not brought together.
        ASSERT_FALSE(lines.empty());
        const Line& last = lines[lines.size() - 3];
        const std::size_t right = last.size() - 12;
        for (std::size_t colour = 0; colour < 3; ++colour) {
            EXPECT_NEAR(last[right + colour], 0.8 * white, 250);
            EXPECT_NEAR(last[9 + colour], 0.2 * white, 250);
            const auto isDark = [&](std::size_t sample, const Line& line) {
                return line[sample] < white / 2;
            };
            int darkPixels = 0;
            for (std::size_t i = colour; i < right; i += 3)
                darkPixels += isDark(i, last);
            EXPECT_NEAR(darkPixels, x, 1.6) << colour;
            EXPECT_NEAR(std::ranges::count_if(lines, std::bind_front(isDark, right + colour)), y, 1.6)
                << colour;
        }
    }

    // Of the newer protocol's last window.
    std::int32_t GetWindowField(std::size_t offset) const {
        // Copies the bytes in the machine's own order, which fits the newer windows on a
        // little-endian machine. The call of at throws if no window has been sent.
        std::int32_t value = 0;
        std::memcpy(&value, &device->lastWindow.at(offset), sizeof value);
        return value;
    }

    // Declared before the scanner, so it is destroyed after it and is still there while the
    // scanner shuts down.
    std::optional<ModelScanner> device;
    CImageDescription description;
    TestScanner scanner;
    CProgress progress;
};

// A crop that starts at 1, 1 has the edges 0.2 cm from its left and 0.1 cm from its top.
double Corner(double x, double y, int) {
    return x > 1.2 && y > 1.1 ? 0.8 : 0.2;
}

TEST_F(Models, EachShowsItsCropAndItsPreviewInPlace) {
    const std::tuple<ModelScanner::Model, std::int32_t, double> cases[] = {
        {kT10, 1, 17406}, {kBirch, 1, 17406}, {kAlder, 1, 17406}, {kCedar, 1, 16383}, {kCedar, 17, 16383},
        {kT55, 1, 16383}, {kT55, 17, 16383},  {kT55, 20, 14745},  {kT20, 1, 17406},   {kTQ, 45, 17406}};
    for (const auto& [model, frame, white] : cases) {
        SCOPED_TRACE(model.product + " " + model.revision + " frame " + std::to_string(frame));
        Connect(model, frame);
        // Every seventh read fails, so the picture only comes out right if the scanner repeats the
        // read without losing lines.
        if (scanner.GetModel() == kScannerT10) device->earlyReadInterval = 7;
        Show(Corner);
        description.SetCrop(1, 1, 1.7f, 1.4f);
        for (const double share : {1.0, 0.3}) {
            const double resolution = std::round(device->opticResolution * share);
            description.SetResolution(static_cast<std::uint16_t>(resolution));
            // At 3200 ppi the edges fall at 252 pixels and 126 lines.
            ExpectCorner(Scan(), 0.2 * resolution / 2.54, 0.1 * resolution / 2.54, white);
        }
        const CScanSpec preview(300, 300, 130);
        const double perCentimetre = 300 / scanner.GetMaxWidth();
        // The preview starts at the frame's origin, so the whole 1.2 and 1.1 cm count, at one
        // scale both ways.
        ExpectCorner(Scan({.wholeArea = true, .previewSpec = &preview}), 1.2 * perCentimetre,
                     1.1 * perCentimetre, white);
    }
}

TEST_F(Models, ACropIsNotStretchedWhenItsFrameHasBecomeSmaller) {
    Connect(kT50, 1);
    CFrameManager& frames = GetFrameManager();
    const FrameId plate = frames.SetCustomFrame(kFrameTransmission, kNoFrame, 2, 5.2f, 5.8f, "Plate");
    const ScopeExit remove([&] { frames.DeleteCustomFrame(plate); });
    Connect(kT50, plate);
    description.SetResolution(300);
    description.SetCrop(0, 0, 5.2f, 5.8f);
    const std::tuple<float, float, ScanStatus> cases[] = {{5.2f, 5.8f, ScanStatus::kOK},
                                                          {4.0f, 5.8f, ScanStatus::kCropOutsideFrame},
                                                          {5.2f, 5.0f, ScanStatus::kCropOutsideFrame}};
    // The crop stays at 5.2 by 5.8 cm while the frame changes, so the second frame is too narrow
    // for it and the third too short.
    for (const auto& [width, length, status] : cases) {
        frames.SetCustomFrame(kFrameTransmission, plate, 2, width, length, "Plate");
        device->opticResolution = scanner.GetFrameOpticalResolution();
        EXPECT_EQ(scanner.StartScan({.description = &description}).status, status) << width << " " << length;
        scanner.EndScan();
    }
}

TEST_F(Models, EachClassEstimatesItsScansDuration) {
    // Two inches of film, at the frame's optical resolution and at a quarter of it.
    const std::tuple<ModelScanner::Model, std::uint16_t, std::int32_t, std::int32_t> cases[] = {
        {kBirch, 2400, 457, 52}, {kT55, 3200, 163, 22}, {kT40, 3200, 314, 31}, {kT20, 3200, 333, 33}};
    // A quarter of the resolution has a quarter of the lines and a sixteenth of the pixels, but
    // the expected times fall by a factor of about 7 to 10, such as 457 to 52.
    for (const auto& [model, resolution, full, quarter] : cases) {
        SCOPED_TRACE(model.product + " " + model.revision);
        Connect(model, 1);
        EXPECT_EQ(device->opticResolution, resolution);
        description.SetCrop(0, 0, 1, 5.081f);
        description.SetResolution(resolution);
        EXPECT_EQ(scanner.EstimateScanDuration(nullptr, 10'000'000), full);
        description.SetResolution(resolution / 4);
        EXPECT_EQ(scanner.EstimateScanDuration(nullptr, 10'000'000), quarter);
    }
}

TEST_F(Models, TheFilmDetectorSeesTheLinesOfAScanWhenAskedTo) {
    Connect(kT55, 1);
    Show(Corner);
    description.SetResolution(800);
    description.SetCrop(1, 1, 3, 1.4f);
    Scan();
    // The scan before this ran without detection, and must not have made a detector.
    EXPECT_EQ(scanner.GetFilmDetector(), nullptr);
    scanner.SetDetectFilm(true);
    const std::vector<Line> lines = Scan();
    ASSERT_NE(scanner.GetFilmDetector(), nullptr);
    // The detector has to count just the lines that the caller gets, and none beyond them.
    EXPECT_EQ(scanner.GetFilmDetector()->GetLineCount(), std::ssize(lines));
}

TEST_F(Models, FlatbedPrintsAreShadedWithTheirSheet) {
    // An A4 and an A3 print, whose white tables are not the same.
    for (const auto& [model, frame, onTheFly] :
         {std::tuple(kCedar, 23, false), {kT55, 24, false}, {kT55, 23, true}}) {
        SCOPED_TRACE(model.product + (onTheFly ? " on the fly" : ""));
        // Otherwise a case could find the white tables that the one before it saved.
        files.files.clear();
        Connect(model, frame);
        device->pages[0x29][3] = onTheFly ? 4 : 0;
        device->brightness = model.product == kT55.product ? 0.9 : 3;
        // The lamp loses 2% a centimetre, down to 0.7 at 15 cm, so the levels only match if the
        // shading works.
        const auto lamp = [](double x) { return 1 - x / 50; };
        Show([=](double x, double, int) { return lamp(x); });
        ASSERT_EQ(scanner.CalibrateWhiteOneFormat(
                      frame == kFrameFlatbedA4Print ? kFrameA4Print : FrameId{frame}, 4, &progress),
                  ScanStatus::kOK);
        EXPECT_TRUE(files.FileExists(scanner.GetWhiteCalibrationPath(WhiteSet::kGlass)));
        if (model.product == kT55.product) files.files.clear();
        // Another model makes it forget the tables.
        ModelScanner other(kT50);
        // The other device lives only in this pass of the loop, so the real one must be attached
        // again before it ends.
        scanner.AttachTransport(&other);
        scanner.AttachTransport(&*device);

        // The strip that is measured on the fly lies before the print, and is as bright as the sheet.
        Show([&](double x, double y, int colour) {
            // A window with a negative field 62 is the one that looks at the strip. The corner is
            // moved 9 cm to the right, so in a crop from 9, 0.5 its edges lie 10.2 - 9 = 1.2 cm
            // and 1.1 - 0.5 = 0.6 cm in.
            return lamp(x) * (GetWindowField(62) < 0 ? 1 : Corner(x - 9, y, colour));
        });
        // Which take 4 gives.
        const std::uint16_t resolution = frame == 23 ? 240 : 160;
        description.SetResolution(resolution);
        description.SetCrop(9, 0.5f, 15, 2);
        ExpectCorner(Scan(), 1.2 * resolution / 2.54, 0.6 * resolution / 2.54, 13500);
    }
}

TEST_F(Models, DirtOnTheFlatbedsWhiteStripIsReported) {
    struct Reporting : TestScanner {
        void ShowScannerError(ScanStatus error) override { shown.push_back(error); }

        std::vector<ScanStatus> shown;
    } dirty;
    dirty.AttachTransport(&device.emplace(kT55));
    description.SetAutoFocus(false);
    description.SetFrame(kFrameFlatbed60x180, -1);
    description.SetCrop(1, 1, 1.7f, 1.4f);
    // A dip of 5% is accepted and one of 30% is reported, yet the scan starts in both cases. The
    // accepted one has to come first, as the list of errors is not cleared in between.
    for (const double dirt : {0.95, 0.7}) {
        device->white = [dirt](double across) { return across > 0.4 && across < 0.41 ? dirt : 1; };
        description.SetAdaptiveLight(dirt < 0.9);
        EXPECT_EQ(dirty.StartScan({.description = &description}).status, ScanStatus::kOK);
        dirty.EndScan();
        EXPECT_EQ(dirty.shown, std::vector(dirt < 0.9 ? 1 : 0, ScanStatus::kBadWhite));
    }
}

// The sensor's calibration sees whole, mirrored lines, and numbers the columns as it sees them.
TEST_F(Models, AMirroredScannerRepairsItsFaultyColumnInAnyCrop) {
    Connect(kT20, 1);
    const CFileSpec log = GetFileInFolder(scanner.GetFolder(), "log");
    // The log counts the 24 masked columns too: 1524 - 24 is column 1500 of the mirrored line,
    // which is 7991 - 1500 = 6491 in the device's own order.
    PutFile(log, "Blue limit:\t50\nGreen:\t1524\t-90\n");
    scanner.ImportFaultyPixelLog(log);
    device->picture = [](double across, double, int colour) {
        return colour == 1 && static_cast<int>(across * 7992) == 7991 - 1500 ? 0.1 : 0.5;
    };
    description.SetResolution(3200);
    description.SetCrop(1, 1, 1.7f, 1.01f);
    // The faulty green passes 0.1 of the light against 0.5 elsewhere, so it stays below 2000 until
    // it is repaired. Afterwards no sample may be far below half of white.
    EXPECT_LT(std::ranges::min(Scan().at(0)), 2000);
    scanner.SetFixFaultyPixels(true);
    EXPECT_GT(std::ranges::min(Scan().at(0)), 8000);
}

TEST_F(Models, AFocusSweepWithFixedWindowsSendsOneForEachPosition) {
    Connect(kT55, 1);
    scanner.BeginOpticsCalibration();
    EXPECT_EQ(scanner.CalibrateOptics(&progress, kCategoryFilm, 7, true, true), ScanStatus::kCancelled);
    const auto count = [&](std::uint8_t opcode) {
        return std::ranges::count(device->commands, opcode, [](const Cdb& cdb) { return cdb[0]; });
    };
    // The lines are read under a window alone, without a scan command.
    EXPECT_EQ(count(kHwiScan), 0);
    EXPECT_GE(count(kHwiReadExt), 100);
    EXPECT_GT(count(kHwiSetWindow), count(kHwiReadExt));
}

TEST_F(Models, EachFindsItsHomeMark) {
    // Clear light changes into a notch and that into darkness, or darkness straight into light.
    struct Case {
        ModelScanner::Model model;
        bool flatbed;
        // Positions strictly between darkStart and darkEnd see no light. A limit of a million
        // either way leaves that side open.
        int notchStart, darkStart, darkEnd, expected;
    };
    // The expected place is 50 steps below the edge of the darkness, 155050 giving 155000. The T20
    // and the TQ have a further 7500 and 33500 taken off.
    const Case cases[] = {{kT55, false, 160000, -1'000'000, 155050, 155000},
                          {kT55, true, 0, -1'000'000, 50250, 50200},
                          {kT40, false, -50000, -1'000'000, -53950, -54000},
                          {kT20, false, 20000, 24050, 1'000'000, 24000 - 7500},
                          {kTQ, false, 0, -1'000'000, 60250, 60200 - 33500}};
    for (const Case& each : cases) {
        Connect(each.model, 1);
        std::ranges::fill(std::span(device->pages[0x22]).subspan(3), 0xFF);
        device->white = [&](double across) {
            const int position = device->position;
            if (position > each.darkStart && position < each.darkEnd) return 0.0;
            // The notch lies between notchStart and the darkness: below notchStart if the darkness
            // is on the low side, and from notchStart upwards if darkStart is positive, as for the
            // T20. With a notchStart of 0 and darkness up to 50250 no notch is left.
            const bool inNotch = (position < each.notchStart) != (each.darkStart > 0);
            // In the notch just the middle 40% of the width is lit.
            return inNotch && std::abs(across - 0.5) > 0.2 ? 0.0 : 1.0;
        };
        EXPECT_EQ(scanner.FindHomePosition(each.flatbed), each.expected) << each.model.product;
        // The drum, or the carriage.
        const int motor = each.flatbed ? 8 : 1;
        // The search may drive only the motor that it is about. The list of commands starts empty
        // with each new device.
        EXPECT_TRUE(std::ranges::all_of(device->commands, [motor](const Cdb& cdb) {
            return cdb[0] != kHwiMotorMove || cdb[3] == motor;
        }));
    }
}

TEST_F(Models, TooMuchLightForTake4MakesItTake3FromThenOn) {
    Connect(kT50, 2);
    int tests = 0;
    device->sense = [&](const Cdb& cdb) {
        // Byte 49 of the window is the take, so only a white scan mode under take 4 gets the
        // error.
        const bool isTooBright = cdb[0] == kHwiSetScanMode && cdb[3] == 1 && device->lastWindow[49] == 4;
        tests += isTooBright;
        return isTooBright ? 0x0900 : 0;
    };
    Show(Corner);
    description.SetResolution(300);
    description.SetCrop(1, 1, 1.7f, 1.4f);
    for (int scan = 0; scan < 2; ++scan) {
        ExpectCorner(Scan(), 0.2 * 300 / 2.54, 0.1 * 300 / 2.54, 17406);
        EXPECT_EQ(device->lastWindow[49], 3);
    }
    // The first scan meets the error once and falls back to take 3; the second starts at 3 and
    // does not try 4 again.
    EXPECT_EQ(tests, 1);
}

TEST_F(Models, AScanIsRefusedInTheWrongState) {
    const auto start = [&] {
        const ScanStatus status = scanner.StartScan({.description = &description}).status;
        scanner.EndScan();
        return status;
    };
    Connect(kT40, 1);
    EXPECT_EQ(start(), ScanStatus::kUnusableHolder);
    Connect(kT55, 17);
    device->pages[0x27][9] = 0;
    EXPECT_EQ(start(), ScanStatus::kCancelled) << "the flatbed is not ready";
    device->pages[0x27][3] = 0;
    device->pages[0x27][4] = 1;
    EXPECT_EQ(start(), ScanStatus::kUnusableHolder);
}

TEST_F(Models, DescreeningShiftsBothMotors) {
    Connect(kT50, 1);
    description.SetCrop(1, 1, 1.1f, 1.1f);
    Scan();
    // Taken from a plain scan, so that the checks below compare shifts and don't depend on where
    // the motors stand without descreening.
    const std::int32_t focus = GetWindowField(54), zoom = GetWindowField(58);
    description.SetDescreen(4);
    Scan();
    // The magnification at 3200 ppi is 1.134, its square 1.286.
    EXPECT_NEAR(GetWindowField(54) - focus, 2806, 2);
    EXPECT_NEAR(GetWindowField(58) - zoom, 1578, 2);
}

TEST_F(Models, AdaptiveLightAndSpeedChangeTheExposure) {
    Connect(kT50, 1);
    Show([](double, double, int) { return 0.3; });
    description.SetCrop(1, 1, 2, 1.1f);
    const double usual = Scan().at(2)[0];
    description.SetAdaptiveLight(50);
    EXPECT_NEAR(Scan().at(2)[0], 1.5 * usual, 30);
    description.SetAdaptiveLight(0);
    description.SetResizeLevel(kResizeSpeed);
    Scan();
    // ModelScanner ignores values up to 1000 in this field, so the speed setting is checked in the
    // window and not in the picture.
    EXPECT_EQ(GetWindowField(50), 50);
}

TEST_F(Models, TheAutofocusLooksAtTheChosenLine) {
    Connect(kT50, 1);
    // 1130 motor steps a millimetre.
    std::ranges::copy(std::array{1, 0, 0x6A, 0x04}, &device->pages[0x24][3]);
    std::int32_t place = 0;
    device->sense = [&](const Cdb& cdb) {
        // Notes field 62, the place along the film, when the focus scan starts. The 0 returned
        // below lets the command go on without an error.
        if (cdb[0] == kHwiScan && cdb[3] == 6) place = GetWindowField(62);
        return 0;
    };
    description.SetCrop(1, 1, 2, 2);
    description.SetAutoFocus(true);
    std::array<std::int32_t, 2> places;
    for (const int end : {0, 1}) {
        scanner.SetFocusLine(end == 0 ? 0.2f : 0.7f);
        // The default picture is even and has no detail to focus on, so the scan is refused, but
        // the place has been noted by then.
        EXPECT_EQ(scanner.StartScan({.description = &description}).status, ScanStatus::kNoAutoFocus);
        scanner.EndScan();
        places[end] = place;
    }
    // 0.2 and 0.7 of a crop 1 cm long lie 5 mm apart, which is 5650 steps.
    EXPECT_NEAR(places[1] - places[0], 5 * 1130, 30);
}

TEST_F(Models, BlackIsLiftedClearOfItsNoise) {
    Connect(kT50, 1);
    Show([](double, double, int) { return 0.0; });
    description.SetCrop(1, 1, 2, 1.1f);
    // The picture passes no light at all, yet the output has to stay a little above 0, so that
    // noise around black is not cut off.
    EXPECT_THAT(Scan().at(2), testing::Each(testing::AllOf(testing::Ge(40), testing::Le(44))));
}

TEST_F(Models, TheLargestPreviewHasTwiceTheLinesAndFillsTheBuffer) {
    Connect(kT55, 20);
    // The scanner is 10000 lines ahead, and has room for 19960.
    std::ranges::copy(std::array{0x10, 0x27}, &device->pages[0x20][23]);
    const CScanSpec preview(300, 300, 130);
    ASSERT_EQ(
        scanner.StartScan({.description = &description, .wholeArea = true, .previewSpec = &preview}).status,
        ScanStatus::kOK);
    // 300 pixels on 31.229 cm, doubled, are 19.2 lines a centimetre, and times 25400 about
    // 488,000.
    EXPECT_NEAR(GetWindowField(10), 2 * 300 / 31.229 * 25400, 100);
    EXPECT_EQ(scanner.GetBufferFreePercent(), 50);
    scanner.EndScan();
}

TEST_F(Models, SerialNumberAndCounters) {
    Connect(kT50, 1);
    std::ranges::copy(std::string_view("AB/12"), &device->pages[0x26][14]);
    // The first check meets a new number and fails. It must also remember it, as the second one
    // passes.
    EXPECT_FALSE(scanner.CheckSerialNumber());
    EXPECT_TRUE(scanner.CheckSerialNumber());
    EXPECT_EQ(scanner.GetSerialText(), "AB-12");

    const CFileSpec counters = GetFileInFolder(scanner.GetFolder(), "VodazadiRidevir");
    PutFile(counters, "Pictures:\t4\nReturn:\t1\n");
    scanner.CountStripEvent(false);
    EXPECT_EQ(ReadScannerFile(counters), "Pictures:\t5\nReturn:\t1\n");
}

// Swings between 0.1 and 0.5, out of step for each colour, so the brightest parts reach half of
// white. The tests below expect that of highLevels.
double Detail(double x, double y, int colour) {
    return 0.3 + 0.2 * std::sin(9 * x + 5 * y + colour);
}

TEST_F(Models, FramesAreFoundWhenMirroredAndOnTheFlatbed) {
    for (const auto& [model, frame] : {std::pair(kT20, FrameId{6}), {kT55, kFrameFlatbed60x180}}) {
        SCOPED_TRACE(model.product);
        Connect(model, frame);
        Show([](double x, double y, int colour) {
            return x > 1 && x < 5.8 && y > 0.5 && y < 4 ? Detail(x, y, colour) : 0;
        });
        std::vector<FoundFrame> frames;
        ASSERT_EQ(scanner.FindFramesOnHolder(frames, {.frameId = frame, .limits = {}}, &progress),
                  ScanStatus::kOK);
        ASSERT_EQ(frames.size(), 1u);
        EXPECT_THAT((std::array{frames[0].left, frames[0].top, frames[0].right, frames[0].bottom}),
                    Pointwise(FloatNear(0.06f), std::array{1.0f, 0.5f, 5.8f, 4.0f}));
        EXPECT_NEAR(frames[0].highLevels[1], (frame == 17 ? 16383 : 17406) / 2, 200);
    }
}

// After a blank leader, three pictures, each with a flat line across it; then the strip ends.
TEST_F(Models, TheStripIsSearchedPictureByPicture) {
    for (const std::uint16_t resolution : {1500, 6300}) {
        SCOPED_TRACE(resolution);
        Connect(kTQ, 45);
        device->gearsLines = false;
        Show([](double x, double y, int colour) {
            if (y > 19) return 1.0;
            // The pictures start at 7.1 cm and repeat every 3.8 cm, each 3.6 cm long: 7.1 to 10.7,
            // 10.9 to 14.5 and 14.7 to 18.3.
            const double inPicture = std::fmod(y - 7.1, 3.8);
            if (y < 7.1 || y > 18.4 || inPicture > 3.6 || std::abs(inPicture - 2) < 0.012) return 0.002;
            return Detail(x, y, colour);
        });
        description.SetResolution(resolution);
        description.SetCrop(0, 0, 3, 3);
        ASSERT_EQ(scanner.RunPreScanCalibration(description, &progress), ScanStatus::kOK);
        std::vector<float> edges;
        std::vector<FoundFrame> frames;
        // Three pictures give six edges; the limit of 20 ends the loop if the search keeps finding
        // more.
        while (edges.size() < 20) {
            ASSERT_EQ(scanner.FindFramesOnStrip(frames, kFrameStrip24x36, &progress), ScanStatus::kOK);
            if (frames.empty()) break;
            // The found limits count from the strip's present position, so both edges have to be
            // noted before MoveStrip changes stripAdvance.
            edges.push_back(device->stripAdvance + frames[0].top);
            edges.push_back(device->stripAdvance + frames[0].bottom);
            // After a calibration at another take the light's slope is not evened out.
            EXPECT_NEAR(frames[0].highLevels[1], 17406 / 2, resolution == 1500 ? 200 : 1200);
            scanner.MoveStrip(frames[0].bottom);
        }
        EXPECT_THAT(edges, Pointwise(FloatNear(0.06f), std::array{7.1f, 10.7f, 10.9f, 14.5f, 14.7f, 18.3f}));
    }
}

TEST_F(Models, AStripIsMovedBackUntilTheLightIsClear) {
    Connect(kTQ, 45);
    device->brightness = 1.8;
    // Cancels the slope of ModelScanner's gain: for colour 0, (3000 + 1000 * across) * 3.25 / (3 +
    // across) is 3250 everywhere.
    device->white = [](double across) { return 3.25 / (3 + across); };
    EXPECT_TRUE(scanner.CheckWhiteLevels(-1));
    device->white = [](double across) { return across < 0.3 ? 0.8 : 1; };
    EXPECT_EQ(scanner.RunPreScanCalibration(description, &progress), ScanStatus::kBadWhiteLevels);
    // The strip starts at 0 and is drawn back 12 cm in all before the scanner gives up.
    EXPECT_NEAR(device->stripAdvance, -12, 0.01);
}

}  // namespace
