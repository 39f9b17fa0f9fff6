// What the frame formats ask of the film scanner that is connected. The scanner derives from it.
#pragma once

#include <cstdint>

#include "engine/imagemodel/frames/frame_format.h"

class CFrameScanner {
public:
    virtual ~CFrameScanner() = default;

    // 1 to 13, 0 while the model is unknown.
    virtual std::int32_t GetModel() const = 0;
    // 1 << (model - 1), 0 for model 0.
    virtual std::int32_t GetModelBit() const = 0;

    // Two columns of the model table: which widths a custom frame is given, and whether the model has the
    // alternate optics.
    virtual std::int32_t GetModelOpticsClass() const = 0;
    virtual bool HasAlternateOptics() const = 0;
    virtual std::int32_t GetProtocolClass() const = 0;

    // What this very device said of itself when it was identified.
    virtual std::int32_t GetOpticsClass() const = 0;

    // The inserted holder: its type (models 5 and 12 only), the category of the frames that a model 13 takes
    // in it, and the holder byte of the status page, whatever the model.
    virtual InsertedHolder GetHolderType() const = 0;
    virtual FrameCategory GetHolderCategory() const = 0;
    virtual InsertedHolder GetStatusHolderByte() const = 0;
};
