#include "engine/camera/firmware/firmware_transfer.h"

#include <algorithm>
#include <numeric>

#include "common/clock.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/hw_interface.h"

namespace {

using Image = std::span<const std::uint8_t>;

// An FPGA's bit stream begins with its synchronisation mark. Empty when the file has none.
Image FindBitStream(Image file) {
    return {std::ranges::search_n(file, 4, 0xFF).begin(), file.end()};
}

std::optional<std::int32_t> GetVersionKind(std::uint8_t id) {
    if (id == kModuleBank) return kIdentFirstFpga;
    if (id == kModuleLink) return kIdentFirstFpga + 1;
    if (id == kModuleCCD) return kIdentLastFpga;
    return std::nullopt;
}

// Early firmware reports a failure for the sensor logic even when it has taken it. What a busy back refused
// or the link lost is a failure all the same.
bool IsFalseAlarm(const CCameraBackProtocol& protocol, std::uint8_t id, BackResult result) {
    if (id != kModuleCCD || protocol.GetBackType() != BackType::kBank || !protocol.GetInterface() ||
        protocol.GetIdentValue(false, kIdentFirmware) >= 136)
        return false;
    const bool wasRefused =
        result == BackResult::kNotInFirmware && protocol.GetLastTransportStatus() == ScsiStatus::Busy;
    return result != BackResult::kFailed && !wasRefused;
}

bool WriteModule(CCameraBackProtocol& protocol, Image block, std::uint8_t code) {
    const std::uint8_t id = code & ~kModuleStore;
    std::array<std::uint8_t, 8> header;
    WriteLittleEndian(header, 0, 4, static_cast<std::uint32_t>(block.size()));
    WriteLittleEndian(header, 4, 4, std::accumulate(block.begin(), block.end(), 0u));
    for (int attempt = 0; attempt < 3; ++attempt) {
        if (protocol.WriteMemory(0, id - 1, header) != BackResult::kOK) continue;
        const BackResult result = protocol.WriteMemory(0, code, block);
        if (result == BackResult::kOK || IsFalseAlarm(protocol, id, result)) return true;
    }
    return false;
}

// One of the two images of an old back.
struct Stage {
    CameraText text;
    bool isFpga;
    // In milliseconds.
    std::uint32_t blockPause;
    std::uint32_t settlingTime;
    // Of the stage's progress.
    double sendingShare;
};
constexpr Stage kFirmwareStage{CameraText::kUpdatingFirmware, false, 500, 9000, 0.1};
constexpr Stage kFpgaStage{CameraText::kUpdatingFpga, true, 0, 8000, 0.5};

class OldBackDownload {
public:
    OldBackDownload(CCameraBackProtocol& protocol, CProgress* progress)
        : m_protocol(protocol), m_progress(progress) {}

    BackResult Run(const Stage& stage, Image image, double progressFrom, double progressTo) {
        if (image.empty()) return BackResult::kOK;
        SetProgressText(m_progress, stage.text);
        SetProgressPart(m_progress, progressFrom, progressTo);
        BackResult result = Send(stage, image);
        if (result == BackResult::kOK && m_protocol.GetBackType() == BackType::kOld) result = Restart(stage);
        if (result != BackResult::kOK) return result;
        return Pause(stage.settlingTime, 0.5, 1.0) ? BackResult::kOK : BackResult::kCancelled;
    }

private:
    static constexpr std::uint32_t kTimeOut = CHWInterface::kDefaultTimeout;

    // False when the user cancelled.
    bool Pause(std::uint32_t duration, double from, double to) {
        for (const std::uint32_t start = GetTickCount();; Sleep(10)) {
            const std::uint32_t elapsed = GetTickCount() - start;
            SetProgressFraction(m_progress,
                                elapsed < duration ? from + (to - from) * elapsed / duration : to);
            if (IsCancelled(m_progress)) return false;
            if (elapsed >= duration) return true;
        }
    }

    BackResult Send(const Stage& stage, Image image) {
        FirmwareDownload state;
        BackResult more = m_protocol.DownloadFirmwareImage(state, image, stage.isFpga, true, true);
        while ((state.lastResult = m_protocol.Finish(state.lastResult, kTimeOut)) == BackResult::kOK &&
               more == BackResult::kRunning) {
            const double done = stage.sendingShare * std::min(double(state.bytesSent) / image.size(), 1.0);
            if (!Pause(stage.blockPause, done, done)) return BackResult::kCancelled;
            more = m_protocol.DownloadFirmwareImage(state, {}, stage.isFpga, false, true);
        }
        const bool wasEmpty = state.lastResult == BackResult::kOK && state.bytesSent == 0;
        return wasEmpty ? BackResult::kOutOfRange : state.lastResult;
    }

    // How the commands end says nothing, since the back goes away in the middle of them.
    BackResult Restart(const Stage& stage) {
        const std::uint32_t start = GetTickCount();
        const auto waitForBack = [&](std::uint32_t atLeast) {
            for (std::uint32_t elapsed = 0; (m_protocol.IsBusy() || elapsed < atLeast) && elapsed < kTimeOut;
                 elapsed = GetTickCount() - start) {
                SetProgressFraction(m_progress, std::min(stage.sendingShare + 0.01 * (elapsed / 501), 0.5));
                IsCancelled(m_progress);
                Sleep(10);
            }
            (void)m_protocol.Finish(BackResult::kRunning, 0);
        };
        if (const BackResult result = m_protocol.RestartOldBack(true, false); !IsAccepted(result))
            return result;
        waitForBack(600);
        (void)m_protocol.RestartOldBack(false, false);
        waitForBack(0);
        return BackResult::kOK;
    }

    CCameraBackProtocol& m_protocol;
    CProgress* m_progress;
};

}  // namespace

bool WriteDataBlock(CCameraBackProtocol& protocol, Image image, std::uint8_t code) {
    const std::uint8_t id = code & ~kModuleStore;
    const bool isBitStream = id >= kModuleBank - 1 && id <= kModuleLink;
    const Image block = isBitStream ? FindBitStream(image) : image;
    if (block.empty() || block.size() > kLongestScsiTransfer || !WriteModule(protocol, block, code))
        return false;

    // When the version isn't stored, the module is merely sent again next time.
    const std::optional<std::int32_t> versionKind = GetVersionKind(id);
    if (versionKind && (code & kModuleStore) && protocol.GetBackType() == BackType::kBank)
        (void)protocol.SetIdentValue(*versionKind, static_cast<std::uint16_t>(ReadLittleEndian(image, 0, 2)));
    return true;
}

BackResult DownloadFirmware(CCameraBackProtocol& protocol, Image firmware, Image fpga, CProgress* progress) {
    OldBackDownload download(protocol, progress);
    const double border = fpga.empty() ? 1.0 : firmware.empty() ? 0.0 : 0.75;
    BackResult result = download.Run(kFirmwareStage, firmware, 0.0, border);
    if (result == BackResult::kOK) result = download.Run(kFpgaStage, fpga, border, 1.0);
    return result == BackResult::kOK && protocol.HasNoImageDirectory() ? BackResult::kNotSupported : result;
}
