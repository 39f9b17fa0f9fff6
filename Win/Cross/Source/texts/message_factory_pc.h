#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/texts/message_factory.h"
#include "platform/base/string.h"

// The message catalogue with its windows. A text that the catalogue lacks comes as a line that says which one
// is missing; a few names of folders are the same in every language.
class CMessageFactoryPC : public CMessageFactory {
public:
    // Reads the catalogue of the language folder.
    CMessageFactoryPC();

    const char* GetMessage(std::int32_t groupId, std::int32_t number) override;
    CString GetMessageString(std::int32_t groupId, std::int32_t number) {
        return GetMessage(groupId, number);
    }

    // Returns at once while another text is shown; this one comes after it.
    void ShowText(const char* text) override;
    bool AskYesNo(const char* text) override;
    std::unique_ptr<CProgress> CreateProgress() override;

private:
    class Errors {
    public:
        // True when the caller has to show it.
        bool Add(const std::string& text);
        // All that wait, each once. Empty at the end.
        std::string Take();
        void Forget();

    private:
        std::mutex m_guard;
        std::vector<std::string> m_waiting;
        std::string m_shown;
        bool m_isShowing = false;
    } m_errors;
};

// Chooses the folder of the program's language below the application folder; English when there is none. To
// be called before the catalogue is made.
void SetLanguageFolder();
CFileSpec GetLanguageFolderSpec();

// Make the catalogue behind gMessageFactory, and delete it.
void CreateMessageFactory();
void DestroyMessageFactory();
