/*
 * Tracks the files of one export job, from their sources to the job file that lists them, and
 * deletes the sources at the end if the job asks for it. m_files maps each output to its source
 * and a done flag, while m_sourceDates and m_keptSources are keyed by source and decide what may
 * be deleted.
 */
#include "engine/rawfiles/export/export_job.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "engine/foundation/streams/stream_factory.h"
#include "engine/rawfiles/capture_file/capture_date.h"

CExportJob::CExportJob(std::int32_t jobNumber, const CFileSpec& folder, bool deleteSources,
                       std::string customerId, std::string code)
    : m_jobNumber(jobNumber),
      m_deleteSources(deleteSources),
      m_customerId(std::move(customerId)),
      m_code(std::move(code)),
      m_folder(folder) {}

void CExportJob::AddFile(const CFileSpec& source, const CFileSpec& output) {
    // Adding the same output again replaces its source and clears its done flag.
    m_files[output] = {source, false};
    m_sourceDates[source] = ReadCaptureDate(source);
}

// The date is read again and compared with the one from AddFile, so a different picture that has
// since taken the same name is kept.
bool CExportJob::MayDelete(const CFileSpec& source) const {
    const auto date = m_sourceDates.find(source);
    return date != m_sourceDates.end() && !m_keptSources.contains(source) &&
           date->second.IsEqual(ReadCaptureDate(source));
}

// Several outputs can share a source, and all three containers have to follow the new name, or
// MayDelete would no longer find the date or the mark to keep it.
void CExportJob::RenameSource(const CFileSpec& from, const CFileSpec& to) {
    for (auto& [output, entry] : m_files) {
        if (entry.source.IsEqual(from)) entry.source = to;
    }
    if (m_keptSources.erase(from) > 0) m_keptSources.insert(to);
    if (const auto date = m_sourceDates.extract(from)) m_sourceDates[to] = date.mapped();
}

void CExportJob::SetDone(const CFileSpec& output) {
    const auto file = m_files.find(output);
    if (file != m_files.end()) file->second.done = true;
}

void CExportJob::RemoveFile(const CFileSpec& output) {
    // The source is then kept even if another output still uses it.
    if (const auto file = m_files.extract(output)) m_keptSources.insert(file.mapped().source);
}

bool CExportJob::AllDone() const {
    // Also true for a job without files.
    return std::all_of(m_files.begin(), m_files.end(), [](const auto& file) { return file.second.done; });
}

const CFileSpec* CExportJob::GetSourceFile(std::size_t n) const {
    // Counts in the map's order, not in the order of adding.
    return n < m_files.size() ? &std::next(m_files.begin(), static_cast<std::ptrdiff_t>(n))->second.source
                              : nullptr;
}

std::string CExportJob::MakeJobText() const {
    char number[16];
    // Job 42 becomes 000042.
    std::snprintf(number, sizeof number, "%06d", m_jobNumber);
    std::string text =
        "CustomerID = " + m_customerId + "\r\nCode = " + m_code + "\r\nSort = " + number + "\r\n";
    for (const auto& [output, entry] : m_files) {
        text += output.GetDisplayName(true) + ":1:X\r\n";
    }
    return text;
}

bool CExportJob::WriteJobFile() const try {
    CFileSpec spec = m_folder;
    spec.AppendToName("job.inf");
    const std::string text = MakeJobText();
    return gStreamFactory->WriteFile(spec, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
} catch (...) {
    // Whatever the file system's reason was, there is no job file.
    return false;
}

// Doesn't look at the done flags; that is left to the caller, through AllDone.
void CExportJob::DeleteSources() const {
    if (!m_deleteSources) return;
    for (const auto& [output, entry] : m_files) {
        if (MayDelete(entry.source)) gStreamFactory->RemoveFile(entry.source);
    }
}
