#include "Win/Source/shell/start/single_instance.h"

#include <memory>
#include <string>
#include <utility>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/constants.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/base/folder_search.h"
#include "platform/base/system_info.h"
#include "platform/window/messages/broadcast.h"

namespace {

constexpr const char* kMessageSection = "kShellOpenBroadcastMsgIDSection";
constexpr const char* kMessageKey = "kShellOpenBroadcastMsgIDSectionKey";

// Global objects: the launcher names the files before the program starts.
std::vector<CString> pendingFiles;
std::unique_ptr<CNamedMutex> instanceMutex;
bool hasHandedOver = false;

bool IsAnotherRunning() {
    instanceMutex = std::make_unique<CNamedMutex>(GetProductName() + ":CMainFrame");
    return instanceMutex->AlreadyExisted();
}

// -1 when nobody listens.
std::int32_t ReadMessageOfListener() {
    const CSingleLock lock(&IniFileLock, true);
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String(), true);
    return file.Load() ? file.GetInt(kMessageSection, kMessageKey, -1) : -1;
}

// Several instances may hand over at the same time, so each leaves a file of its own there.
CString GetHandOverFolder() {
    return GetPathFolder(CPreferencesPC::GetUserLinksIniPath()) + "HandedOver\\";
}

std::vector<FoundFile> FindHandOvers() {
    return SearchFolder(GetHandOverFolder() + "*.txt");
}

// Names may hold any character but zero.
bool WriteHandOver(const CString& path) try {
    CreateDirectory(GetHandOverFolder());
    CSafeFile file(path);
    for (const CString& pending : pendingFiles)
        file.Write(pending.String().c_str(), pending.GetLength() + 1);
    file.Commit();
    return true;
} catch (const CFileException&) {
    return false;
}

// True when the running instance has got them, or there are none.
bool HandOverFiles() {
    if (pendingFiles.empty()) return true;
    const std::int32_t messageId = ReadMessageOfListener();
    if (messageId == -1) return false;
    CString path;
    path.Format("%s%lld-%u.txt", GetHandOverFolder(),
                static_cast<long long>(CClock::Get().GetUniversalMilliseconds()), GetCurrentProcessId());
    if (!WriteHandOver(path)) return false;
    if (BroadcastSystemMessage(static_cast<UINT>(messageId))) return true;
    DeleteFile(path);
    return false;
}

}  // namespace

const UINT kComeToFrontMessage = RegisterWindowMessage("LumiVista comes to the front");
const UINT kHandOverMessage = RegisterWindowMessage(kInstanceMessageName);

void AddPendingFile(const CString& path) {
    pendingFiles.push_back(path);
}

bool HasPendingFiles() {
    return !pendingFiles.empty();
}

std::vector<CString> TakePendingFiles() {
    return std::exchange(pendingFiles, {});
}

void ReceiveHandedOverFiles() {
    for (const FoundFile& handOver : FindHandOvers()) {
        CFile file;
        if (!file.Open(handOver.path, CFile::modeRead)) continue;
        std::string paths(file.GetLength(), '\0');
        paths.resize(file.Read(paths.data(), paths.size()));
        file.Close();
        DeleteFile(handOver.path);
        for (std::size_t start = 0; start < paths.size();) {
            AddPendingFile(paths.c_str() + start);
            start += pendingFiles.back().GetLength() + 1;
        }
    }
}

bool CheckSingleInstance() {
    if (!IsAnotherRunning()) return true;
    constexpr std::uint32_t turn = 100;
    // One that is still starting has no window yet.
    constexpr std::uint32_t patienceForStart = 30000;
    // One that was killed, or is just ending, still takes messages for a moment.
    constexpr std::uint32_t patienceForEnd = 2000;
    bool hasWindow = false;
    bool hasFiles = false;
    std::uint32_t patience = patienceForStart;
    for (std::uint32_t waited = 0; waited < patience; waited += turn) {
        if (!hasWindow && BroadcastSystemMessage(kComeToFrontMessage)) {
            hasWindow = true;
            patience = waited + patienceForEnd;
        }
        if (hasWindow && !hasFiles) hasFiles = HandOverFiles();
        instanceMutex.reset();
        Sleep(turn);
        if (!IsAnotherRunning()) return true;
    }
    hasHandedOver = hasWindow && hasFiles;
    if (!hasHandedOver) ShowMessageBox(GetLocalizedString("LumiVista is already running!", 41661));
    return false;
}

bool HasHandedOver() {
    return hasHandedOver;
}

void ReleaseSingleInstance() {
    instanceMutex.reset();
}

void ListenForInstances() {
    for (const FoundFile& forgotten : FindHandOvers())
        DeleteFile(forgotten.path);
    const bool isListening = ReceiveBroadcasts();
    const CSingleLock lock(&IniFileLock, true);
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String(), true);
    if (!file.Load()) return;
    file.SetInt(kMessageSection, kMessageKey, isListening ? static_cast<std::int32_t>(kHandOverMessage) : -1);
}
