// Plays buffers of unsigned 8-bit mono samples one after the other, and reports to a window by posted
// messages. Without a sound device, and in tests, it is silent and returns the buffers as the clock goes.
// Main thread.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "platform/window/messages/message.h"

constexpr UINT MM_WOM_OPEN = 955;
constexpr UINT MM_WOM_CLOSE = 956;
// lParam points to the WAVEHDR that was played.
constexpr UINT MM_WOM_DONE = 957;

// Not owned: header and samples must last until MM_WOM_DONE has brought them back.
struct WAVEHDR {
    std::span<std::uint8_t> samples;
};

enum class [[nodiscard]] WaveResult{kOk = 0, kInUse = 4, kNotOpen = 5, kStillPlaying = 33};

class CWaveOut {
public:
    CWaveOut();
    ~CWaveOut();

    static bool HasDevice();

    WaveResult Open(HWND window, int samplesPerSecond);
    WaveResult Write(WAVEHDR& buffer);
    // Stops at once and returns all buffers.
    WaveResult Reset();
    // Refused while buffers are queued.
    WaveResult Close();

private:
    class Player;
    std::unique_ptr<Player> m_player;
};
