// The corrections of a bank back's 22 million pixels, beside a copy of the plane, and those of the edition
// back.
#include <benchmark/benchmark.h>

#include <random>

#include "engine/calibration/edition/pixel_correction.h"
#include "engine/calibration/edition/readout_correction.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawprocessing/records/color_calibration.h"
#include "tests/support/engine/bank_readout.h"

namespace {

// Times the correction of raw readouts. GetReadout makes one noisy bank readout on its first call
// and hands the same object to CopyPlane, the baseline, and CorrectBankImage. For the edition
// back, MakeEditionReadout makes a frame and MakeEditionData encodes it as calibration data, which
// one benchmark decodes in each pass and the other decodes once before it times the correction.
// The random generators keep their default seed, so the pixels are the same in each run.
BankReadout& GetReadout() {
    static BankReadout readout = [] {
        std::minstd_rand random;
        BankReadout made([&](std::int32_t x, std::int32_t) { return 5 * x + random() % 200; }, 5450);
        // At most 5000 gains become zero, fewer when an index is drawn twice.
        for (int i = 0; i < 5000; ++i)
            made.gains[random() % made.gains.size()] = 0;
        // The swap and the kBigEndian mark below belong together; a change to one needs the other.
        ByteSwapInt16Array(made.samples);
        made.record.imageCorrection = BackShotValues::kBigEndian;
        made.record.integrationTime = 1725;
        return made;
    }();
    return readout;
}

void CopyPlane(benchmark::State& state) {
    std::vector<std::uint16_t> image(GetReadout().gains.size());
    for (auto _ : state)
        benchmark::DoNotOptimize(std::copy_n(GetReadout().samples.begin(), image.size(), image.begin()));
}
BENCHMARK(CopyPlane)->Unit(benchmark::kMillisecond);

// The argument is the option mask of the noise filters.
void CorrectBankImage(benchmark::State& state) {
    CreateCameraPreferences();
    // Written through the global that the line above creates. 31 sets the five lowest bits, 0
    // none.
    gCameraPreferences->m_nMultiShotFlags = static_cast<std::uint8_t>(state.range());
    CY58RawCorrector corrector(false, false);
    CCalibrationSummary parameters;
    parameters.tableParameter = 15000;
    parameters.coefficients.fill(0.01);
    parameters.coefficients[10] = 4e-6;
    corrector.SetDiffusionParameters(parameters);
    std::vector<std::uint16_t> image;
    GetReadout().Attach(corrector, image);
    for (auto _ : state) {
        // The image stays attached; the reset lets the next pass feed the same readout from its
        // start.
        corrector.Reset();
        GetReadout().Feed(corrector);
    }
}
BENCHMARK(CorrectBankImage)->Arg(0)->Arg(31)->Unit(benchmark::kMillisecond);

std::vector<std::uint16_t> MakeEditionReadout() {
    std::minstd_rand random;
    std::vector<std::uint16_t> readout(kEditionReadoutWidth * kEditionReadoutHeight);
    // The remainder is the column: columns up to 3989 hold 1500 to 1563, those from 3990 on 1400
    // to 1463.
    for (std::size_t i = 0; i < readout.size(); ++i)
        readout[i] = (i % kEditionReadoutWidth < 3990 ? 1500 : 1400) + random() % 64;
    return readout;
}

std::vector<std::uint8_t> MakeEditionData(std::span<const std::uint16_t> frame) {
    CBackPixelCorrection data;
    data.GetHeader().flags = PixelCorrectionHeader::kPredicted | PixelCorrectionHeader::kVariableLength;
    data.SetBlackImage({frame, kEditionReadoutWidth});
    data.SetGainImage({frame, kEditionReadoutWidth});
    return data.Write();
}

void DecodeEditionData(benchmark::State& state) {
    const std::vector<std::uint8_t> file = MakeEditionData(MakeEditionReadout());
    for (auto _ : state)
        benchmark::DoNotOptimize(CBackPixelCorrection().Read(file));
}
BENCHMARK(DecodeEditionData)->Unit(benchmark::kMillisecond);

void CorrectEditionReadout(benchmark::State& state) {
    const std::vector<std::uint16_t> readout = MakeEditionReadout();
    CBackPixelCorrection data;
    data.Read(MakeEditionData(readout));
    std::vector<std::uint16_t> samples;
    // The assignment restores the uncorrected samples before each call, and its copy is part of
    // the time.
    for (auto _ : state)
        CorrectBackRawImage(data, samples = readout);
}
BENCHMARK(CorrectEditionReadout)->Unit(benchmark::kMillisecond);

}  // namespace
