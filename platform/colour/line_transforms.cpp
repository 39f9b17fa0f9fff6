/*
 * Converts records of four 16-bit words through a Little CMS pipeline in one of three ways. The
 * exact transform asks the library for each colour, the grey one looks the answer up in a table
 * made beforehand, and the block one sends groups of colours through the steps from
 * MakeTransformSteps. MakeLineTransform chooses between the last two by the number of input
 * channels.
 */
#include "platform/colour/line_transforms.h"

#include <lcms2_plugin.h>

#include <algorithm>

#include "platform/colour/transform_steps.h"

namespace {

constexpr std::int32_t kLevels = 65536;

ColorRecord Evaluate(const cmsPipeline& pipeline, const ColorRecord& color) {
    // The library may write more words than a record has channels.
    cmsUInt16Number result[cmsMAXCHANNELS] = {};
    // Words that the pipeline doesn't write stay zero, so unused channels of the record have a
    // fixed value.
    cmsPipelineEval16(color.words, result, &pipeline);
    return {{result[0], result[1], result[2], result[3]}};
}

class CExactTransform : public CRecordTransform {
public:
    explicit CExactTransform(PipelinePointer pipeline) : m_pipeline(std::move(pipeline)) {}

    void Translate(std::span<const ColorRecord> input, ColorRecord* output) const override {
        for (const ColorRecord& color : input) {
            *output++ = Evaluate(*m_pipeline, color);
        }
    }

private:
    PipelinePointer m_pipeline;
};

// One colour for each level of grey.
class CGrayTransform : public CRecordTransform {
public:
    // The library is asked 65536 times here and not again in Translate; the pipeline isn't needed
    // after construction.
    explicit CGrayTransform(const cmsPipeline& pipeline) : m_colors(kLevels) {
        for (std::int32_t level = 0; level < kLevels; ++level) {
            m_colors[level] = Evaluate(pipeline, {{static_cast<std::uint16_t>(level), 0, 0, 0}});
        }
    }

    void Translate(std::span<const ColorRecord> input, ColorRecord* output) const override {
        // Just the first word of a record is the grey level; the others are ignored.
        for (const ColorRecord& color : input) {
            *output++ = m_colors[color.words[0]];
        }
    }

private:
    std::vector<ColorRecord> m_colors;
};

// --- RGB and inks, in blocks

class CBlockTransform : public CRecordTransform {
public:
    explicit CBlockTransform(TransformSteps steps) : m_steps(std::move(steps)) {}

    void Translate(std::span<const ColorRecord> input, ColorRecord* output) const override {
        ColorBlock block;
        while (!input.empty()) {
            // The last block may be shorter. The steps get the number of colours that are really
            // in it.
            const std::size_t count = std::min<std::size_t>(input.size(), ColorBlock::kSize);
            block.Read(input.first(count));
            for (const auto& step : m_steps) {
                step->Apply(block, static_cast<std::int32_t>(count));
            }
            // Comes after the block has been read completely, so output may be the very memory of
            // input.
            block.Write({output, count});
            input = input.subspan(count);
            output += count;
        }
    }

private:
    TransformSteps m_steps;
};

}  // namespace

std::unique_ptr<const CRecordTransform> MakeExactTransform(PipelinePointer pipeline) {
    return std::make_unique<CExactTransform>(std::move(pipeline));
}

std::unique_ptr<const CRecordTransform> MakeLineTransform(const cmsPipeline& pipeline) {
    if (cmsPipelineInputChannels(&pipeline) == 1) return std::make_unique<CGrayTransform>(pipeline);
    TransformSteps steps = MakeTransformSteps(pipeline);
    // There are no steps when a stage isn't supported, but also when the stages cancel out or do
    // nothing. Both give null.
    return steps.empty() ? nullptr : std::make_unique<CBlockTransform>(std::move(steps));
}
