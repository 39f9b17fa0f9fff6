// Feeds damaged TIFF files to the directory reader, and lets the directories be changed and written again.
// Not part of the tests. To run it for five minutes, from the root:
//
//   clang++ -std=c++20 -O1 -g -fsanitize=fuzzer,address,undefined -fno-sanitize-recover=all -I. -o /tmp/fuzz
//       tests/fuzz/image_file_directory.cpp engine/rawfiles/{tag,image_file_directory*,iptc_handler}.cpp
//       engine/foundation/*.cpp tests/support/engine/*.cpp -lpugixml
//   /tmp/fuzz -max_total_time=300 -timeout=5 -rss_limit_mb=500 /tmp/files
//
// The folder holds small TIFF files to begin with, and then what the search adds to them.

#include <algorithm>
#include <stdexcept>

#include "engine/foundation/stream_memory.h"
#include "engine/rawfiles/image_file_directory.h"
#include "engine/rawfiles/iptc_handler.h"

namespace {

// A disk with little room: a damaged file may say that large blocks are in it, and others go behind them.
class SmallDisk : public CStreamMemory {
public:
    using CStreamMemory::CStreamMemory;
    std::int16_t Write(const void* source, std::int32_t count) override {
        if (Tell() + count > 1000000) throw std::runtime_error("The disk is full.");
        return CStreamMemory::Write(source, count);
    }
    void SetLength(std::int64_t length) override {
        CStreamMemory::SetLength(std::min<std::int64_t>(length, 1000000));
    }
};

void ReadEverything(CImageFileDirectory& directory) {
    std::uint32_t size = 0;
    std::uint16_t type = 0;
    std::vector<double> buffer(50);
    for (const std::uint16_t number : {1, 2, 258, 270, 271, 273, 279, 282, 330, 36867, 37500, 50741}) {
        directory.GetTagValues(number, size, type, buffer.size() * sizeof(double), buffer.data());
        directory.GetString(number);
    }
    CIPTCHandler().Read(directory);
    if (directory.GetImageWidth() > 1000000) return;
    std::vector<std::uint16_t> row(std::size_t{directory.GetImageWidth()} * 4);
    for (std::uint32_t y = 0; y < 20; ++y) {
        directory.ReadRow(y, row.data(), y / 2);
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    SmallDisk file({data, data + size});
    CImageFileDirectory directory(&file, true);
    if (!directory.IsValid()) return 0;
    std::int32_t count = 0;
    for (CImageFileDirectory* page = &directory; page && ++count < 10; page = page->GetNext()) {
        ReadEverything(*page);
        if (page->GetChild()) ReadEverything(*page->GetChild());
        if (page->GetSubIFD(0)) ReadEverything(*page->GetSubIFD(0));
    }

    try {
        CIPTCHandler texts;
        texts.AddTag(CTagIPTC(2, CTagIPTC::kCaption, "A caption that needs room"));
        texts.Write(directory);
        if (directory.GetChild()) directory.GetChild()->AddStringTag(305, "A program");
        if (directory.GetSubIFD(0)) directory.GetSubIFD(0)->SetResolution(72);
        directory.WriteAll();
        directory.Compact();
    } catch (const std::runtime_error&) {
    }
    CImageFileDirectory(&file, true).GetTagCount();
    return 0;
}
