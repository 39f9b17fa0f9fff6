#pragma once

#include <memory>

#include "platform/base/string.h"

class CFileSpec;
class CImageCorrection;
class CImageDescription;
class CImageSetting;
class CScannerTIFF;

// The settings with which an opened TIFF file is shown as it is, and is saved as the same picture.
// Frame and unit stay as they are.
std::unique_ptr<CImageSetting> MakeSettingOfTiff(const CScannerTIFF& file, const CImageDescription& current);
// The installed profile that such a file has now: somebody may have replaced the one of that name since it
// was opened. Without a name when the file can't be read.
CFileSpec FindProfileOfTiff(const CFileSpec& file);
// Leaves all levels as they are.
void SetNeutralLevels(CImageCorrection& correction);
// Takes all corrections back that such a file has got since.
void ResetCorrectionsOfTiff(CImageCorrection& correction);

// What a save would make of an opened file now. How it is only looked at doesn't count.
std::unique_ptr<CImageSetting> CopyOutputSettingsOfTiff();

// Why a TIFF file cannot be shown as the picture that it is. Empty when it can.
CString DescribeTiffObstacle(const CFileSpec& file);
