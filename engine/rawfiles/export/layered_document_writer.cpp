/*
 * Writes the document from front to back while the images arrive one at a time. The first image
 * supplies size and colours, so the header, the resources and the records of all expected layers
 * go out before any pixels. Each image then adds an opaque transparency channel and its colour
 * channels; the last one also closes the layer section and supplies the flat picture at the end.
 * Lengths that are not yet known are written as zero and patched later, so the output must be able
 * to seek.
 */
#include "engine/rawfiles/export/layered_document_writer.h"

#include <algorithm>
#include <cmath>

#include "engine/foundation/streams/stream.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/foundation/texts/utf16.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"

namespace {

constexpr std::size_t kMaxLayers = 26;
constexpr std::uint32_t kMaxSide = 30000;
constexpr std::uint32_t kBufferSize = 524288;

constexpr std::uint32_t kDocumentSignature = 0x38425053;  // "8BPS"
constexpr std::uint32_t kBlockSignature = 0x3842494D;     // "8BIM"
constexpr std::uint32_t kNormalBlending = 0x6E6F726D;     // "norm"
constexpr std::uint32_t kUnicodeName = 0x6C756E69;        // "luni"
constexpr std::uint16_t kUncompressed = 0;
constexpr std::int16_t kTransparency = -1;
constexpr std::uint16_t kResolutionInfo = 1005;
constexpr std::uint16_t kIccProfile = 1039;

// Two ranges for the grey of the layers and two for each of up to four channels, all open.
constexpr std::uint32_t kBlendingRangeCount = 10;

}  // namespace

CLayeredDocumentWriter::CLayeredDocumentWriter(CStream* output, std::vector<CFileSpec> sources,
                                               CProgress* progress, const CImageCorrection& correction,
                                               const CImageDescription& description, CColorServices* colors)
    : m_output(output),
      m_sources(std::move(sources)),
      m_progress(progress),
      m_correction(correction),
      m_description(description),
      m_colors(colors) {}

CLayeredDocumentWriter::Result CLayeredDocumentWriter::AddLayer(CStream& tiff) {
    if (!m_output) return kNoOutput;
    if (m_layerCount >= m_sources.size()) return kNoImagesExpected;
    if (m_layerCount >= kMaxLayers) return kTooManyLayers;

    CTiffStripReader reader;
    if (!reader.Open(tiff)) return kNotReadable;
    if (m_layerCount == 0) {
        // Nothing has been written yet, so an image that is too large leaves the output untouched.
        // The 32-bit sizes used from here on rely on this check.
        if (!FitsIntoDocument(reader.GetImage())) return kTooLarge;
        m_image = reader.GetImage();
        WriteHeader();
    } else if (!reader.GetImage().IsLike(m_image)) {
        return kOtherKindOfImage;
    }

    const bool isLast = m_layerCount + 1 == m_sources.size();
    m_channelsDone = 0;
    // One step for the opacity and one for each colour; the last image goes through its colours
    // twice, because of the composite. RGB takes 1 + 3 = 4 steps, as the last image 1 + 3 * 2 = 7.
    m_channelsToDo = 1 + m_image.colorMode * (isLast ? 2 : 1);
    // kAdded is zero, so this returns on failures alone.
    if (const Result status = WriteLayerData(tiff, reader)) return status;
    ++m_layerCount;
    if (!isLast) return kAdded;
    FinishLayerSection();
    return WriteComposite(tiff, reader);
}

// Two bytes for the compression code, then the plain samples: 100 x 50 pixels of 16 bits give 2 +
// 10000 = 10002.
std::uint32_t CLayeredDocumentWriter::GetChannelLength() const {
    return 2 + m_image.width * m_image.height * m_image.GetBytesPerSample();
}

// The lengths in the document have 32 bits.
bool CLayeredDocumentWriter::FitsIntoDocument(const Image& image) const {
    if (image.width > kMaxSide || image.height > kMaxSide) return false;
    const std::uint64_t channelLength =
        2 + static_cast<std::uint64_t>(image.width) * image.height * image.GetBytesPerSample();
    // An allowance for one layer record: up to 112 bytes of fixed fields, up to 256 for the short
    // name, and the rest for the Unicode name.
    constexpr std::uint64_t recordLength = 1024;
    const std::uint64_t layerLength = recordLength + channelLength * (1 + image.colorMode);
    // One RGB layer of 30000 x 30000 pixels with 8 bits takes 1024 + 4 * 900000002 = 3600001032
    // bytes and fits; two do not. The composite is not counted, since it lies behind the section
    // that has the length.
    return layerLength * m_sources.size() < 0xFFFFFFFF;
}

// --- The document around the pixels ---

void CLayeredDocumentWriter::WriteHeader() {
    m_pixels.resize(kBufferSize);
    m_samples.resize(kBufferSize);
    m_output->SetBigEndian(true);
    m_output->WriteUInt32(kDocumentSignature);
    m_output->WriteUInt16(1);
    m_output->WriteUInt16(0);
    m_output->WriteUInt32(0);
    // The channel count, and below it the colour mode, come from the same number: the format's
    // codes 1, 3 and 4 for grey, RGB and CMYK equal their numbers of channels.
    m_output->WriteUInt16(m_image.colorMode);
    m_output->WriteUInt32(m_image.height);
    m_output->WriteUInt32(m_image.width);
    m_output->WriteUInt16(m_image.bitsPerSample);
    m_output->WriteUInt16(m_image.colorMode);
    m_output->WriteUInt32(0);
    WriteResources();

    // Placeholders for the lengths of the section and of the layer info inside it, which
    // FinishLayerSection fills in. The layer count and the records precede the pixels of all
    // layers, so they cannot wait for the later images.
    m_layerSection = m_output->Tell();
    m_output->WriteUInt32(0);
    m_output->WriteUInt32(0);
    m_output->WriteUInt16(static_cast<std::uint16_t>(m_sources.size()));
    for (const CFileSpec& source : m_sources) {
        WriteLayerRecord(source.GetName());
    }
}

void CLayeredDocumentWriter::WriteResources() {
    const std::int64_t start = m_output->Tell();
    m_output->WriteUInt32(0);
    WriteResolution();
    if (m_correction.GetEmbedProfile() && m_colors) WriteProfile();
    PatchLength(start, m_output->Tell() - start - 4);
}

void CLayeredDocumentWriter::WriteBeginOfResource(std::uint16_t id, const std::string& name) {
    m_output->WriteUInt32(kBlockSignature);
    m_output->WriteUInt16(id);
    WritePascalString(name, 2);
}

void CLayeredDocumentWriter::WriteResolution() {
    constexpr std::uint16_t pixelsPerInch = 1;
    constexpr std::uint16_t centimetres = 2;
    WriteBeginOfResource(kResolutionInfo, "ResolutionInfo");
    m_output->WriteUInt32(16);
    for (int direction = 0; direction < 2; ++direction) {
        // Fixed point with 16 bits for the fraction, which stays zero: 300 becomes 0x012C0000.
        m_output->WriteUInt32(static_cast<std::uint32_t>(m_description.GetResolution()) << 16);
        m_output->WriteUInt16(pixelsPerInch);
        m_output->WriteUInt16(centimetres);
    }
}

void CLayeredDocumentWriter::WriteProfile() {
    CFileSpec profile;
    ProfileKind kind = kProfileInput;
    if (!m_colors->GetProfileToEmbed(m_correction.GetMode(), profile, kind)) return;

    const std::int64_t start = m_output->Tell();
    WriteBeginOfResource(kIccProfile, "ICC Profile");
    const std::int64_t lengthPosition = m_output->Tell();
    m_output->WriteUInt32(0);
    const std::int32_t length = m_colors->FlattenResolvedProfileEx(*m_output, profile, kind);
    // Going back to the start drops the resource just begun: what follows is written over it, and
    // WriteResources measures its length from this position.
    if (length <= 0) {
        m_output->Seek(start);
        return;
    }
    PatchLength(lengthPosition, length);
    // Resources start at even distances. The filler counts in the length of the whole resource
    // section, but not in that of the profile.
    if (length % 2) m_output->WriteUInt8(0);
}

void CLayeredDocumentWriter::WriteLayerRecord(const std::string& name) {
    m_output->WriteUInt32(0);
    m_output->WriteUInt32(0);
    m_output->WriteUInt32(m_image.height);
    m_output->WriteUInt32(m_image.width);
    m_output->WriteUInt16(1 + m_image.colorMode);
    // The order here, transparency first and then the colours from 0, must be the order in which
    // WriteLayerData writes the channels; RGB lists -1, 0, 1, 2.
    for (int channel = kTransparency; channel < m_image.colorMode; ++channel) {
        m_output->WriteInt16(static_cast<std::int16_t>(channel));
        m_output->WriteUInt32(GetChannelLength());
    }
    m_output->WriteUInt32(kBlockSignature);
    m_output->WriteUInt32(kNormalBlending);
    m_output->WriteUInt8(255);
    // Clipping, flags and a filler.
    m_output->WriteUInt8(0);
    m_output->WriteUInt8(0);
    m_output->WriteUInt8(0);

    // Length of the rest of the record, patched once both names are written.
    const std::int64_t start = m_output->Tell();
    m_output->WriteUInt32(0);
    // No layer mask.
    m_output->WriteUInt32(0);
    m_output->WriteUInt32(4 * kBlendingRangeCount);
    for (std::uint32_t range = 0; range < kBlendingRangeCount; ++range) {
        m_output->WriteUInt32(0x0000FFFF);
    }
    WritePascalString(name, 4);
    WriteUnicodeName(name);
    PatchLength(start, m_output->Tell() - start - 4);
}

// The short name has no letters beyond ASCII that all programs read alike.
void CLayeredDocumentWriter::WriteUnicodeName(const std::string& name) {
    const std::u16string units = Utf16FromUtf8(name);
    // A letter beyond ASCII takes more bytes in UTF-8 than units in UTF-16, so equal sizes mean
    // plain ASCII, for which the short name will do. "Käfer" has 6 bytes but 5 units and gets a
    // block.
    if (units.size() == name.size()) return;
    const std::size_t padding = units.size() % 2;
    m_output->WriteUInt32(kBlockSignature);
    m_output->WriteUInt32(kUnicodeName);
    // The block length includes the count and the filler, the count itself does not: 5 units give
    // a length of 4 + 2 * 6 = 16 and a count of 5.
    m_output->WriteUInt32(static_cast<std::uint32_t>(4 + 2 * (units.size() + padding)));
    m_output->WriteUInt32(static_cast<std::uint32_t>(units.size()));
    for (const char16_t unit : units)
        m_output->WriteUInt16(unit);
    if (padding) m_output->WriteUInt16(0);
}

// Call this after the pixels of the last layer and before the composite. The 8 bytes taken off are
// the two length fields. With 1001 bytes of layer info, the filler makes it 1002, and the section
// length becomes 1002 + 8 = 1010, for the inner length field and the empty mask.
void CLayeredDocumentWriter::FinishLayerSection() {
    std::int64_t infoLength = m_output->Tell() - m_layerSection - 8;
    if (infoLength % 2) {
        m_output->WriteUInt8(0);
        ++infoLength;
    }
    // No global mask.
    m_output->WriteUInt32(0);
    PatchLength(m_layerSection, m_output->Tell() - m_layerSection - 4);
    PatchLength(m_layerSection + 4, infoLength);
}

void CLayeredDocumentWriter::WritePascalString(const std::string& text, std::int64_t alignment) {
    // The length has a single byte. An empty text still yields that byte and its padding.
    const std::string name = CutText(text, 255);
    const std::int64_t start = m_output->Tell();
    m_output->WriteUInt8(static_cast<std::uint8_t>(name.size()));
    m_output->Write(name.data(), static_cast<std::int32_t>(name.size()));
    while ((m_output->Tell() - start) % alignment) {
        m_output->WriteUInt8(0);
    }
}

// Returns to where writing had stopped, so it can be called between any two writes.
void CLayeredDocumentWriter::PatchLength(std::int64_t position, std::int64_t length) {
    const std::int64_t end = m_output->Tell();
    m_output->Seek(position);
    m_output->WriteUInt32(static_cast<std::uint32_t>(length));
    m_output->Seek(end);
}

// --- Pixels ---

CLayeredDocumentWriter::Result CLayeredDocumentWriter::WriteLayerData(CStream& tiff,
                                                                      const CTiffStripReader& reader) {
    Result status = WriteOpacity();
    for (std::uint32_t channel = 0; channel < m_image.colorMode && status == kAdded; ++channel) {
        if (IsCancelled()) return kCancelled;
        m_output->WriteUInt16(kUncompressed);
        status = WriteChannel(tiff, reader, channel);
    }
    return status;
}

// The picture that programs without layers show: the last image.
CLayeredDocumentWriter::Result CLayeredDocumentWriter::WriteComposite(CStream& tiff,
                                                                      const CTiffStripReader& reader) {
    // Here one compression code serves all channels, whereas in a layer each channel has its own.
    m_output->WriteUInt16(kUncompressed);
    Result status = kAdded;
    for (std::uint32_t channel = 0; channel < m_image.colorMode && status == kAdded; ++channel) {
        if (IsCancelled()) return kCancelled;
        status = WriteChannel(tiff, reader, channel);
    }
    return status;
}

CLayeredDocumentWriter::Result CLayeredDocumentWriter::WriteOpacity() {
    if (IsCancelled()) return kCancelled;
    m_output->WriteUInt16(kUncompressed);
    // WriteChannel leaves samples of the previous image in this buffer, so it is filled anew.
    // Bytes of 255 mean fully opaque at 8 and at 16 bits.
    std::fill(m_samples.begin(), m_samples.end(), std::uint8_t{255});
    for (std::uint32_t left = GetChannelLength() - 2; left > 0;) {
        const std::uint32_t count = std::min(left, kBufferSize);
        m_output->Write(m_samples.data(), static_cast<std::int32_t>(count));
        left -= count;
    }
    ShowChannelDone();
    return kAdded;
}

// Picks one colour out of the interleaved pixels, reading the whole strip again for each channel
// instead of holding the image in memory. Layout and byte order come from this file's reader and
// not from m_image, because IsLike lets images differ in strip offset and in samples per pixel;
// surplus samples are stepped over.
CLayeredDocumentWriter::Result CLayeredDocumentWriter::WriteChannel(CStream& tiff,
                                                                    const CTiffStripReader& reader,
                                                                    std::uint32_t channel) {
    const Image& image = reader.GetImage();
    const std::uint32_t bytesPerPixel = image.GetBytesPerPixel();
    const std::uint32_t bytesPerSample = image.GetBytesPerSample();
    // The document is big-endian. For 16 bits in a little-endian file the high byte is 1 and the
    // low byte 0; for 8 bits both are 0.
    const std::uint32_t highByte = reader.IsBigEndian() ? 0 : bytesPerSample - 1;
    const std::uint32_t lowByte = bytesPerSample - 1 - highByte;
    // The document holds light, not ink.
    const std::uint8_t inversion = image.colorMode == 4 ? 0xFF : 0;

    tiff.Seek(image.stripOffset);
    for (std::uint32_t left = image.width * image.height; left > 0;) {
        // Whole pixels only, so that none is split between two reads: at 6 bytes a pixel, a block
        // has 87381 pixels.
        const std::uint32_t count = std::min(left, kBufferSize / bytesPerPixel);
        const std::int32_t byteCount = static_cast<std::int32_t>(count * bytesPerPixel);
        if (tiff.Read(m_pixels.data(), byteCount) != byteCount) return kNotReadable;

        const std::uint8_t* pixel = m_pixels.data() + channel * bytesPerSample;
        std::uint8_t* sample = m_samples.data();
        for (std::uint32_t i = 0; i < count; ++i, pixel += bytesPerPixel) {
            *sample++ = pixel[highByte] ^ inversion;
            if (bytesPerSample == 2) *sample++ = pixel[lowByte] ^ inversion;
        }
        m_output->Write(m_samples.data(), static_cast<std::int32_t>(count * bytesPerSample));
        left -= count;
    }
    ShowChannelDone();
    return kAdded;
}

bool CLayeredDocumentWriter::IsCancelled() {
    return m_progress && m_progress->CheckCancel();
}

void CLayeredDocumentWriter::ShowChannelDone() {
    ++m_channelsDone;
    if (m_progress) m_progress->SetFraction(static_cast<double>(m_channelsDone) / m_channelsToDo);
}
