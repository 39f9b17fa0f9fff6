#include "platform/window/menus/menu_style.h"

#include <QApplication>
#include <QPainter>
#include <QPointer>

#include "platform/window/drawing/look.h"
#include "platform/window/native/qt_convert.h"

namespace {

constexpr int iconSize = 16;
constexpr int iconColumn = 26;
constexpr int textMargin = 4;
constexpr int arrowColumn = 18;
constexpr int gapBeforeShortcut = 20;
constexpr int separatorHeight = 7;

void DrawDot(QPainter& painter, QPointF centre, const QColor& colour) {
    painter.setPen(Qt::NoPen);
    painter.setBrush(colour);
    painter.drawEllipse(centre, 3, 3);
}

void DrawHighlight(QPainter& painter, const QRect& rect, COLORREF colour) {
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(ToQColor(colour));
    painter.drawRoundedRect(rect, Look::kCornerRadius, Look::kCornerRadius);
}

void DrawIconColumn(QPainter& painter, const QStyleOptionMenuItem& item, const QColor& text) {
    const QRect column(item.rect.left(), item.rect.top(), iconColumn, item.rect.height());
    const QPointF centre = QRectF(column).center();
    const bool isChecked = item.checkType != QStyleOptionMenuItem::NotCheckable && item.checked;
    if (!item.icon.isNull()) {
        QRect place(0, 0, iconSize, iconSize);
        place.moveCenter(column.center());
        if (isChecked) DrawHighlight(painter, place.adjusted(-3, -2, 3, 2), Look::kButtonHot);
        const bool isEnabled = item.state & QStyle::State_Enabled;
        item.icon.paint(&painter, place, Qt::AlignCenter, isEnabled ? QIcon::Normal : QIcon::Disabled);
    } else if (isChecked) {
        (item.checkType == QStyleOptionMenuItem::Exclusive ? DrawDot : DrawTick)(painter, centre, text);
    }
}

// The bar ends with a line, which its items continue.
void DrawBarBackground(QPainter& painter, const QStyleOption& part) {
    painter.fillRect(part.rect, ToQColor(Look::kPanel));
    painter.fillRect(QRect(part.rect.left(), part.rect.bottom(), part.rect.width(), 1),
                     ToQColor(Look::kField));
}

void DrawBarItem(QPainter& painter, const QStyleOptionMenuItem& item) {
    const bool isEnabled = item.state & QStyle::State_Enabled;
    painter.save();
    DrawBarBackground(painter, item);
    if (isEnabled && item.state & (QStyle::State_Selected | QStyle::State_Sunken))
        DrawHighlight(painter, item.rect.adjusted(0, 2, 0, -3), Look::kButton);
    painter.setPen(item.palette.color(isEnabled ? QPalette::Active : QPalette::Disabled, QPalette::Text));
    painter.drawText(item.rect, Qt::AlignCenter | Qt::TextSingleLine | Qt::TextShowMnemonic, item.text);
    painter.restore();
}

}  // namespace

void DrawMenuItem(QPainter& painter, const QStyleOptionMenuItem& item, MenuColumns columns) {
    const bool isEnabled = item.state & QStyle::State_Enabled;
    const QPalette::ColorGroup group = isEnabled ? QPalette::Active : QPalette::Disabled;
    const QColor text = item.palette.color(group, QPalette::Text);
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    if (item.menuItemType == QStyleOptionMenuItem::Separator) {
        const int left = item.rect.left() + (columns.icons ? iconColumn : textMargin);
        const int middle = item.rect.center().y();
        painter.fillRect(QRect(left, middle, item.rect.right() - left - 1, 1),
                         item.palette.color(QPalette::Midlight));
        painter.restore();
        return;
    }
    if (item.state & QStyle::State_Selected)
        DrawHighlight(painter, item.rect, isEnabled ? Look::kButton : Look::kPanel);
    if (columns.icons) DrawIconColumn(painter, item, text);

    QFont font = item.font;
    if (item.menuItemType == QStyleOptionMenuItem::DefaultItem) font.setBold(true);
    painter.setFont(font);
    painter.setPen(text);
    QRect place = item.rect.adjusted(columns.icons ? iconColumn : 0, 0, 0, 0);
    place.adjust(textMargin, 0, columns.shortcuts ? -arrowColumn : -textMargin, 0);
    const qsizetype tab = item.text.indexOf('\t');
    painter.drawText(place, Qt::AlignVCenter | Qt::TextSingleLine | Qt::TextShowMnemonic,
                     item.text.left(tab));
    painter.setPen(ToQColor(Look::kTextDisabled));
    if (tab >= 0 && columns.shortcuts)
        painter.drawText(place, Qt::AlignVCenter | Qt::AlignRight | Qt::TextSingleLine,
                         item.text.mid(tab + 1));
    if (item.menuItemType == QStyleOptionMenuItem::SubMenu)
        DrawChevron(painter, QPointF(item.rect.right() - 8, QRectF(item.rect).center().y()), -90, text);
    painter.restore();
}

MenuStyle* MenuStyle::Get() {
    static QPointer<MenuStyle> style;
    if (!style) {
        style = new MenuStyle;
        style->setParent(qApp);
    }
    return style;
}

void MenuStyle::drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                            const QWidget* widget) const {
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
    if (element == CE_MenuItem && item) {
        DrawMenuItem(*painter, *item, MenuColumns());
    } else if (element == CE_MenuBarItem && item) {
        DrawBarItem(*painter, *item);
    } else if (element == CE_MenuBarEmptyArea) {
        DrawBarBackground(*painter, *option);
    } else {
        LookStyle::drawControl(element, option, painter, widget);
    }
}

QSize MenuStyle::sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& contents,
                                  const QWidget* widget) const {
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
    if (type == CT_MenuBarItem)
        return LookStyle::sizeFromContents(type, option, contents, widget) + QSize(2, 5);
    if (type != CT_MenuItem || !item) return LookStyle::sizeFromContents(type, option, contents, widget);
    if (item->menuItemType == QStyleOptionMenuItem::Separator) return {10, separatorHeight};
    const int gap = item->text.contains('\t') ? gapBeforeShortcut : 0;
    return {iconColumn + textMargin + contents.width() + gap + arrowColumn,
            std::max(item->fontMetrics.height() + 10, 22)};
}

int MenuStyle::pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const {
    if (metric == PM_MenuVMargin || metric == PM_MenuHMargin) return 2;
    return LookStyle::pixelMetric(metric, option, widget);
}
