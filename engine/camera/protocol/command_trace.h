// The last commands that went to a back, one 32-bit word each, for service staff. The ring goes to the file
// "CameraHW" in the firmware folder when it is full and when tracing stops. The protocol object owns it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

class CCommandTrace {
public:
    static constexpr std::uint8_t kFailure = 0xFF;

    ~CCommandTrace() { Stop(); }

    void Start();
    void Stop();
    bool IsOn() const { return !m_ring.empty(); }
    void Flush();

    // The kind is the word's top byte. Both do nothing while tracing is off.
    void Add(std::uint8_t kind, std::uint8_t first = 0, std::uint8_t second = 0, std::uint8_t third = 0);
    void ReplaceLast(std::uint8_t kind, std::uint8_t first, std::uint8_t second, std::uint8_t third);

private:
    static void Append(const std::string& text);

    std::vector<std::uint32_t> m_ring;
    std::uint32_t m_written = 0;
    std::uint32_t m_flushed = 0;
};
