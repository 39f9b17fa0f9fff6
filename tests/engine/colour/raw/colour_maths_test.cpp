/*
 * Checks the mathematics beneath the colour corrections against values worked out by hand or
 * published. The matrix tests fix the order of the factors and what happens without an inverse.
 * The Lab tests run lines in place and back again, and the spectrum tests compare illuminants and
 * filters at single wavelengths.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/colour/maths/illuminant_spectrum.h"
#include "engine/colour/maths/lab_converter.h"
#include "engine/colour/raw_correction/spectral_model.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;
using Samples = std::vector<std::uint16_t>;

TEST(ColorMatrixTest, MultipliesInvertsAndKeepsWhite) {
    const CColorMatrix a(2, 1, 0, 0, 1, 3, 1, 0, 1);
    const CColorMatrix b(0, 1, 0, 1, 0, 0, 0, 0, 2);
    EXPECT_EQ(a.Multiply(b), CColorMatrix(1, 2, 0, 1, 0, 6, 0, 1, 2));
    std::array<double, 9> product;
    // The right factor is passed first and the left one last, with the result between them.
    MultiplyMatrix3(b.GetValues(), product, a.GetValues());
    EXPECT_EQ(product, a.Multiply(b).GetValues());
    // The determinant is 5, so all the terms are fifths.
    EXPECT_EQ(a.Inverse(), CColorMatrix(0.2, -0.2, 0.6, 0.6, 0.4, -1.2, -0.2, 0.2, 0.4));
    // Scales the columns by the inverse applied to (1, 1, 1), here 0.6, -0.2 and 0.4, after which
    // each row adds up to 1.
    EXPECT_THAT(a.NormalizeWhite().GetValues(),
                Pointwise(DoubleNear(1e-12), {1.2, -0.2, 0.0, 0.0, -0.2, 1.2, 0.6, 0.0, 0.4}));
    EXPECT_THAT(DesaturateMatrix(CColorMatrix(), 0.7).GetRow(1).GetValues(),
                Pointwise(DoubleNear(1e-12), {0.1, 0.8, 0.1}));
    bool ok = true;
    // A determinant of 1e-10 counts as singular, and the identity is returned instead of huge
    // terms.
    EXPECT_EQ(CColorMatrix::Diagonal(1e-5, 1e-5, 1).InverseChecked(ok), CColorMatrix());
    EXPECT_FALSE(ok);
    EXPECT_NEAR(QuadraticInterpolate(1, 1, 2, 4, 4, 16, 3), 9, 1e-9);
    // Points may come in falling order. Beyond the last one its value is held: 16, not 25.
    EXPECT_EQ(QuadraticInterpolate(4, 16, 2, 4, 1, 1, 5), 16);
}

TEST(LabConverterTest, ConvertsLinesInPlace) {
    const CLabConverter converter;
    Samples line = {65535, 65535, 65535};
    RawToLumaChroma(converter, line, line);
    // Chroma is signed but kept in unsigned samples, so -5446 is stored as 60090.
    EXPECT_THAT(line, ElementsAre(60088, 2491, std::uint16_t(-5446)));
    LumaChromaToRaw(converter, line, line);
    EXPECT_THAT(line, ElementsAre(65533, 65534, 65533));

    // The matrix of sRGB, whose red is 53.2, 80.1, 67.2; 60000 is white.
    const CLabConverter srgb({0.4124, 0.3576, 0.1805, 0.2126, 0.7152, 0.0722, 0.0193, 0.1192, 0.9505});
    // The second pixel has a Y of about 0.003 of white, where Lab follows its straight part
    // instead of the cube root.
    const Samples pixels = {60000, 0, 0, 100, 200, 300, 20000, 30000, 50000};
    line = pixels;
    srgb.RGBLineToLab16(line, line);
    EXPECT_NEAR(line[0] / 655.35, 53.23, 0.05);
    EXPECT_NEAR(line[1] / 258.0, 80.11, 0.05);
    EXPECT_NEAR(line[2] / 258.0, 67.22, 0.05);
    srgb.Lab16LineToRGB(line, line);
    for (std::size_t i = 0; i < line.size(); ++i)
        EXPECT_NEAR(line[i], pixels[i], 12) << i;
    EXPECT_THAT(srgb.XYZToLab(CLabConverter::kWhite).GetValues(),
                Pointwise(DoubleNear(0.01), {100.0, 0.0, 0.0}));
}

TEST(IlluminantSpectrumTest, HasThePublishedSpectra) {
    CIlluminantSpectrum d65(CIlluminantSpectrum::Type::kDaylight);
    // The powers come in steps of 10 nm without interpolation: 304.9 takes the value at 300 and
    // 305 that at 310. Outside the table the end values are held.
    d65.SetTemperature(6504);
    for (const auto& [wavelength, power] :
         {std::pair(200.0, 0.03), {304.9, 0.03}, {305, 3.29}, {460, 117.81}, {700, 71.61}, {900, 60.31}}) {
        EXPECT_NEAR(d65.GetSpectralPower(wavelength), power, 0.1) << wavelength;
    }
    EXPECT_NEAR(DaylightLocus(7504).x, 0.2990, 1e-4);
    const CIlluminantSpectrum a(CIlluminantSpectrum::Type::kBlackBody);
    // Illuminant A is published relative to 100 at 560 nm, hence the division.
    EXPECT_NEAR(100 * a.GetSpectralPower(700) / a.GetSpectralPower(560), 198.26, 0.1);

    EXPECT_DOUBLE_EQ(FilterTransmission(325, OpticalFilter::kPlain), 0.5);
    EXPECT_DOUBLE_EQ(FilterTransmission(650, OpticalFilter::kPlain), 0.5);
    EXPECT_DOUBLE_EQ(FilterTransmission(575, OpticalFilter::kSensor), 0.79);
    // On the parabola through the last three points.
    EXPECT_NEAR(FilterTransmission(700, OpticalFilter::kSensor), -0.0338, 1e-4);
}

}  // namespace
