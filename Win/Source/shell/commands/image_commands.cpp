#include "Win/Source/shell/commands/image_commands.h"

#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

// Null when the browser does not list it.
CRawImageFile* FindCurrentFile(const CPreviewWindow& form) {
    return form.GetThumbnailHandler()->FindImage(form.GetCaptureFlow()->GetCurrentImageSpec());
}

}  // namespace

bool ShowsRawFile(CPreviewWindow& form) {
    return form.GetCaptureFlow() && !form.GetCaptureFlow()->GetCurrentImageSpec().GetName().empty();
}

bool ShowsCameraCapture(CPreviewWindow& form) {
    return ShowsRawFile(form) && form.GetCaptureFlow()->GetDisplayState() == DisplayState::kCapture;
}

bool CanProcess(CPreviewWindow& form) {
    return ShowsCameraCapture(form) && FindCurrentFile(form) && FindCurrentFile(form)->IsUnprocessedCapture();
}

bool CanUnprocess(CPreviewWindow& form) {
    return ShowsCameraCapture(form) && FindCurrentFile(form) &&
           !FindCurrentFile(form)->IsUnprocessedCapture();
}

void OnApprove(CPreviewWindow& form) {
    form.ToggleApproved();
}

void OnCreatePreset(CPreviewWindow& form) {
    CRawImageFile file(form.GetCaptureFlow()->GetCurrentImageSpec());
    form.GetCaptureFlow()->AddNeutralizationPreset(file);
}

void OnProcess(CPreviewWindow& form) {
    const CFileSpec& file = form.GetCaptureFlow()->GetCurrentImageSpec();
    form.GetCaptureFlow()->QueuePreprocessTask(file, file.GetDisplayName(true));
}

void OnUnprocess(CPreviewWindow& form) {
    const CFileSpec file = form.GetCaptureFlow()->GetCurrentImageSpec();
    form.GetPreview()->StopRendering();
    form.GetPreview()->SetHiresMode(false);
    if (form.GetCaptureFlow()->UnprocessFile(*FindCurrentFile(form)))
        form.GetThumbnailHandler()->RefreshFile(file, false, true);
}
