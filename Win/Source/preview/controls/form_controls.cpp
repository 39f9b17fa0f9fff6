/*
 * Connects the objects that work the form's controls to the windows of its dialog, and gives other
 * code calls that address a control by its number. Attach must run once the form has its window;
 * before that the members exist without one. Two tables supply the buttons' pictures and the first
 * tool tips. Showing and enabling go through the layout object, so the state of a control is
 * changed in one place.
 */
#include "Win/Source/preview/controls/form_controls.h"

#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "platform/window/controls/static.h"

using namespace FormItem;

namespace {

// The text number handed to the mode list's SyncMenu in Attach.
constexpr std::int32_t kFirstModeName = 47005;
// Makes the combo boxes as high as the fields.
constexpr int kComboTextHeight = 17;

// A button shows the picture of its menu command where that has one.
struct Face {
    // A command other than 0 decides the picture and the two icon numbers are then ignored.
    // Otherwise `icon` is used, with `uncheckedIcon` for buttons that have a second picture.
    UINT control;
    int command = 0;
    int icon = 0;
    int uncheckedIcon = 0;
};

// Each control may stand here once only: AttachButtons makes one button object per number and
// subclasses it for each row.
constexpr Face kFaces[] = {
    {kAutoFrame, 0, 2050},
    {kRotateLeft, 32974},
    {kRotateRight, 32973},
    {kMirror, 32975},
    {kPreviousImage, 32972},
    {kNextImage, 32971},
    {kZoomOut, 32976},
    {kZoomIn, 32977},
    {kFitToWindow, 32978},
    {kMaximize, 0, 2052, 2051},
    {kLockPanel, 0, 2059},
    {kGrid, 32967},
    {kCropMask, 32969},
    {kOverlay, 0, 2053},
    {kAutoCorrections, 0, 2054},
    {kReloadCorrections, 0, 2055},
    {kSizeLock, 0, 2057, 2058},
    {kAutoFocus, 0, 476, 2034},
    {2016, 33416},
    {33418, 32984},
    {33419, 32985},
    {1030, 32986},
    {2021, 32987},
    {2022, 32988},
    {32939, 32989},
    {32936, 32990},
    {32940, 32991},
    {2143, 33051},
    {32773, 0, 2056},
};

struct Tip {
    UINT control;
    std::int32_t stringId;
    const char* text;
};

// These are the texts at the start. Some are replaced later through SetTip, such as those of the
// type list and of the capture and save buttons, which depend on the device.
constexpr Tip kTips[] = {
    {kCaptureButton, 43119, "Scan a preview"},
    {kSaveButton, 41834, "Final Scan."},
    {kSetupCombo, 520, "Selected setup"},
    {kTypeCombo, 522, "Frame Format"},
    {kModeCombo, 523, "Output color mode"},
    {kResolution, 528, "Output resolution"},
    {kWidth, 525, "Cropped width"},
    {kHeight, 526, "Cropped height"},
    {kZoom, 524, "Zoom percentage"},
    {kFileSize, 527, "Size of saved file"},
    {kMaximize, 41822, "Maximize/Minimize the preview area"},
    {kLockPanel, 41900, "Lock/Unlock minimize panel."},
    {kFitToWindow, 510, "Fit to window"},
    {kZoomIn, 508, "Zoom in"},
    {kZoomOut, 509, "Zoom out"},
    {33418, 500, "Gradations window "},
    {2016, 501, "Histogram window"},
    {33419, 502, "Color Correction window"},
    {1030, 503, "Texture window"},
    {32940, 504, "Color Info window"},
    {32939, 505, "Exposure window"},
    {32936, 506, "Thumbnails window"},
    {2022, 507, "Batch scan window"},
    {2143, 44130, "Import window"},
    {2021, 511, "Detail window"},
    {32773, 41832, "Scan to Qvx file"},
    {kAutoCorrections, 41823, "Perform auto corrections"},
    {kReloadCorrections, 41824, "Reload Corrections."},
    {kPreviousImage, 44140, "Previous image"},
    {kNextImage, 44141, "Next image"},
    {kOverlay, 44142, "Show overlay"},
    {kOverlayOpacity, 44161, "Set Opacity level for the overlay image"},
    {kRotateRight, 513, "Rotate clockwise"},
    {kRotateLeft, 514, "Rotate counter clockwise"},
    {kMirror, 512, "Mirror"},
    {kGrid, 517, "Show grid"},
    {kCropMask, 518, "Crop mask"},
    {kSizeLock, 515, "Lock/unlock"},
    {kCropTool, 516, "Crop tool"},
    {kNeutralPicker, 41729, "Neutralization picker"},
    {kExposureMeter, 43136, "Exposure meter"},
    {kColorReadout, 43135, "Output color values at cursor position"},
    {kAutoFocus, 41826, "Enable auto focus on final scan"},
    {kSetupChanged, 44036, "Setup changed indicator. (Alt+click: Compare setup differences.)"},
    {kAutoFrame, 43019, "Auto frame recognition"},
};

// By quarter turns; the second row is mirrored.
constexpr int kOrientationIcons[2][4] = {{199, 211, 212, 213}, {214, 215, 216, 217}};

}  // namespace

// The tool buttons receive a reference to the layout, so `layout` must stay declared before
// `toolButtons`: members are built in the order of declaration, not in the order of this list.
CFormControls::CFormControls(CPreviewWindow& form)
    : layout(form), toolButtons(form, layout), outputSize(form), slideShow(form), m_form(form) {}

void CFormControls::Attach() {
    AttachButtons();
    // IsAttached() looks at this control's window alone, so it answers true from here on, while
    // the rest of Attach is still running.
    setupCombo.SubclassDlgItem(kSetupCombo, &m_form);
    typeCombo.SubclassDlgItem(kTypeCombo, &m_form);
    modeCombo.SubclassDlgItem(kModeCombo, &m_form);
    modeCombo.SyncMenu(kFirstModeName);
    modeCombo.SetCurSel(0);
    focusMeter.SubclassDlgItem(kFocusMeter, &m_form);
    exposureMeter.SubclassDlgItem(kExposureMeter, &m_form);
    opacitySlider.SubclassDlgItem(kOverlayOpacity, &m_form);
    opacitySlider.SetRange(0, 255);
    outputSize.Attach();
    // Index -1 means the selection field of a combo box, not the rows of its list.
    for (const UINT combo : {kSetupCombo, kTypeCombo, kModeCombo, kResolution})
        DlgItemGetAs<CComboBox>(&m_form, combo)->SetItemHeight(-1, kComboTextHeight);
    colorReadout.SubclassDlgItem(kColorReadout, &m_form);

    // The headings take the form's own font with only the weight changed, so they follow its face
    // and size. The font is a member because the controls go on using it after Attach returns.
    LOGFONT font;
    m_form.GetFont()->GetLogFont(&font);
    font.lfWeight = FW_SEMIBOLD;
    m_boldFont.CreateFontIndirect(font);
    for (const UINT heading : {kViewHeading, kCorrectionsHeading, kOutputHeading, kSetupChanged})
        m_form.GetDlgItem(heading)->SetFont(&m_boldFont);

    m_toolTip.Create(&m_form);
    for (const Tip& tip : kTips)
        SetTip(tip.control, GetLocalizedString(tip.text, tip.stringId));

    layout.Attach();
    // The row starts hidden; SetupControlsForDevice shows it when the scanner has auto focus.
    LayoutAutoFocusRow(false);
    ShowOrientation(0, false);
}

void CFormControls::AttachButtons() {
    for (const Face& face : kFaces) {
        // The map creates the button in place and does not move it when more are added, so the
        // object a window is tied to keeps its address.
        CXPStyleButtonST& button = m_buttons[face.control];
        button.SubclassDlgItem(face.control, &m_form);
        if (face.command)
            button.SetIcon(LoadCommandIcon(face.command));
        else
            button.SetIcon(face.icon, face.uncheckedIcon);
    }
    cropButton.SubclassDlgItem(kCropTool, &m_form);
    pickerButton.SubclassDlgItem(kNeutralPicker, &m_form);
}

// Goes through the layout instead of calling the window, as Enable does too, so the layout knows
// what the form wants shown.
void CFormControls::Show(UINT id, bool show) {
    layout.SetShown(DlgItemGet(&m_form, id), show);
}

void CFormControls::Enable(UINT id, bool enable) {
    layout.SetEnabled(DlgItemGet(&m_form, id), enable);
}

void CFormControls::Offer(UINT id, bool offered) {
    Enable(id, offered);
    Show(id, offered);
}

void CFormControls::SetTip(UINT id, const char* text) {
    m_toolTip.SetWindowTool(DlgItemGet(&m_form, id), text);
}

// Messages can arrive before the tip window exists; they are then passed over.
void CFormControls::RelayToTips(MSG* message) {
    if (m_toolTip.m_hWnd) m_toolTip.RelayEvent(message);
}

void CFormControls::ShowOrientation(int rotation, bool mirrored) {
    DlgItemSetCheck(&m_form, kMirror, mirrored);
    auto* picture = DlgItemGetAs<CStatic>(&m_form, kOrientation);
    // Anything but a quarter turn leaves the old picture. For example, 270 mirrored takes row 1,
    // column 3, which is icon 217.
    if (picture && rotation >= 0 && rotation < 360 && rotation % 90 == 0)
        picture->SetIcon(LoadIcon(kOrientationIcons[mirrored][rotation / 90]));
}

void CFormControls::ShowViewZoom(int percent, bool bold) {
    CWnd* label = DlgItemGet(&m_form, kZoomLabel);
    if (!label) return;
    WindowFormatText(label, "%d%%", percent);
    CFont* font = bold ? &m_boldFont : m_form.GetFont();
    // The font is set only when it changes, which spares the label needless repainting.
    if (label->GetFont() != font) label->SetFont(font);
}

// An `id` that is neither button leaves both plain. The style is compared first, so frequent
// refreshes do not redraw the buttons.
void CFormControls::MarkNextStep(UINT id) {
    for (const UINT step : {kCaptureButton, kSaveButton}) {
        auto* button = DlgItemGetAs<CButton>(&m_form, step);
        const UINT style = step == id ? BS_DEFPUSHBUTTON : BS_PUSHBUTTON;
        if (button->GetButtonStyle() != style) button->SetButtonStyle(style);
    }
}

// Shows the two check buttons and the focus meter, or hides them and lets the large buttons reach
// over the free room. The number beside the meter appears only with a certain debug value.
void CFormControls::LayoutAutoFocusRow(bool show) {
    Offer(kAutoFrame, show);
    Offer(kAutoFocus, show);
    Show(kFocusMeter, show);
    Show(kFocusLabel, show && GetDebugValue(DebugValue::kScannerService) == 3);
    // Naming the button itself as the end gives it its own width; naming the hidden neighbour
    // stretches it that far.
    layout.Widen(kCaptureButton, show ? kCaptureButton : UINT{kAutoFrame});
    layout.Widen(kSaveButton, show ? kSaveButton : UINT{kAutoFocus});
}
