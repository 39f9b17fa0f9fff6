/*
 * Keeps what a device context draws on and with, and works out where drawing can land. Selected
 * tools, colours, origin and the program's clip sit in one Settings value, which SaveDC stacks and
 * RestoreDC brings back; surface, limit and selected bitmap stay outside it. Reachable cuts the
 * surface's bounds down to the limit and the clip, and the clip box and visibility tests build on
 * it. Regions stay in device units, so methods that take logical rectangles add the origin first,
 * and GetClipBox takes it off again.
 */
#include "platform/window/drawing/dc.h"

#include <QGuiApplication>
#include <QScreen>

#include "platform/window/drawing/dc_state.h"

CPen* GetStockPen(int stockObject) {
    // Static, so the addresses that SelectObject keeps and hands back stay valid while the program
    // runs. Numbers other than WHITE_PEN and NULL_PEN give the black pen.
    static CPen white(PS_SOLID, 1, RGB(255, 255, 255));
    static CPen black(PS_SOLID, 1, RGB(0, 0, 0));
    static CPen none(PS_NULL, 1, 0);
    return stockObject == WHITE_PEN ? &white : stockObject == NULL_PEN ? &none : &black;
}

CBrush* GetStockBrush(int stockObject) {
    // The places follow the StockObject numbers, 0 for white to 4 for black, so the order must not
    // change.
    static CBrush solid[] = {CBrush(RGB(255, 255, 255)), CBrush(RGB(192, 192, 192)),
                             CBrush(RGB(128, 128, 128)), CBrush(RGB(64, 64, 64)), CBrush(RGB(0, 0, 0))};
    static CBrush hollow;
    return stockObject >= WHITE_BRUSH && stockObject <= BLACK_BRUSH ? &solid[stockObject] : &hollow;
}

// One font for dialogs, menus and whatever is drawn without choosing one.
CFont* GetStockFont(int) {
    static CFont font = [] {
        CFont gui;
        gui.CreatePointFont(80, "MS Shell Dlg");
        return gui;
    }();
    return &font;
}

QPainter::CompositionMode ToCompositionMode(int drawMode) {
    switch (drawMode) {
        case R2_BLACK:
            return QPainter::RasterOp_ClearDestination;
        case R2_NOTMERGEPEN:
            return QPainter::RasterOp_NotSourceAndNotDestination;
        case R2_MASKNOTPEN:
            return QPainter::RasterOp_NotSourceAndDestination;
        case R2_NOTCOPYPEN:
            return QPainter::RasterOp_NotSource;
        case R2_MASKPENNOT:
            return QPainter::RasterOp_SourceAndNotDestination;
        case R2_NOT:
            return QPainter::RasterOp_NotDestination;
        case R2_XORPEN:
            return QPainter::RasterOp_SourceXorDestination;
        case R2_NOTMASKPEN:
            return QPainter::RasterOp_NotSourceOrNotDestination;
        case R2_MASKPEN:
            return QPainter::RasterOp_SourceAndDestination;
        case R2_NOTXORPEN:
            return QPainter::RasterOp_NotSourceXorDestination;
        case R2_NOP:
            return QPainter::CompositionMode_Destination;
        case R2_MERGENOTPEN:
            return QPainter::RasterOp_NotSourceOrDestination;
        case R2_MERGEPENNOT:
            return QPainter::RasterOp_SourceOrNotDestination;
        case R2_MERGEPEN:
            return QPainter::RasterOp_SourceOrDestination;
        case R2_WHITE:
            return QPainter::RasterOp_SetDestination;
        // R2_COPYPEN ends up here too, so a plain copy still heeds the alpha of what is drawn;
        // AlphaBlend relies on that.
        default:
            return QPainter::CompositionMode_SourceOver;
    }
}

QRegion CDC::State::Reachable() const {
    const QImage* picture = Picture();
    // Stays empty without a picture or page, so nothing is visible then. A page's bounds replace
    // the picture's, and the limit and the clip can only shrink the result.
    QRegion reachable;
    if (picture) reachable = QRect(QPoint(), picture->deviceIndependentSize().toSize());
    if (const QPainter* page = Page())
        reachable = QRect(0, 0, page->device()->width(), page->device()->height());
    if (hasLimit) reachable &= limit;
    if (settings.hasClip) reachable &= settings.clip;
    return reachable;
}

QFont CDC::State::Font() const {
    QFont font = settings.font.ToQFont();
    // setPixelSize takes whole numbers: 11 pixels at a scale of 1.25 are 13.75 and become 14.
    if (pixelScale != 1) font.setPixelSize(qRound(font.pixelSize() * pixelScale));
    return font;
}

CDC::CDC() : m_state(std::make_unique<State>()) {}

CDC::~CDC() = default;

bool CDC::CreateCompatibleDC(const CDC* like) {
    *m_state = State();
    m_state->exists = true;
    if (like) {
        m_state->pixelRatio = like->m_state->pixelRatio;
        m_state->pixelScale = like->m_state->pixelScale;
    }
    return true;
}

CDC::operator bool() const {
    // A memory context has no surface until a bitmap is selected and still counts as made; one
    // whose surface has neither picture nor page does not.
    return m_state->exists && (!m_state->surface || m_state->Picture() || m_state->Page());
}

void CDC::SetSurface(std::shared_ptr<DrawingSurface> surface) {
    m_state->exists = surface != nullptr;
    // Read before the move below empties `surface`.
    if (surface) m_state->pixelScale = surface->m_pixelScale;
    m_state->surface = std::move(surface);
    if (const QImage* picture = m_state->Picture()) m_state->pixelRatio = picture->devicePixelRatio();
}

void CDC::SetLimit(const QRegion& region) {
    m_state->hasLimit = true;
    m_state->limit = region;
}

CPen* CDC::SelectObject(CPen* pen) {
    if (!pen) return nullptr;
    m_state->settings.pen = *pen;
    return std::exchange(m_state->settings.penObject, pen);
}

CBrush* CDC::SelectObject(CBrush* brush) {
    if (!brush) return nullptr;
    m_state->settings.brush = *brush;
    return std::exchange(m_state->settings.brushObject, brush);
}

CFont* CDC::SelectObject(CFont* font) {
    if (!font) return nullptr;
    m_state->settings.font = *font;
    return std::exchange(m_state->settings.fontObject, font);
}

// Only a context in memory takes a bitmap. Null, which is what the first call returned, puts it down again.
CBitmap* CDC::SelectObject(CBitmap* bitmap) {
    // Without a surface, or with a bitmap selected, the context is in memory. A surface with no
    // bitmap behind it came from SetSurface, and such a context is refused.
    const bool isInMemory = m_state->exists && (!m_state->surface || m_state->bitmap);
    if (!isInMemory) return nullptr;
    m_state->bitmap = bitmap ? bitmap->m_picture : nullptr;
    m_state->isMask = bitmap && bitmap->m_bitsPerPixel == 1;
    // The surface is made from a bare pointer to the bitmap's picture, so both have to be replaced
    // together.
    m_state->surface = m_state->bitmap ? std::make_shared<DrawingSurface>(m_state->bitmap.get()) : nullptr;
    if (m_state->bitmap) m_state->pixelRatio = m_state->bitmap->devicePixelRatio();
    return std::exchange(m_state->bitmapObject, bitmap);
}

void CDC::SelectStockObject(int stockObject) {
    // Works by range: 0 to 5 are brushes, 6 to 8 are pens, and whatever is above counts as a font.
    if (stockObject <= HOLLOW_BRUSH) {
        SelectObject(GetStockBrush(stockObject));
    } else if (stockObject <= NULL_PEN) {
        SelectObject(GetStockPen(stockObject));
    } else {
        SelectObject(GetStockFont(stockObject));
    }
}

CFont* CDC::GetCurrentFont() const {
    return m_state->settings.fontObject;
}
CBitmap* CDC::GetCurrentBitmap() const {
    return m_state->bitmapObject;
}

int CDC::SaveDC() {
    m_state->saved.push_back(m_state->settings);
    return static_cast<int>(m_state->saved.size());
}

bool CDC::RestoreDC(int saved) {
    const int count = static_cast<int>(m_state->saved.size());
    // Counts from the end: with three saved, -1 becomes 3 and -3 becomes 1, while 0 and -4 fail
    // the check below.
    if (saved < 0) saved += count + 1;
    if (saved < 1 || saved > count) return false;
    m_state->settings = m_state->saved[static_cast<std::size_t>(saved - 1)];
    // Drops the restored entry and those saved after it, so their numbers are invalid until SaveDC
    // gives them again.
    m_state->saved.resize(static_cast<std::size_t>(saved - 1));
    return true;
}

COLORREF CDC::SetTextColor(COLORREF colour) {
    return std::exchange(m_state->settings.textColour, colour);
}
COLORREF CDC::SetBkColor(COLORREF colour) {
    return std::exchange(m_state->settings.backgroundColour, colour);
}
int CDC::SetBkMode(int mode) {
    return std::exchange(m_state->settings.backgroundMode, mode);
}
COLORREF CDC::GetTextColor() const {
    return m_state->settings.textColour;
}
COLORREF CDC::GetBkColor() const {
    return m_state->settings.backgroundColour;
}

CPoint CDC::SetViewportOrg(CPoint origin) {
    return std::exchange(m_state->settings.origin, origin);
}
CPoint CDC::GetViewportOrg() const {
    return m_state->settings.origin;
}
// The origin is the whole mapping, with no scaling: with the origin at (10, 0), a left edge of 15
// becomes 5.
void CDC::DPtoLP(CRect* rect) const {
    *rect -= GetViewportOrg();
}

int CDC::SelectClipRgn(const CRgn* region, int mode) {
    State::Settings& settings = m_state->settings;
    if (!region) {
        if (mode != RGN_COPY) return REGION_ERROR;
        settings.hasClip = false;
    } else if (mode == RGN_COPY) {
        settings.clip = region->ToQRegion();
        settings.hasClip = true;
    } else {
        CRgn current;
        // With no clip yet, RGN_DIFF and the like still need an area to start from, so the
        // reachable part is taken, and what comes of it is kept as the clip.
        current.SetQRegion(settings.hasClip ? settings.clip : m_state->Reachable());
        if (current.CombineRgn(&current, region, mode) == REGION_ERROR) return REGION_ERROR;
        settings.clip = current.ToQRegion();
        settings.hasClip = true;
    }
    // The kind returned is that of the clip box, after surface and limit, so it can be NULLREGION
    // even where the clip itself is not empty.
    CRect box;
    return GetClipBox(&box);
}

int CDC::IntersectClipRect(const CRect& rect) {
    CRgn region;
    region.CreateRectRgnIndirect(rect + GetViewportOrg());
    return SelectClipRgn(&region, RGN_AND);
}

int CDC::ExcludeClipRect(const CRect& rect) {
    CRgn region;
    region.CreateRectRgnIndirect(rect + GetViewportOrg());
    return SelectClipRgn(&region, RGN_DIFF);
}

int CDC::GetClipBox(CRect* box) const {
    CRgn region;
    region.SetQRegion(m_state->Reachable());
    const int kind = region.GetRgnBox(box);
    if (kind != NULLREGION) DPtoLP(box);
    return kind;
}

int CDC::GetClipRgn(CRgn* region) const {
    if (!region || !*this) return -1;
    if (!m_state->settings.hasClip) return 0;
    // In device units and without the surface's bounds or the limit, unlike GetClipBox.
    region->SetQRegion(m_state->settings.clip);
    return 1;
}

bool CDC::PtVisible(CPoint point) const {
    return RectVisible(CRect(point, CSize(1, 1)));
}

bool CDC::RectVisible(const CRect& rect) const {
    return m_state->Reachable().intersects(ToQRect(rect + GetViewportOrg()));
}

bool CDC::IsPrinting() const {
    return m_state->Page() != nullptr;
}

double CDC::GetPixelScale() const {
    return m_state->pixelScale;
}

int CDC::GetDeviceCaps(int capability) const {
    const QPaintDevice* page = IsPrinting() ? m_state->Page()->device() : nullptr;
    // There is no screen to ask before the application object exists, hence the fixed size as a
    // last resort.
    const QScreen* screen = qGuiApp ? QGuiApplication::primaryScreen() : nullptr;
    const QSize size = page     ? QSize(page->width(), page->height())
                       : screen ? screen->size()
                                : QSize(1024, 768);
    // Screens report 96 whatever their real density, so a width of 1024 gives 270 mm (1024 * 25.4
    // / 96 = 270.9, cut off).
    const int pixelsPerInch = page ? page->logicalDpiX() : 96;
    const double millimetresPerPixel = 25.4 / pixelsPerInch;
    switch (capability) {
        case HORZRES:
            return size.width();
        case VERTRES:
            return size.height();
        case HORZSIZE:
            return static_cast<int>(size.width() * millimetresPerPixel);
        case VERTSIZE:
            return static_cast<int>(size.height() * millimetresPerPixel);
        case BITSPIXEL:
            // Screens of 24 bits use 32 for each pixel.
            return screen && screen->depth() < 24 ? screen->depth() : 32;
        case PLANES:
            return 1;
        case LOGPIXELSX:
        case LOGPIXELSY:
            return pixelsPerInch;
        default:
            return 0;
    }
}
