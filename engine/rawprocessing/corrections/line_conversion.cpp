/*
 * Converts a row in two passes, one for each column parity, so that each can use its own gain and
 * gather its own mean of the converted values. A parity with no sample above the dark level
 * reports 0.
 */
#include "engine/rawprocessing/corrections/line_conversion.h"

#include <algorithm>

#include "engine/rawprocessing/rgb_image.h"

ParityMeans LineConversion::Convert(std::uint16_t* samples, std::int32_t firstColumn,
                                    std::int32_t endColumn) const {
    ParityMeans means{};
    for (const std::int32_t start : {firstColumn, firstColumn + 1}) {
        const double channelGain = gains[start & 1];
        std::uint32_t sum = 0;
        std::uint32_t count = 0;
        for (std::int32_t column = start; column < endColumn; column += 2) {
            const std::int32_t sample =
                signedSamples ? static_cast<std::int16_t>(samples[column]) : samples[column];
            const std::int64_t signal =
                std::max(sample - (dark ? static_cast<std::int16_t>(dark[column]) : 0), 0);
            const std::int32_t pixelGain = gainMap ? gainMap[column] : kUnityGain;
            double value = std::min<std::int64_t>((pixelGain * signal + 0x4000) >> 15, 65535) * channelGain;
            if (value > knee) {
                // This is the input at which the output reaches the knee. With a knee of 40000, a
                // channel gain of 2 and unity pixel gain it is 20000, and a signal of 29107 then
                // gives 45107 instead of 58214.
                const double kneeSignal = knee / channelGain / (pixelGain / double{kUnityGain});
                if (kneeSignal < std::min<double>(signal, 65535)) {
                    value = knee + (signal - kneeSignal) * (65535 - knee) / (65535 - kneeSignal);
                }
            }
            sum += samples[column] = ClampToSample(value + 0.5);
            count += signal > 0;
        }
        means[start & 1] = count > 0 ? sum / count : 0;
    }
    return means;
}
