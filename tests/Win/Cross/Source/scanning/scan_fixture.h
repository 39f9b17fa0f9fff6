// The program's own objects, wired as the application wires them, in front of a simulated scanner.
#pragma once

#include <gmock/gmock.h>
#include <tiffio.h>

#include <cmath>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/devices/driver_devices.h"
#include "Win/Cross/Source/devices/scanner_scsi_pc.h"
#include "Win/Cross/Source/devices/scsi_access.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "simulators/scanner/simulated_scanner.h"
#include "simulators/scene/test_cards.h"
#include "tests/Win/Cross/Source/catalogue_fixture.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/simulated_devices.h"
#include "tests/support/test_clock.h"

// A 16-bit RGB file, as libtiff reads it, in fractions of the light.
struct ScannedPicture {
    // If the file can't be opened, width and height stay 0 and samples stays empty, which
    // ExpectChart checks before it reads anything. A row that fails to decode is reported, and the
    // remaining rows are still read.
    explicit ScannedPicture(const std::string& path) {
        const std::unique_ptr<TIFF, void (*)(TIFF*)> file(TIFFOpen(path.c_str(), "r"), TIFFClose);
        if (!file) return;
        TIFFGetField(file.get(), TIFFTAG_IMAGEWIDTH, &width);
        TIFFGetField(file.get(), TIFFTAG_IMAGELENGTH, &height);
        // The rows lie one after another without padding, three samples to a pixel. Starting the
        // product with a size_t keeps it from being computed in 32 bits.
        samples.resize(std::size_t{3} * width * height);
        for (std::uint32_t y = 0; y < height; ++y)
            EXPECT_EQ(TIFFReadScanline(file.get(), &samples[std::size_t{3} * width * y], y), 1);
    }

    // Undoes the square-root table, the lift of the black level and the white target above full scale.
    double GetTransmittance(double x, double y, int channel) const {
        // A point outside the picture reads the nearest border pixel. The picture must not be
        // empty: with a width of 0 the upper bound would be -1, below the lower one, which
        // std::clamp doesn't allow.
        const auto column = static_cast<std::size_t>(std::clamp(x, 0.0, width - 1.0));
        const auto row = static_cast<std::size_t>(std::clamp(y, 0.0, height - 1.0));
        const double level = samples.at(3 * (row * width + column) + channel) / 65535.0;
        // Squaring undoes the gamma of 2.0 that the fixture sets. A sample of 65535 gives (16383 -
        // 42) / 17406, about 0.94, so nothing brighter can be told apart; a sample of 0 gives
        // about -0.002.
        return (level * level * 16383 - 42) / 17406;
    }

    std::uint32_t width = 0, height = 0;
    std::vector<std::uint16_t> samples;
};

// Tests call Connect first, since m_device is null until then. They set the frame, the crop and
// the corrections through m_description and m_correction, which m_image knows by pointer, then run
// Preview or Save, and compare what Load returns with the simulated scene. ToFrame and Read
// translate between scene, film and file.
class ScanFixture : public CatalogueFixture {
protected:
    ScanFixture() {
        // create_directory makes one level at a time, so "program" has to come before
        // "program/Firmware".
        for (const char* folder : {"settings", "images", "program", "program/Firmware"})
            std::filesystem::create_directory(m_folder.Host(folder));
        setenv("XDG_DATA_HOME", m_folder.Host("settings").c_str(), 1);
        setenv("XDG_CONFIG_HOME", m_folder.Host("settings").c_str(), 1);
        // The same temporary folder is spelled in two ways: Host for the file system calls of the
        // test, Program with backslashes for the program's own paths. The paths are set before the
        // preferences and the colour manager are constructed.
        GetApplicationStandIn().settingsFolder.SetPath(m_folder.Program("settings\\").String());
        GetApplicationStandIn().applicationFolder.SetPath(m_folder.Program("program\\").String());
        SelectScsiAccessKind();
        m_preferences = std::make_unique<CPreferencesPC>();
        m_colors = std::make_unique<CICMColorManager>();

        auto scanner = std::make_unique<CScannerSCSIPC>();
        // The plain pointer is taken before the unique_ptr is handed to m_image, because the tests
        // go on talking to the scanner directly.
        m_scanner = scanner.get();
        m_scanner->SetColorManager(m_colors.get());
        m_image.SetDeviceScanner(std::move(scanner));
        m_image.SelectImageSource(kSourceScanner);
        m_image.SetColorManager(m_colors.get());
        m_image.SetCorrection(&m_correction);
        m_image.SetDescription(&m_description);
        m_image.EnableDustRepair(false);
        m_manager = std::make_unique<CDeviceManagerPC>(m_scanner, nullptr, m_preferences.get());

        // The file shall hold what the scanner delivered. The amount takes back what is added for a film
        // scanner.
        m_correction.SetMode(kModeRGB16);
        // GetTransmittance squares the samples to undo this gamma, so the two have to change
        // together.
        m_correction.SetGamma(2.0f);
        m_correction.SetUSMAmount(-120);
        m_correction.SetApplyCNFilter(false);
        m_correction.SetConvert(false);
        m_correction.SetEmbedProfile(false);
        m_description.SetAutoFocus(false);
    }
    // The manager goes first, then the driver's devices. Both happen in the body, while the
    // scanner, the image and the simulated devices still exist, since members are destroyed only
    // after it.
    ~ScanFixture() override {
        m_manager.reset();
        CDriverDevices::Get().ReleaseAllDevices();
    }

    // A failed ASSERT returns only from this function, so callers wrap it in
    // ASSERT_NO_FATAL_FAILURE to end the test as well. The device has to be attached before the
    // rescan, which is what finds it.
    void Connect(const ScannerSetup& setup) {
        m_device = &m_devices.Attach<CSimulatedScanner>(setup);
        m_manager->Rescan(false);
        ASSERT_TRUE(m_manager->SelectFirstScanner());
        ASSERT_TRUE(m_scanner->IsConnected());
    }

    // Two states count as success. As a plain predicate it fits ASSERT_PRED1, which prints the
    // status when it fails.
    static bool Succeeded(ScanStatus status) {
        return status == ScanStatus::kOK || status == ScanStatus::kFinished;
    }
    static std::vector<std::string>& Messages() { return GetApplicationStandIn().messages; }

    // Four bytes a pixel: blue, green, red, 0.
    ScanStatus Preview() {
        m_image.CreatePreviewBuffer();
        m_previewSpec = m_image.MakePreviewScanSpec();
        const auto width = static_cast<std::int32_t>(m_previewSpec.GetWidth()),
                   height = static_cast<std::int32_t>(m_previewSpec.GetHeight());
        // The buffer is sized from the scan spec, and its rows are exactly 4 * width bytes apart.
        // Both the spec and the buffer are kept for checks after the scan.
        m_view.assign(std::size_t{4} * width * height, 0);
        return m_image.ScanPreview({m_view.data(), 4 * width, width, height}, {});
    }

    // The name is fixed, so a test that saves twice has to Load the first picture before the
    // second Save.
    ScanStatus Save() {
        return m_image.SaveProcessedImage(
            *gStreamFactory->MakeNewFile(MakeFileSpec(m_folder.Program("images\\scan.tif"))));
    }
    ScannedPicture Load() const { return ScannedPicture(m_folder.Host("images/scan.tif")); }

    // Where a point of the scene lies in the current frame, in centimetres.
    FilmPoint ToFrame(ScenePoint point) const {
        // Locate measures across from the middle of the film, so half the scanner's width is added
        // to count from the edge. Subtracting the frame's start makes the other coordinate
        // relative to the frame; the frame must therefore be set in m_description beforehand.
        const FilmPoint film = m_device->GetHolder().Locate(point, m_picture);
        const float top =
            GetFrameManager().GetFrameFactor(m_description.GetFrame(), m_description.GetFrameVariant());
        return {film.across + m_scanner->GetMaxWidth() / 2, film.along - top};
    }

    // The picture may lie turned in the holder, so either point can end up left or on top; minimum
    // and maximum sort that out.
    void CropTo(ScenePoint first, ScenePoint second) {
        const FilmPoint a = ToFrame(first), b = ToFrame(second);
        m_description.SetCrop(std::min(a.across, b.across), std::min(a.along, b.along),
                              std::max(a.across, b.across), std::max(a.along, b.along));
    }
    void CropToChart() { CropTo({0.31f, 0.735f}, {0.65f, 0.975f}); }

    // What the file shows at a point of the scene.
    double Read(const ScannedPicture& picture, ScenePoint point, int channel) const {
        const FilmPoint place = ToFrame(point);
        double x = (place.across - m_description.GetCropLeft()) / m_description.GetCropWidth();
        double y = (place.along - m_description.GetCropTop()) / m_description.GetCropHeight();
        // The point, now a fraction of the crop, is mirrored first and then turned clockwise by
        // quarters. One turn takes (0.2, 0.3) to (0.7, 0.2). The order matters, and the turn has
        // to precede the scaling, as width and height are those of the turned file.
        if (m_description.GetMirror()) x = 1 - x;
        for (int turned = 0; turned < m_description.GetRotation(); turned += 90)
            x = 1 - std::exchange(y, x);
        return picture.GetTransmittance(x * picture.width, y * picture.height, channel);
    }

    // The mean over the middle of a patch.
    double Read(const ScannedPicture& picture, const ScenePatch& patch, int channel) const {
        double sum = 0;
        // A grid of 7 by 7 points, an eighth of the radius apart. The outermost reach 3/8 of the
        // radius along an axis, well clear of the patch's edge.
        for (int i = 0; i < 49; ++i) {
            const float step = patch.radius / 8;
            sum += Read(picture,
                        ScenePoint{patch.centre.x + step * static_cast<float>(i % 7 - 3),
                                   patch.centre.y + step * static_cast<float>(i / 7 - 3)},
                        channel);
        }
        return sum / 49;
    }

    // The reading is divided by brightness before the comparison, for scans whose white target
    // differs. The tolerance has a fixed part for dark patches and a relative one: an expected 0.5
    // may be off by 0.014.
    void ExpectChart(const ScannedPicture& picture, double brightness = 1) const {
        ASSERT_FALSE(picture.samples.empty());
        for (int index = 0; index < kChartPatches; ++index) {
            const ScenePatch patch = GetChartPatch(index);
            const SceneColour expected = m_device->GetHolder().Develop(patch.colour);
            for (int channel = 0; channel < 3; ++channel)
                ASSERT_NEAR(Read(picture, patch, channel) / brightness, expected[channel],
                            0.004 + 0.02 * expected[channel])
                    << "patch " << index << ", channel " << channel;
        }
    }

    // These come first so that they are destroyed last, after the program objects that work with
    // them.
    TestClock m_clock;
    TemporaryFolder m_folder;
    SimulatedDevices m_devices;
    CSimulatedScanner* m_device = nullptr;
    // Which of the holder's pictures the frame shows.
    std::size_t m_picture = 0;

    std::unique_ptr<CPreferencesPC> m_preferences;
    std::unique_ptr<CICMColorManager> m_colors;
    // m_image holds pointers to these two and to the colour manager, so they are declared before
    // it and outlive it.
    CImageCorrection m_correction;
    CImageDescription m_description;
    CImageDataPC m_image{std::make_unique<CProgress>()};
    // Not owned: the scanner belongs to m_image.
    CScannerSCSIPC* m_scanner = nullptr;
    std::unique_ptr<CDeviceManagerPC> m_manager;
    CScanSpec m_previewSpec;
    std::vector<std::uint8_t> m_view;
};
