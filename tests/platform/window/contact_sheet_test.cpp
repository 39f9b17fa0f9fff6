// Shows all control kinds and all dialogs of the resources, to look at:
//
//     CONTACT_SHEET=/tmp build/release/platform_window_tests --gtest_filter='ContactSheet*'
#include <gmock/gmock.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QPainter>
#include <QTimer>

#include "platform/window/application.h"
#include "platform/window/controls/button.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/list_box.h"
#include "platform/window/controls/list_control.h"
#include "platform/window/controls/progress_bar.h"
#include "platform/window/controls/scroll_bar.h"
#include "platform/window/controls/spin_button.h"
#include "platform/window/controls/static.h"
#include "platform/window/controls/tab_control.h"
#include "platform/window/dialogs/dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/kits/button_st.h"
#include "platform/window/kits/pp_tool_tip.h"
#include "platform/window/kits/progress_ctrl_x.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/resources/resource_templates.h"
#include "platform/window/resources/resources.h"

namespace {

// Draws a dialog full of sample controls, message boxes, drop-down lists, a tip and the dialogs of
// the resources into pictures. The template below feeds EveryControl, which registers it in its
// constructor and fills the controls in OnInitDialog once Create(60900) has made them. TakePicture
// grabs the Qt widget behind a window, and Save writes the picture if a folder was asked for. The
// last test also measures: FindCutTexts compares the texts of labels and buttons with their room,
// so it can fail without anybody looking. StartWindowSystem comes first in each test, before a
// window is made.
constexpr char kControls[] = R"(
    60900 DIALOG 0, 0, 420, 250
    STYLE WS_POPUP | WS_CAPTION | WS_SYSMENU
    CAPTION "Every kind of control"
    BEGIN
        GROUPBOX "Buttons", 65535, 7, 4, 130, 112
        DEFPUSHBUTTON "OK", 1, 12, 16, 50, 14
        PUSHBUTTON "&Disabled", 2, 70, 16, 50, 14, WS_DISABLED
        AUTOCHECKBOX "&Check box", 3, 12, 34, 60, 10
        AUTOCHECKBOX "Off", 4, 80, 34, 40, 10
        AUTO3STATE "Neither", 5, 12, 46, 60, 10
        AUTOCHECKBOX "Disabled", 6, 80, 46, 50, 10, WS_DISABLED
        AUTORADIOBUTTON "First", 7, 12, 58, 40, 10, WS_GROUP
        AUTORADIOBUTTON "Second", 8, 60, 58, 50, 10
        CONTROL "Pushed", 9, "Button", BS_AUTOCHECKBOX | BS_PUSHLIKE | WS_TABSTOP, 12, 72, 36, 14
        CONTROL "", 10, "Button", BS_AUTOCHECKBOX | BS_PUSHLIKE | WS_TABSTOP, 52, 72, 14, 14
        CONTROL "", 11, "Button", BS_OWNERDRAW | WS_TABSTOP, 70, 72, 18, 14
        PUSHBUTTON "With icon", 12, 12, 92, 60, 16
        PUSHBUTTON "Too long for its place", 13, 76, 92, 55, 16

        GROUPBOX "Texts", 65535, 143, 4, 130, 112
        LTEXT "&Name:", 65535, 148, 18, 28, 8
        EDITTEXT 20, 180, 16, 85, 13, ES_AUTOHSCROLL
        RTEXT "Number:", 65535, 148, 34, 28, 8
        EDITTEXT 21, 180, 32, 40, 13, ES_NUMBER | ES_RIGHT
        CONTROL "", 22, "msctls_updown32", UDS_SETBUDDYINT | UDS_AUTOBUDDY | UDS_ALIGNRIGHT | UDS_ARROWKEYS, 220, 32, 11, 13
        LTEXT "cm", 65535, 225, 34, 14, 8
        EDITTEXT 23, 148, 50, 56, 13, ES_READONLY
        EDITTEXT 24, 208, 50, 56, 13, WS_DISABLED
        EDITTEXT 25, 148, 67, 118, 30, ES_MULTILINE | ES_WANTRETURN | WS_VSCROLL
        LTEXT "A label over two lines, which wraps at its right edge", 26, 148, 99, 118, 16

        GROUPBOX "Lists", 65535, 279, 4, 134, 112
        COMBOBOX 30, 284, 16, 60, 80, CBS_DROPDOWNLIST
        COMBOBOX 31, 348, 16, 60, 80, CBS_DROPDOWN
        COMBOBOX 32, 284, 34, 60, 80, CBS_DROPDOWNLIST | WS_DISABLED
        COMBOBOX 33, 348, 34, 60, 80, CBS_DROPDOWNLIST | CBS_OWNERDRAWFIXED | CBS_HASSTRINGS
        LISTBOX 34, 284, 52, 60, 58, LBS_NOTIFY | LBS_EXTENDEDSEL
        LISTBOX 35, 348, 52, 60, 58, LBS_NOTIFY | LBS_OWNERDRAWVARIABLE

        CONTROL "", 40, "msctls_trackbar32", TBS_NOTICKS | WS_TABSTOP, 7, 122, 100, 15
        CONTROL "", 41, "msctls_trackbar32", TBS_AUTOTICKS | WS_TABSTOP, 7, 140, 100, 18
        CONTROL "", 42, "msctls_progress32", WS_BORDER, 7, 162, 100, 9
        CONTROL "Processing", 43, "msctls_progress32", WS_BORDER, 7, 175, 100, 11
        SCROLLBAR 44, 7, 190, 100, 10
        CONTROL "", 45, "msctls_updown32", UDS_HORZ, 7, 204, 24, 12
        CONTROL "", 46, "Static", SS_ETCHEDHORZ, 36, 210, 70, 1
        ICON 32516, 47, 7, 222, 21, 20
        CONTROL "", 48, "Static", SS_BLACKFRAME, 34, 222, 20, 20
        CONTROL "", 49, "Static", SS_GRAYRECT, 58, 222, 20, 20

        CONTROL "", 50, "SysTabControl32", WS_TABSTOP, 115, 122, 100, 60
        CONTROL "", 51, "SysListView32", LVS_REPORT | WS_BORDER | WS_TABSTOP, 222, 122, 110, 80
        CONTROL "", 53, "RichEdit", ES_MULTILINE | WS_BORDER | WS_TABSTOP, 115, 188, 100, 50
    END
)";

// Stands in for control 11, whose BS_OWNERDRAW style leaves the whole face of the button to
// DrawItem.
class Swatch : public CButton {
public:
    void DrawItem(DRAWITEMSTRUCT* item) override { item->pDC->FillSolidRect(item->rcItem, RGB(200, 60, 60)); }
};

// Draws the rows of combo box 33 itself. The template gives that one CBS_HASSTRINGS, so the box
// keeps the texts and DrawItem can fetch them by row with GetLBText.
class ColourCombo : public CComboBox {
public:
    void DrawItem(DRAWITEMSTRUCT* item) override {
        // The background has to be filled first, since the text is then drawn transparently over
        // it and would otherwise lie on whatever was there before.
        item->pDC->FillSolidRect(
            item->rcItem, GetSysColor(item->itemState & ODS_SELECTED ? COLOR_HIGHLIGHT : COLOR_WINDOW));
        item->pDC->SetBkMode(TRANSPARENT);
        CRect place = item->rcItem;
        place.left += 3;
        item->pDC->DrawText(GetLBText(static_cast<int>(item->itemID)), &place, DT_VCENTER | DT_SINGLELINE);
    }
};

// Rows of differing height and colour for list box 35, whose LBS_OWNERDRAWVARIABLE style lets each
// row have its own height. Both methods go by itemID alone, so the texts of the rows do not
// matter.
class StripedList : public CListBox {
public:
    void DrawItem(DRAWITEMSTRUCT* item) override {
        item->pDC->FillSolidRect(item->rcItem, GetSysColor(item->itemID % 2 ? COLOR_WINDOW : COLOR_3DFACE));
        item->pDC->SetBkMode(TRANSPARENT);
        CRect place = item->rcItem;
        item->pDC->DrawText(CString("Row"), &place, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
    }
    // Even rows are 22 high and odd ones 14, so the three rows that OnInitDialog adds measure 22,
    // 14 and 22.
    void MeasureItem(MEASUREITEMSTRUCT* item) override { item->itemHeight = item->itemID % 2 ? 14 : 22; }
};

template <class Control>
Control& Get(CDialog& dialog, UINT id) {
    // The id must belong to a control of the dialog, because the pointer is dereferenced
    // unchecked. A control of another class makes the cast throw std::bad_cast, which fails the
    // test instead of calling methods of the wrong type.
    return dynamic_cast<Control&>(*dialog.GetDlgItem(id));
}

class EveryControl : public CDialog {
public:
    EveryControl() {
        // Two tests construct this dialog, but the template may be registered only once per run,
        // so both the file and the call sit in function statics that are initialised by the first
        // constructor.
        static const ResourceFile file{"controls.rc", kControls};
        static const bool added = (AddResourceFiles({&file, 1}), true);
        EXPECT_TRUE(added);
    }

    // Subclassing comes first: the members must be attached to their controls before they are
    // given icons, positions or rows. The rest then puts each control into a state worth seeing,
    // such as checked next to unchecked.
    bool OnInitDialog() override {
        m_swatch.SubclassDlgItem(11, this);
        m_colours.SubclassDlgItem(33, this);
        m_stripes.SubclassDlgItem(35, this);
        m_themed.SubclassDlgItem(10, this);
        m_themed.SetIcon(110);
        m_withIcon.SubclassDlgItem(12, this);
        m_withIcon.SetIcon(110, CSize(16, 16));
        m_gradient.SubclassDlgItem(43, this);
        m_gradient.SetPos(60);
        // Boxes 4 and 6 and radio button 8 stay off, so that the picture has both states side by
        // side.
        for (const UINT checked : {3U, 7U, 9U, 10U})
            CheckDlgButton(checked, BST_CHECKED);
        // Only box 5 is an AUTO3STATE one, which can show the third state.
        CheckDlgButton(5, BST_INDETERMINATE);
        // The same text in a normal, a read-only and a disabled field makes their colours
        // comparable. Field 21 is left out because its spin button fills it.
        for (const UINT edit : {20U, 23U, 24U})
            SetDlgItemText(edit, "Some text");
        SetDlgItemText(25, "First line\r\nSecond line\r\nThird line");
        SetDlgItemText(53, "A longer text that wraps in its field.");
        Get<CSpinButtonCtrl>(*this, 22).SetRange(0, 100);
        // UDS_AUTOBUDDY ties the spin button to the control before it in the template, edit field
        // 21, and UDS_SETBUDDYINT makes it write its position there. The field thus shows 42.
        // Another control put between the two in the template would become the buddy instead.
        Get<CSpinButtonCtrl>(*this, 22).SetPos(42);
        for (const char* text : {"Colour negative", "Positive", "Black and white"}) {
            for (const UINT comboBox : {30U, 31U, 32U, 33U})
                Get<CComboBox>(*this, comboBox).AddString(text);
            Get<CListBox>(*this, 34).AddString(text);
            // The text stays empty because StripedList draws the same word in each row.
            m_stripes.AddString("");
        }
        // A second loop, since row 0 can only be chosen after the rows have been added.
        for (const UINT comboBox : {30U, 31U, 32U, 33U})
            Get<CComboBox>(*this, comboBox).SetCurSel(0);
        // List 34 has LBS_EXTENDEDSEL, so rows are selected one by one with SetSel and not with
        // SetCurSel. Row 1 is "Positive".
        Get<CListBox>(*this, 34).SetSel(1);
        Get<CSliderCtrl>(*this, 40).SetPos(30);
        Get<CSliderCtrl>(*this, 41).SetPos(70);
        Get<CProgressCtrl>(*this, 42).SetPos(40);
        Get<CScrollBar>(*this, 44).SetScrollInfo({0, 99, 20, 40, 0});
        Get<CTabCtrl>(*this, 50).InsertItem(0, "Corrections");
        Get<CTabCtrl>(*this, 50).InsertItem(1, "Output");
        auto& table = Get<CListCtrl>(*this, 51);
        // The check boxes must be switched on before SetCheck below has something to tick. They
        // appear in column 0, which is why its texts stay empty and the file names go into column
        // 1.
        table.SetExtendedStyle(LVS_EX_CHECKBOXES);
        table.InsertColumn(0, "Recycle", LVCFMT_LEFT, 60);
        table.InsertColumn(1, "File", LVCFMT_LEFT, 100);
        for (const char* file : {"one.qvx", "two.qvx"}) {
            // 100 lies beyond the end, so the row is appended. Its real index, 0 and then 1, is
            // the returned one, and the next two calls must use that.
            const int row = table.InsertItem(100, "");
            table.SetItemText(row, 1, file);
            table.SetCheck(row);
        }
        return true;
    }

private:
    Swatch m_swatch;
    ColourCombo m_colours;
    StripedList m_stripes;
    CXPStyleButtonST m_themed;
    CXPStyleButtonST m_withIcon;
    CProgressCtrlX m_gradient;
};

// Null unless somebody wants to look.
void Save(const QImage& picture, const QString& name) {
    // An unset and an empty variable count alike: nothing is written, but the tests still create
    // the windows and check what they expect.
    const QString folder = qEnvironmentVariable("CONTACT_SHEET");
    if (!folder.isEmpty()) picture.save(folder + "/" + name);
}

QImage TakePicture(const CWnd& window) {
    return NativeWindow::WidgetOf(&window)->grab().toImage();
}

// Texts of labels and buttons that need more room than they have; narrower letters make up for a fifth.
std::vector<CString> FindCutTexts(const CWnd& dialog) {
    // Goes through the direct children, keeps those that show a text of their own, and lays that
    // text out in the font of the widget to see how much room it would take. The result holds the
    // full texts of those that do not fit, so a failing test names them.
    std::vector<CString> cut;
    for (const CWnd* control : dialog.GetChildren()) {
        const CString kind = control->GetWindowClass();
        const bool isButton = kind.CompareNoCase("Button") == 0;
        const std::uint32_t style = control->GetStyle();
        // SS_LEFT, SS_CENTER and SS_RIGHT are the static types 0 to 2. Higher ones, such as icons,
        // frames and etched lines, are skipped along with controls of other classes.
        if (!isButton && (kind.CompareNoCase("Static") != 0 || (style & SS_TYPEMASK) > SS_RIGHT)) continue;
        // The text of a picture button is only read out.
        if (isButton && ((style & BS_TYPEMASK) == BS_OWNERDRAW || style & BS_ICON)) continue;
        const QFontMetrics metrics(NativeWindow::WidgetOf(control)->font());
        // An ampersand only marks the shortcut letter and takes no room: "&Check box" is measured
        // as "Check box".
        const QString text = ToQString(control->GetWindowText().String()).remove(u'&');
        const CRect place = control->GetClientRect();
        // This one too.
        if (place.IsRectEmpty()) continue;
        // Types above BS_DEFPUSHBUTTON, such as check boxes and radio buttons, lose 18 pixels to
        // the mark beside their text. With BS_PUSHLIKE they look like push buttons and have no
        // mark.
        const int indent =
            isButton && (style & BS_TYPEMASK) > BS_DEFPUSHBUTTON && !(style & BS_PUSHLIKE) ? 18 : 0;
        // Labels may wrap while buttons stay on their lines. The height of 10000 sets no limit, so
        // the result tells how high the wrapped text really gets.
        const QRect needed = metrics.boundingRect(QRect(0, 0, place.Width() * 5 / 4 - indent, 10000),
                                                  isButton ? 0 : Qt::TextWordWrap, text);
        // A label of 80 by 16 pixels may wrap at 80 * 5 / 4 = 100. It counts as cut if a single
        // word is wider than 100, or if the lines need more than 16 + 4 = 20 pixels of height.
        if (needed.width() > (place.Width() - indent) * 5 / 4 || needed.height() > place.Height() + 4)
            cut.push_back(control->GetWindowText());
    }
    return cut;
}

TEST(ContactSheet, ShowsEveryControl) {
    StartWindowSystem();
    EveryControl dialog;
    ASSERT_TRUE(dialog.Create(60900));
    dialog.ShowWindow(SW_SHOW);
    Save(TakePicture(dialog), "controls.png");
}

// The pictures of what shows only for a moment.
TEST(ContactSheet, ShowsMessageBoxesListsAndTips) {
    StartWindowSystem();
    const auto show = [](const char* text, UINT type, const QString& name) {
        // AfxMessageBox does not return before the box is closed, so the picture has to be taken
        // from inside its event loop. The timer is set beforehand and fires once that loop runs.
        // Capturing by reference works because this call is still waiting when it does.
        QTimer::singleShot(0, [&] {
            CWnd* box = CWnd::GetActiveWindow();
            Save(TakePicture(*box), name);
            // Without this the box would stay open and the test would hang.
            box->SendMessage(WM_COMMAND, IDCANCEL);
        });
        return AfxMessageBox(text, type);
    };
    // A box with nothing but an OK button answers IDOK even when it is cancelled. The next one has
    // a Cancel button and so reports IDCANCEL.
    EXPECT_EQ(show("The value must be between 2 and 30. Previous value substituted.", MB_OK | MB_ICONWARNING,
                   "message1.png"),
              static_cast<int>(IDOK));
    EXPECT_EQ(show("Are you sure you want to permanently delete the selected images? They will not go to the "
                   "recycle bin, and nobody will be able to bring them back.\n\nC:\\Pictures\\one.qvx",
                   MB_YESNOCANCEL | MB_ICONQUESTION, "message2.png"),
              static_cast<int>(IDCANCEL));

    EveryControl dialog;
    ASSERT_TRUE(dialog.Create(60900));
    dialog.ShowWindow(SW_SHOW);
    for (const UINT id : {30U, 33U}) {
        auto& comboBox = Get<CComboBox>(dialog, id);
        comboBox.ShowDropDown();
        // The opened list is a top-level window of its own, so a picture of the dialog would not
        // contain it. Box 30 shows the ordinary rows, box 33 those drawn by ColourCombo.
        Save(qobject_cast<QComboBox*>(NativeWindow::WidgetOf(&comboBox))->view()->window()->grab().toImage(),
             QStringLiteral("list%1.png").arg(id));
        comboBox.ShowDropDown(false);
    }

    CPPToolTip tip;
    tip.Create(&dialog);
    tip.AddTool(dialog.GetDlgItem(20),
                "<b>Capture0042</b><br><hr=150><br>Created:<t>2005-03-01 10:22<br>Device:<t>Scanner<br>"
                "Size:<t>4000 x 5000<t>38 MB<br><br><b>Profiles:</b><br>RGB:<t><ct=0xff0000>Display.icm</ct>",
                nullptr, 0, LoadIcon(IDI_INFORMATION));
    tip.ShowTip(dialog.GetDlgItem(20), CPoint(5, 5));
    // The shown text has lost its tags, and a break has become a line feed.
    EXPECT_THAT(tip.GetShownText().String(), testing::StartsWith("Capture0042\n"));
    // The tip is not a child of the dialog either, so it is looked for among the top-level widgets
    // by its window type.
    for (QWidget* widget : QApplication::topLevelWidgets())
        if (widget->windowType() == Qt::ToolTip && widget->isVisible())
            Save(widget->grab().toImage(), "tip.png");
}

TEST(ContactSheet, CutsNoTextOfAnyDialog) {
    StartWindowSystem();
    constexpr int sheetWidth = 1600;
    QImage sheet;
    QPoint corner;
    int rowHeight = 0;
    int sheetNumber = 0;
    // Saves the sheet in hand, if there is one, and begins an empty one at its top left corner.
    // The first call finds a null image, so it saves nothing and the numbers start at 0.
    const auto finish = [&] {
        if (!sheet.isNull()) Save(sheet, QStringLiteral("dialogs%1.png").arg(sheetNumber++));
        sheet = QImage(sheetWidth, 1200, QImage::Format_RGB32);
        sheet.fill(Qt::darkGray);
        corner = QPoint();
        rowHeight = 0;
    };
    finish();
    // Forms and pages are children.
    CWnd host;
    ASSERT_TRUE(host.CreateEx(0, "Dialog", "", WS_POPUP, CRect(0, 0, 1200, 1000), nullptr));
    host.ShowWindow(SW_SHOW);
    // The range ends below 60900, which keeps the dialog of EveryControl out: one of its buttons
    // has a text that is too long on purpose.
    for (int id = 1; id < 60000; ++id) {
        if (!FindDialogTemplate(id)) continue;
        // Forms and pages are made inside something.
        CDialog host;
        ASSERT_TRUE(host.CreateIndirect(DialogTemplate{}));
        // Declared after its host, so it is destroyed first at the end of each pass.
        CDialog dialog;
        ASSERT_TRUE(dialog.Create(static_cast<UINT>(id), &host)) << id;
        dialog.ShowWindow(SW_SHOW);
        // An expectation and not an assertion, so one cut text does not keep the remaining dialogs
        // from being checked and drawn.
        EXPECT_THAT(FindCutTexts(dialog), testing::IsEmpty()) << "dialog " << id;
        const QImage picture = TakePicture(dialog);
        // Pictures are set in rows from left to right. With the corner at 900, a picture 750 wide
        // would end at 1650, beyond 1600, so it starts a new row. The 30 pixels hold the 20 of the
        // title line and a gap of 10.
        if (corner.x() + picture.width() > sheetWidth)
            corner = QPoint(0, corner.y() + rowHeight + 30), rowHeight = 0;
        // Comes after the row break, which may have moved the corner down. At 900, a picture 300
        // high needs 900 + 300 + 20 = 1220 of the 1200 pixels, so it goes to the top of a fresh
        // sheet.
        if (corner.y() + picture.height() + 20 > sheet.height()) finish();
        // Must be made after finish(), which replaces the image, and must end with the pass,
        // before the image is replaced again.
        QPainter painter(&sheet);
        painter.setPen(Qt::white);
        painter.drawText(corner + QPoint(4, 14),
                         QStringLiteral("%1 %2").arg(id).arg(ToQString(dialog.GetWindowText().String())));
        painter.drawImage(corner + QPoint(0, 20), picture);
        rowHeight = std::max(rowHeight, picture.height());
        corner.rx() += picture.width() + 10;
    }
    // The last sheet is not full, so nothing has saved it yet.
    Save(sheet, QStringLiteral("dialogs%1.png").arg(sheetNumber));
}

}  // namespace
