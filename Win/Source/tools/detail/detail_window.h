#pragma once

// The tool window with one to four magnifying views side by side. The application owns it. Main thread only.

#include <array>
#include <memory>
#include <span>

#include "Win/Source/tools/tool_handler.h"
#include "Win/Source/tools/tool_window.h"

class TDetailView;

class TDetailWindow : public CToolWindow, private CPreviewPickToolHandler::Target {
public:
    static constexpr int kMaxViews = 4;

    TDetailWindow(CToolManager* toolManager, CPreview* preview, ToolKind kind);
    ~TDetailWindow() override;
    // The application's; null while there is none, and while the program quits.
    static TDetailWindow* Get();

    // --- For the rest of the program. Views that are held keep their pictures, except in ResetViews. ---

    // There is another image, or none.
    void ResetViews();
    void ClearViews();
    // After a change of the correction; `resample` when that of the dust repair is among them.
    void ReprocessViews(bool resample, bool force = false);
    // After a change of lightness or sharpening alone.
    void RedisplayViews();
    // The source has other pixels now.
    void RereadViews(bool force = false);
    // One that is held waits for its release.
    void RenderViews();
    // Fractions of the picture as the preview shows it.
    void TrackMagnifier(double x, double y);

    int GetViewCount() const { return m_viewCount; }
    TDetailView& GetView(int index) const { return *m_views.at(index); }
    // Null when none is active.
    TDetailView* GetActiveView() const;
    // 100, 200 or 400 per cent.
    int GetZoom() const { return m_zoom; }
    bool IsMagnifierOn() const { return m_magnifierBox.GetCheck() == BST_CHECKED; }

    // --- For its views ---

    CButtonST& GetHoldBox(int index) { return m_holdBoxes.at(index); }
    CWnd& GetLabel(int index) const;
    bool IsReading() const;
    void RestoreAndDeselectAll();
    // Makes the view follow the mouse over the preview.
    void SelectView(TDetailView& view);
    void OnViewRendered(int index);

    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;
    void OnSize(UINT type, int width, int height) override;
    void OnGetMinMaxInfo(MINMAXINFO* info) override;
    void OnShowWindow(bool show, UINT status) override;
    void OnDestroy() override;

private:
    void SetPickPosition(double x, double y) override;
    void FinishPick() override;

    std::span<const std::unique_ptr<TDetailView>> GetShownViews() const;
    void SetupControls();
    void AddView();
    void RemoveView();
    void SetViewCount(int count);
    void OnZoomIn() { SetZoom(m_zoom * 2); }
    void OnZoomOut() { SetZoom(m_zoom / 2); }
    void SetZoom(int zoom);
    void OnHoldClicked(UINT id);
    void OnMagnifierToggled();
    void UpdateButtons();
    CRect GetPlace(const CWnd& control) const;
    // Of the whole window, when each view is that large.
    CSize GetSizeForViews(CSize view) const;
    void LayoutViews();

    std::array<std::unique_ptr<TDetailView>, kMaxViews> m_views;
    std::array<CXPStyleButtonST, kMaxViews> m_holdBoxes;
    std::array<CXPStyleButtonST, 4> m_buttons;
    CXPStyleButtonST m_magnifierBox;
    int m_viewCount = kMaxViews;
    int m_zoom = 100;
    // From the template: the first view's corner, and the room between two views and below them.
    CPoint m_viewOrigin;
    int m_viewGap = 0;
    int m_footerHeight = 0;
};
