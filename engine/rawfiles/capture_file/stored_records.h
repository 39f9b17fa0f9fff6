// The settings and the source record as the tags of a raw capture file hold them, in the forms of all
// generations. Every size in them is checked against the tag.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/capture_file/source_info.h"

class CImageFileDirectory;

using SettingList = std::vector<std::unique_ptr<CImageSetting>>;

struct StoredSettings {
    SettingList settings;
    // Nothing when the file has no settings.
    std::optional<std::int32_t> currentIndex;
    // The oldest files have one setting, without a name and dates.
    bool isOldestForm = false;
};

// Nothing when they are damaged.
std::optional<StoredSettings> ReadStoredSettings(const CImageFileDirectory& directory);
// In the keyed and in the binary form.
bool WriteStoredSettings(CImageFileDirectory& directory, const SettingList& settings,
                         std::int32_t currentIndex);

// Nothing when there is none, or it is damaged.
std::optional<CSourceInfo> ReadStoredSourceInfo(const CImageFileDirectory& directory);
// Leaves the record as it is when there is none.
void ReadSizedRecord(const CImageFileDirectory& directory, std::uint16_t tag, CStreamable& record);
bool WriteSizedRecord(CImageFileDirectory& directory, std::uint16_t tag, const CStreamable& record);

// False when writing these records again would lose something: they are damaged, or newer than ours.
bool AreRecordsUnderstood(const CImageFileDirectory& directory);
