/*
 * Holds the texts of each group and moves them between memory, the catalogue's coder and the
 * translators' export. The directory table fixes which groups exist, and MakeMessageGroups turns
 * each row into an empty group that Read then fills. Texts that come in through Read or SetText
 * are shortened by FitForDisplay. SetText can only replace, so a group must be filled before an
 * import has any effect on it.
 */
#include "engine/foundation/texts/message_group.h"

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/foundation/texts/utf16.h"

namespace {

// The row's place counts, as MakeMessageGroups keeps the order of the table. Both texts are
// literals, so the pointers stay valid for the whole run.
struct MessageGroupDirectoryRow {
    std::int32_t id;
    const char* name;
    const char* constant;
};

// Number, name in the catalogue's file, name of the constant.
constexpr MessageGroupDirectoryRow MessageGroupDirectory[] = {
    {kMessCamera, "Camera", "kMessCamera"},
    {kMessCameraProfiles, "CameraProfiles", "kMessCameraProfiles"},
    {kMessCameraProgress, "CameraProgress", "kMessCameraProgress"},
    {kMessCaptureError, "CaptureError", "kMessCaptureError"},
    {kMessColorDeviceErrors, "ColorDeviceErrors", "kMessColorDeviceErrors"},
    {kMessComfirm, "Confirm", "kMessComfirm"},
    {kMessCorrPartNames, "CorrPartNames", "kMessCorrPartNames"},
    {kMessDefaultSetup, "DefaultSetup", "kMessDefaultSetup"},
    {kMessDevices, "Devices", "kMessDevices"},
    {kMessDeviceStuff, "DeviceStuff", "kMessDeviceStuff"},
    {kMessFrameName, "FrameNames", "kMessFrameName"},
    {kMessFrameStuff, "FrameStuff", "kMessFrameStuff"},
    {kMessImageStatus, "ImageStatus", "kMessImageStatus"},
    {kMessLocations, "Locations", "kMessLocations"},
    {kMessMiscErrors, "MiscErrors", "kMessMiscErrors"},
    {kMessModelSpec, "ModelSpec", "kMessModelSpec"},
    {kMessPrefixes, "Prefixes", "kMessPrefixes"},
    {kMessProcessing, "Processing", "kMessProcessing"},
    {kMessScanner, "Scanner", "kMessScanner"},
    {kMessScannerErrors, "ScannerErrors", "kMessScannerErrors"},
    {kMessScannerProfiles, "ScannerProfiles", "kMessScannerProfiles"},
    {kMessScannerProgress, "ScannerProgress", "kMessScannerProgress"},
    {kMessZ7FirmwareInfo, "Z7FirmwareInfo", "kMessZ7FirmwareInfo"},
    {kMessZ7FirmwareError, "Z7FirmwareError", "kMessZ7FirmwareError"},
    {kMessSenseErrors, "SenseErrors", "kMessSenseErrors"},
};

// Callers give a text 256 characters of room. Not all fonts that show it have an ellipsis.
std::string FitForDisplay(std::string text) {
    // An ellipsis has three bytes in UTF-8, as many as three full stops, so the length stays the
    // same.
    ReplaceEllipsis(text);
    // The limit counts bytes, not characters; the closing zero takes the last of the 256.
    return CutText(text, 255);
}

// Writes the two escapes that the import's parser knows: a quote gets a backslash before it, and a
// carriage return becomes a backslash and the letter r.
std::string Quoted(std::string_view text) {
    std::string quoted = "\"";
    for (const char character : text) {
        if (character == '"' || character == '\r') quoted += '\\';
        quoted += character == '\r' ? 'r' : character;
    }
    return quoted + '"';
}

}  // namespace

const char* GetMessageGroupConstant(std::int32_t groupId) {
    for (const MessageGroupDirectoryRow& row : MessageGroupDirectory) {
        if (row.id == groupId) return row.constant;
    }
    return "";
}

std::vector<CMessageGroup> MakeMessageGroups() {
    std::vector<CMessageGroup> groups;
    for (const MessageGroupDirectoryRow& row : MessageGroupDirectory) {
        groups.emplace_back(row.id, row.name);
    }
    return groups;
}

const std::string& CMessageGroup::GetText(std::int32_t position) const {
    // The result is a reference, so the empty text must outlive the call.
    static const std::string none;
    return position >= 0 && position < GetCount() ? m_texts[static_cast<std::size_t>(position)] : none;
}

void CMessageGroup::SetText(std::int32_t position, std::string text) {
    if (position < 0 || position >= GetCount()) return;
    m_texts[static_cast<std::size_t>(position)] = FitForDisplay(std::move(text));
}

void CMessageGroup::Write(CKeyCoder& coder) const {
    if (!m_texts.empty()) coder.WriteStringArray(m_name, m_texts.data(), GetCount());
}

void CMessageGroup::Read(CKeyCoder& coder) {
    std::int32_t count = 0;
    // The call without a buffer asks for the count alone. If it stays 0, the group loses the texts
    // it had.
    coder.ReadStringArray(m_name, nullptr, count);
    m_texts.assign(static_cast<std::size_t>(count), {});
    if (count > 0) coder.ReadStringArray(m_name, m_texts.data(), count);
    // The second call gets the count too and may change it, so the size follows.
    m_texts.resize(static_cast<std::size_t>(count));
    for (std::string& text : m_texts) {
        text = FitForDisplay(std::move(text));
    }
}

void CMessageGroup::ExportStrings(CStream& stream) const {
    for (std::int32_t position = 0; position < GetCount(); ++position) {
        // Positions count from 0, as ImportString expects them: message number 1 of the group
        // Camera is "Camera#0".
        const std::string key = m_name + '#' + std::to_string(position);
        // A character beyond 16 bits comes as two units, written one after the other. No byte
        // order mark goes before the lines.
        for (const char16_t unit : Utf16FromUtf8(Quoted(key) + " = " + Quoted(GetText(position)) + ";\n")) {
            stream.WriteUInt16(unit);
        }
    }
}
