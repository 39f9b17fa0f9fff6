// The disk of a bank back. Entry i of its table has header slot i and image slot i.
#include "simulators/back/bank_back.h"

namespace {

// Keeps the disk as a list of items whose index is the slot number, and derives sectors, table
// entries, headers and samples from that list on demand. FillDisk has to run first: it puts the
// gain and dark records into slots 0 and 1, and the pictures follow. Deleting only marks an item,
// because removing it would move the slots after it. Sectors written raw are kept apart in sparse
// blocks, and one that lies inside an item's image slot makes the transfer of that item fail.
constexpr std::uint32_t kCapacity = 200;
constexpr std::size_t kEntrySize = 32;
constexpr std::uint32_t kHeaderSectors = 128;
constexpr std::uint32_t kImageSectors = 90'112;
constexpr std::uint32_t kFirstSector = 4096;
// 4096 + 200 * 128 = 29696. The image slots start after the header slots of the full capacity, so
// neither area moves as the disk fills.
constexpr std::uint32_t kFirstImageSector = kFirstSector + kCapacity * kHeaderSectors;
// The last header slot starts at 4096 + 199 * 128 = 29568, so the top bit of a header sector is
// free to carry this mark.
constexpr std::uint32_t kDeletedBit = 0x80000000;
// Ids from here up count as calibration records; listing, headers and deleting everything use this
// limit to leave them out.
constexpr std::uint32_t kFirstRecordId = 0xFFFF0000;
constexpr std::uint32_t kEverything = 0xFFFFFFFF;
constexpr std::uint32_t kForeverMilliseconds = 3'600'000;

// A test pattern of the service fills the whole memory: of words that count up, the first is enough.
Bytes Shorten(std::span<const std::uint8_t> block) {
    // A block of the words 5, 6, 7 up to 132 is kept as the 4 bytes of 5. ReadBlocks continues the
    // count for a block that is shorter than a sector.
    const std::uint32_t first = GetLittleEndian(block, 0, 4);
    for (std::uint32_t word = 1; word < block.size() / 4; ++word)
        if (GetLittleEndian(block, 4 * word, 4) != first + word) return Bytes(block.begin(), block.end());
    return Bytes(block.begin(), block.begin() + 4);
}

}  // namespace

void CSimulatedBankBack::FillDisk(const std::vector<StoredPicture>& pictures) {
    // The order matters: OpenRecord and ListWrittenRecord use isDark as the index, so gain must be
    // 0 and dark 1.
    m_disk = {{{.id = kGainRecordId}}, {{.id = kDarkRecordId}}};
    std::uint32_t id = 0;
    for (const StoredPicture& picture : pictures) {
        const ImageFacts::Kind kind = picture.shots == 16  ? ImageFacts::kSixteenShots
                                      : picture.shots == 4 ? ImageFacts::kFourShots
                                                           : ImageFacts::kSingleShot;
        // Each shot is an item of its own. A four-shot picture followed by a single one takes ids
        // 1 to 5 and slots 2 to 6.
        for (int shot = 0; shot < picture.shots; ++shot) {
            m_disk.push_back({{.kind = kind,
                               .id = ++id,
                               .shotIndex = shot,
                               .name = picture.name,
                               .body = Body(),
                               .rotation = picture.rotation}});
            m_disk.back().facts.date.back() = static_cast<std::uint8_t>(id % 60);
        }
    }
    // With five stored shots the counter goes from 100 to 105, so it stays above the ids given
    // here.
    m_lastId += id;
}

// The number of items when there is no such item.
std::size_t CSimulatedBankBack::FindItem(std::uint32_t id) const {
    // A deleted item is not found by its id, although it still has its slot.
    const auto isIt = [id](const DiskItem& item) { return item.facts.id == id && !item.isDeleted; };
    return std::ranges::find_if(m_disk, isIt) - m_disk.begin();
}

std::vector<std::uint32_t> CSimulatedBankBack::GetStoredIds() const {
    const auto lock = Lock();
    std::vector<std::uint32_t> ids;
    for (const DiskItem& item : m_disk) {
        if (!item.isDeleted && item.facts.id < kFirstRecordId) ids.push_back(item.facts.id);
    }
    return ids;
}

void CSimulatedBankBack::DamageStoredImage(std::uint32_t id) {
    const auto lock = Lock();
    // For an unknown id FindItem gives the size of the disk, and at() then throws
    // std::out_of_range.
    m_disk.at(FindItem(id)).isDamaged = true;
}

void CSimulatedBankBack::SilenceHeaderSlot(std::uint32_t id) {
    const auto lock = Lock();
    m_disk.at(FindItem(id)).isSilent = true;
}

std::uint32_t CSimulatedBankBack::GetHeaderSector(std::uint32_t id) const {
    const auto lock = Lock();
    // The first picture has slot 2, so its header begins at 4096 + 2 * 128 = 4352.
    return kFirstSector + static_cast<std::uint32_t>(FindItem(id)) * kHeaderSectors;
}

std::uint32_t CSimulatedBankBack::GetImageSector(std::uint32_t id) const {
    const auto lock = Lock();
    return kFirstImageSector + static_cast<std::uint32_t>(FindItem(id)) * kImageSectors;
}

void CSimulatedBankBack::RefreshFatPage(Bytes& page) const {
    constexpr std::uint32_t formatVersion = 2;
    // The two calibration records are counted as well, unless they are deleted.
    const auto count = static_cast<std::uint32_t>(std::ranges::count(m_disk, false, &DiskItem::isDeleted));
    PutText(page, 4, "Simulated image bank");
    const std::uint32_t values[] = {kCapacity,    count,        kHeaderSectors, kImageSectors,
                                    kFirstSector, kDiskSectors, formatVersion};
    // The seven values take bytes 68 to 95, which is exactly the end of the 96-byte page.
    for (std::size_t i = 0; i < std::size(values); ++i)
        PutLittleEndian(page, 68 + 4 * i, 4, values[i]);
}

CDataStream CSimulatedBankBack::MakeFat() const {
    // Deleted items keep their entries, so the table can have more entries than the count in
    // RefreshFatPage.
    Bytes table(kEntrySize * m_disk.size());
    for (std::uint32_t slot = 0; slot < m_disk.size(); ++slot) {
        const DiskItem& item = m_disk[slot];
        const std::span entry = std::span(table).subspan(kEntrySize * slot, kEntrySize);
        PutLittleEndian(entry, 0, 4,
                        (kFirstSector + slot * kHeaderSectors) | (item.isDeleted ? kDeletedBit : 0));
        PutLittleEndian(entry, 4, 4, kFirstImageSector + slot * kImageSectors);
        PutLittleEndian(entry, 8, 4, GetSerial());
        PutLittleEndian(entry, 12, 4, item.facts.id);
        // Batch 1, the picture's number in it, and the day.
        PutLittleEndian(entry, 16, 4, slot << 16 | 1);
        std::copy_n(item.facts.date.begin(), 4, &entry[20]);
    }
    return CDataStream(std::move(table));
}

Shot CSimulatedBankBack::RecallShot(const ImageFacts& facts) {
    const int shotCount = facts.kind == ImageFacts::kSixteenShots ? 16
                          : facts.kind == ImageFacts::kFourShots  ? 4
                                                                  : 1;
    // The class name is needed: this class's own RecallShot hides the base's, which takes the
    // rotation, the shift and the id.
    return CSimulatedBack::RecallShot(facts.rotation, GetShift(shotCount, facts.shotIndex), facts.id);
}

// A deleted image's header is still there.
void CSimulatedBankBack::ReadHeaderSlots(Exchange& exchange, std::size_t slot, std::span<std::uint8_t> data) {
    constexpr std::size_t slotSize = kHeaderSectors * kSectorSize;
    // A partly read slot counts as a whole one: 65536 bytes need one slot, 65537 need two. Slots
    // beyond the table are allowed up to the capacity.
    Require(slot + RoundUp(data.size(), slotSize) / slotSize <= kCapacity);
    for (std::size_t done = 0; done < data.size(); done += slotSize, ++slot) {
        Bytes header;
        // Calibration records and slots not yet in use get an empty header. Deletion is
        // deliberately not asked about here.
        if (slot < m_disk.size() && m_disk[slot].facts.id < kFirstRecordId) {
            const DiskItem& item = m_disk[slot];
            // An hour stands for a read that never ends. A read over several slots takes it as
            // soon as one of them is silent.
            if (item.isSilent) exchange.TakeTime(kForeverMilliseconds);
            header = MakeImageHeader(item.facts, GetSensorModel(), GetSerial(),
                                     RecallShot(item.facts).image.get());
        }
        CDataStream(std::move(header)).Read(data.subspan(done, std::min(slotSize, data.size() - done)));
    }
}

CDataStream CSimulatedBankBack::OpenRecord(bool isDark) {
    // Clears what an earlier transfer may have left. OpenSelectedItem therefore sets the flag only
    // after calling this.
    m_transferFails = false;
    if (!m_writtenRecords[isDark].empty()) return CDataStream(m_writtenRecords[isDark]);
    return isDark ? MakeDarkRecord(GetSensor(), GetSerial()) : MakeGainRecord(GetSensor(), GetSerial());
}

// The records have the first two slots, and are listed under the bytes of their signatures.
void CSimulatedBankBack::ListWrittenRecord(bool isDark) {
    // The whole item is replaced, so a record that was marked deleted, damaged or silent is listed
    // again without these marks. The written record must already be in m_writtenRecords.
    m_disk[isDark] = {{.id = GetLittleEndian(m_writtenRecords[isDark], 4, 4)}};
}

void CSimulatedBankBack::WriteBlocks(Blocks& blocks, std::uint32_t first,
                                     std::span<const std::uint8_t> data) {
    Require(data.size() % kSectorSize == 0);
    for (std::size_t offset = 0; offset < data.size(); offset += kSectorSize, ++first) {
        const auto block = data.subspan(offset, kSectorSize);
        // Absent blocks read as zeros, so a block of zeros is erased instead of stored. This also
        // undoes an earlier write there.
        const bool isEmpty = std::ranges::count(block, 0) == std::ssize(block);
        isEmpty ? void(blocks.erase(first)) : void(blocks[first] = Shorten(block));
    }
}

void CSimulatedBankBack::ReadBlocks(const Blocks& blocks, std::uint32_t first, std::span<std::uint8_t> data) {
    std::ranges::fill(data, 0);
    for (std::size_t offset = 0; offset < data.size(); offset += kSectorSize, ++first) {
        const auto found = blocks.find(first);
        if (found == blocks.end()) continue;
        const Bytes& block = found->second;
        const auto target = data.subspan(offset, kSectorSize);
        std::ranges::copy(block, target.begin());
        const std::uint32_t start = GetLittleEndian(block, 0, 4);
        // A full block skips this loop. A shortened one goes on from its first word: with 5
        // stored, byte 4 gets 6 and byte 8 gets 7.
        for (std::size_t place = block.size(); place < kSectorSize; place += 4)
            PutLittleEndian(target, place, 4, start + static_cast<std::uint32_t>(place / 4));
    }
}

bool CSimulatedBankBack::IsOverwritten(std::size_t slot) const {
    const std::uint32_t first = kFirstImageSector + static_cast<std::uint32_t>(slot) * kImageSectors;
    // Both searches end at the same place when no written block lies in the slot. Zeros written
    // there do not count, as WriteBlocks keeps no block for them.
    return m_sectors.lower_bound(first) != m_sectors.lower_bound(first + kImageSectors);
}

CDataStream CSimulatedBankBack::OpenSelectedItem() {
    const std::size_t slot = FindItem(GetSelectedId());
    // Must come before the slot is used as an index, since FindItem gives the size when nothing
    // matches.
    Require(slot < m_disk.size(), kSenseWrongSequence);
    CDataStream item =
        slot < m_writtenRecords.size() ? OpenRecord(slot == 1) : ReadOut(RecallShot(m_disk[slot].facts));
    // The item is opened even if it is bad; the flag makes its transfer fail later.
    m_transferFails = m_disk[slot].isDamaged || IsOverwritten(slot);
    return item;
}

// Deleting everything spares the calibration.
void CSimulatedBankBack::Delete(std::span<const std::uint8_t> records) {
    constexpr std::size_t recordSize = 8;
    // Checked before the loop, so a list with an incomplete record deletes nothing.
    Require(records.size() % recordSize == 0);
    for (std::size_t offset = 0; offset < records.size(); offset += recordSize) {
        const std::uint32_t serial = GetLittleEndian(records, offset, 4);
        const std::uint32_t id = GetLittleEndian(records, offset + 4, 4);
        const auto isMeant = [&](const ImageFacts& facts) {
            // Both fields must be all ones to mean everything. A record with this back's serial
            // and a calibration record's own id does delete that record.
            return serial == kEverything && id == kEverything ? facts.id < kFirstRecordId
                                                              : serial == GetSerial() && id == facts.id;
        };
        // The mark is only ever set here, so a repeated or unknown record changes nothing.
        for (DiskItem& item : m_disk)
            item.isDeleted = item.isDeleted || isMeant(item.facts);
        // The same picture may still be held in memory, and it has to go from there too.
        for (std::optional<HeldImage>& slot : m_slots) {
            if (slot && isMeant(slot->facts)) slot.reset();
        }
    }
    BeBusyFor(20);
}
