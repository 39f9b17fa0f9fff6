/*
 * Gives buttons of all kinds their look and behaviour on top of Qt widgets. MakeButton picks the
 * native object by style; a click runs through nextCheckState to Toggle and then reaches the
 * parent as BN_CLICKED. The check state lives in m_check, which has three values where Qt's flag
 * has two, and painting reads it from there. Owner-drawn buttons skip the widget's painting:
 * WM_PAINT leads to DrawByProgram instead. The methods of CButton look up the native object for
 * each call and cope with there being none.
 */
#include "platform/window/controls/button.h"

#include <QGroupBox>
#include <QStyleOptionButton>

#include "platform/window/controls/native_button.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/dialogs/dialog_keys.h"
#include "platform/window/drawing/look.h"
#include "platform/window/drawing/window_dc.h"
#include "platform/window/native/qt_convert.h"

namespace {

constexpr int gapBesidePicture = 4;

// One widget for all kinds, since programs change a button's kind while it exists. A push button for the
// desktop's accessibility, which calls a checkable one a check box.
class ButtonWidget : public QPushButton {
public:
    explicit ButtonWidget(QWidget* parent) : QPushButton(parent) {}

    // Painting and clicks use it without a check, so it must be set before either can happen.
    NativeButton* m_native = nullptr;

protected:
    // Qt calls this during a click and before it emits clicked, so a handler of BN_CLICKED already
    // finds the new check state. Qt's own version would only flip its flag and could not reach the
    // third state.
    void nextCheckState() override { m_native->Toggle(); }

    void paintEvent(QPaintEvent*) override {
        if (m_native->IsOwnerDrawn()) return;
        QPainter painter(this);
        QStyleOptionButton option;
        initStyleOption(&option);
        // Qt fills these bits from its two-valued flag. They are replaced by m_check, or an
        // indeterminate box would be drawn as an empty one.
        option.state &= ~(QStyle::State_On | QStyle::State_Off | QStyle::State_NoChange);
        option.state |= m_native->m_check == BST_CHECKED         ? QStyle::State_On
                        : m_native->m_check == BST_INDETERMINATE ? QStyle::State_NoChange
                                                                 : QStyle::State_Off;
        if (m_native->IsPushLike()) {
            PaintPushButton(painter, option);
        } else {
            PaintCheckBox(painter, option);
        }
    }

private:
    void PaintPushButton(QPainter& painter, QStyleOptionButton& option) {
        // A flat button gets its bevel only under the mouse. The hover attribute set in the
        // constructor makes Qt repaint when the mouse comes or goes.
        if (m_native->m_flat && !underMouse()) option.features |= QStyleOptionButton::Flat;
        // A click makes a button the default, whose colour would show a mere picture as switched on.
        if (m_native->m_style & (BS_ICON | BS_BITMAP)) option.features &= ~QStyleOptionButton::DefaultButton;
        style()->drawControl(QStyle::CE_PushButtonBevel, &option, &painter, this);
        PaintContent(painter, rect().adjusted(3, 2, -3, -2), Qt::AlignHCenter, QPalette::ButtonText);
    }

    void PaintCheckBox(QPainter& painter, QStyleOptionButton& option) {
        const bool isRadio = m_native->IsRadio();
        const QStyle::PixelMetric widthMetric =
            isRadio ? QStyle::PM_ExclusiveIndicatorWidth : QStyle::PM_IndicatorWidth;
        const int size = style()->pixelMetric(widthMetric, &option, this);
        const bool isTextLeft = m_native->m_style & BS_LEFTTEXT;
        // Centred vertically, at the right end when the text stands left. A size of 14 in a height
        // of 20 puts the top at 3.
        option.rect = QRect(isTextLeft ? width() - size : 0, (height() - size) / 2, size, size);
        style()->drawPrimitive(isRadio ? QStyle::PE_IndicatorRadioButton : QStyle::PE_IndicatorCheckBox,
                               &option, &painter, this);
        const int indent = size + gapBesidePicture;
        const QRect place = isTextLeft ? rect().adjusted(0, 0, -indent, 0) : rect().adjusted(indent, 0, 0, 0);
        const QRect content = PaintContent(painter, place, Qt::AlignLeft, QPalette::WindowText);
        // The frame shows only once the keyboard has been used to move the focus. It is a little
        // larger than the content, but is cut at the widget's edge, where nothing could be
        // painted.
        if (hasFocus() && option.state & QStyle::State_KeyboardFocusChange)
            PaintFocus(painter, content.adjusted(-2, -1, 2, 1) & rect());
    }

    void PaintFocus(QPainter& painter, const QRect& place) {
        QPen pen(ToQColor(Look::kAccentLight), 1, Qt::DotLine);
        painter.setPen(pen);
        painter.setBrush(Qt::NoBrush);
        // Qt draws the right and bottom lines of an outline one pixel outside the given size, so
        // it is made smaller by one.
        painter.drawRect(place.adjusted(0, 0, -1, -1));
    }

    // Picture and text beside each other. Returns the place that they take.
    QRect PaintContent(QPainter& painter, const QRect& place, int standardAlignment,
                       QPalette::ColorRole colour) {
        // BS_CENTER is BS_LEFT and BS_RIGHT together, so the masked value is compared as a whole;
        // testing single bits would take a centred button for a left one. With neither bit, the
        // kind's own alignment applies. BS_VCENTER is built from BS_TOP and BS_BOTTOM in the same
        // way.
        const UINT given = m_native->m_style & BS_CENTER;
        const int horizontal = given == BS_LEFT     ? Qt::AlignLeft
                               : given == BS_RIGHT  ? Qt::AlignRight
                               : given == BS_CENTER ? Qt::AlignHCenter
                                                    : standardAlignment;
        const UINT vertical = m_native->m_style & BS_VCENTER;
        int alignment = horizontal | (vertical == BS_TOP      ? Qt::AlignTop
                                      : vertical == BS_BOTTOM ? Qt::AlignBottom
                                                              : Qt::AlignVCenter);
        const NativeButton::Picture& picture = m_native->CurrentPicture();
        const bool hidesText = m_native->m_style & (BS_ICON | BS_BITMAP);
        // BS_ICON or BS_BITMAP hides the text only when there is a picture, so a button without
        // one does not end up blank.
        const QString label = hidesText && !picture.icon.isNull() ? QString() : text();
        if (m_native->m_style & BS_MULTILINE) alignment |= Qt::TextWordWrap;

        // Only ever makes a picture smaller. One of 32 by 32 in a place of 100 by 20 is bounded to
        // 32 by 20 and, keeping its proportions, becomes 20 by 20; one of 16 by 16 stays as it is.
        const QSize pictureSize =
            picture.icon.isNull()
                ? QSize(0, 0)
                : picture.size.scaled(picture.size.boundedTo(place.size()), Qt::KeepAspectRatio);
        const int gap = picture.icon.isNull() || label.isEmpty() ? 0 : gapBesidePicture;
        const int indent = pictureSize.width() + gap;
        // Measured in the room that the picture leaves, so that wrapped lines break where they
        // will be painted.
        const QRect textPlace = fontMetrics().boundingRect(place.adjusted(indent, 0, 0, 0),
                                                           alignment | Qt::TextShowMnemonic, label);
        // Picture and text are aligned as one block. A picture of 16, the gap of 4 and a text of
        // 40 make 60, which in a place of 100 starts at 20 when centred. The wrapping flag is no
        // alignment and has to go first.
        const QRect content = QStyle::alignedRect(
            Qt::LeftToRight, static_cast<Qt::Alignment>(alignment & ~Qt::TextWordWrap),
            QSize(indent + (label.isEmpty() ? 0 : textPlace.width()),
                  std::max(pictureSize.height(), label.isEmpty() ? 0 : textPlace.height())),
            place);
        if (!picture.icon.isNull()) {
            // For a content from 0 to 19 the centre is 9; a picture 16 high then starts at 9 - 7 =
            // 2 and leaves two pixels above and below.
            const QRect picturePlace(
                QPoint(content.left(), content.center().y() - (pictureSize.height() - 1) / 2), pictureSize);
            picture.icon.paint(&painter, picturePlace, Qt::AlignCenter,
                               isEnabled() ? QIcon::Normal : QIcon::Disabled);
        }
        // A block wider than its place would start left of it when centred. The label then begins
        // at the place's edge, after the picture, and its width ends at the right edge. QRect's
        // right is the last pixel inside, hence the 1.
        const int labelLeft = std::max(content.left(), place.left()) + indent;
        const QRect labelPlace(labelLeft, place.top(),
                               std::min(textPlace.width(), place.right() + 1 - labelLeft), place.height());
        PaintLabel(painter, *this, labelPlace, alignment, label, colour);
        return content;
    }
};

// A frame with a title; what stands in it are its siblings. The mouse and the keyboard never reach it.
class GroupBoxWidget : public QGroupBox {
public:
    explicit GroupBoxWidget(QWidget* parent) : QGroupBox(parent) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
        setFocusPolicy(Qt::NoFocus);
    }

    QString m_label;

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        const int textHeight = fontMetrics().height();
        const int textWidth = fontMetrics().horizontalAdvance(PlainText(m_label));
        // The upper line runs through the middle of the title. The halves put the line on pixel
        // centres, where antialiasing leaves it sharp instead of spreading it over two pixels.
        const QRectF frame = QRectF(rect()).adjusted(0.5, textHeight / 2 + 0.5, -0.5, -0.5);
        // Leaves a gap in the frame, three pixels wider than the title on either side. Without a
        // title the line is unbroken.
        if (!m_label.isEmpty())
            painter.setClipRegion(QRegion(rect()) - QRect(titleIndent - 3, 0, textWidth + 6, textHeight));
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(palette().color(QPalette::Mid));
        painter.drawRoundedRect(frame, Look::kCornerRadius, Look::kCornerRadius);
        // The title lies in the part cut out above, so it would not appear while the clipping
        // holds.
        painter.setClipping(false);
        const QRect title(titleIndent, 0, width() - 2 * titleIndent, textHeight);
        PaintLabel(painter, *this, title, Qt::AlignLeft | Qt::AlignVCenter, m_label, QPalette::WindowText);
    }

private:
    static constexpr int titleIndent = 9;
};

class NativeGroupBox : public NativeWindow {
public:
    explicit NativeGroupBox(QWidget* parent) : NativeWindow(new GroupBoxWidget(parent), Kind::Control) {}

    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CButton>(); }
    void SetText(const CString& text) override {
        NativeWindow::SetText(text);
        auto& widget = static_cast<GroupBoxWidget&>(*m_widget);
        widget.m_label = ToQString(text.String());
        widget.setAccessibleName(PlainText(widget.m_label));
        widget.update();
    }
};

NativeButton* Find(const CButton* button) {
    return FindControl<NativeButton>(button);
}

}  // namespace

// The type bits form a number, not separate flags, so they are compared as a whole. The choice
// between the two classes is made once, here; a change of kind later stays within NativeButton.
std::unique_ptr<NativeWindow> MakeButton(const CREATESTRUCT& create, QWidget* parent) {
    if ((create.style & BS_TYPEMASK) == BS_GROUPBOX) return std::make_unique<NativeGroupBox>(parent);
    return std::make_unique<NativeButton>(create, parent);
}

NativeButton::NativeButton(const CREATESTRUCT& create, QWidget* parent)
    : NativeWindow(new ButtonWidget(parent),
                   (create.style & BS_TYPEMASK) == BS_OWNERDRAW ? Kind::Drawn : Kind::Control) {
    // Comes first, because the widget's overrides go through this pointer.
    static_cast<ButtonWidget&>(*m_widget).m_native = this;
    m_style = create.style;
    // Qt would otherwise make a button in a dialog the default by itself when it gets the focus.
    // Here the style and ShowDefaultButton decide.
    Widget().setAutoDefault(false);
    Widget().setAttribute(Qt::WA_Hover);
    QObject::connect(&Widget(), &QPushButton::clicked, &Widget(), [this] { NotifyParent(BN_CLICKED); });
    if (Kind::Drawn == m_kind) {
        // ODS_SELECTED follows the pressed state, so the program has to draw again on each press
        // and release.
        const auto redraw = [this] { Invalidate(m_widget->rect(), false); };
        QObject::connect(&Widget(), &QPushButton::pressed, &Widget(), redraw);
        QObject::connect(&Widget(), &QPushButton::released, &Widget(), redraw);
    }
    // Named with its class because a constructor calls no further override. It brings the new
    // widget in line with the style stored above.
    NativeButton::StyleChanged();
}

// The types from BS_CHECKBOX, 2, to BS_AUTORADIOBUTTON, 9, can be checked, except for BS_GROUPBOX,
// 7, which lies in between.
bool NativeButton::IsCheckable() const {
    const UINT type = Type();
    return type >= BS_CHECKBOX && type <= BS_AUTORADIOBUTTON && type != BS_GROUPBOX;
}

// Kind and default state are derived from m_style each time, so this can run again whenever the
// style is another.
void NativeButton::StyleChanged() {
    Widget().setCheckable(IsCheckable());
    Widget().setDefault(Type() == BS_DEFPUSHBUTTON);
    Widget().update();
}

void NativeButton::SetText(const CString& text) {
    NativeWindow::SetText(text);
    // Qt makes a shortcut from an ampersand each time the text is set, so the shortcut can be
    // cleared only after this.
    Widget().setText(ToQString(text.String()));
    // It says more than the label beside the button.
    if (!text.IsEmpty()) Widget().setAccessibleName({});
    // Dialogs handle mnemonics, so that the program sees the keys first.
    Widget().setShortcut({});
    if (m_kind == Kind::Drawn) Invalidate(m_widget->rect(), true);
}

std::unique_ptr<CWnd> NativeButton::MakeObject() const {
    return std::make_unique<CButton>();
}

// Stores the state without telling the parent. Qt's flag becomes true only for BST_CHECKED. From 0
// to 2 that flag stays false and Qt sees no change, so the repaint is asked for explicitly.
void NativeButton::SetCheck(int check) {
    if (m_check == check) return;
    m_check = check;
    Widget().setChecked(check == BST_CHECKED);
    Widget().update();
    if (IsOwnerDrawn()) Invalidate(m_widget->rect(), false);
}

// Changes the state only for the automatic kinds. For the others a click is merely reported, and
// the program sets the check itself.
void NativeButton::Toggle() {
    switch (Type()) {
        case BS_AUTOCHECKBOX:
            // An indeterminate box becomes unchecked here.
            SetCheck(m_check == BST_UNCHECKED ? BST_CHECKED : BST_UNCHECKED);
            break;
        case BS_AUTO3STATE:
            // Goes round from 0 to 1 to 2 and back to 0.
            SetCheck((m_check + 1) % 3);
            break;
        case BS_AUTORADIOBUTTON:
            // The others in the group are cleared before this one is checked. Siblings that are no
            // buttons, or buttons of another kind, keep their state.
            for (CWnd* sibling : GetControlGroup(*Object())) {
                auto* other = FindControl<NativeButton>(sibling);
                if (other && other != this && other->Type() == BS_AUTORADIOBUTTON)
                    other->SetCheck(BST_UNCHECKED);
            }
            SetCheck(BST_CHECKED);
            break;
        default:
            break;
    }
}

// A button that can be checked shows its active picture while checked, another one while the mouse
// is over it and it is enabled. Without an active picture the normal one stays.
const NativeButton::Picture& NativeButton::CurrentPicture() const {
    const bool isActive =
        IsCheckable() ? m_check == BST_CHECKED : Widget().underMouse() && Widget().isEnabled();
    return isActive && !m_activePicture.icon.isNull() ? m_activePicture : m_picture;
}

LRESULT NativeButton::Procedure(UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == BM_GETCHECK) return m_check;
    if (message == BM_SETCHECK) return SetCheck(static_cast<int>(wParam)), 0;
    // Takes the same way as a click by the user, with Toggle and BN_CLICKED. Qt ignores it while
    // the button is disabled.
    if (message == BM_CLICK) return Widget().click(), 0;
    // Returns before the base class sees the message, so an owner-drawn button is painted by the
    // program alone.
    if (message == WM_PAINT && IsOwnerDrawn()) return DrawByProgram(), 0;
    const LRESULT result = NativeWindow::Procedure(message, wParam, lParam);
    if (message == WM_SETFOCUS || message == WM_KILLFOCUS) {
        // Which button shows as the default can depend on the focus. The parent hears of the focus
        // last, and only with BS_NOTIFY.
        ShowDefaultButton(*Object());
        if (IsOwnerDrawn()) Invalidate(m_widget->rect(), false);
        if (m_style & BS_NOTIFY) NotifyParent(message == WM_SETFOCUS ? BN_SETFOCUS : BN_KILLFOCUS);
    } else if (message == WM_ENABLE && IsOwnerDrawn()) {
        Invalidate(m_widget->rect(), true);
    }
    return result;
}

void NativeButton::DrawByProgram() {
    CPaintDC dc(Object());
    dc.SelectObject(m_font ? m_font : GetStockFont(DEFAULT_GUI_FONT));
    // The flags add up: a pressed button with the focus gives ODS_SELECTED and ODS_FOCUS together.
    // ODS_CHECKED stands for any check other than zero, so for the indeterminate one too.
    const UINT state = (Widget().isDown() ? ODS_SELECTED : 0) | (Widget().hasFocus() ? ODS_FOCUS : 0) |
                       (m_enabled ? 0 : ODS_DISABLED) | (m_check ? ODS_CHECKED : 0);
    DrawItemByProgram(*this, dc, ODT_BUTTON, 0, 0, state, Object()->GetClientRect());
}

bool CButton::Create(const char* text, std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return Create("Button", text, style, rect, parent, id);
}

int CButton::GetCheck() const {
    const NativeButton* native = Find(this);
    return native ? native->m_check : BST_UNCHECKED;
}

void CButton::SetCheck(int check) {
    if (NativeButton* native = Find(this)) native->SetCheck(check);
}

UINT CButton::GetState() const {
    const NativeButton* native = Find(this);
    if (!native) return 0;
    // The parts do not overlap: the check takes values up to 2, the others are 4 and 8. A checked
    // button with the focus gives 1 + 8 = 9.
    return static_cast<UINT>(native->m_check) | (native->Widget().isDown() ? BST_PUSHED : 0) |
           (native->Widget().hasFocus() ? BST_FOCUS : 0);
}

void CButton::SetState(bool pushed) {
    NativeButton* native = Find(this);
    if (!native) return;
    // Changes only the look. Qt emits neither pressed nor clicked for it, so nothing is reported
    // and the redrawing tied to pressed does not run; hence the Invalidate below.
    native->Widget().setDown(pushed);
    Invalidate(false);
}

UINT CButton::GetButtonStyle() const {
    return GetStyle() & BS_TYPEMASK;
}

void CButton::SetButtonStyle(UINT style, bool redraw) {
    // Both masks keep the change to the type, so the alignment and the other style bits stay as
    // they are.
    ModifyStyle(BS_TYPEMASK, style & BS_TYPEMASK);
    if (redraw) Invalidate();
}

void CButton::Click() {
    if (NativeButton* native = Find(this)) native->Widget().click();
}

HICON CButton::SetIcon(HICON icon) {
    NativeButton* native = Find(this);
    if (!native) return nullptr;
    // Painting uses this converted picture. The handle is kept beside it only to be given back, by
    // GetIcon or by the next SetIcon.
    native->m_picture = {ToQIcon(icon), ToQSize(GetIconSize(icon))};
    native->Widget().update();
    return std::exchange(native->m_icon, icon);
}

HICON CButton::GetIcon() const {
    const NativeButton* native = Find(this);
    return native ? native->m_icon : nullptr;
}

bool CButton::OnChildNotify(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) {
    if (message == WM_DRAWITEM) {
        // Finds out whether DrawItem is overridden. The version in CButton sets the flag to false,
        // and the message then goes on to CWnd; an override that does not call it leaves the flag
        // true, and the message counts as handled.
        m_drawsItself = true;
        DrawItem(FromParameter<DRAWITEMSTRUCT>(lParam));
        if (m_drawsItself) return true;
    }
    return CWnd::OnChildNotify(message, wParam, lParam, result);
}
