// Where the image data finds setups by their ids. The handler of full setups derives from it.
#pragma once

#include <cstdint>
#include <string>

class CImageCorrection;
class CImageDescription;

class CSetupSource {
public:
    virtual ~CSetupSource() = default;

    // Empty for an unknown id.
    virtual std::string GetSetupName(std::int32_t id) const = 0;
    // Fills both; 0 for success.
    virtual bool LoadSettingById(std::int32_t id, CImageCorrection& correction,
                                 CImageDescription& description) = 0;
};
