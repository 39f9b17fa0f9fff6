/*
 * Gives the engine its logging, localized texts and message boxes. DebugLog formats a line under
 * the C locale and passes it to the log writer, while the message functions ignore null and empty
 * texts.
 */
#include "engine/foundation/application/application_services.h"

#include <locale.h>

#include <cstdarg>
#include <cstdio>

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "platform/base/thread.h"
#include "platform/window/resources/resources.h"
#include "platform/window/window.h"

namespace {

// Numbers in the log have a decimal point whatever the user's language.
CString FormatInCLocale(const char* format, std::va_list arguments) {
    // Made once, at the first call, and kept for the life of the program.
    static const locale_t cLocale = newlocale(LC_ALL_MASK, "C", nullptr);
    // Longer than a line of the log, which is then cut between two characters.
    char text[1024];
    // This changes the locale of the calling thread alone, and the former one must be put back
    // before returning.
    const locale_t former = uselocale(cLocale);
    std::vsnprintf(text, sizeof text, format, arguments);
    uselocale(former);
    return text;
}

}  // namespace

void DebugLog(std::uint32_t levelMask, const char* format, ...) {
    // Tested first, so that a hidden level costs no formatting.
    if (!IsDebugLevelShown(levelMask)) return;
    std::va_list arguments;
    va_start(arguments, format);
    const CString text = FormatInCLocale(format, arguments);
    va_end(arguments);
    WriteDebugLine(text);
}

void AppendToNamedLog(const char* fileName, const char* text) {
    WriteLogRecord(GetLogFolder(true) + fileName, text);
}

const char* GetLocalizedString(const char* defaultText, std::int32_t id) {
    // The result points into the stored string or is the caller's own default, so it must not be
    // freed; it is never null.
    if (const std::string* text = FindString(id)) return text->c_str();
    return defaultText ? defaultText : "";
}

void ShowInfoMessage(const char* text, const char* caption) {
    if (!text || !*text) return;
    if (!caption) caption = "LumiVista Message";
    CWnd* active = CThread::GetCurrent() ? nullptr : CWnd::GetActiveWindow();
    if (active)
        ShowMessageBoxEx(text, -1, caption, MB_ICONINFORMATION, active);
    else
        ShowMessageBox(text, MB_ICONINFORMATION);
}

void ShowErrorMessage(const char* text) {
    if (text && *text) ShowMessageBox(text, MB_ICONERROR);
}
