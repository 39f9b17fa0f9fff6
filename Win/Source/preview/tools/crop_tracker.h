#pragma once

// A rectangle that the user draws, moves and resizes with the mouse. The preview owns the one that stands for
// the image's crop; subclasses move the overlay and select thumbnails.
//
// The rectangle is always in scroll coordinates. Points from the mouse are in the owner's client area.

#include <optional>

#include "platform/window/window.h"

class CImageData;
class CPreview;

enum class TrackerHandle {
    Nothing = -1,
    TopLeft,
    TopRight,
    BottomRight,
    BottomLeft,
    Top,
    Right,
    Bottom,
    Left,
    Middle,
};

class CCropTracker {
public:
    // The tracker of the application's crop.
    explicit CCropTracker(CPreview& view);
    // A plain rectangle in any window, which is not owned.
    explicit CCropTracker(CWnd* owner) : m_pOwner(owner) {}
    virtual ~CCropTracker() = default;

    const CRect& GetRect() const { return m_rect; }
    void SetRect(const CRect& rect) { m_rect = rect; }
    void Clear() { m_rect.SetRectEmpty(); }
    void Normalize() { m_rect.NormalizeRect(); }
    // A drag makes neither side shorter.
    int GetMinimumSize() const { return m_pOwner->ScaleToClient(8); }
    bool IsTracking() const { return m_tracking; }

    // Takes the description's crop. A crop of the whole image leaves the rectangle empty.
    void UpdateFromCrop();
    // Of the last drag.
    bool WasCancelled() const { return m_wasCancelled; }
    // Writes the description's crop. With `notify` the form shows the new output size.
    void UpdateToCrop(bool notify);

    // Before Track. `aspect` is the height / width that a resize keeps, or 0; the output then keeps its size
    // in pixels, and the description's zoom follows from `scale`.
    void SetConstraints(TrackerHandle handle, float aspect, float scale);
    void ClearConstraints() {
        m_fAspect = 0;
        m_isMove = false;
    }
    // Follows the mouse until the button goes up; Escape and the right button cancel. Without a handle it
    // takes the one under the point. Returns whether the rectangle changed.
    bool Track(CPoint point, bool allowInvert, std::optional<TrackerHandle> handle = {});
    TrackerHandle HitTest(CPoint point) const { return HitTestHandles(point + GetScrollOffset()); }
    // Shows the cursor of the handle under the mouse; false when there is none.
    bool SetCursor(UINT hitTest) const;
    void Draw(CDC& dc) const;

protected:
    // All in scroll coordinates.
    virtual TrackerHandle HitTestHandles(CPoint point) const;
    virtual CRect GetBounds() const;
    // Limits m_rect after a step of the mouse. False when it was too small.
    virtual bool AdjustRect(TrackerHandle handle, const CRect& former);
    virtual void KeepInBoundsOnMove(const CRect& bounds);
    virtual void AdjustForAspect(TrackerHandle handle);
    virtual bool IsSizeValid(int& minimumWidth) const;
    // Shows the rectangle of a drag in place of the one before; an empty one only takes that away.
    virtual void DrawTrackerRect(const CRect& rect);
    // After each step that changed the rectangle.
    virtual void OnChangedRect() {}

    CPoint GetScrollOffset() const;

    CWnd* const m_pOwner;
    CRect m_rect;
    // When the running or last drag began.
    CRect m_rcStart;

private:
    bool HasHandle(TrackerHandle handle) const;
    CRect GetHandleRect(TrackerHandle handle) const;
    void MoveHandle(TrackerHandle handle, CSize by);
    void EnforceMinimumSize(TrackerHandle handle);
    void ClampToBounds(const CRect& bounds);
    int GetHandleSize() const;
    void KeepOutputSize(CImageData& image);

    // Null for a plain rectangle.
    CPreview* const m_pView = nullptr;
    float m_fAspect = 0;
    // The crop then keeps its exact size, which may be one that the user has typed.
    bool m_isMove = false;
    int m_nWidthAtLock = 0;
    float m_fScaleAtLock = 0;
    // In centimetres.
    float m_fCropWidthAtLock = 0;
    float m_fCropHeightAtLock = 0;
    // How far a resize with a locked aspect may go.
    CRect m_rcBounds;
    // In the client area.
    CRect m_rcLastDrag;
    bool m_bAllowInvert = false;
    bool m_tracking = false;
    bool m_wasCancelled = false;
};
