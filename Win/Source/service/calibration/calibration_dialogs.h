/*
 * Collects what a calibration needs to know before it starts, and shows the focus results
 * afterwards. Start values go in through the constructors. Answers come back in three ways:
 * through a referenced FocusChoices, through getters read after the dialog has closed, or as the
 * number with which it ended.
 */
#pragma once

// The questions before a film scanner's calibrations, and the result of the focus evaluation. Each is run
// modally.

#include <array>

#include "Win/Source/service/service_dialog.h"
#include "engine/devices/scanner/scanner_types.h"

// The fixed underlying type makes this declaration complete enough to return a FrameId by value
// without including its definition.
enum FrameId : std::int32_t;

// The defaults suit a scanner without a flatbed: CFocusCaliDlg changes only `evaluates`, so the
// drum stays chosen.
struct FocusChoices {
    bool evaluates = false;
    bool drum = true;
    bool flatbed = false;
};

class CFocusCaliDlg : public CThemeDialog {
public:
    CFocusCaliDlg(FocusChoices& choices, CWnd* parent) : CFocusCaliDlg(298, choices, parent) {}

protected:
    // Lets a derived dialog bring its own template and share the rest.
    CFocusCaliDlg(UINT templateId, FocusChoices& choices, CWnd* parent)
        : CThemeDialog(templateId, parent), m_choices(choices) {}
    void DoDataExchange(CDataExchange* exchange) override;

    // Not a copy: the caller's object must outlive the dialog, and each exchange from the controls
    // changes it at once.
    FocusChoices& m_choices;
};

// For scanners with a flatbed.
class CCedarFocusCaliDlg : public CFocusCaliDlg {
public:
    CCedarFocusCaliDlg(FocusChoices& choices, CWnd* parent) : CFocusCaliDlg(299, choices, parent) {}

protected:
    const MessageMap& GetMessageMap() const override;
    void DoDataExchange(CDataExchange* exchange) override;

private:
    void OnUnitChosen();
};

struct FocusResult {
    std::int32_t resolution = 0;
    FocusEvaluation sharpness{};
};
// Also the offset of the flatbed's results, which begin at index 4 of the eight.
constexpr std::int32_t kFocusResultsPerUnit = 4;
// The drum's, then the flatbed's.
using FocusResults = std::array<FocusResult, 2 * kFocusResultsPerUnit>;

class CFocusInfoDlg : public CThemeDialog {
public:
    CFocusInfoDlg(const FocusResults& results, bool withFlatbed, CWnd* parent)
        : CThemeDialog(6100, parent), m_results(results), m_withFlatbed(withFlatbed) {}
    bool OnInitDialog() override;

private:
    // A copy, so the caller's results may change or go while the table is open.
    const FocusResults m_results;
    const bool m_withFlatbed;
    CValueTable m_table;
};

// Ends with one of its two buttons' numbers, with IDOK when only the tick counts, or with IDCANCEL.
class CCCDImprintCaliDlg : public CThemeDialog {
public:
    // The two numbers must stay adjacent, in this order, because the message map handles them as
    // one range.
    static constexpr int kUseFactory = 1318;
    static constexpr int kCalibrate = 1319;

    CCCDImprintCaliDlg(bool usesCalibration, bool hasFactoryCalibration, CWnd* parent)
        : CThemeDialog(296, parent),
          m_usesCalibration(usesCalibration),
          m_hasFactoryCalibration(hasFactoryCalibration) {}
    bool OnInitDialog() override;
    bool UsesCalibration() const { return m_usesCalibration; }

protected:
    const MessageMap& GetMessageMap() const override;
    void DoDataExchange(CDataExchange* exchange) override;

private:
    void OnChoice(UINT id);

    // Starts with the caller's value and follows the tick box at each exchange.
    bool m_usesCalibration;
    const bool m_hasFactoryCalibration;
};

class CSelWhiteCaliDlg : public CThemeDialog {
public:
    explicit CSelWhiteCaliDlg(CWnd* parent) : CThemeDialog(293, parent) {}
    bool OnInitDialog() override;
    FrameId GetFormat() const;
    // The number of takes itself, from 1 to 12, not the position in the list.
    std::int32_t GetTake() const;

protected:
    void DoDataExchange(CDataExchange* exchange) override;

private:
    // Positions in the lists, not values; 0 preselects the first format and a single take.
    int m_frameIndex = 0;
    int m_takeIndex = 0;
};

// Says how the white sheet is mounted.
class CExternWhiteCaliDlg : public CThemeDialog {
public:
    CExternWhiteCaliDlg(bool hasFlatbed, CWnd* parent)
        : CThemeDialog(295, parent), m_hasFlatbed(hasFlatbed) {}
    bool OnInitDialog() override;

private:
    // Chooses between the two sets of instructions, for the flatbed or for the A4 original holder.
    const bool m_hasFlatbed;
};
