// Names of the folders of stored settings, from the message catalogue.
#pragma once

#include <cstdint>
#include <string>

#include "engine/foundation/texts/message_factory.h"

enum SetupText : std::int32_t {
    kTextSettings = 1,
    kTextScanner = 2,
    kTextCamera = 3,
    kTextStandard = 4,
    kTextStandardNegative = 5,
    kTextUserDefined = 6,
    kTextBatchPresets = 7,
    kTextCurrentCapture = 8,
};

inline std::string GetSetupText(SetupText number) {
    return gMessageFactory ? gMessageFactory->GetMessage(kMessLocations, number) : "";
}
