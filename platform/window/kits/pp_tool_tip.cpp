/*
 * Reads a tip's tagged text into lines, columns and pieces, then measures and paints them in a
 * widget of their own. Tip shows that widget when the mouse rests on a tool, and hides it when the
 * mouse leaves, its time runs out or RelayEvent sees a key or button. Before each showing the
 * parent is notified and may change the text, icon and place. Create must come first, as it makes
 * the Tip; until then tools, colours and fonts are dropped.
 */
#include "platform/window/kits/pp_tool_tip.h"

#include <QGuiApplication>
#include <QPainter>
#include <QScreen>
#include <QTimer>

#include "platform/window/controls/tool_watcher.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/look.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

namespace {

struct Piece {
    QString text;
    bool bold = false;
    bool italic = false;
    bool underlined = false;
    QColor colour;      // invalid for the usual one
    QColor background;  // invalid for none
};

// Begins with one empty column, so that ReadTags can add pieces to cells.back() at once.
struct Line {
    // Columns, each with its pieces.
    std::vector<std::vector<Piece>> cells = {{}};
    int rule = 0;  // a rule that wide in place of text; -1 as wide as the tip
};

QColor ReadColour(const QString& value) {
    // Base 0 lets the prefix decide: 0x0000ff is hexadecimal, 255 decimal, and a leading 0 alone
    // means octal. Unreadable values give 0.
    return ToQColor(value.toUInt(nullptr, 0));
}

// Walks through the text once, with the current style held in `piece`. Each change of style,
// column or line first stores the text gathered so far: a<b>b</b> gives a plain "a" and a bold
// "b".
std::vector<Line> ReadTags(const QString& text) {
    std::vector<Line> lines(1);
    Piece piece;
    // Clears the text but leaves the style, so bold goes on after a <br>. Empty text is not
    // stored, because the checks for empty lines below look for cells without pieces.
    const auto finishPiece = [&] {
        if (!piece.text.isEmpty()) lines.back().cells.back().push_back(piece);
        piece.text.clear();
    };
    for (qsizetype i = 0; i < text.size(); ++i) {
        // Stays -1 for an ordinary character and for a '<' that has no '>' after it. A found '>'
        // is at index 1 or later, so end > 0 means a complete tag.
        const qsizetype end = text[i] == u'<' ? text.indexOf(u'>', i) : -1;
        const QString tag = end > 0 ? text.mid(i + 1, end - i - 1).toLower() : QString();
        // For <hr=120> the name is "hr" and the value "120".
        const QString name = tag.section(u'=', 0, 0);
        const QString value = tag.section(u'=', 1);
        const bool closes = name.startsWith(u'/');
        const QString plainName = closes ? name.mid(1) : name;
        const bool isBreak = tag == u"br" || text[i] == u'\n';
        if (isBreak || name == u"hr") {
            finishPiece();
            if (name == u"hr") {
                // A rule has a line of its own.
                if (lines.back().cells.size() > 1 || !lines.back().cells[0].empty()) lines.emplace_back();
                // <hr=120> gives 120; <hr> and <hr=50%> both give -1, the full width.
                lines.back().rule = value.isEmpty() || value.endsWith(u'%') ? -1 : value.toInt();
                // Text after the rule needs a new line. A <br> that follows directly starts that
                // line itself, and a second one here would leave a gap.
                if (text.mid(end + 1, 4).toLower() != u"<br>") lines.emplace_back();
            } else {
                lines.emplace_back();
            }
        } else if (tag == u"t" || text[i] == u'\t') {
            finishPiece();
            lines.back().cells.emplace_back();
        } else if (plainName == u"b" || plainName == u"i" || plainName == u"u") {
            finishPiece();
            (plainName == u"b" ? piece.bold : plainName == u"i" ? piece.italic : piece.underlined) = !closes;
        } else if (plainName == u"ct" || plainName == u"cb") {
            finishPiece();
            (plainName == u"ct" ? piece.colour : piece.background) = closes ? QColor() : ReadColour(value);
        } else if (const QStringView rest = QStringView(text).mid(i);
                   rest.startsWith(u"&lt;") || rest.startsWith(u"&amp;")) {
            // So that a text of the user's is never read as a tag.
            piece.text += rest[1] == u'l' ? u'<' : u'&';
            // `rest` begins at i, so this moves to the semicolon: 3 characters on for &lt;, after
            // which the loop steps past it.
            i += rest.indexOf(u';');
        } else {
            // Dropping the carriage return makes "\r\n" a single break, made by the '\n'.
            if (text[i] != u'\r') piece.text += text[i];
            // Leaves out the jump below, so an unknown tag such as <x> stays in the text,
            // character by character.
            continue;
        }
        // Goes to the tag's '>'. A tab or a line feed has no end and takes up just its own
        // character.
        if (end > 0) i = end;
    }
    finishPiece();
    // A break or rule at the end of the text leaves an empty line that would only add height. One
    // such line goes, so a<br><br> still keeps a blank line, and a lone line stays even when it is
    // empty.
    if (lines.size() > 1 && lines.back().cells.size() == 1 && lines.back().cells[0].empty()) lines.pop_back();
    return lines;
}

constexpr int margin = 5;
constexpr int columnGap = 8;
constexpr int ruleHeight = 5;

class TipWidget : public QWidget {
public:
    TipWidget() : QWidget(nullptr, Qt::ToolTip | Qt::FramelessWindowHint) {
        // Showing the tip must not activate it, and it must not take mouse events meant for what
        // lies below.
        setAttribute(Qt::WA_ShowWithoutActivating);
        setAttribute(Qt::WA_TransparentForMouseEvents);
    }

    // Resizes the widget to fit its content. The widths depend on the widget's font, so that has
    // to be set before this call.
    void SetContent(const QString& text, HICON icon) {
        m_lines = ReadTags(text);
        m_icon = ToQIcon(icon);
        m_iconSize = ToQSize(GetIconSize(icon));
        // Comes before the loop because LineWidth reads the column widths.
        MeasureColumns();
        int width = 0;
        int height = 0;
        for (const Line& line : m_lines) {
            // A rule of -1 never widens the tip; PaintLine derives its length from the final
            // width.
            width = std::max({width, LineWidth(line), line.rule});
            height += LineHeight(line);
        }
        const int indent = IconIndent();
        // Text of 100 by 40 beside an icon of 32 by 32 has an indent of 32 + 8 = 40, which gives a
        // tip of 150 by 50.
        resize(width + indent + 2 * margin, std::max(height, m_iconSize.height()) + 2 * margin);
    }

    // Joins columns with tabs and lines with line feeds; a rule becomes an empty line.
    QString PlainText() const {
        QStringList lines;
        for (const Line& line : m_lines) {
            QStringList cells;
            for (const auto& cell : line.cells) {
                QString text;
                for (const Piece& piece : cell)
                    text += piece.text;
                cells += text;
            }
            lines += cells.join(u'\t');
        }
        return lines.join(u'\n');
    }

    // Top, middle and bottom of the background. Show replaces these defaults only after SetColorBk
    // was called.
    QColor m_colours[3] = {ToQColor(Look::kTip), ToQColor(Look::kTip), ToQColor(Look::kTip)};
    QColor m_frame;

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        QLinearGradient background(0, 0, 0, height());
        background.setColorAt(0, m_colours[0]);
        background.setColorAt(0.5, m_colours[1]);
        background.setColorAt(1, m_colours[2]);
        painter.fillRect(rect(), background);
        painter.setPen(m_frame);
        // A thin pen draws the right and bottom edges one pixel outside the rectangle, so without
        // the adjustment they would be cut off.
        painter.drawRect(rect().adjusted(0, 0, -1, -1));
        m_icon.paint(&painter, QRect(QPoint(margin, margin), m_iconSize));

        int top = margin;
        for (const Line& line : m_lines) {
            PaintLine(painter, line, QPoint(margin + IconIndent(), top));
            top += LineHeight(line);
        }
    }

private:
    int IconIndent() const { return m_icon.isNull() ? 0 : m_iconSize.width() + columnGap; }

    QFont FontOf(const Piece& piece) const {
        QFont result = font();
        // A font that is bold itself stays bold outside <b>.
        result.setBold(piece.bold || font().bold());
        result.setItalic(piece.italic);
        result.setUnderline(piece.underlined);
        return result;
    }
    int WidthOf(const Piece& piece) const {
        return QFontMetrics(FontOf(piece)).horizontalAdvance(piece.text);
    }
    int WidthOf(const std::vector<Piece>& cell) const {
        int width = 0;
        for (const Piece& piece : cell)
            width += WidthOf(piece);
        return width;
    }
    int LineHeight(const Line& line) const { return line.rule != 0 ? ruleHeight : fontMetrics().height(); }

    // The last cell of a line may be as wide as it likes.
    void MeasureColumns() {
        m_columns.clear();
        for (const Line& line : m_lines) {
            for (std::size_t i = 0; i + 1 < line.cells.size(); ++i) {
                if (m_columns.size() <= i) m_columns.push_back(0);
                // Cells of 20 and 30 pixels in the same column make it 30 + 8 = 38 wide.
                m_columns[i] = std::max(m_columns[i], WidthOf(line.cells[i]) + columnGap);
            }
        }
    }
    int LineWidth(const Line& line) const {
        int width = WidthOf(line.cells.back());
        // Every column before a line's last cell has an entry here, provided MeasureColumns ran
        // over the same lines.
        for (std::size_t i = 0; i + 1 < line.cells.size(); ++i)
            width += m_columns[i];
        return width;
    }

    void PaintLine(QPainter& painter, const Line& line, QPoint at) {
        if (line.rule != 0) {
            // In a tip 150 wide with an indent of 40, a full rule is 150 - 10 - 40 = 100 long.
            const int length = line.rule > 0 ? line.rule : width() - 2 * margin - IconIndent();
            painter.setPen(palette().color(QPalette::ToolTipText));
            painter.drawLine(at.x(), at.y() + ruleHeight / 2, at.x() + length - 1, at.y() + ruleHeight / 2);
            return;
        }
        for (std::size_t column = 0; column < line.cells.size(); ++column) {
            // x runs through the pieces while `at` stays at the column's left edge, so the next
            // column starts at the same place in each line.
            int x = at.x();
            for (const Piece& piece : line.cells[column]) {
                const QRect place(x, at.y(), WidthOf(piece), fontMetrics().height());
                if (piece.background.isValid()) painter.fillRect(place, piece.background);
                painter.setFont(FontOf(piece));
                painter.setPen(piece.colour.isValid() ? piece.colour
                                                      : palette().color(QPalette::ToolTipText));
                painter.drawText(place, Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine, piece.text);
                x += place.width();
            }
            // The last column of the longest line has no measured width.
            if (column < m_columns.size()) at.rx() += m_columns[column];
        }
    }

    std::vector<Line> m_lines;
    std::vector<int> m_columns;
    QIcon m_icon;
    QSize m_iconSize;
};

}  // namespace

class CPPToolTip::Tip : public ToolWatcher {
public:
    explicit Tip(CPPToolTip& owner) : m_owner(owner) {
        m_onRest = [this](const Tool& tool, CPoint screen) { Show(tool, screen); };
        m_onLeave = [this] { Hide(); };
        m_autoPop.setSingleShot(true);
        // With `this` as its context, the connection ends together with the Tip.
        QObject::connect(&m_autoPop, &QTimer::timeout, this, [this] { Hide(); });
    }

    // Asks for the text first, which may be different each time.
    void Show(const Tool& tool, CPoint screen) {
        const NativeWindow* window = NativeWindow::Find(tool.window);
        if (!window) return;
        // The client area's corner on the screen. With it at (100, 50), a mouse at (130, 70) is
        // reported to the receiver as (30, 20).
        const CPoint origin = FromQPoint(window->m_widget->mapToGlobal(window->ClientArea().topLeft()));
        PPTOOLTIP_INFO info{tool.text, tool.icon, GetPlace(tool) + origin};
        NM_PPTOOLTIP_DISPLAY display;
        display.hdr.code = UDM_TOOLTIP_DISPLAY;
        display.tool = CWnd::FromHandle(tool.window);
        display.point = screen - CSize(origin.x, origin.y);
        const CPoint below = screen + CSize(0, 20);
        display.position = below;
        display.ti = &info;
        // `info` and `display` live on the stack, so the receiver may use their addresses only
        // during the call.
        if (NativeWindow* receiver = NativeWindow::Find(m_parent))
            CallGuarded([&] { receiver->Send(WM_NOTIFY, 0, ToParameter(&display)); });
        // The receiver may have emptied the text or destroyed the tool's window. The window is
        // looked up again, since the pointer found above may no longer be valid.
        if (info.text.IsEmpty() || !NativeWindow::Find(tool.window)) {
            Hide();
            return;
        }
        if (!m_widget) m_widget = std::make_unique<TipWidget>();
        // The font comes before SetContent, which measures with it.
        m_widget->setFont(m_font ? m_font.ToQFont() : GetStockFont(DEFAULT_GUI_FONT)->ToQFont());
        if (m_hasColours) std::copy(std::begin(m_colours), std::end(m_colours), m_widget->m_colours);
        m_widget->m_frame = ToQColor(m_owner.GetFrameColour());
        m_widget->SetContent(ToQString(info.text.String()), info.icon);
        // Only an unchanged position lets the tip jump above the mouse; one that the receiver
        // chose is just pushed back onto the screen.
        m_widget->move(KeepOnScreen(QRect(ToQPoint(display.position), m_widget->size()), ToQPoint(screen),
                                    display.position == below));
        m_widget->show();
        m_widget->update();
        if (m_shownTime > 0) m_autoPop.start(m_shownTime);
    }

    void Hide() {
        if (m_widget) m_widget->hide();
        m_autoPop.stop();
    }

    bool IsVisible() const { return m_widget && m_widget->isVisible(); }

    HWND m_parent = nullptr;
    CFont m_font;
    QColor m_colours[3];
    bool m_hasColours = false;
    int m_shownTime = 0;
    std::unique_ptr<TipWidget> m_widget;

private:
    // A tip that stands below the mouse goes above it where there is no room.
    static QPoint KeepOnScreen(QRect place, QPoint mouse, bool isBelowMouse) {
        const QScreen* screen = QGuiApplication::screenAt(mouse);
        if (!screen) screen = QGuiApplication::primaryScreen();
        const QRect area = screen->availableGeometry();
        // With the mouse at y 1000 and the area ending at 1039, a tip 30 high from 1020 would
        // reach 1049, so its bottom moves to 996.
        if (place.bottom() > area.bottom()) place.moveBottom(isBelowMouse ? mouse.y() - 4 : area.bottom());
        if (place.right() > area.right()) place.moveRight(area.right());
        // Left and top are corrected after right and bottom, so a tip too large for the screen
        // still shows its beginning.
        if (place.left() < area.left()) place.moveLeft(area.left());
        if (place.top() < area.top()) place.moveTop(area.top());
        return place.topLeft();
    }

    CPPToolTip& m_owner;
    QTimer m_autoPop;
};

CPPToolTip::CPPToolTip() = default;
CPPToolTip::~CPPToolTip() = default;

bool CPPToolTip::Create(CWnd* parent, bool) {
    // A further call replaces the Tip, and its tools, colours and font go with it.
    m_tip = std::make_unique<Tip>(*this);
    m_tip->m_parent = parent ? parent->m_hWnd : nullptr;
    return parent != nullptr;
}

void CPPToolTip::AddTool(CWnd* window, const char* text, const CRect* rect, UINT id, HICON icon) {
    if (!m_tip || !window) return;
    m_tip->Add({window->m_hWnd, id, rect == nullptr, rect ? *rect : CRect(), text, icon});
}

void CPPToolTip::SetColorBk(COLORREF start, COLORREF middle, COLORREF end) {
    if (!m_tip) return;
    m_tip->m_hasColours = true;
    m_tip->m_colours[0] = ToQColor(start);
    m_tip->m_colours[1] = ToQColor(middle);
    m_tip->m_colours[2] = ToQColor(end);
}

void CPPToolTip::SetFont(const CFont& font) {
    if (m_tip) m_tip->m_font = font;
}

void CPPToolTip::RelayEvent(MSG* message) {
    if (!m_tip || !m_tip->IsVisible()) return;
    switch (message->message) {
        case WM_KEYDOWN:
        case WM_SYSKEYDOWN:
        case WM_LBUTTONDOWN:
        case WM_RBUTTONDOWN:
        case WM_MBUTTONDOWN:
        case WM_LBUTTONDBLCLK:
        case WM_RBUTTONDBLCLK:
            if (!KeepsTipOn(*message)) m_tip->Hide();
            break;
        case WM_SYSKEYUP:
            if (KeepsTipOn(*message)) m_tip->Hide();
            break;
        default:
            break;
    }
}

bool CPPToolTip::IsTipVisible() const {
    return m_tip && m_tip->IsVisible();
}

void CPPToolTip::ShowTip(CWnd* window, CPoint point) {
    if (!m_tip || !window) return;
    CPoint screen = point;
    window->ClientToScreen(&screen);
    // Finds the tool numbered 0, AddTool's default. Show gets a copy, which stays valid even if
    // the notified receiver changes the tools.
    if (const auto* tool = m_tip->Find(window->m_hWnd, 0)) m_tip->Show(ToolWatcher::Tool(*tool), screen);
}

CString CPPToolTip::GetShownText() const {
    return IsTipVisible() ? CString(FromQString(m_tip->m_widget->PlainText())) : CString();
}

COLORREF CPPToolTip::GetFrameColour() const {
    return RGB(118, 118, 118);
}
