// Whether a TIFF file's picture can be read row by row as it stands there.
#pragma once

#include "platform/base/string.h"

enum class TiffObstacle {
    None,
    NotReadable,
    // The first image is a small copy of the picture, as in the raw files of many cameras.
    OnlyPreview,
    // With room for more than four gigabytes.
    BigTiff,
    Compressed,
    // In tiles, or one colour after the other.
    Scattered,
    // Neither RGB nor grey.
    OtherColours,
    // Neither 8 nor 16 bits without a sign.
    OtherSamples,
    // The file is damaged, or ends before its picture does.
    Incomplete,
};

TiffObstacle FindTiffObstacle(const CString& path);
