// Presents a stored TIFF image as a scanner: its rows are cropped, repaired and scaled like those of a film
// scan. The image data owns one. It reads uncompressed RGB and grey files of 8 or 16 bits.
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "engine/devices/scanner/scan/scan_line_chain.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/pipeline/source/scanner.h"

class CImageFileDirectory;
class CStream;

class CScannerTIFF : public CScanner, private CLineSupply {
public:
    enum class [[nodiscard]] OpenResult : std::int16_t{kOK = 0, kNotAnImage = -1, kNoFile = -2};

    CScannerTIFF();
    ~CScannerTIFF() override;

    // --- The file. The end of a scan closes it, and the next scan opens it again by its name. ---

    bool OpenFile(const CFileSpec& file);
    OpenResult OpenImage();
    // Takes the stream only when it holds an image that can be read.
    bool OpenStream(std::unique_ptr<CStream>& stream);
    void ReleaseImage();
    // With its size and resolution, which would limit the next picture's.
    void ForgetFile();
    bool IsImageOpen() const { return m_directory != nullptr; }
    const CFileSpec& GetFileSpec() const { return m_fileSpec; }
    // Null while the image is closed.
    const CImageFileDirectory* GetDirectory() const { return m_directory.get(); }

    std::uint32_t GetImageWidth() const { return m_imageWidth; }
    std::uint32_t GetImageHeight() const { return m_imageHeight ? m_imageHeight : m_scanSpec.GetHeight(); }
    // In pixels per inch; the description's when the file states none.
    float GetFileResolution(const CImageDescription* description = nullptr) const;
    // Of the real image that a small file stands for; sides below the file's own have no effect. Opening a
    // file sets its own size.
    void SetRealSize(std::int32_t width, std::int32_t height);
    void SetNoiseLevel(float level) { m_noiseLevel = level; }
    // Replaces the file's resolution in ChooseScanResolution unless it is 0.
    void SetForcedResolution(float resolution) { m_forcedResolution = resolution; }

    // --- CScanner ---

    StartedScan StartScan(const ScanRequest& request) override;
    ScanStatus ReadLine(std::uint16_t* line, std::int32_t& sampleCount) override;
    void EndScan() override;

    float GetMaxHeight() override;
    float GetMaxWidth(bool highResolution = false, const CImageDescription* description = nullptr) override;
    std::int32_t GetSpecPixels() const override { return m_previewBase; }
    float GetScanResolution() override;
    float ChooseScanResolution() override;
    float GetScanScale() override;
    float GetNoiseLevel() override { return m_noiseLevel; }
    float GetTakeResolution(std::int32_t index, const CImageDescription* description = nullptr) override;
    bool IsTakeResolution(std::int32_t resolution) override;
    std::int32_t GetMaxResolution(const CImageDescription* description = nullptr) override;
    ImageSourceKind GetSourceType() const override { return kSourceFile; }

private:
    static constexpr std::uint32_t kDefaultSide = 3072;
    static constexpr std::uint16_t kUnitNone = 1;

    class ReducedCopy;

    std::uint32_t GetRealWidth() const { return std::max(m_imageWidth, m_realWidth); }
    std::uint32_t GetRealHeight() const { return std::max(m_imageHeight, m_realHeight); }
    bool HasResolution() const;
    float PlaceWindow(const ScanRequest& request);
    void AddBorder(std::int32_t border);
    bool ReadRow(std::int32_t row);
    bool SupplyLine(std::uint16_t* line) override;
    bool IsExhausted() const override { return m_linesRead >= m_windowTop + m_sizes.lines; }

    CFileSpec m_fileSpec;
    std::unique_ptr<CStream> m_stream;
    std::unique_ptr<CImageFileDirectory> m_directory;
    std::uint32_t m_imageWidth = kDefaultSide;
    std::uint32_t m_imageHeight = kDefaultSide;
    double m_fileResolution = 300.0;
    std::uint16_t m_resolutionUnit = kUnitNone;
    // They outlast a release of the image, which is opened again when it is read.
    std::uint32_t m_realWidth = 0;
    std::uint32_t m_realHeight = 0;
    float m_noiseLevel = 0.0f;
    float m_forcedResolution = 0.0f;

    // The running scan: the window in the file, and what is made of it.
    std::int32_t m_windowLeft = 0;
    std::int32_t m_windowTop = 0;
    ScannedSizes m_sizes;
    LineArea m_output;
    std::int32_t m_linesRead = 0;
    std::int32_t m_linesLeft = 0;
    // A whole row as RGB, and as the file has it when that differs.
    std::vector<std::uint16_t> m_row;
    std::vector<std::uint16_t> m_storedRow;
    CScanLineChain m_chain;
    std::unique_ptr<ReducedCopy> m_reduced;
};
