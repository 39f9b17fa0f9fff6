#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "platform/window/window.h"

class CModeButton;
class CPreview;

// One of the tools that share the preview's mouse. The preview calls the active one; points are in its client
// area, and true means that the event is used up.
class CToolHandler {
public:
    using Pixel = std::array<std::uint16_t, 3>;

    // The button shows whether the tool is active. Neither it nor the preview is owned; both may be null.
    CToolHandler(CPreview* preview, HCURSOR cursor, CModeButton* button)
        : m_pPreview(preview), m_cursor(cursor), m_button(button) {}
    virtual ~CToolHandler() = default;

    virtual bool HandleKeyDown(UINT key, UINT repeatCount, UINT flags) { return false; }
    // Gives the preview the focus.
    virtual bool HandleLButtonDown(UINT flags, CPoint point);
    virtual bool HandleLButtonUp(UINT flags, CPoint point) { return false; }
    virtual bool HandleMouseMove(UINT flags, CPoint point) { return false; }
    // Only tools with a button are told.
    virtual void Activate(bool active) {}
    virtual HCURSOR GetCursor() const { return m_cursor; }
    virtual bool OnSetCursor(CWnd* window, UINT hitTest, UINT message);
    // The pixel under the mouse, before and after the correction.
    virtual void TrackPixelValue(const Pixel& before, const Pixel& after) {}

    void SetButtonMode(bool on);
    CModeButton* GetButton() const { return m_button; }

protected:
    CPreview* const m_pPreview;
    HCURSOR m_cursor;

private:
    CModeButton* const m_button;
};

enum class Tool : std::int16_t {
    Crop,
    ShadowPicker,
    NeutralPicker,
    HighlightPicker,
    ColorPicker,
    DetailPicker,
    GradationPicker,
    ColorInfoPicker,
    NeutralizationPicker,
};

// Owns the tools and knows the active one. The application has one; the windows install their tools when they
// are made.
class CToolManager {
public:
    // Returns the tool that was there.
    std::unique_ptr<CToolHandler> SetHandler(Tool tool, std::unique_ptr<CToolHandler> handler);
    CToolHandler* GetHandler(Tool tool) const;

    // Also switches the tools' buttons. Nothing changes for a tool that isn't installed.
    void SelectTool(Tool tool);
    Tool GetActiveTool() const { return m_activeTool; }
    CToolHandler* GetActiveHandler() const { return GetHandler(m_activeTool); }

private:
    Tool m_activeTool = Tool::Crop;
    std::array<std::unique_ptr<CToolHandler>, 9> m_handlers;
};

// The detail window's tool: the place that the window shows follows the mouse until a click.
class CPreviewPickToolHandler : public CToolHandler {
public:
    // A second base class of the detail window.
    class Target {
    public:
        virtual ~Target() = default;
        // Fractions of the picture's width and height, below 1.
        virtual void SetPickPosition(double x, double y) = 0;
        // Renders the active view, if there is one, and takes its highlight frame away.
        virtual void FinishPick() = 0;
    };

    // The window is not owned.
    CPreviewPickToolHandler(CPreview* preview, HCURSOR cursor, Target* detailWindow)
        : CToolHandler(preview, cursor, nullptr), m_detailWindow(detailWindow) {}

    bool HandleLButtonDown(UINT flags, CPoint point) override;
    bool HandleMouseMove(UINT flags, CPoint point) override;

private:
    Target* const m_detailWindow;
};
