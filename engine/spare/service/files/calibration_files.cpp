/*
 * Writes and reads the results of a calibration at fixed byte offsets, with CCalibrationHost doing
 * the file access. The savers hand a header and the plane or map to one WriteFile call; the
 * loaders mostly turn a missing file into an empty one, so that one length check covers both
 * cases. For old backs CBackFiles reads the gains first and takes the defects from them or from
 * the pixel map; for bank backs it unpacks the gain record and takes the defects from that.
 */
#include "engine/spare/service/files/calibration_files.h"

#include <cstring>
#include <numeric>

#include "engine/camera/calibration/black_file.h"
#include "engine/camera/protocol/back_file_header.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "engine/spare/service/measuring/flat_gains.h"

namespace {

enum BlackPlace : std::size_t {
    kYear = 12,
    kMonth = 14,
    kShotCount = 52,
    kMarksDefects = 54,
    kIntegrationTime = 60
};
// The text has 64 bytes, from 32 to 95, and the counters have room for 14 numbers of four bytes.
// kMap is both the length of the head and the place where the map begins.
enum BlemishPlace : std::size_t {
    kBadRows = 16,
    kBadSpots = 20,
    kVerdicts = 24,
    kMode = 28,
    kText = 32,
    kCounters = 96,
    kMap = 152
};
enum HeaderPlace : std::size_t { kFinished = 23, kFlags = 24, kSum = 30 };

// The length is given because the zero after the seven letters belongs to the signature.
constexpr std::string_view kBlemishSignature{"Blemish\0", 8};
constexpr std::size_t kPixelRecordSize = 6;
// Only the gain record of a bank back is as long.
constexpr std::int64_t kShortestGainRecord = 25'000'000;

// A longer file is accepted and its rest ignored; a shorter one leaves the plane untouched.
bool CopyPlane(std::span<const std::uint8_t> bytes, std::size_t offset, const SensorPlane& image) {
    if (bytes.size() < offset + image.Bytes().size()) return false;
    std::memcpy(image.samples, &bytes[offset], image.Bytes().size());
    return true;
}

// Its sum is that of the data.
BackFileHeader MakeCalibrationHeader(BackFile file, int kind, std::size_t count,
                                     std::span<const std::uint8_t> data) {
    BackFileHeader header =
        MakeCalibrationFileHeader(file, static_cast<std::uint8_t>(kind), static_cast<std::uint32_t>(count),
                                  static_cast<std::uint32_t>(data.size()));
    WriteBigEndian(header, kSum, 2, std::accumulate(data.begin(), data.end(), 0u));
    return header;
}

std::optional<BackFileHeader> GetHeader(const std::optional<FileBytes>& file) {
    if (!file || file->size() < kBackFileHeaderSize) return std::nullopt;
    BackFileHeader header;
    std::copy_n(file->begin(), header.size(), header.begin());
    return header;
}

}  // namespace

bool SaveBlackFile(CCalibrationHost& host, const SensorPlane& dark, const BlackSeriesRecord& record,
                   const CDateTime& time) {
    BlackHeaderBytes header{'B', 'L', 'A', 'C', 'K'};
    WriteLittleEndian(header, kYear, 2, time.GetYear());
    std::ranges::copy(
        std::array{time.GetMonth(), time.GetDay(), time.GetHour(), time.GetMinute(), time.GetSecond()},
        &header[kMonth]);
    WriteLittleEndian(header, kShotCount, 2, record.shotCount);
    WriteLittleEndian(header, kMarksDefects, 2, record.marksDefects);
    WriteLittleEndian(header, kIntegrationTime, 2, record.integrationTime);
    return host.WriteFile(kBlackFileName, {header, dark.Bytes()});
}

bool LoadBlackFile(const CCalibrationHost& host, const SensorPlane& dark,
                   std::optional<BlackSeriesRecord>& record) {
    const FileBytes file = host.ReadFile(kBlackFileName).value_or(FileBytes());
    const bool hasHeader = HasTextAt(file, 0, "BLACK");
    // A file without the signature is read as a plane from byte 0. The plane is copied before the
    // record is reset, so a short file changes neither.
    if (!CopyPlane(file, hasHeader ? kBlackHeaderSize : 0, dark)) return false;
    const auto word = [&](std::size_t place) { return static_cast<int>(ReadLittleEndian(file, place, 2)); };
    record.reset();
    if (hasHeader) record = {word(kShotCount), word(kIntegrationTime), word(kMarksDefects) != 0};
    return true;
}

bool LoadImageFile(const CCalibrationHost& host, const std::string& name, const SensorPlane& image) {
    return CopyPlane(host.ReadFile(name).value_or(FileBytes()), 0, image);
}

bool SaveBlemishFile(CCalibrationHost& host, const CSensorDefects& defects) {
    const DefectSummary& summary = defects.GetSummary();
    std::array<std::uint8_t, kMap> head{};
    std::ranges::copy(kBlemishSignature, head.begin());
    WriteLittleEndian(head, kBadRows, 4, summary.m_nBadRowCount);
    WriteLittleEndian(head, kBadSpots, 4, summary.m_nBadSpotCount);
    std::ranges::copy(std::array{summary.m_bTooLittleSeparation, summary.m_bPassed, summary.m_bRetryNeeded},
                      &head[kVerdicts]);
    WriteLittleEndian(head, kMode, 4, summary.m_nCalibrationMode);
    // At most 63 characters are copied, so byte 95 stays zero and ends the text.
    std::ranges::copy(summary.m_szSummary.substr(0, kCounters - kText - 1), &head[kText]);
    for (std::size_t i = 0; i < summary.m_nDefectCounts.size(); ++i)
        WriteLittleEndian(head, kCounters + 4 * i, 4, summary.m_nDefectCounts[i]);
    return host.WriteFile(kBlemishFileName, {head, defects.GetMap().GetBytes()});
}

bool LoadBlemishFile(const CCalibrationHost& host, CSensorDefects& defects) {
    const FileBytes file = host.ReadFile(kBlemishFileName).value_or(FileBytes());
    // The order of the tests matters: subspan needs a file of at least 152 bytes, and the summary
    // is replaced only after the map was loaded.
    if (!HasTextAt(file, 0, kBlemishSignature) || file.size() < kMap ||
        !defects.LoadMap(std::span(file).subspan(kMap)))
        return false;
    // Small enough to be added up.
    const auto number = [&](std::size_t place) {
        // A damaged 0xFFFFFFFF becomes 100,000,000 and not -1, and 21 such numbers still fit in a
        // signed 32-bit sum.
        return static_cast<std::int32_t>(std::min(ReadLittleEndian(file, place, 4), 100'000'000u));
    };
    DefectSummary& summary = defects.GetSummary();
    summary = {number(kBadRows),
               number(kBadSpots),
               file[kVerdicts] != 0,
               file[kVerdicts + 1] != 0,
               file[kVerdicts + 2] != 0,
               number(kMode),
               {&file[kText], std::find(&file[kText], &file[kCounters - 1], 0)}};
    for (std::size_t i = 0; i < summary.m_nDefectCounts.size(); ++i)
        summary.m_nDefectCounts[i] = number(kCounters + 4 * i);
    return true;
}

// Backs whose names agree in the first 15 characters share their files. The host is kept by
// pointer and has to outlive this object.
CBackFiles::CBackFiles(CCalibrationHost& host, std::string_view backName)
    : m_host(&host), m_backName(backName.substr(0, 15)) {}

// For a bank back AB1 the names are tried in the order Back_AB1, Back_0_0, Back_0AB1, Back_SVAB1,
// Back_SV0AB1. An empty file is passed over like a missing one. The empty result can go to
// ReadFile, which finds nothing under it.
std::string CBackFiles::FindCcdFile(bool isBankBack) const {
    std::vector<std::string> stems{m_backName, "0_0"};
    if (isBankBack) stems.insert(stems.end(), {"0" + m_backName, "SV" + m_backName, "SV0" + m_backName});
    for (const std::string& stem : stems) {
        if (m_host->FileLength("Back_" + stem + ".ccd") > 0) return "Back_" + stem + ".ccd";
    }
    return {};
}

// For kSensorOld16M this changes the caller's gains: the defects become zero, and flag 1 tells
// LoadOldBackFiles to look for them there.
bool CBackFiles::WriteCcdFile(const SensorPlane& gains, const CSensorDefects& defects, int variant) {
    BackFileHeader header =
        MakeCalibrationHeader(BackFile::kGainMap, variant == kSensor6M ? 5 : 6, 0, gains.Bytes());
    header[kFinished] = 0xB5;
    if (variant == kSensorOld16M) {
        header[kFlags] = 1;
        ZeroDefectGains(gains, defects);
        QuantizeGains(gains, 14);
    }
    // Readers take the delay out of files of kind 5 only.
    const std::span<const std::uint8_t> bytes = gains.Bytes();
    // Six samples of two bytes make 12 bytes. The first 12 bytes of the plane go out twice and its
    // last 12 are dropped, so pixel 0 also stands at place 6 and the length stays the same.
    const std::size_t delay = variant == kSensor6M ? 2 * kLatePixels : 0;
    return m_host->WriteFile(GetCcdName(), {header, bytes.first(delay), bytes.first(bytes.size() - delay)});
}

// A record is two zero bytes, then x and y as 16-bit numbers: without a shift, the defect at x
// 300, y 2 becomes 00 00 2C 01 02 00. Kind 5 in the header makes LoadPixelMapFile take x as it
// stands.
bool CBackFiles::WritePixelMapFile(const CSensorDefects& defects, int columnShift) {
    FileBytes records;
    defects.GetMap().ForEach([&](int x, int y) {
        records.insert(records.end(), {0, 0, ByteOf(x + columnShift, 0), ByteOf(x + columnShift, 1),
                                       ByteOf(y, 0), ByteOf(y, 1)});
    });
    return m_host->WriteFile(GetPixName(), {MakeCalibrationHeader(BackFile::kDefectList, 5,
                                                                  records.size() / kPixelRecordSize, records),
                                            records});
}

bool CBackFiles::RewriteCcdFile(const SensorPlane& gains) {
    const std::optional<BackFileHeader> old = GetHeader(m_host->ReadFile(GetCcdName()));
    if (!old) return false;
    BackFileHeader header =
        MakeCalibrationHeader(BackFile::kGainMap, ParseBackFileHeader(*old).version, 0, gains.Bytes());
    // Bytes 23 and 24 go over together, so the flag that tells LoadOldBackFiles where the defects
    // are survives.
    std::copy_n(&(*old)[kFinished], 2, &header[kFinished]);
    return m_host->WriteFile(GetCcdName(), {header, gains.Bytes()});
}

void CBackFiles::LoadOldBackFiles(const SensorPlane& gains, CSensorDefects& defects) const {
    const std::optional<FileBytes> file = m_host->ReadFile(GetCcdName());
    // CopyPlane comes first, as it rules out a file too short to have flags. The gains stay loaded
    // even when the defects then come from the pixel map.
    if (!file || !CopyPlane(*file, kBackFileHeaderSize, gains) || (*file)[kFlags] != 1)
        return LoadPixelMapFile(defects);
    defects.ClearDefects();
    defects.MarkZeroPixels(gains);
}

void CBackFiles::LoadPixelMapFile(CSensorDefects& defects) const {
    const std::optional<FileBytes> file = m_host->ReadFile(GetPixName());
    const std::optional<BackFileHeader> header = GetHeader(file);
    if (!header) return;
    const BackFileRecord record = ParseBackFileHeader(*header);
    // Dividing the room by six avoids an overflow for a huge count. With 13 bytes after the header
    // there is room for two records, and a count of three leaves the defects as they were.
    if (record.recordCount > (file->size() - kBackFileHeaderSize) / kPixelRecordSize) return;
    // Only lists before version 5 for this number of pixels are shifted: a stored x of 100 marks
    // column 94.
    const bool isLate =
        record.version < 5 && defects.GetMap().GetWidth() * defects.GetMap().GetHeight() == 3120 * 2060;
    defects.ClearDefects();
    for (std::size_t i = 0; i < record.recordCount; ++i) {
        const auto word = [&](std::size_t place) {
            return static_cast<int>(
                ReadLittleEndian(*file, kBackFileHeaderSize + i * kPixelRecordSize + place, 2));
        };
        defects.MarkDefect(word(2) - (isLate ? kLatePixels : 0), word(4));
    }
}

bool CBackFiles::LoadDefectsOfGainRecord(CSensorDefects& defects) const {
    const FileBytes file = m_host->ReadFile(FindCcdFile(true)).value_or(FileBytes());
    const int width = defects.GetMap().GetWidth();
    const int height = defects.GetMap().GetHeight();
    std::vector<std::uint16_t> gains(std::size_t(width) * height);
    CY58_CCDCalibration record;
    // The record gets the buffer before it unpacks, and the defects are then read from that
    // buffer. The old defects are cleared only once length, unpacking and size have all passed.
    record.SetData(gains);
    if (std::ssize(file) <= kShortestGainRecord || !record.UnpackBlock(file, false) ||
        record.GetHeader().width != width || record.GetHeader().height != height)
        return false;
    defects.ClearDefects();
    defects.MarkZeroPixels({gains.data(), width, height}, CY58_CCDCalibration::kLowestGain);
    return true;
}

bool CBackFiles::SetCalibrationSignatures(std::uint32_t ofGains, std::uint32_t ofCurves) {
    const auto sign = [&](const std::string& name, std::uint32_t signature) {
        std::optional<FileBytes> file = m_host->ReadFile(name);
        // A missing or short file counts as signed, so a back without curves is no failure.
        if (!file || file->size() < CY58_CCDCalibration::kHeaderSize) return true;
        // The low half comes first, each half big-endian: 0x11223344 is stored as 33 44 11 22.
        WriteBigEndian(*file, 4, 2, signature);
        WriteBigEndian(*file, 6, 2, signature >> 16);
        return m_host->WriteFile(name, {*file});
    };
    const std::string name = FindCcdFile(true);
    return m_host->FileLength(name) >= kShortestGainRecord && sign(name, ofGains) &&
           sign(kCurvesFileName, ofCurves);
}
