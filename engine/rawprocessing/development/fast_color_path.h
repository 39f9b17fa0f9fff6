#pragma once

class CRawFastPath;

// The matrix, shadow and desaturation steps of a colour correction in single precision. It
// has no state, so all processors and threads share the one.
CRawFastPath& GetFastColorPath();
