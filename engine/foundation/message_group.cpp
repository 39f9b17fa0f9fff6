/*
 * Keeps the texts of one message group and the table that ties each group's number to its key in
 * the catalogue and to the name of its constant. MakeMessageGroups turns the table into groups
 * without texts; Read then fills each from a coder, and GetText serves them by position.
 */
#include "engine/foundation/message_group.h"

#include "engine/foundation/key_coder.h"
#include "engine/foundation/text_helpers.h"

namespace {

// The number is what lookups compare. The name is the key under which the texts are stored, so
// changing it cuts a group off from existing catalogues. It need not resemble the constant:
// kMessComfirm is stored as "Confirm".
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

}  // namespace

// An unknown number gives an empty text, not null.
const char* GetMessageGroupConstant(std::int32_t groupId) {
    for (const MessageGroupDirectoryRow& row : MessageGroupDirectory) {
        if (row.id == groupId) return row.constant;
    }
    return "";
}

// The groups come in the order of the table, which is also the order in which a loop over them
// reads and writes.
std::vector<CMessageGroup> MakeMessageGroups() {
    std::vector<CMessageGroup> groups;
    for (const MessageGroupDirectoryRow& row : MessageGroupDirectory) {
        groups.emplace_back(row.id, row.name);
    }
    return groups;
}

const std::string& CMessageGroup::GetText(std::int32_t position) const {
    // The result is a reference, so the empty text must outlive the call; a local or temporary
    // string would leave it dangling.
    static const std::string none;
    return position >= 0 && position < GetCount() ? m_texts[static_cast<std::size_t>(position)] : none;
}

void CMessageGroup::Write(CKeyCoder& coder) const {
    // A group without texts writes no key at all.
    if (!m_texts.empty()) coder.WriteStringArray(m_name, m_texts.data(), GetCount());
}

void CMessageGroup::Read(CKeyCoder& coder) {
    std::int32_t count = 0;
    // The first call has no destination and serves to learn the count, so that the strings exist
    // before the second call fills them.
    coder.ReadStringArray(m_name, nullptr, count);
    m_texts.assign(static_cast<std::size_t>(count), {});
    if (count > 0) coder.ReadStringArray(m_name, m_texts.data(), count);
    // The second call can change the count too; the vector follows it, so GetCount agrees with
    // what was read.
    m_texts.resize(static_cast<std::size_t>(count));
    // Callers give a text 256 characters of room. Not all fonts that show it have an ellipsis.
    for (std::string& text : m_texts) {
        ReplaceEllipsis(text);
        // Cutting comes after the replacement, which can change the length. The limit of 255
        // leaves one of the 256 characters for the terminating zero.
        text = CutText(text, 255);
    }
}
