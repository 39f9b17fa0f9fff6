/*
 * Leads the operator through pairs of shots, red filter first and then blue, and turns each
 * accepted pair into one setting of the lens table. A counter of accepted shots decides which
 * filter is due, so a rejected shot is simply asked for again. Each shot passes the lens checks
 * and then the level check before it changes the lists; only a wrong lens or a failed capture ends
 * the series from inside. The log grows with every shot and is saved each time, and the table is
 * added to it when the loop ends.
 */
#include "engine/calibration/lens/lens_series.h"

#include <cmath>

#include "engine/calibration/lens/lens_tables.h"
#include "engine/camera/camera.h"
#include "engine/camera/pages/edition_pages.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/devices/exposure_codes.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/texts/string_printf.h"
#include "engine/rawprocessing/dump_file.h"

namespace {

using Words = std::vector<std::uint16_t>;

constexpr std::int32_t kBlockSize = 10;
// Both limits belong to the range shown in the prompt, relative to 27500: three stops down is
// 27500 / 8 = 3437, one stop up is 55000.
constexpr std::int32_t kDarkestLevel = 3437;
constexpr std::int32_t kLightestLevel = 55000;
// The room in the firmware's table.
constexpr std::size_t kLongestList = 10;
// Ten focal lengths times ten apertures.
constexpr std::size_t kMostSettings = 100;

double ToFNumber(std::int32_t apertureValue) {
    return ApertureValueToNominalFNumber(apertureValue) / 10.0;
}

// The comma after the last item stays, because further items of the C array follow it.
std::string FormatItems(const Words& words) {
    std::string text;
    for (const std::uint16_t word : words)
        text += StringPrintf("%c%d,", text.empty() ? '\t' : ' ', word);
    return text;
}

std::string FormatLogLine(const char* label, const Words& words) {
    std::string text = StringPrintf("\t%s data(%zu)=", label, words.size());
    for (std::size_t i = 0; i < words.size(); ++i)
        text += StringPrintf(i == 0 ? "%d" : ", %d", words[i]);
    return text + "\n";
}

// Empty for a good shot. `own` is the filter's colour, `opposite` the other filter's.
std::string JudgeLevels(std::int32_t own, std::int32_t green, std::int32_t opposite, bool isRed) {
    if (own < 500) return "This shot is too dark";
    if (own < kDarkestLevel) {
        // The steps lie at 55000 / 32 = 1718 and 55000 / 64 = 859: a level of 2000 is reported as
        // 1 stop too dark, 1000 as 2, and 600 as 3.
        const std::int32_t stops = own >= kLightestLevel >> 5 ? 1 : own >= kLightestLevel >> 6 ? 2 : 3;
        return StringPrintf("This shot is about %d f-stop%stoo dark", stops, stops == 1 ? " " : "s ");
    }
    if (own > kLightestLevel) return "This shot is too light";
    // The filter's colour must reach 2.5 times the stronger of the other two: 10000 passes with a
    // green of 4000, but not with 4001.
    if (own >= 5 * std::max(green, opposite) / 2) return "";
    return isRed ? "This shot is not red enough" : "This shot is not blue enough";
}

class CLensSeries {
public:
    // The message stays empty after a shot that merely has to be repeated, so the loop goes on
    // until the operator declines or TakeOver returns a fatal error.
    bool Run(const std::function<std::optional<LensShot>()>& takeShot, std::string& message) {
        message.clear();
        while (message.empty() && gMessageFactory->AskYesNo(MakePrompt().c_str())) {
            std::optional<LensShot> shot = takeShot();
            message = shot ? TakeOver(*shot) : "Capture cancelled";
            // After each shot, so that a long series survives a crash.
            Save("");
        }
        // Also reached after an error, so the settings measured up to then still get their table.
        if (!Save(FormatTable())) gMessageFactory->ShowText("The lens table could not be written.");
        return message.empty();
    }

private:
    struct Setting {
        Words vignetting;
        Words diffusion;
    };

    // The counter moves on with accepted shots alone, so a retry keeps the same filter.
    bool IsRed() const { return m_counter % 2 == 0; }

    std::string MakePrompt() const {
        std::string prompt;
        if (m_counter == 0) {
            prompt = "Set lens to minimum full f-stop aperture value and minimum focal length. ";
        } else if (m_isRetry) {
            prompt = "Retry. ";
        } else {
            // Reached only after an accepted shot, whose level is at least 3437, so the logarithm
            // is defined. A level of 27500 shows as 0.0 and 55000 as 1.0.
            prompt = StringPrintf("Last shot level %.1f f-stop (Range: [-3.0 - 1.0]). ",
                                  std::log2(m_level / 27500.0));
            if (IsRed()) prompt += "Set lens to next aperture / focal length. ";
        }
        return prompt + (IsRed() ? "Mount red filter." : "Mount blue filter.");
    }

    // Returns what ends the series, if anything.
    std::string TakeOver(LensShot& shot) {
        std::string complaint;
        if (shot.lens) {
            const std::string error = CheckLensId(shot.lens->id);
            // Has to be set before CheckRoom and CheckSameAsRed, which compare it with the last
            // red shot. A shot without lens data skips all this and keeps the previous setting.
            m_last = *shot.lens;
            if (m_counter == 0) m_firstFocalLength = m_last.focalLength;
            if (error.empty()) complaint = IsRed() ? CheckRoom() : CheckSameAsRed();
            m_log += StringPrintf("Shot=%d,  lens=%d,  focalLength=%d,  aperture=%.1f(%d),  status=%s\n",
                                  m_counter, m_last.id, m_last.focalLength, ToFNumber(m_last.apertureValue),
                                  m_last.apertureValue, error.empty() && complaint.empty() ? "OK" : "Not OK");
            // A returned text ends the series, whereas a complaint is shown and leads to a retry.
            if (!error.empty()) return error;
        }
        // A full table is found before measuring, as Accept would add another setting.
        if (complaint.empty() && m_settings.size() == kMostSettings) complaint = kFullText;
        if (complaint.empty()) complaint = Measure(shot.grid);
        m_isRetry = !complaint.empty();
        if (m_isRetry) {
            m_log += "\tRetry: " + complaint + "\n";
            gMessageFactory->ShowText(complaint.c_str());
        } else {
            Accept(shot);
        }
        return "";
    }

    std::string CheckLensId(std::int32_t id) {
        // Until a shot has been accepted the ID is taken over; from then on it is compared.
        if (m_counter == 0) m_lensId = id;
        if (m_lensId == 0) return "Unknown lens 0";
        if (m_fileLensId == 0) {
            m_fileLensId = m_lensId;
            // Opens the C comment that encloses the log in the file. FormatTable closes it.
            m_log = StringPrintf("/*\n\n\nLensID = %d\n", m_lensId);
        }
        return id == m_lensId ? "" : StringPrintf("Lens changed %d --> %d", m_lensId, id);
    }

    // For a red shot: the operator has opened the lens again, and zoomed in.
    bool StartsFocalLength() const {
        // A smaller aperture value means a wider opening. Going from 80 at 50 mm to 30 at 80 mm
        // starts a new focal length, while a change of 1 mm counts as the same one.
        return m_counter > 0 && m_last.apertureValue < m_red.apertureValue &&
               m_last.focalLength > m_red.focalLength + 1;
    }
    // The apertures are collected at the first focal length alone, again with 1 mm of tolerance,
    // and apply to the others too.
    bool AddsAperture() const { return m_last.focalLength <= m_firstFocalLength + 1; }

    // Starting a focal length stores the previous one, and FormatTable appends the last. With 8
    // stored the list ends at 10, which fits; with 9 it would need 11.
    std::string CheckRoom() const {
        // The focal length of the last shot closes its list.
        const bool isFull = (StartsFocalLength() && m_focalLengths.size() + 2 > kLongestList) ||
                            (AddsAperture() && m_apertures.size() == kLongestList);
        return isFull ? kFullText : "";
    }

    std::string CheckSameAsRed() const {
        // Both shots of a pair must show the same setting, because they are combined into one
        // diffusion table. The focal length may differ by 1 mm, the aperture not at all.
        if (std::abs(m_last.focalLength - m_red.focalLength) > 1)
            return StringPrintf("Invalid focal length %d (%d expected)", m_last.focalLength,
                                m_red.focalLength);
        if (m_last.apertureValue == m_red.apertureValue) return "";
        return StringPrintf("Invalid aperture %.1f (%.1f expected)", ToFNumber(m_last.apertureValue),
                            ToFNumber(m_red.apertureValue));
    }

    std::string Measure(const BlockGrid& grid) {
        const auto [red, firstGreen, secondGreen, blue] = grid.GetCentre();
        const std::int32_t green = (firstGreen + secondGreen) / 2;
        m_log += StringPrintf("\tRGB=%d %d %d\n", red, green, blue);
        // Kept for the next prompt as well as for the judgement here.
        m_level = IsRed() ? red : blue;
        return JudgeLevels(m_level, green, IsRed() ? blue : red, IsRed());
    }

    void Accept(LensShot& shot) {
        if (IsRed()) {
            // Both tests compare with the earlier red shot, so they must come before m_red is
            // replaced. After shots at 50 mm, the first at 80 mm stores 50 here.
            if (shot.lens && StartsFocalLength())
                m_focalLengths.push_back(static_cast<std::uint16_t>(m_red.focalLength));
            if (shot.lens && AddsAperture())
                m_apertures.push_back(ApertureValueToNominalFNumber(m_last.apertureValue));
            m_red = m_last;
            m_redGrid = std::move(shot.grid);
        } else {
            // An odd counter means that a red shot was accepted before, so m_redGrid holds a grid.
            const Setting& setting = m_settings.emplace_back(
                Setting{ComputeVignetteTable(shot.grid), ComputeDiffusionTable(*m_redGrid, shot.grid)});
            m_log +=
                FormatLogLine("Vignette", setting.vignetting) + FormatLogLine("Diffusion", setting.diffusion);
        }
        ++m_counter;
    }

    std::string FormatTable() const {
        // Works on a copy, so that the closing focal length doesn't enter the member list.
        Words focalLengths = m_focalLengths;
        focalLengths.push_back(static_cast<std::uint16_t>(m_last.focalLength));
        // For the settings that the operator left out.
        Setting zeros;
        // Sized like the first setting, because the element counts below apply to every entry of
        // the table.
        if (!m_settings.empty())
            zeros = {Words(m_settings[0].vignetting.size()), Words(m_settings[0].diffusion.size())};

        std::string text = StringPrintf(
            "\n*/\n\n\n"
            "\n////////////////////\n//  Lens ID %3d   //\n////////////////////\n"
            "section (\"vignette_data\") INT16 Lens_%d[MAX_VIGNETTE_TABLE_SIZE] = {\n",
            m_lensId, m_lensId);
        const auto addCount = [&](const Words& list, const char* what) {
            text += StringPrintf("\t%zu,\t\t\t// Number of %s\n", list.size(), what);
        };
        addCount(focalLengths, "focal lengths");
        addCount(m_apertures, "apertures");
        addCount(zeros.vignetting, "vignetting elements");
        addCount(zeros.diffusion, "diffusion elements");
        text += FormatItems(focalLengths) + "\t\t\t// List of focal lengths\n";
        text += FormatItems(m_apertures) + "\t\t\t// List of apertures\n\n\n\t// Vignetting data\n";
        // Settings are matched with the lists by order alone, apertures running fastest, so the
        // shots must follow that order. With 2 focal lengths, 3 apertures and 5 settings, the
        // sixth entry is filled with zeros.
        auto next = m_settings.begin();
        for (const std::uint16_t focalLength : focalLengths) {
            for (const std::uint16_t aperture : m_apertures) {
                const Setting& setting = next != m_settings.end() ? *next++ : zeros;
                text +=
                    StringPrintf("\t// Focal length: %d, Aperature: %.1f\n", focalLength, aperture / 10.0);
                text += FormatItems(setting.vignetting) + "\n" + FormatItems(setting.diffusion) + "\n";
            }
        }
        return text + "\n\n\t// Table termination\n\t0, 0\n};\n\n";
    }

    bool Save(const std::string& table) {
        // Without a lens ID there is no file name, and nothing to write isn't a failure.
        if (m_fileLensId == 0) return true;
        const std::string name = StringPrintf("MarloLens_%d.txt", m_fileLensId);
        // A series that ends before its first pair of shots has nothing that could replace an older table.
        if (m_settings.empty() && !m_hasWritten && HasDumpFile(name)) return true;
        m_hasWritten = WriteDumpFile(name, m_log + table);
        return m_hasWritten;
    }

    static constexpr const char* kFullText = "The lens table is full";

    // Accepted shots: even while a red one is due, odd while the blue one is.
    std::int32_t m_counter = 0;
    bool m_isRetry = false;
    std::int32_t m_level = 0;
    std::int32_t m_lensId = 0;
    // 0 until there is a file.
    std::int32_t m_fileLensId = 0;
    bool m_hasWritten = false;
    // In millimetres, from the first shot; decides which shots add to the apertures.
    std::int32_t m_firstFocalLength = 0;
    // Of the last shot, and of the last red one that was accepted.
    LensSetting m_last;
    LensSetting m_red;
    std::optional<BlockGrid> m_redGrid;

    std::string m_log;
    Words m_focalLengths;
    Words m_apertures;
    std::vector<Setting> m_settings;
};

std::optional<LensShot> TakeLensShot(CCamera& camera) {
    std::optional<BlockGrid> grid = CaptureCalibrationBlocks(camera, kBlockSize);
    if (!grid) return std::nullopt;
    LensShot shot{std::move(*grid), std::nullopt};
    // When the page can't be read the shot is still used, but without lens data, so the lens
    // checks are skipped for it.
    if (CModePageMarloBody page; camera.GetProtocol()->ReadModePage(page) == BackResult::kOK)
        shot.lens = {page.Get(page.kLensID), page.Get(page.kFocalLength),
                     FNumberToApertureValue(page.Get(page.kAperture))};
    return shot;
}

}  // namespace

bool RunLensCalibrationSeries(const std::function<std::optional<LensShot>()>& takeShot,
                              std::string& message) {
    // Without a message factory nobody can be asked: the result is false and the message stays as
    // it was.
    return gMessageFactory && CLensSeries().Run(takeShot, message);
}

bool CaptureLensCalibrationSeries(CCamera& camera, std::string& message) {
    return RunLensCalibrationSeries([&] { return TakeLensShot(camera); }, message);
}
