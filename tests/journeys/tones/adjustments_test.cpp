// Correcting a picture by hand in the adjustment windows.
#include <tiffio.h>

#include <numeric>

#include "Win/Source/framework/controls/color_swatches.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/tools/color_info/color_info_window.h"
#include "Win/Source/tools/gradation/gradation_view.h"
#include "Win/Source/tools/histogram/histogram_window.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/pipeline/image/image_data.h"
#include "platform/window/user_beside_work.h"
#include "simulators/back/bank_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/program/studio.h"

namespace {

using enum LevelMark;

// The offsets run from light to dark: 1 is the light grey, 3 the middle grey, 4 the dark grey and
// 5 the black. A lighter gesture must raise the file's levels at such a patch, a darker one lower
// them.
constexpr int kGrey = kFirstGreyPatch + 3;
constexpr int kDarkGrey = kFirstGreyPatch + 4;
constexpr int kLightGrey = kFirstGreyPatch + 1;
constexpr int kBlack = kFirstGreyPatch + 5;
constexpr int kRedPatch = 14;

// A control id means something only together with its window. 1005 is the red histogram in the
// Histogram window but the contrast field in Gradations, and 1034 is a shadow label in one window
// and an arrow in Texture. Pass the window along whenever an id is looked up.
constexpr UINT kCurveEditor = 1001;
constexpr UINT kMasterHistogram = 1033;
constexpr UINT kRedHistogram = 1005;
// Panels are numbered from here within their window, so panel 2 is control 2042. Their inner
// controls, the preset menu and the switch, have the same ids in every panel used here, which is
// why ClickPanel looks up the panel first.
constexpr UINT kFirstPanel = 2040;
constexpr UINT kPresetMenu = 2030;
constexpr UINT kSwitch = 2031;
constexpr UINT kDisclosure = 1187;
constexpr UINT kAutoFocusBox = 1373;

// Fixture for the adjustment tests: a simulated scanner holds a slide with a chart, and a
// simulated user works the windows. Most gesture tests go through Check, which compares the
// preview, the saved file, Undo and Redo. Tests of limits read the settings through Correction()
// instead. Positions on the chart go from a scene point through m_place to a fraction of the
// picture, and from there through ToView to a pixel of the view.
class Adjustments : public Studio {
protected:
    Adjustments() {
        // The callback keeps the scanner that m_place needs later. Tests that connect other
        // devices give their view positions as plain fractions and use neither m_place nor
        // AtPatch.
        Connect([this](SimulatedDevices& devices) {
            m_scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.film = Film::Slide});
        });
    }

    // The position across is measured from the middle of the film, so 0.5 is added: 0 across
    // becomes 0.5. The position along counts from the film's start, so the top of the current
    // frame is taken off first. This member is initialised before m_scanner, which works because
    // the lambda reads the scanner and the image description only when it is called.
    const Placement m_place = [this](ScenePoint point) {
        const CImageDescription& description = *GetImageDescription();
        const FilmPoint film = m_scanner->GetHolder().Locate(point);
        const float top =
            GetFrameManager().GetFrameFactor(description.GetFrame(), description.GetFrameVariant());
        return Fraction{film.across / GetDeviceScanner()->GetMaxWidth() + 0.5,
                        (film.along - top) / GetDeviceScanner()->GetMaxHeight()};
    };
    CPoint AtPatch(int index) const { return ToView(m_place(GetChartPatch(index).centre)); }
    static CImageCorrection& Correction() { return *GetImageCorrection(); }

    // Above the chart, and beside each other.
    static CWnd& Open(User& user, const std::string& command, int left = 300) {
        // The menu item is written "Color Info" but the window's title "Color info". Choosing the
        // item for an open window hides it again, so Open needs a window that isn't showing yet.
        user.Choose(command == "Color info" ? "Color Info" : command);
        CWnd& window = user.WaitForWindow(command);
        user.Do([&] { window.SetWindowPos(nullptr, left, 60, 0, 0, SWP_NOSIZE | SWP_NOZORDER); });
        return window;
    }
    static void Click(User& user, CWnd& window, UINT id) { user.Click(user.Control(window, id)); }
    // Two lookups are needed because the button's id repeats from panel to panel: first the panel
    // in the window, then the button in the panel.
    static void ClickPanel(User& user, CWnd& window, UINT panel, UINT button) {
        Click(user, user.Control(window, kFirstPanel + panel), button);
    }
    // The drag starts 7 by 5 pixels inside the mark's present rectangle, so it takes hold of the
    // mark wherever earlier steps have left it. Input marks are moved sideways and output marks up
    // or down. A wrong id ends in std::bad_cast instead of a drag on some other control.
    static void DragMark(User& user, CWnd& window, UINT id, LevelMark mark, CSize way, int modifiers = 0) {
        auto& view = dynamic_cast<CHistogramView&>(user.Control(window, id));
        const CPoint from = view.GetMarkRect(mark).TopLeft() + CSize(7, 5);
        user.Drag(view, from, from + way, modifiers);
    }
    // A double click opens the editor on the label and Return applies it. Waiting for the picture
    // afterwards lets callers read levels and labels at once.
    static void EditLabel(User& user, CWnd& window, UINT id, const std::string& text) {
        user.DoubleClick(user.Control(window, id));
        user.Type(text);
        user.Press(VK_RETURN);
        WaitForPicture(user);
    }
    // All that WriteSettingsToKeyCoder writes, as bytes, so that two states can be compared
    // without naming single settings. Check uses this to see when Undo has arrived at the start.
    static std::vector<std::uint8_t> Settings() {
        CStreamMemory stream;
        WriteSettingsToKeyCoder(&Correction(), &stream, GetImageDescription());
        return {stream.GetBytes().begin(), stream.GetBytes().end()};
    }
    // What the window shows, as one string. Hidden controls are left out, so a control that
    // appears or vanishes changes the result too. The bar keeps neighbours apart: "1" and "23"
    // differ from "12" and "3".
    static std::string Texts(const CWnd& window) {
        std::string texts;
        for (const CWnd* control : window.GetChildren()) {
            if (control->IsWindowVisible()) texts += control->GetWindowText().String() + '|';
        }
        return texts;
    }

    struct Picture {
        Chart chart;
        // The mean difference between neighbours.
        double sharpness;
    };
    // Every call saves under a new number, so an earlier file is not overwritten. Saving also ends
    // the undo history, which Check has to allow for.
    Picture SaveAndRead(User& user) {
        const std::string name = std::to_string(++m_saved) + ".tif";
        SaveAs(user, name);
        const ImagePixels file = Load(name);
        // Three samples back lies the same colour of the pixel before, so red is compared with
        // red. A sample of 120 after one of 110 adds 10. Rows follow each other without a break,
        // so the step from one row's end to the next row's start counts as well, in both pictures
        // alike.
        double sum = 0;
        for (std::size_t at = 3; at < file.samples.size(); ++at)
            sum += std::abs(file.samples[at] - file.samples[at - 3]);
        return {ReadChartInFile(file, m_place), sum / file.samples.size()};
    }

    // By how many levels the samples of a patch must rise at least, or fall; 0 where they must stay.
    struct Change {
        int patch;
        Rgb levels;
    };
    // No difference of two 8-bit levels can reach 999, so this mark can't be mistaken for a real
    // demand.
    static constexpr int kAny = 999;
    // One thing the user does in the window and what it must do to the file. An empty list of
    // changes demands nothing of the patches, and sharpens asks for a tenth more difference
    // between neighbours.
    struct Gesture {
        const char* name;
        std::function<void(CWnd&)> make;
        std::vector<Change> changes;
        bool sharpens = false;
    };

    // Each gesture must show in the preview and in the file alike, and be undone again, also in the window.
    void Check(User& user, const std::string& windowName, const std::vector<Gesture>& gestures) {
        Press(user, kCaptureButton);
        CropToChart(user, m_place);
        CWnd& window = Open(user, windowName);
        // The picture all gestures are measured against. It has to be saved before the first
        // gesture, also because saving empties the history: the Undo steps counted below then
        // belong to the gesture alone.
        const Picture before = SaveAndRead(user);
        const std::vector<std::uint8_t> settings = Settings();
        // The same settings again, but as a stream, since the end of the loop has to read them
        // back and Settings() gives only bytes to compare.
        CStreamMemory original;
        WriteSettingsToKeyCoder(&Correction(), &original, GetImageDescription());
        const std::string texts = Texts(window);
        for (const Gesture& gesture : gestures) {
            SCOPED_TRACE(gesture.name);
            gesture.make(window);
            WaitForPicture(user);
            // The preview must be read before Undo takes the gesture back. The file is saved only
            // after Redo, so the comparison of the two also proves that Redo brings back the whole
            // gesture.
            const Chart shown = ReadChartInPreview(user, m_place);
            // A gesture may consist of several steps: raising the curve and switching the panel
            // off are two. Undo is repeated until the settings equal the bytes from the start, and
            // the count tells how often Redo must be chosen.
            const int steps = RepeatUntil(user, "Edit > Undo", [&](int) { return Settings() == settings; });
            EXPECT_EQ(Texts(window), texts);
            RepeatUntil(user, "Edit > Redo", [&](int step) { return step == steps; });
            const Picture after = SaveAndRead(user);
            ExpectAlike(after.chart, shown, 12, "file and preview");
            // Changes are taken between two saved files, not between preview and file, so the
            // tolerance between these two doesn't enter here.
            for (const auto& [patch, levels] : gesture.changes) {
                for (int colour = 0; colour < 3; ++colour)
                    ExpectChange(after.chart[patch][colour] - before.chart[patch][colour], levels[colour],
                                 patch, colour);
            }
            if (gesture.sharpens) {
                EXPECT_GT(after.sharpness, 1.1 * before.sharpness);
            }
            // Saving has ended the history.
            user.Do([&] {
                // The next gesture is measured against the same first picture, so the settings
                // must go back without Undo. The stream was left at its end and has to be rewound
                // for each gesture. Writing into the correction directly tells neither the form
                // nor the view, hence the two updates.
                original.Seek(0);
                ReadSettingsFromKeyCoder(&original, &Correction(), GetImageDescription());
                Form().UpdateFromImageSetting(false);
                View().UpdatePreview();
            });
            WaitForPicture(user);
        }
    }
    // Asks before the first command, so a state that is already reached gives 0. The result is the
    // number of commands chosen, and the condition gets that number too. It must come true at some
    // point, as the loop has no limit of its own.
    static int RepeatUntil(User& user, const char* command, const std::function<bool(int)>& done) {
        int step = 0;
        for (; !done(step); ++step) {
            user.Choose(command);
            WaitForPicture(user);
        }
        return step;
    }
    // kAny has to be tested first, or 999 would count as a rise to be reached. Zero allows 3
    // levels either way for rounding and noise. A demand of -15 is met by -20 and missed by -10.
    static void ExpectChange(int change, int least, int patch, int colour) {
        const bool fits = least == kAny || (least == 0  ? std::abs(change) <= 3
                                            : least > 0 ? change >= least
                                                        : change <= least);
        EXPECT_TRUE(fits) << "patch " << patch << ", colour " << colour << ": " << change << " for " << least;
    }

    // Null until the constructor's callback has run.
    CSimulatedScanner* m_scanner = nullptr;
    // Shared by SaveAndRead and the tests that save files of their own, so that names such as
    // "1.tif" and "2.tif" don't repeat within a test.
    int m_saved = 0;
};

// Six levels are twice what passes as unchanged, so no change can count as both lighter and the
// same.
constexpr Rgb kLighter{6, 6, 6};
constexpr Rgb kDarker{-6, -6, -6};
constexpr Rgb kSame{0, 0, 0};

// ---- Window, gesture, change of the file

TEST_F(Adjustments, GradationGesturesReachTheFile) {
    Run([&](User& user) {
        // The editor works on the channel chosen in control 1003, so the choice comes first.
        // Window coordinates grow downwards, so going from 78 to 40 raises the curve.
        const auto raiseCurve = [&](CWnd& window, const char* channel) {
            user.Select(user.Control(window, 1003), channel);
            user.Drag(user.Control(window, kCurveEditor), {70, 78}, {70, 40});
        };
        // The inner lambda runs only when Check makes the gesture. It therefore keeps copies of
        // the id and the text, while the user outlives it and is taken by reference.
        const auto type = [&](UINT id, const char* text) {
            return [&user, id, text](CWnd& window) { user.Enter(user.Control(window, id), text); };
        };
        // The cyan gesture goes back to "RGB" at its end because Undo restores settings, not the
        // chosen channel, and Check compares the window's texts. More cyan shows as a fall in red.
        // The last gesture raises the curve and then switches its panel off: the settings have
        // changed, yet the file must stay as it was.
        Check(user, "Gradations",
              {
                  {"contrast", type(1005, "40"), {{kLightGrey, {4, 4, 4}}, {kDarkGrey, kDarker}}},
                  {"brightness",
                   [&](CWnd& w) {
                       user.Drag(user.Control(w, 1017), {74, 10}, {30, 10});
                   },
                   {{kGrey, kDarker}}},
                  {"gamma", type(1007, "2.9"), {{kGrey, kLighter}}},
                  {"shadow depth", type(1008, "90"), {{kBlack, {3, 3, 3}}}},
                  {"master curve", [&](CWnd& w) { raiseCurve(w, "RGB"); }, {{kGrey, kLighter}}},
                  {"cyan curve",
                   [&](CWnd& w) { raiseCurve(w, "Cyan"), user.Select(user.Control(w, 1003), "RGB"); },
                   {{kGrey, {-15, kAny, kAny}}}},
                  {"curves off",
                   [&](CWnd& w) { raiseCurve(w, "RGB"), ClickPanel(user, w, 1, kSwitch); },
                   {{kGrey, kSame}}},
              });
    });
}

TEST_F(Adjustments, HistogramGesturesReachTheFile) {
    Run([&](User& user) {
        const auto drag = [&](UINT view, LevelMark mark, CSize way, int modifiers = 0) {
            return [=, &user](CWnd& window) { DragMark(user, window, view, mark, way, modifiers); };
        };
        const auto pick = [&](UINT button, int patch) {
            // The patch's place in the view is worked out when the gesture runs. The list of
            // gestures is built before Check has captured and cropped, when the position would be
            // another one.
            return [=, this, &user](CWnd& window) {
                Click(user, window, button), user.Click(View(), AtPatch(patch));
            };
        };
        // A shadow mark moved right darkens and a highlight mark moved left lightens. An output
        // highlight dragged down lowers the lightest tones. The neutral mark of red must raise red
        // by 6 while green and blue fall by 2. Typed labels and pickers have to reach the file in
        // the same way as drags.
        Check(user, "Histogram",
              {
                  {"shadow", drag(kMasterHistogram, Shadow, {25, 0}), {{kDarkGrey, kDarker}}},
                  {"highlight with clipping shown",
                   drag(kMasterHistogram, Highlight, {-40, 0}, User::kAlt),
                   {{kGrey, kLighter}}},
                  {"red neutral", drag(kRedHistogram, Neutral, {-25, 0}), {{kGrey, {6, -2, -2}}}},
                  {"output highlight",
                   drag(kMasterHistogram, OutputHighlight, {0, 20}),
                   {{kLightGrey, kDarker}}},
                  {"typed blue highlight",
                   [&](CWnd& w) { EditLabel(user, w, 1044, "150"); },
                   {{kGrey, {kAny, kAny, 15}}}},
                  {"shadow picker", pick(1074, kDarkGrey), {{kDarkGrey, {-30, -30, -30}}}},
                  {"highlight picker", pick(1072, kLightGrey), {{kLightGrey, {15, 15, 15}}}},
              });
    });
}

TEST_F(Adjustments, AClippedBackgroundLeavesTheHistogramItsHeight) {
    Run([&](User& user) {
        CWnd& window = Open(user, "Histogram");
        for (const UINT id : {kMasterHistogram, kRedHistogram}) {
            auto& view = dynamic_cast<CHistogramView&>(user.Control(window, id));
            // Only three bins are filled. The spikes at 0 and 255 stand for a clipped background,
            // and measured against them the bar at 100 would reach only 100 of 255, about 39
            // percent of the height.
            CHistogramView::Bins bins{};
            bins[0] = bins[255] = 255;
            bins[100] = 100;
            user.Do([&] { view.SetBins(bins); });
            const auto screen = user.TakeSnapshot(view);
            // The 256 levels stand one pixel each in the middle of the view. In a view 300 wide,
            // level 100 is at 150 - 128 + 100 = 122. Row 12 is near the top, so only a tall bar
            // gets there.
            const auto levelAt = [&](int level) {
                return CPoint(view.GetClientRect().Width() / 2 - 128 + level, 12);
            };
            // Level 50 is empty and gives the background. A different colour at level 100 shows
            // that the bar is tall in spite of the spikes.
            EXPECT_NE(screen(levelAt(100)), screen(levelAt(50))) << id;
        }
    });
}

TEST_F(Adjustments, ColourGesturesReachTheFile) {
    Run([&](User& user) {
        // Starting from "Blue" makes the pick matter, since the click on the red patch has to move
        // the correction to that hue. The view 1084 must then show more than 10 levels less red
        // than the button 1080.
        const auto cyanInPickedHue = [&](CWnd& window) {
            user.Select(user.Control(window, 1046), "Blue");
            Click(user, window, 1080);
            user.Click(View(), AtPatch(kRedPatch));
            user.Enter(user.Control(window, 1053), "200");
            EXPECT_LT(GetRValue(DlgItemGetAs<CColorView>(&window, 1084)->GetColor()) + 10,
                      GetRValue(DlgItemGetAs<CColorPickButton>(&window, 1080)->GetColor()));
        };
        // Less saturation brings a red closer to grey, so its green and blue rise. Grey itself has
        // no saturation to lose and must stay, which also shows that the hue correction keeps to
        // its hue.
        Check(
            user, "Color Correction",
            {
                {"cyan in the picked hue", cyanInPickedHue, {{kRedPatch, {-10, kAny, kAny}}, {kGrey, kSame}}},
                {"saturation",
                 [&](CWnd& w) {
                     user.Drag(user.Control(w, 1083), {100, 10}, {10, 10});
                 },
                 {{kRedPatch, {kAny, 10, 10}}, {kGrey, kSame}}},
                {"switched off",
                 [&](CWnd& w) { user.Enter(user.Control(w, 1059), "-90"), ClickPanel(user, w, 0, kSwitch); },
                 {{kRedPatch, kSame}}},
            });
    });
}

TEST_F(Adjustments, SharpeningReachesTheFile) {
    Run([&](User& user) {
        // No patch is asked to change. The fourth value turns on the comparison of sharpness, the
        // only measure by which this gesture is judged.
        Check(user, "Texture",
              {{"amount", [&](CWnd& w) { user.Enter(user.Control(w, 1063), "900"); }, {}, true}});
    });
}

TEST_F(Adjustments, TheRepairAndItsAmountReachTheFile) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        // The crop is a square of 40 pixels around one speck, small enough for the speck to be the
        // darkest thing in the file.
        const CPoint speck = ToView(m_place(kDustSpecks[0]));
        user.Drag(View(), speck - CSize(20, 20), speck + CSize(20, 20));
        user.Select(user.Control(Form(), kResolutionCombo), "1200");
        // The plain sky is too little for the autofocus.
        Click(user, Form(), kAutoFocusBox);
        CWnd& window = Open(user, "Texture", 1200);
        // The lowest sample of the whole file. A repaired speck takes on the tone around it, so
        // this number rises, without any need to know where the speck lies in the file.
        const auto darkest = [&] {
            const std::string name = std::to_string(++m_saved) + ".tif";
            SaveAs(user, name);
            return int{std::ranges::min(Load(name).samples)};
        };
        // The repair is first off, then on with 80, then on with 0. An amount of 0 must give
        // nearly the dusty file again although the switch is still on, so the field and not only
        // the switch reaches the file.
        const int dusty = darkest();
        ClickPanel(user, window, 2, kSwitch);
        user.Enter(user.Control(window, 1724), "80");
        EXPECT_GT(darkest(), dusty + 40);
        user.Enter(user.Control(window, 1724), "0");
        EXPECT_NEAR(darkest(), dusty, 20);
    });
}

TEST_F(Adjustments, UndoTakesBackOneStepAndNothingElse) {
    Run([&](User& user) {
        // Settings alone would miss part of a step, so the name in the setup list and the
        // proportions of the picture are compared as well. The proportions come from whole pixels,
        // so an equal layout gives an exactly equal quotient.
        struct State {
            std::vector<std::uint8_t> settings;
            CString setup;
            double shape;
            bool operator==(const State&) const = default;
        };
        const auto read = [&] {
            WaitForPicture(user);
            CImageDescription image;
            image.TakeOver(*GetImageDescription());
            CStreamMemory stream;
            WriteSettingsToKeyCoder(&Correction(), &stream, &image);
            const CRect picture = View().GetOffScreenRect();
            return State{{stream.GetBytes().begin(), stream.GetBytes().end()},
                         Form().GetDlgItemText(kSetupCombo),
                         1.0 * picture.Width() / picture.Height()};
        };
        Press(user, kCaptureButton);
        CWnd& texture = Open(user, "Texture");
        CWnd& curves = Open(user, "Gradations", 800);
        // The order is deliberate: a group is switched off and then a number in it is changed.
        // Such a change leaves the picture alone and must still be a step of its own. Setup and
        // frame follow because they change more than one setting.
        const std::pair<const char*, std::function<void()>> steps[] = {
            {"repair on", [&] { ClickPanel(user, texture, 2, kSwitch); }},
            {"contrast", [&] { user.Enter(user.Control(curves, 1005), "25"); }},
            {"sliders off", [&] { ClickPanel(user, curves, 0, kSwitch); }},
            {"contrast that is off", [&] { user.Enter(user.Control(curves, 1005), "19"); }},
            {"repair off", [&] { ClickPanel(user, texture, 2, kSwitch); }},
            {"repair that is off", [&] { user.Enter(user.Control(texture, 1724), "37"); }},
            {"setup", [&] { user.Select(user.Control(Form(), kSetupCombo), "Standard Color Negative"); }},
            {"frame", [&] { user.Select(user.Control(Form(), kTypeCombo), "24x65"); }},
        };
        // Holds one state more than there are steps: states[0] is before the first, and states[n]
        // is what undoing step n must bring back.
        std::vector<State> states{read()};
        for (const auto& [name, make] : steps) {
            make();
            states.push_back(read());
            // Compares the last state with the one before it. A step that changed nothing would
            // make the check of its Undo worthless.
            EXPECT_FALSE(states.back() == states.rbegin()[1]) << name;
        }
        // The device's own settings are no part of a step.
        Click(user, Form(), kAutoFocusBox);
        // Runs from the last step, 7, down to 0 with one Undo each. The index has to be signed to
        // end the loop at -1.
        for (int step = std::ssize(steps) - 1; step >= 0; --step) {
            user.Choose("Edit > Undo");
            EXPECT_TRUE(read() == states[step]) << steps[step].first;
        }
        // The click on the autofocus box came after all the steps, and eight times Undo must not
        // have brought the tick back. An empty history then shows that no step had taken two
        // entries.
        EXPECT_FALSE(GetImageDescription()->GetAutoFocus());
        EXPECT_FALSE(user.CanChoose("Edit > Undo"));
    });
}

TEST_F(Adjustments, TheNoiseFilterReachesACapturesFile) {
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}}); });
    Run([&](User& user) {
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        user.Select(user.Control(Form(), kTypeCombo), "Single Shot");
        Press(user, kCaptureButton);
        user.Drag(View(), ToView({0.4, 0.3}), ToView({0.5, 0.4}));
        CWnd& window = Open(user, "Texture", 1200);
        // The mean change of red minus green between neighbours.
        const auto colourNoise = [&] {
            const std::string name = std::to_string(++m_saved) + ".tif";
            WaitForPicture(user);
            SaveAs(user, name);
            const std::vector<std::uint8_t> samples = Load(name).samples;
            double sum = 0;
            for (std::size_t at = 3; at < samples.size(); at += 3)
                sum += std::abs(samples[at] - samples[at + 1] - samples[at - 3] + samples[at - 2]);
            return sum / samples.size();
        };
        // The filtered file is measured first. The switch then turns the filter off with the same
        // amount still in the field, and the noise must grow by a fifth.
        user.Enter(user.Control(window, 1729), "40");
        const double filtered = colourNoise();
        ClickPanel(user, window, 1, kSwitch);
        EXPECT_GT(colourNoise(), 1.2 * filtered);
    });
}

TEST_F(Adjustments, ThePreviewFollowsBeforeTheButtonGoesUp) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        CWnd& curves = Open(user, "Gradations", 800);
        auto& levels =
            dynamic_cast<CHistogramView&>(user.Control(Open(user, "Histogram", 1000), kMasterHistogram));
        const auto grey = [&] { return int{GetGValue(user.GetPixel(View(), AtPatch(kGrey)))}; };
        // Sends the mouse messages one by one, because user.Drag would also let go of the button.
        // The preview must get lighter by more than 15 while the button is still down and no
        // update thread is running. After the release the finished picture may differ from the
        // quick one by 12 at most.
        const auto follow = [&](CWnd& control, CPoint from, CSize way) {
            const auto send = [&](UINT message, CPoint at) {
                user.Do([&] { control.SendMessage(message, MK_LBUTTON, MAKELPARAM(at.x, at.y)); });
            };
            const int before = grey();
            send(WM_LBUTTONDOWN, from);
            send(WM_MOUSEMOVE, from + way);
            user.WaitUntil([&] { return grey() > before + 15; });
            const int followed = grey();
            EXPECT_FALSE(View().IsUpdateThreadAlive());
            send(WM_LBUTTONUP, from + way);
            WaitForPicture(user);
            EXPECT_NEAR(grey(), followed, 12);
        };
        // Both gestures lighten, as follow expects: the highlight goes left, the curve goes up.
        // The second starts from the picture that the first has left, which is why follow reads
        // the grey anew.
        follow(levels, levels.GetMarkRect(Highlight).TopLeft() + CSize(7, 5), {-45, 0});
        follow(user.Control(curves, kCurveEditor), {100, 50}, {0, -45});
    });
}

TEST_F(Adjustments, AHiddenWindowLeavesTheMouseToTheCrop) {
    Run([&](User& user) {
        // Each picker's button takes the mouse away from the crop. Choosing the command a second
        // time hides the window, and with it the button that could give the mouse back, so the
        // crop tool has to return by itself.
        for (const auto& [command, picker] :
             {std::pair("Histogram", 1074), {"Color Correction", 1080}, {"Gradations", 1273}}) {
            Click(user, Open(user, command), picker);
            EXPECT_NE(View().GetToolManager()->GetActiveTool(), Tool::Crop) << command;
            user.Choose(command);
            EXPECT_EQ(View().GetToolManager()->GetActiveTool(), Tool::Crop) << command;
        }
    });
}

// ---- The controls at their limits

TEST_F(Adjustments, CurvePointsByMouseAndKeys) {
    Run([&](User& user) {
        CWnd& window = Open(user, "Gradations");
        auto& editor = dynamic_cast<CGradationView&>(user.Control(window, kCurveEditor));
        // The master curve as text, so that one comparison covers the number, order and values of
        // its points.
        const auto points = [] {
            std::string text;
            const CPointCurve& curve = Correction().GetGradation(0);
            for (int index = 0; index < curve.GetPointCount(); ++index)
                text += FormatCString("(%d,%d)", int{curve.GetPoint(index).GetX()},
                                      int{curve.GetPoint(index).GetY()})
                            .String();
            return text;
        };
        const CRect area = editor.GetClientRect();
        const auto dragPoint = [&](int index, CPoint to) {
            user.Drag(editor, editor.PointRect(index).CenterPoint(), to);
        };
        // The end point keeps x at 255 wherever it is dragged, and y stops at 0 and 255. Up and
        // Right can't push it further, Delete can't remove it, and the click with Alt adds no
        // point.
        dragPoint(1, {60, 400});
        EXPECT_EQ(points(), "(0,0)(255,0)");
        dragPoint(1, {60, -50});
        for (const int key : {VK_UP, VK_RIGHT, VK_DELETE})
            user.Press(key);
        user.Click(editor, {60, 60}, User::kAlt);
        EXPECT_EQ(points(), "(0,0)(255,255)");

        user.Click(editor, {2, 2});
        user.Click(editor, {area.right - 2, area.bottom - 2});
        EXPECT_EQ(points(), "(0,0)(4,255)(251,0)(255,255)");
        // Up moves the point clicked last, from 0 to 1. Control and Tab go to the other new point,
        // which Left moves from 4 to 3. Undo then takes back only this last key, so every key
        // press is a step.
        user.Press(VK_UP);
        user.Press(VK_TAB, User::kControl);
        user.Press(VK_LEFT);
        EXPECT_EQ(points(), "(0,0)(3,255)(251,1)(255,255)");
        user.Choose("Edit > Undo");
        EXPECT_EQ(points(), "(0,0)(4,255)(251,1)(255,255)");
        user.Choose("Edit > Redo");
        // The target lies far to the right of the next point at 251. Point 1 must stop before it,
        // near 244, so the points keep their order.
        dragPoint(1, {400, 70});
        EXPECT_NEAR(Correction().GetGradation(0).GetPoint(1).GetX(), 244, 4);
        user.Press(VK_DELETE);
        EXPECT_EQ(points(), "(0,0)(251,1)(255,255)");
        // Ten clicks, at 15, 27 and so on up to 123, on a curve that has three points. The count
        // ends at 10 and not at 13, the most a curve takes.
        for (int x = 15; x < 130; x += 12)
            user.Click(editor, {x, 70});
        EXPECT_EQ(Correction().GetGradation(0).GetPointCount(), 10);

        user.Enter(user.Control(window, 1005), "20");
        // The expected box has to be announced before the entry that raises it. While 70 is typed,
        // the 7 is a valid number for a moment, but the field must return to 20, the last number
        // that was entered in full.
        user.ExpectBox("between -50 and 50");
        user.Enter(user.Control(window, 1005), "70");
        EXPECT_EQ(window.GetDlgItemText(1005), "20") << "and not the 7 that came first";
        // Without leaving it, and the last pause doesn't make 555 a number of this field.
        user.Click(user.Control(window, 1005));
        for (const char* number : {"12", "30", "555"}) {
            user.Press('A', User::kControl);
            user.Type(number);
            // Waiting out the pause makes each number an entry of its own while the focus stays in
            // the field. 30 is therefore what the refused 555 falls back to.
            user.WaitUntil([] { return !IsUserInAMove(1500); });
        }
        user.ExpectBox("between -50 and 50");
        user.Press(VK_TAB);
        EXPECT_EQ(window.GetDlgItemText(1005), "30");
        EXPECT_EQ(Correction().GetContrast(), 30);
        user.Click(user.Control(window, 1018), {60, 10});
        // Read after the click, which puts the focus on the slider and may itself move it. The
        // arrow key then adds exactly one tenth.
        const float gamma = Correction().GetGamma();
        user.Press(VK_RIGHT);
        EXPECT_NEAR(Correction().GetGamma(), gamma + 0.1, 1e-5);

        Press(user, kCaptureButton);
        user.Do([] { Correction().GetGradation(0).Reset(), View().UpdatePreview(); });
        WaitForPicture(user);
        Click(user, window, 1273);
        user.Click(View(), AtPatch(kGrey));
        // The shift by 6 brings the pixel value to the curve's scale of 0 to 255: 8192 becomes
        // 128. The picker must have set its point there.
        EXPECT_NEAR(Correction().GetGradation(0).GetPoint(1).GetX(),
                    View().GetPixelValues(AtPatch(kGrey), true)[1] >> 6, 5);

        // In line art the editor sets a threshold instead of a curve, and the picker disappears.
        // The drag ends beyond the right edge, Right can't go further, and Left gives 254, one
        // below the top.
        user.Do([] { Correction().SetMode(kModeLineArt), Form().UpdateFromImageSetting(false); });
        EXPECT_FALSE(window.GetDlgItem(1273)->IsWindowVisible());
        user.Drag(editor, {60, 60}, {400, 60});
        user.Press(VK_RIGHT);
        user.Press(VK_LEFT);
        EXPECT_EQ(Correction().GetThreshold(), 254);
    });
}

TEST_F(Adjustments, AThresholdIsShownAlsoWhileTheCurvesAreOff) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        user.Select(user.Control(Form(), kModeCombo), "Lineart");
        CWnd& window = Open(user, "Gradations");
        ClickPanel(user, window, kGroupGradations, 2031);
        WaitForPicture(user);
        ASSERT_FALSE(Correction().GetApplyCurves());
        // At the highest threshold the grey patch lies below it and turns black, at the lowest it
        // turns white. The drags go far past both edges of the editor to reach these limits.
        for (const auto& [end, colour] : {std::pair(400, RGB(0, 0, 0)), {-400, RGB(255, 255, 255)}}) {
            user.Drag(user.Control(window, kCurveEditor), {60, 60}, {end, 60});
            WaitForPicture(user);
            EXPECT_EQ(user.GetPixel(View(), AtPatch(kGrey)), colour);
        }
    });
}

TEST_F(Adjustments, MarksAndLabelsKeepTheirLimits) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        CWnd& window = Open(user, "Histogram");
        const auto level = [](LevelMark mark, int channel = 0) {
            return GetMarkLevel(Correction(), mark, channel);
        };
        // With the highlight at 200, a shadow of 300 is cut to 190, as the two marks keep 10
        // levels between them. The master label sets the single channels too, so channel 2 reads
        // 190 as well.
        EditLabel(user, window, 1035, "200");
        EditLabel(user, window, 1034, "300");
        EXPECT_EQ(window.GetDlgItemText(1034), "190");
        EXPECT_EQ(level(Shadow, 2), 190);
        // Empty text must change nothing. Only because the shadow is still at 190 does the
        // highlight, dragged 100 to the left, stay at 200.
        EditLabel(user, window, 1034, "");
        DragMark(user, window, kMasterHistogram, Highlight, {-100, 0});
        EXPECT_EQ(level(Highlight), 200);
        // Control and Tab go on from the highlight to the shadow, and Left with Control moves it
        // by 5 levels, from 190 to 185.
        user.Press(VK_TAB, User::kControl);
        user.Press(VK_LEFT, User::kControl);
        EXPECT_EQ(level(Shadow), 185);
        DragMark(user, window, kMasterHistogram, OutputShadow, {0, -80});
        user.Press(VK_DOWN);
        EXPECT_EQ(level(OutputShadow), 59);
        // The number may stand in either of two labels. Joining their texts finds it in both
        // cases, provided the other one is empty.
        EXPECT_EQ(window.GetDlgItemText(1256) + window.GetDlgItemText(1257), "59");

        // An editor that another one closes applies nothing.
        user.DoubleClick(user.Control(window, 1036));
        user.Type("7");
        EditLabel(user, window, 1039, "20");
        // The 7 typed into the first editor must not arrive in channel 1. The 20 from the second
        // label shows in the master's shadow although channel 1 stays at 185, and the middle click
        // with Alt then gives channel 3 the 20 too.
        EXPECT_EQ(level(Shadow, 1), 185);
        EXPECT_EQ(level(Shadow), 20);
        user.Click(user.Control(window, 1004), User::kMiddle, User::kAlt);
        EXPECT_EQ(level(Shadow, 3), 20);
        const int height = window.GetClientRect().Height();
        // Closing leaves less than half the height. The second click opens the window again, which
        // the drag in the red histogram below needs.
        Click(user, window, kDisclosure);
        EXPECT_LT(window.GetClientRect().Height(), height / 2);
        Click(user, window, kDisclosure);

        // A flat image's levels.
        user.Do([] { Correction().SetShadow8(1, 100), Correction().SetHighlight8(1, 100); });
        // Shadow and highlight both stand at 100. Three pixels would make the highlight 103, but
        // the distance of 10 levels lifts it to 110.
        DragMark(user, window, kRedHistogram, Highlight, {3, 0});
        EXPECT_EQ(level(Highlight, 1), 110);
    });
}

TEST_F(Adjustments, TextureFieldsKeepTheirLimitsAndTheWindowItsState) {
    Run([&](User& user) {
        CWnd& window = Open(user, "Texture");
        EXPECT_FALSE(window.GetDlgItem(1067)->IsWindowVisible());
        EXPECT_FALSE(window.GetDlgItem(1729)->IsWindowEnabled());
        Click(user, window, 1686);
        // The radius is kept in tenths. 0 is raised to the least value of 0.1, the sign of -2 is
        // dropped, and 4.96 is cut to 49 tenths, not rounded to 50.
        for (const auto& [text, tenths] : {std::pair{"0", 1}, {"0.7", 7}, {"-2", 20}, {"4.96", 49}}) {
            user.Enter(user.Control(window, 1067), text);
            EXPECT_EQ(Correction().GetUSMRadius(), tenths) << text;
        }
        for (int click = 0; click < 2; ++click)
            user.Click(user.Control(window, 1034), {5, 3});
        // The first click on the arrow goes from 4.9 to 5.0, and the second finds the upper limit.
        EXPECT_EQ(window.GetDlgItemText(1067), "5.0");
        user.Enter(user.Control(window, 1063), "abc");
        EXPECT_EQ(window.GetDlgItemText(1063), "0");
        user.Enter(user.Control(window, 1063), "150");
        user.ExpectBox("between -200 and 999");
        user.Enter(user.Control(window, 1063), "-201");
        EXPECT_EQ(Correction().GetUSMAmount(), 150);
        // Three fields get different numbers before one arrow is clicked. Only the dark limit may
        // go up by one, from 33 to 34; the others must keep 44 and 55.
        user.Enter(user.Control(window, 1064), "33");
        user.Enter(user.Control(window, 1065), "44");
        user.Enter(user.Control(window, 1724), "55");
        user.Click(user.Control(window, 1099), {5, 3});
        EXPECT_EQ(Correction().GetUSMDarkLimit(), 34);
        EXPECT_EQ(Correction().GetUSMNoiseLimit(), 44);
        EXPECT_EQ(Correction().GetDustLevel(), 55);
        // The arrow's release is a step of its own.
        user.Choose("Edit > Undo");
        EXPECT_EQ(window.GetDlgItemText(1064), "33");
        EXPECT_EQ(window.GetDlgItemText(1065), "44");
        CWnd& colours = Open(user, "Color Correction", 900);
        user.Click(user.Control(colours, 1047), {5, 3});
        EXPECT_EQ(colours.GetDlgItemText(1048), "1");
        user.Choose("Edit > Undo");
        // Both windows in one comparison: "0" from the colour field, whose step is undone, and
        // "44" from the texture field, which this Undo must leave alone.
        EXPECT_EQ(colours.GetDlgItemText(1048) + window.GetDlgItemText(1065), "044");
        Click(user, window, 1064);
        for (const int key : {VK_UP, VK_UP, VK_DOWN})
            user.Press(key);
        EXPECT_EQ(Correction().GetUSMDarkLimit(), 34);
    });
    // A second start of the program. The window isn't opened by the test, so it has to come back
    // by itself, with its lower part still unfolded as the click on 1686 had left it.
    Run([&](User& user) { EXPECT_TRUE(user.WaitForWindow("Texture").GetDlgItem(1067)->IsWindowVisible()); });
}

TEST_F(Adjustments, PresetsAreSavedLoadedAndDeleted) {
    Run([&](User& user) {
        CWnd& window = Open(user, "Gradations");
        const auto choose = [&](const char* item) {
            ClickPanel(user, window, 0, kPresetMenu), user.ChooseFromPopup(item), user.WaitUntilIdle();
        };
        // The setup's own contrast, which "Reload from Setup" and the later Undo must bring back.
        const int contrast = Correction().GetContrast();
        user.Enter(user.Control(window, 1005), "23");
        ClickPanel(user, window, 0, kPresetMenu);
        user.ChooseFromPopup("Save Preset");
        // The dialog for the name shuts off the main window. The contrast changed behind it must
        // not get into the preset, which has to hold the 23 that was set when the command was
        // chosen.
        EXPECT_FALSE(user.MainWindow().IsWindowEnabled());
        user.Type("Punch");
        // As a shot does it that comes meanwhile.
        user.Do([] { Correction().SetContrast(-50); });
        user.Press(VK_RETURN);
        user.WaitUntilIdle();
        choose("Reload from Setup");
        EXPECT_EQ(Correction().GetContrast(), contrast);
        // Adds a third point to the curve. The preset belongs to panel 0, the sliders, so loading
        // it must set the contrast and leave these three points as they are.
        user.Click(user.Control(window, kCurveEditor), {40, 40});
        choose("Punch");
        // This changes nothing, so Undo passes it over.
        choose("Punch");
        EXPECT_EQ(window.GetDlgItemText(1005), "23");
        EXPECT_EQ(Correction().GetGradation(0).GetPointCount(), 3);
        user.Choose("Edit > Undo");
        EXPECT_EQ(Correction().GetContrast(), contrast);

        user.Enter(user.Control(window, 1005), "-7");
        // Reloading the setup in between makes sure that the -7 comes from the replaced preset and
        // isn't merely left over in the field.
        choose("Replace > Punch");
        choose("Reload from Setup");
        choose("Punch");
        EXPECT_EQ(Correction().GetContrast(), -7);
        user.ExpectBox("Punch", IDYES);
        choose("Delete > Punch");
    });
}

TEST_F(Adjustments, MeasuringPointsShowTheFilesValues) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        CropToChart(user, m_place);
        auto& window = dynamic_cast<CColorInfoWindow&>(Open(user, "Color info"));
        const auto row = [&](int index) {
            return DlgItemGetAs<CColorInfoView>(&window, 1279 + index)->GetValues().colors;
        };
        user.Select(user.Control(window, 1286), "5 x 5");
        Click(user, window, 1274);
        // Six clicks, but the window holds five points at most, so the last one adds none.
        for (const int patch : {kBlack, kRedPatch, 0, 1, 2, 3})
            user.Click(View(), AtPatch(patch));
        EXPECT_EQ(window.GetPointCount(), 5);
        // Moves the first point from black to grey. This is why row 0 is compared with kGrey
        // further down.
        user.Drag(View(), AtPatch(kBlack), AtPatch(kGrey));

        SaveAs(user, "slide.tif");
        CRasterImage file;
        ASSERT_TRUE(file.Load(InHome("slide.tif")));
        const Chart chart = ReadChartInFile(file.GetPixels(), m_place);
        // The chart is read from the file before the rotation. The rows must still show the same
        // values afterwards, so the points have to turn with the picture.
        Press(user, kRotateClockwise);
        for (int colour = 0; colour < 3; ++colour) {
            EXPECT_NEAR(row(0)[colour], chart[kGrey][colour], 4);
            EXPECT_NEAR(row(1)[colour], chart[kRedPatch][colour], 4);
        }

        const auto second = row(1);
        // The click selects the first point for Delete. The others move up, so the former second
        // row is now the first, and the selection goes to index 3, the last of the four that
        // remain.
        user.Click(View(), AtPatch(kGrey));
        user.Press(VK_DELETE);
        EXPECT_EQ(row(0), second);
        EXPECT_EQ(window.GetSelectedPoint(), 3);
        // Clears the points, so the next click makes row 0 again. In grey mode the fourth value
        // counts ink, where dark is high, hence 255 minus the level in the file.
        Click(user, window, 1278);
        Click(user, window, 1274);
        user.Click(View(), AtPatch(kGrey));
        user.Do([] { Correction().SetMode(kModeGray), View().UpdatePreview(); });
        WaitForPicture(user);
        EXPECT_NEAR(row(0)[3], 255 - chart[kGrey][1], 20);
        EXPECT_NEAR(DlgItemGetAs<CColorInfoView>(&Form(), 1277)->GetValues().colors[3], row(0)[3], 4);
    });
}

TEST_F(Adjustments, TheSoftProofIsNoStepOfUndo) {
    Run([](User& user) {
        Press(user, kCaptureButton);
        user.Do([] { Correction().SetSaturation(23), View().UpdatePreview(); });
        WaitForPicture(user);
        user.Choose("Edit > Undo");
        user.Choose("Soft Proof");
        WaitForPicture(user);
        // A new step after Undo would end the chance to redo, so this shows that the soft proof
        // made none. Redo must then bring back the saturation without turning the soft proof off.
        ASSERT_TRUE(View().CanRedo());
        user.Do([] { View().Redo(); });
        EXPECT_EQ(Correction().GetSaturation(), 23);
        EXPECT_TRUE(Correction().GetSoftProof());
    });
}

TEST_F(Adjustments, InkReadOutsAreTheFilesWithAndWithoutSoftProof) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        const CPoint patch = AtPatch(kRedPatch);
        // The crop has the patch at its centre, so the middle pixel of the saved file can be
        // compared with the measuring point.
        user.Drag(View(), patch - CSize(30, 30), patch + CSize(30, 30));
        user.Select(user.Control(Form(), kModeCombo), "CMYK");
        CWnd& window = Open(user, "Color info", 1200);
        Click(user, window, 1274);
        user.Click(View(), patch);
        const auto& row = *DlgItemGetAs<CColorInfoView>(&window, 1279);
        // A copy taken before the soft proof. row is a reference to the control and gives new
        // values each time it is asked.
        const auto inks = row.GetValues().colors;
        user.Choose("Soft Proof");
        WaitForPicture(user);
        EXPECT_EQ(row.GetValues().colors, inks);
        user.SavePicture("ink_read_outs");

        SaveAs(user, "inks.tif");
        const std::unique_ptr<TIFF, void (*)(TIFF*)> file(TIFFOpen(HostInHome("inks.tif").c_str(), "r"),
                                                          TIFFClose);
        ASSERT_TRUE(file);
        std::uint32_t height = 0;
        TIFFGetField(file.get(), TIFFTAG_IMAGELENGTH, &height);
        std::vector<std::uint8_t> line(TIFFScanlineSize(file.get()));
        // The rows are read in order from the top, as libtiff can't jump to any row in every kind
        // of compressed file. Each overwrites the one before, which leaves the middle row in the
        // buffer.
        for (std::uint32_t y = 0; y <= height / 2; ++y)
            TIFFReadScanline(file.get(), line.data(), y);
        EXPECT_GT(inks[1], inks[0] + 30);
        // Four bytes make a pixel, so dividing by 8 and multiplying by 4 gives the start of the
        // middle one: 240 bytes are 60 pixels, and pixel 30 starts at byte 120. The factor 100/255
        // turns the bytes into percent, as the window shows them.
        for (int ink = 0; ink < 4; ++ink)
            EXPECT_NEAR(inks[ink], line[line.size() / 8 * 4 + ink] * 100 / 255, 3) << ink;
    });
}

TEST_F(Adjustments, ABlackImageKeepsItsLevelsApart) {
    // A scene with the same colour everywhere gives automatic corrections and pickers no range to
    // work with. They could easily put shadow and highlight on one level.
    struct BlackScene : CScene {
        float GetWidth() const override { return 1.5; }
        void Render(ScenePoint, ScenePoint, std::span<SceneColour> pixels) const override {
            std::ranges::fill(pixels, SceneColour{});
        }
    };
    Connect([](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>(ScannerSetup{.scenes = {std::make_shared<BlackScene>()}});
    });
    Run([&](User& user) {
        Press(user, kCaptureButton);
        CWnd& window = Open(user, "Histogram", 1200);
        // Checks the master and the three colours. The shadow must be strictly below the
        // highlight, since equal levels would leave no range to spread.
        const auto expectApart = [&](const char* after) {
            WaitForPicture(user);
            for (int channel = 0; channel <= 3; ++channel)
                EXPECT_LT(Correction().GetShadow(channel), Correction().GetHighlight(channel)) << after;
        };
        Click(user, window, 1003);
        expectApart("auto corrections");
        for (const UINT picker : {1072, 1074, 1073}) {
            Click(user, window, picker);
            user.Click(View(), ToView({0.5, 0.25}));
            expectApart("a picker");
        }
        Click(user, window, 1935);
        // 300 pixels are more than the whole scale of 256 levels, so each mark is pushed against
        // the other one from its own side.
        for (const UINT view : {kRedHistogram, kMasterHistogram}) {
            DragMark(user, window, view, Highlight, {-300, 0}, User::kAlt);
            DragMark(user, window, view, Shadow, {300, 0});
            expectApart("a drag");
        }
        user.SavePicture("black_image");
        // The autofocus finds nothing to focus on in black, so a message is expected during the
        // save. The file must be written all the same.
        user.ExpectBox("with the default focus");
        SaveAs(user, "black.tif");
        EXPECT_FALSE(Load("black.tif").samples.empty());
    });
}

// ---- With a camera, and as pictures

class AllAdjustments : public Adjustments {
protected:
    static constexpr const char* kTitles[] = {"Histogram", "Color Correction", "Texture", "Color info",
                                              "Gradations"};

    // Sets the windows in a row with gaps of 8 pixels. Each position comes from the real width of
    // the window before: one of 300 at 460 puts the next at 768.
    static void OpenAll(User& user) {
        int left = 460;
        for (const char* name : kTitles)
            left += Open(user, name, left).GetWindowRect().Width() + 8;
    }
};

TEST_F(AllAdjustments, ACamerasLevelsAreStops) {
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}}); });
    Run([&](User& user) {
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        user.WaitUntilIdle();
        user.Select(user.Control(Form(), kTypeCombo), "Preview");
        Press(user, kCaptureButton);
        OpenAll(user);
        CWnd& window = user.WaitForWindow("Histogram");
        // A camera has no separate channel labels in this window, and the repair of dust isn't
        // offered for it.
        EXPECT_FALSE(window.GetDlgItem(1036)->IsWindowVisible());
        EXPECT_FALSE(user.WaitForWindow("Texture").GetDlgItem(1724)->IsWindowEnabled());
        EditLabel(user, window, 1035, "-1.5");
        EXPECT_EQ(window.GetDlgItemText(1035), "-1.5");
        // The limit, written in whole stops, lies above this highlight.
        EditLabel(user, window, 1035, "-1.1");
        const int highlight = Correction().GetHighlight8(0);
        // 0 stops would be above the highlight at -1.1. The shadow must give way and end 10 levels
        // below, while the highlight keeps its place.
        EditLabel(user, window, 1034, "0");
        EXPECT_EQ(Correction().GetShadow8(0), highlight - 10);
        EXPECT_EQ(Correction().GetHighlight8(0), highlight);
        // Minus infinity is how level 0 reads in stops, as a logarithm has no finite value there.
        EditLabel(user, window, 1034, "-oo");
        EXPECT_EQ(Correction().GetShadow(0), 0);
        user.SavePicture("adjustments_camera");

        // Showing what is clipped leaves high-resolution mode only for the drag.
        user.WaitUntil([] { return View().IsHiresModeOn(); });
        user.Do([] { Form().OnZoomActualSize(); });
        WaitForPicture(user);
        ASSERT_TRUE(View().HiresMode());
        // Alt shows the clipped parts during the drag, for which the view leaves high resolution
        // and may set adjustments aside. Afterwards all of them must be on again, and 20 pixels
        // must have moved the shadow from 0 to 20.
        DragMark(user, window, kMasterHistogram, Shadow, {20, 0}, User::kAlt);
        WaitForPicture(user);
        EXPECT_TRUE(View().HiresMode() && Correction().GetApplyHistogram() && Correction().GetApplySliders());
        EXPECT_EQ(Correction().GetShadow8(2), 20);
    });
}

TEST_F(AllAdjustments, AtTheFirstStartNoWindowCoversAnother) {
    Run([&](User& user) {
        std::vector<CRect> places;
        for (const std::string title : kTitles) {
            // The windows are chosen directly, because Open would move them and hide where the
            // program itself puts them.
            user.Choose(title == "Color info" ? "Color Info" : title);
            const CRect place = user.WaitForWindow(title).GetWindowRect();
            // The part on the screen equals the whole only if no edge sticks out. Comparing with
            // all the earlier windows covers each pair once.
            EXPECT_EQ(place & CRect({}, m_screenSize), place) << title;
            for (const CRect& other : places)
                EXPECT_TRUE((place & other).IsRectEmpty()) << title;
            places.push_back(place);
        }
    });
}

TEST_F(AllAdjustments, ANumberGoesOnAfterALookIntoAnotherProgram) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        OpenAll(user);
        int fields = 0;
        for (const char* title : kTitles) {
            for (CWnd* control : user.WaitForWindow(title).GetChildren()) {
                // Edit fields are found by their answer to WM_GETDLGCODE, so new fields are tested
                // without a list of ids. Hidden, disabled and read-only ones are passed over.
                const bool isEdit = control->SendMessage(WM_GETDLGCODE) & DLGC_HASSETSEL;
                const bool isUsable = control->IsWindowVisible() && control->IsWindowEnabled();
                if (!isEdit || !isUsable || control->GetStyle() & ES_READONLY) continue;
                user.Click(*control);
                user.Press('A', User::kControl);
                // If coming back selected the field's text again, the 2 would replace the 1
                // instead of following it. The gamma field gets "1." first, so that the number is
                // 1.2 there.
                user.VisitOtherProgram();
                const bool isGamma = control->GetDlgCtrlID() == 1007;
                for (const char* typed : {isGamma ? "1." : "1", "2"}) {
                    user.Type(typed);
                    user.VisitOtherProgram();
                }
                EXPECT_EQ(control->GetWindowText(), isGamma ? "1.2" : "12")
                    << title << ' ' << control->GetDlgCtrlID();
                user.Press(VK_ESCAPE);
                ++fields;
            }
        }
        // Without this count the test would also pass if no field had been found.
        EXPECT_GE(fields, 3);
    });
}

TEST_F(AllAdjustments, NoControlLiesOutsideItsWindow) {
    for (const double scale : {1.0, 1.5, 2.0}) {
        m_screenScale = scale;
        Run([&](User& user) {
            Press(user, kCaptureButton);
            // Only the first run opens the windows and unfolds Texture. The later runs rely on the
            // program remembering both; choosing or clicking again would close them.
            if (scale == 1) OpenAll(user);
            if (scale == 1) Click(user, user.WaitForWindow("Texture"), 1686);
            Click(user, user.WaitForWindow("Color info"), 1274);
            user.Click(View(), AtPatch(kRedPatch));
            user.Drag(user.Control(user.WaitForWindow("Gradations"), kCurveEditor), {50, 98}, {50, 60});
            WaitForPicture(user);
            for (const char* title : kTitles)
                user.Do([window = &user.WaitForWindow(title)] { window->BringWindowToTop(); });
            user.SavePicture("adjustments_" + std::to_string(static_cast<int>(scale * 100)));
            for (const char* title : kTitles) {
                const CWnd& window = user.WaitForWindow(title);
                for (const CWnd* control : window.GetChildren()) {
                    const CRect place = control->GetWindowRect();
                    if (control->IsWindowVisible()) {
                        // A control that reaches beyond its window loses a part in the
                        // intersection and no longer equals it. Larger scales are where texts and
                        // controls outgrow their places.
                        EXPECT_EQ(place & window.GetWindowRect(), place) << title;
                    }
                }
            }
        });
    }
}

}  // namespace
