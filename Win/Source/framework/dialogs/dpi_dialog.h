/*
 * Exchanges one whole number with an edit field and checks it against limits that the caller sets
 * before running the dialog.
 */
#pragma once

#include "Win/Source/framework/dialogs/theme_dialog.h"
#include "platform/window/dialogs/data_exchange.h"

// Asks for an output resolution as a number within a range.
class CDPIDialog : public CThemeDialog {
public:
    explicit CDPIDialog(CWnd* parent = nullptr) : CThemeDialog(kTemplate, parent) {}

    // Needed before the dialog runs: the limits start as 0 and 0, which admit only 0. Both ends
    // belong to the range.
    void SetRange(int minimum, int maximum) {
        m_minimum = minimum;
        m_maximum = maximum;
    }
    void SetResolution(int resolution) { m_resolution = resolution; }
    int GetResolution() const { return m_resolution; }

    bool OnInitDialog() override {
        ThemeButtons({IDOK, IDCANCEL});
        return CThemeDialog::OnInitDialog();
    }

protected:
    void DoDataExchange(CDataExchange* exchange) override {
        DDX_Text(exchange, kResolution, m_resolution);
        // Tests the member, so it must come after the line that fills it.
        DDV_MinMaxInt(exchange, m_resolution, m_minimum, m_maximum);
    }

private:
    static constexpr UINT kTemplate = 292;
    static constexpr UINT kResolution = 1011;

    int m_resolution = 0;
    int m_minimum = 0;
    int m_maximum = 0;
};
