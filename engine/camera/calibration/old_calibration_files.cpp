/*
 * Compares the version and date that the connected back reports for its gain map and defect list
 * with the headers of the local copies, and copies what differs. CopyFile pulls the bytes through
 * a FileReader, which selects the file in the back and repeats that after a failure, and it writes
 * the header and then 16-bit samples. The header has to come first, since it tells whether the
 * samples are packed. Failures come back as a BackResult, and exceptions end as kFailed.
 */
#include "engine/camera/calibration/old_calibration_files.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/camera/camera.h"
#include "engine/camera/capture/shot_waits.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/protocol/back_file_header.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/streams/stream.h"
#include "engine/rawprocessing/sample_codes.h"

namespace {

// Must stay a multiple of 8, so that a packed chunk ends on a whole sample and a whole 16-bit
// word: 16384 samples of 14 bits are 28672 bytes.
constexpr std::size_t kChunkSamples = 16384;
// The back takes most of the time to copy the file out of its flash memory.
constexpr double kSelectionShare = 0.7;

CalibrationFile GetKind(BackFile file) {
    return file == BackFile::kGainMap ? CalibrationFile::kOldGainMap : CalibrationFile::kOldDefectList;
}

const BackFileRecord& GetRecord(const CCamera& camera, BackFile file) {
    return camera.GetProtocol()->GetInfo().files[static_cast<std::size_t>(file)];
}

// Any difference in version or date calls for a copy, also when the back's file is the older one.
bool NeedsCopy(CCamera& camera, BackFile file) {
    const BackFileRecord& wanted = GetRecord(camera, file);
    // A record outside these limits isn't copied, and the local file stays as it is.
    if (wanted.version < 3 || wanted.version > 99 || wanted.dataSize > kMaxBackFileSize) return false;
    const auto stream =
        camera.OpenCalibrationFile(CCamera::kConnectedBack, GetKind(file), CalibrationFileUse::kFetch);
    if (!stream) return true;
    const BackFileRecord local = ReadBackFileHeader(*stream);
    return local.version != wanted.version || local.year != wanted.year || local.date != wanted.date;
}

BackResult SelectFile(CCamera& camera, BackFile file, std::uint32_t size, CProgress* progress) {
    CCameraBackProtocol& back = *camera.GetProtocol();
    if (const BackResult result = back.SelectBackFile(size, file); result != BackResult::kOK) return result;
    constexpr std::uint32_t pollInterval = 500;
    constexpr std::uint32_t bytesPerMillisecond = 17;
    std::uint32_t lastPoll = camera.GetMilliseconds();
    double fraction = 0;
    // The time allowed grows with the file: 1700000 bytes give 100000 ms on top of kBackTimeOut.
    return WaitForBack(camera, progress, size / bytesPerMillisecond + kBackTimeOut, [&] {
        // Keeps the status queries at least 500 ms apart. The unsigned difference stays right when
        // the millisecond counter wraps.
        if (camera.GetMilliseconds() - lastPoll < pollInterval) return BackResult::kRunning;
        lastPoll = camera.GetMilliseconds();
        // The back tells no progress, so each poll adds a fixed step. After about 100 polls, some
        // 50 seconds, the bar stands still at its share.
        SetProgressFraction(progress, std::min(fraction += 0.007, kSelectionShare));
        BackStatusReport status;
        const BackResult result = back.GetStatus(CCameraBackProtocol::kStatusInterval, status);
        return result == BackResult::kOK && status.Has(kBackWorking) ? BackResult::kRunning : result;
    });
}

// Both forms are big-endian.
std::span<std::uint8_t> Unpack(std::span<std::uint16_t> buffer, std::size_t packedBytes) {
    // Works in place, so the buffer must have room for the unpacked samples: 14 bytes become 8
    // samples, or 16 bytes.
    const std::span<std::uint16_t> samples = buffer.first(packedBytes * 8 / 14);
    // The count is rounded up, so that an odd last byte is swapped with its word: 7 bytes are 4
    // words.
    ByteSwapInt16Array(buffer.first((packedBytes + 1) / 2));
    ExpandTable14Bit(samples);
    ByteSwapInt16Array(samples);
    return AsBytes(samples);
}

// Reads a file from its beginning, hundreds of pieces long. The back cannot seek, so after one that failed it
// copies the file out anew, and what had come already is dropped.
class FileReader {
public:
    FileReader(CCamera& camera, BackFile file, CProgress* progress)
        : m_camera(camera), m_file(file), m_progress(progress) {}

    // Delivers the next piece whole or gives an error. The first call finds nothing open and goes
    // straight into the loop, which selects the file. A later one can try five times, once
    // directly and four times after a new start.
    BackResult Read(std::span<std::uint8_t> piece) {
        constexpr int mostAttempts = 4;
        BackResult result = m_isOpen ? ReadNext(piece) : BackResult::kFailed;
        for (int attempt = 0; attempt < mostAttempts && IsWorthRepeating(result); ++attempt) {
            result = Open();
            if (result == BackResult::kOK) result = ReadNext(piece);
        }
        // Counts only delivered pieces, header included, so Open drops exactly what the caller
        // already has.
        if (result == BackResult::kOK) m_done += piece.size();
        return result;
    }

private:
    // Other results, kCancelled among them, go to the caller at once.
    static bool IsWorthRepeating(BackResult result) {
        return result == BackResult::kFailed || result == BackResult::kBusy || result == BackResult::kTimeOut;
    }

    // Up to the piece that comes next.
    BackResult Open() {
        const std::uint32_t size = GetRecord(m_camera, m_file).dataSize + kBackFileHeaderSize;
        BackResult result = SelectFile(m_camera, m_file, size, m_progress);
        m_isOpen = result == BackResult::kOK;
        m_isAtStart = true;
        std::vector<std::uint8_t> dropped;
        // With 40000 bytes delivered, it reads and drops 16384, 16384 and 7232.
        for (std::size_t left = m_done; left > 0 && result == BackResult::kOK; left -= dropped.size()) {
            if (IsCancelled(m_progress)) return BackResult::kCancelled;
            dropped.resize(std::min<std::size_t>(left, kChunkSamples));
            result = ReadNext(dropped);
        }
        return result;
    }
    BackResult ReadNext(std::span<std::uint8_t> piece) {
        // Only the first read after a selection tells the protocol that it begins the file.
        return m_camera.GetProtocol()->ReadFileChunks(piece, std::exchange(m_isAtStart, false));
    }

    CCamera& m_camera;
    BackFile m_file;
    CProgress* m_progress;
    std::size_t m_done = 0;
    bool m_isOpen = false;
    bool m_isAtStart = false;
};

BackResult CopyFile(CCamera& camera, BackFile file, CProgress* progress) {
    const std::uint32_t size = GetRecord(camera, file).dataSize;
    FileReader reader(camera, file, progress);
    BackFileHeader header{};
    // Read before the local file is opened for writing, so a back that fails here leaves the old
    // copy untouched.
    BackResult result = reader.Read(header);
    if (result != BackResult::kOK) return result;
    const bool isPacked = ParseBackFileHeader(header).packed;
    // The samples are stored unpacked, and the local header has to say so.
    if (isPacked) MarkUnpacked(header);

    const auto stream =
        camera.OpenCalibrationFile(CCamera::kConnectedBack, GetKind(file), CalibrationFileUse::kWrite);
    if (!stream) return BackResult::kFailed;
    // Otherwise the end of a longer old copy would remain behind the new one.
    stream->SetLength(0);
    stream->Write(header.data(), kBackFileHeaderSize);
    std::vector<std::uint16_t> buffer(kChunkSamples);
    // 28672 bytes when packed and 32768 when not. Either way a chunk fills the buffer exactly once
    // it is unpacked.
    const std::size_t chunkSize = kChunkSamples * (isPacked ? 14 : 16) / 8;
    for (std::size_t done = 0; done < size; done += chunkSize) {
        if (IsCancelled(progress)) return BackResult::kCancelled;
        std::span<std::uint8_t> chunk = AsBytes(buffer).first(std::min(chunkSize, size - done));
        if (result = reader.Read(chunk); result != BackResult::kOK) return result;
        if (isPacked) chunk = Unpack(buffer, chunk.size());
        stream->Write(chunk.data(), static_cast<std::int32_t>(chunk.size()));
        SetProgressFraction(progress, kSelectionShare + (1 - kSelectionShare) * done / size);
    }
    // Another back may have taken the cable, and gone on with its own file.
    if (camera.GetProtocol()->IsSameBack() == false) {
        stream->SetLength(0);
        return BackResult::kUnavailable;
    }
    stream->Flush();
    return result;
}

}  // namespace

BackResult UpdateOldCalibrationFiles(CCamera& camera, CProgress* progress) try {
    const BackFileRecord gainMap = GetRecord(camera, BackFile::kGainMap);
    const bool copiesGainMap = NeedsCopy(camera, BackFile::kGainMap);
    // A version 6 gain map that marks the defects makes the list needless, and its record isn't
    // looked at then.
    const bool copiesList =
        !(gainMap.version == 6 && gainMap.marksDefects) && NeedsCopy(camera, BackFile::kDefectList);
    if (!copiesGainMap && !copiesList) return BackResult::kOK;

    StartProgress(progress, CameraText::kUpdatingBack);
    // With both files to copy the gain map gets 85 percent of the bar; a single file gets all of
    // it.
    const double border = !copiesList ? 1.0 : copiesGainMap ? 0.85 : 0.0;
    BackResult result = BackResult::kOK;
    if (copiesGainMap) {
        SetProgressPart(progress, 0.0, border);
        SetProgressText(progress, CameraText::kGainMap);
        result = CopyFile(camera, BackFile::kGainMap, progress);
    }
    if (copiesList && result == BackResult::kOK) {
        SetProgressPart(progress, border, 1.0);
        SetProgressText(progress, CameraText::kDefectList);
        result = CopyFile(camera, BackFile::kDefectList, progress);
    }
    EndProgress(progress);
    return result;
} catch (...) {
    EndProgress(progress);
    return BackResult::kFailed;
}
