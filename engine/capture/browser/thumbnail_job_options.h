#pragma once

#include <array>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/capture/browser/crop_fractions.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/neutralization.h"

// In the order of the Modify dialog's list.
enum class JobSettingMode : std::int32_t { kAdd = 0, kAddAsDefault = 1, kUpdateDefault = 2 };
enum class JobProcessing : std::int32_t { kNone = 0, kProcess = 1, kUnprocess = 2 };

// What a run over many raw files changes in each. The thumbnail handler owns it, and the Modify dialog fills
// it in.
struct CThumbnailJobOptions {
    JobScope m_JobScope = JobScope::kSelected;
    // For JobScope::kNamedFile.
    CFileSpec m_ScopeFile;
    // Those that the user was told the number of, and when. Later ones aren't meant.
    std::set<std::string> m_CountedFiles;
    CDateTime m_CountedAt;
    bool m_bRedrawSelection = false;

    bool m_bApplySetting = false;
    JobSettingMode m_SettingMode = JobSettingMode::kAddAsDefault;
    std::string m_SettingName;
    // Null for the setting of the shown image.
    std::unique_ptr<CImageSetting> m_pSettingSource;
    CropFractions m_Crop;
    // A setup has no crop, and each image keeps its own.
    bool m_bKeepCrop = false;
    // Only those that have been cropped do.
    bool m_bKeepOwnCrops = false;
    // Only those that have not been cropped do.
    bool m_bKeepWhole = false;
    // Those that somebody has given an output size keep it, though the setup has another.
    bool m_bKeepOwnSizes = false;
    bool GivesDefaultSetting() const { return m_bApplySetting && m_SettingMode != JobSettingMode::kAdd; }

    bool m_bRename = false;
    std::string m_RenameBase;
    std::int32_t m_RenameCounter = 1;

    bool m_bApplyIPTC = false;
    std::string m_RightsNotice;
    std::string m_Byline;
    std::vector<std::string> m_Keywords;
    bool m_bAddToKeywords = true;

    bool m_bNeutralise = true;
    // Null for the gains of the shown image.
    std::unique_ptr<CNeutralization> m_pNeutralisation;

    JobProcessing m_Processing = JobProcessing::kNone;

    // For the dialog: what it may offer, and which of its groups are open.
    bool m_bCanNeutralise = false;
    bool m_bCanProcess = false;
    bool m_bCanUnprocess = false;
    std::array<bool, 5> m_GroupOpen{};
};
