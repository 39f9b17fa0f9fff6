#include "platform/colour/display_profile.h"

#include <xcb/xcb.h>

#include <cstdlib>
#include <functional>
#include <memory>
#include <string_view>

#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/colour/device_profiles.h"
#include "platform/colour/profile_files.h"

namespace {

constexpr const char* kStandardProfile = "sRGB Profile.icc";
// Desktops and calibration programs put the primary display's profile there, on the screen's root window.
constexpr std::string_view kProfileProperty = "_ICC_PROFILE";
constexpr std::uint32_t kLargestProfile = 64 << 20;

template <class Reply>
using ReplyPointer = std::unique_ptr<Reply, decltype(&std::free)>;

// Empty when there is none, or no X server.
std::string ReadDesktopProfile() {
    int screen = 0;
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> connection(
        xcb_connect(nullptr, &screen), &xcb_disconnect);
    if (xcb_connection_has_error(connection.get())) return {};
    xcb_screen_iterator_t roots = xcb_setup_roots_iterator(xcb_get_setup(connection.get()));
    while (screen-- > 0) {
        xcb_screen_next(&roots);
    }
    const ReplyPointer<xcb_intern_atom_reply_t> atom(
        xcb_intern_atom_reply(
            connection.get(),
            xcb_intern_atom(connection.get(), true, kProfileProperty.size(), kProfileProperty.data()),
            nullptr),
        &std::free);
    if (!atom || atom->atom == XCB_ATOM_NONE) return {};
    const ReplyPointer<xcb_get_property_reply_t> property(
        xcb_get_property_reply(connection.get(),
                               xcb_get_property(connection.get(), false, roots.data->root, atom->atom,
                                                XCB_ATOM_ANY, 0, kLargestProfile / 4),
                               nullptr),
        &std::free);
    if (!property) return {};
    return std::string(static_cast<const char*>(xcb_get_property_value(property.get())),
                       static_cast<std::size_t>(xcb_get_property_value_length(property.get())));
}

// Profiles are known by their files, so this one gets its own, among the installed ones.
CString StoreDesktopProfile() {
    const std::string bytes = ReadDesktopProfile();
    if (bytes.empty() || !MakeColorDirectory()) return "";
    CString path;
    path.Format("%s\\Display %zx.icc", GetColorDirectory(), std::hash<std::string>()(bytes));
    if (FileOrFolderExists(path)) return path;
    try {
        CSafeFile file(path);
        file.Write(bytes.data(), bytes.size());
        file.Commit();
    } catch (const CFileException&) {
        return "";
    }
    return path;
}

}  // namespace

CString GetDisplayProfile(const CString& displayName, bool isPrimary) {
    const std::vector<CString> profiles = GetDeviceProfiles(displayName);
    CString path;
    if (!profiles.empty()) {
        path = GetInstalledProfilePath(profiles.front());
    } else if (isPrimary) {
        path = StoreDesktopProfile();
    }
    return IsColorProfileFile(path) ? path : GetColorDirectory() + "\\" + kStandardProfile;
}
