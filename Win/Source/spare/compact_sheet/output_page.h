#pragma once

// The page "Output size": a second face of the form's fields, which do the work. A CControlLiteSheet owns it.

#include <array>

#include "Win/Source/framework/controls/mode_button.h"
#include "Win/Source/preview/dpi_combo.h"
#include "platform/window/dialogs/property_sheet.h"

enum class OutputField;

class COutputPage : public CPropertyPage {
public:
    // The other controls have the numbers of the form's.
    static constexpr UINT kHeight = 2006;
    static constexpr UINT kZoom = 1007;
    static constexpr UINT kMaximumResolution = 2001;

    COutputPage();

    bool OnInitDialog() override;
    void RefreshFromSettings();

protected:
    bool OnCommand(WPARAM wParam, LPARAM lParam) override;

private:
    void Commit(OutputField field, const CString& text);
    void OnClicked(UINT id);

    // By field: what was last copied from the form.
    std::array<CString, 4> m_shown;
    CDPICombo m_resolution;
    CModeButton m_cropButton;
};
