#pragma once

// Whose settings are in use. Film scanner and cameras each have a setup and corrections of their own, which
// the preferences keep while the other kind, or a stored image, is being worked with. The form's controls own
// it.

#include <array>
#include <functional>
#include <map>
#include <memory>

#include "engine/foundation/streams/file_spec.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"

class CPreviewWindow;

class CModeSettings {
public:
    // At the start, when the device's kind has changed, and when a new picture follows a stored one. The list
    // of setups must be this kind's already.
    void Enter(CPreviewWindow& form, bool camera);
    // Around whatever takes over the settings of a stored image; `load` returns whether it did. They may be
    // others of the picture that is shown.
    bool UseStored(const std::function<bool()>& load, bool areOfShownPicture = false);
    bool IsStoredInUse() const;
    // The scanner's, also while those of a stored image are in use.
    static std::unique_ptr<CImageSetting> CopyOwnOfScanner();
    // They lie as the camera or the film did in the last session.
    static void StraightenThoseSetAside();
    // False when the camera's settings are in use.
    static bool DropCropSetAsideForCamera();
    // Gives the scanner's settings the crop that they had when they were last set aside. A stored image has
    // none for the film.
    void RestoreCropOnFilm() const;
    // A setup that the user chooses for a stored image is also the next picture's, but not one of the image's
    // own settings.
    void OnSetupChosen(const CPreviewWindow& form, std::int32_t id, std::int32_t formerId);
    // A setup that was used for a film's stored scan was for that one alone.
    void BeginNextFilm(const CPreviewWindow& form, bool isThere = true);
    // One of the user's was renamed, or deleted, and another takes its place.
    void ReplaceUserSetup(const std::string& former, const std::string& name, bool isUserSetup);
    // By Undo or Redo.
    void OnSetupRestored(const CPreviewWindow& form, std::int32_t id);
    // Whoever puts a capture upright again that was turned like the next ones means these too.
    void OnCaptureTurned() const;
    // The next capture takes the settings of the stored one that is shown.
    void AdoptStored(bool isOfThisBack);
    // Nobody has changed the output size of the stored image that is in use.
    bool HasSizeOfStored(const CImageDescription& description) const;
    // A setup that is made beside a stored image has the default profiles, too, unless others were chosen.
    void FitOutputProfilesOfSetup(bool camera, CImageCorrection& correction) const;

private:
    // For the input, RGB, CMYK and grey.
    using Profiles = std::array<CFileSpec, 4>;

    void SetAsideOwn();
    void TakeOrientationOfLastCapture() const;
    void GiveBackOwn(bool camera, std::int32_t id) const;
    static void GiveBack(bool camera, const CImageSetting& own);
    void AdoptProfile(ProfileKind kind, const CImageCorrection& own, bool isOfThisBack,
                      CImageCorrection& correction, bool isForSetup = false) const;
    static void AdoptSetupOfStored();

    // A stored image names fixed profiles in place of the default ones and the device's.
    Profiles m_storedProfiles;
    CImageDescription m_storedDescription;
    CImageDescription m_filmDescription;
    // One of its own settings was chosen while it was shown. The next one still lies as it does.
    bool m_isLastCaptureInUse = false;
    static constexpr std::int32_t kNoSetup = -1;
    // The device's own settings that a setup for the stored image has replaced, by the setup that the image
    // had before it.
    std::map<std::int32_t, std::unique_ptr<CImageSetting>> m_replacedOwn;
    // Before any of these setups.
    std::unique_ptr<CImageSetting> m_firstReplacedOwn;
};
