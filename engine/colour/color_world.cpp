/*
 * Keeps an ordered list of profiles with their intents and compares two such lists. Steps are only
 * appended, so AddProfile's result, the new count less one, is 0 for the first profile and 1 for
 * the second.
 */
#include "engine/colour/color_world.h"

#include <algorithm>

CColorWorld::CColorWorld(const CFileSpec& source, const CFileSpec& destination) {
    AddProfile(source);
    AddProfile(destination);
}

std::int32_t CColorWorld::AddProfile(const CFileSpec& profile, std::int32_t intent) {
    m_steps.push_back({profile, intent});
    return GetProfileCount() - 1;
}

CFileSpec CColorWorld::GetProfileAt(std::int32_t index) const {
    return index >= 0 && index < GetProfileCount() ? m_steps[index].profile : CFileSpec();
}

std::int32_t CColorWorld::GetIntentAt(std::int32_t index) const {
    return index >= 0 && index < GetProfileCount() ? m_steps[index].intent : kProfileOwnIntent;
}

bool CColorWorld::IsEqual(const CColorWorld& other) const {
    // Order and length count too: source, destination isn't equal to destination, source.
    return std::ranges::equal(m_steps, other.m_steps, [](const Step& left, const Step& right) {
        return left.intent == right.intent && left.profile.IsEqualNoCase(right.profile);
    });
}
