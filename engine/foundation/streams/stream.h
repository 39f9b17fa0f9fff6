#pragma once

#include <cstdint>
#include <string>
#include <string_view>

class CFileSpec;

// A stream of bytes: every record, calibration file and line of pixels is written to one and read from one.
// Streams are plain objects of whoever creates them; one thread uses a stream at a time.
class CStream {
public:
    CStream() = default;
    CStream(const CStream&) = delete;
    CStream& operator=(const CStream&) = delete;
    virtual ~CStream() = default;

    // Returns how many bytes were there. What a short read doesn't reach of the destination stays as it was.
    virtual std::int32_t Read(void* destination, std::int32_t count) = 0;
    // Throws when the bytes cannot be written.
    virtual void Write(const void* source, std::int32_t count) = 0;
    virtual void Seek(std::int64_t position) = 0;
    virtual std::int64_t Tell() = 0;
    virtual void Flush() = 0;
    virtual CFileSpec GetFileSpec() const;
    virtual std::int64_t GetSize() = 0;
    virtual void SetLength(std::int64_t length) = 0;
    // False for a stream on a file that could not be opened.
    virtual bool IsOK() const { return true; }

    void SetBigEndian(bool bigEndian) { m_bigEndian = bigEndian; }
    void SetLittleEndian() { m_bigEndian = false; }
    bool IsBigEndian() const { return m_bigEndian; }

    void WriteBool(bool value) { WriteUInt8(value ? 1 : 0); }
    void WriteInt8(std::int8_t value) { Write(&value, 1); }
    void WriteUInt8(std::uint8_t value) { Write(&value, 1); }
    void WriteInt16(std::int16_t value) { WriteUInt16(static_cast<std::uint16_t>(value)); }
    void WriteUInt16(std::uint16_t value);
    void WriteInt32(std::int32_t value) { WriteUInt32(static_cast<std::uint32_t>(value)); }
    void WriteUInt32(std::uint32_t value);
    void WriteFloat(float value);
    // Two 32-bit words: the low one first on big-endian streams, the high one first on little-endian streams.
    void WriteDouble(double value);
    // The bytes of the text and a zero byte, without a length.
    void WriteCString(const char* text);
    void WriteString(const std::string& text) { WriteCString(text.c_str()); }

    // A value of which the data hold only a part, or nothing, reads as 0.
    bool ReadBool() { return ReadUInt8() != 0; }
    std::int8_t ReadInt8() { return static_cast<std::int8_t>(ReadUInt8()); }
    std::uint8_t ReadUInt8();
    std::int16_t ReadInt16() { return static_cast<std::int16_t>(ReadUInt16()); }
    std::uint16_t ReadUInt16();
    std::int32_t ReadInt32() { return static_cast<std::int32_t>(ReadUInt32()); }
    std::uint32_t ReadUInt32();
    float ReadFloat();
    double ReadDouble();
    // Stops after the zero byte, which it stores, or after `maximum` bytes, and then adds no zero.
    void ReadCString(char* buffer, std::int16_t maximum);
    // Reads up to the zero byte or the end of the data.
    std::string ReadString();

    // Each value in the stream's byte order; the readers return how many values were there.
    void WriteInt16Array(const std::int16_t* values, std::int32_t count);
    void WriteInt16Array(const std::uint16_t* values, std::int32_t count);
    void WriteInt32Array(const std::int32_t* values, std::int32_t count);
    void WriteInt32Array(const std::uint32_t* values, std::int32_t count);
    std::int32_t ReadInt16Array(std::int16_t* values, std::int32_t count);
    std::int32_t ReadInt16Array(std::uint16_t* values, std::int32_t count);
    std::int32_t ReadInt32Array(std::int32_t* values, std::int32_t count);
    std::int32_t ReadInt32Array(std::uint32_t* values, std::int32_t count);

protected:
    bool m_bigEndian = true;
};
