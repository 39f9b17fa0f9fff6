/*
 * Creates and keeps the pens, brushes, fonts, bitmaps and regions that device contexts draw with,
 * and translates them to Qt. Pens and brushes are plain values, and a font keeps its description
 * and builds a QFont on request. A bitmap holds a shared image and a region its own QRegion; both
 * may be absent, which the queries answer with null, false, an empty size or an error. New images
 * and regions go through SetPicture and SetQRegion, which replace the old object instead of
 * changing it.
 */
#include "platform/window/drawing/gdi_objects.h"

#include <QFont>
#include <QFontInfo>
#include <QFontMetricsF>
#include <QGuiApplication>
#include <QImage>
#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/window/drawing/dc_state.h"
#include "platform/window/drawing/picture_file.h"
#include "platform/window/native/qt_convert.h"

bool CPen::CreatePen(int style, int width, COLORREF colour) {
    m_style = style;
    // A width of 0 becomes 1, since the drawing of straight lines computes its rectangles from at
    // least one pixel.
    m_width = std::max(width, 1);
    m_colour = colour;
    return true;
}

bool CBrush::CreateSolidBrush(COLORREF colour) {
    // A brush that was hollow before would otherwise still be skipped by the fills.
    m_hollow = false;
    m_colour = colour;
    return true;
}

bool CFont::CreateFontIndirect(const LOGFONT& description) {
    // A new description is made, so whoever shares the former one keeps it unchanged.
    m_description = std::make_shared<LOGFONT>(description);
    return true;
}

bool CFont::CreatePointFont(int tenthsOfPoint, const char* faceName, const CDC* device) {
    const int pixelsPerInch = device ? device->GetDeviceCaps(LOGPIXELSY) : 96;
    LOGFONT description;
    // An inch has 720 tenths of a point: 90 at 96 pixels per inch gives 90 * 96 / 720 = 12. The
    // minus sign makes ToQFont take this as the size of the letters and not of the line.
    description.lfHeight = -static_cast<int>(std::lround(tenthsOfPoint * pixelsPerInch / 720.0));
    description.lfFaceName = faceName ? faceName : "";
    return CreateFontIndirect(description);
}

bool CFont::GetLogFont(LOGFONT* description) const {
    if (!m_description) return false;
    *description = *m_description;
    return true;
}

// Dialogs are laid out for the widths of Arial, for which every desktop has a
// substitute.
static QString GetFamily(const std::string& faceName) {
    static constexpr std::string_view dialogFonts[] = {
        "", "MS Sans Serif", "MS Shell Dlg", "MS Shell Dlg 2", "Tahoma", "Microsoft Sans Serif", "System"};
    // Whole names are compared, with upper and lower case; a name that is not in the list goes to
    // Qt as it is.
    return std::ranges::find(dialogFonts, faceName) != std::end(dialogFonts) ? "Arial" : ToQString(faceName);
}

QFont CFont::ToQFont() const {
    const LOGFONT description = m_description ? *m_description : LOGFONT();
    QFont font(GetFamily(description.lfFaceName));
    // A weight of 0 stands for the normal 400, and Qt accepts 1 to 1000.
    font.setWeight(
        static_cast<QFont::Weight>(std::clamp(description.lfWeight ? description.lfWeight : 400, 1, 1000)));
    font.setItalic(description.lfItalic);
    font.setUnderline(description.lfUnderline);
    font.setStrikeOut(description.lfStrikeOut);
    int pixels = description.lfHeight ? std::abs(description.lfHeight) : 11;
    // A positive height is that of the whole line, which Qt cannot set directly. The line is
    // measured at 100 pixels and scaled: if it is 115 high there, a wanted 23 gives 23 * 100 / 115
    // = 20.
    if (description.lfHeight > 0) {
        font.setPixelSize(100);
        pixels = static_cast<int>(std::lround(pixels * 100 / QFontMetricsF(font).height()));
    }
    // Qt refuses a pixel size of 0, which rounding a tiny height could produce.
    font.setPixelSize(std::max(pixels, 1));
    return font;
}

CBitmap::CBitmap() = default;
CBitmap::~CBitmap() = default;
CBitmap::CBitmap(CBitmap&&) noexcept = default;
CBitmap& CBitmap::operator=(CBitmap&&) noexcept = default;

bool CBitmap::CreateBitmap(int width, int height, int bitsPerPixel) {
    // The old picture goes first, so a failure leaves the bitmap empty.
    DeleteObject();
    if (width <= 0 || height <= 0) return false;
    QImage picture(width, height, QImage::Format_RGB32);
    if (picture.isNull()) return false;
    // A new QImage has undefined contents.
    picture.fill(Qt::black);
    SetPicture(picture);
    // Has to follow SetPicture, which resets the depth to 32. The image itself has 32 bits even
    // for a depth of 1.
    m_bitsPerPixel = bitsPerPixel == 1 ? 1 : 32;
    return true;
}

bool CBitmap::CreateCompatibleBitmap(const CDC* device, int width, int height) {
    const double ratio = device ? device->m_state->pixelRatio : 1;
    // Rounding up leaves no part of the wanted size uncovered: 21 at a ratio of 1.5 is 31.5 and
    // becomes 32 pixels.
    if (!CreateBitmap(static_cast<int>(std::ceil(width * ratio)), static_cast<int>(std::ceil(height * ratio)),
                      32))
        return false;
    m_picture->setDevicePixelRatio(ratio);
    return true;
}

// The caller writes straight into the image through `bits`, so the pointer is valid only as long
// as that image exists. On failure `bits` is not set.
bool CBitmap::CreateDIBSection(int width, int height, void** bits) {
    if (!CreateBitmap(width, height, 32)) return false;
    *bits = m_picture->bits();
    return true;
}

bool CBitmap::CreateFromSamples(CSize size, int channels, std::span<const std::uint8_t> samples) {
    DeleteObject();
    // Computed in the wide type, as the product could exceed an int. Rows follow each other
    // without padding: 10 by 4 pixels with 3 channels need 120 bytes.
    const qsizetype rowBytes = qsizetype{size.cx} * channels;
    if (size.cx <= 0 || size.cy <= 0 || std::ssize(samples) < rowBytes * size.cy) return false;
    const QImage::Format format = channels == 1   ? QImage::Format_Grayscale8
                                  : channels == 3 ? QImage::Format_RGB888
                                                  : QImage::Format_RGBA8888;
    // The inner QImage only refers to the samples. The conversion to another format makes the copy
    // that may outlive them.
    const QImage picture =
        QImage(samples.data(), size.cx, size.cy, rowBytes, format)
            .convertToFormat(channels == 4 ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
    if (!picture.isNull()) SetPicture(picture);
    return !picture.isNull();
}

// If there is no picture or turning fails, the bitmap keeps what it had.
bool CBitmap::Rotate(int degrees) {
    const QImage turned = m_picture ? m_picture->transformed(QTransform().rotate(degrees)) : QImage();
    if (!turned.isNull()) SetPicture(turned);
    return !turned.isNull();
}

const std::uint8_t* CBitmap::GetBits() const {
    return m_picture ? m_picture->constBits() : nullptr;
}

// Copies the picture only if the header matches it in physical pixels and asks for 32 bits.
// Returns the number of rows, or 0 if nothing was copied; `bits` must have room for all rows.
int CBitmap::GetDIBits(const BITMAPINFOHEADER& header, void* bits) const {
    const int height = std::abs(header.biHeight);
    if (!m_picture || !bits || header.biBitCount != 32) return 0;
    if (m_picture->width() != header.biWidth || m_picture->height() != height) return 0;
    const QImage pixels = m_picture->convertToFormat(QImage::Format_RGB32);
    const std::size_t rowBytes = static_cast<std::size_t>(header.biWidth) * 4;
    for (int y = 0; y < height; ++y) {
        // A positive height means that the bottom row comes first: of 3 rows, row 0 of the picture
        // goes to place 2. A negative one keeps the order.
        const int row = header.biHeight > 0 ? height - 1 - y : y;
        std::memcpy(static_cast<std::uint8_t*>(bits) + rowBytes * static_cast<std::size_t>(row),
                    pixels.scanLine(y), rowBytes);
    }
    return height;
}

bool CBitmap::LoadBitmap(int resourceId) {
    // Numbered pictures are found by their decimal number, so 128 looks for "128".
    return LoadBitmap(std::to_string(resourceId).c_str());
}

bool CBitmap::LoadBitmap(const char* resourceName) {
    DeleteObject();
    const PictureFile file = PictureFile::Find("bitmaps", resourceName);
    if (file.IsEmpty()) return false;
    // Rendered with the pixel ratio of the application, or 1 if no application object exists yet.
    SetPicture(file.Render(file.GetSize(), qGuiApp ? qGuiApp->devicePixelRatio() : 1));
    return true;
}

void CBitmap::DeleteObject() {
    // Gives up this bitmap's share only; the image lives on while another pointer holds it.
    m_picture.reset();
    m_bitsPerPixel = 32;
}

// Size in device-independent pixels: an image 64 pixels wide with a ratio of 2 counts as 32.
CSize CBitmap::GetSize() const {
    return m_picture ? FromQSize(m_picture->deviceIndependentSize().toSize()) : CSize();
}

void CBitmap::SetPicture(const QImage& picture) {
    m_picture = std::make_shared<QImage>(picture);
    m_bitsPerPixel = 32;
}

// Defined here, where QRegion is complete, as the deletion through unique_ptr requires.
CRgn::CRgn() = default;
CRgn::~CRgn() = default;
CRgn::CRgn(CRgn&&) noexcept = default;
CRgn& CRgn::operator=(CRgn&&) noexcept = default;

bool CRgn::CreateRectRgn(int left, int top, int right, int bottom) {
    SetRectRgn(CRect(left, top, right, bottom));
    return true;
}

bool CRgn::CreateRectRgnIndirect(const CRect& rect) {
    SetRectRgn(rect);
    return true;
}

void CRgn::SetRectRgn(const CRect& rect) {
    CRect normalized = rect;
    // Swapped corners are put in order first, so (10, 10, 0, 0) gives the same region as (0, 0,
    // 10, 10).
    normalized.NormalizeRect();
    SetQRegion(ToQRect(normalized));
}

static int GetKind(const QRegion& region) {
    return region.isEmpty() ? NULLREGION : region.rectCount() == 1 ? SIMPLEREGION : COMPLEXREGION;
}

int CRgn::CombineRgn(const CRgn* a, const CRgn* b, int mode) {
    // Both operands must hold a region, except that a copy ignores `b`. After an error this region
    // is unchanged.
    if (!a || !*a || (mode != RGN_COPY && (!b || !*b))) return REGION_ERROR;
    switch (mode) {
        case RGN_AND:
            // The result is complete before the old region is replaced, so this object may itself
            // be `a` or `b`.
            SetQRegion(a->ToQRegion() & b->ToQRegion());
            break;
        case RGN_OR:
            SetQRegion(a->ToQRegion() | b->ToQRegion());
            break;
        case RGN_XOR:
            SetQRegion(a->ToQRegion() ^ b->ToQRegion());
            break;
        case RGN_DIFF:
            SetQRegion(a->ToQRegion() - b->ToQRegion());
            break;
        case RGN_COPY:
            SetQRegion(QRegion(a->ToQRegion()));
            break;
        default:
            return REGION_ERROR;
    }
    return GetKind(*m_region);
}

int CRgn::CopyRgn(const CRgn* source) {
    return CombineRgn(source, nullptr, RGN_COPY);
}

// Two objects without a region are not equal.
bool CRgn::EqualRgn(const CRgn* other) const {
    return m_region && other && other->m_region && *m_region == *other->m_region;
}

int CRgn::GetRgnBox(CRect* box) const {
    *box = m_region ? FromQRect(m_region->boundingRect()) : CRect();
    return m_region ? GetKind(*m_region) : REGION_ERROR;
}

bool CRgn::PtInRegion(CPoint point) const {
    return m_region && m_region->contains(ToQPoint(point));
}

// The shared empty region lets callers use the reference without a check. A reference to the own
// region ends with the next SetQRegion.
const QRegion& CRgn::ToQRegion() const {
    static const QRegion none;
    return m_region ? *m_region : none;
}

void CRgn::SetQRegion(const QRegion& region) {
    m_region = std::make_unique<QRegion>(region);
}
