// A message about many pictures, with their names.
#pragma once

#include <span>
#include <string>

#include "engine/foundation/texts/catalogue.h"

// The text is of the group kMessProcessing.
inline std::string ListPictures(std::int32_t text, std::span<const std::string> names) {
    constexpr std::size_t mostNames = 20;
    std::string message = GetCatalogueText(kMessProcessing, text);
    for (std::size_t i = 0; i < std::min(names.size(), mostNames); ++i)
        message += "\n" + names[i];
    return names.size() > mostNames ? message + "\n..." : message;
}
