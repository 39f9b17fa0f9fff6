/*
 * Keeps the rows of a CListBox in a QListWidget and gives them the styles, notifications and
 * return values of a Windows list box. A call on CListBox finds its NativeListBox, checks the row
 * and works on the widget's items, which hold the shown text, the text as given and a number for
 * the program. Changes to rows and selection go through ChangeByProgram(), so that LBN_SELCHANGE
 * tells only of what the user does. RowPainter draws and measures the rows, and for owner-drawn
 * styles asks the program, whose answer passes through OnChildNotify().
 */
#include "platform/window/controls/list_box.h"

#include <QListWidget>
#include <QStyledItemDelegate>

#include "platform/window/controls/native_control.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/native/qt_convert.h"

namespace {

class NativeListBox;

class RowPainter : public QStyledItemDelegate {
public:
    RowPainter(NativeListBox& native, QObject* parent) : QStyledItemDelegate(parent), m_native(native) {}
    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;

private:
    // Valid only while the list box lives, which is why ~NativeListBox() gives the widget another
    // delegate.
    NativeListBox& m_native;
};

class NativeListBox : public NativeWindow {
public:
    NativeListBox(const CREATESTRUCT& create, QWidget* parent)
        : NativeWindow(new QListWidget(parent), Kind::Control) {
        m_style = create.style;
        QListWidget& widget = Widget();
        widget.setItemDelegate(new RowPainter(*this, &widget));
        // The first style that fits wins, so LBS_EXTENDEDSEL goes before LBS_MULTIPLESEL. The mode
        // is chosen here only, while HasManySelected() reads the style at each call.
        widget.setSelectionMode(create.style & LBS_EXTENDEDSEL   ? QListWidget::ExtendedSelection
                                : create.style & LBS_MULTIPLESEL ? QListWidget::MultiSelection
                                : create.style & LBS_NOSEL       ? QListWidget::NoSelection
                                                                 : QListWidget::SingleSelection);
        widget.setHorizontalScrollBarPolicy(create.style & WS_HSCROLL ? Qt::ScrollBarAsNeeded
                                                                      : Qt::ScrollBarAlwaysOff);
        if (!(create.style & WS_BORDER || create.dwExStyle & WS_EX_CLIENTEDGE))
            widget.setFrameShape(QFrame::NoFrame);
        QObject::connect(&widget, &QListWidget::itemSelectionChanged, &widget, [this] {
            if (m_programChanges == 0) Notify(LBN_SELCHANGE);
        });
        QObject::connect(&widget, &QListWidget::itemDoubleClicked, &widget, [this] { Notify(LBN_DBLCLK); });
    }

    // The widget outlives it until the event loop is back, and a screen reader may ask for its rows.
    ~NativeListBox() override { Widget().setItemDelegate(new QStyledItemDelegate(&Widget())); }

    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CListBox>(); }

    LRESULT Procedure(UINT message, WPARAM wParam, LPARAM lParam) override {
        if (message == WM_GETDLGCODE) return DLGC_WANTARROWS | DLGC_WANTCHARS;
        const LRESULT result = NativeWindow::Procedure(message, wParam, lParam);
        if (message == WM_SETFOCUS) Notify(LBN_SETFOCUS);
        if (message == WM_KILLFOCUS) Notify(LBN_KILLFOCUS);
        return result;
    }

    QListWidget& Widget() const { return static_cast<QListWidget&>(*m_widget); }
    QModelIndex Index(int row) const { return Widget().model()->index(row, 0); }
    std::uintptr_t GetData(int row) const { return Index(row).data(Qt::UserRole).toULongLong(); }
    bool IsOwnerDrawn() const { return m_style & (LBS_OWNERDRAWFIXED | LBS_OWNERDRAWVARIABLE); }
    bool HasManySelected() const { return m_style & (LBS_EXTENDEDSEL | LBS_MULTIPLESEL); }

    // What the program does to the selection is no news for it.
    template <typename Change>
    void ChangeByProgram(Change change) {
        // Qt sends its signal while `change` runs, when the count is above 0. A count and not a
        // flag, so that one change may happen inside another without ending the silence too early.
        ++m_programChanges;
        change(Widget());
        --m_programChanges;
    }

    // 0 leaves the height to the program's measuring or to the font.
    int m_rowHeight = 0;  // given by the program

private:
    void Notify(UINT code) {
        if (m_style & LBS_NOTIFY) NotifyParent(code);
    }

    int m_programChanges = 0;
};

void RowPainter::paint(QPainter* painter, const QStyleOptionViewItem& option,
                       const QModelIndex& index) const {
    if (!m_native.IsOwnerDrawn()) {
        QStyledItemDelegate::paint(painter, option, index);
        return;
    }
    const QListWidget& widget = m_native.Widget();
    // The current row stays marked in the widget without the keyboard, so both conditions are
    // needed for ODS_FOCUS.
    const bool hasFocus = widget.hasFocus() && widget.currentRow() == index.row();
    const UINT state = (option.state & QStyle::State_Selected ? ODS_SELECTED : 0) |
                       (hasFocus ? ODS_FOCUS : 0) | (widget.isEnabled() ? 0 : ODS_DISABLED);
    PaintByProgram(
        *painter, option.rect, widget.palette().color(QPalette::Base), *m_native.Object(), [&](CDC& dc) {
            // The rectangle begins at 0, 0 and has the row's size; it does not tell the row's
            // place in the widget.
            DrawItemByProgram(m_native, dc, ODT_LISTBOX, index.row(), m_native.GetData(index.row()), state,
                              CRect(CPoint(), FromQSize(option.rect.size())));
        });
}

QSize RowPainter::sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const {
    QSize size = QStyledItemDelegate::sizeHint(option, index);
    // A height given by the program wins, and then nobody is asked. Otherwise an owner-drawn row
    // is measured, and an answer of 0 or less leaves the font's height plus 2: 17 for a font of
    // 15.
    size.setHeight(m_native.m_rowHeight > 0 ? m_native.m_rowHeight : option.fontMetrics.height() + 2);
    if (m_native.IsOwnerDrawn() && m_native.m_rowHeight == 0) {
        const int height =
            MeasureItemByProgram(m_native, ODT_LISTBOX, index.row(), m_native.GetData(index.row()));
        if (height > 0) size.setHeight(height);
    }
    return size;
}

NativeListBox* Find(const CListBox* listBox) {
    return FindControl<NativeListBox>(listBox);
}

// Null for a row that does not exist, -1 included, so callers may pass on a caret index without
// looking at it first.
NativeListBox* FindWithRow(const CListBox* listBox, int row) {
    NativeListBox* native = Find(listBox);
    return native && row >= 0 && row < native->Widget().count() ? native : nullptr;
}

}  // namespace

std::unique_ptr<NativeWindow> MakeListBox(const CREATESTRUCT& create, QWidget* parent) {
    return std::make_unique<NativeListBox>(create, parent);
}

bool CListBox::Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return Create("ListBox", "", style, rect, parent, id);
}

int CListBox::AddString(const char* text) {
    // Only this function heeds LBS_SORT; InsertString() puts a row where it is told, even in a
    // sorted list.
    const bool isSorted = GetStyle() & LBS_SORT;
    const auto getText = [this](int row) { return GetText(row); };
    return InsertString(isSorted ? FindSortedPlace(GetCount(), getText, text) : -1, text);
}

int CListBox::InsertString(int index, const char* text) {
    NativeListBox* native = Find(this);
    const int count = GetCount();
    // An index equal to the count is still good and appends, as does a negative one.
    if (!native || index > count) return LB_ERR;
    const int row = index < 0 ? count : index;
    native->ChangeByProgram([&](QListWidget& widget) {
        // The item is complete before it goes in, since the widget may ask for its size or data
        // from then on. The shown text and the given one are converted differently, and GetText()
        // returns the given one.
        auto* item = new QListWidgetItem(ToQString(text));
        item->setData(kGivenTextRole, ToQStringAsItIs(text));
        item->setData(Qt::UserRole, QVariant::fromValue<qulonglong>(0));
        widget.insertItem(row, item);
    });
    return row;
}

int CListBox::DeleteString(int index) {
    NativeListBox* native = FindWithRow(this, index);
    if (!native) return LB_ERR;
    native->ChangeByProgram([&](QListWidget& widget) {
        // Asked before the item is gone. takeItem() hands over ownership, so the item has to be
        // deleted here.
        const bool wasSelected = widget.item(index)->isSelected();
        delete widget.takeItem(index);
        // Qt would select a neighbour.
        if (wasSelected && !native->HasManySelected()) widget.setCurrentRow(-1);
    });
    return GetCount();
}

void CListBox::ResetContent() {
    if (NativeListBox* native = Find(this))
        native->ChangeByProgram([](QListWidget& widget) { widget.clear(); });
}

int CListBox::GetCount() const {
    const NativeListBox* native = Find(this);
    return native ? native->Widget().count() : 0;
}

CString CListBox::GetText(int index) const {
    const NativeListBox* native = FindWithRow(this, index);
    return native ? CString(FromQString(native->Widget().item(index)->data(kGivenTextRole).toString()))
                  : CString();
}

int CListBox::FindStringExact(int startAfter, const char* text) const {
    return FindRow(
        GetCount(), [this](int row) { return GetText(row); }, startAfter, text, true);
}

std::uintptr_t CListBox::GetItemData(int index) const {
    const NativeListBox* native = FindWithRow(this, index);
    // The error has all bits set, and a stored -1 looks the same.
    return native ? native->GetData(index) : static_cast<std::uintptr_t>(LB_ERR);
}

int CListBox::SetItemData(int index, std::uintptr_t data) {
    NativeListBox* native = FindWithRow(this, index);
    if (!native) return LB_ERR;
    // Only the number is kept: deleting the row does not free what it may point to. No selection
    // changes, so ChangeByProgram() is not needed.
    native->Widget().item(index)->setData(Qt::UserRole, QVariant::fromValue<qulonglong>(data));
    return 0;
}

int CListBox::GetCurSel() const {
    const NativeListBox* native = FindWithRow(this, GetCaretIndex());
    if (!native) return LB_ERR;
    // With several selectable rows this is the caret's row, selected or not. Otherwise the row
    // must be selected too: after SetCaretIndex(3) in a list without a selection this gives
    // LB_ERR, while GetCaretIndex() gives 3.
    return native->HasManySelected() || GetSel(GetCaretIndex()) > 0 ? GetCaretIndex() : LB_ERR;
}

int CListBox::SetCurSel(int index) {
    NativeListBox* native = Find(this);
    if (!native) return LB_ERR;
    const bool exists = index >= 0 && index < GetCount();
    native->ChangeByProgram([&](QListWidget& widget) {
        widget.setCurrentRow(exists ? index : -1);
        if (!exists) widget.clearSelection();
    });
    // Removing the selection with -1 also returns LB_ERR, though it has done what was asked.
    return exists ? index : LB_ERR;
}

int CListBox::GetSel(int index) const {
    const NativeListBox* native = FindWithRow(this, index);
    // 1 or 0, or LB_ERR for a wrong row. That is negative and would pass for true, so callers
    // compare with > 0.
    return native ? native->Widget().item(index)->isSelected() : LB_ERR;
}

int CListBox::SetSel(int index, bool select) {
    // -1 stands for all rows. Like the single row below, this works only in lists where several
    // can be selected.
    if (index == -1) return SelItemRange(select, 0, GetCount() - 1);
    NativeListBox* native = FindWithRow(this, index);
    if (!native || !native->HasManySelected()) return LB_ERR;
    native->ChangeByProgram([&](QListWidget& widget) { widget.item(index)->setSelected(select); });
    return 0;
}

int CListBox::GetSelCount() const {
    return static_cast<int>(GetSelItems().size());
}

std::vector<int> CListBox::GetSelItems() const {
    std::vector<int> rows;
    // The rows come in ascending order; a list with single selection gives one at most.
    for (int row = 0; row < GetCount(); ++row)
        if (GetSel(row) > 0) rows.push_back(row);
    return rows;
}

int CListBox::SelItemRange(bool select, int first, int last) {
    NativeListBox* native = Find(this);
    if (!native || !native->HasManySelected()) return LB_ERR;
    native->ChangeByProgram([&](QListWidget& widget) {
        // The range is cut to the rows that exist: -2 to 99 in a list of 5 becomes 0 to 4. If
        // `first` lies behind `last` nothing changes, and the result is still 0.
        for (int row = std::max(first, 0); row <= std::min(last, widget.count() - 1); ++row)
            widget.item(row)->setSelected(select);
    });
    return 0;
}

int CListBox::GetCaretIndex() const {
    const NativeListBox* native = Find(this);
    return native ? native->Widget().currentRow() : LB_ERR;
}

int CListBox::SetCaretIndex(int index, bool scroll) {
    NativeListBox* native = FindWithRow(this, index);
    if (!native) return LB_ERR;
    native->ChangeByProgram([&](QListWidget& widget) {
        // NoUpdate moves the caret and leaves the selection alone, unlike setCurrentRow() in
        // SetCurSel().
        widget.setCurrentRow(index, QItemSelectionModel::NoUpdate);
        if (scroll) widget.scrollToItem(widget.item(index));
    });
    return 0;
}

int CListBox::GetItemRect(int index, CRect* rect) const {
    const NativeListBox* native = FindWithRow(this, index);
    if (!native) return LB_ERR;
    const QListWidget& widget = native->Widget();
    // visualItemRect() counts from the viewport, which lies inside the frame. With the viewport at
    // 1, 1 a row at 0, 34 is reported at 1, 35. ItemFromPoint() subtracts the same offset.
    const QPoint origin = widget.viewport()->pos();
    *rect = FromQRect(widget.visualItemRect(widget.item(index)).translated(origin));
    return 0;
}

int CListBox::ItemFromPoint(CPoint point, bool& outside) const {
    // A point on no row gives the last row with `outside` true, so the result alone does not prove
    // a hit. An empty list gives LB_ERR.
    outside = true;
    const NativeListBox* native = Find(this);
    if (!native || GetCount() == 0) return LB_ERR;
    const QListWidget& widget = native->Widget();
    const QModelIndex index = widget.indexAt(ToQPoint(point) - widget.viewport()->pos());
    outside = !index.isValid();
    return outside ? GetCount() - 1 : index.row();
}

bool CListBox::OnChildNotify(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) {
    if (message == WM_DRAWITEM || message == WM_MEASUREITEM) {
        // Set anew before each call, since DrawItem() or MeasureItem() may clear it to say that it
        // did nothing. The message then goes on to CWnd; otherwise it ends here and `result` stays
        // untouched.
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
