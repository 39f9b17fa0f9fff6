/*
 * Keeps what one frame of a batch needs for its scan, and what came of it. SetSettings copies the
 * settings in and CopySettingsTo hands them to an image, while WriteTagged and ReadTagged carry an
 * entry through a preset. A custom frame is remembered by name and measures besides its number, so
 * that a later look can tell whether it was replaced or changed. The leave to replace a file
 * belongs to one path and ends when the scan is done. NoteFile has to run before HasFileAsNoted
 * can compare.
 */
#include "Win/Source/batch/batch_entry.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/browser/disk_of_folder.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/preview/form_access.h"
#include "engine/capture/devices/device.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/archives/key_coder.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/pipeline/image/image_data.h"
#include "platform/base/file_system.h"
#include "platform/base/volume.h"

namespace {

constexpr LocationId kBatchLocation = 9;
constexpr char kListKey[] = "BatchList";

// In centimetres. Each kind of optics has its own width.
std::array<double, 4> GetArea(const FrameFormat& frame) {
    // The order is part of the stored format: HasArea compares place by place with what a preset
    // holds under "FrameArea".
    return {frame.offset, frame.length, frame.widthB, frame.widthD};
}

void WriteEntries(const BatchList& list, CKeyCoder& coder, bool withDone) {
    // Borrowed pointers; the list keeps its entries.
    std::vector<const CStreamable*> records;
    for (const auto& entry : list) {
        if (withDone || entry->GetState() != BatchState::Done) records.push_back(entry.get());
    }
    coder.WriteObjectArray(kListKey, records.data(), static_cast<std::int32_t>(records.size()));
}

}  // namespace

void CBatchEntry::WriteTagged(CKeyCoder& coder) const {
    CStreamable::WriteTagged(coder);
    const CFileSpec file = MakeFileSpec(m_path);
    coder.WriteObject("FileSpecification", &file);
    coder.WriteObject("ImageCorrection", m_settings.GetCorrection());
    coder.WriteObject("ImageDescription", m_settings.GetDescription());
    coder.WriteLong("FrameVariant", GetDescription().GetFrameVariant());
    coder.WriteString("SetupName", GetSetupName());
    coder.WriteBool("SetupIsUserDefined", m_isUserSetup);
    coder.WriteString("ScannerModel", m_scannerModel);
    coder.WriteString("ScannerName", m_scannerName);
    coder.WriteLong("Holder", m_holder);
    coder.WriteString("FrameName", m_frameName);
    coder.WriteDoubleArray("FrameArea", m_frameArea.data(), std::ssize(m_frameArea));
}

// Keys that are tested with HasKey may be missing from a preset. Their members then keep the
// defaults, an empty name or holder 0, which the checks elsewhere take as "any".
void CBatchEntry::ReadTagged(CKeyCoder& coder) {
    CStreamable::ReadTagged(coder);
    CFileSpec file;
    coder.ReadObject("FileSpecification", &file);
    SetPath(file.GetFullPath());
    CImageDescription& description = *m_settings.GetDescription();
    coder.ReadObject("ImageCorrection", m_settings.GetCorrection());
    coder.ReadObject("ImageDescription", &description);
    // Comes after the description has been read, so that the variant is set on the one just
    // loaded.
    if (coder.HasKey("FrameVariant"))
        description.SetFrameVariant(static_cast<std::int8_t>(coder.ReadLong("FrameVariant")));
    SetSetup(coder.ReadString("SetupName"), coder.ReadBool("SetupIsUserDefined"));
    if (coder.HasKey("ScannerModel")) m_scannerModel = coder.ReadString("ScannerModel");
    if (coder.HasKey("ScannerName")) m_scannerName = coder.ReadString("ScannerName");
    if (coder.HasKey("Holder")) m_holder = coder.ReadLong("Holder");
    if (coder.HasKey("FrameName")) m_frameName = coder.ReadString("FrameName");
    std::int32_t count = std::ssize(m_frameArea);
    if (coder.HasKey("FrameArea")) coder.ReadDoubleArray("FrameArea", m_frameArea.data(), count);
}

void CBatchEntry::SetSettings(const CImageCorrection& correction, const CImageDescription& description) {
    CopyImageSetting(&correction, &description, m_settings.GetDescription(), m_settings.GetCorrection());
    *m_settings.GetDescription() = description;
    const FrameFormat* frame = GetFrameManager().FindFrame(description.GetFrame(), false);
    const bool isCustom = frame && frame->IsCustom();
    // A built-in or unknown frame leaves an empty name and four zeros. The empty name is what
    // later switches off the comparisons in FindFrame and IsCropOfFormerFrame.
    m_frameName = isCustom ? frame->name : "";
    m_frameArea = isCustom ? GetArea(*frame) : std::array<double, 4>{};
}

void CBatchEntry::CopySettingsTo(CImageData& image) const {
    image.CopySettingsFrom(m_settings);
    // What is not copied there: the frame's place on the holder, the unit of length, and the feeder's place.
    image.GetDescription()->TakeOver(GetDescription());
    image.GetDescription()->SetFeederPosition(GetDescription().GetFeederPosition());
}

std::int64_t CBatchEntry::GetByteSize() const {
    // The size depends on the mode in the correction as well as on the description.
    return GetDescription().GetByteSize(m_settings.GetCorrection()->GetMode());
}

bool CBatchEntry::HasArea(const FrameFormat& frame) const {
    // A thousandth of a centimetre: 3.6 and 3.6004 are the same length, 3.6 and 3.602 are not.
    const auto isSame = [](double left, double right) { return std::abs(left - right) < 0.001; };
    return std::ranges::equal(GetArea(frame), m_frameArea, isSame);
}

// Looks the frame up by number, then makes sure that the number still means the same one. A
// changed name alone or a changed area alone is accepted; only when both differ is the number
// taken to belong to another frame.
const FrameFormat* CBatchEntry::FindFrame() const {
    const FrameFormat* frame = GetFrameManager().FindFrame(GetDescription().GetFrame(), false);
    // It may have got another name since.
    return !frame || m_frameName.empty() || frame->name == m_frameName || HasArea(*frame) ? frame : nullptr;
}

bool CBatchEntry::IsCropOfFormerFrame() const {
    const FrameFormat* frame = FindFrame();
    // Beyond this line the frame still has its old name but other measures. A frame that is gone
    // gives false here, and HasFrame reports it.
    if (!frame || m_frameName.empty() || HasArea(*frame)) return false;
    // Whether a length is one of the four numbers of the frame as it is now, within 0.02 cm.
    const auto isSide = [area = GetArea(*frame)](double length) {
        return std::ranges::any_of(area, [&](double side) { return std::abs(side - length) < 0.02; });
    };
    const CImageDescription& description = GetDescription();
    // Takes the sides in either order. With a length of 3.6 and a width of 2.4, a crop of 0, 0,
    // 2.4, 3.6 is the whole frame and gives false. Once the length is changed to 4.0, the same
    // crop matches no side at 3.6 and gives true.
    const bool isWhole = description.GetCropLeft() == 0 && description.GetCropTop() == 0 &&
                         isSide(description.GetCropRight()) && isSide(description.GetCropBottom());
    return !isWhole;
}

bool CBatchEntry::HasFrame() const {
    // Validates a copy, so that the entry's own description stays as it was stored.
    return FindFrame() && CImageDescription(GetDescription()).ValidateFrame();
}

bool CBatchEntry::IsPlaceOfOtherPreview(const CBatchEntry& other) const {
    const auto getPlace = [](const CBatchEntry& entry) {
        const CImageDescription& description = entry.GetDescription();
        return std::tuple(entry.m_scannerModel, entry.m_scannerName, entry.m_holder, description.GetFrame(),
                          description.GetFeederPosition());
    };
    // Both entries need a preview number. Numbers 3 and 4 with the same scanner, holder, frame and
    // feeder position give true; equal numbers, or none on one side, give false.
    return m_preview && other.m_preview && *m_preview != *other.m_preview &&
           getPlace(*this) == getPlace(other);
}

void CBatchEntry::SetScanner(const CDevice& scanner) {
    m_scannerModel = scanner.GetModelName();
    m_scannerName = scanner.GetName();
}

// An empty result means that this scanner will do.
CString CBatchEntry::GetOtherScanner(const CDevice& scanner) const {
    if (m_scannerModel.empty()) return {};
    if (m_scannerModel != scanner.GetModelName()) return m_scannerModel.c_str();
    // After AcceptAnyScannerOfModel the stored name is empty. It then differs from the scanner's
    // name, but is itself the empty result that accepts the scanner.
    return m_scannerName == scanner.GetName() ? CString() : CString(m_scannerName.c_str());
}

void CBatchEntry::SetSetup(const std::string& name, bool isUserSetup) {
    m_settings.SetName(name);
    m_isUserSetup = isUserSetup;
}

void CBatchEntry::SetPath(const CString& path) {
    m_path = path;
    // Also for an unchanged path: CBatchRun::FailNamesakes sets the same path again just to
    // withdraw the leave.
    m_replacesFile = false;
    // Takes note of its disk.
    HasFolder();
}

CString CBatchEntry::GetDrive() const {
    return GetVolumeRoot(m_path);
}

bool CBatchEntry::HasFolder() const {
    return HasFolderWithDisk(GetPathFolder(m_path));
}

bool CBatchEntry::AskForPath(CWnd* parent, const CString& reason) {
    const CString title =
        reason.IsEmpty() ? CString(GetLocalizedString("File of the batch scan", 62000)) : reason;
    const auto dialog = CreateFileDialog(OFN_OVERWRITEPROMPT | OFN_HIDEREADONLY | OFN_PATHMUSTEXIST,
                                         GetFileNameFromPath(m_path, true), false, ".tif",
                                         "Tiff Files|*.tif;*.tiff||", parent, kBatchLocation, title);
    // The frame may belong to another film than the last one that was added.
    if (HasFolder()) dialog->m_initialFolder = GetPathFolder(m_path);
    if (dialog->m_initialFolder.IsEmpty()) dialog->m_initialFolder = GetShellFolderPath("My Pictures");
    // The second question comes only after OK. When either is declined, the entry keeps its path
    // and its leave.
    if (DoModalWithAppDisabled(dialog.get()) != IDOK ||
        !ConfirmFolderWithoutDisk(GetPathFolder(dialog->GetPathName())))
        return false;
    // A batch writes TIFF files, whatever type was typed. The dialog has added its own, and asked about that
    // name.
    const CString typed = dialog->GetPathName().Left(dialog->GetPathName().GetLength() - 4);
    if (EndsWithNoCase(typed, ".jpg") || EndsWithNoCase(typed, ".jpeg")) {
        // Typed as scan.jpg, the name comes back as scan.jpg.tif and becomes scan.tif. The dialog
        // has not asked about that name, so SetPath withdraws the leave.
        SetPath(GetPathFolder(typed) + GetPathBaseName(typed) + ".tif");
        return true;
    }
    m_path = dialog->GetPathName();
    // The dialog has asked about this very name, so a file that exists now may be replaced.
    m_replacesFile = FileOrFolderExists(m_path);
    return true;
}

void CBatchEntry::NoteFile() {
    m_notedFile = gStreamFactory->GetFileVersion(MakeFileSpec(m_path));
}

bool CBatchEntry::HasFileAsNoted() const {
    return m_notedFile == gStreamFactory->GetFileVersion(MakeFileSpec(m_path));
}

void CBatchEntry::SetState(BatchState state) {
    m_state = state;
    // The leave was for the file that has been replaced now.
    if (state == BatchState::Done) m_replacesFile = false;
}

void CBatchEntry::SetDone(const CString& remark) {
    // Goes through SetState, which ends the leave to replace the file.
    SetState(BatchState::Done);
    m_failure = remark;
}

void CBatchEntry::SetFailed(const CString& reason) {
    // Set directly and without touching the leave, which a failed scan doesn't use up.
    m_state = BatchState::Failed;
    m_failure = reason;
}

void CBatchEntry::Restore(const Outcome& outcome) {
    // The checks before a run may have given the entry a new destination. The old outcome was
    // about the old file.
    if (m_path != outcome.path) return;
    m_state = outcome.state;
    m_failure = outcome.failure;
}

void WriteBatchList(const BatchList& list, CKeyCoder& coder) {
    WriteEntries(list, coder, true);
}

void WriteWaitingEntries(const BatchList& list, CKeyCoder& coder) {
    // Failed entries are written too; only those that are done are left out.
    WriteEntries(list, coder, false);
}

BatchList ReadBatchList(CKeyCoder& coder) {
    std::int32_t count = 0;
    // The first call, without a buffer, only fetches the count. The entries must exist before the
    // second call can fill them.
    coder.ReadObjectArray(kListKey, nullptr, count);
    BatchList list;
    std::vector<CStreamable*> records;
    for (std::int32_t n = 0; n < count; ++n)
        records.push_back(list.emplace_back(std::make_unique<CBatchEntry>()).get());
    coder.ReadObjectArray(kListKey, records.data(), count);
    return list;
}
