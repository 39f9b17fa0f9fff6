/*
 * Turns a click in the preview into a tone correction or into camera gains. HandleLButtonDown()
 * chooses the path: a neutral pick on a shown capture goes to the preview as a place in the image,
 * while any other pick is sampled and passed through ApplyPick() to SetLevels(). ApplyPick()
 * brings the sample to 8 bits and decides whether the channels keep their differences, and
 * SetLevels() writes them into the image's correction and refreshes the preview.
 */
#include "Win/Source/preview/tools/corr_pick_tool.h"

#include <algorithm>

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/view/view_companions.h"
#include "common/scope_exit.h"
#include "engine/imagemodel/image_correction.h"

namespace {

// Shadow and highlight stay this many 8-bit levels apart.
constexpr int kSmallestRange = 10;

}  // namespace

// The picture decides. A scan or a TIFF file may be shown with a camera connected, and a capture without one.
bool CCorrPickToolHandler::SetsCameraGains() const {
    return m_mode == Mode::Neutral && m_pPreview->GetPreviewWindow()->GetCaptureFlow()->IsCaptureShown();
}

bool CCorrPickToolHandler::HandleLButtonDown(UINT flags, CPoint point) {
    // SetsCameraGains() uses the capture flow unchecked, so this test must come first.
    if (!m_pPreview->GetPreviewWindow()->GetCaptureFlow()) return false;
    const CWaitCursor wait;
    const CPoint place = point + m_pPreview->GetScrollPosition() + CSize(1, 1);
    if (SetsCameraGains())
        NeutralizeCapture(place);
    else
        ApplyPick(Sample(place));
    return CToolHandler::HandleLButtonDown(flags, point);
}

void CCorrPickToolHandler::NeutralizeCapture(CPoint place) const {
    const CRect image = m_pPreview->GetImageRect();
    // The factor 1.0 keeps the division from being done in integers: 300 of 1200 gives 0.25, not
    // 0. The fractions are then turned from the view's orientation to the image's.
    double x = 1.0 * place.x / image.Width();
    double y = 1.0 * place.y / image.Height();
    Orientation::Current().ToImage(x, y);
    m_pPreview->NeutralizeAtPoint(x, y);
}

// The neutral point is measured on the corrected image, but without the neutral point that it replaces.
CToolHandler::Pixel CCorrPickToolHandler::Sample(CPoint place) const {
    if (m_mode != Mode::Neutral) return m_pPreview->GetPixelValues(place, false);
    CImageCorrection& correction = *GetImageCorrection();
    const auto suspend = [&](bool suspended) {
        correction.SetGrayBalanceSuspended(suspended);
        correction.BuildLookupTables();
    };
    // The former state is read here, before the suspension below. It is restored after the pixel
    // has been read, whichever way the function is left, and the lookup tables are rebuilt with
    // it.
    const ScopeExit restore([&, former = correction.GetGrayBalanceSuspended()] { suspend(former); });
    suspend(true);
    return m_pPreview->GetPixelValues(place, true);
}

void CCorrPickToolHandler::ApplyPick(const Pixel& sample) {
    if (SetsCameraGains()) {
        const auto [lowest, highest] = std::ranges::minmax(sample);
        const double top = highest;
        // The brightest channel keeps a gain of 1 and the others are raised to it: 4000, 8000,
        // 5000 gives 2, 1, 1.6. A zero in any channel leaves the gains as they are, since it would
        // be divided by.
        if (lowest > 0) m_pPreview->SetNeutralGains(top / sample[0], top / sample[1], top / sample[2]);
        return;
    }
    const CImageCorrection& correction = *GetImageCorrection();
    // Dropping six bits takes 14-bit values to 8 bits: 16383 becomes 255.
    Levels levels{sample[0] >> 6, sample[1] >> 6, sample[2] >> 6};
    const bool removesCast =
        m_mode == Mode::Neutral || IsShiftKeyDown() ||
        (m_mode == Mode::Shadow ? correction.GetRemoveCastShadow() : correction.GetRemoveCastHighlight());
    // Without cast removal the three channels get their mean, so 60, 50, 40 becomes 50 for each
    // and the pick changes brightness, not colour balance.
    if (!removesCast) levels.fill((levels[0] + levels[1] + levels[2]) / 3);
    SetLevels(levels);
}

void CCorrPickToolHandler::SetLevels(const Levels& levels) {
    CImageCorrection& correction = *GetImageCorrection();
    // Clamped before narrowing, because the limits below can leave the byte range: a highlight of
    // 5 allows a shadow of at most -5, which becomes 0 instead of wrapping to 251.
    const auto toByte = [](int level) { return static_cast<std::uint8_t>(std::clamp(level, 0, 255)); };
    // Channel 0 is the master.
    for (int channel = 1; channel <= 3; ++channel) {
        const int level = levels[channel - 1];
        if (m_mode == Mode::Shadow)
            correction.SetShadow8(
                channel, toByte(std::min(level, correction.GetHighlight8(channel) - kSmallestRange)));
        else if (m_mode == Mode::Highlight)
            correction.SetHighlight8(
                channel, toByte(std::max(level, correction.GetShadow8(channel) + kSmallestRange)));
        else
            correction.SetGray(channel, toByte(level));
    }
    Companions::UpdateCutOffLevels();
    m_pPreview->UpdatePreview();
}
