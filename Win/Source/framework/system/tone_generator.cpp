/*
 * Plays a continuous sine tone whose frequency follows an input value. ToneOnOff opens the output,
 * and the messages passed to HandleMessage drive the rest: opening queues two buffers, and each
 * one that comes back is refilled and queued again. After Stop the returning buffers stay out, and
 * the last one closes the output. m_output tracks the device and m_stopped the wish for silence,
 * so a tone switched on again during closing is reopened by the close message.
 */
#include "Win/Source/framework/system/tone_generator.h"

#include <algorithm>
#include <cmath>

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "platform/window/window.h"

namespace {

constexpr int kSamplesPerSecond = 11025;
constexpr double kFullCircle = 6.28318;

// True for success.
bool LogMMError(const char* operation, WaveResult result) {
    if (result == WaveResult::kOk) return true;
    DebugLogAlways("MultiMedie Error! LogMMError%s err%d", operation, static_cast<int>(result));
    return false;
}

}  // namespace

// The limits of the input stand between those of the frequency. Equal limits are set one apart,
// which keeps the divisor in ComputeFrequency from being zero.
CToneGenerator::CToneGenerator(int lowestFrequency, int lowestInput, int highestInput, int highestFrequency,
                               CWnd* window)
    : m_window(window ? window->m_hWnd : nullptr),
      m_lowestInput(lowestInput),
      m_highestInput(highestInput == lowestInput ? lowestInput + 1 : highestInput),
      m_lowestFrequency(lowestFrequency),
      m_highestFrequency(highestFrequency == lowestFrequency ? lowestFrequency + 1 : highestFrequency) {}

void CToneGenerator::SetInput(int value) {
    if (std::exchange(m_input, value) != value) ComputeFrequency();
}

int CToneGenerator::InputFromFraction(double fraction) const {
    // Written this way round, the test also catches a fraction that is not a number.
    if (!(fraction > 0)) return m_lowestInput;
    return static_cast<int>(m_lowestInput + std::min(fraction, 1.0) * (m_highestInput - m_lowestInput));
}

void CToneGenerator::ComputeFrequency() {
    const double fraction = 1.0 * m_input / (m_highestInput - m_lowestInput);
    const double frequency =
        std::floor(fraction * (m_highestFrequency - m_lowestFrequency) + m_lowestFrequency);
    // std::clamp requires that the lowest frequency is not above the highest.
    m_frequency = static_cast<int>(std::clamp<double>(frequency, m_lowestFrequency, m_highestFrequency));
}

// The phase goes on from buffer to buffer, so that they join without a click.
void CToneGenerator::FillSineBuffer(std::span<std::uint8_t> samples) {
    const double step = m_frequency * (kFullCircle / kSamplesPerSecond);
    for (std::uint8_t& sample : samples) {
        // Maps the sine to 0 to 254, with silence at 127.
        sample = static_cast<std::uint8_t>((std::sin(m_phase) + 1) * 127);
        m_phase += step;
        // One subtraction is enough as long as the frequency stays below the sample rate. At 440
        // the step is about 0.25, or some 25 samples for a circle.
        if (m_phase > kFullCircle) m_phase -= kFullCircle;
    }
}

bool CToneGenerator::ToneOnOff(CWnd* window, bool on) {
    m_window = window ? window->m_hWnd : nullptr;
    if (!m_window) return false;
    // The last messages of an output whose window is gone will never come.
    if (m_output != Output::None && !CWnd::FromHandle(m_outputWindow)) {
        static_cast<void>(m_waveOut.Reset());
        static_cast<void>(m_waveOut.Close());
        m_output = Output::None;
        // Lets a request to switch on pass the check below and open a new output.
        m_stopped = true;
    }
    if (!on) {
        Stop("ToneOnOff waveOutReset ( m_hWaveOut )");
        return true;
    }
    // A second request while the tone is on answers false.
    if (!std::exchange(m_stopped, false)) return false;
    // An output that is still there goes on playing, or is opened again when it has closed.
    return m_output != Output::None || OpenOutput();
}

bool CToneGenerator::OpenOutput() {
    if (!LogMMError("ToneOnOff waveOutOpen(m_hWaveOut)", m_waveOut.Open(m_window, kSamplesPerSecond))) {
        // Takes back the change made by ToneOnOff, so that another attempt is possible.
        m_stopped = true;
        ShowMessageBoxEx("Error opening waveform audio device!", -1, "LumiVista", MB_ICONWARNING,
                         CWnd::FromHandle(m_window));
        return false;
    }
    m_output = Output::Opening;
    m_outputWindow = m_window;
    m_buffersOut = 0;
    return true;
}

void CToneGenerator::Stop(const char* operation) {
    // Set before the reset, because that hands back the queued buffers and Queue must not send
    // them out again. An output still opening isn't reset: HandleMM_WOM_OPEN then queues nothing
    // and closes it.
    m_stopped = true;
    if (m_output == Output::Open) LogMMError(operation, m_waveOut.Reset());
}

void CToneGenerator::Queue(WAVEHDR& buffer, const char* operation) {
    if (m_stopped) return;
    FillSineBuffer(buffer.samples);
    // Only buffers that were accepted are counted, as no message will come for the others.
    if (LogMMError(operation, m_waveOut.Write(buffer))) ++m_buffersOut;
}

void CToneGenerator::CloseWhenDrained() {
    // Closing has to wait for the last buffer. If it fails, the output still counts as open.
    if (m_buffersOut == 0 && LogMMError("HandleMM_WOM_DONE waveOutClose(m_hWaveOut)", m_waveOut.Close()))
        m_output = Output::Closing;
}

bool CToneGenerator::HandleMessage(UINT message, LPARAM pointer, WPARAM number) {
    switch (message) {
        case WM_SYSCOMMAND:
            return HandleWM_SYSCOMMAND(number);
        case MM_WOM_OPEN:
            HandleMM_WOM_OPEN();
            return true;
        case MM_WOM_DONE:
            HandleMM_WOM_DONE(*FromParameter<WAVEHDR>(pointer));
            return true;
        case MM_WOM_CLOSE:
            HandleMM_WOM_CLOSE();
            return true;
        default:
            return false;
    }
}

void CToneGenerator::HandleMM_WOM_OPEN() {
    if (m_output != Output::Opening) return;
    m_output = Output::Open;
    Queue(m_headers[0], "HandleMM_WOM_OPEN waveOutWrite(m_pWaveHdr1)");
    Queue(m_headers[1], "HandleMM_WOM_OPEN waveOutWrite(m_pWaveHdr2)");
    CloseWhenDrained();
}

void CToneGenerator::HandleMM_WOM_DONE(WAVEHDR& buffer) {
    if (m_output != Output::Open) return;
    // While playing, the count goes from 2 to 1 and back to 2; once stopped, it falls to 0 and the
    // output closes.
    --m_buffersOut;
    Queue(buffer, "HandleMM_WOM_DONE waveOutWrite(m_hWaveOut)");
    CloseWhenDrained();
}

void CToneGenerator::HandleMM_WOM_CLOSE() {
    if (m_output != Output::Closing) return;
    m_output = Output::None;
    if (!m_stopped) OpenOutput();
}

bool CToneGenerator::HandleWM_SYSCOMMAND(WPARAM command) {
    // The first close command during a tone only silences it and counts as handled; the next one
    // finds m_stopped set and answers false.
    if (command != SC_CLOSE || m_stopped) return false;
    Stop("HandleWM_SYSCOMMAND waveOutReset(m_hWaveOut)");
    return true;
}
