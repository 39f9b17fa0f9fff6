// The calibration files of a back, and their way into the raw processor.
#include <exception>

#include "engine/backstorage/records/calibration_file_spec.h"
#include "engine/camera/calibration/back_dark_frame.h"
#include "engine/camera/calibration/black_file.h"
#include "engine/camera/calibration/task_server_read_calibrations.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/camera_switches.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/live_video/back_live_video.h"
#include "engine/camera/protocol/back_file_header.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/storage/stored_calibration.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/rawfiles/tasks/task_manager.h"
#include "engine/rawprocessing/corrections/ccd_calibration_block.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/rawprocessing/records/ccd_calibration.h"

namespace {

// The paths of a sensor that is mounted upside down.
constexpr ShotOffset kTurnedFourShots[] = {{1, -1}, {1, 0}, {0, -1}, {0, 0}};
constexpr ShotOffset kTurnedSixteenShots[] = {{3, -2}, {3, 0}, {1, -2}, {1, 0}, {3, -1}, {3, 1},
                                              {1, -1}, {1, 1}, {2, -2}, {2, 0}, {0, -2}, {0, 0},
                                              {2, -1}, {2, 1}, {0, -1}, {0, 1}};

// The processor outlives a back, so the next one must not inherit its paths.
void ChooseShotPaths(CRawProcessor& processor, bool isTurned) {
    using Path = std::span<const ShotOffset>;
    // Both paths are set on each call. An empty one takes the place of whatever the former back
    // left.
    processor.SetShotOffsets(MultiShotKind::kFourShots, isTurned ? Path(kTurnedFourShots) : Path());
    processor.SetShotOffsets(MultiShotKind::kSixteenShots, isTurned ? Path(kTurnedSixteenShots) : Path());
}

// Judges a file by its length alone. A black reference must hold two bytes for each sample of the
// processor's frame plus its header, so without a processor it can't be judged and counts as
// incomplete. The two old kinds give their own length in the header. Other kinds give false, so a
// kFetch never takes them from the folder.
bool IsWhole(CStream& stream, CalibrationFile kind, const CRawProcessor* processor) {
    if (kind == CalibrationFile::kBlackReference) {
        return processor &&
               stream.GetSize() >= std::int64_t(processor->GetFrame().SampleCount() * 2 + kBlackHeaderSize);
    }
    if (kind != CalibrationFile::kOldDefectList && kind != CalibrationFile::kOldGainMap) return false;
    // The sum is made in 64 bits. In 32 bits a data size near the upper end would wrap to a small
    // number, and a short file would pass.
    return stream.GetSize() >= std::int64_t{ReadBackFileHeader(stream).dataSize} + kBackFileHeaderSize;
}

// Of the gain map or the dark reference on the back's disk. Half a file would pass for a whole one.
CaptureResult CopyCalibrationFromBack(CCamera& camera, std::int32_t serial, CalibrationFile kind,
                                      CProgress* progress) try {
    // The new file counts only after Commit. A read that fails returns before it, and an exception
    // skips it too.
    const auto file = gStreamFactory->MakeNewFile(camera.GetCalibrationFileSpec(serial, kind));
    const BackResult result =
        ReadCalibrationRecord(*camera.GetProtocol(), serial, file->GetStream(), kind, progress);
    if (result != BackResult::kOK) return CaptureResult::kShotError3;
    file->Commit();
    return CaptureResult::kOK;
} catch (const std::exception& error) {
    DebugLog(kDebugLogAlways, "A calibration file could not be written: %s", error.what());
    return gStreamFactory->IsDiskFullError(error) ? CaptureResult::kNoDiskSpace : CaptureResult::kShotError3;
}

}  // namespace

// Replaces kConnectedBack by the connected back's serial number and uses other numbers as they
// are. The comparison rests on the order of the enum: a kind whose name holds the firmware version
// must stand before kGainMap.
CFileSpec CCamera::GetCalibrationFileSpec(std::int32_t serial, CalibrationFile kind) const {
    // Tasks ask for the other kinds, and must not look at the protocol object.
    const int version = kind < CalibrationFile::kGainMap ? m_pProtocol->GetFirmwareVersion() : 0;
    return MakeCalibrationFileSpec(m_CalibrationFolder, kind,
                                   serial == kConnectedBack ? GetBackSerial() : serial, version);
}

// With kRead it gives the file as it is, with kWrite also one that doesn't exist yet, and with
// kFetch only a whole one. The result is null when there is nothing to give, so callers must test
// it or hand it to something that takes null.
std::unique_ptr<CStream> CCamera::OpenCalibrationFile(std::int32_t serial, CalibrationFile kind,
                                                      CalibrationFileUse access) {
    CFileSpec spec = GetCalibrationFileSpec(serial, kind);
    const bool fetch = access == CalibrationFileUse::kFetch;
    // The folder may be another user's.
    spec.SetReadOnly(access != CalibrationFileUse::kWrite);
    if (gStreamFactory && (access == CalibrationFileUse::kWrite || gStreamFactory->FileExists(spec))) {
        std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(spec);
        // A file that is too short is treated as if it were absent. The two old kinds then go on
        // to the platform's Fetch functions.
        if (stream->IsOK() && (!fetch || IsWhole(*stream, kind, GetRawProcessor()))) return stream;
    }
    if (fetch && kind == CalibrationFile::kOldDefectList) return FetchPixelFile();
    return fetch && kind == CalibrationFile::kOldGainMap ? FetchCCDFile() : nullptr;
}

// Fills the processor in a fixed order: the gain map and dark reference, then the custom white
// over the gains, then what is derived from them. It runs on the task thread or, without a task,
// on the caller's.
void CCamera::LoadCalibrationFiles(std::int32_t serial, CProgress* progress, bool withCustomWhite) {
    if (!m_pRawProcessor) return;
    CRawProcessor& processor = *m_pRawProcessor;
    // The streams are temporaries that live until the call has returned, so the bare pointers stay
    // valid for it. A missing file arrives as null.
    processor.LoadCalibrations(
        OpenCalibrationFile(serial, CalibrationFile::kGainMap, CalibrationFileUse::kRead).get(),
        OpenCalibrationFile(serial, CalibrationFile::kDarkReference, CalibrationFileUse::kRead).get(), serial,
        progress);
    // Half a calibration must not count as loaded.
    if (IsCancelled(progress)) {
        // -1 stands for nothing loaded. With the flag cleared as well, the next
        // PrepareCalibrations begins anew.
        m_nLoadedCalibrationSerial = -1;
        SetFlag(kCalibrationsPrepared, false);
        return;
    }
    if (withCustomWhite) LoadCustomWhite(serial);
    processor.ReadColumnCorrection(
        OpenCalibrationFile(serial, CalibrationFile::kColumns, CalibrationFileUse::kRead).get());
    // The list has just come from its file, so SaveColumnCorrection has nothing to write unless
    // forced. A change made after this point still counts.
    processor.GetColumnCorrection().ClearChanged();
    m_liveVideo->GetLiveCorrection().BuildBadColumnMap(processor.GetWidth(), processor.GetGainPlane().data());
    ApplyBackDarkFrame(serial, false);
    // Set last, because another thread may read it: whoever sees the number here finds the planes
    // and the column list complete.
    m_nLoadedCalibrationSerial = serial;
    // The planes may now serve a stored picture of another back. If 500 is connected and 700 was
    // loaded, the flag falls, and the next PrepareCalibrations brings back the data of 500.
    if (serial != m_nCalibratedSerial) SetFlag(kCalibrationsPrepared, false);
}

// Does its work once for each back and returns at once while the flag stands. The bank branch sets
// the flag itself, at a point of its own; the other two get it at the end.
void CCamera::PrepareCalibrations(CProgress* progress) {
    // A picture that waits needs the calibration as much as a new one.
    const bool isReady = IsBackReady() || m_nBackStatus == BackStatus::kImageWaiting;
    if (HasFlag(kCalibrationsPrepared) || !m_pRawProcessor || !isReady) return;
    const auto waitCursor = ShowWaitCursor();
    // Comes before the branches, so that a bank back, whose angle isn't asked for, also clears the
    // paths of a turned predecessor.
    ChooseShotPaths(*m_pRawProcessor,
                    GetBackType() != BackType::kBank && m_pProtocol->GetOrientationAngle() == 180);
    if (GetBackType() == BackType::kBank) return PrepareBankCalibrations(progress);
    if (GetBackType() == BackType::kEdition) {
        SetFlag(kBlackReferenceValid);
    } else {
        PrepareOldCalibrations();
    }
    SetFlag(kCalibrationsPrepared);
}

void CCamera::PrepareBankCalibrations(CProgress* progress) {
    if (!HasFlag(kIdentitySetUp)) SetUpBankIdentity(progress);
    const std::int32_t serial = m_nCalibratedSerial;
    // Leaves the flag unset, so that a later call tries again once there is a serial number.
    if (serial == 0) return;
    FollowBackSensor();
    // A former task may still be writing into the same planes.
    WaitForPreparation();
    // Must be set before the task starts. A cancelled load clears the flag from its own thread,
    // and setting it afterwards would hide that.
    SetFlag(kCalibrationsPrepared);
    // Read here and not in the task: LoadCalibrationFiles only looks the white up in the map,
    // which must be filled before the other thread uses it.
    ReadCustomWhite(serial);
    if (GetDarkCorrection() != kThreeDarkFrames) SetFlag(kBlackReferenceValid);
    // An id of 0 means that no task was made. The files are then loaded on this thread, and the
    // caller waits for them.
    const std::uint32_t task =
        m_pTaskManager ? m_pTaskManager->CreateTask(std::make_unique<CTaskContextCalibrations>(*this, serial),
                                                    "Prepare calibrations")
                       : 0;
    if (task != 0) {
        m_nPrepareTaskId = task;
    } else {
        LoadCalibrationFiles(serial, progress);
    }
}

// The order matters: the gain map comes first because loading it rewrites the gains and the defect
// map, and the custom white and the dark outliers are laid over these afterwards.
void CCamera::PrepareOldCalibrations() {
    m_calibrationResult = CaptureResult::kOK;
    LoadOldGainMap(true);
    const BackCurves& curves = m_pProtocol->GetInfo().curves;
    CCDCalibrationBlock block{.kind = curves.words[0], .version = curves.words[1], .data = curves.values};
    AdjustLevels(block, m_pProtocol->DecodeOffset());
    // A back without curves gets null, which also replaces the block of the back before it.
    m_pRawProcessor->SetCCDCalibration(block.data.empty() ? nullptr : &block,
                                       m_pProtocol->GetVariantCode() == kSensor6M);
    ReadCustomWhite(GetBackSerial());
    LoadCustomWhite(GetBackSerial());
    if (HasBlackReference() && GetDarkCorrection() == DarkCorrection::kScaledBlackShot) {
        m_pRawProcessor->MarkDarkOutliers(DarkCorrection::kScaledBlackShot);
    }
    m_pProtocol->SetRebooted(false);
}

// Without `withGains` only the defect map is made anew.
void CCamera::LoadOldGainMap(bool withGains) {
    const auto gainMap =
        OpenCalibrationFile(kConnectedBack, CalibrationFile::kOldGainMap, CalibrationFileUse::kFetch);
    const BackFileRecord header = gainMap ? ReadBackFileHeader(*gainMap) : BackFileRecord{};
    // From version 6 on a gain map can carry the defects itself, and the separate list isn't
    // opened then. A version 5 map needs the list even if its mark is set.
    const bool marksDefects = header.version > 5 && header.marksDefects;
    const auto defectList = marksDefects
                                ? nullptr
                                : OpenCalibrationFile(kConnectedBack, CalibrationFile::kOldDefectList,
                                                      CalibrationFileUse::kFetch);
    // The defects can be taken from the gain map in memory only if it marks them. With a separate
    // list both files go through LoadCalibration.
    if (marksDefects && !withGains) return m_pRawProcessor->DefectMapFromGainMap();
    m_pRawProcessor->LoadCalibration(gainMap.get(), defectList.get());
}

// After this no task of this camera writes the planes any more. The id is dropped, so a second
// call returns at once.
void CCamera::WaitForPreparation() {
    if (m_nPrepareTaskId && m_pTaskManager) m_pTaskManager->WaitForTask(*m_nPrepareTaskId, true);
    m_nPrepareTaskId.reset();
}

// Waits if nothing is loaded yet or the number already fits, as the running task may be about to
// settle it, and then compares again. With -1 stored and a task loading 500, asking for 500 waits
// and gives true. Asking for 700 waits too, but gives false. With 500 stored, asking for 700
// cancels without waiting first.
bool CCamera::IsCalibrationLoadedFor(std::int32_t serial) {
    if (m_nLoadedCalibrationSerial == -1 || m_nLoadedCalibrationSerial == serial) WaitForPreparation();
    if (m_nLoadedCalibrationSerial == serial) return true;
    if (m_nPrepareTaskId && m_pTaskManager) m_pTaskManager->CancelTask(*m_nPrepareTaskId, true);
    m_nPrepareTaskId.reset();
    // The caller is free to load another back's files now, and the connected back's are prepared
    // again later.
    SetFlag(kCalibrationsPrepared, false);
    return false;
}

void CCamera::SaveColumnCorrection(std::int32_t serial, bool force) try {
    // The lower limit keeps out 0 and kConnectedBack, so callers must pass a real serial number.
    if (serial < 1 || !m_pRawProcessor || !(force || m_pRawProcessor->GetColumnCorrection().IsChanged()))
        return;
    const auto stream = OpenCalibrationFile(serial, CalibrationFile::kColumns, CalibrationFileUse::kWrite);
    if (!stream) return;
    m_pRawProcessor->WriteColumnCorrection(*stream);
    // Only after the write has gone through. An exception or a missing stream leaves the mark in
    // place.
    m_pRawProcessor->GetColumnCorrection().ClearChanged();
} catch (...) {
    // The list stays marked as changed, and the next capture tries again.
    DebugLog(kDebugLogAlways, "The list of bad columns could not be saved.");
}

CaptureResult CCamera::CopyCalibrationFilesFromBack(std::int32_t serial, CProgress* progress,
                                                    bool& textShown) {
    if (serial == kConnectedBack) serial = GetBackSerial();
    const auto isCurrent = [&](CalibrationFile kind) {
        const auto file = OpenCalibrationFile(serial, kind, CalibrationFileUse::kRead);
        return file && IsCalibrationFileCurrent(*m_pProtocol, serial, *file, kind);
    };
    // If either file is out of date, both are copied.
    if (isCurrent(CalibrationFile::kGainMap) && isCurrent(CalibrationFile::kDarkReference))
        return CaptureResult::kOK;

    // The caller's range is split in two and put back at the end. For 0.2 to 0.6 the gain map gets
    // 0.2 to 0.4 and the dark reference 0.4 to 0.6.
    const double low = progress ? progress->GetSubRangeLow() : 0;
    const double high = progress ? progress->GetSubRangeHigh() : 1;
    // The exchange lets the first call show the text and keeps later ones that share the flag from
    // starting it again.
    if (progress && !std::exchange(textShown, true))
        StartProgress(progress, CameraText::kCopyingCalibrationFiles);
    SetProgressPart(progress, low, (low + high) / 2);
    CaptureResult result = CopyCalibrationFromBack(*this, serial, CalibrationFile::kGainMap, progress);
    SetProgressPart(progress, (low + high) / 2, high);
    if (result == CaptureResult::kOK && IsCancelled(progress)) result = CaptureResult::kShotError3;
    if (result == CaptureResult::kOK)
        result = CopyCalibrationFromBack(*this, serial, CalibrationFile::kDarkReference, progress);
    SetProgressPart(progress, low, high);
    return result;
}

WhiteResult CCamera::ApplyCustomWhite(const CPlanesLease&, const CDateTime& captured, CProgress* progress) {
    // The edition back corrects its pictures itself: the gain plane is never applied to them.
    if (!m_pRawProcessor || GetBackType() == BackType::kEdition) return WhiteResult::kNotDone;
    if (!IsBackReady()) return WhiteResult::kNoBack;
    // The task writes the same gain plane that the shading map is computed into.
    WaitForPreparation();
    if (HoldsOtherSensor() || !m_pRawProcessor->ShowsWhiteSurface()) return WhiteResult::kNotWhite;
    StartProgress(progress, CameraText::kFlatField);
    const bool isComputed = m_pRawProcessor->ComputeShadingMap(progress);
    if (isComputed) {
        const std::span<const std::uint16_t> gains = m_pRawProcessor->GetGainPlane();
        // Kept as a copy, because loading other calibration files overwrites the plane. It stays
        // in use for this run even if storing it fails, which is what kNotStored tells the caller.
        m_customWhites[GetBackSerial()] = {captured, {gains.begin(), gains.end()}};
    } else {
        SetProgressText(progress, CameraText::kRestoringGainMap);
        // The computation may have stopped halfway. The map of whites is still untouched here, so
        // an earlier custom white of this back returns too.
        RestoreGainMap();
    }
    const bool isStored = isComputed && StoreCustomWhite(GetBackSerial());
    EndProgress(progress);
    return isStored ? WhiteResult::kOK : isComputed ? WhiteResult::kNotStored : WhiteResult::kNotDone;
}

WhiteResult CCamera::RemoveCustomWhite(const CPlanesLease&) {
    if (!m_pRawProcessor || GetBackType() == BackType::kEdition) return WhiteResult::kNotDone;
    if (!IsBackReady()) return WhiteResult::kNoBack;
    WaitForPreparation();
    // The entry must go before RestoreGainMap, which would copy it back into the plane. The file
    // must go too, or ReadCustomWhite would find it at the next start.
    m_customWhites.erase(GetBackSerial());
    if (gStreamFactory)
        gStreamFactory->RemoveFile(GetCalibrationFileSpec(kConnectedBack, CalibrationFile::kCustomWhite));
    RestoreGainMap();
    return WhiteResult::kOK;
}

// Looks only in memory. A stored white counts once ReadCustomWhite has brought it in.
bool CCamera::HasCustomWhite() const {
    return m_customWhites.contains(GetBackSerial());
}

CDateTime CCamera::GetDateOfCustomWhite(std::int32_t serial) const {
    const auto white = m_customWhites.find(serial);
    return white == m_customWhites.end() ? CDateTime() : white->second.captured;
}

bool CCamera::StoreCustomWhite(std::int32_t serial) try {
    const CustomWhite& white = m_customWhites.at(serial);
    const auto file =
        gStreamFactory->MakeNewFile(GetCalibrationFileSpec(serial, CalibrationFile::kCustomWhite));
    CStream& stream = file->GetStream();
    // The layout is the date with its size, a 32-bit count and that many 16-bit gains.
    // ReadCustomWhite reads them in the same order.
    white.captured.WriteSized(stream);
    const auto count = static_cast<std::int32_t>(white.gainMap.size());
    stream.WriteInt32(count);
    stream.WriteInt16Array(white.gainMap.data(), count);
    file->Commit();
    return true;
} catch (const std::exception& error) {
    DebugLog(kDebugLogAlways, "The custom white could not be stored: %s", error.what());
    // An older white may still be there under this name. It would come back at the next start in
    // place of the one just made.
    gStreamFactory->RemoveFile(GetCalibrationFileSpec(serial, CalibrationFile::kCustomWhite));
    return false;
}

// What is in memory wins over the file. A missing or damaged file leaves the back without a custom
// white and raises no error of its own.
void CCamera::ReadCustomWhite(std::int32_t serial) {
    if (m_customWhites.contains(serial)) return;
    const auto stream = OpenCalibrationFile(serial, CalibrationFile::kCustomWhite, CalibrationFileUse::kRead);
    if (!stream) return;
    CustomWhite white;
    white.captured.ReadSized(*stream);
    const std::int32_t count = stream->ReadInt32();
    // Tested before the resize, so a damaged count can't ask for a huge block. A count of 1000000
    // needs 2000000 bytes after it, reckoned in 64 bits.
    if (count <= 0 || stream->GetSize() - stream->Tell() < 2 * std::int64_t{count}) return;
    white.gainMap.resize(count);
    if (stream->ReadInt16Array(white.gainMap.data(), count) == count)
        m_customWhites[serial] = std::move(white);
}

void CCamera::LoadCustomWhite(std::int32_t serial) {
    const auto white = m_customWhites.find(serial);
    const std::span<std::uint16_t> gains = m_pRawProcessor->GetGainPlane();
    // A white of another sensor size is passed over, and the gains stay as they were loaded.
    if (white != m_customWhites.end() && white->second.gainMap.size() == gains.size())
        std::ranges::copy(white->second.gainMap, gains.begin());
}

void CCamera::RestoreGainMap() {
    if (GetBackType() != BackType::kBank) {
        // With its defect list: loading the gain map alone would clear the defect map.
        LoadOldGainMap(true);
        // After the load, which makes the defect map anew and would lose these marks.
        if (HasBlackReference()) m_pRawProcessor->MarkDarkOutliers(GetDarkCorrection());
        LoadCustomWhite(GetBackSerial());
    } else {
        // With the defects that only a dark frame shows.
        LoadCalibrationFiles(m_nCalibratedSerial, nullptr);
    }
}
