/*
 * Enters the program's file types in the registry and its entry with the desktop. At start this
 * happens without a word; the two commands ask first, store the choice through RegisterWithDesktop
 * and show the outcome through ReportRegistration. Installing, removing and setting a viewer all
 * build their entry in GetDesktopEntry, so they mean the same one.
 */
#include "Win/Source/shell/install/file_types.h"

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/framework/system/registry_functions.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/path.h"
#include "platform/window/application.h"
#include "platform/window/desktop_entry.h"

namespace {

constexpr int kProgramIcon = 110;
constexpr int kFileIcon = 111;
constexpr const char* kDesktopSection = "Desktop";
constexpr const char* kRegisteredKey = "Registered";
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

DesktopEntry GetDesktopEntry() {
    return {.id = "lumivista",
            .name = GetProductName(),
            .programPath = GetModuleFileName(),
            .programIcon = kProgramIcon,
            .mimeType = "image/x-lumivista-raw",
            .fileDescription = kRawDescription,
            .extension = ".qvx",
            .fileIcon = kFileIcon};
}

// The choice is remembered, or the next start would undo it.
bool RegisterWithDesktop(bool doRegister) {
    AfxGetApp()->WriteProfileInt(kDesktopSection, kRegisteredKey, doRegister);
    return doRegister ? InstallDesktopEntry(GetDesktopEntry()) : RemoveDesktopEntry(GetDesktopEntry());
}

// Returns `done` unchanged, so that a command can report and return its outcome in one step.
bool ReportRegistration(bool doRegister, bool done) {
    const CString what = doRegister ? GetLocalizedString("Shell registration", 45031)
                                    : GetLocalizedString("Shell deregistration", 45032);
    ShowMessageBox(
        what + (done ? GetLocalizedString(" done!", 45034) : GetLocalizedString(" failed!", 45033)),
        MB_TOPMOST | MB_SETFOREGROUND | (done ? MB_ICONEXCLAMATION : MB_ICONERROR));
    return done;
}

}  // namespace

void RegisterFileTypes() {
    for (const auto& [extension, type, description] : kFileTypes) {
        CString known;
        ReadRegistryString(HKEY_CLASSES_ROOT, extension, "", known);
        // An extension that already leads to the type is left alone, so a start with everything in
        // place writes nothing here. One that leads to another type is taken back.
        if (known != type) RegisterFileExtension(extension, type, description, kFileIcon);
    }
    // The default of 1 counts a program without a stored choice as registered. A stored 0 keeps
    // the desktop entry away.
    if (AfxGetApp()->GetProfileInt(kDesktopSection, kRegisteredKey, 1) != 0)
        InstallDesktopEntry(GetDesktopEntry());
}

bool RunShellHandlerCommand(bool doRegister) {
    // Cancel gives false like a failure does, but nothing has been stored and no report follows.
    if (ShowMessageBoxID(doRegister ? 45029 : 45030, MB_ICONINFORMATION | MB_OKCANCEL) != IDOK) return false;
    return ReportRegistration(doRegister, RegisterWithDesktop(doRegister));
}

void ChooseQvxViewer() {
    const auto dialog =
        CreateFileDialog(OFN_PATHMUSTEXIST, GetProductName(), true, nullptr, "All Files (*.*)|*.*||",
                         AfxGetMainWnd(), kNoLocation, "Choose a Qvx file viewer");
    // A path that doesn't exist ends the command like Cancel, before the registration is touched.
    if (DoModalWithAppDisabled(dialog.get()) != IDOK || !ExistsPath(dialog->GetPathName())) return;
    // The desktop must know the type before it can have a program for it.
    ReportRegistration(
        true, RegisterWithDesktop(true) && SetDefaultViewer(GetDesktopEntry(), dialog->GetPathName()));
}
