#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "engine/colour/color_world.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/imagemodel/color_services.h"

class CXRect;

// How the whole system converts colours. The class itself works without any colour management: fixed
// formulas, and no profiles. The system's colour manager derives from it.
//
// Samples are 14-bit values in 16-bit words, and every count is in pixels. Any thread may convert while the
// user interface changes the settings.
class CColorManager : public CColorServices {
public:
    CColorManager() = default;
    CColorManager(const CColorManager&) = delete;
    CColorManager& operator=(const CColorManager&) = delete;

    // Whether there are profiles at all.
    virtual bool IsAvailable() const { return false; }
    // Also false while the service mode is on and, when one is asked for, without a current device.
    bool IsActive(bool requireDevice) const;

    // --- Lines ---

    void RGBToRGB(ColorTarget target, std::uint16_t* pixels, std::int32_t count,
                  ColorKind colorKind) override {}
    void GrayToGray(std::uint16_t* gray, std::int32_t count) override {}
    void GrayToRGB(ColorTarget target, const std::uint16_t* gray, std::uint16_t* pixels,
                   std::int32_t count) override;
    void RGBToCMYK(ColorTarget target, const std::uint16_t* pixels, std::uint8_t* cmyk,
                   std::int32_t count) override;
    void RGBToGray(const std::uint16_t* pixels, std::uint16_t* gray, std::int32_t count) override;
    void RGBToGrayWeighted(const float* weights, const std::uint16_t* pixels, std::uint16_t* gray,
                           std::int32_t count) override;
    void RGBToLineArt(const std::uint16_t* pixels, std::uint8_t* bits, std::int32_t count,
                      std::uint16_t threshold) override;
    void RGBToIntensityChromaLine(std::int32_t count, std::uint16_t* triples, std::uint16_t* intensities,
                                  const std::uint16_t* pixels) override;
    void IntensityChromaToRGBLine(std::int32_t count, const std::uint16_t* intensities,
                                  const std::uint16_t* triples, std::uint16_t* pixels) override;

    // Red, green and blue.
    static constexpr std::array<float, 3> GetGrayWeights() { return {0.299F, 0.587F, 0.114F}; }
    // Four words for each pixel; black is ignored.
    void CMYKToRGB(const std::uint16_t* cmyk, std::uint16_t* pixels, std::int32_t count) const;
    // The count is in words here.
    void CopyLine(const std::uint16_t* source, std::uint16_t* destination, std::int32_t count) const;
    void SplitChannels(const std::uint16_t* pixels, std::uint16_t* red, std::uint16_t* green,
                       std::uint16_t* blue, std::int32_t count) const;
    // One brightness and two opponent colours.
    void RGBToYcc(const std::uint16_t* pixels, std::int16_t* triples, std::int32_t count) const;
    void YccToRGB(const std::int16_t* triples, std::uint16_t* pixels, std::int32_t count) const;
    // L* from 0 to 100 becomes 0 to 16383; a* and b* are 64 for each unit around 8192.
    void RGBToLab(const std::uint16_t* pixels, std::uint16_t* lab, std::int32_t count) const;
    void LabToRGB(const std::uint16_t* lab, std::uint16_t* pixels, std::int32_t count) const;
    // An intensity, and the shares of red and blue.
    void RGBToIntensityChroma(const std::uint16_t* pixels, std::uint16_t* triples, std::int32_t count) const;
    void IntensityChromaToRGB(const std::uint16_t* triples, std::uint16_t* pixels, std::int32_t count) const;

    // --- Conversions between named profiles, in place ---

    // Full 16-bit samples, and bytes. Without such a conversion the pixels stay as they are.
    virtual void ApplyColorWorld(const CColorWorld& world, std::uint16_t* pixels, std::int32_t count) {}
    virtual void ApplyColorWorld8(const CColorWorld& world, std::uint8_t* pixels, std::int32_t count) {}

    // --- Profiles ---

    void SetConvert(bool convert) override;
    bool GetConvert() const;
    // True when a line can be converted that way now.
    virtual bool PrepareTransform(ColorTarget target, ColorKind colorKind) { return false; }

    ProfileCheck ValidateProfile(ProfileKind profileKind, CFileSpec& profile,
                                 std::string* name = nullptr) override {
        return ProfileCheck::kPlaceholder;
    }
    // -1 finds the kind that the profile is valid for.
    virtual CFileSpec ResolveProfile(const CFileSpec& profile, ProfileKind profileKind);
    CFileSpec ResolveProfileKey(const CFileSpec& profile, ProfileKind profileKind) override;
    static bool IsProfileKey(ProfileKind profileKind, const std::string& name);
    // True when it names a profile once its placeholder is replaced.
    bool ExpandProfileKey(const CFileSpec& profile);
    // The profile with that name, if it is there.
    virtual CFileSpec GetProfileFileLocation(const std::string& name) { return CFileSpec(); }

    // The setters return whether the setting changed.
    virtual bool SetInputProfile(const CFileSpec& profile);
    bool SetRGBProfile(const CFileSpec& profile) override;
    bool SetCMYKProfile(const CFileSpec& profile) override;
    bool SetGrayProfile(const CFileSpec& profile) override;
    virtual bool SetMonitorProfile(const CFileSpec& profile);
    bool SetProfileByName(ProfileKind profileKind, const std::string& name) override;
    CFileSpec GetProfileSetting(ProfileKind profileKind) const;
    CFileSpec GetResolvedProfileSetting(ProfileKind profileKind);
    CFileSpec GetMonitorProfile() const;
    // The setting's profile when it can be used now: an empty name otherwise.
    virtual CFileSpec GetProfile(ProfileKind profileKind) { return CFileSpec(); }

    // The profiles that the placeholders of the kinds 1 to 3 stand for. All colour managers share them.
    bool SetDefaultProfile(ProfileKind profileKind, const std::string& name);
    static CFileSpec GetDefaultProfile(ProfileKind profileKind);
    static std::string GetDefaultProfileName(ProfileKind profileKind) {
        return GetDefaultProfile(profileKind).GetName();
    }

    // Makes the profile of the monitor below the middle of the rectangle the monitor setting; true when that
    // is another one.
    virtual bool GetMonitorProfileAt(const CXRect& rectangle) { return false; }

    // --- Profiles in files ---

    bool GetProfileToEmbed(OutputMode outputMode, CFileSpec& profile, ProfileKind& profileKind) override;
    // Returns the profile's size, 0 when there is none, and writes its bytes when there is a stream.
    virtual std::int32_t FlattenProfile(CStream* stream, const CFileSpec& profile) { return 0; }
    std::int32_t FlattenResolvedProfile(const CFileSpec& profile, ProfileKind profileKind);
    std::int32_t FlattenResolvedProfileEx(CStream& stream, const CFileSpec& profile,
                                          ProfileKind profileKind) override;
    std::int32_t FlattenProfileToEmbed(OutputMode outputMode) override;
    std::int32_t FlattenProfileToEmbedEx(CStream& stream, OutputMode outputMode) override;
    // What windows offer: to embed a profile, and CMYK output.
    bool CanEmbedProfile(OutputMode outputMode);
    bool CanOutputCMYK();

    // --- The current device ---

    // A device's name is the system's after two letters for its kind: Sc for a film scanner, Cc for a
    // camera, Cb for a camera back. Unless it is forced, a call only tries the device.
    std::int32_t SelectDevice(const std::string& profileName, const std::string& deviceName, bool force);
    // Holds this device's profile against all calls of SelectDevice() that aren't forced.
    void ForceDevice(const std::string& deviceName, const std::string& profileName);
    void SetDeviceName(const std::string& name);
    std::string GetDeviceName() const;
    virtual bool IsSupportedDevice(const std::string& deviceName) const { return true; }
    // The ICC device class 'scnr' or 'cmra'; 0 without a device.
    std::uint32_t GetDeviceClass() const;
    // Empty without a device.
    std::string GetDeviceSystemName() const;

    virtual CFileSpec GetDeviceProfile();
    std::string GetDeviceProfileName() { return GetDeviceProfile().GetName(); }
    bool DeviceProfileAvailable() { return !GetDeviceProfileName().empty(); }
    void SetDeviceProfileByName(const std::string& profileName);
    // Which profile would apply to that device with that profile chosen. Nothing changes.
    CFileSpec SetDeviceProfile(const std::string& profileName, const std::string& deviceName);
    // Comes before the profile is registered; any result but 0 prevents that.
    virtual std::int32_t PrepareDeviceProfile() { return 0; }
    // Makes the profile known as that of the current device; 0 for success.
    virtual std::int32_t RegisterDeviceProfile(const std::string& profileName) { return 0; }

    // --- Profiles that change while the program runs ---

    // Ask the setup's colour page, and the device's profile, to be looked at again. Whoever has done it
    // clears the option.
    virtual bool GetOptionA() const { return false; }
    virtual bool GetOptionB() const { return false; }
    virtual void SetOptionA(bool on) {}
    virtual void SetOptionB(bool on) {}
    bool TakeOptionA();
    // True when conversions now begin with another device profile.
    bool CheckDeviceProfileChanged();

    // --- Locks ---

    // Keeps the settings, and all that is made from them, for the calling thread, which may lock again.
    virtual void LockTransforms() const {}
    // Gives back one lock of the calling thread. Nothing happens when it has none, so that whoever cleans up
    // after a thread may call it at any time.
    virtual void UnlockTransforms() const {}

protected:
    class CTransformLock {
    public:
        explicit CTransformLock(const CColorManager& manager) : m_manager(manager) {
            m_manager.LockTransforms();
        }
        ~CTransformLock() { m_manager.UnlockTransforms(); }
        CTransformLock(const CTransformLock&) = delete;
        CTransformLock& operator=(const CTransformLock&) = delete;

    private:
        const CColorManager& m_manager;
    };

    // What was made for a placeholder belongs to another profile when this has grown.
    static std::uint32_t CountDefaultProfileChanges();
    bool DeviceProfileChanged();
    // Another device may have the profile that a conversion lacked.
    virtual void ForgetFailedTransforms() {}

    bool m_bConvert = false;
    // The profile that ".dp:" stood for when a conversion last opened it.
    CFileSpec m_resolvedDeviceProfile;

private:
    std::int32_t SelectDeviceProfile(const std::string& profileName);
    bool ChangeSetting(CFileSpec& setting, const CFileSpec& profile);
    bool CallSetter(ProfileKind profileKind, const CFileSpec& profile);

    // By profile kind.
    std::array<CFileSpec, 4> m_settings;
    CFileSpec m_deviceProfile;
    CFileSpec m_monitorProfile;
    std::string m_deviceName;
    bool m_bDeviceForced = false;
};
