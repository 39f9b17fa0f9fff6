/*
 * Makes a capture record from an image record or from raw bytes, and can write it out as text.
 * Unpack reads the head first, then brings a copy of the bytes into packed order for the shot
 * values, and last replaces values known to be missing or wrong. These replacements must stay
 * last, because reading the shot values resets them all.
 */
#include "engine/backstorage/records/image_capture_data.h"

#include <algorithm>
#include <exception>
#include <locale>
#include <sstream>
#include <vector>

#include "engine/backstorage/records/image_data.h"
#include "engine/backstorage/records/sensor_variant.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"

CY58_ImageCaptureData::CY58_ImageCaptureData(const CY58_ImageData& image)
    : CY58_FileData(image), BackShotValues(image) {
    // Keeps the low 16 bits of each timing, so 70000 would become 4464.
    for (std::int32_t* timing : {&flushTime, &flushRate, &readRate, &preFlushRate})
        *timing &= 0xFFFF;
}

bool CY58_ImageCaptureData::Unpack(bool packedOrder, std::span<const std::uint8_t> bytes) {
    constexpr std::size_t fieldBytes = 246;
    if (!CY58_FileData::Unpack(bytes)) return false;
    // The last field read is the fourth timing, which ends at 230 + 4 * 4 = 246; later bytes are
    // not needed.
    const auto used = bytes.first(std::min(bytes.size(), fieldBytes));
    std::vector<std::uint8_t> fields(used.begin(), used.end());
    // Swaps the bytes of each 16-bit word in the copy, as the input is read-only. An odd last byte
    // stays in place.
    for (std::size_t i = 0; !packedOrder && i + 1 < fields.size(); i += 2)
        std::swap(fields[i], fields[i + 1]);
    if (!UnpackShotValues(fields, CPackedReader(fields).ReadUInt8())) return false;

    if (imageCorrection == 0) imageCorrection = kBigEndian;
    // For this sensor the stored right and bottom edges are ignored, and the crop is a fixed
    // square. A left of 35 and a top of 0 give the crop 37, 28, 4117, 4108.
    if (sensorKind == kSensor16M) {
        constexpr std::int32_t side = 4080;
        // Early firmware leaves these out, or gets them wrong.
        const std::int32_t left = crop.m_left == 0 || crop.m_left == 35 ? 37 : crop.m_left;
        const std::int32_t top = crop.m_top == 0 ? 28 : crop.m_top;
        crop = CXRect(left, top, left + side, top + side);
    }
    return true;
}

void CY58_ImageCaptureData::WriteInfoText(const CFileSpec& file) const {
    std::ostringstream text;
    // Keeps the decimal point and the plain digits whatever locale the program runs in.
    text.imbue(std::locale::classic());
    // The unary plus turns 8-bit fields into int; without it they would be written as characters.
    const auto line = [&](const char* label, auto value) { text << label << " = " << +value << '\n'; };
    line("CCD type", sensorKind);
    line("Temperature 0", temperatures[0]);
    line("Temperature 1", temperatures[1]);
    line("Aperature", apertureValue);
    line("Shutter", shutterValue);
    line("Exposure time", exposureTime);
    line("Integration time", integrationTime);
    line("Orientation", angle);
    line("Image correction", imageCorrection);
    line("Error code", errorCode);
    line("Width", width);
    line("Height", height);
    line("Crop left", crop.m_left);
    line("Crop top", crop.m_top);
    line("Crop right", crop.m_right);
    line("Crop bottom", crop.m_bottom);
    line("Piezo value 0", piezoPositions[0][0]);
    line("Piezo value 1", piezoPositions[0][1]);
    line("Preview type", previewType);
    line("Preview scale", previewScale);
    line("Preview Width", previewWidth);
    line("Preview height", previewHeight);
    line("Flush time", flushTime);
    line("Flush rate", flushRate);
    line("Read rate", readRate);
    line("Pre flush rate", preFlushRate);

    // Without a stream factory or a file name nothing is written, and the caller is not told.
    if (!gStreamFactory || file.GetName().empty()) return;
    const std::string contents = text.str();
    // A failed write is logged and goes no further, so it cannot stop the work on the image.
    try {
        gStreamFactory->WriteFile(file,
                                  {reinterpret_cast<const std::uint8_t*>(contents.data()), contents.size()});
    } catch (const std::exception& error) {
        DebugLog(kDebugLogAlways, "%s was not written: %s", file.GetName().c_str(), error.what());
    }
}
