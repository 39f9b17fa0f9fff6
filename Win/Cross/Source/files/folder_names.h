#pragma once

// Folders of stored settings. They are the same in every language, so that files are found again.
inline constexpr const char* kSettingsFolderName = "Settings";
inline constexpr const char* kBatchPresetsFolderName = "Batch Presets";
inline constexpr const char* kDevicesFolderName = "Devices";
