/*
 * Turns a file into values that a test can compare. A .qvx file gives one text for each of its
 * settings, with the current one kept apart from the rest, and its byline, caption, approval and
 * capture date; any other file gives its plain bytes. The text of a setting comes from the key
 * coder, so two of them can be compared line by line and only the differences listed.
 */
#include "tests/fuzz/random_user/watched_file.h"

#include <fstream>
#include <sstream>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/path.h"

std::string DescribeLook(const CImageCorrection& correction, const CImageDescription& description) {
    CImageDescription image;
    image.TakeOver(description);
    image.SetFrame(kFrame24x36, -1);
    image.SetMetric(true);
    CStreamMemory copied;
    WriteSettingsToKeyCoder(&correction, &copied, &image);
    CImageCorrection look;
    // Writing and reading back gives a copy that can be changed, since the correction is const.
    // The profiles are then emptied before the second writing, which makes the text.
    ReadSettingsFromKeyCoder(&copied, &look, &image);
    look.SetInputProfile({});
    look.SetRGBProfile({});
    look.SetCMYKProfile({});
    look.SetGrayProfile({});
    CStreamMemory text;
    WriteSettingsToKeyCoder(&look, &text, &image);
    return {text.GetBytes().begin(), text.GetBytes().end()};
}

std::string CompareLooks(const std::string& now, const std::string& before) {
    std::istringstream left(now), right(before);
    std::string text;
    std::string key;
    // Lines are paired by position until the shorter text ends. The key is the line before:
    // "Contrast", "10" against "Contrast", "12" gives "Contrast: 10 for 12".
    for (std::string a, b; std::getline(left, a) && std::getline(right, b); key = a)
        if (a != b) text += "\n" + key + ": " + a + " for " + b;
    return text;
}

WatchedFile ReadWatchedFile(const std::filesystem::path& path) {
    WatchedFile contents;
    if (path.extension() != ".qvx") {
        std::ifstream file(path, std::ios::binary);
        contents.bytes.assign(std::istreambuf_iterator<char>(file), {});
        return contents;
    }
    CRawImageFile file(MakeFileSpec(ProgramPath(path.string())));
    for (int index = 0; index < file.GetSettingCount(); ++index) {
        const CImageSetting& setting = *file.GetSetting(index);
        std::string look = DescribeLook(*setting.GetCorrection(), *setting.GetDescription());
        if (index == file.GetCurrentIndex())
            contents.look = std::move(look);
        else
            contents.otherLooks.insert(std::move(look));
    }
    file.LoadIPTC();
    contents.byline = file.GetIPTCTag(CTagIPTC::kByline).GetText();
    contents.caption = file.GetIPTCTag(CTagIPTC::kCaption).GetText();
    contents.isApproved = file.IsApproved();
    const CDateTime date = file.GetCaptureDate();
    std::ostringstream text;
    // Nothing is padded, so a date reads like 2024-3-5 7:4:9.
    text << date.GetYear() << '-' << int(date.GetMonth()) << '-' << int(date.GetDay()) << ' '
         << int(date.GetHour()) << ':' << int(date.GetMinute()) << ':' << int(date.GetSecond());
    contents.captureDate = text.str();
    return contents;
}
