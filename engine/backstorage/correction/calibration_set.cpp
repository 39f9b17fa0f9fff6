/*
 * Holds the gain map, dark table and column list for one serial number, with sizes taken from the
 * sensor kind. SetSerialNumber opens the files in the set folder and hands each to its loader; the
 * loaders can also be given streams directly. A gain map or dark table that can't be read is
 * replaced by neutral values, so the tables keep their full size.
 */
#include "engine/backstorage/correction/calibration_set.h"

#include <algorithm>

#include "engine/backstorage/records/sensor_variant.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/rawprocessing/calibrating/calibration_tables.h"
#include "engine/rawprocessing/records/ccd_calibration.h"

namespace {

RawFrame GetSensorFrame(std::int32_t sensorKind, bool shortSensor) {
    switch (sensorKind) {
        case kSensorFirst:
        case kSensor6M:
            return {2060, 3120, 24, 24, 6, 6};
        case kSensorOld16M:
            return {4090, 4090, 3, 7, 6, 4};
        case kSensor16M:
            // The only kind for which the short sensor makes a difference.
            return {4090, shortSensor ? 3070 : 4090, 3, 7, 6, 4};
        case kSensor22M:
            return {4090, 5450, 3, 7, 6, 4};
        case kSensorEdition:
            return {2592, 3884, 4, 4, 4, 4};
        default:
            return {};
    }
}

}  // namespace

CY58Calibration::CY58Calibration(std::int32_t sensorKind, bool shortSensor)
    : m_frame(GetSensorFrame(sensorKind, shortSensor)), m_tableFrame(GetSensorFrame(sensorKind, false)) {}

// The folder must be set before, as changing it later does not reload the same serial number. The
// first call loads even for serial 0, because m_serial is still empty. True means that loading was
// tried, not that files were found.
bool CY58Calibration::SetSerialNumber(std::int32_t serial) {
    if (m_serial == serial) return false;
    m_serial = serial;
    // The gain map comes first because reading the dark table uses it too, and it must then be the
    // new back's.
    LoadCCDCalibration(OpenCalibrationFile(CalibrationFile::kGainMap).get(), nullptr);
    LoadColorCalibration(OpenCalibrationFile(CalibrationFile::kDarkReference).get(), nullptr);
    LoadColumnCorrection(OpenCalibrationFile(CalibrationFile::kColumns).get());
    return true;
}

std::unique_ptr<CStream> CY58Calibration::OpenCalibrationFile(CalibrationFile kind) const {
    CFileSpec spec = MakeCalibrationFileSpec(m_folder, kind, m_serial.value_or(0));
    spec.SetReadOnly(true);
    // Also null while there is no stream factory.
    return gStreamFactory && gStreamFactory->FileExists(spec) ? gStreamFactory->OpenFileStream(spec)
                                                              : nullptr;
}

void CY58Calibration::AllocateTables() {
    // resize fills only entries it adds, so a later call keeps the contents. That is why the
    // loaders reset their table themselves when reading fails.
    m_gainMap.resize(m_tableFrame.SampleCount(), kUnityGain);
    m_darkTable.resize(m_tableFrame.SampleCount());
}

bool CY58Calibration::LoadCCDCalibration(CStream* stream, CProgress* progress) {
    AllocateTables();
    CY58_CCDCalibration record;
    const bool isRead = ReadGainMap(stream, m_tableFrame, m_gainMap, record);
    // Clears what a failed read or the previous back may have left.
    if (!isRead) std::ranges::fill(m_gainMap, kUnityGain);
    m_ccdVersion = isRead ? static_cast<std::int16_t>(record.GetHeader().version) : kNoVersion;
    // Progress is reported even when reading failed. After a cancel the result is false, although
    // a map that was read stays in place with its version.
    return ReportFraction(progress, 0.2) && ReportFraction(progress, 0.25) && isRead;
}

bool CY58Calibration::LoadColorCalibration(CStream* stream, CProgress* progress) {
    AllocateTables();
    CY58_ColorCalibration record;
    const bool isRead = ReadDarkTable(stream, m_tableFrame, m_darkTable, m_gainMap, record, progress);
    if (!isRead) std::ranges::fill(m_darkTable, 0);
    const std::int32_t serial = m_serial.value_or(0);
    // Without a record the summary is made from the serial number alone, so it does not keep the
    // previous back's values.
    m_diffusion = isRead ? CCalibrationSummary(serial, record) : CCalibrationSummary(serial);
    return ReportFraction(progress, 1) && isRead;
}

void CY58Calibration::LoadColumnCorrection(CStream* stream) {
    ReadColumnList(stream, m_tableFrame.width, m_columns);
}
