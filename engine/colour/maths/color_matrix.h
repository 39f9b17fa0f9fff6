// 3 x 3 matrices and 3-vectors of doubles for the raw colour work. Plain values.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>

class CColorVector {
public:
    constexpr CColorVector() = default;
    constexpr CColorVector(double first, double second, double third) : m_values{first, second, third} {}
    constexpr CColorVector(const std::array<double, 3>& values) : m_values(values) {}
    constexpr CColorVector(const std::array<float, 3>& values) : m_values{values[0], values[1], values[2]} {}
    bool operator==(const CColorVector&) const = default;

    void Set(double first, double second, double third) { m_values = {first, second, third}; }
    constexpr double& operator[](std::size_t index) { return m_values[index]; }
    constexpr double operator[](std::size_t index) const { return m_values[index]; }
    const std::array<double, 3>& GetValues() const { return m_values; }
    std::array<float, 3> ToFloats() const;

    // Component by component.
    CColorVector Add(const CColorVector& other) const;
    CColorVector Subtract(const CColorVector& other) const;
    CColorVector Multiply(const CColorVector& other) const;
    CColorVector Divide(const CColorVector& other) const;
    double Max() const { return std::max({m_values[0], m_values[1], m_values[2]}); }

private:
    std::array<double, 3> m_values = {1, 1, 1};
};

// Row by row; matrix[i][j] is row i, column j. The identity unless it is given values.
class CColorMatrix {
public:
    constexpr CColorMatrix() = default;
    constexpr CColorMatrix(double m00, double m01, double m02, double m10, double m11, double m12, double m20,
                           double m21, double m22)
        : m_values{m00, m01, m02, m10, m11, m12, m20, m21, m22} {}
    constexpr CColorMatrix(const std::array<double, 9>& values) : m_values(values) {}
    CColorMatrix(const std::array<float, 9>& values) { std::ranges::copy(values, m_values.begin()); }
    static CColorMatrix Diagonal(double d0, double d1, double d2) { return {d0, 0, 0, 0, d1, 0, 0, 0, d2}; }
    static CColorMatrix FromColumns(const CColorVector& first, const CColorVector& second,
                                    const CColorVector& third);
    bool operator==(const CColorMatrix&) const = default;

    void Set(const std::array<double, 9>& values) { m_values = values; }
    constexpr double* operator[](std::size_t row) { return &m_values[3 * row]; }
    constexpr const double* operator[](std::size_t row) const { return &m_values[3 * row]; }
    const std::array<double, 9>& GetValues() const { return m_values; }
    std::array<float, 9> ToFloats() const;
    CColorVector GetRow(std::size_t row) const;
    CColorVector GetColumn(std::size_t column) const;
    void SetRow(std::size_t row, const CColorVector& values);
    void SetColumn(std::size_t column, const CColorVector& values);
    CColorVector GetRowSums() const { return Apply(CColorVector(1, 1, 1)); }

    double Determinant() const;
    CColorMatrix Transpose() const;
    // Of a singular matrix it holds infinities.
    CColorMatrix Inverse() const;
    // The identity when the matrix is singular or nearly so.
    CColorMatrix InverseChecked(bool& ok) const;

    CColorMatrix Add(const CColorMatrix& other) const;
    CColorMatrix Subtract(const CColorMatrix& other) const;
    // this x other.
    CColorMatrix Multiply(const CColorMatrix& other) const;
    CColorMatrix MultiplyInverse(const CColorMatrix& other) const { return Multiply(other.Inverse()); }
    CColorMatrix Scale(double factor) const;
    CColorMatrix ScaleColumns(const CColorVector& factors) const;
    CColorMatrix ScaleRows(const CColorVector& factors) const;
    CColorMatrix& operator+=(const CColorMatrix& other) { return *this = Add(other); }
    CColorMatrix& operator-=(const CColorMatrix& other) { return *this = Subtract(other); }
    CColorMatrix& operator*=(const CColorMatrix& other) { return *this = Multiply(other); }
    CColorMatrix& operator*=(double factor) { return *this = Scale(factor); }
    // Scales the columns so that every row sums to 1: white stays white.
    CColorMatrix NormalizeWhite() const { return ScaleColumns(Inverse().GetRowSums()); }

    constexpr CColorVector Apply(const CColorVector& color) const {
        const auto& m = m_values;
        return {m[0] * color[0] + m[1] * color[1] + m[2] * color[2],
                m[3] * color[0] + m[4] * color[1] + m[5] * color[2],
                m[6] * color[0] + m[7] * color[1] + m[8] * color[2]};
    }

private:
    std::array<double, 9> m_values = {1, 0, 0, 0, 1, 0, 0, 0, 1};
};

// For matrices that are kept as arrays. out = b x a: first a, then b is applied.
void MultiplyMatrix3(const std::array<double, 9>& a, std::array<double, 9>& out,
                     const std::array<double, 9>& b);
void InvertMatrix3InPlace(std::array<double, 9>& matrix);

// Blends every column toward its mean (all the way with a factor of 0), and keeps white.
CColorMatrix DesaturateMatrix(const CColorMatrix& matrix, double factor);

// The parabola through three points at x; outside of them, the value of the nearest one.
double QuadraticInterpolate(double x0, double y0, double x1, double y1, double x2, double y2, double x);
