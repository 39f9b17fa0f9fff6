// One export to the order system: captures are converted into a job folder, and when all of them are there a
// file "job.inf" tells the order system what to pick up. The task that converts the captures owns the job.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>

#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/time/date_time.h"

class CExportJob {
public:
    CExportJob(std::int32_t jobNumber, const CFileSpec& folder, bool deleteSources, std::string customerId,
               std::string code);
    virtual ~CExportJob() = default;

    // An output file that is added again starts anew with its new source.
    void AddFile(const CFileSpec& source, const CFileSpec& output);
    // The file was renamed.
    void RenameSource(const CFileSpec& from, const CFileSpec& to);
    void SetDone(const CFileSpec& output);
    // For one that was not written: it is not listed, and its source is not deleted.
    void RemoveFile(const CFileSpec& output);
    // False for a source of which an output was taken out of the job, or that is another picture by now.
    bool MayDelete(const CFileSpec& source) const;
    bool AllDone() const;
    // Of the n-th output file in the order of names; null after the last.
    const CFileSpec* GetSourceFile(std::size_t n) const;

    // True when the whole file is written. Otherwise the order system gets no file, and the captures are
    // still needed: the caller keeps them and tells the user.
    bool WriteJobFile() const;

    // The user may still choose to keep the captures.
    bool GetDeleteSources() const { return m_deleteSources; }
    void SetDeleteSources(bool deleteSources) { m_deleteSources = deleteSources; }
    // Deletes the captures when that was asked for.
    void DeleteSources() const;

private:
    struct Entry {
        CFileSpec source;
        bool done = false;
    };

    std::string MakeJobText() const;

    std::int32_t m_jobNumber;
    std::map<CFileSpec, Entry> m_files;
    bool m_deleteSources;
    std::string m_customerId;
    std::string m_code;
    CFileSpec m_folder;
    std::set<CFileSpec> m_keptSources;
    std::map<CFileSpec, CDateTime> m_sourceDates;
};
