#pragma once

class CImageCorrection;
class CImageDescription;
class CImageSetting;
class CStream;

// A correction and a description together, in keyed form. Nothing happens when one is missing.
void WriteSettingsToKeyCoder(const CImageCorrection* correction, CStream* stream,
                             const CImageDescription* description);
void ReadSettingsFromKeyCoder(CStream* stream, CImageCorrection* correction, CImageDescription* description);

// Whether a picture looks the same with both, which must be complete.
bool LookTheSame(const CImageSetting& one, const CImageSetting& other);
