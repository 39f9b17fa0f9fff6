// What part of a film or print is captured and how large the result becomes, with the geometry rules that
// views, passes and files share. A plain value; the preferences keep the current one.
#pragma once

#include <cstdint>

#include "engine/foundation/streams/streamable.h"
#include "engine/imagemodel/frames/frame_format.h"
#include "engine/imagemodel/image_kinds.h"

class CImageDescription : public CStreamable {
public:
    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    std::uint8_t GetVersion() const override { return 11; }
    std::int16_t GetTypeID() const override { return 1; }
    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    void SetDefaults();
    void Reset();

    // Whatever replaces the settings in use (Undo, a setup, an opened image, the other device's) does it with
    // this function. It takes all but m_device: the device stays as the user has set it.
    void TakeOver(const CImageDescription& other);
    // Exposure, aperture and ISO.
    void TakeOverExposure(const CImageDescription& other);

    float GetZoom() const { return m_zoom; }
    void SetZoom(float percent) { m_zoom = percent; }
    // For a size that the user gives this picture. It stays when the picture gets another setup, while one
    // that came with a setup goes with it.
    void ChooseZoom(float percent) { m_zoom = m_chosenZoom = percent; }
    bool IsZoomChosen() const { return IsSizeChosen() && m_zoom != 100; }
    // Also when the picture happens to have that size with all its pixels. Another one has it in another
    // zoom.
    bool IsSizeChosen() const { return m_chosenZoom == m_zoom; }
    void ForgetZoomWasChosen() { m_chosenZoom = 0; }
    // A film is small: what enlarges its scan to a print would blow up a stored picture.
    void MarkZoomAsOfScan() { m_scanZoom = m_zoom; }
    void DropZoomOfScan();
    // For a comparison of what it does.
    void ForgetOriginOfZoom() { m_chosenZoom = m_scanZoom = 0; }
    void TakeZoomOf(const CImageDescription& other) {
        m_zoom = other.m_zoom;
        m_chosenZoom = other.m_chosenZoom;
        m_scanZoom = other.m_scanZoom;
    }
    // Another picture, or another type of shot, has so many times the pixels.
    void MultiplyZoom(float factor);
    // For a crop that keeps its output size while it is pulled. Such a zoom goes with the crop.
    void PullZoom(float percent);
    // To what it was before the crop was pulled, unless another has been set since. True when it did.
    bool GiveZoomBack();
    // For a setup, which gives other crops the size, too, if the user had chosen one before the crop was
    // pulled.
    void KeepPulledZoom();

    // The crop in centimetres. All four edges 0 mean the whole scan area.
    float GetCropLeft() const { return m_cropLeft; }
    float GetCropTop() const { return m_cropTop; }
    float GetCropRight() const { return m_cropRight; }
    float GetCropBottom() const { return m_cropBottom; }
    void SetCropRight(float centimetres) { m_cropRight = centimetres; }
    void SetCrop(float left, float top, float right, float bottom);
    // With the zoom that it was pulled to.
    void RemoveCrop();
    void TakeCropOf(const CImageDescription& other);
    // When the next picture has no room for it. The size that it was scaled to goes with it.
    void DropCrop();
    // With any size, when the next picture is another device's.
    void DropCropAndSize();
    // For a crop that is drawn on the whole picture, whose size is there again when that is dropped.
    void NoteZoomOfWhole() { m_ofWhole = {m_zoom, IsSizeChosen()}; }
    float GetCropWidth() const { return m_cropRight - m_cropLeft; }
    float GetCropHeight() const { return m_cropBottom - m_cropTop; }
    bool HasCrop() const { return GetCropWidth() > 0 && GetCropHeight() > 0; }

    FrameId GetFrame() const { return m_frame; }
    void SetFrame(FrameId frame) { m_frame = frame; }
    void SetFrame(FrameId frame, std::int8_t variant);
    // The frame's place on the holder, -1 for none.
    std::int8_t GetFrameVariant() const { return m_frameVariant; }
    void SetFrameVariant(std::int8_t variant) { m_frameVariant = variant; }
    // Gives way to the connected scanner's default frame when it cannot scan this one; true when kept.
    bool ValidateFrame();

    bool GetMirror() const { return m_mirror; }
    void SetMirror(bool mirror) { m_mirror = mirror; }
    // Clockwise, in degrees: 0, 90, 180 or 270.
    std::int16_t GetRotation() const { return m_rotation; }
    void SetRotation(std::int16_t degrees) { m_rotation = degrees; }

    // Pixels per inch at a zoom of 100 %.
    std::uint16_t GetResolution() const { return m_resolution; }
    void SetResolution(std::uint16_t resolution) { m_resolution = resolution; }
    float GetEffectiveResolution() const;

    CaptureType GetCaptureType() const { return m_device.captureType; }
    void SetCaptureType(CaptureType type) { m_device.captureType = type; }
    // Places in the camera back's tables of exposure times and apertures.
    std::int32_t GetExposure() const { return m_device.exposure; }
    void SetExposure(std::int32_t code) { m_device.exposure = code; }
    std::int32_t GetAperture() const { return m_device.aperture; }
    void SetAperture(std::int32_t code) { m_device.aperture = code; }
    float GetISO() const { return m_device.iso; }
    void SetISO(float iso) { m_device.iso = iso; }

    std::int8_t GetDescreen() const { return m_descreen; }
    void SetDescreen(std::int8_t descreen) { m_descreen = descreen; }
    std::uint8_t GetAdaptiveLight() const { return m_adaptiveLight; }
    void SetAdaptiveLight(std::uint8_t light) { m_adaptiveLight = light; }
    ResizeLevel GetResizeLevel() const { return m_resizeLevel; }
    void SetResizeLevel(ResizeLevel level) { m_resizeLevel = level; }
    static float GetResizeFactor(ResizeLevel level);
    bool GetAutoFocus() const { return m_device.autoFocus; }
    void SetAutoFocus(bool focus) { m_device.autoFocus = focus; }
    std::int16_t GetFeederPosition() const { return m_device.feederPosition; }
    void SetFeederPosition(std::int16_t position) { m_device.feederPosition = position; }

    // The length unit is the centimetre when set, the inch when clear.
    bool GetMetric() const { return m_metric; }
    void SetMetric(bool metric) { m_metric = metric; }
    double GetUnitFactor() const { return m_metric ? 1.0 : 2.54; }
    // Kept for the files that carry it; nothing here acts on it.
    bool GetStoredFlag() const { return m_storedFlag; }
    void SetStoredFlag(bool flag) { m_storedFlag = flag; }

    // The size of the output in pixels, 1 to 65535, before the rotation.
    std::uint16_t GetOutputWidth() const;
    std::uint16_t GetOutputHeight() const;
    // Bytes of the output image for an output type; 0 for an unknown type.
    std::int64_t GetByteSize(std::int32_t mode) const;

    // Carry a point or a rectangle through mirroring and rotation, from the image to the view or back
    // (toImage). The extents are those of the side that the point comes from: extentX along its x.
    void MapPoint(std::int32_t& x, std::int32_t& y, std::int32_t extentY, std::int32_t extentX,
                  bool toImage) const;
    void MapPoint(float& x, float& y, float extentY, float extentX, bool toImage) const;
    void MapRect(bool toImage, std::int32_t& left, std::int32_t& top, std::int32_t& right,
                 std::int32_t& bottom, std::int32_t extentX, std::int32_t extentY) const;
    void MapRect(bool toImage, float& left, float& top, float& right, float& bottom, float extentX,
                 float extentY) const;

    // Exchanges a width and a height when the rotation turns the image on its side.
    void SwapForRotation(std::int32_t& a, std::int32_t& b) const;
    void SwapForRotation(float& a, float& b) const;

    // Resize the crop around its centre, so that the output gets a length in centimetres. One that takes more
    // than the whole scan area raises the zoom; then they return true. The output's other side keeps its
    // length.
    bool FitCropToOutput(float& start, float& end, float size, float fullLength);
    bool FitCropWidth(float size, float fullLength);
    bool FitCropHeight(float size, float fullLength);

private:
    // How the device is set, as opposed to how the image looks.
    struct DeviceSettings {
        CaptureType captureType = CaptureType::kSingleShot;
        std::int32_t exposure = 12;
        std::int32_t aperture = 9;
        float iso = 50.0f;
        bool autoFocus = true;
        std::int16_t feederPosition = 1;
    };

    DeviceSettings m_device;
    float m_zoom = 100.0f;
    float m_chosenZoom = 0.0f;
    float m_scanZoom = 0.0f;
    struct PulledZoom {
        float zoom = 0.0f;
        float before = 0.0f;
        bool isOfChosenSize = false;
    } m_pulledZoom;
    struct ZoomOfWhole {
        float zoom = 100.0f;
        bool isChosen = false;
    } m_ofWhole;
    float m_cropLeft = 0.0f;
    float m_cropRight = 0.0f;
    float m_cropTop = 0.0f;
    float m_cropBottom = 0.0f;
    FrameId m_frame = kFrame60x60;
    std::int8_t m_frameVariant = -1;
    bool m_mirror = false;
    std::uint16_t m_resolution = 300;
    std::int8_t m_descreen = 0;
    bool m_metric = true;
    std::uint8_t m_adaptiveLight = 0;
    bool m_storedFlag = true;
    std::int16_t m_rotation = 0;
    ResizeLevel m_resizeLevel = kResizeQuality;
};
