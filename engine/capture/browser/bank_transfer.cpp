// Images of a back's storage, or the edition back's files on a memory card, become raw capture files in the
// folder of the other browser.

#include <algorithm>
#include <charconv>
#include <map>

#include "common/scope_exit.h"
#include "engine/camera/camera.h"
#include "engine/capture/browser/picture_names.h"
#include "engine/capture/browser/suspended_flow.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/export/back_image_exporter.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/devices/exposure_codes.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/unfinished_file.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/texts/string_printf.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

constexpr std::int32_t kNoRoomText = 6;
constexpr std::int32_t kNotLoadedText = 7;
// Of a capture file, beside its samples: the preview, the thumbnail and the settings.
constexpr std::int64_t kPreviewBytes = 10 << 20;
constexpr std::int64_t kSpareBytes = 30 << 20;

struct BankImage {
    CFileSpec spec;
    std::string baseName;
    std::uint64_t identity;
    CDateTime captured;
    // On a disk of the computer, not in the back.
    bool isFile;
    CDateTime fileDate;
    bool isApproved;
    // Empty for a file that is none of a back's.
    std::optional<CY58_ImageData> record;
};

// "Img0012" becomes "Img 0012.qvx". The index counts from 0.
std::string MakeFileName(const std::string& baseName, const TransferOptions& options, std::size_t index) {
    const std::size_t digits = baseName.find_last_not_of("0123456789") + 1;
    std::int64_t number = 0;
    std::from_chars(baseName.data() + digits, baseName.data() + baseName.size(), number);
    if (options.firstNumber) number = *options.firstNumber + static_cast<std::int64_t>(index);
    return (options.name.empty() ? baseName.substr(0, digits) : options.name) +
           StringPrintf(" %04lld.qvx", static_cast<long long>(number));
}

// The results of an export have the numbers of a capture's.
std::int32_t GetMessageIndex(ExportResult result) {
    return CCaptureFlow::ResultToMessageIndex(static_cast<CaptureResult>(result));
}

}  // namespace

class CThumbnailHandler::BankTransfer {
public:
    BankTransfer(CThumbnailHandler& bank, const TransferOptions& options, CProgress& progress)
        : m_bank(bank),
          m_flow(*bank.m_pCaptureFlow),
          m_folder(*m_flow.GetThumbnailHandler()),
          m_options(options),
          m_progress(progress) {}

    bool Run() {
        const std::vector<BankImage> images = ListImages();
        std::int64_t wanted = kSpareBytes;
        for (const BankImage& image : images)
            wanted += kPreviewBytes + (image.record ? 2 * std::int64_t(image.record->GetSampleCount()) : 0);
        if (m_folder.GetFreeSpaceKB() < wanted / 1024) {
            ShowCatalogueText(kMessProcessing, kNoRoomText);
            return false;
        }
        if (images.empty()) return true;
        const bool allTransferred = TransferAll(images);
        if (m_options.deleteAfter) m_bank.SettleDeletions(m_undeleted);
        TellOfFailures();
        return allTransferred;
    }

private:
    bool TransferAll(const std::vector<BankImage>& images) {
        std::optional<CSuspendedFlow> suspended(m_flow);
        std::optional<CBackImageExporter> exporter(m_flow.GetCamera());
        bool allTransferred = true;
        for (std::size_t i = 0; i < images.size(); ++i) {
            if (m_mayContinue == false || m_progress.CheckCancel()) return false;
            // The back has room for a few new pictures only, or would read this one over the last of them.
            if (m_flow.GetCamera()->HasPictureOfCamera()) {
                exporter.reset();
                suspended.reset();
                m_bank.FetchPicturesOfCamera();
                suspended.emplace(m_flow);
                exporter.emplace(m_flow.GetCamera());
            }
            m_progress.SetSubRange(static_cast<double>(i) / images.size(),
                                   static_cast<double>(i + 1) / images.size());
            allTransferred &= Transfer(*exporter, images[i], i);
        }
        return allTransferred;
    }

    // One message for all that have failed for the same reason.
    void TellOfFailures() const {
        for (const auto& [result, names] : m_failures) {
            std::string message = ListPictures(kNotLoadedText, names);
            if (result != ExportResult::kFailed)
                message += "\n" + GetCatalogueText(kMessCaptureError, GetMessageIndex(result));
            ShowMessageText(message.c_str());
        }
    }

    // Copies, since the progress lets the model change.
    std::vector<BankImage> ListImages() const {
        std::vector<BankImage> images;
        // What a search hides isn't meant.
        for (CRawImageFile* image : m_bank.m_VisibleList) {
            if (!m_bank.MatchesTransferScope(m_options.scope, *image)) continue;
            const auto* record = dynamic_cast<const CY58_ImageData*>(image->GetImageRecord());
            images.push_back({image->GetFileSpec(), image->GetBaseName(), image->GetCaptureIdentity(),
                              image->GetCaptureDate(), image->GetFileKind() != RawFileKind::kBackImage,
                              image->GetFileDate(), image->IsApproved(),
                              record ? std::optional(*record) : std::nullopt});
        }
        return images;
    }

    // Another card may come at any time, whose files have the same names.
    bool IsOfAnotherCard(const BankImage& image) const {
        const std::optional<FileTimes> times = image.isFile ? m_bank.GetFileTimes(image.spec) : std::nullopt;
        return times && !times->modified.IsEqual(image.fileDate);
    }

    // What is written into the empty place of a disk that was pulled out is hidden when that is back.
    bool IsFolderThere() const {
        return m_place == 0 || gStreamFactory->GetFileIndex(m_folder.GetCurrentFolder()) == m_place;
    }

    bool Transfer(CBackImageExporter& exporter, const BankImage& image, std::size_t index) {
        const CFileSpec target = m_folder.MakeUnusedFileSpec(MakeFileName(image.baseName, m_options, index));
        if (!image.record || IsOfAnotherCard(image) || !IsFolderThere())
            return Accept(ExportResult::kFailed, image);
        m_progress.SetTitle(target.GetName().c_str());
        const ExportResult written = WriteFile(exporter, image, target);
        // Somebody may have taken it away before it was whole.
        const bool isThere =
            written != ExportResult::kOK || (CRawImageFile(target).IsKnownRawFile() && IsFolderThere());
        if (!Accept(isThere && !IsOfAnotherCard(image) ? written : ExportResult::kFailed, image)) {
            gStreamFactory->RemoveFile(target);
            m_folder.RemoveImage(target);
            return false;
        }
        ListInFolder(target, image);
        if (m_options.deleteAfter && DeleteSource(image)) {
            m_bank.RemoveImage(image.spec);
        } else {
            if (m_options.deleteAfter) m_undeleted.push_back(image.spec);
            m_bank.InvalidateIcon(image.spec);
        }
        return true;
    }

    ExportResult WriteFile(CBackImageExporter& exporter, const BankImage& image, const CFileSpec& target) {
        const CUnfinishedFile unfinished(target);
        CRawImageFile file(target);
        m_flow.StampIPTC(file, image.record->GetDateTime(), m_flow.GetPreferences().GetCredits());
        // Its photographer may have written some on the card already.
        if (image.isFile) file.GetIPTCHandler().AddTagsOf(CRawImageFile(image.spec).ReadAllTexts());
        file.InsertSetting(MakeFirstSetting(image));
        const ExportResult result =
            image.isFile ? exporter.ConvertRawFile(image.spec, *image.record, file, &m_progress)
                         : exporter.ExportImage(file, *image.record, &m_progress);
        if (result == ExportResult::kOK || result == ExportResult::kNewBadColumn) RenderPreview(file);
        return result;
    }

    std::unique_ptr<CImageSetting> MakeFirstSetting(const BankImage& image) const {
        auto correction = std::make_unique<CImageCorrection>();
        auto description = std::make_unique<CImageDescription>();
        CPreferences& preferences = m_flow.GetPreferences();
        std::string name = preferences.GetCurrentSetup();
        bool isUserDefined = preferences.IsCurrentSetupUserDefined();
        if (CSetupHandler* setups = m_flow.GetSetupHandler()) {
            // While a film's picture is shown, the current setup is one for films, and the cameras' is set
            // aside.
            const bool isForCameras = setups->SwitchList(true);
            const ScopeExit switchBack([&] { setups->SwitchList(isForCameras); });
            std::unique_ptr<CImageSetting> ofCameras = isForCameras ? nullptr : preferences.TakeBack(true);
            if (ofCameras) {
                name = ofCameras->GetName();
                isUserDefined = ofCameras->GetFlags() & CPreferences::kIsUserSetup;
                preferences.SetAside(true, std::move(ofCameras));
            }
            std::int32_t id = setups->FindSetupByName(name, isUserDefined);
            if (id < 0) id = setups->GetDefaultSetupId();
            if (setups->LoadSettingById(id, *correction, *description)) name = setups->GetSetupName(id);
        }
        // A setup's file also tells how the picture lay that it was made from, and its size was for a picture
        // that somebody saw.
        description->RemoveCrop();
        description->SetZoom(100);
        description->SetRotation(0);
        description->SetMirror(false);
        if (!HasChosenInput(*correction)) correction->SetInputProfile(GetProfile(image));
        correction->SetEmbedProfile(true);
        description->SetExposure(ShutterValueToIndex(image.record->shutterValue));
        description->SetAperture(ApertureValueToIndex(image.record->apertureValue));

        // It keeps the default profiles of this day, as a capture does.
        std::unique_ptr<CImageSetting> setting = m_flow.GetImageData().MakeImageSetting(
            CImageSetting(std::move(correction), std::move(description)));
        setting->SetName(name + "+");
        setting->SetCreated(m_flow.GetCurrentDateTime());
        setting->SetModified(setting->GetCreated());
        return setting;
    }

    // Not that of the device, which setups made from a picture name like any other.
    bool HasChosenInput(const CImageCorrection& correction) const {
        const CFileSpec input = correction.GetInputProfile();
        CColorServices* const colors = m_flow.GetImageData().GetColorManager();
        CFileSpec ofDevice;
        ofDevice.SetName(kDeviceProfileKey);
        return colors && !input.GetName().empty() && input.GetName() != kDeviceProfileKey &&
               input.GetName() != colors->ResolveProfileKey(ofDevice, kProfileInput).GetName();
    }

    CFileSpec GetProfile(const BankImage& image) const {
        if (!image.isFile) return m_bank.GetBackDeviceProfile(image.record->serial);
        CFileSpec profile;
        profile.SetName(m_flow.GetCamera()->GetFamilyText(image.record->model));
        return profile;
    }

    // The file is whole also without it.
    void RenderPreview(CRawImageFile& file) const {
        CImageData& imageData = m_flow.GetImageData();
        try {
            CImageCorrection& correction = *file.GetCurrentSetting()->GetCorrection();
            imageData.UpdateColorWorld(&correction);
            file.ReadSourceInfo();
            (void)file.RenderPreview(correction, imageData, true);
        } catch (const std::exception& failure) {
            DebugLog(kDebugLogAlways, "No preview for %s: %s", file.GetBaseName().c_str(), failure.what());
        }
        imageData.UpdateColorWorld();
    }

    // Notes a failure. True when the file shall be kept.
    bool Accept(ExportResult result, const BankImage& image) {
        if (result == ExportResult::kNewBadColumn) {
            if (!m_mayContinue)
                m_mayContinue = gMessageFactory->AskMessage(kMessCaptureError, GetMessageIndex(result));
            return *m_mayContinue;
        }
        // The user who has stopped it knows.
        if (result != ExportResult::kOK && result != ExportResult::kCancelled)
            m_failures[result].push_back(image.baseName);
        return result == ExportResult::kOK;
    }

    void ListInFolder(const CFileSpec& file, const BankImage& source) const {
        // The folder's watch may have been quicker.
        m_folder.RemoveImage(file);
        const CDateTime now = m_flow.GetCurrentDateTime();
        m_folder.AddFile(file, m_folder.GetFileTimes(file).value_or(FileTimes{now, now}));
        if (CRawImageFile* image = m_folder.FindImage(file)) {
            image->SetCaptureIdentity(source.identity);
            image->SetCaptureDate(source.captured);
            // The back doesn't keep it.
            if (source.isApproved) static_cast<void>(image->SetApproved(true));
            image->InvalidateThumbnail();
        }
    }

    bool DeleteSource(const BankImage& image) const {
        if (image.isFile) return m_bank.DeleteFile(image.spec);
        // The file holds only the last shot of such a series.
        if (image.record->kind == BackImageKind::kSixteenShots) return false;
        const StoredImageId id{static_cast<std::uint32_t>(image.record->serial), image.record->imageNumber};
        return m_flow.GetCamera()->DeleteStoredImage(id, image.record->name, false) >= 0;
    }

    CThumbnailHandler& m_bank;
    CCaptureFlow& m_flow;
    CThumbnailHandler& m_folder;
    const std::uint64_t m_place = gStreamFactory->GetFileIndex(m_folder.GetCurrentFolder());
    const TransferOptions& m_options;
    CProgress& m_progress;
    std::map<ExportResult, std::vector<std::string>> m_failures;
    std::vector<CFileSpec> m_undeleted;
    // The user's answer to the question that is asked once.
    std::optional<bool> m_mayContinue;
};

bool CThumbnailHandler::TransferFromImageBank(const TransferOptions& options, CProgress& progress) {
    CThumbnailHandler* folder = m_pCaptureFlow ? m_pCaptureFlow->GetThumbnailHandler() : nullptr;
    if (!folder || folder == this || !m_pCaptureFlow->GetCamera()) return false;
    // A card's files are there whichever back is.
    const auto isInBack = [](const auto& image) { return image->GetFileKind() == RawFileKind::kBackImage; };
    if (ListsAnotherBack() && std::ranges::any_of(m_FullList, isInBack)) return false;
    const std::shared_ptr<void> hold = HoldPreview();
    progress.Start(1000, "Loading images...");
    const bool transferred = BankTransfer(*this, options, progress).Run();
    // What was transferred may be hidden now.
    RebuildVisibleList();
    folder->SortList();
    folder->UpdateStatus();
    return transferred;
}
