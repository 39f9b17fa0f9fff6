/*
 * Feeds small resource scripts to the reader and checks the templates that come out. Read turns a
 * text into a new ResourceSet, whose maps are keyed by resource number; a fault in the script
 * comes back as an exception. One test leaves the positions out of a dialog and checks the rules
 * of the computed layout rather than exact places. The last test uses the store shared by the
 * whole program, which AddResourceFiles fills and the lookup functions query.
 */
#include "platform/window/resources/resource_script.h"

#include <gmock/gmock.h>

#include "platform/window/resources/resources.h"

namespace {

// The file name given here is the one that stands in the messages of faults. Exceptions pass
// through to the caller.
ResourceSet Read(std::string_view script) {
    ResourceSet resources;
    ReadResourceScript("test.rc", script, resources);
    return resources;
}

TEST(ResourceScript, ReadsEveryKindOfResource) {
    // In this raw literal, \t reaches the reader as a backslash and a letter, and a doubled quote
    // stands for one quote. The reader has to translate both.
    const ResourceSet resources = Read(R"(
        STRINGTABLE
        BEGIN
            41525 "LumiVista"
            7     "a ""quoted"" name\tand a tab"
        END
        111 MENU  // a comment
        BEGIN
            POPUP "&File"
            BEGIN
                MENUITEM "&Open...\tCtrl+O", 57601
                MENUITEM SEPARATOR
                MENUITEM "Locked", 5, CHECKED, GRAYED
            END
        END
        111 ACCELERATORS
        BEGIN
            "O", 57601, CONTROL
            VK_F1, 5, SHIFT, ALT
        END
        110 TOOLBAR 16, 15 BEGIN BUTTON 57601 SEPARATOR BUTTON 5 END
    )");
    EXPECT_EQ(resources.strings.at(7), "a \"quoted\" name\tand a tab");
    const MenuItemTemplate& file = resources.menus.at(111).items.at(0);
    // The separator counts as an item of the popup.
    ASSERT_EQ(file.popup.size(), 3u);
    EXPECT_TRUE(file.IsPopup());
    EXPECT_EQ(file.popup[0].text, "&Open...\tCtrl+O");
    EXPECT_TRUE(file.popup[1].IsSeparator());
    EXPECT_TRUE(file.popup[2].checked && file.popup[2].grayed);
    const AcceleratorEntry& help = resources.accelerators.at(111).entries.at(1);
    // 0x70 is the value of VK_F1, so the script may name a key as well as quote a letter.
    EXPECT_TRUE(help.key == 0x70 && help.shift && help.alt && !help.control);
    // A separator is kept as command 0, so the places of the buttons are not lost.
    EXPECT_THAT(resources.toolbars.at(110).commands, testing::ElementsAre(57601, 0, 5));
}

TEST(ResourceScript, GivesControlsTheirClassStyleAndPlace) {
    const ResourceSet resources = Read(R"(
        143 DIALOG 0, 0, 242, 49
        STYLE WS_POPUP | WS_CAPTION
        CAPTION "Progress"
        BEGIN
            LTEXT "Static", 65535, 7, 3, 227, 10
            CONTROL "", 1127, "msctls_progress32", PBS_SMOOTH | NOT WS_VISIBLE, 7, 28, 155, 9, WS_EX_STATICEDGE
            PUSHBUTTON "Stop", IDCANCEL, 185, 26, 50, 14, WS_GROUP
            ICON 227, 1068, 7, 7, 21, 20
            COMBOBOX 1014, 7, 7, 50, 80, CBS_DROPDOWN | CBS_SORT
        END
    )");
    const DialogTemplate& dialog = resources.dialogs.at(143);
    EXPECT_EQ(dialog.place, CRect(0, 0, 242, 49));
    EXPECT_EQ(dialog.style, WS_POPUP | WS_CAPTION);
    // 65535 is -1 in 16 bits, the number of controls that nobody asks for.
    EXPECT_EQ(dialog.controls[0].id, -1);
    // The script gives corner and size, the rectangle two corners: 7 + 227 = 234 and 3 + 10 = 13.
    EXPECT_EQ(dialog.controls[0].place, CRect(7, 3, 234, 13));
    // A control is a visible child by default, and NOT takes a default away again.
    EXPECT_EQ(dialog.controls[1].style, WS_CHILD | PBS_SMOOTH);
    EXPECT_EQ(dialog.controls[1].exStyle, WS_EX_STATICEDGE);
    // A button brings WS_TABSTOP along, and the style after its place is added to that.
    EXPECT_EQ(dialog.controls[2].style, WS_CHILD | WS_VISIBLE | WS_TABSTOP | WS_GROUP);
    // For ICON the first number is the picture and the second the control.
    EXPECT_EQ(dialog.controls[3].picture, 227);
    // The lowest two bits hold the kind of combo box; CBS_SORT lies outside them.
    EXPECT_EQ(dialog.controls[4].style & 3, CBS_DROPDOWN);
}

TEST(ResourceScript, NamesFileAndLineOfAFault) {
    const struct {
        const char* script;
        const char* message;
    } cases[] = {
        {"STRINGTABLE\nBEGIN\n 1 \"a\"\n 1 \"b\"\nEND", "test.rc:5: text 1 is there already as \"a\""},
        {"STRINGTABLE\nBEGIN\n 1 \"a\n", "test.rc:3: a text has no end"},
        {"1 MENU\nBEGIN\n MENUITEM \"x\"\nEND", "test.rc:4: expected , before END"},
        {"1 DIALOG\nBEGIN\n LTEXT \"x\", 5, WS_NOTHING\nEND", "test.rc:3: unknown name WS_NOTHING"},
        {"1 DIALOG BEGIN\n EDITTEXT 5, 1, 2, 3\nEND", "a place has four numbers"},
        {"1 MENU BEGIN\n MENUITEM \"x\", 5\n", "END is missing"},
        {"1 MENU BEGIN END 1 MENU BEGIN END", "menu 1 is there already"},
    };
    for (const auto& fault : cases) {
        try {
            Read(fault.script);
            // Reached only when the script was accepted without an exception.
            ADD_FAILURE() << fault.script;
        } catch (const std::runtime_error& error) {
            EXPECT_THAT(error.what(), testing::HasSubstr(fault.message));
        }
    }
}

// Nothing may overlap, stick out, or be too narrow for its text.
TEST(ResourceScript, PlacesControlsThatHaveNoPositions) {
    // Neither the dialog nor its controls have a place here, so all the rectangles checked below
    // are computed by the reader.
    const ResourceSet resources = Read(R"(
        273 DIALOG
        CAPTION "Grid options"
        BEGIN
            DEFPUSHBUTTON "OK", IDOK
            PUSHBUTTON "Cancel", IDCANCEL
            LTEXT "Number of lines:", 65535
            EDITTEXT 1001, ES_NUMBER
            CONTROL "", 1002, "msctls_updown32", UDS_ARROWKEYS
            LTEXT "Colour:", 65535
            COMBOBOX 1003
            AUTOCHECKBOX "Lay the grid out in pixels", 1004
            GROUPBOX "Pixels", 65535
            LTEXT "X:", 65535
            EDITTEXT 1005
            LTEXT "px", 65535
            LTEXT "Y:", 65535
            EDITTEXT 1006
            LTEXT "px", 65535
        END
    )");
    const DialogTemplate& dialog = resources.dialogs.at(273);
    const CRect inside(0, 0, dialog.place.Width(), dialog.place.Height());
    const auto visiblePlace = [](const ControlTemplate& control) {
        CRect place = control.place;
        // The height of a combo box includes its dropped list, which may cover other controls.
        // Only the closed field, 13 units high, is compared.
        if (control.windowClass == "ComboBox") place.bottom = place.top + 13;
        return place;
    };
    for (const ControlTemplate& control : dialog.controls) {
        const CRect place = visiblePlace(control);
        EXPECT_FALSE(place.IsRectEmpty()) << control.text;
        // The common part equals the control itself only if nothing sticks out.
        EXPECT_EQ(place & inside, place) << control.text;
        for (const ControlTemplate& other : dialog.controls) {
            // The frame surrounds other controls, so pairs with it may overlap. The style bits
            // alone do not identify it, as other kinds of control use the same low bits for their
            // own styles; so the text is checked too.
            const bool isFrame = (control.style | other.style) & BS_GROUPBOX &&
                                 (control.text == "Pixels" || other.text == "Pixels");
            if (&other == &control || isFrame) continue;
            EXPECT_TRUE((place & visiblePlace(other)).IsRectEmpty())
                << control.text << " over " << other.text;
        }
    }
    // Gives a copy, and the id must exist, as the end of the list is not checked.
    const auto find = [&](int id) { return *std::ranges::find(dialog.controls, id, &ControlTemplate::id); };
    // The labels "Number of lines:" and "Colour:" differ in width, yet both fields begin at the
    // same column.
    EXPECT_EQ(find(1001).place.left, find(1003).place.left) << "fields stand below each other";
    EXPECT_EQ(find(1002).place.left, find(1001).place.right) << "a spin button touches its field";
    EXPECT_LT(find(1).place.left, find(2).place.left);
    // Cancel, number 2, ends 7 units from the right and lower edges.
    EXPECT_EQ(find(2).place.BottomRight(), inside.BottomRight() - CSize(7, 7));
}

TEST(Resources, AnswerByNumberWithTheCallersTextAsDefault) {
    static constexpr ResourceFile files[] = {
        {"test.rc", "STRINGTABLE BEGIN 60001 \"from the resources\" END"},
        {"icons/60002.svg", "<svg/>"},
    };
    AddResourceFiles(files);
    EXPECT_EQ(GetResourceString(60001, "default"), "from the resources");
    EXPECT_EQ(GetResourceString(60003, "default"), "default");
    // The picture's number comes from its file name, and a picture that is not there gives an
    // empty text.
    EXPECT_EQ(FindPicture("icons", 60002), "<svg/>");
    EXPECT_EQ(FindPicture("icons", 60003), "");
}

}  // namespace
