#pragma once

#include <vector>

#include "Win/Source/framework/controls/my_tool_tip_ctrl.h"
#include "Win/Source/tools/tool_kind.h"
#include "platform/window/dialogs/dialog.h"
#include "platform/window/kits/button_st.h"

class CPreview;
class CPreviewWindow;
class CToolManager;

// To a tool window from one of its preset panels: the panel in wParam, and its switch in lParam.
constexpr UINT kMessagePresetToggled = 30325;

// A second base class of the preset panels inside tool windows.
class CPresetBehavior {
public:
    virtual ~CPresetBehavior() = default;
    // Another image or setting is shown: no preset is in force any more.
    virtual void ResetPreset() = 0;
};

// The base of the floating tool windows: modeless dialogs that the application makes at its start and owns.
// The program's shortcuts work in them, navigation and zoom keys go on to the preview window, and that
// window's tool button follows them.
class CToolWindow : public CDialog {
public:
    // Nothing is owned, and all may be null. The window is made later, with Create and its template.
    CToolWindow(CToolManager* toolManager, CPreview* preview, ToolKind kind, CWnd* parent = nullptr);
    explicit CToolWindow(UINT templateId, CWnd* parent = nullptr) : CDialog(templateId, parent) {}

    void SetContext(CToolManager* toolManager, CPreview* preview, ToolKind kind);
    CToolManager* GetToolManager() const { return m_toolManager; }
    CPreview* GetPreview() const { return m_preview; }

    // The current image or its setting changed. An override refreshes its controls and calls this.
    virtual void OnImageChanged() { ResetPresetBehaviors(); }
    virtual bool UpdatePreview(int delay);
    // Not owned.
    void AddPresetBehavior(CPresetBehavior* panel);
    void ResetPresetBehaviors();

    // Ends the window at the bottom or the top of a control. `buttonId` is a CModeButton that shows the
    // state, or -1.
    virtual void SetExpanded(bool expanded, int itemId, int buttonId);
    // For the program's own reasons; a window that the user had closed doesn't come back.
    virtual void HideTemporarily();
    virtual void RestoreTemporarilyHidden();
    // Both only in a window that called AllowTranslucency. The second is the user's choice, which also
    // outlasts a move of the window.
    void SetTranslucent(bool on);
    void ToggleTranslucency();

    // Whether a control that needs the keys has the focus; the preview window asks before it acts on one.
    virtual bool IsTextInputFocused() const { return false; }
    // True when the key is used up. It may turn Enter into Tab.
    virtual bool HandleKeyDown(MSG* message);
    void AddEnterAsTabControl(UINT id);
    // What the field with the focus shows while nobody types is a whole number.
    static void NoteWholeText();
    const CString& GetWholeText() const { return m_wholeTexts.back(); }
    bool IsEnterAsTabControl(UINT id) const;

    bool OnInitDialog() override;
    void OnCancel() override;
    bool PreTranslateMessage(MSG* message) override;

protected:
    void AllowTranslucency() { m_translucencyAllowed = true; }
    // Enter moves on like Tab in every control, unless the constructor calls this. It then does so only in
    // those for which IsTextInputControl returns true; setting `stop` ends the questions.
    void LimitEnterAsTab() { m_enterAsTabEverywhere = false; }
    virtual bool IsTextInputControl(UINT id, bool* stop) { return false; }
    // When a field of a number is left. One outside the limits, typed digit by digit, gives way to the last
    // whole one inside them. Returns what was typed, for CheckLeftField.
    CString LeaveNumberField(UINT id, double low, double high);
    // Null without a preview.
    CPreviewWindow* GetPreviewWindow() const;

    const MessageMap& GetMessageMap() const override;
    bool OnCommand(WPARAM wParam, LPARAM lParam) override;
    LRESULT DefWindowProc(UINT message, WPARAM wParam, LPARAM lParam) override;
    void OnKillFocus(CWnd* winner) override;
    void OnClose() override;
    void OnKeyDown(UINT key, UINT repeatCount, UINT flags) override;
    void OnMove(int x, int y) override;

    CMyToolTipCtrl m_toolTip;
    CThemeHelperST m_themeHelper;

private:
    void CollectEnterAsTabControls();
    void CheckToolButton(bool checked);
    void OnExit();

    CToolManager* m_toolManager = nullptr;
    CPreview* m_preview = nullptr;
    ToolKind m_kind = ToolKind::None;
    std::vector<CPresetBehavior*> m_presetBehaviors;
    std::vector<UINT> m_enterAsTabControls;
    // Of the field with the focus, since it got that.
    std::vector<CString> m_wholeTexts{CString()};
    bool m_enterAsTabEverywhere = true;
    bool m_hiddenByProgram = false;
    bool m_translucencyAllowed = false;
    bool m_translucent = false;
};
