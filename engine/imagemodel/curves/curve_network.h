// The tone curves that a correction makes from its settings, and how they hang together: for each channel
// result(x) = highShadow(inversion(x)), where highShadow stretches the composite curve between the channel's
// shadow and highlight. The correction owns the network; the gradation curves in it are the correction's.
#pragma once

#include <array>

#include "engine/imagemodel/curves/composed_curves.h"
#include "engine/imagemodel/curves/parametric_curves.h"
#include "engine/imagemodel/curves/point_curve.h"

class CCurveNetwork {
public:
    explicit CCurveNetwork(CImageCorrection& owner);
    CCurveNetwork(const CCurveNetwork&) = delete;
    CCurveNetwork& operator=(const CCurveNetwork&) = delete;

    struct Channel {
        Channel(CCurveNetwork& network, CImageCorrection& owner, std::int32_t number, float negativeX,
                float negativeY);
        Channel(const Channel&) = delete;
        Channel& operator=(const Channel&) = delete;

        CGammaNegCurve inversion;
        CNegativeCurve negative;
        CSinglePointCurve grayBalance;
        CAggregateCurve composite;
        CHighShadowCurve highShadow;
        CAggregateCurve result;
    };

    CContrastCurve contrast;
    CGammaCurve gamma;
    CNegativeCurve commonNegative;
    // Red, green and blue.
    std::array<Channel, 3> channels;
};
