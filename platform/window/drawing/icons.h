// Icons, cursors, and lists of small pictures. Icons from the resources are drawn afresh for each size and
// screen resolution, so that they stay crisp.
#pragma once

#include <memory>
#include <vector>

#include "platform/window/drawing/colours.h"
#include "platform/window/geometry.h"

class CBitmap;
class CDC;
class QCursor;
class QIcon;
class QImage;

// An icon or cursor; messages carry the pointer.
class IconHandle;
using HICON = const IconHandle*;
using HCURSOR = const IconHandle*;

// From the resources: made once and kept, nothing to free. Null when there is none with this number.
HICON LoadIcon(int resourceId);
HCURSOR LoadCursor(int resourceId);
// The small picture of a menu command.
HICON LoadCommandIcon(int command);

// The desktop's own cursors, for LoadCursor.
enum StandardCursor : int {
    IDC_ARROW = 32512,
    IDC_IBEAM = 32513,
    IDC_WAIT = 32514,
    IDC_CROSS = 32515,
    IDC_SIZENWSE = 32642,
    IDC_SIZENESW = 32643,
    IDC_SIZEWE = 32644,
    IDC_SIZENS = 32645,
    IDC_SIZEALL = 32646,
    IDC_NO = 32648,
    IDC_HAND = 32649,
    IDC_APPSTARTING = 32650,
    IDC_HELP = 32651,
    IDC_DRAGCOPY = 32700,
};

// The icons of message boxes, for LoadIcon.
enum StandardIcon : int {
    IDI_ERROR = 32513,
    IDI_QUESTION = 32514,
    IDI_WARNING = 32515,
    IDI_INFORMATION = 32516,
};

// For whoever goes on using an icon that its owner may free meanwhile.
std::shared_ptr<const IconHandle> ShareIcon(HICON icon);

CSize GetIconSize(HICON icon);
// With `pixelRatio` physical pixels for each one of the size.
QImage RenderIcon(HICON icon, CSize size, double pixelRatio);
QIcon ToQIcon(HICON icon);
QCursor ToQCursor(HCURSOR cursor);

// Pictures of one size.
class CImageList {
public:
    CImageList();
    ~CImageList();
    CImageList(CImageList&&) noexcept;
    CImageList& operator=(CImageList&&) noexcept;

    bool Create(int width, int height);
    // A strip of pictures from the resources, each `width` wide; pixels of the mask colour are transparent.
    bool Create(int bitmapId, int width, COLORREF mask);
    explicit operator bool() const { return m_size.cx > 0; }

    // A bitmap wider than the list's pictures adds several. Each returns the first new index, or -1.
    int Add(const CBitmap* bitmap, COLORREF mask = CLR_NONE);
    int Add(HICON icon);
    bool Replace(int index, HICON icon);
    bool Remove(int index);

    int GetImageCount() const;
    CSize GetImageSize() const { return m_size; }
    bool Draw(CDC* dc, int index, CPoint at) const;
    // Belongs to the list and lives until the picture is removed.
    HICON GetIcon(int index) const;

private:
    CSize m_size;
    std::vector<std::unique_ptr<const IconHandle>> m_icons;
};
