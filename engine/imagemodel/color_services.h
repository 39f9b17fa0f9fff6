// What corrections, line handlers and documents ask of colour management. The colour manager derives from it
// and is not owned.
//
// Samples are 14-bit values in 16-bit words, a pixel is red, green and blue, and every count is in pixels.
// A conversion whose transform cannot be made leaves the line as it is or falls back to a plain formula.
#pragma once

#include <cstdint>
#include <string>

#include "engine/imagemodel/image_kinds.h"

class CFileSpec;
class CStream;

// Where a conversion leads.
enum ColorTarget : std::int32_t {
    // From the input profile to the monitor.
    kSourceSystem = 0,
    kSourceEdit = 1,
    // To the output profile of the colour kind.
    kSourceDestination = 2,
    // To the output profile and on to the monitor.
    kSoftProof = 3,
    // To the CMYK profile and on to the RGB one: a print for files that hold no inks. Straight to the RGB
    // profile when there is no such way.
    kPrintInRGB = 4,
};

// The colours of a conversion's output.
enum ColorKind : std::int32_t { kOutDontCare = 0, kOutCMYK = 1, kOutRGB = 2, kOutGray = 3 };

// The settings that name profiles.
enum ProfileKind : std::int32_t {
    kProfileInput = 0,
    kProfileRGB = 1,
    kProfileCMYK = 2,
    kProfileGray = 3,
};

enum class ProfileCheck : std::int16_t {
    // The name stands for a default profile and was left alone.
    kPlaceholder = -1,
    // There is no colour management to check with.
    kUnchecked = 0,
    // The name was checked, and cleared if the profile cannot be opened.
    kChecked = 1,
};

// Names that settings hold in place of a profile's file name. Stored files hold them, too.
inline constexpr const char* kDeviceProfileKey = ".dp:";
inline constexpr const char* kDefaultRGBKey = ".dfR:";
inline constexpr const char* kDefaultCMYKKey = ".dfC:";
inline constexpr const char* kDefaultGrayKey = ".dfG:";
inline constexpr const char* kMonitorProfileKey = ".dMonitor";
// The grey profile that is made from the input profile.
inline constexpr const char* kGrayInputKey = ".dGrayInput:";

class CColorServices {
public:
    virtual ~CColorServices() = default;

    // --- Lines ---

    // In place.
    virtual void RGBToRGB(ColorTarget target, std::uint16_t* pixels, std::int32_t count,
                          ColorKind colorKind) = 0;
    // The grey values may lie over the pixels.
    virtual void RGBToGray(const std::uint16_t* pixels, std::uint16_t* gray, std::int32_t count) = 0;
    // In place, through the transform of grey output.
    virtual void GrayToGray(std::uint16_t* gray, std::int32_t count) = 0;
    virtual void GrayToRGB(ColorTarget target, const std::uint16_t* gray, std::uint16_t* pixels,
                           std::int32_t count) = 0;
    // Four bytes for each pixel.
    virtual void RGBToCMYK(ColorTarget target, const std::uint16_t* pixels, std::uint8_t* cmyk,
                           std::int32_t count) = 0;
    // False where there are profiles, but none for inks: nobody wants to print what the plain formula gives.
    virtual bool CanMakeInks() { return true; }
    // One bit for each pixel, the first in the most significant bit; set above the threshold, which is an
    // 8-bit level. Bits after the last pixel stay as they are.
    virtual void RGBToLineArt(const std::uint16_t* pixels, std::uint8_t* bits, std::int32_t count,
                              std::uint16_t threshold) = 0;
    // Three weights, or null for those of luminance.
    virtual void RGBToGrayWeighted(const float* weights, const std::uint16_t* pixels, std::uint16_t* gray,
                                   std::int32_t count) = 0;

    // Split pixels into an intensity and a triple of luminance, red fraction and blue fraction, and join
    // intensities and shares again. Sharpening works on them.
    virtual void RGBToIntensityChromaLine(std::int32_t count, std::uint16_t* triples,
                                          std::uint16_t* intensities, const std::uint16_t* pixels) = 0;
    virtual void IntensityChromaToRGBLine(std::int32_t count, const std::uint16_t* intensities,
                                          const std::uint16_t* triples, std::uint16_t* pixels) = 0;

    // --- Profiles ---

    // Whether output goes through the output profiles.
    virtual void SetConvert(bool convert) = 0;
    // Clears the name of a profile that cannot be opened. Passes back the profile's own name on request.
    virtual ProfileCheck ValidateProfile(ProfileKind profileKind, CFileSpec& profile,
                                         std::string* name = nullptr) = 0;
    // The setters return whether the profile changed.
    virtual bool SetProfileByName(ProfileKind profileKind, const std::string& name) = 0;
    virtual bool SetRGBProfile(const CFileSpec& profile) = 0;
    virtual bool SetCMYKProfile(const CFileSpec& profile) = 0;
    virtual bool SetGrayProfile(const CFileSpec& profile) = 0;
    // The profile that a placeholder stands for now; any other profile as it is.
    virtual CFileSpec ResolveProfileKey(const CFileSpec& profile, ProfileKind profileKind) = 0;

    // Names the profile that an image of this output type carries; false when it carries none.
    virtual bool GetProfileToEmbed(OutputMode outputMode, CFileSpec& profile, ProfileKind& profileKind) = 0;
    // Writes the profile's bytes and returns their number.
    virtual std::int32_t FlattenResolvedProfileEx(CStream& stream, const CFileSpec& profile,
                                                  ProfileKind profileKind) = 0;
    // The size of the profile that an image of this output type carries, 0 for none; and the same, writing
    // the profile.
    virtual std::int32_t FlattenProfileToEmbed(OutputMode outputMode) = 0;
    virtual std::int32_t FlattenProfileToEmbedEx(CStream& stream, OutputMode outputMode) = 0;

    // For CProfileHold.
    virtual void HoldProfiles() {}
    virtual void ReleaseProfiles() {}
};

// Whoever converts a picture, or writes one with its profile, holds the profiles until the end. The colours
// then begin with the profiles as their files are now, and no change of these files or of the default
// profiles reaches them: a picture carries the very profile that it was converted with.
class CProfileHold {
public:
    explicit CProfileHold(CColorServices* colors) : m_colors(colors) {
        if (m_colors) m_colors->HoldProfiles();
    }
    ~CProfileHold() {
        if (m_colors) m_colors->ReleaseProfiles();
    }
    CProfileHold(const CProfileHold&) = delete;
    CProfileHold& operator=(const CProfileHold&) = delete;

private:
    CColorServices* m_colors;
};
