#pragma once

#include <array>
#include <memory>
#include <vector>

#include "Win/Cross/Source/colour/gray_profiles.h"
#include "engine/colour/color_manager.h"
#include "platform/base/string.h"
#include "platform/base/sync.h"
#include "platform/colour/color_transform.h"
#include "platform/window/desktop.h"

// Converts colours with the profiles that are installed for this user. The application owns one; background
// jobs have their own.
//
// Transforms are made when the first line needs them, and are kept until a setting changes or the next
// CProfileHold finds other profiles. One lock guards the settings and all that is made from them. Nobody asks
// the user anything while holding it.
class CICMColorManager : public CColorManager {
public:
    CICMColorManager();
    // Installs the program's own profiles first.
    explicit CICMColorManager(const CString& applicationFolder);
    ~CICMColorManager() override;

    bool IsAvailable() const override { return true; }
    // Profiles can be looked up as soon as it exists.
    bool IsReady() const { return true; }

    // --- Lines ---

    bool PrepareTransform(ColorTarget target, ColorKind colorKind) override;
    void RGBToRGB(ColorTarget target, std::uint16_t* pixels, std::int32_t count,
                  ColorKind colorKind) override;
    void RGBToCMYK(ColorTarget target, const std::uint16_t* pixels, std::uint8_t* cmyk,
                   std::int32_t count) override;
    bool CanMakeInks() override { return PrepareTransform(kSourceDestination, kOutCMYK); }
    void GrayToGray(std::uint16_t* gray, std::int32_t count) override;
    void GrayToRGB(ColorTarget target, const std::uint16_t* gray, std::uint16_t* pixels,
                   std::int32_t count) override;
    void ApplyColorWorld(const CColorWorld& world, std::uint16_t* pixels, std::int32_t count) override;
    void ApplyColorWorld8(const CColorWorld& world, std::uint8_t* pixels, std::int32_t count) override;

    // --- Profiles ---

    ProfileCheck ValidateProfile(ProfileKind profileKind, CFileSpec& profile,
                                 std::string* name = nullptr) override;
    CFileSpec ResolveProfile(const CFileSpec& profile, ProfileKind profileKind) override;
    bool GetProfileToEmbed(OutputMode outputMode, CFileSpec& profile, ProfileKind& profileKind) override;
    CFileSpec GetProfile(ProfileKind profileKind) override;
    CFileSpec GetProfileFileLocation(const std::string& name) override;
    std::int32_t FlattenProfile(CStream* stream, const CFileSpec& profile) override;
    bool SetInputProfile(const CFileSpec& profile) override;
    bool SetRGBProfile(const CFileSpec& profile) override;
    bool SetCMYKProfile(const CFileSpec& profile) override;
    bool SetGrayProfile(const CFileSpec& profile) override;
    bool SetMonitorProfile(const CFileSpec& profile) override;
    void HoldProfiles() override;
    void ReleaseProfiles() override;

    // --- The current device ---

    bool IsSupportedDevice(const std::string& deviceName) const override;
    CFileSpec GetDeviceProfile() override;
    std::int32_t RegisterDeviceProfile(const std::string& profileName) override;
    // Whether a setup's text names a profile as that of a device.
    static bool IsDeviceProfileName(const CString& text);
    // The name that was last found for the device, unless a refresh is asked for. 0 when the name is fresh.
    std::int32_t GetCurrentDeviceProfileName(CString& name, bool refresh);
    // The first of the device's profiles, read anew.
    CString RefreshAssociatedProfile();
    // For code that asks for the device's profile many times in a row: on, it is looked up once.
    void SetDeviceProfileCaching(bool enable);
    // Where users of some desktops give devices their profiles. This one has no such panel: the result is the
    // error code for that.
    static std::uint32_t OpenScannersAndCamerasPanel();

    bool GetOptionA() const override { return m_optionA; }
    bool GetOptionB() const override { return m_optionB; }
    void SetOptionA(bool on) override { m_optionA = on; }
    void SetOptionB(bool on) override { m_optionB = on; }

    // --- Monitors; for the main thread ---

    bool GetMonitorProfileAt(const CXRect& rectangle) override;
    // Whether the main window has left the monitor that colours are shown for.
    bool MonitorChanged() const;
    // False when one could not be made.
    bool RebuildDisplayTransforms();

    void LockTransforms() const override { m_mutex.Lock(); }
    void UnlockTransforms() const override { m_mutex.Unlock(); }

private:
    using ProfilePointer = std::shared_ptr<const CColorProfile>;
    // Shared with the lines that are being converted, which hold no lock.
    using TransformPointer = std::shared_ptr<const CColorTransform>;

    struct Slot {
        TransformPointer transform;
        std::vector<ProfilePointer> profiles;
        // A transform that could not be made isn't tried again until a setting changes.
        bool prepared = false;
    };
    struct CCachedColorWorld {
        CColorWorld world;
        TransformPointer transform;
        std::vector<ProfilePointer> profiles;
    };
    struct HeldProfile {
        std::string name;
        ProfilePointer profile;
    };

    Slot* GetTransformSlot(ColorTarget target, ColorKind colorKind);
    bool GetPreparedFlag(ColorTarget target, ColorKind colorKind);
    bool HasProfiles(ColorTarget target, ColorKind colorKind);
    bool BuildTransform(ColorTarget target, ColorKind colorKind);
    std::vector<ProfilePointer> OpenProfilesOfTransform(ColorTarget target, ColorKind colorKind);
    void DropTransform(ColorKind colorKind, ColorTarget target);
    void ForgetFailedTransforms() override;
    void ForgetChangedProfiles();

    TransformPointer GetTransform(ColorTarget target, ColorKind colorKind);
    template <class Sample>
    bool ConvertLine(ColorTarget target, ColorKind colorKind, std::int32_t count, ColorType inputType,
                     const std::uint16_t* input, ColorType outputType, Sample* output);

    std::vector<ProfilePointer> OpenProfilesOfWorld(const CColorWorld& world);
    static TransformPointer BuildColorWorld(const CColorWorld& world,
                                            const std::vector<ProfilePointer>& profiles);
    TransformPointer GetCachedTransform(const CColorWorld& world);
    template <class Sample>
    void ApplyWorldTo(const CColorWorld& world, Sample* pixels, std::int32_t count);

    // The profile that a placeholder stands for now; any other profile as it is.
    CFileSpec ReplacePlaceholder(const CFileSpec& profile);
    ProfilePointer OpenProfile(const CFileSpec& profile);
    ProfilePointer ReadProfile(const CFileSpec& profile);
    ProfilePointer OpenMonitorProfile();
    ProfilePointer BuildGrayInputProfile();

    mutable CMutex m_mutex;
    CString FindDeviceProfile(const CString& deviceName);

    // By target and colour kind: destination, soft proof, display, and a print in RGB.
    std::array<std::array<Slot, 3>, 4> m_transforms;
    std::uint32_t m_defaultProfileChanges = 0;
    std::vector<CCachedColorWorld> m_colorWorlds;
    GrayProfiles m_grayProfiles;
    // What they were made from.
    ProfilePointer m_grayProfilesSource;
    std::int32_t m_holdCount = 0;
    // Those that were opened during the hold, by the names that were asked for.
    std::vector<HeldProfile> m_heldProfiles;

    bool m_bCacheDeviceProfile = false;
    std::int32_t m_nRequestDeviceProfile = 0;
    CString m_cachedDeviceProfile;
    CString m_associatedProfile;
    // The profile of the last device whose association could not be stored.
    CString m_unstoredProfile;
    CString m_deviceOfUnstoredProfile;
    // The one that display transforms are made for.
    Monitor m_monitor;
    std::atomic<bool> m_optionA = false;
    std::atomic<bool> m_optionB = false;
};
