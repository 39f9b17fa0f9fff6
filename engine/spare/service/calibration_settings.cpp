/*
 * Works out lamp times and the integration time for a round of lights, and judges the levels
 * measured under them. GetLights decides which lights take part, and the other methods loop over
 * its result, so a colour that is switched off is neither scaled nor checked. ScaleColourLamps and
 * BalanceWhiteLamps change m_Light in place; an integration time computed before them may no
 * longer cover the lamps.
 */
#include "engine/spare/service/calibration_settings.h"

#include <numeric>

namespace {

bool IsUsable(double level) {
    return level >= 0.1 && level <= 0.7;
}

}  // namespace

// Element 0 is the start delay, so the search begins at lamp 1.
float GetLongest(const LightSetting& light) {
    return *std::max_element(light.begin() + 1, light.end());
}

LightSetting operator*(LightSetting light, double factor) {
    for (std::size_t lamp = 1; lamp < light.size(); ++lamp)
        light[lamp] = static_cast<float>(light[lamp] * factor);
    return light;
}

bool IsPatchInRange(const LightLevels& levels, const LightLevels& lowest, const LightLevels& highest) {
    return std::ranges::equal(levels, lowest, std::greater_equal{}) &&
           std::ranges::equal(levels, highest, std::less_equal{});
}

bool IsPatchNear(const LightLevels& levels, const LightLevels& reference, double tolerance) {
    return std::ranges::equal(levels, reference, [&](double level, double wanted) {
        return std::abs(level - wanted) <= tolerance;
    });
}

std::vector<LightColour> CalibrationSettings::GetLights() const {
    std::vector lights{kWhiteLight};
    if (m_bShootRed) lights.push_back(kRedLight);
    if (m_bShootGreen) lights.push_back(kGreenLight);
    if (m_bShootBlue) lights.push_back(kBlueLight);
    return lights;
}

int CalibrationSettings::ComputeIntegrationTime() const {
    float longest = 0;
    for (const LightColour colour : GetLights())
        longest = std::max(longest, m_Light[colour][0] + GetLongest(m_Light[colour]));
    // With the default lamps the longest is green at 200, which gives 300 with the margin. Short
    // lamp times still get 125.
    return std::max(static_cast<int>(m_fIntegrationMargin + longest), 125);
}

LightSetting CalibrationSettings::ScaleLamps(LightSetting light) const {
    for (std::size_t lamp = 1; lamp < m_LightModel.m_fLampScale.size(); ++lamp)
        light[lamp] /= m_LightModel.m_fLampScale[lamp];
    return light;
}

bool CalibrationSettings::ScaleColourLamps(const RoundLevels& levels, double target) {
    bool isInRange = true;
    std::array<float, 4> factors{1, 1, 1, 1};
    for (const LightColour colour : GetLights()) {
        if (colour == kWhiteLight) continue;
        // Each colour is judged by its own channel: red, number 1, by channel 0. At a target of
        // 0.5 a level of 0.25 doubles the lamp; an unusable level keeps the factor 1 and makes the
        // result false.
        const double level = levels[colour][colour - 1];
        isInRange = isInRange && IsUsable(level);
        if (IsUsable(level)) factors[colour] = static_cast<float>(target / level);
        m_Light[colour][colour] *= factors[colour];
    }
    LightSetting& white = m_Light[kWhiteLight];
    // White follows the colour lamps, so a red factor of 2 lengthens its first lamp by 1.5 only,
    // and its fourth by the mean of the green and red factors.
    white[1] *= (factors[kRedLight] + 1) / 2;
    white[2] *= factors[kGreenLight];
    white[3] *= factors[kBlueLight];
    white[4] *= (factors[kGreenLight] + factors[kRedLight]) / 2;
    return isInRange;
}

bool CalibrationSettings::BalanceWhiteLamps(LightLevels levels, const LightLevels& targets) {
    const bool isInRange = std::ranges::all_of(levels, IsUsable);
    LightSetting& white = m_Light[kWhiteLight];
    for (std::size_t i = 0; i < levels.size(); ++i) {
        // A channel is only brought to within a tenth of its target; the common factor below then
        // corrects the total. With targets of 0.5 and levels of 0.25, 0.5 and 0.5, the first lamp
        // grows by 1.8, then all grow by 1.5 / 1.45.
        const double wanted = std::clamp(levels[i], 0.9 * targets[i], 1.1 * targets[i]);
        if (levels[i] > 0) white[i + 1] = static_cast<float>(white[i + 1] * wanted / levels[i]);
        levels[i] = wanted;
    }
    white = white * (std::reduce(targets.begin(), targets.end()) / std::reduce(levels.begin(), levels.end()));
    return isInRange;
}

std::optional<LightColour> CalibrationSettings::CheckLightLevels(const RoundLevels& levels,
                                                                 const RoundLevels* reference) const {
    for (const LightColour colour : GetLights()) {
        const LightLevels& own = levels[colour];
        LightLevels lowest{0.15, 0.15, 0.15};
        LightLevels highest{0.9, 0.9, 0.9};
        // Under a coloured light the other two channels may be dark, but must not exceed 80% of
        // its own: with red at 0.5, green and blue may reach 0.4.
        for (int other = 0; other < 3 && colour != kWhiteLight; ++other) {
            if (other == colour - 1) continue;
            lowest[other] = 0;
            highest[other] = 0.8 * own[colour - 1];
        }
        const bool isGood =
            reference ? IsPatchNear(own, (*reference)[colour], colour == kWhiteLight ? 0.002 : 0.008)
                      : IsPatchInRange(own, lowest, highest);
        if (!isGood) return colour;
    }
    return std::nullopt;
}
