#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/foundation/application_services.h"
#include "platform/window/application.h"

void CPreviewWindow::SetMainWindowTitle(const CString& text) {
    CString title = GetProductName();
    if (text == "*temp*" || text.Find("\\*temp*") >= 0)
        title += CString(" - ") + GetLocalizedString("Preview", 41753);
    else if (!text.IsEmpty())
        title += " - " + text;
    CWnd* mainWindow = AfxGetMainWnd();
    if (mainWindow && mainWindow->GetWindowText() != title) mainWindow->SetWindowText(title);
}
