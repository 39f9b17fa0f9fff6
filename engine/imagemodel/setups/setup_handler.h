#pragma once

#include "engine/imagemodel/setups/setup_handler_part.h"

class CCaptureSettings;
class CImageDescription;
class CImageSetting;

// The program's setups: each a whole correction and description under a name. After the stored ones the list
// shows the settings that came with the current capture, whose ids begin after kFirstCaptureId, the id of the
// line above them.
//
// Files are keyed archives (".xml") or, from older versions, binary records (".set").
class CSetupHandler : public CSetupHandlerPart {
public:
    // The capture controller is not owned; null when there is none.
    explicit CSetupHandler(const CCaptureSettings* capture = nullptr);
    void SetCaptureSettings(const CCaptureSettings* capture) { m_capture = capture; }

    // All return false on failure, which changes nothing. Loading leaves the device as it is set, but a
    // camera's setup that the user has made brings its exposure.
    bool LoadSettingById(std::int32_t id, CImageCorrection& correction, CImageDescription& description);
    bool ReadSetupFile(const CFileSpec& file, CImageCorrection& correction,
                       CImageDescription& description) const;
    bool AddSetup(const std::string& name, const CImageCorrection& correction,
                  const CImageDescription& description, std::int32_t& id);
    bool ReplaceSetup(std::int32_t id, const CImageCorrection& correction,
                      const CImageDescription& description);
    // Takes one part of a setup.
    bool LoadPart(std::int32_t id, CorrectionGroup part, CImageCorrection& correction) override;

    // Null when either is missing.
    static std::unique_ptr<CImageSetting> MakeImageSetting(const CImageCorrection* correction,
                                                           const CImageDescription* description);

    std::int32_t GetItemCount(std::int32_t filmType = kAnyFilmType) const override;
    std::optional<SetupItem> GetItem(std::int32_t index, std::int32_t filmType = kAnyFilmType) const override;
    std::optional<SetupItem> GetEntryInfo(std::int32_t id) const override;
    bool IsGroupHeader(std::int32_t id) const override;
    bool IsUserSetup(std::int32_t id) const override;
    std::string GetSetupName(std::int32_t id) const override;
    std::int32_t GetDefaultSetupId() const override;
    std::int32_t GetDefaultSetupIdForFilmType(std::int32_t filmType) const;

    // The same in the scanner's or the camera's list, whichever is in use.
    std::string GetSetupNameInList(std::int32_t id, bool camera);
    bool IsUserSetupInList(std::int32_t id, bool camera);

protected:
    bool AcceptFile(CSetupListEntry& entry, CKeyCoder* archive) const override;
    bool IsOwnFile(const CFileSpec& file) const override;

private:
    std::unique_ptr<CStreamMemory> OpenOldFile(const CFileSpec& file) const;
    bool RewriteOldFile(std::int32_t id, const CImageCorrection& correction,
                        const CImageDescription& description);

    bool ReadStoredSetting(std::int32_t id, CImageCorrection& correction,
                           CImageDescription& description) const;
    const CImageSetting* GetCaptureSetting(std::int32_t id) const;
    std::vector<std::int32_t> GetCaptureIds(std::int32_t filmType) const;

    const CCaptureSettings* m_capture;
};

// Whether the setup only has the size that the user gave the picture: it may have been made from this one, or
// from one like it.
bool HasChosenSizeOf(const CImageDescription& setup, const CImageDescription& picture);
