#pragma once

#include <string>
#include <string_view>

#include "engine/foundation/streams/streamable.h"

// Names a file or folder: a folder path and a name in it, and the numbers of a classic volume and folder
// reference, which old records hold.
class CFileSpec : public CStreamable {
public:
    CFileSpec() = default;
    CFileSpec(std::string_view name, std::int16_t vRefNum, std::int32_t parID, bool readOnly,
              std::uint32_t creator, std::uint32_t type);

    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    void Clear();

    const std::string& GetName() const { return m_name; }
    const std::string& GetPath() const { return m_path; }
    std::int16_t GetVRefNum() const { return m_vRefNum; }
    std::int32_t GetParID() const { return m_parID; }
    bool IsReadOnly() const { return m_readOnly; }
    std::uint32_t GetCreator() const { return m_creator; }
    std::uint32_t GetType() const { return m_type; }

    // Both cut a text that is longer than an old record's field: 255 characters of a name, 259 of a path.
    void SetName(std::string_view name);
    void SetPath(std::string_view path);
    void SetVRefNum(std::int16_t vRefNum) { m_vRefNum = vRefNum; }
    void SetParID(std::int32_t parID) { m_parID = parID; }
    void SetReadOnly(bool readOnly) { m_readOnly = readOnly; }
    void SetCreator(std::uint32_t creator) { m_creator = creator; }
    void SetType(std::uint32_t type) { m_type = type; }

    // The sizes of the fields with their closing zero.
    static constexpr std::int32_t GetMaxNameLength() { return 256; }
    static constexpr std::int32_t GetMaxPathLength() { return 260; }

    std::string GetFullPath() const;
    void AppendToName(std::string_view component);
    std::string GetDisplayName(bool keepExtension) const;

    // Two names that differ in letter case are two files.
    bool IsEqual(const CFileSpec& other) const;
    // For colour profiles: they are found by name, and settings from other systems may spell it differently.
    bool IsEqualNoCase(const CFileSpec& other) const;
    // The order of sorted containers: by folder, then by name.
    bool IsLess(const CFileSpec& other) const;
    friend bool operator<(const CFileSpec& left, const CFileSpec& right) { return left.IsLess(right); }

    // True for the names "*temp*" and "*tempinc*", which ask the stream factory for a temporary file.
    bool IsTempFile() const;

    // ':' until the application sets the backslash, early in its start.
    static void SetPathSeparator(char separator);

private:
    std::int16_t m_vRefNum = 0;
    std::int32_t m_parID = 0;
    std::string m_name;
    std::string m_path;
    bool m_readOnly = false;
    std::uint32_t m_creator = 0;
    std::uint32_t m_type = 0;
};
