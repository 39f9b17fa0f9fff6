// Loading a back's calibration into the raw processor.
#include <algorithm>

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawprocessing/calibrating/calibration_tables.h"
#include "engine/rawprocessing/corrections/ccd_calibration_block.h"
#include "engine/rawprocessing/corrections/defect_interpolation.h"
#include "engine/rawprocessing/progress_range.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "engine/rawprocessing/records/color_calibration.h"

namespace {

// The header of the older backs' gain maps and defect lists.
struct OldFileHeader {
    std::array<std::uint8_t, 32> bytes{};

    // False for a header that is cut short; the callers then treat the file as absent.
    bool Read(CStream& stream) { return stream.Read(bytes.data(), 32) == 32; }
    std::uint8_t Version() const { return bytes[7]; }
    std::uint32_t RecordCount() const {
        // The lowest byte comes first, whatever byte order the stream is set to: 0x10, 0x27, 0, 0
        // make 10000. The last byte is widened before the shift, which could otherwise reach the
        // sign bit.
        return bytes[15] | bytes[16] << 8 | bytes[17] << 16 | std::uint32_t{bytes[18]} << 24;
    }
    // Before version 6 the flag isn't looked at, and the defects come from the separate list.
    bool MarksDefects() const { return Version() >= 6 && (bytes[24] & 1) != 0; }
};

bool IsReadable(CStream* stream) {
    return stream && stream->IsOK();
}

// The lists end a few rows too early, so a column that is bad up to there is taken to be bad to the bottom.
void ExtendBadColumns(CDefectMap& defects, const RawFrame& frame, std::int32_t lastListedRow) {
    constexpr std::int32_t rowsExamined = 26;
    // Goes on only if the list ends within the last five rows of the frame. With an end row of
    // 2060 that is 2055 to 2059.
    if (lastListedRow < frame.EndRow() - 5 || lastListedRow >= frame.EndRow()) return;
    for (std::int32_t column = frame.leftMargin; column < frame.EndColumn(); ++column) {
        std::int32_t marked = 0;
        for (std::int32_t i = 0; i < rowsExamined; ++i) {
            marked += defects.IsMarked(lastListedRow - i, column);
        }
        // At least 12 of the 26 rows up to the last listed one must be marked; fewer count as
        // single defects and leave the column as it is.
        for (std::int32_t row = lastListedRow; marked > 11 && row < frame.EndRow(); ++row) {
            defects.Mark(row, column);
        }
    }
}

}  // namespace

// Called before each load, so that a map that can't be read leaves neutral gains and not those of
// the former back.
void CRawProcessor::ResetGainMap(std::int16_t version) {
    std::ranges::fill(m_GainPlane, kUnityGain);
    m_GainMapVersion = version;
    m_gainMapNormalized = false;
}

// A gain of 0 stands for a defective sample. The former map is replaced, so defects from a list
// don't survive this call.
void CRawProcessor::DefectMapFromGainMap() {
    m_DefectMap.Clear();
    for (std::int32_t row = 0; row < m_frame.height; ++row) {
        const std::uint16_t* gains = GainRow(row);
        const std::uint16_t* end = gains + m_frame.width;
        for (const std::uint16_t* zero = gains; (zero = std::find(zero, end, 0)) != end; ++zero) {
            m_DefectMap.Mark(row, static_cast<std::int32_t>(zero - gains));
        }
    }
}

// The order matters: the gain map is loaded first because reading the dark table takes the gain
// plane too, and the defects are then found from the zeros in that plane. True only when both
// records were read and the progress wasn't cancelled at the end.
bool CRawProcessor::LoadCalibrations(CStream* gainMap, CStream* darkReference, std::int32_t serial,
                                     CProgress* progress) {
    m_CalibrationHeader = std::make_unique<CCalibrationSummary>(serial);
    m_CalibrationKind = -1;
    const bool hasGainMap = LoadGainRecord(gainMap);
    bool cancelled = !ReportFraction(progress, 0.2);
    cancelled |= !ReportFraction(progress, 0.25);

    const bool hasDarkReference = !cancelled && LoadDarkRecord(darkReference, progress);
    // Also clears what a failed reading may have left in the plane.
    if (!hasDarkReference) std::ranges::fill(m_DarkPlane, 0);
    DefectMapFromGainMap();
    return ReportFraction(progress, 1.0) && hasGainMap && hasDarkReference;
}

bool CRawProcessor::LoadGainRecord(CStream* stream) {
    // The version stays -1 unless the whole record is read.
    ResetGainMap(-1);
    CY58_CCDCalibration record;
    if (!ReadGainMap(stream, m_frame, m_GainPlane, record)) return false;
    m_GainMapVersion = static_cast<std::int16_t>(record.GetHeader().version);
    return true;
}

// LoadCalibrations must have made m_CalibrationHeader before, since its serial is carried over
// into the new summary. On failure the header and the kind stay as they were set there.
bool CRawProcessor::LoadDarkRecord(CStream* stream, CProgress* progress) {
    CY58_ColorCalibration record;
    if (!ReadDarkTable(stream, m_frame, m_DarkPlane, m_GainPlane, record, progress)) return false;
    *m_CalibrationHeader = CCalibrationSummary(m_CalibrationHeader->serial, record);
    m_CalibrationKind = static_cast<std::int16_t>(record.GetHeader().version);
    return true;
}

void CRawProcessor::LoadCalibration(CStream* gainMap, CStream* defectList) {
    ResetGainMap(0);
    OldFileHeader header;
    // Without a usable gain map the defect list is still loaded, with its columns unshifted.
    if (!IsReadable(gainMap) || !header.Read(*gainMap)) return LoadDefectList(defectList);
    m_GainMapVersion = header.Version();

    // Early maps of the smallest sensor were measured six samples late.
    const std::int32_t shift = header.Version() <= 5 && m_frame.SampleCount() == 3120 * 2060 ? 6 : 0;
    // Skips the first six samples, so that sample 6 of the file becomes sample 0 of the plane.
    for (std::int32_t i = 0; i < shift; ++i) {
        gainMap->ReadUInt16();
    }
    gainMap->SetBigEndian(true);
    const auto count = static_cast<std::int32_t>(m_frame.SampleCount()) - shift;
    const std::int32_t samplesRead = gainMap->ReadInt16Array(m_GainPlane.data(), count);
    // Everything after the samples read gets neutral gain: the rest of a short file, and the six
    // places at the end that the shift leaves open. The clamp keeps the start of the range valid
    // whatever the reading returned.
    std::ranges::fill(m_GainPlane.subspan(std::clamp(samplesRead, 0, count)), kUnityGain);

    if (header.MarksDefects()) return DefectMapFromGainMap();
    // The listed columns must follow the shifted map: with a shift of 6, column 106 becomes 100.
    // The list has to be read before the interpolation, which goes by the defect map.
    ReadDefectList(defectList, -shift);
    InterpolateDefects(m_GainPlane, m_frame, m_DefectMap, 0, m_frame.height);
}

void CRawProcessor::LoadDefectList(CStream* defectList) {
    ReadDefectList(defectList, 0);
}

void CRawProcessor::ReadDefectList(CStream* stream, std::int32_t columnShift) {
    m_DefectMap.Clear();
    OldFileHeader header;
    // The map is already cleared here, so an unreadable list means no defects.
    if (!IsReadable(stream) || !header.Read(*stream)) return;
    std::int32_t lastRow = -1;
    std::uint8_t record[6];
    // Ends at the first incomplete record, even if the header promises more.
    for (std::uint32_t i = 0; i < header.RecordCount() && stream->Read(record, 6) == 6; ++i) {
        // Two bytes each, the lower one first: 0x2C, 0x01 make column 300. The first two bytes of
        // the record aren't used.
        const std::int32_t column = (record[2] | record[3] << 8) + columnShift;
        const std::int32_t row = record[4] | record[5] << 8;
        m_DefectMap.Mark(row, column);
        // Asks the map again, so that only positions it really holds move the last row on, from
        // which ExtendBadColumns works.
        if (m_DefectMap.IsMarked(row, column)) lastRow = std::max(lastRow, row);
    }
    ExtendBadColumns(m_DefectMap, m_frame, lastRow);
}

void CRawProcessor::SetCCDCalibration(const CCDCalibrationBlock* block, bool fixedSections) {
    m_CCDCorrection.SetCalibration(block, fixedSections);
    m_CalibrationKind = block ? static_cast<std::int16_t>(block->kind) : -1;
    // Kinds below 3 need the gain map normalized, but not a second time. ResetGainMap clears the
    // flag, so a newly loaded map can be normalized again.
    if (m_CCDCorrection.HasCalibration() && block->kind < 3 && !m_gainMapNormalized)
        NormalizeGainMapColor(16);
}

void CRawProcessor::CorrectColumns(const DarkFrameLayout& layout, std::span<const std::uint16_t> darkFrame) {
    constexpr std::int32_t bandWidth = 4090;
    const auto bounded = [](std::int32_t position) { return std::clamp(position, 0, 65535); };
    // Gives an even column: 10 and 11 both become 11, and then 8.
    const std::int32_t left = (bounded(layout.firstColumn) | 1) - 3;
    // The thousands digit of the serial decides: 43210 has a 3 there, so a first row of 20 gives
    // 20 - 6 + 510 = 524; with another digit it gives 14.
    const std::int32_t top = bounded(layout.firstRow) - 6 + (layout.serial / 1000 % 10 == 3 ? 510 : 0);
    m_ColumnCorrection.DetectColumns(darkFrame, layout.stride,
                                     CXRect(left, top, left + bandWidth, bounded(layout.lastRow) + 4));
}

bool CRawProcessor::ReadColumnCorrection(CStream* stream) {
    const bool isRead = ReadColumnList(stream, m_frame.width, m_ColumnCorrection);
    // Also done when the list couldn't be read; the result tells only about the reading.
    m_ColumnCorrection.FlagWholeColumns(m_GainPlane, m_frame.width, m_frame.height);
    return isRead;
}

void CRawProcessor::WriteColumnCorrection(CStream& stream) const {
    const std::unique_ptr<CKeyCoder> coder = gStreamFactory->CreateKeyCoder(nullptr, 0);
    m_ColumnCorrection.WriteTagged(*coder);
    stream.Seek(0);
    coder->SaveToStream(stream, false);
    // Cuts off what is left of longer former contents, since the new data are written over them
    // from the start.
    stream.SetLength(stream.Tell());
}

void CRawProcessor::InstallBlackShot(CStream* stream, const BlackShotRecord* record,
                                     CProgressRange* progress) {
    if (IsReadable(stream)) {
        // A shot that is too short leaves zeros at the end, not samples of the former one. When
        // the stream can't be read at all, the present dark plane is kept and installed below.
        std::ranges::fill(m_DarkPlane, 0);
        stream->Read(m_DarkPlane.data(), static_cast<std::int32_t>(m_DarkPlane.size_bytes()));
    }
    if (progress) progress->SetFraction(0.5);
    if (record) {
        // Comes before SetBlackShotLevels, which is given the dark mean and noise. Without a
        // record the ramps aren't replaced and the read noise is passed as 0.
        SetDarkStatistics(record->darkMean, record->darkNoise);
        m_CCDCorrection.ReplaceColumnRamps(record->ramps);
    }
    m_CCDCorrection.SetBlackShotPlane(m_DarkPlane);
    m_CCDCorrection.SetBlackShotLevels(record ? record->readNoise : 0,
                                       ClampToSample<std::int32_t>(m_DarkMean), m_DarkNoise);
    // In the other modes the line conversion applies the gain map.
    if (gCameraPreferences &&
        DarkCorrection{gCameraPreferences->m_nDarkCorrectionMode} == DarkCorrection::kScaledBlackShot) {
        m_CCDCorrection.SetFlatField(m_GainPlane, &m_DefectMap);
    } else {
        // Takes away a flat field that an earlier call may have set in the scaled mode; otherwise
        // the gains could be applied twice.
        m_CCDCorrection.SetFlatField({}, nullptr);
    }
    if (progress) progress->SetFraction(1.0);
}
