// Makes the colour profiles that the program ships, from published primaries, curves and ink colours.
//
//     make_profiles FOLDER
#include <lcms2.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <string>
#include <vector>

namespace {

constexpr const char* kCopyright = "Free of charge and free to use";
constexpr cmsCIExyY kD65 = {0.3127, 0.3290, 1.0};

// The profile keeps its own copy of the text, so the one made here is freed at once.
void SetText(cmsHPROFILE profile, cmsTagSignature tag, const std::string& text) {
    cmsMLU* texts = cmsMLUalloc(nullptr, 1);
    cmsMLUsetASCII(texts, "en", "US", text.c_str());
    cmsWriteTag(profile, tag, texts);
    cmsMLUfree(texts);
}

// Profiles of version 2 are read by everything that reads profiles.
bool Save(cmsHPROFILE profile, const std::string& folder, const std::string& fileName) {
    // The version comes before the texts because lcms chooses the form of a description tag by it.
    // The description is the file name without its ending: "sRGB Profile.icc" gives "sRGB
    // Profile".
    cmsSetProfileVersion(profile, 2.1);
    SetText(profile, cmsSigProfileDescriptionTag, fileName.substr(0, fileName.rfind('.')));
    SetText(profile, cmsSigCopyrightTag, kCopyright);
    const bool saved = cmsSaveProfileToFile(profile, (folder + "/" + fileName).c_str());
    // Save ends the life of the profile whether or not writing worked, so callers must not touch
    // or close it afterwards.
    cmsCloseProfile(profile);
    if (!saved) std::fprintf(stderr, "%s could not be written.\n", fileName.c_str());
    return saved;
}

// --- Curves and primaries

struct RGBProfile {
    const char* fileName;
    cmsProfileClassSignature deviceClass;
    cmsCIExyYTRIPLE primaries;
    double gamma;  // 0 for the curve of sRGB
};

// Red, green and blue as x, y, Y. The x and y matter here; how bright each primary is follows from
// the white point.
constexpr cmsCIExyYTRIPLE kStandardPrimaries = {{0.64, 0.33, 1}, {0.30, 0.60, 1}, {0.15, 0.06, 1}};
constexpr cmsCIExyYTRIPLE kWidePrimaries = {{0.64, 0.33, 1}, {0.21, 0.71, 1}, {0.15, 0.06, 1}};
// 2.19921875, which a fixed-point number with eight fractional bits holds exactly.
constexpr double kWideGamma = 563 / 256.0;

// What scanners and camera backs deliver until they have a measured profile; theirs are found by the names in
// the message catalogue. Film has made its colours strong already: the wide space would make them gaudy.
constexpr RGBProfile kRGBProfiles[] = {
    {"sRGB Profile.icc", cmsSigDisplayClass, kStandardPrimaries, 0},
    {"AdobeRGB1998.icc", cmsSigDisplayClass, kWidePrimaries, kWideGamma},
    {"Solvane Default.icm", cmsSigInputClass, kWidePrimaries, kWideGamma},
    {"Rolvenfax Birch.icm", cmsSigInputClass, kStandardPrimaries, kWideGamma},
    {"Rolvenfax Alder.icm", cmsSigInputClass, kStandardPrimaries, kWideGamma},
    {"Rolvenfax Cedar.icm", cmsSigInputClass, kStandardPrimaries, kWideGamma},
    {"Rolvenfax T55.icm", cmsSigInputClass, kStandardPrimaries, kWideGamma},
    {"Rolvenfax T50.icm", cmsSigInputClass, kStandardPrimaries, kWideGamma},
    {"Rolvenfax T20.icm", cmsSigInputClass, kStandardPrimaries, kWideGamma},
    {"Rolvenfax T70.icm", cmsSigInputClass, kStandardPrimaries, kWideGamma},
};

// Entries 0 to 41 lie on the straight part near black, the rest on the power curve. Dividing by
// 1023 makes the last entry exactly full light. Entry 512, a level of 0.5005, becomes a light of
// about 0.2145.
cmsToneCurve* MakeStandardCurve() {
    std::array<cmsUInt16Number, 1024> levels;
    for (std::size_t i = 0; i < levels.size(); ++i) {
        const double level = static_cast<double>(i) / (levels.size() - 1);
        const double light = level <= 0.04045 ? level / 12.92 : std::pow((level + 0.055) / 1.055, 2.4);
        levels[i] = static_cast<cmsUInt16Number>(std::lround(light * 65535));
    }
    return cmsBuildTabulatedToneCurve16(nullptr, levels.size(), levels.data());
}

bool MakeRGBProfile(const RGBProfile& description, const std::string& folder) {
    cmsToneCurve* curve =
        description.gamma > 0 ? cmsBuildGamma(nullptr, description.gamma) : MakeStandardCurve();
    // One curve serves all three channels. The profile copies it, so it is freed once, after the
    // profile exists.
    cmsToneCurve* const curves[] = {curve, curve, curve};
    const cmsHPROFILE profile = cmsCreateRGBProfile(&kD65, &description.primaries, curves);
    cmsFreeToneCurve(curve);
    // lcms creates the profile as one for a display, so input profiles need their class set here.
    cmsSetDeviceClass(profile, description.deviceClass);
    if (description.deviceClass == cmsSigDisplayClass) {
        // Displays of this version name their own white.
        cmsCIEXYZ white;
        // With Y = 1 this gives X = 0.3127 / 0.3290 = 0.9505 and Z = 0.3583 / 0.3290 = 1.0891. It
        // replaces the D50 white that lcms has written.
        cmsxyY2XYZ(&white, &kD65);
        cmsWriteTag(profile, cmsSigMediaWhitePointTag, &white);
    }
    return Save(profile, folder, description.fileName);
}

// D50 is the white of the connection space, so the gray axis needs no adaptation.
bool MakeGrayProfile(const std::string& folder) {
    cmsToneCurve* curve = cmsBuildGamma(nullptr, 2.2);
    const cmsHPROFILE profile = cmsCreateGrayProfile(cmsD50_xyY(), curve);
    cmsFreeToneCurve(curve);
    return Save(profile, folder, "Generic Gray Profile.icm");
}

// --- Four inks on coated paper

using Inks = std::array<double, 4>;

// A null white point means D50 to lcms, here and in ToLab; both must use the same white to be each
// other's inverse.
cmsCIEXYZ ToXYZ(const cmsCIELab& lab) {
    cmsCIEXYZ color;
    cmsLab2XYZ(nullptr, &color, &lab);
    return color;
}

cmsCIELab ToLab(const cmsCIEXYZ& color) {
    cmsCIELab lab;
    cmsXYZ2Lab(nullptr, &lab, &color);
    return lab;
}

// Predicts printed colours: each mixture of inks covers its fraction of the paper, and light spreads between
// them.
class Press {
public:
    Press() {
        // CIE L*a*b* of the solid inks and their overprints on coated paper, as the offset standard has them.
        const cmsCIELab solids[8] = {{93, 0, -3},  {54, -36, -49}, {46, 72, -5}, {24, 16, -45},
                                     {87, -6, 90}, {49, -66, 24},  {46, 67, 47}, {23, 0, 0}};
        // The paper must be known before the first call of GetSharesOfPaper, which divides by it.
        m_paper = ToXYZ(solids[0]);
        const std::array<double, 3> whites = {cmsD50_XYZ()->X, cmsD50_XYZ()->Y, cmsD50_XYZ()->Z};
        const std::array<double, 3> blackShares = GetSharesOfPaper({16, 0, 0});
        // The index holds the inks as bits: 1 cyan, 2 magenta, 4 yellow, so entry 3 is cyan with
        // magenta. Adding 8 puts black on top. There the exponent 0.35 pulls the lower layer's
        // share towards 1: a share of 0.1 counts as 0.45. Paper itself has shares of 1 and so
        // becomes D50 white.
        for (std::size_t i = 0; i < 8; ++i) {
            const std::array<double, 3> shares = GetSharesOfPaper(solids[i]);
            for (std::size_t k = 0; k < 3; ++k) {
                // Stored as roots, so that Print can add them up directly and raise the sum to
                // kSpread just once.
                m_solids[i][k] = std::pow(shares[k] * whites[k], 1 / kSpread);
                // Black hides most of what lies below it.
                m_solids[i + 8][k] =
                    std::pow(blackShares[k] * std::pow(shares[k], 0.35) * whites[k], 1 / kSpread);
            }
        }
    }

    // Relative to the paper.
    cmsCIELab Print(const Inks& inks) const {
        std::array<double, 3> sums{};
        // The gain is zero for no ink and full ink and largest at one half: 0.5 becomes 0.5 + 4 *
        // 0.08 * 0.25 = 0.58.
        std::array<double, 4> covered;
        for (std::size_t i = 0; i < 4; ++i) {
            // Dots grow on the press, most in the middle tones.
            covered[i] = inks[i] + 4 * kDotGain * inks[i] * (1 - inks[i]);
        }
        // Treats the inks' dots as lying independently of each other, so a mixture's share is the
        // product of what its inks cover and the others leave bare. The 16 shares add up to 1.
        // With cyan alone at 0.5, bare paper has 0.42 and solid cyan 0.58.
        for (std::size_t mixture = 0; mixture < 16; ++mixture) {
            double share = 1;
            for (std::size_t i = 0; i < 4; ++i) {
                share *= mixture >> i & 1 ? covered[i] : 1 - covered[i];
            }
            for (std::size_t k = 0; k < 3; ++k) {
                sums[k] += share * m_solids[mixture][k];
            }
        }
        return ToLab({std::pow(sums[0], kSpread), std::pow(sums[1], kSpread), std::pow(sums[2], kSpread)});
    }

    const cmsCIEXYZ& GetPaper() const { return m_paper; }

private:
    // Above 1, mixtures come out darker than the plain average of their parts: half white and half
    // perfect black gives 0.5 to the power 1.7, about 0.31 instead of 0.5.
    static constexpr double kSpread = 1.7;
    static constexpr double kDotGain = 0.08;

    std::array<double, 3> GetSharesOfPaper(const cmsCIELab& lab) const {
        const cmsCIEXYZ color = ToXYZ(lab);
        return {color.X / m_paper.X, color.Y / m_paper.Y, color.Z / m_paper.Z};
    }

    cmsCIEXYZ m_paper;
    // By the inks' bits; black is the highest.
    std::array<std::array<double, 3>, 16> m_solids;
};

// Finds the inks for a colour, or for the nearest one that can be printed.
class Separation {
public:
    // The perceptual way makes the light of all colours fit between darkest print and paper, which hardly
    // shows in the middle tones. The colorimetric one keeps what can be printed and loses the darkest tones.
    Separation(const Press& press, bool perceptual)
        : m_press(press), m_darkest(press.Print(kDarkest).L), m_perceptual(perceptual) {}

    // The result depends on the call before as well, through `m_last`. Lightness is settled first,
    // because the amount of black is derived from it.
    Inks Separate(cmsCIELab target) {
        target.L = m_perceptual ? FitLightness(target.L) : std::max(target.L, m_darkest);
        if (m_perceptual) KeepBlue(target);
        const double chroma = std::hypot(target.a, target.b);
        // Black ink takes over the dark neutral tones.
        const double depth = std::clamp((62 - target.L) / (62 - m_darkest), 0.0, 1.0);
        // Black is a wish that the search may depart from. Halfway down, a neutral tone asks for
        // 0.9 * 0.354 = 0.32; at a chroma of 50 the last factor, 0.37, reduces that to 0.12.
        const double black = kDarkest[3] * std::pow(depth, 1.5) * std::exp(-chroma * chroma / 2500);
        const Inks guess = {0.5, 0.5, 0.5, black};
        // The search finds the best inks near its start, which need not be the best of all. A
        // second start from the previous result helps adjacent table points get similar inks. On a
        // tie the fixed guess wins.
        const Inks fromGuess = Improve(guess, target, black);
        const Inks fromNeighbour = Improve(m_last, target, black);
        m_last = Distance(fromNeighbour, target, black) < Distance(fromGuess, target, black) ? fromNeighbour
                                                                                             : fromGuess;
        return m_last;
    }

private:
    double FitLightness(double lightness) const {
        // Scales light, not L*: a Y of 0 becomes the darkest print and 1 stays 1. If the darkest
        // were 0.01, a Y of 0.18 would become 0.188. Building a gray from the D50 white then turns
        // Y back into L*.
        const double darkest = ToXYZ({m_darkest, 0, 0}).Y;
        const double light = darkest + ToXYZ({lightness, 0, 0}).Y * (1 - darkest);
        return ToLab({light * cmsD50_XYZ()->X, light, light * cmsD50_XYZ()->Z}).L;
    }

    // Blue that loses chroma along a line of equal hue looks violet: these lines should bend there.
    static void KeepBlue(cmsCIELab& color) {
        constexpr double kBlue = -1.02;
        const double hue = std::atan2(color.b, color.a);
        const double chroma = std::hypot(color.a, color.b);
        // Near 1 around -1.02 radians and practically 0 by the ends of the atan2 range, so the
        // jump between -pi and pi does not show.
        const double nearness = std::exp(-std::pow((hue - kBlue) / 0.45, 2));
        // Turns the hue by at most 0.3 radians and leaves chroma as it is. At hue -1.02 and chroma
        // 50 the turn is 0.15, giving -1.17.
        const double turned = hue - 0.3 * nearness * std::min(chroma / 100, 1.0);
        color.a = chroma * std::cos(turned);
        color.b = chroma * std::sin(turned);
    }

    // Three full inks' worth in all. It sets the darkest lightness and the largest amount of black
    // to aim for; the search itself limits each ink just to the range 0 to 1.
    static constexpr Inks kDarkest = {0.75, 0.68, 0.67, 0.90};
    using Differences = std::array<double, 7>;

    // Hue matters more than chroma when a colour is out of reach. The last ones keep the amounts of ink
    // steady.
    Differences GetDifferences(const Inks& inks, const cmsCIELab& target, double black) const {
        const cmsCIELab lab = m_press.Print(inks);
        const double chroma = std::hypot(target.a, target.b);
        // x and y point in the direction of the target's hue. Near gray that direction means
        // nothing, so the a axis stands in.
        const double x = chroma > 1 ? target.a / chroma : 1;
        const double y = chroma > 1 ? target.b / chroma : 0;
        const double a = lab.a - target.a;
        const double b = lab.b - target.b;
        const double hueWeight = 1 + 0.5 * std::min(chroma / 50, 1.0);
        const double chromaWeight = 1 - 0.5 * std::min(chroma / 100, 1.0);
        // The a and b error is split along the target's hue, which is chroma, and across it, which
        // is hue. For a target of (60, 80) and a print of (48, 64) the chroma error is -20, halved
        // to -10, and the hue error 0. Four inks can reach one colour in many ways; the terms for
        // black and ink amounts settle which is taken.
        return {lab.L - target.L,
                (a * x + b * y) * chromaWeight,
                (b * x - a * y) * hueWeight,
                (inks[3] - black) * 6,
                inks[0] * 0.3,
                inks[1] * 0.3,
                inks[2] * 0.3};
    }

    double Distance(const Inks& inks, const cmsCIELab& target, double black) const {
        double sum = 0;
        for (const double difference : GetDifferences(inks, target, black)) {
            sum += difference * difference;
        }
        return sum;
    }

    // Damped least squares between no ink and full ink.
    Inks Improve(Inks inks, const cmsCIELab& target, double black) const {
        // Damping starts at 1, falls after a success and grows after a failure, which shortens the
        // next step. Seven failures in a row from the start reach 8^7, over two million, and end
        // the search.
        double damping = 1;
        double distance = Distance(inks, target, black);
        for (int round = 0; round < 30 && damping < 1e6; ++round) {
            const Differences now = GetDifferences(inks, target, black);
            std::array<Differences, 4> slopes;
            for (std::size_t i = 0; i < 4; ++i) {
                Inks moved = inks;
                // The probe moves inwards from either limit, so Print never sees an ink below 0 or
                // above 1. The slope is divided by the signed step.
                const double step = moved[i] > 0.5 ? -1e-4 : 1e-4;
                moved[i] += step;
                slopes[i] = GetDifferences(moved, target, black);
                for (std::size_t k = 0; k < now.size(); ++k) {
                    slopes[i][k] = (slopes[i][k] - now[k]) / step;
                }
            }
            const Inks next = Step(inks, now, slopes, damping);
            const double nextDistance = Distance(next, target, black);
            // A step that does not help is dropped, so the result is never worse than the start.
            if (nextDistance < distance) {
                const bool done = distance - nextDistance < 1e-7;
                inks = next;
                distance = nextDistance;
                damping /= 5;
                if (done) break;
            } else {
                damping *= 8;
            }
        }
        return inks;
    }

    // Solves for the step that best cancels the differences if they changed in straight lines,
    // with damping added to hold it short.
    static Inks Step(const Inks& inks, const Differences& now, const std::array<Differences, 4>& slopes,
                     double damping) {
        // An ink at its limit that wants to go further stays where it is.
        std::array<bool, 4> free;
        std::array<double, 4> pull;
        for (std::size_t i = 0; i < 4; ++i) {
            // Pull points the way in which the sum of squares falls; a positive one asks for more
            // of this ink.
            pull[i] = 0;
            for (std::size_t k = 0; k < now.size(); ++k) {
                pull[i] -= slopes[i][k] * now[k];
            }
            free[i] = !(inks[i] <= 0 && pull[i] < 0) && !(inks[i] >= 1 && pull[i] > 0);
        }
        double matrix[4][5];
        for (std::size_t i = 0; i < 4; ++i) {
            for (std::size_t j = 0; j < 4; ++j) {
                matrix[i][j] = 0;
                for (std::size_t k = 0; free[i] && free[j] && k < now.size(); ++k) {
                    matrix[i][j] += slopes[i][k] * slopes[j][k];
                }
            }
            // A held ink gets the row "1 * step = 0". For the others, damping keeps the diagonal
            // positive, which lets the elimination below do without exchanging rows.
            matrix[i][i] = free[i] ? matrix[i][i] + damping : 1;
            matrix[i][4] = free[i] ? pull[i] : 0;
        }
        // Clears each column above and below the diagonal, leaving one division per ink. The
        // factor is taken before the row changes, as the first column touched is the one it comes
        // from.
        for (std::size_t i = 0; i < 4; ++i) {
            for (std::size_t row = 0; row < 4; ++row) {
                if (row == i) continue;
                const double factor = matrix[row][i] / matrix[i][i];
                for (std::size_t column = i; column < 5; ++column) {
                    matrix[row][column] -= factor * matrix[i][column];
                }
            }
        }
        Inks next;
        for (std::size_t i = 0; i < 4; ++i) {
            next[i] = std::clamp(inks[i] + matrix[i][4] / matrix[i][i], 0.0, 1.0);
        }
        return next;
    }

    // The press must outlive the separation.
    const Press& m_press;
    double m_darkest;
    bool m_perceptual;
    Inks m_last = {0.5, 0.5, 0.5, 0};
};

// Returning true lets lcms go on to the next table point. The colour is relative to the paper, so
// no ink gives a lightness of 100.
cmsInt32Number SamplePrint(const cmsUInt16Number in[], cmsUInt16Number out[], void* press) {
    Inks inks;
    for (std::size_t i = 0; i < 4; ++i) {
        inks[i] = in[i] / 65535.0;
    }
    const cmsCIELab lab = static_cast<const Press*>(press)->Print(inks);
    cmsFloat2LabEncodedV2(out, &lab);
    return true;
}

// Lightness fills the whole table, so that white is one of its points and gets no ink.
cmsInt32Number SampleSeparation(const cmsUInt16Number in[], cmsUInt16Number out[], void* separation) {
    cmsCIELab lab;
    cmsLabEncoded2FloatV2(&lab, in);
    // Replaces the decoded lightness to match the curves of MakeLabCurves: 65535 is 100 here,
    // where the version 2 decoding would give 100.39. The a and b values keep that decoding.
    lab.L = in[0] / 655.35;
    const Inks inks = static_cast<Separation*>(separation)->Separate(lab);
    for (std::size_t i = 0; i < 4; ++i) {
        out[i] = static_cast<cmsUInt16Number>(std::lround(inks[i] * 65535));
    }
    return true;
}

// Takes over `inputCurves`: the pipeline owns them once inserted and frees them with itself. Three
// inputs mean Lab to four inks, otherwise inks to Lab. The sampler sees values as they are after
// the input curves.
void WriteTable(cmsHPROFILE profile, cmsTagSignature tag, cmsStage* inputCurves, cmsUInt32Number side,
                cmsSAMPLER16 sampler, void* source) {
    const cmsUInt32Number inputs = cmsStageInputChannels(inputCurves);
    const cmsUInt32Number outputs = inputs == 3 ? 4 : 3;
    cmsPipeline* pipeline = cmsPipelineAlloc(nullptr, inputs, outputs);
    cmsStage* table = cmsStageAllocCLut16bit(nullptr, side, inputs, outputs, nullptr);
    cmsStageSampleCLut16bit(table, sampler, source, 0);
    // Curves, table, curves is the order that a version 2 table tag can hold; the null output
    // curves change nothing.
    cmsPipelineInsertStage(pipeline, cmsAT_END, inputCurves);
    cmsPipelineInsertStage(pipeline, cmsAT_END, table);
    cmsPipelineInsertStage(pipeline, cmsAT_END, cmsStageAllocToneCurves(nullptr, outputs, nullptr));
    cmsWriteTag(profile, tag, pipeline);
    cmsPipelineFree(pipeline);
}

// Profiles of this version write a lightness of 100 as 0xFF00.
cmsStage* MakeLabCurves() {
    // With 258 entries the points lie 65535 / 257 = 255 apart, so 0xFF00 = 256 * 255 falls exactly
    // on entry 256, which gives 65535. Entry 257 is held at that limit. The straight curves return
    // their input and have the same length because the tag stores one length for all.
    std::array<cmsUInt16Number, 258> lightness;
    std::array<cmsUInt16Number, 258> straight;
    for (std::size_t i = 0; i < lightness.size(); ++i) {
        lightness[i] = static_cast<cmsUInt16Number>(std::min<std::size_t>(i * 65535 / 256, 65535));
        straight[i] = static_cast<cmsUInt16Number>(i * 255);
    }
    cmsToneCurve* const curves[] = {
        cmsBuildTabulatedToneCurve16(nullptr, lightness.size(), lightness.data()),
        cmsBuildTabulatedToneCurve16(nullptr, straight.size(), straight.data()),
        cmsBuildTabulatedToneCurve16(nullptr, straight.size(), straight.data()),
    };
    cmsStage* stage = cmsStageAllocToneCurves(nullptr, 3, curves);
    for (cmsToneCurve* curve : curves) {
        cmsFreeToneCurve(curve);
    }
    return stage;
}

bool MakeCMYKProfile(const std::string& folder) {
    const cmsHPROFILE profile = cmsCreateProfilePlaceholder(nullptr);
    // Needed before the tables are written, as lcms chooses their form by the version; the setting
    // in Save comes too late for them.
    cmsSetProfileVersion(profile, 2.1);
    cmsSetDeviceClass(profile, cmsSigOutputClass);
    cmsSetColorSpace(profile, cmsSigCmykData);
    cmsSetPCS(profile, cmsSigLabData);
    Press press;
    cmsWriteTag(profile, cmsSigMediaWhitePointTag, &press.GetPaper());
    WriteTable(profile, cmsSigAToB0Tag, cmsStageAllocToneCurves(nullptr, 4, nullptr), 9, SamplePrint, &press);
    // What a print looks like does not depend on the rendering intent, so all three share one
    // table.
    cmsLinkTag(profile, cmsSigAToB1Tag, cmsSigAToB0Tag);
    cmsLinkTag(profile, cmsSigAToB2Tag, cmsSigAToB0Tag);
    Separation perceptual(press, true);
    // An odd 25 points a side puts neutral a and b on the middle one, to within rounding. The
    // saturation intent shares this table.
    WriteTable(profile, cmsSigBToA0Tag, MakeLabCurves(), 25, SampleSeparation, &perceptual);
    cmsLinkTag(profile, cmsSigBToA2Tag, cmsSigBToA0Tag);
    // A new object starts with its own `m_last`, untouched by the perceptual run.
    Separation colorimetric(press, false);
    WriteTable(profile, cmsSigBToA1Tag, MakeLabCurves(), 25, SampleSeparation, &colorimetric);
    return Save(profile, folder, "Generic CMYK Profile.icm");
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fprintf(stderr, "Usage: make_profiles FOLDER\n");
        return 2;
    }
    const std::string folder = argv[1];
    // The first failure stops all further profiles, here and in the loop, and leads to exit code
    // 1; wrong arguments give 2. The folder must exist, as nothing here creates it.
    bool made = MakeGrayProfile(folder) && MakeCMYKProfile(folder);
    for (const RGBProfile& description : kRGBProfiles) {
        made = made && MakeRGBProfile(description, folder);
    }
    return made ? 0 : 1;
}
