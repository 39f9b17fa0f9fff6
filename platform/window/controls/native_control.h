// What the controls share on the layer's own side. Only .cpp files of this folder's family include it.
#pragma once

#include <QPainter>
#include <functional>
#include <memory>
#include <vector>

#include "platform/window/native/native_window.h"

class QTreeWidgetItem;

// One function for each control class; the caller sets text, place, style and number.
std::unique_ptr<NativeWindow> MakeButton(const CREATESTRUCT& create, QWidget* parent);
std::unique_ptr<NativeWindow> MakeStatic(const CREATESTRUCT& create, QWidget* parent);
std::unique_ptr<NativeWindow> MakeEdit(const CREATESTRUCT& create, QWidget* parent);
std::unique_ptr<NativeWindow> MakeRichEdit(const CREATESTRUCT& create, QWidget* parent);
std::unique_ptr<NativeWindow> MakeComboBox(const CREATESTRUCT& create, QWidget* parent);
std::unique_ptr<NativeWindow> MakeListBox(const CREATESTRUCT& create, QWidget* parent);
std::unique_ptr<NativeWindow> MakeScrollBar(const CREATESTRUCT& create, QWidget* parent);
std::unique_ptr<NativeWindow> MakeSlider(const CREATESTRUCT& create, QWidget* parent);
std::unique_ptr<NativeWindow> MakeSpinButton(const CREATESTRUCT& create, QWidget* parent);
std::unique_ptr<NativeWindow> MakeProgressBar(const CREATESTRUCT& create, QWidget* parent);
std::unique_ptr<NativeWindow> MakeTabControl(const CREATESTRUCT& create, QWidget* parent);
std::unique_ptr<NativeWindow> MakeListControl(const CREATESTRUCT& create, QWidget* parent);

// The control behind a window object; null when there is none, or one of another kind.
template <class Native>
Native* FindControl(const CWnd* window) {
    return dynamic_cast<Native*>(NativeWindow::Find(window));
}

// Lets the program draw into a part of a widget that Qt paints: the place is filled with `background`, the
// device context counts from its upper left corner and has the window's font.
void PaintByProgram(QPainter& painter, const QRect& place, const QColor& background, CWnd& window,
                    const std::function<void(CDC&)>& draw);

// The controls from the last one with WS_GROUP up to this one, to the next one with WS_GROUP: arrow keys move
// among them, and one radio button of them is chosen.
std::vector<CWnd*> GetControlGroup(CWnd& control);

// Selects all text of an edit or a field to type into, as when the keyboard comes to it.
void SelectWholeText(CWnd& control);
void PutCaret(CWnd& control, int position);

// Paints a text with its mnemonic underlined, greyed when the widget is disabled. May change the painter's
// font.
void PaintLabel(QPainter& painter, const QWidget& widget, const QRect& place, int alignment,
                const QString& text, QPalette::ColorRole colour);
// The text of a cell of a list or tree.
void SetCellText(QTreeWidgetItem& item, int column, const char* text);
CString GetCellText(const QTreeWidgetItem* item, int column);

// Without the "&" before the mnemonic.
QString PlainText(const QString& label);

// Searches the texts of a list without regard to case, from the row after `startAfter` and then from the
// first one; -1 when there is none. An exact search takes the whole text, otherwise its beginning will do.
int FindRow(int count, const std::function<CString(int)>& getText, int startAfter, const char* wanted,
            bool exact);
// Where a text belongs in a sorted list.
int FindSortedPlace(int count, const std::function<CString(int)>& getText, const char* text);

// Asks the window, then its parent, to draw an item, or how high it is (0 when nobody answers).
void DrawItemByProgram(NativeWindow& control, CDC& dc, UINT controlType, int item, std::uintptr_t data,
                       UINT state, const CRect& rect);
int MeasureItemByProgram(NativeWindow& control, UINT controlType, int item, std::uintptr_t data);

// What the parent wants a label to look like (WM_CTLCOLORSTATIC).
struct LabelLook {
    QFont font;
    QColor text;
    QColor background;  // invalid for none
};
LabelLook AskLabelLook(NativeWindow& control);
