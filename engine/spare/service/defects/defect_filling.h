// Replaces the defect pixels of a frame by the mean of good neighbours. One without any keeps its value.
#pragma once

#include "engine/spare/service/sensor_plane.h"

class CSensorDefects;

// From the eight adjacent pixels, for dark frames.
void FillDefects(const SensorPlane& image, const CSensorDefects& defects);
// From the eight nearest pixels of the same colour.
void FillDefectsSameColor(const SensorPlane& image, const CSensorDefects& defects);
// From the same colour too: along the axes if that gives two, else with the diagonals, else from farther
// away.
void FillDefectsFromNearest(const SensorPlane& image, const CSensorDefects& defects);
// Makes 0 the mark of a defect, except in the outermost columns.
void MarkDefectsInImage(const SensorPlane& image, const CSensorDefects& defects);
