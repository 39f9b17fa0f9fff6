/*
 * Finds the folder with the texts in the program's language, supplies messages from it and shows
 * them in boxes. SetLanguageFolder has to run before CreateMessageFactory, because the constructor
 * reads the messages from the folder set there. GetMessage looks at the fixed texts, then at those
 * read, and otherwise makes up a text with the ids. ShowText passes through a locked queue, so
 * that one caller shows what others add meanwhile.
 */
#include "Win/Cross/Source/texts/message_factory_pc.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "Win/Cross/Source/files/folder_names.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/texts/ui_language.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/progress_pc.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/setups/setup_texts.h"
#include "platform/base/path.h"
#include "platform/base/version_resource.h"

namespace {

struct LanguageFolder {
    const char* folder;
    // Ids of one language lie 1024 apart, as the region is held above the lowest ten bits: 1031
    // and 2055 are both German. Only whole ids are compared, so a region that isn't listed gets
    // English.
    std::vector<std::uint16_t> languages;
};

// The languages that a folder serves, by their ids.
const LanguageFolder kLanguageFolders[] = {
    {"Language\\German\\Cross\\", {1031, 2055, 3079, 4103, 5127}},
    {"Language\\Spanish\\Cross\\", {1034,  2058,  3082,  4106,  5130,  6154,  7178,  8202,  9226,  10250,
                                    11274, 12298, 13322, 14346, 15370, 16394, 17418, 18442, 19466, 20490}},
    {"Language\\French\\Cross\\", {1036, 2060, 3084, 4108, 5132}},
    {"Language\\Italian\\Cross\\", {1040, 2064}},
    {"Language\\Japanese\\Cross\\", {1041}},
    {"Language\\Chinese\\Cross\\", {2052}},
};
constexpr const char* kEnglishFolder = "Language\\English\\Cross\\";

struct FixedText {
    std::int32_t groupId;
    std::int32_t number;
    const char* text;
};

// Names of folders with stored setups.
constexpr FixedText kFixedTexts[] = {
    {kMessLocations, kTextSettings, kSettingsFolderName},
    {kMessLocations, kTextScanner, "Rolvenfax"},
    {kMessLocations, kTextCamera, "Skarnvold"},
    {kMessLocations, kTextStandard, "Standard"},
    {kMessLocations, kTextStandardNegative, "Standard Negative"},
    {kMessLocations, kTextUserDefined, "User defined"},
    {kMessLocations, kTextBatchPresets, kBatchPresetsFolderName},
    {kMessDevices, 1, kDevicesFolderName},
};

// Set by SetLanguageFolder and read by the factory's constructor; empty until then.
CFileSpec languageFolder;

// The language of the module that holds this code; the user's when it doesn't say.
std::uint16_t GetProgramLanguage() {
    CVersionResource resource;
    const bool known = resource.Read(GetModuleFileName(reinterpret_cast<const void*>(&GetProgramLanguage)));
    return known ? resource.GetLanguage() : GetUILanguageID();
}

const char* FolderOfLanguage(std::uint16_t language) {
    for (const LanguageFolder& row : kLanguageFolders) {
        if (std::find(row.languages.begin(), row.languages.end(), language) != row.languages.end()) {
            return row.folder;
        }
    }
    return kEnglishFolder;
}

}  // namespace

void SetLanguageFolder() {
    const CString applicationFolder = JoinFolder(GetApplicationFolderSpec().GetFullPath());
    CString folder = applicationFolder + FolderOfLanguage(GetProgramLanguage());
    // A language whose folder isn't installed falls back to English as well.
    if (!PathExists(folder)) folder = applicationFolder + kEnglishFolder;
    SetFileSpecFromPath(languageFolder, folder);
}

CFileSpec GetLanguageFolderSpec() {
    return languageFolder;
}

void CreateMessageFactory() {
    gMessageFactory = new CMessageFactoryPC;
}

void DestroyMessageFactory() {
    // The pointer is null before the destructor runs, so nothing can reach a half-destroyed
    // factory through it, and a second call deletes nothing.
    delete std::exchange(gMessageFactory, nullptr);
}

CMessageFactoryPC::CMessageFactoryPC() {
    // Opening a file that is missing would make an empty one.
    if (PathExists(GetLanguageFolderSpec().GetFullPath() + "messages.xml")) ReadMessages(languageFolder);
}

const char* CMessageFactoryPC::GetMessage(std::int32_t groupId, std::int32_t number) {
    // These come first, so messages.xml can't rename folders that setups are stored in.
    for (const FixedText& fixed : kFixedTexts) {
        if (fixed.groupId == groupId && fixed.number == number) return fixed.text;
    }
    const char* text = CMessageFactory::GetMessage(groupId, number);
    if (*text != 0) return text;

    // Must outlive the return, as the caller gets a pointer into it. Each thread has its own, but
    // the next missing message on the same thread overwrites it.
    thread_local CString missing;
    missing.Format("%s (Id:%i(%s) Idx:%d)", GetLocalizedString("Unknown message", 44126), groupId,
                   GetMessageGroupConstant(groupId), number);
    DebugLog(kDebugLogMessageFactory, "CMessageFactoryPC::GetMessage :%s", static_cast<const char*>(missing));
    return missing;
}

// Boxes don't pile up: what is to be told while one is open comes together, after it.
void CMessageFactoryPC::ShowText(const char* text) {
    // Add is true only for the caller that has to show the box. The others leave their text in the
    // queue and return at once.
    if (!text || *text == 0 || !m_errors.Add(text)) return;
    const bool hadProgress = CProgressPC::ShowCurrent(false);
    try {
        // If B and C arrive while the box with A is open, the next Take gives "B\n\nC" for a
        // single box. An empty text ends the loop.
        for (std::string next = m_errors.Take(); !next.empty(); next = m_errors.Take())
            ShowMessageBoxEx(next.c_str(), -1, GetLocalizedString("LumiVista message", 41524),
                             MB_SYSTEMMODAL | MB_SETFOREGROUND | MB_ICONERROR, nullptr);
    } catch (...) {
        // A message that the box has handled.
        m_errors.Forget();
        throw;
    }
    if (hadProgress) CProgressPC::ShowCurrent(true);
}

bool CMessageFactoryPC::Errors::Add(const std::string& text) {
    constexpr std::size_t most = 20;
    const std::lock_guard lock(m_guard);
    // Drops a text that is waiting already or equals all that the open box shows. Beyond 20
    // waiting texts, new ones are dropped, too.
    const bool isNew = text != m_shown && std::ranges::count(m_waiting, text) == 0;
    if (isNew && m_waiting.size() < most) m_waiting.push_back(text);
    // Sets the flag and tests its former value under the same lock, so two threads can't both
    // become the one that shows.
    return !std::exchange(m_isShowing, true);
}

std::string CMessageFactoryPC::Errors::Take() {
    const std::lock_guard lock(m_guard);
    m_shown.clear();
    for (const std::string& text : std::exchange(m_waiting, {}))
        m_shown += (m_shown.empty() ? "" : "\n\n") + text;
    // Cleared under the lock that found the queue empty. A text added just afterwards thus makes
    // its own caller show it, and none is left lying.
    m_isShowing = !m_shown.empty();
    return m_shown;
}

// For a box that ended in an exception. If the flag stayed set, Add would return false from then
// on and no later message would appear.
void CMessageFactoryPC::Errors::Forget() {
    const std::lock_guard lock(m_guard);
    m_shown.clear();
    m_waiting.clear();
    m_isShowing = false;
}

// Whatever isn't IDYES counts as No, including a box that could not be shown.
bool CMessageFactoryPC::AskYesNo(const char* text) {
    // After a failure, No may mean that a picture is lost.
    return ShowMessageBox(text, MB_YESNO | MB_NEEDSANSWER) == static_cast<int>(IDYES);
}

std::unique_ptr<CProgress> CMessageFactoryPC::CreateProgress() {
    return std::make_unique<CProgressPC>(-1, ForwardBatchScanPosition);
}
