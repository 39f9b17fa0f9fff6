// The lists of the browser's model: looking up, selecting, filling and sorting.

#include "engine/capture/browser/thumbnail_handler.h"

#include <algorithm>
#include <map>
#include <set>
#include <tuple>
#include <utility>

#include "engine/capture/browser/kept_approvals.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/capture/export/back_image_exporter.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/pipeline/view/image_cache.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

CThumbnailHandler::CThumbnailHandler()
    : m_keptApprovals(CKeptApprovals::GetShared()), m_pJobOptions(std::make_unique<CThumbnailJobOptions>()) {}

// The global points at this model's cache, so it is cleared before the members are destroyed. A
// model that made no cache leaves the global alone.
CThumbnailHandler::~CThumbnailHandler() {
    if (m_pCache) gThumbnailCache = nullptr;
}

// --- Looking up ---

static bool IsIn(const CFileSpec& folder, const CFileSpec& file) {
    // Drops all backslashes at the end, so that a folder compares equal whether or not its path
    // was written with one. A path of nothing but backslashes becomes empty, because npos + 1 is
    // 0. What remains is compared exactly, letter case included.
    const auto withoutEnd = [](std::string path) {
        path.erase(path.find_last_not_of('\\') + 1);
        return path;
    };
    return withoutEnd(file.GetPath()) == withoutEnd(folder.GetFullPath());
}

std::vector<std::string> CThumbnailHandler::GetKeptNames(const CFileSpec& folder) const {
    std::vector<std::string> names;
    for (const CFileSpec& taken : m_takenNames)
        if (IsIn(folder, taken)) names.push_back(taken.GetName());
    return names;
}

std::int32_t CThumbnailHandler::GetImageCount(ImageList list) const {
    return static_cast<std::int32_t>(list == ImageList::kFull ? m_FullList.size() : m_VisibleList.size());
}

CRawImageFile* CThumbnailHandler::GetImage(std::int32_t index, ImageList list) const {
    // This also catches kNoImage and kAllImages, as both are negative. FindImage relies on it: it
    // passes on the result of FindImageIndex without looking at it.
    if (index < 0 || index >= GetImageCount(list)) return nullptr;
    return list == ImageList::kFull ? m_FullList[index].get() : m_VisibleList[index];
}

std::int32_t CThumbnailHandler::FindImageIndex(const CFileSpec& file, ImageList list) const {
    for (std::int32_t i = 0; i < GetImageCount(list); ++i) {
        if (GetImage(i, list)->GetFileSpec().IsEqual(file)) return i;
    }
    return kNoImage;
}

CRawImageFile* CThumbnailHandler::FindImage(const CFileSpec& file, ImageList list) const {
    return GetImage(FindImageIndex(file, list), list);
}

// A back may begin its numbers anew, so the date counts too. One that was opened from elsewhere is listed,
// but not there.
CRawImageFile* CThumbnailHandler::FindTransferred(std::uint64_t identity, const CDateTime& captured) const {
    // The first match in the full list wins. A date with the year 0 counts as unknown: when either
    // side has one, the identity and the folder alone decide.
    const auto found = std::ranges::find_if(m_FullList, [&](const auto& image) {
        const CDateTime date = image->GetCaptureDate();
        return image->GetCaptureIdentity() == identity && IsIn(m_CurrentFolder, image->GetFileSpec()) &&
               (date.GetYear() == 0 || captured.GetYear() == 0 || date.IsEqual(captured));
    });
    return found == m_FullList.end() ? nullptr : found->get();
}

bool CThumbnailHandler::IsUnprocessedCapture(const CFileSpec& file) const {
    const CRawImageFile* image = FindImage(file);
    return image && image->IsUnprocessedCapture();
}

bool CThumbnailHandler::IsApproved(const CFileSpec& file) const {
    CRawImageFile* image = FindImage(file);
    return image && image->IsApproved();
}

// --- The selection ---

bool CThumbnailHandler::SetSelected(std::int32_t index, bool selected) {
    bool changed = false;
    // Images that are in the wanted state already are passed over, so the result is true only when
    // at least one has really changed.
    const auto select = [&](CRawImageFile* image) {
        if (!image || image->IsSelected() == selected) return;
        image->SetSelected(selected);
        changed = true;
    };
    if (index == kAllImages) {
        std::ranges::for_each(m_VisibleList, select);
    } else {
        select(GetImage(index));
    }
    return changed;
}

bool CThumbnailHandler::IsSelected(std::int32_t index) const {
    const CRawImageFile* image = GetImage(index);
    return image && image->IsSelected();
}

std::int32_t CThumbnailHandler::CountSelected() const {
    return static_cast<std::int32_t>(std::ranges::count_if(m_VisibleList, &CRawImageFile::IsSelected));
}

std::int32_t CThumbnailHandler::GetFirstSelectedIndex() const {
    const auto found = std::ranges::find_if(m_VisibleList, &CRawImageFile::IsSelected);
    return found == m_VisibleList.end() ? kNoImage : static_cast<std::int32_t>(found - m_VisibleList.begin());
}

// In an empty list the index starts at -1, which is kNoImage, so the loop ends at once. It ends
// there too when nothing is selected.
std::int32_t CThumbnailHandler::GetLastSelectedIndex() const {
    std::int32_t index = GetImageCount() - 1;
    while (index != kNoImage && !IsSelected(index))
        --index;
    return index;
}

// Replaces any earlier work list, in the order of the visible list. An explicit selection may
// include files from elsewhere; kAll and kApproved leave them out. kNamedFile matches nothing here
// and gives an empty list. The entries are bare pointers into the full list, so whatever removes
// an image must take it out here as well.
std::int32_t CThumbnailHandler::BuildWorkList(JobScope scope) {
    m_WorkList.clear();
    std::ranges::copy_if(m_VisibleList, std::back_inserter(m_WorkList), [&](CRawImageFile* image) {
        if (scope == JobScope::kSelected) return image->IsSelected();
        return (scope == JobScope::kAll || (scope == JobScope::kApproved && image->IsApproved())) &&
               !IsFromElsewhere(image->GetFileSpec());
    });
    return static_cast<std::int32_t>(m_WorkList.size());
}

// Hands out the name and not the pointer, because the image may be replaced while the caller works
// on its file.
CFileSpec CThumbnailHandler::PopWorkListFile() {
    if (m_WorkList.empty()) return {};
    const CFileSpec file = m_WorkList.front()->GetFileSpec();
    m_WorkList.pop_front();
    return file;
}

// The source kind is looked for among all images of the scope, but only camera captures count as
// processed or unprocessed. One unprocessed and two processed captures set both flags; a selection
// without captures sets neither.
CThumbnailHandler::SelectionState CThumbnailHandler::GetSelectionState(JobScope scope,
                                                                       RawSourceKind sourceKind) {
    BuildWorkList(scope);
    SelectionState state;
    for (const CRawImageFile* image : m_WorkList) {
        state.hasSourceKind |= image->GetSourceKind() == sourceKind;
        if (image->GetSourceKind() != RawSourceKind::kCameraCapture) continue;
        (image->IsUnprocessedCapture() ? state.hasUnprocessed : state.hasProcessed) = true;
    }
    return state;
}

// First in, first out. The queue holds names only, so removing an image from the lists does not
// touch it.
CFileSpec CThumbnailHandler::PopPendingFile() {
    if (m_PendingFiles.empty()) return {};
    const CFileSpec file = m_PendingFiles.front();
    m_PendingFiles.pop_front();
    return file;
}

// --- Contents ---

void CThumbnailHandler::AddImage(std::unique_ptr<CRawImageFile> image) {
    RecallApproval(*image);
    ListIfVisible(*image);
    m_FullList.push_back(std::move(image));
}

// The image itself is told in every case. For files of any kind but kOwn the approval also goes
// into the kept approvals, where RecallApproval finds it when the file is listed again as a new
// object.
void CThumbnailHandler::NoteApproved(CRawImageFile& image, bool approved) {
    image.NoteApproved(approved);
    if (image.GetFileKind() == RawFileKind::kOwn) return;
    m_keptApprovals->Set(image, approved);
}

// Only ever adds an approval. An image that is not among the kept ones stays as it was read, so
// its own mark is not lost.
void CThumbnailHandler::RecallApproval(CRawImageFile& image) const {
    if (m_keptApprovals->Contains(image)) image.NoteApproved(true);
}

void CThumbnailHandler::ListIfVisible(CRawImageFile& image) {
    if (PassesFilter(image))
        m_VisibleList.push_back(&image);
    else
        image.SetSelected(false);
}

std::unique_ptr<CRawImageFile> CThumbnailHandler::MakeImage(const CFileSpec& file) {
    auto image = std::make_unique<CRawImageFile>(file);
    if (image->GetFileKind() == RawFileKind::kDNG)
        image->SetImageRecord(CBackImageExporter::ReadImageRecord(file));
    return image;
}

std::unique_ptr<CRawImageFile> CThumbnailHandler::ReadImage(const CFileSpec& file, const FileTimes& times) {
    if (file.IsTempFile()) return nullptr;
    // Opening is most of what a folder's reading costs, so one of our own files is opened only once.
    auto image = std::make_unique<CRawImageFile>();
    image->SetFileSpec(file);
    // Held in an optional so that it can be ended early, before the image it was opened for is
    // replaced.
    std::optional<CRawImageFile::CTempOpen> open(std::in_place, *image, CRawImageFile::kReadOnly);
    // A known raw file without the DNG version tag is finished with this one opening. Everything
    // else goes through MakeImage, which also reads the image record of a DNG file.
    if (image->IsKnownRawFile() && !image->GetDirectory()->FindTag(kTagDNGVersion)) {
        image->LoadIPTC();
    } else {
        // This must come before the assignment below, which destroys the image that the open file
        // belongs to.
        open.reset();
        image = MakeImage(file);
        if (!image->IsKnownRawFile()) return nullptr;
    }
    image->SetCaptureDate(times.created);
    image->SetFileDate(times.modified);
    // A date in the source record takes the place of the file's.
    image->ReadSourceInfo();
    return image;
}

bool CThumbnailHandler::AddFile(const CFileSpec& file, const FileTimes& times) {
    std::unique_ptr<CRawImageFile> image = ReadImage(file, times);
    if (!image) return false;
    AddImage(std::move(image));
    return true;
}

bool CThumbnailHandler::RemoveImage(const CFileSpec& file) {
    const std::int32_t index = FindImageIndex(file, ImageList::kFull);
    if (index == kNoImage) return false;
    // The local list keeps the image alive while its address is searched for in the other lists.
    // Only when no list holds it any more are the windows updated and the image destroyed.
    OwnedImages removed;
    removed.push_back(std::move(m_FullList[index]));
    m_FullList.erase(m_FullList.begin() + index);
    std::erase(m_VisibleList, removed.front().get());
    std::erase(m_WorkList, removed.front().get());
    ReleaseImages(std::move(removed));
    return true;
}

// The images have left all lists. They live until no property window points at them.
void CThumbnailHandler::ReleaseImages(OwnedImages images) {
    // The parameter owns the images, so none is destroyed before the last window has been updated.
    for (const auto& image : images)
        UpdateInfoWindowImage(image->GetFileSpec());
}

// Comes before a new reading. What has not been marked present again by its end is removed by
// PurgeMissingImages.
void CThumbnailHandler::ClearPresentFlags() {
    for (const auto& image : m_FullList)
        image->SetPresent(false);
}

// The visible list still points at the taken images afterwards. The caller must rebuild it before
// the result is destroyed.
CThumbnailHandler::OwnedImages CThumbnailHandler::TakeImages(
    const std::function<bool(const CRawImageFile&)>& isTaken) {
    // Those that stay move to the front and both groups keep their order: from a, b, c, d with b
    // and d taken comes a, c, b, d, and the range covers b, d.
    const auto gone =
        std::ranges::stable_partition(m_FullList, [&](const auto& image) { return !isTaken(*image); });
    OwnedImages taken(std::make_move_iterator(gone.begin()), std::make_move_iterator(gone.end()));
    m_FullList.erase(gone.begin(), gone.end());
    // Another file may come to have the name.
    for (const auto& image : taken)
        image->InvalidateThumbnail();
    // Cleared as a whole, so that no entry can point at a taken image. An operation that is still
    // popping names from it finds it empty.
    if (!taken.empty()) m_WorkList.clear();
    return taken;
}

std::int32_t CThumbnailHandler::PurgeMissingImages() {
    OwnedImages missing = TakeImages([](const CRawImageFile& image) { return !image.IsPresent(); });
    const auto count = static_cast<std::int32_t>(missing.size());
    // The visible list must let go of the missing images before they are released.
    RebuildVisibleList();
    ReleaseImages(std::move(missing));
    return count;
}

void CThumbnailHandler::DeleteAllImages() {
    m_VisibleList.clear();
    m_WorkList.clear();
    // The exchange empties the full list before any window is updated, so a lookup during the
    // update finds none of the old images.
    ReleaseImages(std::exchange(m_FullList, {}));
}

CThumbnailHandler::OwnedImages CThumbnailHandler::ListContents(FolderContents contents) {
    std::map<std::string, CRawImageFile*> listed;
    for (const auto& image : m_FullList)
        listed[image->GetFileSpec().GetFullPath()] = image.get();
    for (const CFileSpec& file : contents.unchanged) {
        // For an unlisted path the brackets insert a null, which is skipped.
        if (CRawImageFile* image = listed[file.GetFullPath()]) image->SetPresent(true);
    }
    std::set<const CRawImageFile*> replaced;
    for (auto& image : contents.images) {
        // The file has changed, or was added to the model while the folder was being read.
        const CRawImageFile* other = listed[image->GetFileSpec().GetFullPath()];
        // A listed image stays when it is present and at least as new: listed at 10:05, one read
        // at 10:00 is dropped. Listed at 10:00, it gives way to one of 10:05. One that is not
        // marked present is replaced whatever its date.
        if (other && other->IsPresent() && !other->GetFileDate().IsLess(image->GetFileDate())) continue;
        if (other) replaced.insert(other);
        RecallApproval(*image);
        m_FullList.push_back(std::move(image));
    }
    // Old and new image have the same path at this point, so the old ones are told apart by their
    // address.
    return TakeImages([&replaced](const CRawImageFile& image) { return replaced.contains(&image); });
}

void CThumbnailHandler::OnReaderProgress(FolderContents contents) {
    // A part may arrive after the user has gone on to another folder.
    if (!contents.folder.IsEqual(m_CurrentFolder)) return;
    OwnedImages replaced = ListContents(std::move(contents));
    RebuildVisibleList();
    // Only now, since the visible list pointed at the replaced images until it was rebuilt.
    ReleaseImages(std::move(replaced));
    RefreshView();
}

void CThumbnailHandler::OnReaderFinished(FolderContents contents) {
    if (!contents.folder.IsEqual(m_CurrentFolder)) return;
    OwnedImages replaced = ListContents(std::move(contents));
    // After ListContents, which marks the unchanged files of this last part. It also rebuilds the
    // visible list, so the replaced images can be released next.
    PurgeMissingImages();
    ReleaseImages(std::move(replaced));
    RefreshView();
    m_bAllThumbnailsQueued = false;

    // The bank's browser hides what the folder holds.
    CThumbnailHandler* bank = m_pCaptureFlow ? m_pCaptureFlow->GetBankHandler() : nullptr;
    // Only the controller's folder model does this; what the bank shows depends on the folder's
    // list through PassesFilter.
    if (bank && m_pCaptureFlow->GetThumbnailHandler() == this) {
        bank->RebuildVisibleList();
        bank->RefreshView();
    }
}

// --- Filter and order ---

bool CThumbnailHandler::PassesFilter(const CRawImageFile& image) const {
    if (m_bIsBankHandler && !m_bShowAllBankImages && IsInFolder(image)) return false;
    return m_FilterText.empty() || image.MatchesText(m_FilterText);
}

// The selection is stored in the images and so survives the rebuilding, except for those that the
// filter hides: they stay unselected when the filter is lifted.
void CThumbnailHandler::RebuildVisibleList() {
    m_VisibleList.clear();
    for (const auto& image : m_FullList)
        ListIfVisible(*image);
    SortList();
    UpdateStatus();
}

void CThumbnailHandler::SetFilterText(const std::string& text) {
    // The exchange returns the former text, so setting the same text again costs no rebuilding and
    // deselects nothing.
    if (std::exchange(m_FilterText, text) != text) RebuildVisibleList();
}

// Made once for each image.
struct CThumbnailHandler::SortEntry {
    CRawImageFile* image;
    // Approved, while approved images shall come first. Otherwise false for all, so that the key
    // alone decides.
    bool first;
    // Pictures of the same second come in the order of their names.
    std::tuple<std::int32_t, std::int32_t, std::string> key;
};

CThumbnailHandler::SortEntry CThumbnailHandler::MakeSortEntry(CRawImageFile* image) const {
    SortEntry entry{image, m_bApprovedFirst && image->IsApproved(), {}};
    const CDateTime date = image->GetCaptureDate();
    // By name the two numbers stay 0 and only the name counts. By date they are the day and the
    // time, and the name settles what is left.
    entry.key = {0, 0, MakeNameKey(image->GetBaseName())};
    if (m_SortKey == SortKey::kDate) {
        std::get<0>(entry.key) = date.DateValue();
        std::get<1>(entry.key) = date.TimeValue();
    }
    return entry;
}

// The direction turns only the key, not the approved group: descending, with b approved, the keys
// a, b, c give b, c, a. Equal entries come before each other in neither direction, which the
// sorting requires.
bool CThumbnailHandler::ComesBefore(const SortEntry& a, const SortEntry& b) const {
    if (a.first != b.first) return a.first;
    return m_bSortDescending ? b.key < a.key : a.key < b.key;
}

bool CThumbnailHandler::SortList() {
    std::vector<SortEntry> entries;
    for (CRawImageFile* image : m_VisibleList)
        entries.push_back(MakeSortEntry(image));
    std::ranges::stable_sort(entries, std::bind_front(&CThumbnailHandler::ComesBefore, this));
    // Compared before the next step overwrites the old order.
    const bool changed = !std::ranges::equal(entries, m_VisibleList, {}, &SortEntry::image);
    std::ranges::transform(entries, m_VisibleList.begin(), &SortEntry::image);
    return changed;
}

// Everything before the last image must already be in the order of the present settings, or the
// search finds a wrong place.
void CThumbnailHandler::SortLastImage() {
    if (m_VisibleList.empty()) return;
    const auto last = m_VisibleList.end() - 1;
    // The upper bound places it behind its equals, where the stable SortList would leave an image
    // that was appended.
    const auto place = std::ranges::upper_bound(m_VisibleList.begin(), last, MakeSortEntry(*last),
                                                std::bind_front(&CThumbnailHandler::ComesBefore, this),
                                                std::bind_front(&CThumbnailHandler::MakeSortEntry, this));
    // Moves the last image to its place and the rest up by one: 1, 3, 5, 2 becomes 1, 2, 3, 5.
    // When it belongs at the end, nothing moves.
    std::rotate(place, last, m_VisibleList.end());
}
