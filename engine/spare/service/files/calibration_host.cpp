/*
 * Maps plain names to files in one folder and moves whole files, series frames and log text
 * through gStreamFactory. GetFile screens each name and gives a refused one back empty; OpenFile,
 * WriteFile and DiscardFile stop at that, so a refused name looks like a missing file to a reader.
 * Reads and writes report a failure as false, null or 0, while exceptions from the logs are
 * dropped.
 */
#include "engine/spare/service/files/calibration_host.h"

#include "engine/foundation/streams/stream_factory.h"

namespace {

constexpr int kChannels = 4;

std::string GetFrameName(int channel, int shot) {
    return StringPrintf("Series%d_%d.raw", channel, shot);
}

}  // namespace

CCalibrationHost::CCalibrationHost(const CFileSpec& folder) : m_folder(folder.GetFullPath()) {
    gStreamFactory->CreateFolder(folder);
}

CFileSpec CCalibrationHost::GetFile(const std::string& name) const {
    CFileSpec file;
    file.SetPath(m_folder);
    // Any separator or pair of dots leaves the name empty, so "a/b" and also "x..y" are refused.
    if (name.find_first_of("/\\") == name.npos && name.find("..") == name.npos) file.SetName(name);
    return file;
}

std::unique_ptr<CStream> CCalibrationHost::OpenFile(const std::string& name) const {
    CFileSpec file = GetFile(name);
    file.SetReadOnly(true);
    if (file.GetName().empty() || !gStreamFactory->FileExists(file)) return nullptr;
    std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(file);
    return stream->IsOK() ? std::move(stream) : nullptr;
}

bool CCalibrationHost::WriteFile(const std::string& name,
                                 std::initializer_list<std::span<const std::uint8_t>> parts) try {
    const CFileSpec file = GetFile(name);
    if (file.GetName().empty()) return false;
    const std::unique_ptr<CNewFile> output = gStreamFactory->MakeNewFile(file);
    for (const auto& part : parts)
        output->GetStream().Write(part.data(), static_cast<std::int32_t>(part.size()));
    // An exception before this point skips Commit and ends as false. The length of each part is
    // passed in 32 bits and has to stay below 2 GiB.
    output->Commit();
    return true;
} catch (const std::exception&) {
    return false;
}

std::optional<FileBytes> CCalibrationHost::ReadFile(const std::string& name) const {
    const std::unique_ptr<CStream> file = OpenFile(name);
    if (!file) return std::nullopt;
    FileBytes bytes(static_cast<std::size_t>(file->GetSize()));
    // A short read counts as no file, whereas an empty file gives an empty vector.
    if (file->Read(bytes.data(), static_cast<std::int32_t>(bytes.size())) != std::ssize(bytes))
        return std::nullopt;
    return bytes;
}

std::int64_t CCalibrationHost::FileLength(const std::string& name) const {
    const std::unique_ptr<CStream> file = OpenFile(name);
    return file ? file->GetSize() : 0;
}

void CCalibrationHost::DiscardFile(const std::string& name) {
    const CFileSpec file = GetFile(name);
    if (!file.GetName().empty()) gStreamFactory->RemoveFile(file);
}

bool CCalibrationHost::SaveSeriesFrame(int channel, int shot, std::span<const std::uint16_t> samples) {
    return WriteFile(GetFrameName(channel, shot),
                     {{reinterpret_cast<const std::uint8_t*>(samples.data()), samples.size_bytes()}});
}

bool CCalibrationHost::LoadSeriesFrame(int channel, int shot, std::size_t firstSample,
                                       std::span<std::uint16_t> samples) const {
    const std::unique_ptr<CStream> file = OpenFile(GetFrameName(channel, shot));
    if (!file) return false;
    const auto size = static_cast<std::int32_t>(samples.size_bytes());
    // Samples have two bytes, so sample 100 is at byte 200. Without samples, reading 0 of 0 bytes
    // succeeds once the file is open.
    file->Seek(static_cast<std::int64_t>(2 * firstSample));
    return file->Read(samples.data(), size) == size;
}

void CCalibrationHost::DiscardSeriesFrames() {
    // Channel 0 is probed for the end of the series, so the shots have to count up from 0 without
    // a gap.
    for (int shot = 0; LoadSeriesFrame(0, shot); ++shot) {
        for (int channel = 0; channel < kChannels; ++channel)
            DiscardFile(GetFrameName(channel, shot));
    }
}

void CCalibrationHost::AppendToLog(const char* name, std::string_view text) const try {
    const std::unique_ptr<CStream> log = gStreamFactory->OpenFileStream(GetFile(name));
    // The log is opened anew for each text and written at its end, so what earlier runs logged
    // stays.
    log->Seek(log->GetSize());
    log->Write(text.data(), static_cast<std::int32_t>(text.size()));
} catch (const std::exception&) {
    // A calibration goes on without its logs.
}

void CCalibrationHost::LogLine(std::string_view text, bool endOfLine) {
    AppendToLog(kRunLogName, std::string(text) + (endOfLine ? "\n" : ""));
}

void CCalibrationHost::LogValue(std::string_view text, bool endOfLine) {
    // Values end in a tab and so form the columns of a row until one ends the line.
    AppendToLog(kDataLogName, std::string(text) + (endOfLine ? '\n' : '\t'));
}

void CCalibrationHost::LogSection(std::string_view text) {
    AppendToLog(kRunLogName, '\n' + std::string(text) + '\n');
}
