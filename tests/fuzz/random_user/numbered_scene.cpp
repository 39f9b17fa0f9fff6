/*
 * Traces a picture back to the number of the scene it shows. FindScene has the fields of each
 * candidate number computed at three aspect ratios, and CorrelateInAnyOrientation scores them
 * against the given fields through Orient and Correlate; the highest score names the scene.
 * BlackWhiteNegative::Render stands apart from this and turns the light of another scene into that
 * of its negative.
 */
#include "tests/fuzz/random_user/numbered_scene.h"

#include <cmath>

// Each channel loses its own mean before the three are pooled, which keeps a shift of a whole
// channel from lowering the score. `first` must not be empty, and `second` needs at least as many
// fields, since it is read at the same indices.
double Correlate(const Fields& first, const Fields& second) {
    double products = 0, firstSquares = 0, secondSquares = 0;
    for (int channel = 0; channel < 3; ++channel) {
        const auto getMean = [channel](const Fields& fields) {
            double sum = 0;
            for (const Rgb& field : fields)
                sum += field[channel];
            return sum / static_cast<double>(fields.size());
        };
        const double firstMean = getMean(first), secondMean = getMean(second);
        for (std::size_t field = 0; field < first.size(); ++field) {
            const double a = first[field][channel] - firstMean, b = second[field][channel] - secondMean;
            products += a * b;
            firstSquares += a * a;
            secondSquares += b * b;
        }
    }
    // The 1 keeps the root above zero: a list of uniform colour gives 0 / 1 = 0 instead of a
    // division by zero.
    return products / std::sqrt(firstSquares * secondSquares + 1);
}

Fields GetFieldsOfScene(int number, const std::function<ScenePoint(Fraction)>& toScene, bool isGray) {
    const NumberedScene scene(number, isGray);
    constexpr int samples = 8;
    Fields fields;
    for (int row = 0; row < kFields; ++row) {
        for (int column = 0; column < kFields; ++column) {
            Rgb sum{};
            for (int sample = 0; sample < samples * samples; ++sample) {
                // Sample 9 of the 64 lies at (1 + 0.5) / 8 = 0.1875 of the field, both across and
                // down.
                const SceneColour colour =
                    scene.GetColour(toScene({(column + (sample % samples + 0.5) / samples) / kFields,
                                             (row + (sample / samples + 0.5) / samples) / kFields}));
                for (int channel = 0; channel < 3; ++channel)
                    sum[channel] += static_cast<int>(255 * std::sqrt(colour[channel]));
            }
            for (int& level : sum)
                level /= samples * samples;
            fields.push_back(sum);
        }
    }
    return fields;
}

namespace {

// Mirrored for odd ways, then turned by quarters.
Fields Orient(const Fields& fields, int way) {
    // Walks over the places of the result and looks up where each came from. After one turn, place
    // (0, 0) takes the field at (0, kFields - 1), the lower left one, which is a clockwise
    // quarter. std::pair copies both values before std::tie overwrites x.
    Fields oriented;
    for (int row = 0; row < kFields; ++row) {
        for (int column = 0; column < kFields; ++column) {
            int x = way % 2 ? kFields - 1 - column : column, y = row;
            for (int turn = way / 2; turn > 0; --turn)
                std::tie(x, y) = std::pair(y, kFields - 1 - x);
            oriented.push_back(fields[y * kFields + x]);
        }
    }
    return oriented;
}
// The whole picture, whose longer side is that many times the shorter one.
Fields GetFieldsOfWhole(int number, double aspect, bool isGray) {
    const double middle = NumberedScene(number).GetWidth() / 2;
    const auto toScene = [&](Fraction place) {
        return ScenePoint{static_cast<float>(middle + (place.x - 0.5) * aspect), static_cast<float>(place.y)};
    };
    return GetFieldsOfScene(number, toScene, isGray);
}

}  // namespace

void BlackWhiteNegative::Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const {
    m_scene->Render(first, step, pixels);
    for (SceneColour& pixel : pixels) {
        // The density rises with the logarithm of the light, straight above a soft foot.
        constexpr float base = 0.25f, contrast = 0.62f, foot = 0.25f, footEnd = 2.1f;
        const float light = 0.3f * pixel.red + 0.59f * pixel.green + 0.11f * pixel.blue;
        // The lower limit keeps the logarithm finite for black. Light 1 gives exposure 2.1,
        // density 1.55 and a pixel of about 0.04; black ends near 0.80.
        const float exposure = std::log10(std::max(light, 1e-4f)) + footEnd;
        const float density = base + contrast * foot * std::log1p(std::exp(exposure / foot));
        pixel = SceneColour{1, 1, 1} * (1.43f * std::pow(10.0f, -density));
    }
}

double CorrelateInAnyOrientation(const Fields& first, const Fields& second) {
    double best = -1;
    for (int way = 0; way < 8; ++way)
        best = std::max(best, Correlate(first, Orient(second, way)));
    return best;
}

FoundScene FindScene(const Fields& fields, int count, bool isGray) {
    FoundScene best;
    for (int scene = 0; scene < count; ++scene) {
        for (const double aspect : {1.0, 1.34, 1.5}) {
            const double likeness =
                CorrelateInAnyOrientation(fields, GetFieldsOfWhole(scene, aspect, isGray));
            // On a tie the lower number stays, and with a `count` of 0 the number remains -1.
            if (likeness > best.likeness) best = {scene, likeness};
        }
    }
    return best;
}
