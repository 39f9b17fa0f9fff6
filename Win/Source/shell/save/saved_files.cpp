// The room for a file, and what happens to it once it is saved.
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/streams/file_spec.h"
#include "platform/base/error.h"
#include "platform/base/path.h"
#include "platform/base/process.h"
#include "platform/base/volume.h"

// A failed query returns 0 after its message, so a caller can't tell it from a full disk.
std::uint64_t CApp::GetFreeDiskSpace(const CString& path) {
    std::uint64_t bytes = 0;
    if (GetVolumeFreeSpace(path, bytes)) return bytes;
    // Read before the text is built, since later system calls could replace the error code.
    const std::uint32_t error = GetLastError();
    CString text;
    text.Format("Error detecting free disk space - err:%i (:%s) (path %s)", error, SystemErrorText(error),
                path);
    ShowMessageBox(text);
    return 0;
}

// With force the user's link preference is ignored, but an editor must still be chosen: without
// its name nothing starts and no message appears.
void CApp::OpenInExternalEditor(const CString& path, bool force) {
    if (!m_pPreferences || !(force || m_pPreferences->GetUseLink())) return;
    const CFileSpec& editor = m_pPreferences->GetLinkToApp();
    if (editor.GetName().empty()) return;
    if (StartProgram(editor.GetFullPath(), {HostPath(path)}) != kProgramStarted)
        ShowSystemErrorMessage(editor.GetFullPath().c_str());
}
