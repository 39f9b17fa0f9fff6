// The files in a film scanner's settings folder: logs, counters and white tables.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/foundation/streams/file_spec.h"

class CStream;

// Appends text to a file. One that is not open, or cannot be written, takes the text silently: a log never
// fails a scan.
class CScannerLog {
public:
    CScannerLog();
    explicit CScannerLog(const CFileSpec& file);
    CScannerLog(CScannerLog&&) noexcept;
    CScannerLog& operator=(CScannerLog&&) noexcept;
    ~CScannerLog();

    bool IsOpen() const { return m_stream != nullptr; }
    void Write(std::string_view text);
    void Print(const char* format, ...) __attribute__((format(printf, 2, 3)));

private:
    std::unique_ptr<CStream> m_stream;
};

// After an empty line, the three values of each pixel in a line.
template <class Sample>
void DumpPixels(CScannerLog log, std::span<Sample> samples) {
    std::string text = "\n";
    for (std::size_t i = 0; i < samples.size(); ++i) {
        text += std::to_string(static_cast<int>(samples[i]));
        text += i % 3 == 2 ? "\t\n" : "\t";
    }
    log.Write(text);
}

CFileSpec GetFileInFolder(CFileSpec folder, std::string_view name);
CFileSpec GetFirmwareFileSpec(const std::string& name);
// Nothing when the file is missing or cannot be opened.
std::optional<std::string> ReadScannerFile(const CFileSpec& file);
bool WriteScannerFile(const CFileSpec& file, std::string_view text);
