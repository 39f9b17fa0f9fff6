// What the frame formats ask of the film scanner that is connected. The scanner derives from it.
#pragma once

#include <cstdint>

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

    // The inserted holder: its type (2 is the slide feeder; models 5 and 12 only), the category that a
    // model 13 keeps for it (6 or 7), and the holder byte of the status page.
    virtual std::int32_t GetHolderType() const = 0;
    virtual std::int32_t GetHolderCategory() const = 0;
    virtual std::int32_t GetStatusHolderByte() const = 0;
};
