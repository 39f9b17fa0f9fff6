// Damages what the backs answer. Nothing may crash or hang. FUZZ_ROUNDS sets the number of rounds.
#include <random>

#include "engine/pipeline/live_video/live_video_params.h"
#include "tests/Win/Source/framework/backs/back_fixture.h"

namespace {

class BackFuzzer : public BackFixture, public testing::WithParamInterface<Family> {
protected:
    // Only the first bytes of an answer mean anything to the driver; the rest are samples.
    void DamageAnswers(std::uint32_t seed) {
        // The generator lives inside the filter and keeps its state from one answer to the next.
        // The seed is the round's number, so a round draws the same random sequence whenever it is
        // run again.
        back->SetAnswerFilter(
            [random = std::mt19937(seed)](std::uint8_t, std::span<std::uint8_t> answer) mutable {
                // About one answer in six is damaged. The test for an empty answer comes first
                // because the index below is taken modulo the length, which must not be zero.
                if (answer.empty() || random() % 6 != 0) return;
                constexpr std::uint8_t extremes[] = {0, 1, 0x7F, 0x80, 0xFF};
                const std::size_t length = std::min<std::size_t>(answer.size(), 256);
                // The number of damaged bytes grows with the answer: one of 36 bytes gets 1 to 5
                // of them, one of 256 or more gets 1 to 33. The same position may be drawn twice.
                for (std::size_t count = 1 + random() % (1 + length / 8); count > 0; --count)
                    answer[random() % length] =
                        random() % 2 ? extremes[random() % 5] : static_cast<std::uint8_t>(random());
            });
    }

    void WatchLiveVideo() {
        if (!camera->HasLiveVideo() || !camera->ConfigureLiveVideo({.binning = 15, .rows = 1, .columns = 1}))
            return;
        const CLiveVideoParams& settings = camera->GetLiveVideoSettings();
        // The buffer is a square on the longer side, so a frame fits in it whether or not it is
        // turned.
        const int side = std::max(settings.rows, settings.columns);
        std::vector<std::uint8_t> bitmap(std::size_t{4} * side * side);
        for (int turn = 0; turn < 12; ++turn, clock.Advance(100))
            (void)camera->ReadLiveFrame(CPlanesLease(*camera), false, bitmap.data(), 4 * side, nullptr);
        camera->SwitchLiveVideoOff();
    }
};

TEST_P(BackFuzzer, DamagedAnswersDoNoHarm) {
    const char* variable = std::getenv("FUZZ_ROUNDS");
    // Text that is not a number gives 0 rounds, and then just the capture at the end is tested.
    const int rounds = variable ? std::atoi(variable) : 3;
    Attach(GetParam());
    ASSERT_TRUE(Connect());
    for (int round = 0; round < rounds; ++round) {
        SCOPED_TRACE(round);
        const std::uint64_t start = clock.GetMilliseconds();
        DamageAnswers(round);
        // Rounds take turns: 0, 3, 6 connect again under damage, 1, 4, 7 press the shutter at the
        // back, and 2, 5, 8 go straight to the poll.
        if (round % 3 == 0) Connect();
        if (round % 3 == 1) back->PressShutter();
        PollUntil(BackStatus::kImageWaiting);
        (void)Capture();
        WatchLiveVideo();
        // The hour is counted on the test's clock. The results of the calls above are ignored
        // because a damaged answer may make them fail; they have to come to an end.
        EXPECT_LT(clock.GetMilliseconds() - start, 60 * 60 * 1000u);
        std::filesystem::remove(folder.Host("Image 1.qvx"));

        back->Unplug();
        back->ClearFaults();
        TearDown();
        SetUp();
        // Attach, which otherwise sets the camera type, is not called again for the new camera, so
        // the type is put back here before Connect reads it.
        preferences.SetCameraType(GetParam() == Family::Edition ? 132
                                  : GetParam() == Family::Old   ? 108
                                                                : 100);
        ASSERT_TRUE(Connect());
    }
    EXPECT_EQ(Capture(), CaptureResult::kOK);
}

INSTANTIATE_TEST_SUITE_P(Backs, BackFuzzer, testing::Values(Family::Old, Family::Bank, Family::Edition),
                         testing::PrintToStringParamName());

}  // namespace
