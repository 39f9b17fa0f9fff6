/*
 * Edits the crop, zoom, orientation and device settings of a picture, derives its output size from
 * them, and stores them as a versioned byte stream or under keys. What is known about the zoom,
 * such as that a user's size or a crop led to it, is kept as a copy of the zoom it was true for
 * and holds only while m_zoom still equals that copy. Code that changes the zoom must therefore
 * carry these copies along or let them lapse. The crop methods build on this to bring back an
 * earlier zoom when a crop goes. Points and rectangles are converted between the stored picture
 * and its turned, mirrored view.
 */
#include "engine/imagemodel/image_description.h"

#include <algorithm>
#include <utility>

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream.h"
#include "engine/imagemodel/frames/frame_manager.h"

namespace {

// The nearest of 0, 90, 180 and 270. Stored angles may be anything: early setups kept a flag in their place.
std::int16_t ToQuarterTurn(std::int32_t degrees) {
    // Adding 360 lifts negative angles, 45 rounds to the nearest turn, and % 4 brings a full turn
    // back to 0. So -90 gives 270, 350 gives 0, and an old flag of 1 gives 0.
    return static_cast<std::int16_t>((degrees % 360 + 360 + 45) / 90 % 4 * 90);
}

const RegisteredRecord<CImageDescription> descriptionRecord(1);

constexpr double kInchesPerCentimetre = 0.39370078740157477;

// In extended precision, because files and device calls rely on sizes that were computed so.
std::uint16_t GetPixelCount(float start, float end, std::uint16_t resolution, float zoom) {
    // The cast makes the subtraction itself run in extended precision.
    const long double centimetres = static_cast<long double>(end) - start;
    const long double pixels =
        static_cast<long double>(resolution) * zoom * 0.01 * centimetres * kInchesPerCentimetre + 0.5;
    // Written as a negation so that NaN also ends here, along with empty and reversed ranges.
    if (!(pixels >= 1)) return 1;
    return pixels >= 65535 ? 65535 : static_cast<std::uint16_t>(pixels);
}

// Scaling 2 to 6 by 0.5 gives 3 to 5. Nothing holds the result within the picture.
void ScaleAboutCentre(float& start, float& end, float factor) {
    const float centre = (start + end) / 2;
    start = centre + (start - centre) * factor;
    end = centre + (end - centre) * factor;
}

// Mirrors first, then turns. The extents are those of the unturned picture, height before width.
// At 90 degrees the point 10, 20 of a picture 300 wide and 200 high goes to 180, 10.
template <class Value>
void MapPointToView(Value& x, Value& y, Value extentY, Value extentX, std::int16_t rotation, bool mirror) {
    if (mirror) x = extentX - x;
    const Value imageX = x;
    const Value imageY = y;
    switch (rotation) {
        case 90:
            x = extentY - imageY, y = imageX;
            break;
        case 180:
            x = extentX - imageX, y = extentY - imageY;
            break;
        case 270:
            x = imageY, y = extentX - imageX;
            break;
        default:
            break;
    }
}

// Undoes MapPointToView, but takes the extents of the view. In the example there the view is 200
// wide and 300 high, and 180, 10 comes back as 10, 20.
template <class Value>
void MapPointToImage(Value& x, Value& y, Value extentY, Value extentX, std::int16_t rotation, bool mirror) {
    const Value viewX = x;
    const Value viewY = y;
    Value imageWidth = extentX;
    switch (rotation) {
        case 90:
            x = viewY, y = extentX - viewX, imageWidth = extentY;
            break;
        case 180:
            x = extentX - viewX, y = extentY - viewY;
            break;
        case 270:
            x = extentY - viewY, y = viewX, imageWidth = extentY;
            break;
        default:
            break;
    }
    // Mirroring came first on the way to the view, so it is undone last, across the picture's
    // width, which is the view's height after a quarter turn.
    if (mirror) x = imageWidth - x;
}

template <class Value>
void Order(Value& smaller, Value& larger) {
    if (larger < smaller) std::swap(smaller, larger);
}

}  // namespace

// Unlike Reset this keeps the version, which Read has already stored when it calls here.
void CImageDescription::SetDefaults() {
    const std::uint8_t readVersion = m_readVersion;
    *this = CImageDescription();
    m_readVersion = readVersion;
}

void CImageDescription::Reset() {
    *this = CImageDescription();
}

// The device settings stay this description's own; the rest comes from the other.
void CImageDescription::TakeOver(const CImageDescription& other) {
    const DeviceSettings device = m_device;
    *this = other;
    m_device = device;
}

// Capture type, focus and feeder position are left alone.
void CImageDescription::TakeOverExposure(const CImageDescription& other) {
    m_device.exposure = other.m_device.exposure;
    m_device.aperture = other.m_device.aperture;
    m_device.iso = other.m_device.iso;
}

void CImageDescription::SetCrop(float left, float top, float right, float bottom) {
    m_cropLeft = left;
    m_cropTop = top;
    m_cropRight = right;
    m_cropBottom = bottom;
}

void CImageDescription::PullZoom(float percent) {
    if (percent == m_zoom) return;
    // A second pull in a row keeps the first starting point: from 100 to 150 and on to 200,
    // `before` remains 100. This has to be recorded before ChooseZoom replaces the zoom.
    const bool goesOn = m_pulledZoom.zoom == m_zoom;
    m_pulledZoom = {percent, goesOn ? m_pulledZoom.before : m_zoom,
                    goesOn ? m_pulledZoom.isOfChosenSize : m_chosenZoom == m_zoom};
    ChooseZoom(percent);
}

void CImageDescription::DropZoomOfScan() {
    // Setups of earlier versions don't say it, but no picture can have more.
    constexpr float highestOfPicture = 200;
    if (m_zoom == m_scanZoom || m_zoom > highestOfPicture) m_zoom = 100;
}

void CImageDescription::MultiplyZoom(float factor) {
    // Both answers compare with m_zoom and would be lost once it has changed.
    const bool isChosen = IsSizeChosen();
    const bool isPulled = m_pulledZoom.zoom == m_zoom;
    // 100 stands for all pixels and stays 100; another zoom of the whole is scaled.
    if (m_ofWhole.zoom != 100) m_ofWhole.zoom *= factor;
    SetZoom(m_zoom * factor);
    if (isChosen) ChooseZoom(m_zoom);
    if (!isPulled) return;
    // The copy follows the new zoom, or GiveZoomBack would take the pull for outdated.
    m_pulledZoom.zoom = m_zoom;
    // All pixels are all pixels.
    if (m_pulledZoom.before != 100) m_pulledZoom.before *= factor;
}

// Returns to the zoom before the pull, but only if nothing has changed the zoom since. The memory
// is cleared in either case, so a second call returns false.
bool CImageDescription::GiveZoomBack() {
    const PulledZoom pulled = std::exchange(m_pulledZoom, {});
    if (pulled.zoom != m_zoom || !(pulled.before > 0)) return false;
    m_zoom = pulled.before;
    // A size that was chosen before the pull counts as chosen again.
    if (pulled.isOfChosenSize) m_chosenZoom = m_zoom;
    return true;
}

// Forgetting the pull makes the present zoom stay when the crop is removed. A pull that did not
// start from a chosen size is still remembered and can be given back.
void CImageDescription::KeepPulledZoom() {
    if (m_pulledZoom.isOfChosenSize) m_pulledZoom = {};
}

void CImageDescription::RemoveCrop() {
    GiveZoomBack();
    SetCrop(0, 0, 0, 0);
}

void CImageDescription::TakeCropOf(const CImageDescription& other) {
    SetCrop(other.m_cropLeft, other.m_cropTop, other.m_cropRight, other.m_cropBottom);
    // The other's zoom comes along only if it was pulled from the very zoom this picture has. If
    // the other went from 100 to 150, a picture at 100 also goes to 150, while one at 80 takes
    // only the crop.
    if (other.m_pulledZoom.zoom != other.m_zoom || other.m_pulledZoom.before != m_zoom) return;
    ChooseZoom(other.m_zoom);
    m_pulledZoom = other.m_pulledZoom;
}

void CImageDescription::SetFrame(FrameId frame, std::int8_t variant) {
    m_frame = frame;
    m_frameVariant = variant;
}

// Repairs as well as tests: a frame that is unknown or does not suit the holder is replaced by the
// default one, and the answer is then false.
bool CImageDescription::ValidateFrame() {
    const CFrameManager& frames = GetFrameManager();
    const FrameFormat* frame = frames.FindFrame(frames.ResolveFrameId(m_frame, 1));
    if (frame && frames.IsFrameValidForHolder(*frame)) return true;
    SetFrame(frames.GetDefaultFrame(), -1);
    return false;
}

float CImageDescription::GetEffectiveResolution() const {
    return static_cast<float>(m_resolution * static_cast<double>(m_zoom) * 0.01);
}

float CImageDescription::GetResizeFactor(ResizeLevel level) {
    constexpr float factors[] = {1.15f, 1.6f, 1.001f};
    // Read takes the level from the stream as it stands, so the clamp is what keeps the index
    // inside the table.
    return factors[std::clamp<int>(level, kResizeQuality, kResizeTrueResolution) - 1];
}

// With the crop edges at 0 this is 1 pixel, not the width of the whole picture.
std::uint16_t CImageDescription::GetOutputWidth() const {
    return GetPixelCount(m_cropLeft, m_cropRight, m_resolution, m_zoom);
}

std::uint16_t CImageDescription::GetOutputHeight() const {
    return GetPixelCount(m_cropTop, m_cropBottom, m_resolution, m_zoom);
}

std::int64_t CImageDescription::GetByteSize(std::int32_t mode) const {
    struct SampleLayout {
        long double samplesPerPixel;
        long double bytesPerSample;
    };
    // Samples per pixel and bytes per sample; 0.125 is one bit per pixel.
    constexpr SampleLayout layouts[] = {{3, 1}, {3, 2}, {1, 1}, {0.125L, 1}, {4, 1}, {1, 2}};
    if (mode < 0 || mode > 5) return 0;

    // From the unrounded pixel counts and with 1/254 in single precision: the result may be a little below
    // the rounded width times height, and disk-space tests were made with it.
    constexpr long double perPercentAndCentimetre = 0.003937008f;
    const SampleLayout& layout = layouts[mode];
    // Still carries the percentage, which the factor 1/254 takes out together with the 2.54 cm of
    // an inch. A square of 2.54 cm at 300 per inch and 100 % comes to about 270,000 bytes in mode
    // 0.
    const long double scale = static_cast<long double>(m_resolution) * m_zoom;
    const long double width = static_cast<long double>(m_cropRight) - m_cropLeft;
    const long double height = static_cast<long double>(m_cropBottom) - m_cropTop;
    const long double bytes = (width * scale * layout.samplesPerPixel * perPercentAndCentimetre) *
                              (height * scale * perPercentAndCentimetre) * layout.bytesPerSample;
    constexpr long double limit = 9.0e18L;
    // The limit keeps the conversion within 64 bits; an empty crop gives 0.
    return bytes > 0 ? static_cast<std::int64_t>(std::min(bytes, limit)) : 0;
}

// The extents belong to the side the point comes from: the picture's on the way to the view, the
// view's on the way back.
void CImageDescription::MapPoint(std::int32_t& x, std::int32_t& y, std::int32_t extentY, std::int32_t extentX,
                                 bool toImage) const {
    const auto map = toImage ? MapPointToImage<std::int32_t> : MapPointToView<std::int32_t>;
    map(x, y, extentY, extentX, m_rotation, m_mirror);
}

void CImageDescription::MapPoint(float& x, float& y, float extentY, float extentX, bool toImage) const {
    const auto map = toImage ? MapPointToImage<float> : MapPointToView<float>;
    map(x, y, extentY, extentX, m_rotation, m_mirror);
}

// Takes the extents as X, Y, while MapPoint takes Y, X. Turning or mirroring may exchange the
// edges, hence the ordering: at 180 degrees 10 to 30 in a width of 100 becomes 90 to 70, then 70
// to 90.
void CImageDescription::MapRect(bool toImage, std::int32_t& left, std::int32_t& top, std::int32_t& right,
                                std::int32_t& bottom, std::int32_t extentX, std::int32_t extentY) const {
    MapPoint(left, top, extentY, extentX, toImage);
    MapPoint(right, bottom, extentY, extentX, toImage);
    Order(left, right);
    Order(top, bottom);
}

void CImageDescription::MapRect(bool toImage, float& left, float& top, float& right, float& bottom,
                                float extentX, float extentY) const {
    MapPoint(left, top, extentY, extentX, toImage);
    MapPoint(right, bottom, extentY, extentX, toImage);
    Order(left, right);
    Order(top, bottom);
}

void CImageDescription::SwapForRotation(std::int32_t& a, std::int32_t& b) const {
    if (m_rotation == 90 || m_rotation == 270) std::swap(a, b);
}

void CImageDescription::SwapForRotation(float& a, float& b) const {
    if (m_rotation == 90 || m_rotation == 270) std::swap(a, b);
}

// Returns to the zoom noted for the whole picture, while RemoveCrop goes back to the one before
// the pull. HasCrop has to be asked before the edges are cleared.
void CImageDescription::DropCrop() {
    if (HasCrop()) m_zoom = m_ofWhole.zoom;
    if (HasCrop() && m_ofWhole.isChosen) m_chosenZoom = m_zoom;
    SetCrop(0, 0, 0, 0);
}

// A picture without a crop keeps its zoom.
void CImageDescription::DropCropAndSize() {
    if (HasCrop()) SetZoom(100);
    SetCrop(0, 0, 0, 0);
}

// Makes one side of the crop give the wanted size at the present zoom, and raises the zoom only if
// the whole length is too short. Returns whether the zoom was changed.
bool CImageDescription::FitCropToOutput(float& start, float& end, float size, float fullLength) {
    // An end of 0 stands for the whole length.
    if (end == 0) end = fullLength;
    // Without a length there is no zoom that gives the size.
    if (!(end > start)) return false;

    const float neededLength = size * 100 / m_zoom;
    if (neededLength <= fullLength) {
        // Keeps the centre where it can and shifts the crop to stay inside. At 200 % a size of 10
        // needs a length of 5, so a crop from 0 to 4 becomes 0 to 5.
        start = std::clamp((start + end - neededLength) / 2, 0.0f, fullLength - neededLength);
        end = start + neededLength;
        return false;
    }
    start = 0;
    end = fullLength;
    // A size of 30 from a full length of 20 gives 150 %.
    ChooseZoom(size * 100 / fullLength);
    return true;
}

bool CImageDescription::FitCropWidth(float size, float fullLength) {
    const float zoom = m_zoom;
    const bool isZoomed = FitCropToOutput(m_cropLeft, m_cropRight, size, fullLength);
    // The other side shrinks as the zoom grows, so its output size stays: from 100 to 150 % it
    // keeps two thirds of its length.
    if (isZoomed) ScaleAboutCentre(m_cropTop, m_cropBottom, zoom / m_zoom);
    // Marks the size as chosen even if the zoom did not have to change.
    ChooseZoom(m_zoom);
    return isZoomed;
}

bool CImageDescription::FitCropHeight(float size, float fullLength) {
    const float zoom = m_zoom;
    const bool isZoomed = FitCropToOutput(m_cropTop, m_cropBottom, size, fullLength);
    if (isZoomed) ScaleAboutCentre(m_cropLeft, m_cropRight, zoom / m_zoom);
    ChooseZoom(m_zoom);
    return isZoomed;
}

// The order and widths here are the format, and Read has to follow them step by step. What is
// known about the origin of the zoom is left out; only the tagged form keeps it.
void CImageDescription::Write(CStream& stream) const {
    stream.WriteUInt8(GetVersion());
    stream.WriteUInt8(static_cast<std::uint8_t>(m_frame));
    stream.WriteBool(m_mirror);
    stream.WriteUInt16(m_resolution);
    stream.WriteInt8(m_descreen);
    stream.WriteBool(m_metric);
    stream.WriteUInt8(0);
    stream.WriteUInt8(m_adaptiveLight);
    stream.WriteFloat(m_zoom);
    stream.WriteFloat(m_cropLeft);
    stream.WriteFloat(m_cropTop);
    stream.WriteFloat(m_cropRight);
    stream.WriteFloat(m_cropBottom);
    stream.WriteBool(m_storedFlag);
    stream.WriteInt16(m_rotation);
    stream.WriteUInt8(static_cast<std::uint8_t>(m_device.captureType));
    stream.WriteInt16(static_cast<std::int16_t>(m_device.exposure));
    stream.WriteInt16(static_cast<std::int16_t>(m_device.aperture));
    stream.WriteUInt8(m_resizeLevel);
    stream.WriteFloat(m_device.iso);
    stream.WriteBool(m_device.autoFocus);
    stream.WriteInt16(m_device.feederPosition);
}

// Each later version added fields, so an older stream ends sooner and the missing ones keep their
// defaults. The version must be read before SetDefaults, which preserves it.
void CImageDescription::Read(CStream& stream) {
    m_readVersion = stream.ReadUInt8();
    SetDefaults();
    m_frame = FrameId{stream.ReadUInt8()};
    // These two bytes carry nothing that is used, but must be consumed for the following fields to
    // line up.
    if (m_readVersion <= 3) {
        stream.ReadUInt8();
        stream.ReadUInt8();
    }
    m_mirror = stream.ReadBool();
    m_resolution = stream.ReadUInt16();
    m_descreen = stream.ReadInt8();
    m_metric = stream.ReadBool();
    stream.ReadUInt8();
    m_adaptiveLight = stream.ReadUInt8();
    if (m_readVersion >= 2) {
        m_zoom = stream.ReadFloat();
        m_cropLeft = stream.ReadFloat();
        m_cropTop = stream.ReadFloat();
        m_cropRight = stream.ReadFloat();
        m_cropBottom = stream.ReadFloat();
    }
    if (m_readVersion >= 3) m_storedFlag = stream.ReadBool();
    if (m_readVersion >= 5) m_rotation = ToQuarterTurn(stream.ReadInt16());
    if (m_readVersion >= 6) m_device.captureType = static_cast<CaptureType>(stream.ReadUInt8());
    if (m_readVersion >= 7) {
        m_device.exposure = stream.ReadInt16();
        m_device.aperture = stream.ReadInt16();
    }
    if (m_readVersion >= 8) m_resizeLevel = static_cast<ResizeLevel>(stream.ReadUInt8());
    if (m_readVersion >= 9) m_device.iso = stream.ReadFloat();
    if (m_readVersion >= 10) m_device.autoFocus = stream.ReadBool();
    if (m_readVersion >= 11) m_device.feederPosition = stream.ReadInt16();
}

void CImageDescription::WriteTagged(CKeyCoder& coder) const {
    CStreamable::WriteTagged(coder);
    coder.WriteLong("Frame", m_frame);
    coder.WriteBool("Mirror", m_mirror);
    coder.WriteLong("Resolution", m_resolution);
    coder.WriteLong("Descreen", m_descreen);
    coder.WriteLong("AdaptiveLight", m_adaptiveLight);
    coder.WriteDouble("Zoom", m_zoom);
    // Notes about the zoom are written as flags, and only while they hold for the present zoom; a
    // missing key means no.
    if (IsSizeChosen()) coder.WriteBool("ZoomIsChosen", true);
    if (m_scanZoom == m_zoom) coder.WriteBool("ZoomIsOfScan", true);
    if (m_pulledZoom.zoom == m_zoom) {
        coder.WriteDouble("ZoomWithoutCrop", m_pulledZoom.before);
        if (m_pulledZoom.isOfChosenSize) coder.WriteBool("SizeWasChosen", true);
    }
    coder.WriteDouble("CropLeft", m_cropLeft);
    coder.WriteDouble("CropTop", m_cropTop);
    coder.WriteDouble("CropRight", m_cropRight);
    coder.WriteDouble("CropBottom", m_cropBottom);
    coder.WriteLong("Rotation", m_rotation);
    coder.WriteLong("CaptureType", static_cast<std::int32_t>(m_device.captureType));
    coder.WriteLong("Exposure", m_device.exposure);
    coder.WriteLong("Aperture", m_device.aperture);
    coder.WriteLong("ResizeLevel", m_resizeLevel);
    coder.WriteDouble("ISO", m_device.iso);
    coder.WriteBool("AutoFocus", m_device.autoFocus);
    coder.WriteLong("FeederPosition", m_device.feederPosition);
}

void CImageDescription::ReadTagged(CKeyCoder& coder) {
    m_frame = FrameId{coder.ReadLong("Frame")};
    m_mirror = coder.ReadBool("Mirror");
    m_resolution = static_cast<std::uint16_t>(coder.ReadLong("Resolution"));
    m_descreen = static_cast<std::int8_t>(coder.ReadLong("Descreen"));
    m_adaptiveLight = static_cast<std::uint8_t>(coder.ReadLong("AdaptiveLight"));
    m_zoom = static_cast<float>(coder.ReadDouble("Zoom"));
    // The copies are rebuilt from the zoom just read, so the later comparisons match exactly.
    m_chosenZoom = coder.HasKey("ZoomIsChosen") ? m_zoom : 0;
    m_scanZoom = coder.HasKey("ZoomIsOfScan") ? m_zoom : 0;
    const auto zoomWithoutCrop = static_cast<float>(coder.ReadDouble("ZoomWithoutCrop"));
    m_pulledZoom = zoomWithoutCrop > 0 ? PulledZoom{m_zoom, zoomWithoutCrop, coder.HasKey("SizeWasChosen")}
                                       : PulledZoom();
    m_cropLeft = static_cast<float>(coder.ReadDouble("CropLeft"));
    m_cropTop = static_cast<float>(coder.ReadDouble("CropTop"));
    m_cropRight = static_cast<float>(coder.ReadDouble("CropRight"));
    m_cropBottom = static_cast<float>(coder.ReadDouble("CropBottom"));
    // Needs both the zoom and the crop, so it cannot move further up. Without a crop the zoom read
    // is that of the whole picture.
    if (!HasCrop()) NoteZoomOfWhole();
    m_rotation = ToQuarterTurn(coder.ReadLong("Rotation"));
    m_device.captureType = static_cast<CaptureType>(coder.ReadLong("CaptureType"));
    m_device.exposure = coder.ReadLong("Exposure");
    m_device.aperture = coder.ReadLong("Aperture");
    m_resizeLevel = static_cast<ResizeLevel>(coder.ReadLong("ResizeLevel"));
    m_device.iso = static_cast<float>(coder.ReadDouble("ISO"));
    m_device.autoFocus = coder.ReadBool("AutoFocus");
    m_device.feederPosition = static_cast<std::int16_t>(coder.ReadLong("FeederPosition"));
}
