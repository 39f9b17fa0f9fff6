#pragma once

// One magnifying view of the detail window, which owns it. While the user points it shows a quick picture,
// enlarged from the preview's pixels; once the point is fixed, a full one, read from the image's source. A
// view that is held keeps its picture whatever changes. It counts in the screen's physical pixels.

#include "Win/Source/framework/bitmaps/image_dib.h"
#include "Win/Source/tools/detail/detail_renderer.h"
#include "platform/window/window.h"

class TDetailWindow;

class TDetailView : public CWnd {
public:
    using Stage = CDetailRenderer::Stage;

    TDetailView(TDetailWindow& window, int index);

    // It follows the preview's detail picker, and has a frame.
    bool IsActive() const { return m_active; }
    void SetActive(bool active);
    bool IsHeld() const;
    bool IsMagnifierOn() const;
    bool HasFullPicture() const { return m_fullReady; }
    bool IsReading() const { return m_reading; }
    // What is drawn, and where; the view may show only the middle of that.
    const CImageDIB& GetPicture() const { return ShowsFullPicture() ? m_fullPicture : m_quickPicture; }
    CRect ComputeDrawRect() const;

    // --- Emptying ---

    void ClearPictures();
    // Also forgets what was read, lifts the hold and deactivates.
    void Reset();
    // Blanks the pixels; the state stays.
    void FillPictures();

    // --- The quick picture ---

    // Fractions of the picture as the preview shows it.
    void SetPosition(double x, double y);
    // As a click does.
    void Select();
    void OnSizeChanged();
    void OnMagnifierToggled();

    // --- The full picture ---

    void Render();
    void Reread(bool force);
    void Reprocess(Stage first, bool force = false);
    // Back to the last one, if there was one.
    void RestoreFullPicture();
    void OnHoldChanged();

protected:
    const MessageMap& GetMessageMap() const override;
    void OnPaint() override;
    bool OnEraseBkgnd(CDC* dc) override { return true; }
    void OnLButtonDown(UINT flags, CPoint point) override;
    void OnKeyUp(UINT key, UINT repeatCount, UINT flags) override;

private:
    CSize GetInnerSize() const;
    // In the preview's picture.
    CRect ComputeRegion() const;
    void RefreshQuickPicture();
    bool CanRender() const;
    void FollowScale();
    void OnReadAgain();
    void ShowReadFailure(ScanStatus status);
    void Redraw();
    bool ShowsFullPicture() const { return m_fullReady && !IsMagnifierOn(); }
    bool IsRotatedAgainstImage() const;
    void DrawPicture(CDC& dc);
    void DrawSampleSquares(CDC& dc) const;

    TDetailWindow& m_window;
    const int m_index;
    CDetailRenderer m_renderer;
    CImageDIB m_quickPicture;
    CImageDIB m_fullPicture;
    // Both in the upright image, so that they outlast a rotation.
    DetailPosition m_position;
    DetailPosition m_renderedPosition;
    // The image's when the full picture was drawn.
    std::int16_t m_rotation = 0;
    bool m_active = false;
    bool m_quickReady = false;
    bool m_fullReady = false;
    // The view was clicked while it had a full picture, which the next move of the point drops.
    bool m_hadFullPicture = false;
    // A change was skipped while the view was held, and a new picture.
    bool m_pendingUpdate = false;
    bool m_pendingRead = false;
    bool m_reading = false;
};
