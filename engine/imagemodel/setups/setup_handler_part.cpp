/*
 * Keeps presets that each hold one group of a correction, in separate lists for scanners and
 * cameras. m_isCameraList selects the table of folders and the path, and must always change
 * together with the list, which is what SwitchList does. A folder's index is its row in the table.
 * Loading goes from the entry to its archive, checks for a key of the wanted group and only then
 * touches the correction.
 */
#include "engine/imagemodel/setups/setup_handler_part.h"

#include <span>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/setups/setup_texts.h"

namespace {

constexpr std::uint32_t kPartFileType = 'f' << 24 | 'S' << 16 | 'e' << 8 | 't';

// One folder of a list. Rows with the same group belong together, such as the shipped and the
// user's folder for negatives. The flag picks the root folder and decides whether the folder may
// be created.
struct FolderRow {
    SetupText displayName;
    std::int32_t group;
    bool belongsToUser;
};

// GetUserFolder addresses the last row by its number, 3, so a row added or moved here must be
// matched there.
constexpr FolderRow kScannerFolders[] = {
    {kTextStandard, 0, false},
    {kTextStandardNegative, 1, false},
    {kTextStandardNegative, 1, true},
    {kTextUserDefined, 2, true},
};
// The user's row is number 1 here, and GetUserFolder relies on that too.
constexpr FolderRow kCameraFolders[] = {
    {kTextStandard, 0, false},
    {kTextUserDefined, 1, true},
};

// A key that every preset of a part holds. Without it a file would read as settings of 0.
constexpr const char* kPartKeys[kGroupCount] = {"Contrast",  "Gradations", "Shadow",          "ColorCorr",
                                                "USMAmount", "DustLevel",  "ColorNoiseRadius"};

}  // namespace

CSetupHandlerPart::CSetupHandlerPart(std::string subfolder)
    : CSetupListHandler(".xml", kPartFileType), m_subfolder(std::move(subfolder)) {}

// The flag serves as index: 0 is the scanner's list, 1 the camera's. The current list is put away
// before the flag changes, then the other one is taken out; it is null if it was never read.
// Switching to the list in use moves it out and back in.
bool CSetupHandlerPart::SwitchList(bool camera) {
    const bool previous = m_isCameraList;
    m_keptLists[previous] = std::move(m_list);
    m_isCameraList = camera;
    m_list = std::move(m_keptLists[camera]);
    return previous;
}

// --- Folders ---

std::string CSetupHandlerPart::GetUserFolderName() const {
    return GetSetupText(kTextUserDefined);
}

std::optional<SetupFolder> CSetupHandlerPart::GetFolder(std::int32_t index, const std::string& fileName,
                                                        bool create) const {
    // The tables have different lengths and so different types; the explicit spans give both
    // branches a common one.
    const std::span<const FolderRow> rows = m_isCameraList ? std::span<const FolderRow>(kCameraFolders)
                                                           : std::span<const FolderRow>(kScannerFolders);
    if (index < 0 || index >= std::ssize(rows)) return std::nullopt;
    const FolderRow& row = rows[index];

    // Shipped setups lie below the application's folder, the user's own below the settings folder.
    // The levels after that are the same for both.
    CFileSpec folder = row.belongsToUser ? GetSettingsFolderSpec() : GetApplicationFolderSpec();
    folder.AppendToName(GetSetupText(kTextSettings));
    folder.AppendToName(GetSetupText(m_isCameraList ? kTextCamera : kTextScanner));
    folder.AppendToName(GetSetupText(row.displayName));
    folder.AppendToName(m_subfolder);
    // For a shipped folder the request to create is ignored, and the path is returned all the
    // same.
    if (create && row.belongsToUser) gStreamFactory->CreateFolder(folder);
    return SetupFolder{GetSetupText(row.displayName), row.group, MakeFileSpec(folder, fileName)};
}

std::optional<SetupFolder> CSetupHandlerPart::GetUserFolder(const std::string& fileName) const {
    // These are the rows named kTextUserDefined in the two tables.
    return GetFolder(m_isCameraList ? 1 : 3, fileName, false);
}

// --- Files ---

bool CSetupHandlerPart::AcceptFile(CSetupListEntry& entry, CKeyCoder*) const {
    return IsOwnFile(entry.file);
}

bool CSetupHandlerPart::IsOwnFile(const CFileSpec& file) const {
    return file.GetName().size() > GetOwnExtension().size() && file.GetName().ends_with(GetOwnExtension());
}

bool CSetupHandlerPart::LoadPart(std::int32_t id, CorrectionGroup part, CImageCorrection& correction) {
    const CSetupListEntry* const entry = FindEntry(id);
    // The range of the part is checked before it is used as an index into kPartKeys.
    if (!entry || entry->isGroupHeader || part < 0 || part >= kGroupCount) return false;
    const std::unique_ptr<CKeyCoder> archive = OpenArchive(entry->file);
    // A preset of another part lacks this key and is refused while the correction is still
    // unchanged: a file of gradations, say, when the part that needs "Contrast" is wanted.
    if (!archive || !archive->HasKey(kPartKeys[part])) return false;
    correction.ReadTaggedGroup(part, *archive);
    return true;
}

bool CSetupHandlerPart::AddPart(const std::string& name, CorrectionGroup part,
                                const CImageCorrection& correction, std::int32_t& id) {
    // Holds references to the arguments, so it must not be kept beyond this call.
    const auto write = [&](CKeyCoder& archive) { correction.WriteTaggedGroup(part, archive); };
    return AddFile(name, correction.GetFilmType(), write, id);
}

bool CSetupHandlerPart::ReplacePart(std::int32_t id, CorrectionGroup part,
                                    const CImageCorrection& correction) {
    // Writes only the group of this part, which is what LoadPart looks for when it reads the file
    // again.
    return ReplaceFile(id, [&](CKeyCoder& archive) { correction.WriteTaggedGroup(part, archive); });
}
