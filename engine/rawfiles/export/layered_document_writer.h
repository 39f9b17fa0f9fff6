// Combines the images that a save job makes of one capture into one Photoshop document with a layer for each.
// The images are added one after the other; all have the size and colours of the first.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/foundation/streams/file_spec.h"
#include "engine/rawfiles/export/tiff_strip_reader.h"

class CColorServices;
class CImageCorrection;
class CImageDescription;
class CProgress;
class CStream;

class CLayeredDocumentWriter {
public:
    enum [[nodiscard]] Result : std::int16_t{
        kAdded = 0,
        // Size, depth or colours differ from the first image's.
        kOtherKindOfImage = -2,
        kNoOutput = -3,
        kNoImagesExpected = -4,
        kTooManyLayers = -5,
        kCancelled = -6,
        // The document format has no room for images of this size.
        kTooLarge = -7,
        // The TIFF file is damaged, or of a kind that the strip reader does not know.
        kNotReadable = 16,
    };

    // There will be an image for each source file, whose name the layer takes. The correction and the
    // description are those of the images: they tell the profile and the resolution. All pointers stay the
    // caller's, who keeps them until the document is finished; progress and colours may be null.
    CLayeredDocumentWriter(CStream* output, std::vector<CFileSpec> sources, CProgress* progress,
                           const CImageCorrection& correction, const CImageDescription& description,
                           CColorServices* colors);

    // Adds the next image from a TIFF file; the last one finishes the document. After anything but kAdded the
    // document is of no use.
    Result AddLayer(CStream& tiff);

private:
    using Image = CTiffStripReader::Image;

    bool FitsIntoDocument(const Image& image) const;
    std::uint32_t GetChannelLength() const;

    void WriteHeader();
    void WriteResources();
    void WriteResolution();
    void WriteProfile();
    void WriteLayerRecord(const std::string& name);
    Result WriteLayerData(CStream& tiff, const CTiffStripReader& reader);
    Result WriteComposite(CStream& tiff, const CTiffStripReader& reader);
    void FinishLayerSection();

    Result WriteOpacity();
    Result WriteChannel(CStream& tiff, const CTiffStripReader& reader, std::uint32_t channel);
    bool IsCancelled();
    void ShowChannelDone();

    void WriteBeginOfResource(std::uint16_t id, const std::string& name);
    void WriteUnicodeName(const std::string& name);
    void WritePascalString(const std::string& text, std::int64_t alignment);
    void PatchLength(std::int64_t position, std::int64_t length);

    CStream* m_output;
    std::vector<CFileSpec> m_sources;
    CProgress* m_progress;
    const CImageCorrection& m_correction;
    const CImageDescription& m_description;
    CColorServices* m_colors;

    // Of the first image.
    Image m_image;
    std::size_t m_layerCount = 0;
    std::int64_t m_layerSection = 0;
    std::vector<std::uint8_t> m_pixels;
    std::vector<std::uint8_t> m_samples;
    std::int32_t m_channelsDone = 0;
    std::int32_t m_channelsToDo = 0;
};
