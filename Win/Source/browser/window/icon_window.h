#pragma once

// A browser window: the thumbnail viewer with its location chooser, buttons and menu bar. The application
// owns two. The Thumbnails window shows the folder that new captures go to; the Import window shows the
// images inside a camera back, or a folder of such images, as on a memory card.

#include <cstdint>
#include <deque>
#include <memory>

#include "Win/Source/browser/window/folder_look.h"
#include "Win/Source/browser/window/icon_info_tip.h"
#include "Win/Source/browser/window/location_combo_box.h"
#include "Win/Source/framework/controls/accel_aware_edit.h"
#include "Win/Source/tools/tool_window.h"
#include "common/clock.h"

class CIconViewer;
class CThumbnailHandlerPC;

// The Import window's item in the Window menu.
constexpr UINT kCommandRaiseImportWindow = 32928;

// The fields for the next image's name and for the search text.
class CEditIconWindow : public CWordsEdit {
public:
    // The keyboard may only have come back after a click elsewhere, and a command is meant for the picture.
    bool HasOwnUndo() const override { return !m_isUntouched; }
    // The next text takes the place of this one, also when the selection has been lost by then. Not so once
    // the user has moved the caret.
    void SelectForNext();
    // What a barcode reader has just read is a whole name, and no part of the one that the last pictures
    // have, nor of one that somebody has begun.
    void EndReading(const CString& nameOfLast);
    bool PreTranslateMessage(MSG* message) override;

    void OnLostReading(const CString& text) override;
    // Scans get their names when they are saved.
    bool TakesReadings() const override;
    void OnReadingInside(const CString& former, const CString& text) override {
        m_readingInside = {former, text};
        m_readAt = GetTickCount64();
    }

protected:
    LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override;
    void OnKillFocus(CWnd* winner) override {
        m_isWholeByClick = false;
        m_isUntouched = true;
        CWordsEdit::OnKillFocus(winner);
    }
    // Who clicks into the field, or has it read a barcode then, means another name, also when all of it is
    // selected already. The next click sets the caret.
    void OnLButtonDown(UINT flags, CPoint point) override;
    void OnLButtonUp(UINT flags, CPoint point) override;
    void OnChar(UINT character, UINT repeatCount, UINT flags) override;
    // Not one word: the next name takes the place of the whole one.
    void OnLButtonDblClk(UINT flags, CPoint point) override {
        CWordsEdit::OnLButtonDblClk(flags, point);
        SetSel(0, -1);
    }

private:
    bool IsWholeSelected() const;
    void BeginText();

    // Whatever text comes next takes its place.
    std::optional<CString> m_counted;
    // Since it last had no keys. It may get them only after the press.
    bool m_isUntouched = true;
    bool m_isClickedInto = false;
    bool m_isWholeByClick = false;
    // While the program is at work.
    std::deque<CString> m_readings;
    // What stood there before, and what was read.
    std::optional<std::pair<CString, CString>> m_readingInside;
    std::uint64_t m_readAt = 0;
};

// Nobody looks for the day's pictures elsewhere unasked.
// Once for each loss: a picture that was written into the folder ends it.
void TellOfLostFolder(const CString& lost, const CString& next);
void NoteFolderIsThere();

class CIconWindow : public CToolWindow {
public:
    // Which of the preferences' lists of folders a window uses.
    enum FolderList : std::int32_t { kThumbnailFolders = 0, kImportFolders = 1 };

    // The tool kind tells which of the two it is.
    CIconWindow(CToolManager* toolManager, CPreview* preview, ToolKind kind);
    ~CIconWindow() override;

    // Both null while there is none.
    CIconViewer* GetIconViewer() const;
    CThumbnailHandlerPC* GetThumbnailHandler() const;
    bool IsImageBankMode() const { return m_isImport; }

    void ShowAndList(bool activate = true);
    void OnNameRead(const CString& name);
    // Nothing was typed or clicked there since the keyboard came back.
    void SelectUntouchedName();
    // The progress window of a longer run takes the keys, so that a name would be cut in two. Runs may be
    // within each other.
    void HoldName();
    void ReleaseName();
    // Of a run that takes no names from here: what a barcode reader reads is whole, and counts at once.
    void LetNameBeRead(bool isLet) { m_runsBesideReadings += isLet ? 1 : -1; }
    void ApplySortMode();
    void ShowCropFrames();
    // Into the preferences.
    void SaveState() const;
    // All but the place in the list, which has a file of its own.
    void NoteState() const;
    // Those that work on the selection while this window is active, in place of the preview's image.
    static bool IsSelectionCommand(UINT id);

    // --- Locations (icon_window_locations.cpp) ---

    // Also notes the current folder as a recent one.
    void FillLocationCombo();
    // The empty folder is the image bank. Without `force` the one that is shown is not read again.
    void SwitchToFolder(const CString& folder, bool force);
    // Leaves a folder that is gone.
    void OnStorageChanged();
    // Empty when the user cancels.
    static CString AskForFolder(FolderList list, CWnd* owner, const CString& initialFolder);

    bool OnInitDialog() override;
    bool PreTranslateMessage(MSG* message) override;
    bool HandleKeyDown(MSG* message) override;
    void OnCancel() override;
    bool IsTextInputFocused() const override;

protected:
    const MessageMap& GetMessageMap() const override;
    bool IsTextInputControl(UINT id, bool* stop) override;
    LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override;
    void OnSize(UINT type, int width, int height) override;
    void OnGetMinMaxInfo(MINMAXINFO* info) override;
    void OnShowWindow(bool show, UINT status) override;
    void OnEnable(bool enable) override;
    void OnRefusedClick(const CWnd& clicked, UINT flags, CPoint point) override;
    bool OnRefusedKey(const CWnd& focus, UINT key) override;
    CBrush* OnCtlColor(CDC* dc, CWnd* control, UINT kind) override;
    void OnInitMenuPopup(CMenu* popup, UINT index, bool systemMenu) override;

private:
    void AttachControls();
    void RestoreViewSettings();
    void CreateToolTips();
    void UpdateWindowMenu(bool add);
    void OnSortChanged(WPARAM viewer, LPARAM icon);
    void ShowFilteredList();
    void OnSortDirection();
    void OnIconSize();
    void MakeRoomForIcons();
    void OnSearchTyped();
    void OnSearchLeft();
    void OnApprovalSort();
    void OnNameEntered();
    void OnNameTyped();
    void EnterName();
    void FinishName();
    // The field gets the last name that counted. False when that is the same.
    bool GiveUpTypedName();
    void OnSearch();
    void ApplySearch();
    void OnFolderWanted();
    void OnCropFrames();
    void OnToolTipDisplay(NMHDR* notification);

    // icon_window_locations.cpp
    bool NoteLateLocation(UINT key);
    void OnLateLocation();
    int FindLateLocation() const;
    FolderList GetFolderList() const { return m_isImport ? kImportFolders : kThumbnailFolders; }
    CString GetCurrentFolder() const;
    void GoToStartFolder();
    void OnLocationSelected();
    // As if the user had chosen it; false when there is no such entry.
    bool SelectLocation(CLocationComboBox::Kind kind, int number = 1);
    void ChooseLocation();
    void ExploreLocation() const;
    void OpenFolder(const CString& folder, bool force);

    // icon_window_commands.cpp
    static void AddCommandHandlers(std::vector<MessageMapEntry>& entries);
    bool IsCommandEnabled(UINT id) const;
    bool IsContextItemEnabled(UINT id, std::int32_t clickedIndex) const;
    void OnUpdateCommand(CCmdUI* item);
    void OnMenuCommand(UINT id);
    void RunCommand(UINT id);
    // Those that ask or show a progress.
    void RunLongCommand(UINT id);
    void OnButton(UINT id);
    void UpdateContextMenu(CMenu& menu, std::int32_t clickedIndex);
    void RefreshNeutralizeMenu(CMenu& popup) const;
    void OnProperties();
    void OnApplyPreset(UINT id);
    void OnSelectAll();
    void OnUpdateSelectAll(CCmdUI* item);

    // icon_window_keys.cpp
    bool HandleLocationKey(UINT key);
    bool IsWithinText(UINT key);
    bool HandleEditingKey(UINT key);
    bool HandleNavigationKey(MSG& message);
    bool PassToViewer(UINT key);

    const bool m_isImport;
    const std::unique_ptr<CIconViewer> m_viewer;
    // The current folder, while it is known to be gone.
    CString m_lostFolder;
    // With its volume.
    std::pair<CString, std::uint64_t> m_seenFolder;
    CFolderLook m_folderLook;
    bool m_isSortAscending = true;
    // From the template.
    int m_leastHeight = 0;
    BCMenu m_menu;
    CLocationComboBox m_locations;
    // Typed into no field.
    std::uint64_t m_lastLetter = 0;
    // The key that asked for a folder during a shot, which opens the list when that is over.
    std::optional<UINT> m_lateLocation;
    CThemeComboBox m_sortCombo;
    CThemeComboBox m_sizeCombo;
    CEditIconWindow m_nameEdit;
    int m_nameHolds = 0;
    int m_runsBesideReadings = 0;
    std::optional<CString> m_nameReadMeanwhile;
    CEditIconWindow m_searchEdit;
    CPPToolTip m_editTip;
    CPPIconViewerToolTip m_iconTip;
    CFont m_warningFont;
};
