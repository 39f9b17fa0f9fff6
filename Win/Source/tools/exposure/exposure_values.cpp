/*
 * Builds the lists of shutter times and apertures from runs of consecutive string ids, each ended
 * by the text "-1".
 */
#include "Win/Source/tools/exposure/exposure_values.h"

#include "engine/foundation/application/application_services.h"

namespace {

constexpr std::int32_t kFullStopTexts = 7000;
constexpr std::int32_t kThirdStopTexts = 7017;
constexpr std::int32_t kApertureTexts = 7064;
constexpr std::int32_t kLongestShutterCode = 45;

std::vector<ExposureValue> LoadValues(std::int32_t stringId, std::int32_t code, std::int32_t step) {
    constexpr char end[] = "-1";
    std::vector<ExposureValue> values;
    // The code moves with the id, so the order of the texts gives their codes: full stops get 45,
    // 42, 39, thirds 45, 44, 43.
    for (CString text; (text = GetLocalizedString(end, stringId)) != end; ++stringId, code += step)
        values.push_back({code, text});
    return values;
}

}  // namespace

std::vector<ExposureValue> GetShutterValues(bool thirdStops) {
    return LoadValues(thirdStops ? kThirdStopTexts : kFullStopTexts, kLongestShutterCode,
                      thirdStops ? -1 : -3);
}

std::vector<ExposureValue> GetApertureValues() {
    return LoadValues(kApertureTexts, 0, 1);
}
