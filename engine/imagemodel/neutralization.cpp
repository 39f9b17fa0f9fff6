/*
 * Keeps colour gains for red, green and blue under a name, offers a fixed list of such presets for
 * kinds of light, and moves these and a camera back's settings to and from a keyed archive. The
 * preset functions share one table, whose nameless last entry is left out of the count and serves
 * as the answer to an index out of range. Each reader must use the same keys as its writer.
 */
#include "engine/imagemodel/neutralization.h"

#include <algorithm>

#include "engine/foundation/archives/key_coder.h"

// A null name becomes an empty one, since a std::string must not be built from a null pointer.
CNeutralization::CNeutralization(const char* name, bool normalized, double redGain, double greenGain,
                                 double blueGain)
    : m_gain{redGain, greenGain, blueGain}, m_name(name ? name : ""), m_normalized(normalized) {}

void CNeutralization::WriteTagged(CKeyCoder& coder) const {
    coder.WriteString("Name", m_name);
    coder.WriteDoubleArray("Gain", m_gain.data(), 3);
    coder.WriteBool("Normalized", m_normalized);
}

void CNeutralization::ReadTagged(CKeyCoder& coder) {
    m_name = coder.ReadString("Name");
    std::int32_t count = 3;
    coder.ReadDoubleArray("Gain", m_gain.data(), count);
    m_normalized = coder.ReadBool("Normalized");
}

namespace {

// The preset without a name ends the list. Made on the first call, because the names are objects.
const std::array<CNeutralization, 7>& GetPresets() {
    // An entry's position is the index that GetPreset takes, so inserting one shifts those after
    // it, and the nameless entry has to stay last.
    static const std::array<CNeutralization, 7> presets{
        CNeutralization("Flash", true, 1.325, 1.0, 1.3133),
        CNeutralization("Sunshine", true, 1.4858, 1.0, 1.2108),
        CNeutralization("Shadow", true, 1.4981, 1.0, 1.1778),
        CNeutralization("Cloudy", true, 1.4285, 1.0, 1.1428),
        CNeutralization("Fluorescent", true, 1.2442, 1.005, 2.1877),
        CNeutralization("Lamp", true, 1.0, 1.0329, 2.0048),
        CNeutralization("", true, 1.0, 1.0, 1.0),
    };
    return presets;
}

}  // namespace

// With seven entries last is 6: index 2 gives "Shadow", while -1, 6 and 40 all give the nameless
// preset, whose gains of 1 change nothing. The reference stays valid, as the table is static.
const CNeutralization& CNeutralization::GetPreset(std::int32_t index) {
    const std::int32_t last = static_cast<std::int32_t>(GetPresets().size()) - 1;
    return GetPresets()[index >= 0 && index < last ? index : last];
}

std::int32_t CNeutralization::CountPresets() {
    return static_cast<std::int32_t>(GetPresets().size()) - 1;
}

void CBackSettings::WriteTagged(CKeyCoder& coder) const {
    // The gains are floats here but the coder takes doubles, so they are widened into an array of
    // their own.
    const std::array<double, 3> stored{gains[0], gains[1], gains[2]};
    coder.WriteLong("Back", static_cast<std::int32_t>(back));
    coder.WriteLong("CameraType", cameraType);
    coder.WriteDoubleArray("Gain", stored.data(), 3);
    coder.WriteLong("ColorTemperature", colorTemperature);
    coder.WriteLong("Exposure", exposure);
    coder.WriteLong("Aperture", aperture);
    coder.WriteDouble("ISO", iso);
}

void CBackSettings::ReadTagged(CKeyCoder& coder) {
    // Starts at zero and replaces all three gains afterwards, so earlier gains do not survive
    // where the coder supplies none.
    std::array<double, 3> stored{};
    std::int32_t count = 3;
    back = static_cast<std::uint32_t>(coder.ReadLong("Back"));
    cameraType = coder.ReadLong("CameraType");
    coder.ReadDoubleArray("Gain", stored.data(), count);
    std::ranges::transform(stored, gains.begin(), [](double gain) { return static_cast<float>(gain); });
    // Held in 16 bits, so a stored value must not exceed 32767 to come through the cast unchanged.
    colorTemperature = static_cast<std::int16_t>(coder.ReadLong("ColorTemperature"));
    exposure = coder.ReadLong("Exposure");
    aperture = coder.ReadLong("Aperture");
    iso = static_cast<float>(coder.ReadDouble("ISO"));
}
