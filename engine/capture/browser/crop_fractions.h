#pragma once

// The crop, which is carried to images of any size.

#include <array>

class CImageData;
class CImageDescription;
class CRawImageFile;
struct PicturePart;

// As the user sees the image, turned and mirrored: left and right as fractions of the width, top and bottom
// of the height. No crop when m_CropX1 is 0.
struct CropFractions {
    double m_CropX0 = 0;
    double m_CropX1 = 0;
    double m_CropY0 = 0;
    double m_CropY1 = 0;
    // Of the image that it comes from, in pixels. 0 where an output size doesn't matter.
    double imageWidth = 0;
    double imageHeight = 0;
    // Left, top, right and bottom before it was turned and mirrored.
    std::array<double, 4> onSensor{};
    // By 90 or 270 degrees.
    bool isTurned = false;
};

// In the pixels of the picture.
bool HasSameCrop(const CImageDescription& one, const CImageDescription& other);
// Whether it leaves something out.
bool IsCrop(const CropFractions& crop);
// Whether an image is cropped, and the other one's crop would be another part of it.
bool HasOtherCrop(const CropFractions& own, const CropFractions& other);
// The same for the size that the crop is scaled to.
bool HasOtherCropOrSize(const CropFractions& own, float ownZoom, const CropFractions& other, float otherZoom);
// The other image's crop for this one. Odd and even pages are turned in opposite ways, but lie in one place:
// such an image keeps its own.
CropFractions AdoptCrop(const CropFractions& own, const CropFractions& other);

// Of the image that is shown.
CropFractions GetCropFractions(const CImageData& shown);
// Of the image's own setting.
CropFractions GetCropFractions(const CImageDescription& description, CRawImageFile& image);
// Gives the description that part of the image, in centimetres at its own resolution. What was scaled to a
// size gets that size again; a portrait gets a landscape's crop turned, and every frame the crop's own shape.
// One that was only turned or mirrored otherwise after the capture gets the same part of the sensor.
void SetCropFractions(CImageDescription& description, const CropFractions& wanted, CRawImageFile& image);

// Where the crop of a file's current setting lies in its thumbnail, which is mirrored and turned already.
// Reads the file.
PicturePart FindCropInThumbnail(CRawImageFile& file);
