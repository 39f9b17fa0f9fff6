// A vendor mode page of a scanner or camera back, read and written as one block. Subclasses add accessors and
// defaults.
//
// The buffer holds an 8-byte header (bytes 0 and 1: how many bytes follow it), the page code, two length
// bytes, and from byte 11 on the data. All values are little-endian.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/devices/transport/scsi.h"

class CHWInterface;

// Which of a device's sets of values is meant.
enum class PageSet : std::uint8_t {
    // Reading: the working values, or the stored ones when those are empty. Camera backs have one set only.
    Any = 0,
    Working = 1,
    Stored = 2,
};

class CModePage {
public:
    static constexpr std::size_t kHeaderSize = 8;
    static constexpr std::size_t kDataOffset = 11;

    // The length counts from the page code on; 0 means that the device is asked for it.
    CModePage(std::uint8_t pageCode, std::uint16_t declaredLength);
    virtual ~CModePage() = default;
    CModePage(const CModePage&) = default;
    CModePage& operator=(const CModePage&) = default;

    // Called when the device has an empty page.
    virtual void SetDefaults() {}

    // Without a transport both do nothing and return Good. An answer that ends before the length it states is
    // Failed.
    ScsiStatus Read(CHWInterface* transport, PageSet set = PageSet::Any);
    // `save` sets bit 4 beside the set's number. A page without data is not sent: the result is then 1.
    ScsiStatus Write(CHWInterface* transport, PageSet set = PageSet::Any, bool save = false);
    // Sets the used length, header included, and keeps the contents.
    void Reserve(std::size_t size) { m_buffer.resize(size); }

    std::uint8_t GetPageCode() const { return m_pageCode; }
    std::size_t GetUsedLength() const { return m_buffer.size(); }
    std::span<std::uint8_t> GetBuffer() { return m_buffer; }
    std::span<const std::uint8_t> GetBuffer() const { return m_buffer; }

    // Offsets count from the buffer's start: page byte p is at p + kHeaderSize. Beyond the used length values
    // read as 0 and are not written.
    std::uint8_t GetByte(std::size_t offset) const { return static_cast<std::uint8_t>(GetValue(offset, 1)); }
    std::uint16_t GetUInt16(std::size_t offset) const {
        return static_cast<std::uint16_t>(GetValue(offset, 2));
    }
    std::int16_t GetInt16(std::size_t offset) const { return static_cast<std::int16_t>(GetValue(offset, 2)); }
    std::uint32_t GetUInt32(std::size_t offset) const { return GetValue(offset, 4); }
    std::int32_t GetInt32(std::size_t offset) const { return static_cast<std::int32_t>(GetValue(offset, 4)); }
    void SetByte(std::size_t offset, std::uint8_t value) { SetValue(offset, 1, value); }
    void SetUInt16(std::size_t offset, std::uint16_t value) { SetValue(offset, 2, value); }
    void SetInt16(std::size_t offset, std::int16_t value) {
        SetValue(offset, 2, static_cast<std::uint16_t>(value));
    }
    void SetUInt32(std::size_t offset, std::uint32_t value) { SetValue(offset, 4, value); }
    void SetInt32(std::size_t offset, std::int32_t value) {
        SetValue(offset, 4, static_cast<std::uint32_t>(value));
    }
    // A field of `size` bytes; a shorter text ends at a zero and is padded with zeros.
    std::string GetText(std::size_t offset, std::size_t size) const;
    void SetText(std::size_t offset, std::size_t size, std::string_view text);

private:
    std::uint32_t GetValue(std::size_t offset, std::size_t size) const;
    void SetValue(std::size_t offset, std::size_t size, std::uint32_t value);
    ScsiStatus Sense(CHWInterface& transport, PageSet set, std::span<std::uint8_t> answer) const;
    ScsiStatus ReadContents(CHWInterface& transport, PageSet set, std::size_t length);

    std::uint8_t m_pageCode;
    std::uint16_t m_declaredLength;
    std::vector<std::uint8_t> m_buffer;
};
