#pragma once

#include <cstdint>
#include <vector>

#include "engine/foundation/streams/file_spec.h"

// The intent that a profile names in its own header; 0 to 3 are those of ICC profiles (perceptual, relative
// colorimetric, saturation, absolute colorimetric).
constexpr std::int32_t kProfileOwnIntent = 4;

// A conversion between named profiles that doesn't depend on the colour manager's settings: the profiles in
// the order in which colours pass them, each with its intent. A plain value.
class CColorWorld {
public:
    CColorWorld() = default;
    CColorWorld(const CFileSpec& source, const CFileSpec& destination);

    // Returns the profile's place.
    std::int32_t AddProfile(const CFileSpec& profile, std::int32_t intent = kProfileOwnIntent);
    std::int32_t GetProfileCount() const { return static_cast<std::int32_t>(m_steps.size()); }
    // An empty CFileSpec, and the profile's own intent, outside the list.
    CFileSpec GetProfileAt(std::int32_t index) const;
    std::int32_t GetIntentAt(std::int32_t index) const;

    // Letter case doesn't count in the profiles' names.
    bool IsEqual(const CColorWorld& other) const;

private:
    struct Step {
        CFileSpec profile;
        std::int32_t intent;
    };
    std::vector<Step> m_steps;
};
