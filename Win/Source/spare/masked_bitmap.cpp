/*
 * Draws the bitmap at a point of a device context, either whole or with one colour left out; only
 * the second way reports a failed drawing, to the debug log and to the user.
 */
#include "Win/Source/spare/masked_bitmap.h"

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/drawing/dc.h"

constexpr std::int32_t kTextMemoryIsLow = 41647;

void CMaskedBitmap::Draw(CDC* dc, int x, int y) const {
    dc->DrawBitmap({x, y}, this);
}

void CMaskedBitmap::DrawTransparent(CDC* dc, int x, int y, COLORREF transparent) const {
    // An empty bitmap or context ends the call silently; the message is for a DrawBitmap that was
    // tried and returned false.
    if (!*this || !*dc || dc->DrawBitmap({x, y}, this, transparent)) return;
    TraceSourceLine(FormatCString("bitmapAnd.CreateBitmap failed w:%d h:%d", GetSize().cx, GetSize().cy),
                    __FILE__, __LINE__);
    ShowMessageBox(
        GetLocalizedString("Memory is low! LumiVista couldn't allocate sufficient memory. Try to close other "
                           "applications or free some disk space",
                           kTextMemoryIsLow));
}
