// Setups and the settings of the image: loading, copying and comparing them.

#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/image/image_data.h"

namespace {

// Copies by writing the settings to memory and reading them back, the same form in which
// WriteSnapshot compares them. What that form does not carry does not reach the copy.
void CopySettings(const CImageCorrection& correction, const CImageDescription& description,
                  CImageCorrection& correctionCopy, CImageDescription& descriptionCopy) {
    CStreamMemory stream;
    WriteSettingsToKeyCoder(&correction, &stream, &description);
    ReadSettingsFromKeyCoder(&stream, &correctionCopy, &descriptionCopy);
}

// An unknown frame counts as invalid, just like one that does not fit the holder.
bool IsFrameValid(FrameId id) {
    const CFrameManager& frames = GetFrameManager();
    const FrameFormat* const frame = frames.FindFrame(frames.ResolveFrameId(id, 1));
    return frame && frames.IsFrameValidForHolder(*frame);
}

// Placeholders of default profiles mean something else on another day.
void ResolveProfiles(CColorServices* colorManager, CImageCorrection& correction) {
    // Without a manager the placeholders stay as they are, which LoadSetup relies on for its
    // snapshot.
    if (!colorManager) return;
    const auto resolve = [colorManager](const CFileSpec& profile, ProfileKind kind) {
        const CFileSpec resolved = colorManager->ResolveProfileKey(profile, kind);
        // None at all would be the user's choice. A default one whose file is missing is still asked for.
        return kind != kProfileInput && resolved.GetName().empty() ? profile : resolved;
    };
    correction.SetInputProfile(resolve(correction.GetInputProfile(), kProfileInput));
    correction.SetRGBProfile(resolve(correction.GetRGBProfile(), kProfileRGB));
    correction.SetCMYKProfile(resolve(correction.GetCMYKProfile(), kProfileCMYK));
    correction.SetGrayProfile(resolve(correction.GetGrayProfile(), kProfileGray));
}

// The result owns a new correction and description, so later changes of the image do not reach it.
std::unique_ptr<CImageSetting> CopyWithProfiles(const std::string& name, const CImageCorrection& correction,
                                                const CImageDescription& description,
                                                CColorServices* colorManager) {
    auto copy = std::make_unique<CImageSetting>(std::make_unique<CImageCorrection>(),
                                                std::make_unique<CImageDescription>());
    copy->SetName(name);
    CopySettings(correction, description, *copy->GetCorrection(), *copy->GetDescription());
    ResolveProfiles(colorManager, *copy->GetCorrection());
    return copy;
}

}  // namespace

std::unique_ptr<CImageSetting> CImageData::MakeImageSetting() const {
    return CopyWithProfiles(m_name, *m_correction, *m_description, m_colorManager);
}

std::unique_ptr<CImageSetting> CImageData::MakeImageSetting(const CImageSetting& source) const {
    return CopyWithProfiles(source.GetName(), *source.GetCorrection(), *source.GetDescription(),
                            m_colorManager);
}

// --- Setups ---

bool CImageData::LoadSetup(std::int32_t id, CImageCorrection* correction, CImageDescription* description) {
    CImageCorrection storedCorrection;
    CImageDescription storedDescription;
    // Both must be given to be used. If either is null, the stored setup supplies the two of them,
    // so that they cannot come from different settings.
    if (!correction || !description) {
        // A failure returns before the name and the snapshot are touched, so the earlier setup
        // remains the one compared with.
        if (!m_setups || !m_setups->LoadSettingById(id, storedCorrection, storedDescription)) return false;
        correction = &storedCorrection;
        description = &storedDescription;
    }
    m_name = m_setups ? m_setups->GetSetupName(id) : "";
    // Null for the manager keeps the placeholders in the snapshot. WriteSnapshot resolves them at
    // the time of each comparison, on both sides alike.
    m_snapshot = CopyWithProfiles(m_name, *correction, *description, nullptr);
    return true;
}

// Loads a setup into the image itself and then makes it the snapshot that later changes are
// measured against.
bool CImageData::ApplySetupById(std::int32_t id, bool isForPicture) {
    // Kept before loading, because the setup overwrites the description and its frame may turn out
    // to be unusable here.
    const FrameId frame = m_description->GetFrame();
    if (!m_setups || !m_setups->LoadSettingById(id, *m_correction, *m_description)) return false;
    if (isForPicture) m_description->DropZoomOfScan();
    const bool cameWithImage = id > CSetupHandler::kFirstCaptureId;
    if (cameWithImage && !IsFrameValid(m_description->GetFrame())) m_description->SetFrame(frame, -1);
    // The image's own settings are passed, not the stored ones. The snapshot thus includes the
    // dropped zoom and the restored frame, and these do not count as changes by the user.
    return LoadSetup(id, m_correction, m_description);
}

// Takes over the settings of another image. A setting that lacks a part changes nothing and does
// not leave the picture either. The snapshot stays, so comparisons still refer to the setup loaded
// before.
void CImageData::CopySettingsFrom(const CImageSetting& setting) {
    if (!setting.GetCorrection() || !setting.GetDescription()) return;
    if (m_leavePicture) m_leavePicture();
    const FrameId frame = m_description->GetFrame();
    // The settings are read into a copy of the current description, and TakeOver then picks from
    // it what the image is to receive. Reading straight into m_description would bypass that
    // choice.
    CImageDescription description = *m_description;
    CopySettings(*setting.GetCorrection(), *setting.GetDescription(), *m_correction, description);
    m_description->TakeOver(description);
    m_name = setting.GetName();
    // A background job's image has no film scanner, and its thread may not look at the frames.
    if (m_sources.GetScanner(kSourceScanner) && !IsFrameValid(m_description->GetFrame()))
        m_description->SetFrame(frame, -1);
    // Last, because the copied correction can name other profiles than those the colour manager is
    // using.
    UpdateColorWorld();
}

// --- Snapshots ---

// What a setup does not carry is written alike for all, so that a change of it is no change of the setup.
void CImageData::WriteSnapshot(CStream& stream, const CImageCorrection& correction,
                               const CImageDescription& description) {
    // Works on copies, so neither the image nor the setup is changed by being compared.
    CImageCorrection correctionCopy;
    CImageDescription neutral;
    CopySettings(correction, CImageDescription(), correctionCopy, neutral);
    neutral.TakeOver(description);
    neutral.RemoveCrop();
    neutral.SetFrame(kFrame24x36, -1);
    neutral.SetRotation(0);
    neutral.SetMirror(false);
    neutral.ForgetOriginOfZoom();
    // Shadows and highlights do not count as a change of the setup. A caller to whom they matter
    // must compare them itself, as IsUnchangedSetup does.
    for (std::int32_t channel = 0; channel < 4; ++channel) {
        correctionCopy.SetShadow(channel, 0);
        correctionCopy.SetHighlight(channel, 0);
    }
    ResolveProfiles(m_colorManager, correctionCopy);
    WriteSettingsToKeyCoder(&correctionCopy, &stream, &neutral);
}

// True means changed, and an image without a snapshot counts as changed. Both sides go through the
// same writer, so comparing the bytes is enough.
bool CImageData::CompareWithSnapshot() {
    if (!m_snapshot) return true;
    // Both now: another default profile is a change of neither.
    CStreamMemory current;
    CStreamMemory loaded;
    WriteSnapshot(current, *m_correction, *m_description);
    WriteSnapshot(loaded, *m_snapshot->GetCorrection(), *m_snapshot->GetDescription());
    return current.GetBytes() != loaded.GetBytes();
}

bool CImageData::HasZoomOfSetup() const {
    return m_snapshot && m_snapshot->GetDescription()->GetZoom() == m_description->GetZoom();
}

// Puts back the setup's levels in all four channels and leaves the rest of the correction alone.
// The answer of CompareWithSnapshot stays the same, as levels are written there as zero.
void CImageData::TakeLevelsOfSetup() {
    if (!m_snapshot) return;
    const CImageCorrection& setup = *m_snapshot->GetCorrection();
    for (std::int32_t channel = 0; channel < 4; ++channel) {
        m_correction->SetShadow(channel, setup.GetShadow(channel));
        m_correction->SetHighlight(channel, setup.GetHighlight(channel));
    }
}

// The setting of one capture is the setup of the next, whose name must not grow with every change.
std::string CImageData::GetNameOfCopy() {
    // A changed "Slide" becomes "Slide+", and a changed "Slide+" stays "Slide+". An unchanged
    // image keeps its name, with or without the sign.
    return CompareWithSnapshot() && !m_name.ends_with('+') ? m_name + '+' : m_name;
}

// Returns up to two setups, because one of the user's may have the same name as one that is not.
// The list is empty when there are no setups or none has the name.
std::vector<std::unique_ptr<CImageSetting>> CImageData::LoadSetups(const std::string& name) {
    std::vector<std::unique_ptr<CImageSetting>> setups;
    for (const bool isUserSetup : {false, true}) {
        const std::int32_t id = m_setups ? m_setups->FindSetupByName(name, isUserSetup) : -1;
        // Starts from the image's settings, so that whatever a stored setup does not set equals
        // the image and makes no difference later.
        std::unique_ptr<CImageSetting> setup = MakeImageSetting();
        // Without m_setups the id is -1, so this test also guards the pointer.
        if (id != -1 && m_setups->LoadSettingById(id, *setup->GetCorrection(), *setup->GetDescription()))
            setups.push_back(std::move(setup));
    }
    return setups;
}

// Changes the setup it is given: it first takes the zoom of the description, so that another zoom
// does not make it another setup. Levels are not compared either.
bool CImageData::IsSetup(CImageSetting& setup, const CImageCorrection& correction,
                         const CImageDescription& description) {
    setup.GetDescription()->TakeZoomOf(description);
    CStreamMemory chosen;
    CStreamMemory current;
    WriteSnapshot(chosen, *setup.GetCorrection(), *setup.GetDescription());
    WriteSnapshot(current, correction, description);
    return chosen.GetBytes() == current.GetBytes();
}

// Being equal to the snapshot is not enough, since the setup stored under the name may have been
// changed after it was loaded. If none of that name matches, "Slide" becomes "Slide+"; if none
// exists, the name stays.
std::string CImageData::GetNameForNewPicture() {
    const std::string name = GetNameOfCopy();
    if (name.ends_with('+')) return name;
    const std::vector<std::unique_ptr<CImageSetting>> setups = LoadSetups(name);
    const bool isSetup = std::ranges::any_of(
        setups, [this](const auto& setup) { return IsSetup(*setup, *m_correction, *m_description); });
    return isSetup || setups.empty() ? name : name + '+';
}

// Stricter than the test for a new picture, because the levels must match too. The setting must
// have both its parts. Without a stored setup of its name the answer is false.
bool CImageData::IsUnchangedSetup(const CImageSetting& setting) {
    const CImageCorrection& correction = *setting.GetCorrection();
    return std::ranges::any_of(LoadSetups(setting.GetName()), [&](const auto& setup) {
        // A differing level rejects this setup alone; any_of goes on to the next one.
        for (std::int32_t channel = 0; channel < 4; ++channel) {
            if (setup->GetCorrection()->GetShadow(channel) != correction.GetShadow(channel) ||
                setup->GetCorrection()->GetHighlight(channel) != correction.GetHighlight(channel))
                return false;
        }
        return IsSetup(*setup, correction, *setting.GetDescription());
    });
}

// Null stands for the image's own correction. Without a colour manager there is nothing to update.
void CImageData::UpdateColorWorld(const CImageCorrection* correction) {
    if (!correction) correction = m_correction;
    if (!correction || !m_colorManager) return;
    CColorServices& colors = *m_colorManager;
    colors.SetConvert(correction->GetConvert());
    colors.SetProfileByName(kProfileInput, correction->GetInputProfile().GetName());
    // The profile is taken by value, so validation works on a copy and the correction keeps the
    // profile the user chose.
    const auto validate = [&colors](CFileSpec profile, ProfileKind kind) {
        colors.ValidateProfile(kind, profile);
        return profile;
    };
    colors.SetRGBProfile(validate(correction->GetRGBProfile(), kProfileRGB));
    colors.SetCMYKProfile(validate(correction->GetCMYKProfile(), kProfileCMYK));
    colors.SetGrayProfile(validate(correction->GetGrayProfile(), kProfileGray));
}
