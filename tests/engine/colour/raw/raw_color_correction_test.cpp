// Each raw colour correction beside a plain reference that takes one pixel through the rules.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

#include "engine/colour/raw_correction/hue_sectors.h"
#include "engine/colour/raw_correction/spectral_model.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

using Samples = std::vector<std::uint16_t>;
using Color = std::array<double, 3>;
// From a source pixel to what goes into the tone table.
using Reference = std::function<Color(Color)>;

// The rows of this matrix and of kB to kE each add up to 1, so all five leave grey unchanged. The
// neutral patch test depends on that.
const CColorMatrix kMain(1.64, -0.97, 0.33, -0.36, 1.81, -0.45, 0.0, -0.75, 1.75);
const CColorMatrix kB(1.2, -0.3, 0.1, 0.1, 1.3, -0.4, -0.2, 0.1, 1.1);
const CColorMatrix kC(0.9, 0.2, -0.1, -0.1, 1.2, -0.1, 0.2, -0.5, 1.3);
const CColorMatrix kD(0.7, 0.1, 0.2, 0.3, 0.8, -0.1, 0.1, 0.2, 0.7);
const CColorMatrix kE(1.1, 0.3, -0.4, -0.3, 1.1, 0.2, 0.3, -0.2, 0.9);
const CColorMatrix kAdobeRGB(1.96254, -0.61069, -0.34138, -0.97876, 1.91616, 0.03342, 0.0287, -0.14068,
                             1.34925);
const CColorMatrix kOwnColors(2.101844, -0.762729, -0.319876, -0.961713, 1.963008, -0.043307, 0.039874,
                              -0.147949, 1.344998);
const CColorMatrix kEditionSensor(0.491766, 0.485867, -0.013432, 0.165812, 0.929231, -0.095043, 0.008305,
                                  -0.209424, 1.026028);

Color Times(const CColorMatrix& m, Color p) {
    return m.Apply(p).GetValues();
}

// Bright and dark, nearly grey, and with channels that are zero.
Samples MakePixels() {
    // A fixed seed gives the same pixels in each run, so a failure can be repeated.
    std::mt19937 random(3);
    Samples pixels = {0, 0, 0, 900, 0, 0, 0, 900, 0, 0, 0, 900, 65535, 65535, 65534};
    for (int i = 0; i < 6000; ++i) {
        // The shift runs from 16 to 24, which puts the brightest possible level anywhere from
        // 65535 down to 255.
        const unsigned shift = 16 + i % 9, gray = random() >> shift;
        // Each fourth pixel is nearly grey: its channels lie at most a fifth below a common level,
        // so the subtraction cannot go below zero. The others are three independent levels.
        for (int c = 0; c < 3; ++c)
            pixels.push_back(i % 4 ? random() >> shift : gray - random() % (gray / 5 + 1));
    }
    return pixels;
}

// Applies the main matrix, then pulls dark colours towards their own luminance. The limits and
// weights have to match those in Configure.
Color MatrixAndShadows(Color p) {
    Color c = Times(kMain, p);
    const double y = 0.3 * c[0] + 0.6 * c[1] + 0.1 * c[2];
    // The share of colour is taken from the luminance after the matrix. At 100 or less the pixel
    // becomes grey, 700 gives 0.5, and from 1200 on the colour is kept whole.
    const double k = y >= 1200 ? 1 : y > 100 ? (y - 100) / 1200 : 0;
    for (double& value : c)
        value = k * value + (1 - k) * y;
    return c;
}

// How much of the pixel is grey; 0 or less when it has enough chroma.
double GrayShare(Color p) {
    // Chroma is the largest distance from the mean, relative to the mean. For 1040, 1000, 960 it
    // is 0.04, so the grey share is (0.09 - 0.04) / 0.07 = 0.71. Black divides zero by zero here,
    // but that result is dropped in the return.
    const double mean = (p[0] + p[1] + p[2]) / 3;
    const double chroma =
        std::max({std::abs(p[0] - mean), std::abs(p[1] - mean), std::abs(p[2] - mean)}) / mean;
    return mean == 0 ? 0 : std::min((0.09 - chroma) / (0.09 - 0.02), 1.0);
}

using Blends = std::vector<std::pair<double, CColorMatrix>>;

// Builds the reference for one kind of sensor. getBlends receives the source channels and returns
// weights with their matrices, in the order in which they are applied.
Reference WithBlends(std::function<Blends(double, double, double)> getBlends) {
    return [=](Color p) {
        Color c = MatrixAndShadows(p);
        // A pixel with any grey share is mixed with the mean of its source channels and gets no
        // blends at all.
        if (const double k = GrayShare(p); k > 0) {
            for (double& value : c)
                value = k * ((p[0] + p[1] + p[2]) / 3) + (1 - k) * value;
            return c;
        }
        // Each blend works on the result of the one before, so the order in the list matters. A
        // weight of zero or less leaves the colour alone, and so does the undefined weight that
        // black gives.
        for (auto [t, matrix] : getBlends(p[0], p[1], p[2])) {
            for (int i = 0; i < 3 && t > 0; ++i) {
                t = std::min(t, 1.0);
                // Softens what is out of range before mixing: -1000 becomes -100 and 75535 becomes
                // 70535. This happens only when a blend applies; otherwise the value reaches the
                // tone lookup unlimited.
                const double limited = c[i] < 0 ? c[i] * 0.1 : c[i] > 65535 ? (c[i] + 65535) / 2 : c[i];
                // The blend matrix is applied to the source pixel, not to the colour corrected so
                // far.
                c[i] = t * Times(matrix, p)[i] + (1 - t) * limited;
            }
        }
        return c;
    };
}

class RawColorCorrectionTest : public testing::Test {
protected:
    CCameraPreferences preferences;
    MemoryStreamFactory factory;

    void SetUp() override {
        ResetApplicationStandIn();
        // The corrections read their preferences through this global, so it is set before a test
        // builds one.
        gCameraPreferences = &preferences;
        preferences.m_nOutputColors = OutputColors::kAdobeRGB;
    }
    // The preferences end with the fixture, and the global must not point to them afterwards.
    void TearDown() override { gCameraPreferences = nullptr; }

    // Gives a correction the same numbers that the reference functions use. A change here needs
    // the same change there.
    static void Configure(CRawColorCorrection& correction) {
        correction.SetShadowParameters({0.3, 0.6, 0.1}, 100, 1200);
        correction.SetDesaturationLimits(0.02, 0.09);
        correction.SetMatrixB(kB);
        correction.SetMatrixC(kC);
        correction.SetMatrixD(kD);
        correction.SetMatrixE(kE);
    }

    // Another order of operations may tip a truncation.
    static void ExpectLike(CRawColorCorrection&& correction, const Reference& reference) {
        Configure(correction);
        const Samples source = MakePixels();
        // The line is corrected in place, so a copy of the source stays behind for the reference.
        Samples line = source;
        correction.CorrectLine(line, line);
        // Looks up the correction's own table, so a wrong table would go unnoticed here; the tone
        // table test covers that.
        const auto tone = [&](double level) {
            return correction.GetToneTable()[static_cast<int>(std::clamp(level, 0.0, 65535.0))];
        };
        for (std::size_t i = 0; i < line.size(); ++i) {
            // Steps back to the first channel of the pixel that sample i belongs to.
            const std::uint16_t* const p = &source[i - i % 3];
            const double expected = reference({double(p[0]), double(p[1]), double(p[2])})[i % 3];
            // A result of 99.9999999 or 100 may fall on either of two table entries, and both are
            // accepted.
            ASSERT_THAT(line[i], testing::AnyOf(tone(expected - 1e-6), tone(expected + 1e-6)))
                << p[0] << " " << p[1] << " " << p[2];
        }
    }

    // Unlike ExpectLike, this writes into a separate line and leaves the source untouched.
    static Samples Correct(CRawColorCorrection& correction, const Samples& source) {
        Samples line(source.size());
        correction.CorrectLine(line, source);
        return line;
    }

    // Stores the colour map under the name that the edition back's correction looks for. It has to
    // be written before the correction that should use it is built.
    void WriteColorMap(const std::string& text) {
        CFileSpec file;
        file.AppendToName("Colormaps");
        file.AppendToName("LUTTablemarlo.xml");
        factory.WriteFile(file, std::vector<std::uint8_t>(text.begin(), text.end()));
    }
};

TEST_F(RawColorCorrectionTest, BaseClass) {
    // Configure sets the matrices B to E here too, but the base class must not use them.
    ExpectLike(CRawColorCorrection(kMain, 1.8), WithBlends([](double, double, double) { return Blends(); }));
    CRawColorCorrection correction(kMain.Scale(0.5), 2.2);
    EXPECT_EQ(Correct(correction, Samples(3, 65535)), Samples(3, 65535));
    // Set after the correction was built, so the switch must take effect on a correction that
    // already exists.
    preferences.m_bColorDebug = true;
    EXPECT_EQ(Correct(correction, {1, 2, 3}), Samples({1, 2, 3}));
}

TEST_F(RawColorCorrectionTest, ToneTableAndItsInverse) {
    CRawColorCorrection correction(kMain, 2);
    // The square root gives 32767.75 and the table truncates.
    EXPECT_EQ(correction.GetToneTable()[16384], 32767);
    // At a quarter the gamma is 2 + 8 / 4, and with a power of 2 it is 2 + 8 / 16.
    correction.BuildToneTable(2, 10, 0.46);
    EXPECT_NEAR(correction.ApplyToneTable(0.25), std::pow(0.25, 1 / 4.0), 1e-4);
    correction.BuildToneTable(2, 10, 2);
    EXPECT_NEAR(correction.ApplyToneTable(0.25), std::pow(0.25, 1 / 2.5), 1e-4);

    Samples line = Correct(correction, {9000, 5000, 3000});
    // Undoes both the tone table and the matrix. The levels in between were truncated, hence the
    // tolerance of 2.
    correction.InverseCorrectLine(line);
    EXPECT_THAT(std::vector<double>(line.begin(), line.end()),
                testing::Pointwise(testing::DoubleNear(2), {9000.0, 5000.0, 3000.0}));
    // Takes a 16-bit level but returns a fraction of full scale.
    EXPECT_EQ(correction.InverseTone(65535), 1);

    CRawColorCorrectionKodak withToe(2, kMain);
    withToe.BuildToneTable(2, 2, 1);
    // A plain gamma of 2 would give 809 at this level; the toe lowers it to 362.
    EXPECT_EQ(withToe.GetToneTable()[10], 1810 / 5);
}

TEST_F(RawColorCorrectionTest, SensorKinds1And2) {
    ExpectLike(CRawColorCorrectionPhilips(1.8, kMain), WithBlends([](double r, double g, double b) {
                   double warm = 0;
                   // Only a pixel whose red is the largest channel can be warm. For 6000, 2000,
                   // 2000 the first part is 1 - 0.7 = 0.3 and the term adds 0.6, so the weight is
                   // 0.9.
                   if (g < r && b < r) {
                       warm = 2 * r / (g + b) / 3 - 0.7;
                       // The term is zero when blue is 0.7 of green and grows with blue. Green of
                       // 100 or less is left out, which also keeps a division by zero from
                       // counting.
                       if (const double term = 2 * (b - g) / g + 0.6; g > 100 && term > 0) warm += term;
                   }
                   // The blue weight starts where blue exceeds the sum of green and red, so it
                   // cannot meet a warm one.
                   return Blends{{warm, kB}, {b / (g + r) - 1, kE}};
               }));
}

TEST_F(RawColorCorrectionTest, SensorKind3) {
    ExpectLike(CRawColorCorrectionKodak(1.8, kMain), WithBlends([](double r, double g, double b) {
                   // Orange is strongest at a green to red ratio of 0.4 and ends at 0.1 and 0.7.
                   double orange = g < r && b < g ? 1 - std::abs(g / r - 0.4) * 3.3333333333333335 : 0;
                   // Blue above half of green weakens orange. For 1000, 400, 300 the ratio gives
                   // 1, m is 0.5, and the weight ends at 0.5.
                   if (const double m = (1 - b / g) * 2; orange > 0 && m < 1) orange *= m;
                   // Against the mean of the other two channels, red starts at 1.75 times and is
                   // full at 4.25, blue runs from 2.25 to 4.75, and green from 1 to 2. Orange and
                   // red can both apply to one pixel, so orange has to stay first.
                   return Blends{{orange, kC},
                                 {r / ((g + b) / 2) * 0.4 - 0.7, kB},
                                 {b / ((g + r) / 2) * 0.4 - 0.9, kE},
                                 {2 * g / (b + r) - 1, kD}};
               }));
}

TEST_F(RawColorCorrectionTest, SensorKinds4And6InEachMethod) {
    ExpectLike(CRawColorCorrectionKAF_16802C(1.8, kMain), WithBlends([](double r, double g, double b) {
                   // Red starts at twice its weighted neighbours and is full at three times, blue
                   // runs from 1.2 to 2.2. Green has a much steeper start, from 0.6 to about 0.77
                   // of the sum of red and blue.
                   return Blends{{r / (0.7 * g + 0.3 * b) - 2, kB},
                                 {b / (0.7 * g + 0.3 * r) - 1.2, kE},
                                 {6 * g / (r + b) - 3.6, kD}};
               }));
    const std::pair<ColorMethod, CColorMatrix> methods[] = {
        {ColorMethod::kSingleMatrix,
         {0.647967, 0.337186, -0.020953, 0.240772, 0.906682, -0.147454, 0.028989, -0.281321, 1.077242}},
        {ColorMethod::kSectorsOptimized, kKAF16802Sectors.optimized[0].Scale(1.4)},
        {ColorMethod::kSectorsFilmCurve, kKAF16802Sectors.filmCurve[0].Scale(1.4)}};
    preferences.SetGammas(2.2, 2.205, 1);
    for (const auto& method : methods) {
        preferences.m_nColorMethod = method.first;
        // These methods leave out shadows, grey and blends. Every pixel is expected to pass
        // through entry 0 of the sector matrices, whichever sector it lies in.
        ExpectLike(CRawColorCorrectionKAF_16802C(1.8, kMain),
                   [&](Color p) { return Times(kAdobeRGB, Times(method.second, p)); });
    }
    // Exchanging the channels in a circle moves a colour by four sectors: 3, 7 and 11.
    EXPECT_EQ(SectorOf({900, 300, 100}), 3u);
    EXPECT_EQ(SectorOf({100, 900, 300}), 11u);
    EXPECT_EQ(SectorOf({300, 100, 900}), 7u);
}

TEST_F(RawColorCorrectionTest, SimpleCorrection) {
    preferences.m_fGammaHigh = 1;
    CSimpleColorCorrection correction(kMain, 2);
    Configure(correction);
    // The reference below stays with kMain, so this call must not change the result.
    correction.SetMatrix(kB);
    correction.BuildToneTable(1, 1, 1);
    const std::span<const std::uint16_t> curve = correction.GetToneTable();
    // The curve lowers the shadows and lifts the middle and bright levels. The gamma of 2 is not
    // part of it and follows as the square root at the end.
    EXPECT_EQ(curve[655], 403);
    EXPECT_EQ(curve[10001], 16230);
    EXPECT_EQ(curve[49151], 62496);

    const Samples source = MakePixels();
    const Samples line = Correct(correction, source);
    for (std::size_t i = 0; i < line.size(); i += 3) {
        const Color p = {double(source[i]), double(source[i + 1]), double(source[i + 2])};
        Color c = MatrixAndShadows(p);
        // Grey is the mean of the corrected channels here, while the other corrections take that
        // of the source.
        const double gray = (c[0] + c[1] + c[2]) / 3;
        // A dark pixel, with a sum below 300, becomes fully grey as soon as it has any grey share.
        const double k = GrayShare(p) <= 0 ? 0 : p[0] + p[1] + p[2] < 300 ? 1 : GrayShare(p);
        for (double& value : c)
            value = std::floor(std::clamp(k * gray + (1 - k) * value, 0.0, 65535.0));
        const double most = std::max({c[0], c[1], c[2]});
        for (int channel = 0; channel < 3; ++channel) {
            // From 32769 on, all channels are scaled by the factor of the largest, which keeps
            // their ratios. With 49151 as the largest the factor is 62496 / 49151, so a channel of
            // 20000 becomes 25430.
            const double curved =
                most < 32769 ? curve[int(c[channel])] : std::floor(curve[int(most)] / most * c[channel]);
            ASSERT_NEAR(line[i + channel], std::sqrt(curved / 65535) * 65535, 2) << i;
        }
    }
}

TEST_F(RawColorCorrectionTest, EditionBackInEachMethod) {
    const CColorVector gains(1.5, 1, 1.2);
    // Builds the reference for the edition back. It converts to luminance and two chromas, lets
    // map change the chromas, and converts back.
    const auto withMap = [&](std::function<std::pair<double, double>(double, double)> map) -> Reference {
        return [=](Color p) {
            const auto [y, cb, cr] =
                Times({0.2989, 0.5866, 0.1145, -0.1687, -0.3312, 0.5, 0.5, -0.4183, -0.0816},
                      Times(kAdobeRGB, Times(kEditionSensor.ScaleColumns(gains), p)));
            // Black has no relative chroma and would divide by zero below.
            if (y == 0) return Color{};
            // The chromas are taken relative to the luminance in steps of a twentieth, so a map
            // acts alike on bright and dark pixels. The limits stay just inside -13 to 53 and -19
            // to 34.
            const auto [u, v] =
                map(std::clamp(20 * cb / y, -12.9999, 52.9999), std::clamp(20 * cr / y, -18.99999, 33.9999));
            return Color{y * (0.999864 + (1.502204 * v + 0.07056 * u) / 20),
                         y * (1.000105 - (0.701659 * v + 0.446779 * u) / 20),
                         y * (0.999823 + (0.007912 * v + 1.768413 * u) / 20)};
        };
    };
    const Reference unmapped = withMap([](double u, double v) { return std::pair(u, v); });
    ExpectLike(CMarloColorCorrection(kMain, gains, 2), unmapped);

    // A grid of 2 x 2 from (-1, 0) that exchanges and doubles the two chromas.
    std::string table;
    // Four numbers make one grid point: the two chromas, then what they become. The first chroma
    // runs fastest; (-1, 1) becomes (2, -2).
    for (const int value : {-1, 0, 0, -2, 0, 0, 0, 0, -1, 1, 2, -2, 0, 1, 2, 0})
        table += "<real>" + std::to_string(value) + "</real>";
    const auto mapFile = [&](int rows) {
        return "<plist><dict><key>Cb</key><integer>2</integer><key>Cr</key><integer>" + std::to_string(rows) +
               "</integer><key>LUTTable</key><array>" + table + "</array></dict></plist>";
    };
    WriteColorMap(mapFile(2));
    // Chromas outside the grid take the value at its edge, so (0.5, 3) becomes (2, 0).
    ExpectLike(CMarloColorCorrection(kMain, gains, 2), withMap([](double u, double v) {
                   return std::pair(2 * std::clamp(v, 0.0, 1.0), 2 * std::clamp(u, -1.0, 0.0));
               }));
    // Three rows would need six points, but the table holds four. The map is refused whole and the
    // result is as without a file.
    WriteColorMap(mapFile(3));
    ExpectLike(CMarloColorCorrection(kMain, gains, 2), unmapped);

    // The single matrix brings its own output colours, while the sector matrices are followed by
    // Adobe RGB.
    const std::pair<ColorMethod, CColorMatrix> methods[] = {
        {ColorMethod::kSingleMatrix, kOwnColors.Multiply(kEditionSensor)},
        {ColorMethod::kSectorsOptimized, kAdobeRGB.Multiply(kEditionSectors.optimized[0])},
        {ColorMethod::kSectorsFilmCurve, kAdobeRGB.Multiply(kEditionSectors.filmCurve[0])}};
    for (const auto& method : methods) {
        preferences.m_nColorMethod = method.first;
        ExpectLike(CMarloColorCorrection(kMain, gains, 2),
                   [&](Color p) { return Times(method.second.ScaleColumns(gains), p); });
    }
    preferences.m_nColorMethod = ColorMethod::kNoCorrection;
    CMarloColorCorrection none(kMain, 2);
    EXPECT_EQ(Correct(none, {1, 2, 3}), Samples({1, 2, 3}));
}

TEST_F(RawColorCorrectionTest, ANeutralPatchStaysNeutralAtEveryTemperature) {
    for (double kelvin = 2000; kelvin <= 12000; kelvin += 1000) {
        // With a gamma of 1 the tone table keeps the level, so 20000 can be expected back.
        CRawColorCorrection base(kMain, 1);
        CRawColorCorrectionPhilips first(1, kMain);
        CRawColorCorrectionKodak third(1, kMain);
        CRawColorCorrectionKAF_16802C fourth(1, kMain);
        for (CRawColorCorrection* correction :
             std::initializer_list<CRawColorCorrection*>{&base, &first, &third, &fourth}) {
            Configure(*correction);
            correction->SetReferenceTemperature(4500);
            correction->AdaptToTemperature(kelvin);
            // A neutral pixel has a grey share of 1 and gets the mean of its source, which would
            // hide a tinted matrix. The row sums are therefore checked as well.
            const Samples gray = Correct(*correction, Samples(3, 20000));
            EXPECT_THAT(gray, testing::Each(gray[0])) << kelvin;
            EXPECT_NEAR(gray[0], 20000, 1);
            // Makes sure that the adaptation did something, since an unchanged matrix would pass
            // the other checks.
            EXPECT_NE(correction->GetMatrix(), kMain);
            // So does the matrix by itself; that of kind 3 was measured, and nearly does.
            EXPECT_THAT(correction->GetMatrix().GetRowSums().GetValues(),
                        testing::Each(testing::DoubleNear(1, correction == &third ? 0.06 : 1e-9)))
                << kelvin;
        }
        // Both were set to 4500. The base class ends at 5700 whatever the temperature, while kind
        // 1 takes over the new one.
        EXPECT_EQ(base.GetReferenceTemperature(), 5700);
        EXPECT_EQ(first.GetReferenceTemperature(), kelvin);
    }
    EXPECT_NEAR(CRawColorCorrectionKodak(1, kMain).GetSensorMatrix(5700, 3170)[2][2], 1.551961014, 1e-9);
}

TEST_F(RawColorCorrectionTest, EstimatesTheTemperatureOfANeutralPatch) {
    // Adds up what each channel receives from daylight through the sensor filter and returns the
    // gains that level the channels. Sums of 2, 4 and 1 would give 2, 1 and 4.
    const auto gainsUnder = [](const CRawColorCorrection& correction, double kelvin) {
        CColorVector sums(0, 0, 0);
        for (double wavelength = 400; wavelength <= 650; wavelength += 10) {
            const double power = DaylightPower(kelvin, wavelength, OpticalFilter::kSensor);
            sums = sums.Add(correction.GetSensitivity(wavelength).Multiply({power, power, power}));
        }
        return CColorVector(sums.Max(), sums.Max(), sums.Max()).Divide(sums);
    };
    const CRawColorCorrection base(kMain, 2);
    EXPECT_EQ(base.EstimateTemperature(gainsUnder(base, 3215)), 3215);
    const CRawColorCorrectionKodak mapped(2, kMain);
    // This kind maps its estimate onto a scale of its own, so daylight of 5000 is reported as
    // 5520.
    EXPECT_DOUBLE_EQ(mapped.EstimateTemperature(gainsUnder(mapped, 5000)), 5520);
    EXPECT_EQ(mapped.GetSensitivity(606), CColorVector(1.1, 0, 0.05));
    // Between the rows of 640, 650 and 660 nm.
    EXPECT_NEAR(CRawColorCorrectionPhilips(2, kMain).GetChannelResponse(654)[0], 0.1576, 1e-6);
}

}  // namespace
