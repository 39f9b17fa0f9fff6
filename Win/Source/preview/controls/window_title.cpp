/*
 * Composes the main window's title from the product name and a text, and adds or removes a star at
 * its end while work on a high-resolution picture goes on. SetMainWindowTitle builds the title
 * anew and so drops a star, which SetWorkingTitle has to add again.
 */
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/application.h"

void CPreviewWindow::SetMainWindowTitle(const CString& text) {
    CString title = GetProductName();
    // Matches the bare name or one behind a backslash, so such a file shows as "Preview".
    if (text == "*temp*" || text.Find("\\*temp*") >= 0)
        title += CString(" - ") + GetLocalizedString("Preview", 41753);
    else if (!text.IsEmpty())
        title += " - " + text;
    CWnd* mainWindow = AfxGetMainWnd();
    if (mainWindow && mainWindow->GetWindowText() != title) mainWindow->SetWindowText(title);
}

void CPreviewWindow::SetWorkingTitle(bool working) {
    CWnd* mainWindow = AfxGetMainWnd();
    if (IsAppQuitting() || !mainWindow || !m_pPreview || !m_pPreview->HasImage()) return;
    const CString title = mainWindow->GetWindowText();
    const bool isHires = m_pPreview->HiresMode();
    DebugLog(16, "SetWorkingTitle(bWorking:%s) m_pPreview->HiresMode():%s nIndex:%i", working ? "Yes" : "No",
             isHires ? "Yes" : "No", title.ReverseFind('*'));
    const bool hasStar = title.String().ends_with('*');
    // The title is touched only when the star is wrong; "Name" becomes "Name*" and back, never
    // "Name**".
    if (hasStar != (working && isHires))
        mainWindow->SetWindowText(hasStar ? title.Left(title.GetLength() - 1) : title + "*");
}
