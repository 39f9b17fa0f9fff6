// White balances of camera captures, as a gain for each channel. The preferences keep them.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "engine/foundation/streams/streamable.h"

// A named preset, beside the built-in ones.
class CNeutralization : public CStreamable {
public:
    CNeutralization() = default;
    CNeutralization(const char* name, bool normalized, double redGain, double greenGain, double blueGain);

    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    std::string GetName() const { return m_name; }
    void SetName(const std::string& name) { m_name = name; }
    // Channel 0 red, 1 green, 2 blue.
    double GetGain(std::int32_t channel) const { return m_gain[channel]; }
    bool IsNormalized() const { return m_normalized; }

    // The built-in presets; the one after the last has an empty name and gains of 1.
    static const CNeutralization& GetPreset(std::int32_t index);
    static std::int32_t CountPresets();

private:
    std::array<double, 3> m_gain{1.0, 1.0, 1.0};
    std::string m_name;
    bool m_normalized = false;
};

// What the user has chosen for the next captures of one camera back.
struct CBackSettings : CStreamable {
    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    // The back's serial number; 0 while it is unknown.
    std::uint32_t back = 0;
    // The camera that it sits on; 0 when an older version has stored this.
    std::int32_t cameraType = 0;
    std::array<float, 3> gains{};
    // In kelvin; -1 for the usual one.
    std::int16_t colorTemperature = -1;
    // Shutter and aperture in the codes of CImageDescription; an ISO of 0 while they are unknown.
    std::int32_t exposure = 0;
    std::int32_t aperture = 0;
    float iso = 0;
};
