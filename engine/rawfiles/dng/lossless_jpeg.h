// Lossless JPEG (ITU T.81, process 14) for 16-bit samples, with predictor 6 and one fixed Huffman table.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

// Takes the encoded bytes in order, at most 4096 at a time. It may throw.
using JpegSink = std::function<void(std::span<const std::uint8_t>)>;

// Encodes width x height samples, row by row. The number of components is only stated in the headers: the
// samples are always predicted as those of one picture.
void EncodeLosslessJPEG(std::uint8_t components, std::span<const std::uint16_t> samples, std::uint16_t width,
                        std::uint16_t height, const JpegSink& sink);
