/*
 * Fetches a text from the catalogue and puts the values in for its placeholders, from left to
 * right. While gMessageFactory is null, lookups give an empty text and nothing is shown.
 */
#include "engine/foundation/texts/catalogue.h"

#include "engine/foundation/texts/message_factory.h"

namespace {

std::size_t FindPlaceholder(const std::string& text, std::size_t from) {
    // An empty text makes the limit wrap to npos, and the failed search doesn't lie below that, so
    // the loop ends.
    for (std::size_t at = text.find('%', from); at < text.size() - 1; at = text.find('%', at + 1)) {
        const char kind = text[at + 1];
        if (kind == 'i' || kind == 'd' || kind == 's') return at;
    }
    return std::string::npos;
}

}  // namespace

std::string GetCatalogueText(MessageGroupId group, std::int32_t number,
                             std::initializer_list<std::string> values) {
    if (!gMessageFactory) return {};
    std::string text = gMessageFactory->GetMessage(group, number);
    std::size_t position = 0;
    for (const std::string& value : values) {
        position = FindPlaceholder(text, position);
        if (position == std::string::npos) break;
        text.replace(position, 2, value);
        // Going on after the value keeps a percent sign inside it from being filled by the next
        // one.
        position += value.size();
    }
    return text;
}

void ShowCatalogueText(MessageGroupId group, std::int32_t number, std::initializer_list<std::string> values) {
    ShowMessageText(GetCatalogueText(group, number, values).c_str());
}

void ShowMessageText(const char* text) {
    if (gMessageFactory) gMessageFactory->ShowText(text);
}
