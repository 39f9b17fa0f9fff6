#include "platform/window/controls/native_control.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QStyle>
#include <QTreeWidgetItem>
#include <algorithm>

#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/drawing_surface.h"
#include "platform/window/native/qt_convert.h"

std::unique_ptr<NativeWindow> MakeControl(const CREATESTRUCT& create, QWidget* parent) {
    using Maker = std::unique_ptr<NativeWindow> (*)(const CREATESTRUCT&, QWidget*);
    static constexpr std::pair<const char*, Maker> makers[] = {
        {"Button", MakeButton},
        {"Static", MakeStatic},
        {"Edit", MakeEdit},
        {"RichEdit", MakeRichEdit},
        {"RichEdit20A", MakeRichEdit},
        {"ComboBox", MakeComboBox},
        {"ListBox", MakeListBox},
        {"ScrollBar", MakeScrollBar},
        {"msctls_trackbar32", MakeSlider},
        {"msctls_updown32", MakeSpinButton},
        {"msctls_progress32", MakeProgressBar},
        {"SysTabControl32", MakeTabControl},
        {"SysListView32", MakeListControl},
    };
    for (const auto& [className, make] : makers)
        if (create.className.CompareNoCase(className) == 0) return make(create, parent);
    return nullptr;
}

namespace {

class PictureDC : public CDC {
public:
    explicit PictureDC(QImage& picture) { SetSurface(std::make_shared<DrawingSurface>(&picture)); }
};

}  // namespace

void PaintByProgram(QPainter& painter, const QRect& place, const QColor& background, CWnd& window,
                    const std::function<void(CDC&)>& draw) {
    if (place.isEmpty()) return;
    const double ratio = painter.device()->devicePixelRatioF();
    QImage picture((QSizeF(place.size()) * ratio).toSize(), QImage::Format_RGB32);
    picture.setDevicePixelRatio(ratio);
    picture.fill(background);
    {
        PictureDC dc(picture);
        CFont* font = window.GetFont();
        dc.SelectObject(font ? font : GetStockFont(DEFAULT_GUI_FONT));
        dc.SetTextColor(GetSysColor(COLOR_WINDOWTEXT));
        dc.SetBkColor(FromQColor(background));
        draw(dc);
    }
    painter.drawImage(place.topLeft(), picture);
}

std::vector<CWnd*> GetControlGroup(CWnd& control) {
    std::vector<CWnd*> group;
    CWnd* parent = control.GetParent();
    if (!parent) return {&control};
    bool containsControl = false;
    for (CWnd* sibling : parent->GetChildren()) {
        if (sibling->GetStyle() & WS_GROUP) {
            if (containsControl) break;
            group.clear();
        }
        group.push_back(sibling);
        containsControl |= sibling == &control;
    }
    return group;
}

void PaintLabel(QPainter& painter, const QWidget& widget, const QRect& place, int alignment,
                const QString& text, QPalette::ColorRole colour) {
    // Places were measured with another font: a line that is a little too long for its place becomes
    // narrower.
    constexpr int narrowest = 80;
    const int needed = painter.fontMetrics().size(Qt::TextShowMnemonic, text).width();
    QString shown = text;
    if (!(alignment & Qt::TextWordWrap) && needed > place.width() && place.width() > 0) {
        QFont font = painter.font();
        font.setStretch(std::max(place.width() * 100 / needed, narrowest));
        painter.setFont(font);
        shown = painter.fontMetrics().elidedText(text, Qt::ElideRight, place.width(), Qt::TextShowMnemonic);
    }
    widget.style()->drawItemText(&painter, place, alignment | Qt::TextShowMnemonic, widget.palette(),
                                 widget.isEnabled(), shown, colour);
}

static QLineEdit* FindLineEdit(const CWnd& control) {
    QWidget* widget = NativeWindow::WidgetOf(&control);
    const auto* comboBox = qobject_cast<QComboBox*>(widget);
    return comboBox ? comboBox->lineEdit() : qobject_cast<QLineEdit*>(widget);
}

void SelectWholeText(CWnd& control) {
    if (QLineEdit* edit = FindLineEdit(control)) edit->selectAll();
}

void PutCaret(CWnd& control, int position) {
    if (QLineEdit* edit = FindLineEdit(control)) edit->setCursorPosition(position);
    auto* const lines = qobject_cast<QPlainTextEdit*>(NativeWindow::WidgetOf(&control));
    if (!lines) return;
    QTextCursor caret = lines->textCursor();
    caret.setPosition(std::min(position, static_cast<int>(lines->toPlainText().size())));
    lines->setTextCursor(caret);
}

void SetCellText(QTreeWidgetItem& item, int column, const char* text) {
    item.setData(column, kGivenTextRole, ToQStringAsItIs(text));
    item.setText(column, ToQString(text));
}

CString GetCellText(const QTreeWidgetItem* item, int column) {
    return item ? CString(FromQString(item->data(column, kGivenTextRole).toString())) : CString();
}

QString PlainText(const QString& label) {
    QString plain;
    for (qsizetype i = 0; i < label.size(); ++i) {
        if (label[i] == u'&' && i + 1 < label.size()) ++i;
        plain += label[i];
    }
    return plain;
}

LabelLook AskLabelLook(NativeWindow& control) {
    LabelLook look{control.m_widget->font(), control.m_widget->palette().color(QPalette::WindowText), {}};
    NativeWindow* parent = control.Parent();
    if (!parent || !control.m_widget->isEnabled()) return look;
    QImage picture(1, 1, QImage::Format_RGB32);
    PictureDC dc(picture);
    const COLORREF standard = FromQColor(look.text);
    dc.SetTextColor(standard);
    CFont* font = control.m_font ? control.m_font : GetStockFont(DEFAULT_GUI_FONT);
    dc.SelectObject(font);
    const LRESULT answer = parent->Send(WM_CTLCOLORSTATIC, reinterpret_cast<WPARAM>(static_cast<CDC*>(&dc)),
                                        reinterpret_cast<LPARAM>(control.m_handle));
    if (dc.GetTextColor() != standard) look.text = ToQColor(dc.GetTextColor());
    if (dc.GetCurrentFont() != font) look.font = dc.GetCurrentFont()->ToQFont();
    if (const auto* brush = FromParameter<CBrush>(answer); brush && !brush->IsHollow())
        look.background = ToQColor(brush->GetColour());
    return look;
}

int FindRow(int count, const std::function<CString(int)>& getText, int startAfter, const char* wanted,
            bool exact) {
    const int length = CString(wanted).GetLength();
    for (int step = 1; step <= count; ++step) {
        const int row = (std::max(startAfter, -1) + step) % count;
        const CString text = getText(row);
        if ((exact ? text : text.Left(length)).CompareNoCase(wanted) == 0) return row;
    }
    return -1;
}

int FindSortedPlace(int count, const std::function<CString(int)>& getText, const char* text) {
    int place = 0;
    while (place < count && getText(place).CompareNoCase(text) <= 0)
        ++place;
    return place;
}

void DrawItemByProgram(NativeWindow& control, CDC& dc, UINT controlType, int item, std::uintptr_t data,
                       UINT state, const CRect& rect) {
    NativeWindow* parent = control.Parent();
    if (!parent) return;
    DRAWITEMSTRUCT draw;
    draw.CtlType = controlType;
    draw.CtlID = control.m_id;
    draw.itemID = static_cast<UINT>(item);
    draw.itemAction = ODA_DRAWENTIRE;
    draw.itemState = state;
    draw.hwndItem = control.m_handle;
    draw.pDC = &dc;
    draw.rcItem = rect;
    draw.itemData = data;
    parent->Send(WM_DRAWITEM, control.m_id, ToParameter(&draw));
}

int MeasureItemByProgram(NativeWindow& control, UINT controlType, int item, std::uintptr_t data) {
    NativeWindow* parent = control.Parent();
    if (!parent) return 0;
    MEASUREITEMSTRUCT measure;
    measure.CtlType = controlType;
    measure.CtlID = control.m_id;
    measure.itemID = static_cast<UINT>(item);
    measure.itemWidth = static_cast<UINT>(control.m_widget->width());
    measure.itemData = data;
    parent->Send(WM_MEASUREITEM, control.m_id, ToParameter(&measure));
    return static_cast<int>(measure.itemHeight);
}
