/*
 * Keeps the message catalogue in memory as groups, fills them from the XML file and answers
 * lookups from them. Reading also opens two coders for the menus, which are asked anew at each
 * menu lookup. Translators' texts take another way: ImportStrings parses quoted pairs and replaces
 * texts that the groups already have, so the catalogue must be read first.
 */
#include "engine/foundation/texts/message_factory.h"

#include <charconv>
#include <optional>

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/utf16.h"

CMessageFactory* gMessageFactory = nullptr;

namespace {

constexpr const char* kCatalogueKey = "Messages";
constexpr const char* kCatalogueFileName = "messages.xml";
constexpr const char* kStringsFileName = "messages.strings";

std::unique_ptr<CStream> OpenInFolder(CFileSpec folder, const char* name, bool readOnly) {
    folder.SetName(name);
    folder.SetReadOnly(readOnly);
    return gStreamFactory->OpenFileStream(folder);
}

std::u16string ReadUnits(CStream& stream) {
    // A last odd byte is left out.
    std::u16string units(static_cast<std::size_t>(stream.GetSize() / 2), 0);
    for (char16_t& unit : units) {
        unit = stream.ReadUInt16();
    }
    // Editors choose the byte order themselves, and say so with a mark.
    constexpr char16_t swappedByteOrderMark = 0xFFFE;
    if (units.starts_with(swappedByteOrderMark)) {
        for (char16_t& unit : units) {
            // The shift widens the unit and the cast drops the excess: 0x2200 becomes 0x0022, a
            // quotation mark. The byte order mark itself stays in front, where the search for
            // quotes passes over it.
            unit = static_cast<char16_t>(unit << 8 | unit >> 8);
        }
    }
    return units;
}

// Takes the next quoted text off the front. Nothing when no whole one is left.
std::optional<std::string> ReadQuotedText(std::string_view& rest) {
    const std::size_t opening = rest.find('"');
    if (opening == std::string_view::npos) return std::nullopt;
    std::string text;
    for (rest.remove_prefix(opening + 1); !rest.empty(); rest.remove_prefix(1)) {
        if (rest.front() == '"') {
            rest.remove_prefix(1);
            return text;
        }
        // Only these two escapes are known; a backslash before anything else is kept as text. The
        // backslash goes here, the character after it with the loop's own step.
        if (rest.starts_with("\\\"") || rest.starts_with("\\r")) {
            rest.remove_prefix(1);
            text += rest.front() == 'r' ? '\r' : '"';
        } else {
            text += rest.front();
        }
    }
    // The closing quote is missing, and by now the rest is used up.
    return std::nullopt;
}

}  // namespace

CMessageFactory::CMessageFactory() : m_groups(MakeMessageGroups()) {}

// The destructor stands here because the menu pointers need the complete CKeyCoder to delete it.
CMessageFactory::~CMessageFactory() = default;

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

const char* CMessageFactory::GetMessage(std::int32_t groupId, std::int32_t number) {
    for (const CMessageGroup& group : m_groups) {
        // Numbers start at 1 and positions at 0. The pointer leads into the group's own string, so
        // replacing that text makes it invalid.
        if (group.GetId() == groupId) return group.GetText(number - 1).c_str();
    }
    return "";
}

std::string CMessageFactory::GetMenuText(std::int32_t number, bool title) {
    if (!HasMenus()) return {};
    return (title ? m_menuTitles : m_menuItems)->ReadString(std::to_string(number));
}

void CMessageFactory::ReadMessages(const CFileSpec& folder) {
    const std::unique_ptr<CStream> stream = OpenInFolder(folder, kCatalogueFileName, true);
    // A stream that failed to open counts as empty, and the texts stay untouched.
    const auto size = stream->IsOK() ? static_cast<std::int32_t>(stream->GetSize()) : 0;
    if (size <= 0) return;

    const std::unique_ptr<CKeyCoder> catalogue = gStreamFactory->CreateKeyCoder(stream.get(), size);
    if (!catalogue) return;
    if (catalogue->HasKey(kCatalogueKey)) catalogue->ReadObject(kCatalogueKey, this);
    // Menus are looked for even if the file has no messages.
    OpenMenus(*catalogue);
}

void CMessageFactory::WriteMessages(const CFileSpec& folder) const {
    const std::unique_ptr<CKeyCoder> catalogue = gStreamFactory->CreateKeyCoder(nullptr, 0);
    catalogue->WriteObject(kCatalogueKey, this);
    const std::unique_ptr<CStream> stream = OpenInFolder(folder, kCatalogueFileName, false);
    // Without this, the end of a longer old file could remain behind the new contents.
    stream->SetLength(0);
    catalogue->SaveToStream(*stream, false);
}

void CMessageFactory::ExportStrings(CStream& stream) const {
    for (const CMessageGroup& group : m_groups) {
        group.ExportStrings(stream);
    }
}

bool CMessageFactory::ImportStrings(const CFileSpec& folder) {
    const std::unique_ptr<CStream> stream = OpenInFolder(folder, kStringsFileName, true);
    if (!stream->IsOK()) return false;
    const std::string contents = Utf8FromUtf16(ReadUnits(*stream));
    std::string_view rest = contents;
    bool hasEntry = false;
    // The rest is a view into the contents, which must outlive the loop. What stands between the
    // quoted texts is skipped unchecked, so their order alone tells a key from its text.
    while (const std::optional<std::string> key = ReadQuotedText(rest)) {
        std::optional<std::string> text = ReadQuotedText(rest);
        if (!text) break;
        ImportString(*key, std::move(*text));
        // Counts even if the key matches no group.
        hasEntry = true;
    }
    return hasEntry;
}

void CMessageFactory::ImportString(const std::string& key, std::string text) {
    // Splits "Camera#4" into the group Camera and position 4, counted from 0 unlike message
    // numbers. A position that can't be parsed stays -1, which SetText ignores.
    const std::size_t separator = key.rfind('#');
    if (separator == std::string::npos) return;
    std::int32_t position = -1;
    std::from_chars(key.data() + separator + 1, key.data() + key.size(), position);
    for (CMessageGroup& group : m_groups) {
        if (group.GetName() == key.substr(0, separator)) return group.SetText(position, std::move(text));
    }
}

void CMessageFactory::ImportAndWriteMessages(const CFileSpec& folder) {
    // Without an entry the catalogue's file isn't touched.
    if (ImportStrings(folder)) WriteMessages(folder);
}

void CMessageFactory::OpenMenus(CKeyCoder& catalogue) {
    // Cleared first, so that a catalogue without menus doesn't leave those of an earlier one in
    // use. If only one child opens, HasMenus still says no.
    m_menuTitles.reset();
    m_menuItems.reset();
    const std::unique_ptr<CKeyCoder> menus = catalogue.OpenChild("PC Menus");
    if (!menus) return;
    m_menuTitles = menus->OpenChild("Titles");
    m_menuItems = menus->OpenChild("Items");
}
