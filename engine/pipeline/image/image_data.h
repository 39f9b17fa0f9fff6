// The one image that the application works on: its correction and description, the sources it comes from, the
// picture of the preview, and every pass that turns source lines into something visible or stored. The
// application makes one at its start; background jobs have one of their own.
//
// A pass runs on the thread that calls it, prepares the corrections first, and returns a status: 0 or
// ScanStatus::kFinished for a normal end, ScanStatus::kCancelled, or what the source or the file said.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "engine/foundation/geometry/xrect.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/pipeline/lines/line_settings.h"
#include "engine/pipeline/source/image_sources.h"
#include "engine/pipeline/view/drawn_rows.h"

class CFilmRepairManager;
class CImageBuffer;
class CImageDirectory;
class CImageSetting;
class CLineHandler;
class CNewFile;
class CPictureHistograms;
class CProgress;
class CSetupHandler;
class CStream;
class ChannelTables;

class CImageData : public CLineSettings {
public:
    CImageData();
    ~CImageData() override;
    CImageData(const CImageData&) = delete;
    CImageData& operator=(const CImageData&) = delete;

    // --- What it works with ---

    // Colour manager, correction, description and pre-converter are not owned.
    CColorServices* GetColorManager() const override { return m_colorManager; }
    void SetColorManager(CColorServices* manager) { m_colorManager = manager; }
    CImageCorrection* GetCorrection() const override { return m_correction; }
    void SetCorrection(CImageCorrection* correction) { m_correction = correction; }
    CImageDescription* GetDescription() const override { return m_description; }
    // The sources work with it too.
    void SetDescription(CImageDescription* description);
    // Never null.
    CProgress* GetProgress() const { return m_progress.get(); }
    void SetProgress(std::unique_ptr<CProgress> progress);
    CPixelCorrection* GetPreConverter() const override { return m_preConverter; }
    void SetPreConverter(CPixelCorrection* converter) { m_preConverter = converter; }
    // The source delivers a camera's raw data.
    bool IsRawMode() const { return m_rawMode; }
    void SetRawMode(bool raw) { m_rawMode = raw; }
    void EnableDustRepair(bool enable) { m_dustRepairEnabled = enable; }
    // The name that the settings in use came with: that of a setup, or of an opened image's settings.
    std::string GetName() const { return m_name; }
    void SetSetups(CSetupHandler* setups) { m_setups = setups; }
    // 1 sharpens by the output resolution.
    void SetSharpeningMode(std::int32_t mode) { m_sharpeningMode = mode; }
    bool SharpensByResolution() const override { return m_sharpeningMode == 1; }

    // --- Sources ---

    // 1 the film scanner, 2 the one that reads files, any other the active one; null when there is none.
    CScanner* GetScanner(ImageSourceKind kind);
    // The film scanner, which is the active source at first.
    void SetDeviceScanner(std::unique_ptr<CScanner> scanner) {
        m_sources.SetDeviceScanner(std::move(scanner));
    }
    CScanner* GetActiveSource() const { return m_sources.GetActive(); }
    float GetNoiseLevel() const override {
        return GetActiveSource() ? GetActiveSource()->GetNoiseLevel() : 0;
    }
    void SelectImageSource(ImageSourceKind kind);

    // --- The preview ---

    // Makes the correction's tables current.
    void PrepareCorrections();
    void CreatePreviewBuffer();
    CImageBuffer* GetPreviewBuffer() const { return m_previewBuffer.get(); }

    // The size of the active source's preview, as large as the buffer allows. The source keeps it, and views
    // are made for it.
    CScanSpec MakePreviewScanSpec();
    // Scans the whole area into the preview and the view.
    ScanStatus ScanPreview(const ViewBits& view, const RowsDrawn& rowsDrawn);
    // Scans through a chain of handlers. Without a title no progress is shown.
    ScanStatus ScanToHandler(std::unique_ptr<CLineHandler> handler, const char* title,
                             CImageBuffer* buffer = nullptr, const CScanSpec* spec = nullptr);
    // The same with all corrections made for the screen, in the size of the active source's preview, which
    // the view has too. The source may write a small copy of the picture.
    ScanStatus ApplyCorrectionsToPreview(std::uint8_t* view, std::int32_t rowBytes,
                                         const RowsDrawn& rowsDrawn, std::uint16_t* reducedImage = nullptr,
                                         std::int32_t reducedWidth = 0);
    // Draws the preview again with the current settings, into a view of that size. False when it was stopped,
    // or when the picture is that of another source.
    bool RenderPreview(std::uint8_t* view, std::int32_t rowBytes, bool showClipping);
    // A preview that has fewer pixels than the output is sharpened less.
    float GetPreviewSharpening() const;
    // From any thread: ends RenderPreview early.
    void RequestStop() { m_stopRequested = true; }

    // --- Output ---

    // For passes whose file is turned into a JPEG file, which holds RGB in place of inks.
    bool MakesJpeg() const { return m_makesJpeg; }
    void SetMakesJpeg(bool makesJpeg) { m_makesJpeg = makesJpeg; }
    // The type of the file's pixels.
    OutputMode GetFileMode() const;
    // The final pass. Without a title no progress is shown.
    ScanStatus WriteProcessedImage(CStream& output, const char* title);
    // The same into a TIFF file, turned as the preview is. Without a crop the whole area is saved. Turning is
    // a step of its own at the end, which onRotation announces. Until then the picture lies in a temporary
    // file beside the location.
    ScanStatus SaveProcessedImage(CStream& output, const CFileSpec& location, const char* title = nullptr,
                                  const std::function<void()>& onRotation = {});
    // Commits the file when the whole image is there, and all that addTexts writes into it.
    ScanStatus SaveProcessedImage(CNewFile& file, const char* title = nullptr,
                                  const std::function<void()>& onRotation = {},
                                  const std::function<bool(CStream& output)>& addTexts = {});
    // Scans the crop into a stream: as it comes from the source (unscaled, with a border), or processed.
    // Tells on request what was scanned.
    ScanStatus ScanToStream(CStream& output, const char* title, bool correct, bool nativeWidth,
                            StartedScan* scanned = nullptr);

    // --- Blocks of pixels for other windows. Streams hold 16-bit samples in memory order. ---

    // The corrections must be prepared.
    void ConvertLines(CStream& source, CStream& output, std::int64_t pixelCount);
    struct ResizeJob {
        CStream* source;
        CStream* output;
        // What the source holds, with its border.
        ScannedSizes read;
        // The part of it without the border, and what becomes of it.
        std::int32_t sourceWidth;
        std::int32_t sourceHeight;
        std::int32_t outputWidth;
        std::int32_t outputHeight;
        double resolution;
    };
    void ResizeLines(const ResizeJob& job);
    void CorrectBlock(std::int32_t width, std::int32_t lineCount, const std::uint16_t* source,
                      std::uint16_t* output);

    // --- Measurements ---

    // Of the crop's source levels (raw) or corrected ones.
    CPictureHistograms ComputeHistograms(bool raw);

    // Pixels other than the preview's, with 16-bit samples.
    struct PixelSource {
        const std::uint16_t* pixels;
        std::int32_t width;
        std::int32_t height;
    };
    // The mean of the square around a place of the view, which is given as a fraction of its size.
    CImageCorrection::RGBLevels GetPixelValues(bool corrected, std::int32_t radius, double x, double y,
                                               const PixelSource* source = nullptr);
    // The darkest and the brightest level of each channel in a region of the preview, after smoothing.
    void FindRegionExtremes(const CXRect& region, CImageCorrection::RGBLevels& darkest,
                            CImageCorrection::RGBLevels& brightest) const;
    // Sets the correction's shadows and highlights from the crop: mode 0 from the extremes, others from the
    // histograms.
    void MeasureLevels(std::int32_t mode);

    // --- Settings ---

    // Copies with their name, in which placeholders of profiles stand for nothing else on another day: of the
    // settings in use, or of others.
    std::unique_ptr<CImageSetting> MakeImageSetting() const;
    std::unique_ptr<CImageSetting> MakeImageSetting(const CImageSetting& source) const;
    // Remembers a setup and its settings as loaded; reads them when none are given.
    bool LoadSetup(std::int32_t id, CImageCorrection* correction, CImageDescription* description);
    // A stored picture doesn't get the size of a scan.
    bool ApplySetupById(std::int32_t id, bool isForPicture = false);
    // Makes them the settings in use, under their name. Whoever shows a stored picture learns it before,
    // while the settings in use are still the picture's.
    void CopySettingsFrom(const CImageSetting& setting);
    void SetLeavePicture(std::function<void()> leave) { m_leavePicture = std::move(leave); }
    // True when the settings differ from the setup as loaded, or none was loaded.
    bool CompareWithSnapshot();
    // The name for a copy of the settings: "+" marks those that the user has changed.
    std::string GetNameOfCopy();
    // A picture's own setting may have its setup's name without being that setup.
    std::string GetNameForNewPicture();
    // Whoever chooses the setup of its name has all of it again.
    bool IsUnchangedSetup(const CImageSetting& setting);
    bool HasZoomOfSetup() const;
    // The end points, which are no part of that comparison.
    void TakeLevelsOfSetup();
    void WriteSnapshot(CStream& stream, const CImageCorrection& correction,
                       const CImageDescription& description);
    // Hands a correction's profiles to the colour manager.
    void UpdateColorWorld(const CImageCorrection* correction = nullptr);

    // --- Geometry ---

    // The description, with the whole area in place of an empty crop.
    CImageDescription DescribeOutput();
    std::int64_t GetOutputByteSize();
    // The description's counts of pixels end at the longest side, so a longer image must not be begun.
    static constexpr std::int32_t kLongestOutputSide = 65535;
    std::int32_t GetLongerOutputSide();
    std::int32_t GetBitsPerPixel() const;
    void ResetCropToFullImage();
    float GetCropWidthOrFull();
    float GetCropHeightOrFull();
    // The zoom that makes the output this large; the description keeps its own.
    float FindZoomForSize(double megabytes);

    // --- Dust repair and sharpening ---

    CFilmRepairManager* GetRepairManager() const { return m_repair.get(); }
    std::unique_ptr<CSharpenAndBlur> MakeSharpenFilter(const FilterJob& job) const override;

protected:
    // Bytes for the ring of scan lines.
    virtual std::int32_t GetLineBufferBudget() const { return 100000; }
    virtual bool IsStopRequested() const { return m_stopRequested; }
    // Called every 20 lines of a render.
    virtual void Yield() {}
    // What the application brings: the source that reads files, and the directory of an output file.
    virtual std::unique_ptr<CScanner> CreateFileScanner() { return nullptr; }
    virtual std::unique_ptr<CImageDirectory> CreateDirectory(CStream& output);

private:
    std::vector<std::unique_ptr<CImageSetting>> LoadSetups(const std::string& name);
    bool IsSetup(CImageSetting& setup, const CImageCorrection& correction,
                 const CImageDescription& description);

    // Writes the file's directory; the stream then stands where the pixels begin.
    bool CreateTiffDirectory(CStream& output);
    // Copies an image that was written without its rotation. False when it was cancelled.
    bool WriteRotatedLines(CStream& unrotated, CStream& output);
    bool ReadsFile() const { return m_sources.GetActiveKind() == kSourceFile; }
    // For lines as they were read.
    void SetupDustRepair(std::int32_t lineWidth, double resolution, bool show);
    // Returns how many lines more than the crop the repair wants around it.
    std::int32_t GetRepairBorder(double resolution);
    CXRect GetPreviewCrop() const;
    ChannelTables GetLevelTables(bool raw);
    void FindLevelsByExtremes(const CXRect& crop, CImageCorrection::RGBLevels& shadow,
                              CImageCorrection::RGBLevels& highlight);
    void FindLevelsByHistograms(CImageCorrection::RGBLevels& shadow, CImageCorrection::RGBLevels& highlight);

    CImageSources m_sources;
    CColorServices* m_colorManager = nullptr;
    CImageCorrection* m_correction = nullptr;
    CImageDescription* m_description = nullptr;
    CPixelCorrection* m_preConverter = nullptr;
    CSetupHandler* m_setups = nullptr;
    std::unique_ptr<CProgress> m_progress;

    std::unique_ptr<CImageBuffer> m_previewBuffer;
    std::atomic<bool> m_stopRequested = false;

    bool m_makesJpeg = false;
    bool m_rawMode = false;
    bool m_dustRepairEnabled = true;
    std::unique_ptr<CFilmRepairManager> m_repair;
    std::int32_t m_sharpeningMode = 0;

    std::string m_name;
    // The setup as it was loaded.
    std::unique_ptr<CImageSetting> m_snapshot;
    std::function<void()> m_leavePicture;
};
