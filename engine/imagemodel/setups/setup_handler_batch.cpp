/*
 * Keeps batch presets as files in a single user folder, and one unsaved list next to that folder.
 * What a file holds is left to the caller's callbacks: this code finds and opens the file, then
 * hands over an archive or plain contents. LoadPreset and LoadUnsaved meet in LoadFile, while
 * adding and replacing go through the base class. That class works with the folder and the file
 * test supplied here.
 */
#include "engine/imagemodel/setups/setup_handler_batch.h"

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/setups/setup_texts.h"

namespace {

// Four characters packed into one number, the first in the highest byte. 'f' is below 0x80, so the
// shift by 24 stays within a signed int.
constexpr std::uint32_t kBatchFileType = 'f' << 24 | 'B' << 16 | 'a' << 8 | 't';

}  // namespace

CSetupHandlerBatch::CSetupHandlerBatch() : CSetupListHandler(".xml", kBatchFileType) {
    m_showGroupHeaders = false;
}

std::string CSetupHandlerBatch::GetUserFolderName() const {
    return GetSetupText(kTextUserDefined);
}

std::optional<SetupFolder> CSetupHandlerBatch::GetFolder(std::int32_t index, const std::string& fileName,
                                                         bool create) const {
    // Index 0 is the only folder there is.
    if (index != 0) return std::nullopt;
    CFileSpec folder = GetSettingsFolderSpec();
    folder.AppendToName(GetSetupText(kTextBatchPresets));
    folder.AppendToName(GetUserFolderName());
    // Happens on request only, so that merely asking for a path leaves the disk alone.
    if (create) gStreamFactory->CreateFolder(folder);
    return SetupFolder{GetUserFolderName(), 0, MakeFileSpec(folder, fileName)};
}

std::optional<SetupFolder> CSetupHandlerBatch::GetUserFolder(const std::string& fileName) const {
    return GetFolder(0, fileName, false);
}

bool CSetupHandlerBatch::AcceptFile(CSetupListEntry& entry, CKeyCoder*) const {
    // The archive isn't looked at, so a preset with unusable contents is accepted here and fails
    // only in LoadFile.
    return IsOwnFile(entry.file);
}

bool CSetupHandlerBatch::IsOwnFile(const CFileSpec& file) const {
    const std::string extension = GetSetupExtension(file.GetName());
    if (extension.empty()) return HasOwnCodes(file);
    // The name must be longer than its extension, so something has to stand before it.
    return extension == GetOwnExtension() && extension.size() < file.GetName().size();
}

bool CSetupHandlerBatch::LoadPreset(std::int32_t id, const BatchPresetReader& read) const {
    const CSetupListEntry* const entry = FindEntry(id);
    // A heading is an entry of the list too, but not a preset that could be loaded.
    return entry && !entry->isGroupHeader && LoadFile(entry->file, read);
}

// The catch covers the callback as well. A reader reports bad data by throwing, since it returns
// nothing, and whatever it changed before that stays changed.
bool CSetupHandlerBatch::LoadFile(const CFileSpec& file, const BatchPresetReader& read) const try {
    // The extension alone decides the form. An archive that can't be opened fails and is not
    // offered as plain contents.
    if (GetSetupExtension(file.GetName()) == GetOwnExtension()) {
        const std::unique_ptr<CKeyCoder> archive = OpenArchive(file);
        if (!archive) return false;
        read(archive.get(), nullptr);
        return true;
    }
    const std::unique_ptr<CStreamMemory> contents = OpenSetupFile(file);
    if (!contents) return false;
    read(nullptr, contents.get());
    return true;
} catch (const std::exception&) {
    return false;
}

bool CSetupHandlerBatch::AddPreset(const std::string& name, const BatchPresetWriter& write,
                                   std::int32_t& id) {
    // The second argument is the film type, which a batch preset doesn't have.
    return AddFile(name, -1, write, id);
}

bool CSetupHandlerBatch::ReplacePreset(std::int32_t id, const BatchPresetWriter& write) {
    return ReplaceFile(id, write);
}

// --- The list that no preset has ---

// Beside the folder of the presets, which lists all that it holds.
CFileSpec CSetupHandlerBatch::GetUnsavedFile() const {
    CFileSpec folder = GetSettingsFolderSpec();
    folder.AppendToName(GetSetupText(kTextBatchPresets));
    return MakeFileSpec(folder, "Unsaved" + GetOwnExtension());
}

bool CSetupHandlerBatch::StoreUnsaved(const BatchPresetWriter& write) const {
    // GetFolder is called for its create flag: it makes the presets' folder, and the unsaved file
    // goes one level above that. Nothing is written if this fails.
    return GetFolder(0, "", true) && WriteArchive(GetUnsavedFile(), write);
}

bool CSetupHandlerBatch::LoadUnsaved(const BatchPresetReader& read) const {
    // Leaves the file in place, so the same list can be loaded again until ForgetUnsaved removes
    // it.
    return LoadFile(GetUnsavedFile(), read);
}

void CSetupHandlerBatch::ForgetUnsaved() const {
    // The check makes the call harmless when nothing was stored or it has been removed already.
    if (const CFileSpec file = GetUnsavedFile(); gStreamFactory->FileExists(file))
        gStreamFactory->RemoveFile(file);
}
