// The digital camera body, which takes lines of text.
#include <algorithm>
#include <cctype>

#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"

namespace {

// 13 for a reply that contains " V1.3-".
std::optional<std::int32_t> FindVersion(const std::string& reply) {
    const auto isDigit = [](char character) { return character >= '0' && character <= '9'; };
    for (std::size_t at = reply.find(" V"); at != reply.npos && at + 6 <= reply.size();
         at = reply.find(" V", at + 1)) {
        const char* text = &reply[at + 2];
        if (isDigit(text[0]) && text[1] == '.' && isDigit(text[2]) && text[3] == '-') {
            return (text[0] - '0') * 10 + (text[2] - '0');
        }
    }
    return std::nullopt;
}

// The body repeats the command's letter and ends its line.
bool IsReplyTo(const std::string& command, const std::string& reply) {
    const auto letter = std::ranges::find_if(command, [](unsigned char c) { return std::isalpha(c) != 0; });
    if (letter == command.end() || reply.empty()) return true;
    const std::size_t at = reply.find(*letter);
    return at != reply.npos && reply.find("\r\n", at) != reply.npos;
}

std::int32_t ToTiming(double value) {
    return static_cast<std::int32_t>(value > 0 ? std::min(value, 65535.0) : 0);
}

}  // namespace

void CCameraBackProtocol::GreetDigitalBody() {
    m_digitalBody = {};
    m_Body.limits.reset();
    m_Body.aperture = m_Body.battery = 0;
    std::string reply;
    if (SendBodyText({"v\n", 32}, reply) == BackResult::kOK) {
        m_digitalBody.version = FindVersion(reply).value_or(m_digitalBody.version);
    }
    if (m_digitalBody.version >= 13) (void)SendBodyText({"f=921\n"}, reply);

    CModePageDisplaySetup page;
    if (ReadModePage(page) != BackResult::kOK ||
        !(page.Get(page.kExposeFromBack) || page.Get(page.kFlashSync)))
        return;
    page.Set(page.kExposeFromBack, false);
    page.Set(page.kFlashSync, false);
    (void)WriteModePage(page);
}

BackResult CCameraBackProtocol::SendBodyText(const BodyText& text, std::string& reply) {
    reply.clear();
    if (Is(BackType::kOld) && HasFirmware(7091)) return SendOldBodyText(text, reply);
    if (Is(BackType::kBank) && m_Body.code == kBodyDigital) return SendBankBodyText(text, reply);
    return BackResult::kNotInFirmware;
}

BackResult CCameraBackProtocol::SendOldBodyText(const BodyText& text, std::string& reply) {
    DrainOldBody();
    for (const char character : text.command) {
        if (const BackResult result = WriteAuxByte(character); result != BackResult::kOK) return result;
        Wait(1);
    }
    Wait(text.waitMilliseconds);
    for (std::uint8_t character = 0;
         reply.size() < text.maxReplyLength && ReadAuxByte(character) == BackResult::kOK;) {
        reply += static_cast<char>(character);
    }
    return IsGoodOrTolerated(m_lastStatus) ? BackResult::kOK : BackResult::kFailed;
}

BackResult CCameraBackProtocol::ReadBodyReply(std::size_t maxLength, std::string& reply) {
    std::vector<std::uint8_t> bytes(maxLength);
    const BackResult result = ReadMemory(0, kMemoryBodyText, bytes);
    reply.assign(bytes.begin(), std::ranges::find(bytes, 0));
    return result;
}

BackResult CCameraBackProtocol::SendBankBodyText(const BodyText& text, std::string& reply) {
    (void)ReadBodyReply(32, reply);
    const std::span line(reinterpret_cast<const std::uint8_t*>(text.command.c_str()),
                         text.command.size() + 1);
    for (int attempt = 0; attempt < 8; ++attempt) {
        // Time for a body that has lost track to start over.
        if (attempt == 4) Wait(3000);
        if (WriteMemory(0, kMemoryBodyText, line) != BackResult::kOK) continue;
        Wait(static_cast<std::uint32_t>(text.command.size() * 3 / 2) + text.waitMilliseconds);
        const BackResult result = ReadBodyReply(16, reply);
        if (!IsReplyTo(text.command, reply)) continue;
        reply.resize(std::min(reply.size(), text.maxReplyLength));
        return result;
    }
    reply.clear();
    return BackResult::kNoAnswerFromBody;
}

BackResult CCameraBackProtocol::WriteBodyTimings(std::span<const float, 5> values, bool onlyIfChanged) {
    if (Is(BackType::kBank)) return SendTimingsAsText(values, onlyIfChanged);
    if (Is(BackType::kEdition) && m_Body.code == kBodyDigital) {
        std::ranges::transform(values, m_digitalBody.timings.begin(), ToTiming);
        m_digitalBody.pending = true;
        return BackResult::kOK;
    }
    if (!Is(BackType::kOld) || !HasFirmware(6000)) return BackResult::kNotInFirmware;
    std::array<std::uint8_t, 10> data;
    for (std::size_t i = 0; i < values.size(); ++i)
        WriteLittleEndian(data, 2 * i, 2, ToTiming(values[i]));
    DrainOldBody();
    const BackResult result = SendNumberedCommand(kOldBodyTimings, data);
    DrainOldBody();
    return result;
}

BackResult CCameraBackProtocol::SendTimingsAsText(std::span<const float, 5> values, bool onlyIfChanged) {
    std::array<std::int32_t, 5> timings;
    std::ranges::transform(values, timings.begin(),
                           [&](float value) { return ToTiming(value * m_digitalBody.factor); });
    if (onlyIfChanged && timings == m_digitalBody.timings) return BackResult::kOK;
    std::string reply;
    for (std::size_t i = 0; i < timings.size(); ++i) {
        const std::string line = "t" + std::to_string(i) + "=" + std::to_string(timings[i]) + "\n";
        if (const BackResult result = SendBodyText({line, 12}, reply); result != BackResult::kOK)
            return result;
        m_digitalBody.timings[i] = timings[i];
    }
    if (*std::max_element(timings.begin() + 1, timings.end()) == 0) return BackResult::kOK;
    m_digitalBody.pending = true;
    return SendBodyText({"G\n", 12}, reply);
}

// The body is ready when it has nothing more to say.
void CCameraBackProtocol::DrainOldBody() {
    std::uint8_t dropped = 0;
    for (int poll = 0; poll < 32; ++poll) {
        if (ReadAuxByte(dropped) != BackResult::kOK) return;
    }
}

BackResult CCameraBackProtocol::WriteAuxByte(std::uint8_t value) {
    return HasAuxPort() ? SendOldBytes(kOldBodyCharacter, {0, value}) : BackResult::kNotInFirmware;
}

BackResult CCameraBackProtocol::ReadAuxByte(std::uint8_t& value) {
    if (!HasAuxPort()) return BackResult::kNotInFirmware;
    std::array<std::uint8_t, 4> reply{};
    const BackResult result =
        SendNumberedCommand(kOldBodyReply, std::span(reply).first(HasFirmware(7091) ? 2 : 4));
    value = reply[1];
    return result == BackResult::kOK && reply[0] == 0 ? BackResult::kFailed : result;
}
