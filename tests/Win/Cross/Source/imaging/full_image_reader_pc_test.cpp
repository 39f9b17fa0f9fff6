#include "Win/Cross/Source/imaging/full_image_reader_pc.h"

#include <gtest/gtest.h>

#include "tests/support/engine/application_stand_in.h"
#include "tests/support/engine/raw_image_stand_in.h"

namespace {

TEST(FullImageReaderPCTest, ReadsOnItsThread) {
    ResetApplicationStandIn();
    std::vector<std::uint16_t> output(10 * 200 * 3);
    CFullImageReaderPC reader(std::make_unique<RawImageStandIn>(10, 200, 200), 2000, output.data());
    reader.Start();
    reader.Wait();
    EXPECT_FALSE(reader.Poll());
    EXPECT_FALSE(reader.HasFailed());
    EXPECT_EQ(output.back(), 100 * 199 + 29);
    EXPECT_EQ(reader.GetProgressFraction(), 1.0f);
}

TEST(FullImageReaderPCTest, StopsWhenAskedAndWhenDeleted) {
    ResetApplicationStandIn();
    constexpr std::int32_t lines = 200000;
    std::vector<std::uint16_t> output(std::size_t(lines) * 3);
    CFullImageReaderPC reader(std::make_unique<RawImageStandIn>(1, lines, lines), lines, output.data());
    reader.Start();
    reader.Stop();
    EXPECT_FALSE(reader.Poll());
    CFullImageReaderPC deleted(std::make_unique<RawImageStandIn>(1, lines, lines), lines, output.data());
    // The reader is declared after the output, so it is destroyed before the buffer that it fills.
    deleted.Start();
}

// A file that ends too early must not leave the watcher waiting.
TEST(FullImageReaderPCTest, TellsTheUserOfAFailure) {
    ResetApplicationStandIn();
    std::vector<std::uint16_t> output(300);
    CFullImageReaderPC reader(std::make_unique<RawImageStandIn>(10, 10, 5), 100, output.data());
    reader.Start();
    reader.Wait();
    EXPECT_TRUE(reader.HasFailed());
    EXPECT_EQ(GetApplicationStandIn().messages.size(), 1u);
}

}  // namespace
