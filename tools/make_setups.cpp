// Makes the setups that the program ships: the default settings, fitted to each kind of film and to camera
// backs.
//
//     make_setups FOLDER
//
// The folders and the names of the files are those that the message catalogue gives them: the program finds
// its default setups by them.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/archives/xml_key_coder.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"

// What the engine asks of the application: there is none here.
std::uint16_t GetDebugValue(DebugValue) {
    return 0;
}
const char* GetLocalizedString(const char* defaultText, std::int32_t) {
    return defaultText;
}
void DebugLog(std::uint32_t, const char*, ...) {}

namespace {

// Images are converted to the user's working space and carry its profile.
void SetProfiles(CImageCorrection& correction) {
    const auto place = [](const char* key) { return CFileSpec(key, 0, 0, false, 0, 0); };
    correction.SetInputProfile(place(kDeviceProfileKey));
    correction.SetRGBProfile(place(kDefaultRGBKey));
    correction.SetCMYKProfile(place(kDefaultCMYKKey));
    correction.SetGrayProfile(place(kDefaultGrayKey));
    correction.SetConvert(true);
    correction.SetEmbedProfile(true);
}

void SetLevels(CImageCorrection& correction, const std::array<std::uint16_t, 3>& shadows,
               const std::array<std::uint16_t, 3>& highlights) {
    correction.SetShadow(0, *std::min_element(shadows.begin(), shadows.end()));
    correction.SetHighlight(0, *std::max_element(highlights.begin(), highlights.end()));
    for (std::int32_t c = 0; c < 3; ++c) {
        correction.SetShadow(c + 1, shadows[c]);
        correction.SetHighlight(c + 1, highlights[c]);
    }
}

// --- Slides

// Whites of slides are never quite clear, and scanners leave a little of their dark level in black. The
// default gamma is the one that the scanners' profiles undo.
void FitSlides(CImageCorrection& correction) {
    SetLevels(correction, {832, 832, 832}, {14400, 14400, 14400});
}

// --- Negatives

// Densities of red, green and blue.
using Densities = std::array<double, 3>;

// The levels of negative film count after the inversion.
std::array<std::uint16_t, 3> LevelsOf(const Densities& densities) {
    std::array<std::uint16_t, 3> levels;
    std::transform(densities.begin(), densities.end(), levels.begin(), [](double density) {
        return static_cast<std::uint16_t>(std::lround(16383 * std::pow(1 - std::pow(10, -density), 5)));
    });
    return levels;
}

void FitNegatives(CImageCorrection& correction, const Densities& darkest, const Densities& brightest) {
    SetLevels(correction, LevelsOf(darkest), LevelsOf(brightest));
    // Automatic levels have to take the colour of the film's base away, too.
    correction.SetRemoveCastShadow(true);
    correction.SetRemoveCastHighlight(true);
}

// The orange base lets little blue through.
void FitColorNegatives(CImageCorrection& correction) {
    correction.SetFilmType(kFilmColorNegative);
    FitNegatives(correction, {0.32, 0.77, 1.00}, {1.40, 1.94, 2.33});
    correction.SetGamma(1.9f);
    correction.SetContrast(-20);
}

void FitBlackWhiteNegatives(CImageCorrection& correction) {
    correction.SetFilmType(kFilmBlackWhiteNegative);
    FitNegatives(correction, {0.38, 0.38, 0.38}, {1.60, 1.60, 1.60});
    correction.SetGamma(1.4f);
    correction.SetContrast(-25);
    correction.SetMode(kModeGray);
}

// --- Camera backs

void FitCameras(CImageCorrection& correction) {
    correction.SetSourceKind(kSourceFile);
    correction.SetDefaults();
}

struct ShippedSetup {
    const char* file;
    void (*fit)(CImageCorrection&);
};

constexpr ShippedSetup kSetups[] = {
    {"Rolvenfax/Standard/Standard Positive.xml", FitSlides},
    {"Rolvenfax/Standard Negative/Standard Color Negative.xml", FitColorNegatives},
    {"Rolvenfax/Standard Negative/Standard B&W Negative.xml", FitBlackWhiteNegatives},
    {"Skarnvold/Standard/Standard Camera.xml", FitCameras},
};

bool Make(const ShippedSetup& setup, const std::filesystem::path& folder) {
    auto correction = std::make_unique<CImageCorrection>();
    SetProfiles(*correction);
    setup.fit(*correction);
    const CImageSetting setting(std::move(correction), std::make_unique<CImageDescription>());
    CXmlKeyCoder archive;
    archive.WriteObject("ImageSetting", &setting);
    CStreamMemory text;
    archive.SaveToStream(text, false);

    const std::filesystem::path path = folder / setup.file;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(text.GetBytes().data()), text.GetSize());
    file.close();
    if (!file) std::fprintf(stderr, "%s could not be written.\n", path.c_str());
    return !file.fail();
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fprintf(stderr, "Usage: make_setups FOLDER\n");
        return 2;
    }
    const std::filesystem::path folder = argv[1];
    const bool made = std::all_of(std::begin(kSetups), std::end(kSetups),
                                  [&](const ShippedSetup& setup) { return Make(setup, folder); });
    return made ? 0 : 1;
}
