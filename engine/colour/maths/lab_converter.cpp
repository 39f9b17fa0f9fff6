/*
 * Converts lines of 16-bit RGB to L*a*b* and back, and to a linear luma and chroma form and back.
 * On the way to L*a*b* a pixel passes the matrix and then Compress, which takes cube roots from a
 * table; on the way back LabToXYZ undoes the curve with Expand, and the inverse matrix gives RGB.
 * The matrix, its inverse and the white's L*a*b* belong together, so SetLabConversionMatrix
 * replaces all three. The signed channels are kept as 16-bit patterns in unsigned samples.
 */
#include "engine/colour/maths/lab_converter.h"

#include <cmath>

#include "engine/colour/maths/samples.h"

namespace {

// RGB samples divided by this are in the scale of the reference white.
constexpr double kSamplesPerUnit = 600;

// The table's entries are the cube roots of i / 65535, times the scale, as far as 16 bits reach.
constexpr std::size_t kCubeRootSize = 85397;
// The root of 1 is stored as 60000, which leaves room for values above white. An entry reaches
// 65535 where the value is (65535 / 60000)³, about 1.303, and that sets the table's size.
constexpr double kCubeRootScale = 60000;
constexpr double kCubeRootLimit = double{kCubeRootSize} / kFullScale;

// Below this the L*a*b* curve is a straight line.
constexpr double kEpsilon = 0.008856;
constexpr double kLineOffset = 16.0 / 116;

// The inverse of CLabConverter::Compress.
double Expand(double value) {
    // 6 / 29 is the cube root of kEpsilon, so the two branches change over at the same point as in
    // Compress. The factor is 3 * (6 / 29)², nearly 1 / 7.787.
    return value >= 6.0 / 29 ? value * value * value : (value - kLineOffset) * 0.12841854934601662;
}

inline std::uint16_t ToSignedSample(double value) {
    // The result stays within -32767 ... 32767, and a NaN ends up at -32767. The fraction is cut
    // off toward zero: -1.5 becomes -1, stored as 65535, which FromSignedSample reads as -1 again.
    const double clamped = value > -32766 ? (value < 32766 ? value : 32767) : -32767;
    return static_cast<std::uint16_t>(static_cast<std::int32_t>(clamped));
}

inline double FromSignedSample(std::uint16_t sample) {
    return static_cast<std::int16_t>(sample);
}

CColorMatrix DivideRows(const CColorMatrix& matrix, const CColorVector& divisors) {
    CColorMatrix result;
    for (std::size_t row = 0; row < 3; ++row) {
        // Divide works by component, so the row's divisor is repeated three times.
        result.SetRow(row, matrix.GetRow(row).Divide({divisors[row], divisors[row], divisors[row]}));
    }
    return result;
}

// Scaled so that neither the positive nor the negative elements of a row sum to more than 1.
CColorMatrix GetLumaChromaMatrix(const CLabConverter& converter) {
    const CColorMatrix matrix = DivideRows(converter.GetMatrix(), converter.GetWhite());
    double largest = 0;
    for (std::size_t row = 0; row < 3; ++row) {
        double positive = 0;
        double negative = 0;
        for (std::size_t column = 0; column < 3; ++column) {
            (matrix[row][column] > 0 ? positive : negative) += std::fabs(matrix[row][column]);
        }
        largest = std::max({largest, positive, negative});
    }
    // One divisor for all rows keeps their proportions to each other. If 0.9, 0.3, -0.2 is the row
    // with the largest sum, 1.2, it becomes 0.75, 0.25, -0.167.
    return DivideRows(matrix, {largest, largest, largest});
}

}  // namespace

// The table has to be filled before the matrix is set, because that computes the white's L*a*b*
// through Compress, which reads the table.
CLabConverter::CLabConverter(const CColorMatrix& matrix) : m_pCubeRoot(kCubeRootSize) {
    for (std::size_t i = 0; i < kCubeRootSize; ++i) {
        m_pCubeRoot[i] = ToSample(kCubeRootScale * std::pow(static_cast<double>(i) / kFullScale, 1.0 / 3));
    }
    SetLabConversionMatrix(matrix);
}

void CLabConverter::SetLabConversionMatrix(const CColorMatrix& matrix) {
    m_dMatrix = matrix;
    m_dInverse = matrix.Inverse();
    // The row sums of the scaled matrix are the XYZ of a pixel whose three samples are all at full
    // scale.
    m_dWhiteLab = XYZToLab(matrix.Scale(kFullScale / kSamplesPerUnit).GetRowSums());
}

double CLabConverter::CubeRoot(double value) const {
    if (value >= kCubeRootLimit) return std::pow(value, 1.0 / 3);
    // Written as a negation so that a NaN gives 0 too and never becomes an index.
    if (!(value > 0)) return 0;
    // Takes the entry at or below the value, without interpolation; the minimum guards the last
    // index against rounding close to the limit.
    return m_pCubeRoot[std::min(static_cast<std::size_t>(value * kFullScale), kCubeRootSize - 1)] /
           kCubeRootScale;
}

double CLabConverter::Compress(double value) const {
    // The line meets the cube root at kEpsilon: 7.787 * 0.008856 + 16 / 116 is about 0.2069, as is
    // the root.
    return value >= kEpsilon ? CubeRoot(value) : 7.787 * value + kLineOffset;
}

CColorVector CLabConverter::XYZToLab(const CColorVector& xyz) const {
    const CColorVector relative = xyz.Divide(kWhite);
    const double fy = Compress(relative[1]);
    return {relative[1] >= kEpsilon ? 116 * fy - 16 : 903.3 * relative[1], 500 * (Compress(relative[0]) - fy),
            200 * (fy - Compress(relative[2]))};
}

CColorVector CLabConverter::LabToXYZ(const CColorVector& lab) const {
    // Solves the formulas of XYZToLab backwards: 0.002 is 1 / 500 and 0.005 is 1 / 200, the
    // factors of a* and b*.
    const double fy = (lab[0] + 16) * (1.0 / 116);
    return {kWhite[0] * Expand(fy + 0.002 * lab[1]), kWhite[1] * Expand(fy),
            kWhite[2] * Expand(fy - 0.005 * lab[2])};
}

void CLabConverter::RGBLineToLab16(std::span<const std::uint16_t> rgb, std::span<std::uint16_t> lab) const {
    // The white and the sample scale are divided into the matrix once, so the loop gets relative
    // XYZ straight from the samples.
    const CColorMatrix matrix =
        DivideRows(DivideRows(m_dMatrix, kWhite), {kSamplesPerUnit, kSamplesPerUnit, kSamplesPerUnit});
    ForEachPixel(rgb, lab, [&](const std::uint16_t* source, std::uint16_t* destination) {
        const CColorVector xyz = matrix.Apply(LoadPixel(source));
        const double fy = Compress(xyz[1]);
        // L* times 655.35, so that 100 becomes 65535: 76020.6 is 116 * 655.35, 10485.6 is 16 *
        // 655.35 and 591977.655 is 903.3 * 655.35.
        destination[0] = ToSample(xyz[1] < kEpsilon ? 591977.655 * xyz[1] : 76020.6 * fy - 10485.6);
        // a* and b* are stored at 258 steps per unit (500 * 258 and 200 * 258), so 127 becomes
        // 32766; Lab16LineToRGB divides by the same 258.
        destination[1] = ToSignedSample(129000 * (Compress(xyz[0]) - fy));
        destination[2] = ToSignedSample(51600 * (fy - Compress(xyz[2])));
    });
}

void CLabConverter::Lab16LineToRGB(std::span<const std::uint16_t> lab, std::span<std::uint16_t> rgb) const {
    ForEachPixel(lab, rgb, [this](const std::uint16_t* source, std::uint16_t* destination) {
        const CColorVector color =
            m_dInverse.Apply(LabToXYZ({source[0] * (100.0 / kFullScale), FromSignedSample(source[1]) / 258,
                                       FromSignedSample(source[2]) / 258}));
        StorePixel({color[0] * kSamplesPerUnit, color[1] * kSamplesPerUnit, color[2] * kSamplesPerUnit},
                   destination);
    });
}

void RawToLumaChroma(const CLabConverter& converter, std::span<const std::uint16_t> source,
                     std::span<std::uint16_t> destination) {
    const CColorMatrix matrix = GetLumaChromaMatrix(converter);
    ForEachPixel(source, destination, [matrix](const std::uint16_t* rgb, std::uint16_t* channels) {
        const CColorVector xyz = matrix.Apply(LoadPixel(rgb));
        channels[0] = ToSample(xyz[1]);
        // Differences to luma, with the third channel taken the other way round. LumaChromaToRaw
        // therefore adds the first one to luma and subtracts the second.
        channels[1] = ToSignedSample(xyz[0] - xyz[1]);
        channels[2] = ToSignedSample(xyz[1] - xyz[2]);
    });
}

void LumaChromaToRaw(const CLabConverter& converter, std::span<const std::uint16_t> source,
                     std::span<std::uint16_t> destination) {
    // The matrix is derived again from the converter, so it must hold the same matrix and white as
    // when RawToLumaChroma ran.
    const CColorMatrix matrix = GetLumaChromaMatrix(converter).Inverse();
    ForEachPixel(source, destination, [matrix](const std::uint16_t* channels, std::uint16_t* rgb) {
        const double luma = channels[0];
        StorePixel(
            matrix.Apply({luma + FromSignedSample(channels[1]), luma, luma - FromSignedSample(channels[2])}),
            rgb);
    });
}
