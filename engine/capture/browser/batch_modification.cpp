// Changes to many raw capture files in one run: settings, texts, names, neutral gains and processing.
//
// Each file is changed through an object of its own and then listed anew, so that the model never holds what
// did not reach the disk.

#include <algorithm>
#include <set>

#include "common/scoped_value.h"
#include "engine/camera/camera.h"
#include "engine/capture/browser/kept_approvals.h"
#include "engine/capture/browser/late_progress.h"
#include "engine/capture/browser/rename_order.h"
#include "engine/capture/browser/suspended_flow.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/texts/string_printf.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/foundation/threads/parallel_for.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/capture_file/capture_date.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

// Steps handed to CProgress::Start by the runs here that start a progress themselves.
constexpr std::uint32_t kProgressSteps = 1000;
constexpr std::int32_t kFilesAtOnce = 32;
// Covers ".qvx" and ".dng" alike. Names are cut and varied on the assumption that their last four
// bytes are the extension.
constexpr std::size_t kExtensionLength = 4;
constexpr std::size_t kLongestName = CFileSpec::GetMaxNameLength() - 1;

NeutralGains ToGains(const CNeutralization& preset) {
    return {static_cast<float>(preset.GetGain(0)), static_cast<float>(preset.GetGain(1)),
            static_cast<float>(preset.GetGain(2))};
}

bool IsCapture(const CRawImageFile& image) {
    return image.GetSourceKind() == RawSourceKind::kCameraCapture;
}

ModifyResult ToModifyResult(bool succeeded) {
    return succeeded ? ModifyResult::kOK : ModifyResult::kFailed;
}

// Only a full disk keeps a reason of its own. Every other result but success becomes kFailed,
// which TryChange may still refine to kProtected.
ModifyResult ToModifyResult(NeutralizeResult result) {
    return result == NeutralizeResult::kDiskFull ? ModifyResult::kDiskFull
                                                 : ToModifyResult(result == NeutralizeResult::kOK);
}

// A failure of one file doesn't end the run.
ModifyResult TryChange(const CFileSpec& file, const std::function<ModifyResult()>& change) {
    // Stays kFailed when the change throws, so a logged exception and a change that returns
    // kFailed take the same path to the check for write protection.
    ModifyResult result = ModifyResult::kFailed;
    // Opening a missing one to change it would make an empty file.
    if (!gStreamFactory->FileExists(file)) return result;
    try {
        result = change();
    } catch (const std::bad_alloc&) {
        // Lack of memory is no matter of one file and ends the run. This handler has to stand
        // before the one for std::exception, its base class, which would swallow it.
        throw;
    } catch (const std::exception& failure) {
        DebugLog(kDebugLogAlways, "%s was not changed: %s", file.GetFullPath().c_str(), failure.what());
        if (gStreamFactory->IsDiskFullError(failure)) return ModifyResult::kDiskFull;
    }
    // Write protection is looked up only after a plain failure. A protected file whose change
    // succeeded, or that failed for lack of space, keeps its own result.
    const bool isProtected = result == ModifyResult::kFailed && gStreamFactory->IsMarkedReadOnly(file);
    return isProtected ? ModifyResult::kProtected : result;
}

std::string DescribeFailure(ModifyResult result) {
    if (result == ModifyResult::kDiskFull) return GetLocalizedString("Not enough disk space.", 41795);
    if (result == ModifyResult::kProtected)
        return GetLocalizedString("A write-protected file is not changed.", 64523);
    return GetLocalizedString("The modification failed for some reason.", 41728);
}

// "x.qvx" is followed by "xa.qvx", "xb.qvx" and so on to "xy.qvx", then by "xza.qvx".
void VaryName(std::string& name, bool first) {
    // The position just behind the stem. For "xb.qvx" it is 2, so the letter that counts up is at
    // 1: 'b' becomes 'c'. When 'y' becomes 'z', the 'z' stays and a new 'a' follows it, so no
    // earlier name comes again.
    const std::size_t end = name.size() - std::min(name.size(), kExtensionLength);
    if (first || ++name[end - 1] == 'z') name.insert(end, "a");
    // An overlong name loses a character near its front, because the counting letters and the
    // extension at its end must survive for the next round.
    if (name.size() > kLongestName)
        name = CutCharacters(name, 1) + name.substr(CutCharacters(name, 2).size());
}

// Both are asked, since a file can be on the disk before the model lists it, and a listed name
// stays reserved when its file is gone.
bool IsTaken(const CThumbnailHandler& model, const CFileSpec& file) {
    return model.FindImage(file) || gStreamFactory->FileExists(file);
}

// That name in the folder of the other file, or a similar one.
CFileSpec FindFreeFile(CFileSpec file, std::string name,
                       const std::function<bool(const CFileSpec&)>& isTaken) {
    // A separator would lead into another folder, and a cut would take the extension.
    std::ranges::replace_if(
        name, [](char letter) { return letter == '/' || letter == '\\'; }, '_');
    // The stem is cut to leave exactly the room for the four bytes of extension that are put back,
    // so the result is within kLongestName.
    if (name.size() > kLongestName)
        name = CutText(name, kLongestName - kExtensionLength) + name.substr(name.size() - kExtensionLength);

    file.SetName(name);
    // The wanted name is tried unchanged first. Then each round varies the name of the round
    // before, so the loop ends with the first name that the given test calls free.
    for (bool first = true; isTaken(file); first = false) {
        VaryName(name, first);
        file.SetName(name);
    }
    return file;
}

// Without the letters that VaryName has put behind it.
std::string RemoveNumber(std::string name) {
    // "Img 0012ab" loses "ab" because a digit stands right before it, then "0012", then the space,
    // which leaves "Img". The lowercase end of "Chair" stays, as no digit precedes it. A name of
    // digits alone becomes empty.
    constexpr const char* digits = "0123456789";
    const std::size_t end = name.find_last_not_of("abcdefghijklmnopqrstuvwxyz") + 1;
    if (end > 0 && name.find_last_of(digits) == end - 1) name.resize(end);
    name.resize(name.find_last_not_of(digits) + 1);
    name.resize(name.find_last_not_of(' ') + 1);
    return name;
}

// They differ in more than their number: a caption that repeats such a name may be the only place that has
// it.
bool HaveNamesOfTheirOwn(std::span<const CFileSpec> files) {
    // "Img 0012" and "Img 0013" both leave "Img" and count as one name. "Chair 1" and "Table 1"
    // leave two, so their captions are not changed along with the file names.
    std::set<std::string> names;
    for (const CFileSpec& file : files)
        names.insert(RemoveNumber(file.GetDisplayName(false)));
    return names.size() > 1;
}

// The back has room for a few only, and a run over many pictures takes minutes.
bool HasShotOfCamera(const CCaptureFlow& flow) {
    return flow.IsCameraReady() && flow.GetCamera()->HasPictureOfCamera();
}

}  // namespace

// --- The Modify run ---

class CThumbnailHandler::Modification {
public:
    // Dereferences the capture flow, so the caller must have checked it for null, as ModifyFiles
    // does. The options are held by reference and written to: the rename counter advances in them.
    Modification(CThumbnailHandler& model, CThumbnailJobOptions& options, CProgress& progress)
        : m_model(model), m_flow(*model.m_pCaptureFlow), m_options(options), m_progress(progress) {}

    // First come the checks that can refuse the whole run, then one pass over the files, then the
    // names that were still taken in that pass. The shown image is reloaded near the end and not
    // per file. The outcome is moved out of the object, so one object serves one run.
    Outcome Run(std::span<const CFileSpec> files) {
        const std::vector<CFileSpec> all(files.begin(), files.end());
        // FollowNameInCaption and KeepNameInCaption read this flag of the model. The scoped value
        // puts the former one back on every way out, early returns and exceptions included.
        const ScopedValue keepNames(m_model.m_keepsNamesInCaptions, HaveNamesOfTheirOwn(files));
        if (m_options.m_bRename && !files.empty()) {
            // A folder that takes no new file is found out here, before any file has been given
            // settings or texts that would then stay under the old name.
            if (const ModifyResult result = TryRenamingBeside(files.front()); result != ModifyResult::kOK)
                return {result, all};
        }
        // An added setting takes nothing away, also not what the user has changed in the shown image. Those
        // changes may themselves be what is added: then the former look stays as it was. So does the one
        // before a new setup, which is what is replaced.
        const bool replacesShown = m_options.m_SettingMode == JobSettingMode::kUpdateDefault &&
                                   IsDefaultSettingShown() && !m_flow.HasNewSetup();
        if (m_options.m_bApplySetting && !replacesShown && m_options.m_pSettingSource) {
            // When the shown image's changes could not be stored and the job sets a new default,
            // ApplySettingAndTexts later refuses that one image. The other files are still
            // changed.
            const bool isStored = m_flow.StoreChangedSettings();
            m_wouldLoseChanges = !isStored && m_options.GivesDefaultSetting();
        }
        std::optional<CSuspendedFlow> suspended;
        if (m_options.m_bNeutralise) {
            // Without a preset the gains come from the shown image. They are read once here, so a
            // shot that arrives during the run and is shown instead doesn't alter them.
            m_gains = m_options.m_pNeutralisation ? ToGains(*m_options.m_pNeutralisation)
                                                  : m_flow.GetCurrentNeutralGains();
            if (!m_gains) return {ModifyResult::kNoNeutralGains, all};
            suspended.emplace(m_flow);
        }
        // All new names are settled before the first file is touched, because each depends on
        // which names the others leave.
        const std::vector<Item> items = MakeItems(files);
        bool isCancelled = false;
        for (std::size_t i = 0; i < items.size(); ++i) {
            // Pictures waiting in the back are fetched between two files, never within one, and no
            // longer after a cancel.
            if (i > 0 && !isCancelled && HasShotOfCamera(m_flow)) FetchShots(suspended);
            isCancelled =
                isCancelled || !BeginItem(m_progress, i, items.size(), items[i].file.GetDisplayName(false));
            // After a cancel the loop runs on without changing anything, only to collect the
            // remaining files for the report.
            if (isCancelled)
                m_leftOut.push_back(items[i].file);
            else
                m_outcome.Add(items[i].file, ModifyAndList(items[i]));
        }
        // Needed after a cancel too: files that were given a stopgap name are already on the disk
        // under it.
        GiveNamesThatWereTaken();
        if (m_shownImageChanged) m_model.ReloadShownImage();
        // Looks at the failures alone, which is why the files left out are appended only
        // afterwards. A failure before the cancel keeps its own reason as the result.
        if (m_outcome.unchanged.empty() && isCancelled) m_outcome.result = ModifyResult::kCancelled;
        std::ranges::copy(m_leftOut, std::back_inserter(m_outcome.unchanged));
        return std::move(m_outcome);
    }

private:
    struct Item {
        CFileSpec file;
        // Empty when it keeps its name.
        std::string newName = {};
        std::int32_t number = 0;
    };

    // One takes the place of the shown image, whose settings the run goes on giving.
    void FetchShots(std::optional<CSuspendedFlow>& suspended) {
        // Copied at the first fetch only. At a second one the shown image may already be a shot,
        // whose settings are not the ones to give.
        if (!m_shownBefore) m_shownBefore = m_flow.CopyShownSettings();
        // The reload has to happen while the changed image is still the shown one. Clearing the
        // flag keeps Run from reloading whichever image is shown at the end.
        if (std::exchange(m_shownImageChanged, false)) m_model.ReloadShownImage();
        // The flow must be running again while the pictures are fetched. It is suspended anew only
        // for neutralizing, the one job for which Run suspended it.
        suspended.reset();
        m_model.FetchPicturesOfCamera();
        if (m_options.m_bNeutralise) suspended.emplace(m_flow);
    }

    // False as well when the shown image isn't listed, so Run then stores the changes rather than
    // taking them as replaced.
    bool IsDefaultSettingShown() const {
        CRawImageFile* const shown = m_model.FindImage(m_flow.GetCurrentImageSpec());
        return shown && shown->GetCurrentIndex() == m_flow.GetSettingIndex();
    }

    // With the new names of all files, in an order in which none is in another's way.
    std::vector<Item> MakeItems(std::span<const CFileSpec> files) const {
        std::vector<Item> items;
        for (const CFileSpec& file : files)
            items.push_back({file});
        if (!m_options.m_bRename) return items;

        std::vector<std::string> formerNames;
        std::ranges::transform(files, std::back_inserter(formerNames), &CFileSpec::GetName);
        // Names that the run itself frees. They may be given to another file although they are
        // still on the disk: with the counter at 2, "a 0001.qvx" and "a 0002.qvx" become "a
        // 0002.qvx" and "a 0003.qvx", provided the second is renamed first.
        const std::set<std::string> leaving(formerNames.begin(), formerNames.end());
        std::set<std::string> given;
        const auto isTaken = [&](const CFileSpec& file) {
            return given.contains(file.GetName()) ||
                   (!leaving.contains(file.GetName()) && IsTaken(m_model, file));
        };
        const CFileSpec anyNewFile = m_model.GetNewImageFileSpec();
        std::vector<std::string> newNames;
        for (Item& item : items) {
            // The number follows the place in the list as passed in, not the order of renaming,
            // and a name that had to be varied still uses up its number.
            item.number = m_options.m_RenameCounter + static_cast<std::int32_t>(newNames.size());
            item.newName = FindFreeFile(anyNewFile, MakeNumberedName(item), isTaken).GetName();
            newNames.push_back(*given.insert(item.newName).first);
        }
        std::vector<Item> ordered;
        // The order is a list of indexes into the items, so each item keeps the number and name
        // that it was given above.
        for (const std::size_t index : GetRenameOrder(formerNames, newNames))
            ordered.push_back(items[index]);
        return ordered;
    }

    // Base "Chair" and number 7 give "Chair 0007.qvx". A file that the model doesn't list gets
    // "qvx" as well.
    std::string MakeNumberedName(const Item& item) const {
        const CRawImageFile* image = m_model.FindImage(item.file);
        const char* extension = image && image->GetFileKind() == RawFileKind::kDNG ? "dng" : "qvx";
        return StringPrintf("%s %04i.%s", m_options.m_RenameBase.c_str(), item.number, extension);
    }

    // The name changes last, when the rest cannot be taken back.
    ModifyResult TryRenamingBeside(const CFileSpec& file) const {
        // Going through TryChange turns an exception, such as that of a full disk, into a result,
        // and lets a write-protected first file be reported as such.
        const CFileSpec freeName = m_model.GetNewImageFileSpec();
        // Without a commit it leaves no trace.
        return TryChange(file,
                         [&] { return ToModifyResult(gStreamFactory->MakeNewFile(freeName) != nullptr); });
    }

    // Neutralizing drops the processed image by itself.
    bool Unprocesses(const CRawImageFile& file) const {
        // Demands a capture that is processed now, so files without anything to drop take the
        // plain way in ChangeContents and are not rewritten for this.
        return m_options.m_Processing == JobProcessing::kUnprocess && !m_options.m_bNeutralise &&
               IsCapture(file) && !file.IsUnprocessedCapture();
    }

    // The contents are committed first, then the flow's state for the shown image is adapted, then
    // the file is renamed and its processing queued. A step that fails keeps the later ones from
    // running, but a commit already made stays.
    ModifyResult ModifyAndList(const Item& item) {
        m_flow.WaitIfCapturing(item.file);
        // Asked only after the wait, since a capture or a job may have moved or removed the file
        // meanwhile.
        if (!gStreamFactory->FileExists(item.file)) return ModifyResult::kFailed;
        CRawImageFile file(item.file);
        // Files of an unknown kind are left alone and count as done, so a mixed selection isn't
        // reported as failed.
        if (!file.IsKnownRawFile()) return ModifyResult::kOK;
        const ModifyResult changed = TryChange(item.file, [&] {
            const ModifyResult contents = ChangeContents(file, item.newName);
            if (contents != ModifyResult::kOK) return contents;
            const bool isShown = m_flow.IsCurrentImage(file.GetFileSpec());
            if (m_options.m_bApplySetting && !m_options.m_pSettingSource && isShown)
                m_flow.KeepOwnSettingBesideChanges();
            if (m_options.GivesDefaultSetting() && isShown) {
                // What the user had changed before must not take its place later.
                m_flow.DropChangedSettings();
                m_flow.SetSettingIndex(-1);
            }
            // A file under a stopgap name is not queued yet. The task is given the file's name,
            // which is about to change, so GiveNamesThatWereTaken queues it after the final
            // renaming.
            return ToModifyResult(Rename(file, item) && (IsWaitingForName(file) || QueueProcessing(file)));
        });
        // Runs after a failure too and under the name the file has by now, since contents or name
        // may have changed before the step that failed.
        m_model.RefreshFile(file.GetFileSpec(), false, true);
        return changed;
    }

    // In one commit, so that a disk that fills leaves the file as it was.
    ModifyResult ChangeContents(CRawImageFile& file, const std::string& newName) {
        // Settings and texts are handed to the neutralizing or unprocessing as a callback, so that
        // they become part of its commit. Only one of the three ways below is taken for a file.
        const auto applyRest = [&] { return ApplySettingAndTexts(file, newName); };
        const bool isShown = m_flow.IsCurrentImage(file.GetFileSpec());
        // Without a preset the gains are the shown image's own.
        if (m_gains && IsCapture(file) && (!isShown || m_options.m_pNeutralisation)) {
            // Only noted here. Reloading waits until the run ends or a shot is about to take the
            // image's place.
            m_shownImageChanged |= isShown;
            return ToModifyResult(m_flow.ApplyNeutralGainsToFile(file, *m_gains, m_progress, applyRest));
        }
        if (Unprocesses(file)) {
            m_shownImageChanged |= isShown;
            return ToModifyResult(m_flow.UnprocessFile(file, applyRest));
        }
        // A job that only renames or processes writes nothing here. Its captions are then brought
        // in line by RenameImage.
        if (!m_options.m_bApplySetting && !m_options.m_bApplyIPTC) return ModifyResult::kOK;
        const CMutexProtector lock(m_flow.GetRawFileLock());
        return ToModifyResult(file.ChangeAtOnce(applyRest) == RawFileStatus::kOK);
    }

    bool ApplySettingAndTexts(CRawImageFile& file, const std::string& newName) {
        // The texts must be loaded before any is set, as both the job's texts and the caption are
        // changed on top of what the file has. A false result tells the caller of this callback
        // not to commit.
        file.LoadIPTC();
        if (m_options.m_bApplySetting) ApplySetting(file);
        if (m_options.m_bApplyIPTC) ApplyJobIPTC(file);
        if (m_options.m_bRename) m_model.FollowNameInCaption(file, file.GetBaseName(), newName);
        // The loss comes last: a full disk, which is nearly always behind it, has thrown by then.
        return (!m_options.m_bApplySetting || file.AreSettingsLoaded()) &&
               file.SaveChanges() == RawFileStatus::kOK &&
               !(m_wouldLoseChanges && m_flow.IsCurrentImage(file.GetFileSpec()));
    }

    // Builds the setting for one file from the job's source, from the shown image, or from the
    // copy that FetchShots kept of it. Crop and size are then decided separately, each either
    // taken from the picture or given by the job, with the description now in use as the measure.
    std::unique_ptr<CImageSetting> MakeSetting(CRawImageFile& file) {
        const CImageSetting* const source = m_options.m_pSettingSource.get();
        std::unique_ptr<CImageSetting> setting = source || !m_shownBefore
                                                     ? m_flow.MakeSettingFor(file, source)
                                                     : m_flow.MakeSettingFor(file, *m_shownBefore);
        // Made unique among the file's settings. ApplySetting puts the plain name back when the
        // setting that it replaces is the one that bears it.
        setting->SetName(file.MakeUniqueSettingName(m_options.m_SettingName));
        setting->SetCreated(m_flow.GetCurrentDateTime());
        setting->SetModified(setting->GetCreated());

        CImageDescription& description = *setting->GetDescription();
        if (m_options.m_bKeepCrop) description.DropZoomOfScan();
        const CImageSetting* current = file.GetCurrentSetting();
        const CropFractions own = GetCropInUse(file);
        // For a picture without a crop, when the job keeps whole pictures or own sizes: it is not
        // given the job's crop, and its zoom starts from 100 again.
        const bool staysWhole =
            !m_options.m_bKeepCrop && !IsCrop(own) && (m_options.m_bKeepWhole || m_options.m_bKeepOwnSizes);
        const CImageDescription* inUse = FindDescriptionInUse(file);
        // Compares the picture's crop and zoom with the job's. A difference means that somebody
        // framed this picture for itself, which matters when own crops are to be kept.
        const bool hasOwn =
            inUse && HasOtherCropOrSize(own, inUse->GetZoom(), m_options.m_Crop, description.GetZoom());
        const bool keepsCrop = m_options.m_bKeepCrop || staysWhole || (m_options.m_bKeepOwnCrops && hasOwn);
        // The size that it was given belongs to a crop. A setup with a size gives that one, also to those
        // without.
        const bool hasSizeOfSetup = inUse && HasChosenSizeOf(description, *inUse);
        const bool keepsSize =
            hasSizeOfSetup || (inUse && m_options.m_bKeepOwnSizes && inUse->IsSizeChosen());
        // With the crop kept, a job zoom other than 100 is an explicit size and wins over the
        // picture's, unless that one comes from the same setup or was chosen and is to be kept.
        const bool givesSize = m_options.m_bKeepCrop && description.GetZoom() != 100 && !keepsSize;
        const bool hasSize = inUse && !givesSize && (!m_options.m_bKeepCrop || HasSizeOfItsOwn(*inUse));
        if (staysWhole) description.SetZoom(100);
        const bool isSized =
            IsCrop(own) || (inUse && (inUse->IsSizeChosen() || (staysWhole && inUse->GetZoom() != 100)));
        // The former size is carried over only along with the former crop. The test of the
        // resolution also guards the division below.
        if (keepsCrop && isSized && hasSize && inUse->GetResolution() != 0) {
            // The size stays as it was typed: in centimetres, or in pixels. One that is the setup's, too, is
            // what that makes of every picture. One that has all its pixels was never typed.
            const bool isWhole = inUse->GetZoom() == 100 && !inUse->IsSizeChosen();
            const bool isInPixels = hasSizeOfSetup || isWhole || m_flow.GetPreferences().IsSizeInPixels();
            // Keeping the size in centimetres means scaling the pixels with the resolution: from
            // 200 to 300 the factor is 1.5, so a zoom of 40 becomes 60. In pixels the zoom is
            // taken as it is.
            const float scale =
                isInPixels ? 1.0f : 1.0f * description.GetResolution() / inUse->GetResolution();
            description.TakeZoomOf(*inUse);
            description.MultiplyZoom(scale);
        }
        SetCropFractions(description, keepsCrop ? own : AdoptCrop(own, m_options.m_Crop), file);
        description.SetCaptureType(file.GetShotMode());
        // A source that is no camera capture keeps the frame of its current setting, which the
        // setting built from another picture cannot know.
        if (current && !IsCapture(file)) description.SetFrame(current->GetDescription()->GetFrame(), -1);
        return setting;
    }

    // Not one that came with a setup.
    bool HasSizeOfItsOwn(const CImageDescription& inUse) {
        if (inUse.IsSizeChosen()) return true;
        if (inUse.GetZoom() == 100) return false;
        // Files of earlier versions don't say it.
        if (!m_zoomsOfSetups) m_zoomsOfSetups = ReadZoomsOfSetups();
        // The tolerance absorbs rounding: a zoom of 50.005 counts as that of a setup with 50. One
        // that matches no setup is taken as the picture's own.
        return std::ranges::none_of(*m_zoomsOfSetups,
                                    [&](float zoom) { return std::abs(zoom - inUse.GetZoom()) < 0.01f; });
    }

    std::vector<float> ReadZoomsOfSetups() const {
        std::vector<float> zooms;
        CSetupHandler* const setups = m_flow.GetSetupHandler();
        // Items are numbered from 1 up to and including the count. Without a setup handler the
        // list stays empty, and then every zoom other than 100 counts as the picture's own.
        for (std::int32_t number = 1; setups && number <= setups->GetItemCount(); ++number) {
            CImageCorrection correction;
            CImageDescription description;
            const std::optional<SetupItem> item = setups->GetItem(number);
            // Ids from kFirstCaptureId on are passed over, as are setups that cannot be loaded.
            const bool isStored = item && item->id < CSetupHandler::kFirstCaptureId;
            if (!isStored || !setups->LoadSettingById(item->id, correction, description)) continue;
            // Without its crop, as pictures get it.
            description.RemoveCrop();
            zooms.push_back(description.GetZoom());
        }
        return zooms;
    }

    // That of the shown image may be newer than its file.
    const CImageDescription* FindDescriptionInUse(CRawImageFile& file) const {
        if (m_flow.IsCurrentImage(file.GetFileSpec())) return m_flow.GetImageData().GetDescription();
        const CImageSetting* own = file.GetCurrentSetting();
        return own ? own->GetDescription() : nullptr;
    }
    CropFractions GetCropInUse(CRawImageFile& file) const {
        if (m_flow.IsCurrentImage(file.GetFileSpec())) return GetCropFractions(m_flow.GetImageData());
        const CImageDescription* own = FindDescriptionInUse(file);
        // A file without any setting is treated as cropped like the job, so its crop never counts
        // as one that differs.
        return own ? GetCropFractions(*own, file) : m_options.m_Crop;
    }

    void ApplySetting(CRawImageFile& file) {
        std::unique_ptr<CImageSetting> setting = MakeSetting(file);
        // Still used for the preview after the setting was moved into the file. That holds because
        // moving the pointer leaves the object where it is, as long as the file keeps that same
        // object.
        CImageCorrection& correction = *setting->GetCorrection();
        const CImageSetting* current = file.GetCurrentSetting();
        // A file without a current setting has nothing to replace, so it gets an inserted one that
        // becomes its default, even in this mode.
        if (m_options.m_SettingMode == JobSettingMode::kUpdateDefault && current) {
            if (current->GetName() == m_options.m_SettingName) setting->SetName(m_options.m_SettingName);
            file.ReplaceSetting(file.GetCurrentIndex(), std::move(setting));
        } else {
            const std::int32_t index = file.InsertSetting(std::move(setting));
            // An added setting leaves the default as it was, and so the preview, which shows the
            // default, isn't rendered again.
            if (m_options.m_SettingMode == JobSettingMode::kAdd) return;
            file.SetCurrentIndex(index);
        }
        m_progress.SetFraction(0.5);
        // The oldest files have no preview to render from.
        (void)file.RenderPreview(correction, m_flow.GetImageData(), true);
    }

    void ApplyJobIPTC(CRawImageFile& file) const {
        // An empty text means that the job doesn't touch this field. It never clears what the file
        // has.
        const auto set = [&file](std::uint8_t dataSet, const std::string& text) {
            if (!text.empty()) file.SetIPTCTag(CTagIPTC::kApplicationRecord, dataSet, text);
        };
        set(CTagIPTC::kRightsNotice, m_options.m_RightsNotice);
        set(CTagIPTC::kByline, m_options.m_Byline);
        // RemoveDataSet is repeated until it finds no more. This happens with an empty keyword
        // list too, so a job that doesn't add to the keywords removes the present ones.
        while (!m_options.m_bAddToKeywords && file.GetIPTCHandler().RemoveDataSet(CTagIPTC::kKeywords)) {
        }
        for (const std::string& keyword : m_options.m_Keywords)
            set(CTagIPTC::kKeywords, keyword);
    }

    // True also when only a similar name was free. Such a file goes on the waiting list and is
    // tried again once all others have left their names.
    bool Rename(CRawImageFile& file, const Item& item) {
        if (item.newName.empty()) return true;
        if (!m_model.RenameImage(file, item.newName)) return false;
        // The files come in renaming order, not by number. After number 5 the counter is 6, and
        // number 4 following it must not take it back to 5. A failed renaming doesn't advance it.
        m_options.m_RenameCounter = std::max(m_options.m_RenameCounter, item.number + 1);
        if (file.GetFileSpec().GetName() != item.newName)
            m_waitingForName.push_back({file.GetFileSpec(), item.newName});
        return true;
    }

    bool IsWaitingForName(const CRawImageFile& file) const {
        // Looking at the last entry is enough, because this is asked directly after Rename for the
        // same file.
        return !m_waitingForName.empty() && m_waitingForName.back().file.IsEqual(file.GetFileSpec());
    }

    // Of files that swap their names, one has been called like its own meanwhile.
    void GiveNamesThatWereTaken() {
        // When "a.qvx" and "b.qvx" swap, the first becomes "ba.qvx" as "b.qvx" is still there, the
        // second becomes "a.qvx", and here "ba.qvx" gets its "b.qvx".
        for (const Item& item : m_waitingForName) {
            CRawImageFile file(item.file);
            CFileSpec wanted = item.file;
            wanted.SetName(item.newName);
            const ModifyResult result = TryChange(item.file, [&] {
                // If the wanted name is taken even now, for instance after a cancel, the file
                // keeps the similar one. That is no failure, and its processing is still queued.
                return ToModifyResult((IsTaken(m_model, wanted) || m_model.RenameImage(file, item.newName)) &&
                                      QueueProcessing(file));
            });
            m_outcome.Add(file.GetFileSpec(), result);
            m_model.RefreshFile(file.GetFileSpec(), false, true);
        }
    }

    // True when there is nothing to queue. A task number of 0 means that the flow didn't take the
    // task, which counts as a failure of the file.
    bool QueueProcessing(const CRawImageFile& file) {
        if (m_options.m_Processing != JobProcessing::kProcess || !file.IsUnprocessedCapture()) return true;
        const CFileSpec spec = file.GetFileSpec();
        return m_flow.QueuePreprocessTask(spec, spec.GetName()) != 0;
    }

    CThumbnailHandler& m_model;
    CCaptureFlow& m_flow;
    CThumbnailJobOptions& m_options;
    CProgress& m_progress;
    // Set only for a neutralizing job, so ChangeContents takes its presence as the sign to apply
    // gains.
    std::optional<NeutralGains> m_gains;
    std::optional<std::vector<float>> m_zoomsOfSetups;
    // The shown image's file doesn't take what the user has changed, and another default would replace it.
    bool m_wouldLoseChanges = false;
    // Since a shot has taken its place.
    std::optional<CCaptureFlow::ShownSettings> m_shownBefore;
    std::vector<Item> m_waitingForName;
    Outcome m_outcome;
    // After a cancel.
    std::vector<CFileSpec> m_leftOut;
    // Set when the shown image's file got other gains or was unprocessed. Settings and texts alone
    // don't set it.
    bool m_shownImageChanged = false;
};

// A named file need not be selected, but it must be listed. Otherwise the list is empty and the
// job has nothing to do.
std::vector<CFileSpec> CThumbnailHandler::GetFilesOfJob(const CThumbnailJobOptions& options) {
    if (options.m_JobScope != JobScope::kNamedFile) return GetFilesOfScope(options.m_JobScope);
    const CRawImageFile* image = FindImage(options.m_ScopeFile);
    return image ? std::vector{image->GetFileSpec()} : std::vector<CFileSpec>();
}

ModifyResult CThumbnailHandler::ModifyImages(CProgress& progress) {
    return ModifyFiles(*m_pJobOptions, GetFilesOfJob(*m_pJobOptions), progress).result;
}

CThumbnailHandler::Outcome CThumbnailHandler::ModifyFiles(CThumbnailJobOptions& options,
                                                          std::span<const CFileSpec> files,
                                                          CProgress& progress) {
    if (!m_pCaptureFlow) return {ModifyResult::kFailed, {files.begin(), files.end()}};
    // Held until the function returns, and so beyond the last file and the reload of the shown
    // image.
    const std::shared_ptr<void> hold = HoldPreview();
    progress.Start(kProgressSteps, "Modifying images");
    return Modification(*this, options, progress).Run(files);
}

// When nothing was changed, only the reason is told and the selection stays. After a partial
// success the unchanged files become the selection, so the same command can be repeated on just
// those.
void CThumbnailHandler::ReportUnchanged(std::size_t fileCount, const Outcome& outcome) {
    const std::size_t count = outcome.unchanged.size();
    if (count == fileCount && outcome.result < ModifyResult::kOK)
        return ReportFailedModification(outcome.result);
    if (count == 0 || fileCount == 1) return;
    std::set<std::string> paths;
    for (const CFileSpec& file : outcome.unchanged)
        paths.insert(file.GetFullPath());
    for (CRawImageFile* image : m_VisibleList)
        image->SetSelected(paths.contains(image->GetFileSpec().GetFullPath()));
    UpdateControls();
    // The results below kFailed are the ones with a more exact reason. kFailed itself would add
    // nothing to the count of images.
    const bool hasReason = outcome.result < ModifyResult::kFailed;
    const std::string text =
        (hasReason ? DescribeFailure(outcome.result) + "\n" : "") +
        StringPrintf(GetLocalizedString(
                         "%d of %d images were changed. The others in this folder are selected now.", 64560),
                     static_cast<int>(fileCount - count), static_cast<int>(fileCount));
    gMessageFactory->ShowText(text.c_str());
}

// --- Names ---

CFileSpec CThumbnailHandler::MakeUniqueFileSpec(const std::string& wanted) {
    return FindFreeFile(GetNewImageFileSpec(), wanted,
                        [this](const CFileSpec& file) { return IsTaken(*this, file); });
}

// Stricter than MakeUniqueFileSpec: names that GetKeptNames returns for the folder are avoided as
// well, even if no file bears them now.
CFileSpec CThumbnailHandler::MakeUnusedFileSpec(const std::string& wanted) {
    const CFileSpec anyNewFile = GetNewImageFileSpec();
    CFileSpec folder = anyNewFile;
    folder.SetName("");
    const std::vector<std::string> former = GetKeptNames(folder);
    return FindFreeFile(anyNewFile, wanted, [&](const CFileSpec& file) {
        return IsTaken(*this, file) || std::ranges::count(former, file.GetName()) > 0;
    });
}

// Searches in the folder of the given file and starts with its own name, so that comes back
// unchanged if it has become free.
CFileSpec CThumbnailHandler::MakeSimilarFileSpec(const CFileSpec& taken) const {
    return FindFreeFile(taken, taken.GetName(),
                        [this](const CFileSpec& file) { return IsTaken(*this, file); });
}

// Renames the file on the disk first and only then the model, the flow and the caption, so a
// refused renaming leaves those as they were. True doesn't promise the wanted name: if that was
// taken, the image has a similar one, which the caller can read from it.
bool CThumbnailHandler::RenameImage(CRawImageFile& image, const std::string& newName) {
    if (!m_pCaptureFlow) return false;
    CCaptureFlow& flow = *m_pCaptureFlow;
    const CFileSpec from = image.GetFileSpec();
    if (from.GetName() == newName) return true;
    // These facts are tied to the former name and to the object passed in, so they must be
    // gathered before the waiting and the renaming below.
    const std::string formerBaseName = image.GetBaseName();
    const bool isListed = FindImage(from) == &image;
    const bool isShown = flow.IsCurrentImage(from);
    CFileSpec to = from;
    to.SetName(MakeUniqueFileSpec(newName).GetName());

    // The end of a hand-over or of a job replaces the listed image, so `image` is not used before the new
    // name is set.
    flow.WaitIfCapturing(from);
    WaitForConversions(flow.GetTaskManager(), from);
    if (!RenameFile(from, to.GetName())) return false;
    // The result of a processing that still runs would be written under the former name.
    if (flow.GetActiveCapture() && flow.GetActiveCapture()->GetFileSpec().IsEqual(from))
        flow.DeleteActiveCapture();
    // Looked up afresh, because the object listed before the wait may be gone. For the same reason
    // the caller's object is touched only if it wasn't the listed one.
    CRawImageFile* const listed = FindImage(from);
    for (CRawImageFile* renamed : {listed, isListed ? nullptr : &image}) {
        if (!renamed) continue;
        // The thumbnail is dropped under the former name here and under the new one below, so
        // neither name keeps an outdated picture.
        renamed->InvalidateThumbnail();
        renamed->SetFileSpec(to);
        // Another file may have had the name.
        renamed->InvalidateThumbnail();
    }
    // Has to run after the listed image has its new name, by which KeepNameInCaption finds it, and
    // before UpdateCaption, which needs the entry that is noted there.
    OnFileRenamed(from, to);

    // UpdateCaption writes through an object of its own and reloads the listed image. An unlisted
    // object of the caller would otherwise go on with the former caption.
    if (UpdateCaption(to, formerBaseName) && !isListed) image.LoadIPTC();
    if (isShown) {
        flow.SetCurrentImageSpec(to);
        SetViewCurrentFile(to);
        ReloadShownImage();
    }
    InvalidateIcon(to);
    return true;
}

bool CThumbnailHandler::FollowNameInCaption(CRawImageFile& file, const std::string& formerBaseName,
                                            const std::string& newName) const {
    // Changes the caption only if it merely repeats the file's name, now or before an earlier
    // renaming. With "Img 0012" for "Img 0012.qvx" it follows to "Chair 0001", while a caption
    // that somebody wrote stays. The tag is set in memory, and saving it is up to the caller.
    if (m_keepsNamesInCaptions) return false;
    const std::string caption = file.GetIPTCTag(CTagIPTC::kCaption).GetText();
    const auto earlier = m_formerNameCaptions.find(file.GetFileSpec().GetFullPath());
    const bool isEarlierName = earlier != m_formerNameCaptions.end() && caption == earlier->second;
    if (caption != formerBaseName && !isEarlierName) return false;
    const bool hasExtension = newName.size() > kExtensionLength && newName.ends_with(".qvx");
    file.SetIPTCTag(CTagIPTC::kApplicationRecord, CTagIPTC::kCaption,
                    newName.substr(0, newName.size() - (hasExtension ? kExtensionLength : 0)));
    return true;
}

void CThumbnailHandler::KeepNameInCaption(const CFileSpec& from, const CFileSpec& to) {
    // The entry moves from the former path to the new one, and only while the caption still is
    // that name. An entry left at the new path by another file is dropped, so that it isn't taken
    // for this one's.
    const auto earlier = m_formerNameCaptions.extract(from.GetFullPath());
    m_formerNameCaptions.erase(to.GetFullPath());
    if (m_keepsNamesInCaptions) return;
    const CRawImageFile* const listed = FindImage(to);
    const std::string caption = listed ? listed->GetIPTCTag(CTagIPTC::kCaption).GetText() : "";
    if (caption == from.GetDisplayName(false) || (earlier && caption == earlier.mapped()))
        m_formerNameCaptions[to.GetFullPath()] = caption;
}

bool CThumbnailHandler::UpdateCaption(const CFileSpec& renamed, const std::string& formerBaseName) {
    CRawImageFile file(renamed);
    // Must come before the erasing below, since it reads the entry under the new path.
    const bool follows = FollowNameInCaption(file, formerBaseName, renamed.GetName());
    // Who types an earlier name from now on means it.
    m_formerNameCaptions.erase(renamed.GetFullPath());
    if (!follows) return false;
    const CMutexProtector lock(m_pCaptureFlow->GetRawFileLock());
    // The file has its new name even when the disk has no room for the caption.
    const auto save = [&file] { return ToModifyResult(file.SaveIPTC() == RawFileStatus::kOK); };
    // The listed image is reloaded only after the save succeeded, so it doesn't show a caption
    // that the disk didn't take.
    if (TryChange(renamed, save) != ModifyResult::kOK) return false;
    if (CRawImageFile* listed = FindImage(renamed)) listed->LoadIPTC();
    return true;
}

// Reached for every renaming by RenameImage. Lists that a longer command holds through
// FollowedFiles are corrected in place, so it goes on with the same pictures under their new
// names.
void CThumbnailHandler::OnFileRenamed(const CFileSpec& from, const CFileSpec& to) {
    KeepNameInCaption(from, to);
    if (m_pCaptureFlow) m_pCaptureFlow->OnFileRenamed(from, to);
    for (FollowedFiles* followed : m_followedFiles)
        std::ranges::replace_if(
            followed->files, [&](const CFileSpec& file) { return file.IsEqual(from); }, to);
}

CThumbnailHandler::FollowedFiles::FollowedFiles(CThumbnailHandler& handler, std::vector<CFileSpec> followed)
    : files(std::move(followed)), m_handler(handler) {
    // The handler keeps the bare address until the destructor takes it out. The object must
    // therefore stay where it is and must not outlive the handler.
    m_handler.m_followedFiles.push_back(this);
    for (const CFileSpec& file : files) {
        const CRawImageFile* listed = m_handler.FindImage(file);
        m_captureDates.push_back(listed ? listed->GetCaptureDate() : ReadCaptureDate(file));
    }
}

std::vector<CFileSpec> CThumbnailHandler::FollowedFiles::DropReplaced() {
    std::vector<CFileSpec> replaced;
    for (std::size_t i = 0; i < files.size(); ++i) {
        if (gStreamFactory->FileExists(files[i]) && !HoldsCapture(files[i], m_captureDates.at(i)))
            replaced.push_back(files[i]);
    }
    std::erase_if(files, [&](const CFileSpec& file) {
        return std::ranges::any_of(replaced, [&](const CFileSpec& other) { return other.IsEqual(file); });
    });
    return replaced;
}

CThumbnailHandler::FollowedFiles::~FollowedFiles() {
    std::erase(m_handler.m_followedFiles, this);
}

// --- Commands on the selection ---

bool CThumbnailHandler::ChangeCaptures(
    std::span<const CFileSpec> files, const char* title, CProgress* progress,
    const std::function<ModifyResult(CRawImageFile&, CProgress&)>& change) {
    // No files count as success, even without a capture flow. With files but no flow nothing can
    // be done.
    if (!m_pCaptureFlow || files.empty()) return files.empty();
    const std::shared_ptr<void> hold = HoldPreview();
    std::unique_ptr<CProgress> ownProgress;
    if (!progress) {
        ownProgress = CreateProgress();
        // The loop needs a progress in any case, so a plain one stands in when none could be
        // created.
        if (!ownProgress) ownProgress = std::make_unique<CProgress>();
        progress = ownProgress.get();
        progress->Start(kProgressSteps, title);
    }
    Outcome outcome;
    // Declared outside the loop, since its value after a cancel tells where the untouched rest
    // begins.
    std::size_t i = 0;
    for (; i < files.size(); ++i) {
        if (i > 0 && HasShotOfCamera(*m_pCaptureFlow)) FetchPicturesOfCamera();
        if (!BeginItem(*progress, i, files.size(), files[i].GetName())) break;
        m_pCaptureFlow->WaitIfCapturing(files[i]);
        CRawImageFile file(files[i]);
        // Other files are passed over without an entry in the outcome, so they are not reported as
        // unchanged.
        if (!IsCapture(file)) continue;
        outcome.Add(files[i], TryChange(files[i], [&] { return change(file, *progress); }));
        RefreshFile(files[i], false, true);
        if (m_pCaptureFlow->IsCurrentImage(files[i])) ReloadShownImage();
    }
    std::ranges::copy(files.subspan(i), std::back_inserter(outcome.unchanged));
    // A progress of the caller is left running, as the caller may have more to do with it.
    if (ownProgress) ownProgress->End();
    ReportUnchanged(files.size(), outcome);
    return outcome.unchanged.empty();
}

void CThumbnailHandler::ApproveFiles(std::span<const CFileSpec> files, bool approved, Outcome& outcome) {
    // All waiting is done before the lock is taken, so a capture that is still being finished
    // isn't held up by a lock that this thread owns.
    for (const CFileSpec& file : files)
        m_pCaptureFlow->WaitIfCapturing(file);
    // One slot per file, so the parallel writers need no lock among themselves. The model is
    // brought up to date only afterwards, by the calling thread.
    std::vector<ModifyResult> results(files.size(), ModifyResult::kOK);
    const auto approve = [&](std::int32_t index, std::int32_t) {
        results[index] = TryChange(
            files[index], [&] { return ToModifyResult(CRawImageFile(files[index]).SetApproved(approved)); });
    };
    {
        // Nearly all of the time goes into waiting for the disk, which serves many files at once.
        const CMutexProtector lock(m_pCaptureFlow->GetRawFileLock());
        const CThreadLimit writers(kFilesAtOnce);
        // For a bank handler nothing is written. The results keep their initial kOK, and the
        // approval is noted in the model alone.
        if (!m_bIsBankHandler) ParallelFor(0, static_cast<std::int32_t>(files.size()), 1, approve);
    }
    for (std::size_t i = 0; i < files.size(); ++i) {
        outcome.Add(files[i], results[i]);
        CRawImageFile* const image = results[i] == ModifyResult::kOK ? FindImage(files[i]) : nullptr;
        if (!image) continue;
        NoteApproved(*image, approved);
        // The entry is that of the changed file, which need not be read again.
        if (const auto times = GetFileTimes(files[i])) image->SetFileDate(times->modified);
        InvalidateIcon(files[i]);
        m_pCaptureFlow->NotifyIfCurrent(files[i]);
    }
}

std::int32_t CThumbnailHandler::ToggleApproval() {
    std::vector<CFileSpec> approved;
    std::vector<CFileSpec> others;
    for (const CRawImageFile* image : m_VisibleList) {
        if (image->IsSelected()) (image->IsApproved() ? approved : others).push_back(image->GetFileSpec());
    }
    const auto selectedCount = static_cast<std::int32_t>(approved.size() + others.size());
    if (!m_pCaptureFlow) return selectedCount;
    // A mixed selection is approved as a whole: of three approved and two other images, only the
    // two are changed. Approval is taken away only when all selected have it.
    const bool approves = !others.empty();
    const std::span<const CFileSpec> files = approves ? others : approved;

    std::shared_ptr<void> hold;
    // The preview is held only once the progress is really created, so a short run does without
    // both. The hold is declared outside so that it lasts until the return.
    CLateProgress progress("Modifying images", files.size(), [&] {
        hold = HoldPreview();
        return CreateProgress();
    });
    Outcome outcome;
    std::size_t done = 0;
    while (done < files.size() && progress.BeginItem(done, files[done].GetDisplayName(false))) {
        // The disk works on up to 32 files at a time and a cancel is noticed between such groups:
        // 70 files go as 32, 32 and 6.
        const std::size_t count = std::min<std::size_t>(kFilesAtOnce, files.size() - done);
        ApproveFiles(files.subspan(done, count), approves, outcome);
        done += count;
    }
    // Stored once for the whole run, and also after a cancel, as the groups done by then are
    // approved.
    m_keptApprovals->Store();
    std::ranges::copy(files.subspan(done), std::back_inserter(outcome.unchanged));
    progress.End();
    ReportUnchanged(files.size(), outcome);
    return selectedCount;
}

void CThumbnailHandler::ReportFailedModification(ModifyResult result) {
    if (result == ModifyResult::kOK) return;
    gMessageFactory->ShowText(DescribeFailure(result).c_str());
}

bool CThumbnailHandler::NeutraliseSelected(const CNeutralization& preset, CProgress* progress) {
    // Converted once for all files. The lambda may refer to this local because ChangeCaptures has
    // finished with it when it returns.
    const NeutralGains gains = ToGains(preset);
    return ChangeCaptures(
        GetFilesOfScope(JobScope::kSelected), "Neutralization of images", progress,
        [this, &gains](CRawImageFile& file, CProgress& run) {
            return ToModifyResult(m_pCaptureFlow->ApplyNeutralGainsToFile(file, gains, run));
        });
}

bool CThumbnailHandler::UnprocessSelected(CProgress* progress) {
    return UnprocessFiles(GetFilesOfScope(JobScope::kSelected), progress);
}

bool CThumbnailHandler::UnprocessFiles(std::span<const CFileSpec> files, CProgress* progress) {
    return ChangeCaptures(files, "Unprocessing images", progress, [this](CRawImageFile& file, CProgress&) {
        // A file that is unprocessed already counts as a success and isn't written again.
        return ToModifyResult(file.IsUnprocessedCapture() || m_pCaptureFlow->UnprocessFile(file));
    });
}

void CThumbnailHandler::PreprocessSelected() {
    if (!m_pCaptureFlow) return;
    // Only queues the tasks and returns without waiting for them. Processed captures and other
    // files are passed over.
    for (const CFileSpec& file : GetFilesOfScope(JobScope::kSelected)) {
        if (IsUnprocessedCapture(file)) m_pCaptureFlow->QueuePreprocessTask(file, file.GetName());
    }
}
