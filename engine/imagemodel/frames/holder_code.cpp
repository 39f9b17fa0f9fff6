/*
 * Turns one scanned line into a holder code by measuring brightness at places worked out from the
 * line itself. The middle of the line is tested first, then the two end apertures are searched
 * from the outside inwards, and their distance gives the width of a step. With that step the dark
 * separators are checked and the 15 bits read. HolderLine keeps the line and its two brightness
 * limits, and answers the questions that DetectHolderCode asks in this order.
 */
#include "engine/imagemodel/frames/holder_code.h"

#include <algorithm>
#include <optional>

namespace {

// The holder's apertures: a bright one at each end, 32 steps apart. Between them the odd steps are dark and
// the even ones carry the bits of the code.
constexpr std::int32_t kSteps = 32;
constexpr std::int32_t kBits = 15;

// How many pixels in a row make an edge certain.
constexpr std::int32_t kRunLength = 3;

class HolderLine {
public:
    // A reference level of 12000 gives 9000 as the bright limit and 4500 as the dark one. Without
    // a reference the limits stay at 8000 and 4000. Levels between the two count as neither bright
    // nor dark.
    HolderLine(const std::uint16_t* line, float resolution, float width, std::uint32_t referenceLevel)
        : m_line(line), m_pixelsPerCentimetre(resolution / 2.54), m_width(width) {
        m_pixelCount = GetPixel(width);
        if (referenceLevel == 0) return;
        m_bright = static_cast<std::int32_t>(0.75 * referenceLevel);
        m_dark = m_bright / 2;
    }

    bool HasFilm() const {
        const std::int32_t start = GetPixel((m_width - 1.64) / 2);
        const std::int32_t end = GetPixel(std::min((m_width + 1.64) / 2, m_width));
        return FindRun(start, end, 1, [this](std::int32_t level) { return level < m_bright; }).has_value();
    }

    // The middle of the bright aperture at the start or at the end of the code.
    std::optional<std::int32_t> FindFirstAperture() const {
        // On a line of 6 cm the search covers 1.18 to 2.18 cm, and FindLastAperture goes back from
        // 4.82 to 3.82 cm.
        const std::int32_t start = GetPixel((m_width - 3.64) / 2);
        return FindAperture(start, start + GetPixel(1), 1);
    }
    std::optional<std::int32_t> FindLastAperture() const {
        const std::int32_t start = GetPixel(std::min((m_width + 3.64) / 2, m_width)) - 1;
        return FindAperture(start, start - GetPixel(1), -1);
    }

    bool IsBright(std::int32_t start, std::int32_t length) const {
        return HasStretch(start, length, [this](std::int32_t level) { return level > m_bright; });
    }
    bool IsDark(std::int32_t start, std::int32_t length) const {
        return HasStretch(start, length, [this](std::int32_t level) { return level < m_dark; });
    }

private:
    std::int32_t GetPixel(double centimetres) const {
        return static_cast<std::int32_t>(std::clamp(centimetres * m_pixelsPerCentimetre, 0.0, 32767.0));
    }

    bool IsInside(std::int32_t pixel) const { return pixel >= 0 && pixel < m_pixelCount; }
    // The second sample tells the light.
    std::int32_t GetLevel(std::int32_t pixel) const { return m_line[3 * pixel + 1]; }

    // Returns the last pixel of the first run.
    std::optional<std::int32_t> FindRun(std::int32_t start, std::int32_t end, std::int32_t direction,
                                        const auto& belongs) const {
        std::int32_t length = 0;
        // The test for the end is an inequality, so that one loop serves both directions; the end
        // must therefore lie in the direction of the search.
        for (std::int32_t pixel = start; pixel != end && IsInside(pixel); pixel += direction) {
            length = belongs(GetLevel(pixel)) ? length + 1 : 0;
            if (length == kRunLength) return pixel;
        }
        return std::nullopt;
    }

    std::optional<std::int32_t> FindAperture(std::int32_t start, std::int32_t end,
                                             std::int32_t direction) const {
        // With bright pixels 100 to 109 and dark ones after them, the runs end at 102 and 112, and
        // (102 + 112 - 6) / 2 gives 104.
        const auto bright =
            FindRun(start, end, direction, [this](std::int32_t level) { return level > m_bright; });
        if (!bright) return std::nullopt;
        const auto dark = FindRun(*bright + direction, end, direction,
                                  [this](std::int32_t level) { return level < m_dark; });
        if (!dark) return std::nullopt;
        // The edges are the pixels before the runs, seen in the direction of the search.
        return (*bright + *dark - 2 * kRunLength * direction) / 2;
    }

    // A seventh of the window is enough.
    bool HasStretch(std::int32_t start, std::int32_t length, const auto& belongs) const {
        // A window of 20 pixels needs 2 matching neighbours. One of fewer than 7 pixels needs none
        // and passes either test.
        const std::int32_t wanted = length / 7;
        if (wanted == 0) return true;
        std::int32_t count = 0;
        for (std::int32_t pixel = start + 1; pixel < start + length && IsInside(pixel); ++pixel) {
            count = belongs(GetLevel(pixel)) ? count + 1 : 0;
            if (count == wanted) return true;
        }
        return false;
    }

    const std::uint16_t* m_line;
    double m_pixelsPerCentimetre;
    double m_width;
    std::int32_t m_pixelCount = 0;
    std::int32_t m_bright = 8000;
    std::int32_t m_dark = 4000;
};

}  // namespace

std::int16_t DetectHolderCode(std::uint32_t referenceLevel, const std::uint16_t* line, float resolution,
                              float lineWidth) {
    const HolderLine holder(line, resolution, lineWidth, referenceLevel);
    if (!holder.HasFilm()) return -1;
    const std::optional<std::int32_t> first = holder.FindFirstAperture();
    const std::optional<std::int32_t> last = holder.FindLastAperture();
    if (!first || !last || *last <= *first) return 0;

    // Middles at 100 and 740 give a step of 20 pixels. The start is then 90, half a step earlier,
    // so that a window of one step lies around the middle of its aperture.
    const double step = (*last - *first) / static_cast<double>(kSteps);
    const std::int32_t length = static_cast<std::int32_t>(step);
    const std::int32_t start = *first > step / 2 ? static_cast<std::int32_t>(*first - step / 2) : 0;
    const auto at = [&](std::int32_t steps, std::int32_t origin) {
        return static_cast<std::int32_t>(steps * step + origin);
    };

    if (!holder.IsBright(start, length) || !holder.IsBright(at(kSteps, *first), length)) return 0;
    for (std::int32_t odd = 1; odd < kSteps; odd += 2) {
        if (!holder.IsDark(at(odd, *first), length)) return 0;
    }
    std::int16_t code = 0;
    // Bit 0 is step 30, next to the last aperture, and bit 14 is step 2. Bright steps 30 and 26
    // alone give 1 + 4 = 5.
    for (std::int32_t bit = 0; bit < kBits; ++bit) {
        if (holder.IsBright(at(30 - 2 * bit, start), length)) code |= 1 << bit;
    }
    return code;
}
