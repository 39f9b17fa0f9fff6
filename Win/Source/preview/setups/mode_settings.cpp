/*
 * Swaps the settings in use between the scanner, the camera and a stored image, so that a device
 * finds its own again later. The owner in the preferences tells whose settings the image data
 * holds; a device's others wait there, put in with SetAside and fetched with TakeBack. Enter
 * changes to a device, UseStored brings in an image's settings, and AdoptStored turns those into
 * the camera's. Setups chosen meanwhile alter what was set aside, and the replaced settings are
 * kept by setup id. SetAsideOwn has to run before the settings or the owner change, because it
 * reads both.
 */
#include "Win/Source/preview/setups/mode_settings.h"

#include <algorithm>

#include "Win/Cross/Source/colour/device_color_profiles.h"
#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/setup_list.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/preferences/preference_values.h"
#include "engine/imagemodel/setups/setup_handler.h"

namespace {

// Pointers to members let AdoptProfile and UseStored treat the four kinds of profile with the same
// code.
struct ProfileAccess {
    CFileSpec (CImageCorrection::*get)() const;
    void (CImageCorrection::*set)(const CFileSpec&);
};
// Indexed by ProfileKind, so the order must be that of the enum, and m_storedProfiles may not have
// more entries than this table.
constexpr ProfileAccess kProfiles[] = {
    {&CImageCorrection::GetInputProfile, &CImageCorrection::SetInputProfile},
    {&CImageCorrection::GetRGBProfile, &CImageCorrection::SetRGBProfile},
    {&CImageCorrection::GetCMYKProfile, &CImageCorrection::SetCMYKProfile},
    {&CImageCorrection::GetGrayProfile, &CImageCorrection::SetGrayProfile},
};

CPreferences& Preferences() {
    return *GetApp()->GetPreferences();
}

SettingsOwner GetOwner(bool camera) {
    return camera ? SettingsOwner::kCamera : SettingsOwner::kScanner;
}

// With their setup.
std::unique_ptr<CImageSetting> CopyInUse() {
    std::unique_ptr<CImageSetting> own =
        CSetupHandler::MakeImageSetting(GetImageCorrection(), GetImageDescription());
    // Name and flag travel with the copy, because Enter and GiveBack read the current setup back
    // from them.
    own->SetName(Preferences().GetCurrentSetup());
    own->SetFlags(Preferences().IsCurrentSetupUserDefined() ? CPreferences::kIsUserSetup : 0);
    return own;
}

// Rotation and mirroring.
std::pair<int, bool> GetOrientation(const CImageDescription& description) {
    return {description.GetRotation(), description.GetMirror()};
}

// As if it had been chosen for the device.
std::unique_ptr<CImageSetting> MakeOwnWithSetup(std::int32_t id, const CImageSetting& own) {
    auto setting = std::make_unique<CImageSetting>(own);
    CSetupHandler& setups = *GetApp()->GetSetups();
    CImageDescription& description = *setting->GetDescription();
    // When the setup can't be loaded, the result is a copy of the device's settings as they were.
    if (!setups.LoadSettingById(id, *setting->GetCorrection(), description)) return setting;
    // Loading has written over the description. How the picture lies and which frame it is in
    // belong to the device's work, not to the setup, so they come from `own` again.
    description.SetRotation(own.GetDescription()->GetRotation());
    description.SetMirror(own.GetDescription()->GetMirror());
    description.SetFrame(own.GetDescription()->GetFrame(), own.GetDescription()->GetFrameVariant());
    description.RemoveCrop();
    setting->SetName(setups.GetSetupName(id));
    setting->SetFlags(setups.IsUserSetup(id) ? CPreferences::kIsUserSetup : 0);
    return setting;
}

}  // namespace

void CModeSettings::Enter(CPreviewWindow& form, bool camera) {
    CPreferences& preferences = Preferences();
    // Asked anew at each use, since the current setup may change in between.
    const auto hasSetup = [&] {
        return GetApp()->GetSetups()->FindSetupByName(preferences.GetCurrentSetup(),
                                                      preferences.IsCurrentSetupUserDefined()) != -1;
    };
    // Settings of an older version are of the kind that has their setup.
    if (preferences.GetSettingsOwner() == SettingsOwner::kUnknown)
        preferences.SetSettingsOwner(GetOwner(hasSetup() == camera));
    // With an owner that was unknown, this is true just when the setup was found. Entering the
    // scanner's mode with it, true == false gives the scanner, a match; without it, false == false
    // gives the camera, no match.
    bool isOwn = preferences.GetSettingsOwner() == GetOwner(camera);
    if (!isOwn || !hasSetup()) form.GetCaptureFlow()->LeaveCurrentImage();
    if (!isOwn) {
        // Has to come while the stored image still counts as the owner, as the scanner's settings
        // are given back only then. TakeBack below can then fetch them.
        BeginNextFilm(form, false);
        SetAsideOwn();
        form.GetPreview()->ClearHistory();
        // With nothing set aside isOwn stays false, and the setup selected below gets its crop and
        // orientation cleared.
        if (const std::unique_ptr<CImageSetting> own = preferences.TakeBack(camera)) {
            GetImageData()->CopySettingsFrom(*own);
            if (camera) form.GetCaptureFlow()->TakeOverType(*own->GetDescription());
            preferences.SetCurrentSetup(own->GetName(), own->GetFlags() & CPreferences::kIsUserSetup);
            isOwn = true;
        }
        preferences.SetSettingsOwner(GetOwner(camera));
    }
    // The settings stay as the user has left them, if their setup still exists.
    form.SelectSetupByName(preferences.GetCurrentSetup(), preferences.IsCurrentSetupUserDefined(),
                           !isOwn || !hasSetup());
    if (isOwn) return;
    // A setup's file also tells how the picture lay that it was made from.
    CImageDescription& description = *GetImageDescription();
    description.RemoveCrop();
    description.SetRotation(0);
    description.SetMirror(false);
}

void CModeSettings::SetAsideOwn() {
    CPreferences& preferences = Preferences();
    // The device's settings were already set aside when the first stored image came. Copying those
    // in use now would replace them with the image's.
    if (IsStoredInUse()) return TakeOrientationOfLastCapture();
    m_replacedOwn.clear();
    m_firstReplacedOwn.reset();
    // Kept with its crop for RestoreCropOnFilm, as the copy set aside below loses it.
    if (preferences.GetSettingsOwner() == SettingsOwner::kScanner) m_filmDescription = *GetImageDescription();
    std::unique_ptr<CImageSetting> own = CopyInUse();
    // The next film may lie elsewhere, but a camera looks at the same place.
    const bool camera = preferences.GetSettingsOwner() == SettingsOwner::kCamera;
    if (camera)
        GetApp()->GetPreviewWindow()->GetCaptureFlow()->FitToItsType(*own->GetDescription());
    else
        own->GetDescription()->RemoveCrop();
    preferences.SetAside(camera, std::move(own));
}

void CModeSettings::TakeOrientationOfLastCapture() const {
    // Only if the picture is the camera's last capture does its orientation tell how the next one
    // will lie. Otherwise nothing is taken out, so nothing has to be put back.
    std::unique_ptr<CImageSetting> own = m_isLastCaptureInUse ? Preferences().TakeBack(true) : nullptr;
    if (!own) return;
    own->GetDescription()->SetRotation(GetImageDescription()->GetRotation());
    own->GetDescription()->SetMirror(GetImageDescription()->GetMirror());
    Preferences().SetAside(true, std::move(own));
}

void CModeSettings::RestoreCropOnFilm() const {
    CImageDescription& description = *GetImageDescription();
    // A crop made in another frame would not fit this one.
    if (m_filmDescription.HasCrop() && m_filmDescription.GetFrame() == description.GetFrame())
        description.TakeCropOf(m_filmDescription);
}

void CModeSettings::StraightenThoseSetAside() {
    for (const bool camera : {false, true}) {
        std::unique_ptr<CImageSetting> own = Preferences().TakeBack(camera);
        if (!own) continue;
        own->GetDescription()->SetRotation(0);
        own->GetDescription()->SetMirror(false);
        Preferences().SetAside(camera, std::move(own));
    }
}

// Tells whether the scanner's settings are in use. The camera's are altered only while they are
// set aside; when the camera is the owner they are left alone.
bool CModeSettings::DropCropSetAsideForCamera() {
    const SettingsOwner owner = Preferences().GetSettingsOwner();
    std::unique_ptr<CImageSetting> own =
        owner == SettingsOwner::kCamera ? nullptr : Preferences().TakeBack(true);
    if (own) {
        own->GetDescription()->DropCropAndSize();
        Preferences().SetAside(true, std::move(own));
    }
    return owner == SettingsOwner::kScanner;
}

bool CModeSettings::IsStoredInUse() const {
    return Preferences().GetSettingsOwner() == SettingsOwner::kStoredImage;
}

std::unique_ptr<CImageSetting> CModeSettings::CopyOwnOfScanner() {
    CPreferences& preferences = Preferences();
    // TakeBack hands over the only copy, so a second one goes back at once. If the scanner is the
    // owner, or has nothing set aside, the result is a copy of the settings in use, whoever owns
    // them.
    if (preferences.GetSettingsOwner() != SettingsOwner::kScanner) {
        if (std::unique_ptr<CImageSetting> own = preferences.TakeBack(false)) {
            preferences.SetAside(false, std::make_unique<CImageSetting>(*own));
            return own;
        }
    }
    return CopyInUse();
}

bool CModeSettings::UseStored(const std::function<bool()>& load, bool areOfShownPicture) {
    CPreferences& preferences = Preferences();
    const SettingsOwner former = preferences.GetSettingsOwner();
    // Before the load, which writes over the settings in use. The owner changes before it too, so
    // code that runs during the load already finds a stored image in use; a failed load puts the
    // former owner back.
    SetAsideOwn();
    preferences.SetSettingsOwner(SettingsOwner::kStoredImage);
    if (!load()) {
        preferences.SetSettingsOwner(former);
        return false;
    }
    const bool wasLastCapture = former == SettingsOwner::kStoredImage && m_isLastCaptureInUse;
    // Coming from the camera to the shown picture gives true, and going on to another shown
    // picture keeps it. Coming from the scanner gives false, and so does a load for a picture that
    // isn't shown.
    m_isLastCaptureInUse = areOfShownPicture && (former == SettingsOwner::kCamera || wasLastCapture);
    // Taken right after the load, so that AdoptProfile can tell a profile that came with the image
    // from one chosen since.
    for (std::size_t kind = 0; kind < m_storedProfiles.size(); ++kind)
        m_storedProfiles[kind] = (GetImageCorrection()->*kProfiles[kind].get)();
    m_storedDescription = *GetImageDescription();
    return true;
}

void CModeSettings::OnSetupChosen(const CPreviewWindow& form, std::int32_t id, std::int32_t formerId) {
    const bool camera = form.IsCameraMode();
    // Without a stored image the choice concerns the settings in use, and a list of the other
    // device's setups has no bearing on this one's.
    if (!IsStoredInUse() || form.UseCameraSetups() != camera) return;
    if (IsExtendedSetupId(id)) return GiveBackOwn(camera, id);
    form.GetCaptureFlow()->NoteChosenSetup();
    std::unique_ptr<CImageSetting> own = Preferences().TakeBack(camera);
    if (!own) return;
    Preferences().SetAside(camera, MakeOwnWithSetup(id, *own));
    // Set by the first choice only, so after several it still holds the settings from before them.
    // BeginNextFilm gives these back.
    if (!m_firstReplacedOwn) m_firstReplacedOwn = std::make_unique<CImageSetting>(*own);
    // Filed under the setup that was left: after a change from 5 to 8 the entry is 5, and
    // OnSetupRestored with 5 finds it.
    m_replacedOwn[formerId] = std::move(own);
}

void CModeSettings::BeginNextFilm(const CPreviewWindow& form, bool isThere) {
    const bool wasForPicture = form.GetCaptureFlow()->BeginNextFilm(isThere);
    // Moved out whether or not it is given back, so the next choice of a setup starts a new
    // record.
    const std::unique_ptr<CImageSetting> own = std::move(m_firstReplacedOwn);
    if (wasForPicture && own && IsStoredInUse()) GiveBack(false, *own);
}

void CModeSettings::ReplaceUserSetup(const std::string& former, const std::string& name, bool isUserSetup) {
    const auto follow = [&](const std::unique_ptr<CImageSetting>& own) {
        if (own) CPreferences::ReplaceUserSetup(*own, former, name, isUserSetup);
    };
    // Settings kept here can become current again, and would otherwise bring back the setup's
    // former name.
    follow(m_firstReplacedOwn);
    for (const auto& [id, own] : m_replacedOwn)
        follow(own);
}

void CModeSettings::OnSetupRestored(const CPreviewWindow& form, std::int32_t id) {
    // Without an entry for the id it counts as a fresh choice, and what it replaces is filed under
    // kNoSetup.
    if (m_replacedOwn.contains(id))
        GiveBackOwn(form.IsCameraMode(), id);
    else
        OnSetupChosen(form, id, kNoSetup);
}

// Those that were there while the image had this setup, or any setting of its own.
void CModeSettings::GiveBackOwn(bool camera, std::int32_t id) const {
    if (!IsStoredInUse() || m_replacedOwn.empty()) return;
    const auto former = m_replacedOwn.find(id);
    // Without an entry for this id the last one in the map serves; the test for an empty map above
    // makes that possible. It is used only if both ids are extended or neither is.
    const auto& [formerId, own] = former != m_replacedOwn.end() ? *former : *m_replacedOwn.rbegin();
    if (IsExtendedSetupId(id) != IsExtendedSetupId(formerId)) return;
    GiveBack(camera, *own);
}

void CModeSettings::GiveBack(bool camera, const CImageSetting& own) {
    Preferences().SetCurrentSetup(own.GetName(), own.GetFlags() & CPreferences::kIsUserSetup);
    // A copy, so the entry in m_replacedOwn can be given back again.
    Preferences().SetAside(camera, std::make_unique<CImageSetting>(own));
}

void CModeSettings::OnCaptureTurned() const {
    // Goes on only when the image now lies straight. If the camera's settings are turned as the
    // image was when loaded, say 90 for both, they become straight too; with 180 against 90 they
    // stay.
    if (!IsStoredInUse() || GetOrientation(*GetImageDescription()) != std::pair(0, false)) return;
    std::unique_ptr<CImageSetting> own = Preferences().TakeBack(true);
    if (!own) return;
    if (CImageDescription& next = *own->GetDescription();
        GetOrientation(next) == GetOrientation(m_storedDescription)) {
        next.SetRotation(0);
        next.SetMirror(false);
    }
    Preferences().SetAside(true, std::move(own));
}

// The device's own profile, of now or of then, and a default one for the output go by their own names in the
// stored image; another one was chosen for it. Pictures of another back say nothing of this one's input.
void CModeSettings::AdoptProfile(ProfileKind kind, const CImageCorrection& own, bool isOfThisBack,
                                 CImageCorrection& correction, bool isForSetup) const {
    const auto [get, set] = kProfiles[kind];
    const CFileSpec& stored = m_storedProfiles[kind];
    // A profile that differs from the one loaded was chosen since, and stays.
    if (!(correction.*get)().IsEqualNoCase(stored)) return;
    const auto means = [&](const CFileSpec& profile) {
        return GetApp()->GetColorManager()->ResolveProfileKey(profile, kind).IsEqualNoCase(stored);
    };
    // Takes its argument by value, because the name is replaced by the validated one.
    const auto wasDefault = [&](CFileSpec former) {
        std::string name;
        GetApp()->GetColorManager()->ValidateProfile(kind, former, &name);
        former.SetName(name);
        return former.IsEqualNoCase(stored);
    };
    // A setup keeps the profile that the user sees there.
    const auto wasDefaultOnce = [&] {
        return std::ranges::any_of(Preferences().GetFormerOutProfiles(), wasDefault);
    };
    const bool isInput = kind == kProfileInput;
    const auto wasOfDevice = [&] {
        return IsProfileAssociated(stored.GetName(), GetCurrentDeviceSystemName());
    };
    // The device's profile wins if it resolves to the stored name. An input also gives way to it
    // if it came from another back, was the default or belongs to this device; an output that was
    // a default gets the default key instead.
    CFileSpec byDefault;
    // The default keys start with RGB, so kProfileRGB takes entry 0; the input has no entry there
    // and must not reach this index.
    byDefault.SetName(isInput ? kDeviceProfileKey : kDefaultProfileKeys[kind - 1]);
    // Nor does a picture that nobody has chosen an input for.
    if (means((own.*get)()) || (isInput && (!isOfThisBack || means(byDefault) || wasOfDevice())))
        (correction.*set)((own.*get)());
    else if (!isInput && (means(byDefault) || (!isForSetup && wasDefaultOnce())))
        (correction.*set)(byDefault);
}

bool CModeSettings::HasSizeOfStored(const CImageDescription& description) const {
    return IsStoredInUse() && description.GetResolution() == m_storedDescription.GetResolution() &&
           description.GetZoom() == m_storedDescription.GetZoom();
}

void CModeSettings::FitOutputProfilesOfSetup(bool camera, CImageCorrection& correction) const {
    if (!IsStoredInUse()) return;
    std::unique_ptr<CImageSetting> own = Preferences().TakeBack(camera);
    // Stands in when nothing is set aside, so that the test for a default output still takes
    // place.
    const CImageCorrection none;
    for (const ProfileKind kind : {kProfileRGB, kProfileCMYK, kProfileGray})
        AdoptProfile(kind, own ? *own->GetCorrection() : none, true, correction, true);
    if (own) Preferences().SetAside(camera, std::move(own));
}

void CModeSettings::AdoptStored(bool isOfThisBack) {
    if (!IsStoredInUse()) return;
    // Must precede TakeBack, so that a turn of the last capture is in the settings fetched next
    // and survives the copy of the orientation below.
    TakeOrientationOfLastCapture();
    const std::unique_ptr<CImageSetting> own = Preferences().TakeBack(true);
    for (const ProfileKind kind : {kProfileInput, kProfileRGB, kProfileCMYK, kProfileGray})
        if (own) AdoptProfile(kind, *own->GetCorrection(), isOfThisBack, *GetImageCorrection());
    // How the stored one is turned says nothing of how the camera is held now.
    if (own) {
        GetImageDescription()->SetRotation(own->GetDescription()->GetRotation());
        GetImageDescription()->SetMirror(own->GetDescription()->GetMirror());
    }
    GetImageData()->UpdateColorWorld();
    // The settings fetched are not put back, since those in use are the camera's from here on. The
    // colour world is updated once the profiles are final.
    Preferences().SetSettingsOwner(SettingsOwner::kCamera);
    AdoptSetupOfStored();
}

// That which the capture was made with, if it still exists.
void CModeSettings::AdoptSetupOfStored() {
    std::string name = GetImageData()->GetName();
    if (name.ends_with('+')) name.pop_back();
    // If both kinds have a setup of this name, the user's wins, as it is tried last; if neither
    // has, the current setup stays. A name such as "Portrait+" is looked up as "Portrait".
    for (const bool userDefined : {false, true}) {
        if (GetApp()->GetSetups()->FindSetupByName(name, userDefined) != -1)
            Preferences().SetCurrentSetup(name, userDefined);
    }
}
