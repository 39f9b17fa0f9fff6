/*
 * Draws the holder and its film as the scanner sees them, one line across at a time. Render
 * decides by the place along the holder whether the line shows open light, the code, an empty gate
 * or film. For film it first fills the apertures with unexposed film and then lays the pictures
 * over them; each picture takes its colours from a scene, is developed, and gets grain and dust.
 * ToScene and Locate convert between places on the film and in the scene, and must stay each
 * other's inverse.
 */
#include "simulators/scanner/film_holder.h"

#include <cmath>

#include "simulators/scene/drawing.h"

namespace {

constexpr SceneColour kOpen = {1, 1, 1};
constexpr SceneColour kOpaque = {0, 0, 0};

// The code is a row of 33 fields: the outer two open, the odd ones closed, and the others 15 bits, highest
// first.
constexpr int kCodeFields = 33;
constexpr float kCodeFieldWidth = 3.0f / 32;
constexpr float kGateWidth = 4.0f;

constexpr float kGrainSize = 0.0010f;
constexpr float kGrainDepth = 0.05f;

// One colour's layer of a negative: what passes where no light fell on it, and how steeply its density rises
// with the logarithm of the exposure, straight above a soft foot. A table by the exposure's square root.
class NegativeLayer {
public:
    // Without light the layer passes 10 to the power of -baseDensity; far above the foot this
    // falls with the exposure to the power of -contrast. The red layer goes from about 0.56 down
    // to about 0.046 at white.
    NegativeLayer(float baseDensity, float contrast) {
        // Where the foot ends, as a fraction of white, and how sharply.
        constexpr float foot = 0.008f, sharpness = 1.74f;
        for (int i = 0; i <= kSteps; ++i) {
            // Even steps of the root crowd the entries into the shadows, where the curve bends:
            // some 366 of them lie below the foot, against 33 with even steps of exposure.
            const float root = static_cast<float>(i) / kSteps;
            const float light = 1 + std::pow(root * root / foot, sharpness);
            m_transmittance[i] = std::pow(10.0f, -baseDensity) * std::pow(light, -contrast / sharpness);
        }
    }
    float operator()(float exposure) const {
        // An exposure of 1 gives the index 4096, hence the one entry more than there are steps.
        return m_transmittance[static_cast<int>(std::sqrt(std::clamp(exposure, 0.0f, 1.0f)) * kSteps)];
    }

private:
    static constexpr int kSteps = 4096;
    std::array<float, kSteps + 1> m_transmittance;
};
// Together their bases are the orange mask.
const NegativeLayer kRedLayer(0.25f, 0.52f), kGreenLayer(0.65f, 0.61f), kBlueLayer(0.90f, 0.73f);

// The pixels whose centres lie within a band of this width around the axis.
std::span<SceneColour> GetBand(float width, float first, float step, std::span<SceneColour> pixels) {
    // The first pixel at or beyond a place, kept within the line, so a band outside it comes out
    // empty. With first -2, step 0.5 and width 2, the band is pixels 2 to 5; the one exactly at
    // its far edge is left out. The step must be positive.
    const auto index = [&](float across) {
        return static_cast<std::size_t>(
            std::clamp(std::ceil((across - first) / step), 0.0f, static_cast<float>(pixels.size())));
    };
    return pixels.subspan(index(-width / 2), index(width / 2) - index(-width / 2));
}

// Works in scene coordinates, so the specks keep their places in the picture at any resolution.
// One component of the step must be 0.
void AddDust(ScenePoint first, ScenePoint step, float radius, std::span<SceneColour> pixels) {
    const float pixelSize = std::hypot(step.x, step.y);
    for (const ScenePoint speck : kDustSpecks) {
        // Lines run along x or along y.
        const float distanceToLine = std::abs(step.x != 0 ? first.y - speck.y : first.x - speck.x);
        // Most lines pass a speck by, and this spares them the walk over all pixels.
        if (distanceToLine > radius + pixelSize) continue;
        for (std::size_t i = 0; i < pixels.size(); ++i) {
            const auto index = static_cast<float>(i);
            const float x = first.x + index * step.x - speck.x, y = first.y + index * step.y - speck.y;
            pixels[i] = pixels[i] * (1 - 0.9f * Cover(radius - std::sqrt(x * x + y * y), pixelSize));
        }
    }
}

}  // namespace

CFilmHolder::CFilmHolder(Holder holder, Film film, Scenes scenes)
    : m_kind(holder), m_film(film), m_scenes(std::move(scenes)) {
    // The empty pointer added here is replaced by the drawn scene in the next step. After that
    // there is at least one scene, which the modulo in GetScene and the calls of front() rely on.
    if (m_scenes.empty()) m_scenes.emplace_back();
    std::ranges::replace(m_scenes, nullptr, GetDrawnScene());
    switch (holder) {
        case Holder::None:
            break;
        case Holder::Small24x36:
            m_code = 0x7601;
            m_apertures = m_pictures = {{0.3f, 3.5f, 2.4f}, {4.8f, 2.4f, 3.5f}};
            break;
        case Holder::Medium60x60:
            m_code = 0x760A;
            m_apertures = m_pictures = {{0.3f, 5.7f, 5.7f}, {6.8f, 5.7f, 4.25f}};
            break;
        case Holder::Large4x5:
            m_code = 0x7602;
            m_apertures = m_pictures = {{0.3f, 9.4f, 11.9f}};
            break;
        case Holder::Strip24x36x4:
            m_code = 0x7707;
            // One opening for the whole strip, so the gaps between its pictures, such as that from
            // 3.85 to 4.1, show unexposed film.
            m_apertures = {{0.3f, 2.4f, 14.9f}};
            m_pictures = {{0.3f, 2.4f, 3.55f}, {4.1f, 2.4f, 3.55f}, {7.9f, 2.4f, 3.55f}, {11.7f, 2.4f, 3.5f}};
            break;
        case Holder::SlideMount:
        case Holder::SlideFeeder:
        case Holder::BatchFeeder:
            m_code = holder == Holder::BatchFeeder ? 0x7716 : 0x7715;
            m_apertures = m_pictures = {{2.5f, 3.5f, 2.35f}};
            break;
        case Holder::Print:
            m_code = 0x7608;
            m_apertures = m_pictures = {{0, 21.2f, 30.0f}};
            break;
    }
}

// 0 means that the holder is no feeder; GetScene then goes by the picture and not by the place.
int CFilmHolder::GetPlaceCount() const {
    return m_kind == Holder::SlideFeeder ? 10 : m_kind == Holder::BatchFeeder ? 50 : 0;
}

void CFilmHolder::Render(FilmPoint first, float step, bool reflected, std::span<SceneColour> pixels) const {
    const bool beforeHolder = m_kind == Holder::None || first.along < kLeadingEdge;
    std::ranges::fill(pixels, beforeHolder && !reflected ? kOpen : kOpaque);
    if (beforeHolder) return;
    // The code is drawn in both kinds of light, so it is exempt from the test that follows.
    const bool atCode = first.along >= kCodeStart && first.along < kCodeEnd;
    // No light comes back from film, or through a print.
    if (!atCode && reflected != (m_kind == Holder::Print)) return;
    // An empty gate lets light through in place of the film. At the code this holds for the slide
    // feeder only; the others go on to show their code.
    if (IsGateEmpty() && (!atCode || m_kind == Holder::SlideFeeder))
        return void(std::ranges::fill(GetBand(kGateWidth, first.across, step, pixels), kOpen));
    if (atCode) return RenderCode(first, step, pixels);

    const SceneColour unexposed = m_film == Film::Blank ? kOpen : Develop({});
    for (const Area& aperture : m_apertures) {
        if (aperture.Holds(first.along))
            std::ranges::fill(GetBand(aperture.width, first.across, step, pixels), unexposed);
    }
    for (const Area& picture : m_pictures) {
        if (m_film == Film::Blank || !picture.Holds(first.along)) continue;
        const std::span<SceneColour> band = GetBand(picture.width, first.across, step, pixels);
        // The band may begin some pixels into the line, so its first place is moved on by as many
        // steps.
        RenderPicture(picture,
                      {first.across + step * static_cast<float>(band.data() - pixels.data()), first.along},
                      step, band);
    }
}

void CFilmHolder::RenderCode(FilmPoint first, float step, std::span<SceneColour> pixels) const {
    // Bit 16 and bit 0 are the open outer fields, with the code's 15 bits between them. Field 2 *
    // n is bit 16 - n: for 0x7601, fields 2, 4 and 6 are open and field 8 is closed.
    const std::uint32_t openFields = 1u << 16 | std::uint32_t{m_code} << 1 | 1u;
    for (std::size_t i = 0; i < pixels.size(); ++i) {
        const float position =
            (first.across + step * static_cast<float>(i)) / kCodeFieldWidth + kCodeFields / 2.0f;
        const int field = static_cast<int>(position);
        // The position is tested as well as the field, since the cast turns -0.5 into 0, which
        // would widen the first field. Both limits also keep the shift in range.
        if (position >= 0 && field < kCodeFields && field % 2 == 0 && (openFields >> (16 - field / 2) & 1))
            pixels[i] = kOpen;
    }
}

void CFilmHolder::RenderPicture(const Area& picture, FilmPoint first, float step,
                                std::span<SceneColour> pixels) const {
    const ScenePoint start = ToScene(picture, first);
    // Must turn and mirror as ToScene does, or the pixels after the first would run the wrong way.
    const float distance = (IsMirrored() ? -step : step) / GetSceneHeight(picture);
    const ScenePoint sceneStep = IsTurned(picture) ? ScenePoint{0, -distance} : ScenePoint{distance, 0};
    GetScene(picture).Render(start, sceneStep, pixels);

    // The grain gives the autofocus something to look at everywhere.
    const auto grainRow = static_cast<std::uint32_t>(first.along / kGrainSize);
    for (std::size_t i = 0; i < pixels.size(); ++i) {
        // Places left of the axis are negative, and a negative float has no defined conversion to
        // an unsigned number. Adding 20 keeps even the widest picture, which begins at -10.6,
        // above 0.
        const auto grainColumn =
            static_cast<std::uint32_t>((first.across + step * static_cast<float>(i) + 20) * (1 / kGrainSize));
        pixels[i] = Develop(pixels[i]) * (1 + kGrainDepth * (Random(grainColumn, grainRow) - 0.5f));
    }
    // Comes after developing, because dust lies on the film and darkens a negative too.
    AddDust(start, sceneStep, kDustRadius / GetSceneHeight(picture), pixels);
}

SceneColour CFilmHolder::Develop(SceneColour colour) const {
    if (m_film == Film::Negative)
        return {kRedLayer(colour.red), kGreenLayer(colour.green), kBlueLayer(colour.blue)};
    // Clear slide film still takes a good quarter of the light.
    return colour * 0.7f + kOpen * 0.001f;
}

const CScene& CFilmHolder::GetScene(const Area& picture) const {
    // The picture must be an element of m_pictures and not a copy, as its address gives its
    // number. Too few scenes start over: two scenes on a strip show as 0, 1, 0, 1.
    const std::size_t number = GetPlaceCount() != 0 ? m_place : &picture - m_pictures.data();
    return *m_scenes[number % m_scenes.size()];
}

float CFilmHolder::GetSceneHeight(const Area& picture) const {
    const auto [width, height] = IsTurned(picture) ? std::pair(picture.length, picture.width)
                                                   : std::pair(picture.width, picture.length);
    // The larger of the two, so that the scene fills the picture and what is left over is cut off.
    // An upright picture 3.5 wide and 2.4 long with a scene 1.25 wide gives 2.8, of which 2.4
    // shows. The first scene's width stands for all.
    return std::max(height, width / m_scenes.front()->GetWidth());
}

ScenePoint CFilmHolder::ToScene(const Area& picture, FilmPoint point) const {
    const float across = (IsMirrored() ? -point.across : point.across) / GetSceneHeight(picture);
    const float along = (point.along - picture.top - picture.length / 2) / GetSceneHeight(picture);
    const float centre = m_scenes.front()->GetWidth() / 2;
    return IsTurned(picture) ? ScenePoint{centre + along, 0.5f - across}
                             : ScenePoint{centre + across, 0.5f + along};
}

FilmPoint CFilmHolder::Locate(ScenePoint point, std::size_t index) const {
    const Area& picture = m_pictures.at(index);
    const float x = (point.x - m_scenes.front()->GetWidth() / 2) * GetSceneHeight(picture),
                y = (point.y - 0.5f) * GetSceneHeight(picture);
    const float across = IsTurned(picture) ? -y : x;
    return {IsMirrored() ? -across : across, picture.top + picture.length / 2 + (IsTurned(picture) ? x : y)};
}
