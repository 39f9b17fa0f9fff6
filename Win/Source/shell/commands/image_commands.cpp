/*
 * Decides which picture commands apply to the preview's current picture and carries them out. The
 * predicates build on one another: the capture flow must exist before its image spec is read, and
 * the browser must list that spec before the file's state is asked. The handlers that read the
 * spec need a capture flow, and OnModify also needs a listed file. OnProperties and OnModify first
 * check that the shown picture is still the one in the file.
 */
#include "Win/Source/shell/commands/image_commands.h"

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/application/application_services.h"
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

bool ShowsListedFile(CPreviewWindow& form) {
    return ShowsRawFile(form) && FindCurrentFile(form);
}

bool ShowsCameraCapture(CPreviewWindow& form) {
    return form.GetCaptureFlow() && form.GetCaptureFlow()->IsCaptureShown();
}

// For a listed camera capture exactly one of CanProcess and CanUnprocess is true; for any other
// picture both are false.
bool CanProcess(CPreviewWindow& form) {
    return ShowsCameraCapture(form) && FindCurrentFile(form) && FindCurrentFile(form)->IsUnprocessedCapture();
}

bool CanUnprocess(CPreviewWindow& form) {
    return ShowsCameraCapture(form) && FindCurrentFile(form) &&
           !FindCurrentFile(form)->IsUnprocessedCapture();
}

// Another memory card may have come, with a picture of the same name.
bool IsShownPictureInFile(CPreviewWindow& form) {
    const CCaptureFlow& flow = *form.GetCaptureFlow();
    if (!flow.IsShownPictureReplaced()) return true;
    ShowErrorMessage(CPreviewWindow::DescribeReplacedPicture(flow.GetCurrentImageSpec()));
    return false;
}

void OnProperties(CPreviewWindow& form) {
    // This branch comes before any use of the capture flow, so it works without a picture.
    if (IsControlKeyDown() && IsAltKeyDown())
        GetApp()->ShowImportWindow();
    else if (IsShownPictureInFile(form))
        form.GetThumbnailHandler()->OpenInfoWindow(FindCurrentFile(form)->GetFileSpec());
}

void OnModify(CPreviewWindow& form) {
    if (!IsShownPictureInFile(form)) return;
    CThumbnailHandlerPC& handler = *form.GetThumbnailHandler();
    // The former parent must go back afterwards, or later dialogs of the handler would still
    // belong to this preview.
    CWnd* formerParent = handler.SetDialogParent(&form);
    handler.ModifyFile(FindCurrentFile(form)->GetFileSpec());
    handler.SetDialogParent(formerParent);
}

void OnApprove(CPreviewWindow& form) {
    form.ToggleApproved();
}

void OnCreatePreset(CPreviewWindow& form) {
    // Built from the spec alone, so the browser need not list the picture.
    CRawImageFile file(form.GetCaptureFlow()->GetCurrentImageSpec());
    form.GetCaptureFlow()->AddNeutralizationPreset(file);
}

void OnProcess(CPreviewWindow& form) {
    const CFileSpec& file = form.GetCaptureFlow()->GetCurrentImageSpec();
    form.GetCaptureFlow()->QueuePreprocessTask(file, file.GetDisplayName(true));
}

void OnUnprocess(CPreviewWindow& form) {
    const CFileSpec files[] = {form.GetCaptureFlow()->GetCurrentImageSpec()};
    form.GetThumbnailHandler()->UnprocessFiles(files);
}
