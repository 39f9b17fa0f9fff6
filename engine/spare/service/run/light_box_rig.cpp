/*
 * Operates a camera back on the light box: it sends the lamp times, exposes, and brings the
 * samples into a frame that the caller owns. TakeExposures first writes any register codes left
 * for it, then runs an exposure and its transfer for each frame, and stops at the first failure.
 * The lamps must have been set before that through SetLight. The type of the back decides how a
 * shot is followed and which download is used. A cancel reaches the long waits through a small
 * adapter around the calibration step. Other methods wait for the sensor temperature and log the
 * firmware.
 */
#include "engine/spare/service/run/light_box_rig.h"

#include <atomic>
#include <cstring>
#include <utility>

#include "engine/camera/camera.h"
#include "engine/camera/capture/image_download.h"
#include "engine/camera/capture/shot_waits.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/threads/progress.h"
#include "engine/rawprocessing/dump_file.h"
#include "engine/rawprocessing/rgb_image.h"
#include "engine/rawprocessing/sample_codes.h"
#include "engine/spare/service/calibration_log.h"

namespace {

constexpr int kCoolEnough = 28;

// Lets the camera's waits ask a step for a cancel.
class CCancelAsker : public CProgress {
public:
    explicit CCancelAsker(const CalibrationStep& step) : m_step(step) {}
    // The two sides have opposite senses: Poll is true to go on, CheckCancel is true to stop.
    bool CheckCancel() override { return !m_step.Poll(); }

private:
    // Only a reference, so the step must outlive the asker. TakeExposures keeps the asker on its
    // stack for that reason.
    const CalibrationStep& m_step;
};

// As the back sent it.
void WriteDump(std::span<const std::uint16_t> samples) {
    // Shared by all rigs of the process, so the names count on from dump1.raw within a run, and
    // start there again in the next.
    static std::atomic<int> dumps = 0;
    // The swap back to the byte order of the back works in place, so it needs a copy; otherwise
    // the caller's frame would be left swapped.
    std::vector<std::uint16_t> copy(samples.begin(), samples.end());
    ByteSwapInt16Array(copy);
    WriteDumpFile(StringPrintf("dump%d.raw", ++dumps),
                  {reinterpret_cast<const char*>(copy.data()), samples.size_bytes()});
}

}  // namespace

// The protocol is dereferenced here, so the camera must already have one, and both must outlive
// the rig.
CLightBoxRig::CLightBoxRig(CCamera& camera, CCalibrationLog& log)
    : m_camera(camera), m_back(*camera.GetProtocol()), m_log(log) {}

bool CLightBoxRig::Is(BackType type) const {
    return m_back.GetBackType() == type;
}

// True when the lamp times were sent, by the one command or, if the firmware doesn't know it, byte
// by byte. Only the start delay and the four lamps go out; the sixth value stays here.
bool CLightBoxRig::SetLight(const LightSetting& light) {
    if (!m_back.GetInterface()) return false;
    const BackResult result = m_back.WriteBodyTimings(std::span(light).first<5>(), false);
    const bool isSet =
        result == BackResult::kOK || (result == BackResult::kNotInFirmware && SendLightByBytes(light));
    // Looks at the answer to the first command alone, so the flag is also set when the byte route
    // has worked. It stays set over later successes until ForgetLightFailure.
    m_bLightFailed = m_bLightFailed || result != BackResult::kOK;
    m_back.Wait(26);
    return isSet;
}

bool CLightBoxRig::SendLightByBytes(const LightSetting& light) {
    DrainAuxPort();
    // Ten bytes carry five values of 16 bits: i / 2 picks the value and i % 2 its byte, so i = 7
    // sends byte 1 of light[3]. One failed byte ends the transmission, with the earlier ones
    // already sent.
    for (int i = 0; i < 10; ++i) {
        m_back.Wait(2);
        if (m_back.WriteAuxByte(ByteOf(ClampToSample(light[i / 2]), i % 2)) != BackResult::kOK) return false;
    }
    DrainAuxPort();
    m_back.Wait(226);
    return true;
}

// Reads until the port has nothing more to give. The limit of 100 bytes keeps a port that never
// runs dry from holding the caller forever.
void CLightBoxRig::DrainAuxPort() {
    std::uint8_t dropped = 0;
    for (int count = 0; count < 100 && m_back.ReadAuxByte(dropped) == BackResult::kOK;)
        ++count;
}

bool CLightBoxRig::TakeExposures(const Exposure& exposure, const SensorPlane& frame,
                                 const CalibrationStep& step) {
    if (!m_back.GetInterface()) return false;
    // The codes are dropped only after a successful write, so after a failure the next call tries
    // them again.
    if (m_pendingCodes) {
        m_log.LogLine(StringPrintf("ADC (%d %d)", m_pendingCodes->gain, m_pendingCodes->offset));
        if (!WriteAdcGainOffset(m_back, *m_pendingCodes)) return false;
        m_pendingCodes.reset();
    }
    const ExposureTimeScope time(m_back, std::max(exposure.integrationTime, 0));
    CCancelAsker asker(step);
    (void)m_back.ShotDone(exposure.count == 4    ? kSequenceFour
                          : exposure.count == 16 ? kSequenceSixteen
                                                 : kSequenceSingle);
    // The count is a divisor and must not be 0. With a span of 100 and four frames each gets 25,
    // and the third starts at 50.
    const int share = step.GetSpan() / exposure.count;
    bool isGood = true;
    for (int i = 0; i < exposure.count && isGood; ++i) {
        CalibrationStep rest = step.Part(i * share, share);
        // A tenth of the share goes to the exposure, the rest to the transfer. Each transfer
        // writes into the same frame, so after a sequence only its last image is left there.
        isGood = Expose(exposure.kind, i, asker, rest.Take(share / 10)) && rest.Report() &&
                 Transfer(exposure, frame, asker, rest);
    }
    (void)m_back.ShotDone(kSequenceEnd);
    BackStatusReport status;
    // An alarm spoils the whole result even when the transfers went well. A status that can't be
    // read doesn't count as an alarm.
    const bool hasAlarm = m_back.GetStatus(CCameraBackProtocol::kStatusInterval, status) == BackResult::kOK &&
                          status.Has(kBackAlarm);
    if (hasAlarm && Is(BackType::kOld)) m_back.SetRebooted(false);
    return isGood && !hasAlarm && !step.IsCancelled();
}

bool CLightBoxRig::Expose(BackShot kind, int index, CProgress& asker, const CalibrationStep& step) {
    // A failed wait for the previous shot is returned in place of the start result, so the
    // functions that follow the shot need to handle only one kind of error.
    const auto start = [&] {
        const BackResult ready = WaitUntilShotDone(m_camera, &asker, false);
        return ready == BackResult::kOK ? m_back.WriteShotSettings(kind, {.index = index}) : ready;
    };
    if (Is(BackType::kEdition)) {
        // The second call mustn't restart again, so a shot is repeated at most once. The start is
        // called anew for it, because the first shot was lost with the restart.
        const BackResult result = FollowEditionShot(start(), asker, step, true);
        return (result == BackResult::kRunning ? FollowEditionShot(start(), asker, step, false) : result) ==
               BackResult::kOK;
    }
    const BackResult result = FollowShot(
        m_camera, start(), &asker, [&](double done) { step.Report(static_cast<int>(100 * done), 100); });
    if (result == BackResult::kShotError0) m_log.LogLine("Check sum error (ccd 2 link)");
    if (result == BackResult::kShotError1) m_log.LogLine("Check sum error (back 2 bank)");
    return result == BackResult::kOK;
}

// That back can hang at the end of an exposure. kRunning says that it was restarted, and the shot is to be
// repeated.
BackResult CLightBoxRig::FollowEditionShot(BackResult started, CProgress& asker, const CalibrationStep& step,
                                           bool mayRestart) {
    if (!IsAccepted(started)) return started;
    // Reports kRunning while the shot goes on, which keeps the wait polling. Both the end of the
    // shot and an error during it hand back the result itself.
    const auto poll = [&] {
        std::int32_t percent = 0;
        const bool isDone = m_back.PollShotProgress(started, percent);
        step.Report(percent, 100);
        return isDone || !IsAccepted(started) ? started : BackResult::kRunning;
    };
    const BackResult result = WaitForBack(m_camera, &asker, m_back.GetRemainingShotTime() + 20000, poll);
    // Only a time-out leads to a restart; a cancel or an error goes straight to the caller.
    if (result != BackResult::kTimeOut || !mayRestart) return result;
    (void)m_back.RestartBack(0);
    m_back.Wait(5000);
    return poll() == BackResult::kOK ? BackResult::kRunning : BackResult::kFailed;
}

bool CLightBoxRig::Transfer(const Exposure& exposure, const SensorPlane& frame, CProgress& asker,
                            const CalibrationStep& step) {
    std::span<std::uint16_t> target = frame.All();
    // Two transfers hold as many samples as one holds bytes.
    if (exposure.firstChunksOnly)
        target = target.first(std::min<std::size_t>(target.size(), m_back.GetMaxTransferSize()));
    std::size_t received = 0;
    // Each frame is timed anew. If no data arrives, the start stays empty and GetTransferTime
    // gives 0.
    m_transferStart.reset();
    const auto onData = [&](std::size_t samples) {
        received = samples;
        m_transferEnd = m_camera.GetMilliseconds();
        if (!m_transferStart) m_transferStart = m_transferEnd;
        step.Report(static_cast<std::int64_t>(samples), std::ssize(target));
    };
    const auto sink = [&](std::span<std::uint8_t> bytes, std::size_t offset) {
        // The back may send more than the target holds, as when only the first chunks are wanted.
        // What lies beyond the end is dropped.
        if (offset >= target.size_bytes()) return;
        // Offsets come in bytes and the target counts samples. For a target of 1000 bytes, a block
        // of 512 at offset 800 is cut to 200 bytes, which are 100 samples from index 400 on.
        const std::span<std::uint16_t> part =
            target.subspan(offset / 2, std::min(bytes.size(), target.size_bytes() - offset) / 2);
        // The received bytes needn't be aligned for 16-bit access, so they are copied before they
        // are treated as samples. Only the new part is swapped afterwards, since a second swap
        // would undo the first.
        std::memcpy(part.data(), bytes.data(), part.size_bytes());
        ByteSwapInt16Array(part);
        onData(offset / 2 + part.size());
    };
    const ImageDownload download{.byteCount = target.size_bytes(), .sink = sink, .progress = &asker};
    // With another line length the samples would land in the wrong columns, so nothing is
    // downloaded.
    if (Is(BackType::kEdition) && m_back.GetEditionImageInfo().pixelsPerLine != frame.width) return false;
    const BackResult result = Is(BackType::kBank)      ? DownloadBankImage(m_back, download)
                              : Is(BackType::kEdition) ? DownloadEditionImage(m_back, download)
                                                       : ReceiveImage(m_back, target, &asker, onData);
    // Comes before the result is judged, so that a broken transfer can be looked at as well.
    if (exposure.dump) WriteDump(target.first(received));
    // A bank back keeps to itself what doesn't fill a block.
    const bool isWhole = 2 * (target.size() - received) < CCameraBackProtocol::kBankBlockSize;
    // The division leaves out a last row that has only partly arrived: 10000 samples at a width of
    // 4000 give two rows to check.
    return result == BackResult::kOK && isWhole &&
           HasTestPattern(frame, static_cast<int>(received / frame.width));
}

bool CLightBoxRig::HasTestPattern(const SensorPlane& frame, int rows) {
    constexpr int pattern = 0xAA55;
    // Only bank backs from firmware 135 on are held to the marker in the first column; the others
    // pass unchecked. A row that has slipped shows up as a wrong first sample.
    if (!Is(BackType::kBank) || m_back.GetControllerFirmware() < 135) return true;
    for (int y = 0; y < rows; ++y) {
        if (frame.At(0, y) == pattern) continue;
        m_log.LogLine(StringPrintf("Image (%d, %d) 0x%04x != 0x%04x", 0, y, frame.At(0, y), pattern));
        return false;
    }
    return true;
}

// Gives -2 for a back that can't be asked in this way, and -1 for an edition back or when no
// number came back.
int CLightBoxRig::ReadLightBoxValue() {
    if (Is(BackType::kEdition)) return -1;
    if (!Is(BackType::kBank) && !(Is(BackType::kOld) && m_back.GetControllerFirmware() >= 7091)) return -2;
    std::string reply;
    if (m_back.SendBodyText({"b\n"}, reply) != BackResult::kOK) return -1;
    const std::size_t digit = reply.find_first_of("0123456789");
    // Takes at most five characters from the first digit on, so the conversion finds a number and
    // can't overflow. The result is narrowed to 16 bits: 40000 would come out as -25536.
    return digit == reply.npos ? -1 : static_cast<std::int16_t>(std::stoi(reply.substr(digit, 5)));
}

int CLightBoxRig::GetTemperature() {
    // The last known value is the default, for when the back doesn't supply a new one.
    std::int16_t temperature = m_back.GetLastTemperature();
    (void)m_back.GetTemperature(temperature);
    return temperature;
}

bool CLightBoxRig::WaitForTemperature(int target, const CalibrationStep& step) {
    const std::uint32_t start = m_camera.GetMilliseconds();
    std::optional<int> last;
    // The limit of 1000 seconds runs from the last change, not from the start, so a slow but
    // steady cooling may take longer. The unsigned difference stays right when the millisecond
    // counter wraps.
    for (std::uint32_t changed = start; m_camera.GetMilliseconds() - changed <= 1'000'000; m_back.Wait(250)) {
        const int temperature = GetTemperature();
        if (!step.Title(StringPrintf("Temperature = %d", temperature))) return false;
        // Stores the new value and compares it with the one before. On the first pass there is
        // none, so the first reading is logged too.
        if (std::exchange(last, temperature) != temperature) {
            changed = m_camera.GetMilliseconds();
            m_log.LogInt((changed - start) / 1000);
            m_log.LogInt(temperature, true);
        }
        if (temperature <= target) return true;
    }
    m_log.LogValue("Timeout", true);
    return false;
}

bool CLightBoxRig::CoolDown(const CalibrationStep& step) {
    // A back that is cool already skips the quarter of an hour as well.
    if (GetTemperature() <= kCoolEnough) return true;
    // Ends on a cancel as well as when the condition no longer holds, so the cancel has to be
    // checked after the waits.
    const auto waitWhile = [&](const auto& condition) {
        while (condition() && step.Title("Cool down"))
            m_back.Wait(250);
    };
    m_log.LogLine(StringPrintf(" Cool down from %d (%u)", GetTemperature(), m_camera.GetMilliseconds()));
    waitWhile([&] { return m_back.IsConnected() && GetTemperature() > kCoolEnough; });
    // The start time is captured when this lambda is made, after the first wait, so the 900
    // seconds begin only then. A lost connection ends either wait without making the result false.
    waitWhile([&, start = m_camera.GetMilliseconds()] {
        return m_back.IsConnected() && m_camera.GetMilliseconds() - start < 900'000;
    });
    if (step.IsCancelled()) return false;
    m_log.LogLine(StringPrintf(" Cool down to %d (%u)", GetTemperature(), m_camera.GetMilliseconds()));
    return true;
}

bool CLightBoxRig::LogFirmware() {
    if (m_back.HasNoImageDirectory()) return false;
    const auto [first, last] = Is(BackType::kOld) ? std::pair(kIdentOldFirmware, kIdentOldFpga)
                               : Is(BackType::kBank)
                                   ? std::pair(kIdentFirmware, kIdentLastFpga)
                                   : std::pair(kIdentEditionFirmware, kIdentLastEditionComponent);
    // Both ends are included, so the identifiers of each type of back must be consecutive.
    for (int kind = first; kind <= last; ++kind) {
        const std::uint32_t value = m_back.GetIdentValue(false, kind);
        m_log.LogLine(StringPrintf(" Firmware[%d] = %u (0x%x)", kind, value, value));
    }
    return true;
}
