/*
 * Builds the default arrays that the member initialisers of PreferenceValues call for whenever a
 * new set of values is made. Window defaults come from a table of rows that name their window by
 * index, so the rows may stand in any order and leave windows out.
 */
#include "engine/imagemodel/preferences/preference_values.h"

namespace {

struct DefaultWindowState {
    std::int32_t window;
    std::int32_t left, top, right, bottom;
    bool open;
};

// Window, left, top, right, bottom, open. The other windows start with an empty rectangle, closed.
constexpr DefaultWindowState kDefaultWindowStates[] = {
    {0, 1, 44, 805, 720, true},     {1, 711, 290, 712, 290, false}, {2, 711, 38, 712, 38, false},
    {3, 817, 290, 818, 290, false}, {4, 711, 503, 712, 503, false}, {5, 5, 543, 178, 721, false},
    {7, 815, 528, 816, 528, false}, {8, 645, 44, 1021, 719, false}, {9, 815, 474, 816, 474, false},
    {20, 50, 50, 51, 50, false},    {21, 50, 50, 51, 50, false},
};

}  // namespace

std::array<CWindowState, kWindowStateCount> PreferenceValues::DefaultWindowStates() {
    std::array<CWindowState, kWindowStateCount> states;
    for (const DefaultWindowState& row : kDefaultWindowStates) {
        // An index past 21 in the table throws here instead of writing outside the array.
        CWindowState& state = states.at(static_cast<std::size_t>(row.window));
        state.Set(row.left, row.top, row.right, row.bottom);
        state.m_open = row.open;
    }
    return states;
}

std::array<std::int16_t, 25> PreferenceValues::DefaultFlashDelays() {
    std::array<std::int16_t, 25> delays;
    delays.fill(-1);
    return delays;
}

std::array<CFileSpec, 3> PreferenceValues::DefaultOutProfiles() {
    std::array<CFileSpec, 3> profiles;
    for (std::size_t kind = 0; kind < profiles.size(); ++kind) {
        // Entry by entry this follows kDefaultProfileKeys, so both need the same order and length.
        profiles[kind].SetName(kDefaultProfileKeys[kind]);
    }
    return profiles;
}
