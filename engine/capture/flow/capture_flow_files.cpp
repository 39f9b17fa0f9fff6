// Stored captures: opening and deleting them, their settings and texts, and what is taken out of them.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <ranges>
#include <utility>
#include <vector>

#include "engine/camera/camera.h"
#include "engine/camera/protocol/model_codes.h"
#include "engine/capture/browser/crop_fractions.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/devices/device_manager.h"
#include "engine/capture/flow/camera_pixel_correction.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/capture/flow/large_copy.h"
#include "engine/capture/flow/shown_picture.h"
#include "engine/capture/flow/stored_image.h"
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/colour/color_manager.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/devices/scanner/scanner_tiff.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/image/image_rotation.h"
#include "engine/rawfiles/capture_file/gray_mode.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

namespace {

constexpr std::int32_t kNotOpenedText = 1;
// Asked for as both width and height when a stored preview is read, so it bounds each side in
// pixels.
constexpr std::int32_t kLargestStoredPreview = 1000;
constexpr std::uint8_t kDateCreated = 55;
constexpr std::uint8_t kTimeCreated = 60;

// The result holds at most 63 characters and is cut off beyond that. The values go straight to a
// printf-style call, so each must match its place in the format, and a std::string has to be
// passed as c_str().
template <class... Values>
std::string Format(const char* format, Values... values) {
    char text[64];
    std::snprintf(text, sizeof text, format, values...);
    return text;
}

// Classes 1 and 2 share one name and 3 has its own. Any other value, 0 included, gets the last
// name, so the result is never left open for an unknown class.
const char* GetColorModelName(std::int32_t backClass) {
    if (backClass == 1 || backClass == 2) return CCamera::GetBackModelName(kModelSkarnvold6190);
    return backClass == 3 ? CCamera::GetBackModelName(kModelSkarnvold8150) : "Solvane";
}

}  // namespace

// --- Opening ---

bool CCaptureFlow::OpenImage(const CFileSpec& fileToOpen, std::int16_t settingIndex, bool apply) {
    // The caller's may be one of ours.
    const CFileSpec spec = fileToOpen;
    if (!gStreamFactory->FileExists(spec)) return false;
    // What the user has changed may become another of the file's settings.
    if (IsCurrentImage(spec)) StoreChangedSettingsIfPossible();
    WaitIfCapturing(spec);
    const auto identify = [&spec] {
        return std::pair(gStreamFactory->GetFileIndex(spec), gStreamFactory->GetFileVersion(spec));
    };
    // Taken only after changed settings are stored and a running capture is waited for, so that
    // these writes to the file do not look like an exchange of the file further down.
    const auto opened = identify();
    // Kept as the caller gave it, because a negative index is resolved below against this very
    // file. If another file turns up under the same name, its own current setting has to be looked
    // up afresh.
    const std::int16_t wantedIndex = settingIndex;
    CRawImageFile file(spec);
    // Up to here nothing of the present image has been given up, so a file that is missing or no
    // known raw file leaves it on show.
    if (!file.Open(CRawImageFile::kReadOnly) || !file.IsKnownRawFile()) return false;
    // A file whose settings cannot be read is shown with the present ones.
    apply = file.LoadInfo() == RawFileStatus::kOK && apply;
    if (settingIndex < 0) settingIndex = static_cast<std::int16_t>(file.GetCurrentIndex());
    // The same setting of the same file is shown already. Only the texts are taken over again; the
    // picture and the user's settings are not loaded anew.
    if (IsCurrentImage(spec) && settingIndex == GetSettingIndex() && m_pShown->IsInFile()) {
        m_IPTC = file.GetIPTCHandler();
        return true;
    }

    // Has to be found before LeaveCurrentImage, while the settings on show are still those of the
    // former image. When the file's setting is applied, nothing is carried over and an empty spec
    // will do.
    const CFileSpec formerProfile = apply ? CFileSpec() : GetProfileBeside(CopyShownSettings(), file);
    LeaveCurrentImage();
    // It may have asked about changes, and another memory card be in its place by now.
    if (identify() != opened) return OpenImage(spec, wantedIndex, apply);
    // The former image has been left by now, so a failure from here on does not bring it back.
    if (!LoadPicture(file)) return false;
    // Settings that the user carries over from another image are a change of this one's own.
    const CImageSetting* own = file.GetSetting(settingIndex);
    if (apply) {
        ApplyFileSetting(file, settingIndex);
    } else {
        // The carried-over correction may name a profile that lay beside the former file. That one
        // is exchanged with the help of this file's own setting, and the colour world is updated
        // because the correction was changed directly.
        ReplaceProfileOfFile(*m_imageData.GetCorrection(), formerProfile, own);
        m_imageData.UpdateColorWorld();
    }
    // The third argument is what the present settings are measured against. With apply it is a
    // copy of those in use, taken after crop and frame were adjusted, so loading alone is no
    // change. Without apply it is the file's own setting, so whatever was carried over differs
    // from it.
    m_pShown->Enter(spec, settingIndex,
                    apply ? CopySettingsInUse()
                    : own ? std::make_unique<CImageSetting>(*own)
                          : nullptr,
                    own);
    if (!apply) m_pShown->KeepOwnSetting();
    if (apply && file.GetSourceKind() == RawSourceKind::kFilmScan) m_pShown->MarkAsFilmScan();
    LoadFullImage();
    return true;
}

// Does what OpenImage and ReloadCurrentImage have in common: it brings in texts, device, previews
// and state, but no settings. The file must be open, with LoadInfo tried beforehand, and it is
// closed on return. False means that the file scanner could not open it.
bool CCaptureFlow::LoadPicture(CRawImageFile& file) {
    m_IPTC = file.GetIPTCHandler();
    m_pPixelCorrection->SetEnabled(false);
    // The reader may still be at work on the former picture, whose buffers are about to be filled
    // from this file.
    StopFullImageReader();
    const std::optional<CSourceInfo> source = file.ReadSourceInfo();
    if (source) SelectFileDevice(*source);
    DescribeSource(GetFileScanner(), source);
    LoadPreviews(file);
    m_bCurrentUnprocessed = file.IsUnprocessedCapture();
    // Closed before the file scanner opens the same file by its spec. What is asked of the object
    // afterwards is its kind, shot mode and name.
    file.Close();

    const bool opened = OpenInFileScanner(file.GetFileSpec(), m_bCurrentUnprocessed);
    // True only for a file that was opened and is processed; a failed opening clears it as well.
    m_bLoadedProcessed = opened && !m_bCurrentUnprocessed;
    if (!opened) return false;
    m_nCaptureType = file.GetShotMode();
    m_beforeShotBetween.reset();
    m_nDisplayState =
        file.GetSourceKind() == RawSourceKind::kFilmScan ? DisplayState::kScan : DisplayState::kCapture;
    // Set only once the scanner has the file. After a failure the loaded spec, the capture type
    // and the display state are still the former ones.
    m_LoadedImageSpec = file.GetFileSpec();
    m_bTemporary = m_bScanImage = false;
    // It tells of the present light, also when another picture has been looked at meanwhile.
    m_bHasCapture = std::ranges::any_of(std::views::values(m_lastCaptures), [&](const CFileSpec& last) {
        return m_LoadedImageSpec.IsEqual(last);
    });
    return true;
}

// Tasks, last captures and the shown picture each keep a spec of their own, so all three have to
// follow. The loop does not stop at the first match, because the same file may be the last capture
// under several keys.
void CCaptureFlow::OnFileRenamed(const CFileSpec& from, const CFileSpec& to) {
    FollowRename(*m_pTaskManager, from, to);
    for (CFileSpec& last : std::views::values(m_lastCaptures))
        if (last.IsEqual(from)) last = to;
    m_pShown->FollowRename(from, to);
}

void CCaptureFlow::LoadFullImage() {
    SelectCurrentImage();
    // A processed file is read in full by the reader. An unprocessed one goes on only if its
    // stopped capture is still known; otherwise nothing is started and the preview remains.
    if (!m_bCurrentUnprocessed) {
        StartFullImageReader(GetCurrentImageSpec());
    } else if (const CapturePointer capture = m_captures.FindStopped(GetCurrentImageSpec())) {
        StartBackgroundCapture(capture);
    }
}

// The frame stays that of the next preview. With a camera there is none, and it tells the film's.
void CCaptureFlow::ApplyFileSetting(CRawImageFile& file, std::int16_t index) {
    const CImageSetting* setting = file.GetSetting(index);
    // Without such a setting the present ones stay untouched.
    if (!setting) return;
    CImageDescription& description = *m_imageData.GetDescription();
    const CDevice* device = m_pDeviceManager ? m_pDeviceManager->GetSelectedDevice() : nullptr;
    // Only a film scan looked at while a camera is selected brings its own frame. With a scanner
    // selected, the frame set for its next preview survives the opening of a scan of some other
    // frame.
    const bool tellsFrame = device && device->IsCamera() && file.GetSourceKind() == RawSourceKind::kFilmScan;
    const CImageDescription& framed = tellsFrame ? *setting->GetDescription() : description;
    // Copied by value before the settings are overwritten, since framed may refer to the very
    // description that CopySettingsFrom changes. Both values are put back at the end.
    const FrameId frame = framed.GetFrame();
    const std::int8_t variant = framed.GetFrameVariant();
    // Shutter, aperture and ISO stay as they are set for the next shot, which may come while somebody looks
    // at an older one.
    m_imageData.CopySettingsFrom(*setting);
    // Checks the description in use, not the one in the file. The result does not matter here, as
    // a crop that does not fit has been dropped.
    ValidateCrop(file, description);
    description.SetFrame(frame);
    description.SetFrameVariant(variant);
}

// A back serial of 0 matches nothing, so a file without one is never taken for the connected back.
// The serials are compared by value whatever their signedness: -1 does not equal 4294967295, as it
// could with a plain ==.
bool CCaptureFlow::IsOfConnectedBack(const CSourceInfo& source) const {
    const CDevice* device = m_pDeviceManager ? m_pDeviceManager->GetSelectedDevice() : nullptr;
    const CRawCaptureInfo* capture = source.GetCaptureInfo();
    return capture && m_pCamera && device && device->IsCamera() && capture->m_nBackSerial != 0 &&
           std::cmp_equal(capture->m_nBackSerial, m_pCamera->GetBackVersions().serial);
}

// Colours are shown with the profile of the device that made the file. The system knows only the selected
// device, and under a name of its own. Any other is forced: selecting it would register its family's profile
// with the selected one.
void CCaptureFlow::SelectFileDevice(const CSourceInfo& source) {
    auto* colors = dynamic_cast<CColorManager*>(m_imageData.GetColorManager());
    if (!colors) return;
    // From the nearest to the most general: the connected back, the connected scanner, then a
    // forced device. If no device can be worked out either, the colour manager keeps the one it
    // has.
    if (source.GetCaptureInfo() && m_pCamera && IsOfConnectedBack(source))
        return m_pCamera->ShowBackName(true);
    if (GetFilmScanner() && IsOfConnectedScanner(source)) return SelectScannerProfile(*GetFilmScanner());
    if (const std::optional<ColorDevice> device = FindColorDevice(source))
        colors->ForceDevice(device->name, device->family);
}

std::optional<CCaptureFlow::ColorDevice> CCaptureFlow::FindColorDevice(const CSourceInfo& source) const {
    if (const CRawCaptureInfo* capture = source.GetCaptureInfo(); capture && m_pCamera) {
        // Padded with zeros to eight digits, so 1234 becomes "00001234".
        const std::string serial = Format("%.8i", capture->m_nBackSerial);
        // For a back that is not connected, the call is qualified with CCamera:: to get past any
        // override, and the model name comes from the class stored in the file.
        return ColorDevice{IsOfConnectedBack(source)
                               ? m_pCamera->ComposeBackName(true, serial, nullptr)
                               : m_pCamera->CCamera::ComposeBackName(
                                     true, GetColorModelName(capture->m_nBackClass), serial.c_str()),
                           m_pCamera->GetFamilyText(capture->m_nModelCode)};
    }
    const CScannerSCSI* const scanner = GetFilmScanner();
    // Anything but a film scan, or a scan without a scanner object to compose the names, has no
    // device to force.
    if (source.GetSourceKind() != RawSourceKind::kFilmScan || !scanner) return {};
    // The platform's class would name the scanner that is connected now.
    return ColorDevice{IsOfConnectedScanner(source) ? GetNameOfConnectedScanner(*scanner)
                                                    : scanner->CScanner::GetDeviceProfileName(
                                                          CScanner::GetModelName(source.GetDeviceModel()),
                                                          source.GetSerialNumber().c_str()),
                       scanner->GetProfileFamilyName(source.GetDeviceModel())};
}

// The way back from SelectFileDevice: colours follow the selected device again, whatever file was
// shown last. Without a selected device nothing changes.
void CCaptureFlow::SelectConnectedDevice() {
    const CDevice* device = m_pDeviceManager ? m_pDeviceManager->GetSelectedDevice() : nullptr;
    CScannerSCSI* scanner = GetFilmScanner();
    if (device && device->IsCamera() && m_pCamera) m_pCamera->ShowBackName(true);
    if (device && !device->IsCamera() && scanner) SelectScannerProfile(*scanner);
}

void CCaptureFlow::LoadPreviews(CRawImageFile& file) {
    std::int32_t width = 0;
    std::int32_t height = 0;
    file.GetImageSize(width, height);
    m_pLargeCopy->MakeRoomFor({width, height});
    // A file without a burnout mask must not inherit that of the picture before it.
    if (!file.ReadBurnoutBuffer(m_pLargeCopy->GetMask())) m_pLargeCopy->ClearMask();

    CImageBuffer* preview = m_imageData.GetPreviewBuffer();
    // Width and height go in as the limit and come back as the real size. The first read has no
    // destination and only asks for the size; the buffer is then sized, and the second read fills
    // it. For 1000 by 750 that is 3 * 1000 * 750 = 2,250,000 samples of 16 bits.
    width = height = kLargestStoredPreview;
    m_bPreviewFromFile =
        preview && file.ReadPreviewImage({}, PreviewDepth::k16Bit, width, height) == RawFileStatus::kOK &&
        preview->SetSize(width, height) &&
        file.ReadPreviewImage({preview->GetWritableData(), 3 * std::size_t(width) * height},
                              PreviewDepth::k16Bit, width, height) == RawFileStatus::kOK;
    if (!m_bPreviewFromFile) return;
    m_pLargeCopy->SetPreviewSize({width, height});
}

bool CCaptureFlow::PreprocessFile(const CFileSpec& file, std::int16_t settingIndex, bool apply) {
    // Asked before opening, because afterwards the file is the current image in either case and
    // the listener could not be told a reload from a new image.
    const bool wasCurrent = IsCurrentImage(file);
    if (!OpenImage(file, settingIndex, apply)) {
        gMessageFactory->ShowMessage(kMessMiscErrors, kNotOpenedText);
        return false;
    }
    if (m_pNotify) m_pNotify(wasCurrent ? CaptureEvent::kImageReloaded : CaptureEvent::kNewImage);
    return true;
}

// Reads the picture again and leaves the settings alone: neither the file's setting is applied nor
// the shown picture entered anew, so changes the user has not stored survive.
void CCaptureFlow::ReloadCurrentImage() {
    if (!gStreamFactory->FileExists(GetCurrentImageSpec())) return;
    WaitIfCapturing(GetCurrentImageSpec());
    CRawImageFile file(GetCurrentImageSpec());
    if (!file.Open(CRawImageFile::kReadOnly) || !file.IsKnownRawFile()) return;
    // A file whose settings can't be read still has its picture.
    static_cast<void>(file.LoadInfo());
    if (LoadPicture(file)) LoadFullImage();
}

bool CCaptureFlow::UnprocessFile(CRawImageFile& file, const std::function<bool()>& alsoChange) {
    // A file that a task is converting is refused, while a running capture is merely waited for.
    if (IsBeingConverted(*m_pTaskManager, file.GetFileSpec())) return false;
    WaitIfCapturing(file.GetFileSpec());
    if (IsCurrentImage(file.GetFileSpec())) StopFullImageReader();
    const CMutexProtector lock(GetRawFileLock());
    // The caller's change and the unprocessing go through ChangeAtOnce together. The caller's
    // comes first, and if it fails, Unprocess is not tried.
    const auto change = [&] {
        return (!alsoChange || alsoChange()) && file.Unprocess() == RawFileStatus::kOK;
    };
    if (file.ChangeAtOnce(change) != RawFileStatus::kOK) return false;
    CompactUnprocessed(file);
    return true;
}

// The file is already unprocessed when this runs, and compacting only saves space. So neither a
// bad status nor an exception reaches UnprocessFile, which still reports success.
void CCaptureFlow::CompactUnprocessed(CRawImageFile& file) {
    try {
        (void)file.CompactFile();
    } catch (const std::exception& failure) {
        DebugLog(kDebugLogAlways, "%s keeps its size: %s", file.GetFileSpec().GetName().c_str(),
                 failure.what());
    }
}

// --- Deleting ---

bool CCaptureFlow::RemoveFile(const CFileSpec& fileToRemove) {
    // A copy, since the reference may be to the spec of the current image, which changes when that
    // image is left below.
    const CFileSpec file = fileToRemove;
    ForgetCaptures(file);
    const bool wasCurrent = IsCurrentImage(file);
    if (wasCurrent) {
        StopFullImageReader();
        // Changes are dropped before the image is left, so that nobody is asked to keep settings
        // for a file that is about to go.
        DropChangedSettings();
        LeaveCurrentImage();
        SelectCurrentImage();
        m_bLoadedProcessed = false;
    }
    // A file that cannot be deleted stays in the browser.
    if (m_pThumbnailHandler && (m_pThumbnailHandler->DeleteFile(file) || !gStreamFactory->FileExists(file))) {
        // Also reached when deleting failed because the file was gone already; its entry would
        // otherwise stay for good.
        m_pThumbnailHandler->RemoveImage(file);
    }
    // Tells whether the current image was hit, not whether the file could be deleted.
    return wasCurrent;
}

// The loop relies on PopWorkListFile shortening the list, also for files that RemoveFile cannot
// delete. The controls are updated once, after the last file.
void CCaptureFlow::RemoveQueuedFiles() {
    if (!m_pThumbnailHandler) return;
    while (!m_pThumbnailHandler->GetWorkList().empty())
        RemoveFile(m_pThumbnailHandler->PopWorkListFile());
    m_pThumbnailHandler->UpdateControls();
}

// --- Texts ---

void CCaptureFlow::StampIPTC(CRawImageFile& file, const CDateTime& created, const Credits& credits) {
    // Texts may hold any bytes. The record version below is the two bytes 0 and 2, which the
    // braces build as a list of characters with the zero included.
    const auto set = [&file](std::uint8_t dataSet, const std::string& text) {
        file.SetIPTCTag(CTagIPTC::kApplicationRecord, dataSet, text);
    };
    set(CTagIPTC::kRecordVersion, std::string{0, 2});
    set(CTagIPTC::kRightsNotice, credits.copyright);
    set(CTagIPTC::kByline, credits.byline);
    set(CTagIPTC::kCaption, file.GetBaseName());
    set(kDateCreated, Format("%04i%02i%02i", created.GetYear(), created.GetMonth(), created.GetDay()));
    // Without a known time zone the time is left out altogether, and only the date is written.
    if (const std::optional<std::int32_t> offset = GetTimeZoneOffset()) {
        // The offset is in seconds. For -12600 this gives 210 minutes, written as "-0330". The
        // sign is printed separately because the hours alone would lose it: -1800 has to become
        // "-0030".
        const std::int32_t minutes = std::abs(*offset) / 60;
        set(kTimeCreated, Format("%02i%02i%02i%s%02i%02i", created.GetHour(), created.GetMinute(),
                                 created.GetSecond(), *offset < 0 ? "-" : "+", minutes / 60, minutes % 60));
    }
    // The copy kept for export has to show what was just stamped.
    m_IPTC = file.GetIPTCHandler();
}

void CCaptureFlow::ReadIPTCFromCurrentImage() {
    // If the file is gone, the texts read earlier are kept.
    if (gStreamFactory->FileExists(GetCurrentImageSpec()))
        m_IPTC = CRawImageFile(GetCurrentImageSpec()).GetIPTCHandler();
}

void CCaptureFlow::WriteIPTCTo(CImageFileDirectory& target) {
    // An empty set of texts adds no tag to the target.
    if (m_IPTC.GetCount() > 0) m_IPTC.Write(target);
}

bool CCaptureFlow::StampSoftwareName(const CFileSpec* spec) {
    // A null spec stands for the current image. Only files known to the browser can be stamped.
    CRawImageFile* file = FindInBrowser(spec ? *spec : GetCurrentImageSpec());
    if (!file || file->LoadInfo() != RawFileStatus::kOK) return false;
    const CMutexProtector lock(GetRawFileLock());
    std::optional<CSourceInfo> source = file->ReadSourceInfo();
    if (!source) return false;
    source->SetSoftware(GetSoftwareName());
    // Writing the source info is not enough; success also needs SaveChanges, which is not tried if
    // the first step fails.
    return file->WriteSourceInfo(*source) == RawFileStatus::kOK && file->SaveChanges() == RawFileStatus::kOK;
}

// Works on the description inside the loaded setting, so a crop that does not fit is gone for
// later users of this file object too. A file without a setting also gives false.
bool CCaptureFlow::ValidateCrop(CRawImageFile& file) {
    const CImageSetting* setting = file.GetCurrentSetting();
    return setting && setting->GetDescription() && ValidateCrop(file, *setting->GetDescription());
}

bool CCaptureFlow::ValidateCrop(CRawImageFile& file, CImageDescription& description) {
    const CXRect crop = GetCropInPixels(description);
    // An all-zero rectangle means that there is no crop, which is valid.
    if (crop.IsEqual({})) return true;
    std::int32_t width = 0;
    std::int32_t height = 0;
    file.GetImageSize(width, height);
    // Rounding may put an edge one pixel outside.
    const CXRect allowed(-1, -1, width + 1, height + 1);
    // The size is checked as well as the edges, since the margin alone would allow too much. In
    // 4000 by 3000, a crop from -1 to 3999 passes, while one from -1 to 4001 is 4002 wide and is
    // dropped.
    if (!crop.IsEmpty() && crop.Width() <= width && crop.Height() <= height &&
        allowed.Contains(crop.m_left, crop.m_top, crop.m_right, crop.m_bottom))
        return true;
    description.DropCrop();
    return false;
}

std::unique_ptr<CImageSetting> CCaptureFlow::CopySettingAsSeen(CRawImageFile& image) {
    // Settings on show come first, as they may hold changes that are not stored yet. Null is
    // returned only if there are neither shown nor stored ones.
    if (std::unique_ptr<CImageSetting> shown = MakeShownSetting(image)) return shown;
    const CImageSetting* stored = image.GetCurrentSetting();
    return stored ? std::make_unique<CImageSetting>(*stored) : nullptr;
}

// --- Neutral gains ---

std::optional<NeutralGains> CCaptureFlow::GetNeutralGains(CRawImageFile& file) {
    const std::optional<CSourceInfo> source = file.IsKnownRawFile() ? file.ReadSourceInfo() : std::nullopt;
    // Scans and files without capture info have no gains.
    if (!source || source->GetSourceKind() != RawSourceKind::kCameraCapture || !source->GetCaptureInfo())
        return std::nullopt;
    return source->GetCaptureInfo()->m_BufferInfo.m_fLevel;
}

std::optional<NeutralGains> CCaptureFlow::GetCurrentNeutralGains() const {
    const bool stored = gStreamFactory->FileExists(GetCurrentImageSpec());
    if (m_nDisplayState != DisplayState::kCapture || !stored) return std::nullopt;
    CRawImageFile file(GetCurrentImageSpec());
    return GetNeutralGains(file);
}

bool CCaptureFlow::AddNeutralizationPreset(CRawImageFile& file) {
    const std::optional<NeutralGains> gains = GetNeutralGains(file);
    const std::string name = gains ? AskNeutralizationPresetName(GetNameToPropose(file.GetFileSpec())) : "";
    // The name is empty both without gains and when none was given, so past this line gains is
    // known to hold a value and may be dereferenced.
    if (name.empty()) return false;
    m_preferences.AddNeutralization(
        CNeutralization(name.c_str(), false, (*gains)[0], (*gains)[1], (*gains)[2]));
    OnNeutralizationPresetsChanged();
    return true;
}

// --- Exported previews ---

std::optional<CCaptureFlow::PreviewImage> CCaptureFlow::ReadStoredPreview(CRawImageFile& file) {
    // The preview is looked for in the second directory of the file, which has to be open for it.
    const CImageFileDirectory* directory =
        file.IsKnownRawFile() && file.IsOpen() ? file.GetDirectory()->GetNext() : nullptr;
    if (!directory || directory->GetOutputMode() != kModeRGB) return std::nullopt;

    std::uint32_t storedBytes = 0;
    CStream* stream = directory->SeekStrip(0, storedBytes);
    const std::uint64_t pixels = std::uint64_t{directory->GetImageWidth()} * directory->GetImageLength();
    // Dividing the limit instead of multiplying the pixels keeps the test free of overflow. 160 by
    // 120 is 19200 pixels and needs 57600 bytes; a strip of 57599 allows only 19199 and is
    // refused. It also ensures that width, height and byte count fit into the 32-bit casts below.
    if (!stream || pixels == 0 || pixels > std::min<std::uint32_t>(storedBytes, INT32_MAX) / 3)
        return std::nullopt;
    PreviewImage image{static_cast<std::int32_t>(directory->GetImageWidth()),
                       static_cast<std::int32_t>(directory->GetImageLength()),
                       std::vector<std::uint8_t>(3 * pixels)};
    // A strip that ends early gives no preview rather than a partly black one.
    if (stream->Read(image.rgb.data(), static_cast<std::int32_t>(image.rgb.size())) < std::ssize(image.rgb))
        return std::nullopt;
    return image;
}

// The oldest files have nothing to render from.
std::optional<CCaptureFlow::PreviewImage> CCaptureFlow::RenderPreviewImage(CRawImageFile& file,
                                                                           CImageCorrection& correction) {
    const RenderedPreview rendered = file.MakePreview(correction, m_imageData, true);
    if (rendered.samples.empty()) return std::nullopt;
    PreviewImage image{rendered.width, rendered.height, std::vector<std::uint8_t>(rendered.samples.size())};
    // Keeps the upper eight of sixteen bits, so 65535 becomes 255 and 255 becomes 0.
    std::ranges::transform(rendered.samples, image.rgb.begin(),
                           [](std::uint16_t sample) { return static_cast<std::uint8_t>(sample >> 8); });
    return image;
}

// Of a picture that is turned and mirrored already, as the crop is.
static void CutOut(const CropFractions& crop, std::vector<std::uint8_t>& rgb, std::int32_t& width,
                   std::int32_t& height) {
    // With a length of 1000, 0.25 gives 250. Clamping keeps fractions slightly outside 0 to 1
    // within the rows.
    const auto getPlace = [](double fraction, std::int32_t length) {
        return std::clamp(static_cast<std::int32_t>(std::lround(fraction * length)), 0, length);
    };
    const std::int32_t left = getPlace(crop.m_CropX0, width), right = getPlace(crop.m_CropX1, width);
    const std::int32_t top = getPlace(crop.m_CropY0, height), bottom = getPlace(crop.m_CropY1, height);
    // A crop that rounds to nothing leaves the picture whole.
    if (left >= right || top >= bottom) return;
    std::vector<std::uint8_t> part;
    part.reserve(std::size_t{3} * (right - left) * (bottom - top));
    for (std::int32_t y = top; y < bottom; ++y) {
        const auto row = rgb.begin() + std::ptrdiff_t{3} * y * width;
        part.insert(part.end(), row + 3 * left, row + 3 * right);
    }
    rgb = std::move(part);
    // Changed only after the loop, which needs the old width to find the start of each row.
    width = right - left;
    height = bottom - top;
}

bool CCaptureFlow::ExportPreviewImage(const CFileSpec& spec, const CFileSpec& target,
                                      const std::optional<JpegOptions>& asJpeg) {
    CRawImageFile* file = FindInBrowser(spec);
    if (!file) return false;
    ValidateCrop(*file);
    // Keeps the file open until the function returns; ReadStoredPreview gives nothing for a closed
    // file.
    const CRawImageFile::CTempOpen open(*file, CRawImageFile::kReadOnly);
    const std::unique_ptr<CImageSetting> shown = MakeShownSetting(*file);
    // Points into shown or into the file, so shown must live as long as setting is used.
    const CImageSetting* setting = shown ? shown.get() : file->GetCurrentSetting();
    std::optional<PreviewImage> image;
    if (shown) image = RenderPreviewImage(*file, *shown->GetCorrection());
    // Reached for a picture that is not on show and for one that could not be rendered.
    if (!image) image = ReadStoredPreview(*file);
    if (!image) return false;
    if (setting) {
        ApplyGrayMode(image->rgb, *setting->GetCorrection());
        const CImageDescription& description = *setting->GetDescription();
        // Has to come before the cut, because the crop fractions count from the edges of the
        // turned picture.
        MirrorAndRotate(image->rgb, image->width, image->height, description.GetMirror(),
                        description.GetRotation());
        if (const CropFractions crop = GetCropFractions(description, *file); IsCrop(crop))
            CutOut(crop, image->rgb, image->width, image->height);
    }
    return asJpeg ? SavePreviewAsJpeg(*file, setting, *std::move(image), target, *asJpeg)
                  : SavePreviewAsTiff(*file, setting, *image, target);
}

bool CCaptureFlow::SavePreviewAsTiff(CRawImageFile& file, const CImageSetting* setting,
                                     const PreviewImage& image, CFileSpec target) {
    target.SetType(kTiffFileType);
    target.SetCreator(kTiffFileCreator);
    const std::unique_ptr<CNewFile> output = gStreamFactory->MakeNewFile(target);
    CImageFileDirectory directory(&output->GetStream(), false);

    // The preview has the colours of its source.
    auto* colors = dynamic_cast<CColorManager*>(m_imageData.GetColorManager());
    // Covers both calls for the profile below, the one that measures it and the one that writes
    // it.
    const CProfileHold profiles(colors);
    if (colors && setting && setting->GetCorrection()->GetEmbedProfile()) {
        constexpr std::uint16_t profileTag = 34675;
        constexpr std::uint16_t undefinedType = 7;
        const CFileSpec profile = setting->GetCorrection()->GetInputProfile();
        // The size has to be known first, since the block is reserved before the profile is
        // written into it. If there is no size or no block, the file is saved without a profile.
        const std::int32_t size = colors->FlattenResolvedProfile(profile, kProfileInput);
        CStream* block = size > 0 ? directory.AddTagBlock(profileTag, undefinedType, size) : nullptr;
        if (block) colors->FlattenResolvedProfileEx(*block, profile, kProfileInput);
    }
    if (file.GetIPTCHandler().GetCount() > 0) file.GetIPTCHandler().Write(directory);
    // The profile and the texts are added before this, as the pixels follow directly. If it fails,
    // the function returns without Commit.
    if (!directory.SetImage(image.height, image.width, kModeRGB, kScreenResolution, kNoResolutionUnit))
        return false;
    output->GetStream().Write(image.rgb.data(), static_cast<std::int32_t>(image.rgb.size()));
    output->Commit();
    return true;
}
