/*
 * Does the arithmetic behind the colour vectors and matrices, and fits a parabola with it. Most
 * matrix operations are put together from rows, columns and the vectors' component-wise
 * operations, so they depend on the row-by-row storage only through a few accessors. Operations
 * return new values and leave their operands alone, apart from the setters and the two array
 * functions at the end.
 */
#include "engine/colour/maths/color_matrix.h"

#include <cmath>
#include <functional>

namespace {

// Serves vectors (3 values) and matrices (9) alike. The array that comes back turns into the
// caller's return type through the classes' implicit constructors.
template <std::size_t size, class Operation>
std::array<double, size> Combine(const std::array<double, size>& a, const std::array<double, size>& b,
                                 Operation operation) {
    std::array<double, size> result;
    std::ranges::transform(a, b, result.begin(), operation);
    return result;
}

template <std::size_t size>
std::array<float, size> Narrow(const std::array<double, size>& values) {
    std::array<float, size> result;
    std::ranges::transform(values, result.begin(), [](double value) { return static_cast<float>(value); });
    return result;
}

}  // namespace

std::array<float, 3> CColorVector::ToFloats() const {
    return Narrow(m_values);
}

CColorVector CColorVector::Add(const CColorVector& other) const {
    return Combine(m_values, other.m_values, std::plus());
}

CColorVector CColorVector::Subtract(const CColorVector& other) const {
    return Combine(m_values, other.m_values, std::minus());
}

CColorVector CColorVector::Multiply(const CColorVector& other) const {
    return Combine(m_values, other.m_values, std::multiplies());
}

// A zero divisor isn't caught: the component becomes infinite, or NaN for 0 / 0.
CColorVector CColorVector::Divide(const CColorVector& other) const {
    return Combine(m_values, other.m_values, std::divides());
}

CColorMatrix CColorMatrix::FromColumns(const CColorVector& first, const CColorVector& second,
                                       const CColorVector& third) {
    // Storage goes row by row, so the first elements of the three columns come first, then the
    // second ones.
    return {first[0], second[0], third[0], first[1], second[1], third[1], first[2], second[2], third[2]};
}

std::array<float, 9> CColorMatrix::ToFloats() const {
    return Narrow(m_values);
}

CColorVector CColorMatrix::GetRow(std::size_t row) const {
    return {m_values[3 * row], m_values[3 * row + 1], m_values[3 * row + 2]};
}

CColorVector CColorMatrix::GetColumn(std::size_t column) const {
    return {m_values[column], m_values[column + 3], m_values[column + 6]};
}

void CColorMatrix::SetRow(std::size_t row, const CColorVector& values) {
    for (std::size_t column = 0; column < 3; ++column)
        (*this)[row][column] = values[column];
}

void CColorMatrix::SetColumn(std::size_t column, const CColorVector& values) {
    for (std::size_t row = 0; row < 3; ++row)
        (*this)[row][column] = values[row];
}

// The rule of Sarrus.
double CColorMatrix::Determinant() const {
    const auto& [a, b, c, d, e, f, g, h, i] = m_values;
    return a * e * i + b * f * g + c * d * h - c * e * g - a * f * h - b * d * i;
}

CColorMatrix CColorMatrix::Transpose() const {
    return FromColumns(GetRow(0), GetRow(1), GetRow(2));
}

CColorMatrix CColorMatrix::Inverse() const {
    const auto& [a, b, c, d, e, f, g, h, i] = m_values;
    // The cofactors, already transposed: dividing them by the determinant gives the inverse. For
    // the diagonal matrix 2, 4, 5 the first element is 4 * 5 = 20, and 20 / 40 = 0.5.
    CColorMatrix inverse(e * i - f * h, c * h - b * i, b * f - c * e,  //
                         f * g - d * i, a * i - c * g, c * d - a * f,  //
                         d * h - e * g, b * g - a * h, a * e - b * d);
    const double determinant = Determinant();
    for (double& value : inverse.m_values)
        value /= determinant;
    return inverse;
}

CColorMatrix CColorMatrix::InverseChecked(bool& ok) const {
    // The limit is absolute, so the scale of the elements matters: a diagonal of 0.0005 has the
    // determinant 1.25e-10 and is rejected. The absolute value admits matrices with a negative
    // determinant; a NaN fails the comparison and gives the identity.
    ok = std::fabs(Determinant()) > 1e-9;
    return ok ? Inverse() : CColorMatrix();
}

CColorMatrix CColorMatrix::Add(const CColorMatrix& other) const {
    return Combine(m_values, other.m_values, std::plus());
}

CColorMatrix CColorMatrix::Subtract(const CColorMatrix& other) const {
    return Combine(m_values, other.m_values, std::minus());
}

CColorMatrix CColorMatrix::Multiply(const CColorMatrix& other) const {
    // Each column of the product is this matrix applied to that column of the other one. Applied
    // to a colour, the product therefore acts as other first and this matrix second.
    return FromColumns(Apply(other.GetColumn(0)), Apply(other.GetColumn(1)), Apply(other.GetColumn(2)));
}

CColorMatrix CColorMatrix::Scale(double factor) const {
    return ScaleColumns({factor, factor, factor});
}

CColorMatrix CColorMatrix::ScaleColumns(const CColorVector& factors) const {
    CColorMatrix result;
    for (std::size_t row = 0; row < 3; ++row)
        result.SetRow(row, GetRow(row).Multiply(factors));
    return result;
}

CColorMatrix CColorMatrix::ScaleRows(const CColorVector& factors) const {
    return Transpose().ScaleColumns(factors).Transpose();
}

void MultiplyMatrix3(const std::array<double, 9>& a, std::array<double, 9>& out,
                     const std::array<double, 9>& b) {
    // The product is finished in a temporary before it is assigned, so out may be the same array
    // as a or b.
    out = CColorMatrix(b).Multiply(a).GetValues();
}

void InvertMatrix3InPlace(std::array<double, 9>& matrix) {
    matrix = CColorMatrix(matrix).Inverse().GetValues();
}

CColorMatrix DesaturateMatrix(const CColorMatrix& matrix, double factor) {
    // The rows of the transpose are the columns, so these are the column means. A column of 0.6,
    // 0.3, 0 has the mean 0.3; with a factor of 0.5 the blend below makes it 0.45, 0.3, 0.15
    // before the white is normalized.
    const CColorVector means = matrix.Transpose().GetRowSums().Divide({3, 3, 3});
    const CColorMatrix gray = CColorMatrix::FromColumns(means, means, means).Transpose();
    return gray.Scale(1 - factor).Add(matrix.Scale(factor)).NormalizeWhite();
}

double QuadraticInterpolate(double x0, double y0, double x1, double y1, double x2, double y2, double x) {
    if (x == x1) return y1;
    // Pairs compare by x first, so the points may come in any order.
    const auto [lowest, highest] = std::minmax({std::pair(x0, y0), std::pair(x1, y1), std::pair(x2, y2)});
    if (x <= lowest.first) return lowest.second;
    if (x >= highest.first) return highest.second;
    // One row of x², x, 1 for each point; the inverse applied to the y values gives the parabola's
    // coefficients. The three x must differ here, or two rows are equal and there is no inverse.
    // The points (0, 0), (1, 1), (2, 4) give 1, 0, 0, hence 2.25 at x = 1.5.
    const CColorMatrix powers(x0 * x0, x0, 1, x1 * x1, x1, 1, x2 * x2, x2, 1);
    const CColorVector parabola = powers.Inverse().Apply({y0, y1, y2});
    return parabola[0] * x * x + parabola[1] * x + parabola[2];
}
