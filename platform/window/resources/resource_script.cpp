/*
 * Reads a resource script and fills a ResourceSet with its dialogs, menus, accelerators, tool bars
 * and texts. ScriptReader holds one token ahead: the Take methods look at it and move on when it
 * fits, and each Read method handles one construct and leaves the token after it waiting. A fault
 * throws std::runtime_error with file and line, so no method returns an error. A dialog goes
 * through LayOutDialog as soon as its last control is read, which fills in the places that the
 * script left out.
 */
#include "platform/window/resources/resource_script.h"

#include <charconv>
#include <stdexcept>
#include <vector>

#include "platform/window/resources/dialog_layout.h"

namespace {

// The value has 64 bits so that both -1 and a style with the highest of 32 bits keep their sign.
struct NamedValue {
    std::string_view name;
    std::int64_t value;
};

// The include file is expanded with a STYLE macro that turns each entry into its spelling and
// value, so a style added there can be used in scripts at once.
constexpr NamedValue namedValues[] = {
#define STYLE(name, value) {#name, value},
#include "platform/window/window_styles.inc"
#undef STYLE
    {"IDOK", 1},
    {"IDCANCEL", 2},
    {"IDC_STATIC", -1},
};

// Keys that have no character of their own.
constexpr NamedValue keyNames[] = {
    {"VK_BACK", 0x08},      {"VK_TAB", 0x09},        {"VK_RETURN", 0x0D},   {"VK_ESCAPE", 0x1B},
    {"VK_SPACE", 0x20},     {"VK_PRIOR", 0x21},      {"VK_NEXT", 0x22},     {"VK_END", 0x23},
    {"VK_HOME", 0x24},      {"VK_LEFT", 0x25},       {"VK_UP", 0x26},       {"VK_RIGHT", 0x27},
    {"VK_DOWN", 0x28},      {"VK_INSERT", 0x2D},     {"VK_DELETE", 0x2E},   {"VK_NUMPAD0", 0x60},
    {"VK_NUMPAD1", 0x61},   {"VK_NUMPAD2", 0x62},    {"VK_NUMPAD3", 0x63},  {"VK_NUMPAD4", 0x64},
    {"VK_NUMPAD5", 0x65},   {"VK_NUMPAD6", 0x66},    {"VK_NUMPAD7", 0x67},  {"VK_NUMPAD8", 0x68},
    {"VK_NUMPAD9", 0x69},   {"VK_MULTIPLY", 0x6A},   {"VK_ADD", 0x6B},      {"VK_SUBTRACT", 0x6D},
    {"VK_DECIMAL", 0x6E},   {"VK_DIVIDE", 0x6F},     {"VK_F1", 0x70},       {"VK_F2", 0x71},
    {"VK_F3", 0x72},        {"VK_F4", 0x73},         {"VK_F5", 0x74},       {"VK_F6", 0x75},
    {"VK_F7", 0x76},        {"VK_F8", 0x77},         {"VK_F9", 0x78},       {"VK_F10", 0x79},
    {"VK_F11", 0x7A},       {"VK_F12", 0x7B},        {"VK_OEM_PLUS", 0xBB}, {"VK_OEM_COMMA", 0xBC},
    {"VK_OEM_MINUS", 0xBD}, {"VK_OEM_PERIOD", 0xBE},
};

// The statements of a dialog that stand for a control of a certain class and style.
struct ControlStatement {
    // Compared with the whole word, so CHECKBOX doesn't match AUTOCHECKBOX and the order of the
    // table doesn't matter.
    std::string_view keyword;
    std::string_view windowClass;
    // Whether a text or picture number comes before the control's number, as in LTEXT but not in
    // EDITTEXT.
    bool hasText;
    // Added to WS_CHILD and WS_VISIBLE, which each control starts with. The script's own style is
    // applied later and can take bits away with NOT.
    std::uint32_t style;
};
constexpr ControlStatement controlStatements[] = {
    {"LTEXT", "Static", true, SS_LEFT | WS_GROUP},
    {"CTEXT", "Static", true, SS_CENTER | WS_GROUP},
    {"RTEXT", "Static", true, SS_RIGHT | WS_GROUP},
    {"ICON", "Static", true, SS_ICON},
    {"PUSHBUTTON", "Button", true, BS_PUSHBUTTON | WS_TABSTOP},
    {"DEFPUSHBUTTON", "Button", true, BS_DEFPUSHBUTTON | WS_TABSTOP},
    {"AUTOCHECKBOX", "Button", true, BS_AUTOCHECKBOX | WS_TABSTOP},
    {"CHECKBOX", "Button", true, BS_CHECKBOX | WS_TABSTOP},
    {"AUTO3STATE", "Button", true, BS_AUTO3STATE | WS_TABSTOP},
    {"AUTORADIOBUTTON", "Button", true, BS_AUTORADIOBUTTON},
    {"RADIOBUTTON", "Button", true, BS_RADIOBUTTON},
    {"GROUPBOX", "Button", true, BS_GROUPBOX},
    {"EDITTEXT", "Edit", false, ES_LEFT | WS_BORDER | WS_TABSTOP},
    {"COMBOBOX", "ComboBox", false, WS_TABSTOP},
    {"LISTBOX", "ListBox", false, LBS_NOTIFY | WS_BORDER | WS_TABSTOP},
    {"SCROLLBAR", "ScrollBar", false, SBS_HORZ},
};

// Between two calls the token in `m_kind` and `m_token` is not yet used up. Whoever uses it calls
// ReadToken, directly or through a Take method, before returning.
class ScriptReader {
public:
    // The script is only viewed, not copied, and must outlive the reader.
    ScriptReader(std::string_view fileName, std::string_view script, ResourceSet& resources)
        : m_fileName(fileName), m_script(script), m_resources(resources) {
        // A UTF-8 byte order mark would otherwise be read as three marks before the first
        // resource.
        if (m_script.starts_with("\xEF\xBB\xBF")) m_position = 3;
        // The other methods rely on a token being there, so the first one is read here.
        ReadToken();
    }

    void ReadAll() {
        while (m_kind != Kind::End)
            ReadResource();
    }

private:
    enum class Kind { End, Number, Text, Word, Mark };

    // Names the line on which the current token begins. In the messages "before ..." that is the
    // token which doesn't fit.
    [[noreturn]] void Fail(const std::string& reason) const {
        throw std::runtime_error(m_fileName + ":" + std::to_string(m_tokenLine) + ": " + reason);
    }

    // --- Tokens

    void SkipBlanksAndComments() {
        while (m_position < m_script.size()) {
            const std::string_view rest = m_script.substr(m_position);
            if (rest.starts_with("//")) {
                // Stops at the line's end, not behind it, so that the branch for '\n' counts the
                // line. Without a further line, std::min turns npos into the end of the script.
                m_position = std::min(m_script.find('\n', m_position), m_script.size());
            } else if (rest.starts_with("/*")) {
                const std::size_t end = m_script.find("*/", m_position);
                if (end == std::string_view::npos) Fail("a comment has no end");
                // Goes through the comment one character at a time to count its lines; a jump to
                // the end would make later messages name a line too far up.
                for (; m_position < end + 2; ++m_position)
                    m_line += m_script[m_position] == '\n';
            } else if (rest[0] == '\n') {
                ++m_line;
                ++m_position;
            } else if (rest[0] == ' ' || rest[0] == '\t' || rest[0] == '\r') {
                ++m_position;
            } else {
                return;
            }
        }
    }

    // Compares ranges instead of asking the C library, whose answer depends on the locale and
    // which must not be given a negative char.
    static bool IsWordCharacter(char c) {
        return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_';
    }

    void ReadToken() {
        SkipBlanksAndComments();
        m_tokenLine = m_line;
        if (m_position >= m_script.size()) {
            // Reading on at the end gives End again. The wording in `m_token` is for messages; Is
            // can't mistake it for a word, as it looks at the kind first.
            m_kind = Kind::End;
            m_token = "the end of the file";
            return;
        }
        const char first = m_script[m_position];
        if (first == '"') {
            ReadText();
        } else if ((first >= '0' && first <= '9') || first == '-') {
            ReadNumberToken();
        } else if (IsWordCharacter(first)) {
            const std::size_t start = m_position;
            while (m_position < m_script.size() && IsWordCharacter(m_script[m_position]))
                ++m_position;
            m_kind = Kind::Word;
            m_token = m_script.substr(start, m_position - start);
        } else {
            // Any other character becomes a mark of its own, even one that no rule knows. The
            // method that meets it then reports it.
            m_kind = Kind::Mark;
            m_token = first;
            ++m_position;
        }
    }

    // A quotation mark inside a text is written twice.
    void ReadText() {
        m_kind = Kind::Text;
        m_token.clear();
        for (++m_position; m_position < m_script.size(); ++m_position) {
            const char c = m_script[m_position];
            // At the end of the script this is '\0', which fits neither a second quotation mark
            // nor an escape.
            const char next = m_position + 1 < m_script.size() ? m_script[m_position + 1] : '\0';
            // A text ends on its own line, so a forgotten quotation mark is reported there and
            // doesn't swallow the rest of the script.
            if (c == '\n') break;
            if (c == '"' && next != '"') {
                ++m_position;
                return;
            }
            if (c == '"') {
                m_token += '"';
                // Skips the first of the two marks, and the loop skips the second: "a""b" gives
                // a"b. An empty text doesn't get here, since no mark follows its closing one.
                ++m_position;
            } else if (c == '\\') {
                switch (next) {
                    case 'n':
                        m_token += '\n';
                        break;
                    case 'r':
                        m_token += '\r';
                        break;
                    case 't':
                        m_token += '\t';
                        break;
                    case '\\':
                        m_token += '\\';
                        break;
                    case '"':
                        m_token += '"';
                        break;
                    default:
                        Fail("only \\n, \\r, \\t, \\\\ and \\\" may follow a backslash");
                }
                // Skips the backslash; the loop then skips the letter after it.
                ++m_position;
            } else {
                m_token += c;
            }
        }
        Fail("a text has no end");
    }

    void ReadNumberToken() {
        const bool negative = m_script[m_position] == '-';
        m_position += negative;
        // std::from_chars doesn't accept the prefix 0x, so it is skipped here and only chooses the
        // base.
        const bool hexadecimal = m_script.substr(m_position).starts_with("0x");
        m_position += hexadecimal ? 2 : 0;
        const char* end = m_script.data() + m_script.size();
        const auto [stop, error] =
            std::from_chars(m_script.data() + m_position, end, m_number, hexadecimal ? 16 : 10);
        // A number must not run into a word: 12ab and 10L are refused rather than read as 12 and
        // 10. A bare 0x fails too, as no digit follows.
        if (error != std::errc() || (stop != end && IsWordCharacter(*stop))) Fail("a number is not valid");
        if (negative) m_number = -m_number;
        m_position = static_cast<std::size_t>(stop - m_script.data());
        m_kind = Kind::Number;
        m_token = "a number";
    }

    // --- Small pieces

    bool Is(std::string_view word) const {
        // A quoted text never matches, so a control with the text "END" doesn't end its dialog.
        return (m_kind == Kind::Word || m_kind == Kind::Mark) && m_token == word;
    }
    bool Take(std::string_view word) {
        // Nothing is used up when the word differs, which lets callers try one word after another.
        if (!Is(word)) return false;
        ReadToken();
        return true;
    }
    void Expect(std::string_view word) {
        if (!Take(word)) Fail("expected " + std::string(word) + " before " + m_token);
    }
    void Begin() {
        // The two styles of brackets can be mixed, as TakeEnd accepts either end whatever the
        // block began with.
        if (!Take("{")) Expect("BEGIN");
    }
    bool TakeEnd() {
        // A script that breaks off inside a block is reported as such, and not as a missing menu
        // item or control.
        if (m_kind == Kind::End) Fail("END is missing");
        return Take("END") || Take("}");
    }

    std::string TakeText() {
        if (m_kind != Kind::Text) Fail("expected a text before " + m_token);
        // Moved out before ReadToken, which gives `m_token` a new value.
        std::string text = std::move(m_token);
        ReadToken();
        return text;
    }

    std::int64_t TakeValue() {
        // Right for a number; for a word it is replaced below. It has to be copied before
        // ReadToken, which may overwrite `m_number`.
        std::int64_t value = m_number;
        if (m_kind == Kind::Word) {
            const NamedValue* named = nullptr;
            for (const NamedValue& candidate : namedValues)
                if (candidate.name == m_token) named = &candidate;
            if (!named) Fail("unknown name " + m_token);
            value = named->value;
        } else if (m_kind != Kind::Number) {
            Fail("expected a number before " + m_token);
        }
        ReadToken();
        return value;
    }

    std::int32_t TakeId() {
        const std::int64_t id = TakeValue();
        if (id < -1 || id > 65535) Fail("a number from 0 to 65535 is needed");
        // 65535 is -1 in 16 bits, the number that IDC_STATIC stands for. Both spellings give -1,
        // so that later tests need only one.
        return id == 65535 ? -1 : static_cast<std::int32_t>(id);
    }

    // Bits joined by "|"; NOT takes one of the bits away that were there before.
    std::uint32_t TakeStyle(std::uint32_t style) {
        do {
            // Works from left to right on what is there: with WS_CHILD and WS_VISIBLE set, "NOT
            // WS_VISIBLE | WS_DISABLED" leaves WS_CHILD and WS_DISABLED.
            const bool remove = Take("NOT");
            const auto bits = static_cast<std::uint32_t>(TakeValue());
            style = remove ? style & ~bits : style | bits;
        } while (Take("|"));
        return style;
    }

    template <typename Template>
    Template& AddNew(std::map<std::int32_t, Template>& templates, std::int32_t id, const char* kind) {
        // The reference that is returned stays valid when more templates are added, because a
        // std::map doesn't move its elements. A number that is taken is a fault, also when an
        // earlier script filled the same set.
        const auto [place, isNew] = templates.try_emplace(id);
        if (!isNew) Fail(std::string(kind) + " " + std::to_string(id) + " is there already");
        place->second.id = id;
        return place->second;
    }

    // --- Resources

    void ReadResource() {
        // The only resource without a number in front, so it is tested before TakeId.
        if (Take("STRINGTABLE")) {
            ReadStrings();
            return;
        }
        const std::int32_t id = TakeId();
        if (Take("DIALOG") || Take("DIALOGEX")) {
            ReadDialog(AddNew(m_resources.dialogs, id, "dialog"));
        } else if (Take("MENU")) {
            // The bracket is read here and not in ReadMenuItems, which also reads popups, where
            // texts and states come before the bracket.
            Begin();
            ReadMenuItems(AddNew(m_resources.menus, id, "menu").items);
        } else if (Take("ACCELERATORS")) {
            ReadAccelerators(AddNew(m_resources.accelerators, id, "accelerator table"));
        } else if (Take("TOOLBAR")) {
            ReadToolbar(AddNew(m_resources.toolbars, id, "tool bar"));
        } else {
            Fail("unknown kind of resource: " + m_token);
        }
    }

    void ReadStrings() {
        Begin();
        while (!TakeEnd()) {
            const std::int32_t id = TakeId();
            // The comma between number and text may be left out.
            Take(",");
            const std::string text = TakeText();
            const auto [place, isNew] = m_resources.strings.try_emplace(id, text);
            // The same text twice under one number is accepted, a different one is not.
            if (!isNew && place->second != text)
                Fail("text " + std::to_string(id) + " is there already as \"" + place->second + "\"");
        }
    }

    void ReadMenuItems(std::vector<MenuItemTemplate>& items) {
        while (!TakeEnd()) {
            // The reference survives the recursion below, which adds to `item.popup` and not to
            // `items`.
            MenuItemTemplate& item = items.emplace_back();
            if (Take("POPUP")) {
                item.id = -1;
                item.text = TakeText();
                ReadMenuStates(item);
                Begin();
                ReadMenuItems(item.popup);
            } else {
                Expect("MENUITEM");
                // Leaves the number at 0, which marks a separator.
                if (Take("SEPARATOR")) continue;
                item.text = TakeText();
                Expect(",");
                item.id = TakeId();
                // 0 and -1 would make the item a separator or a popup.
                if (item.id <= 0) Fail("a menu item needs a command");
                ReadMenuStates(item);
            }
        }
    }

    void ReadMenuStates(MenuItemTemplate& item) {
        // Each state has a comma before it, so the first token without one ends the list.
        while (Take(",")) {
            if (Take("CHECKED")) {
                item.checked = true;
            } else if (Take("GRAYED") || Take("INACTIVE")) {
                item.grayed = true;
            } else {
                Fail("expected CHECKED or GRAYED before " + m_token);
            }
        }
    }

    void ReadAccelerators(AcceleratorTemplate& table) {
        Begin();
        while (!TakeEnd()) {
            AcceleratorEntry& entry = table.entries.emplace_back();
            entry.key = TakeKey();
            Expect(",");
            entry.command = TakeId();
            while (Take(",")) {
                if (Take("CONTROL")) {
                    entry.control = true;
                } else if (Take("SHIFT")) {
                    entry.shift = true;
                } else if (Take("ALT")) {
                    entry.alt = true;
                } else if (!Take("VIRTKEY") && !Take("NOINVERT")) {
                    Fail("expected CONTROL, SHIFT or ALT before " + m_token);
                }
            }
        }
    }

    std::uint16_t TakeKey() {
        if (m_kind == Kind::Text) {
            const std::string key = TakeText();
            const bool isKey =
                key.size() == 1 && ((key[0] >= 'A' && key[0] <= 'Z') || (key[0] >= '0' && key[0] <= '9'));
            if (!isKey) Fail("a key is a capital letter, a digit or a VK_ name");
            return static_cast<std::uint16_t>(key[0]);
        }
        // These names are not among `namedValues`, so they must be tried before TakeValue, which
        // refuses unknown words.
        for (const NamedValue& named : keyNames) {
            if (!Is(named.name)) continue;
            ReadToken();
            return static_cast<std::uint16_t>(named.value);
        }
        return static_cast<std::uint16_t>(TakeValue());
    }

    void ReadToolbar(ToolbarTemplate& toolbar) {
        toolbar.buttonSize.cx = static_cast<int>(TakeValue());
        Expect(",");
        toolbar.buttonSize.cy = static_cast<int>(TakeValue());
        Begin();
        while (!TakeEnd()) {
            if (Take("SEPARATOR")) {
                // The same 0 that ToolbarTemplate uses for a separator.
                toolbar.commands.push_back(0);
            } else {
                Expect("BUTTON");
                toolbar.commands.push_back(TakeId());
            }
        }
    }

    // --- Dialogs

    // Two numbers are a size, four a place and a size.
    GivenPlace SetPlace(CRect& place, const std::vector<int>& numbers) {
        if (numbers.empty()) return GivenPlace::Nothing;
        if (numbers.size() == 2) {
            // Only the size counts; LayOutDialog finds the position later.
            place = CRect(0, 0, numbers[0], numbers[1]);
            return GivenPlace::Size;
        }
        if (numbers.size() != 4) Fail("a place has four numbers (x, y, width, height), a size two");
        // The script gives width and height, the rectangle keeps edges: 10, 20, 50, 14 becomes
        // right 60 and bottom 34.
        place = CRect(CPoint(numbers[0], numbers[1]), CSize(numbers[2], numbers[3]));
        return GivenPlace::All;
    }

    void ReadDialog(DialogTemplate& dialog) {
        // Only for a dialog without STYLE, which replaces all of these bits instead of adding to
        // them.
        dialog.style = WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_SETFONT;
        std::vector<int> numbers;
        while (m_kind == Kind::Number) {
            numbers.push_back(static_cast<int>(TakeValue()));
            Take(",");
        }
        // The answer isn't needed: without numbers the place stays empty, and LayOutDialog takes
        // that as the sign to work out the size.
        SetPlace(dialog.place, numbers);
        while (!Is("BEGIN") && !Is("{"))
            ReadDialogProperty(dialog);
        Begin();
        // Gets one entry per control in the same order, as LayOutDialog looks both up with one
        // index.
        std::vector<GivenPlace> given;
        while (!TakeEnd())
            given.push_back(ReadControl(dialog.controls.emplace_back()));
        // Only after the last control, because the layout looks at the following control and keeps
        // pointers into `controls`, which would break if the vector grew.
        LayOutDialog(dialog, given);
    }

    void ReadDialogProperty(DialogTemplate& dialog) {
        if (Take("CAPTION")) {
            dialog.caption = TakeText();
        } else if (Take("STYLE")) {
            dialog.style = TakeStyle(0);
        } else if (Take("EXSTYLE")) {
            dialog.exStyle = TakeStyle(0);
        } else if (Take("MENU")) {
            dialog.menu = TakeId();
        } else if (Take("FONT")) {
            dialog.fontSize = static_cast<int>(TakeValue());
            Expect(",");
            dialog.fontName = TakeText();
            // Further numbers, such as weight and character set in a DIALOGEX, are read and
            // dropped.
            while (Take(","))
                TakeValue();
        } else {
            Fail("unknown property of a dialog: " + m_token);
        }
    }

    // A control's text may be the number of the picture that it shows.
    void TakeTextOrPicture(ControlTemplate& control) {
        if (m_kind == Kind::Text) {
            control.text = TakeText();
        } else {
            control.picture = TakeId();
        }
        Expect(",");
    }

    GivenPlace ReadControl(ControlTemplate& control) {
        // Set before the statement is read, so that NOT WS_VISIBLE in the script has a bit to take
        // away.
        control.style = WS_CHILD | WS_VISIBLE;
        if (Take("CONTROL")) {
            TakeTextOrPicture(control);
            control.id = TakeId();
            Expect(",");
            control.windowClass = TakeText();
            Expect(",");
            control.style = TakeStyle(control.style);
            // In the long form the style comes before the place, so a further one can only be the
            // extended style.
            return TakePlaceAndStyles(control, true);
        }
        const ControlStatement* statement = nullptr;
        for (const ControlStatement& candidate : controlStatements)
            if (Is(candidate.keyword)) statement = &candidate;
        if (!statement) Fail("unknown control: " + m_token);
        ReadToken();
        if (statement->hasText) TakeTextOrPicture(control);
        control.id = TakeId();
        control.windowClass = statement->windowClass;
        control.style |= statement->style;
        const GivenPlace given = TakePlaceAndStyles(control, false);
        // CBS_DROPDOWNLIST consists of both type bits, so this is true only when the script chose
        // no type; CBS_SIMPLE and CBS_DROPDOWN stay as they are. A combo box written with CONTROL
        // has returned above and keeps its style unchanged.
        if (control.windowClass == "ComboBox" && !(control.style & CBS_DROPDOWNLIST))
            control.style |= CBS_DROPDOWNLIST;
        return given;
    }

    // What may follow a control's number: place, style, extended style.
    GivenPlace TakePlaceAndStyles(ControlTemplate& control, bool hasStyle) {
        std::vector<int> numbers;
        while (Take(",")) {
            // Up to four numbers are the place, and a word or a fifth number begins a style.
            // "EDITTEXT 101, 40, 13, ES_NUMBER" has a size and a style, "EDITTEXT 101, ES_NUMBER"
            // only a style. A style written as a plain number is therefore recognised only behind
            // a full place.
            if (m_kind == Kind::Number && numbers.size() < 4) {
                numbers.push_back(static_cast<int>(TakeValue()));
            } else if (!hasStyle) {
                control.style = TakeStyle(control.style);
                hasStyle = true;
            } else {
                control.exStyle = TakeStyle(control.exStyle);
            }
        }
        return SetPlace(control.place, numbers);
    }

    std::string m_fileName;
    std::string_view m_script;
    ResourceSet& m_resources;
    // Just behind the waiting token.
    std::size_t m_position = 0;
    // Where reading has got to; it moves ahead of `m_tokenLine` while blanks and comments are
    // skipped.
    int m_line = 1;

    // The token that is read next.
    Kind m_kind = Kind::End;
    // The content of a text, the word or the mark; for a number and the end, only a wording for
    // messages.
    std::string m_token;
    // Belongs to the waiting token only while `m_kind` is Number.
    std::int64_t m_number = 0;
    int m_tokenLine = 1;
};

}  // namespace

// Writes straight into `resources`, so what was read before a fault is still in there when the
// exception arrives.
void ReadResourceScript(std::string_view fileName, std::string_view script, ResourceSet& resources) {
    ScriptReader(fileName, script, resources).ReadAll();
}
