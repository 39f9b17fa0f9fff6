/*
 * Paints buttons, fields, indicators, tabs, headers, progress bars, sliders, scroll bars and menu
 * frames, and hands the rest to the base style. Qt calls the draw overrides of LookStyle; each
 * picks a helper by element and either returns after painting or falls through to QProxyStyle. The
 * helpers hold no state: they read the option's flags, choose colours from the Look constants and
 * end mostly in DrawBox or DrawStroke, which restore the painter. Positions of sub-parts come from
 * subControlRect, so only the painting differs from what the base lays out. Install puts the style
 * in place first and then takes the palette from it.
 */
#include "platform/window/native/look_style.h"

#include <QApplication>
#include <QPainter>
#include <QStyleOption>
#include <QToolTip>

#include "platform/window/drawing/look.h"
#include "platform/window/native/qt_convert.h"

using namespace Look;

namespace {

// The thumb is inset by 3 on either side in DrawScrollBar, so a bar 13 wide leaves it 7.
constexpr int kScrollBarWidth = 13;

bool IsEnabled(const QStyleOption& option) {
    return option.state & QStyle::State_Enabled;
}
// A disabled widget never counts as hot, so callers may test for this before they test for
// disabled.
bool IsHot(const QStyleOption& option) {
    return IsEnabled(option) && option.state & QStyle::State_MouseOver;
}
bool HasFocus(const QStyleOption& option) {
    return option.state & QStyle::State_HasFocus;
}
// Qt sets the second flag when the focus was moved by the keyboard, so a mere click doesn't light
// a button's outline.
bool HasKeyboardFocus(const QStyleOption& option) {
    return HasFocus(option) && option.state & QStyle::State_KeyboardFocusChange;
}
QColor TextColour(const QStyleOption& option) {
    return ToQColor(IsEnabled(option) ? kText : kTextDisabled);
}

// CLR_NONE leaves the fill or the outline out.
void DrawBox(QPainter& painter, const QRectF& rect, COLORREF fill, COLORREF outline = CLR_NONE,
             double radius = kCornerRadius) {
    // The painter belongs to the caller, who goes on using it: pen, brush and render hint must be
    // put back.
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(outline == CLR_NONE ? QPen(Qt::NoPen) : QPen(ToQColor(outline)));
    painter.setBrush(fill == CLR_NONE ? QBrush() : QBrush(ToQColor(fill)));
    // The pen is one pixel wide and centred on the path. Half a pixel inwards, a box from 0 to 20
    // is traced from 0.5 to 19.5, so the line fills whole pixels and stays inside the rectangle.
    // Without an outline the fill takes the full rectangle.
    painter.drawRoundedRect(outline == CLR_NONE ? rect : rect.adjusted(0.5, 0.5, -0.5, -0.5), radius, radius);
    painter.restore();
}

void DrawStroke(QPainter& painter, const QPolygonF& points, const QColor& colour, double width) {
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(colour, width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.drawPolyline(points);
    painter.restore();
}

void DrawButton(QPainter& painter, const QStyleOption& option) {
    // Null when the option is of another type; the button then counts as not being the default
    // one.
    const auto* button = qstyleoption_cast<const QStyleOptionButton*>(&option);
    const bool isDefault = button && button->features & QStyleOptionButton::DefaultButton;
    const bool isOn = option.state & QStyle::State_On;
    // Later lines override earlier ones: default, then pressed or checked, then disabled. A
    // disabled default button thus loses its accent, while a disabled checked one keeps the sunken
    // fill, so that its state can still be seen.
    COLORREF fill = IsHot(option) ? kButtonHot : kButton;
    if (isDefault) fill = IsHot(option) ? FromQColor(ToQColor(kAccent).lighter(115)) : kAccent;
    if (isOn || option.state & QStyle::State_Sunken) fill = kField;
    if (!IsEnabled(option) && !isOn) fill = kButtonDisabled;
    // Keyboard focus wins over the checked state; a button with neither has no outline.
    const COLORREF outline = HasKeyboardFocus(option) ? kAccentLight
                             : !isOn                  ? CLR_NONE
                             : IsEnabled(option)      ? kAccent
                                                      : kLine;
    DrawBox(painter, option.rect, fill, outline);
}

COLORREF FieldOutline(const QStyleOption& option) {
    return HasFocus(option) ? kAccentLight : IsHot(option) ? kButtonHot : kLine;
}

void DrawField(QPainter& painter, const QStyleOption& option) {
    // The fill comes from the option's palette, not from kField, so a widget with a palette of its
    // own keeps its colour, and a disabled one gets the disabled Base of standardPalette.
    DrawBox(painter, option.rect, FromQColor(option.palette.color(QPalette::Base)), FieldOutline(option));
}

void DrawIndicator(QPainter& painter, const QStyleOption& option, bool isRadio) {
    // A check box gives up its last column and row: 14 by 14 becomes 13 by 13, with its centre at
    // 6.5, the middle of a pixel. A radio button keeps the full square, of which half the width as
    // radius makes a circle.
    const QRectF box = QRectF(option.rect).adjusted(0, 0, isRadio ? 0 : -1, isRadio ? 0 : -1);
    const double radius = isRadio ? box.width() / 2 : kCornerRadius - 1;
    // Neither checked nor partly checked: an empty box, and no mark follows.
    if (!(option.state & (QStyle::State_On | QStyle::State_NoChange))) {
        const COLORREF outline = IsHot(option) ? kHandle : IsEnabled(option) ? Grey(128) : kLine;
        return DrawBox(painter, box, IsEnabled(option) ? kField : kPanel, outline, radius);
    }
    DrawBox(painter, box, IsEnabled(option) ? kAccent : kButton, CLR_NONE, radius);
    const COLORREF mark = IsEnabled(option) ? kTextOnAccent : kTextDisabled;
    const QPointF centre = box.center();
    // The radio test comes first, so a radio button gets the dot in either state. For a check box,
    // what is left after the tick is the partly checked state, shown as a dash 6 long.
    if (isRadio)
        DrawBox(painter, QRectF(centre - QPointF(2.5, 2.5), QSizeF(5, 5)), mark, CLR_NONE, 2.5);
    else if (option.state & QStyle::State_On)
        DrawTick(painter, centre, ToQColor(mark));
    else
        DrawStroke(painter, QPolygonF({centre - QPointF(3, 0), centre + QPointF(3, 0)}), ToQColor(mark), 1.6);
}

void DrawTab(QPainter& painter, const QStyleOption& option) {
    const bool isChosen = option.state & QStyle::State_Selected;
    // Other tabs paint nothing, and what lies behind them shows through.
    if (!isChosen && !IsHot(option)) return;
    const QRect& tab = option.rect;
    // QRect::bottom() is the last row inside: for a tab 30 high from 0 it is 29, so the bar covers
    // rows 28 and 29.
    painter.fillRect(QRect(tab.left() + 2, tab.bottom() - 1, tab.width() - 4, 2),
                     ToQColor(isChosen ? kAccentLight : kButtonHot));
}

void DrawHeaderSection(QPainter& painter, const QRect& rect) {
    painter.fillRect(rect, ToQColor(kButtonDisabled));
    // QRect::right() is the last column inside the section, so the separator doesn't reach into
    // the next one.
    painter.fillRect(QRect(rect.right(), rect.top(), 1, rect.height()), ToQColor(kField));
}

void DrawProgress(QPainter& painter, const QStyleOptionProgressBar& bar) {
    // An empty range, which Qt uses for a busy bar, would divide by zero below.
    if (bar.progress <= bar.minimum || bar.maximum <= bar.minimum) return;
    // The factor turns the values into doubles before the subtraction, so a wide int range can't
    // overflow. With 0 to 200 and a progress of 50 this gives 0.25.
    const double done = (double{1} * bar.progress - bar.minimum) / (double{1} * bar.maximum - bar.minimum);
    QRectF part = bar.rect;
    // A horizontal bar keeps its left edge and grows to the right. A vertical one keeps its bottom
    // and moves its top: 200 high at 0.25, the top goes to 150.
    if (bar.state & QStyle::State_Horizontal)
        part.setWidth(part.width() * done);
    else
        part.setTop(part.bottom() - part.height() * done);
    DrawBox(painter, part, kAccent);
}

void DrawSlider(QPainter& painter, const QStyleOptionSlider& slider, const QRect& handle) {
    constexpr double trackWidth = 3;
    constexpr double knobRadius = 6;
    // Converted first, because QRect::center() rounds to whole pixels. The handle only gives the
    // position; the knob is a circle of fixed size on its centre.
    const QPointF knob = QRectF(handle).center();
    const QRectF whole = QRectF(slider.rect).adjusted(2, 2, -2, -2);
    // Across its length the track is centred on the knob, not on the widget, so the two stay
    // aligned wherever the base style puts the handle.
    const QRectF track = slider.orientation == Qt::Horizontal
                             ? QRectF(whole.left(), knob.y() - trackWidth / 2, whole.width(), trackWidth)
                             : QRectF(knob.x() - trackWidth / 2, whole.top(), trackWidth, whole.height());
    DrawBox(painter, track, IsEnabled(slider) ? kButtonHot : kButton, CLR_NONE, trackWidth / 2);
    // The first match counts: disabled, then pressed or reached by keyboard, then hovered, then at
    // rest.
    const COLORREF fill = !IsEnabled(slider)                                                ? kButtonHot
                          : slider.state & QStyle::State_Sunken || HasKeyboardFocus(slider) ? kAccentLight
                          : IsHot(slider)                                                   ? kText
                                                                                            : kHandle;
    DrawBox(painter, QRectF(knob - QPointF(knobRadius, knobRadius), QSizeF(2 * knobRadius, 2 * knobRadius)),
            fill, CLR_NONE, knobRadius);
}

void DrawScrollBar(QPainter& painter, const QStyleOptionSlider& bar, const QStyle& style,
                   const QWidget* widget) {
    // Asks the style for each part, so that arrows and thumb are drawn where Qt also looks for the
    // mouse.
    const auto place = [&](QStyle::SubControl part) {
        return QRectF(style.subControlRect(QStyle::CC_ScrollBar, &bar, part, widget));
    };
    painter.fillRect(bar.rect, ToQColor(kField));
    // A chevron at 0 points down, which suits the far end of a vertical bar. At -90 it points
    // right, for the far end of a horizontal one. The near end adds 180 to get up or left.
    const double turn = bar.orientation == Qt::Horizontal ? -90 : 0;
    const QColor arrow = ToQColor(IsEnabled(bar) ? kTextDisabled : kLine);
    DrawChevron(painter, place(QStyle::SC_ScrollBarSubLine).center(), turn + 180, arrow);
    DrawChevron(painter, place(QStyle::SC_ScrollBarAddLine).center(), turn, arrow);
    // With nothing to scroll, or when disabled, the bar shows no thumb.
    if (IsEnabled(bar) && bar.maximum > bar.minimum)
        DrawBox(painter, place(QStyle::SC_ScrollBarSlider).adjusted(3, 3, -3, -3),
                IsHot(bar) ? kTextDisabled : kButtonHot);
}

}  // namespace

// Declared in the header, which is also how the helpers above can call it before its definition.
void DrawChevron(QPainter& painter, QPointF centre, double degrees, const QColor& colour, double size) {
    // The points lie evenly around the origin, so turning them doesn't shift the angle. At size 3
    // they are (-3, -1.5), (0, 1.5) and (3, -1.5).
    const QPolygonF angle({QPointF(-size, -size / 2), QPointF(0, size / 2), QPointF(size, -size / 2)});
    // QTransform applies the last operation first: the angle is turned about its own middle and
    // then moved to the centre. The other way round, it would swing about the painter's origin.
    DrawStroke(painter, QTransform::fromTranslate(centre.x(), centre.y()).rotate(degrees).map(angle), colour,
               1.4);
}

void DrawTick(QPainter& painter, QPointF centre, const QColor& colour) {
    DrawStroke(painter,
               QPolygonF({QPointF(-3.2, 0.2), QPointF(-1, 2.5), QPointF(3.3, -2.6)}).translated(centre),
               colour, 1.6);
}

// QProxyStyle creates the base style from this key; whatever the overrides don't handle ends
// there.
LookStyle::LookStyle() : QProxyStyle(QStringLiteral("Fusion")) {}

void LookStyle::Install() {
    // QApplication takes ownership of the style. This must come first, since the next line asks
    // the current style for its palette.
    QApplication::setStyle(new LookStyle);
    QApplication::setPalette(QApplication::style()->standardPalette());
    // Tooltips have a palette of their own, which has to be set separately, and after the
    // application's, from which it is copied.
    QToolTip::setPalette(QApplication::palette());
    // A light desktop's icons are dark. This theme has none for buttons, so that Qt takes its own.
    QIcon::setThemeName(QStringLiteral("hicolor"));
    // Names that the theme lacks are looked up in the fallback theme, so that one is set as well.
    QIcon::setFallbackThemeName(QStringLiteral("hicolor"));
}

QPalette LookStyle::standardPalette() const {
    static constexpr struct {
        QPalette::ColorRole role;
        COLORREF enabled;
        COLORREF disabled;
    } colours[] = {
        {QPalette::Window, kPanel, kPanel},
        {QPalette::WindowText, kText, kTextDisabled},
        {QPalette::Base, kField, kPanel},
        {QPalette::AlternateBase, kPanel, kPanel},
        {QPalette::Text, kText, kTextDisabled},
        {QPalette::PlaceholderText, kTextDisabled, kTextDisabled},
        {QPalette::Button, kButton, kButtonDisabled},
        {QPalette::ButtonText, kText, kTextDisabled},
        {QPalette::BrightText, kTextOnAccent, kTextDisabled},
        {QPalette::Light, kLine, kLine},
        {QPalette::Midlight, kLine, kLine},
        {QPalette::Mid, kLine, kLine},
        {QPalette::Dark, kLine, kLine},
        {QPalette::Shadow, kLine, kLine},
        {QPalette::Highlight, kAccent, kButton},
        {QPalette::HighlightedText, kTextOnAccent, kTextDisabled},
        {QPalette::Link, kAccentLight, kTextDisabled},
        {QPalette::LinkVisited, kAccentLight, kTextDisabled},
        {QPalette::ToolTipBase, kTip, kTip},
        {QPalette::ToolTipText, kTipText, kTipText},
    };
    QPalette palette;
    for (const auto& [role, enabled, disabled] : colours) {
        // Without a group, setColor sets active, inactive and disabled alike, so the disabled
        // colour must follow it. Inactive windows therefore look the same as the active one.
        palette.setColor(role, ToQColor(enabled));
        palette.setColor(QPalette::Disabled, role, ToQColor(disabled));
    }
    return palette;
}

// A case that returns replaces the base style's painting entirely; one that breaks leaves it to
// the base.
void LookStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                              const QWidget* widget) const {
    const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
    switch (element) {
        case PE_PanelButtonCommand:
            return DrawButton(*painter, *option);
        case PE_IndicatorCheckBox:
        case PE_IndicatorItemViewItemCheck:
        case PE_IndicatorRadioButton:
            return DrawIndicator(*painter, *option, element == PE_IndicatorRadioButton);
        case PE_PanelLineEdit:
            // A line width of 0 means a field without a frame, such as the editor inside a combo
            // box, whose surroundings draw the box already.
            if (frame && frame->lineWidth > 0) return DrawField(*painter, *option);
            break;
        case PE_Frame:
            // Shares its outline with the fields, so it too lights up with the focus, but its
            // corners are square.
            return DrawBox(*painter, option->rect, CLR_NONE, FieldOutline(*option), 0);
        case PE_FrameTabWidget:
        case PE_FrameMenu:
            return DrawBox(*painter, option->rect, CLR_NONE, kLine, 0);
        case PE_PanelMenu:
            return DrawBox(*painter, option->rect, kField, kLine, 0);
        // Nothing is drawn on purpose: a default button is marked by the accent fill of
        // DrawButton, not by a frame.
        case PE_FrameTabBarBase:
        case PE_FrameDefaultButton:
            return;
        default:
            break;
    }
    QProxyStyle::drawPrimitive(element, option, painter, widget);
}

void LookStyle::drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                            const QWidget* widget) const {
    const auto* progress = qstyleoption_cast<const QStyleOptionProgressBar*>(option);
    switch (element) {
        case CE_TabBarTabShape:
            return DrawTab(*painter, *option);
        case CE_HeaderSection:
        case CE_HeaderEmptyArea:
            return DrawHeaderSection(*painter, option->rect);
        case CE_ProgressBarGroove:
            return DrawBox(*painter, option->rect, kField);
        case CE_ProgressBarContents:
            // Needs the range and value, which only this option type carries; with any other the
            // base style paints.
            if (progress) return DrawProgress(*painter, *progress);
            break;
        default:
            break;
    }
    QProxyStyle::drawControl(element, option, painter, widget);
}

void LookStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex* option,
                                   QPainter* painter, const QWidget* widget) const {
    const auto* slider = qstyleoption_cast<const QStyleOptionSlider*>(option);
    // Draws only the field and its arrow. Qt asks for the text separately, as a control element,
    // which goes to the base style.
    if (control == CC_ComboBox) {
        DrawField(*painter, *option);
        DrawChevron(*painter, QRectF(subControlRect(control, option, SC_ComboBoxArrow, widget)).center(), 0,
                    TextColour(*option));
    } else if (control == CC_Slider && slider) {
        DrawSlider(*painter, *slider, subControlRect(control, option, SC_SliderHandle, widget));
    } else if (control == CC_ScrollBar && slider) {
        // Passes itself as the style, so that the parts are measured with the width from
        // pixelMetric.
        DrawScrollBar(*painter, *slider, *this, widget);
    } else {
        QProxyStyle::drawComplexControl(control, option, painter, widget);
    }
}

int LookStyle::pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const {
    return metric == PM_ScrollBarExtent ? kScrollBarWidth : QProxyStyle::pixelMetric(metric, option, widget);
}

int LookStyle::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                         QStyleHintReturn* data) const {
    // A combo box opens its list below the field, not over it.
    if (hint == SH_ComboBox_Popup || hint == SH_EtchDisabledText || hint == SH_DitherDisabledText) return 0;
    if (hint == SH_DialogButtonBox_ButtonsHaveIcons) return 0;
    // Anything not answered with 0 above keeps the base style's behaviour, including what it
    // writes into the return data.
    return QProxyStyle::styleHint(hint, option, widget, data);
}
