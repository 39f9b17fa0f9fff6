/*
 * Builds a tree control on QTreeWidget. A handle is simply the address of the Qt item, so the
 * methods turn it back by a cast, with no table and no check that the item still exists. Signals
 * of the widget become notifications to the parent. Calls that insert, delete, select or expand
 * block these signals first, so the parent does not take the program's own changes for the user's.
 */
#include "platform/window/controls/tree_control.h"

#include <QTreeWidget>
#include <QTreeWidgetItemIterator>

#include "platform/window/controls/native_control.h"
#include "platform/window/native/qt_convert.h"

namespace {

QTreeWidgetItem* ToItem(HTREEITEM item) {
    return reinterpret_cast<QTreeWidgetItem*>(item);
}

HTREEITEM ToHandle(QTreeWidgetItem* item) {
    return reinterpret_cast<HTREEITEM>(item);
}

class NativeTreeControl : public NativeWindow {
public:
    // The connections use the widget as their context and so end with it. Rows at the top get
    // their opening marks with either of the two styles, and the frame goes unless a border or a
    // sunken edge is asked for.
    NativeTreeControl(const CREATESTRUCT& create, QWidget* parent)
        : NativeWindow(new QTreeWidget(parent), Kind::Control) {
        QTreeWidget& widget = Widget();
        widget.setHeaderHidden(true);
        widget.setColumnCount(1);
        widget.setEditTriggers(QTreeWidget::NoEditTriggers);
        widget.setRootIsDecorated(create.style & TVS_LINESATROOT || create.style & TVS_HASBUTTONS);
        if (!(create.style & WS_BORDER || create.dwExStyle & WS_EX_CLIENTEDGE))
            widget.setFrameShape(QFrame::NoFrame);
        QObject::connect(
            &widget, &QTreeWidget::currentItemChanged, &widget,
            [this](QTreeWidgetItem* now, QTreeWidgetItem* former) { Notify(TVN_SELCHANGED, former, now); });
        // Opening and closing send the same code, with the item concerned in itemNew.
        const auto expanded = [this](QTreeWidgetItem* item) { Notify(TVN_ITEMEXPANDED, nullptr, item); };
        QObject::connect(&widget, &QTreeWidget::itemExpanded, &widget, expanded);
        QObject::connect(&widget, &QTreeWidget::itemCollapsed, &widget, expanded);
        QObject::connect(&widget, &QTreeWidget::itemDoubleClicked, &widget,
                         [this](QTreeWidgetItem* item) { Notify(NM_DBLCLK, nullptr, item); });
    }

    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CTreeCtrl>(); }

    LRESULT Procedure(UINT message, WPARAM wParam, LPARAM lParam) override {
        // Arrows and letters stay with the tree, for moving about and for finding a row by typing.
        if (message == WM_GETDLGCODE) return DLGC_WANTARROWS | DLGC_WANTCHARS;
        return NativeWindow::Procedure(message, wParam, lParam);
    }

    QTreeWidget& Widget() const { return static_cast<QTreeWidget&>(*m_widget); }

private:
    void Notify(UINT code, QTreeWidgetItem* former, QTreeWidgetItem* now) {
        NMTREEVIEW notification;
        notification.itemOld = ToHandle(former);
        notification.itemNew = ToHandle(now);
        NotifyParent(notification.hdr, code);
    }
};

NativeTreeControl* Find(const CTreeCtrl* tree) {
    return FindControl<NativeTreeControl>(tree);
}

}  // namespace

std::unique_ptr<NativeWindow> MakeTreeControl(const CREATESTRUCT& create, QWidget* parent) {
    return std::make_unique<NativeTreeControl>(create, parent);
}

bool CTreeCtrl::Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return Create("SysTreeView32", "", style, rect, parent, id);
}

HTREEITEM CTreeCtrl::InsertItem(const char* text, HTREEITEM parent, HTREEITEM after, HICON icon) {
    NativeTreeControl* native = Find(this);
    if (!native) return nullptr;
    // Blocks only the widget's own signals. The model behind it is another object whose signals
    // still reach the view, so the display keeps up.
    const QSignalBlocker silence(&native->Widget());
    // The invisible root lets top-level rows be inserted in the same way as children.
    QTreeWidgetItem& around = parent ? *ToItem(parent) : *native->Widget().invisibleRootItem();
    auto* item = new QTreeWidgetItem;
    SetCellText(*item, 0, text);
    item->setIcon(0, ToQIcon(icon));
    // A predecessor at index 1 puts the new item at 2. One that is not a child of this parent is
    // found at -1, which puts the item first. From here on the tree owns the item.
    around.insertChild(after ? around.indexOfChild(ToItem(after)) + 1 : around.childCount(), item);
    return ToHandle(item);
}

bool CTreeCtrl::DeleteItem(HTREEITEM item) {
    NativeTreeControl* native = Find(this);
    if (!native || !item) return false;
    const QSignalBlocker silence(&native->Widget());
    // The destructor takes the item out of the tree and deletes all its children, so their handles
    // end too.
    delete ToItem(item);
    return true;
}

bool CTreeCtrl::DeleteAllItems() {
    NativeTreeControl* native = Find(this);
    if (!native) return false;
    const QSignalBlocker silence(&native->Widget());
    // Every handle given out before is invalid after this.
    native->Widget().clear();
    return true;
}

int CTreeCtrl::GetCount() const {
    const NativeTreeControl* native = Find(this);
    int count = 0;
    if (native)
        for (QTreeWidgetItemIterator item(&native->Widget()); *item; ++item)
            ++count;
    return count;
}

CString CTreeCtrl::GetItemText(HTREEITEM item) const {
    return GetCellText(ToItem(item), 0);
}

bool CTreeCtrl::SetItemText(HTREEITEM item, const char* text) {
    if (item) SetCellText(*ToItem(item), 0, text);
    return item != nullptr;
}

std::uintptr_t CTreeCtrl::GetItemData(HTREEITEM item) const {
    // An item whose data was never set gives 0, as an empty variant converts to that.
    return item ? ToItem(item)->data(0, Qt::UserRole).toULongLong() : 0;
}

bool CTreeCtrl::SetItemData(HTREEITEM item, std::uintptr_t data) {
    // Stored beside the text as a 64-bit number, wide enough for a pointer. The tree does not own
    // what it points to.
    if (item) ToItem(item)->setData(0, Qt::UserRole, QVariant::fromValue<qulonglong>(data));
    return item != nullptr;
}

HTREEITEM CTreeCtrl::GetRootItem() const {
    const NativeTreeControl* native = Find(this);
    // An empty tree has no first item, and the null pointer becomes a null handle.
    return native ? ToHandle(native->Widget().topLevelItem(0)) : nullptr;
}

bool CTreeCtrl::SelectItem(HTREEITEM item) {
    NativeTreeControl* native = Find(this);
    if (!native) return false;
    const QSignalBlocker silence(&native->Widget());
    native->Widget().setCurrentItem(ToItem(item));
    native->Widget().viewport()->update();
    return true;
}

bool CTreeCtrl::Expand(HTREEITEM item, bool expand) {
    NativeTreeControl* native = Find(this);
    if (!native || !item) return false;
    // The parent gets no TVN_ITEMEXPANDED for a change made here.
    const QSignalBlocker silence(&native->Widget());
    ToItem(item)->setExpanded(expand);
    return true;
}

bool CTreeCtrl::EnsureVisible(HTREEITEM item) {
    NativeTreeControl* native = Find(this);
    if (!native || !item) return false;
    // Signals stay on here: Qt opens closed parents to show the item, and the parent window gets
    // TVN_ITEMEXPANDED for each of them.
    native->Widget().scrollToItem(ToItem(item));
    return true;
}
