// Draws what the patch search found into the capture.
#include "engine/spare/chart_search/chart_patches.h"

namespace {

constexpr std::uint16_t kBlack = 0;
constexpr std::uint16_t kWhite = 65535;
constexpr ChartPoint kDigitBox{8, 12};

// Clips everything to the picture.
struct Canvas {
    std::span<std::uint16_t> image;
    // In pixels, not bytes.
    int stride;

    void Line(ChartPoint point, ChartPoint step, int length, std::uint16_t value = kBlack) const {
        for (; length > 0; --length, point = point + step) {
            // A negative coordinate gives a meaningless index, which the test below refuses before
            // it is used. Testing x against the stride keeps a line from running on into the next
            // row.
            const std::size_t index = std::size_t(point.y) * stride + point.x;
            if (point.x >= 0 && point.x < stride && point.y >= 0 && index < image.size())
                image[index] = value;
        }
    }

    // An edge leaves out its end point, which the next edge draws, so the square spans side + 1
    // pixels.
    void Square(ChartPoint corner, int side) const {
        ChartPoint step{1, 0};
        for (int edge = 0; edge < 4; ++edge, corner = corner + side * step, step = step.Turned())
            Line(corner, step, side);
    }

    // The digit must be 0 to 9, as it indexes the table. The white box comes first, so that the
    // segments lie on top of it.
    void Digit(ChartPoint corner, int digit) const {
        struct Segment {
            ChartPoint start;
            ChartPoint step;
        };
        // The segments a to g of a seven-segment display, and those that each digit lights.
        static constexpr Segment kSegments[] = {{{1, 1}, {1, 0}}, {{5, 1}, {0, 1}}, {{5, 5}, {0, 1}},
                                                {{1, 9}, {1, 0}}, {{1, 5}, {0, 1}}, {{1, 1}, {0, 1}},
                                                {{1, 5}, {1, 0}}};
        static constexpr int kLit[] = {0x3F, 0x06, 0x5B, 0x4F, 0x66, 0x6D, 0x7D, 0x07, 0x7F, 0x6F};
        for (int y = 0; y < kDigitBox.y; ++y)
            Line(corner + ChartPoint{0, y}, {1, 0}, kDigitBox.x, kWhite);
        for (int i = 0; i < 7; ++i) {
            if (kLit[digit] & (1 << i)) Line(corner + kSegments[i].start, kSegments[i].step, 5);
        }
    }

    void Flags(ChartPoint corner, int side, int flags) const {
        // Two lines side by side make each diagonal thicker.
        for (int x = 0; x < 2; ++x) {
            if (flags & ChartPatch::kWhite) Line(corner + ChartPoint{x, 0}, {1, 1}, side);
            if (flags & ChartPatch::kNeutral) Line(corner + ChartPoint{side - x, 0}, {-1, 1}, side);
        }
        // Ticks point outward, where the diagonals can't hide them.
        ChartPoint along{1, 0};
        for (int point = 0; point < 4; ++point, corner = corner + side * along, along = along.Turned()) {
            // A long tick stands for an accepted patch, a short one for a patch that was only
            // examined.
            if (flags & ChartPatch::ExaminedFor(point))
                Line(corner, -along - along.Turned(), flags & ChartPatch::AcceptedFor(point) ? 8 : 4);
        }
    }
};

}  // namespace

void CChartPatches::DrawPatchOverlay(std::span<std::uint16_t> image, int stride) const {
    if (m_grid.GetCellSize() < 3) return;
    const Canvas canvas{image, stride};
    int index = 0;
    for (const ChartPatch& patch : m_patches) {
        const ChartPoint corner = m_grid.ToPixels(patch.corner);
        // Four cells of 8 pixels cover 32 pixels, so a side of 31 ends the outline on the patch's
        // last pixel.
        const int side = patch.size * m_grid.GetCellSize() - 1;
        canvas.Square(corner, side);
        canvas.Square(corner + ChartPoint{1, 1}, side - 2);
        canvas.Flags(corner, side, patch.flags);
        // Centres three digits: a side of 31 puts the box at (31 - 24) / 2 = 3 and (31 - 12) / 2 =
        // 9. In a small patch the offset is negative, and the digits reach over its edge.
        ChartPoint box = corner + ChartPoint{side - 3 * kDigitBox.x, side - kDigitBox.y} / 2;
        for (int place = 100; place > 0; place /= 10, box.x += kDigitBox.x)
            canvas.Digit(box, index / place % 10);
        ++index;
    }
}
