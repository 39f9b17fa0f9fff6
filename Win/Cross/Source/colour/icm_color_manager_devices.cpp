// The profiles of the current device and of the monitors.
#include <algorithm>
#include <cctype>

#include "Win/Cross/Source/colour/device_color_profiles.h"
#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/colour/monitor_info.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/geometry/xrect.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/texts/text_helpers.h"
#include "platform/base/error.h"
#include "platform/base/thread.h"
#include "platform/colour/display_profile.h"
#include "platform/window/application.h"

// --- The current device

bool CICMColorManager::IsSupportedDevice(const std::string& deviceName) const {
    // The first two letters decide, in either case: "SC-1" counts as "sc". A shorter name matches
    // none of them.
    const std::string kind = LowerCase(deviceName.substr(0, 2));
    return kind == "sc" || kind == "cc" || kind == "cb";
}

bool CICMColorManager::IsDeviceProfileName(const CString& text) {
    return !text.IsEmpty() && ContainsNoCase(text.String(), GetLocalizedString("Device: ", 41815));
}

CString CICMColorManager::FindDeviceProfile(const CString& deviceName) {
    // The stored association wins. The remembered one steps in only when the device has none and
    // is the very device for which RegisterDeviceProfile failed to store it.
    const CString profile = GetFirstDeviceProfile(deviceName);
    const CTransformLock lock(*this);
    return profile.IsEmpty() && deviceName == m_deviceOfUnstoredProfile ? m_unstoredProfile : profile;
}

CFileSpec CICMColorManager::GetDeviceProfile() {
    const CTransformLock lock(*this);
    const CString deviceName = GetDeviceSystemName();
    // Without an active, supported device that has a system name, the base class answers.
    if (!IsActive(true) || !IsSupportedDevice(GetDeviceName()) || deviceName.IsEmpty()) {
        return CColorManager::GetDeviceProfile();
    }
    // The first call after caching is switched on finds a count of 0 and looks the profile up;
    // from the second on, the stored name is used, even if it is empty.
    const bool cached = m_bCacheDeviceProfile && m_nRequestDeviceProfile != 0;
    DebugLog(kDebugLogColorManager,
             cached ? "CACHED call to GetDeviceProfile(ThreadId:%u) m_nRequestDeviceProfile:%i"
                    : "NOT CACHED! call to GetDeviceProfile(ThreadId:%u) m_nRequestDeviceProfile:%i",
             GetCurrentThreadId(), m_nRequestDeviceProfile);
    if (!cached) m_cachedDeviceProfile = FindDeviceProfile(deviceName);
    ++m_nRequestDeviceProfile;
    return GetProfileFileLocation(m_cachedDeviceProfile.String());
}

void CICMColorManager::SetDeviceProfileCaching(bool enable) {
    const CTransformLock lock(*this);
    m_bCacheDeviceProfile = enable;
    // Switching either way resets the count, so the next call asks the device again.
    m_nRequestDeviceProfile = 0;
    m_cachedDeviceProfile.Empty();
}

std::uint32_t CICMColorManager::OpenScannersAndCamerasPanel() {
    return ERROR_FILE_NOT_FOUND;
}

// 0 means that the profile now belongs to the device, 1 that it doesn't. An empty name or no
// device gives 1 without a message.
std::int32_t CICMColorManager::RegisterDeviceProfile(const std::string& profileName) {
    const CString deviceName = GetCurrentDeviceSystemName();
    if (profileName.empty() || deviceName.IsEmpty()) return 1;
    if (IsProfileAssociated(profileName, deviceName)) return 0;
    const bool isStored = AssociateProfileWithDevice(profileName, deviceName);
    // In a home that cannot be written it holds until the program ends.
    if (isStored || !GetProfileFileLocation(profileName).GetName().empty()) {
        // Taken only for the fields. The message below is shown after this block has released the
        // lock, so other threads aren't kept waiting for the user.
        const CTransformLock lock(*this);
        m_associatedProfile = profileName;
        if (!isStored) {
            m_unstoredProfile = profileName;
            m_deviceOfUnstoredProfile = deviceName;
        }
        return 0;
    }
    if (gMessageFactory) {
        gMessageFactory->ShowText(
            (profileName + gMessageFactory->GetMessage(kMessColorDeviceErrors, 1)).c_str());
    }
    return 1;
}

std::int32_t CICMColorManager::GetCurrentDeviceProfileName(CString& name, bool refresh) {
    {
        const CTransformLock lock(*this);
        const bool hasDevice = !GetDeviceName().empty();
        // Without a device the name comes from the settings and counts as fresh.
        if (!hasDevice) m_associatedProfile = GetDeviceProfileName();
        name = m_associatedProfile;
        if (!hasDevice) return 0;
    }
    // 1 stands for a remembered name here, but below for a search that found nothing, so callers
    // have to look at the name as well.
    if (!refresh && !name.IsEmpty()) return 1;
    name = RefreshAssociatedProfile();
    return name.IsEmpty() ? 1 : 0;
}

CString CICMColorManager::RefreshAssociatedProfile() {
    // Asks for the association before taking the lock, which then covers just the field.
    const CString name = FindDeviceProfile(GetCurrentDeviceSystemName());
    const CTransformLock lock(*this);
    m_associatedProfile = name;
    return name;
}

// --- Monitors

// Worker threads cannot ask where the main window is: they take the monitor that was found last, or the
// primary one.
CICMColorManager::ProfilePointer CICMColorManager::OpenMonitorProfile() {
    // No CThread object means the main thread. Callers must hold the lock, since m_monitor may
    // change here and MonitorChanged reads it.
    const bool isMainThread = !CThread::GetCurrent();
    if (isMainThread && !IsAppQuitting()) {
        m_monitor = MonitorFromWindow(AfxGetMainWnd());
    } else if (m_monitor.name.IsEmpty()) {
        m_monitor = MonitorFromWindow(nullptr);
    }
    return CColorProfile::Open(GetDisplayProfile(m_monitor.name, m_monitor.primary));
}

bool CICMColorManager::MonitorChanged() const {
    const CWnd* mainWindow = AfxGetMainWnd();
    const CTransformLock lock(*this);
    // Without a main window the monitor counts as changed.
    return !mainWindow || MonitorFromWindow(mainWindow).name != m_monitor.name;
}

bool CICMColorManager::RebuildDisplayTransforms() {
    // BuildTransform replaces a transform that exists, where PrepareTransform would keep it. If
    // RGB fails, gray isn't tried.
    return BuildTransform(kSourceSystem, kOutRGB) && BuildTransform(kSourceSystem, kOutGray);
}

bool CICMColorManager::GetMonitorProfileAt(const CXRect& rectangle) {
    // The middle decides when a rectangle lies across two monitors: from 1800 to 2200 it is 2000,
    // which belongs to the right one if they meet at 1920.
    const CPoint middle((rectangle.m_left + rectangle.m_right) / 2,
                        (rectangle.m_top + rectangle.m_bottom) / 2);
    const auto monitor = std::ranges::find_if(gMonitorList, [&](const CMonitorInfo& candidate) {
        return candidate.GetRectangle().PtInRect(middle);
    });
    if (monitor == gMonitorList.end() || monitor->GetProfileName().IsEmpty()) return false;
    const CString& path = monitor->GetProfileName();
    // The same profile again gives false, and the proof and display transforms needn't be dropped
    // for nothing.
    if (path.CompareNoCase(GetMonitorProfile().GetFullPath().c_str()) == 0) return false;
    CFileSpec profile = MakeFileSpec(path);
    // A profile that cannot be opened goes on to SetMonitorProfile as an empty spec.
    ValidateProfile(kProfileInput, profile);
    return SetMonitorProfile(profile);
}
