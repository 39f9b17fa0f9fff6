/*
 * Connects four histogram views and twelve level labels with the correction of the current image.
 * Counts flow from the image data through UpdateHistograms to the views, and levels flow from the
 * correction through RefreshLabels to the labels. A typed value comes back as a message from its
 * label, is written to the correction, reconciled between master and channels, and then sent to
 * the preview. Code that changes the channels by themselves has to end in a Save of
 * m_channelLevels, directly or through UpdateCutOffLevels, because later moves of the master are
 * scaled from those saved levels.
 */
#include "Win/Source/tools/histogram/histogram_window.h"

#include <algorithm>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/corr_pick_tool.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/pipeline/statistics/picture_histograms.h"

using enum LevelMark;

namespace {

// The three picker ids must stay consecutive, with the highlight picker first and the shadow
// picker last: the message map handles them as one range.
enum Control : UINT {
    kAutoCorrections = 1003,
    kEqualLevels = 1004,
    kHighlightPicker = 1072,
    kNeutralPicker = 1073,
    kShadowPicker = 1074,
    kDisclosure = 1187,
    kChannelSection = 1188,
    kOutputHistogram = 1935,
    kPresetPanel = 2040,
};

// The index is the channel, with the master first.
constexpr UINT kViews[] = {1033, 1005, 1006, 1007};
// Three labels per channel, in the order shadow, neutral, highlight. AttachLabels derives mark and
// channel from the position, so the order matters.
constexpr UINT kLabels[] = {1034, 1046, 1035, 1036, 1037, 1038, 1039, 1040, 1041, 1042, 1043, 1044};
constexpr UINT kChannelCaptions[] = {1454, 1451, 1459, 1455, 1449, 1458, 1456, 1450, 1457};
constexpr UINT kOutputHighlight = 1253;
constexpr UINT kOutputShadow = 1257;

constexpr int kAutoIcon = 479;
constexpr int kEqualIcon = 483;
constexpr int kOutputIcon = 498;

struct Picker {
    UINT button;
    Tool tool;
    CCorrPickToolHandler::Mode mode;
    int cursor;
    std::int32_t tipId;
    const char* tip;
};

// Needs as many entries as m_pickerButtons, which AttachButtons walks in parallel. The order is
// free, since OnPicker searches by button id.
constexpr Picker kPickers[] = {
    {kShadowPicker, Tool::ShadowPicker, CCorrPickToolHandler::Mode::Shadow, 4005, 43125,
     "Shadow point picker"},
    {kNeutralPicker, Tool::NeutralPicker, CCorrPickToolHandler::Mode::Neutral, 270, 43124,
     "Neutralization picker"},
    {kHighlightPicker, Tool::HighlightPicker, CCorrPickToolHandler::Mode::Highlight, 147, 43123,
     "Highlight point picker"},
};

}  // namespace

// The map is built at the first call and then reused; the base class's map is handed in as its
// first part. The output button needs no handler of its own: its check state is read during the
// recount that a click starts.
const MessageMap& CHistogramWindow::GetMessageMap() const {
    static const MessageMap map(
        CAdjustmentWindow::GetMessageMap(),
        {
            On::Clicked(kOutputHistogram, &CHistogramWindow::UpdateHistograms),
            On::Clicked(kAutoCorrections, &CHistogramWindow::OnAutoCorrections),
            On::Clicked(kEqualLevels, &CHistogramWindow::OnEqualLevels),
            On::CommandRange(kHighlightPicker, kShadowPicker, &CHistogramWindow::OnPicker),
            On::Clicked(kDisclosure, &CHistogramWindow::OnDisclosure),
            On::Message(kMessageLabelChanged, &CHistogramWindow::OnLabelChanged),
            On::Message(kMessageLabelMinimum, &CHistogramWindow::OnLabelMinimum),
            On::Message(kMessageLabelMaximum, &CHistogramWindow::OnLabelMaximum),
            On::Message(kMessageLabelEditBegins, &CHistogramWindow::CloseEditors),
        });
    return map;
}

bool CHistogramWindow::OnInitDialog() {
    const bool result = CAdjustmentWindow::OnInitDialog();
    // The controls are attached first, because SetCameraMode below hides labels and writes their
    // texts.
    for (std::size_t channel = 0; channel < m_views.size(); ++channel)
        m_views[channel].SubclassDlgItem(kViews[channel], this);
    AttachLabels();
    AttachButtons();
    AddPresetPanel(kPresetPanel, kGroupLevels);
    SetCameraMode(GetPreviewWindow()->UseCameraSetups());
    // Gives a first move of the master the image's own channel levels to scale from, instead of
    // the defaults 0 and 255.
    SaveChannelLevels();
    return result;
}

void CHistogramWindow::AttachLabels() {
    for (int index = 0; index < std::ssize(m_labels); ++index) {
        m_labels[index].SubclassDlgItem(kLabels[index], this);
        // Index 5 gives mark 2, the highlight, and channel 1. This relies on Shadow, Neutral and
        // Highlight having the values 0, 1 and 2.
        m_labels[index].SetMark(static_cast<LevelMark>(index % 3), index / 3);
    }
}

void CHistogramWindow::AttachButtons() {
    for (std::size_t index = 0; index < m_pickerButtons.size(); ++index) {
        const Picker& picker = kPickers[index];
        m_pickerButtons[index].SubclassDlgItem(picker.button, this);
        // The tool manager's side gets ownership of the handler, but the button it points to
        // remains a member of this window.
        InstallTool(picker.tool,
                    std::make_unique<CCorrPickToolHandler>(GetPreview(), LoadCursor(picker.cursor),
                                                           &m_pickerButtons[index], picker.mode));
        AddTip(picker.button, GetLocalizedString(picker.tip, picker.tipId));
    }
    const auto attach = [this](CXPStyleButtonST& button, UINT id, int icon, const char* tip) {
        button.SubclassDlgItem(id, this);
        button.SetIcon(icon);
        AddTip(id, tip);
    };
    attach(m_autoButton, kAutoCorrections, kAutoIcon, GetLocalizedString("Perform auto corrections", 41823));
    attach(m_equalButton, kEqualLevels, kEqualIcon, GetLocalizedString("Keep highlight cast", 43122));
    attach(m_outputButton, kOutputHistogram, kOutputIcon, GetLocalizedString("Show output histogram", 43121));
    m_disclosureButton.SubclassDlgItem(kDisclosure, this);
}

// The form's own picker also works without this window, so it ends only with the user's Close.
void CHistogramWindow::OnCancel() {
    LeaveTool(Tool::NeutralizationPicker);
    CAdjustmentWindow::OnCancel();
}

// The selected mark shows only in the active window.
void CHistogramWindow::OnActivate(UINT state, CWnd* other, bool minimized) {
    CAdjustmentWindow::OnActivate(state, other, minimized);
    for (CHistogramView& view : m_views)
        view.Invalidate(false);
}

// ---- What is shown

void CHistogramWindow::OnImageChanged() {
    // Without an image the recount clears the bars. With one, only levels and marks are refreshed
    // here, not the counts.
    if (!GetPreview()->HasImage()) {
        UpdateHistograms();
        // There is no pixel under the cursor: the lines go to the edge.
        constexpr Pixel white{kMaxLevel14, kMaxLevel14, kMaxLevel14};
        ShowPixelValue(white, white);
    }
    ShowLevels();
    CAdjustmentWindow::OnImageChanged();
}

void CHistogramWindow::SetCameraMode(bool camera) {
    m_cameraMode = camera;
    for (const UINT caption : kChannelCaptions)
        DlgItemHide(this, caption, camera);
    DlgItemHide(this, kEqualLevels, camera);
    for (CStaticDblClkAware& label : m_labels) {
        const bool isMaster = label.GetChannel() == 0;
        // Only the master's labels can show stops, and only in camera mode. The master's neutral
        // label stays hidden in both modes, as the master has no neutral mark.
        label.SetDigitsOnly(!isMaster || !camera);
        label.SetVisible(isMaster ? label.GetMark() != Neutral : !camera);
    }
    // The labels' texts depend on the setting just changed, so they are written anew.
    ShowLevels();
}

void CHistogramWindow::UpdateHistograms() {
    // An early return leaves the previous bars standing.
    if (IsAppQuitting() || GetPreviewWindow()->HasState(kStateSwitching)) return;
    GetApp()->ReapplyCurrentCrop();
    // These zeros are what the views get when there is no image.
    std::array<CHistogramView::Bins, 4> bins{};
    if (GetPreview()->HasImage()) bins = GetImageData()->ComputeHistograms(!ShowsOutputHistogram()).GetBins();
    for (std::size_t channel = 0; channel < m_views.size(); ++channel)
        m_views[channel].SetBins(bins[channel]);
    RefreshLabels();
}

void CHistogramWindow::ShowPixelValue(const Pixel& before, const Pixel& after) {
    const Pixel& pixel = ShowsOutputHistogram() ? after : before;
    // The master's line stands at the plain mean: 3000, 6000 and 9000 give 6000. The sum is an
    // int, so three 14-bit values cannot overflow it.
    m_views[0].ShowValueLevel((pixel[0] + pixel[1] + pixel[2]) / 3);
    for (std::size_t colour = 0; colour < pixel.size(); ++colour)
        m_views[colour + 1].ShowValueLevel(pixel[colour]);
}

void CHistogramWindow::RefreshLabels() {
    for (CStaticDblClkAware& label : m_labels)
        label.ShowLevel(GetMarkLevel(GetCorrection(), label.GetMark(), label.GetChannel()));
    // The output marks are common to all channels, so the channel passed here has no effect.
    DlgItemSetInt(this, kOutputHighlight, GetMarkLevel(GetCorrection(), OutputHighlight, 0));
    DlgItemSetInt(this, kOutputShadow, GetMarkLevel(GetCorrection(), OutputShadow, 0));
}

void CHistogramWindow::ShowLevels() {
    RefreshLabels();
    for (CHistogramView& view : m_views)
        view.Invalidate(false);
}

void CHistogramWindow::SelectMark(int channel, LevelMark mark) {
    for (int index = 0; index < std::ssize(m_views); ++index)
        m_views[index].SelectMark(index == channel ? mark : None);
}

// ---- Levels

void CHistogramWindow::UpdateCutOffLevels(bool masterChanged) {
    // Expects the new level to be in the correction already. The preview is not updated here;
    // OnLabelChanged does that afterwards.
    m_channelLevels.Reconcile(EditCorrection(), masterChanged);
    ShowLevels();
}

// The form's command also has the levels reconciled here.
void CHistogramWindow::OnAutoCorrections() {
    GetPreviewWindow()->OnAutoCorrections();
}

// Gives all three channels the brightest highlight, or with Alt the darkest shadow: highlights of
// 240, 250 and 230 all become 250. This can only widen a channel's range, so the smallest distance
// between shadow and highlight needs no check. A master that agreed with the channels before still
// does.
void CHistogramWindow::OnEqualLevels() {
    CImageCorrection& correction = EditCorrection();
    const LevelMark mark = IsAltKeyDown() ? Shadow : Highlight;
    const int level = mark == Shadow ? GetDarkestShadow(correction) : GetBrightestHighlight(correction);
    for (int channel = 1; channel <= 3; ++channel)
        SetMarkLevel(correction, mark, channel, level);
    // The channels changed by themselves, so they become the new base for moves of the master.
    SaveChannelLevels();
    ShowLevels();
    UpdatePreview(kUpdateAtOnce);
}

// ---- Buttons

void CHistogramWindow::OnPicker(UINT id) {
    // The search cannot fail, as the message map passes only the ids from 1072 to 1074 and each
    // has an entry.
    GetToolManager()->SelectTool(std::ranges::find(kPickers, id, &Picker::button)->tool);
    SyncPickerButton();
}

// Two tools pick the neutral point, each with its own button. When either is active, both buttons
// are shown as pressed; with another tool active nothing is touched. A tool may have no handler
// installed, hence the null check.
void CHistogramWindow::SyncPickerButton() {
    const Tool active = GetToolManager()->GetActiveTool();
    if (active != Tool::NeutralPicker && active != Tool::NeutralizationPicker) return;
    for (const Tool tool : {Tool::NeutralPicker, Tool::NeutralizationPicker}) {
        if (CToolHandler* handler = GetToolManager()->GetHandler(tool)) handler->SetButtonMode(true);
    }
}

void CHistogramWindow::OnDisclosure() {
    SetExpanded(!m_disclosureButton.GetMode(), kChannelSection, kDisclosure);
}

// ---- Typed values

void CHistogramWindow::CloseEditors() {
    // Also runs when a label is about to open its editor. That label does not count as editing
    // yet, so only the others are closed.
    for (CStaticDblClkAware& label : m_labels)
        label.CloseEditor();
}

MarkRange CHistogramWindow::GetLabelRange(WPARAM label) const {
    const auto& sender = *FromParameter<CStaticDblClkAware>(label);
    return GetMarkRange(GetCorrection(), sender.GetMark(), sender.GetChannel());
}

// The label waits in SendMessage meanwhile, so the int behind the pointer, a member of the label,
// is still there to be written.
void CHistogramWindow::OnLabelMinimum(WPARAM label, LPARAM answer) {
    *FromParameter<int>(answer) = GetLabelRange(label).low;
}

void CHistogramWindow::OnLabelMaximum(WPARAM label, LPARAM answer) {
    *FromParameter<int>(answer) = GetLabelRange(label).high;
}

void CHistogramWindow::OnLabelChanged(WPARAM label) {
    const auto& sender = *FromParameter<CStaticDblClkAware>(label);
    // A limit is written in whole stops, which may lie beyond it.
    const MarkRange range = GetLabelRange(label);
    SetMarkLevel(EditCorrection(), sender.GetMark(), sender.GetChannel(),
                 std::clamp(sender.GetLevel(), range.low, range.high));
    SelectMark(sender.GetChannel(), sender.GetMark());
    // Must follow SetMarkLevel, because it compares the levels now in the correction. A typed
    // master level moves the channels; a typed channel level moves the master.
    UpdateCutOffLevels(sender.GetChannel() == 0);
    UpdatePreviewFor(kGroupLevels, kUpdateAndWait);
}
