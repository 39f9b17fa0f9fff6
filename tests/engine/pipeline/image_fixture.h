/*
 * Builds an image whose scanner, progress and settings a test can reach and script, so that a pass
 * can run without a device. The base class is handed the scanner and the progress to own, and the
 * plain pointers kept here are good as long as it holds them; correction, description and colors
 * stay members of the test image.
 */
#pragma once

#include <memory>
#include <vector>

#include "engine/foundation/threads/progress.h"
#include "engine/pipeline/image/image_data.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/engine/memory_stream_factory.h"
#include "tests/support/engine/plain_colors.h"
#include "tests/support/engine/scripted_scanner.h"

// A progress that records what it was told, and cancels at a position.
class RecordedProgress : public CProgress {
public:
    std::uint32_t cancelAtCheck = 0;
    std::uint32_t checks = 0;
    std::vector<std::string> titles;
    std::vector<std::uint32_t> positions;
    std::int32_t ends = 0;

    void SetPosition(std::uint32_t position) override { positions.push_back(position); }
    void Start(std::uint32_t total, const char* title) override {
        CProgress::Start(total, title);
        titles.push_back(title);
    }
    void End() override {
        CProgress::End();
        ++ends;
    }
    // Counts even when no cancel is set; 0 means that it does not cancel. With 5, four checks say
    // no and the fifth and later ones say yes.
    bool CheckCancel() override { return ++checks >= cancelAtCheck && cancelAtCheck > 0; }
    void SetTitle(const char* text) override { titles.push_back(text); }
};

// An image data with a scripted scanner as its film scanner, and settings that change nothing.
class TestImage : public CImageData {
public:
    CImageCorrection correction;
    CImageDescription description;
    PlainColors colors;
    // Not owned.
    ScriptedScanner* scanner;
    RecordedProgress* progress;

    TestImage(std::int32_t width, std::int32_t height) {
        // A test before this one may have left the program quitting.
        ResetApplicationStandIn();
        auto source = std::make_unique<ScriptedScanner>(width, height);
        auto recorder = std::make_unique<RecordedProgress>();
        scanner = source.get();
        progress = recorder.get();
        SetDeviceScanner(std::move(source));
        SetProgress(std::move(recorder));
        SetColorManager(&colors);
        SetCorrection(&correction);
        SetDescription(&description);
        // As many output pixels as the scanner delivers.
        description.SetResolution(300);
        // The crop is in centimetres at 300 pixels per inch: 120 pixels make 1.016.
        description.SetCrop(0, 0, width * 2.54f / 300, height * 2.54f / 300);
        correction.SetGamma(2.0f);
        correction.SetApplyUSM(false);
        correction.SetUSMAmount(0);
    }
};
