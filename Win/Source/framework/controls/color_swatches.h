#pragma once

#include "Win/Source/framework/controls/mode_button.h"

// Owner-drawn buttons that show a colour of the image.

// With a picker on it, and a frame while its mode is on.
class CColorPickButton : public CModeButton {
public:
    void SetColor(COLORREF colour);
    COLORREF GetColor() const { return m_colour; }
    void DrawItem(DRAWITEMSTRUCT* item) override;

private:
    COLORREF m_colour = RGB(255, 255, 255);
};

class CColorView : public CButton {
public:
    void SetColor(COLORREF colour);
    COLORREF GetColor() const { return m_colour; }
    void DrawItem(DRAWITEMSTRUCT* item) override;

private:
    COLORREF m_colour = RGB(255, 255, 255);
};
