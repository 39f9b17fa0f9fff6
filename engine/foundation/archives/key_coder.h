#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

class CStream;
class CStreamable;

// A keyed archive: named values, nested records and arrays. Settings, setups and undo snapshots are kept in
// one. Keys are compared without regard to case. A missing key is no error: it reads as 0, false, an empty
// text or no elements. gStreamFactory makes archives; one thread uses an archive at a time.
class CKeyCoder {
public:
    virtual ~CKeyCoder() = default;

    virtual void WriteLong(std::string_view key, std::int32_t value) = 0;
    virtual void WriteDouble(std::string_view key, double value) = 0;
    virtual void WriteBool(std::string_view key, bool value) = 0;
    virtual void WriteString(std::string_view key, std::string_view value) = 0;
    // Writes nothing for a null record.
    virtual void WriteObject(std::string_view key, const CStreamable* record) = 0;
    // The data are kept as text and end at their first zero byte.
    virtual void WriteData(std::string_view key, const void* data, std::int32_t byteCount) = 0;

    virtual std::int32_t ReadLong(std::string_view key) = 0;
    virtual double ReadDouble(std::string_view key) = 0;
    virtual bool ReadBool(std::string_view key) = 0;
    virtual std::string ReadString(std::string_view key) = 0;
    // Leaves the record as it is when the key is missing.
    virtual void ReadObject(std::string_view key, CStreamable* record) = 0;
    // Copies at most `byteCount` bytes, none without a destination, and then sets it to the stored length.
    virtual void ReadData(std::string_view key, void* destination, std::int32_t& byteCount) = 0;

    virtual bool HasKey(std::string_view key) = 0;

    virtual void WriteLongArray(std::string_view key, const std::int32_t* values, std::int32_t count) = 0;
    virtual void WriteDoubleArray(std::string_view key, const double* values, std::int32_t count) = 0;
    virtual void WriteBoolArray(std::string_view key, const bool* values, std::int32_t count) = 0;
    virtual void WriteStringArray(std::string_view key, const std::string* values, std::int32_t count) = 0;
    virtual void WriteCStringArray(std::string_view key, const char* const* values, std::int32_t count) = 0;
    // Null records are left out.
    virtual void WriteObjectArray(std::string_view key, const CStreamable* const* records,
                                  std::int32_t count) = 0;

    // Arrays are read in two calls: without a destination `count` becomes the number of stored elements; with
    // one, at most `count` elements are filled and `count` becomes their number. False for a missing key.
    virtual bool ReadLongArray(std::string_view key, std::int32_t* values, std::int32_t& count) = 0;
    virtual bool ReadDoubleArray(std::string_view key, double* values, std::int32_t& count) = 0;
    virtual bool ReadBoolArray(std::string_view key, bool* values, std::int32_t& count) = 0;
    virtual bool ReadStringArray(std::string_view key, std::string* values, std::int32_t& count) = 0;
    virtual void ReadObjectArray(std::string_view key, CStreamable* const* records, std::int32_t& count) = 0;

    virtual bool SaveToStream(CStream& stream, bool withSize) { return true; }
    // How many bytes SaveToStream writes with the size in front.
    virtual std::int32_t GetStreamSize() { return 0; }

    // An archive of its own on the nested dictionary under the key, as it stands now; null when it is
    // missing.
    virtual std::unique_ptr<CKeyCoder> OpenChild(std::string_view key) = 0;

    // Copies at most `maximum` characters and a closing zero into a buffer that has room for one more.
    // The whole text for a maximum of 0 or less: then the caller knows that there is room.
    void ReadCString(std::string_view key, std::int32_t maximum, char* buffer);
};
