#include "Win/Source/framework/disclosure/disclosure_group.h"

#include <algorithm>

#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/drawing/dc.h"

namespace {

// What remains of a closed group.
constexpr int kHeaderHeight = 16;

constexpr int kClosedIcon = 2042;
constexpr int kOpenIcon = 167;
constexpr int kActiveClosedIcon = 169;
constexpr int kActiveOpenIcon = 170;

bool Holds(const std::vector<int>& ids, int id) {
    return std::ranges::find(ids, id) != ids.end();
}

}  // namespace

// ---- CDisclosureButton

const MessageMap& CDisclosureButton::GetMessageMap() const {
    static const MessageMap map(CModeButton::GetMessageMap(),
                                {On::Reflect(BN_CLICKED, &CDisclosureButton::OnClicked)});
    return map;
}

// The parent gets the click too.
bool CDisclosureButton::OnClicked() {
    GetParent()->SendMessage(kMessageDisclosure, reinterpret_cast<WPARAM>(static_cast<CWnd*>(this)),
                             GetMode());
    return false;
}

void CDisclosureButton::DrawItem(DRAWITEMSTRUCT* item) {
    const bool isActive = item->itemState & (ODS_FOCUS | ODS_SELECTED);
    const int open = isActive ? kActiveOpenIcon : kOpenIcon;
    const int closed = isActive ? kActiveClosedIcon : kClosedIcon;
    item->pDC->DrawIcon(item->rcItem.CenterPoint() - CSize(7, 7), LoadIcon(GetMode() ? open : closed),
                        CSize(16, 16));
}

// ---- CIDTypeGroup

void CIDTypeGroup::Init(const CString& name, CWnd* owner, const std::vector<int>& memberIds) {
    m_name = name;
    m_owner = owner;
    m_memberIds = memberIds;
    std::erase(m_memberIds, kNoControl);
}

int CIDTypeGroup::GetMemberId(int index) const {
    const auto position = static_cast<std::size_t>(index == -1 ? 0 : index);
    return position < m_memberIds.size() ? m_memberIds[position] : kNoControl;
}

bool CIDTypeGroup::Contains(int id) const {
    return Holds(m_memberIds, id);
}

void CIDTypeGroup::AddSuppressed(int id) {
    if (id != kNoControl && !Holds(m_suppressedIds, id)) m_suppressedIds.push_back(id);
}

bool CIDTypeGroup::IsSuppressed(const CWnd& control) const {
    return Holds(m_suppressedIds, static_cast<int>(control.GetDlgCtrlID()));
}

std::vector<CWnd*> CIDTypeGroup::GetMembers() const {
    std::vector<CWnd*> members;
    for (const int id : m_memberIds)
        if (CWnd* member = DlgItemGet(m_owner, static_cast<UINT>(id))) members.push_back(member);
    return members;
}

std::vector<CWnd*> CIDTypeGroup::GetControls() const {
    std::vector<CWnd*> controls;
    for (const HWND handle : m_controls)
        if (CWnd* control = CWnd::FromHandle(handle)) controls.push_back(control);
    return controls;
}

CRect CIDTypeGroup::Unite(const std::vector<CWnd*>& controls, bool screen) const {
    CRect united;
    for (const CWnd* control : controls)
        united |= control->GetWindowRect();
    if (!screen && !controls.empty()) m_owner->ScreenToClient(&united);
    return united;
}

CRect CIDTypeGroup::GetExpandedRect(bool screen) const {
    CRect rect = Unite(GetControls(), screen);
    rect.bottom = std::max(rect.top, rect.bottom - kHeaderHeight);
    return rect;
}

CRect CIDTypeGroup::GetRect(bool screen) const {
    return Unite(GetMembers(), screen);
}

CRect CIDTypeGroup::GetHeaderRect() const {
    const CRect first = DlgItemGetWindowRect(m_owner, static_cast<UINT>(GetMemberId(0)));
    return first.IsRectNull() ? GetExpandedRect(true) : first;
}

void CIDTypeGroup::AddControl(const CWnd& control) {
    m_controls.push_back(control.m_hWnd);
}

void CIDTypeGroup::MoveControls(int dy) {
    for (CWnd* control : GetControls())
        MoveWindowBy(control, 0, dy);
}

// By the style, since the owner itself may still be hidden.
bool CIDTypeGroup::IsShown() const {
    const CWnd* first = DlgItemGet(m_owner, static_cast<UINT>(GetMemberId(0)));
    return first && first->GetStyle() & WS_VISIBLE;
}

void CIDTypeGroup::ShowMembers(bool show) {
    for (CWnd* member : GetMembers())
        WindowShow(member, show && !IsSuppressed(*member));
}

void CIDTypeGroup::ShowContent(bool show) {
    for (CWnd* control : GetControls())
        if (!Contains(static_cast<int>(control->GetDlgCtrlID())))
            WindowShow(control, show && !IsSuppressed(*control));
}

void CIDTypeGroup::EnableControls(bool enable) {
    for (CWnd* control : GetControls()) {
        if (IsSuppressed(*control)) continue;
        const bool takesFocus = !(control->SendMessage(WM_GETDLGCODE) & DLGC_STATIC);
        control->ModifyStyle(WS_TABSTOP, enable && takesFocus ? WS_TABSTOP : 0);
        control->EnableWindow(enable);
    }
}

// ---- CDisclosureGroup

void CDisclosureGroup::Init(const CString& name, CWnd* owner, const std::vector<int>& memberIds) {
    CIDTypeGroup::Init(name, owner, memberIds);
    m_buttonId = memberIds.empty() ? kNoControl : memberIds.front();
}

CDisclosureButton* CDisclosureGroup::GetButton() const {
    return DlgItemGetAs<CDisclosureButton>(GetOwner(), static_cast<UINT>(m_buttonId));
}

CRect CDisclosureGroup::GetHeaderRect() const {
    if (m_buttonId == kNoControl) return {};
    return DlgItemGetWindowRect(GetOwner(), static_cast<UINT>(m_buttonId));
}

bool CDisclosureGroup::IsExpanded() const {
    const CDisclosureButton* button = GetButton();
    return button && button->GetMode();
}

void CDisclosureGroup::Toggle() {
    if (CDisclosureButton* button = GetButton()) button->ToggleMode();
}

void CDisclosureGroup::ApplyState() {
    if (!GetButton()) return;
    const int height = GetExpandedRect(true).Height();
    ShowContent(IsExpanded());
    GrowWindow(GetOwner(), IsExpanded() ? height : -height);
}
