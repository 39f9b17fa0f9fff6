#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

// Collects named times and writes them to a file in the "Firmware" folder when it is destroyed, counted from
// the first one.
class CDebugLogger {
public:
    explicit CDebugLogger(std::string fileName) : m_fileName(std::move(fileName)) {}
    ~CDebugLogger();
    CDebugLogger(const CDebugLogger&) = delete;
    CDebugLogger& operator=(const CDebugLogger&) = delete;

    void AddEntry(std::string label, std::int32_t value) { m_entries.emplace_back(std::move(label), value); }

private:
    void WriteEntries() const;

    std::vector<std::pair<std::string, std::int32_t>> m_entries;
    std::string m_fileName;
};
