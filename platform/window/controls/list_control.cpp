#include "platform/window/controls/list_control.h"

#include <QHeaderView>
#include <QHelpEvent>
#include <QStyledItemDelegate>
#include <QToolTip>
#include <QTreeWidget>

#include "platform/window/controls/native_control.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/native/qt_convert.h"

namespace {

constexpr int dataRole = Qt::UserRole;

// Shows the whole text of a cell that has no room for it, while the mouse rests there.
class CellDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    bool helpEvent(QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option,
                   const QModelIndex& index) override {
        if (event->type() != QEvent::ToolTip)
            return QStyledItemDelegate::helpEvent(event, view, option, index);
        const bool isCut = sizeHint(option, index).width() > option.rect.width();
        const QString text = isCut ? index.data().toString().toHtmlEscaped() : QString();
        QToolTip::showText(event->globalPos(),
                           isCut ? QStringLiteral("<p style='white-space:pre'>%1</p>").arg(text) : text, view,
                           option.rect);
        return true;
    }
};

class NativeListControl : public NativeWindow {
public:
    NativeListControl(const CREATESTRUCT& create, QWidget* parent)
        : NativeWindow(new QTreeWidget(parent), Kind::Control) {
        m_style = create.style;
        QTreeWidget& widget = Widget();
        widget.setRootIsDecorated(false);
        widget.setUniformRowHeights(true);
        widget.setColumnCount(0);
        widget.setHeaderHidden(create.style & LVS_NOCOLUMNHEADER || (create.style & 3) != LVS_REPORT);
        widget.header()->setStretchLastSection(false);
        widget.header()->setSectionsMovable(false);
        widget.setSelectionMode(create.style & LVS_SINGLESEL ? QTreeWidget::SingleSelection
                                                             : QTreeWidget::ExtendedSelection);
        widget.setEditTriggers(QTreeWidget::NoEditTriggers);
        widget.setItemDelegate(new CellDelegate(&widget));
        if (!(create.style & WS_BORDER || create.dwExStyle & WS_EX_CLIENTEDGE))
            widget.setFrameShape(QFrame::NoFrame);

        QObject::connect(widget.selectionModel(), &QItemSelectionModel::selectionChanged, &widget,
                         [this](const QItemSelection& selected, const QItemSelection& deselected) {
                             SelectionChanged(selected, deselected);
                         });
        QObject::connect(&widget, &QTreeWidget::itemChanged, &widget,
                         [this](QTreeWidgetItem* item, int column) {
                             if (column == 0) CheckChanged(item);
                         });
        QObject::connect(&widget, &QTreeWidget::itemClicked, &widget,
                         [this](QTreeWidgetItem* item, int column) { Notify(NM_CLICK, item, column); });
        QObject::connect(&widget, &QTreeWidget::itemDoubleClicked, &widget,
                         [this](QTreeWidgetItem* item, int column) { Notify(NM_DBLCLK, item, column); });
        QObject::connect(widget.header(), &QHeaderView::sectionClicked, &widget,
                         [this](int column) { Notify(LVN_COLUMNCLICK, nullptr, column); });
        widget.header()->setSectionsClickable(!(create.style & LVS_NOSORTHEADER));
    }

    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CListCtrl>(); }

    LRESULT Procedure(UINT message, WPARAM wParam, LPARAM lParam) override {
        if (message == WM_GETDLGCODE) return DLGC_WANTARROWS | DLGC_WANTCHARS;
        return NativeWindow::Procedure(message, wParam, lParam);
    }

    QTreeWidget& Widget() const { return static_cast<QTreeWidget&>(*m_widget); }
    QTreeWidgetItem* Item(int row) const { return Widget().topLevelItem(row); }
    int Row(QTreeWidgetItem* item) const { return item ? Widget().indexOfTopLevelItem(item) : -1; }

    // What the program does is no news for it.
    template <typename Change>
    void ChangeByProgram(Change change) {
        ++m_programChanges;
        change(Widget());
        --m_programChanges;
    }

    void ShowCheckBox(QTreeWidgetItem& item) const {
        if (!(m_extendedStyle & LVS_EX_CHECKBOXES)) {
            item.setData(0, Qt::CheckStateRole, QVariant());
        } else if (!item.data(0, Qt::CheckStateRole).isValid()) {
            item.setCheckState(0, Qt::Unchecked);
        }
    }

    std::uint32_t m_extendedStyle = 0;

private:
    void Notify(UINT code, QTreeWidgetItem* item, int column) {
        NMLISTVIEW notification;
        notification.iItem = Row(item);
        notification.iSubItem = column;
        NotifyParent(notification.hdr, code);
    }

    void SelectionChanged(const QItemSelection& selected, const QItemSelection& deselected) {
        if (m_programChanges > 0) return;
        const HWND handle = m_handle;
        const auto tell = [&](const QItemSelection& selection, UINT former, UINT now) {
            for (const QModelIndex& index : selection.indexes()) {
                if (index.column() != 0 || !Find(handle)) continue;
                NMLISTVIEW notification;
                notification.iItem = index.row();
                notification.uOldState = former;
                notification.uNewState = now;
                NotifyParent(notification.hdr, LVN_ITEMCHANGED);
            }
        };
        tell(deselected, LVIS_SELECTED, 0);
        tell(selected, 0, LVIS_SELECTED);
    }

    void CheckChanged(QTreeWidgetItem* item) {
        if (m_programChanges > 0) return;
        NMLISTVIEW notification;
        notification.iItem = Row(item);
        notification.checkChanged = true;
        NotifyParent(notification.hdr, LVN_ITEMCHANGED);
    }

    int m_programChanges = 0;
};

NativeListControl* Find(const CListCtrl* list) {
    return FindControl<NativeListControl>(list);
}

QTreeWidgetItem* FindItem(const CListCtrl* list, int row) {
    const NativeListControl* native = Find(list);
    return native ? native->Item(row) : nullptr;
}

// Changes one row as the program; false when it does not exist.
template <typename Change>
bool ChangeRow(CListCtrl* list, int row, Change change) {
    QTreeWidgetItem* item = FindItem(list, row);
    if (item) Find(list)->ChangeByProgram([&](QTreeWidget&) { change(*item); });
    return item != nullptr;
}

}  // namespace

std::unique_ptr<NativeWindow> MakeListControl(const CREATESTRUCT& create, QWidget* parent) {
    return std::make_unique<NativeListControl>(create, parent);
}

bool CListCtrl::Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return Create("SysListView32", "", style, rect, parent, id);
}

std::uint32_t CListCtrl::SetExtendedStyle(std::uint32_t style) {
    NativeListControl* native = Find(this);
    if (!native) return 0;
    const std::uint32_t former = std::exchange(native->m_extendedStyle, style);
    native->ChangeByProgram([&](QTreeWidget& widget) {
        widget.setAllColumnsShowFocus(style & LVS_EX_FULLROWSELECT);
        for (int row = 0; row < widget.topLevelItemCount(); ++row)
            native->ShowCheckBox(*native->Item(row));
    });
    return former;
}

std::uint32_t CListCtrl::GetExtendedStyle() const {
    const NativeListControl* native = Find(this);
    return native ? native->m_extendedStyle : 0;
}

int CListCtrl::InsertColumn(int column, const char* heading, int format, int width) {
    NativeListControl* native = Find(this);
    if (!native) return -1;
    QTreeWidget& widget = native->Widget();
    // Columns are only added at the end.
    const int place = widget.columnCount();
    if (column < place) return -1;
    native->ChangeByProgram([&](QTreeWidget&) { widget.setColumnCount(place + 1); });
    const Qt::Alignment alignment = Qt::AlignVCenter | (format == LVCFMT_RIGHT    ? Qt::AlignRight
                                                        : format == LVCFMT_CENTER ? Qt::AlignHCenter
                                                                                  : Qt::AlignLeft);
    widget.headerItem()->setTextAlignment(place, alignment);
    widget.headerItem()->setText(place, ToQString(heading));
    widget.headerItem()->setData(place, dataRole, static_cast<int>(alignment));
    widget.setColumnWidth(place, width >= 0 ? width : widget.header()->sectionSizeHint(place));
    return place;
}

int CListCtrl::GetColumnCount() const {
    const NativeListControl* native = Find(this);
    return native ? native->Widget().columnCount() : 0;
}

void CListCtrl::SetColumnText(int column, const char* heading) {
    if (NativeListControl* native = Find(this))
        native->Widget().headerItem()->setText(column, ToQString(heading));
}

void CListCtrl::SetColumnImage(int column, HICON icon) {
    if (NativeListControl* native = Find(this)) native->Widget().headerItem()->setIcon(column, ToQIcon(icon));
}

bool CListCtrl::SetColumnWidth(int column, int width) {
    NativeListControl* native = Find(this);
    if (native) native->Widget().setColumnWidth(column, width);
    return native != nullptr;
}

int CListCtrl::InsertItem(int row, const char* text, HICON icon) {
    NativeListControl* native = Find(this);
    if (!native) return -1;
    const int place = std::clamp(row, 0, GetItemCount());
    native->ChangeByProgram([&](QTreeWidget& widget) {
        if (widget.columnCount() == 0) widget.setColumnCount(1);
        auto* item = new QTreeWidgetItem;
        SetCellText(*item, 0, text);
        item->setIcon(0, ToQIcon(icon));
        for (int column = 0; column < widget.columnCount(); ++column)
            item->setTextAlignment(
                column, static_cast<Qt::Alignment>(widget.headerItem()->data(column, dataRole).toInt()));
        native->ShowCheckBox(*item);
        widget.insertTopLevelItem(place, item);
    });
    return place;
}

bool CListCtrl::DeleteItem(int row) {
    QTreeWidgetItem* item = FindItem(this, row);
    if (item) Find(this)->ChangeByProgram([&](QTreeWidget&) { delete item; });
    return item != nullptr;
}

bool CListCtrl::DeleteAllItems() {
    NativeListControl* native = Find(this);
    if (native) native->ChangeByProgram([](QTreeWidget& widget) { widget.clear(); });
    return native != nullptr;
}

int CListCtrl::GetItemCount() const {
    const NativeListControl* native = Find(this);
    return native ? native->Widget().topLevelItemCount() : 0;
}

CString CListCtrl::GetItemText(int row, int column) const {
    return GetCellText(FindItem(this, row), column);
}

bool CListCtrl::SetItemText(int row, int column, const char* text) {
    return ChangeRow(this, row, [&](QTreeWidgetItem& item) { SetCellText(item, column, text); });
}

std::uintptr_t CListCtrl::GetItemData(int row) const {
    const QTreeWidgetItem* item = FindItem(this, row);
    return item ? item->data(0, dataRole).toULongLong() : 0;
}

bool CListCtrl::SetItemData(int row, std::uintptr_t data) {
    return ChangeRow(this, row, [&](QTreeWidgetItem& item) {
        item.setData(0, dataRole, QVariant::fromValue<qulonglong>(data));
    });
}

bool CListCtrl::GetCheck(int row) const {
    const QTreeWidgetItem* item = FindItem(this, row);
    return item && item->checkState(0) == Qt::Checked;
}

bool CListCtrl::SetCheck(int row, bool check) {
    return ChangeRow(this, row, [&](QTreeWidgetItem& item) {
        item.setCheckState(0, check ? Qt::Checked : Qt::Unchecked);
    });
}

bool CListCtrl::SetItemState(int row, UINT state, UINT mask) {
    if (row == -1) {
        for (int i = 0; i < GetItemCount(); ++i)
            SetItemState(i, state, mask);
        return true;
    }
    return ChangeRow(this, row, [&](QTreeWidgetItem& item) {
        if (mask & state & LVIS_FOCUSED)
            item.treeWidget()->setCurrentItem(&item, 0, QItemSelectionModel::NoUpdate);
        if (!(mask & LVIS_SELECTED)) return;
        const bool selectsOne = item.treeWidget()->selectionMode() == QTreeWidget::SingleSelection;
        if (state & LVIS_SELECTED && selectsOne) item.treeWidget()->clearSelection();
        item.setSelected(state & LVIS_SELECTED);
    });
}

std::vector<int> CListCtrl::GetSelectedItems() const {
    std::vector<int> rows;
    for (int row = 0; row < GetItemCount(); ++row)
        if (FindItem(this, row)->isSelected()) rows.push_back(row);
    return rows;
}

bool CListCtrl::EnsureVisible(int row) {
    QTreeWidgetItem* item = FindItem(this, row);
    if (item) item->treeWidget()->scrollToItem(item);
    return item != nullptr;
}

int CListCtrl::HitTest(CPoint point) const {
    const NativeListControl* native = Find(this);
    if (!native) return -1;
    return native->Row(native->Widget().itemAt(ToQPoint(point) - native->Widget().viewport()->pos()));
}

bool CListCtrl::GetItemRect(int row, CRect* rect) const {
    const QTreeWidgetItem* item = FindItem(this, row);
    if (!item) return false;
    const QTreeWidget& widget = *item->treeWidget();
    *rect = FromQRect(widget.visualItemRect(item).translated(widget.viewport()->pos()));
    return true;
}
