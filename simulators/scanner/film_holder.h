// What lies in the simulated scanner's light path: a holder with its code and apertures, and the film in it.
// Lengths are in centimetres: `across` from the optical axis, `along` from where a scan of the holder starts.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "simulators/scene/scene.h"

enum class Film {
    Slide,
    Negative,
    // Nothing in the apertures, or a white sheet on the print holder: for white calibrations.
    Blank,
};

enum class Holder {
    None,
    // A 36 x 24 picture, then a 24 x 36 one.
    Small24x36,
    // A 60 x 60 picture, then a 60 x 45 one.
    Medium60x60,
    Large4x5,
    Strip24x36x4,
    // One mounted slide.
    SlideMount,
    // Mounted slides in 10 and in 50 places. The slides in even places lie mirrored.
    SlideFeeder,
    BatchFeeder,
    // An A4 print, in reflected light.
    Print,
};

struct FilmPoint {
    float across = 0;
    float along = 0;
};

// Specks of dust on every picture, by the place in the scene that they hide.
constexpr ScenePoint kDustSpecks[] = {{0.38f, 0.20f}, {0.70f, 0.27f}, {1.13f, 0.24f}, {1.20f, 0.33f}};
// As large on every film.
constexpr float kDustRadius = 0.0029f;

class CFilmHolder {
public:
    // Where the code can be read, and the holder's leading edge.
    static constexpr float kCodeStart = -0.92f;
    static constexpr float kCodeEnd = -0.66f;
    static constexpr float kLeadingEdge = -1.4f;

    using Scenes = std::vector<std::shared_ptr<const CScene>>;

    // The pictures of a holder, or the places of a feeder, show the scenes in turn, which are equally wide.
    // Null, and none, is the drawn one.
    CFilmHolder(Holder holder, Film film, Scenes scenes);

    Holder GetKind() const { return m_kind; }
    // 0 for a holder that is no feeder.
    int GetPlaceCount() const;
    // Place 0 is the empty gate.
    void SetPlace(int place) { m_place = place; }

    // The fraction of the light that reaches each pixel; pixel i lies at across + i * step.
    void Render(FilmPoint first, float step, bool reflected, std::span<SceneColour> pixels) const;

    // The scene fills each picture; it is turned clockwise in an upright one and cropped to fit.
    FilmPoint Locate(ScenePoint point, std::size_t picture = 0) const;
    // The fraction of the light that the film passes where the scene has this colour, grain aside.
    SceneColour Develop(SceneColour colour) const;

private:
    struct Area {
        float top, width, length;

        bool Holds(float along) const { return along >= top && along < top + length; }
    };

    bool IsTurned(const Area& picture) const { return picture.length > 1.1f * picture.width; }
    bool IsMirrored() const { return GetPlaceCount() != 0 && m_place % 2 == 0; }
    bool IsGateEmpty() const { return GetPlaceCount() != 0 && m_place == 0; }
    const CScene& GetScene(const Area& picture) const;
    float GetSceneHeight(const Area& picture) const;
    ScenePoint ToScene(const Area& picture, FilmPoint point) const;
    void RenderCode(FilmPoint first, float step, std::span<SceneColour> pixels) const;
    void RenderPicture(const Area& picture, FilmPoint first, float step, std::span<SceneColour> pixels) const;

    Holder m_kind;
    Film m_film;
    Scenes m_scenes;
    std::uint16_t m_code = 0;
    std::vector<Area> m_apertures;
    std::vector<Area> m_pictures;
    int m_place = 0;
};
