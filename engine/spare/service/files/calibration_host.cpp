#include "engine/spare/service/files/calibration_host.h"

namespace {

constexpr int kChannels = 4;

std::string GetFrameName(int channel, int shot) {
    return StringPrintf("Series%d_%d.raw", channel, shot);
}

}  // namespace

CCalibrationHost::CCalibrationHost(const std::filesystem::path& folder) : m_folder(folder) {
    std::filesystem::create_directories(folder);
    m_runLog.open(folder / kRunLogName, std::ios::app);
    m_dataLog.open(folder / kDataLogName, std::ios::app);
}

std::filesystem::path CCalibrationHost::GetPath(const std::string& name) const {
    const bool isPlain =
        !name.empty() && name.find_first_of("/\\") == name.npos && name.find("..") == name.npos;
    return isPlain ? m_folder / name : std::filesystem::path();
}

bool CCalibrationHost::WriteFile(const std::string& name,
                                 std::initializer_list<std::span<const std::uint8_t>> parts) {
    const std::filesystem::path draft = GetPath(name + ".part");
    std::ofstream file(draft, std::ios::binary);
    for (const auto& part : parts)
        file.write(reinterpret_cast<const char*>(part.data()), std::ssize(part));
    file.close();
    std::error_code error;
    if (file) std::filesystem::rename(draft, GetPath(name), error);
    const bool isWritten = file && !error;
    std::filesystem::remove(draft, error);
    return isWritten;
}

bool CCalibrationHost::ReadPart(const std::string& name, std::size_t offset,
                                std::span<std::byte> bytes) const {
    std::ifstream file(GetPath(name), std::ios::binary);
    return file.seekg(static_cast<std::streamoff>(offset)) &&
           file.read(reinterpret_cast<char*>(bytes.data()), std::ssize(bytes));
}

std::optional<FileBytes> CCalibrationHost::ReadFile(const std::string& name) const {
    FileBytes bytes(FileLength(name));
    if (!ReadPart(name, 0, std::as_writable_bytes(std::span(bytes)))) return std::nullopt;
    return bytes;
}

std::int64_t CCalibrationHost::FileLength(const std::string& name) const {
    std::error_code error;
    const std::uintmax_t size = std::filesystem::file_size(GetPath(name), error);
    return error ? 0 : static_cast<std::int64_t>(size);
}

void CCalibrationHost::DiscardFile(const std::string& name) {
    std::error_code error;
    std::filesystem::remove(GetPath(name), error);
}

bool CCalibrationHost::SaveSeriesFrame(int channel, int shot, std::span<const std::uint16_t> samples) {
    return WriteFile(GetFrameName(channel, shot),
                     {{reinterpret_cast<const std::uint8_t*>(samples.data()), samples.size_bytes()}});
}

bool CCalibrationHost::LoadSeriesFrame(int channel, int shot, std::size_t firstSample,
                                       std::span<std::uint16_t> samples) const {
    return ReadPart(GetFrameName(channel, shot), 2 * firstSample, std::as_writable_bytes(samples));
}

void CCalibrationHost::DiscardSeriesFrames() {
    for (int shot = 0; LoadSeriesFrame(0, shot); ++shot) {
        for (int channel = 0; channel < kChannels; ++channel)
            DiscardFile(GetFrameName(channel, shot));
    }
}

void CCalibrationHost::LogLine(std::string_view text, bool endOfLine) {
    m_runLog << text;
    if (endOfLine) m_runLog << std::endl;
}

void CCalibrationHost::LogValue(std::string_view text, bool endOfLine) {
    m_dataLog << text << (endOfLine ? '\n' : '\t');
    if (endOfLine) m_dataLog.flush();
}

void CCalibrationHost::LogSection(std::string_view text) {
    m_runLog << '\n' << text << std::endl;
}
