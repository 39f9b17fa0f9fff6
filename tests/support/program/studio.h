// The fixture for journeys that make pictures: simulated devices that the journey can reach, a clock on which
// the program's main thread never has to wait for them, and the means to find the scene's colour chart in the
// preview and in a saved file. All but Connect belongs inside Run.
#pragma once

#include <lcms2.h>

#include <algorithm>
#include <cmath>
#include <thread>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "common/clock.h"
#include "engine/camera/protocol/back_codes.h"
#include "engine/imagemodel/image_description.h"
#include "engine/rawfiles/tasks/task_manager.h"
#include "platform/image/raster_image.h"
#include "platform/window/controls/list_control.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/system_notices.h"
#include "simulators/scene/test_cards.h"
#include "tests/support/program/journey.h"
#include "tests/support/simulated_devices.h"

// Real time, plus all that the thread which made it would have slept.
class HurriedClock : public CClock {
public:
    HurriedClock() { Replace(this); }
    ~HurriedClock() override { Replace(nullptr); }

    void Advance(std::uint64_t milliseconds) { m_skipped += milliseconds; }
    std::uint64_t GetMilliseconds() override { return m_real.GetMilliseconds() + m_skipped; }
    std::int64_t GetUniversalMilliseconds() override { return m_real.GetUniversalMilliseconds(); }
    bool Sleep(std::uint32_t milliseconds, std::stop_token stop) override {
        if (std::this_thread::get_id() != m_mainThread) return m_real.Sleep(milliseconds, stop);
        Advance(milliseconds);
        return !stop.stop_requested();
    }

private:
    CClock& m_real = CClock::Get();
    const std::thread::id m_mainThread = std::this_thread::get_id();
    std::atomic<std::uint64_t> m_skipped = 0;
};

// Of a picture's width and height.
struct Fraction {
    double x = 0;
    double y = 0;
};
// Where the device sees a point of the scene, in its whole area.
using Placement = std::function<Fraction(ScenePoint)>;
using Rgb = std::array<int, 3>;
using Chart = std::array<Rgb, kChartPatches>;

class Studio : public Journey {
protected:
    enum Control : UINT {
        kTypeCombo = 1004,
        kModeCombo = 1006,
        kZoomField = 1008,
        kResolutionCombo = 1009,
        kSetupCombo = 1014,
        kRotateClockwise = 32921,
        kMirror = 1078,
    };
    // Around the chart, with some of its card.
    static constexpr ScenePoint kChartCorners[] = {{0.31f, 0.735f}, {0.65f, 0.975f}};

    // Each Run connects its devices with this function.
    void Connect(const std::function<void(SimulatedDevices&)>& attach) {
        m_beforeStart = [this, attach](User&) {
            m_clock = new HurriedClock;
            m_bus = new SimulatedDevices;
            attach(*m_bus);
        };
    }

    static CPreviewWindow& Form() { return *GetMainPreviewWindow(); }
    static CPreview& View() { return *GetPreview(); }
    static CCaptureFlow& Flow() { return *Form().GetCaptureFlow(); }

    static void WaitForPicture(User& user) {
        user.WaitUntilIdle();
        user.WaitUntil([] { return !View().IsRendering(); });
        user.WaitUntilIdle();
    }
    static void Press(User& user, UINT control) {
        user.Click(user.Control(Form(), control));
        WaitForPicture(user);
    }

    // Also waits for a save that runs in the background.
    void SaveAs(User& user, const std::string& name) const {
        user.ExpectFileDialog({InHome(name)});
        user.Click(user.Control(Form(), kSaveButton));
        if (name.ends_with(".jpg") || name.ends_with(".JPG"))
            user.Click(user.Control(user.WaitForWindow("JPEG"), IDOK));
        user.WaitUntilIdle();
        user.WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
    }

    enum DeviceColumn { kDeviceModel, kDeviceName, kDeviceKind };

    // The first in the device list with that text: "Film scanner" or "Camera back" in the column of kinds.
    static void ChooseDevice(
        User& user, const std::string& text, DeviceColumn column = kDeviceKind,
        const std::function<void()>& beforeOK = [] {}) {
        const auto isOpen = [] {
            return std::ranges::any_of(CWnd::GetTopLevelWindows(), [](const CWnd* window) {
                return window->IsWindowVisible() && window->GetWindowText() == "Devices";
            });
        };
        // The one that was chosen before may still be read, and a shot that is fetched just then costs the
        // command.
        while (!isOpen()) {
            user.WaitUntil([&] { return isOpen() || user.CanChoose("Maintenance > Devices"); });
            if (!isOpen()) user.Choose("Maintenance > Devices");
        }
        CWnd& dialog = user.WaitForWindow("Devices");
        auto& list = dynamic_cast<CListCtrl&>(user.Control(dialog, 1890));
        int row = 0;
        while (row < list.GetItemCount() && list.GetItemText(row, column) != text.c_str())
            ++row;
        CRect place;
        ASSERT_TRUE(list.GetItemRect(row, &place));
        user.Click(list, {place.left + 20, place.CenterPoint().y});
        user.SavePicture("device_list");
        beforeOK();
        user.Click(user.Control(dialog, IDOK));
        WaitForPicture(user);
        // A back only starts when the program is idle next. Its progress and its Import window would come
        // over whatever the user has begun by then. One of the oldest family may need its camera model first.
        user.WaitUntil([] {
            return !Form().IsCameraMode() || Form().IsCameraInUse() ||
                   GetApp()->GetPreferences()->GetCameraType() == kBodyNone;
        });
        WaitForPicture(user);
    }

    // A back of the oldest family can't tell its camera body, so the user chooses one first.
    static void PrepareBack(User& user, bool choosesBody) {
        constexpr UINT bodies = 1130;
        user.WaitUntil([] { return Form().IsCameraMode(); });
        if (choosesBody) {
            user.Choose("Preferences");
            CWnd& preferences = user.WaitForWindow("Preferences");
            user.Select(user.Control(preferences, bodies), "KorveLunde VA");
            user.Click(user.Control(preferences, IDOK));
        }
        user.WaitUntil([] { return Form().IsCameraInUse() && Form().CanCapture(); });
        user.WaitUntilIdle();
        user.Select(user.Control(Form(), kTypeCombo), "Single Shot");
    }

    // The system tells that a device has come or gone, and then stays quiet until the program has looked.
    static void AnnounceDeviceChange(User& user) {
        user.Do(RaiseDeviceNotice);
        user.WaitUntilIdle();
        EndQuietTime(user);
    }
    static void EndQuietTime(User& user) {
        constexpr WPARAM rescanTimer = 666;
        user.MainWindow().PostMessage(WM_TIMER, rescanTimer);
        WaitForPicture(user);
    }

    // --- The chart ---

    static Fraction Orient(Fraction place) {
        const CImageDescription& description = *GetImageDescription();
        if (description.GetMirror()) place.x = 1 - place.x;
        for (int turned = 0; turned < description.GetRotation(); turned += 90)
            place = {1 - place.y, place.x};
        return place;
    }
    static CPoint ToView(Fraction place) {
        const Fraction shown = Orient(place);
        const CRect image = View().GetImageRect();
        const CPoint scrolled = View().GetScrollPosition();
        return {static_cast<int>(shown.x * image.Width()) - scrolled.x,
                static_cast<int>(shown.y * image.Height()) - scrolled.y};
    }
    static void CropToChart(User& user, const Placement& place) {
        user.Drag(View(), ToView(place(kChartCorners[0])), ToView(place(kChartCorners[1])));
        WaitForPicture(user);
    }

    // Means over the middle of each patch.
    static Chart ReadChart(const std::function<Rgb(ScenePoint)>& read) {
        Chart chart{};
        for (int index = 0; index < kChartPatches; ++index) {
            const ScenePatch patch = GetChartPatch(index);
            for (const float dx : {-0.4f, 0.0f, 0.4f}) {
                for (const float dy : {-0.4f, 0.0f, 0.4f}) {
                    const Rgb colour =
                        read({patch.centre.x + dx * patch.radius, patch.centre.y + dy * patch.radius});
                    std::ranges::transform(chart[index], colour, chart[index].begin(), std::plus());
                }
            }
            for (int& sum : chart[index])
                sum /= 9;
        }
        return chart;
    }
    static Chart ReadChartInPreview(User& user, const Placement& place) {
        const auto screen = user.TakeSnapshot(View());
        return ReadChart([&](ScenePoint point) {
            const COLORREF colour = screen(ToView(place(point)));
            return Rgb{GetRValue(colour), GetGValue(colour), GetBValue(colour)};
        });
    }
    // The file must show what CropToChart has framed, turned as the preview is.
    static Chart ReadChartInFile(const ImagePixels& file, const Placement& place) {
        const Fraction first = Orient(place(kChartCorners[0]));
        const Fraction second = Orient(place(kChartCorners[1]));
        return ReadChart([&](ScenePoint point) {
            const Fraction shown = Orient(place(point));
            const auto x = std::lround((shown.x - std::min(first.x, second.x)) /
                                       std::abs(second.x - first.x) * file.width);
            const auto y = std::lround((shown.y - std::min(first.y, second.y)) /
                                       std::abs(second.y - first.y) * file.height);
            const std::size_t at = static_cast<std::size_t>(y * file.width + x) * file.channels;
            return Rgb{file.samples.at(at), file.samples.at(at + 1), file.samples.at(at + 2)};
        });
    }

    static double GetSceneLevel(int at) {
        return 255 * std::pow(GetChartPatch(at / 3).colour[at % 3], 1 / 2.2);
    }
    // The chart's samples that are compared, as 3 * patch + channel. The weak channels of strong colours are
    // left out: at the edge of the sRGB gamut one level of a wide-gamut file becomes tens of levels.
    static std::vector<int> GetStableSamples() {
        std::vector<int> samples;
        for (int at = 0; at < 3 * kChartPatches; ++at) {
            const int red = at - at % 3;
            const double strongest =
                std::max({GetSceneLevel(red), GetSceneLevel(red + 1), GetSceneLevel(red + 2)});
            if (GetSceneLevel(at) >= 0.55 * strongest) samples.push_back(at);
        }
        return samples;
    }

    // Setups give a picture their own brightness and contrast. So the levels have to lie near a rising line
    // through the scene's (least squares), and its slope and mean must be plausible.
    static void ExpectScene(const Chart& chart, double tolerance) {
        const std::vector<int> samples = GetStableSamples();
        const auto count = static_cast<double>(samples.size());
        double sceneMean = 0, mean = 0, variance = 0, covariance = 0;
        for (const int at : samples) {
            sceneMean += GetSceneLevel(at) / count;
            mean += chart[at / 3][at % 3] / count;
        }
        for (const int at : samples) {
            variance += std::pow(GetSceneLevel(at) - sceneMean, 2);
            covariance += (GetSceneLevel(at) - sceneMean) * (chart[at / 3][at % 3] - mean);
        }
        const double slope = covariance / variance;
        EXPECT_NEAR(slope, 1, 0.5);
        EXPECT_NEAR(mean, sceneMean, 45);
        double largestError = 0;
        for (const int at : samples) {
            const double expected = mean + slope * (GetSceneLevel(at) - sceneMean);
            largestError = std::max(largestError, std::abs(chart[at / 3][at % 3] - expected));
        }
        EXPECT_LE(largestError, tolerance) << testing::PrintToString(chart);
    }

    static void ExpectAlike(const Chart& chart, const Chart& expected, int tolerance, const char* what) {
        int largestError = 0;
        for (const int at : GetStableSamples())
            largestError = std::max(largestError, std::abs(chart[at / 3][at % 3] - expected[at / 3][at % 3]));
        EXPECT_LE(largestError, tolerance) << what << '\n'
                                           << testing::PrintToString(chart) << '\n'
                                           << testing::PrintToString(expected);
    }

    // As a viewer shows it: taken from its own profile to sRGB, which is also the simulated screen's.
    ImagePixels Load(const std::string& name) const {
        CRasterImage image;
        if (!image.Load(InHome(name))) throw std::runtime_error(name + ": " + image.GetLastError());
        ImagePixels file = image.GetPixels();
        using Handle = std::unique_ptr<void, std::function<void(void*)>>;
        const Handle own(
            cmsOpenProfileFromMem(file.profile.data(), static_cast<cmsUInt32Number>(file.profile.size())),
            cmsCloseProfile);
        if (!own || file.channels > 3)
            throw std::runtime_error(name + " is no RGB or grey file with a profile");
        const Handle screen(cmsCreate_sRGBProfile(), cmsCloseProfile);
        const Handle transform(cmsCreateTransform(own.get(), file.channels == 1 ? TYPE_GRAY_8 : TYPE_RGB_8,
                                                  screen.get(), TYPE_RGB_8, INTENT_PERCEPTUAL, 0),
                               cmsDeleteTransform);
        const std::vector<std::uint8_t> stored = std::move(file.samples);
        file.channels = 3;
        file.samples.resize(std::size_t(3) * file.width * file.height);
        cmsDoTransform(transform.get(), stored.data(), file.samples.data(), file.width * file.height);
        return file;
    }

    // Both live as long as the program's process.
    static inline HurriedClock* m_clock = nullptr;
    static inline SimulatedDevices* m_bus = nullptr;
};
