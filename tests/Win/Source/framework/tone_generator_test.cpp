/*
 * The tone generator is driven here by hand: a test switches it on or off, moves the test clock,
 * and passes the output's messages from the window queue to its handler. Buffers that come back
 * are collected, so the sound itself can be measured. The order of the open, done and close
 * messages shows how the generator starts and stops.
 */
#include "Win/Source/framework/system/tone_generator.h"

#include <gmock/gmock.h>

#include "platform/window/window.h"
#include "tests/support/test_clock.h"

using testing::ElementsAre;

namespace {

class Tone : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(m_window.CreateEx(0, "Dialog", "", WS_POPUP, {}, nullptr)); }

    // Hands the next messages of the output to the generator, and keeps what was played.
    std::vector<UINT> Pump(int count) {
        std::vector<UINT> messages;
        // The count is tested first, so no further message is waited for once enough have come.
        for (MSG message; count-- > 0 && GetMessage(message, &m_window, MM_WOM_OPEN, MM_WOM_DONE);) {
            messages.push_back(message.message);
            if (message.message == MM_WOM_DONE) {
                // The samples are copied before the generator handles the message and gets its
                // buffer back.
                const auto samples = FromParameter<WAVEHDR>(message.lParam)->samples;
                m_played.insert(m_played.end(), samples.begin(), samples.end());
            }
            EXPECT_TRUE(m_tone.HandleMessage(message.message, message.lParam, message.wParam));
        }
        return messages;
    }

    TestClock m_clock;
    CWnd m_window;
    CToneGenerator m_tone{440, 0, 100, 5000};
    std::vector<std::uint8_t> m_played;
};

TEST_F(Tone, PlaysThePitchOfItsInput) {
    // The fraction becomes step 50 of 100, and 440 + 50 * (5000 - 440) / 100 is 2720.
    m_tone.SetInput(m_tone.InputFromFraction(0.509));
    EXPECT_EQ(m_tone.GetFrequency(), 2720);
    ASSERT_TRUE(m_tone.ToneOnOff(&m_window, true));
    EXPECT_FALSE(m_tone.ToneOnOff(&m_window, true));
    Pump(1);
    for (int buffer = 0; buffer < 3; ++buffer) {
        m_clock.Advance(372);
        Pump(1);
    }
    int waves = 0;
    // Each upward crossing of the middle is one wave. As 11025 samples make one second, the count
    // equals the frequency.
    for (std::size_t i = 1; i < 11025; ++i)
        waves += m_played.at(i - 1) < 127 && m_played.at(i) >= 127;
    EXPECT_NEAR(waves, 2720, 1);
}

TEST_F(Tone, ClosesOnceAfterBothBuffersAreBack) {
    for (int round = 0; round < 2; ++round) {
        ASSERT_TRUE(m_tone.ToneOnOff(&m_window, true));
        Pump(1);
        // The first round stops by the switch, the second by closing the window.
        EXPECT_TRUE(round == 0 ? m_tone.ToneOnOff(&m_window, false)
                               : m_tone.HandleMessage(WM_SYSCOMMAND, 0, SC_CLOSE));
        EXPECT_THAT(Pump(3), ElementsAre(MM_WOM_DONE, MM_WOM_DONE, MM_WOM_CLOSE));
        MSG message;
        EXPECT_FALSE(PeekMessage(message, &m_window, MM_WOM_OPEN, MM_WOM_DONE));
    }
    // With nothing playing, the close command is left to others.
    EXPECT_FALSE(m_tone.HandleMessage(WM_SYSCOMMAND, 0, SC_CLOSE));
}

TEST_F(Tone, ComesBackWhenSwitchedOnWhileClosing) {
    m_tone.ToneOnOff(&m_window, true);
    m_tone.ToneOnOff(&m_window, false);
    Pump(1);
    EXPECT_TRUE(m_tone.ToneOnOff(&m_window, true));
    // The old output closes before the new one opens.
    EXPECT_THAT(Pump(2), ElementsAre(MM_WOM_CLOSE, MM_WOM_OPEN));
    EXPECT_TRUE(m_tone.IsPlaying());
}

}  // namespace
