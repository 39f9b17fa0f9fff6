#pragma once

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/archives/xmarkup.h"

// A keyed archive kept as an XML property list in memory. It comes from a stream and goes to one; the
// application's CKeyCoderPC adds files.
class CXmlKeyCoder : public CKeyCoder {
public:
    // An empty archive to be written.
    CXmlKeyCoder();
    // Reads an archive of `byteCount` bytes; for 0 the count stands in front of it. Throws std::runtime_error
    // when the stream doesn't hold a whole archive.
    CXmlKeyCoder(CStream& stream, std::int32_t byteCount);

    void WriteLong(std::string_view key, std::int32_t value) override;
    void WriteDouble(std::string_view key, double value) override;
    void WriteBool(std::string_view key, bool value) override;
    void WriteString(std::string_view key, std::string_view value) override;
    void WriteObject(std::string_view key, const CStreamable* record) override;
    void WriteData(std::string_view key, const void* data, std::int32_t byteCount) override;

    std::int32_t ReadLong(std::string_view key) override;
    double ReadDouble(std::string_view key) override;
    bool ReadBool(std::string_view key) override;
    std::string ReadString(std::string_view key) override;
    void ReadObject(std::string_view key, CStreamable* record) override;
    void ReadData(std::string_view key, void* destination, std::int32_t& byteCount) override;
    bool HasKey(std::string_view key) override;

    void WriteLongArray(std::string_view key, const std::int32_t* values, std::int32_t count) override;
    void WriteDoubleArray(std::string_view key, const double* values, std::int32_t count) override;
    void WriteBoolArray(std::string_view key, const bool* values, std::int32_t count) override;
    void WriteStringArray(std::string_view key, const std::string* values, std::int32_t count) override;
    void WriteCStringArray(std::string_view key, const char* const* values, std::int32_t count) override;
    void WriteObjectArray(std::string_view key, const CStreamable* const* records,
                          std::int32_t count) override;

    bool ReadLongArray(std::string_view key, std::int32_t* values, std::int32_t& count) override;
    bool ReadDoubleArray(std::string_view key, double* values, std::int32_t& count) override;
    bool ReadBoolArray(std::string_view key, bool* values, std::int32_t& count) override;
    bool ReadStringArray(std::string_view key, std::string* values, std::int32_t& count) override;
    void ReadObjectArray(std::string_view key, CStreamable* const* records, std::int32_t& count) override;

    bool SaveToStream(CStream& stream, bool withSize) override;
    std::int32_t GetStreamSize() override;
    std::unique_ptr<CKeyCoder> OpenChild(std::string_view key) override;

    // Whether the key exists, and the text of its value.
    bool GetRawValue(std::string_view key, std::string& text);
    // ReadString; the deep search also looks into the dictionaries and arrays below.
    std::string FindString(std::string_view key, bool deep);

    // A diagnosis log of every key that is written or read, in all archives; null, as at first, for none.
    using LogWriter = void (*)(const std::string& line);
    static void SetLogWriter(LogWriter writer);

protected:
    explicit CXmlKeyCoder(CXMarkup document) : m_document(std::move(document)) {}

    CXMarkup m_document;

private:
    CXMarkup::Position FindLogged(std::string_view key, bool deep = false);
    void ReadRecord(CXMarkup::Position value, CStreamable* record);
    // Returns the value's element.
    CXMarkup::Position WriteEntry(std::string_view key, std::string_view typeName, std::string_view text);
    void WriteElement(std::string_view typeName, std::string_view text);

    template <class Value, class Writer>
    void WriteArray(std::string_view key, const Value* values, std::int32_t count, Writer writeElement);
    template <class Value, class Reader>
    bool ReadArray(std::string_view key, Value* values, std::int32_t& count, Reader readElement);
};
