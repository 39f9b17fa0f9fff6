/*
 * Keeps INI files in memory, one shared state for each path, and writes them back when their text
 * has changed. The constructor finds or makes the state in IniFileTable and counts the holder, but
 * doesn't read the file; Load must succeed before a setter does anything. Setters change the
 * sections and call Save, which leaves the writing to a later call while several objects hold the
 * path. The last holder's destructor saves once more and drops the state. IniFileLock guards the
 * table and all states.
 */
#include "Win/Cross/Source/settings/ini_file.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <map>

#include "Win/Cross/Source/files/whole_file.h"
#include "Win/Cross/Source/settings/ini_sections.h"
#include "engine/foundation/texts/text_helpers.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"

// Methods that hold this lock call others that take it again, so it must allow the same thread in
// repeatedly.
CMutex IniFileLock;

// What the objects with one path share.
struct LTCIniFile::LTCIniFileParam {
    std::vector<LTCSection> sections;
    std::int32_t holderCount = 0;
    // True at first, so that the first holder calls Prepare. While the file stays missing, each
    // new holder tries again.
    bool missing = true;
    bool loaded = false;
    // What the file holds now, as it would be written: a file that was only read is never rewritten.
    std::string storedText;
};

namespace {

// Limits what GetString returns. GetProfileString is bound by its buffer instead.
constexpr std::size_t kLongestValue = 259;

// Spaces pass anywhere, and so does an empty text or a single minus sign. One other character
// makes the whole text no number.
bool IsNumber(std::string_view text) {
    if (text.starts_with("-")) text.remove_prefix(1);
    return std::all_of(text.begin(), text.end(), [](unsigned char character) {
        return std::isdigit(character) || std::isspace(character);
    });
}

std::int32_t ToInt(const std::string& value) {
    if (!IsNumber(value)) return 0;
    // Masks of 32 bits may stand there as positive numbers.
    std::int64_t number = 0;
    // The number stays 0 where no digits stand at the start, as in "" or " 5", while "12 34" gives
    // 12.
    std::from_chars(value.data(), value.data() + value.size(), number);
    // Keeps the low 32 bits: 4294967295 becomes -1.
    return static_cast<std::int32_t>(number);
}

// What was written, with all zeros.
std::int32_t WriteList(const std::vector<std::string>& texts, char* buffer, std::int32_t size) {
    if (!buffer || size <= 1) return 0;
    std::size_t length = 0;
    // The first text that doesn't fit ends the list, even if a shorter one follows. For "a" and
    // "bc" a size of 6 takes both and the answer is 6; a size of 5 takes only "a" and the answer
    // is 3.
    for (const std::string& text : texts) {
        // Room for the zeros of the text and of the list.
        if (length + text.size() + 2 > static_cast<std::size_t>(size)) break;
        std::memcpy(buffer + length, text.c_str(), text.size() + 1);
        length += text.size() + 1;
    }
    // Without texts this zero stands alone and the answer is 1, where MakeList leaves its list
    // empty and answers 0.
    buffer[length] = '\0';
    return static_cast<std::int32_t>(length + 1);
}

std::int32_t MakeList(const std::vector<std::string>& texts, std::string& list) {
    list.clear();
    // One more than the size takes the closing zero of c_str() along.
    for (const std::string& text : texts)
        list.append(text.c_str(), text.size() + 1);
    if (!texts.empty()) list += '\0';
    return static_cast<std::int32_t>(list.size());
}

// The length without the zero.
std::int32_t WriteText(const std::string& text, char* buffer, std::int32_t size) {
    if (!buffer || size <= 0) return 0;
    // One byte of the buffer is kept for the zero.
    const std::string cut = CutText(text, size - 1);
    std::memcpy(buffer, cut.c_str(), cut.size() + 1);
    return static_cast<std::int32_t>(cut.size());
}

}  // namespace

// Objects keep pointers to the entries. A map leaves those valid when other paths come and go,
// which a vector or an unordered table with open addressing wouldn't.
std::map<std::string, LTCIniFile::LTCIniFileParam> LTCIniFile::IniFileTable;

LTCIniFile::LTCIniFile(const std::string& path, bool create) : m_path(TrimString(path)), m_create(create) {
    // An object without a path takes no entry, which is why the methods test m_shared.
    if (m_path.empty()) return;
    const CSingleLock lock(&IniFileLock, true);
    m_shared = &IniFileTable[m_path];
    ++m_shared->holderCount;
    if (m_shared->missing) Prepare();
}

// Goes through the other constructor so that the copy is counted as a holder. A plain copy of the
// pointer would let the entry be erased while it is still in use.
LTCIniFile::LTCIniFile(const LTCIniFile& other) : LTCIniFile(other.m_path, other.m_create) {}

LTCIniFile::~LTCIniFile() {
    if (!m_shared) return;
    const CSingleLock lock(&IniFileLock, true);
    // The count stays at 1 during Save, which writes nothing while there are more holders. Only
    // then may the entry go, as Save reads it.
    if (m_shared->holderCount == 1) {
        Save();
        IniFileTable.erase(m_path);
    } else {
        --m_shared->holderCount;
    }
}

// The constructor calls this with the lock held. A file that opens for reading is left alone; one
// that doesn't is created only if m_create asks for it.
void LTCIniFile::Prepare() {
    CFile file;
    m_shared->missing = !file.Open(m_path, CFile::modeRead);
    if (m_shared->missing && m_create) {
        // With modeNoTruncate, a file that exists after all keeps its contents.
        m_created = file.Open(m_path, CFile::modeCreate | CFile::modeNoTruncate | CFile::modeReadWrite);
        m_shared->missing = !m_created;
    }
}

bool LTCIniFile::Load() {
    const CSingleLock lock(&IniFileLock, true);
    if (!m_shared || m_shared->missing) return false;
    // The file is read once for all holders. Later changes on the disk aren't seen while the state
    // lives.
    if (m_shared->loaded) return true;
    try {
        m_shared->sections = ParseIniText(ReadWholeFile(m_path));
        m_shared->storedText = FormatIniText(m_shared->sections);
        m_shared->loaded = true;
    } catch (const CFileException&) {
        std::puts("read_file failed...");
    }
    return m_shared->loaded;
}

bool LTCIniFile::Save() {
    const CSingleLock lock(&IniFileLock, true);
    // Sections that were never loaded must not be written, or they would replace the file with an
    // empty one.
    if (!m_shared || !m_shared->loaded) return false;
    // True here means that the change is kept in memory, not that it is on the disk.
    if (m_shared->holderCount > 1) return true;
    std::string text = FormatIniText(m_shared->sections);
    if (text == m_shared->storedText) return true;
    SetFileReadOnly(m_path, false);
    try {
        WriteWholeFile(m_path, text);
    } catch (const CFileException&) {
        std::puts("write_file failed...");
        return false;
    }
    // Set only after the writing succeeded, so that a failed one is tried again by the next Save.
    m_shared->storedText = std::move(text);
    return true;
}

// Without the lock, which the caller holds.
LTCKeyEntry* LTCIniFile::FindKey(const char* section, const char* key) const {
    if (!m_shared || !section || !key) return nullptr;
    LTCSection* found = FindIniSection(m_shared->sections, section);
    return found ? found->FindKey(key) : nullptr;
}

std::int32_t LTCIniFile::GetInt(const char* section, const char* key, std::int32_t defaultValue) const {
    const CSingleLock lock(&IniFileLock, true);
    const LTCKeyEntry* entry = FindKey(section, key);
    // The default is for a missing key only. A key whose value is no number gives 0.
    return entry ? ToInt(entry->value) : defaultValue;
}

std::string LTCIniFile::GetString(const char* section, const char* key,
                                  const std::string& defaultText) const {
    const CSingleLock lock(&IniFileLock, true);
    const LTCKeyEntry* entry = FindKey(section, key);
    return entry ? CutCharacters(entry->value, kLongestValue) : defaultText;
}

bool LTCIniFile::SetInt(const char* section, const char* key, std::int32_t value) {
    return SetString(section, key, std::to_string(value).c_str());
}

bool LTCIniFile::SetString(const char* section, const char* key, const char* value) {
    const CSingleLock lock(&IniFileLock, true);
    if (!m_shared || !m_shared->loaded || !section) return false;
    std::vector<LTCSection>& sections = m_shared->sections;
    LTCSection* found = FindIniSection(sections, section);
    // Key and value set an entry, a key without a value removes it, and no key at all removes the
    // whole section. A missing section is made only for the first case.
    if (key && value) {
        if (!found) found = &sections.emplace_back(LTCSection{TrimString(section), {}, false});
        found->SetKey(key, value);
    } else if (!found) {
        return false;
    } else if (key) {
        found->RemoveKey(key);
    } else {
        // Turns the pointer into an index: for the third section the difference is 2.
        sections.erase(sections.begin() + (found - sections.data()));
    }
    return Save();
}

bool LTCIniFile::WriteSection(const char* section, const std::vector<std::string>& keys) {
    const CSingleLock lock(&IniFileLock, true);
    if (!m_shared || !m_shared->loaded || !section) return false;
    LTCSection* found = FindIniSection(m_shared->sections, section);
    if (!found) found = &m_shared->sections.emplace_back(LTCSection{TrimString(section), {}, false});
    // The given keys replace all former entries, and an empty list leaves an empty section.
    found->entries.clear();
    for (const std::string& text : keys) {
        // Only the first equals sign divides: "a=b=c" sets "a" to "b=c". A text without one is
        // left out.
        const std::size_t equals = text.find('=');
        if (equals != std::string::npos) found->SetKey(text.substr(0, equals), text.substr(equals + 1));
    }
    return Save();
}

std::vector<std::string> LTCIniFile::GetSection(const char* section, bool withValues) const {
    const CSingleLock lock(&IniFileLock, true);
    std::vector<std::string> keys;
    if (!m_shared) return keys;
    // Null stands for all sections. A name that isn't found also gives null here, but then no
    // candidate matches and the list stays empty.
    const LTCSection* only = section ? FindIniSection(m_shared->sections, section) : nullptr;
    for (const LTCSection& candidate : m_shared->sections) {
        if (section && &candidate != only) continue;
        for (const LTCKeyEntry& entry : candidate.entries) {
            keys.push_back(withValues ? entry.GetText() : entry.key);
        }
    }
    return keys;
}

std::vector<std::string> LTCIniFile::GetSectionNames() const {
    const CSingleLock lock(&IniFileLock, true);
    std::vector<std::string> names;
    if (!m_shared) return names;
    for (const LTCSection& section : m_shared->sections) {
        names.push_back(section.name);
    }
    return names;
}

std::int32_t LTCIniFile::GetSection(const char* section, std::string& list, bool withValues) const {
    return MakeList(GetSection(section, withValues), list);
}

std::int32_t LTCIniFile::GetSectionNames(std::string& list) const {
    return MakeList(GetSectionNames(), list);
}

std::int32_t LTCIniFile::ListSection(const char* section, char* buffer, std::int32_t size,
                                     bool withValues) const {
    return WriteList(GetSection(section, withValues), buffer, size);
}

std::int32_t LTCIniFile::ListSectionNames(char* buffer, std::int32_t size) const {
    return WriteList(GetSectionNames(), buffer, size);
}

std::int32_t LTCIniFile::GetProfileString(const char* section, const char* key, const char* defaultText,
                                          char* buffer, std::int32_t size) const {
    // Held until the end, so that the sections can't change between the lookups and the copying.
    const CSingleLock lock(&IniFileLock, true);
    if (!m_shared || !buffer || size <= 0) return 0;
    // The default goes into the buffer first, and the returns of defaultLength below rely on it.
    // Anything found overwrites it.
    const std::int32_t defaultLength = WriteText(defaultText ? defaultText : "", buffer, size);
    if (m_shared->sections.empty()) return defaultLength;
    // As with the Windows function, no section asks for the names of the sections, and no key for
    // the keys of one.
    if (!section || !*section) return ListSectionNames(buffer, size);
    if (!FindIniSection(m_shared->sections, section)) return defaultLength;
    if (!key || !*key) return ListSection(section, buffer, size, false);
    const LTCKeyEntry* entry = FindKey(section, key);
    // A found value counts with its closing zero, the default without: "abc" answers 4 when found
    // and 3 as the default.
    return entry ? WriteText(entry->value, buffer, size) + 1 : defaultLength;
}

void LTCIniFile::Dump(bool loadFirst) {
    const CSingleLock lock(&IniFileLock, true);
    if (loadFirst) Load();
    if (m_shared) std::fputs(FormatIniText(m_shared->sections).c_str(), stdout);
}

std::string LTCIniFile::GetSectionName(std::int32_t position) const {
    const std::vector<std::string> names = GetSectionNames();
    // A position out of range gives an empty name.
    return position >= 0 && position < static_cast<std::int32_t>(names.size()) ? names[position] : "";
}

std::int32_t LTCIniFile::GetSectionCount() const {
    const CSingleLock lock(&IniFileLock, true);
    if (!m_shared) return 0;
    const std::vector<LTCSection>& sections = m_shared->sections;
    return static_cast<std::int32_t>(std::count_if(
        sections.begin(), sections.end(), [](const LTCSection& section) { return !section.verbatim; }));
}

std::int32_t LTCIniFile::GetKeyCount(const char* section) const {
    const CSingleLock lock(&IniFileLock, true);
    if (!m_shared) return 0;
    std::int32_t count = 0;
    for (const LTCSection& candidate : m_shared->sections) {
        // Sections that share the name are added up, while GetSection lists just one of them.
        if (!section || candidate.IsNamed(section)) count += candidate.CountKeys();
    }
    return count;
}
