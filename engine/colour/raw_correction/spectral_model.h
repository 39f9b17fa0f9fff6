// How daylight of a colour temperature looks to a sensor behind its filter. Temperatures are in kelvin,
// wavelengths in nanometres.
#pragma once

#include "engine/colour/maths/color_matrix.h"

class CRawColorCorrection;

enum class OpticalFilter { kNone = 0, kPlain = 1, kSensor = 3 };

double FilterTransmission(double wavelength, OpticalFilter filter);
// Relative spectral power.
double DaylightPower(double kelvin, double wavelength, OpticalFilter filter);

// The sensor's mean response to the light of a band, sampled every 10 nm.
CColorVector IntegrateChannels(const CRawColorCorrection& correction, double kelvin, double centre,
                               double halfWidth, OpticalFilter filter);
// Leads from one light to another, judged by the bands around three wavelengths.
CColorMatrix WhiteMatrix(const CRawColorCorrection& correction, OpticalFilter filter, double fromKelvin,
                         double toKelvin, const CColorVector& wavelengths);
// white x matrix, scaled so that the rows keep their sums: what was neutral stays so.
CColorMatrix AdaptMatrix(const CColorMatrix& matrix, const CColorMatrix& white);

// To the nearest multiple of 10.
int RoundWavelength(double wavelength);
