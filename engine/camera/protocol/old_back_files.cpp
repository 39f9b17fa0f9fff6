// The files in an old back's flash memory, and its firmware.
#include <algorithm>
#include <utility>

#include "common/scsi_device.h"
#include "engine/camera/protocol/back_file_header.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"

namespace {

constexpr std::uint32_t kFileChunkTimeOut = 2000;
constexpr std::size_t kStampSize = 64;
constexpr std::uint32_t kBlocksPerSegment = 4;

// What is to be sent of an image; null when it is none.
std::optional<std::span<const std::uint8_t>> GetFirmwareCode(std::span<const std::uint8_t> image, bool fpga) {
    if (HasTextAt(image, 0, "Stamp,") && image.size() >= kStampSize) return image.subspan(kStampSize);
    if (fpga && HasTextAt(image, 0, "QuibFpga")) return image;
    return std::nullopt;
}

// False while the block waits for more data.
bool FillBlock(FirmwareDownload& state, bool pad) {
    const std::size_t count = std::min(state.block.size() - state.fill, state.leftOver.size());
    const auto end = std::copy_n(state.leftOver.begin(), count, state.block.begin() + state.fill);
    state.leftOver = state.leftOver.subspan(count);
    state.fill += count;
    if (state.fill < state.block.size() && !pad) return false;
    std::fill(end, state.block.end(), 0);
    state.fill = 0;
    return true;
}

}  // namespace

BackResult CCameraBackProtocol::SendFileCommand(std::int32_t command, std::uint32_t length, BackFile file) {
    if (!Is(BackType::kOld)) return BackResult::kUnavailable;
    const auto first = static_cast<std::uint8_t>(ByteOf(length, 3) << 4 | static_cast<std::uint8_t>(file));
    const BackResult result =
        SendOldBytes(command, {first, ByteOf(length, 2), ByteOf(length, 1), ByteOf(length, 0)});
    // The status from before says that the back is idle.
    m_statusPoll.Clear();
    return result;
}

BackResult CCameraBackProtocol::SelectBackFile(std::uint32_t length, BackFile file) {
    const BackResult result = SendFileCommand(kOldSelectFile, length, file);
    if (result == BackResult::kOK) m_nTransferState = TransferState::kFile;
    return result;
}

BackResult CCameraBackProtocol::FlashArea(std::uint32_t length, BackFile file) {
    const BackResult result = SendFileCommand(kOldFlashFile, length, file);
    if (result == BackResult::kOK)
        m_Info.files[static_cast<std::size_t>(file)] = ParseBackFileHeader(m_writtenHeader);
    return result;
}

BackResult CCameraBackProtocol::ReadBackFile(BackFile file, std::span<std::uint8_t> buffer,
                                             std::uint32_t offset) {
    constexpr std::uint32_t bytesPerMillisecond = 17;
    constexpr std::uint32_t pause = 200;
    const auto end = static_cast<std::uint32_t>(offset + buffer.size());
    BackResult result = SelectBackFile(end, file);
    if (result != BackResult::kOK) return result;
    const bool isCopied = WaitFor(end / bytesPerMillisecond + 2000, [&] {
        Wait(pause);
        BackStatusReport status;
        result = GetStatus(kStatusInterval, status);
        return result != BackResult::kOK || !status.Has(kBackWorking);
    });
    if (!isCopied) return BackResult::kTimeOut;
    if (result != BackResult::kOK) return result;
    Wait(pause);
    if (buffer.empty()) return result;

    // The back cannot seek: what lies before the offset is read and dropped.
    for (std::size_t dropped = 0; dropped < offset && result == BackResult::kOK; dropped += buffer.size()) {
        result = ReadFileChunks(buffer.first(std::min(buffer.size(), offset - dropped)), dropped == 0);
    }
    return result == BackResult::kOK ? ReadFileChunks(buffer, offset == 0) : result;
}

BackResult CCameraBackProtocol::ReadFileChunks(std::span<std::uint8_t> buffer, bool first) {
    for (; !buffer.empty(); first = false) {
        std::uint32_t length = 0;
        const auto chunk = buffer.first(std::min<std::size_t>(buffer.size(), GetMaxTransferSize()));
        const BackResult result = Finish(ReadImageData(chunk, {.first = first}, length), kFileChunkTimeOut);
        if (result != BackResult::kOK) return result;
        if (length == 0) return BackResult::kFailed;
        buffer = buffer.subspan(length);
    }
    return BackResult::kOK;
}

BackResult CCameraBackProtocol::RestartOldBack(bool start, bool keepIdentification) {
    if (!Is(BackType::kOld)) return BackResult::kUnavailable;
    BackResult result = BackResult::kRunning;
    if (start) {
        const BackResult sent =
            SendNumberedCommand(keepIdentification ? kOldRestartKeeping : kOldRestart, {}, true);
        if (!IsAccepted(sent)) result = sent;
        m_statusPoll.Note();
    }
    if (result == BackResult::kRunning && !IsBusy() && m_statusPoll.IsDue(501)) {
        m_statusPoll.Clear();
        result = SendNumberedCommand(kOldStatus, m_oldStatus, true);
    }
    m_Info.valid = false;
    if (!keepIdentification) m_Ident.valid = false;
    return result;
}

BackResult CCameraBackProtocol::DownloadFirmwareImage(FirmwareDownload& state,
                                                      std::span<const std::uint8_t> data, bool fpga,
                                                      bool firstCall, bool pad) {
    const std::uint32_t blockSize = fpga ? 0x6000 : 0x8000;
    // A back in boot mode takes whole segments only, and has room for no more than these.
    const bool isBooting = Is(BackType::kOldBoot);
    const std::size_t bootSize = blockSize * kBlocksPerSegment * (fpga ? 1 : 3);
    if (firstCall) {
        auto code = GetFirmwareCode(data, fpga);
        if (code && isBooting && code->size() > bootSize) code.reset();
        state = {.block = std::vector<std::uint8_t>(blockSize),
                 .lastResult = code ? BackResult::kOK : BackResult::kOutOfRange};
        if (!code) return BackResult::kOK;
        data = *code;
    }
    if (state.leftOver.empty()) state.leftOver = data;
    const std::size_t limit =
        pad && !isBooting ? state.bytesSent + state.fill + state.leftOver.size() : bootSize;
    const auto isDone = [&] { return state.bytesSent >= limit && !state.segmentPending; };

    if (state.lastResult == BackResult::kRunning && !IsBusy()) state.lastResult = m_asyncResult;
    while (state.lastResult == BackResult::kOK && !isDone()) {
        const std::uint32_t segmentSize = blockSize * kBlocksPerSegment;
        if (std::exchange(state.segmentPending, false)) {
            std::uint8_t segment = fpga ? 3 : static_cast<std::uint8_t>(state.bytesSent / segmentSize - 1);
            state.lastResult = Finish(WriteFirmwareBlock({&segment, 1}, false), kFileChunkTimeOut);
            continue;
        }
        if (!FillBlock(state, pad)) break;
        state.lastResult = WriteFirmwareBlock(state.block, state.bytesSent == 0);
        if (!IsAccepted(state.lastResult)) break;
        state.bytesSent += blockSize;
        state.segmentPending = isBooting && state.bytesSent % segmentSize == 0;
    }
    return state.lastResult == BackResult::kRunning && !isDone() ? BackResult::kRunning : BackResult::kOK;
}

BackResult CCameraBackProtocol::WriteFirmwareBlock(std::span<std::uint8_t> data, bool start) {
    if (data.size() > kLongestScsiTransfer) return BackResult::kOutOfRange;
    m_nTransferState = TransferState::kFile;
    const bool isBooting = Is(BackType::kOldBoot);
    if (start && !isBooting) {
        if (const BackResult result = SendNumberedCommand(kOldBeginWrite); result != BackResult::kOK)
            return result;
        m_writtenHeader = {};
        std::copy_n(data.begin(), std::min(data.size(), m_writtenHeader.size()), m_writtenHeader.begin());
    }
    return SendNumberedCommand(isBooting ? kOldBootWriteData : kOldWriteData, data, data.size() > 4, true);
}
