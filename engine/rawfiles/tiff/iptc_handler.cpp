#include "engine/rawfiles/tiff/iptc_handler.h"

#include <algorithm>

#include "engine/foundation/stream_direct_memory.h"
#include "engine/foundation/stream_memory.h"
#include "engine/foundation/text_helpers.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

namespace {

constexpr std::uint8_t kMarker = 0x1C;

// Stands in front of texts in UTF-8. Without it other programs take them for texts in their system's code
// page.
constexpr std::uint8_t kEnvelopeRecord = 1;
constexpr std::uint8_t kCharacterSet = 90;
constexpr const char* kUtf8 = "\x1B%G";

bool TellsCharacterSet(const CTagIPTC& tag) {
    return tag.GetRecord() == kEnvelopeRecord && tag.GetDataSet() == kCharacterSet;
}

// True when the texts don't tell it themselves.
bool MustTellUtf8(const std::vector<CTagIPTC>& tags) {
    const auto isAscii = [](const CTagIPTC& tag) { return IsAscii(tag.GetText()); };
    const auto isUtf8 = [](const CTagIPTC& tag) { return IsUtf8(tag.GetText()); };
    return !std::ranges::all_of(tags, isAscii) && std::ranges::all_of(tags, isUtf8) &&
           std::ranges::none_of(tags, TellsCharacterSet);
}

}  // namespace

void CTagIPTC::Write(CStream& stream) const {
    // Other programs take a length with the highest bit for something else.
    const std::string text = CutText(m_sText, INT16_MAX);
    stream.WriteUInt8(kMarker);
    stream.WriteUInt8(m_nRecord);
    stream.WriteUInt8(m_nDataSet);
    stream.WriteUInt16(static_cast<std::uint16_t>(text.size()));
    stream.Write(text.data(), static_cast<std::int32_t>(text.size()));
}

bool CTagIPTC::Read(CStream& stream) {
    try {
        if (stream.ReadUInt8() != kMarker) return false;
        const std::uint8_t record = stream.ReadUInt8();
        const std::uint8_t dataSet = stream.ReadUInt8();
        std::string text(stream.ReadUInt16(), '\0');
        const auto size = static_cast<std::int32_t>(text.size());
        if (stream.Read(text.data(), size) != size) return false;
        *this = CTagIPTC(record, dataSet, std::move(text));
        return true;
    } catch (...) {
        return false;
    }
}

void CIPTCHandler::AddTag(const CTagIPTC& tag) {
    if (tag.GetDataSet() == CTagIPTC::kKeywords) {
        if (std::ranges::find(m_Tags, tag) != m_Tags.end()) return;
    } else {
        RemoveDataSet(tag.GetDataSet());
    }
    m_Tags.push_back(tag);
}

bool CIPTCHandler::RemoveDataSet(std::uint8_t dataSet) {
    const auto found = std::ranges::find(m_Tags, dataSet, &CTagIPTC::GetDataSet);
    if (found == m_Tags.end()) return false;
    m_Tags.erase(found);
    return true;
}

CTagIPTC CIPTCHandler::GetTag(std::uint8_t dataSet, std::int32_t occurrence) const {
    for (const CTagIPTC& tag : m_Tags) {
        if (tag.GetDataSet() == dataSet && occurrence-- == 0) return tag;
    }
    return CTagIPTC(CTagIPTC::kApplicationRecord, dataSet, "");
}

void CIPTCHandler::Read(const CImageFileDirectory& directory) {
    std::uint32_t size = 0;
    CStream* stream = directory.SeekTagData(kTagIPTC, size);
    if (!stream) stream = directory.SeekTagData(kTagIPTCCopy, size);
    if (!stream) return;
    m_Tags.clear();
    std::vector<std::uint8_t> bytes(std::min<std::uint32_t>(size, INT32_MAX));
    stream->Read(bytes.data(), static_cast<std::int32_t>(bytes.size()));
    CStreamDirectMemory data(bytes.data(), static_cast<std::uint32_t>(bytes.size()));
    data.SetBigEndian(directory.IsBigEndian());
    for (CTagIPTC tag; data.Tell() < data.GetSize() && tag.Read(data);) {
        // Write() sees by itself what the texts are.
        if (!TellsCharacterSet(tag) || tag.GetText() != kUtf8) m_Tags.push_back(tag);
    }
}

namespace {

// 32-bit words, the last one filled up with zeros.
bool WriteWords(CImageFileDirectory& directory, std::uint16_t tag, const std::vector<std::uint8_t>& bytes) {
    const auto words = static_cast<std::uint32_t>((bytes.size() + 3) / 4);
    CStream* const stream = directory.AddTagBlock(tag, kTiffLong, words);
    if (!stream) return false;
    stream->Write(bytes.data(), static_cast<std::int32_t>(bytes.size()));
    stream->Write("\0\0", static_cast<std::int32_t>(words * 4 - bytes.size()));
    return true;
}

// A block as an image editor stores it beside its own settings.
bool WriteResourceBlock(CImageFileDirectory& directory, const std::vector<std::uint8_t>& bytes) {
    constexpr std::uint32_t signature = 0x3842494D;  // 8BIM
    constexpr std::uint16_t iptcResource = 1028;
    constexpr std::uint32_t headerBytes = 12;
    const auto size = static_cast<std::uint32_t>(bytes.size() + bytes.size() % 2);
    CStream* const stream = directory.AddTagBlock(kTagPhotoshopResources, kTiffByte, headerBytes + size);
    if (!stream) return false;
    stream->WriteUInt32(signature);
    stream->WriteUInt16(iptcResource);
    stream->WriteUInt16(0);
    stream->WriteUInt32(size);
    stream->Write(bytes.data(), static_cast<std::int32_t>(bytes.size()));
    stream->Write("", static_cast<std::int32_t>(size - bytes.size()));
    return true;
}

}  // namespace

std::int16_t CIPTCHandler::Write(CImageFileDirectory& directory) {
    if (GetTag(CTagIPTC::kRecordVersion).GetText().empty()) {
        AddTag(CTagIPTC(CTagIPTC::kApplicationRecord, CTagIPTC::kRecordVersion, std::string("\0\4", 2)));
    }
    CStreamMemory data;
    data.SetBigEndian(directory.IsBigEndian());
    if (MustTellUtf8(m_Tags)) CTagIPTC(kEnvelopeRecord, kCharacterSet, kUtf8).Write(data);
    for (const CTagIPTC& tag : m_Tags) {
        tag.Write(data);
    }
    const std::vector<std::uint8_t>& bytes = data.GetBytes();
    const bool isWritten = WriteWords(directory, kTagIPTC, bytes) &&
                           WriteWords(directory, kTagIPTCCopy, bytes) && WriteResourceBlock(directory, bytes);
    return isWritten ? 0 : -1;
}
