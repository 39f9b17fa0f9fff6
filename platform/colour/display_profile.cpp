/*
 * Picks the file of the colour profile for a display: the first one associated with its name, else
 * for the primary display a copy of what the desktop has put on the root window, else sRGB.
 * StoreDesktopProfile reads that property over a short-lived X connection and turns it into a file
 * named after a hash of the bytes, a form that IsCopyOfDisplayProfile recognises again.
 * TakeDesktopProfileChange keeps a second connection open for good, which listens for changes of
 * the same property.
 */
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
// Before a number with sixteen digits.
constexpr std::string_view kCopyName = "Display ";
// In bytes; the request below counts in units of four bytes, hence the division there.
constexpr std::uint32_t kLargestProfile = 64 << 20;

// The replies and events of xcb are malloc'ed, and the caller has to free them.
template <class Reply>
using ReplyPointer = std::unique_ptr<Reply, decltype(&std::free)>;

class RootWindow {
public:
    RootWindow() {
        // xcb_connect gives an object even when it fails, so the error has to be asked for. The
        // property then stays XCB_ATOM_NONE, which turns the other methods into no-ops.
        if (xcb_connection_has_error(m_connection.get())) return;
        xcb_screen_iterator_t roots = xcb_setup_roots_iterator(xcb_get_setup(m_connection.get()));
        // Screen 0 takes no step, screen 1 takes one. The count is used up by this and isn't
        // needed afterwards.
        while (m_screen-- > 0) {
            xcb_screen_next(&roots);
        }
        m_root = roots.data->root;
        // The false makes the server create the atom when nobody has used the name yet, so a
        // profile that is set later can be noticed too.
        const ReplyPointer<xcb_intern_atom_reply_t> atom(
            xcb_intern_atom_reply(
                m_connection.get(),
                xcb_intern_atom(m_connection.get(), false, kProfileProperty.size(), kProfileProperty.data()),
                nullptr),
            &std::free);
        if (atom) m_property = atom->atom;
    }

    // Empty when there is none, or no X server.
    std::string ReadProfile() const {
        if (m_property == XCB_ATOM_NONE) return {};
        const ReplyPointer<xcb_get_property_reply_t> property(
            xcb_get_property_reply(m_connection.get(),
                                   xcb_get_property(m_connection.get(), false, m_root, m_property,
                                                    XCB_ATOM_ANY, 0, kLargestProfile / 4),
                                   nullptr),
            &std::free);
        if (!property) return {};
        // A property that isn't set comes as a reply of length zero, and so as an empty string.
        // The length is in bytes, whatever the property's format.
        return std::string(static_cast<const char*>(xcb_get_property_value(property.get())),
                           static_cast<std::size_t>(xcb_get_property_value_length(property.get())));
    }

    void Watch() const {
        if (m_property == XCB_ATOM_NONE) return;
        const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_change_window_attributes(m_connection.get(), m_root, XCB_CW_EVENT_MASK, &events);
        // TakeChange merely polls and sends nothing, so the request would otherwise stay in the
        // buffer.
        xcb_flush(m_connection.get());
    }

    // Since the last call.
    bool TakeChange() const {
        bool hasChanged = false;
        // Drains the whole queue, so several changes between two calls are reported as one.
        while (m_property != XCB_ATOM_NONE) {
            const ReplyPointer<xcb_generic_event_t> event(xcb_poll_for_event(m_connection.get()), &std::free);
            if (!event) break;
            // The highest bit marks events that another client has sent, and is masked off for the
            // comparison.
            hasChanged |= (event->response_type & 0x7F) == XCB_PROPERTY_NOTIFY &&
                          reinterpret_cast<const xcb_property_notify_event_t&>(*event).atom == m_property;
        }
        return hasChanged;
    }

private:
    // Has to stand before the connection: xcb_connect writes the preferred screen here while
    // m_connection is initialised, and in the other order the 0 would overwrite it.
    int m_screen = 0;
    std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> m_connection{xcb_connect(nullptr, &m_screen),
                                                                              &xcb_disconnect};
    xcb_window_t m_root = XCB_NONE;
    xcb_atom_t m_property = XCB_ATOM_NONE;
};

// Profiles are known by their files, so this one gets its own, among the installed ones.
CString StoreDesktopProfile() {
    const std::string bytes = RootWindow().ReadProfile();
    if (bytes.empty() || !MakeColorDirectory()) return "";
    CString path;
    // The same bytes give the same name, so a profile that the desktop goes back to finds its
    // former file at the next line and isn't written again.
    path.Format("%s\\%s%016zx.icc", GetColorDirectory(), kCopyName.data(), std::hash<std::string>()(bytes));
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

bool IsCopyOfDisplayProfile(const CString& fileName) {
    constexpr std::size_t digits = 16;
    const std::string_view name = fileName.String();
    const std::size_t end = kCopyName.size() + digits;
    // The first character that is no hex digit must stand at 8 + 16 = 24. With 15 digits it stands
    // at 23, with 17 at 25, and a name that ends after the digits has none. The comparison also
    // keeps substr from starting beyond the end.
    return name.starts_with(kCopyName) &&
           name.find_first_not_of("0123456789abcdef", kCopyName.size()) == end && name.substr(end) == ".icc";
}

bool TakeDesktopProfileChange() {
    // Never destroyed: the X server may be gone by the time that static objects are.
    static const RootWindow* const root = [] {
        // The watch starts with the first call, so changes from before it are not reported.
        const auto* watched = new RootWindow;
        watched->Watch();
        return watched;
    }();
    return root->TakeChange();
}

CString GetDisplayProfile(const CString& displayName, bool isPrimary) {
    const std::vector<CString> profiles = GetDeviceProfiles(displayName);
    CString path;
    if (!profiles.empty()) {
        path = GetInstalledProfilePath(profiles.front());
    } else if (isPrimary) {
        path = StoreDesktopProfile();
    }
    // An associated profile that can't be opened leads straight to sRGB; the desktop's profile
    // isn't tried in its place.
    return IsColorProfileFile(path) ? path : GetInstalledProfilePath(kStandardProfile);
}
