// Colour profiles, which come from the desktop, from images and from makers of devices.
#include "platform/colour/color_profile.h"
#include "platform/colour/color_transform.h"
#include "tests/fuzz/fuzzing.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/shipped_profiles.h"

namespace {

// Opens damaged bytes as a colour profile, converts colours between it and sRGB in both
// directions, and then changes its header and its description. CColorProfile::Open is given a
// path, so each input replaces one file in this folder, while the sRGB profile is opened once and
// kept. The seeds are the shipped profiles below 100,000 bytes.
const TemporaryFolder folder;

void Convert(const CColorProfile& from, const CColorProfile& to) {
    const CColorProfile* const way[] = {&from, &to};
    const std::uint32_t intents[] = {kPerceptual};
    for (const TransformUse use : {TransformUse::Lines, TransformUse::SingleColors}) {
        const auto transform = CColorTransform::Create(way, intents, use);
        // A damaged profile may give no transform for one use and still give one for the other.
        if (!transform) continue;
        std::vector<ColorRecord> colors(20, {{1000, 40000, 65535, 7}});
        // The result is written over the colours it was made from, so the second and third output
        // types start from the previous result.
        for (const ColorType output : {ColorType::Gray, ColorType::RGB, ColorType::CMYK})
            transform->Translate(colors, transform->GetInputType(), colors.data(), output);
    }
}

}  // namespace

std::vector<std::string> MakeSeeds() {
    std::vector<std::string> seeds;
    for (const auto& entry : std::filesystem::directory_iterator(HostPath(ShippedProfile("")))) {
        std::ifstream file(entry.path(), std::ios::binary);
        std::string bytes{std::istreambuf_iterator<char>(file), {}};
        if (bytes.size() < 100000) seeds.push_back(std::move(bytes));
    }
    return seeds;
}

void ReadDamaged(std::string_view data) {
    folder.Write("profile.icc", std::string(data));
    static const auto standard = CColorProfile::Open(ShippedProfile("sRGB Profile.icc"));
    const auto profile = CColorProfile::Open(folder.Program("profile.icc"), CColorProfile::Access::Write);
    if (!profile) return;
    Convert(*profile, *standard);
    Convert(*standard, *profile);
    profile->SetHeader(profile->GetHeader());
    profile->SetElement(ProfileSignature("desc"), "A text");
}
