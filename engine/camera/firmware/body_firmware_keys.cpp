#include "engine/camera/firmware/body_firmware_keys.h"

#include <charconv>
#include <sstream>

#include "engine/camera/firmware/firmware_files.h"
#include "engine/camera/protocol/byte_order.h"

namespace {

template <class Value>
bool FindValue(const std::string& text, std::string_view prefix, Value& value) {
    std::istringstream words(text);
    for (std::string word; words >> word;) {
        if (!word.starts_with(prefix)) continue;
        const char* const end = word.data() + word.size();
        const auto [stop, error] = std::from_chars(word.data() + prefix.size(), end, value, 16);
        return error == std::errc() && stop == end;
    }
    return false;
}

}  // namespace

std::optional<BodyFirmwareKeys> LoadBodyFirmwareKeys() {
    const auto file = ReadFirmwareFolderFile("BodyFirmwareKeys.txt");
    if (!file) return std::nullopt;
    const std::string text(file->begin(), file->end());
    BodyFirmwareKeys keys;
    std::uint32_t request = 0;
    if (!FindValue(text, "FlashUnlock=", keys.flashUnlock) ||
        !FindValue(text, "GuardValue=", keys.guardValue) ||
        !FindValue(text, "GuardAddress=", keys.guardAddress) || !FindValue(text, "DownloadRequest=", request))
        return std::nullopt;
    keys.downloadRequest = {ByteOf(request, 3), {ByteOf(request, 2), ByteOf(request, 1), ByteOf(request, 0)}};
    return keys;
}
