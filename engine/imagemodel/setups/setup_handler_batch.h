#pragma once

#include "engine/imagemodel/setups/setup_list.h"

// Presets of batch scans. The batch dialog decides what they hold, and owns the handler.
class CSetupHandlerBatch : public CSetupListHandler {
public:
    CSetupHandlerBatch();

    // Gets the archive of a preset, or the contents of a file in an older form; the other one is null.
    using BatchPresetReader = std::function<void(CKeyCoder* archive, CStream* contents)>;
    using BatchPresetWriter = ArchiveWriter;

    // All return false on failure.
    bool LoadPreset(std::int32_t id, const BatchPresetReader& read) const;
    bool AddPreset(const std::string& name, const BatchPresetWriter& write, std::int32_t& id);
    bool ReplacePreset(std::int32_t id, const BatchPresetWriter& write);

    // A list that isn't a preset, for a session that ends without waiting for an answer about it.
    bool StoreUnsaved(const BatchPresetWriter& write) const;
    bool LoadUnsaved(const BatchPresetReader& read) const;
    void ForgetUnsaved() const;

    std::string GetUserFolderName() const override;
    std::optional<SetupFolder> GetFolder(std::int32_t index, const std::string& fileName,
                                         bool create) const override;
    std::optional<SetupFolder> GetUserFolder(const std::string& fileName) const override;

protected:
    bool AcceptFile(CSetupListEntry& entry, CKeyCoder* archive) const override;
    bool IsOwnFile(const CFileSpec& file) const override;

private:
    bool LoadFile(const CFileSpec& file, const BatchPresetReader& read) const;
    CFileSpec GetUnsavedFile() const;
};
