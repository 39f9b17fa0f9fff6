#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/base/sync.h"

struct LTCKeyEntry;

// One of the system's own settings files: sections that hold keys with a value. Make an object for one task:
// load the file, read or change keys, and let the object go.
//
// All objects with the same path share what is in the file. A change is written at once when there is one
// object, otherwise with the last one's end. Every operation takes IniFileLock; hold it yourself around
// operations that belong together.
class LTCIniFile {
public:
    // A missing file is made when `create` is set.
    explicit LTCIniFile(const std::string& path, bool create = false);
    LTCIniFile(const LTCIniFile& other);
    LTCIniFile& operator=(const LTCIniFile&) = delete;
    ~LTCIniFile();

    // False when there is no such file. Nothing is ever written to a file that was not loaded.
    bool Load();
    // The same, for callers that know nothing of IniFileLock.
    bool SetFileName() { return Load(); }
    bool Save();
    // Whether this object made the file.
    bool WasCreated() const { return m_created; }

    // The default is for missing keys; a value that is no whole number reads as 0.
    std::int32_t GetInt(const char* section, const char* key, std::int32_t defaultValue) const;
    // At most 259 characters.
    std::string GetString(const char* section, const char* key, const std::string& defaultText) const;

    // All return whether the change is in the file, or will be when its last object ends.
    bool SetInt(const char* section, const char* key, std::int32_t value);
    // Null as value deletes the key, null as key the section.
    bool SetString(const char* section, const char* key, const char* value);
    // Puts the keys, each as "key=value", in place of those that the section holds.
    bool WriteSection(const char* section, const std::vector<std::string>& keys);

    // The keys of a section, or of the whole file without one, in the file's order; as "key=value" when the
    // values are wanted too.
    std::vector<std::string> GetSection(const char* section, bool withValues) const;
    std::vector<std::string> GetSectionNames() const;
    // The same as one list: each text ends in a zero, and so does the list. They return its length with all
    // zeros, and 0 when there is nothing to list.
    std::int32_t GetSection(const char* section, std::string& list, bool withValues) const;
    std::int32_t GetSectionNames(std::string& list) const;
    // In the caller's buffer; what does not fit as a whole is left out. Nothing goes into less than 2 bytes.
    std::int32_t ListSection(const char* section, char* buffer, std::int32_t size, bool withValues) const;
    std::int32_t ListSectionNames(char* buffer, std::int32_t size) const;
    // The value, cut to the buffer, and its length with the closing zero. For a missing key the default and
    // its length without it; without a key the section's keys, without a section the names of all.
    std::int32_t GetProfileString(const char* section, const char* key, const char* defaultText, char* buffer,
                                  std::int32_t size) const;
    // Counts from 0; empty outside of the file.
    std::string GetSectionName(std::int32_t position) const;
    std::int32_t GetSectionCount() const;
    // Without remarks and repeated keys; of the whole file without a section.
    std::int32_t GetKeyCount(const char* section = nullptr) const;

    // Shows on the standard output what the file will hold.
    void Dump(bool loadFirst);

private:
    struct LTCIniFileParam;

    void Prepare();
    LTCKeyEntry* FindKey(const char* section, const char* key) const;

    static std::map<std::string, LTCIniFileParam> IniFileTable;

    std::string m_path;
    bool m_create;
    bool m_created = false;
    // Of all objects with this path; null without a path.
    LTCIniFileParam* m_shared = nullptr;
};

// Guards every settings file and what the program holds of it.
extern CMutex IniFileLock;
