#pragma once

// Draws the cells of a thumbnail viewer, on the screen and on paper. The viewer owns it; one buffer and one
// bitmap serve all cells.

#include <vector>

#include "Win/Source/browser/viewer/viewer_codes.h"
#include "Win/Source/framework/bitmaps/image_dib.h"

class CRawImageFile;

// What a cell shows, apart from what its image knows.
struct IconCell {
    // In pixels of the screen, which `scale` turns into the printer's.
    CRect rect = {};
    double scale = 1;
    IconSize size = IconSize::kSmall;
    bool isFromBank = false;
    bool isCurrent = false;
    bool isTransferred = false;
    bool showsCropMask = false;
};

class CIconPainter {
public:
    CIconPainter();

    // The edge of a thumbnail in the physical pixels of the screen.
    static int GetWantedEdge(IconSize size);

    // False when something of a file has yet to be read: the cell is then drawn without it.
    bool DrawIcon(CDC& dc, CRawImageFile& image, const IconCell& cell);
    // Without selection and badges; the thumbnail is read if need be.
    void PrintIcon(CDC& dc, CRawImageFile& image, const IconCell& cell);

private:
    enum class Thumbnail { kRead, kNotCached, kFailed };

    Thumbnail ReadThumbnail(CRawImageFile& image, int edge, bool cachedOnly);
    void DrawThumbnail(CDC& dc, const CRawImageFile& image, const IconCell& cell);
    void DrawIconLabel(CDC& dc, const CRawImageFile& image, const IconCell& cell, COLORREF colour);
    void DrawBadges(CDC& dc, const CRawImageFile& image, const IconCell& cell);
    void DrawStatusBadge(CDC& dc, const CRawImageFile& image, const IconCell& cell);

    std::vector<std::uint8_t> m_ThumbnailBuffer;
    CImageDIB m_IconDIB;
    // Loaded at the first drawing, when the screen's resolution is known.
    CBitmap m_ApprovedBadge;
    CBitmap m_CurrentBadge;
    CBitmap m_TransferredBadge;
};
