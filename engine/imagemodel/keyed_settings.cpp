/*
 * Packs a correction and a description into a keyed archive, fills them from one, and tells
 * whether two settings give the same look by comparing the bytes of such archives. For the
 * comparison each description is first copied and evened out in what should not count. The stream
 * is used from its start, so it should hold nothing but the archive.
 */
#include "engine/imagemodel/keyed_settings.h"

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"

namespace {

// How the picture looks, in a form that can be compared. The frame belongs to the connected scanner.
std::vector<std::uint8_t> DescribeLook(const CImageSetting& setting) {
    // TakeOver leaves out the device settings, so this copy keeps the defaults for them:
    // descriptions that differ only in ISO, say 50 and 200, compare as equal.
    CImageDescription description;
    description.TakeOver(*setting.GetDescription());
    description.SetFrame(kFrame24x36, -1);
    description.SetMetric(true);
    // Clears where the zoom came from but not the zoom: 150 % matches 150 % whether the user chose
    // it or a setup brought it.
    description.ForgetOriginOfZoom();
    CStreamMemory stream;
    WriteSettingsToKeyCoder(setting.GetCorrection(), &stream, &description);
    return stream.GetBytes();
}

}  // namespace

void WriteSettingsToKeyCoder(const CImageCorrection* correction, CStream* stream,
                             const CImageDescription* description) {
    if (!correction || !stream || !description) return;
    const std::unique_ptr<CKeyCoder> coder = gStreamFactory->CreateKeyCoder(nullptr, 0);
    coder->WriteObject("ImageCorrection", correction);
    coder->WriteObject("ImageDescription", description);
    stream->Seek(0);
    coder->SaveToStream(*stream, false);
}

void ReadSettingsFromKeyCoder(CStream* stream, CImageCorrection* correction, CImageDescription* description) {
    if (!correction || !stream || !description) return;
    try {
        stream->Seek(0);
        // The whole length of the stream is handed over as the archive's size.
        const std::unique_ptr<CKeyCoder> coder =
            gStreamFactory->CreateKeyCoder(stream, static_cast<std::int32_t>(stream->GetSize()));
        if (!coder) return;
        // The correction is filled first, so an exception while the description is read leaves the
        // new correction in place.
        coder->ReadObject("ImageCorrection", correction);
        coder->ReadObject("ImageDescription", description);
    } catch (const std::exception&) {
        // What could not be read keeps its settings.
    }
}

bool LookTheSame(const CImageSetting& one, const CImageSetting& other) {
    return DescribeLook(one) == DescribeLook(other);
}
