/*
 * Finds pixels around which green alone varies strongly and gives them the window's hue at the
 * brightness of their own green. BeginRow places the gradient window at the first column that has
 * a full window, and AdvancePixel moves it on, so columns must not go back within a row. Judge
 * tries the gradient test first and the correlation test only if that one fails; both lead to
 * WriteRatioColour. The position that AdvancePixel reaches is shared: the writer and the second
 * test read their samples from there, not from an argument.
 */
#include "engine/rawprocessing/interpolation/adaptive/green_detail_guard.h"

#include "engine/rawprocessing/interpolation/interpolate_cfa.h"

namespace {

constexpr std::int32_t kHalf = WindowSums::kHalf;
constexpr std::int64_t kChannelSamples = WindowSums::kCount;
constexpr std::int64_t kGreenSamples = 2 * kChannelSamples;

}  // namespace

void CGreenDetailGuard::BeginRow(std::int32_t row) {
    m_row = row;
    m_column = kHalf;
    m_rowActive = row >= kHalf && row < m_pass.m_nHeight - kHalf && m_pass.m_nWidth > 2 * kHalf;
    if (m_rowActive) m_gradients.Begin(m_pass.Raw(0, row - kHalf), 1, m_pass.m_nSourcePitch, 0, row - kHalf);
}

bool CGreenDetailGuard::AdvancePixel(std::int32_t column) {
    if (!m_rowActive || column < kHalf || column >= m_pass.m_nWidth - kHalf) return false;
    // Catches up on columns that were passed over. Nothing moves at column kHalf, where BeginRow
    // has already placed the gradients.
    for (; m_column < column; ++m_column) {
        m_gradients.Advance();
    }
    return true;
}

// Compares each colour's mean gradient with its level, in thousandths.
bool CGreenDetailGuard::IsGreenDetail(const WindowSums& window) const {
    constexpr std::int64_t greenLimit = 200;
    constexpr std::int64_t marginLimit = 50;
    constexpr std::int64_t knee = 2000 * kGreenSamples;
    const std::int64_t greenSum = window.GreenSum();
    // These sums are divisors below.
    if (greenSum == 0 || window.sums[0] == 0 || window.sums[3] == 0) return false;
    // Above a mean of 2000 only half of the excess counts: a mean of 4000 is taken as 3000, so
    // bright green passes the limit with a smaller relative gradient.
    const std::int64_t level = greenSum <= knee ? greenSum : knee + (greenSum - knee) / 2;
    const std::int64_t green =
        1000 * kGreenSamples * m_gradients.Green() / (level * CGradientWindow::kGreenPairs);
    if (green <= greenLimit) return false;
    const auto relative = [](std::int64_t gradients, std::int64_t sum) {
        return 1000 * kChannelSamples * gradients / (sum * CGradientWindow::kColorPairs);
    };
    // Green must exceed the stronger of red and blue. With 250 for green, 190 for red and 120 for
    // blue, the difference of 60 is enough; with 210 for red it is not.
    return green - std::max(relative(m_gradients.Red(), window.sums[0]),
                            relative(m_gradients.Blue(), window.sums[3])) >
           marginLimit;
}

void CGreenDetailGuard::WriteRatioColour(const WindowSums& window, std::uint16_t* pixel) const {
    // Without the kernels their option bit asks to mark such pixels for inspection.
    constexpr std::uint16_t marker[] = {0, kSaturated, 0};
    if (m_pass.m_nOptions & kBandKernels) return CopyPixel(marker, pixel);
    const std::uint16_t* const raw = m_pass.Raw(m_column, m_row);
    const std::ptrdiff_t pitch = m_pass.m_nSourcePitch;
    // At a red or blue site the green lies on a diagonal lattice. From the left neighbour, the two
    // steps lead to the sample below and the one above, and both together to the right one.
    const std::int64_t green =
        IsGreenSite(m_column, m_row) ? *raw : CubicMidpoint2DPlane(raw - 1, pitch + 1, 1 - pitch);
    // At least 1, as it divides. A green of 1200 with means of 1000 for green and 500 for red
    // gives a red of 600 before the gain.
    const std::int64_t greenMean = std::max<std::int64_t>(window.GreenSum() / kGreenSamples, 1);
    pixel[kRedChannel] = m_pass.Balance(green * (window.sums[0] / kChannelSamples) / greenMean, kRedChannel);
    pixel[kGreenChannel] = m_pass.Balance(green, kGreenChannel);
    pixel[kBlueChannel] =
        m_pass.Balance(green * (window.sums[3] / kChannelSamples) / greenMean, kBlueChannel);
}

bool CGreenDetailGuard::Judge(std::int32_t column, const WindowSums& window, std::uint16_t* pixel) {
    if (column <= kHalf || !AdvancePixel(column)) return false;
    if (IsGreenDetail(window)) {
        WriteRatioColour(window, pixel);
        return true;
    }
    const std::int64_t sum = window.sums[1];
    // IsGreenDetail also returns false for empty sums, so they have to be ruled out again before
    // the division.
    if (sum == 0 || window.sums[0] == 0 || window.sums[3] == 0) return false;
    const std::int64_t variance =
        (window.squares[1] / sum * kChannelSamples << 2 * WindowSums::kShift) - (sum << WindowSums::kShift);
    if (variance >= sum / 20 || !IsAntiCorrelated()) return false;
    // Green keeps its sums, so only the red and blue shares of the hue rise.
    WindowSums brighter = window;
    brighter.sums[0] = SumBrighterSamples(0, window.sums[0]);
    brighter.sums[3] = SumBrighterSamples(3, window.sums[3]);
    WriteRatioColour(brighter, pixel);
    return true;
}

// Whether the samples of the pixel's colour are bright where their direct neighbours are dark.
bool CGreenDetailGuard::IsAntiCorrelated() const {
    const std::ptrdiff_t pitch = m_pass.m_nSourcePitch;
    std::int64_t ownSum = 0;
    std::int64_t neighborSum = 0;
    std::int64_t products = 0;
    // The neighbours reach one sample beyond the window on the right and at the bottom. The limits
    // in BeginRow and AdvancePixel keep them inside the pass area. Dividing by 32 keeps a product
    // below 2^22.
    for (std::int32_t dy = 1 - kHalf; dy < kHalf; dy += 2) {
        for (std::int32_t dx = 1 - kHalf; dx < kHalf; dx += 2) {
            const std::uint16_t* const p = m_pass.Raw(m_column + dx, m_row + dy);
            const std::int32_t own = *p / 32;
            const std::int32_t neighbors = (p[-1] + p[1] + p[-pitch] + p[pitch]) / 128;
            ownSum += own;
            neighborSum += neighbors;
            products += own * neighbors;
        }
    }
    // A negative covariance, without dividing twice. For two samples of 10 and 20 with neighbours
    // of 20 and 10, the products give 400, less than 30 * 30 / 2 = 450.
    return products < ownSum * neighborSum / kChannelSamples;
}

// Of those at or above the window's mean, scaled to the window's sample count. The largest always qualifies.
std::uint32_t CGreenDetailGuard::SumBrighterSamples(int site, std::uint32_t sum) const {
    const std::int32_t left = m_column - kHalf;
    const std::int32_t top = m_row - kHalf;
    std::uint32_t brighter = 0;
    std::uint32_t count = 0;
    // Starts at the first row and column with the parity of the site's lowest bit. One bit serves
    // both axes only for sites 0 and 3: from top 3, site 0 starts at row 4.
    for (std::int32_t y = top + ((top ^ site) & 1); y < top + 2 * kHalf; y += 2) {
        for (std::int32_t x = left + ((left ^ site) & 1); x < left + 2 * kHalf; x += 2) {
            const std::uint32_t sample = *m_pass.Raw(x, y);
            if (sample < sum / kChannelSamples) continue;
            brighter += sample;
            ++count;
        }
    }
    return static_cast<std::uint32_t>(brighter * kChannelSamples / count);
}
