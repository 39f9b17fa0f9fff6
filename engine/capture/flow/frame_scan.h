#pragma once

// One scan of the description's crop into a new raw capture file, with its thumbnail and previews made on the
// way. It lives as long as CCaptureFlow::ScanFrameToRawFile runs.

#include "engine/capture/flow/capture_flow.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

class CLineHandler;
class CScanner;

class CCaptureFlow::FrameScan {
public:
    FrameScan(CCaptureFlow& flow, CScanner& scanner, const CFileSpec& target);

    // Errors of the disk come as exceptions.
    ScanStatus Run(const std::string& settingName);
    CFileSpec GetFileSpec() const { return m_file.GetFileSpec(); }
    void MakeCurrentImage();

private:
    ScanStatus WriteFile(const std::string& settingName);
    CSourceInfo MakeSourceInfo() const;
    std::unique_ptr<CLineHandler> BuildChain(CStream& pixels);
    bool CompleteFile();

    CCaptureFlow& m_flow;
    CImageData& m_imageData;
    CScanner& m_scanner;
    CRawImageFile m_file;
    const std::int32_t m_width;
    const std::int32_t m_height;
    std::int32_t m_previewWidth = 0;
    std::int32_t m_previewHeight = 0;
    std::vector<std::uint8_t> m_thumbnail;
    std::vector<std::uint16_t> m_preview;
    std::vector<std::uint16_t> m_correctedPreview;
    // What the resizing stages write to.
    std::unique_ptr<CStream> m_bufferStream;
    std::unique_ptr<CStream> m_previewStream;
};
