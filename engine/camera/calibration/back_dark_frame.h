// A dark frame of a bank back's whole sensor, kept to find bad columns and hot pixels in it. The camera owns
// it.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/camera/protocol/back_codes.h"
#include "engine/rawprocessing/raw_processor.h"

class CCamera;

class CBackDarkFrame {
public:
    static constexpr std::int32_t kBandWidth = 4090;

    // After a failure there is no frame.
    BackResult Shoot(CCamera& camera, std::uint32_t exposureTime, CProgress* progress);
    bool IsOf(std::int32_t serial) const {
        return !m_samples.empty() && serial > 0 && serial == m_layout.serial;
    }
    // Does nothing for the frame of another back. With `markBand` the hot pixels go into the gain map too,
    // once.
    void Apply(CRawProcessor& processor, std::int32_t serial, bool markBand);

    // What a series subtracts in place of the calibrated dark signal, laid out like the raw plane. Empty
    // until Apply has marked the band of that back's frame.
    std::span<const std::uint16_t> GetBlackShot(std::int32_t serial) const;
    // The part of a frame that the raw plane shows. What lies outside the frame is 0.
    static std::vector<std::uint16_t> CutBand(std::span<const std::uint16_t> frame,
                                              const DarkFrameLayout& layout);

private:
    std::vector<std::uint16_t> m_samples;
    std::vector<std::uint16_t> m_band;
    DarkFrameLayout m_layout;
    bool m_bPixelMapApplied = false;
};
