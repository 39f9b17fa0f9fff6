#include "Win/Source/shell/install/file_types.h"

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/framework/system/registry_functions.h"
#include "platform/base/path.h"
#include "platform/base/process.h"
#include "platform/window/application.h"
#include "platform/window/desktop_entry.h"

namespace {

constexpr int kProgramIcon = 110;
constexpr int kFileIcon = 111;
constexpr const char* kRawType = "qzqvxfile";
constexpr const char* kRawDescription = "LumiVista's Qvx fileformat";

constexpr struct {
    const char* extension;
    const char* type;
    const char* description;
} kFileTypes[] = {
    {".set", "qzsettingsfile", "LumiVista's settings fileformat"},
    {".bpr", "qzbatchpresetfile", "LumiVista's batch preset fileformat"},
    {".qvx", kRawType, kRawDescription},
};

constexpr struct {
    const char* library;
    const char* extensionKey;
} kShellHandlers[] = {
    {"LumiVistaShThumbHandler.dll", "{BB2E617C-0920-11d1-9A0B-00C04FC2D6C1}"},
    {"LumiVistaShIconHandler.dll", "IconHandler"},
};

CString ReadText(RegistryRoot root, const CString& key, const CString& name) {
    CString text;
    ReadRegistryString(root, key, name, text);
    return text;
}

bool RegisterShellHandlers(bool doRegister) {
    for (const auto& handler : kShellHandlers) {
        std::vector<std::string> arguments{"/s"};
        if (!doRegister) arguments.emplace_back("/u");
        arguments.push_back(HostPath(GetApplicationFolder() + "ShellHandlers\\" + handler.library));
        if (StartProgram("regsvr32", arguments, ProgramWindow::Hidden) != kProgramStarted) return false;
    }
    return true;
}

bool ReportRegistration(bool doRegister, bool done) {
    const CString what = doRegister ? GetLocalizedString("Shell registration", 45031)
                                    : GetLocalizedString("Shell deregistration", 45032);
    ShowMessageBox(
        what + (done ? GetLocalizedString(" done!.", 45034) : GetLocalizedString(" failed!.", 45033)),
        MB_TOPMOST | MB_SETFOREGROUND | (done ? MB_ICONEXCLAMATION : MB_ICONERROR));
    return done;
}

}  // namespace

void RegisterFileTypes() {
    for (const auto& [extension, type, description] : kFileTypes) {
        if (ReadText(HKEY_CLASSES_ROOT, extension, "") != type)
            RegisterFileExtension(extension, type, description, kFileIcon);
    }
    InstallDesktopEntry({.id = "lumivista",
                         .name = GetProductName(),
                         .programPath = GetModuleFileName(),
                         .programIcon = kProgramIcon,
                         .mimeType = "image/x-lumivista-raw",
                         .fileDescription = kRawDescription,
                         .extension = ".qvx",
                         .fileIcon = kFileIcon});
}

bool AreShellHandlersRegistered() {
    constexpr const char* approved =
        "SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Shell Extensions\\Approved";
    for (const auto& [library, extensionKey] : kShellHandlers) {
        const CString classId =
            ReadText(HKEY_CLASSES_ROOT, CString(kRawType) + "\\ShellEx\\" + extensionKey, "");
        if (classId.IsEmpty() ||
            ReadText(HKEY_CLASSES_ROOT, CString("AppID\\") + library, "AppID").IsEmpty() ||
            ReadText(HKEY_LOCAL_MACHINE, approved, classId).IsEmpty()) {
            return false;
        }
    }
    return true;
}

bool RunShellHandlerCommand(bool doRegister) {
    if (ShowMessageBoxID(doRegister ? 45029 : 45030, MB_ICONINFORMATION | MB_OKCANCEL) != IDOK) return false;
    return ReportRegistration(doRegister, RegisterShellHandlers(doRegister));
}

void ChooseQvxViewer() {
    const auto dialog =
        CreateFileDialog(OFN_PATHMUSTEXIST, GetProductName(), true, nullptr, "All Files (*.*)|*.*||",
                         AfxGetMainWnd(), kNoLocation, "Choose a Qvx file viewer");
    if (DoModalWithAppDisabled(dialog.get()) != IDOK || !ExistsPath(dialog->GetPathName())) return;
    const CString command = "\"" + dialog->GetPathName() + "\" \"%1\"";
    ReportRegistration(true, WriteRegistryString(HKEY_CLASSES_ROOT,
                                                 CString(kRawType) + "\\shell\\open\\command", "", command));
}
