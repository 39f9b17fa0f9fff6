// Reading images and live frames.
#include <algorithm>

#include "common/scsi_device.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/hw_interface.h"

namespace {

constexpr std::size_t kEditionBlockSize = 512;
constexpr std::uint32_t kChunkTimeOut = 10000;

std::span<std::uint8_t> WholeBlocks(std::span<std::uint8_t> buffer, std::size_t blockSize) {
    return buffer.first(buffer.size() - buffer.size() % blockSize);
}

std::span<std::uint8_t> AtMost(std::span<std::uint8_t> buffer, std::size_t size) {
    return buffer.first(std::min(buffer.size(), size));
}

std::uint8_t GetChunkKind(const ImageChunk& chunk) {
    return chunk.first ? kMemoryFirstChunk : chunk.last ? kMemoryLastChunk : kMemoryMiddleChunk;
}

}  // namespace

BackResult CCameraBackProtocol::ReadImageData(std::span<std::uint8_t> buffer, const ImageChunk& chunk,
                                              std::uint32_t& length) {
    length = 0;
    buffer = AtMost(buffer, kLongestScsiTransfer);
    if (Is(BackType::kOld) && m_nTransferState != TransferState::kNone)
        return ReadOldImageData(buffer, chunk, length);
    if (Is(BackType::kBank) && m_nTransferState == TransferState::kLiveVideo)
        return ReadLiveData(buffer, chunk, length);
    if (m_nTransferState != TransferState::kImage) return BackResult::kFailed;
    if (chunk.first) m_bytesTransferred = 0;
    if (Is(BackType::kBank)) return ReadBankData(buffer, chunk, length);
    return Is(BackType::kEdition) ? ReadEditionData(buffer, chunk, length) : BackResult::kFailed;
}

BackResult CCameraBackProtocol::CloseTransfer() {
    std::uint32_t length = 0;
    return ReadImageData({}, {.last = true}, length);
}

BackResult CCameraBackProtocol::ReadOldImageData(std::span<std::uint8_t> buffer, const ImageChunk& chunk,
                                                 std::uint32_t& length) {
    const bool isFile = m_nTransferState == TransferState::kFile;
    BackResult result =
        chunk.first ? SendNumberedCommand(isFile ? kOldBeginFile : kOldBeginImage) : BackResult::kOK;
    if (result != BackResult::kOK) return result;
    if (!buffer.empty()) {
        result = SendNumberedCommand(isFile ? kOldFileData : kOldImageData, buffer, !isFile, true);
        length = static_cast<std::uint32_t>(buffer.size());
    }
    if (isFile || !chunk.last) return result;

    result = Finish(result, kChunkTimeOut);
    m_nTransferState = TransferState::kNone;
    const BackResult closed = SendNumberedCommand(kOldEndImage);
    m_hasGivenOldImage |= closed == BackResult::kOK;
    // The last status still counts this image.
    m_statusPoll.Clear();
    return result == BackResult::kOK ? closed : result;
}

BackResult CCameraBackProtocol::ReadVerifiedImageData(std::span<std::uint8_t> buffer, bool first) {
    if (!Is(BackType::kOld) || !HasFirmware(6103)) return BackResult::kNotInFirmware;
    const BackResult result = first ? SendNumberedCommand(kOldBeginImage) : BackResult::kOK;
    return result == BackResult::kOK ? SendNumberedCommand(kOldVerifiedData, buffer, true, true) : result;
}

BackResult CCameraBackProtocol::SeekImageData(std::uint32_t byteOffset) {
    if (!Is(BackType::kOld) || !HasFirmware(6103)) return BackResult::kNotInFirmware;
    std::array<std::uint8_t, 4> data;
    WriteLittleEndian(data, 0, 4, byteOffset);
    return SendNumberedCommand(kOldSeekImage, data);
}

BackResult CCameraBackProtocol::ReadLiveData(std::span<std::uint8_t> buffer, const ImageChunk& chunk,
                                             std::uint32_t& length) {
    buffer = WholeBlocks(buffer, kBankBlockSize);
    if (buffer.empty()) return BackResult::kOK;
    // The frames that were under way when the window changed still have the old layout.
    if (m_events.liveVideoReady && m_liveVideoArmed) {
        for (int frame = 0; frame < 2; ++frame) {
            std::array<std::uint8_t, kBankBlockSize> dropped;
            if (ReadMemory(0, kMemoryFirstChunk, dropped) != BackResult::kOK) return BackResult::kFailed;
            m_liveVideoArmed = m_events.liveVideoReady = false;
            if (!WaitFor(2000, [this] { return IsExposureStarted(); })) break;
        }
    }
    // The back announces each frame.
    if (chunk.first) m_events.liveVideoReady = false;
    const BackResult result = ReadCounted(GetChunkKind(chunk), buffer, true, length);
    return IsAccepted(result) ? BackResult::kRunning : BackResult::kFailed;
}

BackResult CCameraBackProtocol::ReadBankData(std::span<std::uint8_t> buffer, ImageChunk chunk,
                                             std::uint32_t& length) {
    if (m_bytesTransferred >= m_imageByteCount) return BackResult::kOK;
    if (buffer.size() > m_imageByteCount - m_bytesTransferred) {
        buffer = buffer.first(m_imageByteCount - m_bytesTransferred);
        chunk.last = true;
    }
    if (chunk.first) {
        if (SelectShotImage(chunk.idIndex) != BackResult::kOK) return BackResult::kFailed;
    } else if (!chunk.last && IsImageHeld()) {
        if (chunk.idIndex > 0 || m_imageHeld) return BackResult::kImageHeld;
    }
    // That look at the back needs no answer, but the user's Stop is meant for the whole image.
    if (m_pInterface->WasGivenUp()) return BackResult::kCancelled;
    return ReadCounted(GetChunkKind(chunk), WholeBlocks(buffer, kBankBlockSize), chunk.async, length);
}

bool CCameraBackProtocol::IsImageHeld() {
    if (!m_events.previewReady) m_selectedSlot < 0 ? (void)PollStatusPage(0) : CheckSelectedSlot();
    return m_events.previewReady;
}

BackResult CCameraBackProtocol::ReadEditionData(std::span<std::uint8_t> buffer, const ImageChunk& chunk,
                                                std::uint32_t& length) {
    if (m_bytesTransferred >= m_imageByteCount) return BackResult::kOK;
    buffer = AtMost(buffer, std::size_t{m_imageByteCount} - m_bytesTransferred + kEditionBlockSize - 1);
    return ReadCounted(kMemoryEditionImage, WholeBlocks(buffer, kEditionBlockSize), chunk.async, length);
}

BackResult CCameraBackProtocol::ReadCounted(std::uint8_t kind, std::span<std::uint8_t> buffer, bool async,
                                            std::uint32_t& length) {
    if (buffer.empty()) return BackResult::kOK;
    const BackResult result = ReadMemory(0, kind, buffer, async);
    if (result == BackResult::kBusy && !async) return result;
    // An asynchronous read that met a busy back is repeated by Finish.
    if (!IsAccepted(result) && result != BackResult::kBusy) return BackResult::kFailed;
    length = static_cast<std::uint32_t>(buffer.size());
    m_bytesTransferred += length;
    return async ? BackResult::kRunning : BackResult::kOK;
}

BackResult CCameraBackProtocol::ReadImageHeader(std::vector<std::uint8_t>& header, bool rounded,
                                                bool keepSelection) {
    const std::size_t size = Is(BackType::kEdition) ? m_Ident.editionWords[0] : m_Ident.headerSize;
    const std::size_t roundedSize = (size + kBankBlockSize - 1) / kBankBlockSize * kBankBlockSize;
    if (size == 0 || roundedSize > kLongestScsiTransfer) return BackResult::kFailed;
    std::uint8_t kind = kMemoryEditionImage;
    if (Is(BackType::kBank)) {
        if (!keepSelection && SelectShotImage(0) != BackResult::kOK) return BackResult::kFailed;
        kind = rounded ? kMemoryRoundedHeader : kMemoryHeader;
    } else if (!Is(BackType::kEdition)) {
        return BackResult::kFailed;
    }
    header.assign(kind == kMemoryRoundedHeader ? roundedSize : size, 0);
    return ReadMemory(0, kind, header) == BackResult::kOK ? BackResult::kOK : BackResult::kFailed;
}

BackResult CCameraBackProtocol::ReadWholeImage(std::span<std::uint8_t> buffer,
                                               const std::function<void()>& onPart) {
    const std::size_t size = m_Ident.pictureSize;
    if (!IsConnected() || !Is(BackType::kBank) || size == 0 || size > buffer.size())
        return BackResult::kFailed;
    for (std::size_t done = 0; done < size;) {
        const auto chunk = AtMost(buffer.subspan(done, size - done), GetMaxTransferSize());
        if (ReadMemory(0, done == 0 ? kMemoryStoredImage : kMemoryStoredImageRest, chunk) !=
            BackResult::kOK) {
            return BackResult::kFailed;
        }
        done += chunk.size();
        if (onPart) onPart();
    }
    return BackResult::kOK;
}
