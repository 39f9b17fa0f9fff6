// Converts source pixels before the image's own corrections see them. This base copies; a camera's derived
// class works on them. Belongs to whoever hands it to the image data.
#pragma once

#include <atomic>
#include <cstdint>

class CPixelCorrection {
public:
    virtual ~CPixelCorrection() = default;

    // Returns the number of bytes written, 6 for each pixel.
    virtual std::int32_t Convert(const std::uint16_t* source, std::uint16_t* destination,
                                 std::int32_t pixelCount);

    bool IsEnabled() const { return m_enabled; }
    void SetEnabled(bool enabled) { m_enabled = enabled; }

private:
    // The preview's worker may be converting.
    std::atomic<bool> m_enabled = true;
};
