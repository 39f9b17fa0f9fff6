#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/backstorage/records/calibration_file_spec.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/rawprocessing/corrections/column_correction.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/records/color_calibration.h"

class CProgress;

// The calibration of one bank back, read from its files, for an export that has no camera to take it from.
class CY58Calibration {
public:
    static constexpr std::int16_t kNoVersion = -1;

    CY58Calibration(std::int32_t sensorKind, bool shortSensor);

    void SetFolder(const CFileSpec& folder) { m_folder = folder; }
    // Loads that back's files; what is missing becomes neutral. False when it is loaded already.
    bool SetSerialNumber(std::int32_t serial);
    // Null when there is no such file.
    std::unique_ptr<CStream> OpenCalibrationFile(CalibrationFile kind) const;
    // Streams and progress may be null. False on cancel too.
    bool LoadCCDCalibration(CStream* stream, CProgress* progress);
    bool LoadColorCalibration(CStream* stream, CProgress* progress);
    void LoadColumnCorrection(CStream* stream);

    // Of the picture. The tables of the short sensor are those of the whole one.
    const RawFrame& GetFrame() const { return m_frame; }
    std::span<std::uint16_t> GetGainMap() { return m_gainMap; }
    std::span<const std::uint16_t> GetDarkTable() const { return m_darkTable; }
    CColumnCorrection& GetColumnCorrection() { return m_columns; }
    const CCalibrationSummary& GetDiffusionParameters() const { return m_diffusion; }
    std::int16_t GetCCDVersion() const { return m_ccdVersion; }

private:
    void AllocateTables();

    RawFrame m_frame;
    RawFrame m_tableFrame;
    CFileSpec m_folder;
    std::optional<std::int32_t> m_serial;
    std::vector<std::uint16_t> m_darkTable;
    std::vector<std::uint16_t> m_gainMap;
    CColumnCorrection m_columns;
    CCalibrationSummary m_diffusion;
    std::int16_t m_ccdVersion = kNoVersion;
};
