/*
 * Fetches images from old, bank and edition backs. ReceiveImage fills the caller's samples from an
 * old back through COldTransfer and reports how many are ready. DownloadBankImage and
 * DownloadEditionImage share StreamImage, which hands bytes with their offset to the caller's
 * sink. Both ways start a read first and let the caller work on the former data while it runs,
 * then finish the read before starting another.
 */
#include "engine/camera/capture/image_download.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "engine/camera/device/camera_texts.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/rawprocessing/sample_codes.h"

namespace {

constexpr std::uint32_t kChunkTimeOut = 10000;
constexpr std::uint32_t kEditionChunkTimeOut = 3000;
constexpr std::size_t kEditionBlockSize = 512;
// No back has more memory.
constexpr std::size_t kLargestImage = 256 << 20;

enum TraceStep : std::uint8_t { kTraceChunkDone = 1 };

// RoundUp(1000, 512) is 1024, and a multiple of the block stays as it is. The block must not be 0.
std::size_t RoundUp(std::size_t size, std::size_t block) {
    return (size + block - 1) / block * block;
}

// The transfer from an old back. Newer firmware ends each block with its length, which tells a lost byte.
class COldTransfer {
public:
    // Firmware 6102 still sends no lengths; 6103 does.
    COldTransfer(CCameraBackProtocol& back, std::span<std::uint16_t> target)
        : m_back(back), m_target(target), m_canVerify(back.GetControllerFirmware() > 6102) {}

    std::size_t GetSamplesDone() const { return m_done; }

    BackResult Request() {
        const std::span<std::uint16_t> rest = m_target.subspan(m_done);
        // The transfer size counts bytes and the block counts samples of two bytes, hence the
        // half.
        m_block = rest.first(std::min<std::size_t>(rest.size(), m_back.GetMaxTransferSize() / 2));
        if (m_block.empty()) return BackResult::kFailed;
        // The length lands on the next block's first sample; after the last block there is no room for it.
        m_isVerified = m_canVerify && m_block.size() < rest.size() && m_block.size() > 2;
        // A length that reads as 0 could not be told from bytes that never came.
        if (m_isVerified && GetCheckWord() == 0) m_block = m_block.first(m_block.size() - 1);
        const bool first = std::exchange(m_isFirst, false);
        std::uint32_t length = 0;
        return m_isVerified ? m_back.ReadVerifiedImageData(AsBytes(m_block), first)
                            : m_back.ReadImageData(AsBytes(m_block), {.first = first, .async = true}, length);
    }

    // Ends the read that Request started. A spoilt block also returns kOK while repeats remain:
    // m_done stays put, the back seeks to that byte, and the next Request reads the same block
    // again.
    BackResult Complete(BackResult started) {
        if (const BackResult result = m_back.FinishRead(started, kChunkTimeOut); result != BackResult::kOK)
            return result;
        // Must come before the comparison, which needs the length in the machine's byte order.
        ByteSwapInt16Array(m_block);
        if (m_isVerified && m_block.back() != GetCheckWord()) {
            constexpr int maxRepeats = 5;
            // Five repeats of a block are allowed; the sixth mismatch in a row fails.
            return ++m_repeats > maxRepeats ? BackResult::kFailed
                                            : m_back.SeekImageData(static_cast<std::uint32_t>(2 * m_done));
        }
        m_repeats = 0;
        // The last sample of a verified block was the length, so a block of 1000 brings 999, and
        // the next one overwrites the length.
        m_done += m_block.size() - (m_isVerified ? 1 : 0);
        return BackResult::kOK;
    }

private:
    // Only 16 bits are kept. A block of 32768 samples has 65536 bytes and reads as 0, so Request
    // shortens it to 32767, which gives 65534.
    std::uint16_t GetCheckWord() const { return static_cast<std::uint16_t>(m_block.size_bytes()); }

    CCameraBackProtocol& m_back;
    std::span<std::uint16_t> m_target;
    bool m_canVerify;
    std::span<std::uint16_t> m_block;
    std::size_t m_done = 0;
    bool m_isFirst = true;
    bool m_isVerified = false;
    int m_repeats = 0;
};

// Reads through two buffers in turn.
BackResult StreamImage(CCameraBackProtocol& back, const ImageDownload& download, std::uint32_t timeOut) {
    const std::size_t chunkSize = back.GetMaxTransferSize();
    // One half receives while the sink works on the other. The sink may change its bytes, but they
    // are overwritten two turns later.
    const auto memory = std::make_unique_for_overwrite<std::uint8_t[]>(2 * chunkSize);
    std::span<std::uint8_t> received;
    std::size_t done = 0;
    for (std::size_t turn = 0; done < download.byteCount; ++turn) {
        if (IsCancelled(download.progress)) return BackResult::kCancelled;
        const std::size_t rest = download.byteCount - done;
        const std::span buffer(memory.get() + turn % 2 * chunkSize, std::min(chunkSize, rest));
        const ImageChunk chunk{
            .first = turn == 0, .last = rest <= chunkSize, .async = true, .idIndex = download.idIndex};
        std::uint32_t length = 0;
        const BackResult started = back.ReadImageData(buffer, chunk, length);
        if (!IsAccepted(started)) return started;
        // done already includes these bytes, so their offset is done less their length.
        if (!received.empty()) download.sink(received, done - received.size());
        if (const BackResult result = back.FinishRead(started, timeOut); result != BackResult::kOK)
            return result;
        // An empty chunk would never bring done to its goal, and the loop would not end.
        if (length == 0) return BackResult::kFailed;
        back.TraceDownloadStep(kTraceChunkDone, static_cast<std::uint8_t>(download.idIndex));
        received = buffer.first(length);
        done += length;
        if (turn == 0 && download.onStarted) download.onStarted();
    }
    // Each chunk is handed on during the turn after its own, so the last one is left over.
    if (!received.empty()) download.sink(received, done - received.size());
    return BackResult::kOK;
}

// Takes the picture in one piece and gives the sink all of it at offset 0, whatever byteCount
// asked for. A cancel is polled but not obeyed.
BackResult ReadHeldImage(CCameraBackProtocol& back, const ImageDownload& download) {
    const std::size_t size = back.GetIdentification().pictureSize;
    // Tested before the memory is allocated, because the size comes from the back.
    if (size > kLargestImage) return BackResult::kFailed;
    std::vector<std::uint8_t> image(size);
    // What is typed meanwhile may be the name of the next picture.
    const BackResult result =
        back.ReadWholeImage(image, [&] { static_cast<void>(IsCancelled(download.progress)); });
    if (result == BackResult::kOK) download.sink(image, 0);
    return result;
}

// A read of a last chunk frees the image's slot.
void ReleaseBankImage(CCameraBackProtocol& back) {
    std::array<std::uint8_t, CCameraBackProtocol::kBankBlockSize> dropped;
    std::uint32_t length = 0;
    (void)back.ReadImageData(dropped, {.last = true}, length);
}

}  // namespace

BackResult ReceiveImage(CCameraBackProtocol& back, std::span<std::uint16_t> target, CProgress* progress,
                        const std::function<void(std::size_t)>& onData, bool keepsImage) {
    COldTransfer transfer(back, target);
    BackResult result = BackResult::kOK;
    while (result == BackResult::kOK && transfer.GetSamplesDone() < target.size()) {
        const BackResult started = transfer.Request();
        // Reports the samples finished before this block, never those still arriving.
        if (IsAccepted(started)) onData(transfer.GetSamplesDone());
        result = transfer.Complete(started);
        // Asked only after the block is complete, so no read is left running on a cancel.
        if (result == BackResult::kOK && IsCancelled(progress)) result = BackResult::kCancelled;
    }
    // The end of its transfer makes the back forget the image.
    if (keepsImage && result != BackResult::kOK && result != BackResult::kCancelled) return result;
    // A cancel closes the transfer too, even when the caller wants the image kept after errors.
    const BackResult closed = back.CloseTransfer();
    if (result != BackResult::kOK) return result;
    onData(target.size());
    return closed;
}

BackResult DownloadBankImage(CCameraBackProtocol& back, const ImageDownload& download) {
    constexpr std::size_t block = CCameraBackProtocol::kBankBlockSize;
    ImageDownload blocks = download;
    // Whole blocks only, and no more than the back has. If a block were 1000 bytes, 2500 wanted
    // and 2900 held would give the smaller of 3000 and 2000.
    blocks.byteCount = std::min(RoundUp(download.byteCount, block), back.GetImageByteCount() / block * block);
    // While the next shot of a series is exposed, the back may have no time for this one.
    BackResult result = StreamImage(back, blocks, kChunkTimeOut + back.GetShotDuration(true));
    const bool isHeld = result == BackResult::kImageHeld;
    if (isHeld) result = ReadHeldImage(back, download);
    // A held image that could not be read stays in the back for another try.
    if (isHeld ? result == BackResult::kOK && !download.keepsHeldImage : result == BackResult::kCancelled)
        ReleaseBankImage(back);
    return result;
}

BackResult DownloadEditionImage(CCameraBackProtocol& back, const ImageDownload& download) {
    const EditionImageInfo image = back.GetEditionImageInfo();
    const std::size_t sampleBytes = std::size_t{image.pixelsPerLine} * image.lines * 2;
    const std::size_t previewBytes =
        RoundUp(std::size_t{image.previewWidth} * image.previewHeight * 3, 16384);
    // The first test keeps headerBytes below from wrapping around, as it is unsigned. The second
    // is needed because the preview is read in a single transfer.
    if (image.byteCount < sampleBytes || previewBytes > back.GetMaxTransferSize()) return BackResult::kFailed;

    std::vector<std::uint8_t> preview(previewBytes);
    const BackResult started =
        preview.empty() ? BackResult::kOK : back.ReadMemory(0, kMemoryEditionImage, preview, true);
    // A busy answer is treated as a running read, so FinishRead waits instead of failing.
    const BackResult result =
        back.FinishRead(started == BackResult::kBusy ? BackResult::kRunning : started, kEditionChunkTimeOut);
    if (result != BackResult::kOK) return result;

    const std::size_t headerBytes = image.byteCount - sampleBytes;
    ImageDownload blocks = download;
    blocks.byteCount = RoundUp(image.byteCount, kEditionBlockSize);
    // Cuts off the header and the padding. With 1000 header bytes of 10000, rounded to 10240, and
    // chunks of 4096, the sink gets 3096 bytes at 0, 4096 at 3096 and 1808 at 7192, together the
    // 9000 of the samples. A chunk wholly inside the header is dropped.
    blocks.sink = [&](std::span<std::uint8_t> bytes, std::size_t offset) {
        const std::size_t first = std::max(offset, headerBytes);
        const std::size_t end = std::min<std::size_t>(offset + bytes.size(), image.byteCount);
        if (first < end) download.sink(bytes.subspan(first - offset, end - first), first - headerBytes);
    };
    return StreamImage(back, blocks, kEditionChunkTimeOut);
}
