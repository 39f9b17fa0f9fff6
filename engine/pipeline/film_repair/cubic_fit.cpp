/*
 * Computes smooth curves through pixels by solving for their coefficients. FitCubic sets up a
 * matrix of the powers of four positions, Invert solves it by cofactors, and the inverse times the
 * pixel values gives one cubic per channel for EvaluateCubic. Determinant and Cofactor call each
 * other with ever smaller matrices.
 */
#include "engine/pipeline/film_repair/cubic_fit.h"

#include <algorithm>
#include <cmath>
#include <utility>

// Expands along the first row with alternating signs: for 1, 2, 3, 4 that is 1 * 4 - 2 * 3 = -2.
double Determinant(std::int32_t n, const double* matrix) {
    if (n == 1) return matrix[0];
    double sum = 0;
    for (std::int32_t column = 0; column < n; ++column) {
        const double term = matrix[column] * Cofactor(n, matrix, 0, column);
        sum += column % 2 == 0 ? term : -term;
    }
    return sum;
}

double Cofactor(std::int32_t n, const double* matrix, std::int32_t row, std::int32_t column) {
    // Nine entries hold what a 4 x 4 matrix leaves, which limits n to 4.
    std::array<double, 9> minor;
    double* entry = minor.data();
    for (std::int32_t i = 0; i < n; ++i) {
        for (std::int32_t j = 0; j < n; ++j) {
            if (i != row && j != column) *entry++ = matrix[i * n + j];
        }
    }
    return Determinant(n - 1, minor.data());
}

void Transpose(std::int32_t n, double* matrix) {
    for (std::int32_t i = 0; i < n; ++i) {
        // Stopping short of the diagonal swaps each pair once; a full loop would swap it back.
        for (std::int32_t j = 0; j < i; ++j) {
            std::swap(matrix[i * n + j], matrix[j * n + i]);
        }
    }
}

bool Invert(double* result, const double* matrix, std::int32_t n) {
    const double determinant = Determinant(n, matrix);
    // Written as a negation, the test also turns away a determinant that isn't a number.
    if (!(std::abs(determinant) > 1e-9)) return false;
    for (std::int32_t i = 0; i < n; ++i) {
        for (std::int32_t j = 0; j < n; ++j) {
            // Row and column are exchanged, as the inverse needs the transposed cofactors. The
            // result must not share memory with the matrix, which is read to the end.
            const double cofactor = n == 1 ? 1 : Cofactor(n, matrix, j, i);
            result[i * n + j] = ((i + j) % 2 == 0 ? cofactor : -cofactor) / determinant;
        }
    }
    return true;
}

CubicSet FitLine(std::int32_t position1, const RepairPixel& pixel1, std::int32_t position2,
                 const RepairPixel& pixel2) {
    CubicSet line;
    for (std::size_t channel = 0; channel < 3; ++channel) {
        const double start = pixel1[channel];
        // The positions must differ. Values 100 at 10 and 200 at 20 give slope 10 and constant 0.
        const double slope = (pixel2[channel] - start) / (position2 - position1);
        line[channel] = {0, 0, slope, start - slope * position1};
    }
    return line;
}

bool FitCubic(double blendFactor, const std::array<RepairPixel, 4>& pixels,
              const std::array<std::int32_t, 4>& positions, CubicSet& curves) {
    if (blendFactor <= 0) {
        curves = FitLine(positions[1], pixels[1], positions[2], pixels[2]);
        return true;
    }

    std::array<double, 16> powers;
    for (std::size_t i = 0; i < 4; ++i) {
        const double x = positions[i];
        powers[4 * i] = x * x * x;
        powers[4 * i + 1] = x * x;
        powers[4 * i + 2] = x;
        powers[4 * i + 3] = 1;
    }
    std::array<double, 16> inverse;
    // Two equal positions make two equal rows and so no inverse; the curves are untouched then.
    if (!Invert(inverse.data(), powers.data(), 4)) return false;

    const double blend = std::min(blendFactor, 1.0);
    for (std::size_t channel = 0; channel < 3; ++channel) {
        const double left = pixels[1][channel];
        const double right = pixels[2][channel];
        // The outer pixels are drawn towards their inner neighbours: 200 beside 100 counts as 150
        // at a blend of 0.5.
        const std::array<double, 4> values{left + blend * (pixels[0][channel] - left), left, right,
                                           right + blend * (pixels[3][channel] - right)};
        for (std::size_t i = 0; i < 4; ++i) {
            curves[channel][i] = 0;
            for (std::size_t j = 0; j < 4; ++j) {
                curves[channel][i] += inverse[4 * i + j] * values[j];
            }
        }
    }
    return true;
}

RepairPixel EvaluateCubic(double t, const CubicSet& curves) {
    RepairPixel pixel;
    for (std::size_t channel = 0; channel < 3; ++channel) {
        const auto& [a, b, c, d] = curves[channel];
        pixel[channel] = static_cast<std::uint16_t>(std::clamp(((a * t + b) * t + c) * t + d, 0.0, 65535.0));
    }
    return pixel;
}
