// A raw file as the edition back writes it on its card: little-endian TIFF with a preview, an Exif directory
// and a maker note.
#pragma once

#include "simulators/back/optical_image.h"
#include "simulators/exchange.h"

struct EditionFileFacts {
    // A DNG file has the raw image below the preview, a TIFF file before it.
    bool isDng = true;
    std::uint32_t serial = 0;
    std::uint32_t number = 0;
    int rotation = 0;
    SensorOptics optics;
    int previewWidth = 0;
    int previewHeight = 0;
    Bytes preview;
};

// All but the raw samples, which follow it.
Bytes MakeEditionFileHead(const EditionFileFacts& facts);
