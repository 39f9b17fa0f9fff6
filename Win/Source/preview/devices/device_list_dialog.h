#pragma once

#include <functional>

#include "Win/Source/framework/dialogs/theme_dialog.h"
#include "platform/window/controls/list_control.h"

class CDeviceManager;

// Lists the devices that are connected, remembered or virtual, and on OK selects the chosen one in the device
// manager. The preview window runs it modally and follows the choice afterwards.
class CDeviceListDialog : public CThemeDialog {
public:
    // Searches all buses. `releaseDevice` is called before each step that takes the selected device away.
    // Another one is selected only when `mayReplace` says so, and the buses are reset when `mayReset` does.
    CDeviceListDialog(CDeviceManager& manager, std::function<void()> releaseDevice,
                      std::function<bool()> mayReplace, std::function<bool()> mayReset, CWnd* parent);

    // A search that runs while the dialog is open makes a new manager.
    void SetDeviceManager(CDeviceManager& manager);
    void FillList();
    // Whether the user is told when a search does not find the selected device again.
    static bool NotifiesChanges();

    bool OnInitDialog() override;
    void OnOK() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void Search();
    void OnSearchAgain();
    void OnBusReset();
    void OnNotifyChanges();
    void OnSelectionChanged();
    // -1 when nothing is chosen that could be used.
    int GetUsableChoice() const;

    CDeviceManager* m_manager;
    const std::function<void()> m_releaseDevice;
    const std::function<bool()> m_mayReplace;
    const std::function<bool()> m_mayReset;
    CListCtrl m_list;
};
