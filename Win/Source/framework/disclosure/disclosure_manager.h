#pragma once

#include <array>
#include <vector>

#include "Win/Source/framework/disclosure/disclosure_group.h"

// The groups of one window, from top to bottom: it moves the later ones when one opens or closes. The
// window's template shows every group open. The window owns the manager and the groups.
class CDisclosureManager {
public:
    virtual ~CDisclosureManager() = default;

    void AddGroup(CIDTypeGroup& group);
    // Initialises the group and adds it; false when it was added before.
    bool RegisterGroup(CIDTypeGroup& group, CWnd* owner, const CString& name, const std::vector<int>& ids);
    int GetGroupCount() const { return static_cast<int>(m_groups.size()); }
    CDisclosureGroup* FindGroupByButton(int buttonId) const;
    bool IsControlInAnyGroup(int id) const;

    // Controls that belong to no group, wherever they lie.
    void AddIgnoredId(int id);
    void RemoveIgnoredId(int id) { std::erase(m_ignoredIds, id); }
    bool IsIgnoredId(int id) const;

    // Gives each control to the group whose header lies above it, and lays out the closed groups. Acts once.
    void CollectControls();

    void SetGroupExpanded(int index, bool expanded);
    bool IsGroupExpanded(int index) const;
    void ExpandGroup(CIDTypeGroup& group, bool expanded);
    // Without `toggle` the group's button has changed already and the layout follows it.
    void ToggleGroup(bool toggle, CIDTypeGroup& group);
    // Brings every group back to the state of its last layout.
    void ApplyStoredStates();
    // With its header. Hiding closes it first.
    void ShowGroup(CIDTypeGroup& group, bool show);

private:
    struct Entry {
        CIDTypeGroup* group;
        bool wasExpanded;
        // What hiding the group freed, to be given back exactly.
        int hiddenHeight = 0;
    };
    using Entries = std::vector<Entry>;

    Entries::iterator Find(const CIDTypeGroup& group);
    CIDTypeGroup* FindGroupOfControl(const CWnd& control) const;
    void MoveGroupsAfter(Entries::iterator entry, int dy);
    void ShiftLaterGroups(Entries::iterator entry, bool show);

    Entries m_groups;
    std::vector<int> m_ignoredIds;
    bool m_collected = false;
};

// The texture window's: it also remembers whether its two groups were open before it hid them.
class CUSMDisclosureManager : public CDisclosureManager {
public:
    void SaveGroupState(int index) {
        m_savedStates.at(static_cast<std::size_t>(index)) = IsGroupExpanded(index);
    }
    bool GetSavedGroupState(int index) const { return m_savedStates.at(static_cast<std::size_t>(index)); }

private:
    std::array<bool, 2> m_savedStates{};
};
