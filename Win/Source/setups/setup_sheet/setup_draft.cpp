/*
 * Carries settings from the image into a private copy, between that copy and the stored setups,
 * and back to an image in CopyTo. The constructor fills two sets, one to work on and one that
 * stays as it was opened, from which Delete restores. Save and SaveAs both store what MakeSetup
 * builds, not the draft itself. Rename and Delete also pass the change on to the preferences and
 * the open form, which know setups by name.
 */
#include "Win/Source/setups/setup_sheet/setup_draft.h"

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/base/file_system.h"

CSetupDraft::CSetupDraft(CSetupHandler& setups, CPreferences& preferences, const CImageCorrection& correction,
                         const CImageDescription& description, std::int32_t setupId)
    : m_setups(setups), m_preferences(preferences), m_setupId(setupId) {
    m_correction.SetSourceKind(correction.GetSourceKind());
    m_opened.correction.SetSourceKind(correction.GetSourceKind());
    m_opened.setupId = setupId;
    CopyImageSetting(&correction, &description, &m_description, &m_correction);
    CopyImageSetting(&correction, &description, &m_opened.description, &m_opened.correction);
}

std::string CSetupDraft::GetName() const {
    return m_setups.GetSetupName(m_setupId);
}

bool CSetupDraft::IsUserSetup() const {
    return m_setups.IsUserSetup(m_setupId);
}

// As in the form's list of setups, the film stays where it is, and turned as it is.
bool CSetupDraft::Load(std::int32_t setupId) {
    // Kept aside because the load overwrites m_description, rotation and mirror included.
    const CImageDescription before = m_description;
    if (!m_setups.LoadSettingById(setupId, m_correction, m_description)) return false;
    m_description.SetRotation(before.GetRotation());
    m_description.SetMirror(before.GetMirror());
    m_setupId = setupId;
    // From here on MakeSetup takes the settings as a setup's own and no longer fits them to the
    // form.
    m_isLoaded = true;
    // The profiles now come from the setup, so MakeSetup must not take one of them for the
    // picture's.
    m_profileOfShownPicture.Clear();
    return true;
}

// Works on a copy, so the draft stays as the pages show it. replacedId is the setup about to be
// overwritten, or -1 when SaveAs finds none of that name; it serves only to get the stored size
// back.
std::unique_ptr<CImageSetting> CSetupDraft::MakeSetup(std::int32_t replacedId) const {
    std::unique_ptr<CImageSetting> setup = CSetupHandler::MakeImageSetting(&m_correction, &m_description);
    CImageCorrection& correction = *setup->GetCorrection();
    CCaptureFlow::ReplaceProfileOfFile(correction, m_profileOfShownPicture, nullptr);
    if (const CPreviewWindow* form = GetMainPreviewWindow(); form && !m_isLoaded) {
        const CModeSettings& inUse = form->GetControls().modeSettings;
        inUse.FitOutputProfilesOfSetup(m_setups.IsCameraList(), correction);
        // The picture's own size is no change of the setup's.
        CImageCorrection unused;
        CImageDescription replaced;
        // If all three hold, the replaced setup keeps its own resolution and zoom: one stored with
        // 300 stays at 300 though the draft has 240. Otherwise the draft's size is stored.
        if (inUse.HasSizeOfStored(m_description) && m_setups.IsUserSetup(replacedId) &&
            m_setups.LoadSettingById(replacedId, unused, replaced)) {
            setup->GetDescription()->SetResolution(replaced.GetResolution());
            setup->GetDescription()->TakeZoomOf(replaced);
        }
    }
    // Such a file stays in its own colours, but a device's would be wrong in every other program.
    const bool isOfOpenedFile = m_isOpenedFileShown && !m_profileOfShownPicture.GetName().empty();
    // A setup that converts already keeps its own choice about embedding; only one without
    // conversion gets both switched on.
    if (isOfOpenedFile && !correction.GetConvert()) {
        correction.SetConvert(true);
        correction.SetEmbedProfile(true);
    }
    return setup;
}

bool CSetupDraft::Save() {
    // Has to come before MakeSetup, which copies m_description.
    m_description.KeepPulledZoom();
    const std::unique_ptr<CImageSetting> setup = MakeSetup(m_setupId);
    if (!m_setups.ReplaceSetup(m_setupId, *setup->GetCorrection(), *setup->GetDescription())) return false;
    m_savedSetupId = m_setupId;
    return true;
}

bool CSetupDraft::SaveAs(const std::string& name) {
    m_description.KeepPulledZoom();
    const std::string storedName = CSetupHandler::MakeStorableName(name);
    // Looked up in the form in which it would be stored, or an existing setup could be missed.
    std::int32_t id = m_setups.FindSetupByName(storedName, true);
    const std::unique_ptr<CImageSetting> setup = MakeSetup(id);
    const CImageCorrection& correction = *setup->GetCorrection();
    const CImageDescription& description = *setup->GetDescription();
    // For a name that is not in the list id is -1, and AddSetup gets it to fill in the new setup's
    // id.
    const bool isSaved = id != -1 ? m_setups.ReplaceSetup(id, correction, description)
                                  : m_setups.AddSetup(storedName, correction, description, id);
    // After a failure the draft still belongs to its former setup.
    if (isSaved) m_setupId = m_savedSetupId = id;
    return isSaved;
}

bool CSetupDraft::Rename(const std::string& name) {
    const std::string former = GetName();
    // Must come before MakeUniqueName, which would find the name taken by this very setup and
    // number it.
    if (name == former) return true;
    const std::string freeName = m_setups.MakeUniqueName(name);
    if (freeName.empty() || !IsUserSetup()) return false;

    const CString path = m_setups.GetFileSpec(m_setupId).GetFullPath();
    const std::string fileName = freeName + m_setups.GetExtension(m_setupId);
    // The file is moved first because this step can fail. The list, the preferences and the form
    // follow only when it has succeeded, so that they never name a file that is not there.
    if (!MoveFile(path, GetPathFolder(path) + fileName.c_str())) return false;
    m_setups.RenameEntry(m_setupId, fileName, freeName);
    m_preferences.FollowRenamedSetup(m_setups.IsCameraList(), former, freeName);
    if (CPreviewWindow* form = GetMainPreviewWindow())
        form->GetControls().modeSettings.ReplaceUserSetup(former, freeName, true);
    return true;
}

bool CSetupDraft::Delete() {
    const std::int32_t deleted = m_setupId;
    // Read before the deletion, after which the id no longer leads to the name.
    const std::string former = GetName();
    if (!m_setups.DeleteSetup(deleted)) return false;
    const std::string byDefault = m_setups.GetSetupName(m_setups.GetDefaultSetupId());
    m_preferences.FollowDeletedSetup(m_setups.IsCameraList(), former, byDefault);
    if (CPreviewWindow* form = GetMainPreviewWindow())
        form->GetControls().modeSettings.ReplaceUserSetup(former, byDefault, false);
    if (deleted == m_opened.setupId) {
        m_setupId = m_opened.setupId = m_setups.GetDefaultSetupId();
        return true;
    }
    // Another setup than the opened one was deleted, so the draft returns to the opened settings.
    // They are the image's again, hence m_isLoaded is false.
    m_setupId = m_opened.setupId;
    m_isLoaded = false;
    m_profileOfShownPicture = m_opened.profileOfShownPicture;
    CopyImageSetting(&m_opened.correction, &m_opened.description, &m_description, &m_correction);
    return true;
}

// Starts from the target's own description, so what CopyImageSetting leaves alone keeps the
// target's value. TakeOver then decides what reaches the target, and the exposure goes along only
// for the camera's list.
void CSetupDraft::CopyTo(CImageCorrection& correction, CImageDescription& description) const {
    CImageDescription copy = description;
    CopyImageSetting(&m_correction, &m_description, &copy, &correction);
    description.TakeOver(copy);
    if (m_setups.IsCameraList()) description.TakeOverExposure(copy);
}
