/*
 * Edits the default size and credits for raw scans in copies of its own, so that nothing reaches
 * the preferences before StoreToPreferences. The constructor and LoadFromPreferences fill the
 * members, DoDataExchange moves them to and from the fields, and a store writes what the last
 * exchange brought in. Both numbers are checked when the focus leaves their field, in the exchange
 * and once more before they are stored. The first two checks share m_correcting, so that one
 * message doesn't cause another.
 */
#include "Win/Source/browser/scan/scan_qvx_prefs_dialog.h"

#include <tuple>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/scan/scan_size.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/shell/app.h"
#include "common/scoped_value.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/dialogs/data_exchange.h"

using namespace ScanQvx;

namespace {

constexpr UINT kTemplate = 346;
constexpr UINT kCopyright = 1006;
constexpr UINT kPercentage = 1007;
constexpr UINT kMaximumSize = 1008;
constexpr UINT kByline = 1662;
// DoDataExchange attaches m_fields by index into this list, so the two need the same length.
constexpr UINT kFields[] = {kPercentage, kMaximumSize, kByline, kCopyright};

CPreferences* GetPreferences() {
    return GetApp() ? GetApp()->GetPreferences() : nullptr;
}

// LoadFromPreferences ties its members in this same order. A swap of the two numbers would still
// compile.
auto GetValues(const CPreferences& preferences) {
    return std::tuple(preferences.GetQvxDPIResize(), preferences.GetQvxMaxSize(), preferences.GetByline(),
                      preferences.GetCopyright());
}

}  // namespace

// These two numbers remain when there is no application or no preferences to load from.
CScanQvxPrefsDialog::CScanQvxPrefsDialog()
    : CPropertyPage(kTemplate), m_maximumSize(kDefaultMegabytes), m_percentage(kHighestPercentage) {
    LoadFromPreferences();
}

const MessageMap& CScanQvxPrefsDialog::GetMessageMap() const {
    using Self = CScanQvxPrefsDialog;
    static const MessageMap map(CPropertyPage::GetMessageMap(),
                                {
                                    On::Control(EN_KILLFOCUS, kPercentage, &Self::OnLeavePercentage),
                                    On::Control(EN_KILLFOCUS, kMaximumSize, &Self::OnLeaveMaximumSize),
                                });
    return map;
}

void CScanQvxPrefsDialog::LoadFromPreferences() {
    if (const CPreferences* preferences = GetPreferences())
        std::tie(m_percentage, m_maximumSize, m_byline, m_copyright) = GetValues(*preferences);
}

bool CScanQvxPrefsDialog::StoreToPreferences() {
    CPreferences* preferences = GetPreferences();
    if (!preferences) return false;
    // A number out of range becomes the default here, not the nearest limit: a maximum size of 0
    // is stored as kDefaultMegabytes.
    if (m_maximumSize < 1 || m_maximumSize > kMostMegabytes) m_maximumSize = kDefaultMegabytes;
    if (m_percentage < 1 || m_percentage > kHighestPercentage) m_percentage = kHighestPercentage;
    // The result compares what the preferences return before and after the setters, so storing
    // equal values reports no change.
    const auto before = GetValues(*preferences);
    preferences->SetQvxDPIResize(static_cast<std::int16_t>(m_percentage));
    preferences->SetQvxMaxSize(m_maximumSize);
    // The credits of scans are overwritten only when a text on this page has changed. Otherwise
    // those that the scan window stored for its current job stay.
    const Credits credits = preferences->GetCredits();
    preferences->SetByline(m_byline.String());
    preferences->SetCopyright(m_copyright.String());
    // For scans, too.
    if (preferences->GetCredits() != credits) preferences->SetCreditsOfScans(preferences->GetCredits());
    return GetValues(*preferences) != before;
}

void CScanQvxPrefsDialog::DoDataExchange(CDataExchange* exchange) {
    CPropertyPage::DoDataExchange(exchange);
    for (std::size_t i = 0; i < m_fields.size(); ++i)
        DDX_Control(exchange, kFields[i], m_fields[i]);
    DDX_Text(exchange, kByline, m_byline);
    DDX_Text(exchange, kCopyright, m_copyright);
    // The message takes the focus from the field, which would bring a second one.
    const ScopedValue correcting(m_correcting, true);
    DDX_Text(exchange, kMaximumSize, m_maximumSize);
    DDV_MinMaxInt(exchange, m_maximumSize, 1, kMostMegabytes);
    DDX_Text(exchange, kPercentage, m_percentage);
    DDV_MinMaxInt(exchange, m_percentage, 1, kHighestPercentage);
}

void CScanQvxPrefsDialog::OnLeavePercentage() {
    CorrectNumber(kPercentage, kHighestPercentage, kHighestPercentage);
}

void CScanQvxPrefsDialog::OnLeaveMaximumSize() {
    CorrectNumber(kMaximumSize, kMostMegabytes, kDefaultMegabytes);
}

void CScanQvxPrefsDialog::CorrectNumber(UINT id, int highest, int fallback) {
    const int number = DlgItemGetInt(this, id);
    // A hidden page loses the focus without a message, and the message's own taking of the focus
    // ends here through m_correcting.
    if (m_correcting || !IsWindowVisible() || (number >= 1 && number <= highest)) return;
    const ScopedValue correcting(m_correcting, true);
    ShowRangeMessage(1, highest);
    // Below 1 the field gets 1, above the highest the fallback. A maximum size over kMostMegabytes
    // thus becomes kDefaultMegabytes, not kMostMegabytes.
    DlgItemSetInt(this, id, number < 1 ? 1 : fallback);
    DlgItemFocusSelectAll(this, id);
}
