#include "engine/foundation/archives/xml_key_coder.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <limits>
#include <stdexcept>

#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/streams/stream.h"
#include "engine/foundation/streams/streamable.h"
#include "engine/foundation/texts/text_helpers.h"

namespace {

CXmlKeyCoder::LogWriter logWriter = nullptr;

std::string TextFromLong(std::int32_t value) {
    return std::to_string(value);
}

// Six significant digits: snapshots of a setup are compared as texts, so more digits would be differences.
std::string TextFromDouble(double value) {
    char text[32];
    const auto result = std::to_chars(std::begin(text), std::end(text), value, std::chars_format::general, 6);
    return {text, result.ptr};
}

std::string_view SkipBlanksAndPlus(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size()));
    if (text.starts_with('+')) text.remove_prefix(1);
    return text;
}

// The leading digits of a text, as a 32-bit number that stops at its limits.
std::int32_t LongFromText(std::string_view text) {
    text = SkipBlanksAndPlus(text);
    std::int32_t value = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
    if (result.ec != std::errc::result_out_of_range) return value;
    using Limits = std::numeric_limits<std::int32_t>;
    return text.starts_with('-') ? Limits::min() : Limits::max();
}

double DoubleFromText(std::string_view text) {
    text = SkipBlanksAndPlus(text);
    double value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

const char* NameOfBool(bool value) {
    return value ? "true" : "false";
}

std::string Quote(std::string_view name, std::string_view text) {
    return std::string("<").append(name).append(">").append(text).append("</").append(name).append(">");
}

void Log(const std::string& line) {
    if (logWriter) logWriter(line);
}

[[noreturn]] void RefuseStream(CStream& stream, int line) {
    throw std::runtime_error("(An exception is thrown in file: Win\\Cross\\Source\\UKeyCoderPC @ line: " +
                             std::to_string(line) + ")\n\nUnable to decode XML stream for:\n" +
                             stream.GetFileSpec().GetFullPath() + ".\nThe file is somehow damaged.");
}

// Puts the current dictionary back when a nested record has been written or read, or has thrown.
class PositionKeeper {
public:
    PositionKeeper(CXMarkup& document, CXMarkup::Position nested)
        : m_document(document), m_position(document.GetPosition()) {
        document.SetPosition(nested);
    }
    ~PositionKeeper() { m_document.SetPosition(m_position); }

private:
    CXMarkup& m_document;
    CXMarkup::Position m_position;
};

}  // namespace

CXmlKeyCoder::CXmlKeyCoder() {
    m_document.StartPropertyList();
}

CXmlKeyCoder::CXmlKeyCoder(CStream& stream, std::int32_t byteCount) {
    const std::int64_t streamSize = stream.GetSize();
    if (streamSize <= 0) RefuseStream(stream, __LINE__);
    if (byteCount == 0) byteCount = stream.ReadInt32();
    if (byteCount < 0 || byteCount > streamSize) RefuseStream(stream, __LINE__);
    if (byteCount == 0) return;

    std::string bytes(byteCount, '\0');
    bytes.resize(std::max(stream.Read(bytes.data(), byteCount), 0));
    // Other XML than a property list would read as an archive in which every key is missing.
    const bool isWhole = m_document.SetDoc(CXMarkup::DecodeText(bytes));
    if (!isWhole || !m_document.GetPosition()) RefuseStream(stream, __LINE__);
}

void CXmlKeyCoder::SetLogWriter(LogWriter writer) {
    logWriter = writer;
}

CXMarkup::Position CXmlKeyCoder::WriteEntry(std::string_view key, std::string_view typeName,
                                            std::string_view text) {
    if (logWriter) Log("WriteKeyEntry (" + Quote("key", key) + "\n" + Quote(typeName, text) + ")\n");
    m_document.AddElement("key", key);
    return m_document.AddElement(typeName, text);
}

void CXmlKeyCoder::WriteLong(std::string_view key, std::int32_t value) {
    WriteEntry(key, "integer", TextFromLong(value));
}

void CXmlKeyCoder::WriteDouble(std::string_view key, double value) {
    WriteEntry(key, "real", TextFromDouble(value));
}

void CXmlKeyCoder::WriteBool(std::string_view key, bool value) {
    m_document.AddElement("key", key);
    m_document.AddElement(NameOfBool(value));
    if (logWriter) Log("WriteKeyEntry (" + Quote("key", key) + "\n</" + NameOfBool(value) + ">)\n");
}

void CXmlKeyCoder::WriteString(std::string_view key, std::string_view value) {
    WriteEntry(key, "string", value);
}

void CXmlKeyCoder::WriteData(std::string_view key, const void* data, std::int32_t byteCount) {
    const std::string_view bytes(static_cast<const char*>(data), data ? std::max(byteCount, 0) : 0);
    WriteEntry(key, "data", bytes.substr(0, bytes.find('\0')));
}

void CXmlKeyCoder::WriteObject(std::string_view key, const CStreamable* record) {
    if (!record) return;
    const PositionKeeper keeper(m_document, WriteEntry(key, "dict", {}));
    record->WriteTagged(*this);
}

template <class Value, class Writer>
void CXmlKeyCoder::WriteArray(std::string_view key, const Value* values, std::int32_t count,
                              Writer writeElement) {
    if (logWriter) Log(std::string("WriteArray (key:").append(key).append(")"));
    m_document.AddElement("key", key);
    const PositionKeeper keeper(m_document, m_document.AddElement("array"));
    std::for_each(values, values + std::max(count, 0), writeElement);
}

void CXmlKeyCoder::WriteLongArray(std::string_view key, const std::int32_t* values, std::int32_t count) {
    WriteArray(key, values, count,
               [this](std::int32_t value) { WriteElement("integer", TextFromLong(value)); });
}

void CXmlKeyCoder::WriteDoubleArray(std::string_view key, const double* values, std::int32_t count) {
    WriteArray(key, values, count, [this](double value) { WriteElement("real", TextFromDouble(value)); });
}

void CXmlKeyCoder::WriteBoolArray(std::string_view key, const bool* values, std::int32_t count) {
    WriteArray(key, values, count, [this](bool value) {
        m_document.AddElement(NameOfBool(value));
        if (logWriter) Log(std::string("WriteArray (</") + NameOfBool(value) + ">)\n");
    });
}

void CXmlKeyCoder::WriteStringArray(std::string_view key, const std::string* values, std::int32_t count) {
    WriteArray(key, values, count, [this](const std::string& value) { WriteElement("string", value); });
}

void CXmlKeyCoder::WriteCStringArray(std::string_view key, const char* const* values, std::int32_t count) {
    WriteArray(key, values, count, [this](const char* value) { WriteElement("string", value ? value : ""); });
}

void CXmlKeyCoder::WriteElement(std::string_view typeName, std::string_view text) {
    m_document.AddElement(typeName, text);
    if (logWriter) Log("WriteArray (" + Quote(typeName, text) + ")\n");
}

void CXmlKeyCoder::WriteObjectArray(std::string_view key, const CStreamable* const* records,
                                    std::int32_t count) {
    WriteArray(key, records, count, [this](const CStreamable* record) {
        if (!record) return;
        const PositionKeeper keeper(m_document, m_document.AddElement("dict"));
        record->WriteTagged(*this);
    });
}

CXMarkup::Position CXmlKeyCoder::FindLogged(std::string_view key, bool deep) {
    if (logWriter) Log(std::string("ReadKeyEntry: Now searching for XML key:").append(key).append("...\n"));
    return deep ? m_document.FindValueDeep(key) : m_document.FindValue(key);
}

bool CXmlKeyCoder::HasKey(std::string_view key) {
    return FindLogged(key) != nullptr;
}

bool CXmlKeyCoder::GetRawValue(std::string_view key, std::string& text) {
    const CXMarkup::Position value = FindLogged(key);
    text = m_document.GetValueText(value);
    return value != nullptr;
}

std::string CXmlKeyCoder::FindString(std::string_view key, bool deep) {
    return std::string(m_document.GetValueText(FindLogged(key, deep)));
}

std::int32_t CXmlKeyCoder::ReadLong(std::string_view key) {
    return LongFromText(m_document.GetValueText(FindLogged(key)));
}

double CXmlKeyCoder::ReadDouble(std::string_view key) {
    return DoubleFromText(m_document.GetValueText(FindLogged(key)));
}

bool CXmlKeyCoder::ReadBool(std::string_view key) {
    return LowerCase(m_document.GetValueText(FindLogged(key))) == "true";
}

std::string CXmlKeyCoder::ReadString(std::string_view key) {
    return FindString(key, false);
}

void CXmlKeyCoder::ReadObject(std::string_view key, CStreamable* record) {
    ReadRecord(FindLogged(key), record);
}

// Anything but a dictionary would read as a record of zeros.
void CXmlKeyCoder::ReadRecord(CXMarkup::Position value, CStreamable* record) {
    if (!record || m_document.GetName(value) != "dict") return;
    const PositionKeeper keeper(m_document, value);
    record->ReadTagged(*this);
}

void CXmlKeyCoder::ReadData(std::string_view key, void* destination, std::int32_t& byteCount) {
    const std::string_view data = m_document.GetValueText(FindLogged(key));
    if (destination && byteCount > 0 && !data.empty()) {
        std::memcpy(destination, data.data(), std::min<std::size_t>(byteCount, data.size()));
    }
    byteCount = static_cast<std::int32_t>(data.size());
}

template <class Value, class Reader>
bool CXmlKeyCoder::ReadArray(std::string_view key, Value* values, std::int32_t& count, Reader readElement) {
    const CXMarkup::Position array = FindLogged(key);
    const std::vector<CXMarkup::Position> elements = m_document.GetElements(array);
    const auto storedCount = static_cast<std::int32_t>(elements.size());
    count = values ? std::clamp(count, 0, storedCount) : storedCount;
    for (std::int32_t i = 0; values && i < count; ++i) {
        readElement(m_document.GetValueText(elements[i]), values[i]);
    }
    return array != nullptr;
}

// An element without a text leaves its value as the caller set it.
bool CXmlKeyCoder::ReadLongArray(std::string_view key, std::int32_t* values, std::int32_t& count) {
    return ReadArray(key, values, count, [](std::string_view text, std::int32_t& value) {
        if (!text.empty()) value = LongFromText(text);
    });
}

bool CXmlKeyCoder::ReadDoubleArray(std::string_view key, double* values, std::int32_t& count) {
    return ReadArray(key, values, count, [](std::string_view text, double& value) {
        if (!text.empty()) value = DoubleFromText(text);
    });
}

bool CXmlKeyCoder::ReadBoolArray(std::string_view key, bool* values, std::int32_t& count) {
    return ReadArray(key, values, count, [](std::string_view text, bool& value) {
        if (!text.empty()) value = text == "true" || LongFromText(text) != 0;
    });
}

bool CXmlKeyCoder::ReadStringArray(std::string_view key, std::string* values, std::int32_t& count) {
    return ReadArray(key, values, count, [](std::string_view text, std::string& value) {
        if (!text.empty()) value = text;
    });
}

void CXmlKeyCoder::ReadObjectArray(std::string_view key, CStreamable* const* records, std::int32_t& count) {
    std::vector<CXMarkup::Position> elements = m_document.GetElements(FindLogged(key));
    std::erase_if(elements, [this](auto element) { return m_document.GetName(element) == "array"; });
    const auto storedCount = static_cast<std::int32_t>(elements.size());
    count = records ? std::clamp(count, 0, storedCount) : storedCount;
    for (std::int32_t i = 0; records && i < count; ++i)
        ReadRecord(elements[i], records[i]);
}

bool CXmlKeyCoder::SaveToStream(CStream& stream, bool withSize) {
    const std::string& text = m_document.GetDoc();
    if (text.empty()) return false;
    const auto length = static_cast<std::int32_t>(text.size());
    if (withSize) stream.WriteInt32(length);
    stream.Write(text.data(), length);
    return true;
}

std::int32_t CXmlKeyCoder::GetStreamSize() {
    return static_cast<std::int32_t>(m_document.GetDoc().size()) + 4;
}

// A key that the current dictionary lacks is looked for in the dictionaries right below it.
std::unique_ptr<CKeyCoder> CXmlKeyCoder::OpenChild(std::string_view key) {
    CXMarkup::Position value = FindLogged(key);
    for (const CXMarkup::Position element : m_document.GetElements(m_document.GetPosition())) {
        if (value) break;
        if (m_document.GetName(element) != "dict") continue;
        const PositionKeeper keeper(m_document, element);
        value = m_document.FindValue(key);
    }
    if (!value) return nullptr;
    return std::unique_ptr<CKeyCoder>(new CXmlKeyCoder(m_document.OpenAt(value)));
}
