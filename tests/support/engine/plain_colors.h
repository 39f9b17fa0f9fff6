/*
 * Converts between RGB, gray, CMYK, line art and a form of intensity and chroma by arithmetic
 * alone, on interleaved levels from 0 to 16383. The caller provides buffers for count pixels. The
 * private helpers at the end hold levels in range and convert to and from a squared scale, which
 * the two chroma methods use as a pair. The embedding calls all answer from one string, whose
 * bytes are written as they are, and the setters for profiles refuse.
 */
#pragma once

#include <algorithm>
#include <cmath>

#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/streams/stream.h"
#include "engine/imagemodel/color_services.h"

// Colour management without profiles: the plain formulas, and RGB that stays as it is. A test derives from it
// to see what was asked, or to convert in a way of its own. With `profile` set, images carry it.
class PlainColors : public CColorServices {
public:
    std::string profile;

    void RGBToRGB(ColorTarget, std::uint16_t*, std::int32_t, ColorKind) override {}
    void RGBToGray(const std::uint16_t* pixels, std::uint16_t* gray, std::int32_t count) override {
        for (std::int32_t i = 0; i < count; ++i) {
            const std::uint16_t* pixel = pixels + 3 * i;
            // The weights add up to 1, and the fraction is cut off: a red of 10001 alone gives
            // 2125.
            gray[i] =
                Clamp(static_cast<std::int32_t>(0.2125 * pixel[0] + 0.7154 * pixel[1] + 0.0721 * pixel[2]));
        }
    }
    void GrayToGray(std::uint16_t*, std::int32_t) override {}
    void GrayToRGB(ColorTarget, const std::uint16_t* gray, std::uint16_t* pixels,
                   std::int32_t count) override {
        for (std::int32_t i = 0; i < count; ++i) {
            std::fill_n(pixels + 3 * i, 3, gray[i]);
        }
    }
    void RGBToCMYK(ColorTarget, const std::uint16_t* pixels, std::uint8_t* cmyk,
                   std::int32_t count) override {
        for (std::int32_t i = 0; i < count; ++i) {
            std::uint8_t* inks = cmyk + 4 * i;
            for (std::int32_t c = 0; c < 3; ++c) {
                // Turns light into ink and 14 bits into 8: level 0 gives 255, level 16383 gives 0.
                inks[c] = static_cast<std::uint8_t>((kMaximum - pixels[3 * i + c]) / 64);
            }
            // Black is the smallest ink, taken before the others are reduced. Inks of 200, 120 and
            // 60 give black 60 and end as 197, 117 and 57. No ink can fall below zero, as black is
            // at most as large as each.
            inks[3] = std::min({inks[0], inks[1], inks[2]});
            for (std::int32_t c = 0; c < 3; ++c) {
                inks[c] -= inks[3] / 20;
            }
        }
    }
    void RGBToLineArt(const std::uint16_t* pixels, std::uint8_t* bits, std::int32_t count,
                      std::uint16_t threshold) override {
        for (std::int32_t i = 0; i < count; ++i) {
            std::uint16_t gray;
            // The call is virtual, so a test that overrides RGBToGray changes the line art too.
            RGBToGray(pixels + 3 * i, &gray, 1);
            const std::uint8_t bit = 0x80 >> (i % 8);
            // The first pixel takes the highest bit: pixel 10 is bit 0x20 of byte 1. The gray is
            // brought to 8 bits for the comparison, and a level equal to the threshold clears the
            // bit. Bits beyond count keep their values.
            bits[i / 8] = (gray >> 6) > threshold ? bits[i / 8] | bit : bits[i / 8] & ~bit;
        }
    }
    void RGBToGrayWeighted(const float* weights, const std::uint16_t* pixels, std::uint16_t* gray,
                           std::int32_t count) override {
        std::int32_t parts[3] = {299, 587, 114};
        // Null weights skip the loop and leave the default parts, which add up to 1000. Given
        // weights are rounded to thousandths, so 0.3 becomes 300.
        for (std::int32_t c = 0; weights && c < 3; ++c) {
            parts[c] = static_cast<std::int32_t>(std::lround(weights[c] * 1000));
        }
        for (std::int32_t i = 0; i < count; ++i) {
            const std::uint16_t* pixel = pixels + 3 * i;
            const std::int32_t sum = parts[0] * pixel[0] + parts[1] * pixel[1] + parts[2] * pixel[2];
            gray[i] = static_cast<std::uint16_t>(sum / 1000);
        }
    }
    void RGBToIntensityChromaLine(std::int32_t count, std::uint16_t* triples, std::uint16_t* intensities,
                                  const std::uint16_t* pixels) override {
        // Here intensities only lends its space: the weighted gray goes through it into the first
        // value of each triple, before the second loop overwrites it with the mean of the squares.
        RGBToGrayWeighted(nullptr, pixels, intensities, count);
        for (std::int32_t i = 0; i < count; ++i) {
            triples[3 * i] = intensities[i];
        }
        for (std::int32_t i = 0; i < count; ++i) {
            const std::int64_t red = Square(pixels[3 * i]);
            const std::int64_t blue = Square(pixels[3 * i + 2]);
            const std::int64_t sum = red + Square(pixels[3 * i + 1]) + blue;
            intensities[i] = Clamp(sum / 3);
            // Chroma is the share of red and of blue in the sum; black has no sum to divide by and
            // gets 0. A pixel of (16383, 0, 0) gives intensity 5461 and the triple 4898, 16383, 0.
            triples[3 * i + 1] = sum ? Clamp(red * kMaximum / sum) : 0;
            triples[3 * i + 2] = sum ? Clamp(blue * kMaximum / sum) : 0;
        }
    }
    void IntensityChromaToRGBLine(std::int32_t count, const std::uint16_t* intensities,
                                  const std::uint16_t* triples, std::uint16_t* pixels) override {
        for (std::int32_t i = 0; i < count; ++i) {
            // Undoes the line above: intensity 5461 gives the sum 16383, and a red share of 16383
            // takes all of it. Green is what red and blue leave, clamped in case rounding makes it
            // negative. The first value of a triple is not used.
            const std::int64_t sum = 3 * std::int64_t{intensities[i]};
            const std::int64_t red = Clamp(sum * triples[3 * i + 1] / kMaximum);
            const std::int64_t blue = Clamp(sum * triples[3 * i + 2] / kMaximum);
            pixels[3 * i] = Root(red);
            pixels[3 * i + 1] = Root(Clamp(sum - red - blue));
            pixels[3 * i + 2] = Root(blue);
        }
    }

    void SetConvert(bool) override {}
    ProfileCheck ValidateProfile(ProfileKind, CFileSpec& spec, std::string* name) override {
        if (name) *name = spec.GetName();
        return ProfileCheck::kUnchecked;
    }
    bool SetProfileByName(ProfileKind, const std::string&) override { return false; }
    bool SetRGBProfile(const CFileSpec&) override { return false; }
    bool SetCMYKProfile(const CFileSpec&) override { return false; }
    bool SetGrayProfile(const CFileSpec&) override { return false; }
    CFileSpec ResolveProfileKey(const CFileSpec& spec, ProfileKind) override { return spec; }

    // Only tells whether there is a profile; the file and kind passed in stay as they were.
    bool GetProfileToEmbed(OutputMode, CFileSpec&, ProfileKind&) override { return !profile.empty(); }
    std::int32_t FlattenResolvedProfileEx(CStream& stream, const CFileSpec&, ProfileKind) override {
        // Ignores the file named and writes the same bytes as for embedding, through a virtual
        // call that a derived class can catch once for both.
        return FlattenProfileToEmbedEx(stream, kModeRGB);
    }
    std::int32_t FlattenProfileToEmbed(OutputMode) override {
        return static_cast<std::int32_t>(profile.size());
    }
    std::int32_t FlattenProfileToEmbedEx(CStream& stream, OutputMode) override {
        stream.Write(profile.data(), static_cast<std::int32_t>(profile.size()));
        return static_cast<std::int32_t>(profile.size());
    }

private:
    static constexpr std::int32_t kMaximum = 16383;

    static std::uint16_t Clamp(std::int64_t level) {
        return static_cast<std::uint16_t>(std::clamp<std::int64_t>(level, 0, kMaximum));
    }
    // Keeps the result on the same scale: 16383 stays 16383, and 8000 becomes 3906. Root cuts off
    // its fraction and turns 3906 into 7999, so a round trip can lose a level.
    static std::int64_t Square(std::int64_t level) { return level * level / kMaximum; }
    static std::uint16_t Root(std::int64_t level) {
        return Clamp(static_cast<std::int64_t>(std::sqrt(level / double{kMaximum}) * kMaximum));
    }
};
