#include "platform/window/wave_out.h"

#include <QAudioDevice>
#include <QAudioSink>
#include <QGuiApplication>
#include <QMediaDevices>
#include <QTimer>
#include <deque>

#include "common/clock.h"

class CWaveOut::Player {
public:
    Player(HWND window, int samplesPerSecond) : m_window(window), m_samplesPerSecond(samplesPerSecond) {
        if (HasDevice()) OpenDevice();
        QObject::connect(&m_timer, &QTimer::timeout, [this] { Feed(); });
        m_timer.start(kFeedMilliseconds);
    }

    void ReturnFirstBuffer() {
        PostMessage(m_window, MM_WOM_DONE, 0, ToParameter(m_queue.front()));
        m_queue.pop_front();
        m_played = 0;
    }

    const HWND m_window;
    std::deque<WAVEHDR*> m_queue;

private:
    static constexpr int kFeedMilliseconds = 20;

    void OpenDevice() {
        QAudioFormat format;
        format.setSampleRate(m_samplesPerSecond);
        format.setChannelCount(1);
        format.setSampleFormat(QAudioFormat::UInt8);
        m_sink = std::make_unique<QAudioSink>(format);
        // A fifth of a second: short enough for the pitch to follow, long enough for a busy main thread.
        m_sink->setBufferSize(m_samplesPerSecond / 5);
        m_device = m_sink->start();
    }

    // A device that was unplugged leaves the player silent.
    bool IsAudible() const { return m_device && m_sink->state() != QAudio::StoppedState; }

    void Feed() {
        const std::uint64_t now = GetTickCount64();
        const auto elapsed = static_cast<qint64>(now - std::exchange(m_lastFeed, now));
        qint64 room = IsAudible() ? m_sink->bytesFree() : elapsed * m_samplesPerSecond / 1000;
        while (room > 0 && !m_queue.empty()) {
            const std::span<std::uint8_t> rest = m_queue.front()->samples.subspan(m_played);
            qint64 count = std::min<qint64>(room, std::ssize(rest));
            if (IsAudible()) count = m_device->write(reinterpret_cast<const char*>(rest.data()), count);
            if (count <= 0 && !rest.empty()) return;
            room -= count;
            m_played += static_cast<std::size_t>(count);
            if (count == std::ssize(rest)) ReturnFirstBuffer();
        }
    }

    const int m_samplesPerSecond;
    std::unique_ptr<QAudioSink> m_sink;
    QIODevice* m_device = nullptr;  // the sink's
    QTimer m_timer;
    std::uint64_t m_lastFeed = GetTickCount64();
    std::size_t m_played = 0;  // of the first buffer
};

CWaveOut::CWaveOut() = default;
CWaveOut::~CWaveOut() = default;

bool CWaveOut::HasDevice() {
    return QGuiApplication::platformName() != "offscreen" && !QMediaDevices::defaultAudioOutput().isNull();
}

WaveResult CWaveOut::Open(HWND window, int samplesPerSecond) {
    if (m_player) return WaveResult::kInUse;
    m_player = std::make_unique<Player>(window, samplesPerSecond);
    PostMessage(window, MM_WOM_OPEN);
    return WaveResult::kOk;
}

WaveResult CWaveOut::Write(WAVEHDR& buffer) {
    if (!m_player) return WaveResult::kNotOpen;
    m_player->m_queue.push_back(&buffer);
    return WaveResult::kOk;
}

WaveResult CWaveOut::Reset() {
    if (!m_player) return WaveResult::kNotOpen;
    while (!m_player->m_queue.empty())
        m_player->ReturnFirstBuffer();
    return WaveResult::kOk;
}

WaveResult CWaveOut::Close() {
    if (!m_player) return WaveResult::kNotOpen;
    if (!m_player->m_queue.empty()) return WaveResult::kStillPlaying;
    PostMessage(m_player->m_window, MM_WOM_CLOSE);
    m_player.reset();
    return WaveResult::kOk;
}
