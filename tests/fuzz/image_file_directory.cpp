// TIFF directories: reads damaged files, and lets the directories be changed and written again.
#include <algorithm>
#include <stdexcept>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "engine/rawfiles/tiff/iptc_handler.h"
#include "tests/fuzz/fuzzing.h"

namespace {

// A disk with little room: a damaged file may say that large blocks are in it, and others go after them.
class SmallDisk : public CStreamMemory {
public:
    using CStreamMemory::CStreamMemory;
    // Counts from the current position: at 999,990 ten more bytes still fit, and eleven throw
    // before anything is written.
    void Write(const void* source, std::int32_t count) override {
        if (Tell() + count > 1000000) throw std::runtime_error("The disk is full.");
        return CStreamMemory::Write(source, count);
    }
    // Cuts a longer length down to the limit without throwing, unlike Write.
    void SetLength(std::int64_t length) override {
        CStreamMemory::SetLength(std::min<std::int64_t>(length, 1000000));
    }
};

void ReadEverything(CImageFileDirectory& directory) {
    std::uint32_t size = 0;
    std::uint16_t type = 0;
    std::vector<double> buffer(50);
    for (const std::uint16_t number : {1, 2, 258, 270, 271, 273, 279, 282, 330, 36867, 37500, 50741}) {
        // The capacity is passed in bytes, 50 * 8 = 400, whatever count of values the file claims.
        directory.GetTagValues(number, size, type, buffer.size() * sizeof(double), buffer.data());
        directory.GetString(number);
    }
    CIPTCHandler().Read(directory);
    // The width comes from the file and decides the size of the row. At the limit a row takes
    // 1,000,000 * 4 * 2 bytes, about 8 MB; a damaged width could ask for thousands of times more.
    if (directory.GetImageWidth() > 1000000) return;
    std::vector<std::uint16_t> row(std::size_t{directory.GetImageWidth()} * 4);
    for (std::uint32_t y = 0; y < 20; ++y) {
        directory.ReadRow(y, row.data(), y / 2);
    }
}

}  // namespace

std::vector<std::string> MakeSeeds() {
    std::vector<std::string> seeds;
    for (const std::int32_t mode : {0, 1, 2, 3, 4, 5}) {
        seeds.push_back(WrittenBy([&](CStream& stream) {
            // Even modes are written big-endian and odd ones little-endian, so the six seeds cover
            // both orders. The order is set before the directory gets the stream.
            stream.SetBigEndian(mode % 2 == 0);
            CImageFileDirectory directory(&stream, 3, 4, mode, 300, 2);
            stream.Write("Pixels, as many as three rows of four samples with sixteen bits take for inks.",
                         72);
            CIPTCHandler texts;
            texts.AddTag(CTagIPTC(2, CTagIPTC::kCaption, "A caption"));
            texts.Write(directory);
            directory.WriteAll();
        }));
    }
    return seeds;
}

void ReadDamaged(std::string_view data) {
    SmallDisk file({data.begin(), data.end()});
    CImageFileDirectory directory(&file, true);
    if (!directory.IsValid()) return;
    std::int32_t count = 0;
    // Stops after nine pages, because in a damaged file the chain may lead back to an earlier page
    // and never end.
    for (CImageFileDirectory* page = &directory; page && ++count < 10; page = page->GetNext()) {
        ReadEverything(*page);
        if (page->GetChild()) ReadEverything(*page->GetChild());
        if (page->GetSubIFD(0)) ReadEverything(*page->GetSubIFD(0));
    }

    // A full disk may end the changes at any step, and that is an accepted outcome.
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
    // Opens the file once more, also when the changes broke off halfway, so a partly written
    // directory has to be readable as well.
    CImageFileDirectory(&file, true).GetTagCount();
}
