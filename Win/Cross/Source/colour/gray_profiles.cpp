/*
 * Builds a grey input and a grey output profile for an RGB profile, element by element in the
 * big-endian layout of ICC files. MakeGrayProfiles first looks for a grey profile carried by the
 * RGB one; failing that, it creates both, fits the input curve and saves them. The output profile
 * stays linear and serves as the measure: the RGB neutrals and each trial gamma are translated
 * into it and compared. The fit changes the input profile in place, so it must come before saving.
 */
#include "Win/Cross/Source/colour/gray_profiles.h"

#include <array>
#include <cmath>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/text_helpers.h"
#include "platform/base/error.h"
#include "platform/base/file_system.h"
#include "platform/base/main_thread.h"
#include "platform/colour/color_transform.h"
#include "platform/colour/gray_carrier.h"
#include "platform/colour/profile_files.h"

namespace {

constexpr std::size_t kMaximumDescription = 92;
constexpr std::size_t kDescriptionSize = 105;
constexpr const char* kCopyright = "Made by LumiVista";

using Tones = std::array<ColorRecord, 256>;

// Elements begin with their type and four zero bytes.
std::string BeginElement(std::uint32_t type) {
    std::string element;
    // The highest byte goes first, whatever the byte order of the machine.
    for (int shift = 24; shift >= 0; shift -= 8) {
        element += static_cast<char>(type >> shift);
    }
    return element + std::string(4, '\0');
}

void AppendNumber(std::string& element, std::uint32_t number) {
    for (int shift = 24; shift >= 0; shift -= 8) {
        element += static_cast<char>(number >> shift);
    }
}

std::string MakeDescription(const CString& profileName) {
    const std::string text = CutText(profileName.String() + " Gray", kMaximumDescription);
    std::string element = BeginElement(ProfileSignature("desc"));
    // The count includes the closing zero: "Abc Gray" has 8 characters and is stored with 9.
    AppendNumber(element, static_cast<std::uint32_t>(text.size() + 1));
    element += text;
    // Fills up with zeros, which also close the text. The longest text just fits: 8 bytes of
    // element start, 4 of count, 92 of text and 1 zero make 105.
    element.resize(kDescriptionSize);
    return element;
}

std::string MakeWhitePoint() {
    std::string element = BeginElement(ProfileSignature("XYZ "));
    // These numbers have 16 bits after the point, so 0x00010000 is 1.0.
    for (const std::uint32_t part : {0x0000F353, 0x00010000, 0x000116CF}) {
        AppendNumber(element, part);
    }
    return element;
}

bool SetGrayProfileGamma(CColorProfile& profile, float gamma) {
    std::string element = BeginElement(ProfileSignature("curv"));
    // A count of 1 means that a single gamma follows instead of a table.
    AppendNumber(element, 1);
    // 8 bits after the point; two bytes fill the element up.
    AppendNumber(element, static_cast<std::uint32_t>(gamma * 256) << 16);
    return profile.SetElement(ProfileSignature("kTRC"), element);
}

// For a profile whose tones follow no gamma. The last one, white, isn't among them.
bool SetGrayProfileTones(CColorProfile& profile, const Tones& tones) {
    std::string element = BeginElement(ProfileSignature("curv"));
    // The count is 257. Entry i belongs to level i * 256, the same steps that TranslateTones uses,
    // so white would be level 65536 and has to be added by hand.
    AppendNumber(element, tones.size() + 1);
    const auto appendTone = [&element](std::uint16_t tone) {
        element += static_cast<char>(tone >> 8);
        element += static_cast<char>(tone);
    };
    for (const ColorRecord& tone : tones)
        appendTone(tone.words[0]);
    appendTone(UINT16_MAX);
    // 12 bytes of start and count and 514 of tones make 526; two more bring the element to a
    // multiple of 4.
    return profile.SetElement(ProfileSignature("kTRC"), element + std::string(2, '\0'));
}

std::shared_ptr<CColorProfile> CreateGrayProfile(const CString& profileName, bool input) {
    // The file name doesn't depend on the RGB profile, so the pair made for one takes the place of
    // the pair made for another.
    const CString path = GetColorDirectory() + "\\" + GetDefaultGrayProfileName(input);
    std::shared_ptr<CColorProfile> profile = CColorProfile::Open(path, CColorProfile::Access::Create);
    const ColorProfileHeader header = {
        .preferredCMM = ProfileSignature("MSFT"),
        .version = 0x02100000,
        .deviceClass = input ? ProfileSignature("scnr") : ProfileSignature("prtr"),
        .dataColorSpace = ProfileSignature("GRAY"),
        .connectionSpace = ProfileSignature("XYZ "),
        .platform = ProfileSignature("MSFT"),
        .manufacturer = ProfileSignature("none"),
        .illuminant = {0x0000F6D5, 0x00010000, 0x0000D32D},
        .creator = ProfileSignature("cLMV"),
    };
    const std::string copyright = BeginElement(ProfileSignature("text")) + kCopyright + '\0';
    // Stops at the first element that fails, and the unfinished profile is dropped. The input
    // gamma of 2.2 is only a start that FitGamma replaces; the output's 1.0 is final.
    const bool complete = profile->SetHeader(header) &&
                          profile->SetElement(ProfileSignature("desc"), MakeDescription(profileName)) &&
                          profile->SetElement(ProfileSignature("wtpt"), MakeWhitePoint()) &&
                          SetGrayProfileGamma(*profile, input ? 2.2F : 1.0F) &&
                          profile->SetElement(ProfileSignature("cprt"), copyright);
    return complete ? profile : nullptr;
}

bool SaveGrayProfile(const CColorProfile& profile, bool input) {
    // Only other programs need the files. Start-up has told the user of a home that cannot be written.
    if (!MakeColorDirectory() || !MayWriteInFolder(GetColorDirectory())) return true;
    if (profile.Save()) return true;
    // Whoever converts colours now must not wait for the user.
    PostToMainThread([input, error = GetLastError()] {
        SetLastError(error);
        ShowSystemErrorMessage(
            input ? GetLocalizedString("Registration of Tavrin input grayprofile failed!", 43012)
                  : GetLocalizedString("Registration of Tavrin output grayprofile failed!", 43015));
    });
    return false;
}

// What neutral tones of the first profile become in the second one.
bool TranslateTones(const CColorProfile& from, const CColorProfile& to, ColorType type, Tones& tones) {
    const CColorProfile* const way[] = {&from, &to};
    const std::uint32_t intents[] = {kPerceptual};
    const auto transform = CColorTransform::Create(way, intents, TransformUse::SingleColors);
    if (!transform) return false;
    for (std::size_t i = 0; i < tones.size(); ++i) {
        // Runs from 0 to 65280 in steps of 256.
        const auto level = static_cast<std::uint16_t>(i * 256);
        tones[i] = {{level, level, level, 0}};
    }
    // The results overwrite the neutral tones in the same array.
    return transform->Translate(tones, type, tones.data(), ColorType::Gray);
}

std::int32_t GetGrayError(const ColorRecord& wanted, const ColorRecord& fitted) {
    // The 16-bit words are widened to int first, so the difference may be negative.
    return wanted.words[0] - fitted.words[0];
}

float GetDistance(const Tones& wanted, const Tones& fitted) {
    float sum = 0;
    for (std::size_t i = 0; i < wanted.size(); ++i) {
        // As float, because one squared difference can reach about 4.3 billion, too much for
        // 32-bit int.
        const auto error = static_cast<float>(GetGrayError(wanted[i], fitted[i]));
        sum += error * error;
    }
    return sum;
}

bool FitGamma(const CColorProfile& rgbProfile, const GrayProfiles& profiles) {
    Tones wanted;
    if (!TranslateTones(rgbProfile, *profiles.output, ColorType::RGB, wanted)) return false;
    float bestGamma = 0;
    float leastDistance = 0;
    // Each trial writes its gamma into the input profile. After the loop the last trial is still
    // there, not the best, so the return below has to set the curve again.
    for (float gamma = 1.2F; gamma < 3.0F; gamma += 0.05F) {
        Tones tones;
        if (!SetGrayProfileGamma(*profiles.input, gamma) ||
            !TranslateTones(*profiles.input, *profiles.output, ColorType::Gray, tones)) {
            return false;
        }
        const float distance = GetDistance(wanted, tones);
        // A best gamma of 0 marks the first trial, whose distance is taken as it is. On a tie the
        // smaller gamma stays.
        if (bestGamma == 0 || distance < leastDistance) {
            bestGamma = gamma;
            leastDistance = distance;
        }
    }
    // A quarter of an 8-bit level, as the root of the mean square. It is that small for plain gammas only.
    constexpr float farthest = 257 / 4.0F;
    // Compares squares and so needs no root: 64.25 squared times 256 tones is 1,056,784. Above
    // that sum the wanted tones themselves become the curve, which works because they were
    // measured in the linear output profile.
    return leastDistance > farthest * farthest * static_cast<float>(wanted.size())
               ? SetGrayProfileTones(*profiles.input, wanted)
               : SetGrayProfileGamma(*profiles.input, bestGamma);
}

}  // namespace

GrayProfiles MakeGrayProfiles(const CColorProfile& rgbProfile, const CString& rgbProfileName) {
    // Both members share the carried profile, and no file is written.
    if (std::shared_ptr<CColorProfile> own = GetCarriedGrayProfile(rgbProfile))
        return {.input = own, .output = own};
    const GrayProfiles profiles = {CreateGrayProfile(rgbProfileName, true),
                                   CreateGrayProfile(rgbProfileName, false)};
    // The order counts: fitting needs both profiles, and saving needs the fitted curve. If any
    // step fails, the caller gets two null pointers, even if the input file was written already.
    if (profiles.input && profiles.output && FitGamma(rgbProfile, profiles) &&
        SaveGrayProfile(*profiles.input, true) && SaveGrayProfile(*profiles.output, false)) {
        return profiles;
    }
    DebugLog(kDebugLogColorManager, "FAILURE! GrayProfile building for %s err:%u",
             static_cast<const char*>(rgbProfileName), GetLastError());
    return {};
}

// Also the file name within the colour directory, so the two names must differ.
CString GetDefaultGrayProfileName(bool input) {
    return input ? GetLocalizedString("Korvelunde GrayProfile Input.icm", 43013)
                 : GetLocalizedString("Korvelunde GrayProfile Output.icm", 43014);
}
