/*
 * Converts lines of pixels between colour spaces through transforms that are linked from profiles.
 * A setter lets the base class store the setting and then empties the slots that were made from
 * it; PrepareTransform fills a slot again when a line next needs it. ConvertLine fetches a shared
 * transform under the lock and works on the pixels without it. Between HoldProfiles and
 * ReleaseProfiles opened profiles are kept by name, so one picture sees the same files throughout.
 * Conversions between named profiles go through a cache of their own, m_colorWorlds. Methods that
 * hold the lock call others that take it, so the mutex must let its owner in again.
 */
#include "Win/Cross/Source/colour/icm_color_manager.h"

#include <algorithm>

#include "Win/Cross/Source/colour/device_color_profiles.h"
#include "Win/Cross/Source/colour/profile_installation.h"
#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "common/hot_loop.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream.h"
#include "platform/colour/profile_files.h"

namespace {

// What stays in the processor's cache; a line has fewer pixels.
constexpr std::int32_t kMaximumPiece = 1024;

// These names stand for whichever profile is current, so ValidateProfile lets them pass without
// opening a file.
bool IsPlaceholder(const std::string& name) {
    return std::ranges::count(
               std::initializer_list<std::string_view>{kDeviceProfileKey, kDefaultRGBKey, kDefaultCMYKKey,
                                                       kDefaultGrayKey, kMonitorProfileKey, kGrayInputKey},
               name) > 0;
}

// Whatever is neither CMYK nor gray counts as RGB.
ProfileKind GetOutputProfileKind(ColorKind colorKind) {
    switch (colorKind) {
        case kOutCMYK:
            return kProfileCMYK;
        case kOutGray:
            return kProfileGray;
        default:
            return kProfileRGB;
    }
}

CString GetDeviceLabel() {
    return GetLocalizedString("Device: ", 41815);
}

// A profile's name as setups show it, without the label that marks a device's profile.
CString RemoveDeviceLabel(const CString& name) {
    // The search runs on upper-case copies, so "device: Scan A" loses its label too. Such a name
    // comes back in capitals, as "SCAN A"; a name without the label comes back untouched.
    CString upperLabel = GetDeviceLabel();
    CString upperName = name;
    upperLabel.MakeUpper();
    upperName.MakeUpper();
    if (upperLabel.IsEmpty() || upperName.Find(upperLabel) < 0) return name;
    upperName.Replace(upperLabel, "");
    return upperName;
}

CFileSpec MakeProfileSpec(const std::string& name) {
    CFileSpec profile;
    profile.SetName(name);
    return profile;
}

}  // namespace

CICMColorManager::CICMColorManager() = default;

// The default constructor has finished by the time the profiles are installed, so the members are
// ready for use.
CICMColorManager::CICMColorManager(const CString& applicationFolder) : CICMColorManager() {
    InstallShippedProfiles(applicationFolder);
}

CICMColorManager::~CICMColorManager() = default;

// --- Profiles

CFileSpec CICMColorManager::ReplacePlaceholder(const CFileSpec& profile) {
    const CTransformLock lock(*this);
    // The three default keys are tried first, then the monitor's, then the device's. Any other
    // name leaves as it came, which also ends the recursion when GetDeviceProfile opens a profile
    // by its real name.
    for (const ProfileKind kind : {kProfileRGB, kProfileCMYK, kProfileGray}) {
        if (IsProfileKey(kind, profile.GetName())) return GetDefaultProfile(kind);
    }
    if (profile.GetName() == kMonitorProfileKey) return GetMonitorProfile();
    if (profile.GetName() != kDeviceProfileKey) return profile;
    // Once ReadProfile has opened the device's profile, its name is used here and the device isn't
    // asked again while that name is set.
    return m_resolvedDeviceProfile.GetName().empty() ? GetDeviceProfile() : m_resolvedDeviceProfile;
}

CICMColorManager::ProfilePointer CICMColorManager::OpenProfile(const CFileSpec& profile) {
    const CTransformLock lock(*this);
    // This profile is calculated, not read from a file. BuildGrayInputProfile keeps it, so it
    // needs no entry among the held ones.
    if (profile.GetName() == kGrayInputKey) return BuildGrayInputProfile();
    const auto held = std::ranges::find(m_heldProfiles, profile.GetName(), &HeldProfile::name);
    if (held != m_heldProfiles.end()) return held->profile;
    ProfilePointer opened = ReadProfile(profile);
    // A null result is held too: a profile that cannot be opened is searched for once per hold,
    // until ForgetFailedTransforms removes the entry.
    if (m_holdCount > 0) m_heldProfiles.push_back({profile.GetName(), opened});
    return opened;
}

CICMColorManager::ProfilePointer CICMColorManager::ReadProfile(const CFileSpec& profile) {
    // Tries the file names that the profile's name may have, in order, and takes the first that
    // opens. Null means that none did.
    const CFileSpec real = ReplacePlaceholder(profile);
    CString name = RemoveDeviceLabel(real.GetName());
    if (name.IsEmpty()) return nullptr;
    // A slash would be read as a folder in the path: "Coated/Matte" is looked up as
    // "Coated-Matte".
    name.Replace('/', '-');
    for (const CString& fileName : GetProfileFileNames(name)) {
        ProfilePointer opened = CColorProfile::Open(GetInstalledProfilePath(fileName));
        if (!opened) continue;
        // Remembered only after the file has opened, so a device profile that fails is asked for
        // again the next time.
        if (profile.GetName() == kDeviceProfileKey) m_resolvedDeviceProfile = real;
        return opened;
    }
    return nullptr;
}

// A good profile and a bad one both give kChecked; the bad one is recognised by its cleared spec.
// For a placeholder the spec and the caller's name stay as they were.
ProfileCheck CICMColorManager::ValidateProfile(ProfileKind profileKind, CFileSpec& profile,
                                               std::string* name) {
    if (IsPlaceholder(profile.GetName())) return ProfileCheck::kPlaceholder;
    if (profile.GetName().empty() || !OpenProfile(profile)) profile.Clear();
    if (name) *name = profile.GetName();
    return ProfileCheck::kChecked;
}

// Runs the base class's search under the lock. An exception is reported and ends as an empty spec,
// so callers need no handler.
CFileSpec CICMColorManager::ResolveProfile(const CFileSpec& profile, ProfileKind profileKind) {
    try {
        const CTransformLock lock(*this);
        return CColorManager::ResolveProfile(profile, profileKind);
    } catch (...) {
        ReportCurrentException(__FILE__, __LINE__);
        return CFileSpec();
    }
}

// The settings must not change between the profile that is embedded and the transform that it belongs to.
bool CICMColorManager::GetProfileToEmbed(OutputMode outputMode, CFileSpec& profile,
                                         ProfileKind& profileKind) {
    try {
        const CTransformLock lock(*this);
        return CColorManager::GetProfileToEmbed(outputMode, profile, profileKind);
    } catch (...) {
        ReportCurrentException(__FILE__, __LINE__);
        return false;
    }
}

CFileSpec CICMColorManager::GetProfile(ProfileKind profileKind) {
    CFileSpec profile = GetProfileSetting(profileKind);
    // A placeholder in the setting passes through as it is; a profile that doesn't open leaves an
    // empty name.
    ValidateProfile(profileKind, profile);
    return MakeProfileSpec(profile.GetName());
}

// The answer holds the name alone, or nothing when no such profile opens. RegisterDeviceProfile
// uses it as a test for that.
CFileSpec CICMColorManager::GetProfileFileLocation(const std::string& name) {
    CFileSpec profile = MakeProfileSpec(name);
    ValidateProfile(kProfileInput, profile);
    return profile;
}

std::int32_t CICMColorManager::FlattenProfile(CStream* stream, const CFileSpec& profile) {
    const ProfilePointer opened = OpenProfile(profile);
    if (!opened) return 0;
    const std::string& bytes = opened->GetBytes();
    const auto size = static_cast<std::int32_t>(bytes.size());
    // Without a stream only the size is returned, so a caller can ask how much room the profile
    // needs. 0 means that it couldn't be opened.
    if (stream) stream->Write(bytes.data(), size);
    return size;
}

// Derives the gray profiles from the RGB input profile and keeps them until SetInputProfile or
// ForgetChangedProfiles clears them. Null when the input profile cannot be opened.
CICMColorManager::ProfilePointer CICMColorManager::BuildGrayInputProfile() {
    const CTransformLock lock(*this);
    if (m_grayProfiles.input) return m_grayProfiles.input;
    const CFileSpec setting = GetProfileSetting(kProfileInput);
    const ProfilePointer rgbProfile = ExpandProfileKey(setting) ? OpenProfile(setting) : nullptr;
    if (!rgbProfile) return nullptr;
    m_grayProfiles = MakeGrayProfiles(*rgbProfile, GetResolvedProfileSetting(kProfileInput).GetName());
    // Kept so that ForgetChangedProfiles can compare it with the file as it is then.
    m_grayProfilesSource = rgbProfile;
    return m_grayProfiles.input;
}

bool CICMColorManager::SetInputProfile(const CFileSpec& profile) {
    const CTransformLock lock(*this);
    if (!CColorManager::SetInputProfile(profile)) return false;
    // Every way starts at the input profile or at the gray one made from it, so no slot can stay.
    // The cached colour worlds may: they are stored under real profile names, not under the
    // setting.
    m_transforms = {};
    m_grayProfiles = {};
    // ".dp:" may stand for another profile now.
    std::erase_if(m_heldProfiles, [](const HeldProfile& held) { return held.name == kDeviceProfileKey; });
    try {
        // A failure here is only reported. The setting has been changed already, so the result
        // stays true, and the next gray line tries again.
        BuildGrayInputProfile();
    } catch (...) {
        ReportCurrentException(__FILE__, __LINE__);
    }
    return true;
}

bool CICMColorManager::SetRGBProfile(const CFileSpec& profile) {
    const CTransformLock lock(*this);
    if (!CColorManager::SetRGBProfile(profile)) return false;
    DropTransform(kOutRGB, kSourceDestination);
    DropTransform(kOutRGB, kSoftProof);
    // A CMYK print in RGB ends in the RGB profile, so it depends on this setting as well.
    DropTransform(kOutCMYK, kPrintInRGB);
    return true;
}

bool CICMColorManager::SetCMYKProfile(const CFileSpec& profile) {
    const CTransformLock lock(*this);
    if (!CColorManager::SetCMYKProfile(profile)) return false;
    // The display slots stay, because their way runs from the input profile straight to the
    // monitor's.
    DropTransform(kOutCMYK, kSourceDestination);
    DropTransform(kOutCMYK, kSoftProof);
    DropTransform(kOutCMYK, kPrintInRGB);
    return true;
}

bool CICMColorManager::SetGrayProfile(const CFileSpec& profile) {
    const CTransformLock lock(*this);
    if (!CColorManager::SetGrayProfile(profile)) return false;
    DropTransform(kOutGray, kSourceDestination);
    DropTransform(kOutGray, kSoftProof);
    return true;
}

bool CICMColorManager::SetMonitorProfile(const CFileSpec& profile) {
    const CTransformLock lock(*this);
    if (!CColorManager::SetMonitorProfile(profile)) return false;
    // The display has one slot for RGB and CMYK, so it is emptied twice here, which does no harm.
    for (const auto kind : {kOutRGB, kOutCMYK, kOutGray}) {
        DropTransform(kind, kSoftProof);
        DropTransform(kind, kSourceSystem);
    }
    return true;
}

// --- Profiles that are kept for a picture

namespace {

// Opening a file twice can give two objects, so the contents decide when the pointers differ. Two
// nulls count as the same, one null as a difference.
bool HaveSameBytes(const std::shared_ptr<const CColorProfile>& first,
                   const std::shared_ptr<const CColorProfile>& second) {
    return first == second || (first && second && first->GetBytes() == second->GetBytes());
}

}  // namespace

void CICMColorManager::HoldProfiles() {
    const CTransformLock lock(*this);
    // Only the outermost hold looks for changes. The count goes up before that check, so the
    // profiles it opens are already held and serve the rest of the picture.
    if (m_holdCount++ > 0) return;
    try {
        ForgetChangedProfiles();
    } catch (...) {
        ReportCurrentException(__FILE__, __LINE__);
    }
}

void CICMColorManager::ReleaseProfiles() {
    const CTransformLock lock(*this);
    // Calls must pair with HoldProfiles. With the last one the list is emptied, and later look-ups
    // read the files again.
    if (--m_holdCount == 0) m_heldProfiles.clear();
}

void CICMColorManager::ForgetChangedProfiles() {
    // The gray profiles must be checked before the slots. OpenProfilesOfTransform takes the gray
    // input from them, so outdated ones would make outdated gray slots look current.
    if (m_grayProfiles.input &&
        !HaveSameBytes(m_grayProfilesSource, OpenProfile(GetProfileSetting(kProfileInput)))) {
        m_grayProfiles = {};
    }
    // The destination comes first, since a print in RGB asks PrepareTransform whether the RGB
    // destination works, and that answer must come from a slot that has been checked.
    for (const ColorTarget target : {kSourceDestination, kSoftProof, kSourceSystem, kPrintInRGB}) {
        for (const ColorKind kind : {kOutRGB, kOutCMYK, kOutGray}) {
            Slot& slot = *GetTransformSlot(target, kind);
            const bool isCurrent =
                slot.transform &&
                std::ranges::equal(slot.profiles, OpenProfilesOfTransform(target, kind), HaveSameBytes);
            // A slot whose transform had failed is reset as well. This clears its prepared flag,
            // and the next line tries once more.
            if (!isCurrent) slot = {};
        }
    }
    // A world that is removed here is linked again when GetCachedTransform is next asked for it.
    std::erase_if(m_colorWorlds, [this](const CCachedColorWorld& cached) {
        return !std::ranges::equal(cached.profiles, OpenProfilesOfWorld(cached.world), HaveSameBytes);
    });
}

// --- Transforms

CICMColorManager::Slot* CICMColorManager::GetTransformSlot(ColorTarget target, ColorKind colorKind) {
    // What goes to the display is still in the input's colours, so CMYK shares the RGB slot there.
    // For kOutCMYK a soft proof gives m_transforms[1][1], but the display gives
    // m_transforms[2][0].
    const std::size_t kind = colorKind == kOutGray                              ? 2
                             : colorKind == kOutCMYK && target != kSourceSystem ? 1
                                                                                : 0;
    switch (target) {
        case kSourceDestination:
            return &m_transforms[0][kind];
        case kSoftProof:
            return &m_transforms[1][kind];
        case kSourceSystem:
            return &m_transforms[2][kind];
        case kPrintInRGB:
            return &m_transforms[3][kind];
        default:
            // Callers must be ready for null: another target has no slot.
            return nullptr;
    }
}

bool CICMColorManager::GetPreparedFlag(ColorTarget target, ColorKind colorKind) {
    const Slot* slot = GetTransformSlot(target, colorKind);
    return slot && slot->prepared;
}

bool CICMColorManager::HasProfiles(ColorTarget target, ColorKind colorKind) {
    // Looks at the settings before any file is opened. The display needs no output profile, so the
    // input's setting is enough for it.
    return ExpandProfileKey(GetProfileSetting(kProfileInput)) &&
           (target == kSourceSystem || ExpandProfileKey(GetProfileSetting(GetOutputProfileKind(colorKind))));
}

// Makes sure that the slot has a transform if one can be made. False means that the caller has to
// do without.
bool CICMColorManager::PrepareTransform(ColorTarget target, ColorKind colorKind) {
    const CTransformLock lock(*this);
    Slot* slot = GetTransformSlot(target, colorKind);
    // With m_bConvert off, only the way to the display is still prepared.
    if (!slot || (!m_bConvert && target != kSourceSystem)) return false;
    const std::uint32_t changes = CountDefaultProfileChanges();
    // Default profiles can change without a call to a setter. During a hold this waits, so that a
    // picture isn't made with two sets; the old count is left alone, and the first call after the
    // hold notices the change. The slot pointer stays good, because the slots are emptied in
    // place.
    if (m_holdCount == 0 && changes != m_defaultProfileChanges) {
        m_transforms = {};
        m_defaultProfileChanges = changes;
    }
    // The flag without a transform means that an attempt has failed. Trying again for every line
    // would read the files each time.
    if (!slot->transform && !GetPreparedFlag(target, colorKind)) BuildTransform(target, colorKind);
    return slot->transform != nullptr;
}

namespace {

// A profile of another colour space would link, and then refuse every line.
bool HaveRightColorSpaces(const std::vector<std::shared_ptr<const CColorProfile>>& profiles,
                          ColorTarget target, ColorKind colorKind) {
    constexpr std::uint32_t rgb = ProfileSignature("RGB ");
    constexpr std::uint32_t gray = ProfileSignature("GRAY");
    const std::uint32_t output = colorKind == kOutGray   ? gray
                                 : colorKind == kOutCMYK ? ProfileSignature("CMYK")
                                                         : rgb;
    // The profiles must not be null, which BuildTransform checks first. The first is RGB, or gray
    // for gray pictures; the second, except for the display, matches the output; the last is RGB
    // unless the way ends at the destination. A soft proof of CMYK thus needs RGB, CMYK, RGB.
    const auto space = [](const auto& profile) { return profile->GetHeader().dataColorSpace; };
    return space(profiles.front()) == (colorKind == kOutGray ? gray : rgb) &&
           (target == kSourceSystem || space(profiles[1]) == output) &&
           (target == kSourceDestination || space(profiles.back()) == rgb);
}

}  // namespace

bool CICMColorManager::BuildTransform(ColorTarget target, ColorKind colorKind) {
    const CTransformLock lock(*this);
    Slot* slot = GetTransformSlot(target, colorKind);
    if (!slot) return false;
    // The old transform goes first, so that a failure below cannot leave it in use.
    DropTransform(colorKind, target);
    // Set after the slot was emptied, which would clear it, and before the first early return, so
    // that each way out marks the attempt as made.
    slot->prepared = true;
    try {
        if (!HasProfiles(target, colorKind)) return false;
        std::vector<ProfilePointer> profiles = OpenProfilesOfTransform(target, colorKind);
        if (std::ranges::count(profiles, nullptr) > 0) return false;
        if (!HaveRightColorSpaces(profiles, target, colorKind)) return false;
        std::vector<const CColorProfile*> way;
        // The raw pointers borrow from the vector above, whose owners move into the slot along
        // with the transform.
        for (const ProfilePointer& profile : profiles) {
            way.push_back(profile.get());
        }
        // A soft proof shows what was made for the printer as it is.
        const std::uint32_t intents[] = {kPerceptual, kRelativeColorimetric};
        slot->transform = CColorTransform::Create(way, intents);
        slot->profiles = std::move(profiles);
    } catch (...) {
        ReportCurrentException(__FILE__, __LINE__);
    }
    return slot->transform != nullptr;
}

std::vector<CICMColorManager::ProfilePointer> CICMColorManager::OpenProfilesOfTransform(ColorTarget target,
                                                                                        ColorKind colorKind) {
    // The order is the way that a colour takes. Destination: input, output. Soft proof: input,
    // output, monitor. Display: input, monitor. Print in RGB: input, output, then an RGB profile.
    // A profile that didn't open stays in its place as null.
    std::vector<ProfilePointer> profiles;
    profiles.push_back(colorKind == kOutGray ? BuildGrayInputProfile()
                                             : OpenProfile(GetProfileSetting(kProfileInput)));
    if (target != kSourceSystem) {
        profiles.push_back(OpenProfile(GetProfileSetting(GetOutputProfileKind(colorKind))));
    }
    if (target == kPrintInRGB) {
        // In the profile that RGB files embed: without a usable one for the output, pixels keep their own.
        const bool isConverted = PrepareTransform(kSourceDestination, kOutRGB);
        profiles.push_back(OpenProfile(GetProfileSetting(isConverted ? kProfileRGB : kProfileInput)));
    } else if (target != kSourceDestination) {
        profiles.push_back(OpenMonitorProfile());
    }
    return profiles;
}

void CICMColorManager::DropTransform(ColorKind colorKind, ColorTarget target) {
    const CTransformLock lock(*this);
    if (Slot* slot = GetTransformSlot(target, colorKind)) *slot = {};
}

void CICMColorManager::ForgetFailedTransforms() {
    // The failed look-ups have to go too; otherwise a new attempt during the same hold would find
    // the same nulls.
    std::erase_if(m_heldProfiles, [](const HeldProfile& held) { return !held.profile; });
    for (auto& slots : m_transforms) {
        for (Slot& slot : slots) {
            // Slots with a transform keep their flag; the others become free for another attempt.
            slot.prepared = slot.transform != nullptr;
        }
    }
}

// --- Lines

namespace {

// Samples have 14 bits, records 16.
HOT_LOOP void ReadPixels(const std::uint16_t* __restrict pixels, std::int32_t count,
                         ColorRecord* __restrict colors) {
    for (std::int32_t i = 0; i < count; ++i) {
        for (std::int32_t channel = 0; channel < 3; ++channel) {
            // 16383, the largest sample, becomes 65532. A larger one would lose its upper bits in
            // the cast: 16384 would become 0.
            colors[i].words[channel] = static_cast<std::uint16_t>(pixels[3 * i + channel] << 2);
        }
        colors[i].words[3] = 0;
    }
}

HOT_LOOP void WritePixels(const ColorRecord* __restrict colors, std::int32_t count,
                          std::uint16_t* __restrict pixels) {
    for (std::int32_t i = 0; i < count; ++i) {
        for (std::int32_t channel = 0; channel < 3; ++channel) {
            // The two lowest bits are cut off, so 65535 gives 16383 and no result exceeds 14 bits.
            pixels[3 * i + channel] = colors[i].words[channel] >> 2;
        }
    }
}

// Samples per pixel, by which ConvertLine moves its pointers.
std::int32_t CountChannels(ColorType type) {
    return type == ColorType::Gray ? 1 : type == ColorType::RGB ? 3 : 4;
}

void ReadSamples(const std::uint16_t* samples, std::int32_t count, ColorType type, ColorRecord* colors) {
    if (type == ColorType::RGB) return ReadPixels(samples, count, colors);
    for (std::int32_t i = 0; i < count; ++i) {
        // Gray goes into the first word; the braces set the other words to zero.
        colors[i] = {{static_cast<std::uint16_t>(samples[i] << 2)}};
    }
}

void WriteSamples(const ColorRecord* colors, std::int32_t count, ColorType type, std::uint16_t* samples) {
    if (type == ColorType::RGB) return WritePixels(colors, count, samples);
    for (std::int32_t i = 0; i < count; ++i) {
        samples[i] = colors[i].words[0] >> 2;
    }
}

// Inks have 8 bits.
HOT_LOOP void WriteSamples(const ColorRecord* __restrict colors, std::int32_t count, ColorType,
                           std::uint8_t* __restrict inks) {
    // Output of bytes selects this overload, which writes four inks per pixel. The lower half of a
    // word is cut off, not rounded: 65535 gives 255, and 511 gives 1.
    for (std::int32_t i = 0; i < count; ++i) {
        for (std::int32_t ink = 0; ink < 4; ++ink) {
            inks[4 * i + ink] = static_cast<std::uint8_t>(colors[i].words[ink] >> 8);
        }
    }
}

}  // namespace

CICMColorManager::TransformPointer CICMColorManager::GetTransform(ColorTarget target, ColorKind colorKind) {
    const CTransformLock lock(*this);
    // The pointer is copied under the lock. A setter may then empty the slot while a line is being
    // converted, and the transform lives until that line is done.
    return PrepareTransform(target, colorKind) ? GetTransformSlot(target, colorKind)->transform : nullptr;
}

// Passes a line through the transform in pieces; false when there is none for such colours.
template <class Sample>
bool CICMColorManager::ConvertLine(ColorTarget target, ColorKind colorKind, std::int32_t count,
                                   ColorType inputType, const std::uint16_t* input, ColorType outputType,
                                   Sample* output) {
    // Fetched once for the whole line, so a setting that changes meanwhile cannot split it.
    const TransformPointer transform = GetTransform(target, colorKind);
    if (!transform) return false;
    ColorRecord colors[kMaximumPiece];
    ColorRecord converted[kMaximumPiece];
    while (count > 0) {
        // 2500 pixels go through as 1024, 1024 and 452. A count of 0 skips the loop and still
        // gives true if there is a transform.
        const std::int32_t length = std::min(kMaximumPiece, count);
        // The piece is copied out before anything is written, so input and output may be the same
        // array, as they are for RGBToRGB and GrayToGray.
        ReadSamples(input, length, inputType, colors);
        if (!transform->Translate({colors, std::size_t(length)}, inputType, converted, outputType))
            return false;
        WriteSamples(converted, length, outputType, output);
        // The steps differ by type: 1024 pixels from RGB to CMYK move the input by 3072 samples
        // and the output by 4096.
        input += CountChannels(inputType) * length;
        output += CountChannels(outputType) * length;
        count -= length;
    }
    return true;
}

void CICMColorManager::RGBToRGB(ColorTarget target, std::uint16_t* pixels, std::int32_t count,
                                ColorKind colorKind) {
    const bool isDone = ConvertLine(target, colorKind, count, ColorType::RGB, pixels, ColorType::RGB, pixels);
    // Without a print transform the pixels are at least taken to the RGB destination. The second
    // call has another target, so it cannot repeat itself; if it finds no transform either, the
    // pixels keep their values.
    if (!isDone && target == kPrintInRGB) RGBToRGB(kSourceDestination, pixels, count, kOutRGB);
}

void CICMColorManager::RGBToCMYK(ColorTarget target, const std::uint16_t* pixels, std::uint8_t* cmyk,
                                 std::int32_t count) {
    if (!ConvertLine(target, kOutCMYK, count, ColorType::RGB, pixels, ColorType::CMYK, cmyk)) {
        CColorManager::RGBToCMYK(target, pixels, cmyk, count);
    }
}

void CICMColorManager::GrayToGray(std::uint16_t* gray, std::int32_t count) {
    // The result can be ignored: without a transform the line keeps its gray values.
    ConvertLine(kSourceDestination, kOutGray, count, ColorType::Gray, gray, ColorType::Gray, gray);
}

void CICMColorManager::GrayToRGB(ColorTarget target, const std::uint16_t* gray, std::uint16_t* pixels,
                                 std::int32_t count) {
    // The result has an array of its own, so doing nothing would leave it unfilled; the base class
    // takes over.
    if (!ConvertLine(target, kOutGray, count, ColorType::Gray, gray, ColorType::RGB, pixels)) {
        CColorManager::GrayToRGB(target, gray, pixels, count);
    }
}

// --- Conversions between named profiles

std::vector<CICMColorManager::ProfilePointer> CICMColorManager::OpenProfilesOfWorld(
    const CColorWorld& world) {
    std::vector<ProfilePointer> profiles;
    for (std::int32_t i = 0; i < world.GetProfileCount(); ++i) {
        // Null is kept for a profile that doesn't open, so positions still match those in the
        // world.
        profiles.push_back(OpenProfile(world.GetProfileAt(i)));
    }
    return profiles;
}

CICMColorManager::TransformPointer CICMColorManager::BuildColorWorld(
    const CColorWorld& world, const std::vector<ProfilePointer>& profiles) {
    if (std::ranges::count(profiles, nullptr) > 0) return nullptr;
    std::vector<const CColorProfile*> way;
    std::vector<std::uint32_t> intents;
    for (const ProfilePointer& profile : profiles) {
        // The size before the push is this profile's position in the world.
        const std::int32_t intent = world.GetIntentAt(static_cast<std::int32_t>(way.size()));
        way.push_back(profile.get());
        // kProfileOwnIntent is no real intent, so the one in the profile's header takes its place.
        intents.push_back(intent == kProfileOwnIntent ? profile->GetHeader().renderingIntent
                                                      : static_cast<std::uint32_t>(intent));
    }
    return CColorTransform::Create(way, intents);
}

CICMColorManager::TransformPointer CICMColorManager::GetCachedTransform(const CColorWorld& world) {
    const CTransformLock lock(*this);
    // A placeholder may stand for another profile the next time.
    CColorWorld real;
    for (std::int32_t i = 0; i < world.GetProfileCount(); ++i) {
        // The copy with real names is the key of the cache. The same placeholder finds another
        // entry once it stands for another profile.
        real.AddProfile(ReplacePlaceholder(world.GetProfileAt(i)), world.GetIntentAt(i));
    }
    const auto found =
        std::ranges::find_if(m_colorWorlds, [&](const auto& cached) { return cached.world.IsEqual(real); });
    if (found != m_colorWorlds.end()) return found->transform;
    std::vector<ProfilePointer> profiles = OpenProfilesOfWorld(real);
    TransformPointer transform = BuildColorWorld(real, profiles);
    // Failures aren't kept, so a world that couldn't be linked is tried again at the next call.
    if (transform) m_colorWorlds.push_back({real, transform, std::move(profiles)});
    return transform;
}

template <class Sample>
void CICMColorManager::ApplyWorldTo(const CColorWorld& world, Sample* pixels, std::int32_t count) {
    // Bytes are shifted by 8 and 16-bit samples by 0: a byte of 200 becomes 51200 and, if
    // unchanged, 200 again. Samples use their full 16 bits here, unlike the 14 bits of the lines
    // above.
    constexpr int kShift = 16 - 8 * static_cast<int>(sizeof(Sample));
    if (!pixels || count <= 0) return;
    const TransformPointer transform = GetCachedTransform(world);
    if (!transform) return;
    std::vector<ColorRecord> colors(static_cast<std::size_t>(std::min(count, kMaximumPiece)));
    for (std::int32_t start = 0; start < count; start += kMaximumPiece) {
        const std::int32_t length = std::min(kMaximumPiece, count - start);
        // The product is calculated in ptrdiff_t, because 3 * start leaves 32 bits once start
        // passes about 715 million.
        Sample* piece = pixels + std::ptrdiff_t{3} * start;
        for (std::int32_t i = 0; i < length; ++i) {
            for (std::int32_t channel = 0; channel < 3; ++channel) {
                colors[i].words[channel] = static_cast<std::uint16_t>(piece[3 * i + channel] << kShift);
            }
        }
        const std::span<const ColorRecord> input(colors.data(), static_cast<std::size_t>(length));
        // Input and output are the same buffer, so Translate must be able to work in place.
        if (!transform->Translate(input, ColorType::RGB, colors.data(), ColorType::RGB)) return;
        for (std::int32_t i = 0; i < length; ++i) {
            for (std::int32_t channel = 0; channel < 3; ++channel) {
                piece[3 * i + channel] = static_cast<Sample>(colors[i].words[channel] >> kShift);
            }
        }
    }
}

void CICMColorManager::ApplyColorWorld(const CColorWorld& world, std::uint16_t* pixels, std::int32_t count) {
    ApplyWorldTo(world, pixels, count);
}

void CICMColorManager::ApplyColorWorld8(const CColorWorld& world, std::uint8_t* pixels, std::int32_t count) {
    ApplyWorldTo(world, pixels, count);
}
