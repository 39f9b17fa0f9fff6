/*
 * Scans the folders that GetFolder hands out, turns each folder into a header entry and each
 * accepted file into an entry of its group, and sorts them all into the order in which they are
 * shown. Sorting moves entries about, so an entry is known by its id, which is looked up by a
 * search, and not by its position. Changes to a user's setup deal with the file first and the
 * entry after it, so that a failure leaves the list as it was. A new setup's name is checked
 * against the list and then against the files in the user's folder.
 */
#include "engine/imagemodel/setups/setup_list.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/texts/text_helpers.h"

namespace {

constexpr std::uint32_t kCreator = 'c' << 24 | 'L' << 16 | 'M' << 8 | 'V';
// Without the dot, unlike what GetSetupExtension returns.
const std::vector<std::string> kListedExtensions = {"xml", "set", "bpr"};

// No setup comes near this size. What is larger is something else, which nobody wants to wait for.
constexpr std::int64_t kMaxFileSize = 16 << 20;

// Leaves room in a file's name for a number and the extension.
constexpr std::size_t kMaxNameLength = 200;
// The last name tried ends in "#50".
constexpr std::int32_t kMaxNameNumber = 50;

// Drops the last extension alone: "a.b.xml" becomes "a.b", and a name without a dot stays whole.
std::string WithoutExtension(const std::string& fileName) {
    return fileName.substr(0, fileName.size() - GetSetupExtension(fileName).size());
}

// Orders by group, then the header before its setups, because false sorts before true. Then come
// the sort key, the name regardless of case, and the id, which decides between equals. Setups
// without a sort key stand before those that have one.
bool IsBefore(const CSetupListEntry& a, const CSetupListEntry& b) {
    const auto rank = [](const CSetupListEntry& entry) {
        return std::make_tuple(entry.group, !entry.isGroupHeader, std::string_view(entry.sortKey),
                               UpperCase(entry.name), entry.id);
    };
    return rank(a) < rank(b);
}

// The name, or the name with the first number that makes it free; empty when there is none.
template <class IsTaken>
std::string FindFreeName(const std::string& name, IsTaken isTaken) {
    // Otherwise a name without any text would turn into "#1" as soon as it counted as taken.
    if (name.empty()) return "";
    std::string candidate = name;
    for (std::int32_t number = 1; isTaken(candidate); ++number) {
        if (number > kMaxNameNumber) return "";
        // The number goes onto the original name, not the last candidate: "A", "A#1", "A#2".
        candidate = name + "#" + std::to_string(number);
    }
    return candidate;
}

SetupItem ItemOf(const CSetupListEntry& entry) {
    return {entry.id, entry.name, entry.isGroupHeader, entry.isUserSetup};
}

}  // namespace

std::string GetSetupExtension(const std::string& fileName) {
    const std::size_t dot = fileName.rfind('.');
    // The letters keep their case, so a comparison with m_extension tells ".XML" from ".xml".
    return dot == std::string::npos ? "" : fileName.substr(dot);
}

CSetupListHandler::CSetupListHandler(std::string extension, std::uint32_t fileType)
    : m_extension(std::move(extension)), m_fileType(fileType) {}

CSetupListHandler::~CSetupListHandler() = default;

// --- Reading the folders ---

void CSetupListHandler::ReadSetupList(bool rescan) {
    if (m_list && !rescan) return;
    // Ids are given out anew from here on; ids and entry pointers from the former list must not be
    // used any longer.
    m_list = std::make_unique<SetupList>();
    // The first index without a folder ends the scan, so the folders have to be numbered without
    // gaps.
    for (std::int32_t index = 0;; ++index) {
        const std::optional<SetupFolder> folder = GetFolder(index, "", true);
        if (!folder) break;
        ScanFolder(*folder);
    }
    Sort();
}

void CSetupListHandler::ScanFolder(const SetupFolder& folder) {
    CSetupListEntry entry;
    entry.file = folder.file;
    entry.name = folder.displayName;
    entry.isGroupHeader = true;
    // The user's folder is recognised by its displayed name alone.
    entry.isUserSetup = folder.displayName == GetUserFolderName();
    entry.group = folder.group;
    Append(entry);

    // From here on the entry is a pattern for the files: they inherit the group and the user flag
    // from the folder. Append took a copy, so the header in the list stays a header.
    entry.isGroupHeader = false;
    for (const CFileSpec& file : gStreamFactory->ListFiles(folder.file, kListedExtensions, true)) {
        // Asked before the file is opened, so that no time goes into parsing what cannot be added.
        if (IsFull()) {
            DebugLog(kDebugLogApplication, "The setup list is full at %s", file.GetFullPath().c_str());
            return;
        }
        ScanFile(file, entry);
    }
}

// Each file is read and parsed once: the user waits for it when the program starts.
void CSetupListHandler::ScanFile(const CFileSpec& file, CSetupListEntry entry) {
    entry.file = file;
    entry.name = WithoutExtension(file.GetName());
    // Null for another extension and for contents that cannot be read. The file isn't lost by
    // that: AcceptFile decides whether it becomes an entry all the same.
    const std::unique_ptr<CKeyCoder> archive = OpenArchive(file);
    if (!AcceptFile(entry, archive.get())) return;
    if (archive) {
        entry.sortKey = archive->ReadString("SortKey");
        entry.defaultValue = archive->ReadLong("Default");
    }
    Append(std::move(entry));
}

// A scan hands out the ids 0 to 499; one entry more would get an id that belongs to the current
// capture. The list must exist.
bool CSetupListHandler::IsFull() const {
    return m_list->size() >= kFirstCaptureId;
}

void CSetupListHandler::Append(CSetupListEntry entry) {
    if (IsFull()) return;
    // The size is a free id only while a scan fills the list and nothing has been erased. Later
    // additions go through FindFreeId.
    entry.id = static_cast<std::int32_t>(m_list->size());
    m_list->push_back(std::move(entry));
}

void CSetupListHandler::Sort() {
    // Pointers from FindEntry may point to another entry after this; ids stay right.
    std::stable_sort(m_list->begin(), m_list->end(), IsBefore);
}

// --- Items ---

void CSetupListHandler::VisitItems(std::int32_t filmType, const std::function<bool(SetupItem)>& visit) const {
    if (!m_list) return;
    // Two folders of the same name show as one group.
    const CSetupListEntry* group = nullptr;
    // A header waits for the first setup below it that fits the film type, so that a group without
    // one doesn't show at all.
    bool isHeaderPending = false;
    for (const CSetupListEntry& entry : *m_list) {
        if (entry.isGroupHeader) {
            // The later folder's setups then go on below the first one's header, which lends its
            // id.
            if (group && group->name == entry.name) continue;
            group = &entry;
            isHeaderPending = true;
            continue;
        }
        // An entry of unknown film type shows only when all types are asked for.
        if (filmType != kAnyFilmType && entry.filmType != filmType) continue;
        if (m_showGroupHeaders && isHeaderPending) {
            isHeaderPending = false;
            if (!visit({group->id, "=== " + group->name + " ===", true, false})) return;
        }
        if (!visit(ItemOf(entry))) return;
    }
}

std::int32_t CSetupListHandler::GetItemCount(std::int32_t filmType) const {
    std::int32_t count = 0;
    // Always true, so the visit runs to the end. Headers count as items too: a group of two setups
    // makes three.
    VisitItems(filmType, [&count](const SetupItem&) { return ++count > 0; });
    return count;
}

std::optional<SetupItem> CSetupListHandler::GetItem(std::int32_t index, std::int32_t filmType) const {
    std::optional<SetupItem> found;
    VisitItems(filmType, [&](SetupItem item) {
        // Counts down to the item: for index 2 the first visit leaves 1 and goes on, the second
        // reaches 0 and stops. An index below 1 goes negative at once and finds nothing.
        if (--index == 0) found = std::move(item);
        return index > 0;
    });
    return found;
}

// --- Entries ---

const CSetupListEntry* CSetupListHandler::FindEntry(std::int32_t id) const {
    if (!m_list) return nullptr;
    const auto found =
        std::find_if(m_list->begin(), m_list->end(), [id](const auto& entry) { return entry.id == id; });
    return found == m_list->end() ? nullptr : &*found;
}

CSetupListEntry* CSetupListHandler::FindEntry(std::int32_t id) {
    return const_cast<CSetupListEntry*>(std::as_const(*this).FindEntry(id));
}

CSetupListEntry* CSetupListHandler::FindUserSetup(std::int32_t id) {
    CSetupListEntry* const entry = FindEntry(id);
    return entry && entry->isUserSetup && !entry->isGroupHeader ? entry : nullptr;
}

std::optional<SetupItem> CSetupListHandler::GetEntryInfo(std::int32_t id) const {
    const CSetupListEntry* const entry = FindEntry(id);
    return entry ? std::optional(ItemOf(*entry)) : std::nullopt;
}

bool CSetupListHandler::IsGroupHeader(std::int32_t id) const {
    const CSetupListEntry* const entry = FindEntry(id);
    return entry && entry->isGroupHeader;
}

// Also true for the header of the user's folder, which FindUserSetup turns down.
bool CSetupListHandler::IsUserSetup(std::int32_t id) const {
    const CSetupListEntry* const entry = FindEntry(id);
    return entry && entry->isUserSetup;
}

std::string CSetupListHandler::GetSetupName(std::int32_t id) const {
    const CSetupListEntry* const entry = FindEntry(id);
    return entry ? entry->name : "";
}

CFileSpec CSetupListHandler::GetFileSpec(std::int32_t id) const {
    const CSetupListEntry* const entry = FindEntry(id);
    return entry ? entry->file : CFileSpec();
}

std::string CSetupListHandler::GetExtension(std::int32_t id) const {
    return GetSetupExtension(GetFileSpec(id).GetName());
}

std::int32_t CSetupListHandler::GetDefaultSetupId() const {
    if (!m_list) return -1;
    // In display order, so the first one wins when several files claim to be the default.
    const auto found = std::find_if(m_list->begin(), m_list->end(),
                                    [](const CSetupListEntry& entry) { return entry.defaultValue == 1; });
    return found == m_list->end() ? -1 : found->id;
}

std::int32_t CSetupListHandler::FindSetupByName(const std::string& name, bool isUserSetup) const {
    if (!m_list) return -1;
    const auto found = std::find_if(m_list->begin(), m_list->end(), [&](const CSetupListEntry& entry) {
        // The case of the letters counts here, though it doesn't for sorting.
        return !entry.isGroupHeader && entry.isUserSetup == isUserSetup && entry.name == name;
    });
    return found == m_list->end() ? -1 : found->id;
}

// --- Changes ---

bool CSetupListHandler::DeleteSetup(std::int32_t id) {
    const CSetupListEntry* const entry = FindUserSetup(id);
    if (!entry) return false;
    if (!gStreamFactory->RemoveFile(entry->file)) return false;
    // The entry lies in the vector's own storage, so its distance from the start is its index.
    m_list->erase(m_list->begin() + (entry - m_list->data()));
    return true;
}

void CSetupListHandler::RenameEntry(std::int32_t id, const std::string& fileName, const std::string& name) {
    CSetupListEntry* const entry = FindEntry(id);
    if (!entry) return;
    entry->file.SetName(fileName);
    entry->name = name;
    // Must come last, since the pointer may belong to another entry afterwards.
    Sort();
}

// The largest id and one more, so that an id of a deleted setup comes back as late as possible.
std::int32_t CSetupListHandler::FindFreeId() const {
    std::int32_t next = 0;
    for (const CSetupListEntry& entry : *m_list) {
        next = std::max(next, entry.id + 1);
    }
    // With the ids 0 to 12 and 5 deleted the answer is 13, not 5. Gaps are filled, lowest first,
    // only once 499 is in use.
    if (next < kFirstCaptureId) return next;
    for (std::int32_t id = 0; id < kFirstCaptureId; ++id) {
        if (!FindEntry(id)) return id;
    }
    return -1;
}

std::int32_t CSetupListHandler::AddEntry(CSetupListEntry entry) {
    const std::int32_t id = FindFreeId();
    if (id < 0) return -1;
    entry.id = id;
    m_list->push_back(std::move(entry));
    Sort();
    return id;
}

// --- Names ---

std::string CSetupListHandler::MakeStorableName(std::string name) {
    // Setups are handed on to systems that have no room for these characters in a file's name.
    for (std::size_t i = 0; (i = name.find_first_of(":/\\*?\"<>|", i)) != std::string::npos;) {
        name[i] = '-';
    }
    // Repeats, since extensions can pile up: "x.set.xml" becomes "x". A name of nothing else ends
    // up empty, for which FindFreeName has no answer.
    while (name.ends_with(".set") || name.ends_with(".xml")) {
        name.resize(name.size() - 4);
    }
    return CutText(name, kMaxNameLength);
}

std::string CSetupListHandler::MakeUniqueName(std::string name) const {
    return FindFreeName(MakeStorableName(std::move(name)), [this](const std::string& candidate) {
        return FindSetupByName(candidate, true) >= 0;
    });
}

std::string CSetupListHandler::ProposeCopyName(const std::string& name) const {
    // The second search starts from the first one's result, so numbers can add up: when the user
    // has "A" and a shipped setup is called "A#1", the proposal is "A#1#1".
    return FindFreeName(MakeUniqueName(name), [this](const std::string& candidate) {
        return FindSetupByName(candidate, true) >= 0 || FindSetupByName(candidate, false) >= 0;
    });
}

// --- Files ---

bool CSetupListHandler::HasOwnCodes(const CFileSpec& file) const {
    return file.GetType() == m_fileType && file.GetCreator() == kCreator;
}

CFileSpec CSetupListHandler::MakeFileSpec(const CFileSpec& folder, const std::string& fileName) const {
    CFileSpec file = folder;
    // Without a file name the result stands for the folder itself.
    if (!fileName.empty()) {
        file.SetPath(folder.GetFullPath());
        file.SetName(fileName);
    }
    file.SetType(m_fileType);
    file.SetCreator(kCreator);
    return file;
}

std::unique_ptr<CStreamMemory> CSetupListHandler::OpenSetupFile(const CFileSpec& file) const {
    // Opening a file that is missing would make an empty one.
    if (!IsOwnFile(file) || !gStreamFactory->FileExists(file)) return nullptr;
    try {
        CFileSpec source = file;
        source.SetReadOnly(true);
        const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(source);
        if (!stream || !stream->IsOK()) return nullptr;
        const std::int64_t size = stream->GetSize();
        if (size <= 0 || size > kMaxFileSize) return nullptr;
        std::vector<std::uint8_t> bytes(static_cast<std::size_t>(size));
        // A short read counts as a failure, so nobody gets a setup that is cut off.
        if (stream->Read(bytes.data(), static_cast<std::int32_t>(size)) != size) return nullptr;
        return std::make_unique<CStreamMemory>(std::move(bytes));
    } catch (const std::exception& error) {
        DebugLog(kDebugLogApplication, "Cannot read %s: %s", file.GetFullPath().c_str(), error.what());
        return nullptr;
    }
}

std::unique_ptr<CKeyCoder> CSetupListHandler::OpenArchive(const CFileSpec& file) const {
    // Comes first, so that a file of another form isn't even opened.
    if (GetSetupExtension(file.GetName()) != m_extension) return nullptr;
    const std::unique_ptr<CStreamMemory> contents = OpenSetupFile(file);
    if (!contents) return nullptr;
    return gStreamFactory->CreateKeyCoder(contents.get(), static_cast<std::int32_t>(contents->GetSize()));
}

bool CSetupListHandler::WriteArchive(const CFileSpec& file, const ArchiveWriter& write) const {
    const std::unique_ptr<CKeyCoder> archive = gStreamFactory->CreateKeyCoder(nullptr, 0);
    if (!archive) return false;
    write(*archive);
    // The archive is put together in memory and the file is touched last. If the writer throws or
    // saving fails, the former contents are still on disk.
    CStreamMemory text;
    if (!archive->SaveToStream(text, false)) return false;
    return gStreamFactory->WriteFile(file, text.GetBytes());
}

// The list doesn't tell which names are free: damaged files aren't in it.
std::optional<SetupFolder> CSetupListHandler::CreateSetupFile(std::string& name,
                                                              const ArchiveWriter& write) const {
    name = FindFreeName(name, [this](const std::string& candidate) {
        const std::optional<SetupFolder> place = GetUserFolder(candidate + m_extension);
        // A missing place counts as free, which ends the search; the call below then finds no
        // place either and gives up.
        return place && gStreamFactory->FileExists(place->file);
    });
    // Either the name was empty or it and all its fifty numbered forms exist.
    if (name.empty()) return std::nullopt;
    std::optional<SetupFolder> place = GetUserFolder(name + m_extension);
    if (!place || !WriteArchive(place->file, write)) return std::nullopt;
    return place;
}

bool CSetupListHandler::AddFile(const std::string& name, std::int32_t filmType, const ArchiveWriter& write,
                                std::int32_t& id) {
    id = -1;
    // The names and ids below are looked up in the list, so it has to be there.
    ReadSetupList();
    // Checked before anything is written; otherwise a full list would leave a file on disk without
    // an entry.
    if (FindFreeId() < 0) return false;
    CSetupListEntry entry;
    entry.name = MakeUniqueName(name);
    // May add a number to entry.name, so that entry and file agree.
    const std::optional<SetupFolder> place = CreateSetupFile(entry.name, write);
    if (!place) return false;
    entry.file = place->file;
    entry.isUserSetup = true;
    entry.group = place->group;
    entry.filmType = filmType;
    id = AddEntry(std::move(entry));
    return true;
}

bool CSetupListHandler::ReplaceFile(std::int32_t id, const ArchiveWriter& write) {
    CSetupListEntry* const entry = FindUserSetup(id);
    if (!entry || !IsOwnFile(entry->file)) return false;
    // A file that already has the handler's extension is overwritten in place; another one is
    // replaced by a new file.
    const bool hasNewForm = GetSetupExtension(entry->file.GetName()) == m_extension;
    return hasNewForm ? WriteArchive(entry->file, write) : ReplaceOldForm(*entry, write);
}

bool CSetupListHandler::ReplaceOldForm(CSetupListEntry& entry, const ArchiveWriter& write) {
    std::string name = WithoutExtension(entry.file.GetName());
    const std::optional<SetupFolder> place = CreateSetupFile(name, write);
    if (!place) return false;
    // The old file goes only after the new one is written, so a failure before this costs the user
    // nothing. The entry keeps its id, but its name may have gained a number.
    gStreamFactory->RemoveFile(entry.file);
    entry.file = place->file;
    entry.name = std::move(name);
    return true;
}
