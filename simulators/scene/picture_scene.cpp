// A scene from a picture file.
#include <tiffio.h>

#include <QImage>
#include <algorithm>
#include <stdexcept>
#include <vector>

#include "simulators/scene/scene.h"

namespace {

// Qt reads TIFF only with a plug-in that need not be installed.
QImage ReadTiff(const std::string& path) {
    // The unique_ptr skips TIFFClose for a null handle, so a failed open needs no handling of its
    // own.
    const std::unique_ptr<TIFF, void (*)(TIFF*)> file(TIFFOpen(path.c_str(), "r"), TIFFClose);
    std::uint32_t width = 0, height = 0;
    if (!file || !TIFFGetField(file.get(), TIFFTAG_IMAGEWIDTH, &width) ||
        !TIFFGetField(file.get(), TIFFTAG_IMAGELENGTH, &height))
        return {};
    // A size that QImage cannot allocate gives a null image, caught below before anything is
    // written.
    QImage image(static_cast<int>(width), static_cast<int>(height), QImage::Format_RGBA8888);
    if (image.isNull()) return {};
    // At four bytes a pixel the rows have no padding, so libtiff can fill the image as one block
    // of width * height words.
    auto* pixels = reinterpret_cast<std::uint32_t*>(image.bits());
    // libtiff starts at the bottom row by default, while QImage stores the top row first.
    return TIFFReadRGBAImageOriented(file.get(), width, height, pixels, ORIENTATION_TOPLEFT) ? image
                                                                                             : QImage();
}

class CPictureScene final : public CScene {
public:
    explicit CPictureScene(const QImage& image) : m_image(image.convertToFormat(QImage::Format_RGB888)) {
        // A level from 0 to 255 is the lowest byte of 0xRRGGBB, so blue alone carries its linear
        // value. The one table serves all three channels.
        for (std::uint32_t level = 0; level < m_linear.size(); ++level)
            m_linear[level] = FromSrgb(level).blue;
    }

    float GetWidth() const override {
        return static_cast<float>(m_image.width()) / static_cast<float>(m_image.height());
    }

    // Bilinear.
    void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const override {
        // Both axes scale by the height, the unit of a scene. Pixel centres lie at halves: in a
        // picture 200 high, 0.5 becomes 99.5, midway between pixels 99 and 100. Clamping makes
        // points outside repeat the border.
        const auto scale = static_cast<float>(m_image.height());
        for (std::size_t i = 0; i < pixels.size(); ++i) {
            const auto index = static_cast<float>(i);
            const float x = std::clamp((first.x + index * step.x) * scale - 0.5f, 0.0f,
                                       static_cast<float>(m_image.width() - 1));
            const float y = std::clamp((first.y + index * step.y) * scale - 0.5f, 0.0f, scale - 1);
            // The clamped values are not negative, so the cast rounds down.
            const int left = static_cast<int>(x), top = static_cast<int>(y);
            const float across = x - static_cast<float>(left);
            pixels[i] = Mix(Mix(GetPixel(left, top), GetPixel(left + 1, top), across),
                            Mix(GetPixel(left, top + 1), GetPixel(left + 1, top + 1), across),
                            y - static_cast<float>(top));
        }
    }

private:
    // Only the upper ends are limited, for the neighbour at left + 1 or top + 1. Render keeps the
    // lower ends at 0 or more.
    SceneColour GetPixel(int x, int y) const {
        const std::uint8_t* pixel =
            m_image.constScanLine(std::min(y, m_image.height() - 1)) + 3 * std::min(x, m_image.width() - 1);
        return {m_linear[pixel[0]], m_linear[pixel[1]], m_linear[pixel[2]]};
    }

    // Neither the image nor the table changes after construction, so threads can render without a
    // lock.
    const QImage m_image;
    std::array<float, 256> m_linear{};
};

}  // namespace

std::shared_ptr<const CScene> LoadScene(const std::string& path) {
    QImage image(QString::fromStdString(path));
    if (image.isNull()) image = ReadTiff(path);
    if (image.isNull())
        throw std::runtime_error("LUMIVISTA_SCENE names \"" + path +
                                 "\", which is no PNG, JPEG or TIFF picture.");
    return std::make_shared<CPictureScene>(image);
}
