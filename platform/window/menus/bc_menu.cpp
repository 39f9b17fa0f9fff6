#include "platform/window/menus/bc_menu.h"

#include <QGuiApplication>
#include <QImage>
#include <QPainter>

#include "platform/window/drawing/dc.h"
#include "platform/window/menus/menu_style.h"
#include "platform/window/messages/message.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/resources/resource_templates.h"
#include "platform/window/resources/resources.h"

bool BCMenu::LoadToolbar(std::int32_t resourceId) {
    const ToolbarTemplate* toolbar = FindToolbarTemplate(resourceId);
    if (!toolbar) return false;
    for (const std::int32_t command : toolbar->commands)
        if (command)
            SetMenuItemIcon(static_cast<std::uint32_t>(command), MF_BYCOMMAND, LoadCommandIcon(command));
    return true;
}

void BCMenu::DrawItem(const DRAWITEMSTRUCT& item) const {
    if (!item.pDC || item.itemID >= GetItems().size()) return;
    const Item& source = GetItems()[item.itemID];
    QStyleOptionMenuItem option;
    option.rect = QRect(QPoint(), ToQSize(item.rcItem.Size()));
    option.palette = QGuiApplication::palette();
    option.font = item.pDC->GetCurrentFont()->ToQFont();
    option.text = ToQString(source.text.String());
    option.icon = ToQIcon(source.icon.get());
    option.state = item.itemState & (ODS_GRAYED | ODS_DISABLED) ? QStyle::State_None : QStyle::State_Enabled;
    if (item.itemState & ODS_SELECTED) option.state |= QStyle::State_Selected;
    option.menuItemType = source.state & MF_SEPARATOR ? QStyleOptionMenuItem::Separator
                          : (item.itemState & ODS_DEFAULT) | (source.state & MF_DEFAULT)
                              ? QStyleOptionMenuItem::DefaultItem
                              : QStyleOptionMenuItem::Normal;
    option.checkType = source.radio ? QStyleOptionMenuItem::Exclusive : QStyleOptionMenuItem::NonExclusive;
    option.checked = item.itemState & ODS_CHECKED;

    CBitmap picture;
    picture.CreateCompatibleBitmap(item.pDC, option.rect.width(), option.rect.height());
    if (!picture) return;
    picture.GetPicture()->fill(option.palette.color(QPalette::Base));
    QPainter painter(picture.GetPicture());
    DrawMenuItem(painter, option, {m_showIconColumn, m_showShortcutColumn});
    painter.end();
    item.pDC->DrawBitmap(item.rcItem.TopLeft(), &picture);
}
