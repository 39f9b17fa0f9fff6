// The library Brannock: a sheet on which developers change the colour and calibration values of the camera
// preferences while the program runs. The record is the program's; this library calls none of its functions.
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "platform/value_sheet/value_sheet.h"

namespace {

using Check = SheetField::Check;
using Choice = SheetField::Choice;
using Decimal = SheetField::Decimal;
using Integer = SheetField::Integer;

// The film curve divides by them.
constexpr double kLowestGamma = 0.01;
// Upper end for the three gamma fields; the lower end keeps zero out of their range.
constexpr double kHighestGamma = 100;
constexpr std::int32_t kHighestNoiseLevel = 1000;

// The fields hold addresses, in the record or of the two integers, so all of these must outlive
// the sheet. The integers stand for enum members and are cast back by the caller, so the names of
// the choices and the values of ColorMethod and OutputColors have to change together.
SheetPage MakeColorPage(CCameraPreferences& record, std::int32_t& method, std::int32_t& outputColors) {
    return {"Color",
            {
                {"Gamma Low", Decimal{&record.m_fGammaLow, kLowestGamma, kHighestGamma}},
                {"Gamma High", Decimal{&record.m_fGammaHigh, kLowestGamma, kHighestGamma}},
                {"Gammagamma (contrast)", Decimal{&record.m_fGammaGamma, kLowestGamma, kHighestGamma}},
                {"Color transformation",
                 Choice{&method,
                        {"Use normal ICM", "One single optimized Matrix",
                         "12 Matrices Method (Optimized Matrices)", "12 Matrices Method (Matches film curve)",
                         "No Color Correction"}}},
                {"Output colors", Choice{&outputColors, {"Solvane Colors", "Adobe RGB", "sRGB"}}},
                {"Reuse UGain", Check{&record.m_bReuseUGain}},
            }};
}

// Binds its fields straight to the record, so nothing has to be carried back after the sheet
// closes. Both noise levels are whole numbers from 0 to 1000.
SheetPage MakeCalibrationPage(CCameraPreferences& record) {
    return {
        "Calibration",
        {
            {"Subtract black", Check{&record.m_bSubtractBlack}},
            {"Use black shot (F11 to update)", Check{&record.m_bUseBlackShot}},
            {"Use integrated exposure time for black shot scaling", Check{&record.m_bScaleBlackByExposure}},
            {"Save black shot. The filename will be BLK + image filename", Check{&record.m_bSaveBlackShot}},
            {"Save Raw image data", Check{&record.m_bSaveRawData}},
            {"Black shot noise level  (x Std. Dev.)",
             Integer{&record.m_nBlackNoiseLevel, 0, kHighestNoiseLevel}},
            {"Column error noise level (x Std. Dev.)",
             Integer{&record.m_nColumnNoiseLevel, 0, kHighestNoiseLevel}},
        }};
}

}  // namespace

// The sheet is modal to the whole program, so it needs no parent window.
extern "C" [[gnu::visibility("default")]] void ShowDebugPropertySheet(CCameraPreferences* record,
                                                                      void* parent) {
    if (!record) return;
    // A choice field takes the address of a 32-bit integer, so the two enums are edited as copies,
    // which live until the sheet has closed.
    auto method = static_cast<std::int32_t>(record->m_nColorMethod);
    auto outputColors = static_cast<std::int32_t>(record->m_nOutputColors);
    if (!RunValueSheet("Debug Settings",
                       {MakeColorPage(*record, method, outputColors), MakeCalibrationPage(*record)}))
        return;
    // Reached only when RunValueSheet returns true; otherwise both enum members keep their values.
    record->m_nColorMethod = static_cast<ColorMethod>(method);
    record->m_nOutputColors = static_cast<OutputColors>(outputColors);
}

// C linkage keeps the name unmangled and default visibility keeps it exported, so that it can be
// looked up by name at run time.
extern "C" [[gnu::visibility("default")]] void ShowDebugAboutBox() {
    ShowSheetNote("Brannock", "The debug settings of LumiVista's camera backs.");
}
