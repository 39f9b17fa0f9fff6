// A DNG-style raw file as the edition back writes it: a preview, below it a raw image of 20 x 10 samples, an
// Exif directory and a maker note.
#pragma once

#include <functional>
#include <vector>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/rawfiles/dng/dng_tags.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

// Builds a small raw file in a memory stream and returns its bytes. MakeEditionRawFile writes the
// preview's pixels, hangs the other directories below the first one and fills them with fixed
// tags. The caller's edit function then gets three of the directories through this struct, and
// only afterwards is the tree written. The first directory is a local of that function, so the
// references must not be kept after the edit.
struct EditionDirectories {
    CImageFileDirectory& first;
    CImageFileDirectory& exif;
    CImageFileDirectory& maker;
};

inline void AddFractionTag(CImageFileDirectory& directory, std::uint16_t tag, std::int32_t numerator,
                           std::int32_t denominator) {
    // A rational is two 32-bit integers, numerator first, so exactly these two writes fill the
    // block.
    CStream& stream = *directory.AddTagBlock(tag, kTiffRational, 1);
    stream.WriteInt32(numerator);
    stream.WriteInt32(denominator);
}

// The preview's left half is (10, 20, 30), its right half (110, 120, 130). The first raw sample is 0x1234.
inline std::vector<std::uint8_t> MakeEditionRawFile(std::uint32_t previewWidth, std::uint32_t previewHeight,
                                                    const std::function<void(EditionDirectories)>& edit = {},
                                                    bool bigEndian = false) {
    CStreamMemory file;
    // Comes before anything is written, as the byte order has to hold for the whole file.
    file.SetBigEndian(bigEndian);
    CImageFileDirectory first(&file, previewHeight, previewWidth, 0, 72, 1);
    // i counts bytes: i % 3 is the channel and i / 3 % previewWidth the column. At a width of 4,
    // byte 7 is channel 1 of column 2, hence 10 + 10 + 100 = 120.
    for (std::uint32_t i = 0; i < 3 * previewWidth * previewHeight; ++i) {
        file.WriteUInt8(
            static_cast<std::uint8_t>(10 + i % 3 * 10 + (i / 3 % previewWidth < previewWidth / 2 ? 0 : 100)));
    }
    first.SetSubfileType(kReducedResolution);
    first.AddValueTag(kTagDNGVersion, 1, kTiffByte, 4);
    first.AddStringTag(kTagMake, "Marlo Camera AG");
    first.AddStringTag(kTagDateTime, "2005:11:30 14:05:59");

    CImageFileDirectory& raw = *first.AddSubIFD();
    raw.SetOutputMode(5, kPhotometricCFA);
    raw.SetImageWidth(20);
    raw.SetImageLength(10);
    // 20 x 10 samples of two bytes make the 400. The temporary vector lives until the whole
    // statement ends, so its data outlasts the write.
    raw.PrepareStrip(0, 400)->WriteInt16Array(std::vector<std::uint16_t>(200, 0x1234).data(), 200);

    CImageFileDirectory& exif = *first.SetChildDirectory(kTagExifDirectory);
    exif.AddValueTag(kTagSharpness, 2, kTiffShort);
    exif.AddValueTag(kTagSaturation, 1, kTiffShort);
    exif.AddValueTag(kTagContrast, 5, kTiffShort);
    exif.AddValueTag(kTagISOSpeedRatings, 400, kTiffShort);
    AddFractionTag(exif, kTagExposureTime, 1, 60);
    AddFractionTag(exif, kTagFNumber, 28, 10);
    AddFractionTag(exif, kTagFocalLength, 800, 10);
    exif.AddStringTag(kTagImageUniqueID, "00000000000000000123456789abcdef");

    CImageFileDirectory& maker = *exif.SetChildDirectory(kTagMakerNote);
    maker.AddValueTag(5, 0xC000, kTiffShort);
    maker.AddValueTag(6, 3400, kTiffShort);
    const std::int16_t gains[] = {16384, 8192, 10240};
    maker.AddTagData(13, kTiffSShort, 3, gains);
    const std::int16_t matrix[] = {8192, -4096, 0, 0, 8192, 0, 0, 2048, 8192};
    maker.AddTagData(14, kTiffSShort, 9, matrix);
    // Runs when all the tags are in place, so a test can still change them. Calling an empty
    // function would throw, hence the check.
    if (edit) edit({first, exif, maker});
    first.WriteFromRoot();
    return file.GetBytes();
}
