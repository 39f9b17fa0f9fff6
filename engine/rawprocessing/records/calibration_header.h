#pragma once

#include <cstdint>
#include <span>

#include "engine/rawprocessing/records/packed_block.h"

// The 27 bytes with which both calibration records begin, in a packed block and in a file.
struct CalibrationHeader {
    static constexpr std::uint16_t kHighestVersion = 10;

    std::int32_t size = 0;
    std::uint32_t signature = 0;
    std::uint16_t version = 0;
    std::uint16_t auxiliary = 0;
    BackDate date;
    std::uint16_t flags = 0;
    std::uint16_t width = 0;
    std::uint16_t height = 0;
    std::uint16_t checkWord = 0;

    std::size_t ValueCount() const { return std::size_t(width) * height; }

    template <class Source>
    void Read(Source& source) {
        size = source.ReadInt32();
        signature = source.ReadUInt32();
        version = source.ReadUInt16();
        auxiliary = source.ReadUInt16();
        date.Read(source);
        flags = source.ReadUInt16();
        width = source.ReadUInt16();
        height = source.ReadUInt16();
        checkWord = source.ReadUInt16();
    }
    // With a check word of 0.
    template <class Sink>
    void Write(Sink& sink) const {
        sink.WriteInt32(size);
        sink.WriteUInt32(signature);
        sink.WriteUInt16(version);
        sink.WriteUInt16(auxiliary);
        date.Write(sink);
        sink.WriteUInt16(flags);
        sink.WriteUInt16(width);
        sink.WriteUInt16(height);
        sink.WriteUInt16(0);
    }
    // Sums the first `size` bytes of a block that was written with this header, and puts the sum into it.
    void StoreCheckWord(std::span<std::uint8_t> block) const;
};
