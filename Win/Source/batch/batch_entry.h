// One frame of a batch: how it is scanned, into which file, and what has become of it. The batch scan window
// owns the list.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/foundation/streams/stream_factory.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "platform/base/string.h"

class CDevice;
class CImageData;
class CWnd;

enum class BatchState { Waiting = 0, Scanning = 1, Done = 2, Failed = 3 };

class CBatchEntry : public CStreamable {
public:
    // The state and the leave to replace the file are not stored.
    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    // Without a crop the description must have been given that of the whole frame.
    void SetSettings(const CImageCorrection& correction, const CImageDescription& description);
    // Makes them the image's, under the name of their setup.
    void CopySettingsTo(CImageData& image) const;
    const CImageDescription& GetDescription() const { return *m_settings.GetDescription(); }
    const CImageCorrection& GetCorrection() const { return *m_settings.GetCorrection(); }
    std::int64_t GetByteSize() const;
    // Null when the user has deleted it, also when another one has its number by now.
    const FrameFormat* FindFrame() const;
    // The user has moved the frame since, or given it another size, and the crop would lie elsewhere on the
    // film. A whole frame that was only moved is scanned where it is now.
    bool IsCropOfFormerFrame() const;
    // Whether the connected scanner can scan it.
    bool HasFrame() const;

    // Whose film and holder the settings are for. An entry of an older preset has any scanner.
    void SetScanner(const CDevice& scanner);
    // For an entry of a preset.
    void AcceptAnyScannerOfModel() { m_scannerName.clear(); }
    // The entry's scanner, unless that is this one: its model, or its own name when this one has that model
    // too.
    CString GetOtherScanner(const CDevice& scanner) const;

    // By its number. An entry whose holder isn't known has any.
    void SetHolder(std::int32_t holder) { m_holder = holder; }
    std::int32_t GetHolder() const { return m_holder; }

    // The setup that the settings came from.
    void SetSetup(const std::string& name, bool isUserSetup);
    std::string GetSetupName() const { return m_settings.GetName(); }
    bool IsUserSetup() const { return m_isUserSetup; }

    const CString& GetPath() const { return m_path; }
    // The user has not been asked about a file that is there.
    void SetPath(const CString& path);
    // The mount point of the file's volume.
    CString GetDrive() const;
    // Where a disk was mounted, an empty folder is left, which isn't the one that was chosen.
    bool HasFolder() const;
    // Runs the file dialog, which also asks about a file that is there. Its title says why it comes when the
    // user hasn't asked for it. False when the user cancels.
    bool AskForPath(CWnd* parent, const CString& reason = {});
    bool ReplacesFile() const { return m_replacesFile; }
    // Once all questions are answered. Until its scan another file may come to the name, on another disk too.
    void NoteFile();
    bool HasFileAsNoted() const;

    BatchState GetState() const { return m_state; }
    void SetState(BatchState state);
    void SetFailed(const CString& reason);
    // The remark takes the place of "Done".
    void SetDone(const CString& remark);
    // Another film may lie in the scanner by now.
    bool IsOfFormerSession() const { return m_isOfFormerSession; }
    void SetOfFormerSession(bool isFormer) { m_isOfFormerSession = isFormer; }
    // The same for one of two that lie at one place. None when the film doesn't matter, as in a preset.
    void SetPreview(std::optional<int> number) { m_preview = number; }
    bool IsPlaceOfOtherPreview(const CBatchEntry& other) const;
    // Or the remark. Empty for one that went well.
    const CString& GetFailure() const { return m_failure; }

    // For a run that is called off before it has begun.
    struct Outcome {
        CString path;
        BatchState state;
        CString failure;
    };
    Outcome GetOutcome() const { return {m_path, m_state, m_failure}; }
    // Without effect when the entry has another file by now, which waits for its scan.
    void Restore(const Outcome& outcome);

private:
    bool HasArea(const FrameFormat& frame) const;

    CImageSetting m_settings{std::make_unique<CImageCorrection>(), std::make_unique<CImageDescription>()};
    bool m_isUserSetup = false;
    // The custom frame as it was. No name for a built-in one, and in older presets.
    std::string m_frameName;
    std::array<double, 4> m_frameArea{};
    std::string m_scannerModel;
    std::string m_scannerName;
    std::int32_t m_holder = 0;
    CString m_path;
    bool m_replacesFile = false;
    std::optional<FileVersion> m_notedFile;
    BatchState m_state = BatchState::Waiting;
    CString m_failure;
    bool m_isOfFormerSession = false;
    std::optional<int> m_preview;
};

using BatchList = std::vector<std::unique_ptr<CBatchEntry>>;

// The contents of a preset.
void WriteBatchList(const BatchList& list, CKeyCoder& coder);
// Without the entries that are done.
void WriteWaitingEntries(const BatchList& list, CKeyCoder& coder);
BatchList ReadBatchList(CKeyCoder& coder);
