/*
 * Stores pictures in records of equal size in a stream, and reduced copies in equal slots of one
 * memory block. Put writes a record; Get reads it back and, unless the full size is wanted, makes
 * a reduced copy that later calls take from memory. Both stores replace what was used longest ago,
 * judged by the shared m_useCounter. Public methods lock the mutex and also call each other, so
 * the same thread must be able to lock it again; the private ones count on the caller's lock.
 */
#include "engine/pipeline/view/image_cache.h"

#include <algorithm>
#include <stdexcept>

#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/temporary_file.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/pipeline/filters/integral_downsizer.h"

namespace {

// Width and height stand in front of the pixels, in memory and in the file.
constexpr std::int32_t kSizesBytes = 8;

}  // namespace

// The record size includes the 8 bytes for width and height, but m_record holds pixels only.
CImageCache::CImageCache(std::int32_t slotBlockSize, std::int32_t recordSize, std::unique_ptr<CXMutex> mutex,
                         Capacity capacity)
    : m_mutex(std::move(mutex)),
      m_recordFile(gStreamFactory->OpenFileStream(GetTemporaryBeside({}))),
      m_capacity(capacity),
      m_record(recordSize - kSizesBytes),
      m_slotBlock(slotBlockSize) {}

// Stands here because the header only declares the stream and mutex classes, and deleting them
// needs their definitions.
CImageCache::~CImageCache() = default;

void CImageCache::SetThumbnailSize(std::int32_t width, std::int32_t height) {
    const CMutexProtector protector(*m_mutex);
    if (width == m_slotWidth && height == m_slotHeight) return;
    // A slot's address follows from the thumbnail size, so copies made for the old size can't be
    // found under the new one.
    Clear();
    m_slotWidth = width;
    m_slotHeight = height;
}

std::int32_t CImageCache::GetSlotCount() const {
    const CMutexProtector protector(*m_mutex);
    if (m_slotWidth == 0 || m_slotHeight == 0) return 0;
    // Counts 8 bytes more for each slot than GetSlotPixels uses, so slots stay inside the block:
    // 1000000 bytes hold 33 slots of 100 by 100 pixels, 1000000 / 30008.
    return static_cast<std::int32_t>(m_slotBlock.size()) / (GetSlotPixelBytes() + kSizesBytes);
}

std::uint8_t* CImageCache::GetSlotPixels(std::size_t slot) {
    return m_slotBlock.data() + slot * GetSlotPixelBytes();
}

void CImageCache::Clear() {
    const CMutexProtector protector(*m_mutex);
    m_copies.clear();
    m_slots.clear();
}

void CImageCache::ForgetCopy(const std::string& key) {
    const auto copy = m_copies.find(key);
    if (copy == m_copies.end()) return;
    // The slot stays in the list, as m_copies refers to slots by index. kNever is below every real
    // use, so TakeSlot picks it first once no new slot can be added.
    m_slots[copy->second].lastUse = kNever;
    m_copies.erase(copy);
}

bool CImageCache::Contains(const std::string& key) const {
    const CMutexProtector protector(*m_mutex);
    return m_records.contains(key);
}

void CImageCache::Remove(const std::string& key) {
    const CMutexProtector protector(*m_mutex);
    ForgetCopy(key);
    const auto record = m_records.find(key);
    if (record == m_records.end()) return;
    // The bytes stay in the file until another picture is written to this place.
    m_freePlaces.push_back(record->second.place);
    m_records.erase(record);
}

std::int32_t CImageCache::GetCapacity() const {
    const CMutexProtector protector(*m_mutex);
    return m_hasFile ? m_capacity.file : m_capacity.memory;
}

// Prefers a place never used, then a freed one. With neither, it removes the picture used longest
// ago, whose place Remove puts into m_freePlaces. The key handed to Remove lives in the record
// being erased, so Remove must not touch it after that.
std::int32_t CImageCache::TakePlace() {
    if (m_freePlaces.empty() && m_placeCount < GetCapacity()) return m_placeCount++;
    if (m_freePlaces.empty()) {
        Remove(std::ranges::min_element(m_records, {}, [](const Records::value_type& record) {
                   return record.second.lastUse;
               })->first);
    }
    const std::int32_t place = m_freePlaces.back();
    m_freePlaces.pop_back();
    return place;
}

// From the buffer. Whole records only, so that the file never ends inside one.
void CImageCache::WriteRecord(std::int32_t place, std::int32_t width, std::int32_t height) {
    // With records of 60000 bytes, place 2 begins at byte 120000. Get computes the same position
    // and has to change along with this.
    m_recordFile->Seek(std::int64_t{place} * (m_record.size() + kSizesBytes));
    m_recordFile->WriteInt32(width);
    m_recordFile->WriteInt32(height);
    m_recordFile->Write(m_record.data(), static_cast<std::int32_t>(m_record.size()));
}

// Which gives the user's files the room that it had.
void CImageCache::DoWithoutFile() {
    // All bookkeeping goes with the file, since the places refer to its contents. m_record is
    // kept: Put still needs the picture in it for its second attempt.
    Clear();
    m_records.clear();
    m_freePlaces.clear();
    m_placeCount = 0;
    m_recordFile = gStreamFactory->OpenMemoryStream();
    m_hasFile = false;
}

bool CImageCache::Put(const std::string& key, std::int32_t width, std::int32_t height,
                      const std::uint8_t* pixels) {
    const CMutexProtector protector(*m_mutex);
    // In 64 bits, so that large sizes can't overflow and slip past the check. A refused picture
    // leaves an older one under the same key in place.
    const std::int64_t byteCount = std::int64_t{3} * width * height;
    if (width <= 0 || height <= 0 || byteCount > static_cast<std::int64_t>(m_record.size())) return false;
    Remove(key);
    // Zeros behind the pixels keep the rest of an earlier, larger picture out of the record.
    std::fill(std::copy_n(pixels, byteCount, m_record.begin()), m_record.end(), std::uint8_t{0});
    std::int32_t place = TakePlace();
    try {
        WriteRecord(place, width, height);
    } catch (const std::exception&) {
        // In memory there is nothing left to fall back on, so the caller gets the error.
        if (!m_hasFile) throw;
        DoWithoutFile();
        place = TakePlace();
        WriteRecord(place, width, height);
    }
    // Entered only after the write succeeded, so that no key leads to a half-written record.
    m_records[key] = {place, ++m_useCounter};
    return true;
}

bool CImageCache::Get(const std::string& key, std::int32_t& width, std::int32_t& height, std::uint8_t* pixels,
                      bool fullSize) {
    const CMutexProtector protector(*m_mutex);
    const auto record = m_records.find(key);
    if (record == m_records.end()) return false;
    record->second.lastUse = ++m_useCounter;
    auto copy = fullSize ? m_copies.end() : m_copies.find(key);
    if (copy == m_copies.end()) {
        m_recordFile->Seek(std::int64_t{record->second.place} * (m_record.size() + kSizesBytes));
        width = m_recordFile->ReadInt32();
        height = m_recordFile->ReadInt32();
        const std::int32_t byteCount = width * height * 3;
        // In full size the pixels go straight to the caller, who learns the size only from this
        // call and so needs room for the largest picture a record can hold.
        std::uint8_t* const destination = fullSize ? pixels : m_record.data();
        if (m_recordFile->Read(destination, byteCount) != byteCount) return false;
        if (fullSize) return true;
        const std::size_t slot = TakeSlot();
        // Reads from m_record, which the lines above have just filled.
        Reduce(width, height, slot);
        copy = m_copies.emplace(key, slot).first;
    }

    Slot& slot = m_slots[copy->second];
    width = slot.width;
    height = slot.height;
    std::copy_n(GetSlotPixels(copy->second), width * height * 3, pixels);
    slot.lastUse = m_useCounter;
    return true;
}

// Adds slots up to the limit, then reuses the one read longest ago. With no thumbnail size set, or
// one too large for the block, there is no slot at all and it throws.
std::size_t CImageCache::TakeSlot() {
    if (m_slots.size() < static_cast<std::size_t>(GetSlotCount())) {
        m_slots.emplace_back();
        return m_slots.size() - 1;
    }
    if (m_slots.empty()) throw std::logic_error("The image cache has no room for a thumbnail.");
    const auto oldest = std::min_element(m_slots.begin(), m_slots.end(),
                                         [](const Slot& a, const Slot& b) { return a.lastUse < b.lastUse; });
    const auto slot = static_cast<std::size_t>(oldest - m_slots.begin());
    // Otherwise the former picture's key would still lead to this slot and show the new picture.
    std::erase_if(m_copies, [slot](const auto& copy) { return copy.second == slot; });
    return slot;
}

// From the record to a slot, by the smallest whole factor that makes it fit.
void CImageCache::Reduce(std::int32_t width, std::int32_t height, std::size_t slot) {
    // Divides rounding up: 450 by 300 pixels in slots of 100 by 100 need the larger of 5 and 3,
    // which gives 90 by 60.
    const std::int32_t factor =
        std::max({(width + m_slotWidth - 1) / m_slotWidth, (height + m_slotHeight - 1) / m_slotHeight, 1});
    // A narrow picture could shrink to nothing: 1000 by 2 with factor 10 keeps one row.
    const std::int32_t reducedWidth = std::max(width / factor, 1);
    const std::int32_t reducedHeight = std::max(height / factor, 1);
    m_slots[slot].width = reducedWidth;
    m_slots[slot].height = reducedHeight;
    std::uint8_t* destination = GetSlotPixels(slot);
    if (factor == 1) {
        std::copy_n(m_record.begin(), width * height * 3, destination);
        return;
    }

    // The downsizer works on larger numbers than bytes.
    constexpr std::int32_t extraBits = 4;
    CIntegralDownsizer downsizer(reducedWidth, width, height, reducedHeight);
    std::vector<std::uint16_t> row(3 * std::size_t(width));
    std::vector<std::uint16_t> reducedRow(3 * std::size_t(reducedWidth));
    std::int32_t rowsLeft = reducedHeight;
    // A cell may be one row higher than the factor: the last row is repeated where it ends below the picture.
    for (std::int32_t y = 0; rowsLeft > 0 && y < 2 * height + factor; ++y) {
        const std::uint8_t* const source = m_record.data() + std::size_t(std::min(y, height - 1)) * width * 3;
        // A byte of 255 becomes 4080 here, and the opposite shift below brings it back into the
        // range of a byte.
        std::transform(source, source + 3 * width, row.begin(),
                       [](std::uint8_t byte) { return byte << extraBits; });
        // Several source rows go into one reduced row, so most calls yield nothing to write yet.
        if (downsizer.ProcessLine(row.data(), reducedRow.data()) != CIntegralDownsizer::kLineReady) continue;
        // The returned end is where the next row begins, which leaves no gap even if the picture
        // is narrower than the slot.
        destination = std::transform(reducedRow.begin(), reducedRow.end(), destination,
                                     [](std::uint16_t sample) { return sample >> extraBits; });
        --rowsLeft;
    }
}
