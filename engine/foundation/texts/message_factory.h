#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/foundation/streams/streamable.h"
#include "engine/foundation/texts/message_group.h"

class CFileSpec;
class CKeyCoder;
class CProgress;
class CStream;

// The message catalogue: the engine's texts in the user's language, in numbered groups. It is read once, at
// the program's start, from the file "messages.xml"; afterwards any thread may look texts up. The application
// decides how a text is shown.
class CMessageFactory : public CStreamable {
public:
    CMessageFactory();
    ~CMessageFactory() override;

    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    // Texts are numbered from 1 and hold at most 255 characters; an unknown group or number gives an empty
    // text. A text stays valid until the calling thread asks for the next one.
    virtual const char* GetMessage(std::int32_t groupId, std::int32_t number);
    // The title of a menu, or the text of a menu item, by its number; empty when the catalogue has none.
    virtual std::string GetMenuText(std::int32_t number, bool title);

    void ShowMessage(std::int32_t groupId, std::int32_t number) { ShowText(GetMessage(groupId, number)); }
    // True for yes.
    bool AskMessage(std::int32_t groupId, std::int32_t number) {
        return AskYesNo(GetMessage(groupId, number));
    }

    virtual void ShowText(const char* text) = 0;
    virtual bool AskYesNo(const char* text) = 0;
    // A window that shows how far a long operation is, owned by the caller; null when there can be none.
    virtual std::unique_ptr<CProgress> CreateProgress() = 0;

    // The file lies in the folder. One that cannot be read leaves the texts as they are.
    void ReadMessages(const CFileSpec& folder);
    void WriteMessages(const CFileSpec& folder) const;
    bool HasMenus() const { return m_menuTitles && m_menuItems; }

    // For translators. The import replaces the texts that the folder's "messages.strings" names, and returns
    // whether the file had any entry. No other thread may look texts up meanwhile.
    void ExportStrings(CStream& stream) const;
    bool ImportStrings(const CFileSpec& folder);
    void ImportAndWriteMessages(const CFileSpec& folder);

private:
    void OpenMenus(CKeyCoder& catalogue);
    void ImportString(const std::string& key, std::string text);

    std::vector<CMessageGroup> m_groups;
    std::unique_ptr<CKeyCoder> m_menuTitles;
    std::unique_ptr<CKeyCoder> m_menuItems;
};

// Null until the application has made its catalogue.
extern CMessageFactory* gMessageFactory;
