// Searches one shot for defects and enters them in the defect map. Each family of sensors has its own tests.
// All return the number of pixels that they marked; a cancel ends them with what is marked so far. They
// change the image: some remove the column pattern, some fill clusters.
#pragma once

#include "engine/spare/service/calibration_log.h"
#include "engine/spare/service/calibration_step.h"
#include "engine/spare/service/ccd_layout.h"
#include "engine/spare/service/defects/sensor_defects.h"

// The shot that is analysed.
enum class AnalysisKind {
    kLongDark = -14,
    kLowRed = -13,
    kLowLight = -12,
    kLowBlue = -11,
    kClockTest = -9,
    kTransferTest = -8,
    kDark = -1,
    kWhite = 0,
    kRed = 1,
    kGreen = 2,
    kBlue = 3,
};

// Variant 3 tests either the columns or the pixels of a shot.
enum class AnalysisPass { kPixels, kColumns };

// What all tests work with.
struct DefectAnalysis {
    const CCDLayout& layout;
    CSensorDefects& defects;
    CCalibrationLog& log;
    SensorPlane image;
    CalibrationStep step{};
    int variant = 2;
    double voltsPerCount = 1;
    // The old backs add a pattern that repeats every 20 columns.
    bool hasColumnPattern = false;

    // For variants 1 and 2: the level of no light in a dark frame, and how far a lit pixel may be off, by
    // phase.
    int pedestal = 0;
    std::array<float, 4> allowedDeviation{};
    // The pixels that they marked in a lit frame, by phase.
    std::array<int, 4> phaseCounts{};

    // The log gets the first hundred.
    int messages = 0;

    int ToCounts(double volts) const { return static_cast<int>(volts / voltsPerCount + 0.5); }
    std::int32_t& Counter(int index) { return defects.GetSummary().m_nDefectCounts[index]; }
    bool MayLog() const { return messages < 100; }
    void LogDefect(const std::string& text) {
        if (MayLog()) log.LogLine(text);
        ++messages;
    }
};

int DetectDefects(DefectAnalysis& analysis, AnalysisKind kind, AnalysisPass pass);
int DetectDefectsVariant1(DefectAnalysis& analysis, AnalysisKind kind);
int DetectDefectsVariant3(DefectAnalysis& analysis, AnalysisKind kind, AnalysisPass pass);
int DetectDefectsVariant4(DefectAnalysis& analysis, AnalysisKind kind);

// The bright pixels of a dark shot that belong to no cluster. Marks nothing.
int CountDarkBrightPoints(const DefectAnalysis& analysis);
