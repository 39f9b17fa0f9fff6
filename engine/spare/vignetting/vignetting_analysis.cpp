/*
 * Measures how each filter colour darkens from the centre of a raw capture outward, evens it out
 * in the caller's samples, and reports the fall-off as text. Analyse takes the four colour
 * positions in turn: one pass finds the mean level of each ring, and after scaling to the
 * innermost ring a second pass divides the fall-off out. Both go through VisitRings, so they agree
 * on each pixel's ring. FindBrightestWindow stands apart from this and only reads.
 */
#include "engine/spare/vignetting/vignetting_analysis.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/foundation/texts/string_printf.h"
#include "engine/rawprocessing/dump_file.h"
#include "engine/spare/vignetting/ring_tracker.h"

namespace {

constexpr std::int64_t kProfileUnit = 256;

// The pixels of one filter colour.
struct ColorPlane {
    std::span<std::uint16_t> raw;
    std::int32_t width;
    std::int32_t height;
    CXPoint first;
    CXPoint center;

    // Calls visit(pixel, squared distance from the centre, ring).
    template <class Visit>
    void VisitRings(std::int32_t limits, Visit visit) const {
        // The last ring is limits - 2, so that a visitor may read the entry after its ring.
        CRingTracker tracker(limits - 2);
        // Half the remaining columns and rows, rounded up: of 5 columns, 3 belong to a colour that
        // starts at column 0 and 2 to one that starts at column 1.
        VisitSerpentine((width - first.m_x + 1) / 2, (height - first.m_y + 1) / 2, [&](int column, int row) {
            const std::int64_t dx = 2 * column - center.m_x;
            const std::int64_t dy = 2 * row - center.m_y;
            const std::int64_t square = dx * dx + dy * dy;
            visit(raw[std::size_t(first.m_y + 2 * row) * width + first.m_x + 2 * column], square,
                  tracker.MoveTo(square));
        });
    }

    std::int64_t GetSquaredCornerDistance() const {
        return std::int64_t{center.m_x} * center.m_x + std::int64_t{center.m_y} * center.m_y;
    }
};

std::int32_t MaxRadius(std::int32_t width, std::int32_t height) {
    // Takes the larger half of an odd side. A capture of 4000 by 3000 gives 2500.
    return static_cast<std::int32_t>(std::hypot(width - width / 2, height - height / 2));
}

// All are 0 when the rings don't reach the corners.
std::vector<std::int64_t> AccumulateRadialMeans(const ColorPlane& plane, std::int32_t limits) {
    std::vector<std::int64_t> means(limits);
    if (limits < 2 || plane.GetSquaredCornerDistance() > GetSquaredRingLimit(limits - 1)) return means;
    std::vector<std::int64_t> counts(limits);
    plane.VisitRings(limits, [&](std::uint16_t pixel, std::int64_t, std::int32_t ring) {
        means[ring] += pixel;
        ++counts[ring];
    });
    // A ring without pixels stays at 0. The last entry is never visited, and CorrectRadially takes
    // its 0 as the end of the profile.
    for (std::int32_t ring = 0; ring < limits; ++ring)
        means[ring] /= std::max<std::int64_t>(counts[ring], 1);
    return means;
}

// Interpolates the profile linearly in the squared distance.
void CorrectRadially(const ColorPlane& plane, const std::vector<std::int64_t>& profile) {
    // The outermost ring has no neighbour to fall to, and goes on as the one before it.
    std::int64_t slope = 1;
    plane.VisitRings(std::ssize(profile), [&](std::uint16_t& pixel, std::int64_t square, std::int32_t ring) {
        if (profile[ring + 1] != 0) slope = profile[ring + 1] - profile[ring];
        const std::int64_t inner = GetSquaredRingLimit(ring);
        const std::int64_t level =
            profile[ring] + (square - inner) * slope / (GetSquaredRingLimit(ring + 1) - inner);
        // profile[0] / level is the gain: with 256 at the centre, a level of 128 doubles the
        // pixel. The floor of 1 keeps a level of 0 or less out of the division.
        pixel = static_cast<std::uint16_t>(
            std::min<std::int64_t>(pixel * profile[0] / std::max<std::int64_t>(level, 1), 65535));
    });
}

std::string ListCenters(const char* title, const std::array<std::int32_t, 4>& centers, std::int32_t origin) {
    // An origin of 0 lists the coordinates themselves, the middle of the capture their deviations.
    std::string line = title;
    for (const std::int32_t center : centers)
        line += StringPrintf("\t%d", center - origin);
    return line + "\n";
}

}  // namespace

CVignettingAnalysis::CVignettingAnalysis(const CFileSpec* capture) {
    if (capture) m_FileSpec = *capture;
}

// Changes the caller's samples. The colours occupy separate pixels, so correcting one leaves the
// means of the next untouched.
std::string CVignettingAnalysis::Analyse(std::span<std::uint16_t> raw, std::int32_t width) {
    const auto height = width > 0 ? static_cast<std::int32_t>(raw.size() / width) : 0;
    const CXPoint middle(width / 2, height / 2);
    m_anCenterX.fill(middle.m_x);
    m_anCenterY.fill(middle.m_y);
    // 0 for a capture whose half diagonal is below one ring width; the profiles are then empty,
    // and the report's table has no rows.
    const std::int32_t limits = 2 * (MaxRadius(width, height) / kVignettingRingWidth);

    std::array<Profile, 4> profiles;
    for (std::int32_t position = 0; position < 4; ++position) {
        const ColorPlane plane{raw,
                               width,
                               height,
                               {1 - position % 2, 1 - position / 2},
                               {m_anCenterX[position], m_anCenterY[position]}};
        Profile& profile = profiles[position] = AccumulateRadialMeans(plane, limits);
        // Copied because the loop below overwrites profile[0] with 256. A centre mean of 2000
        // turns a level of 1500 into 192. A mean of 0 leaves the colour uncorrected.
        const std::int64_t centerMean = profile.empty() ? 0 : profile[0];
        for (std::int64_t& level : profile)
            level = centerMean > 0 ? level * kProfileUnit / centerMean : 0;
        if (centerMean > 0) CorrectRadially(plane, profile);
    }
    std::string report = MakeReport(profiles, middle);
    WriteReport(report);
    return report;
}

std::string CVignettingAnalysis::MakeReport(const std::array<Profile, 4>& profiles,
                                            const CXPoint& middle) const {
    std::string report = "Bayer\tRed\tRedGreen\tBlueGreen\tBlue\n";
    report += ListCenters("Center X", m_anCenterX, 0) + ListCenters("Center Y", m_anCenterY, 0);
    report += ListCenters("Center  deviation X", m_anCenterX, middle.m_x);
    report += ListCenters("Center  deviation Y", m_anCenterY, middle.m_y);
    report += "\nRadius\tRed\tRedGreen\tBlueGreen\tBlue\n";
    // The last column compares with a known lens.
    VignettingEntry known;
    LookupVignettingEntry({.lens = 1, .focalLength = 0, .aperture = 28}, known);
    for (std::int32_t ring = 0; ring < std::ssize(profiles[0]); ++ring) {
        report += std::to_string(ring * kVignettingRingWidth);
        for (const Profile& profile : profiles)
            report += "\t" + std::to_string(profile[ring]);
        // The known entry holds gains, so its reciprocal is what compares with a level: a gain of
        // 2 gives 128. The column stays out where the capture has more rings than the entry.
        if (ring < kVignettingLimits)
            report += "\t" + std::to_string(kProfileUnit * kVignettingUnitGain / known.base[ring]);
        report += "\n";
    }
    return report;
}

void CVignettingAnalysis::WriteReport(const std::string& report) const {
    std::string name = m_FileSpec.GetName();
    if (name.empty()) return;
    // Drops an ending of three characters: shot.raw becomes shot.txt, but shot.tiff becomes
    // shot.tiff.txt.
    if (name.size() > 4 && name[name.size() - 4] == '.') name.resize(name.size() - 4);
    CFileSpec file = m_FileSpec;
    file.SetName(name + ".txt");
    WriteDumpFileAt(file, report);
}

// Slides a square over the pixels in even columns and rows, which are of one colour. A capture
// below 130 by 130 has no room for it and gives nothing.
std::optional<CXPoint> FindBrightestWindow(std::span<const std::uint16_t> raw, std::int32_t width) {
    // In pixels of one colour.
    constexpr std::int32_t kSide = 65;
    constexpr std::int32_t kReach = kSide / 2;
    const std::int32_t columns = width / 2;
    const auto rows = width > 0 ? static_cast<std::int32_t>(raw.size() / width / 2) : 0;
    if (columns < kSide || rows < kSide) return std::nullopt;

    // A box filter of running sums: first down the columns, then along them.
    std::vector<std::int32_t> columnSums(columns);
    const auto addRow = [&](std::int32_t row, std::int32_t sign) {
        for (std::int32_t column = 0; column < columns; ++column)
            columnSums[column] += sign * raw[2 * (std::size_t(row) * width + column)];
    };
    const auto sumFirstWindow = [&] { return std::reduce(columnSums.begin(), columnSums.begin() + kSide); };
    for (std::int32_t row = 0; row < kSide; ++row)
        addRow(row, 1);
    // 32 bits are enough: 65 * 65 samples of 65535 add up to 276,885,375.
    std::int32_t largest = sumFirstWindow();
    CXPoint best(kSide, kSide);
    for (std::int32_t row = kReach + 1; row + kReach < rows; ++row) {
        // Adding the row that enters and taking off the one that leaves spares summing the window
        // anew. At row 33, row 65 enters and row 0 leaves.
        addRow(row + kReach, 1);
        addRow(row - kReach - 1, -1);
        std::int32_t sum = sumFirstWindow();
        for (std::int32_t column = kReach + 1; column + kReach < columns; ++column) {
            sum += columnSums[column + kReach] - columnSums[column - kReach - 1];
            // Of two equal windows the earlier one is kept.
            if (sum <= largest) continue;
            largest = sum;
            best.Set(2 * column, 2 * (row + 1));
        }
    }
    return best;
}
