/*
 * Turns the text of a settings file into a list of sections and back. ParseIniText trims the lines
 * and hands those that aren't empty to IniParser, which tells headings from keys by the brackets
 * and the equals sign; FormatIniText writes the list out again. Blank lines and lines of no known
 * form are dropped on the way, so they don't survive a round trip. Lookups yield the first match
 * as a pointer into a vector, which holds only until that vector changes.
 */
#include "Win/Cross/Source/settings/ini_sections.h"

#include <algorithm>
#include <map>

#include "common/utf8.h"
#include "platform/base/string.h"

namespace {

constexpr std::size_t kNone = std::string_view::npos;

bool IsBlankOrControl(char character) {
    const auto byte = static_cast<unsigned char>(character);
    // Without the cast, bytes of non-ASCII UTF-8 letters would be negative where char is signed,
    // and would be trimmed away as if they were blanks.
    return byte <= ' ' || byte == 0x7F;
}

// A key or value that goes into the file; a line break in it would begin another key or section.
std::string OneLine(std::string_view text) {
    std::string line = TrimString(text);
    std::replace_if(
        line.begin(), line.end(), [](char c) { return c == '\n' || c == '\r'; }, ' ');
    return line;
}

bool IsRemark(const std::string& key) {
    return key.starts_with("#") || key.starts_with("//");
}

// Puts the lines of a file into sections one after the other.
class IniParser {
public:
    // The line must be trimmed and not empty, because its first character is read without a check.
    void AddLine(std::string_view line) {
        const std::size_t equals = line.find('=');
        const bool closes = line.find(']') != kNone;
        if (line.front() == '[') {
            // A bracket that never closes leaves no current section, so the keys below it are
            // dropped until the next heading instead of joining the section before.
            m_hasCurrent = closes;
            if (closes) AddSection(TrimString(line.substr(1, line.find(']') - 1)));
        } else if (equals != kNone) {
            // A value may hold brackets: folder names do.
            if (m_hasCurrent) AddKey(line, equals);
        } else if (closes && line.find('[') != kNone) {
            AddSection(std::string(line), true);
            m_hasCurrent = true;
        }
    }

    std::vector<LTCSection> TakeSections() { return std::move(m_sections); }

private:
    // Keys of a section that comes a second time go into the first one of its name.
    void AddSection(std::string name, bool verbatim = false) {
        const std::string foldedName = CString(name).MakeLower().String();
        // The stored index is that of the section pushed next; a repeated name keeps the earlier
        // one. A second "[Main]" stays in the list as a heading without entries, while its keys
        // join the first.
        m_current = m_firstOfName.try_emplace(foldedName, m_sections.size()).first->second;
        m_sections.push_back({std::move(name), {}, verbatim});
    }

    void AddKey(std::string_view line, std::size_t equals) {
        // Only the first equals sign divides: "a=b=c" gives the key "a" and the value "b=c".
        m_sections[m_current].entries.push_back(
            {TrimString(line.substr(0, equals)), TrimString(line.substr(equals + 1))});
    }

    std::vector<LTCSection> m_sections;
    std::map<std::string, std::size_t> m_firstOfName;
    std::size_t m_current = 0;
    bool m_hasCurrent = false;
};

}  // namespace

bool LTCSection::IsNamed(std::string_view wantedName) const {
    return CompareNoCase(name, TrimString(wantedName)) == 0;
}

LTCKeyEntry* LTCSection::FindKey(std::string_view key) {
    const std::string wanted = TrimString(key);
    const auto found = std::find_if(entries.begin(), entries.end(), [&](const LTCKeyEntry& entry) {
        return CompareNoCase(entry.key, wanted) == 0;
    });
    return found != entries.end() ? &*found : nullptr;
}

void LTCSection::SetKey(std::string_view key, std::string_view value) {
    LTCKeyEntry* entry = FindKey(key);
    if (!entry) entry = &entries.emplace_back(LTCKeyEntry{OneLine(key), {}});
    entry->value = OneLine(value);
}

void LTCSection::RemoveKey(std::string_view key) {
    const LTCKeyEntry* entry = FindKey(key);
    // The entries lie in one block, so the distance from its start is the index to erase.
    if (entry) entries.erase(entries.begin() + (entry - entries.data()));
}

std::int32_t LTCSection::CountKeys() const {
    std::int32_t count = 0;
    for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
        // Looks only at the entries before this one, so the first of several equal keys counts:
        // "A", "a" and "#x" make 1.
        const bool repeated = std::any_of(entries.begin(), entry, [&](const LTCKeyEntry& earlier) {
            return CompareNoCase(earlier.key, entry->key) == 0;
        });
        if (!repeated && !IsRemark(entry->key)) ++count;
    }
    return count;
}

std::vector<LTCSection> ParseIniText(std::string_view text) {
    IniParser parser;
    text = WithoutByteOrderMark(text);
    while (!text.empty()) {
        // The last line may lack a line break; its end is then the end of the text. A carriage
        // return before the break goes with the trimming.
        const std::size_t end = std::min(text.find('\n'), text.size());
        const std::string line = TrimString(text.substr(0, end));
        if (!line.empty()) parser.AddLine(line);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return parser.TakeSections();
}

std::string FormatIniText(const std::vector<LTCSection>& sections) {
    std::string text;
    for (const LTCSection& section : sections) {
        // A verbatim name has its brackets already.
        text += section.verbatim ? section.name : "[" + section.name + "]";
        text += "\r\n";
        for (const LTCKeyEntry& entry : section.entries) {
            text += entry.GetText() + "\r\n";
        }
    }
    return text;
}

LTCSection* FindIniSection(std::vector<LTCSection>& sections, std::string_view name) {
    const auto found = std::find_if(sections.begin(), sections.end(),
                                    [&](const LTCSection& section) { return section.IsNamed(name); });
    return found != sections.end() ? &*found : nullptr;
}

std::string TrimString(std::string_view text) {
    while (!text.empty() && IsBlankOrControl(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && IsBlankOrControl(text.back()))
        text.remove_suffix(1);
    return std::string(text);
}
