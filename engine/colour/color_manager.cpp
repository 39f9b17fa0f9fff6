/*
 * Keeps the colour settings that conversions and file output draw on: a profile for each kind, the
 * monitor's, the current device, and defaults that all managers share. A setting may hold a
 * placeholder key, which is exchanged for the device's profile or a shared default when the
 * setting is resolved. Settings change under the transform lock, the shared defaults under a mutex
 * of their own. Selecting a device stores its profile and name and sets option B;
 * CheckDeviceProfileChanged() then sets the input profile anew if the device key now stands for
 * another one.
 */
#include "engine/colour/color_manager.h"

#include <atomic>
#include <mutex>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/streams/stream.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/imagemodel/image_correction.h"

namespace {

// What an output type of images needs. Line art carries no profile.
struct OutputColors {
    ProfileKind profileKind;
    ColorKind colorKind;
};

// When this returns false, colors is left as it was, so the result must be tested before colors is
// read.
bool GetOutputColors(OutputMode outputMode, OutputColors& colors) {
    switch (outputMode) {
        case kModeRGB:
        case kModeRGB16:
            colors = {kProfileRGB, kOutRGB};
            return true;
        case kModeGray:
        case kModeGray16:
            colors = {kProfileGray, kOutGray};
            return true;
        case kModeCMYK:
            colors = {kProfileCMYK, kOutCMYK};
            return true;
        default:
            return false;
    }
}

// Relies on the output kinds being consecutive. Both functions that index the shared defaults test
// this first, so the input kind and -1 can't reach the array.
bool IsOutputKind(ProfileKind profileKind) {
    return profileKind >= kProfileRGB && profileKind <= kProfileGray;
}

CFileSpec MakeProfileSpec(const std::string& name) {
    CFileSpec profile;
    profile.SetName(name);
    return profile;
}

struct DefaultProfiles {
    std::mutex guard;
    std::array<CFileSpec, 4> profiles;
    // Atomic, because CountDefaultProfileChanges() reads it without taking the guard.
    std::atomic<std::uint32_t> changes = 0;
};

DefaultProfiles& GetDefaultProfiles() {
    // Created once, at the first call, and not deleted, so that it can still be used while other
    // static objects are destroyed at exit.
    static DefaultProfiles& profiles = *new DefaultProfiles;
    return profiles;
}

constexpr std::uint32_t kScannerClass = 0x73636E72;  // 'scnr'
constexpr std::uint32_t kCameraClass = 0x636D7261;   // 'cmra'

}  // namespace

// Service staff looks at plain colours.
bool CColorManager::IsActive(bool requireDevice) const {
    return IsAvailable() && GetDebugValue(DebugValue::kServiceMode) == 0 &&
           (!requireDevice || GetDeviceClass() != 0);
}

// --- Profiles

void CColorManager::SetConvert(bool convert) {
    const CTransformLock lock(*this);
    m_bConvert = convert;
}

bool CColorManager::GetConvert() const {
    const CTransformLock lock(*this);
    return m_bConvert;
}

CFileSpec CColorManager::ResolveProfile(const CFileSpec& profile, ProfileKind profileKind) {
    CFileSpec resolved = profile;
    if (profileKind != -1) {
        // The verdict is ignored when the kind is given: the caller gets whatever
        // ValidateProfile() left in the copy.
        ValidateProfile(profileKind, resolved);
        return resolved;
    }
    for (std::int32_t kind = kProfileInput; kind <= 4; ++kind) {
        if (ValidateProfile(ProfileKind{kind}, resolved) != ProfileCheck::kPlaceholder) break;
        // A failed attempt may have changed its argument, so the next kind starts from the profile
        // as given. If no kind fits, that unchanged copy is the result.
        resolved = profile;
    }
    return resolved;
}

bool CColorManager::IsProfileKey(ProfileKind profileKind, const std::string& name) {
    switch (profileKind) {
        case kProfileInput:
            return name == kDeviceProfileKey;
        case kProfileRGB:
            return name == kDefaultRGBKey;
        case kProfileCMYK:
            return name == kDefaultCMYKKey;
        default:
            return name == kDefaultGrayKey;
    }
}

CFileSpec CColorManager::ResolveProfileKey(const CFileSpec& profile, ProfileKind profileKind) {
    // A key counts only under its own kind: the RGB default's key in the grey setting is treated
    // like an ordinary name and comes back unchanged.
    if (!IsProfileKey(profileKind, profile.GetName())) return profile;
    CFileSpec real = profileKind == kProfileInput ? GetDeviceProfile() : GetDefaultProfile(profileKind);
    // The result is built from what ValidateProfile() writes here. If it writes nothing, the name
    // stays empty, which CanEmbedProfile() takes as no profile.
    std::string name;
    ValidateProfile(profileKind, real, &name);
    return MakeProfileSpec(name);
}

bool CColorManager::ExpandProfileKey(const CFileSpec& profile) {
    const std::string& name = profile.GetName();
    if (name == kDeviceProfileKey) return DeviceProfileAvailable();
    for (std::int32_t kind = kProfileRGB; kind <= kProfileGray; ++kind) {
        if (IsProfileKey(ProfileKind{kind}, name)) return !GetDefaultProfileName(ProfileKind{kind}).empty();
    }
    // An ordinary name only has to be there; whether such a profile exists isn't looked up.
    return !name.empty();
}

bool CColorManager::ChangeSetting(CFileSpec& setting, const CFileSpec& profile) {
    const CTransformLock lock(*this);
    // Compared and stored under one lock, so that no other holder of it can come between. A name
    // that differs only in case counts as the same, and the old spelling stays.
    if (setting.IsEqualNoCase(profile)) return false;
    setting = profile;
    return true;
}

bool CColorManager::SetInputProfile(const CFileSpec& profile) {
    const CTransformLock lock(*this);
    if (!ChangeSetting(m_settings[kProfileInput], profile)) return false;
    // Empty means that no conversion has opened the device's profile under this setting. Until one
    // does, CheckDeviceProfileChanged() reports no change.
    m_resolvedDeviceProfile.SetName("");
    return true;
}

bool CColorManager::SetRGBProfile(const CFileSpec& profile) {
    return ChangeSetting(m_settings[kProfileRGB], profile);
}

bool CColorManager::SetCMYKProfile(const CFileSpec& profile) {
    return ChangeSetting(m_settings[kProfileCMYK], profile);
}

bool CColorManager::SetGrayProfile(const CFileSpec& profile) {
    return ChangeSetting(m_settings[kProfileGray], profile);
}

bool CColorManager::SetMonitorProfile(const CFileSpec& profile) {
    return ChangeSetting(m_monitorProfile, profile);
}

// Goes through the virtual setters, so that a derived class sees a change made by name or kind as
// it sees a direct one.
bool CColorManager::CallSetter(ProfileKind profileKind, const CFileSpec& profile) {
    switch (profileKind) {
        case kProfileInput:
            return SetInputProfile(profile);
        case kProfileRGB:
            return SetRGBProfile(profile);
        case kProfileCMYK:
            return SetCMYKProfile(profile);
        case kProfileGray:
            return SetGrayProfile(profile);
        default:
            return false;
    }
}

bool CColorManager::SetProfileByName(ProfileKind profileKind, const std::string& name) {
    CFileSpec profile = MakeProfileSpec(name);
    ValidateProfile(profileKind, profile);
    return CallSetter(profileKind, profile);
}

// Returns a copy made under the lock. A kind outside the array gives an empty profile.
CFileSpec CColorManager::GetProfileSetting(ProfileKind profileKind) const {
    const CTransformLock lock(*this);
    return profileKind == kProfileInput || IsOutputKind(profileKind) ? m_settings[profileKind] : CFileSpec();
}

CFileSpec CColorManager::GetResolvedProfileSetting(ProfileKind profileKind) {
    return ResolveProfileKey(GetProfileSetting(profileKind), profileKind);
}

CFileSpec CColorManager::GetMonitorProfile() const {
    const CTransformLock lock(*this);
    return m_monitorProfile;
}

CFileSpec CColorManager::GetDefaultProfile(ProfileKind profileKind) {
    if (!IsOutputKind(profileKind)) return CFileSpec();
    DefaultProfiles& defaults = GetDefaultProfiles();
    const std::lock_guard lock(defaults.guard);
    return defaults.profiles[profileKind];
}

bool CColorManager::SetDefaultProfile(ProfileKind profileKind, const std::string& name) {
    CFileSpec profile = MakeProfileSpec(name);
    ValidateProfile(profileKind, profile);
    // Compared before the guard is taken below: GetDefaultProfile() locks the same std::mutex,
    // which a thread must not lock twice.
    if (!IsOutputKind(profileKind) || profile.IsEqualNoCase(GetDefaultProfile(profileKind))) return false;
    DefaultProfiles& defaults = GetDefaultProfiles();
    const std::lock_guard lock(defaults.guard);
    defaults.profiles[profileKind] = profile;
    // Grows after the profile is stored and before the guard is released. Whoever sees the new
    // count and then calls GetDefaultProfile() therefore gets the new profile, or a later one.
    ++defaults.changes;
    return true;
}

std::uint32_t CColorManager::CountDefaultProfileChanges() {
    return GetDefaultProfiles().changes;
}

// --- Profiles in files

bool CColorManager::GetProfileToEmbed(OutputMode outputMode, CFileSpec& profile, ProfileKind& profileKind) {
    OutputColors colors;
    if (!GetOutputColors(outputMode, colors)) return false;
    profileKind = kProfileInput;
    profile = GetProfile(kProfileInput);
    if (profile.GetName().empty()) return false;
    // The output profile describes the pixels only if they are converted to it. Without a
    // conversion, or without a usable output profile, they are still in the input profile's
    // colours, and that one is kept.
    if (GetConvert() && PrepareTransform(kSourceDestination, colors.colorKind)) {
        const CFileSpec output = GetProfile(colors.profileKind);
        if (!output.GetName().empty()) {
            profile = output;
            profileKind = colors.profileKind;
        }
    }
    if (profileKind != kProfileInput) return true;
    // The input profile is an RGB one. It has a grey counterpart, but says nothing about inks.
    if (colors.profileKind == kProfileGray) profile.SetName(kGrayInputKey);
    // So unconverted RGB gets the input profile, grey its counterpart, and CMYK none. The
    // arguments have been written by then even if the result is false.
    return colors.profileKind != kProfileCMYK;
}

std::int32_t CColorManager::FlattenResolvedProfile(const CFileSpec& profile, ProfileKind profileKind) {
    const CFileSpec resolved = ResolveProfile(profile, profileKind);
    // Without a stream, FlattenProfile() gives just the size. An empty name means 0 bytes and
    // doesn't get that far.
    return resolved.GetName().empty() ? 0 : FlattenProfile(nullptr, resolved);
}

std::int32_t CColorManager::FlattenResolvedProfileEx(CStream& stream, const CFileSpec& profile,
                                                     ProfileKind profileKind) {
    const CFileSpec resolved = ResolveProfile(profile, profileKind);
    return resolved.GetName().empty() ? 0 : FlattenProfile(&stream, resolved);
}

// Gives the size that FlattenProfileToEmbedEx() writes, as long as the settings stay the same
// between the two calls, since both choose the profile afresh.
std::int32_t CColorManager::FlattenProfileToEmbed(OutputMode outputMode) {
    CFileSpec profile;
    ProfileKind profileKind = kProfileInput;
    if (!GetProfileToEmbed(outputMode, profile, profileKind)) return 0;
    return FlattenResolvedProfile(profile, profileKind);
}

std::int32_t CColorManager::FlattenProfileToEmbedEx(CStream& stream, OutputMode outputMode) {
    CFileSpec profile;
    ProfileKind profileKind = kProfileInput;
    if (!GetProfileToEmbed(outputMode, profile, profileKind)) return 0;
    return FlattenResolvedProfileEx(stream, profile, profileKind);
}

// Looks at the settings alone and prepares no transform, so a true result doesn't promise that the
// conversion can be made.
bool CColorManager::CanEmbedProfile(OutputMode outputMode) {
    OutputColors colors;
    return GetOutputColors(outputMode, colors) && IsAvailable() && GetConvert() &&
           !GetResolvedProfileSetting(kProfileInput).GetName().empty() &&
           !GetResolvedProfileSetting(colors.profileKind).GetName().empty();
}

bool CColorManager::CanOutputCMYK() {
    return CanEmbedProfile(kModeCMYK);
}

// --- The current device

std::int32_t CColorManager::SelectDevice(const std::string& profileName, const std::string& deviceName,
                                         bool force) {
    std::string formerDevice;
    {
        const CTransformLock lock(*this);
        // After ForceDevice(), an unforced call is held off: it fills in the device profile only
        // if there is none. A forced call, or one with nothing to hold, takes the new profile and
        // ends the hold.
        const bool hold = m_bDeviceForced && !force;
        if (!hold || m_deviceProfile.GetName().empty()) SetDeviceProfileByName(profileName);
        if (!hold) m_bDeviceForced = false;
        // From here on force tells whether the new device name stays. That is also true for an
        // unforced call when no device was held.
        force = !hold;
        formerDevice = m_deviceName;
    }
    std::int32_t result = 0;
    if (!deviceName.empty() && deviceName != formerDevice && IsSupportedDevice(deviceName)) {
        // SelectDeviceProfile() works on the current device, so the name has to be set before it,
        // even for a trial that is undone two lines on.
        SetDeviceName(deviceName);
        if (IsActive(false)) result = SelectDeviceProfile(profileName);
        if (!force) SetDeviceName(formerDevice);
    }
    // Transforms that begin with the former device's profile must not serve this one.
    SetOptionB(true);
    // Has to follow SetOptionB(), since it returns at once while the option is off.
    CheckDeviceProfileChanged();
    return result;
}

void CColorManager::ForceDevice(const std::string& deviceName, const std::string& profileName) {
    {
        // Held over all steps, so that no other holder of the lock meets the new name before the
        // test below has confirmed or emptied it.
        const CTransformLock lock(*this);
        m_bDeviceForced = true;
        SetDeviceProfileByName(profileName);
        SetDeviceName(deviceName);
        // Needs the name and the profile to be in place. The hold remains even if the name is
        // emptied, so an unforced SelectDevice() puts the empty name back after its trial.
        if (!IsActive(true) || !DeviceProfileAvailable()) SetDeviceName("");
    }
    SetOptionB(true);
    CheckDeviceProfileChanged();
}

void CColorManager::SetDeviceName(const std::string& name) {
    const CTransformLock lock(*this);
    m_deviceName = name;
    ForgetFailedTransforms();
}

std::string CColorManager::GetDeviceName() const {
    const CTransformLock lock(*this);
    return m_deviceName;
}

// The first letter alone decides: a name with Cc or Cb is a camera, and an empty name gives 0.
std::uint32_t CColorManager::GetDeviceClass() const {
    const std::string name = GetDeviceName();
    if (name.starts_with('S')) return kScannerClass;
    return name.starts_with('C') ? kCameraClass : 0;
}

std::string CColorManager::GetDeviceSystemName() const {
    const std::string name = GetDeviceName();
    return GetDeviceClass() != 0 && name.size() > 2 ? name.substr(2) : std::string();
}

std::int32_t CColorManager::SelectDeviceProfile(const std::string& profileName) {
    // Nothing to do counts as success: colour management is off, there is no device, or the device
    // already has a profile.
    if (!IsActive(true) || DeviceProfileAvailable()) return 0;
    CFileSpec profile = GetProfileFileLocation(profileName);
    ValidateProfile(kProfileInput, profile);
    if (!profile.GetName().empty()) {
        const std::int32_t result = PrepareDeviceProfile();
        return result != 0 ? result : RegisterDeviceProfile(profileName);
    }
    // The result is -1 whether or not there is a message factory to tell the user.
    if (gMessageFactory)
        gMessageFactory->ShowText(
            (profileName + gMessageFactory->GetMessage(kMessColorDeviceErrors, 1)).c_str());
    return -1;
}

CFileSpec CColorManager::GetDeviceProfile() {
    const CTransformLock lock(*this);
    return m_deviceProfile;
}

void CColorManager::SetDeviceProfileByName(const std::string& profileName) {
    CFileSpec profile = GetProfileFileLocation(profileName);
    ValidateProfile(kProfileInput, profile);
    const CTransformLock lock(*this);
    // An unknown name isn't refused here. An empty profile is then stored, and
    // DeviceProfileAvailable() sees it as none.
    m_deviceProfile = profile;
    ForgetFailedTransforms();
}

CFileSpec CColorManager::SetDeviceProfile(const std::string& profileName, const std::string& deviceName) {
    // The name and profile are exchanged for a moment so that GetDeviceProfile() answers for the
    // other device. The lock covers this until both are restored.
    const CTransformLock lock(*this);
    const CFileSpec formerProfile = m_deviceProfile;
    const std::string formerDevice = m_deviceName;
    if (profileName != formerProfile.GetName()) SetDeviceProfileByName(profileName);
    m_deviceName = deviceName;
    CFileSpec profile = GetDeviceProfile();
    // An override of GetDeviceProfile() may find nothing for the device; the chosen profile is the
    // answer then.
    if (profile.GetName().empty()) profile = m_deviceProfile;
    m_deviceName = formerDevice;
    m_deviceProfile = formerProfile;
    return profile;
}

// --- Profiles that change while the program runs

bool CColorManager::TakeOptionA() {
    if (!IsAvailable() || !GetOptionA()) return false;
    SetOptionA(false);
    return true;
}

bool CColorManager::DeviceProfileChanged() {
    const CFileSpec profile = GetDeviceProfile();
    const CTransformLock lock(*this);
    // An empty m_resolvedDeviceProfile would differ from any named profile, so
    // CheckDeviceProfileChanged() rules that out first.
    return !profile.IsEqualNoCase(m_resolvedDeviceProfile);
}

bool CColorManager::CheckDeviceProfileChanged() {
    if (!GetOptionB()) return false;
    // Cleared before the check, so that a request made while it runs is kept for the next call.
    SetOptionB(false);
    const CTransformLock lock(*this);
    const CFileSpec input = m_settings[kProfileInput];
    if (m_resolvedDeviceProfile.GetName().empty() || input.GetName() != kDeviceProfileKey ||
        !DeviceProfileChanged()) {
        return false;
    }
    // The setter has to see a change.
    m_settings[kProfileInput].SetName("DeviceChanged");
    // The setting ends up with the same key as before, but the virtual setter has run as for a new
    // profile and has emptied m_resolvedDeviceProfile. The lock hides the name used in between.
    return SetInputProfile(input);
}
