#include "engine/devices/pages/mode_page.h"

#include <algorithm>

#include "engine/devices/transport/hw_interface.h"

namespace {

constexpr std::size_t kLearningReadSize = 12;
constexpr std::uint32_t kSaveFlag = 0x10;
constexpr auto kNothingToWrite = static_cast<ScsiStatus>(1);

std::size_t GetStatedLength(std::span<const std::uint8_t> answer) {
    return answer[0] | answer[1] << 8;
}

}  // namespace

CModePage::CModePage(std::uint8_t pageCode, std::uint16_t declaredLength)
    : m_pageCode(pageCode),
      m_declaredLength(declaredLength),
      m_buffer(declaredLength ? declaredLength + kHeaderSize : 0) {}

ScsiStatus CModePage::Read(CHWInterface* transport, PageSet set) {
    if (!transport) return ScsiStatus::Good;
    const PageSet sent = set == PageSet::Any ? PageSet::Working : set;

    ScsiStatus status = ScsiStatus::Good;
    std::size_t length = m_declaredLength;
    if (length == 0) {
        std::uint8_t start[kLearningReadSize]{};
        status = Sense(*transport, sent, start);
        if (IsGoodOrTolerated(status)) length = GetStatedLength(start);
    }
    if (length > 0) {
        status = ReadContents(*transport, sent, length);
        if (GetUInt16(0) != 0) return status;
    }

    if (set == PageSet::Any) return Read(transport, PageSet::Stored);
    SetDefaults();
    return status;
}

// Devices transfer an even number of bytes. A failed read leaves the values as they were, never half new.
ScsiStatus CModePage::ReadContents(CHWInterface& transport, PageSet set, std::size_t length) {
    const std::size_t used = length + kHeaderSize;
    // Kept, because a running scan reads a page every few lines.
    thread_local std::vector<std::uint8_t> answer;
    answer = m_buffer;
    answer.resize(used + used % 2);
    const ScsiStatus status = Sense(transport, set, answer);
    if (IsGoodOrTolerated(status)) m_buffer.assign(answer.data(), answer.data() + used);
    return status;
}

ScsiStatus CModePage::Sense(CHWInterface& transport, PageSet set, std::span<std::uint8_t> answer) const {
    const std::uint32_t address = std::uint32_t{m_pageCode} << 24 | static_cast<std::uint32_t>(set) << 16;
    const ScsiStatus status = transport.SendCDB(kHwiModeSense, address, answer);
    if (status != ScsiStatus::Good) return status;
    const std::size_t received = answer.size() - std::min(answer.size(), transport.GetResidue());
    return received < std::min(answer.size(), GetStatedLength(answer) + kHeaderSize) ? ScsiStatus::Failed
                                                                                     : status;
}

ScsiStatus CModePage::Write(CHWInterface* transport, PageSet set, bool save) {
    if (m_buffer.size() <= kDataOffset) return kNothingToWrite;
    if (!transport) return ScsiStatus::Good;

    std::fill_n(m_buffer.begin(), kDataOffset, 0);
    SetUInt16(0, static_cast<std::uint16_t>(m_buffer.size() - kHeaderSize));
    SetByte(5, 1);
    SetByte(kHeaderSize, m_pageCode);
    SetUInt16(kHeaderSize + 1, static_cast<std::uint16_t>(m_buffer.size() - kDataOffset));

    const std::uint32_t flags = static_cast<std::uint32_t>(set) | (save ? kSaveFlag : 0);
    return transport->SendCDB(kHwiModeSelect, flags << 16, m_buffer, Completion::Wait, 1);
}

std::uint32_t CModePage::GetValue(std::size_t offset, std::size_t size) const {
    if (offset > m_buffer.size() || size > m_buffer.size() - offset) return 0;
    std::uint32_t value = 0;
    for (std::size_t i = 0; i < size; ++i)
        value |= std::uint32_t{m_buffer[offset + i]} << (8 * i);
    return value;
}

void CModePage::SetValue(std::size_t offset, std::size_t size, std::uint32_t value) {
    if (offset > m_buffer.size() || size > m_buffer.size() - offset) return;
    for (std::size_t i = 0; i < size; ++i)
        m_buffer[offset + i] = static_cast<std::uint8_t>(value >> (8 * i));
}

std::string CModePage::GetText(std::size_t offset, std::size_t size) const {
    std::string text;
    for (std::size_t i = 0; i < size && GetByte(offset + i) != 0; ++i)
        text += static_cast<char>(GetByte(offset + i));
    return text;
}

void CModePage::SetText(std::size_t offset, std::size_t size, std::string_view text) {
    for (std::size_t i = 0; i < size; ++i)
        SetByte(offset + i, i < text.size() ? static_cast<std::uint8_t>(text[i]) : 0);
}
