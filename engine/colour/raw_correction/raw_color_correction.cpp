/*
 * Holds the settings of a raw correction and applies them to lines, forward and back. The matrix
 * and the tone table are prepared beforehand, so that a line needs only matrix arithmetic and
 * lookups. Once m_bLocked is set, the setters here leave both as they are, while the chroma limits
 * can still change.
 */
#include "engine/colour/raw_correction/raw_color_correction.h"

#include "engine/colour/raw_correction/pixel_steps.h"
#include "engine/imagemodel/preferences/camera_preferences.h"

CRawColorCorrection::CRawColorCorrection(const CColorMatrix& matrix, double gamma)
    : m_dMatrix(matrix), m_pToneTable(kFullScale + 1) {
    // Without preferences the defaults of ChromaLimits stay.
    if (gCameraPreferences) {
        SetDesaturationLimits(gCameraPreferences->m_fToneParam1, gCameraPreferences->m_fToneParam2);
    }
    // Equal ends and power 1 make the gamma constant.
    CRawColorCorrection::BuildToneTable(gamma, gamma, 1);
}

void CRawColorCorrection::SetMatrix(const CColorMatrix& matrix) {
    if (!m_bLocked) m_dMatrix = matrix;
}

// Works on the current matrix, so the gains of repeated calls multiply.
void CRawColorCorrection::ScaleColumns(const CColorVector& gains) {
    SetMatrix(m_dMatrix.ScaleColumns(gains));
}

void CRawColorCorrection::SetShadowParameters(const CColorVector& lumaWeights, double limit, double range) {
    m_limits.lumaWeights = lumaWeights;
    m_limits.shadowLimit = limit;
    m_limits.shadowRange = range;
}

void CRawColorCorrection::SetDesaturationLimits(double low, double high) {
    m_limits.desatLow = low;
    m_limits.desatHigh = high;
}

void CRawColorCorrection::BuildToneTable(double low, double high, double power) {
    // Recorded even when the lock keeps the old table.
    m_dToneLow = low;
    m_dToneHigh = high;
    m_dTonePower = power;
    if (m_bLocked) return;
    const double rise = high > low ? high - low : 0;
    for (std::size_t i = 0; i < m_pToneTable.size(); ++i) {
        const double x = static_cast<double>(i) / kFullScale;
        // With low 1.8, high 2.8 and power 1, entry 13107 has x = 0.2 and gamma 2, and becomes
        // 29308. A high end not above the low one leaves the gamma at low.
        const double gamma = (power > 1 ? std::pow(x, power) : x) * rise + low;
        m_pToneTable[i] = ToSample(std::pow(x, 1 / gamma) * kFullScale);
    }
    m_bToneTableSorted = std::ranges::is_sorted(m_pToneTable);
}

double CRawColorCorrection::ApplyToneTable(double fraction) const {
    if (fraction <= 0) return 0;
    if (fraction >= 1) return 1;
    return static_cast<double>(m_pToneTable[ToSample(fraction * kFullScale)]) / kFullScale;
}

// Interpolates between the first entry above the level and the one before it.
double CRawColorCorrection::InverseTone(std::uint16_t level) const {
    // Ensures that the entry found below is not the first, so above[-1] exists.
    if (level < m_pToneTable.front()) return 0;
    const auto above =
        m_bToneTableSorted
            ? std::ranges::upper_bound(m_pToneTable, level)
            : std::ranges::find_if(m_pToneTable, [=](std::uint16_t entry) { return level < entry; });
    if (above == m_pToneTable.end()) return 1;
    const double below = above[-1];
    // The entry before is at most the level and the one above is greater, so the divisor is
    // positive. If entries 10 and 11 are 100 and 104, level 101 gives 10.25 / 65535.
    return ((level - below) / (*above - below) + static_cast<double>(above - m_pToneTable.begin() - 1)) /
           kFullScale;
}

bool CRawColorCorrection::CopyIfBypassed(std::span<std::uint16_t> destination,
                                         std::span<const std::uint16_t> source) {
    if (!GetCameraPreferences().m_bColorDebug) return false;
    CopyLine(destination, source);
    return true;
}

void CRawColorCorrection::CorrectLine(std::span<std::uint16_t> destination,
                                      std::span<const std::uint16_t> source) {
    if (CopyIfBypassed(destination, source)) return;
    // The empty blend leaves strong colours as the matrix and the shadow step made them.
    CorrectPixels(*this, destination, source, [](CColorVector&, const CColorVector&) {});
}

void CRawColorCorrection::InverseCorrectLine(std::span<std::uint16_t> pixels) const {
    const CColorMatrix inverse = m_dMatrix.Inverse();
    // All three channels are read before the pixel is stored, which lets the line be its own
    // destination. Chroma removed by the shadow and desaturation steps does not come back.
    ForEachPixel(pixels, pixels, [&](const std::uint16_t* toned, std::uint16_t* output) {
        const auto linear = [&](int channel) { return InverseTone(toned[channel]) * kFullScale; };
        StorePixel(inverse.Apply({linear(0), linear(1), linear(2)}), output);
    });
}
