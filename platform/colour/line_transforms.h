// How CColorTransform converts its records. Little CMS works out what the profiles mean; whole lines then go
// the same way as its single colours, but side by side.
#pragma once

#include <lcms2.h>

#include <memory>
#include <span>

#include "platform/colour/color_transform.h"

class CRecordTransform {
public:
    virtual ~CRecordTransform() = default;
    virtual void Translate(std::span<const ColorRecord> input, ColorRecord* output) const = 0;
};

struct PipelineCloser {
    void operator()(cmsPipeline* pipeline) const { cmsPipelineFree(pipeline); }
};
using PipelinePointer = std::unique_ptr<cmsPipeline, PipelineCloser>;

// Asks the library for every single colour.
std::unique_ptr<const CRecordTransform> MakeExactTransform(PipelinePointer pipeline);
// Null for profiles of rare kinds.
std::unique_ptr<const CRecordTransform> MakeLineTransform(const cmsPipeline& pipeline);
