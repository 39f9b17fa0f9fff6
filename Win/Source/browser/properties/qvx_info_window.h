#pragma once

// The "Properties" window of one raw capture file: its name, data and thumbnail, with a page for its IPTC
// texts and one for its stored settings. Every edit goes to the file at once. The browser's model owns the
// window, and replaces its file object whenever it replaces its own.

#include <memory>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/controls/accel_aware_edit.h"
#include "Win/Source/tools/tool_window.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/time/date_time.h"
#include "engine/rawfiles/tiff/iptc_handler.h"

class CCaptureFlow;
class CImageSetting;
class CQvxGeneralInfo;
class CQvxHistoryInfo;
class CRawImageFile;
class CThumbnail;
class CThumbnailHandlerPC;

// The windows' items in the Window menu take their commands from this range.
constexpr std::int32_t kFirstInfoWindowCommand = 11024;
constexpr std::int32_t kLastInfoWindowCommand = 13523;

class CQvxInfoWindow : public CToolWindow {
public:
    // Hidden until Activate; null when it cannot be made. `handler` is the model that lists the file.
    static std::unique_ptr<CQvxInfoWindow> CreateForFile(CRawImageFile& file, CThumbnailHandlerPC& handler);
    ~CQvxInfoWindow() override;

    // Not owned; null when the file is gone. Refills the window, except a field that is being edited.
    void SetFile(CRawImageFile* file);
    CRawImageFile* GetFile() const { return m_file; }
    // Where the file was that is gone.
    const CFileSpec& GetFormerFile() const { return m_formerFile; }
    // Without a file it stays as long as that.
    bool IsTypedInto() const;
    bool HasUnstoredText() const;
    CFileSpec GetFileSpec() const;
    // False when another picture has got the file's name since the window was opened for it.
    bool IsPictureInFile() const;
    // Also the title and the item in the Window menu.
    void ShowFileInfo();
    void Activate();
    // Repaints it too. False when it cannot be read.
    bool ReloadThumbnail();
    void SelectLastSetting();
    // A text that is being typed goes to the file.
    void CommitFields();
    // Beside a shot no file is changed: true then, and what was typed is written afterwards.
    bool PostponeWriting();
    // For the end of the window or the program: false when one can't be, and the user learns it only now.
    bool FinishFields();
    void UpdateWindowMenuItem(bool add);
    // Of its item in the Window menu; -1 without one.
    std::int32_t GetMenuCommand() const { return m_menuCommand; }

    // --- For its pages ---

    void TogglePage();
    void UpdateButtons();

    // Changes of the file (file_changes.cpp)
    void AddKeyword();
    // False when it could not be written.
    bool WriteIPTCField(CTagIPTC::DataSet dataSet);
    void ShowStoredSetting();
    void MakeSelectedDefault();
    void DeleteSelectedSettings();
    void AddCurrentSetting();
    // The file's setting that the preview shows; -1 for none.
    int GetLoadedSetting() const;

    bool OnInitDialog() override;
    void OnCancel() override;
    bool PreTranslateMessage(MSG* message) override;

protected:
    const MessageMap& GetMessageMap() const override;
    void OnClose() override;
    void OnDestroy() override;
    void OnActivate(UINT state, CWnd* other, bool minimized) override;
    void OnTimer(std::uintptr_t id) override;
    void OnSize(UINT type, int width, int height) override;
    void OnGetMinMaxInfo(MINMAXINFO* info) override;
    void OnSysCommand(UINT command, LPARAM lParam) override;

private:
    // To itself: a box must not open while the focus is on its way to another control.
    static constexpr UINT kMessageIllegalName = 30312;
    static constexpr UINT kMessageNotWritten = WM_APP + 1;
    static constexpr UINT kMessageNotRenamed = WM_APP + 2;

    CQvxInfoWindow(CRawImageFile& file, CThumbnailHandlerPC& handler);

    // Null while the program ends.
    CCaptureFlow* GetCaptureFlow() const;
    bool IsCurrentImage() const;
    void CreatePages();
    void SelectPage();
    void LayOutPages();
    void ShowName();
    void ResetName();
    void RenameFile();
    // Inside its folder; never in the place of another file.
    bool MoveFileTo(const CString& newName);
    void OnIllegalName();
    void WriteSoon();
    void ReportNotWritten();
    void OnNotWritten();
    CString DescribeRefusal() const;
    void OnNotRenamed();
    // False, and the file as it was, when it cannot be changed; the user is told.
    bool ChangeFile(const std::function<void(CRawImageFile&)>& change);
    void OnSettingsChanged();

    CRawImageFile* m_file;
    CFileSpec m_formerFile;
    // Empty while it isn't known.
    CDateTime m_captureDate;
    CThumbnailHandlerPC& m_handler;
    // The image belongs to a camera back: there is no history, and nothing can be edited.
    const bool m_isReadOnly;
    // Fields write to the file only while this is set.
    bool m_isActive = false;
    // The window was closed while the program was too busy to give the name that was typed.
    bool m_renamesLater = false;
    // A box says so, or will.
    bool m_isReportingNotWritten = false;
    CString m_refusal;
    int m_initialWidth = 0;
    HWND m_opener{};
    std::int32_t m_menuCommand = -1;
    // What the name field was given.
    CString m_shownName;

    CThemeComboBox m_pageCombo;
    CWordsEdit m_nameEdit;
    std::unique_ptr<CThumbnail> m_thumbnail;
    std::unique_ptr<CQvxGeneralInfo> m_generalPage;
    // Null for a read-only file.
    std::unique_ptr<CQvxHistoryInfo> m_historyPage;
};
