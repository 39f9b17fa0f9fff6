#pragma once

#include <array>
#include <cstdint>

// The two-dimensional discrete cosine transform of square blocks of up to 8 x 8 samples.
class CCosineTransform {
public:
    explicit CCosineTransform(std::int32_t size = kLargestSize) { Init(size); }
    void Init(std::int32_t size);

    // Sample (x, y) is at x * columnStep + y * rowStep, coefficient (u, v) at u + v * size.
    void Forward(std::int32_t columnStep, const std::uint16_t* samples, double* coefficients,
                 std::int32_t rowStep) const;
    // Rounds to 16 bits, which unsigned samples use as well as signed ones.
    void Inverse(std::int32_t rowStep, std::int16_t* samples, std::int32_t columnStep,
                 const double* coefficients) const;

private:
    static constexpr std::int32_t kLargestSize = 8;

    double Scale(std::int32_t index) const { return index == 0 ? 0.70710678118654752 : 1.0; }

    std::int32_t m_size = 0;
    // Row i holds cos((2i + 1) j pi / 2N) for each j.
    std::array<std::array<double, kLargestSize>, kLargestSize> m_cosines{};
};
