#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

// Cuts a stream of samples, which arrives in chunks of any length, into lines.
class CLineSplitter {
public:
    // A stream of lines without samples is empty.
    CLineSplitter() = default;
    explicit CLineSplitter(std::size_t lineLength) : m_lineLength(lineLength) {}

    // Calls onLine(samples, index) for each line that the chunk completes.
    template <class OnLine>
    void Add(std::span<const std::uint16_t> chunk, OnLine onLine) {
        while (!chunk.empty() && m_lineLength > 0) {
            const auto part = chunk.first(std::min(chunk.size(), m_lineLength - m_partial.size()));
            chunk = chunk.subspan(part.size());
            if (part.size() == m_lineLength) {
                onLine(part, m_lineCount++);
                continue;
            }
            m_partial.insert(m_partial.end(), part.begin(), part.end());
            if (m_partial.size() < m_lineLength) return;
            onLine(std::span<const std::uint16_t>(m_partial), m_lineCount++);
            m_partial.clear();
        }
    }

private:
    std::size_t m_lineLength = 0;
    std::vector<std::uint16_t> m_partial;
    std::int32_t m_lineCount = 0;
};
