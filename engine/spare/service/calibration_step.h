// A step's share of a calibration's progress, in thousandths. The steps made from one callback share its
// cancel, which is final. Every report returns true when the work shall go on.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

// Returns true to cancel. The text, a title, may be null. A negative position is one of CalibrationStep's.
using CalibrationProgressFn = std::function<bool(int position, const char* text)>;

class CalibrationStep {
public:
    static constexpr int kOnlyAsking = -2;
    // The text asks the operator to do something, and the callback returns when that is done.
    static constexpr int kInstruction = -5;

    CalibrationStep(CalibrationProgressFn callback = {})
        : m_run(std::make_shared<Run>(std::move(callback))) {}

    int GetSpan() const { return m_span; }
    // The offset counts from this step's start.
    CalibrationStep Part(int offset, int span) const {
        CalibrationStep part = *this;
        part.m_base += offset;
        part.m_span = span;
        return part;
    }
    // Splits a step off this one's start.
    CalibrationStep Take(int span) {
        const CalibrationStep part = Part(0, span);
        *this = Part(span, std::max(m_span - span, 0));
        return part;
    }

    bool Title(const std::string& text, int offset = 0) const { return Call(m_base + offset, text.c_str()); }
    bool Report(std::int64_t done = 0, std::int64_t total = 1) const {
        return Call(m_base + static_cast<int>(done * m_span / std::max<std::int64_t>(total, 1)), nullptr);
    }
    bool Poll() const { return Call(kOnlyAsking, nullptr); }
    bool Instruct(const char* text) const { return Call(kInstruction, text); }
    bool IsCancelled() const { return m_run->cancelled; }

private:
    struct Run {
        explicit Run(CalibrationProgressFn function) : callback(std::move(function)) {}
        CalibrationProgressFn callback;
        bool cancelled = false;
    };

    bool Call(int position, const char* text) const {
        m_run->cancelled =
            m_run->cancelled || (m_run->callback && m_run->callback(std::min(position, 1000), text));
        return !m_run->cancelled;
    }

    std::shared_ptr<Run> m_run;
    int m_base = 0;
    int m_span = 1000;
};
