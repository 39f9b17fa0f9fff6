// What the measurement series share.
#pragma once

#include "engine/spare/service/run/run_helpers.h"

// Brackets a series in the data log, and gives the settings their white light back, however the series ends.
class CSeriesScope {
public:
    CSeriesScope(CCameraCalibration& calibration, const char* title, const char* closingTitle)
        : m_log(calibration.GetHost()),
          m_white(calibration.GetSettings().m_Light[kWhiteLight]),
          m_whiteBefore(m_white),
          m_closingTitle(closingTitle) {
        m_log.LogValue(title, true);
    }
    ~CSeriesScope() {
        m_white = m_whiteBefore;
        m_log.LogValue(m_closingTitle, true);
    }
    CSeriesScope(const CSeriesScope&) = delete;
    CSeriesScope& operator=(const CSeriesScope&) = delete;

private:
    CCalibrationLog& m_log;
    LightSetting& m_white;
    LightSetting m_whiteBefore;
    const char* m_closingTitle;
};

// The lamps alone, without a start delay.
inline LightSetting ScaleWithoutDelay(LightSetting light, double factor) {
    light[0] = 0;
    for (float& lamp : light)
        lamp = std::max(lamp, 0.0f);
    return light * factor;
}
