/*
 * Draws one cell at a time: background, thumbnail, label, badges and frame, in that order on the
 * screen. ReadThumbnail fills the shared bitmap and DrawThumbnail draws what it holds, so the two
 * must follow each other for the same image. DrawIcon asks for cached thumbnails of files only and
 * reports what is lacking, so that the caller can have it read and paint again. PrintIcon has no
 * second chance and therefore lets the file be read at once.
 */
#include "Win/Source/browser/viewer/icon_painter.h"

#include <algorithm>
#include <cmath>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/viewer/icon_grid.h"
#include "Win/Source/preview/view/view_resources.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/look.h"
#include "platform/window/drawing/pixel_ratio.h"

namespace {

constexpr int kApprovedBitmap = 536;
constexpr int kCurrentBitmap = 136;
constexpr int kTransferredBitmap = 388;
// A cell is 32 pixels higher than the square of its thumbnail, so a label of 16 fits above and
// below it.
constexpr int kLabelHeight = 16;
constexpr int kLabelTenthsOfPoint = 80;
constexpr std::uint8_t kOutsideCropBrightness = 100;
constexpr COLORREF kInk = RGB(0, 0, 0);

// Scales the edges and not the width, so that rectangles which share an edge still share it after
// the fractions are cut off.
CRect Scaled(const CRect& rect, double scale) {
    const auto scaled = [scale](int length) { return static_cast<int>(length * scale); };
    return {scaled(rect.left), scaled(rect.top), scaled(rect.right), scaled(rect.bottom)};
}

// Centred in the whole cell.
CRect FitThumbnail(CSize thumbnail, const IconCell& cell) {
    // The longer side becomes the edge and the other follows in proportion: 300 x 200 with an edge
    // of 150 gives 150 x 100. The longer side must not be 0, which ReadThumbnail ensures by
    // refusing empty thumbnails.
    const int edge = CIconGrid::GetThumbnailEdge(cell.size);
    const int longer = std::max(thumbnail.cx, thumbnail.cy);
    const CSize size(thumbnail.cx * edge / longer, thumbnail.cy * edge / longer);
    return {CPoint(cell.rect.left + (cell.rect.Width() - size.cx) / 2,
                   cell.rect.top + (cell.rect.Height() - size.cy) / 2),
            size};
}

// Where the crop lies in a thumbnail of that size; empty when nothing is cut off, and while it isn't known.
CRect MapCrop(const CRawImageFile& image, CSize size) {
    const PicturePart part = image.GetThumbnailCrop().value_or(PicturePart());
    const auto x = [&](float fraction) { return static_cast<int>(std::lround(fraction * size.cx)); };
    const auto y = [&](float fraction) { return static_cast<int>(std::lround(fraction * size.cy)); };
    // Relative to the thumbnail's own corner. In a width of 150, a crop from 0.1 to 0.9 runs from
    // 15 to 135.
    const CRect crop(x(part.left), y(part.top), x(part.right), y(part.bottom));
    // Compared after rounding, so a crop that takes off less than half a pixel on each side counts
    // as none.
    return crop.Size() == size ? CRect() : crop;
}

void DrawFrame(CDC& dc, const CRect& rect, COLORREF colour) {
    const CBrush brush(colour);
    dc.FrameRect(rect, &brush);
}

// Each tenth adds 2 * stretch pixels: at a stretch of 1, five tenths fill 10 of the bar's 20
// pixels. A negative value leaves just a frame in the disabled colour.
void DrawProcessingBar(CDC& dc, int tenths, const IconCell& cell) {
    const int stretch = static_cast<int>(cell.size) + 1;
    const CRect bar = CRect(4, 4, 24 * stretch, 10) + cell.rect.TopLeft();
    if (tenths < 0) return DrawFrame(dc, bar, Look::kTextDisabled);
    dc.FillSolidRect(bar, Look::kField);
    dc.FillSolidRect({bar.left, bar.top, bar.left + 2 * stretch * tenths, bar.bottom}, Look::kAccentLight);
    DrawFrame(dc, bar, Look::kHandle);
}

}  // namespace

// Buffer and bitmap are made once for the largest thumbnail. Edges passed to ReadThumbnail must
// not exceed kThumbnailSide.
CIconPainter::CIconPainter() : m_ThumbnailBuffer(kThumbnailBytes) {
    m_IconDIB.Create(kThumbnailSide, kThumbnailSide);
}

// At a pixel ratio of 2 a medium thumbnail already wants the full side; a large one would want
// twice that and is held to the side.
int CIconPainter::GetWantedEdge(IconSize size) {
    return std::min(static_cast<int>(CIconGrid::GetThumbnailEdge(size) * GetScreenPixelRatio()),
                    kThumbnailSide);
}

bool CIconPainter::DrawIcon(CDC& dc, CRawImageFile& image, const IconCell& cell) {
    const bool selected = image.IsSelected();
    // Covers the whole cell, so it has to come before everything else.
    dc.FillSolidRect(cell.rect, selected ? Look::kAccent : Look::kPanel);
    // An image inside a back has its thumbnail in memory. Painting reads no file.
    const bool isInMemory = image.GetFileKind() == RawFileKind::kBackImage;
    const Thumbnail thumbnail = ReadThumbnail(image, GetWantedEdge(cell.size), !isInMemory);
    if (thumbnail == Thumbnail::kRead) DrawThumbnail(dc, image, cell);
    DrawIconLabel(dc, image, cell, selected ? Look::kTextOnAccent : Look::kText);
    DrawBadges(dc, image, cell);
    DrawFrame(dc, cell.rect, selected ? Look::kAccentLight : Look::kLine);
    // The thumbnail may be there while its crop is still unknown. It is then drawn without the
    // mask, and the result asks for another read.
    const bool lacksCrop = cell.showsCropMask && !isInMemory && !image.GetThumbnailCrop();
    // A failed read counts as finished; otherwise a damaged file would be queued again with each
    // painting.
    return thumbnail != Thumbnail::kNotCached && !lacksCrop;
}

void CIconPainter::PrintIcon(CDC& dc, CRawImageFile& image, const IconCell& cell) {
    // The largest thumbnail is taken whatever the cell's size, as paper has more pixels to fill
    // than the screen.
    if (ReadThumbnail(image, kThumbnailSide, false) == Thumbnail::kRead) DrawThumbnail(dc, image, cell);
    DrawIconLabel(dc, image, cell, kInk);
    DrawFrame(dc, Scaled(cell.rect, cell.scale), kInk);
}

// Into the bitmap. A failure is only logged: a box would come again with each painting.
CIconPainter::Thumbnail CIconPainter::ReadThumbnail(CRawImageFile& image, int edge, bool cachedOnly) try {
    // Both go in as the limit and come back as the size of the thumbnail.
    std::int32_t width = edge;
    std::int32_t height = edge;
    const RawFileStatus status =
        image.GetThumbnailImage(width, height, m_ThumbnailBuffer, cachedOnly, GetApp()->GetColorManager());
    // Kept apart from a failure, because only this result leads to a later read.
    if (status == RawFileStatus::kNotCached) return Thumbnail::kNotCached;
    // The copy comes last in the chain, so the bitmap is touched only after a good status and with
    // a size above 0.
    const bool isRead =
        status == RawFileStatus::kOK && width > 0 && height > 0 &&
        m_IconDIB.CopyFrom(m_ThumbnailBuffer, CImageDIB::PixelOrder::RedGreenBlue, {0, 0, width, height});
    return isRead ? Thumbnail::kRead : Thumbnail::kFailed;
} catch (const std::exception& failure) {
    DebugLog(kDebugLogIconViewer, "No thumbnail of %s: %s\n", image.GetBaseName().c_str(), failure.what());
    return Thumbnail::kFailed;
}

void CIconPainter::DrawThumbnail(CDC& dc, const CRawImageFile& image, const IconCell& cell) {
    const CRect place = Scaled(FitThumbnail(m_IconDIB.GetSize(), cell), cell.scale);
    // Mapped to the scaled size, so on paper the crop is in the printer's pixels like `place`.
    const CRect crop = cell.showsCropMask ? MapCrop(image, place.Size()) : CRect();
    if (crop.IsRectEmpty()) {
        m_IconDIB.Draw(&dc, place, m_IconDIB.GetRect());
    } else {
        const CPreferencesPC& preferences = *GetApp()->GetPreferences();
        m_IconDIB.DrawCropMask(kOutsideCropBrightness, crop, &dc, place, m_IconDIB.GetRect(), place,
                               preferences.GetCropMaskTransparency(),
                               ToScreenColour(preferences.GetCropMaskColor()));
    }
    DrawFrame(dc, place, dc.IsPrinting() ? kInk : Look::kPhotoSurround);
}

void CIconPainter::DrawIconLabel(CDC& dc, const CRawImageFile& image, const IconCell& cell, COLORREF colour) {
    CFont font;
    // The size grows with the scale like the cell: 80 tenths of a point become 800 at scale 10.
    font.CreatePointFont(static_cast<int>(kLabelTenthsOfPoint * cell.scale), "Arial");
    // Undone at the end, which also deselects the font before it is destroyed.
    const int saved = dc.SaveDC();
    dc.SelectObject(&font);
    dc.SetBkMode(TRANSPARENT);
    dc.SetTextColor(colour);
    constexpr std::uint32_t centred = DT_CENTER | DT_VCENTER | DT_SINGLELINE | DT_NOPREFIX;

    const CRect& rect = cell.rect;
    // One pixel narrower on each side, to keep the name off the cell's frame.
    CRect band = Scaled({rect.left + 1, rect.bottom - kLabelHeight, rect.right - 1, rect.bottom}, cell.scale);
    // A long name keeps its number, by which pictures are ordered.
    dc.DrawText(image.GetBaseName().c_str(), &band, centred | DT_PATH_ELLIPSIS);

    const bool isCapture = image.GetSourceKind() == RawSourceKind::kCameraCapture;
    // A cell from a bank shows 1, a camera capture its own count. Other images give 0, which is
    // not drawn.
    const int shots = cell.isFromBank ? 1 : isCapture ? image.GetShotCount() : 0;
    band = Scaled({rect.left, rect.top, rect.right, rect.top + kLabelHeight}, cell.scale);
    if (shots > 0) dc.DrawText(std::to_string(shots).c_str(), &band, centred);
    dc.RestoreDC(saved);
}

void CIconPainter::DrawBadges(CDC& dc, const CRawImageFile& image, const IconCell& cell) {
    // The first badge stands for all three, as they are loaded together.
    if (!m_ApprovedBadge) {
        m_ApprovedBadge.LoadBitmap(kApprovedBitmap);
        m_CurrentBadge.LoadBitmap(kCurrentBitmap);
        m_TransferredBadge.LoadBitmap(kTransferredBitmap);
    }
    if (image.IsApproved()) dc.DrawBitmap({cell.rect.left + 3, cell.rect.bottom - 29}, &m_ApprovedBadge);
    if (cell.isCurrent) dc.DrawBitmap({cell.rect.right - 18, cell.rect.top}, &m_CurrentBadge);
    DrawStatusBadge(dc, image, cell);
}

void CIconPainter::DrawStatusBadge(CDC& dc, const CRawImageFile& image, const IconCell& cell) {
    // 4, 8 or 16 pixels from the left, for a small, medium or large cell.
    const int indent = static_cast<int>(16 * CIconGrid::GetScale(cell.size));
    if (cell.isTransferred) dc.DrawBitmap({cell.rect.left + indent, cell.rect.top}, &m_TransferredBadge);
    // The viewer marks cells as transferred only when they come from a bank, and the bar is for
    // the others, so the two do not meet at the cell's top left.
    if (!cell.isFromBank && image.IsUnprocessedCapture())
        DrawProcessingBar(dc, image.GetProcessingProgress(), cell);
}
