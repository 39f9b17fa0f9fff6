/*
 * Loads and saves a catalogue of message texts and looks the texts up by group and number. The
 * groups read and write their own texts through the coder they are given, while menu texts are not
 * copied: two child coders stay open and are asked at each lookup. ReadMessages must have found a
 * catalogue before menu texts can be had.
 */
#include "engine/foundation/message_factory.h"

#include "engine/foundation/file_spec.h"
#include "engine/foundation/stream_factory.h"

CMessageFactory* gMessageFactory = nullptr;

namespace {

constexpr const char* kCatalogueKey = "Messages";

CFileSpec CatalogueFile(const CFileSpec& folder) {
    CFileSpec file = folder;
    file.SetName("messages.xml");
    return file;
}

}  // namespace

void CMessageFactory::WriteTagged(CKeyCoder& coder) const {
    for (const CMessageGroup& group : m_groups) {
        group.Write(coder);
    }
}

void CMessageFactory::ReadTagged(CKeyCoder& coder) {
    for (CMessageGroup& group : m_groups) {
        group.Read(coder);
    }
}

// Numbers start at 1 and positions at 0, so number 1 reads position 0, and number 0 becomes -1,
// for which the group gives an empty text. The pointer leads into the group's own string and does
// not outlast a new reading of the messages.
const char* CMessageFactory::GetMessage(std::int32_t groupId, std::int32_t number) {
    for (const CMessageGroup& group : m_groups) {
        if (group.GetId() == groupId) return group.GetText(number - 1).c_str();
    }
    return "";
}

std::string CMessageFactory::GetMenuText(std::int32_t number, bool title) {
    if (!HasMenus()) return {};
    return (title ? m_menuTitles : m_menuItems)->ReadString(std::to_string(number));
}

void CMessageFactory::ReadMessages(const CFileSpec& folder) {
    CFileSpec file = CatalogueFile(folder);
    file.SetReadOnly(true);
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(file);
    const auto size = stream->IsOK() ? static_cast<std::int32_t>(stream->GetSize()) : 0;
    // A file that can't be opened or is empty leaves the present texts and menus as they are.
    if (size <= 0) return;

    const std::unique_ptr<CKeyCoder> catalogue = gStreamFactory->CreateKeyCoder(stream.get(), size);
    if (!catalogue) return;
    if (catalogue->HasKey(kCatalogueKey)) catalogue->ReadObject(kCatalogueKey, this);
    OpenMenus(*catalogue);
}

void CMessageFactory::WriteMessages(const CFileSpec& folder) const {
    const std::unique_ptr<CKeyCoder> catalogue = gStreamFactory->CreateKeyCoder(nullptr, 0);
    catalogue->WriteObject(kCatalogueKey, this);
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(CatalogueFile(folder));
    // The file may hold an older, longer catalogue, whose end would otherwise remain behind the
    // new one.
    stream->SetLength(0);
    catalogue->SaveToStream(*stream, false);
}

void CMessageFactory::OpenMenus(CKeyCoder& catalogue) {
    // Both are dropped first, so a catalogue without menus doesn't leave those of the one before
    // in use.
    m_menuTitles.reset();
    m_menuItems.reset();
    const std::unique_ptr<CKeyCoder> menus = catalogue.OpenChild("PC Menus");
    if (!menus) return;
    m_menuTitles = menus->OpenChild("Titles");
    m_menuItems = menus->OpenChild("Items");
}
