// Texts of the message catalogue for code that must also run before there is one.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>

#include "engine/foundation/texts/message_group.h"

// The values replace the text's placeholders (%i, %d, %s) in order. A catalogue is data, so it never reaches
// printf. Empty without a catalogue.
std::string GetCatalogueText(MessageGroupId group, std::int32_t number,
                             std::initializer_list<std::string> values = {});
// Shows that text in a message box.
void ShowCatalogueText(MessageGroupId group, std::int32_t number,
                       std::initializer_list<std::string> values = {});
void ShowMessageText(const char* text);
