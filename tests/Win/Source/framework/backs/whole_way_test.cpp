// From the search for a back to the saved picture.
#include "tests/Win/Source/framework/backs/back_fixture.h"

namespace {

using testing::IsEmpty;
using enum CaptureType;

// One row of the table below. The size is the one expected in the stored file, so for the same
// back sixteen shots double both sides: 3072 x 2048 becomes 6144 x 4096.
struct Way {
    const char* name;
    Family family;
    CaptureType type;
    int rotation;
    ImageSize size;
    bool largeSensor = false;
    // 0 takes the usual one.
    std::int32_t body = 0;
};

// GoogleTest finds this by argument-dependent lookup, and PrintToStringParamName makes the test's
// suffix of it. The names therefore have to be unique and consist of letters, digits or
// underscores.
void PrintTo(const Way& way, std::ostream* out) {
    *out << way.name;
}

// A crop that is developed alone lacks the neighbours of its border.
int GetLargestDifference(const ScenePicture& a, const ScenePicture& b) {
    constexpr int border = 16;
    int largest = 0;
    for (int y = border; y < a.pixels.height - border; ++y) {
        // i counts samples and not pixels: i / 3 is the column and i % 3 the channel, so the loop
        // starts at 3 * 16 = 48. A picture of 32 pixels or fewer in either direction has no inner
        // part and gives 0.
        for (int i = 3 * border; i < 3 * (a.pixels.width - border); ++i)
            largest = std::max(largest, std::abs(a.At(i / 3, y, i % 3) - b.At(i / 3, y, i % 3)));
    }
    return largest;
}

class WholeWay : public BackFixture, public testing::WithParamInterface<Way> {};

TEST_P(WholeWay, TheFileShowsTheScene) {
    const Way& way = GetParam();
    Attach(way.family, {.largeSensor = way.largeSensor});
    if (way.body != 0) preferences.SetCameraType(way.body);
    back->SetRotation(way.rotation);
    ASSERT_TRUE(Connect());
    ASSERT_EQ(Capture(way.type), CaptureResult::kOK);
    const CFileSpec file = File("Image 1.qvx");
    EXPECT_TRUE(browser.IsUnprocessedCapture(file));
    // Reading a series of sixteen once more would double the test's time.
    std::optional<ScenePicture> fromRawSamples;
    // This reads the file while it is still undeveloped, so it has to stay ahead of Develop.
    if (way.type != kSixteenShot) fromRawSamples = SaveCards(file, "raw.tif", way.size);

    ASSERT_EQ(Develop(file), ProcessResult::kOK);
    CRawImageFile stored(file);
    EXPECT_EQ((ImageSize{stored.GetWidth(), stored.GetHeight()}), way.size);
    const ScenePicture picture = SaveCards(file, "cards.tif", way.size);
    ExpectChart(picture);
    ExpectNoDefects(picture, *back, way.rotation);

    // Only a Bank back with more than one shot is held to 0.5; the Old family's four and sixteen
    // shots get 2.5 like a single one.
    EXPECT_LT(picture.GetFringeInStar(), way.family == Family::Bank && way.type != kSingleShot ? 0.5 : 2.5);
    if (fromRawSamples) {
        EXPECT_LE(GetLargestDifference(picture, *fromRawSamples), 1);
    }
    if (way.type == kSingleShot) ExpectChart(Save(file, "whole.jpg"));
    EXPECT_THAT(messages, IsEmpty());
    EXPECT_EQ(back->GetMalformedCommands().size(), 0u);
}

constexpr std::int32_t kBodyWithoutShutterControl = 105;
const Way kWays[] = {
    {"OldSingle", Family::Old, kSingleShot, 0, {3072, 2048}},
    {"OldFour", Family::Old, kFourShot, 0, {3072, 2048}},
    {"OldSixteen", Family::Old, kSixteenShot, 0, {6144, 4096}, false, kBodyWithoutShutterControl},
    {"BankSingle", Family::Bank, kSingleShot, 270, {4080, 4080}},
    {"BankFour", Family::Bank, kFourShot, 180, {4080, 4080}},
    {"BankSixteen", Family::Bank, kSixteenShot, 0, {8160, 8160}},
    {"LargeBankFour", Family::Bank, kFourShot, 90, {5440, 4080}, true},
    {"Edition", Family::Edition, kSingleShot, 90, {2584, 3876}},
};
INSTANTIATE_TEST_SUITE_P(Backs, WholeWay, testing::ValuesIn(kWays), testing::PrintToStringParamName());

}  // namespace
