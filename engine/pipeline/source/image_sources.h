#pragma once

#include <memory>

#include "engine/imagemodel/image_kinds.h"
#include "engine/pipeline/source/scanner.h"

// What an image can come from: the film scanner, and the source that reads files. Either may be missing. One
// of them is active, and both work with the image's description.
class CImageSources {
public:
    // Not owned.
    void SetDescription(CImageDescription* description);
    void SetDeviceScanner(std::unique_ptr<CScanner> scanner);
    void SetFileScanner(std::unique_ptr<CScanner> scanner);

    // Any kind but these two stands for the active source.
    CScanner* GetScanner(ImageSourceKind kind) const;
    CScanner* GetActive() const { return GetScanner(m_active); }
    ImageSourceKind GetActiveKind() const { return m_active; }
    void Activate(ImageSourceKind kind) { m_active = kind; }

private:
    CImageDescription* m_description = nullptr;
    std::unique_ptr<CScanner> m_deviceScanner;
    std::unique_ptr<CScanner> m_fileScanner;
    ImageSourceKind m_active = kSourceScanner;
};
