#pragma once

#include <memory>

class CImageDescription;
class CImageSetting;
class CScannerTIFF;

// The settings with which an opened TIFF file is shown as it is, and is saved as the same picture.
// Frame and unit stay as they are.
std::unique_ptr<CImageSetting> MakeSettingOfTiff(const CScannerTIFF& file, const CImageDescription& current);
