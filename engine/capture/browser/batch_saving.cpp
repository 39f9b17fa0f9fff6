// Saving the browser's images: each becomes a job for the background, or a layer of one.

#include <algorithm>
#include <set>

#include "engine/capture/browser/crop_fractions.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/export/export_job.h"

namespace {

// One run over a list of files. It only queues, so no image of the model is replaced meanwhile.
class BatchSave {
public:
    BatchSave(CThumbnailHandler& model, CCaptureFlow& flow)
        : m_model(model), m_flow(flow), m_options(model.GetSaveOptions()) {}

    // Goes through the whole list even after a failure, so the result is false if at least one
    // file was not saved or queued, while the others still go ahead.
    bool SaveEach(std::span<const CFileSpec> files) {
        if (m_options.m_bExportJob && m_options.m_SaveMode == BatchSaveMode::Normal) MakeExportJob();
        bool allSaved = true;
        // Names that differ only in extension would lead to one file; on some disks, those that differ only
        // in case too.
        std::set<std::string> targets;
        // True the first time a name comes up in this run. With refused characters set, "A.tif"
        // and "a.tif" fold to the same key and the second is turned down; without them both pass.
        const auto isNew = [&](const std::string& name) {
            return targets.insert(m_options.m_refusedCharacters.empty() ? name : FoldCase(name)).second;
        };
        for (const CFileSpec& file : files) {
            CRawImageFile* image = m_model.FindImage(file);
            const CFileSpec target = m_model.MakeSaveFileSpec(file);
            // The right side of &= runs even when allSaved is already false. Within it the order
            // matters: a name is claimed only by an image that was found and wouldn't overwrite
            // its own source, and Save runs only once the name is claimed.
            allSaved &= image && !target.IsEqual(file) && isNew(target.GetName()) && Save(*image, target);
        }
        return allSaved;
    }

    // All or nothing: one image that isn't found, or that is itself the target, ends the run
    // before StartTask, so no file is written with layers left out.
    bool SaveAsLayers(std::span<const CFileSpec> files) {
        const CFileSpec& target = m_options.m_SaveFolder;
        auto context = std::make_unique<CTaskContextSaveFromQvx>(target, SaveOptions());
        for (const CFileSpec& file : files) {
            CRawImageFile* image = m_model.FindImage(file);
            if (!image || target.IsEqual(file)) return false;
            std::unique_ptr<CImageSetting> setting = CopyOwnSetting(*image);
            // Default fractions replace the image's own crop, so the layers don't differ by the
            // crops of their images.
            SetCropFractions(*setting->GetDescription(), {}, *image);
            context->AddFile(file, std::move(setting));
        }
        return m_flow.StartTask(std::move(context), target.GetDisplayName(true)) != 0;
    }

private:
    // Called at most once per run and only in Normal mode. In the other modes m_job stays null,
    // which Save checks before using it.
    void MakeExportJob() {
        const CPreferences& preferences = m_flow.GetPreferences();
        m_job = std::make_shared<CExportJob>(preferences.GetJobID(), m_options.m_SaveFolder,
                                             m_options.m_bDeleteAfterExport, preferences.GetCustomerID(),
                                             m_options.m_ExportJobName);
    }

    // The try block spans the whole function, so an exception costs only this image and SaveEach
    // goes on with the next. The handler can still use the parameters and members, but not the
    // locals.
    bool Save(CRawImageFile& image, const CFileSpec& target) try {
        const CFileSpec file = image.GetFileSpec();
        if (m_options.m_SaveMode == BatchSaveMode::Preview) {
            return m_flow.ExportPreviewImage(
                file, target, m_options.m_bSaveJpeg ? std::optional(m_options.m_jpegOptions) : std::nullopt);
        }
        // Takes the image's own setting whatever m_bIndividualSettings says, and starts a task for
        // each file, where SaveAsLayers puts all files into one.
        if (m_options.m_SaveMode == BatchSaveMode::Dng) {
            auto context = std::make_unique<CTaskContextSaveFromQvx>(target, SaveOptions());
            context->AddFile(file, CopyOwnSetting(image));
            return m_flow.StartTask(std::move(context), target.GetDisplayName(true)) != 0;
        }
        std::unique_ptr<CImageSetting> setting =
            m_options.m_bIndividualSettings ? CopyOwnSetting(image) : CopyShownSetting(image);
        if (m_options.m_bFullSize) setting->GetDescription()->SetZoom(100);
        // Entered before the task is queued, so the job already lists the file when the task
        // starts. If queueing throws, the handler takes the entry out again.
        if (m_job) m_job->AddFile(file, target);
        return m_flow.QueueSaveTask(file, target, std::move(setting),
                                    {.jpegOptions = m_options.m_jpegOptions, .exportJob = m_job}) != 0;
    } catch (const std::exception& failure) {
        DebugLog(kDebugLogAlways, "%s was not saved: %s", target.GetFullPath().c_str(), failure.what());
        if (m_job) m_job->RemoveFile(target);
        return false;
    }

    // An image without a setting of its own falls back to the shown one. ValidateCrop is needed
    // only for the own setting, as the other path writes its crop itself.
    std::unique_ptr<CImageSetting> CopyOwnSetting(CRawImageFile& image) const {
        std::unique_ptr<CImageSetting> own = m_flow.CopySettingAsSeen(image);
        if (!own) return CopyShownSetting(image);
        CCaptureFlow::ValidateCrop(image, *own->GetDescription());
        return own;
    }

    std::unique_ptr<CImageSetting> CopyShownSetting(CRawImageFile& image) const {
        // Another picture may have taken its place since the questions.
        const auto& asked = m_options.m_shown;
        // The stored copy counts only if there is one and its image is no longer current.
        // Otherwise the settings are read afresh from the flow.
        const bool isOther = asked && !m_flow.IsCurrentImage(asked->file);
        const CCaptureFlow::ShownSettings shown = isOther ? *asked : m_flow.CopyShownSettings();
        std::unique_ptr<CImageSetting> setting = m_flow.MakeSettingFor(image, shown);
        const CImageSetting* const current = image.GetCurrentSetting();
        const CropFractions own =
            current ? GetCropFractions(*current->GetDescription(), image) : CropFractions();
        // Comes after MakeSettingFor, so this crop, made from the image's own and the shown one,
        // is the one that stays.
        SetCropFractions(*setting->GetDescription(), AdoptCrop(own, shown.crop), image);
        return setting;
    }

    CThumbnailHandler& m_model;
    CCaptureFlow& m_flow;
    const BrowserSaveOptions& m_options;
    // Shared with the queued tasks, which can outlast this run.
    std::shared_ptr<CExportJob> m_job;
};

}  // namespace

// In Normal mode without JPEG, a source shown as "a:b" becomes "a_b.tif" if ":" is refused. Dng
// goes before the JPEG choice, and JPEG before the preview ending, so a JPEG preview ends in
// ".jpg".
CFileSpec CThumbnailHandler::MakeSaveFileSpec(const CFileSpec& source) const {
    CFileSpec target = m_SaveOptions.m_SaveFolder;
    const BatchSaveMode mode = m_SaveOptions.m_SaveMode;
    if (mode == BatchSaveMode::Layers) return target;
    const char* ending = mode == BatchSaveMode::Dng       ? ".dng"
                         : m_SaveOptions.m_bSaveJpeg      ? ".jpg"
                         : mode == BatchSaveMode::Preview ? "_prv.tif"
                                                          : ".tif";
    const CRawImageFile* previewed = mode == BatchSaveMode::Preview ? FindImage(source) : nullptr;
    std::string name = previewed ? previewed->GetBaseName() : source.GetDisplayName(false);
    const std::string& refused = m_SaveOptions.m_refusedCharacters;
    // Done before the ending is added, so that stays as it is. Different names can become equal
    // here, such as "a:b" and "a?b"; SaveEach catches that, as it compares the finished names.
    std::ranges::replace_if(
        name, [&](char letter) { return refused.find(letter) != refused.npos; }, '_');
    target.AppendToName(name + ending);
    return target;
}

// An empty list counts as success, even without a capture flow; files without a flow count as
// failure.
bool CThumbnailHandler::SaveImages(std::span<const CFileSpec> files) {
    if (!m_pCaptureFlow || files.empty()) return files.empty();
    // Has to come before the run, which copies the images' settings as it queues them.
    m_pCaptureFlow->StoreChangedSettingsIfPossible();
    BatchSave run(*this, *m_pCaptureFlow);
    return m_SaveOptions.m_SaveMode == BatchSaveMode::Layers ? run.SaveAsLayers(files) : run.SaveEach(files);
}

// Does nothing until the whole job is done, or if the job holds no files.
void CThumbnailHandler::OnExportJobFileSaved(const CExportJob& job) {
    if (!job.AllDone() || !job.GetSourceFile(0)) return;
    // Returning here keeps the sources: nothing is deleted unless the job file was written.
    if (!job.WriteJobFile())
        return ShowErrorMessage("The file \"job.inf\" of the export job could not be written.");
    if (!job.GetDeleteSources()) return;
    for (std::size_t i = 0; const CFileSpec* source = job.GetSourceFile(i); ++i) {
        if (!job.MayDelete(*source)) continue;
        // The image on show is let go before its file is deleted, and its pending changes are
        // dropped first, since they belong to a source that is about to go.
        if (m_pCaptureFlow && m_pCaptureFlow->IsCurrentImage(*source)) {
            m_pCaptureFlow->DropChangedSettings();
            m_pCaptureFlow->ClearCurrentImage();
        }
        RemoveImage(*source);
    }
    // Comes last, when the browser and the flow have already given up the images concerned.
    job.DeleteSources();
    UpdateControls();
}
