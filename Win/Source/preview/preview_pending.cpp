// PENDING(preview): what the tool windows and undo commands ask of the preview window and its view. Each
// function logs that it is missing and fails. Delete this file once they are all written.
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/undo/undo_command.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/application_services.h"

static bool Refuse(const char* function) {
    DebugLog(kDebugLogAlways, "Not built yet: %s", function);
    return false;
}

void CPreviewWindow::CheckToolButton(ToolKind kind, bool checked) {
    Refuse(__func__);
}
