// The settings that the setup sheet works on, apart from the image's own, and the stored setup that they came
// from. The sheet owns it. Saving, renaming and deleting change the setups' files at once.
#pragma once

#include <memory>
#include <string>

#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"

class CImageSetting;
class CPreferences;
class CSetupHandler;

class CSetupDraft {
public:
    CSetupDraft(CSetupHandler& setups, CPreferences& preferences, const CImageCorrection& correction,
                const CImageDescription& description, std::int32_t setupId);

    CSetupHandler& GetSetups() const { return m_setups; }
    CImageCorrection& GetCorrection() { return m_correction; }
    CImageDescription& GetDescription() { return m_description; }
    std::int32_t GetSetupId() const { return m_setupId; }
    std::string GetName() const;
    bool IsUserSetup() const;
    // The setup has changed since the sheet was opened.
    bool IsSaved() const { return m_savedSetupId == m_setupId; }

    // The picture's own, which no setup gets. One that was read from a setup or chosen by the user is stored.
    void SetProfileOfShownPicture(const CFileSpec& profile, bool isOpenedFile) {
        m_profileOfShownPicture = m_opened.profileOfShownPicture = profile;
        m_isOpenedFileShown = isOpenedFile;
    }

    // All return false on failure, which changes nothing.
    bool Load(std::int32_t setupId);
    bool Save();
    // Replaces the user's setup of that name, if there is one.
    bool SaveAs(const std::string& name);
    // A name that is taken gets a number.
    bool Rename(const std::string& name);
    // Brings back what the sheet was opened with. Settings whose own setup is deleted stay, as a changed
    // default setup.
    bool Delete();

    void CopyTo(CImageCorrection& correction, CImageDescription& description) const;

private:
    std::unique_ptr<CImageSetting> MakeSetup(std::int32_t replacedId) const;

    CSetupHandler& m_setups;
    CPreferences& m_preferences;
    CImageCorrection m_correction;
    CImageDescription m_description;
    std::int32_t m_setupId;
    std::int32_t m_savedSetupId = -1;
    bool m_isLoaded = false;
    CFileSpec m_profileOfShownPicture;
    bool m_isOpenedFileShown = false;
    struct {
        CImageCorrection correction;
        CImageDescription description;
        std::int32_t setupId;
        CFileSpec profileOfShownPicture;
    } m_opened;
};
