#pragma once

#include <cstdint>

// A plain box filter for small copies of images. It never gives out the rows behind the last whole cell.
class CIntegralDownsizer {
public:
    CIntegralDownsizer(std::int32_t outputWidth, std::int32_t inputWidth, std::int32_t inputHeight,
                       std::int32_t outputHeight);

    // Begins a new image, whose output is no wider than the first one's.
    void Init(std::int32_t outputWidth, std::int32_t inputWidth, std::int32_t inputHeight,
              std::int32_t outputHeight);

    enum Result : std::int32_t { kNothingToDo = 0, kTaken = 1, kLineReady = 3 };
    std::int32_t ProcessLine(const std::uint16_t* line, std::uint16_t* output);
};
