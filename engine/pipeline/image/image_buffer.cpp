/*
 * Keeps the pixels behind a shared pointer and gives a buffer its own samples before it writes to
 * shared ones. Lines are put and read at two separate positions, counted in pixels, and SetSize
 * rewinds both, so it comes before the first line of an image.
 */
#include "engine/pipeline/image/image_buffer.h"

#include <algorithm>
#include <cmath>

CImageBuffer::CImageBuffer(std::uint32_t pixelLimit)
    : m_data(std::make_shared<Samples>(3 * std::size_t(pixelLimit))), m_pixelLimit(pixelLimit) {}

bool CImageBuffer::SetSize(std::int32_t width, std::int32_t height) {
    const std::int64_t pixels = std::int64_t{width} * height;
    // The product is formed in 64 bits so that it cannot overflow. A refused size leaves the old
    // image as it was.
    if (width < 0 || height < 0 || pixels >= m_pixelLimit) return false;
    // The old pixels are not copied, as new ones will replace them.
    if (m_data.use_count() > 1) m_data = std::make_shared<Samples>(m_data->size());
    m_width = width;
    m_height = height;
    m_pixelsInUse = static_cast<std::uint32_t>(pixels);
    m_hasPicture = false;
    RewindRead();
    RewindWrite();
    return true;
}

std::uint16_t* CImageBuffer::GetWritableData() {
    // Here they are copied, because the lines already written must survive.
    if (m_data.use_count() > 1) m_data = std::make_shared<Samples>(*m_data);
    m_hasPicture = true;
    return m_data->data();
}

void CImageBuffer::PutLine(const std::uint16_t* line) {
    if (m_writePosition < m_pixelsInUse) {
        std::copy_n(line, 3 * m_width, GetWritableData() + 3 * std::size_t(m_writePosition));
        m_writePosition += m_width;
    }
}

void CImageBuffer::GetLine(std::uint16_t* line) {
    if (m_readPosition < m_pixelsInUse) {
        std::copy_n(GetData() + 3 * std::size_t(m_readPosition), 3 * m_width, line);
        m_readPosition += m_width;
    }
}

void CImageBuffer::Clear() {
    std::fill_n(GetWritableData(), 3 * std::size_t(m_pixelsInUse), std::uint16_t{0});
    m_hasPicture = false;
}

CRGBPixel CImageBuffer::GetPixel(std::int32_t x, std::int32_t y) const {
    if (x < 0 || x >= m_width || y < 0 || y >= m_height) return {};
    return CRGBPixel(GetData() + 3 * (std::size_t(y) * m_width + x));
}

CRGBPixel CImageBuffer::GetPixelAt(double x, double y) const {
    return GetPixel(static_cast<std::int32_t>(std::lround((m_width - 1) * x)),
                    static_cast<std::int32_t>(std::lround((m_height - 1) * y)));
}
