/*
 * Keeps the settings in use apart from m_settings, the state the file is taken to have, and writes
 * the difference into the picture's raw file. Enter sets that state, StoreChanges writes in
 * between, and Leave writes what remains or puts it into m_left, where Undo or a later retry finds
 * it. Writing goes through Write, which hands ReplaceSetting a setting made from the opened file.
 * Around this, m_isLastOfRun, m_setupForNext and m_isSetupOfPicture settle whether a chosen setup
 * belongs to the shown picture or to the next film.
 */
#include "engine/capture/flow/shown_picture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <utility>

#include "engine/capture/browser/crop_fractions.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/capture_file/capture_date.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

// -1 for none.
std::int32_t FindSameLook(CRawImageFile& file, const CImageSetting& setting) {
    // Searches from the end, so among equal looks the highest index wins: with 0 and 2 alike the
    // result is 2. An empty list gives -1 at once.
    std::int32_t index = file.GetSettingCount() - 1;
    while (index >= 0 && !LookTheSame(*file.GetSetting(index), setting))
        --index;
    return index;
}

// Takes off a single mark: "Soft+" becomes "Soft", but "Soft++" becomes "Soft+".
std::string DropMark(const std::string& name) {
    return name.ends_with('+') ? name.substr(0, name.size() - 1) : name;
}

// A setting keeps its name when it changes. Another setup that was chosen gives it its own, and the mark of a
// changed setup goes, once that setup was chosen anew.
std::string NameChangedSetting(CRawImageFile& file, const CImageSetting& stored, CImageData& inUse) {
    const std::string setup = inUse.GetNameOfCopy();
    // Both names are compared without the mark. With "Soft+" stored, choosing "Hard" gives a name
    // made from "Hard", while "Soft" goes on to the next test.
    const bool isOtherSetup = DropMark(setup) != DropMark(stored.GetName());
    if (isOtherSetup) return file.MakeUniqueSettingName(setup);
    // "Soft+" turns back into "Soft" if the file hands that name out unaltered. Otherwise the
    // entry stays "Soft+", so that two entries don't share a name.
    const bool isSetupAgain = stored.GetName() == setup + '+' && file.MakeUniqueSettingName(setup) == setup;
    return isSetupAgain ? setup : stored.GetName();
}

// Looks at the crop, rotation and mirror alone; StorePartInUse uses it to see whether there is
// anything to write for the picture itself.
bool ShowTheSamePart(const CImageSetting& one, const CImageSetting& other) {
    const auto getPart = [](const CImageDescription& description) {
        return std::array<float, 6>{description.GetCropLeft(),
                                    description.GetCropTop(),
                                    description.GetCropRight(),
                                    description.GetCropBottom(),
                                    static_cast<float>(description.GetRotation()),
                                    static_cast<float>(description.GetMirror())};
    };
    // Crop edges that went through a calculation may differ in their last digits. An exact
    // comparison would take that for a new crop and write the file.
    constexpr float rounding = 0.01f;
    return std::ranges::equal(getPart(*one.GetDescription()), getPart(*other.GetDescription()),
                              [](float a, float b) { return std::abs(a - b) < rounding; });
}

// Null when it cannot be read.
std::unique_ptr<CImageSetting> ReadSetting(const CFileSpec& file, std::int32_t index) try {
    CRawImageFile stored(file);
    const CImageSetting* setting = stored.GetSetting(index);
    // A copy, because the entry belongs to the file object, which ends with this function.
    return setting ? std::make_unique<CImageSetting>(*setting) : nullptr;
} catch (const std::exception&) {
    // Enter then has no stored setting to compare with, and ReplaceSetting takes the file's entry
    // for the one that was shown.
    return nullptr;
}

// The user may have made room on the disk meanwhile.
bool WantsToTryAgain(const CFileSpec& file) {
    const std::string failure =
        GetLocalizedString("The changed settings could not be saved in the image's file:", 64516);
    const std::string question =
        GetLocalizedString("Do you want to try again? Otherwise they are lost.", 64522);
    return gMessageFactory->AskYesNo((failure + "\n" + file.GetFullPath() + "\n" + question).c_str());
}

}  // namespace

// A spec with a path but no name, so that its index is that of the folder.
static CFileSpec GetFolder(const CFileSpec& file) {
    CFileSpec folder;
    folder.SetPath(file.GetPath());
    return folder;
}

// Index and version are those at the time of construction. After the file was written or renamed a
// new Place has to be made, as SetFile does; an old one would compare with outdated values.
CCaptureFlow::ShownPicture::Place::Place(const CFileSpec& place, const CDateTime& date)
    : file(place),
      captureDate(date),
      m_fileIndex(gStreamFactory->GetFileIndex(place)),
      m_folderIndex(gStreamFactory->GetFileIndex(GetFolder(place))),
      m_version(gStreamFactory->GetFileVersion(place)) {}

// On some disks the index is another one each time that they are connected.
bool CCaptureFlow::ShownPicture::Place::IsSameFile() const {
    // One of the two is enough: writing changes the version but may leave the index, and
    // connecting the disk again may change the index but leaves the version.
    return gStreamFactory->GetFileIndex(file) == m_fileIndex ||
           gStreamFactory->GetFileVersion(file) == m_version;
}

bool CCaptureFlow::ShownPicture::Place::HasMovedTo(const CFileSpec& other) const {
    // Files without a date can't be told apart.
    if (captureDate.GetYear() == 0 || HoldsCapture(file, captureDate)) return false;
    // To another disk it is moved as a copy with its time, and from one that is still there.
    const bool isSameFile = gStreamFactory->GetFileIndex(other) == m_fileIndex;
    const bool isFromOtherDisk = IsDiskThere() && gStreamFactory->GetFileVersion(other) == m_version;
    // The date is read last, after the file's identity has matched, since a number alone might by
    // now belong to another capture.
    return (isSameFile || isFromOtherDisk) && ReadCaptureDate(other).IsEqual(captureDate);
}

bool CCaptureFlow::ShownPicture::Place::IsDiskThere() const {
    // Asks for the folder and not for the file, so that a file deleted from a connected disk isn't
    // mistaken for a missing disk.
    return gStreamFactory->GetFileIndex(GetFolder(file)) == m_folderIndex;
}

bool CCaptureFlow::ShownPicture::Place::HasComeBack() {
    // Settings are small.
    constexpr double leastRoom = 1 << 20;
    // A disk with less than 1 << 20 = 1048576 bytes free counts as missing, so that room made
    // later is noticed in the same way as a disk that returns.
    const bool isMissing =
        !gStreamFactory->FileExists(file) || gStreamFactory->GetFreeSpace(file) < leastRoom;
    // The exchange notes the new state and yields the former one. Away, then back gives false,
    // then true, and false again on the next call. While m_isOther is set the file is examined
    // again on each call, as the right disk may still follow.
    const bool wasAway = std::exchange(m_wasMissing, isMissing) || m_isOther;
    if (!wasAway || isMissing) return false;
    m_isOther = !IsSameFile();
    return !m_isOther;
}

CCaptureFlow::ShownPicture::ShownPicture(CCaptureFlow& flow) : m_flow(flow) {}

CCaptureFlow::ShownPicture::~ShownPicture() = default;

bool CCaptureFlow::ShownPicture::IsInFile() const {
    return !m_place.IsOtherDiskThere() && HoldsCapture(m_place.file, m_place.captureDate);
}

void CCaptureFlow::ShownPicture::FollowTo(const CFileSpec& file) {
    // Follows a file whose name is unchanged and whose old place is empty; a rename comes through
    // SetFile instead.
    const bool isGone = IsStored() && !gStreamFactory->FileExists(m_place.file);
    if (isGone && file.GetName() == m_place.file.GetName() && m_place.HasMovedTo(file)) SetFile(file);
}

void CCaptureFlow::ShownPicture::Enter(const CFileSpec& file, std::int16_t settingIndex,
                                       std::unique_ptr<CImageSetting> settings, const CImageSetting* stored) {
    // Nameless and temporary files aren't read and get an empty date, with which HasMovedTo never
    // finds a match.
    m_place =
        file.GetName().empty() || file.IsTempFile() ? Place(file, {}) : Place(file, ReadCaptureDate(file));
    // While both indices are equal, a change may replace the entry. Once they differ, it goes in
    // beside it.
    m_settingIndex = m_ownSetting = settingIndex;
    m_settings = std::move(settings);
    // m_isSetupOfPicture is left as it is: it gathers over several pictures until BeginNextFilm
    // fetches it.
    m_isLastOfRun = m_isFilmScan = m_isSetupChosen = false;
    m_setupForNext.reset();
    // IsStored looks at m_place, so this must follow its assignment. Without `stored` the file is
    // read once more.
    m_storedSetting = stored                     ? std::make_unique<CImageSetting>(*stored)
                      : IsStored() && m_settings ? ReadSetting(file, settingIndex)
                                                 : nullptr;
}

void CCaptureFlow::ShownPicture::RenumberSetting(std::int16_t index) {
    // Compares with the old index, so it must come before the next line. With 2 shown and own 2, a
    // move to 1 makes both 1; with own 0, own becomes -1 and the next change is inserted as a new
    // entry.
    m_ownSetting = m_ownSetting == m_settingIndex ? index : std::int16_t{-1};
    m_settingIndex = index;
}

void CCaptureFlow::ShownPicture::Leave() {
    // Comes before storing, so that the setup counts as this picture's even when the file can't be
    // written.
    KeepSetup();
    // Storing without changes succeeds, so the question comes up after a real failure alone, and
    // again after each further one.
    while (!StoreAllChanges() && WantsToTryAgain(m_place.file)) {
    }
    // Does nothing after a successful store. It needs m_settings and m_place, so it must come
    // before they are cleared.
    SetChangesAside(true);
    m_settings.reset();
    m_settingIndex = -1;
    m_place = {};
}

// By now the file may be in another folder, and have another name there.
auto CCaptureFlow::ShownPicture::FindLeft() -> std::vector<LeftChanges>::iterator {
    // The capture date must match in either case; the path or the file's index may have changed in
    // the meantime.
    return std::ranges::find_if(m_left, [this](const LeftChanges& left) {
        return left.place.captureDate.IsEqual(m_place.captureDate) &&
               ((left.place.file.IsEqual(m_place.file) && left.place.IsSameFile()) ||
                left.place.HasMovedTo(m_place.file));
    });
}

SettingForUndo CCaptureFlow::ShownPicture::FindLeftSetting() {
    const auto left = FindLeft();
    if (left == m_left.end()) return {};
    // A successor marks a look that was replaced unasked; without one these are changes that no
    // file has.
    const bool isFormer = left->successor != nullptr;
    // Since then the picture may have got another look along with others.
    const bool isReplaced = isFormer && !(m_storedSetting && LookTheSame(*left->successor, *m_storedSetting));
    if (isReplaced || LookTheSame(*left->settings, *m_flow.CopySettingsInUse())) return {};
    // The pointer belongs to the entry in m_left and ends with it, for instance when
    // StoreAllChanges removes that entry.
    return {left->settings.get(), isFormer};
}

std::vector<CFileSpec> CCaptureFlow::ShownPicture::ListLeftUnasked() const {
    std::vector<CFileSpec> files;
    for (const LeftChanges& left : m_left)
        if (!left.isUserAsked) files.push_back(left.place.file);
    return files;
}

void CCaptureFlow::ShownPicture::StoreWhereDiskIsBack() {
    // The result may be dropped: after a failure m_settings still differs from what is in use, so
    // Leave tries again.
    if (IsStored() && m_place.HasComeBack()) static_cast<void>(StoreChanges());
    const auto hasComeBack = [](LeftChanges& left) { return left.place.HasComeBack(); };
    // Counts instead of stopping at the first hit, because HasComeBack also notes the state of its
    // entry, and all of them have to be brought up to date.
    if (std::ranges::count_if(m_left, hasComeBack) > 0) StoreLeftUnasked();
}

void CCaptureFlow::ShownPicture::StoreLeftUnasked(const CFileSpec* picture) {
    // An entry is removed once its file has been written; in all other cases it stays for a later
    // try.
    std::erase_if(m_left, [this, picture](const LeftChanges& left) {
        if (picture && !left.place.file.IsEqual(*picture)) return false;
        const auto add = [&left](CRawImageFile& file) {
            const CImageSetting* const stored = file.GetCurrentSetting();
            if (!stored) return false;
            // Works on a copy, so that the entry still has its settings when the file can't be
            // changed.
            auto setting = std::make_unique<CImageSetting>(*left.settings);
            CImageDescription description = *stored->GetDescription();
            description.TakeOver(*setting->GetDescription());
            *setting->GetDescription() = description;
            // The setting goes in beside the stored one and becomes the current one, so it needs a
            // name of its own and nothing in the list is lost.
            setting->SetName(file.MakeUniqueSettingName(stored->GetName()));
            file.SetCurrentIndex(file.InsertSetting(std::move(setting)));
            return true;
        };
        // A former look is only for Undo.
        if (left.isUserAsked || left.successor || !gStreamFactory->FileExists(left.place.file) ||
            !left.place.IsSameFile() || !HoldsCapture(left.place.file, left.place.captureDate) ||
            !m_flow.ChangeStoredSettings(left.place.file, add))
            return false;
        m_flow.RefreshInBrowser(left.place.file, true);
        return true;
    });
}

void CCaptureFlow::ShownPicture::FollowRename(const CFileSpec& from, const CFileSpec& to) {
    // The new Place reads index and version from `to`, so the file must already have its new name.
    for (LeftChanges& left : m_left)
        if (left.place.file.IsEqual(from)) left.place = Place(to, left.place.captureDate);
}

std::unique_ptr<CImageSetting> CCaptureFlow::ShownPicture::CopyChanges() const {
    if (!m_settings || !IsStored()) return nullptr;
    std::unique_ptr<CImageSetting> inUse = m_flow.CopySettingsInUse();
    // Compared by look: a difference that LookTheSame doesn't count is no change and is never a
    // reason to write.
    return LookTheSame(*m_settings, *inUse) ? nullptr : std::move(inUse);
}

bool CCaptureFlow::ShownPicture::StoreChanges() {
    // Until the picture is left it isn't known what the setup or the size was for.
    if (HasOnlySetupForNext()) return StorePartInUse();
    // True doesn't mean that all is written: changes of the output alone stay pending, and
    // HasChanges still reports them.
    return HasOnlyOutputForNext() || StoreAllChanges();
}

// Whoever has turned or cropped the picture meant that one.
bool CCaptureFlow::ShownPicture::StorePartInUse() {
    const std::unique_ptr<CImageSetting> inUse = m_flow.CopySettingsInUse();
    if (ShowTheSamePart(*m_settings, *inUse)) return true;
    if (!IsInFile() || !Write(std::bind_front(&ShownPicture::MakeSettingWithPartInUse, this))) return false;
    // Brings just the turn and the crop of m_settings up to date. The setup must go on counting as
    // a change, or SettleChosenSetup would have nothing left to ask about.
    CImageDescription& description = *m_settings->GetDescription();
    const CImageDescription& shown = *inUse->GetDescription();
    description.SetRotation(shown.GetRotation());
    description.SetMirror(shown.GetMirror());
    description.SetCrop(shown.GetCropLeft(), shown.GetCropTop(), shown.GetCropRight(), shown.GetCropBottom());
    return true;
}

bool CCaptureFlow::ShownPicture::StoreAllChanges() {
    std::unique_ptr<CImageSetting> changed = CopyChanges();
    if (!changed) return true;
    if (!IsInFile() || !Write(std::bind_front(&ShownPicture::MakeChangedSetting, this))) return false;
    // From here on HasChanges is false. The copy was made before writing, so it is the state that
    // was compared.
    m_settings = std::move(changed);
    // The picture has it now.
    if (std::exchange(m_setupForNext, nullptr)) m_isSetupOfPicture = true;
    // What was set aside for this picture is outdated now; Undo would otherwise bring back an
    // older look on the next visit.
    if (const auto left = FindLeft(); left != m_left.end()) m_left.erase(left);
    return true;
}

std::unique_ptr<CImageSetting> CCaptureFlow::ShownPicture::MakeShownSetting(CRawImageFile& file) {
    if (!IsInFile()) return nullptr;
    if (CopyChanges()) return MakeChangedSetting(file);
    // The user may look at another one of the file's settings.
    const CImageSetting* const shown = file.GetSetting(m_settingIndex);
    // Another entry counts if it still looks as it did when it was shown. If the list has changed
    // since, the index may point to something else, and null lets the default one be used.
    const bool isOther = shown && m_settingIndex != file.GetCurrentIndex() && m_storedSetting &&
                         LookTheSame(*shown, *m_storedSetting);
    return isOther ? std::make_unique<CImageSetting>(*shown) : nullptr;
}

void CCaptureFlow::ShownPicture::SetChangesAside(bool isUserAsked) {
    if (!HasChanges()) return;
    // Must come before DropChanges, which makes the state in use the new starting point, though no
    // file has it.
    SetAside(m_flow.m_imageData.MakeImageSetting(), isUserAsked);
    DropChanges();
}

void CCaptureFlow::ShownPicture::KeepFormerSetting(std::unique_ptr<CImageSetting> former) {
    // Changes that no file has are worth more.
    const auto left = FindLeft();
    // An entry without a successor holds unsaved work and isn't overwritten; an earlier former
    // look may be. Without m_storedSetting there would be no successor to check against later.
    if (IsStored() && m_storedSetting && (left == m_left.end() || left->successor))
        SetAside(std::move(former), true, std::make_unique<CImageSetting>(*m_storedSetting));
}

void CCaptureFlow::ShownPicture::SetAside(std::unique_ptr<CImageSetting> settings, bool isUserAsked,
                                          std::unique_ptr<CImageSetting> successor) {
    // One entry for each picture: the newer one takes the place of the older.
    if (FindLeft() != m_left.end()) m_left.erase(FindLeft());
    m_left.push_back({m_place, std::move(settings), isUserAsked, std::move(successor)});
    // Counts as away from the start, so the next HasComeBack already returns true if the same file
    // is there and has room.
    m_left.back().place.NoteMissing();
}

void CCaptureFlow::ShownPicture::DropChanges() {
    if (m_settings) m_settings = m_flow.CopySettingsInUse();
}

void CCaptureFlow::ShownPicture::NoteWorkBeforeSetup() {
    // It is this picture's, whatever the setup will be for.
    const bool isWork = HasChanges() && !HasOnlySetupForNext();
    // After a successful store beside a film scan KeepSetup is left out, because it would clear
    // m_isLastOfRun, which is still needed for the question at the next film. StoreAllChanges has
    // then settled a pending setup itself.
    if (isWork && (!StoreAllChanges() || !m_isFilmScan)) KeepSetup();
    // Set after storing: ReplaceSetting uses the flag up with each write, and would otherwise
    // apply it to the work done before the setup.
    m_isSetupChosen = true;
}

void CCaptureFlow::ShownPicture::KeepSetup() {
    // Adds to the flag, so an earlier setup that was for a picture isn't forgotten.
    m_isSetupOfPicture |= m_setupForNext != nullptr;
    ForgetChosenSetup();
}

void CCaptureFlow::ShownPicture::ForgetChosenSetup() {
    m_isLastOfRun = false;
    m_setupForNext.reset();
}

void CCaptureFlow::ShownPicture::NoteChosenSetup() {
    if (!m_isFilmScan) return;
    // A copy of what is in use, so the setup must have been applied before. HasOnlySetupForNext
    // later measures further changes against it.
    m_setupForNext = m_flow.CopySettingsInUse();
    m_isSetupOfPicture = false;
}

bool CCaptureFlow::ShownPicture::BeginNextFilm(bool isThere) {
    // Has to come first, since settling may set the flag that is fetched and cleared next.
    SettleChosenSetup(isThere);
    return std::exchange(m_isSetupOfPicture, false);
}

void CCaptureFlow::ShownPicture::SettleChosenSetup(bool isThere) {
    if (!HasChanges()) return ForgetChosenSetup();
    if (isThere && HasOnlyOutputForNext()) {
        const char* const question = GetLocalizedString(
            "Is the output size or mode that you have chosen since meant for it, too?", 64527);
        // With yes the changes stay pending and are stored when the picture is left; with no they
        // become the starting point and never reach the file.
        return IsMeantForBoth(question) ? ForgetChosenSetup() : DropChanges();
    }
    // Something was changed beyond the chosen setup, so the user was working on this picture with
    // it.
    if (!HasOnlySetupForNext()) return KeepSetup();
    // Whoever opened the picture, and begins no other film, meant it.
    if (!isThere && !m_isLastOfRun) return KeepSetup();
    if (IsMeantForBoth(
            GetLocalizedString("Is the setup that you have chosen since meant for it, too?", 64525)))
        return ForgetChosenSetup();
    // The setup wasn't meant for this picture, but its turn and crop were, so these are stored by
    // themselves.
    static_cast<void>(StorePartInUse());
    // It stays in the list: the user may have put that frame right.
    static_cast<void>(m_flow.ChangeStoredSettings(m_place.file, [this](CRawImageFile& file) {
        std::unique_ptr<CImageSetting> setting = MakeChangedSetting(file);
        // A look that the list already has isn't added twice; false means that there is nothing to
        // write.
        if (!setting || FindSameLook(file, *setting) >= 0) return false;
        setting->SetName(file.MakeUniqueSettingName(m_flow.m_imageData.GetNameOfCopy()));
        // The current index isn't moved, so the picture keeps its look and the setup is merely
        // offered in the list.
        file.InsertSetting(std::move(setting));
        return true;
    }));
    // Must follow the writing: MakeChangedSetting still needs the old m_settings to tell whether
    // the input profile was changed.
    DropChanges();
    ForgetChosenSetup();
}

bool CCaptureFlow::ShownPicture::HasOnlySetupForNext() const {
    if (!m_setupForNext || !m_settings) return false;
    const std::unique_ptr<CImageSetting> inUse = m_flow.CopySettingsInUse();
    // The output size is for the next film too, and a turn or a crop says nothing about the setup.
    *inUse->GetDescription() = *m_setupForNext->GetDescription();
    return LookTheSame(*m_setupForNext, *inUse);
}

// Its look is as it was, and nothing of the output is seen in the preview's place.
bool CCaptureFlow::ShownPicture::HasOnlyOutputForNext() const {
    if (!m_isLastOfRun || m_setupForNext || !m_settings) return false;
    const std::unique_ptr<CImageSetting> inUse = m_flow.CopySettingsInUse();
    const CImageDescription& before = *m_settings->GetDescription();
    // Sets zoom, resolution and mode of the copy back to the former values. If it then looks like
    // m_settings, nothing but these was changed.
    inUse->GetDescription()->TakeZoomOf(before);
    inUse->GetDescription()->SetResolution(before.GetResolution());
    inUse->GetCorrection()->SetMode(m_settings->GetCorrection()->GetMode());
    return LookTheSame(*m_settings, *inUse);
}

bool CCaptureFlow::ShownPicture::IsMeantForBoth(const char* question) const {
    const std::string shown = GetLocalizedString("The last picture is still shown:", 64524);
    return gMessageFactory->AskYesNo((shown + "\n" + m_place.file.GetFullPath() + "\n" + question).c_str());
}

bool CCaptureFlow::ShownPicture::Write(const MakeSetting& make) {
    const CFileSpec written = m_place.file;
    const std::int16_t formerIndex = m_settingIndex;
    const std::int16_t formerOwn = m_ownSetting;
    const auto replace = [&](CRawImageFile& file) { return ReplaceSetting(file, make(file)); };
    if (!m_flow.ChangeStoredSettings(written, replace)) {
        // ReplaceSetting may already have moved both indices before the write failed; left so,
        // they would point to entries that the file doesn't have.
        m_settingIndex = formerIndex;
        m_ownSetting = formerOwn;
        return false;
    }
    // Some disks give it another place with that.
    SetFile(m_place.file);
    m_flow.RefreshInBrowser(written, true);
    if (m_flow.m_pThumbnailHandler) m_flow.m_pThumbnailHandler->UpdateInfoWindowImage(written);
    return true;
}

// Null for a file without settings.
std::unique_ptr<CImageSetting> CCaptureFlow::ShownPicture::MakeChangedSetting(CRawImageFile& file) {
    // Needs m_settings, which KeepInputProfile reads. If the shown entry is gone, the file's
    // current one serves as the base.
    const CImageSetting* own = file.GetSetting(m_settingIndex);
    const CImageSetting* stored = own ? own : file.GetCurrentSetting();
    if (!stored) return nullptr;
    std::unique_ptr<CImageSetting> setting =
        m_flow.MakeDatedSetting(NameChangedSetting(file, *stored, m_flow.m_imageData));
    // What the form says of the device is for the next picture. A stored one keeps how it was taken.
    CImageDescription description = *stored->GetDescription();
    // Starts from the stored description and takes over from the new one, not the other way round,
    // so that what TakeOver leaves alone keeps its stored value.
    description.TakeOver(*setting->GetDescription());
    if (file.GetSourceKind() != RawSourceKind::kCameraCapture)
        description.SetFrame(stored->GetDescription()->GetFrame(), -1);
    *setting->GetDescription() = description;
    KeepInputProfile(*stored, *setting);
    return setting;
}

// Its own look, turned and cropped as it is shown.
std::unique_ptr<CImageSetting> CCaptureFlow::ShownPicture::MakeSettingWithPartInUse(CRawImageFile& file) {
    const CImageSetting* own = file.GetSetting(m_settingIndex);
    const std::unique_ptr<CImageSetting> inUse = MakeChangedSetting(file);
    // There is no falling back on the current entry here: without the shown one, its look can't be
    // kept. Null makes ReplaceSetting fail.
    if (!own || !inUse) return nullptr;
    auto setting = std::make_unique<CImageSetting>(*own);
    setting->SetModified(inUse->GetModified());
    CImageDescription& description = *setting->GetDescription();
    description.SetRotation(inUse->GetDescription()->GetRotation());
    description.SetMirror(inUse->GetDescription()->GetMirror());
    // The crop passes as fractions that are worked out with this file, instead of copying the
    // edges as rotation and mirror are copied.
    SetCropFractions(description, GetCropFractions(*inUse->GetDescription(), file), file);
    return setting;
}

// A setting that the picture doesn't have stays in the file's list.
bool CCaptureFlow::ShownPicture::ReplaceSetting(CRawImageFile& file, std::unique_ptr<CImageSetting> setting) {
    if (!setting) return false;
    // Marks the entry as one that later changes may replace, also at an index other than 0 and on
    // a later visit.
    setting->SetFlags(CImageSetting::kTakesChanges);
    const CImageSetting* former = file.GetSetting(m_settingIndex);
    // False when the entry no longer looks as it did when it was shown, for instance after another
    // user's change. The new setting then goes in beside it.
    const bool isFormer = former && (!m_storedSetting || LookTheSame(*former, *m_storedSetting));
    const bool isWork = former && former->GetFlags() & CImageSetting::kTakesChanges;
    // The setup may have been meant for the next picture. What was corrected before it stays in the list,
    // also when the picture was taken with that, or got it from another one.
    // Each scan of a run has levels of its own.
    const bool isLook =
        isWork || (former && (former->GetName().ends_with('+') ||
                              (!m_isFilmScan && !m_flow.m_imageData.IsUnchangedSetup(*former))));
    // The exchange comes first in the condition, so the flag is cleared by each write, whatever
    // isLook says.
    const bool staysInList = std::exchange(m_isSetupChosen, false) && isLook;
    // An unmarked entry at index 2 is kept and gets a new one beside it; the one at index 0, or a
    // marked one, may be overwritten.
    const bool takesChanges = isFormer && !staysInList && (m_settingIndex == 0 || isWork);
    // The user may have added it on purpose, to keep the former one beside it.
    const std::int32_t same = FindSameLook(file, *setting);
    // The same look at the shown index itself is no obstacle to replacing; one elsewhere in the
    // list is.
    const bool isInList = same >= 0 && same != m_settingIndex;
    if (!isInList && m_settingIndex == file.GetCurrentIndex() && m_settingIndex == m_ownSetting &&
        takesChanges) {
        file.ReplaceSetting(m_settingIndex, std::move(setting));
    } else if (same >= 0) {
        // The look exists already, so it merely becomes the current one. m_ownSetting stays: when
        // the shown index moves from 0 to 1 and own remains 0, the next change doesn't overwrite
        // entry 1.
        file.SetCurrentIndex(same);
    } else {
        setting->SetName(file.MakeUniqueSettingName(setting->GetName()));
        file.SetCurrentIndex(file.InsertSetting(std::move(setting)));
        // The inserted entry is now the own one, and carries the mark, so the next change replaces
        // it instead of lengthening the list.
        m_ownSetting = static_cast<std::int16_t>(file.GetCurrentIndex());
    }
    m_settingIndex = static_cast<std::int16_t>(file.GetCurrentIndex());
    // Read back from the file, since `setting` may have been moved away, and an entry found in the
    // list may differ from it in name.
    m_storedSetting = std::make_unique<CImageSetting>(*file.GetSetting(m_settingIndex));
    return true;
}

// The profile of "the device" may be that of another device by now.
void CCaptureFlow::ShownPicture::KeepInputProfile(const CImageSetting& stored, CImageSetting& setting) const {
    const CFileSpec inUse = m_flow.m_imageData.GetCorrection()->GetInputProfile();
    // An unchanged profile means that the user didn't choose one here, so the stored one is kept.
    // A newly chosen profile stays in the setting.
    if (inUse.IsEqualNoCase(m_settings->GetCorrection()->GetInputProfile()))
        setting.GetCorrection()->SetInputProfile(stored.GetCorrection()->GetInputProfile());
}
