#pragma once

#include <array>
#include <future>
#include <memory>
#include <string>
#include <vector>

#include "engine/imagemodel/preferences/preferences.h"
#include "platform/base/string.h"

class CWnd;
class LTCIniFile;

// The preferences with their files in the user's settings folder. The application makes the one object at its
// start, which loads everything, saves it when it ends, and deletes it.
//
// "Pref.xml" is read first; "Pref.prf", the same settings in the older form, stands in for it.
// "UserLinks.ini" keeps the folder links and the lists of folders.
class CPreferencesPC : public CPreferences {
public:
    CPreferencesPC();
    // Writes the folder links and lists; SavePreferences must come before.
    ~CPreferencesPC() override;

    // True when all files were written. One that was not keeps its former contents.
    bool SavePreferences();
    // For a program that comes to a sudden end. Writes "Pref.xml" beside the user's work, if it has changed,
    // and tells of no failure.
    void KeepPreferences();
    bool SaveFrames();
    // Before others are saved in place of frames that could not be read.
    void KeepDamagedFrames();
    // Settings, correction and description of a new user.
    void ResetPreferences();

    static CString GetPrefFileName(bool keyed) { return keyed ? "Pref.xml" : "Pref.prf"; }
    static CString GetPrefPath(bool keyed);
    // The contents of the binary file of the preferences, and of the custom frames. A missing file is made
    // with what is valid now; null when it cannot be read.
    std::unique_ptr<CStream> OpenPrefStream();
    std::unique_ptr<CStream> OpenFramesPrefStream();
    // Whether the program began without "Pref.xml".
    bool WasKeyedFileMissing() const { return m_keyedFileMissing; }

    // In place of the names that stand for the default profiles it gives the profiles' own.
    CFileSpec GetDefaultOutProfile(std::int32_t kind) const override;

    // --- Places of windows ---

    void StoreWindowState(const CWnd& window, std::int32_t index, bool collapsed);
    // For one that is only hidden for the moment.
    void StoreWindowAsOpen(std::int32_t index) { m_values.windowStates.at(index).m_open = true; }
    // False when there is no such place.
    bool ClearWindowState(std::int32_t index);
    // Puts the window back, or into the middle when its place is lost, and shows or hides it as it was. True
    // for a window that was collapsed.
    bool RestoreWindowState(std::int32_t index, CWnd& window, bool useStoredSize);

    // --- Folder links; all end in a backslash ---

    static CString GetUserLinksIniPath();
    const CString& GetPrefsRootFolder() const { return m_prefsRootFolder; }
    const CString& GetBatchPresetsRootFolder() const { return m_batchPresetsRootFolder; }
    const CString& GetSettingsRootFolder() const { return m_settingsRootFolder; }
    const CString& GetDeviceRootFolder() const { return m_deviceRootFolder; }
    // Returns the former folder.
    CString SetDeviceRootFolder(const CString& folder);

    // Whether the preview shows the image through the mask around the crop.
    bool GetCropMaskTransparency() const { return m_cropMaskTransparency; }
    void SetCropMaskTransparency(bool transparent) { m_cropMaskTransparency = transparent; }

    // --- Recent and favourite folders ---

    // Kind 0 of images on this computer, kind 1 of images inside a camera back. Folders that don't exist are
    // in no list; letter case doesn't count.
    using FolderList = std::vector<std::string>;

    // Keeps the newest five. False for a folder that is in the list already.
    bool AddToRecentList(const std::string& path, std::int32_t kind);
    bool RemoveFromRecentList(const std::string& path, std::int32_t kind);
    bool IsRecent(std::int32_t kind, const std::string& path) const;
    const FolderList& GetRecentList(std::int32_t kind) const { return m_recentLocations.at(kind); }
    void SetRecentList(std::int32_t kind, const FolderList& list) { m_recentLocations.at(kind) = list; }
    std::int32_t GetRecentCount(std::int32_t kind) const;

    bool AddToFavourites(std::int32_t kind, const std::string& path);
    bool RemoveFromFavourites(const std::string& path, std::int32_t kind);
    bool IsFavourite(std::int32_t kind, const std::string& path) const;
    const FolderList& GetFavouriteList(std::int32_t kind) const { return m_favouriteLocations.at(kind); }
    void SetFavouriteList(std::int32_t kind, const FolderList& list) { m_favouriteLocations.at(kind) = list; }
    std::int32_t GetFavouriteCount(std::int32_t kind) const;

    // -1 when the folder is not in the list.
    static std::int32_t FindLocation(const FolderList& list, const std::string& path);

    // Where the window onto the images inside a camera back starts.
    CFileSpec GetDefaultHWImageFolder() const;
    void SetDefaultHWImageFolder(const CFileSpec& folder);

protected:
    void SetDefaultCredits() override;

private:
    bool LoadKeyed();
    void LoadBinary();
    void CheckVersion(bool binary);
    bool SaveKeyed();
    bool SaveBinary();
    void ReadLegacyPositions();

    void PlaceWindow(const CWindowState& state, CWnd& window, bool useStoredSize) const;

    bool InitUserLinks();
    void ReadUserLinks();
    void WriteUserLinks();
    void WriteLinks(const LTCIniFile& file) const;
    void SetDefaultFolders();
    void ReadLocations(std::int32_t kind);
    void WriteLocations(std::int32_t kind);

    bool m_keyedFileMissing = false;
    std::string m_keptText;
    std::future<void> m_keeping;
    bool m_cropMaskTransparency = true;
    CString m_prefsRootFolder;
    CString m_batchPresetsRootFolder;
    CString m_deviceRootFolder;
    CString m_settingsRootFolder;
    CString m_defaultHWImageFolder;
    std::array<FolderList, 2> m_recentLocations;
    std::array<FolderList, 2> m_favouriteLocations;
    // Stored folders that could not be reached at this start. They are not used in this run, but stay stored
    // until the user chooses others.
    struct {
        CString deviceRoot;
        CString defaultHWImages;
        std::array<FolderList, 2> favourites;
    } m_absent;
};

// Whether the RGB profile is among the installed ones now; the program's first start installs it only after
// the preferences are made.
bool FindAdobeRGBProfile();
// Empty when there is none.
CFileSpec GetAdobeRGBProfileSpec();
