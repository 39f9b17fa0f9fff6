// A bank back's readout of 4134 x 4112 samples with neutral calibration tables, and the bytes of its header.
#pragma once

#include <functional>
#include <vector>

#include "engine/backstorage/correction/raw_corrector.h"
#include "engine/rawprocessing/sample_codes.h"

struct BankReadout {
    static constexpr std::int32_t kWidth = CY58RawCorrector::kImageWidth;
    static constexpr std::int32_t kLineLength = 4134;
    static constexpr std::int32_t kBlack = 900;

    // The signal is asked for the active area, in the corrected image's coordinates.
    template <class Signal>
    explicit BankReadout(Signal signal, std::int32_t imageRows = 4090)
        : rows(imageRows),
          samples(kLineLength * (rows + 22), kBlack),
          gains(kWidth * rows, kUnityGain),
          dark(gains.size()) {
        for (std::int32_t y = 6; y < rows - 4; ++y) {
            for (std::int32_t x = 3; x < 4083; ++x)
                At(x, y) = ClampToSample<std::int32_t>(kBlack + signal(x, y));
        }
        record.sensorKind = rows == 4090 ? 4 : 6;
        record.width = kLineLength;
        record.height = static_cast<std::uint16_t>(rows + 22);
        record.crop = CXRect(37, 28, 4117, rows + 18);
    }

    std::uint16_t& At(std::int32_t x, std::int32_t y) {
        return samples[(y + (y < 6 ? 12 : 22)) * kLineLength + x + (x < 4083 ? 34 : 40)];
    }
    // The image is not owned.
    bool Attach(CY58RawCorrector& corrector, std::vector<std::uint16_t>& image) {
        image.resize(gains.size());
        CY58_ImageCaptureData converted = record;
        converted.rawBuffer = image;
        corrector.SetGainMap(gains);
        corrector.SetDarkTable(dark);
        return corrector.Configure(converted);
    }
    void Feed(CY58RawCorrector& corrector, std::size_t chunkSize = 1'024'000) const {
        for (std::size_t done = 0; done < samples.size(); done += chunkSize)
            corrector.ProcessChunk(
                std::span(samples).subspan(done, std::min(chunkSize, samples.size() - done)));
    }

    std::int32_t rows;
    // In host byte order.
    std::vector<std::uint16_t> samples;
    std::vector<std::uint16_t> gains;
    std::vector<std::uint16_t> dark;
    CY58_ImageCaptureData record;
};

// Written by offsets, without the program's own writer.
struct HeaderBytes {
    // A valid one of version 1, with a thumbnail of 4 x 8 pixels.
    HeaderBytes() {
        Put(0, 1, 1)
            .Put(1, 1, 1)
            .Put(6, 4, 0x01020304)
            .Put(14, 1, 2)
            .Put(15, 2, 2005)
            .Put(17, 1, 11)
            .Put(18, 1, 30);
        Put(22, 4, 0x656B614C).Put(58, 4, 2'011'456).Put(100, 1, 108).Put(101, 1, 4).Put(102, 2, 0x1E80);
        Put(106, 1, 53).Put(107, 1, 77).Put(108, 2, 125).Put(110, 2, 1725).Put(112, 2, 90 * 64 + 32);
        Put(120, 2, 4134)
            .Put(122, 2, 4112)
            .Put(124, 2, 37)
            .Put(126, 2, 28)
            .Put(128, 2, 4117)
            .Put(130, 2, 4108);
        Put(132, 2, 11).Put(194, 2, 22).Put(196, 1, 1).Put(198, 2, 4).Put(200, 2, 8).Put(202, 2, 200);
        Put(204, 2, 0xC000)
            .Put(206, 2, 8192)
            .Put(208, 2, 4096)
            .Put(210, 2, 5120)
            .Put(212, 2, 4096)
            .Put(214, 2, -2048);
        Put(230, 4, 140).Put(234, 4, 15000).Put(238, 4, 2400).Put(242, 4, 2000).Put(246, 1, 8).Put(247, 1, 3);
        // Blocks of 3 and 2 bytes: the second length is at an odd offset, and the thumbnail at 316.
        Put(306, 2, 3).Put(311, 2, 2);
        for (std::uint8_t i = 0; i < 96; ++i)
            bytes[316 + i] = i;
    }
    HeaderBytes& Put(std::size_t offset, std::size_t size, std::int32_t value) {
        for (std::size_t i = 0; i < size; ++i)
            bytes[(offset + i) ^ 1] = static_cast<std::uint8_t>(value >> 8 * i);
        return *this;
    }

    std::vector<std::uint8_t> bytes = std::vector<std::uint8_t>(412);
};
