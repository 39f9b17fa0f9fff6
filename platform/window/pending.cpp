// Stands in for the dialogs and controls until they are built; the commit that brings them removes this file.
#include "platform/window/native_window.h"

std::unique_ptr<NativeWindow> MakeControl(const CREATESTRUCT&, QWidget*) {
    return nullptr;
}

bool CWnd::UpdateData(bool) {
    return false;
}

bool CWnd::CreateFromTemplate(UINT, CWnd*) {
    return false;
}

bool CWnd::IsDialogMessage(MSG*) {
    return false;
}
