#pragma once

#include <memory>

#include "platform/window/drawing/dc.h"
#include "platform/window/messages/message.h"

// What the controls that draw themselves share.

// Both move each channel by a fraction of the way to white or black. A factor outside 0 to 1 changes nothing.
COLORREF LightenColor(double factor, COLORREF colour);
COLORREF DarkenColor(double factor, COLORREF colour);
// What a selected row is filled with, as in menus.
COLORREF GetSelectedRowColor();

// In both a null device context means the item's own.
void DrawItemSelectionFrame(const DRAWITEMSTRUCT* item, CDC* dc = nullptr);
// Fills a row of a list. `fillColour` returns the colour that was used; the caller's is used only for an
// unselected row that is redrawn in part.
void DrawItemBackground(CDC* dc, const DRAWITEMSTRUCT* item, COLORREF& oldBackground, COLORREF& oldText,
                        COLORREF& fillColour);

// Empty when the context clips nothing; null without a context.
std::unique_ptr<CRgn> GetClipRegion(CDC* dc);
// 0 for an empty text or without a context.
int GetTextWidth(const CString& text, const CDC* dc);
int GetTextHeight(const CString& text, const CDC* dc);
