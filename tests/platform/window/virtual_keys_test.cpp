/*
 * Checks that VirtualKeyOf goes by a key's place in the digit row rather than by the character
 * that a layout puts there, except for minus.
 */
#include "platform/window/messages/virtual_keys.h"

#include <gtest/gtest.h>

#include <QKeyEvent>

#include "platform/window/window_constants.h"

namespace {

// The scan codes are those of X11, where the row of digits has 10 to 19.
TEST(VirtualKeys, TheRowOfDigitsHasDigitsOnEveryKeyboard) {
    // Scan code 12 is the row's third, so '3', and 19 its last, so '0'. At 15 a key that Qt calls
    // minus stays minus.
    const struct {
        const char* keyboard;
        int qtKey;
        quint32 scanCode;
        UINT expected;
    } cases[] = {
        {"French 3", Qt::Key_QuoteDbl, 12, '3'},
        {"French 8", Qt::Key_Underscore, 17, '8'},
        {"French 0", Qt::Key_Agrave, 19, '0'},
        {"German 7 with Shift", Qt::Key_Slash, 16, '7'},
        {"French minus", Qt::Key_Minus, 15, VK_OEM_MINUS},
        {"English underscore", Qt::Key_Underscore, 20, VK_OEM_MINUS},
    };
    for (const auto& [keyboard, qtKey, scanCode, expected] : cases) {
        const QKeyEvent event(QEvent::KeyPress, qtKey, Qt::ControlModifier, scanCode, 0, 0);
        EXPECT_EQ(VirtualKeyOf(event), expected) << keyboard;
    }
}

}  // namespace
