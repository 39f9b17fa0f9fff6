/*
 * Carries the state of one raw processor into a second one by way of a capture record.
 * FillFromProcessor packs the state into the buffer info and ApplyToCamera unpacks it into a fresh
 * processor of the same size, so what matches afterwards came out of the record. The same record
 * then shows which conditions make ApplyToCamera refuse it.
 */
#include "engine/rawprocessing/processor_records.h"

#include <gtest/gtest.h>

#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// The processor gets pointers into the three planes, so they are declared first: they are built
// before it and destroyed after it.
struct Sensor {
    std::vector<std::uint8_t> raw, dark, gain;
    CRawProcessor processor;

    explicit Sensor(std::int32_t width)
        : raw(CRawProcessor::PlaneBlockSize(width, 40)),
          dark(raw),
          gain(raw),
          processor(width, 40, raw.data(), dark.data(), gain.data()) {
        processor.SetupSensorKind3();
    }
};

TEST(ProcessorRecordsTest, PutAnotherProcessorIntoTheStateOfTheCapture) {
    Sensor taking(60);
    ASSERT_TRUE(taking.processor.SetFrame({60, 40, 1, 2, 3, 4}));
    taking.processor.SetShotCount(4);
    taking.processor.SetShotIndex(3);
    taking.processor.SetShotSums(3, {11, 12, 13});
    taking.processor.SetShotOffsets(MultiShotKind::kFourShots,
                                    std::array<ShotOffset, 4>{{{0, 1}, {2, 3}, {1, 0}, {0, 0}}});
    taking.processor.SetDarkStatistics(1100, 7);
    taking.processor.SetGains({1.5, 1.25, 2});
    taking.processor.SetPreviewGains({3, 1, 4});
    taking.processor.GetColorCorrection()->SetMatrix(CColorMatrix::Diagonal(1, 2, 3));
    CRawCaptureInfo info;
    FillFromProcessor(info.m_BufferInfo, taking.processor);
    // A coordinate takes two bits, the first one on top: 0, 1, 2, 3 give 0x1B, and 1, 0, 0, 0 give
    // 0x40.
    EXPECT_EQ(info.m_BufferInfo.m_ShotPositions, (std::array<std::uint8_t, 8>{0x1B, 0x40}));
    EXPECT_EQ(std::pair(info.m_BufferInfo.m_fLevel[0], info.m_BufferInfo.m_nProcParamA),
              std::pair(3.0f, std::int16_t{1100}));

    Sensor later(60);
    CaptureCodes codes;
    info.m_nApertureCode = 9;
    // FillFromProcessor is handed just the buffer info, so the format version has to be set
    // separately.
    EXPECT_FALSE(ApplyToCamera(info, later.processor, codes));
    info.m_nFormatVersion = CRawCaptureInfo::kFormatVersion;
    ASSERT_TRUE(ApplyToCamera(info, later.processor, codes));
    EXPECT_EQ(codes.aperture, 9);
    const auto state = [](const CRawProcessor& p) {
        return std::tuple(p.GetFrame(), p.GetShotCount(), p.GetShotIndex(), *p.GetShotSums(3),
                          p.GetDarkMean(), p.GetDarkNoise(), p.GetGains(), p.GetPreviewGains(),
                          p.GetColorCorrection()->GetMatrix());
    };
    EXPECT_EQ(state(later.processor), state(taking.processor));

    // With this entry set the record is still accepted, but the dark mean comes back as 0 instead
    // of 1100.
    info.m_BufferInfo.m_CorrectionState[5] = 1;
    ASSERT_TRUE(ApplyToCamera(info, later.processor, codes));
    EXPECT_EQ(later.processor.GetDarkMean(), 0);
    // The record was taken at a width of 60.
    Sensor other(62);
    EXPECT_FALSE(ApplyToCamera(info, other.processor, codes));
}

}  // namespace
