// The settings that each raw capture file brings along: new ones, and what the user changes while it is
// shown.

#include <optional>
#include <tuple>

#include "common/scope_exit.h"
#include "engine/camera/camera.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/devices/device_manager.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/capture/flow/shown_picture.h"
#include "engine/colour/color_manager.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

// Turns the state of the shown picture into settings for raw files and writes setting changes back
// to disk. CopyShownSettings takes a snapshot, and MakeSettingFor fits a copy of it to one target
// file by exchanging the input profile and the orientation. Changes to a stored file go through
// ChangeStoredSettings, which waits for a running capture, holds the raw file lock, and saves.
// Files that the browser does not list are read into m_unlistedFile, which is dropped after such a
// change so that the next lookup reads the disk again. The methods near the end pass their work to
// m_pShown.
constexpr std::uint16_t kStoredScanResolution = 300;

// The target's own orientation wins over the one that came with the copied setting. Without an own
// description the result is rotation 0 and no mirroring, not the values of the source.
void KeepOrientation(CImageDescription& description, const CImageDescription* own) {
    description.SetRotation(own ? own->GetRotation() : 0);
    description.SetMirror(own && own->GetMirror());
}

// Those of backs go by their names without an extension.
std::string GetProfileTitle(const CFileSpec& profile) {
    // Only these two endings are cut, after lowering the case: "Back.ICM" and "back" both give
    // "back", while "back.v2" stays whole. Compare profiles by this title, never by the raw name.
    const std::string name = LowerCase(profile.GetName());
    return name.ends_with(".icm") || name.ends_with(".icc") ? name.substr(0, name.size() - 4) : name;
}

// Kind, model, serial number and back serial must all agree. A source without capture info counts
// as back serial 0, so two such sources can still be of one device.
bool AreOfOneDevice(const CSourceInfo& one, const CSourceInfo& other) {
    const auto getDevice = [](const CSourceInfo& source) {
        const CRawCaptureInfo* const capture = source.GetCaptureInfo();
        return std::tuple(source.GetSourceKind(), source.GetDeviceModel(), source.GetSerialNumber(),
                          capture ? capture->m_nBackSerial : 0);
    };
    return getDevice(one) == getDevice(other);
}

}  // namespace

// Copies the source if there is one, and otherwise takes the present settings of m_imageData. The
// copy loses the flags and dates of its source.
std::unique_ptr<CImageSetting> CCaptureFlow::MakeDatedSetting(const std::string& name,
                                                              const CImageSetting* source) {
    std::unique_ptr<CImageSetting> setting =
        source ? std::make_unique<CImageSetting>(*source) : m_imageData.MakeImageSetting();
    setting->SetName(name);
    setting->SetFlags(0);
    setting->SetCreated(GetCurrentDateTime());
    // Takes over the creation date instead of asking the clock again, so both dates of a new
    // setting are equal.
    setting->SetModified(setting->GetCreated());
    return setting;
}

// The browser may show another folder by now.
CRawImageFile* CCaptureFlow::FindCurrentFile() const {
    const CFileSpec& spec = GetCurrentImageSpec();
    CRawImageFile* const listed = FindInBrowser(spec);
    // The disk is asked only if the browser does not list the file. A listed file therefore leaves
    // times empty, which also clears m_unlistedFile further down.
    const std::optional<FileTimes> times = !listed && m_pThumbnailHandler && IsCurrentImageReal()
                                               ? m_pThumbnailHandler->GetFileTimes(spec)
                                               : std::nullopt;
    // The copy read earlier serves again only while both path and modification date match. A file
    // changed on disk by another program is read anew.
    const bool isKnown = times && m_unlistedFile && m_unlistedFile->GetFileSpec().IsEqual(spec) &&
                         m_unlistedFile->GetFileDate().IsEqual(times->modified);
    // Replacing the copy destroys the former object. Callers must not hold a pointer from
    // FindCurrentFile across another call of it.
    if (!isKnown) m_unlistedFile = times ? CThumbnailHandler::ReadImage(spec, *times) : nullptr;
    return listed ? listed : m_unlistedFile.get();
}

// The result belongs to the file object found by FindCurrentFile and lives no longer than that. It
// is null when no file is found.
const CImageSetting* CCaptureFlow::GetCurrentImageSetting(std::int16_t index) const {
    CRawImageFile* file = FindCurrentFile();
    return !file ? nullptr : index == kCurrentSetting ? file->GetCurrentSetting() : file->GetSetting(index);
}

// --- New settings ---

void CCaptureFlow::AddCaptureSetting(CRawImageFile& file, const std::string& name, bool keepCrop) {
    std::unique_ptr<CImageSetting> setting = MakeDatedSetting(name);
    // File and setting share one date, so the capture date matches the creation of its first
    // setting exactly.
    file.SetCaptureDate(setting->GetCreated());
    // Unless the crop is to be kept, the file starts with crop values of zero, 100 % zoom and the
    // fixed resolution, whatever the screen had. This has to happen before the setting is moved
    // into the file.
    if (!keepCrop) {
        CImageDescription& description = *setting->GetDescription();
        description.SetCrop(0, 0, 0, 0);
        description.SetZoom(100);
        description.SetResolution(kStoredScanResolution);
    }
    file.InsertSetting(std::move(setting));
    file.SetCurrentIndex(0);
}

bool CCaptureFlow::AddSettingToFile(const CFileSpec& spec, const std::string& name,
                                    const CImageSetting& setting) {
    const bool isAdded = ChangeStoredSettings(spec, [&](CRawImageFile& file) {
        // The unique name is made inside the callback, when the list has just been loaded under
        // the lock. Made earlier, it could collide with a setting added in the meantime.
        file.InsertSetting(MakeDatedSetting(file.MakeUniqueSettingName(name), &setting));
        return true;
    });
    // Nothing is refreshed unless the file was really saved, so browser and setting list show no
    // setting that the disk lacks.
    if (!isAdded) return false;
    if (m_pThumbnailHandler) m_pThumbnailHandler->UpdateControls();
    if (IsCurrentImage(spec)) OnSettingListChanged();
    return true;
}

bool CCaptureFlow::IsShownPictureReplaced() const {
    // True when a file exists at the path of the current picture, but m_pShown finds that it no
    // longer holds the picture.
    return IsCurrentImageSet() && gStreamFactory->FileExists(GetCurrentImageSpec()) && !m_pShown->IsInFile();
}

std::unique_ptr<CImageSetting> CCaptureFlow::MakeSettingFor(CRawImageFile& image,
                                                            const CImageSetting* source) const {
    // A given source replaces only the settings. Profile, device and crop still describe the shown
    // picture, since they decide which input profile has to be exchanged.
    ShownSettings shown = CopyShownSettings();
    if (source) shown.settings = m_imageData.MakeImageSetting(*source);
    return MakeSettingFor(image, shown);
}

// Without a device manager or a selected device, only a shown file counts. With a camera, live
// settings count too, except while a scan is displayed.
bool CCaptureFlow::AreSettingsOfPicture() const {
    const CDevice* const device = m_pDeviceManager ? m_pDeviceManager->GetSelectedDevice() : nullptr;
    return IsFileShown() || (device && device->IsCamera() && m_nDisplayState != DisplayState::kScan);
}

CCaptureFlow::ShownSettings CCaptureFlow::CopyShownSettings() const {
    std::unique_ptr<CImageSetting> settings = m_imageData.MakeImageSetting();
    // The size of a preview is that of its scan.
    if (!AreSettingsOfPicture()) settings->GetDescription()->SetZoom(100);
    // A shown file supplies its real crop. For a camera without a file, the size of the next
    // capture stands in, and in the remaining case the crop keeps its default values.
    CropFractions crop;
    if (IsFileShown()) {
        crop = ::GetCropFractions(m_imageData);
    } else if (AreSettingsOfPicture()) {
        ImageSize whole = GetSizeOfNextCapture();
        // Width and height are exchanged to suit the rotation before they are stored, because the
        // crop refers to the turned picture.
        settings->GetDescription()->SwapForRotation(whole.width, whole.height);
        crop.imageWidth = whole.width;
        crop.imageHeight = whole.height;
    }
    return {
        .file = GetCurrentImageSpec(),
        .settings = std::move(settings),
        .crop = crop,
        .profile = GetProfileOfShownPicture(),
        .isOpenedFile = !GetProfileOfOpenedFile().GetName().empty(),
        .source = IsCurrentImageSet() ? CRawImageFile(GetCurrentImageSpec()).ReadSourceInfo() : std::nullopt};
}

// Works on a copy, so one snapshot can serve any number of files, each getting its own profile and
// orientation.
std::unique_ptr<CImageSetting> CCaptureFlow::MakeSettingFor(CRawImageFile& image,
                                                            const ShownSettings& shown) const {
    auto setting = std::make_unique<CImageSetting>(*shown.settings);
    setting->SetFlags(0);
    const CImageSetting* own = image.GetCurrentSetting();
    // A setup may have been made from the shown picture, or from one like it.
    const bool isPictureShown = shown.source || shown.isOpenedFile;
    // With a picture shown, its profile is compared with the target's device; otherwise the
    // connected devices decide. True means that the setting named the profile of the other picture
    // and had it exchanged.
    const bool isOfOtherDevice = ReplaceProfileOfFile(
        *setting->GetCorrection(),
        isPictureShown ? GetProfileBeside(shown, image) : GetProfileOfOtherDevice(image), own);
    // Its own settings may name one that was chosen for another light.
    if (isOfOtherDevice && !shown.isOpenedFile) UseProfileOfDevice(image, *setting->GetCorrection());
    // For the current picture the orientation on screen counts, as it may be newer than the stored
    // one. Other files keep that of their current setting, and files without a setting are
    // upright.
    KeepOrientation(*setting->GetDescription(), IsCurrentImage(image.GetFileSpec())
                                                    ? m_imageData.GetDescription()
                                                : own ? own->GetDescription()
                                                      : nullptr);
    return setting;
}

bool CCaptureFlow::IsOpenedFileShown() const {
    return m_nDisplayState == DisplayState::kNothing &&
           m_imageData.GetActiveSource() == m_imageData.GetScanner(kSourceFile);
}

// m_profileOfOpenedFile counts only while an opened file is on display. A value left from an
// earlier file is ignored, and the empty result means there is none.
CFileSpec CCaptureFlow::GetProfileOfOpenedFile() const {
    return IsOpenedFileShown() ? m_profileOfOpenedFile : CFileSpec();
}

// An opened file's profile comes first, then the one to which the device key resolves. An empty
// result makes ReplaceProfileOfFile leave the setting alone.
CFileSpec CCaptureFlow::GetProfileOfShownPicture() const {
    if (const CFileSpec profile = GetProfileOfOpenedFile(); !profile.GetName().empty()) return profile;
    CColorServices* const colors = m_imageData.GetColorManager();
    if (!IsCurrentImageSet() || !colors) return {};
    CFileSpec ofDevice;
    ofDevice.SetName(kDeviceProfileKey);
    return colors->ResolveProfileKey(ofDevice, kProfileInput);
}

// An opened file always passes on its profile, whatever the target's device. Otherwise both
// devices must be known and differ; if either is unknown, the empty result keeps the profile in
// the setting.
CFileSpec CCaptureFlow::GetProfileBeside(const ShownSettings& shown, CRawImageFile& other) {
    if (shown.isOpenedFile) return shown.profile;
    const std::optional<CSourceInfo> source = other.ReadSourceInfo();
    const bool isOfOtherDevice = shown.source && source && !AreOfOneDevice(*shown.source, *source);
    return isOfOtherDevice ? shown.profile : CFileSpec();
}

// Used when no picture is shown. A file from a connected back or scanner gives an empty result,
// because the profile in use already suits it.
CFileSpec CCaptureFlow::GetProfileOfOtherDevice(CRawImageFile& image) const {
    const std::optional<CSourceInfo> source = image.ReadSourceInfo();
    CColorServices* const colors = m_imageData.GetColorManager();
    if (!source || !colors || IsOfConnectedBack(*source) || IsOfConnectedScanner(*source)) return {};
    CFileSpec ofDevice;
    ofDevice.SetName(kDeviceProfileKey);
    return colors->ResolveProfileKey(ofDevice, kProfileInput);
}

// An opened file stays in its own colours. Those of a device would be wrong in every other program.
static void KeepOutputColours(const CImageCorrection& own, CImageCorrection& correction) {
    correction.SetConvert(own.GetConvert());
    correction.SetEmbedProfile(own.GetEmbedProfile());
    correction.SetRGBProfile(own.GetRGBProfile());
    correction.SetCMYKProfile(own.GetCMYKProfile());
    correction.SetGrayProfile(own.GetGrayProfile());
}

// Does nothing if the colour manager, the source info or the device is missing; the input profile
// set before then stays.
void CCaptureFlow::UseProfileOfDevice(CRawImageFile& image, CImageCorrection& correction) const {
    auto* const colors = dynamic_cast<CColorManager*>(m_imageData.GetColorManager());
    const std::optional<CSourceInfo> source = image.ReadSourceInfo();
    const std::optional<ColorDevice> device = colors && source ? FindColorDevice(*source) : std::nullopt;
    if (!device) return;
    CFileSpec profile = colors->SetDeviceProfile(device->family, device->name);
    std::string name;
    colors->ValidateProfile(kProfileInput, profile, &name);
    CFileSpec named;
    named.SetName(name);
    // Titles are compared, so "back" does not replace "back.icm". An empty name means that no
    // profile was found, and the present one stays.
    if (!name.empty() && GetProfileTitle(named) != GetProfileTitle(correction.GetInputProfile()))
        correction.SetInputProfile(named);
}

// Exchanges the input profile only if it is the one of the other picture. With profileOfFile
// "A.icm", a setting naming "a" is changed, but one naming "b.icm" was chosen separately and
// stays, with false as the result.
bool CCaptureFlow::ReplaceProfileOfFile(CImageCorrection& correction, const CFileSpec& profileOfFile,
                                        const CImageSetting* own) {
    if (profileOfFile.GetName().empty() ||
        GetProfileTitle(correction.GetInputProfile()) != GetProfileTitle(profileOfFile))
        return false;
    CFileSpec ofDevice;
    ofDevice.SetName(kDeviceProfileKey);
    // The file's own profile is the first choice. Without an own setting the device key goes in,
    // to be resolved later for the device in question.
    correction.SetInputProfile(own ? own->GetCorrection()->GetInputProfile() : ofDevice);
    // Only a setting that does not convert takes the file's output colours. One that converts
    // keeps the output profiles it brings.
    if (own && !correction.GetConvert()) KeepOutputColours(*own->GetCorrection(), correction);
    return true;
}

// --- Changed settings ---

bool CCaptureFlow::ChangeStoredSettings(const CFileSpec& spec,
                                        const std::function<bool(CRawImageFile&)>& change) {
    // The wait comes before the lock and before the file is looked up, so that the change meets a
    // finished file.
    WaitIfCapturing(spec);
    if (!gStreamFactory->FileExists(spec)) return false;
    std::optional<CRawImageFile> unlisted;
    CRawImageFile* file = FindInBrowser(spec);
    // The optional lives as long as the function, which keeps this pointer valid. A listed file is
    // changed in the browser's own object instead.
    if (!file) file = &unlisted.emplace(spec);
    if (!file->IsKnownRawFile()) return false;

    // Declared before the lock, so it runs after the lock is released, on success and failure
    // alike, and while unlisted still exists.
    const ScopeExit readAgain([&] {
        if (unlisted) m_unlistedFile.reset();
    });
    const CMutexProtector lock(GetRawFileLock());
    // Loading comes first, so change works on what the disk has and not on an older list in
    // memory. It must leave a current setting, since that is dereferenced next; by returning false
    // it ends the attempt without saving.
    const auto save = [&] {
        const CRawImageFile::CTempOpen open(*file, CRawImageFile::kReadWrite);
        if (!file->IsOpen() || file->LoadInfo() != RawFileStatus::kOK || !change(*file)) return false;
        // The oldest files have no preview to render from.
        (void)file->RenderPreview(*file->GetCurrentSetting()->GetCorrection(), m_imageData, true);
        return file->SaveChanges() == RawFileStatus::kOK;
    };
    // A standard exception is logged and then treated like a save that returned false. Either way
    // the file is loaded again, which discards the half-made change in memory.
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

// With the names of the default profiles for the output: others would change the picture.
std::unique_ptr<CImageSetting> CCaptureFlow::CopySettingsInUse() const {
    std::unique_ptr<CImageSetting> inUse =
        CSetupHandler::MakeImageSetting(m_imageData.GetCorrection(), m_imageData.GetDescription());
    // Only the three output profiles are resolved. The input profile keeps its key, and without a
    // colour manager all of them do.
    if (CColorServices* const colors = m_imageData.GetColorManager()) {
        CImageCorrection& correction = *inUse->GetCorrection();
        correction.SetRGBProfile(colors->ResolveProfileKey(correction.GetRGBProfile(), kProfileRGB));
        correction.SetCMYKProfile(colors->ResolveProfileKey(correction.GetCMYKProfile(), kProfileCMYK));
        correction.SetGrayProfile(colors->ResolveProfileKey(correction.GetGrayProfile(), kProfileGray));
    }
    return inUse;
}

bool CCaptureFlow::StoreChangedSettings() {
    return m_pShown->StoreChanges();
}

void CCaptureFlow::KeepOwnSettingBesideChanges() {
    if (m_pShown->HasChanges()) m_pShown->KeepOwnSetting();
}

// For callers that go on regardless: a failure is only logged, while StoreChangedSettings returns
// it.
void CCaptureFlow::StoreChangedSettingsIfPossible() {
    if (!m_pShown->StoreChanges())
        DebugLog(kDebugLogAlways, "The changed settings of %s wait to be stored.",
                 GetCurrentImageSpec().GetName().c_str());
}

void CCaptureFlow::StoreLeftSettings(const CFileSpec* picture) {
    m_pShown->StoreLeftUnasked(picture);
}

bool CCaptureFlow::IsDiskOfShownThere() const {
    return m_pShown->IsDiskThere();
}

void CCaptureFlow::StoreWhereDiskIsBack() {
    m_pShown->StoreWhereDiskIsBack();
}

// Null for a file that is not the current picture, so callers need to check the result.
std::unique_ptr<CImageSetting> CCaptureFlow::MakeShownSetting(CRawImageFile& image) {
    return IsCurrentImage(image.GetFileSpec()) ? m_pShown->MakeShownSetting(image) : nullptr;
}

void CCaptureFlow::SetChangesAside() {
    m_pShown->SetChangesAside(false);
}

// Ownership of the former setting passes to m_pShown.
void CCaptureFlow::KeepFormerSetting(std::unique_ptr<CImageSetting> former) {
    m_pShown->KeepFormerSetting(std::move(former));
}

std::vector<CFileSpec> CCaptureFlow::ListLeftUnasked() const {
    return m_pShown->ListLeftUnasked();
}

void CCaptureFlow::DropChangedSettings() {
    m_pShown->DropChanges();
}

void CCaptureFlow::MarkAsLastOfRun() {
    m_pShown->MarkAsLastOfRun();
}

void CCaptureFlow::NoteWorkBeforeSetup() {
    m_pShown->NoteWorkBeforeSetup();
}

bool CCaptureFlow::HasNewSetup() const {
    return m_pShown->HasNewSetup();
}

void CCaptureFlow::NoteChosenSetup() {
    m_pShown->NoteChosenSetup();
}

bool CCaptureFlow::BeginNextFilm(bool isThere) {
    return m_pShown->BeginNextFilm(isThere);
}
