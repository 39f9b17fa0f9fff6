// A small scripted scanner that can be any model, for those that the simulator doesn't have. It starts
// without a calibration, has no mechanics and no noise, and shows whatever picture the test gives it.
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>

#include "engine/devices/transport/hw_interface.h"

// Execute records a command and hands it to Answer, which switches on the opcode. A window sets
// the geometry, a scan or scan mode sets what the sensor looks at, and the line reads compute
// their samples from both, so a window has to come before the reads that depend on it.
class ModelScanner : public CHWInterface {
public:
    using Bytes = std::vector<std::uint8_t>;

    // A revision that starts with R selects the newer protocol. Sensor kind 1 has 7992 lit columns
    // after 24 masked ones, other kinds have 5984 after 16.
    struct Model {
        std::string product;
        std::string revision;
        int sensorKind = 1;
    };

    explicit ModelScanner(Model model) : m_model(std::move(model)) {
        for (const auto& [code, size] : std::map<int, int>{{0x20, 25},
                                                           {0x21, 27},
                                                           {0x22, 91},
                                                           {0x23, 4},
                                                           {0x24, 23},
                                                           {0x25, 15},
                                                           {0x26, 47},
                                                           {0x27, 12},
                                                           {0x29, 6},
                                                           {0x2C, 4}}) {
            pages[code].resize(size);
        }
        // The light table is on and the flatbed ready.
        pages[0x27][3] = pages[0x27][9] = 1;
    }

    // The fraction of the light that passes: by the fraction of the sensor, centimetres along, and colour.
    std::function<double(double, double, int)> picture = [](double, double, int) { return 1.0; };
    // The same for the empty light path, or the white strip.
    std::function<double(double)> white = [](double) { return 1.0; };
    // Stands for what the zoom position would give.
    double opticResolution = 3200;
    // Mode pages from their code on.
    std::map<int, Bytes> pages;
    // Every so many reads come too early for the oldest firmware; 0 for never.
    int earlyReadInterval = 0;
    // The sense error that a command gets; 0 for none.
    std::function<int(const Cdb&)> sense = [](const Cdb&) { return 0; };
    // Of the drum or the carriage, in steps.
    int position = 0;
    // In centimetres.
    double stripAdvance = 0;
    // The TQ's scans, unlike its searches, are asked for in shorter steps.
    bool gearsLines = true;
    double brightness = 3;
    Bytes lastWindow;
    std::vector<Cdb> commands;

    // An asynchronous command is kept with a view of its buffer, not a copy, so the buffer must
    // live until Resend has run.
    ScsiStatus Execute(const Cdb& cdb, std::span<std::uint8_t> data, Completion completion) override {
        if (completion == Completion::Async) m_async = {cdb, data};
        commands.push_back(cdb);
        // An early read returns before Answer, so m_line does not move and the repeated read gets
        // the same lines. With an interval of 7, reads 7, 14 and so on fail.
        if (cdb[0] == kHwiReadExt && earlyReadInterval != 0 && ++m_reads % earlyReadInterval == 0) {
            PushError(0x0204);
            return m_lastStatus = ScsiStatus::CheckCondition;
        }
        // A scripted error is only pushed: the command is still answered and returns Good.
        if (const int code = sense(cdb)) PushError(code);
        if (!IsDataOut(cdb[0])) std::ranges::fill(data, 0);
        Answer(cdb, data);
        return m_lastStatus = ScsiStatus::Good;
    }

    ScsiStatus Resend() override { return Execute(m_async.first, m_async.second, Completion::Wait); }

private:
    enum class View { kDark, kWhite, kPicture };

    bool IsNewer() const { return m_model.revision[0] == 'R'; }

    static void Copy(std::span<const std::uint8_t> from, std::size_t offset, std::span<std::uint8_t> to) {
        if (offset < from.size())
            std::copy_n(from.begin() + offset, std::min(from.size() - offset, to.size()), to.begin());
    }

    // The older models take the high byte first, the newer ones the low byte: 01 02 is 258 or 513.
    // A field of 2 bytes is not sign-extended, so it can't come out negative.
    std::int32_t GetField(std::span<const std::uint8_t> bytes, int offset, int size = 4) const {
        std::uint32_t value = 0;
        for (int i = 0; i < size; ++i)
            value = value << 8 | bytes[offset + (IsNewer() ? size - 1 - i : i)];
        return static_cast<std::int32_t>(value);
    }

    static void PutField(std::span<std::uint8_t> bytes, int offset, int size, std::int64_t value) {
        for (int i = 0; i < size; ++i)
            bytes[offset + i] = static_cast<std::uint8_t>(value >> 8 * i);
    }

    void Answer(const Cdb& cdb, std::span<std::uint8_t> data) {
        switch (cdb[0]) {
            case kHwiInquiry:
                std::ranges::copy(std::string_view("Tavrin"), &data[8]);
                std::ranges::copy(m_model.product, &data[16]);
                std::ranges::copy(m_model.revision, &data[32]);
                return PutField(data, 48, 1, m_model.sensorKind);
            case kHwiModeSense:
                // Has to precede the copy, so that page 0x20 reports the current exposure.
                // Dividing by the take turns the stored product back into a time.
                PutField(pages[0x20], 19, 4, m_exposure / m_take);
                PutField(data, 0, 2, std::ssize(pages.at(cdb[2])));
                return Copy(pages.at(cdb[2]), 0, data.subspan(8));
            case kHwiModeSelect:
                return pages[data[8]].assign(data.begin() + 8, data.end());
            case kHwiReadBuffer:
                return Copy(m_stored[cdb[2]], cdb[4] << 8 | cdb[5], data);
            case kHwiWriteBuffer:
                return m_stored[data[1]].assign(data.begin() + 10, data.end());
            case kHwiWriteExt:
                // Adds to what is there, so a table may arrive in pieces, whereas a buffer write
                // replaces it.
                return void(m_stored[cdb[2]].insert(m_stored[cdb[2]].end(), data.begin(), data.end()));
            case kHwiSetWindow:
                return TakeWindow(data);
            case kHwiSetScanMode:
                if (cdb[3] == 1 && cdb[4] == 1) m_exposure = kUsualExposure;
                return Show(cdb[3] == 0 ? View::kDark : View::kWhite);
            case kHwiScan:
                // With flag 1 the flatbed runs over its white strip.
                return Show(cdb[2] == 1 && cdb[3] == 8 ? View::kWhite : View::kPicture);
            case kHwiMotorGet:
                // The strip runs at -3100 steps a centimetre: 2 cm reads as -6200, and moving to
                // -6200 gives 2 cm again.
                return PutField(data, 0, 4, std::lround(-3100 * stripAdvance));
            case kHwiMotorMove:
                if (cdb[2] == 3 && (cdb[3] == 1 || cdb[3] == 8)) position = GetField(data, 0);
                if (cdb[3] == 24) stripAdvance = GetField(data, 0) / -3100.0;
                return;
            case kHwiReadExt:
                return cdb[2] > 0x80 ? ReadTable(cdb[2], data) : ReadLines(data);
        }
    }

    void Show(View view) {
        m_view = view;
        m_line = 0;
    }

    void TakeWindow(std::span<const std::uint8_t> list) {
        lastWindow.assign(list.begin(), list.end());
        // The TQ's motor takes longer steps than it is told.
        const double gearing = m_model.product == "Rolvenfax TQ" && gearsLines ? 0.67 : 1;
        // The field is 25400 times the lines per centimetre: 32,000,000 stands for 1259.8 lines,
        // or 3200 ppi.
        m_linesPerCm = GetField(list, 10) / 25400.0 / gearing;
        m_left = GetField(list, 14);
        m_top = GetField(list, 18) / gearing;
        m_take = IsNewer() ? list[49] : GetField(list, 50, 2);
        // The newer models send the masked pixels on top of the window's width, 6 of them at take
        // 4. The take must not be 0 here.
        m_pixels = GetField(list, 22) + (IsNewer() ? 24 / m_take : 0);
        if (IsNewer()) {
            m_runsBackwards = list[66];
            // The colour rows lie 12 lines apart at the optical resolution, so 3 at a quarter of
            // it.
            m_rowDistance = std::round(12 * m_linesPerCm * 2.54 / opticResolution);
            // Values up to 1000 leave the exposure alone. 3000 at take 4 gives 12000, the usual
            // one.
            if (GetField(list, 50) > 1000) m_exposure = GetField(list, 50) * m_take;
            return;
        }
        m_runsBackwards = list[49] && m_model.revision[1] == '5';
        m_rowDistance = GetField(list, 54, 2);
        const int leadingLines = GetField(list, 52, 2);
        const int darkLines = list.size() == 84            ? GetField(list, 82, 2)
                              : m_model.revision == "L1.2" ? 30
                                                           : 60;
        m_view = View::kPicture;
        // Leading lines count up to 0, where the picture begins. With 100 of them and 60 dark
        // ones, lines -100 to -41 are dark and -40 to -1 show the lamp.
        m_line = -leadingLines;
        m_firstLitLine = leadingLines == 2 ? -2 : darkLines - leadingLines;
    }

    // Bit 16 of the type asks for the second half, which starts at the length of the read before
    // it, so both halves must be read in direct succession.
    void ReadTable(int type, std::span<std::uint8_t> data) {
        Copy(m_stored[type & ~16], type & 16 ? m_firstHalf : 0, data);
        m_firstHalf = data.size();
    }

    // Samples are numbered from the start of the buffer, so each read has to begin at a line's
    // start. m_line moves on only after a full line.
    void ReadLines(std::span<std::uint8_t> data) {
        const int lineSamples = 3 * m_pixels;
        for (int i = 0; i < std::ssize(data) / 2; ++i) {
            PutField(data, 2 * i, 2, GetSample(i % lineSamples / 3, i % 3) << (IsNewer() ? 2 : 0));
            if (i % lineSamples == lineSamples - 1) ++m_line;
        }
    }

    int GetSample(int pixel, int colour) const {
        constexpr int darkLevel = 100;
        const int masked = m_model.sensorKind == 1 ? 24 : 16;
        // The pixel's centre in full-resolution columns, with 0 where the lit ones start: pixel 6
        // at take 4 and left 0 gives 26 - 24 = 2.
        const double column = (m_left + pixel + 0.5) * m_take - masked;
        // The newer scanners send the masked pixels first, wherever the window starts.
        if ((IsNewer() ? pixel * m_take < masked : column < 0) || m_view == View::kDark ||
            m_line < m_firstLitLine)
            return darkLevel;
        const double across = column / (m_model.sensorKind == 1 ? 7992 : 5984);
        // Each colour row sees another line of the film. Running forwards at a distance of 12,
        // colour 0 lags 24 lines behind colour 2; backwards it is the reverse.
        const double row = m_top + m_line + 0.5 - m_rowDistance * (m_runsBackwards ? colour : 2 - colour);
        const bool seesLamp = m_view == View::kWhite || m_line < 0;
        const double light =
            seesLamp ? white(across) : picture(across, stripAdvance + row / m_linesPerCm, colour);
        // Rises from 3000 to 4000 across the sensor, and by 300 with each colour, so white comes
        // out even only after shading.
        const double gain = (3000 + 1000 * across + 300 * colour) * m_exposure / kUsualExposure;
        return std::min(darkLevel + static_cast<int>(brightness * gain * light), 16383);
    }

    // The integration time times the take.
    static constexpr int kUsualExposure = 12000;

    Model m_model;
    std::map<int, Bytes> m_stored;
    std::size_t m_firstHalf = 0;
    std::pair<Cdb, std::span<std::uint8_t>> m_async;
    int m_reads = 0;
    View m_view = View::kDark;
    int m_exposure = kUsualExposure;
    int m_left = 0, m_pixels = 1, m_take = 1, m_line = 0, m_firstLitLine = 0;
    double m_top = 0, m_linesPerCm = 1, m_rowDistance = 0;
    bool m_runsBackwards = false;
};
