// TIFF files that become the layers of one document.
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/rawfiles/export/layered_document_writer.h"
#include "engine/rawfiles/export/tiff_strip_reader.h"
#include "tests/fuzz/fuzzing.h"

// Gives damaged TIFF bytes to the layered document writer as a layer, and adds the same stream a
// second time if the first attempt returned 0. The seeds are two tiny grey images of four by three
// pixels, put together by hand, one in each byte order.
std::vector<std::string> MakeSeeds() {
    std::vector<std::string> seeds;
    for (const bool bigEndian : {false, true}) {
        seeds.push_back(WrittenBy([&](CStream& stream) {
            stream.SetBigEndian(bigEndian);
            stream.Write(bigEndian ? "MM" : "II", 2);
            stream.WriteUInt16(42);
            stream.WriteUInt32(8);
            // Tag 273 holds the offset of the pixels: 8 bytes of header, 2 for the count, 7 * 12
            // for the entries and 4 for the next directory make 98.
            const std::uint16_t tags[][2] = {{256, 4}, {257, 3},  {258, 8}, {259, 1},
                                             {262, 1}, {273, 98}, {277, 1}};
            stream.WriteUInt16(std::size(tags));
            for (const auto& [tag, value] : tags) {
                for (const std::uint16_t word : {tag, std::uint16_t{3}})
                    stream.WriteUInt16(word);
                stream.WriteUInt32(1);
                stream.WriteUInt16(value);
                // Fills the four-byte value field, in which a 16-bit value takes the first two
                // bytes in either byte order.
                stream.WriteUInt16(0);
            }
            stream.WriteUInt32(0);
            stream.Write("twelve bytes", 12);
        }));
    }
    return seeds;
}

void ReadDamaged(std::string_view data) {
    const CImageCorrection correction;
    const CImageDescription description;
    CStreamMemory output;
    CLayeredDocumentWriter writer(&output, {CFileSpec(), CFileSpec()}, nullptr, correction, description,
                                  nullptr);
    CStreamMemory first = ToStream(data);
    if (writer.AddLayer(first) == 0) writer.AddLayer(first);
}
