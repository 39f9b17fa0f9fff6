#pragma once

#include <memory>

#include "Win/Source/tools/tool_window.h"
#include "engine/imagemodel/image_kinds.h"

class CSetupHandlerPart;

// The small panel beside a group of the correction's settings: a menu of that group's presets, and the switch
// that applies the group or leaves it out. The tool window that it lies in owns it.
class CReloadTools : public CDialog, public CPresetBehavior {
public:
    CReloadTools();
    ~CReloadTools() override;

    static CSize GetPanelSize() { return {42, 23}; }
    // The rectangle is in the window's client area.
    bool CreateInToolWindow(const CRect& rect, CToolWindow& window, bool on, CorrectionGroup group);

    bool GetButtonState() const { return m_on; }
    // Posts kMessagePresetToggled to the tool window, as a click does. Returns the former state.
    bool SetButtonState(bool on);
    // For a window that follows the correction: a message would arrive late, perhaps at another image.
    void ShowButtonState(bool on);
    void EnablePanel(bool enable);

    void ResetPreset() override { NotePreset(""); }
    // The dialog keys are the tool window's.
    bool PreTranslateMessage(MSG* message) override { return false; }

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void OnToggle() { SetButtonState(!m_on); }
    void OnMenuButton();
    void FillMenu(CMenu& menu) const;
    void NotePreset(const std::string& name);
    void Load(CSetupHandlerPart& source, std::int32_t id);
    void SaveNew();
    void Replace(std::int32_t id);
    void Delete(std::int32_t id);

    CToolWindow* m_window = nullptr;
    CorrectionGroup m_group = kGroupTone;
    std::unique_ptr<CSetupHandlerPart> m_presets;
    // The one that was last loaded or saved for this image. By name, since a new scan changes the ids.
    std::string m_presetName;
    // The group's values as they were then.
    std::vector<std::uint8_t> m_presetValues;
    bool m_on = true;
    CXPStyleButtonST m_menuButton;
    CXPStyleButtonST m_toggle;
};
