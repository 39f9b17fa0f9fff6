/*
 * Carries the crop of one image over to another, as fractions of the picture as the user sees it.
 * Both GetCropFractions turn a description's centimetres into fractions and send them through Map,
 * which also notes the part of the sensor and whether the image is turned. The comparisons work on
 * these values, and AdoptCrop and SetCropFractions use Turn where one image is upright and the
 * other is not. SetCropFractions goes the whole way back: it chooses the part, adjusts the zoom,
 * fits the crop to the new frame and writes centimetres in the stored orientation.
 */
#include "engine/capture/browser/crop_fractions.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "engine/capture/flow/stored_image.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/source/scanner_models.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

// Serves as a distance between edges and as a relative difference of sizes: on a width of 6000
// pixels it is 12 pixels.
constexpr double kRounding = 0.002;

// For a picture that was taken upright, or the other way round. One in a corner stays in that corner. Who
// cuts portraits out of landscapes wants one of this picture, too.
static CropFractions Turn(const CropFractions& crop) {
    const auto place = [](double start, double end, double length) {
        const double room = 1 - (end - start);
        // The share of the free room that lies before the crop stays the same. From 0.2 to 0.6 a
        // third of the room lies before it, so a new length of 0.7 goes from 0.1 to 0.8. Without
        // free room there is no such share, and the new length is centred.
        const double first = room > 0 ? start / room * (1 - length) : (1 - length) / 2;
        return std::pair(first, first + length);
    };
    double width = crop.m_CropX1 - crop.m_CropX0;
    double height = crop.m_CropY1 - crop.m_CropY0;
    const bool isPortrait = width * crop.imageWidth < height * crop.imageHeight;
    // A portrait cut out of a landscape, or the reverse, keeps its pixel size instead of being
    // turned with the frame. In 6000 x 4000, a crop of 2000 x 3000 has the sides 1/3 and 0.75;
    // both become 0.5, which is again 2000 x 3000 in the turned frame of 4000 x 6000.
    if (isPortrait != (crop.imageWidth < crop.imageHeight) && crop.imageWidth > 0 && crop.imageHeight > 0)
        std::tie(width, height) = std::pair(height * crop.imageHeight / crop.imageWidth,
                                            width * crop.imageWidth / crop.imageHeight);
    const auto [left, right] = place(crop.m_CropX0, crop.m_CropX1, height);
    const auto [top, bottom] = place(crop.m_CropY0, crop.m_CropY1, width);
    // The frame's sides change places, but the sensor part is still that of the image it came
    // from.
    return {left, right, top, bottom, crop.imageHeight, crop.imageWidth, crop.onSensor, !crop.isTurned};
}

enum class Shape { Portrait, Square, Landscape };

// The edges of a square film frame are found to some pixels only.
static Shape GetShape(const CropFractions& image) {
    constexpr double tolerance = 0.03;
    const double difference = image.imageWidth - image.imageHeight;
    // 4000 x 3900 is square, as 100 is within 120. An unknown size of 0 x 0 comes out as square,
    // too.
    if (std::abs(difference) <= tolerance * image.imageWidth) return Shape::Square;
    return difference > 0 ? Shape::Landscape : Shape::Portrait;
}

// One is a portrait and the other one a landscape. Of square pictures only a turn by hand tells it.
static bool LieOtherwise(const CropFractions& one, const CropFractions& other) {
    const Shape shape = GetShape(one), otherShape = GetShape(other);
    if (shape == Shape::Square && otherShape == Shape::Square) return one.isTurned != other.isTurned;
    // A square picture next to an oblong one never lies otherwise, so its crop is not turned.
    return shape != otherShape && shape != Shape::Square && otherShape != Shape::Square;
}

// To how it is seen (toImage false), or back.
static CropFractions Map(const CropFractions& crop, const CImageDescription& description, bool toImage) {
    auto left = static_cast<float>(crop.m_CropX0), right = static_cast<float>(crop.m_CropX1);
    auto top = static_cast<float>(crop.m_CropY0), bottom = static_cast<float>(crop.m_CropY1);
    // Without a crop the edges must stay 0, because a right edge of 0 is the mark for that.
    if (right != 0) description.MapRect(toImage, left, top, right, bottom, 1, 1);
    const bool isTurned = description.GetRotation() % 180 != 0;
    // The edges that came in are kept as the sensor part, which holds for toImage false. The
    // caller that maps back reads just the four edges of the result.
    return {left,
            right,
            top,
            bottom,
            isTurned ? crop.imageHeight : crop.imageWidth,
            isTurned ? crop.imageWidth : crop.imageHeight,
            {crop.m_CropX0, crop.m_CropY0, crop.m_CropX1, crop.m_CropY1},
            isTurned};
}

// The lengths depend on the resolution.
bool HasSameCrop(const CImageDescription& one, const CImageDescription& other) {
    const auto getPixels = [](const CImageDescription& image) {
        // 10 cm at 300 dpi and 5 cm at 600 dpi are both about 1181 pixels, and so the same crop.
        const float pixels = image.GetResolution() / kCentimetresPerInch;
        return std::array{image.GetCropLeft() * pixels, image.GetCropTop() * pixels,
                          image.GetCropRight() * pixels, image.GetCropBottom() * pixels};
    };
    return std::ranges::equal(getPixels(one), getPixels(other),
                              [](float a, float b) { return std::abs(a - b) < 1; });
}

bool IsCrop(const CropFractions& crop) {
    const double smallerSide = std::min(crop.m_CropX1 - crop.m_CropX0, crop.m_CropY1 - crop.m_CropY0);
    // The right edge is tested as well, since the zeros of a missing crop would pass for a very
    // small one. A crop that leaves out 0.002 of a side or less counts as the whole picture.
    return crop.m_CropX1 != 0 && smallerSide < 1 - kRounding;
}

static bool IsSamePart(const std::array<double, 4>& one, const std::array<double, 4>& other) {
    return std::ranges::equal(one, other, [](double a, double b) { return std::abs(a - b) < kRounding; });
}

// Before they were turned by hand.
static bool AreTakenAlike(const CropFractions& one, const CropFractions& other) {
    const auto getShape = [](const CropFractions& image) {
        // Undoing the turn by hand matters here for the frame's sides alone; the edges are not
        // looked at.
        return GetShape(image.isTurned ? Turn(image) : image);
    };
    const Shape shape = getShape(one), otherShape = getShape(other);
    return shape == otherShape || shape == Shape::Square || otherShape == Shape::Square;
}

bool HasOtherCrop(const CropFractions& own, const CropFractions& other) {
    const auto asSeen = [](const CropFractions& crop) {
        return std::array{crop.m_CropX0, crop.m_CropX1, crop.m_CropY0, crop.m_CropY1};
    };
    // If both were taken in the same position, the sensor part alone decides. If not, the same
    // crop has other sensor edges, so the edges as seen have to differ as well.
    return IsCrop(own) && !IsSamePart(own.onSensor, other.onSensor) &&
           (AreTakenAlike(own, other) || !IsSamePart(asSeen(own), asSeen(other)));
}

bool HasOtherCropOrSize(const CropFractions& own, float ownZoom, const CropFractions& other,
                        float otherZoom) {
    // The longer side is taken, so that a turned image of the same size doesn't count as another
    // size. A zoom or a side of 0 makes the size unknown, and then the part alone decides.
    const double ownSize = std::max(own.imageWidth, own.imageHeight) * ownZoom;
    const double otherSize = std::max(other.imageWidth, other.imageHeight) * otherZoom;
    const bool isSizeKnown = ownSize > 0 && otherSize > 0;
    return HasOtherCrop(own, other) ||
           (IsCrop(own) && isSizeKnown && std::abs(ownSize - otherSize) > kRounding * ownSize);
}

CropFractions AdoptCrop(const CropFractions& own, const CropFractions& other) {
    if (!IsCrop(own) || !IsSamePart(own.onSensor, other.onSensor)) return other;
    // The output size is still that of the other image.
    CropFractions adopted = LieOtherwise(own, other) ? Turn(other) : other;
    // From here on just the width and height still come from the other image.
    adopted.m_CropX0 = own.m_CropX0;
    adopted.m_CropX1 = own.m_CropX1;
    adopted.m_CropY0 = own.m_CropY0;
    adopted.m_CropY1 = own.m_CropY1;
    adopted.onSensor = own.onSensor;
    adopted.isTurned = own.isTurned;
    return adopted;
}

CropFractions GetCropFractions(const CImageData& shown) {
    const CImageDescription* description = shown.GetDescription();
    if (!description || !shown.GetActiveSource()) return {};
    const double width = shown.GetActiveSource()->GetMaxWidth();
    const double height = shown.GetActiveSource()->GetMaxHeight();
    if (width == 0 || height == 0) return {};
    // The source's size is in the unit of the crop's edges, so this factor turns it into pixels.
    const double pixelsPerCentimetre = shown.GetActiveSource()->GetTakeResolution(0) / kCentimetresPerInch;
    const CropFractions crop{description->GetCropLeft() / width, description->GetCropRight() / width,
                             description->GetCropTop() / height, description->GetCropBottom() / height,
                             width * pixelsPerCentimetre,        height * pixelsPerCentimetre};
    // One that was drawn in another frame is none of this image.
    const bool fits = std::max(crop.m_CropX1, crop.m_CropY1) < 1 + kRounding;
    // The size is passed on even when the crop is dropped, as SetCropFractions needs it for the
    // zoom.
    return Map(fits ? crop : CropFractions{.imageWidth = crop.imageWidth, .imageHeight = crop.imageHeight},
               *description, false);
}

CropFractions GetCropFractions(const CImageDescription& description, CRawImageFile& image) {
    std::int32_t width = 0;
    std::int32_t height = 0;
    image.GetImageSize(width, height);
    if (!description.HasCrop() || width <= 0 || height <= 0)
        return Map({.imageWidth = double(width), .imageHeight = double(height)}, description, false);
    const double pixelsPerCentimetre = description.GetResolution() / kCentimetresPerInch;
    // At 254 dpi there are 100 pixels to a centimetre: an edge at 5 cm is pixel 500, or 0.1 of a
    // width of 5000.
    return Map({description.GetCropLeft() * pixelsPerCentimetre / width,
                description.GetCropRight() * pixelsPerCentimetre / width,
                description.GetCropTop() * pixelsPerCentimetre / height,
                description.GetCropBottom() * pixelsPerCentimetre / height, double(width), double(height)},
               description, false);
}

// As an image is seen that was taken in the same way, whatever it was turned and mirrored to afterwards.
static CropFractions MapSamePart(const CropFractions& crop, const CImageDescription& description) {
    const auto [left, top, right, bottom] = crop.onSensor;
    CropFractions samePart = Map({left, right, top, bottom}, description, false);
    // Map got no size here. The wanted one is given as seen, so its sides change places when just
    // one of the two images is turned.
    std::tie(samePart.imageWidth, samePart.imageHeight) = samePart.isTurned == crop.isTurned
                                                              ? std::pair(crop.imageWidth, crop.imageHeight)
                                                              : std::pair(crop.imageHeight, crop.imageWidth);
    return samePart;
}

void SetCropFractions(CImageDescription& description, const CropFractions& wanted, CRawImageFile& image) {
    std::int32_t storedWidth = 0;
    std::int32_t storedHeight = 0;
    image.GetImageSize(storedWidth, storedHeight);
    std::int32_t width = storedWidth;
    std::int32_t height = storedHeight;
    description.SwapForRotation(width, height);
    const CropFractions whole{.imageWidth = double(width),
                              .imageHeight = double(height),
                              .isTurned = description.GetRotation() % 180 != 0};
    // An image taken in the same position gets the same sensor part, through its own turning and
    // mirroring. Otherwise the crop is taken as it was seen, and turned if one frame is upright
    // and the other isn't.
    const CropFractions crop = IsCrop(wanted) && AreTakenAlike(wanted, whole)
                                   ? MapSamePart(wanted, description)
                               : LieOtherwise(wanted, whole) ? Turn(wanted)
                                                             : wanted;
    const bool isSizeKnown = crop.imageWidth > 0 && crop.imageHeight > 0 && width > 0 && height > 0;
    // On a frame of another shape the crop keeps its own, and lies around the same place. A whole picture
    // stays whole, and fits into the other one's size.
    const auto [smaller, larger] = std::minmax({width / crop.imageWidth, height / crop.imageHeight});
    // Whole pictures of 6000 x 4000 and 3000 x 3000 give 0.5 and 0.75. The larger one makes the
    // zoom 1.33 times as big, which is 4000 x 4000 and fits; the smaller one would give 6000 x
    // 6000.
    const double scale = !isSizeKnown ? 1 : IsCrop(crop) ? smaller : larger;
    // Comes before the return for whole pictures, which get their size here, too. At a zoom of 100
    // with no chosen size nothing is scaled.
    if (isSizeKnown && (description.GetZoom() != 100 || description.IsSizeChosen()))
        description.MultiplyZoom(static_cast<float>(1 / scale));
    if (!IsCrop(crop)) return description.SetCrop(0, 0, 0, 0);
    if (width <= 0 || height <= 0 || description.GetResolution() == 0) return;

    const auto place = [&](double start, double end, double from, std::int32_t to) {
        // With a scale of 0.5 from 6000 x 4000 to 3000 x 3000, a height of 0.6 becomes 0.4: 2400
        // pixels turn into 1200, and the shape is kept.
        const double length = std::min((end - start) * (isSizeKnown ? from * scale / to : 1), 1.0);
        // The middle stays where it was, unless the crop would stick out of the frame; then it is
        // pushed inside.
        const double first = std::clamp((start + end) / 2 - length / 2, 0.0, 1 - length);
        return std::pair(first, first + length);
    };
    const auto [left, right] = place(crop.m_CropX0, crop.m_CropX1, crop.imageWidth, width);
    const auto [top, bottom] = place(crop.m_CropY0, crop.m_CropY1, crop.imageHeight, height);
    const CropFractions stored = Map({left, right, top, bottom}, description, true);
    const double pixel = kCentimetresPerInch / description.GetResolution();
    const auto toCentimetres = [pixel](double fraction, std::int32_t pixels) {
        return static_cast<float>(fraction * pixels * pixel);
    };
    // Map has undone the turn, so the stored width and height belong here, not the swapped ones.
    description.SetCrop(
        toCentimetres(stored.m_CropX0, storedWidth), toCentimetres(stored.m_CropY0, storedHeight),
        toCentimetres(stored.m_CropX1, storedWidth), toCentimetres(stored.m_CropY1, storedHeight));
}

PicturePart FindCropInThumbnail(CRawImageFile& file) {
    const CImageSetting* setting = file.GetCurrentSetting();
    const CImageDescription* description = setting ? setting->GetDescription() : nullptr;
    if (!description || !description->HasCrop()) return {};
    std::int32_t width = 0;
    std::int32_t height = 0;
    file.GetImageSize(width, height);
    if (width <= 0 || height <= 0) return {};

    const CXRect pixels = GetCropInPixels(*description);
    // The edges are held within 0 to 1, so rounding to whole pixels can't put them outside the
    // thumbnail.
    const auto fraction = [](std::int32_t part, std::int32_t whole) {
        return std::clamp(static_cast<float>(part) / static_cast<float>(whole), 0.0f, 1.0f);
    };
    PicturePart crop{fraction(pixels.m_left, width), fraction(pixels.m_top, height),
                     fraction(pixels.m_right, width), fraction(pixels.m_bottom, height)};
    description->MapRect(false, crop.left, crop.top, crop.right, crop.bottom, 1.0f, 1.0f);
    return crop;
}
