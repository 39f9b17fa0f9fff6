#pragma once

#include "Win/Source/framework/bitmaps/image_dib.h"
#include "platform/window/frames/view.h"

class CRawImageFile;

// The small picture in a properties window, which owns it. It fits the picture into its own area.
class CThumbnail : public CView {
public:
    CThumbnail() { m_bAutoDelete = false; }

    // False, and the former picture kept, when the file's thumbnail cannot be read.
    bool LoadFromFile(CRawImageFile& file);
    void OnDraw(CDC* dc) override;

private:
    CImageDIB m_picture;
};
