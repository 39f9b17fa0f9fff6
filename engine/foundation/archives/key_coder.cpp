#include "engine/foundation/archives/key_coder.h"

#include <cstring>

#include "engine/foundation/texts/text_helpers.h"

void CKeyCoder::ReadCString(std::string_view key, std::int32_t maximum, char* buffer) {
    std::string text = ReadString(key);
    if (maximum > 0) text = CutText(text, maximum);
    std::memcpy(buffer, text.c_str(), text.size() + 1);
}
