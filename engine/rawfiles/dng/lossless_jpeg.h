// Lossless JPEG (ITU T.81, process 14) for 16-bit samples, with predictor 1 and one fixed Huffman table.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

// Takes the encoded bytes in order, at most 4096 at a time. It may throw.
using JpegSink = std::function<void(std::span<const std::uint8_t>)>;

// Encodes width x height pixels, row by row, each with a sample of every component. A sample is predicted
// from the same component of the pixel to its left.
void EncodeLosslessJPEG(std::uint8_t components, std::span<const std::uint16_t> samples, std::uint16_t width,
                        std::uint16_t height, const JpegSink& sink);
