// The fixed formulas between colour spaces. All divisions and conversions truncate.
#include <algorithm>
#include <cmath>
#include <vector>

#include "common/hot_loop.h"
#include "engine/colour/color_manager.h"

namespace {

constexpr std::int32_t kMaximum = 16383;
constexpr std::int32_t kLevels = kMaximum + 1;

// Negative results become 0 and large ones 16383, so the result also serves as an index into the
// tables.
std::uint16_t Clamp(std::int32_t level) {
    return static_cast<std::uint16_t>(std::clamp(level, 0, kMaximum));
}

// Samples are treated as square roots of light. Level 8192 has the square 4096.25, stored as 4096,
// and gamma turns 4096 into 8191: truncation can cost a level on the way there and back.
struct Tables {
    Tables() : linear(kLevels), linear14(kLevels), gamma(kLevels), cubeRoot(kLevels) {
        for (std::int32_t level = 0; level < kLevels; ++level) {
            const double share = level / double{kMaximum};
            linear[level] = static_cast<float>(share * share);
            linear14[level] = static_cast<std::uint16_t>(linear[level] * kMaximum);
            gamma[level] = Clamp(static_cast<std::int32_t>(std::sqrt(share) * kMaximum));
            cubeRoot[level] = static_cast<float>(std::cbrt(share));
        }
    }

    // The square of a level from 0 to 1, and the same in 14 bits; the way back in 14 bits.
    std::vector<float> linear;
    std::vector<std::uint16_t> linear14;
    std::vector<std::uint16_t> gamma;
    // Indexed by a linear value in 14 bits, while the root itself runs from 0 to 1. The steps are
    // coarse near black, where LabRoot() calculates instead.
    std::vector<float> cubeRoot;
};

const Tables& GetTables() {
    // Built at the first call, once even if several threads arrive together, and constant
    // afterwards, so that lines can be converted in parallel without a lock.
    static const Tables tables;
    return tables;
}

std::int32_t Linear14(const Tables& tables, std::uint16_t level) {
    // A 16-bit word can hold more than 14 bits. Larger values, such as 20000, are read as 16383
    // rather than beyond the table.
    return tables.linear14[std::min<std::int32_t>(level, kMaximum)];
}

float Linear(const Tables& tables, std::uint16_t level) {
    return tables.linear[std::min<std::int32_t>(level, kMaximum)];
}

// Takes linear levels. The matrices of the callers can give negative values or values above white,
// which are cut off here before they index the table.
void WriteEncoded(const Tables& tables, std::int32_t red, std::int32_t green, std::int32_t blue,
                  std::uint16_t* pixel) {
    pixel[0] = tables.gamma[Clamp(red)];
    pixel[1] = tables.gamma[Clamp(green)];
    pixel[2] = tables.gamma[Clamp(blue)];
}

// A part of a line, so that grey values may lie over the pixels that they are made from.
constexpr std::int32_t kBlock = 256;

// Weights as parts of whole. If they add up to whole, a pixel with three equal channels keeps its
// level.
struct GrayShares {
    std::uint32_t red;
    std::uint32_t green;
    std::uint32_t blue;
    std::uint32_t whole;
};

// The two lines must not overlap, as __restrict promises. WeighLine() puts its own block between
// them for that reason.
HOT_LOOP void WeighPixels(const std::uint16_t* __restrict pixels, std::uint16_t* __restrict gray,
                          std::int32_t count, GrayShares shares) {
    // Multiplied by the reciprocal, a trace too small: a 32-bit division has no SIMD form. One is added
    // where that truncated too far.
    const float perWhole = (1 - 1e-6F) / static_cast<float>(shares.whole);
    for (std::int32_t i = 0; i < count; ++i) {
        const std::uint32_t sum =
            shares.red * pixels[3 * i] + shares.green * pixels[3 * i + 1] + shares.blue * pixels[3 * i + 2];
        // White with a whole of 10000 has the sum 163830000. The reduced factor gives about
        // 16382.98, truncated to 16382; the rest is then 10000, not less than whole, and one is
        // added to reach 16383.
        const std::int32_t quotient =
            static_cast<std::int32_t>(static_cast<float>(static_cast<std::int32_t>(sum)) * perWhole);
        const std::int32_t rest = static_cast<std::int32_t>(sum - quotient * shares.whole);
        gray[i] = static_cast<std::uint16_t>(quotient + (rest >= static_cast<std::int32_t>(shares.whole)));
    }
}

void WeighLine(const std::uint16_t* pixels, std::uint16_t* gray, std::int32_t count, GrayShares shares) {
    std::uint16_t block[kBlock];
    for (std::int32_t start = 0; start < count; start += kBlock) {
        const std::int32_t length = std::min(kBlock, count - start);
        WeighPixels(pixels + 3 * start, block, length, shares);
        // If gray and pixels begin at the same address, the first block writes words 0 to 255
        // while the next one reads from word 768, so no pixel is overwritten before it is read.
        std::copy_n(block, length, gray + start);
    }
}

// Samples have to be at most 16383, since nothing is clamped here. Division by 64 then brings each
// ink to 0 to 255, with white as 0.
HOT_LOOP void MakeInks(const std::uint16_t* __restrict pixels, std::uint8_t* __restrict cmyk,
                       std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i) {
        const std::int32_t cyan = (kMaximum - pixels[3 * i]) / 64;
        const std::int32_t magenta = (kMaximum - pixels[3 * i + 1]) / 64;
        const std::int32_t yellow = (kMaximum - pixels[3 * i + 2]) / 64;
        const std::int32_t black = std::min(std::min(cyan, magenta), yellow);
        // A twentieth of the black is taken from the three colours. Black pixels give 255 for each
        // ink, 12 is replaced, and the result is 243, 243, 243 and 255. Since black is the
        // smallest ink, no difference is negative.
        const std::int32_t replaced = black / 20;
        cmyk[4 * i] = static_cast<std::uint8_t>(cyan - replaced);
        cmyk[4 * i + 1] = static_cast<std::uint8_t>(magenta - replaced);
        cmyk[4 * i + 2] = static_cast<std::uint8_t>(yellow - replaced);
        cmyk[4 * i + 3] = static_cast<std::uint8_t>(black);
    }
}

// Green isn't kept: it is what red and blue leave of the sum, which is three times the intensity.
struct IntensityChroma {
    std::uint16_t intensity;
    std::uint16_t red;
    std::uint16_t blue;
};

IntensityChroma SplitPixel(const Tables& tables, const std::uint16_t* pixel) {
    const std::int32_t red = Linear14(tables, pixel[0]);
    const std::int32_t blue = Linear14(tables, pixel[2]);
    const std::int32_t sum = red + Linear14(tables, pixel[1]) + blue;
    // Black has no shares, and the divisions below would be by zero.
    if (sum == 0) return {0, 0, 0};
    // Linear levels 3000, 6000 and 3000 have the sum 12000, which gives the intensity 4000 and
    // 4095 for both shares, truncated from 4095.75. The products stay below 2^28 + 1 and fit 32
    // bits.
    return {Clamp(sum / 3), Clamp(red * kMaximum / sum), Clamp(blue * kMaximum / sum)};
}

void JoinPixel(const Tables& tables, const IntensityChroma& parts, std::uint16_t* pixel) {
    // In 64 bits, because the parts may be any 16-bit words here and three times 65535 times 65535
    // exceeds 32 bits.
    const std::int64_t sum = 3 * std::int64_t{parts.intensity};
    const std::int32_t red =
        static_cast<std::int32_t>(std::min<std::int64_t>(sum * parts.red / kMaximum, kMaximum));
    const std::int32_t blue =
        static_cast<std::int32_t>(std::min<std::int64_t>(sum * parts.blue / kMaximum, kMaximum));
    // Green takes the rest, including what truncation took from the others: 4000, 4095 and 4095
    // give 2999, 6002 and 2999. Shares that exceed the whole make it negative, and WriteEncoded()
    // turns that into 0.
    WriteEncoded(tables, red, static_cast<std::int32_t>(sum) - red - blue, blue, pixel);
}

// The cube root of L*a*b*, with its straight part near black.
float LabRoot(const Tables& tables, float value) {
    // Both branches give about 0.2069 at the limit, so there is no jump. Negative values from a
    // matrix take the straight part as well.
    if (value < 0.008856F) return 7.787F * value + 0.13793103F;
    return tables.cubeRoot[Clamp(static_cast<std::int32_t>(value * kMaximum))];
}

float LabCube(float root) {
    const float cube = root * root * root;
    // Undoes LabRoot(). The factor is 1 / 903.3, and both branches meet at about 0.008856; a
    // negative root takes the straight one.
    return cube > 0.008856F ? cube : (116.0F * root - 16.0F) * 0.001107052F;
}

}  // namespace

// The target plays no part in the fixed formulas. The lines must not share memory: at the same
// address, the first pixel would overwrite the second and third grey values before they are read.
void CColorManager::GrayToRGB(ColorTarget target, const std::uint16_t* gray, std::uint16_t* pixels,
                              std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i) {
        std::fill_n(pixels + 3 * i, 3, gray[i]);
    }
}

void CColorManager::RGBToCMYK(ColorTarget target, const std::uint16_t* pixels, std::uint8_t* cmyk,
                              std::int32_t count) {
    MakeInks(pixels, cmyk, count);
}

void CColorManager::RGBToGray(const std::uint16_t* pixels, std::uint16_t* gray, std::int32_t count) {
    // These weights apply to the samples as they are, not to linear light. They add up to 10000,
    // so three channels of 5000 give 50000000 / 10000 = 5000.
    WeighLine(pixels, gray, count, {2125, 7154, 721, 10000});
}

void CColorManager::RGBToGrayWeighted(const float* weights, const std::uint16_t* pixels, std::uint16_t* gray,
                                      std::int32_t count) {
    GrayShares shares{299, 587, 114, 1000};
    if (weights) {
        const auto thousandths = [](float weight) { return static_cast<std::uint32_t>(weight * 1000); };
        // Weights must not be negative, as they become unsigned, and digits after the third are
        // dropped: 0.2126 counts as 212. The whole stays 1000, so three weights of 0.25 darken
        // white from 16383 to 12287.
        shares = {thousandths(weights[0]), thousandths(weights[1]), thousandths(weights[2]), 1000};
    }
    WeighLine(pixels, gray, count, shares);
}

void CColorManager::RGBToLineArt(const std::uint16_t* pixels, std::uint8_t* bits, std::int32_t count,
                                 std::uint16_t threshold) {
    std::uint16_t gray[kBlock];
    for (std::int32_t start = 0; start < count; start += kBlock) {
        const std::int32_t length = std::min(kBlock, count - start);
        // A virtual call, so a derived class that makes grey values in its own way decides about
        // line art too.
        RGBToGray(pixels + 3 * start, gray, length);
        for (std::int32_t i = 0; i < length; ++i) {
            std::uint8_t& byte = bits[(start + i) / 8];
            // The first pixel is in the highest bit. The index within the block is enough, because
            // start is a multiple of 256 and so of 8.
            const std::uint8_t bit = 0x80 >> (i % 8);
            // The threshold is on a scale of 0 to 255: grey 8192 becomes 128, which passes 127 but
            // not 128. Bits are cleared as well as set, so old contents don't matter; those after
            // the last pixel stay as they are.
            byte = (gray[i] >> 6) > threshold ? byte | bit : byte & ~bit;
        }
    }
}

void CColorManager::CMYKToRGB(const std::uint16_t* cmyk, std::uint16_t* pixels, std::int32_t count) const {
    for (std::int32_t i = 0; i < count; ++i) {
        for (std::int32_t channel = 0; channel < 3; ++channel) {
            // Ink samples have to be at most 16383. Writing at 3 * i doesn't overtake reading at 4
            // * i, so both lines may begin at the same address.
            pixels[3 * i + channel] = static_cast<std::uint16_t>(kMaximum - cmyk[4 * i + channel]);
        }
    }
}

void CColorManager::CopyLine(const std::uint16_t* source, std::uint16_t* destination,
                             std::int32_t count) const {
    std::copy_n(source, count, destination);
}

void CColorManager::SplitChannels(const std::uint16_t* pixels, std::uint16_t* red, std::uint16_t* green,
                                  std::uint16_t* blue, std::int32_t count) const {
    for (std::int32_t i = 0; i < count; ++i) {
        red[i] = pixels[3 * i];
        green[i] = pixels[3 * i + 1];
        blue[i] = pixels[3 * i + 2];
    }
}

void CColorManager::RGBToYcc(const std::uint16_t* pixels, std::int16_t* triples, std::int32_t count) const {
    const Tables& tables = GetTables();
    for (std::int32_t i = 0; i < count; ++i) {
        const std::int32_t red = Linear14(tables, pixels[3 * i]);
        const std::int32_t green = Linear14(tables, pixels[3 * i + 1]);
        const std::int32_t blue = Linear14(tables, pixels[3 * i + 2]);
        // The results fit signed 16 bits for every pixel: the largest is 1.3172 * 16383, about
        // 21580, and the smallest -1.1423 * 16383, about -18714, both in the third value.
        triples[3 * i] = static_cast<std::int16_t>(0.316 * red + 0.7593 * green - 0.0753 * blue);
        triples[3 * i + 1] = static_cast<std::int16_t>(0.3869 * red - 0.49 * green + 0.0703 * blue);
        triples[3 * i + 2] = static_cast<std::int16_t>(0.4434 * red + 0.8738 * green - 1.1423 * blue);
    }
}

void CColorManager::YccToRGB(const std::int16_t* triples, std::uint16_t* pixels, std::int32_t count) const {
    const Tables& tables = GetTables();
    for (std::int32_t i = 0; i < count; ++i) {
        const std::int32_t y1 = triples[3 * i];
        const std::int32_t y2 = triples[3 * i + 1];
        const std::int32_t y3 = triples[3 * i + 2];
        // The rounded inverse of the matrix in RGBToYcc(): red's path through both, 1.054 * 0.316
        // + 1.6846 * 0.3869 + 0.0342 * 0.4434, comes to about 1.
        WriteEncoded(tables, static_cast<std::int32_t>(1.054 * y1 + 1.6846 * y2 + 0.0342 * y3),
                     static_cast<std::int32_t>(0.9944 * y1 - 0.6885 * y2 - 0.1079 * y3),
                     static_cast<std::int32_t>(1.1698 * y1 + 0.1273 * y2 - 0.9447 * y3), pixels + 3 * i);
    }
}

void CColorManager::RGBToLab(const std::uint16_t* pixels, std::uint16_t* lab, std::int32_t count) const {
    const Tables& tables = GetTables();
    for (std::int32_t i = 0; i < count; ++i) {
        // The squares are taken as floats, not in 14 bits, which keeps dark levels apart.
        const float red = Linear(tables, pixels[3 * i]);
        const float green = Linear(tables, pixels[3 * i + 1]);
        const float blue = Linear(tables, pixels[3 * i + 2]);
        const float x = 0.4582F * red + 0.3489F * green + 0.1303F * blue;
        const float y = 0.2502F * red + 0.6977F * green + 0.0521F * blue;
        const float z = 0.0227F * red + 0.1163F * green + 0.6861F * blue;
        const float rootX = LabRoot(tables, x);
        const float rootY = LabRoot(tables, y);
        const float rootZ = LabRoot(tables, z);
        const float lightness = y < 0.008856F ? 903.3F * y : 116.0F * rootY - 16.0F;
        // L* 100 would come to 16384, one more than a sample holds, so white is clamped to 16383.
        lab[3 * i] = Clamp(static_cast<std::int32_t>(lightness * 163.84F));
        // Zero lies at 128 * 64 = 8192. The clamp limits a* and b* to the range from -128 to just
        // under 128.
        lab[3 * i + 1] = Clamp(static_cast<std::int32_t>((500.0F * (rootX - rootY) + 128.0F) * 64.0F));
        lab[3 * i + 2] = Clamp(static_cast<std::int32_t>((200.0F * (rootY - rootZ) + 128.0F) * 64.0F));
    }
}

void CColorManager::LabToRGB(const std::uint16_t* lab, std::uint16_t* pixels, std::int32_t count) const {
    const Tables& tables = GetTables();
    for (std::int32_t i = 0; i < count; ++i) {
        // The factor is 100 / 16384, the reverse of 163.84 in RGBToLab().
        const float lightness = lab[3 * i] * 0.006103515625F;
        float rootY = (lightness + 16.0F) * 0.00862069F;
        const float y = lightness > 7.999625F ? rootY * rootY * rootY : lightness * 0.001107052F;
        // Matches the straight part of LabRoot(), since 903.3 / 116 is 7.787 and 16 / 116 is
        // 0.13793. The roots of x and z are reckoned from this one.
        if (y <= 0.008856F) rootY = (903.3F * y + 16.0F) * 0.00862069F;
        const float a = (lab[3 * i + 1] - 8192) * 0.015625F;
        const float b = (lab[3 * i + 2] - 8192) * 0.015625F;
        // 0.002 and 0.005 are the reciprocals of the 500 and 200 that a* and b* were multiplied
        // by.
        const float x = LabCube(rootY + a * 0.002F);
        const float z = LabCube(rootY - b * 0.005F);
        const auto level = [](float share) { return static_cast<std::int32_t>(share * kMaximum); };
        WriteEncoded(tables, level(2.976F * x - 1.412F * y - 0.458F * z),
                     level(-1.073F * x + 1.961F * y + 0.055F * z),
                     level(0.084F * x - 0.286F * y + 1.464F * z), pixels + 3 * i);
    }
}

void CColorManager::RGBToIntensityChroma(const std::uint16_t* pixels, std::uint16_t* triples,
                                         std::int32_t count) const {
    const Tables& tables = GetTables();
    for (std::int32_t i = 0; i < count; ++i) {
        // The pixel is read completely before its triple is written, so the line may be converted
        // in place.
        const IntensityChroma parts = SplitPixel(tables, pixels + 3 * i);
        triples[3 * i] = parts.intensity;
        triples[3 * i + 1] = parts.red;
        triples[3 * i + 2] = parts.blue;
    }
}

void CColorManager::IntensityChromaToRGB(const std::uint16_t* triples, std::uint16_t* pixels,
                                         std::int32_t count) const {
    const Tables& tables = GetTables();
    for (std::int32_t i = 0; i < count; ++i) {
        JoinPixel(tables, {triples[3 * i], triples[3 * i + 1], triples[3 * i + 2]}, pixels + 3 * i);
    }
}

// The two conversions below run for every pixel whose colour is blurred. Tables are looked up pixel by pixel;
// what is calculated stands in planes, so that the compiler vectorises it.
namespace {

// Room for one block. SplitPlanes() and JoinPlanes() replace the contents in place, from linear
// levels to shares and back.
struct Planes {
    std::uint16_t red[kBlock];
    std::uint16_t green[kBlock];
    std::uint16_t blue[kBlock];
};

// The first quotient is right or one too low; black has no colour.
[[gnu::always_inline]] inline std::uint16_t GetShare(std::int32_t part, std::int32_t sum) {
    // Black is divided by 1 instead of 0; its part is 0, so the share is too, and the loop needs
    // no branch.
    const std::int32_t divisor = sum + (sum == 0);
    const std::int32_t dividend = part * kMaximum;
    const float share = static_cast<float>(dividend) / static_cast<float>(divisor);
    const auto quotient = static_cast<std::int32_t>(share * (1 - 1e-6F));
    // With part and sum both 5000, the reduced quotient 16382.98 is cut to 16382. The remainder is
    // then 5000, as large as the divisor, and one is added to give 16383.
    return static_cast<std::uint16_t>(quotient + (dividend - quotient * divisor >= divisor));
}

// Red and blue become shares of the sum.
HOT_LOOP void SplitPlanes(Planes& planes, std::int32_t count, std::uint16_t* __restrict intensities) {
    for (std::int32_t i = 0; i < count; ++i) {
        // Taken before red is overwritten, as blue's share needs the same sum. Linear levels are
        // at most 16383, so a third of the sum needs no clamp.
        const std::int32_t sum = planes.red[i] + planes.green[i] + planes.blue[i];
        intensities[i] = static_cast<std::uint16_t>(sum / 3);
        planes.red[i] = GetShare(planes.red[i], sum);
        planes.blue[i] = GetShare(planes.blue[i], sum);
    }
}

[[gnu::always_inline]] inline std::int32_t GetPart(std::int32_t sum, std::int32_t share) {
    // Limiting the share keeps the product within 49149 * 16383 = 805208067, so 32 bits are enough
    // here.
    return std::min(sum * std::min(share, kMaximum) / kMaximum, kMaximum);
}

HOT_LOOP void JoinPlanes(const std::uint16_t* __restrict intensities, std::int32_t count, Planes& planes) {
    for (std::int32_t i = 0; i < count; ++i) {
        const std::int32_t sum = 3 * std::min<std::int32_t>(intensities[i], kMaximum);
        const std::int32_t red = GetPart(sum, planes.red[i]);
        const std::int32_t blue = GetPart(sum, planes.blue[i]);
        planes.red[i] = static_cast<std::uint16_t>(red);
        // Red and blue shares that add up to more than the whole leave a negative rest, which
        // becomes 0. The upper limit matters as well, because the caller uses the level as a table
        // index without a check.
        planes.green[i] = static_cast<std::uint16_t>(std::min(std::max(sum - red - blue, 0), kMaximum));
        planes.blue[i] = static_cast<std::uint16_t>(blue);
    }
}

}  // namespace

void CColorManager::RGBToIntensityChromaLine(std::int32_t count, std::uint16_t* triples,
                                             std::uint16_t* intensities, const std::uint16_t* pixels) {
    const Tables& tables = GetTables();
    Planes planes;
    std::uint16_t luminances[kBlock];
    for (; count > 0; count -= kBlock) {
        const std::int32_t length = std::min(kBlock, count);
        for (std::int32_t i = 0; i < length; ++i) {
            planes.red[i] = static_cast<std::uint16_t>(Linear14(tables, pixels[3 * i]));
            planes.green[i] = static_cast<std::uint16_t>(Linear14(tables, pixels[3 * i + 1]));
            planes.blue[i] = static_cast<std::uint16_t>(Linear14(tables, pixels[3 * i + 2]));
        }
        // The first word of a triple is the luminance of the samples as they are, whereas the
        // intensity is a third of the linear sum. RGBToIntensityChroma() puts the intensity there
        // instead.
        WeighPixels(pixels, luminances, length, {299, 587, 114, 1000});
        SplitPlanes(planes, length, intensities);
        for (std::int32_t i = 0; i < length; ++i) {
            triples[3 * i] = luminances[i];
            triples[3 * i + 1] = planes.red[i];
            triples[3 * i + 2] = planes.blue[i];
        }
        pixels += 3 * kBlock;
        triples += 3 * kBlock;
        intensities += kBlock;
    }
}

void CColorManager::IntensityChromaToRGBLine(std::int32_t count, const std::uint16_t* intensities,
                                             const std::uint16_t* triples, std::uint16_t* pixels) {
    const Tables& tables = GetTables();
    Planes planes;
    for (; count > 0; count -= kBlock) {
        const std::int32_t length = std::min(kBlock, count);
        for (std::int32_t i = 0; i < length; ++i) {
            // The luminance in the first word isn't read: brightness comes from intensities. Green
            // needs no value yet, since JoinPlanes() only writes it.
            planes.red[i] = triples[3 * i + 1];
            planes.blue[i] = triples[3 * i + 2];
        }
        JoinPlanes(intensities, length, planes);
        for (std::int32_t i = 0; i < length; ++i) {
            // No clamp is needed, as JoinPlanes() has limited all three levels to the last index
            // of the table.
            pixels[3 * i] = tables.gamma[planes.red[i]];
            pixels[3 * i + 1] = tables.gamma[planes.green[i]];
            pixels[3 * i + 2] = tables.gamma[planes.blue[i]];
        }
        pixels += 3 * kBlock;
        triples += 3 * kBlock;
        intensities += kBlock;
    }
}
