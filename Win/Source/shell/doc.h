#pragma once

#include "platform/window/frames/document.h"

// The one document of the program. It holds nothing from disk: the image that the user works on lives in the
// image data.
class CDoc : public CDocument {
public:
    bool OnNewDocument() override { return true; }
};
