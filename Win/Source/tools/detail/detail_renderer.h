#pragma once

// A small region of the current image at the resolution of the final output. It keeps the lines as they were
// read, resampled and corrected, so that a new correction repeats only the later stages. A detail view owns
// it. Main thread only.

#include <memory>
#include <vector>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/pipeline/source/scanner.h"
#include "platform/window/geometry.h"

class CImageDIB;
class CRawImageFile;
class CSharpenAndBlur;

// A place in a picture, as fractions of its width and height.
struct DetailPosition {
    double x = 0.5;
    double y = 0.5;
};

// A rectangle of that size around the place, moved into the picture where it would stick out.
CRect PlaceDetailRegion(DetailPosition centre, CSize size, CSize picture);

class CDetailRenderer {
public:
    enum class Stage { kResample, kConvert, kDisplay };

    CDetailRenderer();
    ~CDetailRenderer();

    // The size that the output would have without a crop, before its rotation. Empty without a source.
    static CSize GetWholeOutputSize();

    // The region is a part of that whole output. Messages run meanwhile. kFinished is a success; exceptions
    // are reported here.
    ScanStatus Read(const CRect& region);
    bool HasLines() const { return m_outputSize.cx > 0; }
    // Whether the output has still the scale at which they were read.
    bool HasScaleOfOutput() const { return m_wholeSize == GetWholeOutputSize(); }
    void Clear() { m_outputSize = {}; }

    // Runs the stages from `first` on. The picture gets the region's size, turned and mirrored like the
    // image.
    bool Process(Stage first, CImageDIB& picture);

private:
    ScanStatus ReadFromSource(const CRect& region);
    ScanStatus RenderFromRawCapture(const CRect& region, CRawImageFile& file);
    void Resample();
    void Convert();
    bool Display(CImageDIB& picture);
    void PrepareFilter();

    CStreamMemory m_rawStream;
    CStreamMemory m_resizedStream;
    CStreamMemory m_correctedStream;
    // What the raw stream holds, with the border that the dust repair needs; and the part inside it.
    ScannedSizes m_readSizes;
    CSize m_rawSize;
    CSize m_outputSize;
    CSize m_wholeSize;
    float m_scanResolution = 0;
    std::unique_ptr<CSharpenAndBlur> m_filter;
    std::vector<std::uint16_t> m_line;
    std::vector<std::uint16_t> m_sharpenedLine;
};
