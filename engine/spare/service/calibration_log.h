// The two logs of a calibration: the run log of lines, and the data log, a table that is written cell by
// cell.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/foundation/texts/string_printf.h"

class CCalibrationLog {
public:
    virtual ~CCalibrationLog() = default;

    virtual void LogLine(std::string_view text, bool endOfLine = true) = 0;
    virtual void LogValue(std::string_view text, bool endOfLine = false) = 0;
    // A heading in the run log.
    virtual void LogSection(std::string_view text) = 0;

    void LogInt(std::int64_t value, bool endOfLine = false) { LogValue(std::to_string(value), endOfLine); }
    void LogDouble(double value, bool endOfLine = false) { LogValue(StringPrintf("%g", value), endOfLine); }
    // The last one ends the row when asked.
    template <class Numbers>
    void LogNumbers(const Numbers& numbers, bool endOfLine = false) {
        std::size_t left = std::size(numbers);
        for (const auto number : numbers)
            LogDouble(number, --left == 0 && endOfLine);
    }
    template <class Numbers>
    void LogRow(std::string_view label, const Numbers& numbers) {
        LogValue(label);
        LogNumbers(numbers, true);
    }
    void LogEmptyCells(int count) {
        while (count-- > 0)
            LogValue("");
    }
};
