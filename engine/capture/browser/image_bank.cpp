// The browser's model over the images inside a camera back: listing and deleting them.

#include <algorithm>

#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/storage/image_directory.h"
#include "engine/capture/browser/picture_names.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/export/back_image_exporter.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/colour/color_manager.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/texts/string_printf.h"
#include "engine/foundation/threads/progress.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

// Numbers in the group kMessProcessing. The first heads a list of names, the second takes a count,
// and the third stands alone.
constexpr std::int32_t kNotDeletedText = 8;
constexpr std::int32_t kUnreadText = 9;
constexpr std::int32_t kUnlistedText = 10;

// Null for an image whose record is of another type. Callers that don't test for it have checked
// for RawFileKind::kBackImage before.
const CY58_ImageData* GetRecord(const CRawImageFile& image) {
    return dynamic_cast<const CY58_ImageData*>(image.GetImageRecord());
}

// The image number counts only together with the serial number, as the list can hold images of
// more than one back.
StoredImageId GetStoredId(const CY58_ImageData& record) {
    return {static_cast<std::uint32_t>(record.serial), record.imageNumber};
}

// Null without a capture flow, and also when its colour manager is of another type; callers then
// go on without colour conversion or a profile.
CColorManager* GetColors(const CCaptureFlow* flow) {
    return flow ? dynamic_cast<CColorManager*>(flow->GetImageData().GetColorManager()) : nullptr;
}

// The edition back's thumbnails have the colours of its profile.
void ShowThumbnailsInMonitorColors(CBackImageExporter& exporter, CColorManager& colors) {
    // The exporter keeps a function that refers to the colour manager, which therefore has to
    // outlive it. The bytes are three to a pixel and are converted in place.
    CFileSpec profile;
    profile.SetName("MarloRuk");
    exporter.SetSourceFile(profile, [&colors](const CFileSpec& source, std::span<std::uint8_t> rgb) {
        CFileSpec monitor;
        monitor.SetName(kMonitorProfileKey);
        colors.ApplyColorWorld8(CColorWorld(source, monitor), rgb.data(),
                                static_cast<std::int32_t>(rgb.size() / 3));
    });
}

// Adds the gain map and the dark reference that belong to the image's back. They go under the same
// serial number, with their check values in the place of the image number. Without a key for that
// serial the image goes alone.
void AddWithCalibration(std::vector<StoredImageId>& items, const CY58_ImageData& record,
                        const CY58_ImageDirectory& directory) {
    const auto serial = static_cast<std::uint32_t>(record.serial);
    items.push_back({serial, record.imageNumber});
    if (const CalibrationKey* key = directory.FindCalibrationKey(serial))
        items.insert(items.end(), {{serial, key->gainMapCheck}, {serial, key->darkReferenceCheck}});
}

}  // namespace

// Ask again after anything that may let the back go, such as a progress that runs, instead of
// keeping the pointer.
CY58_ImageDirectory* CThumbnailHandler::GetBankSource() const {
    return m_pCamera ? m_pCamera->GetProtocol()->GetImageDirectory() : nullptr;
}

// --- Listing ---

void CThumbnailHandler::ReadImageBank(CProgress* progress) {
    // Works by marking: the flags are cleared, reading sets them again for what is found, and what
    // is left without one is purged at the end.
    if (!m_pCamera) return;
    ClearPresentFlags();
    // The images of the former back have to go before the reading. If that failed, the loop below
    // would mark them as present along with the rest. The comparison needs the old m_listedBack,
    // so this comes before it is set.
    if (ListsAnotherBack()) PurgeMissingImages();
    m_listedBack = m_pCamera->GetProtocol()->GetSerialNumber();
    // What a cancelled walk has not reached is still on the back, and so is all when the back fails.
    if (!ReadBankEntries(progress)) {
        for (const auto& image : m_FullList)
            image->SetPresent(true);
    }
    PurgeMissingImages();
}

bool CThumbnailHandler::ListsAnotherBack() const {
    // A serial number of 0 means that nothing was listed yet or that no back can be told, and
    // neither counts as a change of backs.
    const std::uint32_t present = m_pCamera ? m_pCamera->GetProtocol()->GetSerialNumber() : 0;
    return m_listedBack != 0 && present != 0 && present != m_listedBack;
}

// False when the user cancels or the directory can't be read, and the caller then keeps what it
// has. Without a directory it is true, so that the old entries are purged.
bool CThumbnailHandler::ReadBankEntries(CProgress* progress) {
    m_unreadBankImages = 0;
    if (!GetBankSource()) return true;
    CBackImageExporter exporter(m_pCamera);
    if (CColorManager* colors = GetColors(m_pCaptureFlow);
        colors && m_pCamera->GetProtocol()->GetBackType() == BackType::kEdition) {
        ShowThumbnailsInMonitorColors(exporter, *colors);
    }
    if (!GetBankSource()->Read()) {
        // Empty is not the same as 0: the number of unread images is unknown, and
        // TellOfUnreadBankImages has another text for it.
        m_unreadBankImages.reset();
        return false;
    }
    const std::int32_t count = GetBankSource()->GetCount();
    for (std::int32_t index = 0; index < count; ++index) {
        if (progress && progress->CheckCancel()) return false;
        if (progress) progress->SetFraction(static_cast<double>(index + 1) / count);
        // The back may have gone while the progress ran.
        CY58_ImageDirectory* directory = GetBankSource();
        auto record = std::make_unique<CY58_ImageData>();
        // A header that can't be read is passed over and doesn't end the walk. If its image was
        // listed before, KeepUnreadImages saves it from the purge.
        if (!directory || !exporter.ReadNextHeader(*directory, *record, index)) continue;
        if (CRawImageFile* known = FindBankImage(*record)) {
            // A known image keeps its object in the list and the new record is dropped, so reading
            // again makes no duplicates.
            known->SetPresent(true);
        } else {
            AddBankImage(std::move(record));
        }
    }
    if (const CY58_ImageDirectory* directory = GetBankSource()) {
        // Has to follow the walk and come before the caller's purge.
        KeepUnreadImages(*directory);
        m_unreadBankImages = exporter.GetUnreadCount() + directory->GetHiddenCount();
    }
    return true;
}

void CThumbnailHandler::TellOfUnreadBankImages() const {
    // No number at all means that the directory could not be read. With 0 nothing is shown.
    if (!m_unreadBankImages) return ShowCatalogueText(kMessProcessing, kUnlistedText);
    if (*m_unreadBankImages > 0)
        ShowCatalogueText(kMessProcessing, kUnreadText, {std::to_string(*m_unreadBankImages)});
}

void CThumbnailHandler::KeepUnreadImages(const CY58_ImageDirectory& directory) {
    for (const auto& image : m_FullList) {
        const CY58_ImageData* record = GetRecord(*image);
        if (!record) continue;
        // The directory's entry is enough here, as the image is still in the back even if its
        // header could not be read this time.
        if (directory.FindImage(GetStoredId(*record), record->name) != directory.kNotFound)
            image->SetPresent(true);
    }
}

// Takes the record over. If the raw file isn't known, the record goes with it and nothing is
// listed.
bool CThumbnailHandler::AddBankImage(std::unique_ptr<CY58_ImageData> record) {
    auto image = std::make_unique<CRawImageFile>(std::move(record));
    if (!image->IsKnownRawFile()) return false;
    AddImage(std::move(image));
    return true;
}

// Among all images, or a hidden one would be listed again at each reading.
CRawImageFile* CThumbnailHandler::FindBankImage(const CY58_ImageData& record) const {
    const auto found = std::ranges::find_if(m_FullList, [&record](const auto& image) {
        const CY58_ImageData* listed = GetRecord(*image);
        // Serial and image number are not enough: the shot index and the name have to agree, too.
        // The list keeps the ownership of what is returned.
        return listed && listed->serial == record.serial && listed->imageNumber == record.imageNumber &&
               listed->shotIndex == record.shotIndex && listed->name == record.name;
    });
    return found == m_FullList.end() ? nullptr : found->get();
}

// Looks in the list of the capture flow's own handler for an image with the same identity and
// date.
bool CThumbnailHandler::IsInFolder(const CRawImageFile& image) const {
    const CThumbnailHandler* folder = m_pCaptureFlow ? m_pCaptureFlow->GetThumbnailHandler() : nullptr;
    // 0 is the identity of all that no back has made.
    return folder && image.GetCaptureIdentity() != 0 &&
           folder->FindTransferred(image.GetCaptureIdentity(), image.GetCaptureDate());
}

bool CThumbnailHandler::MatchesTransferScope(JobScope scope, CRawImageFile& image) const {
    // Any scope but kAll and kApproved is taken as the selection. The search in the folder comes
    // last and is made just for images that match.
    const bool matches =
        scope == JobScope::kAll || (scope == JobScope::kApproved ? image.IsApproved() : image.IsSelected());
    return matches && !IsInFolder(image);
}

bool CThumbnailHandler::HasImagesToTransfer(JobScope scope) const {
    // Goes through the visible images, so a hidden one alone gives nothing to transfer.
    return std::ranges::any_of(m_VisibleList,
                               [&](CRawImageFile* image) { return MatchesTransferScope(scope, *image); });
}

CFileSpec CThumbnailHandler::GetBackDeviceProfile(std::int32_t serial) {
    CColorManager* colors = GetColors(m_pCaptureFlow);
    CCamera* camera = m_pCaptureFlow ? m_pCaptureFlow->GetCamera() : nullptr;
    if (!colors || !camera) return {};
    // The platform's camera puts the system's name of the device in the place of the serial number.
    return colors->SetDeviceProfile(camera->GetFamilyText(),
                                    camera->ComposeBackName(true, StringPrintf("%.8i", serial), nullptr));
}

// --- Local copies ---

std::optional<CFileSpec> CThumbnailHandler::CopyBankToFolder(JobScope scope, const CFileSpec& folder,
                                                             CProgress* progress) {
    CY58_ImageDirectory* directory = GetBankSource();
    // A directory that has a file spec is not copied again.
    if (!directory || directory->HasFileSpec()) return std::nullopt;
    std::vector<StoredImageId> items;
    for (const CFileSpec& file : GetFilesOfScope(scope)) {
        const CRawImageFile& image = *FindImage(file);
        // Files of another kind in the scope are left out, and GetRecord can be used without a
        // test for null.
        if (image.GetFileKind() == RawFileKind::kBackImage)
            AddWithCalibration(items, *GetRecord(image), *directory);
    }
    // For kAll no list is passed, and the items gathered above are not used. Otherwise the span
    // points into items, which has to live until the call returns.
    const bool isWhole = directory->CopyToFolder(
        scope == JobScope::kAll ? std::nullopt : std::optional(std::span<const StoredImageId>(items)), true,
        folder, progress);

    // The path must be fetched before the local copy is reset. The directory is then read again,
    // so that it lists the back and not the copy.
    const CFileSpec indexFile = directory->GetLocalCopy();
    directory->SetLocalCopy({});
    (void)directory->Read();
    return isWhole ? std::optional(indexFile) : std::nullopt;
}

void CThumbnailHandler::OpenLocalCopy(const CFileSpec& indexFile, CProgress* progress) {
    if (!GetBankSource()) return;
    // The copy is set first, because ReadImageBank reads through the same directory. Listed images
    // that the copy lacks are purged as after any reading.
    GetBankSource()->SetLocalCopy(indexFile);
    ReadImageBank(progress);
}

// --- Deleting ---

std::int32_t CThumbnailHandler::DeleteSelectedFromBank() {
    CY58_ImageDirectory* directory = GetBankSource();
    // The selection belongs to the back that was listed. On another one the same numbers could
    // mean other images, so nothing is deleted.
    if (!directory || ListsAnotherBack()) return 0;
    std::vector<CFileSpec> files = GetFilesOfScope(JobScope::kSelected);
    // A file on a memory card has the same numbers as its twin in the back.
    std::erase_if(files, [this](const CFileSpec& file) {
        return FindImage(file)->GetFileKind() != RawFileKind::kBackImage;
    });
    for (const CFileSpec& file : files) {
        const CY58_ImageData& record = *GetRecord(*FindImage(file));
        m_pCamera->DeleteStoredImage(GetStoredId(record), record.name, true);
    }
    if (directory->HasFileSpec()) return 0;
    // Once for the whole run, after the loop, and before SettleDeletions looks at what is left.
    directory->CommitDeletions();
    // Counts what left the list, not what was asked for.
    const std::int32_t deleted = SettleDeletions(files);
    UpdateStatus();
    return deleted;
}

std::int32_t CThumbnailHandler::SettleDeletions(std::span<const CFileSpec> files) {
    // Looks up the directory and the image at each call, as the directory may be read again
    // between two calls and images are removed in the loop below.
    const auto isThere = [this](const CFileSpec& file) {
        const CY58_ImageDirectory* directory = GetBankSource();
        const CRawImageFile* image = FindImage(file);
        // On a memory card, also while a back is connected.
        if (image && image->GetFileKind() != RawFileKind::kBackImage) return gStreamFactory->FileExists(file);
        const CY58_ImageData* record = image ? GetRecord(*image) : nullptr;
        // Without a directory nobody can tell whether the image is gone, so it counts as still
        // there and stays in the list.
        return record && (!directory ||
                          directory->FindImage(GetStoredId(*record), record->name) != directory->kNotFound);
    };
    // The back may have deleted an image although its answer got lost.
    if (GetBankSource() && std::ranges::any_of(files, isThere)) (void)GetBankSource()->Read();
    std::int32_t deleted = 0;
    std::vector<std::string> kept;
    for (const CFileSpec& file : files) {
        // Each file either stays and is named in the message or leaves the list and is counted.
        // With three files of which one is still there, the result is 2 and one name is shown.
        if (isThere(file))
            kept.push_back(file.GetName());
        else
            deleted += RemoveImage(file);
    }
    if (!kept.empty()) ShowMessageText(ListPictures(kNotDeletedText, kept).c_str());
    return deleted;
}
