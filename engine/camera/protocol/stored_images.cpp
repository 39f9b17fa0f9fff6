// The images in a back's memory and on its disk, and their ids.
#include <algorithm>
#include <utility>

#include "common/clock.h"
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/pages/edition_pages.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/vendor_opcodes.h"
#include "engine/camera/storage/image_directory.h"

namespace {

using Slot = CModePageMemory::Slot;
using SlotState = CModePageMemory::SlotState;

// Each record is two little-endian 32-bit words, the serial first and the image id after it.
constexpr std::size_t kIdRecordSize = 8;

// The index of the accepted slot with the lowest image id, or -1.
template <class Accept>
std::int32_t FindOldestSlot(const CModePageMemory& page, Accept accept) {
    // Ids are compared with a strict less-than, so of two equal ids the lower slot index wins.
    // Slots with ids 7, 5 and 5, all accepted, give index 1.
    const std::vector<Slot> slots = page.GetSlots();
    std::int32_t oldest = -1;
    for (std::int32_t i = 0; i < std::ssize(slots); ++i) {
        if (accept(slots[i]) && (oldest < 0 || slots[i].id.image < slots[oldest].id.image)) oldest = i;
    }
    return oldest;
}

std::vector<std::uint8_t> MakeIdRecords(std::span<const StoredImageId> ids) {
    std::vector<std::uint8_t> records(ids.size() * kIdRecordSize);
    for (std::size_t i = 0; i < ids.size(); ++i) {
        WriteLittleEndian(records, i * kIdRecordSize, 4, ids[i].serial);
        WriteLittleEndian(records, i * kIdRecordSize + 4, 4, ids[i].image);
    }
    return records;
}

}  // namespace

// Besides the page, this renews the image count and the note whether the fetched image still has a
// slot. Null means that the back isn't a bank back or the page could not be read, and then the
// earlier count stays as it was.
std::optional<CModePageMemory> CCameraBackProtocol::ReadMemoryPage() {
    CModePageMemory page(m_Ident.slotCount);
    if (!Is(BackType::kBank) || ReadModePage(page) != BackResult::kOK) return std::nullopt;
    const auto slots = page.GetSlots();
    m_lastImageCount = static_cast<std::int32_t>(std::ranges::count_if(slots, &Slot::HasImage));
    m_isImageCountNew = true;
    m_isFetchedImageThere = std::ranges::any_of(
        slots, [this](const Slot& slot) { return slot.HasImage() && slot.id.image == m_fetchedImage; });
    return page;
}

// Gives each new count only once, because the flag is cleared as it is read. The fetched image is
// added when its slot is gone: with two images in the slots and the fetched one not among them,
// the result is 3.
std::optional<std::int32_t> CCameraBackProtocol::TakeImageCount() {
    if (!std::exchange(m_isImageCountNew, false)) return std::nullopt;
    return m_lastImageCount + (m_fetchedImage && !m_isFetchedImageThere ? 1 : 0);
}

// The changes are made in the local page and written together at the end. A filling slot therefore
// stops everything: if slot 0 is holding and slot 1 is filling, the result is kRunning and slot 0
// is not freed on the back either.
BackResult CCameraBackProtocol::FreeHeldSlots() {
    std::optional<CModePageMemory> page = ReadMemoryPage();
    if (!page) return BackResult::kFailed;
    bool changed = false;
    for (std::size_t i = 0; i < page->Get(page->kSlotCount); ++i) {
        const Slot slot = page->GetSlot(i);
        if (slot.state == SlotState::kFilling) return BackResult::kRunning;
        if (slot.state != SlotState::kHolding) continue;
        page->SetSlot(i, {SlotState::kFree, slot.id});
        changed = true;
    }
    return changed ? WriteModePage(*page) : BackResult::kOK;
}

// The transferred count is reset together with the selection, so progress of an earlier transfer
// isn't taken for this image.
void CCameraBackProtocol::SelectSlot(std::int32_t slot, std::uint32_t id, bool held) {
    m_imageIds[0] = id;
    m_selectedSlot = slot;
    m_imageHeld = held;
    m_bytesTransferred = 0;
    m_nTransferState = TransferState::kImage;
}

void CCameraBackProtocol::CheckSelectedSlot() {
    // SetArmImage sets the selection to -1. No slot belongs to the shot then, and the preview
    // event keeps its value.
    if (m_selectedSlot < 0 || m_selectedSlot >= m_Ident.slotCount) return;
    if (const auto page = ReadMemoryPage()) {
        m_events.previewReady = page->GetSlot(m_selectedSlot).state == SlotState::kHolding;
    }
}

// With `readyOnly` this only looks: it raises the remote exposure event if an image is there and
// leaves the selection alone. Without it the image is selected as the fetched one and that event
// is cleared.
bool CCameraBackProtocol::SelectNextStoredImage(bool readyOnly) {
    const auto page = ReadMemoryPage();
    if (!page) return false;
    const std::int32_t slot = FindOldestSlot(*page, [](const Slot& each) { return each.HasImage(); });
    m_events.remoteExposure = readyOnly && slot >= 0;
    if (slot < 0 || readyOnly) return slot >= 0;
    SelectSlot(slot, page->GetSlot(slot).id.image, true);
    m_fetchedImage = m_imageIds[0];
    m_isFetchedImageThere = true;
    m_events.previewReady = false;
    // Both times get the same tick, so a stored image shows no duration of its own.
    m_shotStart = m_shotEnd = GetTickCount();
    return true;
}

// A failed status poll or page read also gives 0, so 0 doesn't prove that the back is empty.
std::int32_t CCameraBackProtocol::CountStoredImages() {
    if (Is(BackType::kOld)) {
        return HasFirmware(6000) && PollOldStatus(kStatusInterval) == BackResult::kOK ? m_oldStatus[4] : 0;
    }
    return ReadMemoryPage() ? m_lastImageCount : 0;
}

// Unlike CountStoredImages, this returns null when the back can't tell, which keeps a failure
// apart from a true 0.
std::optional<std::int32_t> CCameraBackProtocol::CountReleasedImages() {
    // One that is still being stored isn't counted.
    if (Is(BackType::kOld))
        return IsOldBackIdle() ? std::optional(m_oldStatus[4] + (m_hasGivenOldImage ? 1 : 0)) : std::nullopt;
    const auto page = ReadMemoryPage();
    if (!page) return std::nullopt;
    const auto slots = page->GetSlots();
    // SetArmImage and ReleaseFetchedImage put ids on the unwanted list, so those images are left
    // out. Slots with the images 4, 5 and 6 and an unwanted 5 give 2.
    return static_cast<std::int32_t>(std::ranges::count_if(slots, [this](const Slot& slot) {
        return slot.HasImage() && std::ranges::count(m_unwantedIds, slot.id.image) == 0;
    }));
}

// A back frees a slot when the last chunk of its image was read, however short the chunks were.
bool CCameraBackProtocol::DiscardSlot(std::int32_t slot, std::uint32_t id) {
    // This replaces the current selection: m_imageIds[0] and m_selectedSlot name the discarded
    // image afterwards, even when a read fails.
    SelectSlot(slot, id, false);
    std::array<std::uint8_t, kBankBlockSize> dropped;
    std::uint32_t length = 0;
    // Three short reads, marked as first, middle and last, stand in for the whole image. If one
    // fails, the rest are skipped and the slot can't be counted as freed.
    for (const ImageChunk chunk : {ImageChunk{.first = true}, ImageChunk{}, ImageChunk{.last = true}}) {
        if (ReadImageData(dropped, chunk, length) != BackResult::kOK) return false;
    }
    return true;
}

// Only a bank back gets past the page read; for an old back the work is done by ShotDone. Slots
// that are still filling are left alone, and the first failed discard ends the loop.
void CCameraBackProtocol::DiscardStoredImages() {
    m_events.remoteExposure = false;
    if (Is(BackType::kOld)) (void)ShotDone(kSequenceEnd);
    const auto page = ReadMemoryPage();
    if (!page) return;
    for (std::int32_t i = 0; i < page->Get(page->kSlotCount); ++i) {
        const Slot slot = page->GetSlot(i);
        if (slot.state == SlotState::kHolding && !DiscardSlot(i, slot.id.image)) return;
    }
}

// The id is noted as unwanted even when the slot was freed here. That does no harm, because
// FindWaitingImage drops ids that it no longer finds in a slot.
void CCameraBackProtocol::ReleaseFetchedImage() {
    const auto page = ReadMemoryPage();
    // An image that was read while it arrived has freed its slot already.
    const std::int32_t index = !page ? -1 : FindOldestSlot(*page, [this](const Slot& slot) {
        return slot.state == SlotState::kHolding && slot.id.image == m_imageIds[0];
    });
    if (index >= 0) DiscardSlot(index, m_imageIds[0]);
    // If that failed, FindWaitingImage frees it.
    m_unwantedIds.push_back(m_imageIds[0]);
}

// True means that an image nobody has disowned is there, false that there is none. Null means that
// the page could not be read, or that the only images left include an unwanted one still being
// stored, so the answer must wait.
std::optional<bool> CCameraBackProtocol::FindWaitingImage() {
    const auto page = ReadMemoryPage();
    if (!page) return std::nullopt;
    // The list is emptied only after the page was read, so a failed read loses no ids. The loop
    // puts back just those that still need freeing. With 8 holding, 9 filling and the unwanted ids
    // 7, 8 and 9, a successful discard of 8 leaves only 9, and the result is null.
    const std::vector<std::uint32_t> unwantedIds = std::exchange(m_unwantedIds, {});
    bool isTakingUnwanted = false;
    m_events.remoteExposure = false;
    for (std::int32_t i = 0; i < page->Get(page->kSlotCount); ++i) {
        const Slot slot = page->GetSlot(i);
        if (!slot.HasImage()) continue;
        if (std::ranges::find(unwantedIds, slot.id.image) == unwantedIds.end()) {
            m_events.remoteExposure = true;
            continue;
        }
        const bool isWhole = slot.state == SlotState::kHolding;
        // An image that is still arriving can't be discarded yet, so its id stays on the list for
        // the next call.
        if (!isWhole) isTakingUnwanted = true;
        if (!isWhole || !DiscardSlot(i, slot.id.image)) m_unwantedIds.push_back(slot.id.image);
    }
    if (isTakingUnwanted && !m_events.remoteExposure) return std::nullopt;
    return m_events.remoteExposure;
}

void CCameraBackProtocol::KeepWaitingImage() {
    if (Is(BackType::kEdition) && m_events.remoteExposure) m_events.takeImage = true;
}

// Reads the oldest whole image whose id is at least `minimumId`. With the ids 3, 5 and 8, a
// minimum of 4 finds 5, and a minimum of 6 then finds 8. An empty `image` asks for the header
// alone; otherwise it must have room for a full picture. `id` is set as soon as an image is found,
// even if reading it fails later.
BackResult CCameraBackProtocol::ReadStoredImage(std::span<std::uint8_t> image,
                                                std::vector<std::uint8_t>& header, std::uint32_t minimumId,
                                                bool restoreSelection, std::uint32_t& id) {
    const auto page = ReadMemoryPage();
    if (!page) return BackResult::kFailed;
    const std::int32_t index = FindOldestSlot(*page, [&](const Slot& slot) {
        return slot.state == SlotState::kHolding && slot.id.image >= minimumId;
    });
    if (index < 0 || (!image.empty() && image.size() < m_Ident.pictureSize)) return BackResult::kFailed;

    const StoredImageId stored = page->GetSlot(index).id;
    id = stored.image;
    BackResult result = WriteDataSelection(stored.image, stored.serial);
    if (result == BackResult::kOK) result = ReadImageHeader(header, false, true);
    if (result == BackResult::kOK && !image.empty()) result = ReadWholeImage(image);
    // The selection is put back even after a failed read, since later reads would otherwise still
    // address the stored image. An error of the read takes precedence over one from here.
    const BackResult restored = restoreSelection ? SelectShotImage(0) : BackResult::kOK;
    return result == BackResult::kOK ? restored : result;
}

BackResult CCameraBackProtocol::WriteDataSelection(std::uint32_t imageId, std::uint32_t serial) {
    if (!Is(BackType::kBank)) return BackResult::kFailed;
    CModePageDataSelection page;
    page.Set(page.kBackID, serial);
    page.Set(page.kFileID, imageId);
    return WriteModePage(page);
}

BackResult CCameraBackProtocol::SelectShotImage(std::int32_t idIndex) {
    return WriteDataSelection(GetImageId(idIndex), GetSerialNumber());
}

// Any index is allowed: one outside the list gives 0, as does a back of another type.
std::uint32_t CCameraBackProtocol::GetImageId(std::int32_t idIndex) const {
    return Is(BackType::kBank) && idIndex >= 0 && idIndex < std::ssize(m_imageIds) ? m_imageIds[idIndex] : 0;
}

// Arms a shot and files its image id under `idIndex`. Ids before that index are kept, and those
// after it are cleared.
BackResult CCameraBackProtocol::SetArmImage(std::uint32_t address, bool firstFlag, bool secondFlag,
                                            std::int32_t idIndex) {
    if (!m_pInterface || !Is(BackType::kBank)) return BackResult::kNotSupported;
    if (idIndex < 0 || idIndex >= std::ssize(m_imageIds)) return BackResult::kOutOfRange;
    m_bytesTransferred = 0;
    m_events.previewReady = false;
    m_selectedSlot = -1;

    std::array<std::uint8_t, 4> reply{};
    // The address is split: the low five bits of its top byte go into byte 1 and the other three
    // bytes into bytes 3 to 5, with the flags in byte 2 between them. 0x01234567 becomes 0x01,
    // then 0x23, 0x45 and 0x67.
    Cdb cdb{kOpArm, static_cast<std::uint8_t>(ByteOf(address, 3) & 0x1F),
            static_cast<std::uint8_t>((firstFlag ? 1 : 0) | (secondFlag ? 2 : 0))};
    WriteBigEndian(cdb, 3, 3, address);
    cdb[8] = reply.size();
    // A busy status counts as an answer too, so the id is then taken from the reply and the slots
    // aren't searched.
    const bool isAnswered =
        SendVendorCommand(cdb, reply) == BackResult::kOK || m_lastStatus == ScsiStatus::Busy;
    const std::uint32_t id = isAnswered ? ReadLittleEndian(reply, 0, 4) : FindUnansweredShot();
    if (!isAnswered && id == 0) return BackResult::kFailed;
    std::fill(m_imageIds.begin() + idIndex, m_imageIds.end(), 0);
    m_imageIds[idIndex] = id;
    // Listed from the start, so that CountReleasedImages and FindWaitingImage don't take this shot
    // for one that was made at the back.
    m_unwantedIds.push_back(id);
    return BackResult::kOK;
}

// The back may be taking it, though its answer with the number was lost. 0 if it isn't.
std::uint32_t CCameraBackProtocol::FindUnansweredShot() {
    // A filling slot whose id is already on the unwanted list belongs to an earlier shot, so only
    // an unlisted one can be the shot in question.
    const auto page = ReadMemoryPage();
    const std::int32_t slot = !page ? -1 : FindOldestSlot(*page, [this](const Slot& each) {
        return each.state == SlotState::kFilling && std::ranges::count(m_unwantedIds, each.id.image) == 0;
    });
    return slot < 0 ? 0 : page->GetSlot(slot).id.image;
}

// The take-image event is cleared before the command and stays cleared if that fails, whereas the
// pending mark goes only on success.
BackResult CCameraBackProtocol::ArmEditionBack() {
    if (!m_pInterface || !Is(BackType::kEdition)) return BackResult::kNotSupported;
    m_bytesTransferred = 0;
    m_events.takeImage = false;
    const BackResult result = SendVendorCommand({kOpArm});
    if (result == BackResult::kOK) m_digitalBody.pending = false;
    return result;
}

// A bank back gets the id as an 8-byte record after the command. An edition back gets only the low
// 16 bits of `id.image`, which is the file's place in its table: 300 is sent as 1 and 44. Its
// serial and `flag` are not used.
BackResult CCameraBackProtocol::DeleteImageId(const StoredImageId& id, bool flag) {
    BackResult result = BackResult::kNotSupported;
    if (Is(BackType::kBank)) {
        std::vector<std::uint8_t> record = MakeIdRecords({&id, 1});
        result = SendVendorCommand({kOpDeleteImages, 0, flag, 0, 0, 0, 0, 0, kIdRecordSize}, record);
    } else if (Is(BackType::kEdition)) {
        result = SendVendorCommand({kOpDeleteImages, 0, 0, 0, ByteOf(id.image, 1), ByteOf(id.image, 0)});
    }
    return result == BackResult::kOK ? WaitUntilReady(kReadyTimeOut) : result;
}

// Back types other than the bank back get one command for each id, and a failure ends the loop
// with the earlier ones already deleted. A bank back gets a single command: three ids make 24
// bytes of records.
BackResult CCameraBackProtocol::DeleteImageIds(std::span<const StoredImageId> ids) {
    if (!Is(BackType::kBank)) {
        for (const StoredImageId& id : ids) {
            if (const BackResult result = DeleteImageId(id, false); result != BackResult::kOK) return result;
        }
        return BackResult::kOK;
    }
    std::vector<std::uint8_t> records = MakeIdRecords(ids);
    const BackResult result =
        SendVendorCommand(MakeCdb(kOpDeleteImages, 0, static_cast<std::uint32_t>(records.size())), records);
    return result == BackResult::kOK ? WaitUntilReady(kReadyTimeOut) : result;
}

BackResult CCameraBackProtocol::ReleaseCollectedIds() {
    std::vector<StoredImageId> ids;
    // Each id is zeroed as it is collected, before the deletion is tried, so a failed deletion
    // isn't repeated by the next call.
    for (std::uint32_t& id : std::span(m_imageIds).first(16)) {
        if (id != 0) ids.push_back({GetSerialNumber(), std::exchange(id, 0)});
    }
    return ids.empty() ? BackResult::kOK : DeleteImageIds(ids);
}

void CCameraBackProtocol::ExtractImageDirectory() {
    // It may not have answered when the back was identified.
    if (Is(BackType::kBank) && m_Ident.diskSectors == 0) ReadDiskSize();
    if (IsOld() || m_Ident.diskSectors == 0) return;
    // This must come before the pages are read, because it clears the very summary and file count
    // that they fill in.
    ReleaseImageDirectory();
    if (Is(BackType::kBank)) {
        if (CModePageFAT page; ReadModePage(page) == BackResult::kOK) m_Ident.fat = page.GetSummary();
        // The summary was just reset, so a failed page read ends here as well, without a
        // directory.
        if (m_Ident.fat.entryCount == 0) return;
    } else if (Is(BackType::kEdition)) {
        (void)ReadFileCount();
        if (CModePageMarloFAT page; ReadModePage(page) == BackResult::kOK)
            page.GetAll(page.kSummary, m_Ident.editionFat);
    } else {
        return;
    }
    // The constructor reads the list at once and sizes a bank back's table from m_Ident.fat, so
    // the summary has to be in place by now.
    if (m_camera) m_directory = std::make_shared<CY58_ImageDirectory>(*m_camera);
    m_backOfDirectory = GetSerialNumber();
}

CY58_ImageDirectory* CCameraBackProtocol::GetImageDirectory() {
    if (!HasIdentification() || IsNoBodySerial()) return nullptr;
    // Another back of the same kind may have come to the cable.
    const std::uint32_t back = GetSerialNumber();
    // A serial of 0 doesn't count as another back, so the present directory is kept. Without a
    // directory, each call tries again to make one.
    if (!m_directory || (back != 0 && back != m_backOfDirectory)) ExtractImageDirectory();
    return m_directory.get();
}

// The keys, the summary and the file count describe the same storage as the directory, so they go
// with it.
void CCameraBackProtocol::ReleaseImageDirectory() {
    m_directory.reset();
    m_calibrationKeys.clear();
    m_Ident.fat = {};
    m_Ident.editionFileCount = 0;
}

BackResult CCameraBackProtocol::ReadFileCount() {
    CModePageMarloDisk page;
    const BackResult result = ReadModePage(page);
    if (result == BackResult::kOK) m_Ident.editionFileCount = page.Get(page.kFileCount);
    return result;
}

// The pointer leads into m_calibrationKeys and must not be kept once that list is replaced or
// cleared.
const CalibrationKey* CCameraBackProtocol::FindCalibrationKey(std::uint32_t serial) const {
    const auto key = std::ranges::find(m_calibrationKeys, serial, &CalibrationKey::serial);
    return key == m_calibrationKeys.end() ? nullptr : &*key;
}
