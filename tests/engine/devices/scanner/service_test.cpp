// The scanner's longer procedures, against the simulated device: focus, frames, feeders and calibrations.

#include <cmath>
#include <cstring>
#include <numeric>

#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "simulators/scanner/simulated_scanner.h"
#include "simulators/scene/mark_target.h"
#include "tests/engine/devices/scanner/scanner_fixture.h"
#include "tests/support/engine/simulated_transport.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// A scene of one brightness everywhere. It has no detail for the autofocus to hold on to, so an
// edge in view belongs to the holder.
struct Plain : CScene {
    explicit Plain(float brightness) : level(brightness) {}
    float GetWidth() const override { return 1; }
    void Render(ScenePoint, ScenePoint, std::span<SceneColour> pixels) const override {
        std::ranges::fill(pixels, SceneColour{level, level, level});
    }
    const float level;
};

// Runs one scanner object against simulated devices that Connect replaces. Device and transport
// are declared before the scanner, so they outlive it, and its destructor can still send commands.
class ScannerService : public ScannerSurroundings {
protected:
    // Puts a new device behind the same scanner and resets frame, autofocus and crop. The other
    // settings of the description, such as resolution or descreening, are kept from before.
    void Connect(const ScannerSetup& setup, std::int32_t frame = 1) {
        // The scanner has to let go first, as the next line destroys the transport and device it
        // was using.
        scanner.AttachTransport(nullptr);
        transport.emplace(device.emplace(setup));
        scanner.AttachTransport(&*transport);
        ASSERT_TRUE(scanner.IsConnected());
        scanner.SetDescription(&description);
        description.SetFrame(FrameId{frame}, -1);
        description.SetAutoFocus(false);
        description.SetCrop(1.5f, 1.5f, 2.5f, 1.6f);
    }

    // Each test has to account for its messages: one that expects some takes them out of the
    // catalogue, usually with std::exchange. Only the last connected device is looked at here.
    void TearDown() override {
        EXPECT_THAT(device->GetMalformedCommands(), IsEmpty());
        EXPECT_THAT(catalogue.shown, IsEmpty());
    }

    // Keeps the last line, and the mean of each.
    ScanStatus Scan(ScanRequest request = {}) {
        request.description = &description;
        started = scanner.StartScan(request);
        ScanStatus status = started.status;
        // Unscaled lines have the width that the start of the scan has reported, so the buffer can
        // be sized only after it. If the start failed, the loop below reads nothing.
        line.assign(3 * (request.unscaled ? started.sizes.linePixels : description.GetOutputWidth()), 0);
        lineMeans.clear();
        for (std::int32_t count = 0; status == ScanStatus::kOK;) {
            status = scanner.ReadLine(line.data(), count);
            if (status == ScanStatus::kOK)
                lineMeans.push_back(std::accumulate(line.begin(), line.end(), 0.0) / line.size());
        }
        scanner.EndScan();
        return status;
    }

    std::vector<Cdb> GetTraced(std::uint8_t opcode) const {
        std::vector<Cdb> commands;
        for (const TracedCommand& command : device->GetTrace()) {
            if (command.cdb[0] == opcode) commands.push_back(command.cdb);
        }
        return commands;
    }

    std::optional<CSimulatedScanner> device;
    std::optional<SimulatedTransport> transport;
    CImageDescription description;
    TestScanner scanner;
    CProgress progress;
    StartedScan started;
    std::vector<std::uint16_t> line;
    std::vector<double> lineMeans;
};

// Without autofocus the optics stay at the default focus, and the error is the whole bulge of 2500
// with a minus sign. With it, a fine and a coarse resolution must both come close to the film.
TEST_F(ScannerService, TheAutofocusFindsABulgingFilmAtAnyTake) {
    Connect({.filmSag = 2500});
    EXPECT_EQ(Scan(), ScanStatus::kFinished);
    EXPECT_NEAR(device->GetFocusError(), -2500, 100);

    description.SetAutoFocus(true);
    for (const std::uint16_t resolution : {3200, 800}) {
        description.SetResolution(resolution);
        EXPECT_EQ(Scan(), ScanStatus::kFinished);
        EXPECT_NEAR(device->GetFocusError(), 0, 600) << resolution;
    }
    // A preset focus takes the place of the search although autofocus is still on: 1000 - 2500 =
    // -1500.
    scanner.SetPresetFocus(1000);
    EXPECT_EQ(Scan(), ScanStatus::kFinished);
    EXPECT_NEAR(device->GetFocusError(), -1500, 100);
}

// Its white changes with the focus there, so the calibration focuses first.
TEST_F(ScannerService, TheT70AlsoFocusesLargeFormats) {
    Connect({.holder = Holder::Large4x5, .filmSag = 2500}, 2);
    device->SetAnswerFilter([](std::uint8_t opcode, std::span<std::uint8_t> answer) {
        // The product text starts at byte 16, and its twelfth character is the digit after the T,
        // so this turns a T50 into a T70. The filter is set after Connect, so the scanner learns
        // of its new model from an inquiry during the scan.
        if (opcode == kHwiInquiry) answer[16 + 11] = '7';
    });
    description.SetAutoFocus(true);
    description.SetResolution(2040);
    description.SetCrop(4, 4, 6, 4.1f);
    // The second scan finds the results of the first one already there, and must end at the same
    // focus.
    for (int scan = 0; scan < 2; ++scan) {
        EXPECT_EQ(Scan(), ScanStatus::kFinished);
        EXPECT_EQ(scanner.GetModel(), kScannerT70);
        EXPECT_NEAR(device->GetFocusError(), 0, 400);
    }
}

TEST_F(ScannerService, TheAutofocusLooksForAPictureOnTheWholeHolder) {
    // In the middle of the first one and of the strip lies a bar.
    for (const auto& [holder, film, frame] : {std::tuple(Holder::Small24x36, Film::Slide, 41),
                                              {Holder::Medium60x60, Film::Slide, 55},
                                              {Holder::Strip24x36x4, Film::Negative, 10}}) {
        SCOPED_TRACE(frame);
        Connect({.film = film, .holder = holder, .filmSag = 3000}, frame);
        description.SetAutoFocus(true);
        description.SetResolution(100);
        // The crop covers the whole holder, most of which shows no sharp detail at a single place,
        // so the search must choose where to look.
        description.SetCrop(0, 0, scanner.GetMaxWidth(), scanner.GetMaxHeight());
        // The focus is settled once the start returns. No line has to be read to check it.
        EXPECT_EQ(scanner.StartScan({.description = &description}).status, ScanStatus::kOK);
        EXPECT_NEAR(device->GetFocusError(), 0, 150);
        scanner.EndScan();
    }
}

// Noise has a sharpest line too.
TEST_F(ScannerService, AFilmWithoutDetailIsScannedAtTheDefaultFocus) {
    // The film is nearly black and without detail. Both models must report that no focus was found
    // and stay at the default, which leaves the full bulge of 3000 as the error.
    for (const char model : {'5', '7'}) {
        Connect({.holder = Holder::Large4x5, .scenes = {std::make_shared<Plain>(0.01f)}, .filmSag = 3000}, 2);
        device->SetAnswerFilter([model](std::uint8_t opcode, std::span<std::uint8_t> answer) {
            if (opcode == kHwiInquiry) answer[16 + 11] = static_cast<std::uint8_t>(model);
        });
        description.SetAutoFocus(true);
        description.SetCrop(2, 2, 6, 6);
        EXPECT_EQ(scanner.StartScan({.description = &description}).status, ScanStatus::kNoAutoFocus);
        EXPECT_EQ(scanner.GetModel(), model == '5' ? kScannerT50 : kScannerT70);
        EXPECT_NEAR(device->GetFocusError(), -3000, 100);
        scanner.EndScan();
    }
}

// While the optics move, the mount comes into view at the end of the line and goes again.
TEST_F(ScannerService, TheMountBesideTheCropIsNoFocus) {
    Connect({.holder = Holder::BatchFeeder, .scenes = {std::make_shared<Plain>(0.5f)}}, 41);
    description.SetAutoFocus(true);
    for (const std::uint16_t resolution : {600, 1200}) {
        description.SetResolution(resolution);
        // The crop's left edge moves in steps of 0.002 cm, so that the edge of the mount comes to
        // lie at many distances from it.
        for (float left = 0.25f; left < 0.29f; left += 0.002f) {
            description.SetCrop(left, 1, 1.5f, 1.1f);
            // Either status will do, as the even film may yield no focus. What counts is that the
            // optics have not followed the mount.
            static_cast<void>(scanner.StartScan({.description = &description}));
            EXPECT_NEAR(device->GetFocusError(), 0, 600) << resolution << " " << left;
            scanner.EndScan();
        }
    }
}

// The blur is an offset from the film and not from the default focus, so a flat film without
// autofocus and a bulge of 3000 with it must end at the same error of 12750.
TEST_F(ScannerService, DescreeningBlursFromWhereTheFilmIsSharp) {
    description.SetDescreen(20);
    for (const bool focuses : {false, true}) {
        Connect({.filmSag = focuses ? 3000 : 0});
        description.SetAutoFocus(focuses);
        EXPECT_EQ(Scan(), ScanStatus::kFinished);
        EXPECT_NEAR(device->GetFocusError(), 12750, 150);
    }
}

TEST_F(ScannerService, AMountedSlideIsSharpWithoutAutofocus) {
    Connect({.holder = Holder::SlideMount, .filmSag = 0}, 31);
    EXPECT_EQ(Scan(), ScanStatus::kFinished);
    EXPECT_NEAR(device->GetFocusError(), 0, 100);
}

TEST_F(ScannerService, LinesStillComeWhenNoFocusIsFound) {
    Connect({});
    description.SetAutoFocus(true);
    description.SetCrop(2, 2, 2.1f, 2.1f);
    // A crop of one millimetre offers nothing to focus on. The status is a warning only: the scan
    // has started, its lines can be read, and it needs its EndScan.
    EXPECT_EQ(scanner.StartScan({.description = &description}).status, ScanStatus::kNoAutoFocus);
    line.resize(3 * description.GetOutputWidth());
    std::int32_t count = 0;
    EXPECT_EQ(scanner.ReadLine(line.data(), count), ScanStatus::kOK);
    scanner.EndScan();
    EXPECT_FALSE(device->IsScanning());
}

TEST_F(ScannerService, ACalibrationIsReusedUntilTheLampHasWarmedUp) {
    Connect({.film = Film::Blank});
    description.SetAdaptiveLight(20);
    // Runs a scan and tells whether a white calibration was among its scan modes. The trace starts
    // anew each time, so earlier scans do not count.
    const auto calibrates = [&] {
        device->StartTrace();
        EXPECT_EQ(Scan(), ScanStatus::kFinished);
        return std::ranges::count(GetTraced(kHwiSetScanMode), kModeWhiteCalibration,
                                  [](const Cdb& cdb) { return cdb[3]; }) > 0;
    };
    EXPECT_TRUE(calibrates());
    // Evenly spread over 10 levels: 3 * sqrt(10 / sqrt(12)) + 10.
    EXPECT_NEAR(scanner.GetNoiseLevel(), 15.1, 0.2);
    // Reading the exposure before and after a scan without calibration shows that the old result
    // was used and not just left unmeasured.
    const std::int32_t exposure = scanner.ReadIntegrationTime(true);
    EXPECT_FALSE(calibrates());
    EXPECT_EQ(scanner.ReadIntegrationTime(true), exposure);
    // The test clock moves by 62 seconds, just over the first cycle of one minute. The same step
    // again falls within the second, longer cycle, so no calibration is due.
    clock.Advance(62'000);
    EXPECT_TRUE(calibrates());
    clock.Advance(62'000);
    EXPECT_FALSE(calibrates()) << "the second cycle lasts two minutes";
    // A new resolution needs its own calibration, however young the last one is.
    description.SetResolution(3200);
    EXPECT_TRUE(calibrates());
}

TEST_F(ScannerService, LightInTheDarkPassSendsTheDrumToItsReference) {
    Connect({});
    description.SetCrop(2, 2, 2.1f, 2.1f);
    // The odd bytes are the high bytes of 16-bit samples. In whole numbers 4 * 1000 / 256 is 15,
    // which is added with a limit of 0xFF, since a wrap would turn bright samples dark.
    device->SetAnswerFilter([](std::uint8_t opcode, std::span<std::uint8_t> answer) {
        if (opcode != kHwiReadExt) return;
        // 1000 levels of stray light in all lines.
        for (std::size_t i = 1; i < answer.size(); i += 2)
            answer[i] = static_cast<std::uint8_t>(std::min(answer[i] + 4 * 1000 / 256, 0xFF));
    });
    device->StartTrace();
    EXPECT_EQ(Scan(), ScanStatus::kFinished);
    // One motor command for the whole scan: the drum is sent to its reference once, and the scan
    // still finishes.
    EXPECT_THAT(GetTraced(kHwiMotorMove), ElementsAre(Cdb{0xE0, 0, 5, 1, 0, 0, 0, 0, 4}));
    EXPECT_THAT(std::exchange(catalogue.shown, {}), ElementsAre("Dark calibration values too high!"));
}

TEST_F(ScannerService, TheUserIsToldOnceOfALostScannerAndOfOneThatWaits) {
    Connect({});
    // Two commands fail in each round, but one message is expected. The second round shows that a
    // scanner found again can be reported lost again.
    for (int loss = 0; loss < 2; ++loss) {
        device->Unplug();
        scanner.SwitchLight(false);
        scanner.SwitchLight(true);
        EXPECT_THAT(std::exchange(catalogue.shown, {}), ElementsAre("809/3"));
        device->Plug();
        scanner.Reidentify();
    }

    struct Titles : CProgress {
        void SetTitle(const char* title) override { shown.push_back(title); }
        std::vector<std::string> shown;
    } titles;
    // The first nine ready polls are answered as busy, counted from here on. The waiting title
    // must appear once and be taken away with an empty one when the scanner is ready.
    device->SetAnswerFilter([polls = 0](std::uint8_t opcode, std::span<std::uint8_t> answer) mutable {
        if (opcode == kHwiScannerReady && ++polls < 10)
            std::ranges::copy(std::array{1, 0x80}, answer.begin());
    });
    EXPECT_EQ(Scan({.progress = &titles}), ScanStatus::kFinished);
    EXPECT_THAT(titles.shown, ElementsAre("2203/19", ""));
}

// One output pixel is as wide as many of the sensor's, and the last one reaches beyond its end.
TEST_F(ScannerService, AWholeStripIsScannedAtLowResolutions) {
    for (const ScannerProfile profile : {ScannerProfile::T50, ScannerProfile::BirchIII}) {
        Connect({.profile = profile, .holder = Holder::Strip24x36x4}, 10);
        description.SetCrop(0, 0, scanner.GetMaxWidth(), 1);
        for (const std::uint16_t resolution : {62, 66, 84, 88, 99, 110}) {
            description.SetResolution(resolution);
            EXPECT_EQ(Scan(), ScanStatus::kFinished) << resolution;
        }
    }
}

TEST_F(ScannerService, ABorderOnlyGoesWithUnscaledLines) {
    Connect({});
    description.SetResolution(800);
    const auto border = [](double resolution) { return std::lround(resolution / 40); };
    // The crop is 1 cm wide: 800 / 2.54 = 315 pixels. The border of 800 / 40 = 20 is left out
    // here, and added on both sides in the unscaled scan: 315 + 40 = 355.
    EXPECT_EQ(Scan({.border = border}), ScanStatus::kFinished);
    EXPECT_EQ(started.sizes.linePixels, 315);
    EXPECT_EQ(Scan({.unscaled = true, .border = border}), ScanStatus::kFinished);
    EXPECT_EQ(started.sizes.linePixels, 355);
    EXPECT_EQ(started.sizes.marginLines, 20);
}

// The T40 scans twice as many lines as it delivers, the T70 has other takes, and dust repair holds lines
// back.
TEST_F(ScannerService, OtherModelsAndRoutesShowTheSamePicture) {
    // Scans the same crop as the given model and returns the mean of each line. Every call
    // connects a new device, so nothing measured by one model reaches the next.
    const auto scanAs = [&](char model, bool unscaled, bool repairs) {
        Connect({.filmSag = 0});
        device->SetAnswerFilter([model](std::uint8_t opcode, std::span<std::uint8_t> answer) {
            if (opcode == kHwiInquiry) answer[16 + 11] = static_cast<std::uint8_t>(model);
            if (opcode == kHwiModeSense && model == '4' && answer[8] == 0x27)
                std::ranges::copy(std::array{0, 1}, &answer[11]);
        });
        description.SetResolution(1600);
        // The simulated scanner sends masked pixels, which the T40 follows, only at the start of the sensor.
        description.SetCrop(0, 4.2f, 3, 4.6f);
        CFilmRepairManager repair(14, 1.0);
        repair.SetWidth(description.GetOutputWidth());
        repair.SetResolution(1600);
        repair.ResetSettings();
        // Setup comes after width, resolution and settings, and the scanner gets the manager only
        // once it is active.
        if (repairs) {
            EXPECT_EQ(repair.Setup(), CFilmRepairManager::kOK);
            EXPECT_TRUE(repair.IsActive());
            scanner.SetRepairManager(&repair);
        }
        EXPECT_EQ(Scan({.repairs = repairs, .unscaled = unscaled}), ScanStatus::kFinished);
        EXPECT_EQ(scanner.GetModel(), model == '4' ? kScannerT40 : model == '5' ? kScannerT50 : kScannerT70);
        return lineMeans;
    };
    const std::vector<double> expected = scanAs('5', false, false);
    // Without clear differences between its lines a picture would match anything, and the
    // comparison below would prove nothing.
    ASSERT_GT(std::ranges::max(expected), std::ranges::min(expected) + 1000);
    for (const auto& [model, unscaled, repairs] :
         {std::tuple('7', false, true), {'4', false, false}, {'4', true, false}, {'4', false, true}}) {
        const std::vector<double> means = scanAs(model, unscaled, repairs);
        // The sum below reads as many values from expected as means has, so the sizes must agree
        // first.
        ASSERT_EQ(means.size(), expected.size());
        const double error =
            std::transform_reduce(means.begin(), means.end(), expected.begin(), 0.0, std::plus(),
                                  [](double a, double b) { return std::abs(a - b); });
        // On average a line may differ by 60 levels of the 14-bit range, well below the 1000 by
        // which the picture itself varies.
        EXPECT_LT(error / means.size(), 60) << model << unscaled << repairs;
    }
}

TEST_F(ScannerService, HoldersAreRecognisedAndMustMatchTheFrame) {
    const std::pair<Holder, int> cases[] = {
        {Holder::Medium60x60, 55}, {Holder::Small24x36, 41},         {Holder::Large4x5, 2},
        {Holder::BatchFeeder, 44}, {Holder::None, kFrameNoCodeRead}, {Holder::SlideMount, 31}};
    for (const auto& [holder, expected] : cases) {
        Connect({.holder = holder});
        // Starts with a frame that none of the cases expects, so an identifier left untouched is
        // noticed.
        FrameId frameId = kFrame24x36;
        EXPECT_EQ(scanner.DetectFrame(frameId, true, &progress), ScanStatus::kOK);
        EXPECT_EQ(frameId, expected);
    }
    // The last holder is a slide mount, while Connect has put frame 1 into the description. The
    // scan is refused with a message.
    EXPECT_EQ(Scan(), ScanStatus::kCancelled);
    EXPECT_THAT(std::exchange(catalogue.shown, {}), ElementsAre("2007/4"));
}

TEST_F(ScannerService, TheLightIsMeasuredAgainAfterAWhitePassThatFailed) {
    Connect({});
    FrameId frameId = kFrame24x36;
    ASSERT_EQ(scanner.DetectFrame(frameId, false, &progress), ScanStatus::kOK);
    // One failing read during the scan breaks its white pass. What was known about the light
    // before must not be relied on afterwards.
    device->Inject({.kind = Fault::Kind::SenseError, .count = 1, .opcode = kHwiReadExt});
    EXPECT_EQ(Scan(), ScanStatus::kCancelled);
    catalogue.shown.clear();
    device->StartTrace();
    EXPECT_EQ(scanner.DetectFrame(frameId, false, &progress), ScanStatus::kOK);
    EXPECT_EQ(frameId, 55);
    // The very first scan mode after the failure has to be the white calibration, before the
    // holder is looked for.
    EXPECT_EQ(GetTraced(kHwiSetScanMode).at(0)[3], kModeWhiteCalibration);
}

TEST_F(ScannerService, FramesAreFoundAndFocused) {
    Connect({.holder = Holder::Small24x36, .filmSag = 2000}, 41);
    description.SetAutoFocus(true);
    std::vector<FoundFrame> frames;
    ASSERT_EQ(scanner.FindFramesOnHolder(
                  frames, {.frameId = kFrameMixed24x36, .limits = {}, .zoomPercent = 30}, &progress),
              ScanStatus::kOK);
    ASSERT_EQ(frames.size(), 2u);
    // The apertures lie 3 mm into their frames, which are 4.06 and 3.222 cm wide.
    const std::array<float, 4> expected[] = {{0.28f, 0.3f, 3.78f, 2.7f}, {0.41f, 0.3f, 2.81f, 3.8f}};
    for (const FoundFrame& frame : frames) {
        // The expected values are picked by the frame's own index, so the order in which the
        // frames were found does not matter.
        EXPECT_THAT((std::array{frame.left, frame.top, frame.right, frame.bottom}),
                    testing::Pointwise(testing::FloatNear(0.06f), expected[frame.index]));
        EXPECT_EQ(frame.variant, frame.index + 1);
        EXPECT_EQ(frame.filmType, kFilmPositive);
        // The driver expects only the upright frame where this holder has its film.
        EXPECT_NEAR(frame.focus.value_or(0), frame.index == 0 ? 1000 : 2000, 400);
        EXPECT_GT(frame.highLevels[1], frame.lowLevels[1] + 8000);
    }

    // A negative on the strip holder must give all four frames with their type. From here on
    // frames are addressed by their place in the list, so the order counts.
    Connect({.film = Film::Negative, .holder = Holder::Strip24x36x4}, 10);
    description.SetAutoFocus(false);
    ASSERT_EQ(scanner.FindFramesOnHolder(frames, {.frameId = kFrame24x36x4, .limits = {}}, &progress),
              ScanStatus::kOK);
    ASSERT_EQ(frames.size(), 4u);
    EXPECT_NEAR(frames[2].top, 7.9, 0.06);
    EXPECT_EQ(frames[2].filmType, kFilmColorNegative);

    Connect({.film = Film::Negative}, 55);
    ASSERT_EQ(scanner.FindFramesOnHolder(frames, {.frameId = kFrameMixed60x60, .limits = {}}, &progress),
              ScanStatus::kOK);
    ASSERT_EQ(frames.size(), 2u);
    EXPECT_EQ(frames[0].filmType, kFilmColorNegative);
    EXPECT_EQ(frames[1].filmType, kFilmColorNegative);

    Connect({.film = Film::Negative, .holder = Holder::Strip24x36x4}, 10);

    // In this mode the limits are shares of the nominal frame: 0.5 of 3.222 cm gives the left edge
    // 1.611, and 0.25 of 4 cm the top edge 1. The fourth frame has the same values, as they count
    // from its own corner.
    const FrameSearch nominal{
        .frameId = kFrame24x36x4, .mode = FrameSearchMode::kNominalOfAll, .limits = {0.5f, 0.25f, 1, 1}};
    ASSERT_EQ(scanner.FindFramesOnHolder(frames, nominal, &progress), ScanStatus::kOK);
    ASSERT_EQ(frames.size(), 4u);
    EXPECT_FLOAT_EQ(frames[3].left, 1.611f);
    EXPECT_FLOAT_EQ(frames[3].top, 1);
}

TEST_F(ScannerService, ASlideThatIsTooDarkForTheSearchIsScannedWhole) {
    Connect({.holder = Holder::BatchFeeder, .scenes = {std::make_shared<Plain>(0.0f)}}, 44);
    description.SetFeederPosition(3);
    std::vector<FoundFrame> frames;
    ASSERT_EQ(scanner.FindFramesOnHolder(frames, {.frameId = kFrameFeeder, .limits = {}}, &progress),
              ScanStatus::kOK);
    // Nothing can be seen on a black slide, so one frame over the whole area is returned instead
    // of an empty list.
    ASSERT_EQ(frames.size(), 1u);
    EXPECT_EQ(frames[0].left, 0);
    EXPECT_GT(frames[0].right, 3.9f);
    EXPECT_GT(frames[0].bottom, 3.9f);
}

TEST_F(ScannerService, AnEmptyPlaceIsReportedAndReadAgain) {
    Connect({.holder = Holder::BatchFeeder});
    // The other feeder shows this code only where it holds nothing.
    device->SetAnswerFilter([](std::uint8_t opcode, std::span<std::uint8_t> answer) {
        // Byte 8 of the answer tells the page, and byte 13 of page 0x27 carries the holder's code.
        if (opcode == kHwiModeSense && answer[8] == 0x27) answer[13] = kHolderSlideFeeder;
    });
    // The code was read while connecting, before the filter was set, so the scanner has to ask
    // again.
    scanner.Reidentify();
    FrameId frameId = kFrame60x60;
    EXPECT_EQ(scanner.DetectFrame(frameId, true, &progress), ScanStatus::kOK);
    EXPECT_EQ(frameId, kFrameEmptyPlace);
    EXPECT_THAT(std::exchange(catalogue.shown, {}), ElementsAre("2007/8"));
}

TEST_F(ScannerService, TheSearchOnAStripEndsWithoutFilm) {
    Connect({.holder = Holder::None});
    // Calibrating before the trace starts keeps those passes out of the count below.
    ASSERT_EQ(scanner.RunPreScanCalibration(description, &progress), ScanStatus::kOK);
    device->StartTrace();
    std::vector<FoundFrame> frames;
    EXPECT_EQ(scanner.FindFramesOnStrip(frames, kFrame60x60, &progress), ScanStatus::kOK);
    EXPECT_THAT(frames, IsEmpty());
    // One pass over the empty place must be enough to end the search, with an empty list and no
    // error.
    EXPECT_EQ(GetTraced(kHwiScan).size(), 1u);
}

TEST_F(ScannerService, FeedersChangeSlidesUnlessOneIsStuck) {
    Connect({.holder = Holder::BatchFeeder}, 44);
    EXPECT_EQ(scanner.GetHolderSlotCount(), 50);
    EXPECT_EQ(scanner.MoveFeederToPosition(7), FeederResult::kOK);
    device->StartTrace();
    // Coming from place 7, the move takes two motor commands, which differ only in the fifth byte:
    // first 4, then 0.
    EXPECT_TRUE(scanner.MoveFeederToSlot(3));
    EXPECT_THAT(GetTraced(kHwiMotorMove),
                ElementsAre(Cdb{0xE0, 0, 7, 8, 4, 0, 0, 0, 4}, Cdb{0xE0, 0, 7, 8, 0, 0, 0, 0, 4}));
    EXPECT_EQ(scanner.ReadFeederPosition(), 3);
    scanner.MeasureDrumOffset();
    EXPECT_NEAR(scanner.GetDrumOffset(), 0, 200);

    description.SetFeederPosition(3);
    device->StartTrace();
    EXPECT_EQ(Scan(), ScanStatus::kFinished);
    // Position 0 means that no slide is in the scanner: the scan fetched number 3 and returned it
    // at its end.
    EXPECT_EQ(scanner.ReadFeederPosition(), 0) << "the slide is back in its place";
    const auto isHolderSearch = [](const Cdb& cdb) { return cdb[3] == kModeFrameID; };
    EXPECT_EQ(std::ranges::count_if(GetTraced(kHwiSetScanMode), isHolderSearch), 1) << "the drum's offset";

    Connect({.holder = Holder::BatchFeeder, .jammedPlace = 6}, 44);
    // Fetching the slide from the faulty place works. That it is stuck shows only on the next
    // move, when it should go back, and the move to 9 then ends with a message.
    EXPECT_EQ(scanner.MoveFeederToPosition(6), FeederResult::kOK);
    EXPECT_EQ(scanner.MoveFeederToPosition(9), FeederResult::kSlideNotPlaced);
    EXPECT_THAT(std::exchange(catalogue.shown, {}), ElementsAre("2007/11"));

    // The same on the other feeder: places 2 and 4 can be reached, and the slide of place 4 is
    // then in the way of 5.
    Connect({.holder = Holder::SlideFeeder, .jammedPlace = 4}, 31);
    EXPECT_EQ(scanner.MoveFeederToPosition(2), FeederResult::kOK);
    EXPECT_EQ(scanner.MoveFeederToPosition(4), FeederResult::kOK);
    EXPECT_EQ(scanner.MoveFeederToPosition(5), FeederResult::kSlideNotPlaced);
    EXPECT_THAT(std::exchange(catalogue.shown, {}), ElementsAre("2007/11"));

    // A scan puts its slide back at the end, but not one that it has just called stuck.
    description.SetFeederPosition(5);
    // Place 5 cannot be reached while slide 4 is stuck, so the scan ends before it begins, with a
    // single message.
    EXPECT_EQ(Scan(), ScanStatus::kCancelled);
    EXPECT_THAT(std::exchange(catalogue.shown, {}), ElementsAre("2007/11"));
    description.SetFeederPosition(4);
    // Slide 4 is already in position, so this scan can run to its end. Only the return fails,
    // which brings the message but leaves the status at kFinished.
    EXPECT_EQ(Scan(), ScanStatus::kFinished);
    EXPECT_THAT(std::exchange(catalogue.shown, {}), ElementsAre("2007/11"));
}

TEST_F(ScannerService, AperturesAndTheHomeMarkAreMeasured) {
    Connect({.film = Film::Blank, .holder = Holder::Medium60x60});
    std::vector<HolderAperture> apertures;
    ASSERT_EQ(scanner.CalibrateHolderFocus(apertures), ScanStatus::kOK);
    // The list has one entry more than the holder has apertures; only the first two are compared.
    ASSERT_EQ(apertures.size(), 3u) << "two apertures and the rest";
    EXPECT_EQ(apertures[1].holderCode, 0x760A);
    EXPECT_NEAR(apertures[0].length, 5.7, 0.11);
    EXPECT_NEAR(apertures[1].width, 5.7, 0.11);
    // Starts are compared with each other and not with fixed positions, so an offset of the whole
    // drum does not matter.
    EXPECT_NEAR(apertures[1].scanStart - apertures[0].scanStart, 6.5, 0.05);

    Connect({.film = Film::Blank, .holder = Holder::Small24x36});
    ASSERT_EQ(scanner.CalibrateHolderFocus(apertures), ScanStatus::kOK);
    ASSERT_EQ(apertures.size(), 3u) << "a bar of 2 cm lies between them";
    EXPECT_NEAR(apertures[1].width, 2.4, 0.11);
    EXPECT_NEAR(apertures[1].scanStart - apertures[0].scanStart, 4.5, 0.05);

    Connect({.holder = Holder::None});
    EXPECT_NEAR(scanner.FindHomePosition(false), -18000, 100);
}

TEST_F(ScannerService, PrintsNeedAndUseTheWhiteTables) {
    Connect({.film = Film::Blank, .holder = Holder::Print}, 4);
    description.SetResolution(240);
    description.SetCrop(3, 5, 20, 5.2f);
    // Without white tables a print is refused with a status of its own, and no message is shown.
    EXPECT_EQ(Scan(), ScanStatus::kNoWhiteCalibration);
    ASSERT_EQ(scanner.CalibrateWhiteOneFormat(kFrameA4Print, 4, &progress), ScanStatus::kOK);
    ASSERT_TRUE(files.FileExists(scanner.GetWhiteCalibrationPath(WhiteSet::kNormal)));

    // They are read back from the scanner itself.
    files.files.clear();
    scanner.AttachTransport(nullptr);
    scanner.AttachTransport(&*transport);
    ASSERT_EQ(Scan(), ScanStatus::kFinished);
    // A blank sheet must come out even: the darkest and the brightest sample of the line both lie
    // near 13000.
    EXPECT_NEAR(std::ranges::min(line), 13000, 200);
    EXPECT_NEAR(std::ranges::max(line), 13000, 200);
}

TEST_F(ScannerService, OnlyAWhiteSheetReplacesTheWhiteTables) {
    for (const ScannerProfile profile : {ScannerProfile::T50, ScannerProfile::BirchIII}) {
        Connect({.profile = profile, .film = Film::Blank, .holder = Holder::Print}, 4);
        ASSERT_EQ(scanner.CalibrateWhiteOneFormat(kFrameA4Print, 4, &progress), ScanStatus::kOK);
        // A holder for film, an empty scanner, and a print.
        for (const auto& [holder, film] : {std::pair(Holder::Medium60x60, Film::Slide),
                                           {Holder::None, Film::Blank},
                                           {Holder::Print, Film::Slide}}) {
            // Changes what lies in the scanner without connecting again, so the tables measured
            // above remain in use.
            device->Load(holder, film);
            // Both calibrations must notice that no white sheet is there before they replace
            // anything. The scan after the loop would show the damage as an uneven line or another
            // level.
            EXPECT_EQ(scanner.CalibrateWhiteOneFormat(kFrameA4Print, 4, &progress),
                      ScanStatus::kNoWhiteSheet);
            EXPECT_EQ(scanner.CalibrateWhiteAllFormats(&progress), ScanStatus::kNoWhiteSheet);
        }
        device->Load(Holder::Print, Film::Blank);
        description.SetCrop(3, 5, 20, 5.2f);
        description.SetResolution(240);
        ASSERT_EQ(Scan(), ScanStatus::kFinished);
        const double white = profile == ScannerProfile::T50 ? 13000 : 15000;
        EXPECT_NEAR(std::ranges::min(line), white, 200);
        EXPECT_NEAR(std::ranges::max(line), white, 200);
    }
}

TEST_F(ScannerService, TheOlderScannersKeepAllWhiteTablesInAFile) {
    Connect({.profile = ScannerProfile::BirchIII, .film = Film::Blank, .holder = Holder::Print}, 4);
    ASSERT_EQ(scanner.CalibrateWhiteAllFormats(&progress), ScanStatus::kOK);
    scanner.AttachTransport(nullptr);
    // Attaching again makes the scanner start without tables in memory, so those for both
    // resolutions below must come from what was stored.
    scanner.AttachTransport(&*transport);
    scanner.SetUseStoredWhite(true);
    description.SetCrop(3, 5, 20, 5.2f);
    for (const std::uint16_t resolution : {960, 160}) {
        description.SetResolution(resolution);
        ASSERT_EQ(Scan(), ScanStatus::kFinished);
        EXPECT_NEAR(std::ranges::min(line), 15000, 200) << resolution;
        EXPECT_NEAR(std::ranges::max(line), 15000, 200) << resolution;
    }
}

TEST_F(ScannerService, TheMemoryTestOnlyTellsOfTheMemory) {
    Connect({});
    device->Inject({.kind = Fault::Kind::SenseError, .opcode = kHwiInquiry});
    // The result has three states: true for good memory, false for a failed test, and no value if
    // the outcome is unknown. An error of another command must not be taken for bad memory.
    EXPECT_EQ(scanner.SendSelfTest(), true);
    EXPECT_TRUE(device->HasFaultStruck());
    device->Inject({.kind = Fault::Kind::SenseError, .opcode = kHwiSendDiagnostic});
    EXPECT_EQ(scanner.SendSelfTest(), false);
    EXPECT_THAT(std::exchange(catalogue.shown, {}), testing::SizeIs(1));
    // An error in the wait after the test is told as such only.
    device->StartTrace();
    EXPECT_EQ(scanner.SendSelfTest(), true);
    const std::vector<TracedCommand> trace = device->GetTrace();
    // An undisturbed run shows where the test command comes in the sequence. With that position
    // plus one commands let through, the fault hits the first command after it.
    const auto test =
        std::ranges::find(trace, kHwiSendDiagnostic, [](const auto& sent) { return sent.cdb[0]; });
    device->Inject({.kind = Fault::Kind::SenseError, .after = std::size_t(test - trace.begin()) + 1});
    // The test itself was accepted, so neither true nor false would be right. One message tells of
    // the error in the wait.
    EXPECT_EQ(scanner.SendSelfTest(), std::nullopt);
    EXPECT_THAT(std::exchange(catalogue.shown, {}), testing::SizeIs(1));
}

TEST_F(ScannerService, ServicePositionsAreReached) {
    Connect({.holder = Holder::None});
    EXPECT_EQ(scanner.PrepareMonitor(kFrame60x60, false, false), ScanStatus::kOK);
    EXPECT_GT(scanner.TestIntegrationTime(20000), 0);
    scanner.WriteTimingSettings({90, 15});
    // The page keeps seconds with the low byte at 3: 90 minutes are 5400 seconds, and 5400 % 256 =
    // 24. Reading must turn them back into minutes.
    EXPECT_EQ(device->GetPage(0x28, false)[3], 5400 % 256);
    EXPECT_EQ(scanner.ReadTimingSettings()->powerDownMinutes, 90);

    Connect({.profile = ScannerProfile::BirchIII, .holder = Holder::None});
    EXPECT_EQ(scanner.PrepareMonitor(kFrame60x60, true, false), ScanStatus::kOK);
    device->StartTrace();
    EXPECT_EQ(scanner.ParkRailForCleaning(), ScanStatus::kOK);
    EXPECT_EQ(device->GetTrace().back().cdb, (Cdb{0x3B, 1, 0, 0, 0, 0, 0, 0, 11}))
        << "the switch-off comes last";
}

TEST_F(ScannerService, TheOpticsCalibrationZoomsToTheKeysResolution) {
    Connect({.scenes = {std::make_shared<MarkTarget>(1.27f)}, .filmSag = 0});
    // The undamaged row is remembered before the page is changed, as the result is measured
    // against it.
    const OpticsRow right = scanner.GetOpticsTable().GetRow(7);
    const MotorPositions wrong = scanner.GetOpticsTable().GetPositions(kCategoryFilm, 1650);
    auto page = device->GetPage(0x23, false);
    const std::int32_t record[] = {wrong.focus + 3000, wrong.zoom};
    // The third record of twelve bytes, after a header of four: 4 + 2 * 12 = 28. Focus and zoom
    // fill its first eight bytes and the rest stays. The focus is 3000 off and the zoom is that of
    // 1650, so the calibration has to find both again.
    std::memcpy(&page[4 + 2 * 12], record, sizeof record);
    device->SetPage(false, page);

    scanner.BeginOpticsCalibration();
    ASSERT_EQ(scanner.CalibrateOptics(&progress, kCategoryFilm, 7, true), ScanStatus::kOK);
    scanner.StopAndPark();
    const OpticsRow found = scanner.GetOpticsTable().GetRow(7);
    // The result need not match exactly, but it must have left the wrong values behind and come
    // back to the original row.
    EXPECT_NEAR(found.value, right.value, 1000);
    EXPECT_NEAR(found.zoom, right.zoom, 4000);
    EXPECT_NEAR(found.focus, right.focus, 4000);
}

TEST_F(ScannerService, AFocusWithoutASizeIsKeptOnRequestAndStored) {
    struct User : CProgress {
        bool AskContinue(std::int32_t) override { return accepts; }
        bool accepts = false;
    } user;
    for (const ScannerProfile profile : {ScannerProfile::T50, ScannerProfile::BirchIII}) {
        // The target's size cannot be measured at this key, so the calibration has a focus but no
        // resolution and asks whether to go on.
        Connect({.profile = profile, .scenes = {std::make_shared<MarkTarget>(6)}, .filmSag = 3000});
        const OpticsRow before = scanner.GetOpticsTable().GetRow(7);
        scanner.BeginOpticsCalibration();
        // The user object outlives the loop, so the refusal must be set again for the second
        // profile.
        user.accepts = false;
        EXPECT_EQ(scanner.CalibrateOptics(&user, kCategoryFilm, 7, true), ScanStatus::kCancelled);
        // A refusal must restore the whole row, not just the focus.
        EXPECT_EQ(scanner.GetOpticsTable().GetRow(7), before);
        user.accepts = true;
        EXPECT_EQ(scanner.CalibrateOptics(&user, kCategoryFilm, 7, true), ScanStatus::kOK);
        const OpticsRow after = scanner.GetOpticsTable().GetRow(7);
        EXPECT_NE(after.focus, before.focus);
        EXPECT_NEAR(after.focus, before.focus, 6000);

        // Reads the permanent copy straight from the device: a mode page for the T50, a buffer for
        // the other model.
        const auto getStored = [&] {
            return profile == ScannerProfile::T50 ? device->GetPage(0x23, true) : device->GetBuffer(0xD8);
        };
        const auto factory = getStored();
        SetDebugValue(DebugValue::kServiceMode, 0);
        // Outside service mode the call still succeeds, but the permanent copy stays as it was.
        // Only with the mode set to 1 does it change.
        EXPECT_TRUE(scanner.StoreCalibration({.tables = true}));
        EXPECT_TRUE(getStored() == factory);
        SetDebugValue(DebugValue::kServiceMode, 1);
        EXPECT_TRUE(scanner.StoreCalibration({.tables = true}));
        EXPECT_FALSE(getStored() == factory);
        scanner.StopAndPark();
        // Makes the scanner read its tables from the device again, so an equal row shows that it
        // was really stored.
        scanner.Reidentify();
        EXPECT_EQ(scanner.GetOpticsTable().GetRow(7), after);
        // TearDown sees only the last device, so each profile's commands are checked here.
        EXPECT_THAT(device->GetMalformedCommands(), IsEmpty());
    }
}

TEST_F(ScannerService, TheFocusEvaluationFallsWithABulge) {
    for (const ScannerProfile profile : {ScannerProfile::T50, ScannerProfile::BirchIII}) {
        FocusEvaluation results[2];
        std::int32_t resolution = 0;
        for (const int bulges : {0, 1}) {
            // The first round has a flat film and the second a bulge of 20000, so the two results
            // differ only by the focus.
            Connect({.profile = profile, .filmSag = bulges * 20000});
            ASSERT_EQ(scanner.EvaluateFocusAtKey(2, kCategoryFilm, resolution, results[bulges], &progress),
                      ScanStatus::kOK);
        }
        EXPECT_EQ(resolution, 1440);
        // The sharp film must score more than twice as high. Comparing the two avoids an absolute
        // value, which would differ between the profiles.
        EXPECT_GT(results[0][0], 2 * results[1][0]);
        // This call may write into results[0], so it comes after the comparison.
        EXPECT_EQ(scanner.EvaluateFocusAtKey(4, kCategoryFilm, resolution, results[0], &progress),
                  ScanStatus::kCancelled);
    }
    EXPECT_THAT(ReadScannerFile(GetFirmwareFileSpec("Focus evaluation")).value_or(""),
                testing::HasSubstr(scanner.GetSerialText() + "\t1440\t0\t"));
}

TEST_F(ScannerService, TheSensorCalibrationFindsAndStoresAFaultyColumn) {
    Connect({.holder = Holder::None, .busyMarkerInterval = 0});
    // A faulty element is not linear, so its white gain does not help: this one loses 64 levels in the weak
    // light.
    device->SetAnswerFilter([this](std::uint8_t opcode, std::span<std::uint8_t> answer) {
        // A line has 8016 columns of three 16-bit samples. Byte 6 * 3000 + 3 is the high byte of
        // the second colour in column 3000; one less there is 256 in 16 bits, or 64 of the 14-bit
        // levels.
        if (opcode == kHwiReadExt && answer.size() == 6 * 8016 && device->IsScanning())
            --answer[6 * 3000 + 3];
    });
    // Identifies the scanner again before looking, so that the table comes from the device and not
    // from memory.
    const auto expectKnown = [this] {
        scanner.Reidentify();
        EXPECT_THAT(scanner.ReadFaultyPixelTable(false)->colours[1].pixels,
                    testing::Contains(testing::Field(&FaultyPixel::column, 3000)));
    };
    ASSERT_EQ(scanner.CalibrateCCD(&progress), ScanStatus::kOK);
    expectKnown();

    class StoppedAtItsEnd : public CProgress {
        // Asks to stop only once the progress has reached 4000, when most of the work is done. End
        // clears the request, so a later stage is cancelled only if it gets that far itself.
        void SetPosition(std::uint32_t position) override { m_isStopped |= position >= 4000; }
        bool CheckCancel() override { return m_isStopped; }
        void End() override { m_isStopped = false; }
        bool m_isStopped = false;
    } stopped;
    // Without the filter column 3000 is in order, so a completed run would drop it from the table.
    // That it is still listed shows that the cancelled run stored nothing.
    device->SetAnswerFilter({});
    EXPECT_EQ(scanner.CalibrateCCD(&stopped), ScanStatus::kCancelled);
    expectKnown();

    // A picture would be taken for faults.
    device->Load(Holder::Medium60x60, Film::Slide);
    EXPECT_EQ(scanner.CalibrateCCD(&progress), ScanStatus::kNoClearLight);
    expectKnown();
}

// One page keeps both the sensor's centre and its faulty pixels.
TEST_F(ScannerService, ACalibrationReplacesOnlyItsOwnPartOfThePermanentOne) {
    Connect({});
    SetDebugValue(DebugValue::kServiceMode, 1);
    auto page = device->GetPage(0x21, true);
    // The permanent page gets its own centre: 3950 = 15 * 256 + 110, low byte first. The working
    // copy has 4000, so the two can be told apart below.
    page[3] = 3950 % 256;
    page[4] = 3950 / 256;
    device->SetPage(true, page);
    const auto getStored = [&] {
        const auto stored = device->GetPage(0x21, true);
        // The page grows by four bytes for each faulty pixel, so its added length gives their
        // number.
        return std::pair(stored[3] + 256 * stored[4], (stored.size() - page.size()) / 4);
    };
    const CFileSpec log = GetFileInFolder(scanner.GetFolder(), "log");
    PutFile(log, "Blue limit:\t50\nGreen:\t1524\t-90\n");
    EXPECT_TRUE(scanner.ImportFaultyPixelLog(log));
    // The import adds its pixel and must leave the stored centre at 3950. Storing the tables then
    // brings the centre to 4000 and must keep the pixel.
    EXPECT_EQ(getStored(), std::pair(3950, std::size_t{1}));
    EXPECT_TRUE(scanner.StoreCalibration({.tables = true}));
    EXPECT_EQ(getStored(), std::pair(4000, std::size_t{1}));
}

TEST_F(ScannerService, ADamagedWorkingCalibrationGivesWayToTheStoredOne) {
    Connect({.profile = ScannerProfile::BirchIII});
    const OpticsRow factory = scanner.GetOpticsTable().GetRow(7);
    device->SetAnswerFilter([isFirst = true](std::uint8_t opcode, std::span<std::uint8_t> answer) mutable {
        // std::exchange runs only if the other conditions hold, so the flag is spent on the first
        // read of 1024 bytes. Later reads arrive undamaged.
        if (opcode == kHwiReadBuffer && answer.size() == 1024 && std::exchange(isFirst, false))
            answer[44] = 0;
    });
    scanner.Reidentify();
    EXPECT_EQ(scanner.GetOpticsTable().GetRow(7), factory);

    Connect({});
    auto page = device->GetPage(0x21, false);
    // Both bytes 0x12 make a centre of 0x1212 = 4626, which is not accepted; the permanent 4000 is
    // used instead.
    page[3] = page[4] = 0x12;
    device->SetPage(false, page);
    scanner.Reidentify();
    EXPECT_EQ(scanner.GetOpticsTable().GetRow(kSensorCentreKey).value, 4000);
    // Nothing was taken out of the catalogue since the start, so the two damaged tables together
    // give just this message.
    EXPECT_THAT(std::exchange(catalogue.shown, {}), ElementsAre("809/7"));

    // Indexed by the flag: the working page gets -1, the permanent one 12345. A working home
    // position of -1 does not count, so the permanent one is expected.
    const std::int32_t home[] = {-1, 12345};
    for (const bool stored : {false, true}) {
        page = device->GetPage(0x22, stored);
        std::memcpy(&page[3], &home[stored], sizeof *home);
        device->SetPage(stored, page);
    }
    EXPECT_EQ(scanner.GetHomePosition(false), 12345);
}

TEST_F(ScannerService, OneFailedReadCostsNoCalibrationAndNoPreview) {
    for (const ScannerProfile profile : {ScannerProfile::T50, ScannerProfile::BirchIII}) {
        Connect({.profile = profile});
        const CFileSpec log = GetFileInFolder(scanner.GetFolder(), "log");
        PutFile(log, "Blue limit:\t50\nGreen:\t1524\t-90\n");
        ASSERT_TRUE(scanner.ImportFaultyPixelLog(log));
        const auto getKept = [&] {
            return profile == ScannerProfile::T50 ? device->GetPage(0x21, false) : device->GetBuffer(0xE0);
        };
        const auto kept = getKept();
        const std::uint8_t read = profile == ScannerProfile::T50 ? kHwiModeSense : kHwiReadBuffer;
        bool hasStruck = true;
        // Each round lets one more read pass before the error, until a round ends without its
        // being reached. So each read while identifying and storing has failed once.
        for (std::size_t after = 0; hasStruck; ++after) {
            device->Inject({.kind = Fault::Kind::SenseError, .after = after, .opcode = read});
            scanner.Reidentify();
            scanner.StoreCalibration();
            // Asked before the faults are cleared, as the loop's condition depends on it.
            hasStruck = device->HasFaultStruck();
            device->ClearFaults();
            // Read directly from the device. After a failed read the scanner must not write an
            // empty or default table over the good one.
            EXPECT_EQ(getKept(), kept) << after;
        }
    }
    // How many messages came depends on which read failed, so they are dropped before TearDown
    // looks.
    catalogue.shown.clear();
}

TEST_F(ScannerService, TheHolderIsKnownAgainAfterAnyAccident) {
    Connect({});
    std::int32_t code = 0;
    bool hasStruck = true;
    // In steps of three the error strikes ever later in the reading of the holder code, until the
    // sequence is over before it.
    for (std::size_t after = 0; hasStruck; after += 3) {
        scanner.AttachTransport(nullptr);
        Connect({});
        device->Inject({.kind = Fault::Kind::SenseError, .after = after});
        (void)scanner.ReadHolderCode(code, false, &progress);
        hasStruck = device->HasFaultStruck();
        device->ClearFaults();
        EXPECT_EQ(scanner.ReadHolderCode(code, false, &progress), ScanStatus::kOK) << after;
        EXPECT_EQ(code, 0x760A) << after;
    }
    catalogue.shown.clear();
}

TEST_F(ScannerService, AScanWaitsForTheLampThatWasSwitchedOff) {
    Connect({});
    ASSERT_EQ(Scan(), ScanStatus::kFinished);
    const auto before = line;
    scanner.SwitchLight(false);
    EXPECT_FALSE(scanner.IsLightOn());
    const std::uint64_t start = GetTickCount64();
    ASSERT_EQ(Scan(), ScanStatus::kFinished);
    EXPECT_TRUE(scanner.IsLightOn());
    // The scan has to let at least ten seconds pass on the clock for the lamp, and the brightest
    // sample must then be as before.
    EXPECT_GE(GetTickCount64() - start, 10'000u);
    EXPECT_NEAR(std::ranges::max(line), std::ranges::max(before), 200);
}

TEST_F(ScannerService, AnUnreadableCalibrationIsNotOverwritten) {
    Connect({});
    const auto page = device->GetPage(0x23, false);
    // Every read of a mode page fails from now on, so the scanner cannot know its tables. The scan
    // must end with one message and leave the page on the device untouched.
    device->Inject({.kind = Fault::Kind::SenseError, .count = Fault::kForever, .opcode = kHwiModeSense});
    EXPECT_EQ(Scan(), ScanStatus::kCancelled);
    EXPECT_EQ(std::exchange(catalogue.shown, {}).size(), 1u);
    EXPECT_EQ(device->GetPage(0x23, false), page);
}

}  // namespace
