#pragma once

// Asks how the grid over the picture is spaced, by a number of lines or in pixels, and for its colour. The
// spacing in pixels goes straight into GetGridPixels().

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/dialogs/theme_dialog.h"

class CGridOptionsDialog : public CThemeDialog {
public:
    CGridOptionsDialog(int lines, COLORREF colour, CSize largestStep, CWnd* parent);

    int GetLines() const { return m_lines; }
    COLORREF GetColor() const { return m_colour; }

    bool OnInitDialog() override;
    void DoDataExchange(CDataExchange* exchange) override;

protected:
    const MessageMap& GetMessageMap() const override;
    void OnDrawItem(int id, DRAWITEMSTRUCT* item) override;
    void OnOK() override;

private:
    void OnUnitChanged();
    void OnChooseColor();
    // False, with the former step back, when the user had to be told.
    bool CheckStep(UINT id);

    int m_lines;
    COLORREF m_colour;
    const CSize m_largestStep;
    CSize m_step;
    CThemeComboBox m_unit;
    bool m_checksSteps = false;
};

// The spacing in pixels, from one run to the next.
void LoadGridSettings();
void SaveGridSettings();
