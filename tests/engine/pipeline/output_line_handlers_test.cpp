/*
 * Sends single lines of 14-bit RGB samples through the output handlers and compares the bytes that
 * arrive in a memory stream. MakeOutputHandler picks the handler from the mode of the correction,
 * so the mode is set first; ProcessLine then converts the line by way of the colours object and
 * writes it. The later tests look at the chain of handlers: who owns the next one, how Flush
 * passes along it, and that an exception of the stream reaches the caller.
 */
#include "engine/pipeline/lines/output_line_handlers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/image_correction.h"
#include "tests/support/engine/plain_colors.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Line = std::vector<std::uint16_t>;

struct OutputCase {
    // Becomes part of the name of the test, so it has to be unique and made of letters, digits or
    // underscores.
    const char* name;
    OutputMode mode;
    bool bigEndian;
    Bytes bytes;
};

class OutputLineHandlerTest : public testing::TestWithParam<OutputCase> {};

TEST_P(OutputLineHandlerTest, WritesTheOutputTypeOfTheCorrection) {
    PlainColors colors;
    CStreamMemory stream;
    stream.SetBigEndian(GetParam().bigEndian);
    CImageCorrection correction;
    correction.SetMode(GetParam().mode);
    const auto handler = MakeOutputHandler(correction, 2, &colors, &stream);
    // One white pixel, then one with levels 0, 8192 and 64. For 8 bits the levels are divided by
    // 64, which gives 0, 128 and 1. For 16 bits they are multiplied by 4, so that 16383 becomes
    // 65532, the bytes 255 and 252.
    Line line{16383, 16383, 16383, 0, 8192, 64};
    EXPECT_EQ(handler->ProcessLine(line.data()), ScanStatus::kOK);
    EXPECT_EQ(stream.GetBytes(), GetParam().bytes);
}

// The gray value 5865 gives 5865 / 64 = 91 in 8 bits and 5865 x 4 = 23460 in 16, the bytes 91 and
// 164, which come in this order for both settings of the stream. Line art puts the first pixel
// into the highest bit. Mode 6 writes the samples unscaled with the low byte first: 16383 is 255,
// 63.
INSTANTIATE_TEST_SUITE_P(
    All, OutputLineHandlerTest,
    testing::Values(
        OutputCase{"RGB", kModeRGB, true, {255, 255, 255, 0, 128, 1}},
        OutputCase{"RGB16Big", kModeRGB16, true, {255, 252, 255, 252, 255, 252, 0, 0, 128, 0, 1, 0}},
        OutputCase{"RGB16Little", kModeRGB16, false, {252, 255, 252, 255, 252, 255, 0, 0, 0, 128, 0, 1}},
        // 0.7154 x 8192 + 0.0721 x 64 = 5865
        OutputCase{"Gray", kModeGray, true, {255, 91}},
        OutputCase{"Gray16Big", kModeGray16, true, {255, 252, 91, 164}},
        OutputCase{"Gray16Little", kModeGray16, false, {255, 252, 91, 164}},
        OutputCase{"LineArt", kModeLineArt, true, {0x80}},
        OutputCase{"CMYK", kModeCMYK, true, {0, 0, 0, 0, 249, 121, 248, 127}},
        OutputCase{"Raw", OutputMode{6}, true, {255, 63, 255, 63, 255, 63, 0, 0, 0, 32, 64, 0}}),
    [](const auto& info) { return info.param.name; });

TEST(OutputLineHandlersTest, LineArtIsLighterThanItsThreshold) {
    PlainColors colors;
    CStreamMemory stream;
    CLineArtLineHandler handler(9, &colors, &stream, 128);
    // Steps of one 8-bit level around the threshold.
    Line line;
    for (std::int32_t i = 0; i < 9; ++i) {
        // Adding 32, half a step, puts each gray level into the middle of its 8-bit level, so that
        // rounding in the conversion can't move it across the threshold.
        line.insert(line.end(), 3, static_cast<std::uint16_t>((124 + i) * 64 + 32));
    }
    EXPECT_EQ(handler.ProcessLine(line.data()), ScanStatus::kOK);
    // Levels 124 to 128 stay 0, the threshold itself included, and 129 to 132 become 1. The ninth
    // pixel opens a second byte, whose unused bits are 0.
    EXPECT_THAT(stream.GetBytes(), testing::ElementsAre(0b00000111, 0b10000000));
}

// Lines wider than 16-bit counters reach.
TEST(OutputLineHandlersTest, WriteWideLinesToTheirEnd) {
    // 40000 pixels are more than a signed 16-bit counter holds, and their 120000 samples more than
    // an unsigned one.
    constexpr std::int32_t width = 40000;
    PlainColors colors;
    for (const OutputMode mode : {kModeRGB, kModeRGB16, kModeGray, kModeGray16, kModeLineArt, kModeCMYK}) {
        CStreamMemory stream;
        CImageCorrection correction;
        correction.SetMode(mode);
        const auto handler = MakeOutputHandler(correction, width, &colors, &stream);
        // The last byte shall be high in every mode. White gives zeros in CMYK, so that mode gets
        // black.
        Line line(3 * width, mode == kModeCMYK ? 0 : 16383);
        EXPECT_EQ(handler->ProcessLine(line.data()), ScanStatus::kOK);
        EXPECT_GE(stream.GetBytes().back(), 252) << mode;
        // Line art is the smallest output with one bit for each pixel, 40000 / 8 = 5000 bytes.
        EXPECT_GE(stream.GetSize(), width / 8);
    }
}

// Turns black into white, so that the output shows whether a conversion took place. A line that
// went through both functions would be black again.
class InvertingColors : public PlainColors {
public:
    void RGBToRGB(ColorTarget, std::uint16_t* pixels, std::int32_t count, ColorKind) override {
        Invert(pixels, 3 * count);
    }
    void GrayToGray(std::uint16_t* pixels, std::int32_t count) override { Invert(pixels, count); }

private:
    static void Invert(std::uint16_t* samples, std::int32_t count) {
        std::transform(samples, samples + count, samples,
                       [](std::uint16_t level) { return static_cast<std::uint16_t>(16383 - level); });
    }
};

TEST(OutputLineHandlersTest, ConvertColoursUnlessTheseShallStay) {
    InvertingColors colors;
    for (const OutputMode mode : {kModeRGB, kModeRGB16, kModeGray, kModeGray16}) {
        CStreamMemory stream;
        CImageCorrection correction;
        correction.SetMode(mode);
        Line black(3);
        (void)MakeOutputHandler(correction, 1, &colors, &stream)->ProcessLine(black.data());
        // A black line can end with a high byte only if it was converted, and converted once.
        EXPECT_GE(stream.GetBytes().back(), 252) << mode;
    }
    CStreamMemory thumbnail;
    Line black(3);
    (void)CRGB16LineHandler(1, &colors, &thumbnail, false).ProcessLine(black.data());
    // With false as the last argument the colours stay: three black samples of two bytes each
    // remain zeros.
    EXPECT_EQ(thumbnail.GetBytes(), Bytes(6));
}

// Counts the living handlers in a variable of the test, which has to outlive them. Its Flush gives
// a status that a plain CLineHandler with nothing behind it has no reason to give.
class CountingHandler : public CLineHandler {
public:
    explicit CountingHandler(std::int32_t& alive) : m_alive(++alive) {}
    ~CountingHandler() override { --m_alive; }
    ScanStatus Flush() override { return ScanStatus::kDiskFull; }

private:
    std::int32_t& m_alive;
};

TEST(LineHandlerTest, OwnsTheChainBehindIt) {
    std::int32_t alive = 0;
    {
        CLineHandler first;
        first.SetNext(std::make_unique<CountingHandler>(alive));
        first.GetNext()->SetNext(std::make_unique<CountingHandler>(alive));
        EXPECT_EQ(alive, 2);
        // The first handler is a plain one, so this status can only come from the chain behind it.
        EXPECT_EQ(first.Flush(), ScanStatus::kDiskFull);
        // The answer is the chain that was replaced, not the new null. By the next check both
        // handlers are gone, the second one along with its owner.
        EXPECT_NE(first.SetNext(nullptr), nullptr);
        EXPECT_EQ(alive, 0);
        // Left in place on purpose, to be destroyed together with the first handler at the end of
        // the block.
        first.SetNext(std::make_unique<CountingHandler>(alive));
    }
    EXPECT_EQ(alive, 0);
}

class FullStream : public CStreamMemory {
public:
    void Write(const void*, std::int32_t) override { throw std::runtime_error("The disk is full."); }
};

// A failed write comes out of ProcessLine as the exception of the stream and not as a status, in
// all modes from 0 to 6 and also with another handler behind.
TEST(LineHandlerTest, TellsWriteErrors) {
    PlainColors colors;
    FullStream stream;
    Line line(3);
    for (std::int32_t mode = 0; mode <= 6; ++mode) {
        CImageCorrection correction;
        correction.SetMode(OutputMode{mode});
        const auto handler = MakeOutputHandler(correction, 1, &colors, &stream);
        handler->SetNext(std::make_unique<CLineHandler>());
        EXPECT_THROW((void)handler->ProcessLine(line.data()), std::runtime_error) << mode;
    }
}

}  // namespace
