#include "engine/foundation/devices/camera_bodies.h"

// Name, code.
const std::array<CameraBody, 37> kCameraBodyNames = {{
    {"Separator", 0},
    {"Generic", 255},
    {"Separator", 0},
    {"Fuji GX680-II", 110},
    {"Fuji GX680-III", 113},
    {"Separator", 0},
    {"Mamiya 645 Pro", 112},
    {"Mamiya 645 Pro - Old", 121},
    {"Mamiya RZ67", 101},
    {"Mamiya RB", 124},
    {"Mamiya AFD", 130},
    {"Separator", 0},
    {"Contax 645", 131},
    {"Separator", 0},
    {"Flash Sync", 125},
    {"Pinhole", 126},
    {"Separator", 0},
    {"KorveLunde VA", 120},
    {"KorveLunde VB", 119},
    {"KorveLunde VC", 100},
    {"KorveLunde Z7", 128},
    {"Separator", 0},
    {"Rollei 6001 Pro", 118},
    {"Rollei 6003 Pro", 117},
    {"Rollei 6008 Integral", 108},
    {"Rollei 6008 AF", 123},
    {"Rollei Lens Control S", 116},
    {"Rollei Others", 115},
    {"Separator", 0},
    {"Sinar Expolux", 102},
    {"Separator", 0},
    {"Sarbeck II", 122},
    {"Separator", 0},
    {"Marlo Ruk", 132},
    {"Separator", 0},
    {"Schneider Electronic Shutter", 134},
    {"-1", -1},
}};

const char* GetCameraBodyName(std::int32_t code) {
    if (code <= 0) return "";
    for (const CameraBody& body : kCameraBodyNames) {
        if (body.code == code) return body.name;
    }
    return "";
}
