// One run of a batch: checks the files and the room for them, then scans and saves entry after entry through
// the form. The batch scan window makes one for each run.
#pragma once

#include <functional>
#include <optional>

#include "Win/Source/batch/batch_entry.h"

class CPreviewWindow;

class CBatchRun {
public:
    // The function is called whenever an entry has changed; the window owns the questions.
    CBatchRun(CPreviewWindow& form, BatchList& list, CWnd* parent, std::function<void()> showEntries);

    // Takes the chosen scanner's entries that are not done, or all of them when the whole list is. An entry
    // that fails is passed over; a scan that the user or the scanner breaks off ends the run.
    void Run();
    // From the message loop of a running scan.
    void Stop();
    bool IsStopped() const { return m_stopped; }

private:
    std::vector<CBatchEntry*> ChooseEntries();
    // False when the user cancels, and when no entry has room.
    bool CheckFiles(const std::vector<CBatchEntry*>& entries);
    bool CheckProfiles(const std::vector<CBatchEntry*>& entries) const;
    void FailNamesakes(const std::vector<CBatchEntry*>& entries);
    void ScanEntries(const std::vector<CBatchEntry*>& entries);
    void Scan(CBatchEntry& entry);
    bool IsInOtherHolder(const CBatchEntry& entry);
    bool IsFilmGone(const CBatchEntry& entry);
    void BreakOff(CBatchEntry& entry);
    void KeepShownFrame() const;

    CPreviewWindow& m_form;
    BatchList& m_list;
    CWnd* const m_parent;
    const std::function<void()> m_showEntries;
    bool m_stopped = false;
    // That is in the scanner; nothing before it was needed.
    std::optional<std::int32_t> m_holder;
    // Whose frame's preview the form shows; null while it shows what the user had there.
    const CBatchEntry* m_pShownEntry = nullptr;
    // In place of those in the form.
    bool m_hasUsedSettings = false;
};

// The name of the scanner whose film the entry needs; empty when that is the chosen one, or none is.
CString FindMissingScanner(const CPreviewWindow& form, const CBatchEntry& entry);
void ShowMissingScanner(const CString& name);

// The entry's frame would be cut out of another picture. `holder` is the one in the scanner, which is looked
// at when it isn't known.
bool IsInOtherHolder(CPreviewWindow& form, const CBatchEntry& entry, std::optional<std::int32_t>& holder);

// Makes the entry's settings the form's, with a new preview where the one that is shown doesn't serve or
// `newPreview` is set. False when that preview did not come to its end.
bool ShowBatchEntry(CPreviewWindow& form, const CBatchEntry& entry, bool newPreview);
