// The dark and lit frames in which the newer sensors' defects are searched.
#include "engine/spare/service/run/run_helpers.h"

namespace {

struct BlemishFrame {
    // Null for a dark frame.
    std::optional<LightPreset> light;
    AnalysisKind kind;
    // Empty for the pixel tests of an old back, which follow its column tests.
    std::string title;
    const char* foundIn;
};

// Three frames for each type, two more for an old back and five more for a bank back.
// ShootBlemishSeries() divides its progress by these counts, so a new frame needs a change there
// too.
std::vector<BlemishFrame> GetBlemishFrames(BackType type) {
    using enum AnalysisKind;
    std::vector<BlemishFrame> frames{{{}, kDark, "dark", "dark"},
                                     {LightPreset::kBright, kWhite, "bright", "high light"},
                                     {LightPreset::kLowLight, kLowLight, "low lite", "low light"}};
    if (type == BackType::kOld)
        frames.insert(frames.end(),
                      {{{}, kDark, "", "dark"}, {LightPreset::kOldBright, kWhite, "", "high light"}});
    if (type != BackType::kBank) return frames;
    // Put second, so that both dark frames come before the lit ones.
    frames.insert(frames.begin() + 1, {{}, kLongDark, "long dark", "long dark"});
    frames.insert(frames.end(), {{LightPreset::kRed, kRed, "red light", "red"},
                                 {LightPreset::kBlue, kBlue, "blue light", "blue"},
                                 {LightPreset::kLowRed, kLowRed, "low red light", "low red"},
                                 {LightPreset::kLowBlue, kLowBlue, "low blue light", "low blue"}});
    return frames;
}

}  // namespace

bool CCameraCalibration::ShootBlemishPass(CalibrationStep& rest, int share) {
    for (const BlemishFrame& frame : GetBlemishFrames(m_camera.GetProtocol()->GetBackType())) {
        frame.light ? SetLightPreset(*frame.light) : SetCurrentLight({}, Is(BackType::kBank) ? 230 : 250);
        if (!Shoot(CalibrationShot::kCurrentLight, rest.Take(share))) return false;
        if (!frame.title.empty() && !rest.Title("Blemish Detection - " + frame.title)) return false;
        DefectAnalysis analysis = Analyse(m_shot, rest.Take(share));
        // A titled frame gets the column tests. The untitled ones of an old back come last and get
        // the pixel tests, when its columns are already known.
        const int found = DetectDefects(analysis, frame.kind,
                                        frame.title.empty() ? AnalysisPass::kPixels : AnalysisPass::kColumns);
        m_host.LogLine(StringPrintf("%d blemishes found in %s", found, frame.foundIn));
    }
    return !rest.IsCancelled();
}

// The second pass starts with the bad columns alone.
void CCameraCalibration::MarkRetryColumnsAgain() {
    m_host.LogLine("RETRY");
    ResetSummary();
    // The pixels go but the column states stay, and they are all that the first pass hands on. The
    // summary was reset, so the columns have to be counted anew.
    m_defects.ClearPixels();
    for (int x = 0; x < m_layout.width; ++x) {
        if (!m_defects.HasColumnState(x)) continue;
        m_host.LogLine(StringPrintf("Bad retry-column %d", x));
        m_defects.GetSummary().m_nDefectCounts[Variant4Counter::kOtherColumns] +=
            m_defects.MarkBadColumn(0, x, m_defects.GetColumnState(x)) > 0;
    }
}

// Counts the places where 20 of 50 rows of a column are marked; the first 19 make bad columns.
int CCameraCalibration::FindColumnRuns() {
    int runs = 0;
    for (int x = 0; x < m_layout.width; ++x) {
        // Columns already known as bad need no search, and one with fewer than 20 marks in all
        // can't hold a run; this spares most of the counting.
        if (m_defects.HasColumnState(x) || m_defects.GetColumnCount(x) < 20) continue;
        for (int y = 0; y < m_layout.height; ++y) {
            // Each marked pixel with 20 marks from it onwards counts, so one run may count several
            // times: solid marks in rows 100 to 121 count for the starts at 100, 101 and 102.
            if (!m_defects.IsDefect(x, y) || m_defects.CountInColumn(x, y, y + 50) < 20) continue;
            m_defects.GetSummary().m_bRetryNeeded = true;
            // From the 20th on, places are counted but change no column; the caller takes so many
            // as a reason to stop.
            if (++runs >= 20) continue;
            m_host.LogLine(StringPrintf(" Column     %d changed to bad column  - RETRY", x));
            m_defects.SetColumnState(x, ColumnDefect::kOther);
        }
    }
    return runs;
}

bool CCameraCalibration::ShootBlemishSeries(const CalibrationStep& step) {
    // A reference, since DetectDefects() and FindColumnRuns() work on the same summary; the loop
    // has to see what they set during the pass.
    bool& isRetryNeeded = m_defects.GetSummary().m_bRetryNeeded;
    isRetryNeeded = false;
    CalibrationStep rest = step;
    // The second pass runs if the first asked for it, and there is no third.
    for (int pass = 0; pass == 0 || (pass == 1 && isRetryNeeded); ++pass) {
        m_host.LogLine("Blemish shots");
        if (pass == 1) MarkRetryColumnsAgain();
        // Each pass starts its progress afresh from `step`. A frame takes two shares, one for the
        // shot and one for the analysis: 8 frames of a bank back make 16, and 5 of an old back
        // make 10.
        if (!ShootBlemishPass(rest = step, step.GetSpan() / (Is(BackType::kBank) ? 16 : 10))) return false;
        // With 20 places or more the fault isn't one of a few columns, so no second pass is made,
        // though the flag is set; the series still counts as done.
        if (Is(BackType::kBank) && FindColumnRuns() >= 20) break;
    }
    return rest.Title("Blemish Detection - done");
}

bool CCameraCalibration::ShootDarkBrightPoints(const CalibrationStep& step) {
    if (!ShootLight({}, Is(BackType::kBank) ? 230 : 250, step) || !step.Title("Blemish Detection - dark"))
        return false;
    std::int32_t& count = m_defects.GetSummary().m_nDefectCounts[Variant4Counter::kDarkFieldPixels];
    m_host.LogLine(StringPrintf("fBPnt250_7 = %d", count));
    m_host.LogLine("Testing Dark Field Bright Point");
    // Replaces the count that the series left, which is why the old one is logged first.
    count = CountDarkBrightPoints(Analyse(m_shot));
    m_host.LogLine(StringPrintf("%d points found", count));
    return true;
}
