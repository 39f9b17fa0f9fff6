// What moves the film, in the window that scans into raw capture files: the feeder and the roll-film motor.

#include <algorithm>
#include <tuple>

#include "Win/Source/browser/scan/scan_qvx_items.h"
#include "Win/Source/browser/scan/scan_qvx_window.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/busy.h"
#include "common/scoped_value.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/preferences/preferences.h"

using namespace ScanQvx;

namespace {

// In the preferences, in place of the feeder's last position.
constexpr std::uint8_t kLastPosition = 0;

// Unlike the moves to a position, these go on until the next one.
constexpr MotorOperation kRunBackwards{0};
constexpr MotorOperation kRunForwards{1};
// Needed after either run, as neither ends by itself. OnCancel sends it when the window closes
// while another button than Stop is pressed.
constexpr MotorOperation kStopRunning{2};

}  // namespace

// --- The feeder ---

bool CScanQvxWindow::ScansFeederRange() const {
    return m_scanner.feederPlaces != 0 && DlgItemGetCheck(this, kUseFeeder);
}

void CScanQvxWindow::LoadFeeder() {
    const CPreferences& preferences = GetPreferences();
    const bool hasFeeder = m_scanner.feederPlaces != 0;
    // At least 1 even without a feeder, because std::clamp needs an upper bound that isn't below
    // the lower one.
    const int last = std::max(m_scanner.feederPlaces, 1);
    const int to = preferences.GetFeederToPosition();
    m_feederPosition = std::max<int>(GetImageDescription()->GetFeederPosition(), 1);
    // The first position is limited before the last, which uses it as its lower bound. With 50
    // places, a stored 10 and 5 become 10 to 10, and a stored 10 and 0 become 10 to 50.
    m_fromPosition = std::clamp<int>(preferences.GetFeederFromPosition(), 1, last);
    m_toPosition = to == kLastPosition ? last : std::clamp(to, m_fromPosition, last);
    DlgItemEnable(this, kUseFeeder, hasFeeder);
    DlgItemEnable(this, kMaintenance, hasFeeder);
    // The preference has the opposite sense of the box: sticking to the current position means no
    // range.
    DlgItemSetCheck(this, kUseFeeder, hasFeeder && !preferences.GetFeederStickToCurrPos());
    GetDisclosureManager()->SetGroupExpanded(kFeederGroup, hasFeeder);
    ShowFeeder();
}

// Without a range both fields show the current position, while m_fromPosition and m_toPosition
// keep the range for when the box is checked again. The flag keeps these writes from reaching
// OnPositionChanged as if they were typed.
void CScanQvxWindow::ShowFeeder() {
    const ScopedValue updating(m_updating, true);
    CouplePositions();
    const int current = std::min(m_feederPosition, std::max(m_scanner.feederPlaces, 1));
    DlgItemSetInt(this, kFrom, ScansFeederRange() ? m_fromPosition : current);
    DlgItemSetInt(this, kTo, ScansFeederRange() ? m_toPosition : current);
}

// Each position limits the other.
void CScanQvxWindow::CouplePositions() {
    const bool isRange = ScansFeederRange();
    const int last = std::max(m_scanner.feederPlaces, 1);
    // For a range of 5 to 20 in a feeder with 50 places, the first field takes 1 to 20 and the
    // second 5 to 50. A field whose limits leave one choice is disabled below.
    m_fromSpin.SetRange(1, isRange ? m_toPosition : last);
    m_toSpin.SetRange(isRange ? m_fromPosition : 1, last);
    for (const UINT id : {kFromLabel, kFrom, kFromSpin})
        DlgItemEnable(this, id, isRange && m_toPosition > 1);
    for (const UINT id : {kToLabel, kTo, kToSpin})
        DlgItemEnable(this, id, isRange && m_fromPosition < last);
}

void CScanQvxWindow::OnUseFeeder() {
    ShowFeeder();
    ApplyFrameRules();
}

// The spin buttons come here too, through their fields.
void CScanQvxWindow::OnPositionChanged(UINT id) {
    // Without a range the fields show the current position, which must not replace the range that
    // was chosen.
    if (m_updating || !ScansFeederRange()) return;
    const ScopedValue updating(m_updating, true);
    int lowest = 0;
    int highest = 0;
    (id == kFrom ? m_fromSpin : m_toSpin).GetRange(lowest, highest);
    const std::optional<double> typed = ReadFieldInRange(lowest, DlgItemGetText(this, id), highest);
    // While a number is half typed, the member keeps the last valid position, and OnPositionLeft
    // puts that back into the field.
    if (!typed) return;
    (id == kFrom ? m_fromPosition : m_toPosition) = static_cast<int>(*typed);
    CouplePositions();
}

void CScanQvxWindow::OnPositionLeft(UINT id) {
    if (!ScansFeederRange()) return;
    int lowest = 0;
    int highest = 0;
    (id == kFrom ? m_fromSpin : m_toSpin).GetRange(lowest, highest);
    // The text has to be taken before ShowFeeder overwrites it with the valid position, since
    // CheckLeftField judges what was typed.
    const CString typed = LeaveNumberField(id, lowest, highest);
    ShowFeeder();
    CheckLeftField(lowest, typed, highest);
}

void CScanQvxWindow::OnMaintenance() {
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || CBusyLock::IsBusy()) return;
    form->OpenFeederMaintenance();
    // The feeder may stand elsewhere after maintenance, and a refresh reads its position again.
    Refresh();
}

void CScanQvxWindow::StoreFeeder() {
    if (m_scanner.feederPlaces == 0) return;
    // Puts the valid positions back over anything half typed, because the current position is read
    // from the field below.
    ShowFeeder();
    CPreferences& preferences = GetPreferences();
    preferences.SetFeederStickToCurrPos(!ScansFeederRange());
    if (!ScansFeederRange())
        return GetImageDescription()->SetFeederPosition(
            static_cast<std::int16_t>(DlgItemGetInt(this, kFrom)));
    preferences.SetFeederFromPosition(static_cast<std::uint8_t>(m_fromPosition));
    // A range up to the end is stored as such, not as a number. 1 to 36 of 36 places is stored as
    // 1 and 0, which LoadFeeder turns into 1 to 50 for a feeder with 50.
    preferences.SetFeederToPosition(
        m_toPosition == m_scanner.feederPlaces ? kLastPosition : static_cast<std::uint8_t>(m_toPosition));
}

// Who has scanned the rest of a magazine means all slides of the next one.
void CScanQvxWindow::FollowMagazine(bool isFinished) {
    if (!ScansFeederRange()) return;
    const std::pair scanned(m_fromPosition, m_toPosition);
    // When 1 to 50 breaks off, that range is remembered. If the user then scans 20 to 50, it
    // counts as the rest: finished, it brings back 1 to 50, and broken off again, it leaves 1 to
    // 50 remembered. A range with another end, or one that doesn't start later, stands for itself.
    const bool isRest = m_unfinishedRange && scanned.first > m_unfinishedRange->first &&
                        scanned.second == m_unfinishedRange->second;
    const std::pair whole = isRest ? *m_unfinishedRange : scanned;
    m_unfinishedRange = isFinished ? std::nullopt : std::optional(whole);
    if (!isFinished) return;
    std::tie(m_fromPosition, m_toPosition) = whole;
    StoreFeeder();
}

// --- Roll film ---

void CScanQvxWindow::OnRollFilmHeader() {
    // Runs after a click on the header as well as in RefreshFully, so the group follows the
    // scanner in both cases.
    GetDisclosureManager()->SetGroupExpanded(kRollFilmGroup, m_scanner.IsRollFilm());
    // On other scanners this motor moves something else.
    for (CWnd& button : m_rollFilmButtons)
        button.EnableWindow(m_scanner.IsRollFilm());
}

void CScanQvxWindow::OnRollFilmButton(UINT id) {
    // A second click on a pressed button releases it, which means stop. Stop itself stays pressed
    // that way, because DriveRollFilm checks it again.
    const UINT pressed = DlgItemGetCheck(this, id) && !CBusyLock::IsBusy() ? id : kStop;
    DriveRollFilm(pressed);
    DlgItemSetFocus(this, pressed);
}

void CScanQvxWindow::DriveRollFilm(UINT button) {
    // The buttons are set before the device is looked at, so exactly one is pressed even when no
    // motor can be driven.
    for (const UINT id : {kForward, kStop, kRewind})
        DlgItemSetCheck(this, id, id == button);
    CScannerSCSI* scanner = GetDeviceScanner();
    // Asks for the scanner of this moment instead of using m_scanner, which dates from the last
    // full refresh.
    if (!scanner || !ReadScanner().IsRollFilm() || CBusyLock::IsBusy()) return;
    const MotorOperation motion = button == kForward  ? kRunForwards
                                  : button == kRewind ? kRunBackwards
                                                      : kStopRunning;
    // The motion is passed both as the value and as the operation, so running forwards sends 1 in
    // both places.
    scanner->WriteParameter(static_cast<std::int32_t>(motion), motion, ScannerMotor::kStrip);
}
