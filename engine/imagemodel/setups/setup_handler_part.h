#pragma once

#include <array>

#include "engine/imagemodel/image_kinds.h"
#include "engine/imagemodel/setups/setup_list.h"

class CImageCorrection;

// Presets of one part of the correction, which is a CorrectionGroup: the tone sliders, the gradations, the
// levels and so on. A file holds the settings of its part only.
//
// There are two lists, one for scanners and one for camera backs; each is read when it is first wanted.
class CSetupHandlerPart : public CSetupListHandler {
public:
    // Each part has a folder of its own below every folder of setups.
    explicit CSetupHandlerPart(std::string subfolder);

    // Returns whether the camera's list was in use before.
    bool SwitchList(bool camera);
    bool IsCameraList() const { return m_isCameraList; }

    // All return false on failure, which changes nothing.
    virtual bool LoadPart(std::int32_t id, CorrectionGroup part, CImageCorrection& correction);
    bool AddPart(const std::string& name, CorrectionGroup part, const CImageCorrection& correction,
                 std::int32_t& id);
    bool ReplacePart(std::int32_t id, CorrectionGroup part, const CImageCorrection& correction);

    std::string GetUserFolderName() const override;
    std::optional<SetupFolder> GetFolder(std::int32_t index, const std::string& fileName,
                                         bool create) const override;
    std::optional<SetupFolder> GetUserFolder(const std::string& fileName) const override;

protected:
    bool AcceptFile(CSetupListEntry& entry, CKeyCoder* archive) const override;
    bool IsOwnFile(const CFileSpec& file) const override;

private:
    // Of the list that is not in use.
    std::array<std::unique_ptr<SetupList>, 2> m_keptLists;
    bool m_isCameraList = false;
    std::string m_subfolder;
};
