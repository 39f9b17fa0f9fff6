/*
 * Builds the lists that pair each value of a setting with the text shown for it. The lists are
 * made anew on each call, so localized texts are looked up at that time. BindChoice shows the
 * entries in the order given here but stores their numbers, so reordering a list does not change
 * stored settings.
 */
#include "Win/Source/setups/forms/setting_choices.h"

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/imagemodel/image_kinds.h"

Choices GetFilmTypeChoices() {
    return {{GetLocalizedString("Positive", 62085), kFilmPositive},
            {GetLocalizedString("Color negative", 62086), kFilmColorNegative},
            {GetLocalizedString("Black-and-white negative", 62087), kFilmBlackWhiteNegative}};
}

Choices GetOutputModeChoices() {
    return {{GetLocalizedString("RGB", 62088), kModeRGB},
            {GetLocalizedString("RGB 16 bit", 62089), kModeRGB16},
            {GetLocalizedString("CMYK", 62090), kModeCMYK},
            {GetLocalizedString("Grayscale", 62091), kModeGray},
            {GetLocalizedString("Grayscale 16 bit", 62092), kModeGray16},
            {GetLocalizedString("Lineart", 62093), kModeLineArt}};
}

Choices GetEndPointChoices() {
    return {{GetLocalizedString("Stay at the dot", 62094), kEndStaysAtDot},
            {GetLocalizedString("Run on to black or white", 62095), kEndRunsOn},
            {GetLocalizedString("Become black or white", 62096), kEndIsBlackOrWhite}};
}

Choices GetPickerSizeChoices() {
    return {{"1 x 1", 0}, {"3 x 3", 1}, {"5 x 5", 2}};
}

Choices GetApertureChoices() {
    constexpr const char* stops[] = {"2", "2.8", "4", "5.6", "8", "11", "16", "22", "32", "45", "64", "90"};
    // Nothing follows the last full stop, so 12 stops give 3 * 11 = 33 as the last index and 34
    // entries.
    constexpr int last = 3 * (std::size(stops) - 1);
    Choices choices;
    // The quotient picks the stop and the remainder the number of plus signs: 7 gives "4+" and 33
    // gives "90".
    for (int index = 0; index <= last; ++index)
        choices.push_back({(stops[index / 3] + std::string(index % 3, '+')).c_str(), index});
    return choices;
}

CFileSpec MakeProfileSpec(const std::string& name) {
    CFileSpec profile;
    profile.SetName(name);
    return profile;
}
