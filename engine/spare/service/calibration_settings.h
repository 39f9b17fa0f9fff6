// What an operator may change before a calibration, and the rules by which the run moves the lamps.
#pragma once

#include "engine/spare/service/measuring/light_box_model.h"
#include "engine/spare/service/measuring/region_statistics.h"
#include "engine/spare/service/run/light_box_rig.h"

// The lights of a round. A colour's number is also that of its lamp.
enum LightColour { kWhiteLight, kRedLight, kGreenLight, kBlueLight };
using RoundLevels = std::array<LightLevels, 4>;

// Of the lamps; these two leave the start delay out.
float GetLongest(const LightSetting& light);
LightSetting operator*(LightSetting light, double factor);

struct CalibrationSettings {
    // White, and the colours that are switched on.
    std::vector<LightColour> GetLights() const;
    // Long enough for all of them.
    int ComputeIntegrationTime() const;
    // Lamp times that hold for the usual light box, for this one.
    LightSetting ScaleLamps(LightSetting light) const;

    // These bring measured levels to their targets, and return false when one was outside 0.1 to 0.7.
    bool ScaleColourLamps(const RoundLevels& levels, double target);
    bool BalanceWhiteLamps(LightLevels levels, const LightLevels& targets);
    // The first light that is off, if any: beside the first round's, or without one, as a light of its
    // colour.
    std::optional<LightColour> CheckLightLevels(const RoundLevels& levels,
                                                const RoundLevels* reference) const;

    int m_nNumBlackShots = 10;
    // The first frames of a summed series only warm the sensor up.
    int m_nNumFastBlackShots = 2;
    int m_nMinCleanShots = 3;
    int m_nBlackIntegrationTime = 1000;
    bool m_bLightBoxCalibration = true;
    bool m_bShootRed = true;
    bool m_bShootGreen = true;
    bool m_bShootBlue = true;
    bool m_bCalculateCurves = true;
    bool m_bAdjustLight = false;
    bool m_bAdjustADC = true;
    // Takes every frame twice, and fails when the two differ.
    bool m_bDoubleShot = false;
    // Else the shots that bring their own light take whatever the light box was last set to.
    bool m_bLightBoxControl = true;
    LightModel m_LightModel;
    int m_nCellWidth = 64;
    int m_nCellHeight = 64;
    // How many cells the finish holds in memory.
    int m_nCellCount = 8192;
    // Where levelling the lamps starts.
    LightSetting m_LightAdjust{0, 23, 127, 78, 78, 0};
    // These two by LightColour; the deviations then by phase.
    std::array<LightSetting, 4> m_Light{{{0, 28, 90, 50, 50, 0}, {0, 120}, {0, 0, 200}, {0, 0, 0, 135}}};
    std::array<std::array<float, 4>, 4> m_fMaxDeviation{{{0.12f, 0.12f, 0.12f, 0.12f},
                                                         {0.18f, 0.18f, 0.18f, 0.18f},
                                                         {0.18f, 0.18f, 0.18f, 0.18f},
                                                         {0.18f, 0.18f, 0.18f, 0.18f}}};
    float m_fMaxBlackDeviation = 0.85f;
    float m_fIntegrationMargin = 100;
};

bool IsPatchInRange(const LightLevels& levels, const LightLevels& lowest, const LightLevels& highest);
bool IsPatchNear(const LightLevels& levels, const LightLevels& reference, double tolerance);
