/*
 * Makes icons and cursors out of resource pictures, bitmaps and the desktop's cursor shapes, and
 * renders them at the size and pixel ratio that are asked for. FindKept() holds the handles it
 * makes in a static map, and LoadCursor() tries a table of standard shapes before it.
 * RenderIcon(), the Qt icon engine and ToQCursor() go through Render(), which stores its result in
 * the handle, so that a second request for the same size costs only a lookup. CImageList owns its
 * handles: it cuts bitmaps into pictures or copies the icons it is given.
 */
#include "platform/window/drawing/icons.h"

#include <QCursor>
#include <QGuiApplication>
#include <QIcon>
#include <QIconEngine>
#include <QImage>
#include <QPainter>
#include <map>

#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/picture_file.h"
#include "platform/window/native/qt_convert.h"

// Drawn from its file for each size that is asked for, or scaled from a picture.
class IconHandle {
public:
    explicit IconHandle(const PictureFile& file) : m_file(file), m_size(file.GetSize()), m_isKept(true) {}
    // The size counts in units of the desktop, not in pixels: a picture of 48 pixels with a ratio
    // of 1.5 gives 32.
    explicit IconHandle(const QImage& picture)
        : m_picture(picture), m_size(FromQSize(picture.deviceIndependentSize().toSize())) {}
    explicit IconHandle(Qt::CursorShape shape) : m_shape(shape), m_isKept(true) {}

    // The reference points into the cache and holds as long as the handle, because a map does not
    // move its entries when others are added. A width or height of zero or less gives a null
    // image.
    const QImage& Render(CSize size, double pixelRatio) const {
        QImage& rendered = m_rendered[{size.cx, size.cy, pixelRatio}];
        if (!rendered.isNull() || size.cx <= 0 || size.cy <= 0) return rendered;
        if (!m_file.IsEmpty()) return rendered = m_file.Render(size, pixelRatio);
        const QSize pixels = (QSizeF(ToQSize(size)) * pixelRatio).toSize();
        rendered = m_picture;
        if (m_picture.size() != pixels)
            rendered = m_picture.scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
        rendered.setDevicePixelRatio(pixelRatio);
        return rendered;
    }

    PictureFile m_file;
    QImage m_picture;
    CSize m_size;
    Qt::CursorShape m_shape = Qt::BitmapCursor;
    // Belongs to the resources.
    bool m_isKept = false;

private:
    // Mutable because handles are passed about as pointers to const and still fill it. No lock
    // guards it, so one handle must not be rendered on two threads at once.
    mutable std::map<std::tuple<int, int, double>, QImage> m_rendered;
};

namespace {

HICON FindKept(std::string_view folder, int id) {
    // The key holds only a view of the folder's name, so callers must pass text that outlives the
    // map, as literals do.
    static std::map<std::pair<std::string_view, int>, std::unique_ptr<const IconHandle>> kept;
    std::unique_ptr<const IconHandle>& icon = kept[{folder, id}];
    if (!icon) {
        const PictureFile file = PictureFile::Find(folder, id);
        if (!file.IsEmpty()) icon = std::make_unique<IconHandle>(file);
        // A menu command needn't have a picture.
        if (!icon && id != 0 && folder != "commands") qWarning("Missing picture: %s/%d", folder.data(), id);
    }
    return icon.get();
}

class ResourceIconEngine : public QIconEngine {
public:
    explicit ResourceIconEngine(std::shared_ptr<const IconHandle> icon) : m_icon(std::move(icon)) {}

    void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State) override {
        const double ratio = painter->device()->devicePixelRatioF();
        painter->setOpacity(mode == QIcon::Disabled ? 0.45 : 1);
        painter->drawImage(rect, m_icon->Render(FromQSize(rect.size()), ratio));
        painter->setOpacity(1);
    }
    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override {
        return scaledPixmap(size, mode, state, 1);
    }
    // `size` counts physical pixels.
    QPixmap scaledPixmap(const QSize& size, QIcon::Mode mode, QIcon::State state, qreal) override {
        // A new pixmap has a ratio of 1, so paint() renders exactly `size` pixels and the scale
        // that Qt passes is not needed. It is filled first because its pixels start undefined.
        QPixmap pixmap(size);
        pixmap.fill(Qt::transparent);
        QPainter painter(&pixmap);
        paint(&painter, QRect(QPoint(), size), mode, state);
        return pixmap;
    }
    QSize actualSize(const QSize& size, QIcon::Mode, QIcon::State) override { return size; }
    QList<QSize> availableSizes(QIcon::Mode, QIcon::State) override { return {ToQSize(m_icon->m_size)}; }
    bool isNull() override { return false; }
    QIconEngine* clone() const override { return new ResourceIconEngine(*this); }

private:
    std::shared_ptr<const IconHandle> m_icon;
};

// The copy starts with an empty cache. Made from a file it can still be drawn afresh for each
// size, while a picture can only be scaled.
std::unique_ptr<const IconHandle> CopyIcon(HICON icon) {
    return icon->m_file.IsEmpty() ? std::make_unique<IconHandle>(icon->m_picture)
                                  : std::make_unique<IconHandle>(icon->m_file);
}

// Draws the bitmap over a transparent picture, so that whatever DrawBitmap() leaves out for the
// mask colour stays transparent.
QImage ToPicture(const CBitmap& bitmap, COLORREF mask) {
    CBitmap copy;
    copy.SetPicture(QImage(bitmap.GetPicture()->size(), QImage::Format_ARGB32_Premultiplied));
    copy.GetPicture()->fill(Qt::transparent);
    copy.GetPicture()->setDevicePixelRatio(bitmap.GetPicture()->devicePixelRatio());
    CDC dc;
    dc.CreateCompatibleDC(nullptr);
    dc.SelectObject(&copy);
    dc.DrawBitmap(CPoint(), &bitmap, mask);
    return *copy.GetPicture();
}

}  // namespace

HICON LoadIcon(int resourceId) {
    return FindKept("icons", resourceId);
}

HICON LoadCommandIcon(int command) {
    return FindKept("commands", command);
}

HCURSOR LoadCursor(int resourceId) {
    // Built in the first call and not changed afterwards, so pointers to its entries stay valid.
    static const std::map<int, IconHandle> standard = [] {
        std::map<int, IconHandle> cursors;
        for (const auto& [id, shape] : std::initializer_list<std::pair<int, Qt::CursorShape>>{
                 {IDC_ARROW, Qt::ArrowCursor},
                 {IDC_IBEAM, Qt::IBeamCursor},
                 {IDC_WAIT, Qt::WaitCursor},
                 {IDC_CROSS, Qt::CrossCursor},
                 {IDC_SIZENWSE, Qt::SizeFDiagCursor},
                 {IDC_SIZENESW, Qt::SizeBDiagCursor},
                 {IDC_SIZEWE, Qt::SizeHorCursor},
                 {IDC_SIZENS, Qt::SizeVerCursor},
                 {IDC_SIZEALL, Qt::SizeAllCursor},
                 {IDC_NO, Qt::ForbiddenCursor},
                 {IDC_HAND, Qt::PointingHandCursor},
                 {IDC_APPSTARTING, Qt::BusyCursor},
                 {IDC_HELP, Qt::WhatsThisCursor},
                 {IDC_DRAGCOPY, Qt::DragCopyCursor},
             })
            cursors.emplace(id, shape);
        return cursors;
    }();
    // The table goes before the files. Its numbers mean something else to LoadIcon(): 32513 is
    // IDC_IBEAM here and IDI_ERROR there.
    const auto found = standard.find(resourceId);
    return found != standard.end() ? &found->second : FindKept("cursors", resourceId);
}

CSize GetIconSize(HICON icon) {
    return icon ? icon->m_size : CSize();
}

QImage RenderIcon(HICON icon, CSize size, double pixelRatio) {
    return icon ? icon->Render(size, pixelRatio) : QImage();
}

std::shared_ptr<const IconHandle> ShareIcon(HICON icon) {
    if (!icon) return nullptr;
    if (icon->m_isKept) return {icon, [](const IconHandle*) {}};
    // This copy belongs to the shared pointer and is freed with its last user, whatever happens to
    // the original.
    return CopyIcon(icon);
}

QIcon ToQIcon(HICON icon) {
    return icon ? QIcon(new ResourceIconEngine(ShareIcon(icon))) : QIcon();
}

QCursor ToQCursor(HCURSOR cursor) {
    if (!cursor) return QCursor(Qt::BlankCursor);
    if (cursor->m_shape != Qt::BitmapCursor) return QCursor(cursor->m_shape);
    const double ratio = qGuiApp ? qGuiApp->devicePixelRatio() : 1;
    const CPoint hotSpot = cursor->m_file.GetHotSpot();
    // Rendered at the size it was drawn for, because the hot spot counts in the units of that
    // size; the ratio only adds pixels.
    return QCursor(QPixmap::fromImage(cursor->Render(cursor->m_size, ratio)), hotSpot.x, hotSpot.y);
}

CImageList::CImageList() = default;
CImageList::~CImageList() = default;
CImageList::CImageList(CImageList&&) noexcept = default;
CImageList& CImageList::operator=(CImageList&&) noexcept = default;

bool CImageList::Create(int width, int height) {
    m_size = CSize(width, height);
    m_icons.clear();
    return width > 0 && height > 0;
}

bool CImageList::Create(int bitmapId, int width, COLORREF mask) {
    CBitmap strip;
    // The order matters: the loaded strip gives the height, then Create() empties the list, so the
    // first picture must get index 0. A bitmap that fails to load leaves the list as it was.
    return strip.LoadBitmap(bitmapId) && Create(width, strip.GetSize().cy) && Add(&strip, mask) == 0;
}

int CImageList::Add(const CBitmap* bitmap, COLORREF mask) {
    if (!*this || !bitmap || !*bitmap) return -1;
    const int first = GetImageCount();
    const QImage strip = ToPicture(*bitmap, mask);
    const double ratio = strip.devicePixelRatio();
    // Columns left over at the end are dropped: 70 at a width of 16 give 4 pictures. A bitmap
    // narrower than one picture still gives one, transparent where the bitmap has nothing.
    const int count = std::max(bitmap->GetSize().cx / m_size.cx, 1);
    for (int i = 0; i < count; ++i) {
        // Cuts in pixels: with a width of 16 and a ratio of 1.5, picture 2 starts at 48 and is 24
        // wide.
        QImage picture =
            strip.copy(QRectF(i * m_size.cx * ratio, 0, m_size.cx * ratio, m_size.cy * ratio).toRect());
        picture.setDevicePixelRatio(ratio);
        m_icons.push_back(std::make_unique<IconHandle>(picture));
    }
    return first;
}

int CImageList::Add(HICON icon) {
    if (!*this || !icon) return -1;
    m_icons.push_back(CopyIcon(icon));
    return GetImageCount() - 1;
}

bool CImageList::Replace(int index, HICON icon) {
    if (!icon || index < 0 || index >= GetImageCount()) return false;
    // Frees the former handle, so a pointer that GetIcon() gave for this index ends here.
    m_icons[static_cast<std::size_t>(index)] = CopyIcon(icon);
    return true;
}

bool CImageList::Remove(int index) {
    if (index < -1 || index >= GetImageCount()) return false;
    // An index of -1 removes all pictures. Otherwise the later ones move down by one index, while
    // pointers to them stay valid.
    if (index == -1) {
        m_icons.clear();
    } else {
        m_icons.erase(m_icons.begin() + index);
    }
    return true;
}

int CImageList::GetImageCount() const {
    return static_cast<int>(m_icons.size());
}

HICON CImageList::GetIcon(int index) const {
    return index >= 0 && index < GetImageCount() ? m_icons[static_cast<std::size_t>(index)].get() : nullptr;
}

bool CImageList::Draw(CDC* dc, int index, CPoint at) const {
    return dc && dc->DrawIcon(at, GetIcon(index), m_size);
}
