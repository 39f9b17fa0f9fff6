// The colour space of the classic chain's filters: a luminance between two colour differences that are near 0
// for grey.
#pragma once

#include "engine/colour/maths/color_matrix.h"
#include "engine/rawprocessing/rgb_image.h"

struct OpponentColor {
    float x;
    float luminance;
    float z;
};

class COpponentSpace {
public:
    // The last factor turns the rows of p into first minus second, second, and second minus third.
    // The rows of p each sum to about 1, so a grey of 10000 gives roughly -18, 10011 and 3.
    COpponentSpace() {
        const CColorMatrix p =
            CColorMatrix(1.8799, -1.5894, 0.71, -0.2258, 0.6903, 0.5357, 0.0344, -0.5927, 1.5584)
                .Multiply(CColorMatrix(0.5652, 0.283, 0.1514, 0.2822, 0.5864, 0.132, -0.015, 0.0353, 0.9804));
        m_forward = CColorMatrix(1, -1, 0, 0, 1, 0, 0, 1, -1).Multiply(p);
        m_inverse = m_forward.Inverse();
    }
    OpponentColor FromRgb(const std::uint16_t* rgb) const {
        const auto row = [&](int i) {
            return static_cast<float>(m_forward[i][0] * rgb[0] + m_forward[i][1] * rgb[1] +
                                      m_forward[i][2] * rgb[2]);
        };
        return {row(0), row(1), row(2)};
    }
    // Undoes FromRgb up to rounding. A colour changed in between can lie outside the range of a
    // sample, so each channel is clamped rather than left to wrap.
    void ToRgb(const OpponentColor& color, std::uint16_t* rgb) const {
        for (int i = 0; i < 3; ++i) {
            rgb[i] = ClampToSample(m_inverse[i][0] * color.x + m_inverse[i][1] * color.luminance +
                                   m_inverse[i][2] * color.z);
        }
    }

private:
    CColorMatrix m_forward;
    CColorMatrix m_inverse;
};
