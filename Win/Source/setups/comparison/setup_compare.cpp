/*
 * Loads the form's current setup into a fresh correction and description, makes comparable copies
 * of it and of the image's own settings, and shows their differences in a modal table. The
 * comparison is done before the dialog is built, so the dialog only holds finished texts and fills
 * its list once in OnInitDialog. A setup that cannot be loaded ends in an error message without a
 * dialog.
 */
#include "Win/Source/setups/comparison/setup_compare.h"

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/setups/setup_handler.h"

namespace {

constexpr UINT kTemplate = 6210;
constexpr UINT kList = 1001;

}  // namespace

void CSetupCompare::Show(CPreviewWindow& form) {
    CImageData& image = *GetImageData();
    const CImageSetting setup(std::make_unique<CImageCorrection>(), std::make_unique<CImageDescription>());
    // Set before the load, so that LoadSettingById gets a correction that already has the image's
    // source kind.
    setup.GetCorrection()->SetSourceKind(image.GetCorrection()->GetSourceKind());
    if (!GetApp()->GetSetups()->LoadSettingById(form.GetCurrentSetupId(), *setup.GetCorrection(),
                                                *setup.GetDescription()))
        return ShowErrorMessage(GetLocalizedString("The setup cannot be read.", 62081));
    // Has to happen before MakeImageSetting builds the stored side from this setup.
    if (form.GetCaptureFlow()->AreSettingsOfPicture()) setup.GetDescription()->DropZoomOfScan();

    // These copies name the profiles that the placeholders stand for.
    const auto stored = image.MakeImageSetting(setup);
    const auto current = image.MakeImageSetting();
    CSetupCompare dialog(form.GetCurrentSetupName(), FindDifferences(*stored, *current), &form);
    DoModalWithAppDisabled(&dialog);
}

CSetupCompare::CSetupCompare(const CString& setupName, std::vector<SettingDifference> differences,
                             CWnd* parent)
    : CThemeDialog(kTemplate, parent), m_setupName(setupName), m_differences(std::move(differences)) {}

bool CSetupCompare::OnInitDialog() {
    CThemeDialog::OnInitDialog();
    m_list.Attach(kList, this,
                  {{GetLocalizedString("Setting", 62082), 32},
                   {m_setupName, 34},
                   {GetLocalizedString("Current", 62083), 34}});
    // The current row count as the index makes SetRow append, which keeps the order of the
    // differences.
    for (const SettingDifference& difference : m_differences)
        m_list.SetRow(m_list.GetItemCount(), {difference.name, difference.stored, difference.current});
    if (m_differences.empty()) m_list.SetRow(0, {GetLocalizedString("No differences", 62084)});
    return true;
}
