// Keeps the files, the two logs and the series frames of one back's calibration in a folder. A file is there
// whole or not at all. Whoever starts the calibration owns it.
#pragma once

#include <filesystem>
#include <fstream>
#include <optional>
#include <span>
#include <vector>

#include "engine/spare/service/calibration_log.h"

using FileBytes = std::vector<std::uint8_t>;

class CCalibrationHost : public CCalibrationLog {
public:
    static constexpr const char* kRunLogName = "Calibration.log";
    static constexpr const char* kDataLogName = "Calibration data.txt";

    // The folder is made if need be, and the logs go on where they ended.
    explicit CCalibrationHost(const std::filesystem::path& folder);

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
    // Empty for a name that is refused.
    std::filesystem::path GetPath(const std::string& name) const;
    bool ReadPart(const std::string& name, std::size_t offset, std::span<std::byte> bytes) const;

    std::filesystem::path m_folder;
    std::ofstream m_runLog;
    std::ofstream m_dataLog;
};
