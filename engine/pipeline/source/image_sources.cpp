/*
 * Keeps the two sources and hands the shared description to those that exist. A source set after
 * the description still gets it, because both setters pass the stored one on again.
 */
#include "engine/pipeline/source/image_sources.h"

#include <utility>

void CImageSources::SetDescription(CImageDescription* description) {
    m_description = description;
    for (CScanner* const source : {m_deviceScanner.get(), m_fileScanner.get()}) {
        if (source) source->SetDescription(description);
    }
}

void CImageSources::SetDeviceScanner(std::unique_ptr<CScanner> scanner) {
    m_deviceScanner = std::move(scanner);
    SetDescription(m_description);
}

void CImageSources::SetFileScanner(std::unique_ptr<CScanner> scanner) {
    m_fileScanner = std::move(scanner);
    SetDescription(m_description);
}

CScanner* CImageSources::GetScanner(ImageSourceKind kind) const {
    // The result is null when the chosen source is missing.
    if (kind != kSourceScanner && kind != kSourceFile) kind = m_active;
    return kind == kSourceFile ? m_fileScanner.get() : m_deviceScanner.get();
}
