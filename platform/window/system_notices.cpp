/*
 * Watches /dev and the mount table and tells one window when device nodes or mounted volumes
 * change. Both sources only signal that something changed, so the watcher keeps the last list of
 * each and compares it with a fresh one. The resulting notices go through the main thread, which
 * reads the target window and message at delivery, not when the notice is raised.
 */
#include "platform/window/system_notices.h"

#include <QDir>
#include <QFile>
#include <QFileSystemWatcher>
#include <QSocketNotifier>
#include <set>

#include "platform/base/host_mounts.h"
#include "platform/base/main_thread.h"
#include "platform/base/path.h"

namespace {

HWND s_window = nullptr;
UINT s_mediaMessage = 0;

// Generic SCSI and FireWire.
QStringList ListDeviceNodes() {
    return QDir("/dev").entryList({"sg[0-9]*", "fw[0-9]*"}, QDir::System);
}

std::set<std::string> ListVolumes() {
    std::set<std::string> folders;
    // Keeps "/dev/sda1", but drops "tmpfs" and "/dev/loop3".
    for (const HostMount& mount : ReadHostMounts())
        if (mount.device.starts_with("/dev/") && !mount.device.starts_with("/dev/loop"))
            folders.insert(mount.folder);
    return folders;
}

class SystemWatcher {
public:
    SystemWatcher() {
        // Connected before the mount table is opened, so device notices work even if that fails.
        QObject::connect(&m_devices, &QFileSystemWatcher::directoryChanged, [this] { CompareDevices(); });
        // The kernel marks a change of the mount table as an exceptional condition of this file.
        if (!m_mountTable.open(QIODevice::ReadOnly)) return;
        QObject::connect(&m_mounts, &QSocketNotifier::activated, [this] { CompareVolumes(); });
        m_mounts.setSocket(m_mountTable.handle());
        m_mounts.setEnabled(true);
    }

private:
    void CompareDevices() {
        const QStringList former = std::exchange(m_deviceNodes, ListDeviceNodes());
        if (former != m_deviceNodes) RaiseDeviceNotice();
    }

    void CompareVolumes() {
        // The new list is stored before any notice is raised. Going from {/media/a} to {/media/b}
        // reports /media/a/ as removed, then /media/b/ as inserted.
        const std::set<std::string> former = std::exchange(m_volumes, ListVolumes());
        for (const std::string& folder : former)
            if (!m_volumes.contains(folder)) RaiseMediaNotice(SHCNE_MEDIAREMOVED, ProgramPath(folder + "/"));
        for (const std::string& folder : m_volumes)
            if (!former.contains(folder)) RaiseMediaNotice(SHCNE_MEDIAINSERTED, ProgramPath(folder + "/"));
    }

    QFileSystemWatcher m_devices{QStringList{"/dev"}};
    QStringList m_deviceNodes = ListDeviceNodes();
    QFile m_mountTable{"/proc/self/mounts"};
    QSocketNotifier m_mounts{QSocketNotifier::Exception};
    std::set<std::string> m_volumes = ListVolumes();
};

}  // namespace

void ReceiveSystemNotices(HWND window, UINT mediaMessage) {
    s_window = window;
    s_mediaMessage = mediaMessage;
    // Never destroyed: Qt is gone by the time that static objects are.
    static SystemWatcher* watcher = nullptr;
    // Later calls only change the window and message; the one watcher stays.
    if (window && !watcher) watcher = new SystemWatcher;
}

void RaiseDeviceNotice() {
    PostToMainThread([] { PostMessage(s_window, WM_DEVICECHANGE, DBT_DEVNODES_CHANGED); });
}

void RaiseMediaNotice(MediaEvent event, const CString& root) {
    // The lambda owns a copy of `root`, because the message carries its address. SendMessage
    // returns after the window has handled it, so the pointer is valid only during that call.
    PostToMainThread(
        [event, root] { SendMessage(s_window, s_mediaMessage, reinterpret_cast<WPARAM>(&root), event); });
}
