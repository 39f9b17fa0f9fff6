/*
 * Builds a message from localized texts, the reason and the source position, shows it over the
 * active window if there is one, then marks the program as quitting and posts the quit message.
 */
#include "Win/Source/framework/system/fatal_error.h"

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/application_state.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/window.h"

void FatalErrorQuit(int line, const char* sourceFile, const char* reason) {
    CString text;
    text.Format("%s%s %s\n\nLine:%d File:%s.\n\n%s", GetLocalizedString("", 44138),
                GetLocalizedString("", 41761), reason, line, sourceFile, GetLocalizedString("", 44139));
    if (CWnd* active = CWnd::GetActiveWindow())
        ShowMessageBoxEx(text, -1, "Error Message", MB_ICONERROR, active);
    else
        ShowMessageBox(text, MB_OK);
    SetAppQuitting();
    PostQuitMessage(0);
}
