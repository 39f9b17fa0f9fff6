// Converts colours from one profile to another, by way of others.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

class CColorProfile;

// One colour: grey in the first word; red, green and blue; or four inks, 65535 for the most ink.
struct ColorRecord {
    std::uint16_t words[4];
};

enum class ColorType { Gray, RGB, CMYK };

// Those of ICC profiles.
enum RenderingIntent : std::uint32_t {
    kPerceptual = 0,
    kRelativeColorimetric = 1,
    kSaturation = 2,
    kAbsoluteColorimetric = 3,
};

// What a transform is made for. One for lines takes longer to make: it works out in advance what it can.
enum class TransformUse { Lines, SingleColors };

class CRecordTransform;

class CColorTransform {
public:
    // The intents are those of the ways from each profile to the next; where there are fewer, the last one
    // goes on. Null, with the last error set, when the profiles cannot follow each other. They may be closed
    // afterwards.
    static std::unique_ptr<CColorTransform> Create(std::span<const CColorProfile* const> profiles,
                                                   std::span<const std::uint32_t> intents,
                                                   TransformUse use = TransformUse::Lines);
    ~CColorTransform();

    ColorType GetInputType() const { return m_inputType; }

    // False, and nothing written, when the transform is for other types of colour. Any number of threads may
    // translate at the same time; the output may lie over the input.
    bool Translate(std::span<const ColorRecord> input, ColorType inputType, ColorRecord* output,
                   ColorType outputType) const;

private:
    CColorTransform(ColorType inputType, ColorType outputType);

    ColorType m_inputType;
    ColorType m_outputType;
    std::unique_ptr<const CRecordTransform> m_records;
};
