#pragma once

#include <map>
#include <memory>
#include <vector>

#include "Win/Source/preview/view/pixel_lookup.h"
#include "Win/Source/tools/tool_window.h"
#include "engine/imagemodel/image_kinds.h"
#include "platform/base/string.h"

class CImageCorrection;
class CReloadTools;
class CToolHandler;
enum class Tool : std::int16_t;

// The codes of UpdatePreview, by what has ended.
enum PreviewUpdate : int {
    kUpdateAtOnce = 0,
    kUpdateAfterDrag = 10,
    kUpdateAfterValue = 100,
    kUpdateAfterTyping = 500,
    kUpdateAndWait = 9999,
};

// Whether the correction applies that group of its settings.
bool IsGroupApplied(const CImageCorrection& correction, CorrectionGroup group);
void SetGroupApplied(CImageCorrection& correction, CorrectionGroup group, bool applied);

LevelTable MakeIdentityTable();

// The base of the tool windows that edit the image's correction in place. Each group of settings has a preset
// panel with its switch; a group that is switched off is still edited, but the preview is left alone.
class CAdjustmentWindow : public CToolWindow {
public:
    CAdjustmentWindow(CToolManager* tools, CPreview* preview, ToolKind kind);
    ~CAdjustmentWindow() override;

    const CImageCorrection& GetCorrection() const { return m_correction; }
    CImageCorrection& EditCorrection() { return m_correction; }

    void UpdatePreviewFor(CorrectionGroup group, PreviewUpdate code);
    // While something is dragged, the picture of the drag's start is shown through lookup tables.
    void BeginRealTimeFeedback();
    void ShowRealTimeFeedback(CorrectionGroup group, const LevelTables& tables);

    // The one whose field has the focus; otherwise null.
    static CAdjustmentWindow* FindTyped();

    // Shows the switches; an override shows its own controls and calls this.
    void OnImageChanged() override;

protected:
    // The panel takes the place and the number of a control of the template.
    void AddPresetPanel(UINT placeId, CorrectionGroup group);
    CReloadTools& GetPresetPanel(CorrectionGroup group) const { return *m_panels.at(group); }
    // The correction has the switch's new state.
    virtual void OnGroupSwitched(CorrectionGroup group) { UpdatePreview(kUpdateAtOnce); }
    const MessageMap& GetMessageMap() const override;
    bool OnCommand(WPARAM wParam, LPARAM lParam) override;

    // A tool of the preview that belongs to this window. Without the window it would only keep the mouse from
    // the crop, so it ends when the window is hidden in any way.
    void InstallTool(Tool tool, std::unique_ptr<CToolHandler> handler);
    void OnShowWindow(bool show, UINT status) override;

    void AddTip(UINT id, const char* text) { m_toolTip.AddWindowTool(GetDlgItem(id), text); }
    // Back to the crop tool, if this one is active.
    void LeaveTool(Tool tool);
    // Either minus key without Ctrl, with which it zooms the preview.
    static bool IsMinusSign(const MSG& message);

private:
    void OnPresetToggled(WPARAM sender, LPARAM on);

    CImageCorrection& m_correction;
    std::map<CorrectionGroup, std::unique_ptr<CReloadTools>> m_panels;
    std::vector<Tool> m_tools;
};
