// Curves through a few pixels, which carry a picture across a damaged place, and the small matrices that they
// are computed with.
#pragma once

#include <array>
#include <cstdint>

// Matrices are n x n doubles, row by row, with n up to 4.
double Determinant(std::int32_t n, const double* matrix);
// The determinant without one row and one column; the sign is the caller's.
double Cofactor(std::int32_t n, const double* matrix, std::int32_t row, std::int32_t column);
void Transpose(std::int32_t n, double* matrix);
// False when the matrix has no inverse; the result is untouched then.
bool Invert(double* result, const double* matrix, std::int32_t n);

using RepairPixel = std::array<std::uint16_t, 3>;

// For each channel the coefficients a, b, c, d of a t^3 + b t^2 + c t + d.
using CubicSet = std::array<std::array<double, 4>, 3>;

// The straight line through two pixels.
CubicSet FitLine(std::int32_t position1, const RepairPixel& pixel1, std::int32_t position2,
                 const RepairPixel& pixel2);
// Four pixels at growing positions. A blend factor of 1 runs the curve through all of them; less bends it
// towards the inner two, and 0 is the straight line through these.
bool FitCubic(double blendFactor, const std::array<RepairPixel, 4>& pixels,
              const std::array<std::int32_t, 4>& positions, CubicSet& curves);
RepairPixel EvaluateCubic(double t, const CubicSet& curves);
