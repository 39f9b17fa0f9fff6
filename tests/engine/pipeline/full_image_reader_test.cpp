#include "engine/pipeline/source/full_image_reader.h"

#include <gtest/gtest.h>

#include "engine/pipeline/tasks/task_queues.h"
#include "tests/support/engine/raw_image_stand_in.h"

namespace {

TEST(FullImageReaderTest, FitsTheImageIntoItsBudget) {
    // 4000 x 3000 are 12 million pixels; halving both sides leaves exactly 3 million. A size equal
    // to the budget still fits, as the factor of 1 below confirms.
    const auto size = CFullImageReader::GetReducedSize(4000, 3000, 3000000);
    EXPECT_EQ(size.factor, 2);
    EXPECT_EQ(size.width, 2000);
    EXPECT_EQ(size.height, 1500);
    EXPECT_EQ(CFullImageReader::GetReducedSize(4000, 3000, 12000000).factor, 1);
}

class RecordingQueues : public CTaskQueues {
public:
    std::vector<std::int32_t> values;
    void SetProgressValue(std::int32_t packed) override { values.push_back(packed); }
};

class TestReader : public CFullImageReader {
public:
    using CFullImageReader::CFullImageReader;
    RecordingQueues& SetQueues() {
        auto queues = std::make_unique<RecordingQueues>();
        queues->SetTotal(100);
        // The reference is taken before the pointer is moved. The queues then belong to the
        // reader, so the reference must not be used after the reader is gone.
        RecordingQueues& answer = *queues;
        m_taskQueues = std::move(queues);
        return answer;
    }
};

TEST(FullImageReaderTest, ReadsTheWholeImage) {
    std::vector<std::uint16_t> output(10 * 200 * 3);
    TestReader reader(std::make_unique<RawImageStandIn>(10, 200, 200), 2000, output.data());
    ASSERT_TRUE(reader.IsUsable());
    const RecordingQueues& queues = reader.SetQueues();
    // Starts at 1 because the call that returns true ends the loop without being counted. With 200
    // lines, 200 steps mean one line per step.
    std::int32_t steps = 1;
    while (!reader.ReadStep()) {
        ++steps;
    }
    EXPECT_EQ(steps, 200);
    EXPECT_EQ(output[0], 0);
    // Beyond 14 bits.
    EXPECT_EQ(output.back(), 100 * 199 + 29);
    // The total is in the upper 16 bits and the progress in the lower ones. In 200 steps there are
    // four reports, one per quarter.
    EXPECT_EQ(queues.values,
              (std::vector<std::int32_t>{100 << 16 | 25, 100 << 16 | 50, 100 << 16 | 75, 100 << 16 | 100}));
    EXPECT_EQ(reader.GetProgressFraction(), 1.0f);
}

TEST(FullImageReaderTest, ReducesByAWholeFactor) {
    // 11 x 21 pixels are read as 5 x 10.
    std::vector<std::uint16_t> output(5 * 10 * 3 + 1, 7);
    // 231 pixels exceed the budget of 60, while a factor of 2 leaves 5 x 10 = 50. The odd column
    // and the odd line drop out.
    TestReader reader(std::make_unique<RawImageStandIn>(11, 21, 21), 60, output.data());
    while (!reader.ReadStep()) {
    }
    EXPECT_EQ(reader.GetOutputWidth(), 5);
    EXPECT_NEAR(output[3], 100 * 0.5 + 7.5, 55);
    EXPECT_NEAR(output[149], 100 * 18.5 + 27.5, 55);
    // The extra element after the 150 samples must keep its 7, which shows that nothing is written
    // past the end.
    EXPECT_EQ(output[150], 7);
}

TEST(FullImageReaderTest, RefusesOtherFilesAndTellsShortOnes) {
    std::vector<std::uint16_t> output(300);
    auto file = std::make_unique<RawImageStandIn>(10, 10, 10);
    file->isRawFile = false;
    EXPECT_FALSE(CFullImageReader(std::move(file), 100, output.data()).IsUsable());

    CFullImageReader reader(std::make_unique<RawImageStandIn>(10, 10, 5), 100, output.data());
    for (std::int32_t i = 0; i < 5; ++i) {
        EXPECT_FALSE(reader.ReadStep());
    }
    EXPECT_THROW(reader.ReadStep(), std::runtime_error);
}

}  // namespace
