/*
 * Runs a combo box on a QComboBox and tells the parent in CBN_ notifications what the user does.
 * The widget's overrides open and close the list and inform NativeComboBox, whose m_isOpen,
 * m_isClosing and m_selection make sure that a closing is reported once and before a changed
 * selection. Each item has two texts, one to show and one as the program gave it, under
 * kGivenTextRole. The methods of CComboBox look up the native object for each call. A handler may
 * destroy the box, so code that goes on after a notification first checks a QPointer.
 */
#include "platform/window/controls/combo_box.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QLineEdit>
#include <QStandardItemModel>
#include <QStyledItemDelegate>

#include "common/clock.h"
#include "platform/window/controls/native_control.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/controls/wheel_guard.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/user_beside_work.h"

namespace {

class NativeComboBox;

class ComboWidget : public WheelGuard<QComboBox> {
public:
    explicit ComboWidget(QWidget* parent) : WheelGuard(parent) {}
    // Becomes null when the native object goes, while the widget may live a little longer. The
    // overrides that need it check it first.
    NativeComboBox* m_native = nullptr;

    void showPopup() override;
    void hidePopup() override;
    bool eventFilter(QObject* object, QEvent* event) override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    bool EndsLostText(const QKeyEvent& event);

    // What was typed into the open list, and when the last letter came, in milliseconds.
    // EndsLostText alone uses both.
    QString m_typed;
    std::uint64_t m_typedAt = 0;
};

// Paints and measures the items of the list. It refers to the native object, so it must not be
// used once that is gone; the destructor puts a plain delegate in its place.
class ItemPainter : public QStyledItemDelegate {
public:
    explicit ItemPainter(NativeComboBox& native, QObject* parent)
        : QStyledItemDelegate(parent), m_native(native) {}
    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;

private:
    NativeComboBox& m_native;
};

class NativeComboBox : public NativeWindow {
public:
    NativeComboBox(const CREATESTRUCT& create, QWidget* parent)
        : NativeWindow(new ComboWidget(parent), Kind::Control) {
        m_style = create.style;
        ComboWidget& widget = Widget();
        widget.m_native = this;
        widget.setFocusPolicy(Qt::StrongFocus);
        widget.setMaxVisibleItems(20);
        // Without it the first item would become the selected one.
        widget.setPlaceholderText(QStringLiteral(" "));
        widget.setItemDelegate(new ItemPainter(*this, &widget));
        // CBS_DROPDOWNLIST consists of the bits of the two other kinds, so only both bits together
        // mean a box without a text field. Testing for a single bit would take CBS_DROPDOWN for
        // it.
        if ((create.style & CBS_DROPDOWNLIST) != CBS_DROPDOWNLIST) MakeEditable();
        SetFieldHeight(widget.fontMetrics().height() + 2);
        // Qt emits activated only for a choice by the user, so selecting by SetCurSel reports
        // nothing. Choosing the same item again does arrive here.
        QObject::connect(&widget, &QComboBox::activated, &widget,
                         [this](int index) { ReportSelection(index); });
    }

    // Qt closes the list once more when the widget goes. Until then a screen reader may ask for its items.
    ~NativeComboBox() override {
        Widget().m_native = nullptr;
        Widget().view()->setItemDelegate(new QStyledItemDelegate(&Widget()));
    }

    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CComboBox>(); }

    // While an item's text stands unchanged, the text the program gave is returned, not one
    // converted back from Qt. Only a text that was typed over is converted, with the last text set
    // by the program as a second argument. Without a selection the result is empty.
    CString GetText() const override {
        const int index = Widget().currentIndex();
        if (!Widget().isEditable() || Widget().currentText() == Widget().itemText(index))
            return GetItemText(index);
        return FromTypedText(Widget().currentText(), m_text.String());
    }
    void SetText(const CString& text) override {
        // Kept for a box without a text field too, though nothing of it shows there.
        m_text = text;
        if (Widget().isEditable()) Widget().lineEdit()->setText(ToQString(text.String()));
    }

    LRESULT Procedure(UINT message, WPARAM wParam, LPARAM lParam) override {
        // Asks the dialog to leave letters and arrow keys to the box. DLGC_HASSETSEL says that
        // there is a text to select, so it depends on the text field.
        if (message == WM_GETDLGCODE)
            return DLGC_WANTCHARS | DLGC_WANTARROWS | (Widget().isEditable() ? DLGC_HASSETSEL : 0);
        // A box without a text field has no line edit, and the editing messages then go to the
        // base class.
        if (QLineEdit* edit = Widget().lineEdit()) {
            if (message == WM_CUT) return edit->cut(), 0;
            if (message == WM_COPY) return edit->copy(), 0;
            if (message == WM_PASTE) return edit->paste(), 0;
            if (message == WM_CLEAR) return edit->del(), 0;
            if (message == WM_UNDO) return edit->undo(), 1;
        }
        const LRESULT result = NativeWindow::Procedure(message, wParam, lParam);
        if (message == WM_SETFOCUS) NotifyParent(CBN_SETFOCUS);
        if (message == WM_KILLFOCUS) NotifyParent(CBN_KILLFOCUS);
        // The height is derived from the font, so it is worked out again after the base class has
        // handled the new one.
        if (message == WM_SETFONT) SetFieldHeight(Widget().fontMetrics().height() + 2);
        return result;
    }

    ComboWidget& Widget() const { return static_cast<ComboWidget&>(*m_widget); }
    bool IsOwnerDrawn() const { return m_style & (CBS_OWNERDRAWFIXED | CBS_OWNERDRAWVARIABLE); }
    std::uintptr_t GetData(int index) const { return Widget().itemData(index).toULongLong(); }
    CString GetItemText(int index) const {
        return FromQString(Widget().itemData(index, kGivenTextRole).toString());
    }

    // The height is fixed, so resizing the box changes its width only. A text height of 16 gives a
    // field of 18 in the constructor and, with the frame, a widget of 24.
    void SetFieldHeight(int height) {
        constexpr int frame = 6;
        m_fieldHeight = height;
        Widget().setFixedHeight(height + frame);
    }

    // Records the index as well, so that ReportSelection compares the user's next choice with this
    // one.
    void Select(int index) {
        m_selection = index;
        Widget().setCurrentIndex(index);
    }
    // Follows what the widget did to the selection when items came or went.
    void SelectionMoved() { m_selection = Widget().currentIndex(); }

    void PaintField(QPainter& painter) {
        QStyleOptionComboBox option;
        option.initFrom(&Widget());
        // Looks like the fields that can be typed into.
        option.editable = true;
        option.frame = true;
        option.subControls = QStyle::SC_All;
        if (Widget().view()->isVisible()) option.state |= QStyle::State_On;
        QStyle& style = *Widget().style();
        style.drawComplexControl(QStyle::CC_ComboBox, &option, &painter, &Widget());
        const QRect place =
            style.subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, &Widget());
        const int index = Widget().currentIndex();
        const QPalette& palette = Widget().palette();
        if (IsOwnerDrawn()) {
            // The field is drawn like an item, marked by ODS_COMBOBOXEDIT. Without a selection the
            // index is -1, and the program is asked to draw all the same.
            const UINT state = ODS_COMBOBOXEDIT | (Widget().hasFocus() ? ODS_SELECTED | ODS_FOCUS : 0) |
                               (Widget().isEnabled() ? 0 : ODS_DISABLED);
            PaintItem(painter, place, index, state);
        } else if (index >= 0) {
            // The 4 matches the two pixels left free on either side below; the text is shortened
            // to what fits between them.
            const QString text =
                painter.fontMetrics().elidedText(Widget().itemText(index), Qt::ElideRight, place.width() - 4);
            painter.setPen(palette.color(QPalette::Text));
            painter.drawText(place.adjusted(2, 0, -2, 0),
                             Qt::AlignVCenter | Qt::AlignLeft | Qt::TextSingleLine, text);
        }
    }

    void PaintItem(QPainter& painter, const QRect& place, int index, UINT state) {
        PaintByProgram(painter, place, Widget().palette().color(QPalette::Base), *Object(), [&](CDC& dc) {
            // The item's rectangle starts at zero, wherever the item stands in the list. An index
            // below zero has no data, so 0 goes with it.
            DrawItemByProgram(*this, dc, ODT_COMBOBOX, index, index < 0 ? 0 : GetData(index), state,
                              CRect(CPoint(), FromQSize(place.size())));
        });
    }

    // Qt closes the list before it selects what the user chose; the program shall find the choice made.
    void ListClosed() {
        // Marks a closing as due only if the list was open, so a second call by Qt adds none. The
        // report waits in the event queue. When the user chose an item, ReportSelection runs
        // before that and reports the closing itself, and the queued call then finds nothing to
        // do.
        m_isClosing = std::exchange(m_isOpen, false);
        // The widget outlives this by a turn.
        QMetaObject::invokeMethod(
            m_widget,
            [widget = &Widget()] {
                if (widget->m_native) widget->m_native->ReportClosing();
            },
            Qt::QueuedConnection);
    }
    void ReportClosing() {
        // The flag is cleared before the notification, so a handler that leads back here does not
        // report the same closing twice.
        if (!std::exchange(m_isClosing, false)) return;
        const QPointer<QWidget> guard = m_widget;
        NotifyParent(CBN_CLOSEUP);
        // The handler may have destroyed the box or moved the focus elsewhere; in both cases the
        // keyboard is left alone.
        if (guard && Widget().hasFocus()) ReturnKeyboard(m_openedAt);
    }

    int m_fieldHeight = 0;
    int m_itemHeight = 0;  // given by the program
    // Zero until the program sets it; the list is then as wide as the box.
    int m_droppedWidth = 0;
    bool m_isOpen = false;
    bool m_isClosing = false;
    std::uint64_t m_openedAt = 0;

private:
    void MakeEditable() {
        ComboWidget& widget = Widget();
        widget.setEditable(true);
        // Otherwise Qt could add the typed text as a new item on Return.
        widget.setInsertPolicy(QComboBox::NoInsert);
        widget.setCompleter(nullptr);
        QLineEdit* edit = widget.lineEdit();
        // Typing an item's text selects nothing.
        QObject::disconnect(edit, SIGNAL(editingFinished()), &widget, nullptr);
        QObject::disconnect(edit, SIGNAL(returnPressed()), &widget, nullptr);
        // Qt emits textEdited only for changes by the user, so SetText and SetCurSel cause no
        // CBN_EDITCHANGE.
        QObject::connect(edit, &QLineEdit::textEdited, &widget, [this] { NotifyParent(CBN_EDITCHANGE); });
    }

    // The parent hears CBN_SELENDOK, then CBN_CLOSEUP if a closing is due, then CBN_SELCHANGE if
    // the index is another. The comparison comes before the first of them, since a handler may
    // select something else.
    void ReportSelection(int index) {
        const bool changed = index != m_selection;
        m_selection = index;
        const QPointer<QWidget> guard = m_widget;
        NotifyParent(CBN_SELENDOK);
        if (guard) ReportClosing();
        if (guard && changed) NotifyParent(CBN_SELCHANGE);
    }

    int m_selection = -1;
};

void ComboWidget::showPopup() {
    if (!m_native) return;
    const QPointer<QWidget> guard = this;
    // Set before the parent is told, so that a handler of CBN_DROPDOWN sees the list as open and a
    // call of ShowDropDown(true) from there returns at once instead of opening it again.
    m_native->m_isOpen = true;
    m_native->m_openedAt = GetTickCount64();
    m_native->NotifyParent(CBN_DROPDOWN);
    if (!guard) return;
    // Read after CBN_DROPDOWN, so a width that the handler sets already counts for this opening.
    view()->setMinimumWidth(std::max(m_native->m_droppedWidth, width()));
    QComboBox::showPopup();
    // Before the popup's own one.
    view()->installEventFilter(this);
}

bool ComboWidget::eventFilter(QObject* object, QEvent* event) {
    // The popup takes Return before it arrives as a key.
    const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::ShortcutOverride;
    // True keeps the key from the list. Only keys sent to the list itself are looked at; the rest
    // goes to the base class.
    return (isKey && object == view() && EndsLostText(static_cast<const QKeyEvent&>(*event))) ||
           WheelGuard::eventFilter(object, event);
}

// Letters go to the item that begins with them. A barcode reader's text begins none, and its Return chooses
// none. A number may begin one by chance, but nobody is as fast.
bool ComboWidget::EndsLostText(const QKeyEvent& event) {
    constexpr std::uint64_t longestPause = 1000;
    constexpr std::uint64_t pauseOfReader = 60;
    const std::uint64_t time = GetTickCount64();
    // Take "4711" and Return. If Return comes 10 ms after the last letter, it counts as a reader's
    // and is dropped. After 300 ms it passes only if the marked item begins with "4711". After a
    // second or more the text is forgotten and Return chooses as usual.
    const bool goesOn = time - m_typedAt < longestPause;
    const bool isReader = time - m_typedAt < pauseOfReader;
    if (event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter) {
        const QString item = view()->currentIndex().data().toString();
        // One letter typed repeatedly, as in "bbb", steps through the items that begin with it. No
        // item begins with the whole, so it is not compared.
        const bool isOneLetter = m_typed.count(m_typed.left(1), Qt::CaseInsensitive) == m_typed.size();
        return isReader || (goesOn && !isOneLetter && !item.startsWith(m_typed, Qt::CaseInsensitive));
    }
    const bool isLetter = !event.text().isEmpty() && event.text()[0].isPrint();
    // The same key arrives first as ShortcutOverride and then as KeyPress. Counting only the
    // second keeps a letter from being added twice.
    if (!isLetter || event.type() != QEvent::KeyPress) return false;
    if (!goesOn) m_typed.clear();
    m_typed += event.text();
    m_typedAt = time;
    return false;
}

// Qt may call this for a list that is already closed; m_isOpen then stops a second report.
void ComboWidget::hidePopup() {
    QComboBox::hidePopup();
    if (m_native && m_native->m_isOpen) m_native->ListClosed();
}

// Outside a dialog a text is meant for a field, and would choose one item after the other here.
void ComboWidget::keyPressEvent(QKeyEvent* event) {
    const bool isText = !event->text().isEmpty() && event->text()[0].isPrint();
    const bool isInDialog =
        m_native && CWnd::FromHandle(m_native->m_handle)->GetTopLevelParent()->IsInModalLoop();
    // Accepting the event without handling it ends it here; Qt would pass an ignored one on to the
    // parent widget.
    if (isText && !isEditable() && !isInDialog) return event->accept();
    QComboBox::keyPressEvent(event);
}

void ComboWidget::paintEvent(QPaintEvent* event) {
    // A box with a text field is left to Qt, and so is one whose native object is gone.
    if (isEditable() || !m_native) {
        QComboBox::paintEvent(event);
    } else {
        QPainter painter(this);
        m_native->PaintField(painter);
    }
}

void ItemPainter::paint(QPainter* painter, const QStyleOptionViewItem& option,
                        const QModelIndex& index) const {
    if (m_native.IsOwnerDrawn()) {
        m_native.PaintItem(*painter, option.rect, index.row(),
                           option.state & QStyle::State_Selected ? ODS_SELECTED : 0);
    } else {
        QStyledItemDelegate::paint(painter, option, index);
    }
}

QSize ItemPainter::sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const {
    // Three sources, each over the one before: Qt's own size, the height from SetItemHeight, and
    // the program's answer for an owner-drawn box. With 24 set and an answer of 30 the item is 30
    // high; an answer of 0 leaves 24.
    QSize size = QStyledItemDelegate::sizeHint(option, index);
    if (m_native.m_itemHeight > 0) size.setHeight(m_native.m_itemHeight);
    if (m_native.IsOwnerDrawn()) {
        const int height =
            MeasureItemByProgram(m_native, ODT_COMBOBOX, index.row(), m_native.GetData(index.row()));
        if (height > 0) size.setHeight(height);
    }
    return size;
}

NativeComboBox* Find(const CComboBox* comboBox) {
    return FindControl<NativeComboBox>(comboBox);
}

}  // namespace

std::unique_ptr<NativeWindow> MakeComboBox(const CREATESTRUCT& create, QWidget* parent) {
    return std::make_unique<NativeComboBox>(create, parent);
}

bool CComboBox::Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return Create("ComboBox", "", style, rect, parent, id);
}

int CComboBox::AddString(const char* text) {
    // The sorted place is looked for only here. InsertString puts an item where it is told, even
    // in a sorted box.
    const bool isSorted = GetStyle() & CBS_SORT;
    const auto getText = [this](int index) { return GetLBText(index); };
    return InsertString(isSorted ? FindSortedPlace(GetCount(), getText, text) : -1, text);
}

int CComboBox::InsertString(int index, const char* text) {
    NativeComboBox* native = Find(this);
    const int count = GetCount();
    // An index equal to the count is allowed and appends, as does any below zero; a larger one is
    // refused.
    if (!native || index > count) return CB_ERR;
    const int place = index < 0 ? count : index;
    // The data starts as zero, so GetItemData has an answer before SetItemData is called. The text
    // as given goes in separately, because the shown one is converted.
    native->Widget().insertItem(place, ToQString(text), QVariant::fromValue<qulonglong>(0));
    native->Widget().setItemData(place, ToQStringAsItIs(text), kGivenTextRole);
    native->SelectionMoved();
    return place;
}

int CComboBox::DeleteString(int index) {
    NativeComboBox* native = Find(this);
    if (!native || index < 0 || index >= GetCount()) return CB_ERR;
    const bool wasSelected = index == native->Widget().currentIndex();
    native->Widget().removeItem(index);
    // Qt moves on to a neighbour when the selected item is removed; here nothing shall be selected
    // then. The index was compared before the removal, as it may mean another item afterwards.
    if (wasSelected) native->Widget().setCurrentIndex(-1);
    native->SelectionMoved();
    return GetCount();
}

void CComboBox::ResetContent() {
    NativeComboBox* native = Find(this);
    if (!native) return;
    native->Widget().clear();
    native->SelectionMoved();
}

int CComboBox::GetCount() const {
    const NativeComboBox* native = Find(this);
    return native ? native->Widget().count() : 0;
}

int CComboBox::GetCurSel() const {
    const NativeComboBox* native = Find(this);
    if (!native) return CB_ERR;
    const ComboWidget& widget = native->Widget();
    // A typed text that differs from the selected item counts as no selection, although Qt still
    // keeps the index.
    const bool wasTypedOver =
        widget.isEditable() && widget.currentText() != widget.itemText(widget.currentIndex());
    return wasTypedOver ? CB_ERR : widget.currentIndex();
}

int CComboBox::SetCurSel(int index) {
    NativeComboBox* native = Find(this);
    if (!native) return CB_ERR;
    // An index outside the list clears the selection and gives CB_ERR, also when -1 was passed for
    // just that purpose.
    const bool exists = index >= 0 && index < GetCount();
    native->Select(exists ? index : -1);
    if (QLineEdit* edit = native->Widget().lineEdit()) {
        // Qt leaves a typed text when the index stays the same.
        edit->setText(exists ? native->Widget().itemText(index) : QString());
        // A text longer than the field then shows its beginning instead of its end.
        edit->setCursorPosition(0);
    }
    return exists ? index : CB_ERR;
}

CString CComboBox::GetLBText(int index) const {
    const NativeComboBox* native = Find(this);
    return native ? native->GetItemText(index) : CString();
}

int CComboBox::FindString(int startAfter, const char* prefix) const {
    return FindRow(
        GetCount(), [this](int index) { return GetLBText(index); }, startAfter, prefix, false);
}

int CComboBox::FindStringExact(int startAfter, const char* text) const {
    return FindRow(
        GetCount(), [this](int index) { return GetLBText(index); }, startAfter, text, true);
}

std::uintptr_t CComboBox::GetItemData(int index) const {
    const NativeComboBox* native = Find(this);
    // The error is -1 turned into an unsigned number, the largest there is. The same number stored
    // as data looks no different.
    return native && index >= 0 && index < GetCount() ? native->GetData(index)
                                                      : static_cast<std::uintptr_t>(CB_ERR);
}

int CComboBox::SetItemData(int index, std::uintptr_t data) {
    NativeComboBox* native = Find(this);
    if (!native || index < 0 || index >= GetCount()) return CB_ERR;
    native->Widget().setItemData(index, QVariant::fromValue<qulonglong>(data));
    return 0;
}

void CComboBox::SetItemSelectable(int index, bool selectable) {
    NativeComboBox* native = Find(this);
    // The cast gives null for another kind of model, and item() does for an index outside the
    // list; both leave everything as it is. A disabled item cannot be chosen by the user, but
    // SetCurSel still selects it.
    const auto* items = native ? qobject_cast<QStandardItemModel*>(native->Widget().model()) : nullptr;
    if (QStandardItem* item = items ? items->item(index) : nullptr) item->setEnabled(selectable);
}

void CComboBox::ShowDropDown(bool show) {
    NativeComboBox* native = Find(this);
    if (!native || show == native->m_isOpen) return;
    if (show) {
        native->Widget().showPopup();
    } else {
        native->Widget().hidePopup();
        // Reports the closing at once, so the parent has heard of it when this returns. The queued
        // report then finds it done.
        native->ReportClosing();
    }
}

bool CComboBox::GetDroppedState() const {
    const NativeComboBox* native = Find(this);
    return native && native->m_isOpen;
}

int CComboBox::GetDroppedWidth() const {
    const NativeComboBox* native = Find(this);
    // The same rule as in showPopup: the list is never narrower than the box.
    return native ? std::max(native->m_droppedWidth, native->Widget().width()) : CB_ERR;
}

void CComboBox::SetDroppedWidth(int width) {
    if (NativeComboBox* native = Find(this)) native->m_droppedWidth = width;
}

void CComboBox::SetItemHeight(int index, int height) {
    NativeComboBox* native = Find(this);
    if (!native) return;
    // A negative index means the field. Any other sets one height for all items, whichever index
    // is given.
    if (index < 0) {
        native->SetFieldHeight(height);
    } else {
        native->m_itemHeight = height;
    }
}

bool CComboBox::SetEditSel(int start, int end) {
    NativeComboBox* native = Find(this);
    QLineEdit* edit = native ? native->Widget().lineEdit() : nullptr;
    if (!edit) return false;
    const CString text = GetWindowText();
    // The program counts bytes, Qt counts UTF-16 units, so the part before a position is converted
    // and measured. If the first letter takes two bytes, position 2 becomes 1. A negative number
    // stands for the end of the text, so 0 and -1 select all of it.
    const auto count = [&text](int bytes) {
        return static_cast<int>(ToQString(bytes < 0 ? text.String() : text.Left(bytes).String()).size());
    };
    // With a negative start nothing is selected anew, so this alone removes the old selection.
    edit->deselect();
    if (start >= 0) edit->setSelection(count(start), count(end) - count(start));
    return true;
}

// The reverse of SetEditSel: Qt's positions become bytes. Without a selection both are the
// cursor's place, and without a text field both are zero.
void CComboBox::GetEditSel(int& start, int& end) const {
    start = end = 0;
    const NativeComboBox* native = Find(this);
    const QLineEdit* edit = native ? native->Widget().lineEdit() : nullptr;
    if (!edit) return;
    const auto bytes = [edit](int position) {
        return CString(FromQString(edit->text().left(position))).GetLength();
    };
    start = bytes(edit->hasSelectedText() ? edit->selectionStart() : edit->cursorPosition());
    end = bytes(edit->hasSelectedText() ? edit->selectionEnd() : edit->cursorPosition());
}

bool CComboBox::OnChildNotify(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) {
    if (message == WM_DRAWITEM || message == WM_MEASUREITEM) {
        // Set before each call, because the flag may still be false from the last one. If it is
        // true afterwards, the message counts as handled here; otherwise it goes on to CWnd.
        m_drawsItself = true;
        if (message == WM_DRAWITEM) {
            DrawItem(FromParameter<DRAWITEMSTRUCT>(lParam));
        } else {
            MeasureItem(FromParameter<MEASUREITEMSTRUCT>(lParam));
        }
        if (m_drawsItself) return true;
    }
    return CWnd::OnChildNotify(message, wParam, lParam, result);
}
