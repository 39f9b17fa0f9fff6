#pragma once

// Scanner and camera each keep their setup and the image's settings while the user works with the other. The
// form's controls own it.

#include <array>
#include <memory>
#include <optional>
#include <string>

class CPreviewWindow;
class CStreamMemory;

class CModeSettings {
public:
    CModeSettings();
    ~CModeSettings();

    // Selects the mode's setup. After the other mode it also brings back the settings that this one had, or
    // the first time loads the setup. The list of setups must be this mode's already.
    void EnterMode(CPreviewWindow& form, bool camera);
    // A file can change the mode too; it brings its own settings.
    void SetShownMode(bool camera) { m_shownMode = camera; }

private:
    struct Snapshot {
        std::unique_ptr<CStreamMemory> settings;
        std::string setupName;
        bool isUserSetup = false;
    };

    // The scanner's, then the camera's.
    std::array<Snapshot, 2> m_snapshots;
    std::optional<bool> m_shownMode;
};
