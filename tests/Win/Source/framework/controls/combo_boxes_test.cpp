/*
 * Exercises CSetupComboBox inside a real dialog, along with the helper functions that fill it.
 * Item texts carry their own markup: "<!-!>" is a separator and a leading "<D!>" marks a disabled
 * item. Much of the checking is about keeping the selection off such items and keeping values,
 * ticks and data with the right item when positions shift. The last test fills the box with colour
 * profiles written to a temporary folder.
 */
#include <QAbstractItemView>
#include <QComboBox>
#include <QKeyEvent>

#include "Win/Cross/Source/colour/gray_profiles.h"
#include "Win/Source/framework/combo_boxes/combo_functions.h"
#include "Win/Source/framework/combo_boxes/profile_lists.h"
#include "Win/Source/framework/combo_boxes/setup_combo_box.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "platform/colour/color_profile.h"
#include "platform/colour/profile_files.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/dialog_user.h"

namespace {

using testing::ElementsAre;

// Has to match the number of the COMBOBOX in the dialog template below.
constexpr UINT kCombo = 10;

class ComboBoxes : public testing::Test {
protected:
    void SetUp() override {
        user::AddResources(R"(
            60100 DIALOG 0, 0, 110, 30
            BEGIN
                COMBOBOX 10, 8, 8, 90, 13, CBS_DROPDOWNLIST | WS_TABSTOP
            END)");
        ASSERT_TRUE(m_dialog.Create(60100));
        // The control exists only once the dialog has been created, so the order of these steps
        // matters.
        ASSERT_TRUE(m_combo.SubclassDlgItem(kCombo, &m_dialog));
        m_dialog.ShowWindow(SW_SHOW);
    }
    void Fill(std::initializer_list<const char*> texts) {
        for (const char* text : texts)
            m_combo.AddString(text);
    }
    // Gives the texts as the box stores them, so a disabled item still shows its "<D!>".
    std::vector<std::string> Texts() const {
        std::vector<std::string> texts;
        for (int index = 0; index < m_combo.GetCount(); ++index)
            texts.push_back(m_combo.GetLBText(index).String());
        return texts;
    }

    CDialog m_dialog;
    CSetupComboBox m_combo;
};

TEST_F(ComboBoxes, SelectionStepsOverWhatCannotBeChosen) {
    Fill({"Alpha", "<!-!>", "<D!>Beta", "Gamma", "<D!>=== Group ===", ""});
    EXPECT_FALSE(m_combo.SelectNext()) << "nothing is selected";
    // Coming from the end, the empty text at 5 and the disabled heading at 4 are passed over,
    // which leaves 3.
    EXPECT_TRUE(m_combo.SelectLast());
    EXPECT_EQ(m_combo.GetCurSel(), 3);
    EXPECT_FALSE(m_combo.SelectNext());

    const struct {
        // The search goes on in the direction of the move. From 0 to 1 it runs down past the
        // separator and the disabled 2 to 3; from 3 to 2 it runs up to 0. From 3 to 4 nothing
        // valid follows, so the selection returns to 3 and the result is false.
        int from, chosen, expected;
        bool result;
    } cases[] = {{0, 1, 3, true}, {3, 2, 0, true}, {3, 4, 3, false}, {3, 5, 3, false}, {0, 3, 3, true}};
    for (const auto& testCase : cases) {
        // Sets the place the move starts from; the next call plays the user's choice.
        m_combo.SetCurSel(testCase.from);
        m_combo.SetCurSel(testCase.chosen);
        EXPECT_EQ(m_combo.ValidateSelection(), testCase.result) << testCase.chosen;
        EXPECT_EQ(m_combo.GetCurSel(), testCase.expected) << testCase.chosen;
    }
}

TEST_F(ComboBoxes, ArrowKeyStepsOnFromASelectionMadeThroughAPlainPointer) {
    Fill({"One", "Two", "Three", "<!-!>", "Four"});
    // Selects as code would that knows the box only as a CComboBox. The later step up from 4 meets
    // the separator at 3 and must end at 2; if the box had missed this selection, it could take 3
    // for a step down and land on 4 again.
    static_cast<CComboBox&>(m_combo).SetCurSel(4);
    user::Press(m_dialog, kCombo, Qt::Key_Up);
    EXPECT_TRUE(m_combo.ValidateSelection());
    EXPECT_EQ(m_combo.GetCurSel(), 2);
}

TEST_F(ComboBoxes, TheKeysPassOverASeparatorInTheOpenList) {
    Fill({"One", "<!-!>", "Two"});
    m_combo.SetCurSel(0);
    m_combo.ShowDropDown();
    // The open list is a widget of its own, so the key goes to the view and not to the dialog.
    // sendEvent handles it before returning, which lets the event live on the stack and the row be
    // read at once.
    QAbstractItemView& list = *static_cast<QComboBox*>(user::WidgetOf(m_dialog, kCombo))->view();
    QKeyEvent down(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
    QCoreApplication::sendEvent(&list, &down);
    EXPECT_EQ(list.currentIndex().row(), 2);
    m_combo.ShowDropDown(false);
}

TEST_F(ComboBoxes, ValuesTicksAndDataStayWithTheirItems) {
    Fill({"One", "<!-!>", "Two", "Three"});
    // Item 2 gets the value 502 and item 3 the value 77, so the calls below can address them by
    // value as well as by position.
    SetComboMenuItemData(&m_combo, 2, 502);
    SetComboMenuItemData(&m_combo, 3, 77);
    m_combo.SetItemData(2, 1234);
    m_combo.CheckItem(77, MF_BYCOMMAND | MF_CHECKED);
    m_combo.SetCurSel(3);

    EXPECT_TRUE(DisableComboItem(502, &m_combo, MF_BYCOMMAND));
    // Position 1 is the separator and position 9 does not exist; neither can be disabled.
    EXPECT_FALSE(DisableComboItem(1, &m_combo));
    EXPECT_FALSE(DisableComboItem(9, &m_combo));
    // Returns the number of items left. "Two" moves from 2 to 1 and "Three" from 3 to 2, and the
    // selection, value, data and tick must move with them.
    EXPECT_EQ(m_combo.DeleteItem(0), 3);
    DlgItemAddString(&m_dialog, kCombo, "Four");
    EXPECT_THAT(Texts(), ElementsAre("<!-!>", "<D!>Two", "Three", "Four"));
    EXPECT_EQ(m_combo.GetCurSel(), 2);
    EXPECT_EQ(m_combo.ItemPositionOf(502), 1);
    EXPECT_EQ(m_combo.GetItemData(1), 1234U);
    EXPECT_TRUE(m_combo.IsItemChecked(2));
    EXPECT_TRUE(m_combo.EnableItem(1));
    // Enabling takes the "<D!>" off the stored text again.
    EXPECT_EQ(m_combo.GetLBText(1), "Two");

    // An insert through the base class shifts "Four" to position 4, beyond the four items known
    // before. Its value is then its new position.
    static_cast<CComboBox&>(m_combo).InsertString(0, "Plain");
    EXPECT_EQ(m_combo.ItemValueAt(4), 4) << "the mirror was rebuilt";
}

TEST_F(ComboBoxes, FillsFromTheStringTableOnlyWhenEmpty) {
    EXPECT_TRUE(m_combo.SyncMenu(47005));
    // The box is already filled by now; the call still returns true but adds nothing.
    EXPECT_TRUE(m_combo.SyncMenu(47071));
    EXPECT_THAT(Texts(),
                ElementsAre("RGB", "RGB 16 bit", "Grayscale", "Grayscale 16 bit", "Lineart", "CMYK"));
}

TEST_F(ComboBoxes, TipShowsOnlyATextThatDoesNotFit) {
    Fill({"Short", "A name that is much too long for this small field"});
    const auto tipOf = [this](int index) {
        m_combo.SetCurSel(index);
        // Starts with a text of its own, so the empty result for the short item shows that the box
        // really cleared it.
        PPTOOLTIP_INFO info{.text = "placeholder", .icon = nullptr, .toolRect = {}};
        NM_PPTOOLTIP_DISPLAY display;
        display.hdr.code = UDM_TOOLTIP_DISPLAY;
        display.ti = &info;
        m_combo.SendMessage(WM_NOTIFY, 0, ToParameter(&display));
        return info.text.String();
    };
    EXPECT_EQ(tipOf(0), "");
    EXPECT_THAT(tipOf(1), testing::MatchesRegex("<ct=0x[0-9a-f]+><cb=0x[0-9a-f]+>A name .* field</ct></cb>"));
}

TEST_F(ComboBoxes, ListIsWideEnoughForItsItems) {
    Fill({"<D!>=== Negatives ===", "B&W negative, standard", "Colour negative", "<!-!>", "<D!>Save",
          "Create..."});
    m_combo.SetItemBitmap(490, 2);
    m_combo.CheckItem(1, MF_BYPOSITION | MF_CHECKED);
    m_combo.SetCurSel(5);
    EXPECT_TRUE(m_combo.IsCreateItemSelected());
    EXPECT_FALSE(m_combo.IsSaveItemSelected());
    m_combo.SetCurSel(1);
    user::SavePicture(m_dialog, "combo_field");
    m_combo.ShowDropDown();
    EXPECT_GT(m_combo.GetDroppedWidth(), m_combo.GetClientRect().Width() + 20);
    // The list opens in a separate window, which a picture of the dialog would not contain.
    user::SavePicture(static_cast<QComboBox*>(user::WidgetOf(m_dialog, kCombo))->view()->window(),
                      "combo_list");
    m_combo.ShowDropDown(false);
}

// The array size of 5 takes exactly four letters and the closing zero, so shorter signatures must
// be padded with blanks, as in "RGB ".
void MakeProfile(const CString& name, const char (&deviceClass)[5], const char (&space)[5]) {
    const auto profile =
        CColorProfile::Open(GetColorDirectory() + "\\" + name, CColorProfile::Access::Create);
    ColorProfileHeader header;
    header.deviceClass = ProfileSignature(deviceClass);
    header.dataColorSpace = ProfileSignature(space);
    header.connectionSpace = ProfileSignature("XYZ ");
    ASSERT_TRUE(profile && profile->SetHeader(header) &&
                profile->SetElement(ProfileSignature("A2B0"), "from") &&
                profile->SetElement(ProfileSignature("B2A0"), "to") && profile->Save());
}

TEST_F(ComboBoxes, ProfileListsHoldTheirKindOnly) {
    const TemporaryFolder data;
    // Must come before MakeColorDirectory, so that the colour directory is made inside the
    // temporary folder.
    setenv("XDG_DATA_HOME", data.Host("").c_str(), 1);
    ASSERT_TRUE(MakeColorDirectory());
    MakeProfile("a display.icc", "mntr", "RGB ");
    // Made by the program for the preview.
    MakeProfile("Display 0123456789abcdef.icc", "mntr", "RGB ");
    MakeProfile("printer.icm", "prtr", "RGB ");
    MakeProfile("press.icm", "prtr", "CMYK");
    MakeProfile("lab.icm", "prtr", "Lab ");
    MakeProfile("link.icm", "link", "RGB ");
    MakeProfile("scanner.icm", "scnr", "RGB ");
    MakeProfile("grey.icm", "scnr", "GRAY");
    MakeProfile(GetDefaultGrayProfileName(false), "mntr", "GRAY");
    const auto list = [this](ProfileListKind kind) {
        FillProfileComboBox(&m_combo, kind, true, kind == ProfileListKind::Rgb);
        return Texts();
    };
    // Printer profiles come before display profiles, whatever the alphabet says. The preview's own
    // profile, the link and the scanner stay out.
    EXPECT_THAT(list(ProfileListKind::Rgb), ElementsAre("None", "printer.icm", "a display.icc"));
    EXPECT_THAT(list(ProfileListKind::Input), ElementsAre("scanner.icm"));
    EXPECT_THAT(list(ProfileListKind::Cmyk), ElementsAre("press.icm"));
    // The program's default gray profile is left out although its colour space fits.
    EXPECT_THAT(list(ProfileListKind::Gray), ElementsAre("grey.icm"));
    // These are the five files seen in the lists above: printer, a display, scanner, press and
    // grey. The Lab and link profiles appear in none.
    EXPECT_EQ(list(ProfileListKind::All).size(), 5U);
}

}  // namespace
