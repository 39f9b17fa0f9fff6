// Keeps the small pictures of the thumbnail browser, so that files need not be read again: those used last in
// a temporary file, and reduced copies of some in memory. On a full disk it does without the file, and keeps
// fewer pictures. They are found by a text. Any thread may use the cache.
//
// A picture has three bytes for each pixel, red, green and blue, and its rows follow each other without a
// gap.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

class CStream;
class CXMutex;

class CImageCache {
public:
    // How many pictures there is room for, in the file and without it.
    struct Capacity {
        std::int32_t file;
        std::int32_t memory;
    };
    // The memory for reduced copies, and the room for each picture with its 8 bytes of sizes, in bytes.
    CImageCache(std::int32_t slotBlockSize, std::int32_t recordSize, std::unique_ptr<CXMutex> mutex,
                Capacity capacity = {1000, 240});
    ~CImageCache();
    CImageCache(const CImageCache&) = delete;
    CImageCache& operator=(const CImageCache&) = delete;

    // The size that reduced copies fit into. Another size than before discards the copies.
    void SetThumbnailSize(std::int32_t width, std::int32_t height);
    std::int32_t GetSlotCount() const;

    // False for a picture that has no room in a record.
    bool Put(const std::string& key, std::int32_t width, std::int32_t height, const std::uint8_t* pixels);
    // Gives the reduced copy, or the whole picture. False when there is none.
    bool Get(const std::string& key, std::int32_t& width, std::int32_t& height, std::uint8_t* pixels,
             bool fullSize);
    bool Contains(const std::string& key) const;
    // A new picture takes the place of the one that was not used for longest when there are so many.
    std::int32_t GetCapacity() const;
    void Remove(const std::string& key);
    // Discards the reduced copies.
    void Clear();

private:
    // A reduced copy in memory.
    struct Slot {
        std::int32_t width = 0;
        std::int32_t height = 0;
        // When it was last read; kNever once its picture is gone.
        std::int64_t lastUse = 0;
    };
    static constexpr std::int64_t kNever = -1;

    // A whole picture in the file.
    struct Record {
        std::int32_t place = 0;
        std::int64_t lastUse = 0;
    };
    using Records = std::map<std::string, Record>;

    std::int32_t TakePlace();
    void WriteRecord(std::int32_t place, std::int32_t width, std::int32_t height);
    void DoWithoutFile();
    std::int32_t GetSlotPixelBytes() const { return m_slotWidth * m_slotHeight * 3; }
    std::uint8_t* GetSlotPixels(std::size_t slot);
    void ForgetCopy(const std::string& key);
    std::size_t TakeSlot();
    void Reduce(std::int32_t width, std::int32_t height, std::size_t slot);

    std::unique_ptr<CXMutex> m_mutex;
    std::unique_ptr<CStream> m_recordFile;
    Capacity m_capacity;
    bool m_hasFile = true;
    Records m_records;
    std::vector<std::int32_t> m_freePlaces;
    std::int32_t m_placeCount = 0;
    // A picture on its way to or from the file.
    std::vector<std::uint8_t> m_record;

    std::map<std::string, std::size_t> m_copies;
    std::vector<Slot> m_slots;
    std::vector<std::uint8_t> m_slotBlock;
    std::int32_t m_slotWidth = 0;
    std::int32_t m_slotHeight = 0;
    std::int64_t m_useCounter = 0;
};
