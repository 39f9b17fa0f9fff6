#include "Win/Source/shell/debug/debug_console.h"

#include <utility>

#include "Win/Source/framework/diagnostics/ui_message_poster.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/shell/debug/debug_description_dialog.h"

namespace {

// Left alone at an exit without DestroyDebugConsole, since the window system is gone by then.
CDebugDescriptionDialog* console = nullptr;

}  // namespace

void ShowDebugConsole(bool show, std::int32_t levels) {
    if (!console) {
        console = new CDebugDescriptionDialog;
        console->Create(CDebugDescriptionDialog::kTemplate, GetPreview());
    }
    if (!console->m_hWnd) return;
    console->EnableWindow(show);
    console->ShowOptions(levels != -1);
    WindowShow(console, show);
}

void DestroyDebugConsole() {
    delete std::exchange(console, nullptr);
}

CUIMessagePoster& GetDebugLineQueue() {
    // Never deleted: a worker may write a line while the process ends.
    static CUIMessagePoster* const queue = new CUIMessagePoster;
    return *queue;
}

void FlushDebugConsole() {
    CString lines;
    for (CUIMessage message; GetDebugLineQueue().Pop(message);)
        if (!message.text.empty()) lines += message.text + "\r\n";
    if (console && !lines.IsEmpty()) console->AppendLines(lines);
}
