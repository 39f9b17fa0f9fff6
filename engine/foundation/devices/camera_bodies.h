#pragma once

#include <array>
#include <cstdint>

struct CameraBody {
    const char* name;
    // What the camera backs call the body.
    std::int16_t code;
};

// The camera bodies that a back can be mounted on, in the order of the lists that show them. Rows named
// "Separator" part the makers; the last row, "-1", ends the table.
extern const std::array<CameraBody, 37> kCameraBodyNames;

// Empty for a code that stands for no body.
const char* GetCameraBodyName(std::int32_t code);
