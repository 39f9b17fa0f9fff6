#pragma once

// The stored picture that is shown. What the user changes of its settings belongs into its file, and is
// written there when the picture is left. There is one way in and one way out: after it, nothing that happens
// to the settings in use can reach the file. The capture controller owns the one object.

#include <functional>
#include <optional>

#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/streams/stream_factory.h"

class CCaptureFlow::ShownPicture {
public:
    explicit ShownPicture(CCaptureFlow& flow);
    ~ShownPicture();

    // Without a name when none is shown.
    const CFileSpec& GetFile() const { return m_place.file; }
    // After it was renamed.
    void SetFile(const CFileSpec& file) { m_place = Place(file, m_place.captureDate); }
    // After somebody has moved its file to another folder; does nothing when this isn't that file.
    void FollowTo(const CFileSpec& file);
    // It is out of reach when its disk has been pulled out. That may come back.
    bool IsDiskThere() const { return m_place.IsDiskThere(); }
    // In a file that stays.
    bool IsStored() const { return !m_place.file.GetName().empty() && !m_place.file.IsTempFile(); }
    // The file still holds the picture, and not another one.
    bool IsInFile() const;
    // Which of the file's settings it has; negative for none of them.
    std::int16_t GetSettingIndex() const { return m_settingIndex; }
    // The user chose it, perhaps only to have a look.
    void SetSettingIndex(std::int16_t index) { m_settingIndex = index; }
    // After others were deleted. Negative when it was deleted itself.
    void RenumberSetting(std::int16_t index);

    // The settings are those that the file has for it. What differs from them in those in use is the user's
    // change; without any, nothing is written. `stored` is what the file's list has there; null when the
    // caller doesn't know.
    void Enter(const CFileSpec& file, std::int16_t settingIndex, std::unique_ptr<CImageSetting> settings,
               const CImageSetting* stored = nullptr);
    // What is in use comes from another picture. The file's own settings stay in its list.
    void KeepOwnSetting() { m_ownSetting = -1; }
    bool HasChanges() const { return CopyChanges() != nullptr; }
    // Stores the changes. Where that fails, the user is asked whether to try again.
    void Leave();
    // Where they can't be stored: Undo brings them back when the picture is shown again.
    void SetChangesAside(bool isUserAsked);
    // The last change was stored without the user's doing, and may have been a slip: Undo takes it back when
    // the picture is shown again.
    void KeepFormerSetting(std::unique_ptr<CImageSetting> former);
    // Either of the two, which the user gets now.
    SettingForUndo FindLeftSetting();
    // The user has not been asked about their changes.
    std::vector<CFileSpec> ListLeftUnasked() const;
    // What couldn't be stored when a picture was left may have room by now. Then it is as if it had been.
    // Of all pictures, or of that one.
    void StoreLeftUnasked(const CFileSpec* picture = nullptr);
    // What a missing or full disk couldn't take is stored when it can. Looks at the files.
    void StoreWhereDiskIsBack();
    // So that the changes which were left find their picture again.
    void FollowRename(const CFileSpec& from, const CFileSpec& to);

    // The picture stays. False when there are changes that can't be written.
    [[nodiscard]] bool StoreChanges();
    // The look on the screen, as it would be in the file, which must be this picture's. Null when it is the
    // file's default one.
    std::unique_ptr<CImageSetting> MakeShownSetting(CRawImageFile& file);
    // What was changed so far is not to be stored.
    void DropChanges();

    // The last one of a run over a film is shown unasked. A setup that is chosen while it is there may be
    // meant for the next film alone: the user is asked when that begins.
    void MarkAsLastOfRun() { m_isLastOfRun = true; }
    // So it may be beside any opened scan, which lies there until the next film is previewed.
    void MarkAsFilmScan() { m_isFilmScan = true; }
    // What was changed of the picture before is its own in any case.
    void NoteWorkBeforeSetup();
    void NoteChosenSetup();
    bool HasNewSetup() const { return m_isSetupChosen && HasChanges(); }
    // The chosen setup was meant for this picture.
    void KeepSetup();
    // True when the setups that were chosen since the last film were for the pictures that were shown.
    bool BeginNextFilm(bool isThere);

private:
    void SettleChosenSetup(bool isThere);
    void ForgetChosenSetup();
    // The settings in use; null while they are those of the file.
    std::unique_ptr<CImageSetting> CopyChanges() const;
    std::unique_ptr<CImageSetting> MakeChangedSetting(CRawImageFile& file);
    bool HasOnlySetupForNext() const;
    bool HasOnlyOutputForNext() const;
    bool IsMeantForBoth(const char* question) const;
    bool StoreAllChanges();
    bool StorePartInUse();
    std::unique_ptr<CImageSetting> MakeSettingWithPartInUse(CRawImageFile& file);
    using MakeSetting = std::function<std::unique_ptr<CImageSetting>(CRawImageFile& file)>;
    bool Write(const MakeSetting& make);
    bool ReplaceSetting(CRawImageFile& file, std::unique_ptr<CImageSetting> setting);
    void KeepInputProfile(const CImageSetting& stored, CImageSetting& setting) const;

    // Where a picture's file lies. One that was moved is found again, but a copy of it is another picture.
    struct Place {
        Place() = default;
        Place(const CFileSpec& place, const CDateTime& date);
        bool HasMovedTo(const CFileSpec& other) const;
        bool IsDiskThere() const;
        // Another disk may have a copy at the same place.
        bool IsSameFile() const;
        // Since the last call, or has room again.
        bool HasComeBack();
        void NoteMissing() { m_wasMissing = true; }
        bool IsOtherDiskThere() const { return m_isOther; }

        CFileSpec file;
        CDateTime captureDate;

    private:
        std::uint64_t m_fileIndex = 0;
        // An empty folder stays where a disk was.
        std::uint64_t m_folderIndex = 0;
        std::optional<FileVersion> m_version;
        bool m_wasMissing = false;
        bool m_isOther = false;
    };
    struct LeftChanges {
        Place place;
        std::unique_ptr<CImageSetting> settings;
        bool isUserAsked;
        // What the file has in place of a former one; null for changes that it couldn't take.
        std::unique_ptr<CImageSetting> successor;
    };
    std::vector<LeftChanges>::iterator FindLeft();
    void SetAside(std::unique_ptr<CImageSetting> settings, bool isUserAsked,
                  std::unique_ptr<CImageSetting> successor = nullptr);

    CCaptureFlow& m_flow;
    Place m_place;
    std::int16_t m_settingIndex = -1;
    // The one that the user's changes replace. All others stay as they are.
    std::int16_t m_ownSetting = -1;
    // As it was in the file's list. Another user may have changed it since, and keeps it then.
    std::unique_ptr<CImageSetting> m_storedSetting;
    std::unique_ptr<CImageSetting> m_settings;
    bool m_isLastOfRun = false;
    bool m_isFilmScan = false;
    // Since the last time that changes were stored.
    bool m_isSetupChosen = false;
    std::unique_ptr<CImageSetting> m_setupForNext;
    bool m_isSetupOfPicture = false;
    std::vector<LeftChanges> m_left;
};
