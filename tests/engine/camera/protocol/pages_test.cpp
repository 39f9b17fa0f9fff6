#include <gmock/gmock.h>

#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/pages/edition_pages.h"
#include "engine/foundation/devices/exposure_codes.h"
#include "engine/foundation/time/date_time.h"

namespace {

using testing::ElementsAre;

std::span<std::uint8_t> PageBytes(CModePage& page, std::size_t offset, std::size_t count) {
    return page.GetBuffer().subspan(CModePage::kHeaderSize + offset, count);
}

void Put(CModePage& page, std::size_t offset, std::initializer_list<std::uint8_t> bytes) {
    std::ranges::copy(bytes, PageBytes(page, offset, bytes.size()).begin());
}

std::vector<int> Take(CModePage& page, std::size_t offset, std::size_t count) {
    const auto bytes = PageBytes(page, offset, count);
    return {bytes.begin(), bytes.end()};
}

TEST(BackPages, StatusHasItsClockOrientationAndAdapter) {
    CModePageStatus page;
    page.Set(page.kDate, CDateTime(2005, 11, 30, 14, 5, 59));
    EXPECT_THAT(Take(page, 8, 7), ElementsAre(0xD5, 0x07, 11, 30, 14, 5, 59));
    EXPECT_EQ(page.Get(page.kDate).TimeValue(), 14 * 3600 + 5 * 60 + 59);

    for (const auto& [raw, degrees] :
         {std::pair{-23040, -360.0}, {-23041, 19455 / 64.0}, {-30000, 195.25}, {5760, 90.0}}) {
        page.Set(page.kOrientation, raw);
        EXPECT_EQ(page.GetOrientation(), degrees);
    }
    Put(page, 23, {9});
    EXPECT_EQ(page.GetAdapter(), 4);
    Put(page, 3, {1});
    EXPECT_EQ(page.GetAdapter(), 9);
    page.Set(page.kADCVoltage, 5000);
    EXPECT_EQ(page.Get(page.kADCVoltage), 0);
}

TEST(BackPages, NegativePiezoValuesSurviveARewrite) {
    CModePageBackEEPROM page;
    Put(page, 68, {0xC8, 0xA0, 0x20});
    Put(page, 84, {0x80, 0x81, 0x40, 0x02});
    Put(page, 125, {2, 77});
    PiezoTable table = page.GetPiezoTable();
    EXPECT_EQ(table.coefficients[0], 50);
    EXPECT_EQ(table.coefficients[1], -0.5);
    EXPECT_THAT(table.stuff, ElementsAre(-1.5, 2.25));
    EXPECT_THAT(table.flags, ElementsAre(false, true));

    table.coefficients[3] = -9;
    page.SetPiezoTable(table);
    EXPECT_THAT(Take(page, 68, 4), ElementsAre(0xC8, 0xA0, 0x20, 0xFF));
    EXPECT_THAT(Take(page, 84, 4), ElementsAre(0x80, 0x81, 0x40, 0x02));
    EXPECT_THAT(Take(page, 125, 2), ElementsAre(2, 0));
}

TEST(BackPages, EepromKnowsResetsAndBlankChips) {
    CModePageBackEEPROM page;
    std::ranges::fill(page.GetBuffer(), 0xFF);
    EXPECT_FALSE(page.IsProgrammed());
    Put(page, 102, {0});
    EXPECT_TRUE(page.IsProgrammed());
    page.SetStatistics({1, 2, 3, 4, 0x0605});
    EXPECT_THAT(Take(page, 158, 4), ElementsAre(5, 6, 0, 0));
    EXPECT_THAT(Take(page, 139, 1), ElementsAre(0xFF));
    page.SetStatistics({});
    EXPECT_THAT(Take(page, 126, 2), ElementsAre(0xFF, 0));
    EXPECT_THAT(Take(page, 139, 2), ElementsAre(0, 0xFF));

    CModePageMarloEEPROM edition;
    Put(edition, 3, {99, 200});
    Put(edition, 48, {100, 0x2C, 0x01});
    EXPECT_TRUE(edition.IsCheckSumValid());
    Put(edition, 20, {1});
    EXPECT_FALSE(edition.IsCheckSumValid());
}

TEST(BackPages, BodySettersNeedVersionTwoAndAControl) {
    CModePageCameraBody page;
    Put(page, 3, {1});
    Put(page, 19, {3});
    page.SetCameraBody(131);
    page.SetAperture(56);
    EXPECT_THAT(Take(page, 4, 5), ElementsAre(0, 0, 131, 0, 0));

    Put(page, 3, {2});
    page.SetCameraBody(131);
    page.SetAperture(56);
    page.SetShutterMicroSecs(8000);
    EXPECT_THAT(Take(page, 4, 7), ElementsAre(2, 0, 131, 56, 0, 0, 0));
    Put(page, 32, {1});
    page.SetCameraBody(128);
    page.SetShutterMicroSecs(8000);
    EXPECT_THAT(Take(page, 4, 7), ElementsAre(7, 0, 128, 56, 0, 0x40, 0x1F));
}

TEST(BackPages, ConvertAperturesAndShutterTimes) {
    for (const auto& [fNumber, index] :
         {std::pair{10, 0}, {11, 3}, {56, 50}, {110, 69}, {899, 130}, {900, 130}}) {
        EXPECT_EQ(CModePageCameraBody::FNumberToIndex(fNumber), index) << fNumber;
    }
    CModePageCameraBody page;
    for (const auto& [type, index, fNumber] :
         {std::tuple{1, 57, 56}, {3, 53, 63}, {3, 56, 71}, {2, 55, 67}}) {
        page.Set(page.kApertureType, type);
        EXPECT_EQ(page.IndexToFNumber(index), fNumber) << index;
    }
    for (const auto& [type, time, index] : {std::tuple{1, 126, 0},
                                            {1, 499, 10},
                                            {2, 360, 15},
                                            {2, 480, 20},
                                            {3, 320, 13},
                                            {3, 400, 17},
                                            {3, 30'000'000, 180}}) {
        page.Set(page.kShutterType, type);
        EXPECT_EQ(page.MicroSecsToIndex(time), index) << time;
    }
    for (const auto& [numerator, denominator, value] :
         {std::tuple{1, 0, 254}, {1, 250, 50}, {30, 1, 180}, {45, 1, 254}}) {
        EXPECT_EQ(ExposureTimeToShutterValue(numerator, denominator), value);
    }
    for (const auto& [fNumber, value] : {std::pair{10, 0}, {11, 5}, {61, 50}, {62, 55}, {987, 135}}) {
        EXPECT_EQ(FNumberToApertureValue(fNumber), value);
    }
}

TEST(BackPages, RelayMessagesStayInTheirField) {
    CModePageI2Crelay page;
    Put(page, 14, {40});
    Put(page, 47, {9});
    EXPECT_EQ(page.GetReceivedMessage().size(), 32u);
    EXPECT_EQ(page.GetReceivedMessage().back(), 9);
}

}  // namespace
