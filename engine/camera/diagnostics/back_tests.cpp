// The tests of a bank back's calibration copies, memory, disk and hardware.
#include <algorithm>
#include <numeric>
#include <utility>

#include "common/clock.h"
#include "common/scsi_device.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/diagnostics/camera_diagnostics.h"
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/threads/progress.h"

namespace {

// Flash and disk copies are all read to this length, so that they can be compared byte by byte.
constexpr std::size_t kVerifiedCalibrationBytes = 67584;
// A block is 1,048,576 bytes, which makes 262,144 words or 2,048 sectors.
constexpr std::uint32_t kBlockBytes = 1 << 20;
constexpr std::uint32_t kBlockWords = kBlockBytes / 4;
constexpr std::uint32_t kSectorBytes = 512;

// A view of the same memory, not a copy: what is read into the bytes shows up in the words.
std::span<std::uint8_t> BytesOf(std::span<std::uint32_t> words) {
    return {reinterpret_cast<std::uint8_t*>(words.data()), words.size_bytes()};
}

// Ends with the first transfer that fails.
template <class Byte, class Transfer>
bool ForEachTransfer(std::span<Byte> block, const Transfer& transfer) {
    // With a limit of 400 bytes, a block of 1,000 would go as 400, 400 and 200, at offsets 0, 400
    // and 800. An empty block makes no transfer and counts as done.
    std::size_t offset = 0;
    while (offset < block.size()) {
        const auto part = block.subspan(offset, std::min(block.size() - offset, kLongestScsiTransfer));
        if (!transfer(part, offset)) return false;
        offset += part.size();
    }
    return true;
}

}  // namespace

// Blocks in a row, in which each word is to hold its own index.
struct CCameraDiagnostics::TestArea {
    const char* name;
    std::uint8_t kind;
    std::uint32_t blockCount;
    // In the unit of the kind: sectors on the disk, bytes elsewhere.
    std::uint32_t start = 0;
    // A mismatch is reported with its byte address instead of its block's number.
    bool reportsAddresses = false;

    // On the disk, block 3 with offset 1024 gives (3,145,728 + 1,024) / 512 = 6,146 sectors after
    // the start; in memory it is 3,146,752 bytes. A disk offset has to be a multiple of 512, or
    // the division drops the rest.
    std::uint32_t GetAddress(std::uint32_t block, std::size_t offset = 0) const {
        const std::size_t unit = kind == kDisk ? kSectorBytes : 1;
        return start + static_cast<std::uint32_t>((std::size_t{block} * kBlockBytes + offset) / unit);
    }
};

// Both need the same length, as the callers' buffers have. It stops at the first difference and
// prints that one.
bool CCameraDiagnostics::ExpectSame(const Bytes& earlier, const Bytes& later) {
    const auto [one, other] = std::ranges::mismatch(earlier, later);
    if (one == earlier.end()) return true;
    Print("Verification failed at %td  0x%x != 0x%x\n", one - earlier.begin(), *one, *other);
    return false;
}

bool CCameraDiagnostics::VerifyCalibrationData() {
    std::array<Bytes, 2> copies;
    const bool flashIsGood = VerifyFlashCopies(copies);
    const bool passed = VerifyDiskCopies(copies, flashIsGood);
    Print(passed ? "Calibration data verification passed\n" : "Calibration data verification failed\n");
    return passed;
}

// Reads each of the two three times.
bool CCameraDiagnostics::VerifyFlashCopies(std::span<Bytes, 2> copies) {
    // The reads alternate between the two. The first of each is kept in copies, the other two are
    // compared with it. The loop ends when the turn comes to one that has failed: if read 0 fails,
    // read 1 still takes place, but read 2 doesn't.
    std::array good{true, true};
    for (int read = 0; read < 6 && GoesOn() && good[read % 2]; ++read) {
        const int flash = read % 2;
        Print("Read NAND Flash %d\n", flash);
        Bytes data(kVerifiedCalibrationBytes);
        if (m_protocol.ReadMemory(0, kMemoryGainMap + flash, data) != BackResult::kOK) {
            Print("Error: ReadNandFlash failed\n");
            good[flash] = false;
        } else if (read < 2) {
            Print("%s", FormatHexDump(std::span(data).first(256)).c_str());
            copies[flash] = std::move(data);
        } else {
            good[flash] = ExpectSame(copies[flash], data);
        }
    }
    // A cancel gives false too, since the reads may not all have been made and compared.
    return good[0] && good[1] && GoesOn();
}

std::optional<std::uint32_t> CCameraDiagnostics::ReadSerialNumber() {
    CModePageBackEEPROM eeprom;
    if (m_protocol.ReadModePage(eeprom) != BackResult::kOK) return std::nullopt;
    return eeprom.Get(eeprom.kSerialNumber);
}

bool CCameraDiagnostics::VerifyDiskCopies(std::span<const Bytes, 2> copies, bool flashIsGood) {
    Print("Read NAND Flash data from disk\n");
    const std::optional<std::uint32_t> serial = ReadSerialNumber();
    if (!serial || !flashIsGood) {
        Print("Failed to read serial no\n");
        return false;
    }
    const CalibrationKey* const key = m_protocol.FindCalibrationKey(*serial);
    if (!key) {
        Print("NAND Flash data NOT found on disk\n");
        // A back without an entry on the disk has nothing to compare, which is no failure.
        return true;
    }
    // In the order of the flash copies, because copies[file] is compared with the file of the same
    // index.
    const std::array fileIds{key->gainMapCheck, key->darkReferenceCheck};
    int goodFiles = 0;
    for (int file = 0; file < 2; ++file) {
        Print("Select fileID 0x%x\n", fileIds[file]);
        Bytes data(kVerifiedCalibrationBytes);
        if (m_protocol.WriteDataSelection(fileIds[file], *serial) != BackResult::kOK) {
            Print("Failed to select file %d\n", file);
        } else if (m_protocol.ReadMemory(0, kSelectedFile, data) != BackResult::kOK) {
            Print("Failed to read file %d\n", file);
        } else {
            goodFiles += ExpectSame(copies[file], data);
        }
        // The answer isn't used: a cancel doesn't keep the second file from being read.
        GoesOn();
    }
    return goodFiles == 2;
}

bool CCameraDiagnostics::ReadBlock(const TestArea& area, std::uint32_t block, std::span<std::uint8_t> data) {
    const bool isRead = ForEachTransfer(data, [&](std::span<std::uint8_t> part, std::size_t offset) {
        return m_protocol.ReadMemory(area.GetAddress(block, offset), area.kind, part) == BackResult::kOK;
    });
    if (!isRead) Print("Error: %s: failed to read %d\n", area.name, block);
    return isRead;
}

bool CCameraDiagnostics::WriteBlock(const TestArea& area, std::uint32_t block,
                                    std::span<const std::uint8_t> data) {
    const bool isWritten = ForEachTransfer(data, [&](std::span<const std::uint8_t> part, std::size_t offset) {
        return m_protocol.WriteMemory(area.GetAddress(block, offset), area.kind, part) == BackResult::kOK;
    });
    if (!isWritten) Print("Error: %s: failed to write %d\n", area.name, block);
    return isWritten;
}

// Up to a cancel, which is no failure.
bool CCameraDiagnostics::WritePattern(const TestArea& area, std::uint32_t firstBlock,
                                      std::uint32_t endBlock) {
    std::vector<std::uint32_t> words(kBlockWords);
    for (std::uint32_t block = firstBlock; block < endBlock && GoesOn(); ++block) {
        // The index counts from the start of the area, so block 2 begins with 524,288. As no two
        // words of an area are alike, data that lands in the wrong place is noticed.
        std::iota(words.begin(), words.end(), block * kBlockWords);
        if (!WriteBlock(area, block, BytesOf(words))) return false;
    }
    return true;
}

// Returns the number of mismatches; null when a block could not be read.
std::optional<std::uint32_t> CCameraDiagnostics::VerifyPattern(const TestArea& area, std::uint32_t firstBlock,
                                                               std::uint32_t endBlock) {
    // Further mismatches are counted but not printed.
    constexpr std::uint32_t listedMismatches = 4;
    std::vector<std::uint32_t> words(kBlockWords);
    std::uint32_t mismatches = 0;
    // A cancel doesn't end this loop; the blocks are checked to the end.
    for (std::uint32_t block = firstBlock; block < endBlock; ++block) {
        if (!ReadBlock(area, block, BytesOf(words))) return std::nullopt;
        for (std::uint32_t i = 0, expected = block * kBlockWords; i < kBlockWords; ++i, ++expected) {
            // A match skips the count, because the right side of the || isn't evaluated then. The
            // fifth mismatch and those after it are counted here and skip the print.
            if (words[i] == expected || ++mismatches > listedMismatches) continue;
            Print("Error: %s: Verify %d 0x%x != 0x%x\n", area.name,
                  area.reportsAddresses ? 4 * expected : block, words[i], expected);
        }
        GoesOn();
    }
    return mismatches;
}

bool CCameraDiagnostics::TestWhole(const TestArea& area, const TestArea& copy,
                                   const std::function<bool()>& transfer) {
    // The whole area is written before any of it is read, so a block that a later one has
    // overwritten is found. Where area and copy are the same, the transfer has nothing to do.
    if (!WritePattern(area, 0, area.blockCount)) return Conclude(area, std::nullopt);
    // WritePattern returns true after a cancel as well, so the area may be half written and isn't
    // verified.
    if (m_cancelled) return Conclude(area, 0);
    return Conclude(area, transfer() ? VerifyPattern(copy, 0, copy.blockCount) : std::nullopt);
}

// What was stopped has neither passed nor failed, unless it had found something by then.
bool CCameraDiagnostics::Conclude(const TestArea& area, std::optional<std::uint32_t> mismatches) {
    if (mismatches.value_or(0) > 0) Print("Error: %s: %d verification errors\n", area.name, *mismatches);
    // A null count, from a failed transfer, is not equal to 0 and so counts as a fault. With 3
    // mismatches a cancelled test is reported as failed, with 0 as stopped; both return false, but
    // the stopped one leaves m_hasFoundFault alone.
    const bool isGood = mismatches == 0u;
    m_hasFoundFault |= !isGood;
    Print(!isGood ? "Error: %s: Failed\n" : m_cancelled ? "%s: Stopped\n" : "%s: Passed\n", area.name);
    return isGood && !m_cancelled;
}

bool CCameraDiagnostics::TestSdram() {
    const TestArea area{.name = "SDRAM", .kind = kImageMemory, .blockCount = 256, .reportsAddresses = true};
    return TestWhole(area, area, [] { return true; });
}

// The back copies the area through its image path to the memory after it.
bool CCameraDiagnostics::TestGigaDataFlow() {
    const TestArea area{"GigaDataflow", kImageMemory, 32};
    // Begins at byte 32 * 1,048,576 = 33,554,432. VerifyPattern counts its blocks from 0 again, so
    // it expects the same words as in the area.
    const TestArea copy{area.name, area.kind, area.blockCount, area.GetAddress(area.blockCount)};
    return TestWhole(area, copy, [this] {
        return m_protocol.SendDiagnostic(static_cast<std::uint8_t>(SelfTest::kGigaCopy)) == BackResult::kOK;
    });
}

bool CCameraDiagnostics::TestDiskDataFlow() {
    constexpr std::uint32_t blockCount = 32;
    constexpr std::uint64_t addressLimit = 1 << 29;
    CModePageFAT fat;
    if (m_protocol.ReadModePage(fat) != BackResult::kOK) return false;
    // The added 1 is 64 bits wide and makes the whole product so; large values from the page can't
    // wrap before the limit is tested. With a first block of 100, a size of 1,000 and 9 files, the
    // start is 100 + 1,000 * 10 = 10,100.
    const std::uint64_t start = fat.Get(fat.kFirstBlock) +
                                fat.Get(fat.kSmallSize) * (fat.Get(fat.kMaximumFileCount) + std::uint64_t{1});
    const TestArea area{"DiskDataflow", kDisk, blockCount, static_cast<std::uint32_t>(start)};
    // The area takes 32 * 2,048 = 65,536 sectors, so the last start allowed is 536,870,912 -
    // 65,536 = 536,805,376. The start that was narrowed to 32 bits above is used for transfers
    // only after this test.
    if (start > addressLimit - blockCount * (kBlockBytes / kSectorBytes)) return Conclude(area, std::nullopt);

    // RestoreBlock writes to the back with this number alone, so without it no block may be
    // overwritten.
    m_testedBack = ReadSerialNumber();
    if (!m_testedBack) return Conclude(area, std::nullopt);
    std::optional<std::uint32_t> mismatches = 0;
    // A null from one block ends the loop; a cancel ends it with the count so far.
    for (std::uint32_t block = 0; block < blockCount && mismatches && GoesOn(); ++block) {
        const std::optional<std::uint32_t> found = TestBlockOfDisk(area, block);
        mismatches = found ? std::optional(*mismatches + *found) : std::nullopt;
    }
    return Conclude(area, mismatches);
}

// The back keeps its images there. No more than this block is ever away from its place.
std::optional<std::uint32_t> CCameraDiagnostics::TestBlockOfDisk(const TestArea& area, std::uint32_t block) {
    // Until RestoreBlock has succeeded, this holds the only copy the host has of the block. If it
    // can't be read, nothing is written.
    Bytes saved(kBlockBytes);
    if (!ReadBlock(area, block, saved)) return std::nullopt;
    const bool isWritten = WritePattern(area, block, block + 1);
    // A block that was written but not verified because of a cancel counts as 0 mismatches, a
    // failed write as null. Either way the restore below follows, as part of the block may have
    // changed.
    const auto mismatches = isWritten && !m_cancelled ? VerifyPattern(area, block, block + 1)
                            : isWritten               ? std::optional(0u)
                                                      : std::nullopt;
    // A failed restore outweighs the result of the test: the null ends TestDiskDataFlow before it
    // touches another block.
    if (RestoreBlock(area, block, saved)) return mismatches;
    m_isDiskRestored = false;
    return std::nullopt;
}

// A back that was unplugged or switched off is waited for, also after a cancel, and when another one is there
// in its place.
bool CCameraDiagnostics::RestoreBlock(const TestArea& area, std::uint32_t block,
                                      std::span<const std::uint8_t> data) {
    constexpr std::uint32_t patience = 10 * 60'000;
    constexpr std::uint32_t pause = 1000;
    constexpr int mostRefusals = 5;
    const std::uint32_t start = GetTickCount();
    // The serial number is read anew for each try, since another back may have been connected
    // since the last one.
    const auto restore = [&] {
        const std::optional<std::uint32_t> back = ReadSerialNumber();
        return back && back == m_testedBack && WriteBlock(area, block, data);
    };
    bool isRestored = restore();
    for (int refusals = 0; !isRestored && GetTickCount() - start < patience; isRestored = restore()) {
        // Only a back that answers with an error counts as refusing; one that is absent is waited
        // for until the ten minutes are over. The refusals add up over the whole wait, and the
        // first try counts: the fifth ends it.
        if (m_protocol.GetLastTransportStatus() == ScsiStatus::CheckCondition && ++refusals == mostRefusals)
            break;
        if (m_progress) m_progress->SetTitle(GetCameraText(CameraText::kDiskNotRestored).c_str());
        // Waits in steps of 10 ms and calls GoesOn between them. Its answer is ignored, because
        // giving up here would leave the block overwritten.
        for (const std::uint32_t end = GetTickCount() + pause; GetTickCount() < end; Sleep(10))
            GoesOn();
        Reconnect();
    }
    if (m_progress) m_progress->SetTitle("");
    return isRestored;
}

bool CCameraDiagnostics::RunSelfTest(SelfTest test, std::uint32_t timeOut) {
    // Clears what earlier commands left, so that the sense printed below belongs to this test.
    if (CHWInterface* const transport = m_protocol.GetInterface()) transport->ClearErrors();
    if (m_protocol.SendDiagnostic(static_cast<std::uint8_t>(test)) != BackResult::kOK) return false;
    bool hadSense = false;
    // Waits a second at a time, so that GoesOn is called in between. A cancel doesn't end the
    // wait, and the last round may run past timeOut.
    for (const std::uint32_t start = GetTickCount(); GetTickCount() - start < timeOut; GoesOn()) {
        const BackResult result = m_protocol.WaitUntilReady(1000);
        if (result == BackResult::kTimeOut) continue;
        // Ready means passed. A failure without a check condition has no sense to print and ends
        // the test at once.
        if (result == BackResult::kOK || m_protocol.GetLastTransportStatus() != ScsiStatus::CheckCondition)
            return result == BackResult::kOK;
        Print("Error: HWDiagnostics sense 0x%04x\n", m_protocol.GetInterface()->PopError());
        // The first sense is printed and the wait goes on, as the back may still become ready; the
        // second ends the test as failed.
        if (std::exchange(hadSense, true)) break;
    }
    return false;
}
