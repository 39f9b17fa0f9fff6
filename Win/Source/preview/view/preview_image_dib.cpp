/*
 * Converts positions between the upright image and its turned view, and copies, resamples and
 * draws the preview's pixels. Resample sends each target column and row through the upright image
 * into the source, which gives two tables of byte offsets; the sum of a row's and a column's
 * offset is the address of a source pixel. DrawWhole locks the picture's mutex itself, whereas
 * Resample and CopyRectFrom leave locking to their callers.
 */
#include "Win/Source/preview/view/preview_image_dib.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/preview/diagnostics/off_screen_param_window.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/view/view_resources.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/threads/parallel_for.h"
#include "engine/imagemodel/image_description.h"

namespace {

// Of 255: how bright the image stays outside the crop.
constexpr std::uint8_t kMaskBrightness = 100;
constexpr int kRowsPerTask = 128;
constexpr std::size_t kColumnsPerStrip = 64;

// Each quarter turn moves (x, y) to (1 - y, x), so the top left corner (0, 0) goes to the top
// right (1, 0). Zero or negative degrees change nothing.
void TurnClockwise(double& x, double& y, int degrees) {
    for (; degrees > 0; degrees -= 90)
        x = 1 - std::exchange(y, x);
}

// For each column (or row) of the target, what it adds to the address of the nearest source pixel. Each axis
// of the target runs along one axis of the source, whichever way the two are turned.
std::vector<std::size_t> MapAxis(const CPreviewImageDIB& target, const CPreviewImageDIB& source,
                                 bool columns) {
    // When just one of the two pictures lies sideways, a target column runs along the source's
    // height, and its step is a whole row of bytes.
    const bool crossed = target.GetOrientation().IsSideways() != source.GetOrientation().IsSideways();
    const bool alongX = columns != crossed;
    const int sourceLength = alongX ? source.GetWidth() : source.GetHeight();
    const std::size_t step = alongX ? CImageDIB::kPixelBytes : source.GetRowBytes();

    std::vector<std::size_t> offsets(columns ? target.GetWidth() : target.GetHeight());
    for (std::size_t i = 0; i < offsets.size(); ++i) {
        // The half takes the pixel's centre. With 4 target columns over 8 source columns, column 1
        // is at 0.375 and reads source column 3, or column 5 if only the target is mirrored. Both
        // coordinates get the value because a turn may swap them, and only the one along the
        // source's axis is used.
        double x = (static_cast<double>(i) + 0.5) / static_cast<double>(offsets.size());
        double y = x;
        target.GetOrientation().ToImage(x, y);
        source.GetOrientation().ToView(x, y);
        offsets[i] = step * std::min(static_cast<int>((alongX ? x : y) * sourceLength), sourceLength - 1);
    }
    return offsets;
}

void GatherPixels(const std::uint8_t* from, std::span<const std::size_t> offsets, std::uint8_t* to) {
    for (const std::size_t offset : offsets) {
        std::memcpy(to, from + offset, CImageDIB::kPixelBytes);
        to += CImageDIB::kPixelBytes;
    }
}

}  // namespace

Orientation Orientation::Current() {
    const CImageDescription* description = GetImageDescription();
    return description ? Orientation{description->GetRotation(), description->GetMirror()} : Orientation{};
}

void Orientation::ToView(double& x, double& y) const {
    if (mirror) x = 1 - x;
    TurnClockwise(x, y, rotation);
}

// Undoes ToView in reverse order: the turn first, completed to a full circle (90 needs another
// 270), then the mirroring.
void Orientation::ToImage(double& x, double& y) const {
    TurnClockwise(x, y, (360 - rotation) % 360);
    if (mirror) x = 1 - x;
}

void CPreviewImageDIB::Resample(const CPreviewImageDIB& source) {
    if (!HasBits() || !source.HasBits()) return;
    const std::vector<std::size_t> columns = MapAxis(*this, source, true);
    const std::vector<std::size_t> rows = MapAxis(*this, source, false);
    // A quarter turn reads down the source's columns, which only narrow strips keep in the cache.
    const bool crossed = m_orientation.IsSideways() != source.m_orientation.IsSideways();
    // With 200 columns a crossed copy goes in strips of 64, 64, 64 and 8; otherwise one strip
    // covers the whole row.
    const std::size_t strip = crossed ? kColumnsPerStrip : columns.size();
    // Each task writes only its own rows of the target, so the tasks need no lock among
    // themselves.
    ParallelFor(0, GetHeight(), kRowsPerTask, [&](int first, int end) {
        for (std::size_t left = 0; left < columns.size(); left += strip) {
            const auto part = std::span(columns).subspan(left, std::min(strip, columns.size() - left));
            for (int row = first; row < end; ++row)
                GatherPixels(source.GetBits() + rows[row], part,
                             GetBits() + std::size_t{GetRowBytes()} * row + kPixelBytes * left);
        }
    });
}

void CPreviewImageDIB::CopyRectFrom(const CImageDIB& source, const CRect& rect) {
    // One byte offset serves both pictures, which is why their sizes must agree.
    if (source.GetSize() != GetSize() || !HasBits() || !source.HasBits()) return;
    const CRect part = rect & GetRect();
    for (int row = part.top; row < part.bottom; ++row) {
        const std::size_t start = std::size_t{GetRowBytes()} * row + std::size_t{kPixelBytes} * part.left;
        std::memcpy(GetBits() + start, source.GetBits() + start, std::size_t{kPixelBytes} * part.Width());
    }
}

void CPreviewImageDIB::DrawWhole(CDC& dc, const CRect& display, const CRect& crop) {
    const CSingleLock lock(&GetMutex(), true);
    const CPreferencesPC* preferences = GetApp() ? GetApp()->GetPreferences() : nullptr;
    // Without a mask, a crop or preferences the picture is drawn plain.
    if (!m_hasCropMask || crop.IsRectEmpty() || !preferences) {
        Draw(&dc, display, GetRect());
        return;
    }
    DrawCropMask(kMaskBrightness, crop, &dc, display, GetRect(), display,
                 preferences->GetCropMaskTransparency(), ToScreenColour(preferences->GetCropMaskColor()));
}

void CPreviewImageDIB::OnSizeChanged() {
    RefreshOffScreenParamWindow();
}
