// The fixture for journeys in the thumbnail viewer: a folder of small captures, shown in the Thumbnails
// window in the order of their names.
#pragma once

#include <filesystem>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/program/studio.h"

namespace fs = std::filesystem;
using Names = std::vector<std::string>;

// Prepares a folder of small captures and gives tests short ways to act on the viewer and to read
// it. Open is the usual start: it makes the files, shows the window at a fixed size and in
// ascending order, points the viewer at the folder and waits for the list. From then on icons are
// addressed by index, which Listed turns into names and Middle into a point to click. The fixture
// keeps no variables of its own: its state is in the files and in the program's window.
class ViewerJourney : public Studio {
protected:
    static constexpr Rgb kLeftColour{200, 60, 40};
    static constexpr Rgb kRightColour{40, 70, 200};

    static CIconViewer& Icons() { return *CIconViewer::GetThumbnailsViewer(); }
    static CWnd& Window() { return *Icons().GetParent(); }

    fs::path Host(const std::string& name) const { return HostInHome("shoot/" + name); }
    // Names the same file as Host, but by the path the program uses, hence the backslash.
    CFileSpec File(const std::string& name) const { return MakeFileSpec(InHome("shoot") + "\\" + name); }

    // Its thumbnail is 300 x 200, red on the left and blue on the right.
    fs::path GetSample() const {
        // The sample is built once in each home and then only copied.
        if (fs::exists(HostInHome("sample.qvx"))) return HostInHome("sample.qvx");
        const CFileSpec file = MakeFileSpec(InHome("sample.qvx"));
        TestCapture().Write(file);
        std::vector<std::uint8_t> pixels;
        // Columns 0 to 149 are red and 150 to 299 blue: position 450 leaves 150, the first blue
        // pixel of the second row.
        for (int at = 0; at < 300 * 200; ++at)
            std::ranges::copy(at % 300 < 150 ? kLeftColour : kRightColour, std::back_inserter(pixels));
        EXPECT_EQ(CRawImageFile(file).WriteThumbnail(300, 200, pixels), RawFileStatus::kOK);
        return HostInHome("sample.qvx");
    }
    // The names must be new, because copy_file throws when the target exists.
    void MakeFiles(const Names& names) const {
        fs::create_directories(Host(""));
        for (const std::string& name : names)
            fs::copy_file(GetSample(), Host(name + ".qvx"));
    }
    // Leading zeros make name order the same as number order: 7 becomes 10007 and then p0007.
    // Beyond 10000 names they would repeat.
    static Names Numbered(int count) {
        Names names;
        for (int number = 0; number < count; ++number)
            names.push_back("p" + std::to_string(10000 + number).substr(1));
        return names;
    }

    static void ShowWindow(User& user) {
        if (!Window().IsWindowVisible()) user.Choose("Window > Thumbnails");
        user.Do([] {
            // At this size small icons stand in four columns, which tests count on.
            Window().SetWindowPos(nullptr, 40, 60, 640, 520, SWP_NOZORDER);
            Icons().SetSortType(IconSortType::kNameAscending);
        });
        user.WaitUntilIdle();
    }
    static void WaitForList(User& user) {
        // The title ends with an asterisk until the list is complete.
        user.WaitUntil([] { return !Window().GetWindowText().String().ends_with('*'); });
        user.WaitUntilIdle();
    }
    void Open(User& user, const Names& names) const {
        MakeFiles(names);
        ShowWindow(user);
        user.Do([this] { Icons().SetLocation(File(""), false); });
        WaitForList(user);
    }
    static void WaitForThumbnails(User& user, int count) {
        user.WaitUntil([count] {
            for (int index = 0; index < count; ++index) {
                const CRawImageFile* image = Icons().GetThumbnailHandler()->GetImage(index);
                // An image that is not listed yet counts as waiting, and so does one that has a
                // thumbnail but has asked for a new one.
                if (!image || !image->IsThumbnailCached() || image->IsThumbnailRequested()) return false;
            }
            return true;
        });
        user.WaitUntilIdle();
    }

    static Names Listed(const CIconViewer& viewer = Icons(), bool selectedOnly = false) {
        Names names;
        for (int index = 0; index < viewer.GetIconCount(); ++index) {
            if (!selectedOnly || viewer.IsIconSelected(index))
                names.push_back(viewer.GetThumbnailHandler()->GetImage(index)->GetBaseName());
        }
        return names;
    }
    static Names Selected() { return Listed(Icons(), true); }
    static void WaitForNames(User& user, const Names& names, User::Here here = User::Here::current()) {
        user.WaitUntil([&] { return Listed() == names; }, here);
    }
    Names OnDisk() const {
        Names names;
        for (const fs::path& entry : fs::directory_iterator(Host("")))
            names.push_back(entry.stem());
        // directory_iterator promises no order.
        std::ranges::sort(names);
        return names;
    }

    // Icon rectangles are in list coordinates, so the scroll position is taken off. An index past
    // the last icon gives the place it would have, which serves as empty ground.
    static CPoint Middle(int index, const CIconViewer& viewer = Icons()) {
        return (viewer.GetIconRect(index) - viewer.GetScrollPosition()).CenterPoint();
    }
    static void ClickIcon(User& user, int index, int modifiers = 0) {
        user.Click(Icons(), Middle(index), modifiers);
    }
};
