/*
 * Puts a Qt text widget behind CEdit and CRichEditCtrl and makes it answer the messages, styles
 * and notifications of a Windows edit control. ES_MULTILINE decides at creation between QLineEdit
 * and QPlainTextEdit; NativeEdit holds what both share and leaves the rest to virtual functions. A
 * call on CEdit looks up its native object and turns byte positions into UTF-16 ones, while typing
 * comes back through Qt's signals as EN_CHANGE and EN_MAXTEXT. The widgets end lines with "\n"
 * alone but callers count "\r\n", so text and positions must be converted together.
 */
#include "platform/window/controls/edit.h"

#include <QLineEdit>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QRegularExpressionValidator>
#include <QScrollBar>

#include "common/scoped_value.h"
#include "platform/window/controls/native_control.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr int noLimit = 0x7FFFFFFE;

// Counts bytes as UTF-8 with "\r\n" at the ends of lines: "a", a line end and "é" make 1 + 2 + 2 =
// 5.
int CountBytes(QStringView text) {
    int bytes = 0;
    for (const QChar character : text) {
        const char16_t unit = character.unicode();
        // Each half of a surrogate pair counts for two of its four bytes; a line ends with two bytes.
        bytes += unit == u'\n' || (unit >= 0x80 && unit < 0x800) || character.isSurrogate() ? 2
                 : unit < 0x80                                                              ? 1
                                                                                            : 3;
    }
    return bytes;
}

// Stops at the character that holds `byte`. In "é\nb" the bytes after each character are 2, 4 and
// 5: byte 1 gives 0, bytes 2 and 3 give 1, byte 4 gives 2. From 5 on the loop runs out and the
// result is the text's size; a negative byte gives 0.
int FindCharacter(const QString& text, int byte) {
    int position = 0;
    for (int bytes = 0; position < text.size(); ++position) {
        // A pair is measured and stepped over as one, so that no position falls between its
        // halves.
        const bool isPair = text[position].isHighSurrogate() && position + 1 < text.size();
        bytes += CountBytes(QStringView(text).mid(position, isPair ? 2 : 1));
        if (bytes > byte) break;
        if (isPair) ++position;
    }
    return position;
}

// Positions count UTF-16 units here.
class NativeEdit : public NativeWindow {
public:
    // The style is stored here because the constructors of the derived classes call
    // StyleChanged(), which reads it.
    NativeEdit(QWidget* widget, const CREATESTRUCT& create) : NativeWindow(widget, Kind::Control) {
        m_style = create.style;
        m_widget->setFocusPolicy(Qt::StrongFocus);
    }

    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CEdit>(); }

    CString GetText() const override {
        QString text = Content();
        text.replace(u'\n', QStringLiteral("\r\n"));
        return IsFreeText() ? FromQString(text) : FromTypedText(text, m_text.String());
    }

    // The widget's signals are held back and the change is reported once by hand, so the parent
    // gets one EN_CHANGE even when the text was the same before. A handler of EN_KILLFOCUS that
    // writes the same number back may find that nothing is set at all.
    void SetText(const CString& text) override {
        if (m_isLeftHalfTyped && IsShownNumber(text)) return;
        NativeWindow::SetText(text);
        {
            const QSignalBlocker silence(m_widget);
            SetContent(ToShown(text.String()));
        }
        ReportChange();
    }

    // In another form: "1." for 1.0.
    bool IsShownNumber(const CString& text) const {
        // A comma counts as a decimal point, so "2,50" in the field equals "2.5" from the program.
        // If either side is no number, as with an empty field, the text is written as usual.
        bool isNumber = false;
        bool isShownNumber = false;
        const double number = ToShown(text.String()).replace(u',', u'.').toDouble(&isNumber);
        const double shown = Content().replace(u',', u'.').toDouble(&isShownNumber);
        return isNumber && isShownNumber && number == shown;
    }

    // A caption or a password is no path, whatever it looks like.
    bool IsFreeText() const {
        // The style is read at each call, so in a field of several lines a change of ES_READONLY
        // also changes the conversion that GetText() and ToShown() use.
        return m_style & ES_PASSWORD || (m_style & ES_MULTILINE && !(m_style & ES_READONLY));
    }
    QString ToShown(std::string_view text) const {
        // Without "\r" a line end is the single "\n" that CountBytes() takes for two bytes and
        // GetText() widens again.
        return (IsFreeText() ? ToQStringAsItIs(text) : ToQString(text)).remove(u'\r');
    }

    void ReportChange() {
        if (m_isMade && m_reportsChanges) NotifyParent(EN_CHANGE);
    }

    void StyleChanged() override {
        // A text that can only be read has the colour of its surroundings.
        QPalette palette;
        if (m_style & ES_READONLY) palette.setColor(QPalette::Base, palette.color(QPalette::Window));
        m_widget->setPalette(palette);
    }

    LRESULT Procedure(UINT message, WPARAM wParam, LPARAM lParam) override {
        switch (message) {
            case WM_CREATE:
                // Set before the base class handles the message, so that a text set while it does
                // so is already reported.
                m_isMade = true;
                break;
            case WM_GETDLGCODE:
                return GetDialogCode(FromParameter<MSG>(lParam));
            case WM_CUT:
                return Cut(), 0;
            case WM_COPY:
                return Copy(), 0;
            case WM_PASTE:
                return Paste(), 0;
            case WM_CLEAR:
                return Insert(QString()), 0;
            case WM_UNDO:
                return Undo(), 1;
            default:
                break;
        }
        // The base class goes first, as SelectWholeNumber() needs the selection that the double
        // click makes.
        const LRESULT result = NativeWindow::Procedure(message, wParam, lParam);
        if (message == WM_LBUTTONDBLCLK) SelectWholeNumber();
        if (message == WM_SETFOCUS) NotifyParent(EN_SETFOCUS);
        if (message == WM_KILLFOCUS) {
            // Another program has the keyboard for a while. What is written there in another form now would
            // be in the way of the rest.
            const ScopedValue leaving(m_isLeftHalfTyped, IsModified() && !HasKeyboard());
            NotifyParent(EN_KILLFOCUS);
        }
        return result;
    }

    // A double click has selected a word, which ends at a decimal point.
    void SelectWholeNumber() {
        // Widens the selection over digits, points and commas. In "x 12.50" the word 12 reaches
        // from 2 to 4; the start stays, as a space precedes it, and the end moves over ".50" to 7.
        // A selection that begins with another character stays as it is.
        const QString text = Content();
        const auto isPart = [&](int at) {
            return at >= 0 && at < text.size() &&
                   (text[at].isDigit() || text[at] == u'.' || text[at] == u',');
        };
        int start = SelectionStart();
        int end = SelectionEnd();
        if (start == end || !isPart(start)) return;
        while (isPart(start - 1))
            --start;
        while (isPart(end))
            ++end;
        Select(start, end);
    }

    virtual LRESULT GetDialogCode(const MSG*) const {
        return DLGC_HASSETSEL | DLGC_WANTCHARS | DLGC_WANTARROWS;
    }
    virtual QString Content() const = 0;
    virtual void SetContent(const QString& text) = 0;
    virtual void Select(int start, int end) = 0;
    virtual int SelectionStart() const = 0;
    virtual int SelectionEnd() const = 0;
    virtual void Insert(const QString& text) = 0;  // in place of the selection
    virtual void ShowCaret() = 0;
    virtual int Length() const { return static_cast<int>(Content().size()); }
    virtual void SetLimit(int characters) = 0;
    virtual void Undo() = 0;
    virtual void ForgetUndo() = 0;
    virtual bool IsModified() const = 0;
    virtual void SetModified(bool modified) = 0;
    virtual void Cut() = 0;
    virtual void Copy() = 0;
    virtual void Paste() = 0;
    virtual int FirstVisibleLine() const { return 0; }
    virtual void ScrollLines(int) {}

    // What the program asked for; the widget's own limit is higher while it holds a longer text.
    int m_limit = noLimit;
    bool m_reportsChanges = true;
    bool m_isLeftHalfTyped = false;

private:
    bool m_isMade = false;  // nobody hears of the text that it is made with
};

class NativeLineEdit : public NativeEdit {
public:
    NativeLineEdit(const CREATESTRUCT& create, QWidget* parent) : NativeEdit(new QLineEdit(parent), create) {
        Widget().setFrame(create.style & WS_BORDER || create.dwExStyle & WS_EX_CLIENTEDGE);
        Widget().setMaxLength(noLimit);
        // In line with the texts of combo boxes.
        Widget().setTextMargins(2, 0, 0, 0);
        QObject::connect(&Widget(), &QLineEdit::textChanged, &Widget(), [this] { ReportChange(); });
        QObject::connect(&Widget(), &QLineEdit::inputRejected, &Widget(), [this] {
            // The signal also comes when the validator refuses a letter, which is not a full
            // field.
            if (Widget().text().size() >= m_limit) NotifyParent(EN_MAXTEXT);
        });
        NativeLineEdit::StyleChanged();
    }

    void StyleChanged() override {
        NativeEdit::StyleChanged();
        const UINT alignment = m_style & (ES_CENTER | ES_RIGHT);
        Widget().setAlignment(Qt::AlignVCenter | (alignment == ES_CENTER  ? Qt::AlignHCenter
                                                  : alignment == ES_RIGHT ? Qt::AlignRight
                                                                          : Qt::AlignLeft));
        Widget().setReadOnly(m_style & ES_READONLY);
        Widget().setEchoMode(m_style & ES_PASSWORD ? QLineEdit::Password : QLineEdit::Normal);
        const bool wantsNumber = m_style & ES_NUMBER;
        // The validator is touched only when ES_NUMBER has changed. Its pattern accepts an empty
        // text too, so the field can be emptied.
        if (wantsNumber != (Widget().validator() != nullptr)) {
            delete Widget().validator();
            if (wantsNumber)
                Widget().setValidator(
                    new QRegularExpressionValidator(QRegularExpression(QStringLiteral("[0-9]*")), &Widget()));
        }
    }

    QString Content() const override { return Widget().text(); }
    void SetContent(const QString& text) override {
        // Somebody may go on typing there, in place of what is selected. Even the same limit would end that.
        if (Widget().text() == text) return Widget().setModified(false);
        // setText() would cut the text at the maximum length. With a limit of 3, "hello" raises
        // the maximum to 5, and a later "ab" brings it back to 3.
        Widget().setMaxLength(std::max(m_limit, static_cast<int>(text.size())));
        Widget().setText(text);
        Widget().setCursorPosition(0);
    }
    void Select(int start, int end) override {
        if (start == end) {
            Widget().deselect();
            Widget().setCursorPosition(start);
        } else {
            Widget().setSelection(start, end - start);
        }
    }
    int SelectionStart() const override {
        // Qt gives -1 without a selection; the caret then serves as both ends.
        return Widget().hasSelectedText() ? Widget().selectionStart() : Widget().cursorPosition();
    }
    int SelectionEnd() const override {
        return Widget().hasSelectedText() ? Widget().selectionEnd() : Widget().cursorPosition();
    }
    void Insert(const QString& text) override { Widget().insert(text); }
    // Qt shows the caret whenever it moves.
    void ShowCaret() override {}
    void SetLimit(int characters) override { Widget().setMaxLength(characters); }
    void Undo() override { Widget().undo(); }
    // QLineEdit has no function that drops its history, but setText() does so. It also moves the
    // caret and clears the modified mark, hence both are put back. A selection is lost.
    void ForgetUndo() override {
        const QSignalBlocker silence(&Widget());
        const int caret = Widget().cursorPosition();
        const bool wasModified = Widget().isModified();
        Widget().setText(Widget().text());
        Widget().setCursorPosition(caret);
        Widget().setModified(wasModified);
    }
    bool IsModified() const override { return Widget().isModified(); }
    void SetModified(bool modified) override { Widget().setModified(modified); }
    void Cut() override { Widget().cut(); }
    void Copy() override { Widget().copy(); }
    void Paste() override { Widget().paste(); }

private:
    QLineEdit& Widget() const { return static_cast<QLineEdit&>(*m_widget); }
};

// QPlainTextEdit has no maximum length, so typing and pasting are checked here. m_onLimit is
// called without a test for being empty, so it must be set first; NativeTextEdit does that in its
// constructor.
class TextWidget : public QPlainTextEdit {
public:
    explicit TextWidget(QWidget* parent) : QPlainTextEdit(parent) {}
    int m_limit = noLimit;
    std::function<void()> m_onLimit;

protected:
    void keyPressEvent(QKeyEvent* event) override {
        const bool types = !event->text().isEmpty() && event->text()[0].isPrint();
        // With a selection the key replaces something and may pass, as may keys without printable
        // text, such as Backspace. characterCount() includes the separator at the document's end,
        // hence the 1 less.
        if (types && !textCursor().hasSelection() && document()->characterCount() - 1 >= m_limit) {
            m_onLimit();
        } else {
            QPlainTextEdit::keyPressEvent(event);
        }
    }
    void insertFromMimeData(const QMimeData* source) override {
        // What remains once the selection is replaced. With a limit of 10 and 8 characters, 3 of
        // them selected, 5 remain: of 7 pasted characters the first 5 go in and m_onLimit is
        // called.
        const int kept = document()->characterCount() - 1 -
                         std::abs(textCursor().selectionEnd() - textCursor().selectionStart());
        const QString text = source->text();
        // left() returns the whole text for a negative number, so a document already beyond the
        // limit needs the 0.
        insertPlainText(text.left(std::max(m_limit - kept, 0)));
        if (text.size() > m_limit - kept) m_onLimit();
    }
};

class NativeTextEdit : public NativeEdit {
public:
    NativeTextEdit(const CREATESTRUCT& create, QWidget* parent) : NativeEdit(new TextWidget(parent), create) {
        Widget().setTabChangesFocus(true);
        Widget().document()->setDocumentMargin(2);
        if (!(create.style & WS_BORDER || create.dwExStyle & WS_EX_CLIENTEDGE))
            Widget().setFrameShape(QFrame::NoFrame);
        Widget().m_onLimit = [this] { NotifyParent(EN_MAXTEXT); };
        QObject::connect(&Widget(), &QPlainTextEdit::textChanged, &Widget(), [this] { ReportChange(); });
        NativeTextEdit::StyleChanged();
    }

    void StyleChanged() override {
        NativeEdit::StyleChanged();
        Widget().setReadOnly(m_style & ES_READONLY);
        Widget().setLineWrapMode(m_style & ES_AUTOHSCROLL ? QPlainTextEdit::NoWrap
                                                          : QPlainTextEdit::WidgetWidth);
        const auto policy = [this](std::uint32_t bar) {
            return m_style & bar ? Qt::ScrollBarAsNeeded : Qt::ScrollBarAlwaysOff;
        };
        Widget().setVerticalScrollBarPolicy(policy(WS_VSCROLL));
        Widget().setHorizontalScrollBarPolicy(policy(WS_HSCROLL));
    }

    LRESULT GetDialogCode(const MSG* message) const override {
        const LRESULT code = NativeEdit::GetDialogCode(message);
        // Claims all keys for this one message only, so Tab and Escape still reach the dialog.
        // There may be no message at all.
        const bool isReturn = message && message->message == WM_KEYDOWN && message->wParam == VK_RETURN;
        return isReturn && m_style & ES_WANTRETURN ? code | DLGC_WANTALLKEYS : code;
    }

    QString Content() const override { return Widget().toPlainText(); }
    void SetContent(const QString& text) override { Widget().setPlainText(text); }
    void Select(int start, int end) override {
        QTextCursor cursor = Widget().textCursor();
        cursor.setPosition(start);
        cursor.setPosition(end, QTextCursor::KeepAnchor);
        Widget().setTextCursor(cursor);
    }
    int SelectionStart() const override { return Widget().textCursor().selectionStart(); }
    int SelectionEnd() const override { return Widget().textCursor().selectionEnd(); }
    void Insert(const QString& text) override { Widget().insertPlainText(text); }
    void ShowCaret() override { Widget().ensureCursorVisible(); }
    // Spares the copy of the whole text that Content() makes, which matters to AppendText().
    int Length() const override { return Widget().document()->characterCount() - 1; }
    void SetLimit(int characters) override { Widget().m_limit = characters; }
    void Undo() override { Widget().undo(); }
    void ForgetUndo() override { Widget().document()->clearUndoRedoStacks(); }
    bool IsModified() const override { return Widget().document()->isModified(); }
    void SetModified(bool modified) override { Widget().document()->setModified(modified); }
    void Cut() override { Widget().cut(); }
    void Copy() override { Widget().copy(); }
    void Paste() override { Widget().paste(); }
    // The vertical bar of a QPlainTextEdit counts lines and not pixels, so its value is the first
    // line shown.
    int FirstVisibleLine() const override { return Widget().verticalScrollBar()->value(); }
    void ScrollLines(int lines) override {
        Widget().verticalScrollBar()->setValue(Widget().verticalScrollBar()->value() + lines);
    }

private:
    TextWidget& Widget() const { return static_cast<TextWidget&>(*m_widget); }
};

// Its text may come from the program without anybody being told.
template <class Base>
class NativeRichEdit : public Base {
public:
    // Comes after the base constructor, whose own changes are silent anyway because m_isMade is
    // still false.
    NativeRichEdit(const CREATESTRUCT& create, QWidget* parent) : Base(create, parent) {
        this->m_reportsChanges = false;
    }
    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CRichEditCtrl>(); }
};

NativeEdit* Find(const CEdit* edit) {
    return FindControl<NativeEdit>(edit);
}

}  // namespace

// Decided once: StyleChanged() does not exchange the widget if ES_MULTILINE changes later.
std::unique_ptr<NativeWindow> MakeEdit(const CREATESTRUCT& create, QWidget* parent) {
    if (create.style & ES_MULTILINE) return std::make_unique<NativeTextEdit>(create, parent);
    return std::make_unique<NativeLineEdit>(create, parent);
}

std::unique_ptr<NativeWindow> MakeRichEdit(const CREATESTRUCT& create, QWidget* parent) {
    if (create.style & ES_MULTILINE) return std::make_unique<NativeRichEdit<NativeTextEdit>>(create, parent);
    return std::make_unique<NativeRichEdit<NativeLineEdit>>(create, parent);
}

bool CEdit::Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return Create("Edit", "", style, rect, parent, id);
}

// With "a", a line end and "b", bytes 1 and 3 become units 1 and 2, which selects the line end. A
// negative `end` means the end of the text; a negative `start` collapses the selection to its end,
// and `end` is then unused.
void CEdit::SetSel(int start, int end, bool noScroll) {
    NativeEdit* native = Find(this);
    if (!native) return;
    const QString text = native->Content();
    const int last = static_cast<int>(text.size());
    const int to = end < 0 ? last : FindCharacter(text, end);
    if (start < 0) {
        native->Select(native->SelectionEnd(), native->SelectionEnd());
    } else {
        native->Select(FindCharacter(text, start), to);
    }
    if (!noScroll) native->ShowCaret();
}

// The reverse of SetSel(): units 1 and 2 of that example become 1 and 3 again. Without a native
// control both are 0.
void CEdit::GetSel(int& start, int& end) const {
    start = end = 0;
    const NativeEdit* native = Find(this);
    if (!native) return;
    const QString text = native->Content();
    start = CountBytes(QStringView(text).left(native->SelectionStart()));
    end = CountBytes(QStringView(text).left(native->SelectionEnd()));
}

// `text` must not be null, as it becomes a string_view. Without `canUndo` the whole history goes,
// not only this step.
void CEdit::ReplaceSel(const char* text, bool canUndo) {
    NativeEdit* native = Find(this);
    if (!native) return;
    native->Insert(native->ToShown(text));
    if (!canUndo) native->ForgetUndo();
}

// An empty selection at the end makes ReplaceSel() insert there. Its default for `canUndo` empties
// the undo history on each call.
void CEdit::AppendText(const char* text) {
    if (NativeEdit* native = Find(this)) native->Select(native->Length(), native->Length());
    ReplaceSel(text);
    ScrollCaret();
}

void CEdit::ScrollCaret() {
    if (NativeEdit* native = Find(this)) native->ShowCaret();
}

void CEdit::SetLimitText(UINT maximum) {
    NativeEdit* native = Find(this);
    if (!native) return;
    // A limit of 5 for a field with 8 characters stores 5 but passes on 8, or setMaxLength() would
    // cut off three of them.
    native->m_limit = maximum == 0 || maximum > noLimit ? noLimit : static_cast<int>(maximum);
    native->SetLimit(std::max(native->m_limit, static_cast<int>(native->Content().size())));
}

void CEdit::SetReadOnly(bool readOnly) {
    ModifyStyle(readOnly ? 0 : ES_READONLY, readOnly ? ES_READONLY : 0);
}

CString CEdit::GetLine(int line) const {
    const NativeEdit* native = Find(this);
    // Counts the text's own lines from 0, not the rows that wrapping makes. A line beyond the last
    // gives an empty text.
    return native ? FromQString(native->Content().section(u'\n', line, line)) : std::string();
}

bool CRichEditCtrl::Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return CWnd::Create("RichEdit", "", style, rect, parent, id);
}
