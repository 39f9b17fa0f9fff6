/*
 * Moves the form's controls between two layouts, both worked out afresh from records that Attach
 * takes once from the template. Changes of state go into the records or flags, and Arrange then
 * places everything from them, so it can be called repeatedly. While maximized, ListColumnControls
 * picks the controls, ArrangeColumn stacks them, and the edge it returns is where the picture
 * begins. Controls that appear or are enabled meanwhile only mark the layout as pending, until
 * ApplyPendingLayout or another arranging takes them in.
 */
#include "Win/Source/preview/layout/panel_layout.h"

#include <algorithm>

#include "Win/Source/preview/controls/form_items.h"
#include "platform/window/controls/button.h"
#include "platform/window/controls/combo_box.h"

using namespace FormItem;

namespace {

constexpr int kPictureMargin = 5;
constexpr int kHiddenColumnLeft = 7;
constexpr int kSlotGap = 2;

CRect GetRectInParent(const CWnd& window) {
    CRect rect = window.GetWindowRect();
    window.GetParent()->ScreenToClient(&rect);
    return rect;
}

// Reads the control's own style. IsWindowVisible would also say no while the form itself is
// hidden.
bool HasVisibleStyle(const CWnd& window) {
    return window.GetStyle() & WS_VISIBLE;
}

void Show(CWnd& window, bool show) {
    if (HasVisibleStyle(window) != show) window.ShowWindow(show ? SW_SHOWNA : SW_HIDE);
}

void Place(CWnd& window, const CRect& rect) {
    if (GetRectInParent(window) != rect) window.MoveWindow(rect);
}

// Fields, labels and meters have no use at the size of a button.
bool FitsInColumn(const CWnd& control) {
    // The ids are tested first, so these three stay out whatever class they have.
    const UINT id = control.GetDlgCtrlID();
    if (id == kExposureMeter || id == kFocusMeter || id == kColorReadout) return false;
    return dynamic_cast<const CButton*>(&control) || dynamic_cast<const CComboBox*>(&control);
}

}  // namespace

// Must run once, before the form is scrolled: the places are noted as they are at that moment, and
// a second call would add each control again. The picture gets no record, only its left edge is
// kept.
void CPanelLayout::Attach() {
    for (CWnd* control : m_form.GetChildren()) {
        const CRect rect = GetRectInParent(*control);
        if (control->GetDlgCtrlID() == kPicture) {
            m_normalLeft = rect.left;
            continue;
        }
        m_records.push_back({control->m_hWnd, rect, rect.right, HasVisibleStyle(*control)});
        m_panelHeight = std::max(m_panelHeight, rect.bottom + kPictureMargin);
    }
    m_slot = m_form.GetDlgItem(kMaximize)->GetWindowRect().Size();
    // Comes last, because it uses the panel height and arranges by the records.
    SetMaximized(false);
}

// The pointer leads into the vector and stays good because only Attach adds to it. The picture has
// no record, so SetShown and Widen ignore it.
CPanelLayout::ControlLayoutRecord* CPanelLayout::FindLayoutRecord(const CWnd* control) {
    if (!control) return nullptr;
    const auto found = std::ranges::find(m_records, control->m_hWnd, &ControlLayoutRecord::window);
    return found != m_records.end() ? &*found : nullptr;
}

// --- The controls' states ---

void CPanelLayout::SetShown(CWnd* control, bool show) {
    ControlLayoutRecord* record = FindLayoutRecord(control);
    if (!record || record->wantedVisible == show) return;
    record->wantedVisible = show;
    m_layoutPending = m_maximized;
    // While maximized, hiding works at once and leaves a gap, but showing waits: the control has
    // no slot in the column yet.
    if (!m_maximized || !show) Show(*control, show);
}

void CPanelLayout::SetEnabled(CWnd* control, bool enable) {
    // The left side says whether the control is enabled now, so nothing happens when that is
    // already as wanted.
    if (!control || !(control->GetStyle() & WS_DISABLED) == enable) return;
    // Otherwise the focus would jump to the next control, and the next key would work that one.
    if (CWnd* picture = m_form.GetDlgItem(kPicture); picture && CWnd::GetFocus() == control)
        picture->SetFocus();
    control->EnableWindow(enable);
    m_layoutPending = m_maximized;
}

void CPanelLayout::Widen(UINT id, UINT overId) {
    ControlLayoutRecord* record = FindLayoutRecord(m_form.GetDlgItem(id));
    const ControlLayoutRecord* over = FindLayoutRecord(m_form.GetDlgItem(overId));
    if (!record || !over) return;
    // Uses the edge from the template, not the current one, so earlier widening doesn't add up.
    // With template edges of 200 and 260, the first control now ends at 260, and widening it over
    // itself brings back 200.
    record->rect.right = over->templateRight;
    if (!m_maximized) PlaceNormally(*record);
}

// --- The column ---

bool CPanelLayout::IsLocked() const {
    return m_form.IsDlgButtonChecked(kLockPanel);
}

void CPanelLayout::SetMaximized(bool maximized) {
    m_maximized = maximized;
    m_columnShown = IsLocked();
    m_form.CheckDlgButton(kMaximize, maximized);
    // A window that is too low for the panel scrolls; the column wraps instead.
    m_form.SetScrollSizes(MM_TEXT, CSize(1, maximized ? 1 : m_panelHeight));
    // Arranging reads both flags and the scroll position, so they must be settled before.
    Arrange();
}

void CPanelLayout::SetToolColumnShown(bool show) {
    // Mouse moves call this all the time, so it returns early when nothing would change.
    if (!m_maximized || show == m_columnShown || (!show && IsLocked())) return;
    m_columnShown = show;
    Arrange();
}

bool CPanelLayout::IsInToolStrip(CPoint screen) const {
    m_form.ScreenToClient(&screen);
    // The strip is as wide as the normal panel, even when the column is narrower. The right edge
    // is outside: with a left of 200, 199 counts and 200 doesn't.
    return CRect(0, 0, m_normalLeft, m_form.GetClientRect().bottom).PtInRect(screen);
}

void CPanelLayout::ApplyPendingLayout() {
    // While the column is hidden the mark stays, and showing the column arranges anyway.
    if (m_layoutPending && IsColumnShown()) Arrange();
}

// --- Arranging ---

void CPanelLayout::Arrange() {
    if (m_records.empty()) return;
    m_layoutPending = false;
    if (m_maximized) return PlacePicture(ArrangeColumn());
    for (const ControlLayoutRecord& record : m_records)
        PlaceNormally(record);
    PlacePicture(m_normalLeft);
}

void CPanelLayout::PlaceNormally(const ControlLayoutRecord& record) const {
    CWnd* control = CWnd::FromHandle(record.window);
    if (!control) return;
    CRect rect = record.rect;
    // The recorded place is that of an unscrolled form. A control at 300 stands at 180 after
    // scrolling by 120.
    rect.OffsetRect(0, -m_form.GetScrollPosition().y);
    Place(*control, rect);
    Show(*control, record.wantedVisible);
}

std::vector<CWnd*> CPanelLayout::ListColumnControls() const {
    // These two head the column whatever their records say, so the way back is in reach whenever
    // the column is shown.
    std::vector<CWnd*> controls{m_form.GetDlgItem(kMaximize), m_form.GetDlgItem(kLockPanel)};
    for (const ControlLayoutRecord& record : m_records) {
        CWnd* control = CWnd::FromHandle(record.window);
        if (control && control != controls.front() && record.wantedVisible && FitsInColumn(*control) &&
            !(control->GetStyle() & WS_DISABLED))
            controls.push_back(control);
    }
    return controls;
}

int CPanelLayout::ArrangeColumn() {
    // A hidden column is an empty list, so the loop below hides every recorded control.
    const std::vector<CWnd*> column = m_columnShown ? ListColumnControls() : std::vector<CWnd*>();
    for (const ControlLayoutRecord& record : m_records) {
        CWnd* control = CWnd::FromHandle(record.window);
        if (control && std::ranges::find(column, control) == column.end()) Show(*control, false);
    }
    if (column.empty()) return kHiddenColumnLeft;

    const int bottom = m_form.GetClientRect().bottom - kPictureMargin;
    CPoint slot(kPictureMargin, kPictureMargin);
    for (CWnd* control : column) {
        // The first test lets each column take at least one control; on a very low form every
        // control would otherwise move on again. With slots of 24 by 22 and a bottom of 95,
        // controls of that height stand at 5, 29 and 53. The next would need 77 + 22 = 99, so it
        // goes to x = 31, y = 5.
        if (slot.y > kPictureMargin && slot.y + m_slot.cy > bottom)
            slot = CPoint(slot.x + m_slot.cx + kSlotGap, kPictureMargin);
        Place(*control, CRect(slot, m_slot));
        Show(*control, true);
        // A combo box keeps its own height.
        slot.y += control->GetWindowRect().Height() + kSlotGap;
        // Half a slot of space sets the two layout buttons apart from the rest.
        if (control->GetDlgCtrlID() == kLockPanel) slot.y += m_slot.cy / 2;
    }
    return slot.x + m_slot.cx + kPictureMargin;
}

// During a slide show the picture is not on the form.
void CPanelLayout::PlacePicture(int left) {
    CWnd* picture = m_form.GetDlgItem(kPicture);
    if (!picture) return;
    const CRect form = m_form.GetClientRect();
    // The picture keeps at least one pixel each way. With a left of 60 on a form 40 wide, the
    // right edge is 61, not 35.
    Place(*picture, CRect(left, kPictureMargin, std::max(form.right - kPictureMargin, left + 1),
                          std::max(form.bottom - kPictureMargin, kPictureMargin + 1)));
}
