/*
 * Wires up the tone curves of a correction: three curves shared by all channels, and for each
 * channel a composite of shared, own and gradation curves, which highShadow is given and result
 * joins with the inversion.
 */
#include "engine/imagemodel/curves/curve_network.h"

#include "engine/imagemodel/image_correction.h"

// Members are built in the order of their declaration, so the shared curves exist before the
// channels take their addresses.
CCurveNetwork::CCurveNetwork(CImageCorrection& owner)
    : contrast(&owner),
      gamma(&owner),
      commonNegative(&owner, 158.7f, 100.6f),
      channels{Channel(*this, owner, 1, 107.5f, 145.1f), Channel(*this, owner, 2, 139.9f, 124.5f),
               Channel(*this, owner, 3, 146.7f, 90.4f)} {}

CCurveNetwork::Channel::Channel(CCurveNetwork& network, CImageCorrection& owner, std::int32_t number,
                                float negativeX, float negativeY)
    : inversion(&owner, number),
      negative(&owner, negativeX, negativeY),
      highShadow(&owner, number, &composite) {
    composite.AddCurve(&network.gamma, CAggregateCurve::kCompose);
    composite.AddCurve(&owner.GetGradation(0), CAggregateCurve::kCompose);
    composite.AddCurve(&network.commonNegative, CAggregateCurve::kCompose);
    composite.AddCurve(&negative, CAggregateCurve::kCompose);
    // Channel 1 adds gradation 1 and subtracts gradation 4, channel 3 takes 3 and 6; gradation 0
    // goes into all three.
    composite.AddCurve(&owner.GetGradation(number), CAggregateCurve::kAdd);
    composite.AddCurve(&owner.GetGradation(number + 3), CAggregateCurve::kSubtract);
    composite.AddCurve(&network.contrast, CAggregateCurve::kCompose);
    composite.AddCurve(&grayBalance, CAggregateCurve::kCompose);

    result.AddCurve(&inversion, CAggregateCurve::kCompose);
    result.AddCurve(&highShadow, CAggregateCurve::kCompose);
}
