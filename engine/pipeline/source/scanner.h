// Everything that delivers an image line by line: a film scanner, or a stored image that is read like one.
// A pass calls StartScan, then ReadLine until it returns something other than kOK, and EndScan when it stops
// before the end. Lengths are in centimetres, resolutions in pixels per inch.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "engine/imagemodel/image_kinds.h"
#include "engine/pipeline/source/scan_spec.h"
#include "engine/pipeline/source/scan_status.h"
#include "engine/pipeline/source/scanner_models.h"

class CFilmRepairManager;
class CImageDescription;
class CProgress;

// What an unscaled scan delivers: the pixels of a line and the lines, and how many of them are the border
// left of the crop and above it.
struct ScannedSizes {
    std::int32_t linePixels = 0;
    std::int32_t lines = 0;
    std::int32_t marginPixels = 0;
    std::int32_t marginLines = 0;
};

// What a pass asks of a source. All are not owned.
struct ScanRequest {
    CImageDescription* description = nullptr;
    CProgress* progress = nullptr;
    // The whole area, as previews want it, and not the crop.
    bool wholeArea = false;
    // The preview's size; null for that of the source's last preview.
    const CScanSpec* previewSpec = nullptr;
    // Where a small copy of the whole picture is written on the way, and how wide that is.
    std::uint16_t* reducedImage = nullptr;
    std::int32_t reducedWidth = 0;
    // The pass will hand a repair manager to the source once the scan has started.
    bool repairs = false;
    // Lines come as the source reads them, with a border around the crop. It has so many pixels, by the
    // resolution that they are read with; none without the function.
    bool unscaled = false;
    std::function<std::int32_t(double resolution)> border = {};
};

// What a source has confirmed. A film scanner settles its resolution only while it starts, so whatever works
// on the lines is built from this, and not from what was planned before.
struct StartedScan {
    // kOK when the scan runs; the rest counts only then.
    ScanStatus status = ScanStatus::kCancelled;
    // As they are read.
    ScannedSizes sizes = {};
    double resolution = 0;
    // Output pixels for each pixel that is read.
    double scale = 1;
    // As they are delivered.
    std::uint32_t lineCount = 0;
};

class CScanner {
public:
    CScanner() = default;
    virtual ~CScanner() = default;
    CScanner(const CScanner&) = delete;
    CScanner& operator=(const CScanner&) = delete;

    // --- A scan ---

    virtual StartedScan StartScan(const ScanRequest& request) = 0;
    // Writes 14-bit samples, red, green and blue, and adds their number to the count. Returns kOK for a line,
    // kFinished after the last one (the source has ended the scan by then), or an error.
    virtual ScanStatus ReadLine(std::uint16_t* line, std::int32_t& sampleCount) = 0;
    virtual void EndScan() = 0;

    // How much room the source's own buffer has. A scanner whose buffer runs full must stop and start again,
    // so lines are read before others are worked on while there is little.
    virtual std::int32_t GetBufferFreePercent() { return 100; }
    virtual bool IsLineReady() { return true; }
    // The source's own treatment of each line that was read.
    virtual void ApplyOutputTable(std::uint16_t* line, std::int32_t pixelCount) {}

    // --- The area and its resolution for the current description ---

    virtual float GetMaxHeight() = 0;
    // With highResolution, the width that the sensor really covers when it scans at true resolution. A null
    // description is the current one, here and below.
    virtual float GetMaxWidth(bool highResolution = false,
                              const CImageDescription* description = nullptr) = 0;
    // The size of the preview that was last made.
    virtual std::int32_t GetSpecLines() const { return static_cast<std::int32_t>(m_scanSpec.GetHeight()); }
    virtual std::int32_t GetSpecPixels() const { return static_cast<std::int32_t>(m_scanSpec.GetWidth()); }
    // The resolution of a preview, and the one that the lines of a final scan would be read with.
    virtual float GetScanResolution() = 0;
    virtual float ChooseScanResolution() = 0;
    // Output pixels for each pixel that would be read.
    virtual float GetScanScale() = 0;
    // For the shadow-noise step and the sharpening.
    virtual float GetNoiseLevel() { return 0.0f; }
    // A preview of at most this many pixels.
    CScanSpec MakePreviewScanSpec(std::uint32_t pixelLimit);

    // For a source whose previews are made elsewhere.
    void SetPreviewSize(std::uint16_t width, std::uint16_t height);
    // Where the crop starts, in output pixels.
    virtual std::int32_t GetLeftOffset();
    virtual std::int32_t GetTopOffset();
    virtual bool IsMirrored() const { return false; }

    // --- Takes: the source's native resolutions, each the optical one divided by a whole factor ---

    virtual std::int32_t GetTakeCount(FrameId frameId, std::int32_t variant) { return m_takeCount; }
    // Index 0 is the finest take. 0 for a take that does not exist.
    virtual float GetTakeResolution(std::int32_t index, const CImageDescription* description = nullptr);
    // The factor that a final scan would use, or the frame's largest.
    virtual std::int32_t GetTakeFactor(bool largest, const CImageDescription* description = nullptr) {
        return 1;
    }
    // Whether this output resolution, at the current zoom, is a take; and whether the zoom lens can make it
    // one.
    virtual bool IsTakeResolution(std::int32_t resolution);
    virtual bool CanReachScale(std::int32_t resolution) { return false; }
    bool ResizeLevelAffectsTake(const CImageDescription* description = nullptr);
    // The highest output resolution at the description's zoom, and the highest zoom at its resolution.
    virtual std::int32_t GetMaxResolution(const CImageDescription* description = nullptr);
    std::int32_t GetMaxScale(const CImageDescription* description = nullptr);

    // --- The device ---

    virtual ImageSourceKind GetSourceType() const { return kSourceScanner; }
    // Returns the device's unit number, or -1 when there is no device.
    virtual std::int32_t GetDeviceName(std::string& name) { return -1; }
    // The name under which colour management knows a device: "Sc", the base name and the variant. Empty for
    // an empty variant and for the virtual scanner's name.
    virtual std::string GetDeviceProfileName(const std::string& baseName,
                                             const char* variant = nullptr) const;
    // Empty for kOK and kCancelled.
    static std::string GetScanErrorText(ScanStatus status);

    // --- What only film scanners have ---

    // 1 to 13, 0 while the model is unknown.
    std::int32_t GetModel() const { return m_model; }
    static const char* GetModelName(std::int32_t model) { return GetScannerModel(model).name; }
    std::int32_t GetModelMask() const { return GetScannerModelBit(m_model); }
    ScannerKind GetKind() const { return m_kind; }
    // Whether the model can zoom to any resolution ("true resolution").
    bool GetVariantFlag() const { return GetScannerModel(m_model).hasVariantOptics; }
    float GetMinHolderResolution(FrameCategory category) const;
    virtual std::int32_t GetProtocolClass() const { return 0; }
    // The sensor's exposure in the scanner's own unit, 0 when it tells none.
    virtual std::int32_t ReadIntegrationTime(bool readAgain) { return 0; }
    virtual void MoveHome() {}

    // --- What the image data sets. All are not owned. ---

    CImageDescription* GetDescription() const { return m_description; }
    void SetDescription(CImageDescription* description) { m_description = description; }
    // While it is active, the source passes its lines through it.
    CFilmRepairManager* GetRepairManager() const { return m_repair; }
    void SetRepairManager(CFilmRepairManager* repair) { m_repair = repair; }

protected:
    // The given description, else the current one, else a default one.
    const CImageDescription& Describe(const CImageDescription* description = nullptr) const;
    // The takes that the description's frame offers to the user.
    std::int32_t CountOfferedTakes();

    CImageDescription* m_description = nullptr;
    CFilmRepairManager* m_repair = nullptr;
    std::int32_t m_model = 0;
    CScanSpec m_scanSpec;
    // The width of a preview before it is fitted to the limits.
    std::uint16_t m_previewBase = 900;
    ScannerKind m_kind = ScannerKind::kDrum;
    std::int32_t m_takeCount = 1;
    // Set during a scan of the whole area, which ignores the crop.
    bool m_noOffsets = false;

private:
    std::int32_t GetMaxEffectiveResolution(const CImageDescription& description);
};
