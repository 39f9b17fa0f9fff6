// The files in which a calibration keeps its results. All numbers in them are little-endian. A loader ignores
// a file that is missing or too short, and returns false.
#pragma once

#include "engine/spare/service/defects/sensor_defects.h"
#include "engine/spare/service/files/calibration_host.h"

class CDateTime;

constexpr const char* kBlackFileName = "Black.raw";
constexpr const char* kBlemishFileName = "Blemish";
constexpr const char* kCurvesFileName = "Curves";

// The header that "Black.raw" may have.
struct BlackSeriesRecord {
    int shotCount = 0;
    int integrationTime = 0;
    // Else the defects are in "Black.map".
    bool marksDefects = true;
};

bool SaveBlackFile(CCalibrationHost& host, const SensorPlane& dark, const BlackSeriesRecord& record,
                   const CDateTime& time);
// The record is null for a bare plane.
bool LoadBlackFile(const CCalibrationHost& host, const SensorPlane& dark,
                   std::optional<BlackSeriesRecord>& record);
bool LoadImageFile(const CCalibrationHost& host, const std::string& name, const SensorPlane& image);

bool SaveBlemishFile(CCalibrationHost& host, const CSensorDefects& defects);
bool LoadBlemishFile(const CCalibrationHost& host, CSensorDefects& defects);

// The gain file and the pixel-defect file of a back.
class CBackFiles {
public:
    CBackFiles(CCalibrationHost& host, std::string_view backName);

    const std::string& GetBackName() const { return m_backName; }
    std::string GetCcdName() const { return "Back_" + m_backName + ".ccd"; }
    std::string GetPixName() const { return "Back_" + m_backName + ".pix"; }
    // The first gain file that exists under any name that it may have; empty when there is none.
    std::string FindCcdFile(bool isBankBack) const;

    // For the old backs. Those of the six-megapixel sensors count their pixels six places late.
    static constexpr int kLatePixels = 6;
    bool WriteCcdFile(const SensorPlane& gains, const CSensorDefects& defects, int variant);
    bool WritePixelMapFile(const CSensorDefects& defects, int columnShift = 0);
    // Puts other gains under the header of the file that is there.
    bool RewriteCcdFile(const SensorPlane& gains);
    void LoadOldBackFiles(const SensorPlane& gains, CSensorDefects& defects) const;

    // For the bank backs.
    bool LoadDefectsOfGainRecord(CSensorDefects& defects) const;
    // False when there is no gain record, or a file could not be changed.
    bool SetCalibrationSignatures(std::uint32_t ofGains, std::uint32_t ofCurves);

private:
    void LoadPixelMapFile(CSensorDefects& defects) const;

    CCalibrationHost* m_host;
    std::string m_backName;
};
