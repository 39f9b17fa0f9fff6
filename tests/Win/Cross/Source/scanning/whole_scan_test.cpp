// The whole way, with no shortcut: search, identify, calibrate, preview, crop, final scan, TIFF.
#include "tests/Win/Cross/Source/scanning/scan_fixture.h"

namespace {

using enum ScannerProfile;
using testing::AllOf;
using testing::Ge;
using testing::IsEmpty;
using testing::Lt;

// kCases fills the fields by position, so a new field belongs at the end, with a default. The
// resolution is in pixels per inch, and picture becomes m_picture, the holder's picture that the
// frame is expected to show.
struct ScanCase {
    const char* name;
    ScannerProfile profile;
    Holder holder;
    Film film;
    std::int32_t frame;
    std::size_t picture;
    std::uint16_t resolution;
    std::int16_t rotation = 0;
    bool mirror = false;
    ResizeLevel resizeLevel = kResizeQuality;
    bool repairsDust = false;
};

// The names become part of the test names, so they have to be unique and may hold only letters,
// digits and underscores.
const ScanCase kCases[] = {
    {"T50_60x60_Lowest", T50, Holder::Medium60x60, Film::Slide, 1, 0, 150},
    {"T50_60x60_Middle", T50, Holder::Medium60x60, Film::Negative, 1, 0, 1000, 90},
    {"T50_60x60_Highest", T50, Holder::Medium60x60, Film::Slide, 1, 0, 3200, 180},
    {"T50_24x36_Middle", T50, Holder::Small24x36, Film::Slide, 0, 1, 3150, 270},
    {"T50_24x36_Highest", T50, Holder::Small24x36, Film::Slide, 32, 1, 8000, 0, true},
    {"T50_TrueResolution", T50, Holder::Small24x36, Film::Slide, 8, 0, 2000, 0, false, kResizeTrueResolution},
    // Where the lens zooms so wide that binning by four would get too much light. The scanner only tells so
    // when the scan starts.
    {"T50_TrueResolution_Lowest", T50, Holder::Medium60x60, Film::Slide, 1, 0, 400, 90, false,
     kResizeTrueResolution, true},
    // Nearly the sensor's own 1600 ppi.
    {"T50_60x60_NearlyNative", T50, Holder::Medium60x60, Film::Slide, 1, 0, 1588},
    {"T50_4x5", T50, Holder::Large4x5, Film::Negative, 2, 0, 500, 90, true},
    {"T50_SlideFeeder", T50, Holder::SlideFeeder, Film::Slide, 31, 0, 1250, 180, true},
    {"T50_BatchFeeder", T50, Holder::BatchFeeder, Film::Slide, 49, 0, 2500, 270, true},
    {"Birch_60x60_Lowest", BirchIII, Holder::Medium60x60, Film::Slide, 1, 0, 150, 270},
    {"Birch_60x45_Middle", BirchIII, Holder::Medium60x60, Film::Negative, 26, 1, 1000, 0, true},
    {"Birch_60x60_Take2", BirchIII, Holder::Medium60x60, Film::Slide, 1, 0, 1600},
    {"Birch_24x36_Highest", BirchIII, Holder::Small24x36, Film::Slide, 0, 1, 6300, 90},
    {"Birch_4x5", BirchIII, Holder::Large4x5, Film::Slide, 2, 0, 340, 180},
};

// Adds checks that need the whole chart: the preview's colours, the position and registration of
// the channels, and the evenness of a grey patch. The checks on the file go through Read, so they
// work for any rotation or mirroring.
class WholeScanTest : public ScanFixture, public testing::WithParamInterface<ScanCase> {
protected:
    void ExpectPreviewShowsChart() const {
        // Preview pixels per centimetre. The row is cut to a whole number before it is multiplied
        // by the width; otherwise its fraction would shift the column.
        const double scale = m_previewSpec.GetWidth() / m_scanner->GetMaxWidth();
        for (int index = 0; index < kChartPatches; ++index) {
            const FilmPoint place = ToFrame(GetChartPatch(index).centre);
            const auto pixel = static_cast<std::size_t>(place.along * scale) * m_previewSpec.GetWidth() +
                               static_cast<std::size_t>(place.across * scale);
            const SceneColour expected = m_device->GetHolder().Develop(GetChartPatch(index).colour);
            // The bytes run blue, green, red, so channel 0 is at offset 2 and channel 2 at offset
            // 0. The square root is the preview's gamma, and 1.06 is close to the 17406 / 16383 in
            // GetTransmittance. An expected 0.5 gives about 186.
            for (int channel = 0; channel < 3; ++channel)
                ASSERT_NEAR(m_view.at(4 * pixel + 2 - channel), 255 * std::sqrt(1.06 * expected[channel]), 12)
                    << "patch " << index;
        }
    }

    // How far the white patch lies from where it should, along x or y, in the scene's units: the centroid of
    // its difference to the dark card around it.
    double FindWhitePatchOffset(const ScannedPicture& picture, bool alongX, int channel) const {
        const ScenePatch patch = GetChartPatch(kFirstGreyPatch);
        // With the card's level subtracted, points beside the patch weigh next to nothing. On a
        // negative the weights change sign, but the sum and the moment do so together, and the
        // quotient stays right.
        const double card = m_device->GetHolder().Develop({0.014f, 0.014f, 0.014f})[channel];
        double sum = 0, moment = 0;
        for (float offset = -0.025f; offset <= 0.025f; offset += 0.00005f) {
            // Five parallel lines through the patch are added up, which evens out the grain.
            for (const float aside : {-0.008f, -0.004f, 0.0f, 0.004f, 0.008f}) {
                const ScenePoint point = {patch.centre.x + (alongX ? offset : aside),
                                          patch.centre.y + (alongX ? aside : offset)};
                const double weight = Read(picture, point, channel) - card;
                sum += weight;
                moment += weight * offset;
            }
        }
        // A patch shifted by 0.001 gives about 0.001. The quotient needs a patch that differs from
        // the card, which ExpectChart has established before this is called.
        return moment / sum;
    }

    void ExpectGeometryAndRegistration(const ScannedPicture& picture) const {
        const FilmPoint origin = ToFrame({0, 0}), corner = ToFrame({1, 0});
        // These two points are one scene unit apart, so their distance is the number of
        // centimetres in a unit, whichever way the picture lies in the holder.
        const double sceneUnit = std::hypot(corner.across - origin.across, corner.along - origin.along);
        const double pixel = 2.54 / GetParam().resolution;
        for (const bool alongX : {true, false}) {
            // Green is measured against the true position, within 1.5 pixels plus 0.006 cm; at
            // 1000 ppi that is about 0.0098 cm.
            const double green = FindWhitePatchOffset(picture, alongX, 1) * sceneUnit;
            EXPECT_NEAR(green, 0, 1.5 * pixel + 0.006) << (alongX ? "x" : "y");
            // Red and blue are compared with green and not with 0, so that a shift of the whole
            // picture doesn't count as a colour fringe. At 1000 ppi they may differ by about 0.001
            // cm.
            for (const int channel : {0, 2})
                EXPECT_NEAR(FindWhitePatchOffset(picture, alongX, channel) * sceneUnit, green, 0.4 * pixel);
        }
    }

    // Single sensor pixels differ by up to 1 %, which would add to the grain as stripes along the film.
    void ExpectNoStripes(const ScannedPicture& picture) const {
        const ScenePatch patch = GetChartPatch(kFirstGreyPatch + 1);
        // True when the scene's x runs along the film, as both points then have the same place
        // across it. The averaging below has to follow the film, or it would mix different sensor
        // pixels and hide the stripes.
        const bool turned = ToFrame({0, 0}).across == ToFrame({1, 0}).across;
        const double mean = Read(picture, patch, 1);
        for (float across = -0.012f; across < 0.012f; across += 0.0007f) {
            double sum = 0;
            // 200 points along the film average the grain away; what remains is the deviation of
            // that place on the sensor. It may differ from the patch's mean by 1.1 %.
            for (int i = -100; i < 100; ++i) {
                const float along = 0.00012f * static_cast<float>(i);
                sum += Read(picture,
                            ScenePoint{patch.centre.x + (turned ? along : across),
                                       patch.centre.y + (turned ? across : along)},
                            1);
            }
            ASSERT_NEAR(sum / 200 / mean, 1, 0.011) << across;
        }
    }
};

TEST_P(WholeScanTest, TheFileShowsTheScene) {
    const ScanCase& scan = GetParam();
    // The sag gives the focusing something to find on the T50; the focus error is checked at the
    // end.
    ASSERT_NO_FATAL_FAILURE(Connect({.profile = scan.profile,
                                     .film = scan.film,
                                     .holder = scan.holder,
                                     .filmSag = scan.profile == T50 ? 2500 : 0}));
    EXPECT_EQ(m_scanner->GetModel(), scan.profile == T50 ? 5 : 4);
    // The picture and the frame have to be set before the first check, since ToFrame depends on
    // both.
    m_picture = scan.picture;
    m_description.SetFrame(FrameId{scan.frame});
    m_description.SetResizeLevel(scan.resizeLevel);
    // The fixture switches this off.
    m_description.SetAutoFocus(true);
    ASSERT_PRED1(Succeeded, Preview());
    ExpectPreviewShowsChart();

    CropToChart();
    m_description.SetResolution(scan.resolution);
    // Rotation and mirroring wait until the preview has been checked, because that check looks up
    // its pixels without undoing either.
    m_description.SetRotation(scan.rotation);
    m_description.SetMirror(scan.mirror);
    // Dust repair has two switches, one in the image and one in the corrections, and both follow
    // the case.
    m_image.EnableDustRepair(scan.repairsDust);
    m_correction.SetApplyDust(scan.repairsDust);
    // A feeder puts its slide back after the scan.
    m_scanner->SetNoFeederMoves(true);
    ASSERT_PRED1(Succeeded, Save());

    const ScannedPicture picture = Load();
    const double pixelsPerCentimetre = scan.resolution / 2.54;
    // Centimetres times pixels per centimetre: at 1000 ppi a crop of 3 cm makes 1181 pixels. After
    // a turn by 90 or 270 degrees, width and height change places.
    EXPECT_NEAR(scan.rotation % 180 ? picture.height : picture.width,
                m_description.GetCropWidth() * pixelsPerCentimetre, 1);
    EXPECT_NEAR(scan.rotation % 180 ? picture.width : picture.height,
                m_description.GetCropHeight() * pixelsPerCentimetre, 1);
    // This has to pass before the finer checks make sense, so a failure here ends the test.
    ASSERT_NO_FATAL_FAILURE(ExpectChart(picture));
    ExpectGeometryAndRegistration(picture);
    if (scan.resolution >= 1000) ExpectNoStripes(picture);
    EXPECT_NEAR(m_device->GetFocusError(), 0, 150);
    // Besides the picture, the scanner has to be left idle, without having received a malformed
    // command, and the user must not have been shown a message.
    EXPECT_FALSE(m_device->IsScanning());
    EXPECT_THAT(m_device->GetMalformedCommands(), IsEmpty());
    EXPECT_THAT(Messages(), IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(Scanners, WholeScanTest, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

using ScanningTest = ScanFixture;

// SCANNED_PICTURE=/tmp/scan.tif keeps the file, to be looked at.
TEST_F(ScanningTest, AWholeFrameWithTheDefaultSettings) {
    ASSERT_NO_FATAL_FAILURE(Connect({}));
    // A fresh object replaces the fixture's corrections, which were chosen to leave the scanner's
    // data unchanged.
    CImageCorrection defaults;
    m_image.SetCorrection(&defaults);
    m_description.SetResolution(500);
    ASSERT_PRED1(Succeeded, Save());
    // The file has to exceed three bytes for each of 1249 by 1270 pixels, or 4,758,690 bytes. At
    // 500 ppi, 1270 pixels are 6.45 cm.
    EXPECT_GT(std::filesystem::file_size(m_folder.Host("images/scan.tif")), 3u * 1249 * 1270);
    if (const char* path = std::getenv("SCANNED_PICTURE"))
        std::filesystem::copy(m_folder.Host("images/scan.tif"), path,
                              std::filesystem::copy_options::overwrite_existing);
}

// The levels are found in two ways, from the search for frames and from the cropped preview, and
// have to agree. Both ways write into m_correction, so getLevels copies the values before the next
// step replaces them.
TEST_F(ScanningTest, APreScanFindsTheLevelsOfTheAutomaticCorrections) {
    ASSERT_NO_FATAL_FAILURE(Connect({.film = Film::Negative}));
    m_correction.SetFilmType(kFilmColorNegative);
    m_correction.SetRemoveCastShadow(true);
    m_correction.SetRemoveCastHighlight(true);
    using Levels = std::array<double, 6>;
    const auto getLevels = [&] {
        Levels levels;
        // Channels count from 1. Shadows go to places 0 to 2 and highlights to 3 to 5: channel 2
        // fills places 1 and 4.
        for (std::int32_t channel = 1; channel <= 3; ++channel) {
            levels[channel - 1] = m_correction.GetShadow(channel);
            levels[channel + 2] = m_correction.GetHighlight(channel);
        }
        return levels;
    };
    const auto search = [&] {
        std::vector<FoundFrame> frames;
        EXPECT_EQ(m_scanner->FindFramesOnHolder(frames, {.frameId = kFrame60x60, .limits = {}},
                                                m_image.GetProgress()),
                  ScanStatus::kOK);
        // The levels come from the first frame found. If there is none, at() throws and the test
        // fails.
        m_correction.SetLevelsFromPoints(frames.at(0).lowLevels, frames.at(0).highLevels);
        return getLevels();
    };
    const Levels first = search();
    ASSERT_PRED1(Succeeded, Preview());
    // The crop is a square of 0.96 scene units around the middle, which keeps the picture's edges
    // out of the measurement.
    const float centre = GetDrawnScene()->GetWidth() / 2;
    CropTo({centre - 0.48f, 0.02f}, {centre + 0.48f, 0.98f});
    m_image.MeasureLevels(0);
    // The first search ran before the preview, so it is allowed 350 levels of difference. The
    // repeated search is held to 40 against the first. It has to come last, as it overwrites the
    // measured levels.
    EXPECT_THAT(first, testing::Pointwise(testing::DoubleNear(350), getLevels()));
    EXPECT_THAT(search(), testing::Pointwise(testing::DoubleNear(40), first))
        << "the scanner is calibrated now";
}

TEST_F(ScanningTest, HoldersAreKnownByTheirCode) {
    ASSERT_NO_FATAL_FAILURE(Connect({}));
    const std::pair<Holder, std::int32_t> cases[] = {{Holder::Small24x36, 41},
                                                     {Holder::Medium60x60, 55},
                                                     {Holder::Large4x5, 2},
                                                     {Holder::Strip24x36x4, 10},
                                                     {Holder::None, kFrameNoCodeRead}};
    for (const auto& [holder, expected] : cases) {
        m_device->Load(holder, Film::Slide);
        // Set anew in each round, so that the result for the previous holder can't pass for this
        // one. An empty scanner is no error: the status is still kOK, and the frame is
        // kFrameNoCodeRead.
        FrameId frame = kFrame60x60;
        CProgress progress;
        EXPECT_EQ(m_scanner->DetectFrame(frame, false, &progress), ScanStatus::kOK);
        EXPECT_EQ(frame, expected);
    }
    EXPECT_THAT(m_device->GetMalformedCommands(), IsEmpty());
}

TEST_F(ScanningTest, AHolderIsKnownAfterTheScannerWasSwitchedOffAndOn) {
    ASSERT_NO_FATAL_FAILURE(Connect({}));
    // The first round plugs in a device that is already there, the second one unplugs it first.
    // There is no rescan in between: EnsureConnected alone has to bring the scanner back. The 55
    // is the code for Medium60x60 in the test above.
    for (const bool wasOff : {false, true}) {
        if (wasOff) m_device->Unplug();
        m_device->Plug();
        ASSERT_TRUE(m_scanner->EnsureConnected());
        FrameId frame = kFrame60x60;
        EXPECT_EQ(m_scanner->DetectFrame(frame, true, nullptr), ScanStatus::kOK);
        EXPECT_EQ(frame, 55);
    }
}

TEST_F(ScanningTest, AnApertureThatCouldNotBeLookedAtIsNotTakenForAnEmptyOne) {
    ASSERT_NO_FATAL_FAILURE(Connect({}));
    // The command fails with a sense error. DetectFrame then has to report kCancelled and show one
    // message, and not return kOK with kFrameNoCodeRead as it does for an empty scanner.
    m_device->Inject({.kind = Fault::Kind::SenseError, .opcode = 0x1B});
    FrameId frame = kFrame60x60;
    EXPECT_EQ(m_scanner->DetectFrame(frame, true, nullptr), ScanStatus::kCancelled);
    EXPECT_THAT(Messages(), testing::SizeIs(1));
}

TEST_F(ScanningTest, FramesAreFoundOnTheHolder) {
    ASSERT_NO_FATAL_FAILURE(
        Connect({.film = Film::Negative, .holder = Holder::Strip24x36x4, .filmSag = -1500}));
    m_description.SetFrame(kFrame24x36x4);
    m_description.SetAutoFocus(true);
    std::vector<FoundFrame> frames;
    CProgress progress;
    FrameSearch search;
    search.frameId = kFrame24x36x4;
    ASSERT_EQ(m_scanner->FindFramesOnHolder(frames, search, &progress), ScanStatus::kOK);
    ASSERT_EQ(frames.size(), 4u);
    for (const FoundFrame& frame : frames) {
        // The frames start 3.8 cm apart, at 0.3, 4.1, 7.9 and 11.7 cm.
        EXPECT_NEAR(frame.top, 0.3 + 3.8 * frame.index, 0.05);
        EXPECT_NEAR(frame.bottom - frame.top, 3.48, 0.08);
        EXPECT_NEAR(frame.right - frame.left, 2.4, 0.1);
        // The focus has to match the film's sag given to Connect. A frame without a focus counts
        // as 0 and fails, too.
        EXPECT_NEAR(frame.focus.value_or(0), -1500, 150);
    }
    EXPECT_THAT(m_device->GetMalformedCommands(), IsEmpty());
}

TEST_F(ScanningTest, AFoundFrameHoldsNothingOfTheHolder) {
    // Where the holder's two openings begin and end, in centimetres.
    constexpr std::pair<double, double> openings[] = {{0.3, 6.0}, {6.8, 11.05}};
    constexpr double width = 5.7;
    // Not much of the picture may be lost either.
    constexpr double margin = 0.06;
    ASSERT_NO_FATAL_FAILURE(Connect({}));
    for (const Film film : {Film::Slide, Film::Negative}) {
        m_device->Load(Holder::Medium60x60, film);
        std::vector<FoundFrame> frames;
        ASSERT_EQ(m_scanner->FindFramesOnHolder(frames, {.frameId = kFrameMixed60x60, .limits = {}},
                                                m_image.GetProgress()),
                  ScanStatus::kOK);
        // Checked before the loop, which uses the frame's index to pick an opening.
        ASSERT_EQ(frames.size(), std::size(openings));
        for (const FoundFrame& frame : frames) {
            const auto [top, bottom] = openings[frame.index];
            // The edges of a found frame count from the start of its own frame variant; adding
            // that start gives the place on the holder, where the openings are measured.
            const double start = GetFrameManager().GetFrameFactor(frame.frameId, frame.variant);
            // The frame may begin at the opening's edge or less than 0.06 cm inside it, but not
            // before it: for the second opening, from 6.8 to just under 6.86 cm. The bottom is
            // held to the same rule, and the width may lose that much on both sides.
            EXPECT_THAT(start + frame.top - top, AllOf(Ge(0), Lt(margin)));
            EXPECT_THAT(bottom - start - frame.bottom, AllOf(Ge(0), Lt(margin)));
            EXPECT_THAT(width - (frame.right - frame.left), AllOf(Ge(0), Lt(2 * margin)));
        }
    }
}

TEST_F(ScanningTest, TheFeederChangesSlidesAndReportsAJam) {
    // The jam is set for place 4. Moving there and scanning still work; only the move on to place
    // 5 fails.
    ASSERT_NO_FATAL_FAILURE(Connect({.holder = Holder::SlideFeeder, .jammedPlace = 4}));
    m_description.SetFrame(kFrameSlide);
    m_description.SetResolution(600);
    m_scanner->SetNoFeederMoves(true);
    for (const std::int16_t place : {3, 4}) {
        m_description.SetFeederPosition(place);
        ASSERT_EQ(m_scanner->MoveFeederToCurrentSlot(), FeederResult::kOK);
        CropToChart();
        ASSERT_PRED1(Succeeded, Save());
        ExpectChart(Load());
    }
    // No message so far, so the single one expected below belongs to the jam.
    EXPECT_THAT(Messages(), IsEmpty());
    EXPECT_EQ(m_scanner->MoveFeederToPosition(5), FeederResult::kSlideNotPlaced);
    EXPECT_EQ(Messages().size(), 1u);
}

class PrintTest : public ScanFixture, public testing::WithParamInterface<ScannerProfile> {};

// The test starts with a blank print, on which the white calibration is done, and then exchanges
// it for the scene. Before the calibration, Save has to refuse with a status of its own.
TEST_P(PrintTest, NeedsAWhiteCalibrationAndThenShowsTheScene) {
    ASSERT_NO_FATAL_FAILURE(Connect({.profile = GetParam(), .film = Film::Blank, .holder = Holder::Print}));
    m_description.SetFrame(kFrameA4Print);
    m_description.SetResolution(240);
    CropToChart();
    EXPECT_EQ(Save(), ScanStatus::kNoWhiteCalibration);
    CProgress progress;
    ASSERT_EQ(m_scanner->CalibrateWhiteOneFormat(kFrameA4Print, 4, &progress), ScanStatus::kOK);

    // The tables come back from the scanner or from the device's folder.
    m_manager->Rescan(false);
    m_device->Load(Holder::Print, Film::Slide);
    ASSERT_PRED1(Succeeded, Save());
    // A print's white lies lower than the 17406 that GetTransmittance assumes, so the readings are
    // divided by the ratio: about 0.75 for the T50 and 0.86 for the other profile.
    ExpectChart(Load(), (GetParam() == T50 ? 13000.0 : 15000.0) / 17406);
    EXPECT_THAT(m_device->GetMalformedCommands(), IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(Scanners, PrintTest, testing::Values(T50, BirchIII));

}  // namespace
