/*
 * Lays out the collapsible groups of one window by shifting the later ones whenever one opens,
 * closes, appears or disappears. Groups are added first; CollectControls then shares out the
 * owner's controls and closes the gaps of closed groups. A change of open state goes through
 * ToggleGroup to MoveGroupsAfter, so the order of m_groups decides what moves. The entries hold
 * plain pointers, so a group has to outlive its use here.
 */
#include "Win/Source/framework/disclosure/disclosure_manager.h"

#include <algorithm>
#include <cstdlib>

#include "Win/Source/framework/windows/window_functions.h"

namespace {

constexpr int kLeastHeaderDistance = 19;

CRect GetOccupiedRect(const CIDTypeGroup& group) {
    return group.IsExpanded() ? group.GetExpandedRect(false) : group.GetRect(false);
}

}  // namespace

// Makes no check for duplicates, unlike RegisterGroup.
void CDisclosureManager::AddGroup(CIDTypeGroup& group) {
    m_groups.push_back({&group, group.IsExpanded()});
}

bool CDisclosureManager::RegisterGroup(CIDTypeGroup& group, CWnd* owner, const CString& name,
                                       const std::vector<int>& ids) {
    // Checked before Init, so a second registration leaves the group's name, owner and ids alone.
    if (Find(group) != m_groups.end()) return false;
    group.Init(name, owner, ids);
    AddGroup(group);
    return true;
}

CDisclosureManager::Entries::iterator CDisclosureManager::Find(const CIDTypeGroup& group) {
    return std::ranges::find(m_groups, &group, &Entry::group);
}

CDisclosureGroup* CDisclosureManager::FindGroupByButton(int buttonId) const {
    for (const Entry& entry : m_groups) {
        // The cast gives null for a group of another type, which is skipped.
        auto* group = dynamic_cast<CDisclosureGroup*>(entry.group);
        if (group && group->GetButtonId() == buttonId) return group;
    }
    return nullptr;
}

bool CDisclosureManager::IsControlInAnyGroup(int id) const {
    return std::ranges::any_of(m_groups, [id](const Entry& entry) { return entry.group->Contains(id); });
}

void CDisclosureManager::AddIgnoredId(int id) {
    if (id != kNoControl && !IsIgnoredId(id)) m_ignoredIds.push_back(id);
}

bool CDisclosureManager::IsIgnoredId(int id) const {
    return std::ranges::find(m_ignoredIds, id) != m_ignoredIds.end();
}

void CDisclosureManager::CollectControls() {
    // The flag is set only after these checks, so a call that comes before the first group has an
    // owner can be repeated later.
    if (m_collected || m_groups.empty() || !m_groups.front().group->GetOwner()) return;
    m_collected = true;
    for (const CWnd* control : m_groups.front().group->GetOwner()->GetChildren()) {
        if (IsIgnoredId(static_cast<int>(control->GetDlgCtrlID()))) continue;
        if (CIDTypeGroup* group = FindGroupOfControl(*control)) group->AddControl(*control);
    }
    // The template shows them open, so only the closed ones change anything.
    for (const Entry& entry : m_groups)
        if (!entry.group->IsExpanded()) ToggleGroup(false, *entry.group);
}

// Explicit ids win over position. Otherwise the last header that starts above the control's bottom
// counts: with headers at 10 to 24 and 110 to 124, a control at 40 to 60 goes to the first group,
// and one at 0 to 8 to none. Needs at least one group.
CIDTypeGroup* CDisclosureManager::FindGroupOfControl(const CWnd& control) const {
    for (const Entry& entry : m_groups)
        if (entry.group->Contains(static_cast<int>(control.GetDlgCtrlID()))) return entry.group;

    const CRect place = control.GetWindowRect();
    CIDTypeGroup* above = m_groups.front().group;
    CRect topmostHeader = above->GetHeaderRect();
    for (const Entry& entry : m_groups) {
        const CRect header = entry.group->GetHeaderRect();
        if (header.top < topmostHeader.top) topmostHeader = header;
        // Relies on the groups being in order from top to bottom.
        if (header.top >= place.bottom) break;
        above = entry.group;
    }
    return place.top >= topmostHeader.bottom ? above : nullptr;
}

void CDisclosureManager::SetGroupExpanded(int index, bool expanded) {
    if (index >= 0 && index < GetGroupCount())
        ExpandGroup(*m_groups[static_cast<std::size_t>(index)].group, expanded);
}

bool CDisclosureManager::IsGroupExpanded(int index) const {
    return index >= 0 && index < GetGroupCount() &&
           m_groups[static_cast<std::size_t>(index)].group->IsExpanded();
}

void CDisclosureManager::ExpandGroup(CIDTypeGroup& group, bool expanded) {
    // ToggleGroup flips the state, so it must not run when the state is right already.
    if (group.IsExpanded() != expanded) ToggleGroup(true, group);
}

void CDisclosureManager::ToggleGroup(bool toggle, CIDTypeGroup& group) {
    const auto entry = Find(group);
    if (entry == m_groups.end()) return;
    const bool before = group.IsExpanded();
    if (toggle) group.Toggle();
    // A group without a button can't be toggled.
    if (toggle && group.IsExpanded() == before) return;
    const int height = group.GetExpandedRect(false).Height();
    group.ApplyState();
    // ApplyStoredStates compares with this later, which finds groups whose button changed without
    // a layout.
    entry->wasExpanded = group.IsExpanded();
    // With an open height of 80, closing moves the later groups by -80 and opening by 80.
    MoveGroupsAfter(entry, group.IsExpanded() ? height : -height);
}

void CDisclosureManager::ApplyStoredStates() {
    for (const Entry& entry : m_groups)
        ExpandGroup(*entry.group, entry.wasExpanded);
}

void CDisclosureManager::MoveGroupsAfter(Entries::iterator entry, int dy) {
    if (dy == 0) return;
    for (auto later = entry + 1; later != m_groups.end(); ++later)
        later->group->MoveControls(dy);
    // The group needs an owner by the time anything moves.
    entry->group->GetOwner()->Invalidate();
}

void CDisclosureManager::ShowGroup(CIDTypeGroup& group, bool show) {
    const auto entry = Find(group);
    if (entry == m_groups.end() || !group.GetOwner() || group.IsShown() == show) return;
    // Closing first takes back the open height, so that ShiftLaterGroups has only the header's
    // distance left to handle.
    if (!show) ExpandGroup(group, false);
    ShiftLaterGroups(entry, show);
    group.ShowMembers(show);
    group.EnableControls(show);
}

// Makes room for a group's header, or closes the gap that it leaves.
void CDisclosureManager::ShiftLaterGroups(Entries::iterator entry, bool show) {
    if (entry + 1 == m_groups.end()) return;
    const CRect own = GetOccupiedRect(*entry->group);
    const CRect next = GetOccupiedRect(*(entry + 1)->group);
    // If the tops are at 100 and 121, hiding records 21 and moves the next group up to 100. On
    // showing, the distance is then 0 and the recorded 21 is used. Without a record, a height of
    // 24 gives 23, and one of 15 gives the least distance, 19.
    int distance = std::abs(next.top - own.top);
    if (!show)
        entry->hiddenHeight = distance;
    else if (distance == 0)
        distance =
            entry->hiddenHeight > 0 ? entry->hiddenHeight : std::max(own.Height() - 1, kLeastHeaderDistance);
    const int dy = show ? distance : -distance;
    MoveGroupsAfter(entry, dy);
    GrowWindow(entry->group->GetOwner(), dy);
}
