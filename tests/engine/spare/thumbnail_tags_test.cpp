/*
 * Checks that libtiff can read the thumbnail of a capture file once the tags are registered. The
 * capture is written to memory and copied to a temporary file for each reading: first as written,
 * then with the newer tag added, and last with the older tag removed.
 */
#include "engine/spare/thumbnail_tags.h"

#include <gtest/gtest.h>
#include <tiffio.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>

#include "engine/rawfiles/capture_file/capture_file_tags.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/engine/memory_stream_factory.h"

TEST(ThumbnailTags, LetLibtiffFindTheThumbnail) {
    RegisterThumbnailTags();
    TIFFSetWarningHandler(nullptr);
    MemoryStreamFactory factory;
    TestCapture().Write(NamedFile("Shot.qvx"));
    CStreamMemory& stream = *factory.files.at(NamedFile("Shot.qvx").GetFullPath());
    const auto read = [&](std::size_t olderTagSize) {
        const std::string path = testing::TempDir() + "capture-" + std::to_string(getpid()) + ".qvx";
        std::ofstream(path, std::ios::binary)
            .write(reinterpret_cast<const char*>(stream.GetBytes().data()), std::ssize(stream.GetBytes()));
        TIFF* const file = TIFFOpen(path.c_str(), "r");
        // On POSIX systems an open file outlives its name, so nothing stays behind even if a later
        // line throws.
        std::remove(path.c_str());
        EXPECT_EQ(GetThumbnailTag(file, kTagThumbnail).size(), olderTagSize);
        const HardwareThumbnail thumbnail = ReadHardwareThumbnail(file).value();
        TIFFClose(file);
        return std::tuple(thumbnail.width, thumbnail.height, thumbnail.rgb.back());
    };
    EXPECT_EQ(read(62), std::tuple(4, 3, 135));

    CImageFileDirectory directory(&stream, true);
    const std::uint8_t newer[] = {0, 3, 0, 1, 0, 2, 1, 2, 3, 4, 5, 6};
    directory.AddTagData(kTagNewerThumbnail, kTiffByte, std::size(newer), newer);
    ASSERT_TRUE(directory.Write());
    EXPECT_EQ(read(12), std::tuple(1, 2, 6));
    // The older tag now reads as empty, and the thumbnail must come from the newer one alone.
    directory.RemoveTag(kTagThumbnail);
    ASSERT_TRUE(directory.Write());
    EXPECT_EQ(read(0), std::tuple(1, 2, 6));
}
