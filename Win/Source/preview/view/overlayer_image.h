#pragma once

// A picture file that is laid over a window's photograph, where the user can move and resize it. The window
// owns it.

#include <optional>

#include "Win/Source/framework/bitmaps/cx_image.h"

class CPreview;
class CWnd;

class COverlayerImage : public CxImage {
public:
    explicit COverlayerImage(CWnd& owner) : m_owner(owner) {}
    // False, after a message, when the file cannot be decoded.
    bool LoadOrTell(const CString& path);

    // After the area has changed: the picture keeps its relative place. Without `show` it forgets its place.
    void Place(bool show);
    // As large as fits, in the middle.
    void FitToArea();
    // In the area's coordinates; empty until it is placed.
    CRect GetPlaceRect() const { return m_rcPlace; }
    void Draw(CDC& dc);
    void Invalidate();

    // Points are in the owner's client area. False when they miss the picture.
    bool HandleLButtonDown(CPoint point);
    bool SetCursor(CPoint point) const;

protected:
    // What the picture is placed in, from 0, 0.
    virtual CRect GetArea() const;
    virtual CPoint GetScrollOffset() const { return {}; }

private:
    class COverlayerTracker;
    struct Grip;

    std::optional<Grip> FindGrip(CPoint point) const;

    CWnd& m_owner;
    CRect m_rcPlace;
    // The place that the user gave it, and the area at that time. Every zoom starts from these, so rounding
    // errors don't add up.
    CRect m_rcChosenPlace;
    CRect m_rcArea;
};

// Follows the preview's zoom and scrolling.
class CPreviewOverlayerImage : public COverlayerImage {
public:
    explicit CPreviewOverlayerImage(CPreview& view);

protected:
    CRect GetArea() const override;
    CPoint GetScrollOffset() const override;

private:
    CPreview& m_view;
};
