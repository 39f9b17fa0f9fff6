// The settings that each raw capture file brings along: new ones, and what the user changes while it is
// shown.

#include <optional>

#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/image_data.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

constexpr std::uint16_t kStoredScanResolution = 300;

// What the form says of the device is for the next picture. A stored one keeps how it was taken.
void KeepDeviceSettings(const CImageSetting* stored, CImageSetting& setting) {
    if (!stored || !stored->GetDescription()) return;
    CImageDescription description = *stored->GetDescription();
    description.TakeOver(*setting.GetDescription());
    *setting.GetDescription() = description;
}

// How the picture looks, in a form that can be compared. The frame belongs to the connected scanner.
std::vector<std::uint8_t> DescribeLook(const CImageSetting& setting) {
    CImageDescription description;
    description.TakeOver(*setting.GetDescription());
    description.SetFrame(0, -1);
    description.SetMetric(true);
    CStreamMemory stream;
    WriteSettingsToKeyCoder(setting.GetCorrection(), &stream, &description);
    return stream.GetBytes();
}

bool LookTheSame(const CImageSetting& one, const CImageSetting& other) {
    return DescribeLook(one) == DescribeLook(other);
}

// -1 for none.
std::int32_t FindSameLook(CRawImageFile& file, const CImageSetting& setting) {
    std::int32_t index = file.GetSettingCount() - 1;
    while (index >= 0 && !LookTheSame(*file.GetSetting(index), setting))
        --index;
    return index;
}

}  // namespace

std::unique_ptr<CImageSetting> CCaptureFlow::MakeDatedSetting(const std::string& name,
                                                              const CImageSetting* source) {
    std::unique_ptr<CImageSetting> setting =
        source ? std::make_unique<CImageSetting>(*source) : m_imageData.MakeImageSetting();
    setting->SetName(name);
    setting->SetCreated(GetCurrentDateTime());
    setting->SetModified(setting->GetCreated());
    return setting;
}

const CImageSetting* CCaptureFlow::GetCurrentImageSetting(std::int16_t index) const {
    CRawImageFile* file = FindInBrowser(m_CurrentImageSpec);
    return !file ? nullptr : index == kCurrentSetting ? file->GetCurrentSetting() : file->GetSetting(index);
}

// --- New settings ---

void CCaptureFlow::AddCaptureSetting(CRawImageFile& file, bool keepCrop) {
    std::unique_ptr<CImageSetting> setting = MakeDatedSetting(m_imageData.GetNameOfCopy());
    file.SetCaptureDate(setting->GetCreated());
    if (!keepCrop) {
        CImageDescription& description = *setting->GetDescription();
        description.SetCrop(0, 0, 0, 0);
        description.SetZoom(100);
        description.SetResolution(kStoredScanResolution);
    }
    file.InsertSetting(std::move(setting));
    file.SetCurrentIndex(0);
}

bool CCaptureFlow::AddSettingToFile(const CFileSpec& spec, const std::string& name, bool setSettingIndex,
                                    bool notifyBrowser, const CImageSetting* source) {
    const bool isAdded = ChangeStoredSettings(spec, [&](CRawImageFile& file) {
        std::unique_ptr<CImageSetting> setting = MakeDatedSetting(file.MakeUniqueSettingName(name), source);
        if (!source) KeepDeviceSettings(file.GetCurrentSetting(), *setting);
        file.SetCurrentIndex(file.InsertSetting(std::move(setting)));
        if (setSettingIndex) m_nSettingIndex = static_cast<std::int16_t>(file.GetCurrentIndex());
        return true;
    });
    if (!isAdded) return false;
    if (m_pThumbnailHandler) m_pThumbnailHandler->UpdateControls();
    if (notifyBrowser) RefreshInBrowser(spec, true);
    if (IsCurrentImage(spec)) OnSettingListChanged();
    return true;
}

// --- Changed settings ---

bool CCaptureFlow::ChangeStoredSettings(const CFileSpec& spec,
                                        const std::function<bool(CRawImageFile&)>& change) {
    WaitIfCapturing(spec);
    if (!gStreamFactory->FileExists(spec)) return false;
    std::optional<CRawImageFile> unlisted;
    CRawImageFile* file = FindInBrowser(spec);
    if (!file) file = &unlisted.emplace(spec);
    if (!file->IsKnownRawFile()) return false;

    const CMutexProtector lock(GetRawFileLock());
    const auto save = [&] {
        const CRawImageFile::CTempOpen open(*file, CRawImageFile::kReadWrite);
        if (file->LoadInfo() != RawFileStatus::kOK || !change(*file)) return false;
        // The oldest files have no preview to render from.
        (void)file->RenderPreview(*file->GetCurrentSetting()->GetCorrection(), m_imageData, true);
        return file->SaveChanges() == RawFileStatus::kOK;
    };
    try {
        if (save()) return true;
    } catch (const std::exception& failure) {
        DebugLog(kDebugLogAlways, "The settings of %s were not saved: %s", spec.GetName().c_str(),
                 failure.what());
    }
    // The browser shows what the file has.
    static_cast<void>(file->LoadInfo());
    return false;
}

bool CCaptureFlow::UpdateCurrentSetting() {
    if (!IsCurrentImageReal()) return false;
    const CFileSpec spec = m_CurrentImageSpec;
    const bool isSaved = ChangeStoredSettings(spec, [this](CRawImageFile& file) {
        const CImageSetting* opened = file.GetSetting(m_nSettingIndex);
        const CImageSetting* stored = opened ? opened : file.GetCurrentSetting();
        if (!stored) return false;
        std::unique_ptr<CImageSetting> setting = MakeDatedSetting(stored->GetName());
        KeepDeviceSettings(stored, *setting);
        if (file.GetSourceKind() != RawSourceKind::kCameraCapture)
            setting->GetDescription()->SetFrame(stored->GetDescription()->GetFrame(), -1);
        KeepInputProfile(*stored, *setting);
        if (m_nSettingIndex == file.GetCurrentIndex()) {
            file.ReplaceSetting(file.GetCurrentIndex(), std::move(setting));
        } else if (const std::int32_t same = FindSameLook(file, *setting); same >= 0) {
            file.SetCurrentIndex(same);
        } else {
            setting->SetName(file.MakeUniqueSettingName(setting->GetName()));
            file.SetCurrentIndex(file.InsertSetting(std::move(setting)));
        }
        m_nSettingIndex = static_cast<std::int16_t>(file.GetCurrentIndex());
        return true;
    });
    if (!isSaved) return false;
    RefreshInBrowser(spec, true);
    if (m_pThumbnailHandler) m_pThumbnailHandler->UpdateInfoWindowImage(spec);
    return true;
}

// The profile of "the device" may be that of another device by now.
void CCaptureFlow::KeepInputProfile(const CImageSetting& stored, CImageSetting& setting) const {
    const CFileSpec inUse = m_imageData.GetCorrection()->GetInputProfile();
    if (m_pShownSetting && inUse.IsEqualNoCase(m_pShownSetting->GetCorrection()->GetInputProfile()))
        setting.GetCorrection()->SetInputProfile(stored.GetCorrection()->GetInputProfile());
}

std::unique_ptr<CImageSetting> CCaptureFlow::CopySettingsInUse() const {
    return CSetupHandler::MakeImageSetting(m_imageData.GetCorrection(), m_imageData.GetDescription());
}

void CCaptureFlow::DropChangedSettings() {
    if (m_pShownSetting) m_pShownSetting = CopySettingsInUse();
}

void CCaptureFlow::KeepChangedSettings() {
    if (!m_pShownSetting || !IsCurrentImageReal()) return;
    std::unique_ptr<CImageSetting> inUse = CopySettingsInUse();
    if (LookTheSame(*m_pShownSetting, *inUse)) return;
    const CFileSpec file = m_CurrentImageSpec;
    const bool isKept = !gStreamFactory->IsMarkedReadOnly(file) && UpdateCurrentSetting();
    m_pShownSetting = std::move(inUse);
    if (isKept) return;
    const std::string text =
        GetLocalizedString("The changed settings could not be saved in the image's file:", 64516);
    gMessageFactory->ShowText((text + "\n" + file.GetFullPath()).c_str());
}
