/*
 * Runs a source line through the optional pre-transform and then either the raw curve or the full
 * correction into the working line; the filter turns that into the output line, which goes to the
 * end handler and the copy-out. While the filter still holds lines back, nothing is passed on.
 * After the last source line, Flush or repeated DrainOne calls feed the working line again to
 * bring out the held lines, so it must stay unchanged until then.
 */
#include "engine/pipeline/lines/line_correction.h"

#include <algorithm>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/imagemodel/curves/parametric_curves.h"
#include "engine/imagemodel/pixel_correction.h"
#include "engine/pipeline/filters/sharpen_and_blur.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/lines/output_line_handlers.h"

namespace {

std::unique_ptr<CSharpenAndBlur> MakeRawFilter(CColorServices* colorManager, std::int32_t width) {
    const std::int32_t amount = GetDebugValue(DebugValue::kRawSharpening) == 150 ? 0 : 120;
    constexpr std::uint16_t darkLimit = 640;
    return std::make_unique<CSharpenAndBlur>(darkLimit, amount, colorManager, width, 0, 1.0f);
}

}  // namespace

CLineCorrection::CLineCorrection(std::int32_t width, const CLineSettings& settings,
                                 std::unique_ptr<CLineHandler> endHandler, CPixelCorrection* preTransform,
                                 float noiseLevel, float strength, bool rawMode)
    : m_settings(settings),
      m_endHandler(std::move(endHandler)),
      m_noiseLevel(noiseLevel),
      m_preTransform(preTransform) {
    AllocateLines(width);
    if (rawMode) {
        // Having this curve marks raw mode. No correction is taken then, so ProcessLine and
        // Reconfigure test it before they touch m_correction.
        m_rawCurve = std::make_unique<CGammaNegCurve>(nullptr, 0);
        m_rawCurve->UpdateTable14();
        SetFilter(MakeRawFilter(settings.GetColorManager(), width));
        return;
    }
    m_colorManager = settings.GetColorManager();
    m_correction = settings.GetCorrection();
    m_tables = ChannelTables(*m_correction);
    SetFilter(settings.CreateSharpenFilter(width, settings.GetNoiseLevel(), strength, m_correction));
}

// The correction is kept by address and must outlive this stage. m_hasOwnCorrection makes
// Reconfigure stay with it and with the given colour manager.
CLineCorrection::CLineCorrection(CColorServices* colorManager, const CImageCorrection& correction,
                                 std::int32_t width, const CLineSettings& settings,
                                 std::unique_ptr<CLineHandler> endHandler, float noiseLevel, float strength)
    : m_colorManager(colorManager),
      m_correction(&correction),
      m_settings(settings),
      m_endHandler(std::move(endHandler)),
      m_noiseLevel(noiseLevel),
      m_hasOwnCorrection(true) {
    AllocateLines(width);
    m_tables = ChannelTables(*m_correction);
    SetFilter(settings.CreateSharpenFilter(width, noiseLevel, strength, m_correction, colorManager));
}

CLineCorrection::CLineCorrection(std::int32_t width, CImageData& imageData, CStream* output, float noiseLevel,
                                 CPixelCorrection* preTransform)
    : m_colorManager(imageData.GetColorManager()),
      m_correction(imageData.GetCorrection()),
      m_settings(imageData),
      m_noiseLevel(noiseLevel),
      m_preTransform(preTransform) {
    AllocateLines(width);
    m_tables = ChannelTables(*m_correction);
    if (output) {
        m_endHandler = MakeOutputHandler(*m_correction, width, m_colorManager, output, imageData.MakesJpeg());
    }
    SetFilter(imageData.CreateSharpenFilter(width, imageData.GetNoiseLevel(), 1.0f));
}

CLineCorrection::~CLineCorrection() = default;

void CLineCorrection::AllocateLines(std::int32_t width) {
    m_width = width;
    m_workingLine.resize(3 * std::size_t(width));
    m_outputLine.resize(3 * std::size_t(width));
}

void CLineCorrection::SetFilter(std::unique_ptr<CSharpenAndBlur> filter) {
    m_filter = std::move(filter);
    m_heldLines = GetDelayLines();
}

std::int32_t CLineCorrection::GetDelayLines() const {
    return m_filter ? m_filter->GetDelayLines() : 0;
}

void CLineCorrection::Reconfigure(std::int32_t width, float noiseLevel, float strength) {
    // The line buffers keep the size from construction, so the new width must fit into them.
    m_width = width;
    m_noiseLevel = noiseLevel;
    if (m_rawCurve) return;
    if (!m_hasOwnCorrection) {
        m_colorManager = m_settings.GetColorManager();
        m_correction = m_settings.GetCorrection();
    }
    // The tables are borrowed from the correction, so pointers into an earlier one must not stay
    // behind.
    m_tables = ChannelTables(*m_correction);
    if (m_filter) m_filter->Setup(m_colorManager, width, m_correction, &m_settings, noiseLevel, strength);
    m_heldLines = GetDelayLines();
}

std::optional<ScanStatus> CLineCorrection::ProcessLine(const std::uint16_t* source) {
    if (m_rawCurve) {
        ApplyRawCurve(Transform(source));
    } else {
        Correct(source);
    }
    if (!Sharpen()) return std::nullopt;
    return PassOn();
}

// The source line, converted where that is wanted.
const std::uint16_t* CLineCorrection::Transform(const std::uint16_t* source) {
    // Without a pre-transform this is the caller's own line, which must not be written to; Correct
    // compares the pointers to find out.
    if (!m_preTransform) return source;
    m_preTransform->Convert(source, m_workingLine.data(), m_width);
    return m_workingLine.data();
}

void CLineCorrection::ApplyRawCurve(const std::uint16_t* source) {
    const std::uint16_t* const table = m_rawCurve->GetTable14();
    ChannelTables(table, table, table).Apply(source, m_width, m_workingLine.data());
}

void CLineCorrection::Correct(const std::uint16_t* source) {
    std::uint16_t* const line = m_workingLine.data();
    source = Transform(source);
    if (m_correction->GetEnhancedShadow()) {
        // Noise suppression works in place and before the tables, so a caller's line is copied
        // first.
        if (source != line) std::copy_n(source, 3 * m_width, line);
        m_correction->SuppressShadowNoise(line, 3 * m_width, m_noiseLevel);
        source = line;
    }
    m_tables.Apply(source, m_width, line);
    m_correction->ApplyColorCorrection(line, 3 * m_width, line);
    m_correction->ApplyLightness(line, m_width);
    const CImageDescription* const description = m_settings.GetDescription();
    const bool mirrored = m_mirrorAllowed && description && description->GetMirror();
    // With no end handler to refuse them, lines are mirrored whenever the caller allows it and the
    // description asks for it.
    if (mirrored && (!m_endHandler || m_endHandler->GetFlag())) MirrorLine();
}

void CLineCorrection::MirrorLine() {
    std::uint16_t* left = m_workingLine.data();
    std::uint16_t* right = left + 3 * (m_width - 1);
    // Whole pixels change places, so red stays in front. Of 5 pixels, 0 and 4 swap, then 1 and 3,
    // and the middle one stays.
    for (; left < right; left += 3, right -= 3) {
        std::swap_ranges(left, left + 3, right);
    }
}

// True when the output line holds a finished line.
bool CLineCorrection::Sharpen() {
    if (GetDelayLines() > 0) {
        return m_filter->ProcessLine(m_workingLine.data(), m_outputLine.data());
    }
    // Swapping saves a copy. The old output line that becomes the working line is overwritten by
    // the next source line, and with no delay it is never fed to the filter.
    m_workingLine.swap(m_outputLine);
    return true;
}

ScanStatus CLineCorrection::PassOn() {
    const ScanStatus status = m_endHandler ? m_endHandler->ProcessLine(m_outputLine.data()) : ScanStatus::kOK;
    // The copy comes after the end handler, which may have changed the line, and is made even when
    // that failed.
    if (m_copyOut) std::copy_n(m_outputLine.data(), 3 * m_width, m_copyOut);
    return status;
}

// The last line stands for the lines below the image.
bool CLineCorrection::DrainOne() {
    // An image shorter than the delay has not filled the filter yet: with a delay of 2 and a
    // single line, the first turn brings out nothing and the loop goes on to the second.
    while (m_heldLines > 0) {
        --m_heldLines;
        if (m_filter->ProcessLine(m_workingLine.data(), m_outputLine.data())) {
            // Callers that drain line by line take the lines from the copy and have no end handler.
            (void)PassOn();
            return true;
        }
    }
    return false;
}

ScanStatus CLineCorrection::Flush() {
    ScanStatus status = ScanStatus::kOK;
    // A failure does not stop the loop below, so the end handler still gets its Flush; a later
    // failure replaces an earlier one.
    const auto remember = [&status](ScanStatus newStatus) {
        if (newStatus != ScanStatus::kOK) status = newStatus;
    };
    for (std::int32_t i = 0; i < GetDelayLines(); ++i) {
        if (!m_filter->ProcessLine(m_workingLine.data(), m_outputLine.data())) continue;
        if (m_endHandler) remember(m_endHandler->ProcessLine(m_outputLine.data()));
    }
    if (m_endHandler) remember(m_endHandler->Flush());
    return status;
}
