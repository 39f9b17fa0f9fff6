/*
 * Lists, loads and saves whole setups, and places the settings of the current capture behind the
 * stored ones. The id decides the source: below kFirstCaptureId it belongs to the base class and
 * its files, above it to a position in m_capture. Loading runs from LoadSettingById through
 * ReadStoredSetting to ReadSetupFile or GetCaptureSetting, and the result is then merged into the
 * caller's description. A file is tried as an archive first and as two binary records after that.
 * Ids of stored setups refer to the list in use, so SwitchList must come before a lookup in the
 * other one.
 */
#include "engine/imagemodel/setups/setup_handler.h"

#include <cmath>
#include <limits>
#include <stdexcept>

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/streams/stream_strict.h"
#include "engine/imagemodel/capture_settings.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/setups/setup_texts.h"

namespace {

constexpr const char* kOldExtension = ".set";
constexpr const char* kSettingKey = "ImageSetting";

// The names of the setups that are chosen when nothing else is, in their group of the catalogue.
constexpr std::int32_t kDefaultCameraSetup = 1;
constexpr std::int32_t kDefaultScannerSetup = 2;

std::string GetDefaultSetupName(std::int32_t number) {
    return gMessageFactory ? gMessageFactory->GetMessage(kMessDefaultSetup, number) : "";
}

// Copies by writing the tagged form into an empty archive and reading it back, so the target gets
// just what the tagged format carries. Without an archive it throws, before the target has been
// touched.
void CopyRecord(const CStreamable& from, CStreamable& to) {
    const std::unique_ptr<CKeyCoder> archive = gStreamFactory->CreateKeyCoder(nullptr, 0);
    if (!archive) throw std::runtime_error("There is no archive to copy settings with.");
    from.WriteTagged(*archive);
    to.ReadTagged(*archive);
}

void ReadOldRecord(CStream& stream, CStreamable& record) {
    record.Read(stream);
    // The version is known only once the record has been read, so the check has to follow Read.
    // With a current version of 5, for example, 1 to 5 pass while 0 and 6 throw, which
    // ReadOldSetup turns into false.
    if (record.GetReadVersion() < 1 || record.GetReadVersion() > record.GetVersion()) {
        throw std::runtime_error("The data are no record of a known version.");
    }
}

// A correction and a description, one after the other. False for anything else, and for damaged ones.
bool ReadOldSetup(const CStreamMemory& contents, CImageCorrection& correction,
                  CImageDescription& description) try {
    // Binary records don't tell their length: one that runs into the end of the data is damaged.
    CStreamMemory records(contents.GetBytes());
    CStreamStrict stream(records);
    // Nothing separates the two records, so they must be read in the order in which RewriteOldFile
    // writes them. The description begins wherever the correction ends.
    ReadOldRecord(stream, correction);
    ReadOldRecord(stream, description);
    return true;
} catch (const std::exception&) {
    // The arguments may be partly overwritten by now. A caller that must keep its values on
    // failure has to pass scratch records first, as ReadSetupFile does.
    return false;
}

// Null for an archive without a setting.
std::unique_ptr<CImageSetting> ReadSetting(CKeyCoder& archive) {
    auto setting = std::make_unique<CImageSetting>();
    archive.ReadObject(kSettingKey, setting.get());
    // The presence of a correction tells whether the key was found. The move is written out
    // because a local inside a conditional expression isn't moved implicitly, as it would be in a
    // plain return.
    return setting->GetCorrection() ? std::move(setting) : nullptr;
}

}  // namespace

CSetupHandler::CSetupHandler(const CCaptureSettings* capture) : CSetupHandlerPart(""), m_capture(capture) {}

// --- Files ---

bool CSetupHandler::IsOwnFile(const CFileSpec& file) const {
    const std::string extension = GetSetupExtension(file.GetName());
    // Without an extension only the file's codes can tell whose it is. Otherwise something must
    // stand before the extension: "a.set" passes with 4 < 5, but a name that is all extension
    // fails with 4 < 4.
    if (extension.empty()) return HasOwnCodes(file);
    return extension.size() < file.GetName().size() &&
           (extension == GetOwnExtension() || extension == kOldExtension);
}

std::unique_ptr<CStreamMemory> CSetupHandler::OpenOldFile(const CFileSpec& file) const {
    // A file with the archive extension that couldn't be opened as an archive is not tried as
    // binary records. Old setups and files without an extension are.
    return GetSetupExtension(file.GetName()) == GetOwnExtension() ? nullptr : OpenSetupFile(file);
}

// An archive without a setting is listed too, with the default film type.
bool CSetupHandler::AcceptFile(CSetupListEntry& entry, CKeyCoder* archive) const {
    if (archive) {
        const std::unique_ptr<CImageSetting> setting = ReadSetting(*archive);
        entry.filmType = setting ? setting->GetCorrection()->GetFilmType() : kFilmPositive;
        return true;
    }
    const std::unique_ptr<CStreamMemory> contents = OpenOldFile(entry.file);
    CImageCorrection correction;
    CImageDescription description;
    // The film type is inside the correction, but both records are read, so that a file with a
    // damaged description is refused here and not first when it is loaded.
    if (!contents || !ReadOldSetup(*contents, correction, description)) return false;
    entry.filmType = correction.GetFilmType();
    return true;
}

bool CSetupHandler::ReadSetupFile(const CFileSpec& file, CImageCorrection& correction,
                                  CImageDescription& description) const {
    if (const std::unique_ptr<CKeyCoder> archive = OpenArchive(file)) {
        const std::unique_ptr<CImageSetting> setting = ReadSetting(*archive);
        // Counts as success and leaves both records as they were, in line with AcceptFile, which
        // lists such an archive.
        if (!setting) return true;
        CopyRecord(*setting->GetCorrection(), correction);
        CopyRecord(*setting->GetDescription(), description);
        return true;
    }
    const std::unique_ptr<CStreamMemory> contents = OpenOldFile(file);
    if (!contents) return false;
    // A damaged file is found out before it has changed anything.
    CImageCorrection firstCorrection;
    CImageDescription firstDescription;
    // The first pass goes into scratch records only. Once it succeeds, the correction is reset and
    // the same bytes are read again into the caller's records.
    if (!ReadOldSetup(*contents, firstCorrection, firstDescription)) return false;
    // What such a record has no place for must not come from the setup that was chosen before.
    correction.ResetToneSettings();
    correction.SetDefaults();
    return ReadOldSetup(*contents, correction, description);
}

bool HasChosenSizeOf(const CImageDescription& setup, const CImageDescription& picture) {
    // Files keep six digits.
    return picture.IsZoomChosen() && std::abs(setup.GetZoom() - picture.GetZoom()) < 0.01f;
}

bool CSetupHandler::LoadSettingById(std::int32_t id, CImageCorrection& correction,
                                    CImageDescription& description) {
    // Reading goes into a copy, so a failure leaves the caller's description alone. An archive
    // without a setting changes nothing in the copy, which then still holds the picture's own
    // values.
    CImageDescription stored = description;
    if (!ReadStoredSetting(id, correction, stored)) return false;
    // Must come before TakeOver, which reads from the copy: a size the user gave the picture goes
    // in exactly, instead of the rounded one from the file.
    if (HasChosenSizeOf(stored, description)) stored.TakeZoomOf(description);
    description.TakeOver(stored);
    // Neither the shipped ones nor a picture's own settings are made for today's light.
    if (IsCameraList() && id < kFirstCaptureId && IsUserSetup(id)) description.TakeOverExposure(stored);
    return true;
}

bool CSetupHandler::ReadStoredSetting(std::int32_t id, CImageCorrection& correction,
                                      CImageDescription& description) const {
    // Ids below the limit are looked up in the list and read from their file. The limit itself is
    // a heading and fails further down, because GetCaptureSetting gives null for it.
    if (id < kFirstCaptureId) {
        const CSetupListEntry* const entry = FindEntry(id);
        if (!entry || entry->isGroupHeader || !ReadSetupFile(entry->file, correction, description))
            return false;
        // Applies to setups from files only. The settings of a capture are copied below with their
        // zoom state untouched.
        description.ForgetZoomWasChosen();
        description.KeepPulledZoom();
        return true;
    }
    const CImageSetting* const setting = GetCaptureSetting(id);
    // Both halves are checked before either is copied, so an incomplete setting can't leave a new
    // correction beside an old description.
    if (!setting || !setting->GetCorrection() || !setting->GetDescription()) return false;
    CopyRecord(*setting->GetCorrection(), correction);
    CopyRecord(*setting->GetDescription(), description);
    return true;
}

// Unlike the base class, which reads a file that holds one part, this loads the whole setup into
// temporaries and passes on one group. The description that comes along is dropped.
bool CSetupHandler::LoadPart(std::int32_t id, CorrectionGroup part, CImageCorrection& correction) {
    CImageCorrection stored;
    CImageDescription description;
    if (!LoadSettingById(id, stored, description)) return false;
    const std::unique_ptr<CKeyCoder> archive = gStreamFactory->CreateKeyCoder(nullptr, 0);
    // The archive carries just this group from one correction to the other, so the remaining
    // groups of the caller's correction stay as they are.
    stored.WriteTaggedGroup(part, *archive);
    correction.ReadTaggedGroup(part, *archive);
    return true;
}

std::unique_ptr<CImageSetting> CSetupHandler::MakeImageSetting(const CImageCorrection* correction,
                                                               const CImageDescription* description) {
    if (!correction || !description) return nullptr;
    // Both records are created here because CopyRecord needs existing targets. The result holds
    // copies and doesn't depend on the arguments afterwards.
    auto setting = std::make_unique<CImageSetting>(std::make_unique<CImageCorrection>(),
                                                   std::make_unique<CImageDescription>());
    CopyRecord(*correction, *setting->GetCorrection());
    CopyRecord(*description, *setting->GetDescription());
    return setting;
}

bool CSetupHandler::AddSetup(const std::string& name, const CImageCorrection& correction,
                             const CImageDescription& description, std::int32_t& id) {
    const std::unique_ptr<CImageSetting> setting = MakeImageSetting(&correction, &description);
    // The key must be the one that ReadSetting asks for. The lambda refers to the local setting
    // and is valid only while this method runs.
    const auto write = [&](CKeyCoder& archive) { archive.WriteObject(kSettingKey, setting.get()); };
    return AddFile(name, correction.GetFilmType(), write, id);
}

bool CSetupHandler::ReplaceSetup(std::int32_t id, const CImageCorrection& correction,
                                 const CImageDescription& description) {
    const std::unique_ptr<CImageSetting> setting = MakeImageSetting(&correction, &description);
    const auto write = [&](CKeyCoder& archive) { archive.WriteObject(kSettingKey, setting.get()); };
    // The archive is tried first; only when that fails is an old file rewritten in its own format.
    if (!ReplaceFile(id, write) && !RewriteOldFile(id, correction, description)) return false;
    // The new correction may be for another film type, and the entry in the list has to follow,
    // since GetDefaultSetupIdForFilmType goes by it.
    FindEntry(id)->filmType = correction.GetFilmType();
    return true;
}

// For a folder that takes no new file.
bool CSetupHandler::RewriteOldFile(std::int32_t id, const CImageCorrection& correction,
                                   const CImageDescription& description) {
    const CSetupListEntry* const entry = FindUserSetup(id);
    if (!entry || GetSetupExtension(entry->file.GetName()) != kOldExtension) return false;
    CStreamMemory contents;
    // Correction first, then description, as ReadOldSetup expects. Both are collected in memory,
    // so the file is not touched until the contents are complete.
    correction.Write(contents);
    description.Write(contents);
    return gStreamFactory->WriteFile(entry->file, contents.GetBytes());
}

// --- The settings of the current capture ---

const CImageSetting* CSetupHandler::GetCaptureSetting(std::int32_t id) const {
    // The first capture id, kFirstCaptureId + 1, gives index 0, and the heading gives -1 and so
    // null. Ids are mere positions: after SetCaptureSettings the same id can mean another setting.
    const std::int32_t index = id - kFirstCaptureId - 1;
    // The upper limit protects the cast below: an index of 32768 doesn't fit into 16 bits and
    // would arrive as a negative number.
    if (!m_capture || index < 0 || index > std::numeric_limits<std::int16_t>::max()) return nullptr;
    return m_capture->GetCurrentImageSetting(static_cast<std::int16_t>(index));
}

std::vector<std::int32_t> CSetupHandler::GetCaptureIds(std::int32_t filmType) const {
    std::vector<std::int32_t> ids;
    std::int32_t id = kFirstCaptureId + 1;
    // Walks up until the first missing setting. Filtering doesn't renumber: if the first and third
    // of three settings match, the ids end in +1 and +3. A setting without a correction matches
    // only kAnyFilmType.
    while (const CImageSetting* const setting = GetCaptureSetting(id)) {
        const CImageCorrection* const correction = setting->GetCorrection();
        const bool matches =
            filmType == kAnyFilmType || (correction && correction->GetFilmType() == filmType);
        if (matches) ids.push_back(id);
        ++id;
    }
    return ids;
}

// --- Items ---

std::int32_t CSetupHandler::GetItemCount(std::int32_t filmType) const {
    const auto captureCount = static_cast<std::int32_t>(GetCaptureIds(filmType).size());
    // The heading counts as an item, but only when something stands below it: three matching
    // settings add 4, none add 0.
    return CSetupHandlerPart::GetItemCount(filmType) + (captureCount > 0 ? captureCount + 1 : 0);
}

std::optional<SetupItem> CSetupHandler::GetItem(std::int32_t index, std::int32_t filmType) const {
    if (std::optional<SetupItem> item = CSetupHandlerPart::GetItem(index, filmType)) return item;
    // Place 0 is the heading. With 5 stored items and 2 matching settings, index 6 is the heading,
    // 7 and 8 are the settings, and 9 is out of range.
    const std::int32_t place = index - CSetupHandlerPart::GetItemCount(filmType) - 1;
    const std::vector<std::int32_t> ids = GetCaptureIds(filmType);
    // Without the check for an empty list, place 0 would show a heading with nothing below it.
    if (place < 0 || place > std::ssize(ids) || ids.empty()) return std::nullopt;
    if (place > 0) return GetEntryInfo(ids[place - 1]);
    return SetupItem{kFirstCaptureId, "=== " + GetSetupName(kFirstCaptureId) + " ===", true, false};
}

std::optional<SetupItem> CSetupHandler::GetEntryInfo(std::int32_t id) const {
    if (id < kFirstCaptureId) return CSetupHandlerPart::GetEntryInfo(id);
    // An id beyond the last setting still gives an item, with an empty name.
    return SetupItem{id, GetSetupName(id), IsGroupHeader(id), false};
}

bool CSetupHandler::IsGroupHeader(std::int32_t id) const {
    return id == kFirstCaptureId || CSetupHandlerPart::IsGroupHeader(id);
}

bool CSetupHandler::IsUserSetup(std::int32_t id) const {
    return id < kFirstCaptureId && CSetupHandlerPart::IsUserSetup(id);
}

std::string CSetupHandler::GetSetupName(std::int32_t id) const {
    if (id < kFirstCaptureId) return CSetupHandlerPart::GetSetupName(id);
    if (id == kFirstCaptureId) return GetSetupText(kTextCurrentCapture);
    const CImageSetting* const setting = GetCaptureSetting(id);
    return setting ? setting->GetName() : "";
}

std::int32_t CSetupHandler::GetDefaultSetupId() const {
    const std::int32_t id = CSetupHandlerPart::GetDefaultSetupId();
    // A default found by the base class wins. Only without one is the name from the message
    // catalogue looked up, which differs between the two lists.
    if (id >= 0) return id;
    return FindSetupByName(GetDefaultSetupName(IsCameraList() ? kDefaultCameraSetup : kDefaultScannerSetup),
                           false);
}

std::int32_t CSetupHandler::GetDefaultSetupIdForFilmType(std::int32_t filmType) const {
    // Gives -1 if the list in use hasn't been read, since this method doesn't read it. The range
    // check also keeps the message number below within its group.
    if (filmType < kFilmPositive || filmType > kFilmBlackWhiteNegative || !m_list) return -1;
    for (const CSetupListEntry& entry : *m_list) {
        if (entry.defaultValue > 0 && entry.filmType == filmType) return entry.id;
    }
    // The names for the film types follow one another in the catalogue: film type 1, for instance,
    // asks for number 2 + 1 = 3.
    return FindSetupByName(GetDefaultSetupName(kDefaultScannerSetup + filmType), false);
}

std::string CSetupHandler::GetSetupNameInList(std::int32_t id, bool camera) {
    // The name has to be fetched between the two switches, since ids count within the list in use.
    // It also works if that list is the wanted one already.
    const bool previous = SwitchList(camera);
    std::string name = GetSetupName(id);
    SwitchList(previous);
    return name;
}

bool CSetupHandler::IsUserSetupInList(std::int32_t id, bool camera) {
    const bool previous = SwitchList(camera);
    // Kept in a variable because the answer must be found before the previous list comes back.
    const bool isUserSetup = IsUserSetup(id);
    SwitchList(previous);
    return isUserSetup;
}
