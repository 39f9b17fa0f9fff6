// Keeps the files, the two logs and the series frames of one back's calibration in a folder. A file is there
// whole or not at all. Whoever starts the calibration owns it.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/foundation/streams/file_spec.h"
#include "engine/spare/service/calibration_log.h"

class CStream;

using FileBytes = std::vector<std::uint8_t>;

class CCalibrationHost : public CCalibrationLog {
public:
    static constexpr const char* kRunLogName = "Calibration.log";
    static constexpr const char* kDataLogName = "Calibration data.txt";

    // The folder is made if need be, and the logs go on where they ended.
    explicit CCalibrationHost(const CFileSpec& folder);

    // Names contain what a device calls itself: one that could lead out of the folder is no file's name.
    virtual bool WriteFile(const std::string& name,
                           std::initializer_list<std::span<const std::uint8_t>> parts);
    std::optional<FileBytes> ReadFile(const std::string& name) const;
    // 0 when there is no such file.
    std::int64_t FileLength(const std::string& name) const;
    void DiscardFile(const std::string& name);

    // The channels are white, red, green and blue.
    bool SaveSeriesFrame(int channel, int shot, std::span<const std::uint16_t> samples);
    // Without samples it only tells whether the frame is there.
    bool LoadSeriesFrame(int channel, int shot, std::size_t firstSample = 0,
                         std::span<std::uint16_t> samples = {}) const;
    void DiscardSeriesFrames();

    void LogLine(std::string_view text, bool endOfLine = true) override;
    void LogValue(std::string_view text, bool endOfLine = false) override;
    void LogSection(std::string_view text) override;

private:
    // Without a name when that is refused.
    CFileSpec GetFile(const std::string& name) const;
    // Null when there is no such file.
    std::unique_ptr<CStream> OpenFile(const std::string& name) const;
    void AppendToLog(const char* name, std::string_view text) const;

    std::string m_folder;
};
