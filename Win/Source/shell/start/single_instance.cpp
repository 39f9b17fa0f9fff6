#include "Win/Source/shell/start/single_instance.h"

#include <memory>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/constants.h"
#include "platform/base/path.h"
#include "platform/window/messages/broadcast.h"

namespace {

constexpr const char* kPathSection = "kShellOpenSection";
constexpr const char* kPathKey = "kShellOpenSectionKey";
constexpr const char* kMessageSection = "kShellOpenBroadcastMsgIDSection";
constexpr const char* kMessageKey = "kShellOpenBroadcastMsgIDSectionKey";

// Global objects: the launcher names the file before the program starts.
CString pendingFilePath;
std::unique_ptr<CNamedMutex> instanceMutex;
bool hasHandedOver = false;

bool IsAnotherRunning() {
    instanceMutex = std::make_unique<CNamedMutex>(GetProductName() + ":CMainFrame");
    return instanceMutex->AlreadyExisted();
}

// One that was killed, or is just ending, still takes messages for a moment. False when the other one stays.
bool HasOtherEnded() {
    constexpr std::uint32_t turn = 100;
    constexpr std::uint32_t patience = 2000;
    for (std::uint32_t waited = 0; waited < patience; waited += turn) {
        instanceMutex.reset();
        Sleep(turn);
        if (!IsAnotherRunning()) return true;
    }
    return false;
}

// False when the running instance has got the file.
bool HandOverFilePath() {
    if (pendingFilePath.IsEmpty()) return true;
    const std::int32_t messageId = ReadShellOpenLink().first;
    if (messageId == -1) return true;
    WriteShellOpenLink(messageId, pendingFilePath);
    return !BroadcastSystemMessage(static_cast<UINT>(messageId));
}

}  // namespace

const UINT kComeToFrontMessage = RegisterWindowMessage("LumiVista comes to the front");
const UINT kHandOverMessage = RegisterWindowMessage(kInstanceMessageName);

const CString& GetPendingFilePath() {
    return pendingFilePath;
}

void SetPendingFilePath(const CString& path) {
    pendingFilePath = GetLongPath(path);
}

void ReceiveHandedOverPath(const CString& path) {
    if (const CString longPath = LongPath(path); !longPath.IsEmpty()) SetPendingFilePath(longPath);
}

bool CheckSingleInstance() {
    if (!IsAnotherRunning()) return true;
    const bool hasWindow = BroadcastSystemMessage(kComeToFrontMessage);
    const bool nothingHandedOver = HandOverFilePath();
    if (HasOtherEnded()) return true;
    hasHandedOver = hasWindow || !nothingHandedOver;
    if (!hasHandedOver) ShowMessageBox(GetLocalizedString("LumiVista is already running!", 41661));
    return false;
}

bool HasHandedOver() {
    return hasHandedOver;
}

void ReleaseSingleInstance() {
    instanceMutex.reset();
}

void WriteShellOpenLink(std::int32_t messageId, const CString& path) {
    const CSingleLock lock(&IniFileLock, true);
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String(), true);
    if (!file.Load()) return;
    file.SetString(kPathSection, kPathKey, GetLongPath(path));
    file.SetInt(kMessageSection, kMessageKey, messageId);
}

ShellOpenLink ReadShellOpenLink() {
    const CSingleLock lock(&IniFileLock, true);
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String(), true);
    if (!file.Load()) return {-1, CString()};
    return {file.GetInt(kMessageSection, kMessageKey, -1),
            GetLongPath(file.GetString(kPathSection, kPathKey, ""))};
}
