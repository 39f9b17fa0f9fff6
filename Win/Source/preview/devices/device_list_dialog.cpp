/*
 * Shows the device manager's devices in a four-column list and turns the row the user accepts into
 * the manager's selection. The constructor already searches, before a window exists; OnInitDialog
 * then builds the columns and fills them. Row numbers are the manager's own indices, which is how
 * a chosen row finds its device again. Searching again and resetting the buses both end in a
 * rescan and a refill. The owner's callbacks are asked before a replacement or a bus reset, and
 * told before a rescan or a change of selection.
 */
#include "Win/Source/preview/devices/device_list_dialog.h"

#include "Win/Cross/Source/devices/driver_devices.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/shell/frame/device_notices.h"
#include "engine/capture/devices/device_manager.h"
#include "engine/devices/transport/device_name.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/error.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"

namespace {

constexpr UINT kTemplate = 560;
constexpr UINT kDeviceList = 1890;
constexpr UINT kSearchAgain = 1891;
constexpr UINT kNotifyChanges = 1892;
constexpr UINT kBusReset = 1893;

enum Column { kModelColumn, kNameColumn, kKindColumn, kConnectionColumn, kColumnCount };

// Kept outside the dialog, so the user's choice lasts from one opening to the next and can be read
// while no dialog exists. It starts as false with the program.
bool notifiesChanges = false;

CString DescribeConnection(const CDevice& device) {
    const CHWInterface* transport = device.GetTransport();
    // A device without transport is listed all the same, but GetUsableChoice refuses it, so OK
    // stays disabled on such a row.
    if (!transport) return GetLocalizedString("Not connected", 59106);
    if (transport->IsVirtual()) return GetLocalizedString("Virtual", 59107);
    return GetConnectionName(transport->GetDeviceID());
}

const char* GetResetFailureText(std::uint32_t error) {
    if (error == ERROR_ACCESS_DENIED)
        return GetLocalizedString(
            "Only an administrator may reset the bus. You can switch the device off and on instead.", 59108);
    return GetLocalizedString("The bus could not be reset. You can switch the device off and on instead.",
                              59109);
}

}  // namespace

CDeviceListDialog::CDeviceListDialog(CDeviceManager& manager, std::function<void()> releaseDevice,
                                     std::function<bool()> mayReplace, std::function<bool()> mayReset,
                                     CWnd* parent)
    : CThemeDialog(kTemplate, parent),
      m_manager(&manager),
      m_releaseDevice(std::move(releaseDevice)),
      m_mayReplace(std::move(mayReplace)),
      m_mayReset(std::move(mayReset)) {
    // Search calls m_releaseDevice, so it has to wait until the initialisers above have run. It
    // must not touch the list, which has no window yet.
    Search();
}

bool CDeviceListDialog::NotifiesChanges() {
    return notifiesChanges;
}

const MessageMap& CDeviceListDialog::GetMessageMap() const {
    static const MessageMap map(
        CThemeDialog::GetMessageMap(),
        {
            On::Clicked(kSearchAgain, &CDeviceListDialog::OnSearchAgain),
            On::Clicked(kBusReset, &CDeviceListDialog::OnBusReset),
            On::Clicked(kNotifyChanges, &CDeviceListDialog::OnNotifyChanges),
            On::Notify(LVN_ITEMCHANGED, kDeviceList, &CDeviceListDialog::OnSelectionChanged),
            On::Notify(NM_DBLCLK, kDeviceList, &CDeviceListDialog::OnOK),
        });
    return map;
}

bool CDeviceListDialog::OnInitDialog() {
    CThemeDialog::OnInitDialog();
    m_list.SubclassDlgItem(kDeviceList, this);
    m_list.SetExtendedStyle(LVS_EX_FULLROWSELECT);
    // The scroll bar's width is set aside first. With 400 pixels left a share is 100, and the
    // columns get 125, 100, 87 and 87, which together stay within the 400.
    const int width = (m_list.GetClientRect().Width() - GetScrollBarWidth()) / kColumnCount;
    m_list.InsertColumn(kModelColumn, GetLocalizedString("Model", 59100), LVCFMT_LEFT, width * 5 / 4);
    m_list.InsertColumn(kNameColumn, GetLocalizedString("Name", 59101), LVCFMT_LEFT, width);
    m_list.InsertColumn(kKindColumn, GetLocalizedString("Kind", 59102), LVCFMT_LEFT, width * 7 / 8);
    m_list.InsertColumn(kConnectionColumn, GetLocalizedString("Connection", 59103), LVCFMT_LEFT,
                        width * 7 / 8);
    DlgItemSetCheck(this, kNotifyChanges, notifiesChanges);
    FillList();
    return true;
}

void CDeviceListDialog::SetDeviceManager(CDeviceManager& manager) {
    m_manager = &manager;
    // Before the window is created there is no list to fill; OnInitDialog does it later from the
    // manager stored here.
    if (m_hWnd) FillList();
}

void CDeviceListDialog::Search() {
    const CWaitCursor wait;
    const CDeviceNoticeLock quiet;
    // The owner must let go of the device before the rescan, which may take it away.
    m_releaseDevice();
    m_manager->Rescan(true);
}

void CDeviceListDialog::FillList() {
    m_list.DeleteAllItems();
    // Row n must stay device n. Sorting the list or leaving out a device would make
    // GetUsableChoice and OnOK pick the wrong one.
    for (int row = 0; row < m_manager->GetCount(); ++row) {
        const CDevice& device = *m_manager->GetDevice(row);
        m_list.InsertItem(row, device.GetModelName().c_str());
        m_list.SetItemText(row, kNameColumn, device.GetName().c_str());
        m_list.SetItemText(row, kKindColumn,
                           device.IsCamera() ? GetLocalizedString("Camera back", 59105)
                                             : GetLocalizedString("Film scanner", 59104));
        m_list.SetItemText(row, kConnectionColumn, DescribeConnection(device));
    }
    constexpr UINT chosen = LVIS_SELECTED | LVIS_FOCUSED;
    // A negative proposal falls back to row 0. In an empty list no row changes and no notification
    // comes, hence the direct call below, which disables OK.
    m_list.SetItemState(std::max(m_manager->GetIndexToPropose(), 0), chosen, chosen);
    OnSelectionChanged();
}

int CDeviceListDialog::GetUsableChoice() const {
    const std::vector<int> rows = m_list.GetSelectedItems();
    const CDevice* device = rows.empty() ? nullptr : m_manager->GetDevice(rows.front());
    return device && device->GetTransport() ? rows.front() : -1;
}

void CDeviceListDialog::OnSelectionChanged() {
    GetDlgItem(IDOK)->EnableWindow(GetUsableChoice() >= 0);
}

void CDeviceListDialog::OnSearchAgain() {
    Search();
    FillList();
}

// The devices forget their state and may get other addresses.
void CDeviceListDialog::OnBusReset() {
    if (!m_mayReset()) return;
    const std::uint32_t error = CDriverDevices::Get().ResetAllBuses();
    // A failed reset is reported, but the search below runs in either case, so the list shows what
    // is there now.
    if (error != ERROR_SUCCESS) ShowMessageBox(GetResetFailureText(error), MB_ICONERROR);
    OnSearchAgain();
}

void CDeviceListDialog::OnNotifyChanges() {
    notifiesChanges = DlgItemGetCheck(this, kNotifyChanges);
}

void CDeviceListDialog::OnOK() {
    // A double click comes here without passing the OK button, so the choice is checked again.
    const int choice = GetUsableChoice();
    if (choice < 0) return;
    // Accepting the device that is selected already skips the question and the release, and merely
    // confirms it.
    if (choice != m_manager->GetSelectedIndex()) {
        if (!m_mayReplace()) return;
        const CWaitCursor wait;
        m_releaseDevice();
        m_manager->Select(choice);
        m_manager->OnSelectionChanged(choice, true);
    }
    m_manager->ConfirmSelection();
    CThemeDialog::OnOK();
}
