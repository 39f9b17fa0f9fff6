/*
 * Works out a place for each control that the script left without one, and a size for the dialog
 * when it has none. LayOutDialog turns these controls into sized cells, sets the closing buttons
 * aside and lets MakeSections gather the rest into rows and sections in script order.
 * PlaceSections spreads the sections over columns, and PlaceRow writes each place through the
 * pointer in its cell. The closing buttons come last, since their corner is known only when the
 * dialog has its size. Which controls share a row depends on their neighbours in the script.
 */
#include "platform/window/resources/dialog_layout.h"

#include <algorithm>
#include <string_view>

#include "platform/window/resources/resource_templates.h"

// All sizes are dialog units.

namespace {

constexpr int dialogMargin = 7;
constexpr int gapInRow = 4;
constexpr int gapBetweenRows = 4;
constexpr int gapBetweenSections = 6;
constexpr int textHeight = 8;
// Longer labels are wrapped at this width, and a row of push buttons stays below it too.
constexpr int longestTextLine = 200;
// A combo box's place includes its open list, but rows count only the closed box.
constexpr int droppedListHeight = 80;
constexpr int tallestColumn = 230;
// Left, top, right and bottom. The top is larger because the frame's title stands there.
constexpr CRect frameInset = {6, 11, 6, 6};

// From the space to the tilde, in thousandths of the font's size.
constexpr short characterWidths[] = {
    278, 278, 355, 556, 556, 889, 667, 191, 333, 333, 389, 584, 278, 333,  278, 278, 556, 556, 556,
    556, 556, 556, 556, 556, 556, 556, 278, 278, 584, 584, 584, 556, 1015, 667, 667, 722, 722, 667,
    611, 778, 722, 278, 500, 667, 556, 833, 722, 778, 667, 778, 722, 667,  611, 722, 667, 944, 667,
    667, 611, 278, 278, 278, 469, 556, 333, 556, 556, 500, 556, 556, 278,  556, 556, 222, 222, 500,
    222, 833, 556, 556, 556, 556, 333, 500, 278, 556, 500, 722, 500, 500,  500, 334, 260, 334, 584,
};
// MeasureText indexes the table with the character minus the space, so a missing entry would make
// it read past the end.
static_assert(std::size(characterWidths) == '~' - ' ' + 1);

// Estimates the width from the table, without a real font, so the layout is the same on every
// machine. "OK" has 778 + 667 = 1445 thousandths, which is 15 pixels at size 11, then 15 * 4 / 6 +
// 3 = 13 units.
int MeasureText(std::string_view text) {
    int thousandths = 0;
    // An ampersand only underlines the letter after it and takes no room. Characters outside the
    // table count 300 for each byte, so a letter of two bytes in UTF-8 counts 600.
    for (const char c : text)
        if (c != '&') thousandths += c >= ' ' && c <= '~' ? characterWidths[c - ' '] : 300;
    constexpr int fontPixels = 11;
    const int pixels = thousandths * fontPixels / 1000;
    return pixels * 4 / 6 + 3;
}

// What a control means for the layout; the rules for rows and stretching ask for this rather than
// for class and style.
enum class Role { Label, Field, Spin, PushButton, Frame, Other };

// Other is the answer for whatever has no rule of its own: pictures, check boxes, radio buttons,
// lists and classes of the program.
Role GetRole(const ControlTemplate& control) {
    const std::uint32_t buttonType = control.style & BS_TYPEMASK;
    if (control.windowClass == "Static") {
        const std::uint32_t kind = control.style & SS_TYPEMASK;
        // The types up to SS_RIGHT are the left, centred and right texts; other static controls,
        // such as icons, are no labels.
        return kind <= SS_RIGHT || kind == SS_LEFTNOWORDWRAP ? Role::Label : Role::Other;
    }
    if (control.windowClass == "Button") {
        if (buttonType == BS_GROUPBOX) return Role::Frame;
        return buttonType <= BS_DEFPUSHBUTTON ? Role::PushButton : Role::Other;
    }
    if (control.windowClass == "msctls_updown32") return Role::Spin;
    if (control.windowClass == "Edit" || control.windowClass == "ComboBox" ||
        control.windowClass == "msctls_trackbar32" || control.windowClass == "msctls_progress32")
        return Role::Field;
    return Role::Other;
}

// The size for a control whose script gives none. The tests go from the special to the general: an
// owner-drawn or push-like button must be caught before the plain "Button" line, and a multiline
// edit before the plain one.
CSize GetNaturalSize(const ControlTemplate& control) {
    const int textWidth = MeasureText(control.text);
    const std::string& windowClass = control.windowClass;
    if (GetRole(control) == Role::Label) {
        // Rounded up: a text 450 units wide needs (450 + 199) / 200 = 3 lines and becomes 200 wide
        // and 24 high.
        const int lines = (textWidth + longestTextLine - 1) / longestTextLine;
        return {std::min(textWidth, longestTextLine), textHeight * std::max(lines, 1)};
    }
    if (GetRole(control) == Role::PushButton) return {std::max(50, textWidth + 10), 14};
    if (windowClass == "Button" && (control.style & BS_TYPEMASK) == BS_OWNERDRAW) return {18, 16};
    if (windowClass == "Button" && (control.style & BS_PUSHLIKE)) return {std::max(18, textWidth + 8), 16};
    if (windowClass == "Button") return {textWidth + 13, 10};
    if (windowClass == "Static") return {21, 20};
    if (windowClass == "Edit" && (control.style & ES_MULTILINE)) return {180, 50};
    if (windowClass == "Edit") return {control.style & ES_NUMBER ? 40 : 80, 13};
    if (windowClass == "ComboBox") return {100, 13};
    if (windowClass == "msctls_trackbar32") return {100, 15};
    if (windowClass == "msctls_updown32") return {11, 13};
    if (windowClass == "msctls_progress32") return {150, 9};
    if (windowClass == "ScrollBar") return {100, 10};
    if (windowClass == "ListBox") return {150, 80};
    // Lists of the "Sys" classes, rich edits and the program's own classes end up here.
    return {200, 110};
}

struct Cell {
    // Points into the dialog's `controls`, which therefore must not grow or shrink during the
    // layout.
    ControlTemplate* control;
    CSize size;
    // Set when the script gave the size, which then is not stretched.
    bool hasGivenSize;
};

// Text fields and lists use the room that there is; fields for a number and spin buttons don't.
bool Stretches(const Cell& cell) {
    if (cell.hasGivenSize) return false;
    const ControlTemplate& control = *cell.control;
    const bool isNumber = control.windowClass == "Edit" && control.style & ES_NUMBER;
    const bool isList = control.windowClass == "ListBox" || control.windowClass.starts_with("Sys") ||
                        control.windowClass == "RichEdit";
    return isList || (GetRole(control) == Role::Field && !isNumber);
}

struct Row {
    std::vector<Cell> cells;

    // A label alone in its row is ordinary text and must not widen the column of labels, hence the
    // test for a second cell.
    bool HasLabel() const { return cells.size() > 1 && GetRole(*cells[0].control) == Role::Label; }
    int Height() const {
        int height = 0;
        for (const Cell& cell : cells)
            height = std::max(height, cell.size.cy);
        return height;
    }
    // Without the label.
    int WidthFrom(std::size_t first) const {
        int width = 0;
        // A spin button touches its field, so it gets no gap: a field of 80 with a spin button of
        // 11 takes 91 units, not 95.
        for (std::size_t i = first; i < cells.size(); ++i)
            width += cells[i].size.cx + (i > first && !IsSpin(i) ? gapInRow : 0);
        return width;
    }
    bool IsSpin(std::size_t cell) const { return GetRole(*cells[cell].control) == Role::Spin; }
};

// Rows below each other, in a frame when the script has a group box before them.
struct Section {
    ControlTemplate* frame = nullptr;
    std::vector<Row> rows;

    // The widest label of the rows that have one. PlaceRow starts the fields behind this width, so
    // they line up through the whole section.
    int LabelWidth() const {
        int width = 0;
        for (const Row& row : rows)
            if (row.HasLabel()) width = std::max(width, row.cells[0].size.cx);
        return width;
    }
    CSize InnerSize() const {
        const int labelWidth = LabelWidth();
        // A frame is at least as wide as its title.
        CSize size(frame ? MeasureText(frame->text) : 0, 0);
        for (const Row& row : rows) {
            // Every labelled row counts with the section's common label width, not its own,
            // because its field starts there.
            const int width = row.HasLabel() ? labelWidth + gapInRow + row.WidthFrom(1) : row.WidthFrom(0);
            size.cx = std::max(size.cx, width);
            size.cy += row.Height() + (&row == &rows[0] ? 0 : gapBetweenRows);
        }
        return size;
    }
    CSize Size() const {
        const CSize inner = InnerSize();
        if (!frame) return inner;
        // Adds 12 units across and 17 down for the frame.
        return inner + CSize(frameInset.left + frameInset.right, frameInset.top + frameInset.bottom);
    }
};

// Whether a control goes on to the right of the row's last one. `next` follows it in the script.
bool ContinuesRow(const Row& row, const Cell& cell, const ControlTemplate* next) {
    // The tests go in order and several of them settle the matter with a return, so a new rule has
    // to stand before the test that would swallow its case. The row must have at least one cell.
    const ControlTemplate& last = *row.cells.back().control;
    const Role lastRole = GetRole(last);
    const Role role = GetRole(*cell.control);
    if (role == Role::Spin) return lastRole == Role::Field;
    if (lastRole == Role::Label && row.cells.size() == 1) {
        // A label with a number of its own after "Size:" is a value that the program fills in, and
        // stays beside it.
        const bool isValue = role == Role::Label && last.text.ends_with(':') && cell.control->id != -1;
        // A label of more than one line is taller than `textHeight` and keeps its row to itself.
        return (role == Role::Field || isValue) && row.cells[0].size.cy == textHeight;
    }
    // A picture takes the text that explains it to its right.
    if (GetRole(last) == Role::Other && last.windowClass == "Static") return role == Role::Label;
    if (last.windowClass == "msctls_trackbar32" && cell.control->windowClass == "Edit") return true;
    const bool afterField = lastRole == Role::Field || lastRole == Role::Spin;
    const bool isUnit = role == Role::Label && cell.size.cx <= 30;
    // A short text after a field is its unit, such as "mm", unless another field follows: then it
    // is that field's label and starts a new row.
    if (afterField && isUnit) return !next || GetRole(*next) != Role::Field;
    // One button belongs to the field before it, such as one for browsing; several in succession
    // get a row of their own.
    if (afterField && role == Role::PushButton) return !next || GetRole(*next) != Role::PushButton;
    if (lastRole == Role::PushButton && role == Role::PushButton)
        return row.WidthFrom(0) + cell.size.cx < longestTextLine;
    return false;
}

// A group box opens a framed section that takes everything up to the next group box. Controls
// before the first one go into a section without a frame.
std::vector<Section> MakeSections(const std::vector<Cell>& cells) {
    std::vector<Section> sections;
    for (std::size_t i = 0; i < cells.size(); ++i) {
        const Cell& cell = cells[i];
        const ControlTemplate* next = i + 1 < cells.size() ? cells[i + 1].control : nullptr;
        if (GetRole(*cell.control) == Role::Frame) {
            // The group box is kept as the section's frame, not as a cell, so its own natural size
            // is never used.
            sections.push_back({cell.control, {}});
            continue;
        }
        if (sections.empty()) sections.emplace_back();
        std::vector<Row>& rows = sections.back().rows;
        if (!rows.empty() && ContinuesRow(rows.back(), cell, next)) {
            rows.back().cells.push_back(cell);
        } else {
            rows.push_back({{cell}});
            if (!sections.back().frame && sections.back().Size().cy > tallestColumn) {
                sections.emplace_back().rows.push_back(std::move(rows.back()));
                sections[sections.size() - 2].rows.pop_back();
            }
        }
    }
    return sections;
}

void PlaceRow(const Row& row, CPoint at, int labelWidth, int right) {
    const int height = row.Height();
    int x = at.x;
    for (std::size_t i = 0; i < row.cells.size(); ++i) {
        ControlTemplate& control = *row.cells[i].control;
        CSize size = row.cells[i].size;
        if (i > 0 && !row.IsSpin(i)) x += gapInRow;
        // Replaces the running x, so that a short label doesn't pull its field to the left.
        if (i == 1 && row.HasLabel()) x = at.x + labelWidth + gapInRow;
        // Only the last cell may grow, since there is nothing to its right; std::max keeps it from
        // shrinking when the room is too small.
        if (i + 1 == row.cells.size() && Stretches(row.cells[i])) size.cx = std::max(size.cx, right - x);
        // Lower controls are centred in the row: a label of 8 beside a field of 13 starts 2 units
        // further down.
        control.place = CRect(CPoint(x, at.y + (height - size.cy) / 2), size);
        // Done after the centring and without touching `size`, so the open list overlaps the rows
        // below instead of pushing them down.
        if (control.windowClass == "ComboBox") control.place.bottom = control.place.top + droppedListHeight;
        x += size.cx;
    }
}

void PlaceSection(const Section& section, CPoint at, int width) {
    const CSize size = section.Size();
    int right = at.x + width;
    if (section.frame) {
        // The frame takes the width of the column, not of its content, so that frames below each
        // other end at the same edge.
        section.frame->place = CRect(at, CSize(width, size.cy));
        at += CPoint(frameInset.left, frameInset.top);
        right -= frameInset.right;
    }
    for (const Row& row : section.rows) {
        PlaceRow(row, at, section.LabelWidth(), right);
        at.y += row.Height() + gapBetweenRows;
    }
}

// How many columns are needed when none may be taller than the limit, and where each begins.
std::vector<std::size_t> SplitColumns(const std::vector<Section>& sections, int limit) {
    std::vector<std::size_t> starts;
    int height = 0;
    for (std::size_t i = 0; i < sections.size(); ++i) {
        const int sectionHeight = sections[i].Size().cy;
        // A section taller than the limit still gets a column, alone. With heights of 100, 80 and
        // 60 and a limit of 230, the third would reach 186 + 6 + 60 = 252, so the columns start at
        // 0 and 2.
        if (starts.empty() || height + gapBetweenSections + sectionHeight > limit) {
            starts.push_back(i);
            height = sectionHeight;
        } else {
            height += gapBetweenSections + sectionHeight;
        }
    }
    return starts;
}

// Returns the lower right corner of what was placed.
CPoint PlaceSections(const std::vector<Section>& sections, CPoint at) {
    // The lowest columns that need no more of them than the tallest ones.
    std::vector<std::size_t> starts = SplitColumns(sections, tallestColumn);
    // Lowering the limit evens the columns out. Heights of 100, 80 and 60 first give columns of
    // 186 and 60; from a limit of 185 on they give 100 and 146, and at 145 a third column would be
    // needed, which ends the search. A single section never needs a second column, so there the
    // limit itself ends the loop.
    for (int limit = tallestColumn; limit > 0; limit -= 5) {
        std::vector<std::size_t> lower = SplitColumns(sections, limit);
        if (lower.size() > starts.size()) break;
        starts = std::move(lower);
    }
    CPoint end = at;
    for (std::size_t column = 0; column < starts.size(); ++column) {
        const std::size_t last = column + 1 < starts.size() ? starts[column + 1] : sections.size();
        // A column is as wide as its widest section.
        int width = 0;
        for (std::size_t i = starts[column]; i < last; ++i)
            width = std::max(width, sections[i].Size().cx);
        CPoint corner = at;
        for (std::size_t i = starts[column]; i < last; ++i) {
            PlaceSection(sections[i], corner, width);
            end.y = std::max(end.y, corner.y + sections[i].Size().cy);
            corner.y += sections[i].Size().cy + gapBetweenSections;
        }
        end.x = at.x + width;
        at.x = end.x + gapBetweenSections;
    }
    return end;
}

// OK, Cancel, and the push buttons that end the script.
std::vector<Cell> TakeClosingButtons(std::vector<Cell>& cells) {
    // Ends up as the index of the first button in the unbroken run at the end, or the number of
    // cells when there is no such run.
    std::size_t trailing = cells.size();
    while (trailing > 0 && GetRole(*cells[trailing - 1].control) == Role::PushButton)
        --trailing;
    std::vector<Cell> buttons;
    std::vector<Cell> others;
    for (std::size_t i = 0; i < cells.size(); ++i) {
        const ControlTemplate& control = *cells[i].control;
        const bool closes = (control.id == 1 || control.id == 2) && GetRole(control) == Role::PushButton;
        (closes || i >= trailing ? buttons : others).push_back(cells[i]);
    }
    // The caller's cells lose the buttons, so MakeSections doesn't place them a second time.
    cells = std::move(others);
    return buttons;
}

// Goes from the last button to the first and from right to left, which keeps the script's order on
// the screen: in a dialog 200 wide, Cancel spans 143 to 193 and OK 89 to 139.
void PlaceClosingButtons(const std::vector<Cell>& buttons, CPoint lowerRight) {
    for (std::size_t i = buttons.size(); i-- > 0;) {
        const CSize size = buttons[i].size;
        buttons[i].control->place = CRect(lowerRight - size, size);
        lowerRight.x -= size.cx + gapInRow;
    }
}

}  // namespace

void LayOutDialog(DialogTemplate& dialog, const std::vector<GivenPlace>& given) {
    CRect placed;
    std::vector<Cell> cells;
    for (std::size_t i = 0; i < dialog.controls.size(); ++i) {
        ControlTemplate& control = dialog.controls[i];
        if (given[i] == GivenPlace::All) {
            // The open list of a combo box would push the controls below it down, so only the
            // closed box of 13 units counts.
            CRect visible = control.place;
            if (control.windowClass == "ComboBox")
                visible.bottom = std::min(visible.bottom, visible.top + 13);
            placed |= visible;
        } else {
            const bool hasSize = given[i] == GivenPlace::Size;
            cells.push_back({&control, hasSize ? control.place.Size() : GetNaturalSize(control), hasSize});
        }
    }

    const std::vector<Cell> buttons = TakeClosingButtons(cells);
    const CPoint start(dialogMargin,
                       placed.IsRectEmpty() ? dialogMargin : placed.bottom + gapBetweenSections);
    const CPoint end = cells.empty() ? start : PlaceSections(MakeSections(cells), start);

    // A size from the script is kept as it is, and the buttons go to its corner.
    if (dialog.place.IsRectEmpty()) {
        const Row buttonRow{buttons};
        // `end` already contains the left and upper margins, so only the right and lower ones are
        // added below. With an end at (131, 60) and two buttons of 50 by 14, the dialog becomes
        // 138 by 87 and the buttons start at 66, six units below the content.
        CSize size(std::max({end.x, placed.right, dialogMargin + buttonRow.WidthFrom(0)}),
                   cells.empty() ? placed.bottom : end.y);
        if (!buttons.empty()) size.cy += gapBetweenSections + buttonRow.Height();
        dialog.place = CRect(dialog.place.TopLeft(), size + CSize(dialogMargin, dialogMargin));
    }
    const CSize size = dialog.place.Size();
    PlaceClosingButtons(buttons, CPoint(size.cx - dialogMargin, size.cy - dialogMargin));
}
