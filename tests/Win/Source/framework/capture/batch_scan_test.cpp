// Holders and feeders, with the real driver and a simulated scanner.

#include <cmath>

#include "Win/Cross/Source/devices/scanner_scsi_pc.h"
#include "Win/Source/framework/application_state.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/Win/Source/framework/capture/flow_fixture.h"
#include "tests/support/engine/simulated_transport.h"
#include "tests/support/test_clock.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class BatchScanTest : public FlowFixture {
protected:
    // Can be called again within a test, as the loops do: scanner and transport are then rebuilt,
    // while the browser keeps the images it has. Tests with several rounds therefore compare
    // counts or take the last image.
    void Connect(const ScannerSetup& setup) {
        auto driver = std::make_unique<CScannerSCSIPC>();
        // Taken before the move, because the driver belongs to imageData afterwards.
        CScannerSCSI& connected = *driver;
        imageData.SetDeviceScanner(std::move(driver));
        connected.SetFolder(File(""));
        // The argument is built from the inside out: first the scanner, then the transport that
        // refers to it, then the driver's pointer to that transport. Both objects live in the
        // fixture and so outlast this call.
        connected.AttachTransport(&transport.emplace(device.emplace(setup)));
        description.SetAutoFocus(false);
        preferences.SetQvxDPIResize(4);
    }
    void TearDown() override {
        // The driver goes while transport and scanner still exist. They are members of this class
        // and are destroyed before its base, so a driver left in place would point at a dead
        // transport.
        flow.reset();
        imageData.SetDeviceScanner(nullptr);
    }

    TestClock clock;
    std::optional<CSimulatedScanner> device;
    std::optional<SimulatedTransport> transport;
    std::string errors;
};

TEST_F(BatchScanTest, APreviewRecognizesTheHolder) {
    Connect({.holder = Holder::Large4x5});
    std::vector<std::int32_t> frames;
    EXPECT_EQ(flow->ScanPreview({}, [&](ScanEvent, std::int32_t frame) { frames.push_back(frame); }),
              ScanStatus::kFinished);
    EXPECT_THAT(frames, ElementsAre(description.GetFrame()));
    EXPECT_THAT(messages, IsEmpty());
}

TEST_F(BatchScanTest, AScannerThatIsSilentOnceGivesNoPreviewOfAnotherHolder) {
    Connect({.holder = Holder::Large4x5});
    description.SetFrame(kFrame24x36, -1);
    // The wrong frame chosen before makes the difference visible: the first preview fails with one
    // message, and the second finds the 4x5 holder and replaces kFrame24x36.
    device->Inject({.kind = Fault::Kind::Hang});
    EXPECT_EQ(flow->ScanPreview({}, {}), ScanStatus::kNotConnected);
    EXPECT_EQ(messages.size(), 1u);
    EXPECT_EQ(flow->ScanPreview({}, {}), ScanStatus::kFinished);
    EXPECT_EQ(description.GetFrame(), kFrame4x5);
}

TEST_F(BatchScanTest, APreviewLeavesACustomFrameUntilThereIsAnotherHolder) {
    Connect({.holder = Holder::Medium60x60});
    const FrameId custom =
        GetFrameManager().SetCustomFrame(kFrameTransmission, kNoFrame, 0.5f, 5, 5.2f, "Instant film");
    // Chooses a frame, makes a preview and returns the frame that is set afterwards. The standard
    // frame gives way to the recognized one, while the custom frame stays as long as the holder
    // does.
    const auto preview = [&](FrameId chosen) {
        description.SetFrame(chosen, -1);
        EXPECT_EQ(flow->ScanPreview({}, {}), ScanStatus::kFinished);
        return description.GetFrame();
    };
    const FrameId recognized = preview(kFrame24x36);
    EXPECT_NE(recognized, kFrame24x36);
    EXPECT_EQ(preview(custom), custom);
    EXPECT_EQ(preview(custom), custom);

    // The crop is 3.5 - 0.5 = 3 wide and 2.5 - 1 = 1.5 high, hence the ratio of 0.5 expected
    // below.
    description.SetCrop(0.5f, 1, 3.5f, 2.5f);
    constexpr std::int32_t currentCrop = 1;
    preferences.SetCropOption(currentCrop);
    EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
    ASSERT_EQ(browser.GetImageCount(), 1);
    EXPECT_NEAR(1.0 * browser.GetImage(0)->GetHeight() / browser.GetImage(0)->GetWidth(), 0.5, 0.02);

    // With the new holder the same crop must no longer count: the file has the 5 : 4 of the whole
    // frame and not 0.5.
    device->Load(Holder::Large4x5, Film::Slide);
    description.SetFrame(kFrame4x5, -1);
    description.SetCrop(0.5f, 1, 3.5f, 2.5f);
    EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
    ASSERT_EQ(browser.GetImageCount(), 2);
    EXPECT_NEAR(1.0 * browser.GetImage(1)->GetHeight() / browser.GetImage(1)->GetWidth(), 1.25, 0.1)
        << "That crop was drawn in the former holder";
    // The first preview in the new holder drops the custom frame once; choosing it again after
    // that keeps it.
    EXPECT_EQ(preview(custom), kFrame4x5);
    EXPECT_EQ(preview(custom), custom) << "chosen again";
    GetFrameManager().DeleteCustomFrame(custom);
}

TEST_F(BatchScanTest, EachFrameOfAStripGetsAFileWithItsTypeOfFilm) {
    Connect({.film = Film::Negative, .holder = Holder::Strip24x36x4});
    const FrameId frame = description.GetFrame();
    EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
    EXPECT_THAT(messages, IsEmpty());
    EXPECT_EQ(description.GetFrame(), frame);
    ASSERT_EQ(browser.GetImageCount(), 4);
    for (int i = 0; i < 4; ++i) {
        CRawImageFile& file = *browser.GetImage(i);
        EXPECT_NEAR(1.0 * file.GetHeight() / file.GetWidth(), 1.5, 0.1) << i;
        EXPECT_EQ(file.GetCurrentSetting()->GetCorrection()->GetFilmType(), kFilmColorNegative) << i;
        EXPECT_LT(file.GetCurrentSetting()->GetCorrection()->GetHighlight(0), 16000) << i;
    }
}

// The TQ doesn't look for frames unless their edges are wanted, so nothing was focused before the scan.
TEST_F(BatchScanTest, AFrameThatWasNotSearchedForIsFocusedByItsScan) {
    Connect({.filmSag = 2000});
    // Bytes 16 to 31 of a SCSI inquiry answer hold the product's name. Overwriting its start makes
    // the simulated scanner pass for another model; the other answers go through unchanged.
    device->SetAnswerFilter([](std::uint8_t opcode, std::span<std::uint8_t> answer) {
        if (opcode == kHwiInquiry) std::ranges::copy(std::string_view("Rolvenfax TQ "), &answer[16]);
    });
    auto& driver = dynamic_cast<CScannerSCSI&>(*imageData.GetScanner(kSourceScanner));
    // Connect has attached the driver before the filter was set, so it is detached and attached
    // again to make it ask for the name once more. The assertion below confirms that it took the
    // new model.
    driver.AttachTransport(nullptr);
    driver.AttachTransport(&*transport);
    ASSERT_EQ(driver.GetModel(), kScannerTQ);
    description.SetAutoFocus(true);
    preferences.SetAutoFrame(false);
    preferences.SetCropOption(1);
    preferences.SetQvxDPIResize(10);
    description.SetFrame(kFrameStrip24x36);
    EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
    EXPECT_EQ(browser.GetImageCount(), 1);
    // The film sags by 2000, far more than the 150 allowed here, so the scan has to have focused
    // by itself.
    EXPECT_NEAR(device->GetFocusError(), 0, 150);
    EXPECT_THAT(messages, IsEmpty());
}

// The moon over the sea, a town's lights in a row, or a single star.
class NightScene : public CScene {
public:
    explicit NightScene(float width) : m_width(width) {}

private:
    float GetWidth() const override { return 1.5f; }
    // Fills a line of pixels: the first one lies at first, and each further one is a step away.
    // DuskScene, SkyScene and WallScene walk in the same way.
    void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const override {
        for (ScenePoint at = first; SceneColour & pixel : pixels) {
            // The light is centred on (0.8, 0.4) and at most 0.1 high. A width of 0.1 gives a
            // square moon, 1.3 a row from x = 0.15 to 1.45, and 0.004 a star of that size.
            const bool isLight =
                std::abs(at.x - 0.8f) < m_width / 2 && std::abs(at.y - 0.4f) < std::min(m_width / 2, 0.05f);
            pixel = isLight ? SceneColour{0.9f, 0.9f, 0.8f} : SceneColour{};
            at = {at.x + step.x, at.y + step.y};
        }
    }

    float m_width;
};

TEST_F(BatchScanTest, PicturesTakenByNightAreScannedWholeAndAreNotBlack) {
    for (const Holder feeder : {Holder::BatchFeeder, Holder::SlideFeeder}) {
        // 0 is automatic detection, 1 the current crop and 2 the full size, the values that other
        // tests here name as constants.
        for (const std::int32_t cropOption : {0, 1, 2}) {
            SCOPED_TRACE(testing::Message() << int(feeder) << ", crop " << cropOption);
            Connect({.holder = feeder,
                     .scenes = {std::make_shared<NightScene>(0.1f), std::make_shared<NightScene>(1.3f)}});
            preferences.SetCropOption(cropOption);
            preferences.SetFeederFromPosition(1);
            preferences.SetFeederToPosition(6);
            const std::int32_t before = browser.GetImageCount();
            EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
            ASSERT_EQ(browser.GetImageCount() - before, 6);
            for (std::int32_t index = before; index < before + 6; ++index) {
                CRawImageFile& file = *browser.GetImage(index);
                // The whole gate.
                EXPECT_GT(std::min(file.GetWidth(), file.GetHeight()), 300);
                EXPECT_GT(file.GetCurrentSetting()->GetCorrection()->GetHighlight(0), 5000);
            }
        }
    }
    EXPECT_EQ(errors, "");
}

// The gate of a mount is square, so that slides fit in upright and lying.
TEST_F(BatchScanTest, AutoDetectionCropsAMountedSlide) {
    for (const Holder feeder : {Holder::BatchFeeder, Holder::SlideFeeder}) {
        Connect({.holder = feeder});
        preferences.SetFeederFromPosition(1);
        preferences.SetFeederToPosition(1);
        EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
        const CRawImageFile& file = *browser.GetImage(browser.GetImageCount() - 1);
        // With braces minmax returns copies. Given two plain arguments it would return references,
        // which dangle if the getters return by value.
        const auto [shorter, longer] = std::minmax({file.GetWidth(), file.GetHeight()});
        EXPECT_NEAR(1.0 * longer / shorter, 1.5, 0.1) << int(feeder);
    }
}

// Its right third is as dark as the holder.
class DuskScene : public CScene {
    float GetWidth() const override { return m_scene->GetWidth(); }
    void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const override {
        m_scene->Render(first, step, pixels);
        for (ScenePoint at = first; SceneColour & pixel : pixels) {
            if (at.x > 1) pixel = {};
            at = {at.x + step.x, at.y + step.y};
        }
    }

    const std::shared_ptr<const CScene> m_scene = GetDrawnScene();
};

TEST_F(BatchScanTest, ADarkEndBelongsToThePicture) {
    for (const Holder holder : {Holder::Small24x36, Holder::Large4x5}) {
        SCOPED_TRACE(int(holder));
        std::vector<std::int32_t> lengths;
        // An empty pointer stands for the simulator's own picture, so the first round measures the
        // reference and the second the darkened one.
        for (const std::shared_ptr<CScene>& scene :
             {std::shared_ptr<CScene>(), {std::make_shared<DuskScene>()}}) {
            Connect({.holder = holder, .scenes = {scene}});
            EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
            // The height is the picture's long side. If the dark third were cut off, the second
            // length would fall to about two thirds of the first.
            lengths.push_back(browser.GetImage(browser.GetImageCount() - 1)->GetHeight());
        }
        // The nominal frame has a little of the holder around it.
        EXPECT_THAT(lengths[1], testing::AllOf(testing::Ge(lengths[0]), testing::Le(1.2 * lengths[0])));
    }
}

TEST_F(BatchScanTest, ANegativeOfANightIsNotLeftOutOfItsStrip) {
    constexpr std::int32_t autoDetection = 0, fullSize = 2;
    constexpr float moon = 0.1f, town = 0.6f, star = 0.004f;
    const struct {
        std::int32_t cropOption;
        float light;
        bool isEverywhere = false;
    } cases[] = {{autoDetection, moon},
                 {autoDetection, town},
                 {autoDetection, star},
                 {autoDetection, star, true},
                 {fullSize, moon}};
    // The night lies in the second of four frames, or in all four when isEverywhere is set, so
    // that no brighter neighbour helps to find the pictures.
    for (const auto& [cropOption, light, isEverywhere] : cases) {
        SCOPED_TRACE(testing::Message() << cropOption << ", " << light << ", " << isEverywhere);
        const auto night = std::make_shared<NightScene>(light);
        const std::shared_ptr<const CScene> other = isEverywhere ? night : nullptr;
        Connect(
            {.film = Film::Negative, .holder = Holder::Strip24x36x4, .scenes = {other, night, other, other}});
        preferences.SetCropOption(cropOption);
        const std::int32_t before = browser.GetImageCount();
        EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
        ASSERT_EQ(browser.GetImageCount() - before, 4);
        for (std::int32_t index = before; index < before + 4; ++index) {
            CRawImageFile& file = *browser.GetImage(index);
            // The files of this strip are about 1.5 times as high as wide; one cut down to the
            // square moon would give about 1.
            EXPECT_GT(1.0 * file.GetHeight() / file.GetWidth(), 1.2) << index - before;
            EXPECT_EQ(file.GetCurrentSetting()->GetCorrection()->GetFilmType(), kFilmColorNegative);
        }
    }
}

TEST_F(BatchScanTest, AnOpeningWithADarkSlideIsNoEmptyOne) {
    for (const bool isDarkFirst : {false, true}) {
        const auto night = std::make_shared<NightScene>(0.02f);
        Connect({.holder = Holder::Medium60x60,
                 .scenes = {isDarkFirst ? night : nullptr, isDarkFirst ? nullptr : night}});
        const std::int32_t before = browser.GetImageCount();
        EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
        // An opening taken for empty would leave the difference at 1. The dark slide is tried in
        // both openings.
        EXPECT_EQ(browser.GetImageCount() - before, 2) << isDarkFirst;
    }
}

// A balloon in a clear sky above the drawn picture's ground.
class SkyScene : public CScene {
    float GetWidth() const override { return m_ground->GetWidth(); }
    void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const override {
        // The ground is painted first; then the sky covers all above 0.65. The balloon, from 0.55
        // to 0.85 across and 0.2 to 0.5 down, lies wholly within that sky.
        m_ground->Render(first, step, pixels);
        for (ScenePoint at = first; SceneColour & pixel : pixels) {
            const bool isBalloon = std::abs(at.x - 0.7f) < 0.15f && std::abs(at.y - 0.35f) < 0.15f;
            if (at.y < 0.65f)
                pixel = isBalloon ? SceneColour{0.9f, 0.9f, 0.9f} : SceneColour{0.2f, 0.3f, 0.6f};
            at = {at.x + step.x, at.y + step.y};
        }
    }

    const std::shared_ptr<const CScene> m_ground = GetDrawnScene();
};

TEST_F(BatchScanTest, AClearSkyIsNoGapBetweenPictures) {
    for (const Film film : {Film::Negative, Film::Slide}) {
        const auto sky = std::make_shared<SkyScene>();
        Connect({.film = film, .holder = Holder::Medium60x60, .scenes = {sky, sky}});
        const std::int32_t before = browser.GetImageCount();
        EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
        ASSERT_EQ(browser.GetImageCount() - before, 2) << int(film);
        for (std::int32_t index = before; index < before + 2; ++index) {
            const CRawImageFile& file = *browser.GetImage(index);
            EXPECT_GT(1.0 * file.GetHeight() / file.GetWidth(), 0.7) << int(film);
        }
        // Both show the ground too, and not the sky alone.
        const auto getLevels = [&](std::int32_t index) {
            const CImageCorrection& correction =
                *browser.GetImage(index)->GetCurrentSetting()->GetCorrection();
            return std::pair(correction.GetShadow(1), correction.GetHighlight(1));
        };
        const auto [firstShadow, firstHighlight] = getLevels(before);
        const auto [secondShadow, secondHighlight] = getLevels(before + 1);
        EXPECT_NEAR(firstShadow, secondShadow, 600) << int(film);
        EXPECT_NEAR(firstHighlight, secondHighlight, 1500) << int(film);
    }
}

TEST_F(BatchScanTest, PicturesOfAStripThatWereHeldUprightAreWholeUnderAClearSky) {
    // Along the film.
    struct : CScene {
        float GetWidth() const override { return 1.5f; }
        void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const override {
            for (ScenePoint at = first; SceneColour & pixel : pixels) {
                // The scene lies on its side: the ground covers x < 0.4, and the sky the rest. The
                // balloon spans x from 0.7 to 1 and therefore cannot meet the ground.
                const bool isBalloon = std::abs(at.x - 0.85f) < 0.15f && std::abs(at.y - 0.5f) < 0.25f;
                // Bushes and bare ground take turns every 0.1 in y: 0.05 is a bush, 0.15 is not.
                const bool isBush = at.x < 0.4f && std::fmod(at.y, 0.2f) < 0.1f;
                pixel = isBalloon    ? SceneColour{0.9f, 0.9f, 0.9f}
                        : isBush     ? SceneColour{0.4f, 0.3f, 0.1f}
                        : at.x < 0.4 ? SceneColour{0.1f, 0.2f, 0.05f}
                                     : SceneColour{0.2f, 0.3f, 0.6f};
                at = {at.x + step.x, at.y + step.y};
            }
        }
    } upright;
    // The pointer has an empty owner, so it never deletes the local object. The object has to live
    // as long as scans render it.
    const std::shared_ptr<const CScene> scene(std::shared_ptr<void>(), &upright);
    for (const Film film : {Film::Negative, Film::Slide}) {
        Connect({.film = film, .holder = Holder::Strip24x36x4, .scenes = {scene, scene, scene, scene}});
        const std::int32_t before = browser.GetImageCount();
        EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
        EXPECT_EQ(browser.GetImageCount() - before, 4) << int(film);
    }
}

TEST_F(BatchScanTest, AMountHoldsOneSlide) {
    for (const Holder feeder : {Holder::BatchFeeder, Holder::SlideFeeder}) {
        Connect({.holder = feeder, .scenes = {std::make_shared<SkyScene>()}});
        preferences.SetFeederFromPosition(1);
        preferences.SetFeederToPosition(1);
        const std::int32_t before = browser.GetImageCount();
        EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
        EXPECT_EQ(browser.GetImageCount() - before, 1) << int(feeder);
    }
}

// Above and beside the drawn picture a wall, maybe in the colour of a negative's mask.
class WallScene : public CScene {
public:
    WallScene(SceneColour wall, float unevenness) : m_wall(wall), m_unevenness(unevenness) {}

private:
    float GetWidth() const override { return m_picture->GetWidth(); }
    void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const override {
        m_picture->Render(first, step, pixels);
        for (ScenePoint at = first; SceneColour & pixel : pixels) {
            // Bands of 0.05 are lighter and darker in turn: with 0.2, a value of 0.51 becomes
            // 0.612 or 0.408, and with 0 the wall is even.
            const float light = 1 + (std::fmod(at.x, 0.1f) < 0.05f ? m_unevenness : -m_unevenness);
            if (at.y < 0.06f || at.x < 0.06f * GetWidth())
                pixel = {light * m_wall[0], light * m_wall[1], light * m_wall[2]};
            at = {at.x + step.x, at.y + step.y};
        }
    }

    const SceneColour m_wall;
    const float m_unevenness;
    const std::shared_ptr<const CScene> m_picture = GetDrawnScene();
};

TEST_F(BatchScanTest, ASlideThatBeginsWithAnEvenWallIsWhole) {
    // The film is told here, as its type plus one; the next test leaves this unset.
    preferences.SetFilmTypeOption(1 + kFilmPositive);
    constexpr SceneColour blue{0.08f, 0.19f, 0.51f}, orange{0.51f, 0.19f, 0.08f}, brown{0.11f, 0.09f, 0.06f};
    std::vector<std::int32_t> heights;
    for (const auto& [wall, unevenness] :
         {std::pair(blue, 0.2f), {orange, 0.03f}, {orange, 0.0f}, {brown, 0.0f}}) {
        Connect({.holder = Holder::BatchFeeder, .scenes = {std::make_shared<WallScene>(wall, unevenness)}});
        preferences.SetFeederFromPosition(1);
        preferences.SetFeederToPosition(1);
        EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
        heights.push_back(browser.GetImage(browser.GetImageCount() - 1)->GetHeight());
    }
    // The first wall is clearly uneven and serves as the reference. The other three, even or
    // nearly so, must not shorten the picture.
    EXPECT_THAT(heights, testing::Each(heights[0]));
}

TEST_F(BatchScanTest, AnEvenStripAlongItsEndStaysWithAPictureOfUnknownFilm) {
    constexpr SceneColour blue{0.08f, 0.19f, 0.51f};
    const std::shared_ptr<const CScene> striped = std::make_shared<WallScene>(blue, 0.0f);
    // Scans one scene in all four places and returns the height of the first new image, so that
    // holders with several openings can be measured like the feeder's single position.
    const auto measure = [&](Film film, Holder holder, const std::shared_ptr<const CScene>& scene) {
        Connect({.film = film, .holder = holder, .scenes = {scene, scene, scene, scene}});
        preferences.SetFeederFromPosition(1);
        preferences.SetFeederToPosition(1);
        const std::int32_t first = browser.GetImageCount();
        EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
        return browser.GetImage(first)->GetHeight();
    };
    for (const Holder holder : {Holder::BatchFeeder, Holder::Medium60x60, Holder::Strip24x36x4}) {
        for (const Film film : {Film::Slide, Film::Negative}) {
            const std::int32_t whole = measure(film, holder, GetDrawnScene());
            const std::int32_t height = measure(film, holder, striped);
            // The wall is 6 percent of the picture, so cutting it off would leave about 0.94,
            // which is below the limit of 0.985.
            EXPECT_GT(height, 0.985 * whole) << int(holder) << " " << int(film);
            EXPECT_LT(height, 1.04 * whole) << int(holder) << " " << int(film);
        }
    }
}

TEST_F(BatchScanTest, AProgramThatTakesEachNewFileGetsOnlyWholePictures) {
    Connect({.holder = Holder::Strip24x36x4});
    std::vector<std::uint64_t> sizes;
    // Plays the other program. The size is read before the file is removed, and it counts only if
    // the removal succeeded, so a file that cannot be removed yet is tried again at the next call.
    const auto takeAll = [&] {
        for (const CFileSpec& file : gStreamFactory->ListFiles(File(""), {"qvx"}, true)) {
            const std::uint64_t size = gStreamFactory->GetFileVersion(file).value_or(FileVersion()).size;
            if (gStreamFactory->RemoveFile(file)) sizes.push_back(size);
        }
    };
    // Runs at the scanner's answers and thus in the midst of scans; an unfinished picture that
    // could be taken would show up as a further or a smaller size.
    device->SetAnswerFilter([&](std::uint8_t, std::span<std::uint8_t>) { takeAll(); });
    EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
    // Takes what was completed after the last answer.
    takeAll();
    EXPECT_THAT(sizes, testing::SizeIs(4));
    EXPECT_THAT(sizes, testing::Each(testing::Gt(100000u)));
}

TEST_F(BatchScanTest, AScanLeavesTheFileThatHasTakenItsNameMeanwhile) {
    Connect({});
    const CFileSpec taken = browser.GetNewImageFileSpec();
    // Puts a file of 7 bytes under the name that the browser has just offered as the next one. It
    // is written only while the name is free, so if the scan replaced it, the size below would
    // tell.
    device->SetAnswerFilter([&](std::uint8_t, std::span<std::uint8_t>) {
        if (!gStreamFactory->FileExists(taken))
            gStreamFactory->WriteFile(taken, std::vector<std::uint8_t>(7));
    });
    EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
    EXPECT_EQ(gStreamFactory->GetFileVersion(taken).value_or(FileVersion()).size, 7u);
    EXPECT_TRUE(CRawImageFile(flow->GetLastScannedFile()).IsKnownRawFile());
}

TEST_F(BatchScanTest, AFailingPositionIsListedAndTheBatchGoesOn) {
    Connect({.holder = Holder::BatchFeeder});
    preferences.SetFeederFromPosition(1);
    preferences.SetFeederToPosition(3);
    const std::int64_t room = browser.freeKB;
    // The disk is full only while position 2 is in place and has room again at the next event
    // elsewhere, so positions 1 and 3 give the two images. The disk's error still becomes the
    // result of the whole run.
    const auto fillDiskAtSecond = [&](ScanEvent, std::int32_t) {
        browser.freeKB = description.GetFeederPosition() == 2 ? 0 : room;
    };
    EXPECT_EQ(flow->ScanToRawFiles(errors, fillDiskAtSecond), ScanStatus::kDiskFull);
    EXPECT_EQ(errors, "Pos. 2: There is not enough disk space.\n");
    EXPECT_EQ(browser.GetImageCount(), 2);
    EXPECT_THAT(messages, IsEmpty());
}

TEST_F(BatchScanTest, AStuckSlideEndsTheBatchAndIsToldOnce) {
    Connect({.holder = Holder::SlideFeeder, .jammedPlace = 2});
    preferences.SetFeederFromPosition(1);
    preferences.SetFeederToPosition(4);
    // With this jam, positions 1 and 2 still give images. 3 and 4 are listed without a reason, and
    // a single message is shown.
    EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kCancelled);
    EXPECT_EQ(browser.GetImageCount(), 2);
    EXPECT_EQ(errors, "Pos. 3\nPos. 4\n");
    EXPECT_THAT(messages, testing::SizeIs(1));
}

TEST_F(BatchScanTest, AFaultOfTheScannerCostsOneSlide) {
    Connect({.holder = Holder::SlideFeeder});
    preferences.SetFeederFromPosition(1);
    preferences.SetFeederToPosition(4);
    // As the second slide is scanned, and as the feeder fetches it.
    const struct {
        ScanEvent event;
        int place;
        // Commands that still succeed after the event before the fault comes. In both cases it
        // falls on position 2: within its scan, or after image 1 was saved and the next slide is
        // on its way.
        std::size_t commands;
    } faults[] = {{ScanEvent::kScanStarts, 2, 20}, {ScanEvent::kFrameSaved, 1, 18}};
    int images = 0;
    for (const auto& fault : faults) {
        const auto fail = [&](ScanEvent event, std::int32_t) {
            if (event == fault.event && description.GetFeederPosition() == fault.place)
                device->Inject({.kind = Fault::Kind::SenseError, .after = fault.commands, .count = 1});
        };
        errors.clear();
        (void)flow->ScanToRawFiles(errors, fail);
        EXPECT_EQ(browser.GetImageCount(), images += 3);
        EXPECT_THAT(errors, testing::StartsWith("Pos. 2"));
        EXPECT_THAT(errors, testing::Not(testing::HasSubstr("Pos. 3")));
    }
}

TEST_F(BatchScanTest, AScannerThatStumblesOnceScansTheRestOfAnyRange) {
    Connect({.holder = Holder::SlideFeeder});
    preferences.SetFeederFromPosition(3);
    int images = 0;
    for (const Fault::Kind kind : {Fault::Kind::SenseError, Fault::Kind::Hang}) {
        for (const int last : {4, 6}) {
            preferences.SetFeederToPosition(static_cast<std::uint8_t>(last));
            const auto stumble = [&](ScanEvent event, std::int32_t) {
                if (event == ScanEvent::kScanStarts && description.GetFeederPosition() == 3)
                    device->Inject({.kind = kind, .after = 20});
            };
            errors.clear();
            (void)flow->ScanToRawFiles(errors, stumble);
            // From 3 to last there are last - 2 slides, and one is lost: 1 image for 4, 3 images
            // for 6.
            EXPECT_EQ(browser.GetImageCount(), images += last - 3) << errors;
            EXPECT_THAT(errors, testing::StartsWith("Pos. 3"));
            device->ClearFaults();
        }
    }
}

TEST_F(BatchScanTest, AfterTheScannerWasSwitchedOffTheRestIsListed) {
    Connect({.holder = Holder::SlideFeeder});
    preferences.SetFeederFromPosition(1);
    preferences.SetFeederToPosition(4);
    const auto switchOffAtSecond = [&](ScanEvent event, std::int32_t) {
        // The scanner stays unplugged, unlike after a single fault: position 2 gets the reason,
        // and the rest are only listed by number.
        if (event == ScanEvent::kScanStarts && description.GetFeederPosition() == 2) device->Unplug();
    };
    EXPECT_EQ(flow->ScanToRawFiles(errors, switchOffAtSecond), ScanStatus::kCancelled);
    EXPECT_EQ(browser.GetImageCount(), 1);
    EXPECT_EQ(errors, "Pos. 2: No scanner found.\nPos. 3\nPos. 4\n");
    EXPECT_THAT(messages, testing::SizeIs(1));
}

TEST_F(BatchScanTest, AfterTheUsersStopNothingIsListed) {
    Connect({.holder = Holder::SlideFeeder});
    preferences.SetFeederFromPosition(1);
    preferences.SetFeederToPosition(4);
    // Makes OnCancel callable from the test. The reference below is taken before imageData becomes
    // the owner.
    struct Progress final : CProgressPC {
        void Stop() { OnCancel(); }
    };
    auto owned = std::make_unique<Progress>();
    Progress& progress = *owned;
    imageData.SetProgress(std::move(owned));
    // As the second slide is scanned, and as it is recognized.
    int images = 0;
    // One image is saved before either stop: in the first round the stop comes as position 2
    // starts, in the second straight after position 1 was saved.
    for (const auto& [event, place] : {std::pair(ScanEvent::kScanStarts, 2), {ScanEvent::kFrameSaved, 1}}) {
        const auto stop = [&, event = event, place = place](ScanEvent now, std::int32_t) {
            if (now == event && description.GetFeederPosition() == place) progress.Stop();
        };
        EXPECT_EQ(flow->ScanToRawFiles(errors, stop), ScanStatus::kCancelled);
        EXPECT_EQ(browser.GetImageCount(), ++images);
        EXPECT_EQ(errors, "");
    }
    // Escape counts between two slides, too.
    const auto pressEscape = [&](ScanEvent event, std::int32_t) {
        // The key is only posted to the queue, so it takes effect when the run next handles its
        // messages.
        if (event == ScanEvent::kFrameSaved) progress.PostMessage(WM_KEYDOWN, VK_ESCAPE);
    };
    EXPECT_EQ(flow->ScanToRawFiles(errors, pressEscape), ScanStatus::kCancelled);
    EXPECT_EQ(browser.GetImageCount(), ++images);
    // Nor does a program that shall exit scan the whole magazine.
    const auto exit = [](ScanEvent event, std::int32_t) { SetExitPending(event == ScanEvent::kFrameSaved); };
    EXPECT_EQ(flow->ScanToRawFiles(errors, exit), ScanStatus::kCancelled);
    EXPECT_EQ(browser.GetImageCount(), ++images);
    // This state is global and would stop the scans of later tests.
    SetExitPending(false);
}

TEST_F(BatchScanTest, TellsWhereTwoEmptyPlacesHaveEndedTheRun) {
    Connect({.holder = Holder::BatchFeeder});
    preferences.SetFeederFromPosition(1);
    constexpr std::int32_t fullSize = 2;
    preferences.SetCropOption(fullSize);
    const auto emptyTheRest = [&](ScanEvent event, std::int32_t) {
        // Positions 1 and 2 hold slides, and the magazine is blank from 3 on. After 3 and 4 the
        // run ends, so 5 is the place told for a range up to 7; with 4 as the last place nothing
        // is left out, which gives 0.
        if (event == ScanEvent::kFrameSaved && description.GetFeederPosition() == 2)
            device->Load(Holder::BatchFeeder, Film::Blank);
    };
    for (const auto& [last, placeAfterSlides] : {std::pair(7, 5), {4, 0}}) {
        device->Load(Holder::BatchFeeder, Film::Slide);
        preferences.SetFeederToPosition(static_cast<std::uint8_t>(last));
        EXPECT_EQ(flow->ScanToRawFiles(errors, emptyTheRest), ScanStatus::kOK);
        EXPECT_EQ(flow->GetPlaceAfterSlides(), placeAfterSlides);
        EXPECT_EQ(errors, "");
    }
    EXPECT_EQ(browser.GetImageCount(), 4);
}

TEST_F(BatchScanTest, AFaultBetweenTwoEmptyPlacesIsNoEndOfTheSlides) {
    struct : CScene {
        float GetWidth() const override { return 1.5f; }
        void Render(ScenePoint, ScenePoint, std::span<SceneColour> pixels) const override {
            std::ranges::fill(pixels, SceneColour{20, 20, 20});
        }
    } light;
    const std::shared_ptr<const CScene> empty(std::shared_ptr<void>(), &light);
    // The counts below fit scenes indexed by the position itself: position 1 is the second entry,
    // so positions 2 and 4 are empty and 3 and 5 hold slides.
    Connect({.holder = Holder::BatchFeeder, .scenes = {nullptr, nullptr, empty, nullptr, empty, nullptr}});
    constexpr std::int32_t fullSize = 2;
    preferences.SetCropOption(fullSize);
    preferences.SetFeederFromPosition(1);
    const auto scan = [&](std::uint8_t last) {
        preferences.SetFeederToPosition(last);
        const std::int32_t before = browser.GetImageCount();
        static_cast<void>(flow->ScanToRawFiles(errors, {}));
        return browser.GetImageCount() - before;
    };
    EXPECT_EQ(scan(2), 1);
    const std::size_t before = device->GetCommandCount();
    // The first scan only brings the scanner into the state from which the next one starts. This
    // second one gives the number of commands for positions 1 and 2; the hang comes 20 commands
    // later and so falls on position 3.
    EXPECT_EQ(scan(2), 1);
    device->Inject({.kind = Fault::Kind::Hang, .after = device->GetCommandCount() - before + 20});
    EXPECT_EQ(scan(5), 2);
    // The empty places 2 and 4 have a failed one between them, so they don't count as two in a
    // row, and the run goes on to 5.
    EXPECT_EQ(flow->GetPlaceAfterSlides(), 0);
    EXPECT_THAT(errors, testing::HasSubstr("Pos. 3"));
}

TEST_F(BatchScanTest, ScansNoSlidesOfAnotherScannerThatHasTakenTheCable) {
    Connect({.holder = Holder::BatchFeeder});
    preferences.SetFeederFromPosition(2);
    preferences.SetFeederToPosition(6);
    // Positions 2 and 3 are scanned by then. From 4 on another scanner answers, and its slides
    // must be listed and not saved.
    static_cast<void>(flow->ScanToRawFiles(errors, [&](ScanEvent, FrameId) {
        if (browser.GetImageCount() == 2) device->BecomeAnother("RT70009876");
    }));
    EXPECT_EQ(browser.GetImageCount(), 2);
    EXPECT_THAT(errors, testing::AllOf(testing::HasSubstr("Pos. 4"), testing::HasSubstr("Pos. 6")));
}

}  // namespace
