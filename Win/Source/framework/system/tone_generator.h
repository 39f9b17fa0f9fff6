// A sine tone whose pitch follows a value: the focus aid of the live video. The application owns the one
// generator and hands it the messages of the wave output before any window sees them. Main thread.
#pragma once

#include <array>
#include <cstdint>

#include "platform/window/wave_out.h"

class CToneGenerator {
public:
    explicit CToneGenerator(int lowestFrequency = 20, int lowestInput = 0, int highestInput = 100,
                            int highestFrequency = 5000, CWnd* window = nullptr);

    // The window gets the messages of the output. False without one, and for a tone that is on already.
    bool ToneOnOff(CWnd* window, bool on);
    bool IsPlaying() const { return !m_stopped; }

    void SetInput(int value);
    int InputFromFraction(double fraction) const;
    int GetFrequency() const { return m_frequency; }

    // True when the message was for the generator.
    bool HandleMessage(UINT message, LPARAM pointer, WPARAM number);

private:
    static constexpr std::size_t kBufferSamples = 4096;
    // An output stays until its last message has come, also after the tone was switched off.
    enum class Output { None, Opening, Open, Closing };

    void ComputeFrequency();
    void FillSineBuffer(std::span<std::uint8_t> samples);
    bool OpenOutput();
    void Stop(const char* operation);
    void Queue(WAVEHDR& buffer, const char* operation);
    void CloseWhenDrained();
    void HandleMM_WOM_OPEN();
    void HandleMM_WOM_DONE(WAVEHDR& buffer);
    void HandleMM_WOM_CLOSE();
    bool HandleWM_SYSCOMMAND(WPARAM command);

    HWND m_window;
    HWND m_outputWindow = nullptr;
    const int m_lowestInput;
    const int m_highestInput;
    const int m_lowestFrequency;
    const int m_highestFrequency;
    int m_input = 0;
    int m_frequency = 440;
    double m_phase = 0;
    bool m_stopped = true;
    Output m_output = Output::None;
    int m_buffersOut = 0;
    std::array<std::array<std::uint8_t, kBufferSamples>, 2> m_samples{};
    std::array<WAVEHDR, 2> m_headers{WAVEHDR{m_samples[0]}, WAVEHDR{m_samples[1]}};
    CWaveOut m_waveOut;
};
