// A simulated back of any sensor variant on the simulated light box, and a calibration for it.
#pragma once

#include <climits>
#include <sstream>

#include "engine/camera/protocol/old_info_block.h"
#include "engine/foundation/threads/progress.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/spare/service/camera_calibration.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "simulators/light_box/light_box.h"
#include "tests/support/engine/simulated_back_camera.h"

// Puts a calibration and its camera in front of a simulated back on a simulated light box, so that
// tests can run the whole service procedure. Mount attaches the back for a variant, places the
// light box on it, sizes the raw processor and ends in BeginAnew, which empties the host's folder
// and calls Reopen. Reopen builds the calibration on the camera and that host and polls until the
// back is prepared. Tests then change the settings, run and finish, and compare the defect map
// with the flaws they gave the sensor.
inline void PrintTo(const SensorPoint& point, std::ostream* out) {
    *out << '(' << point.x << ", " << point.y << ')';
}

// Its disk can be made to fill up.
class TestHost : public CCalibrationHost {
public:
    using CCalibrationHost::CCalibrationHost;

    bool WriteFile(const std::string& name,
                   std::initializer_list<std::span<const std::uint8_t>> parts) override {
        // Refused writes count too, because the increment comes before the comparison. With
        // possibleWrites at 2, the first two calls reach the base class and the later ones fail
        // without touching the file.
        return writes++ < possibleWrites && CCalibrationHost::WriteFile(name, parts);
    }
    std::string ReadText(const std::string& name) const {
        // An absent file reads as empty text, so a search in a log that was not written fails as
        // an expectation instead of throwing.
        const FileBytes bytes = ReadFile(name).value_or(FileBytes());
        return {bytes.begin(), bytes.end()};
    }

    int writes = 0;
    int possibleWrites = INT_MAX;
};

class LightBoxTest : public SimulatedBackTest {
protected:
    static constexpr const char* kBackName = "4711";
    static constexpr const char* kGainFile = "Back_4711.ccd";
    static constexpr const char* kPixelFile = "Back_4711.pix";

    // The order matters: the light box is built on the attached back, the processor's size comes
    // from the light box's sensor, and the calibration's layout comes from the processor.
    void Mount(int variant, const SensorTraits& sensor) {
        const BackSetup setup{.largeSensor = variant == kSensorOld16M || variant == kSensor22M,
                              .isCalibrated = false,
                              .stored = {}};
        if (variant <= kSensorOld16M) Attach<CSimulatedOldBack>(setup);
        if (variant == kSensor16M || variant == kSensor22M) Attach<CSimulatedBankBack>(setup);
        if (variant == kSensorEdition) Attach<CSimulatedEditionBack>(setup);
        if (variant == kSensorFirst) PassForTheFirstSensor();
        lightBox.emplace(*back, sensor);
        SetUpProcessor(variant, lightBox->GetSensor().GetModel());
        BeginAnew();
    }

    // With an empty folder.
    void BeginAnew() {
        // The calibration was built on the host that is replaced below, so it has to go first.
        calibration.reset();
        std::erase_if(files.files, [](const auto& file) { return file.first.starts_with("Host:"); });
        host.emplace(File("Host"));
        Reopen();
    }
    // With what the folder holds.
    void Reopen() {
        // The settings belong to the calibration, so a test has to make its changes to them after
        // this call.
        calibration.reset();
        calibration.emplace(camera, *host);
        params = CCameraBackParams::Of(*camera.GetProtocol());
        Settings().m_nNumBlackShots = 4;
        // Allows 100 waits of 50 ms, five seconds in all, before the test fails.
        for (int poll = 0; !calibration->PrepareBack(); ++poll, Sleep(50))
            ASSERT_LT(poll, 100);
    }

    CalibrationSettings& Settings() { return calibration->GetSettings(); }
    const SensorRect& Active() const { return calibration->GetLayout().active; }
    bool Run(const CalibrationStep& step = {}) {
        return calibration->RunCalibration(step, kBackName, params, true);
    }
    // The finish is skipped when the run fails, so a false result does not tell which of the two
    // it was.
    bool RunAndFinish(const CalibrationStep& step = {}) {
        return Run(step) && calibration->FinishCalibration(step);
    }
    std::string Log() const { return host->ReadText(host->kRunLogName); }

    // The rows of the data log, and their cells.
    std::vector<std::vector<std::string>> Table() const {
        std::vector<std::vector<std::string>> rows;
        std::istringstream text(host->ReadText(host->kDataLogName));
        for (std::string line; std::getline(text, line);) {
            // The added tab ends the last cell. Without it getline would drop an empty cell at the
            // end of a row: "a" and a tab would give one cell instead of two.
            std::istringstream cells(line + '\t');
            rows.emplace_back();
            for (std::string cell; std::getline(cells, cell, '\t');)
                rows.back().push_back(cell);
        }
        return rows;
    }

    // Where the defect map differs from the sensor's flaws. The newer analyses mark a column as a whole.
    std::vector<SensorPoint> FindWrongMarks() {
        std::vector<SensorPoint> wrong;
        const CSensorDefects& defects = calibration->GetDefects();
        // The limit is checked once per row, so the list can exceed 20 by what one row adds, but a
        // failed run does not print a whole sensor.
        for (int y = Active().top; y < Active().bottom && wrong.size() < 20; ++y) {
            for (int x = Active().left; x < Active().right; ++x) {
                // For a column marked as a whole, the sensor is asked about the row just below the
                // active area. A flaw that runs to the end of the column reaches it, so rows above
                // the start of a partial column count as flawed too.
                const bool isFlawed =
                    lightBox->GetSensor().IsFlawed(x, defects.HasColumnState(x) ? Active().bottom : y);
                if (defects.IsDefect(x, y) != isFlawed) wrong.push_back({x, y});
            }
        }
        return wrong;
    }

    // Members are destroyed in reverse order, so the calibration goes before the host and the
    // light box. Keep it declared after them.
    std::optional<CSimulatedLightBox> lightBox;
    std::optional<TestHost> host;
    std::optional<CCameraCalibration> calibration;
    CCameraBackParams params;

private:
    // No back's answer leads to that code: the protocol calls all six-megapixel sensors alike.
    void PassForTheFirstSensor() {
        // Changes the protocol's copy of the info alone, so it has to follow the attachment of the
        // back; the simulated back still answers as before.
        BackInfo info = camera.GetProtocol()->GetInfo();
        info.block[kInfoVariant] = kSensorFirst;
        camera.GetProtocol()->SetInfo(info);
    }

    // The layout follows the raw processor's frame, so that is as small as the sensor.
    void SetUpProcessor(int variant, const SensorModel& model) {
        // Variants up to kSensor6M take the model's full size. The others take the size of its
        // optics, with 10 added to each dimension except on the edition back.
        const int margins = variant == kSensorEdition ? 0 : 10;
        bool isNew = false;
        ASSERT_TRUE(camera.SetRawSize(variant <= kSensor6M ? model.width : model.optics.width + margins,
                                      variant <= kSensor6M ? model.height : model.optics.height + margins,
                                      isNew));
        CRawProcessor& processor = *camera.GetRawProcessor();
        if (variant <= kSensor6M) return processor.SetupSensorKind12(false);
        variant == kSensorEdition ? processor.SetupSensorKind7() : processor.SetupSensorKind46(variant);
    }
};

// One of each kind, within the first 640 x 480 pixels.
inline std::vector<SensorFlaw> GetUsualFlaws() {
    // Tests name (411, 333) and (95, 77) directly, so those two have to stay in the list.
    return {SensorFlaw::DeadPixel(300, 140),    SensorFlaw::WeakPixel(411, 333),
            SensorFlaw::HotPixel(95, 77),       SensorFlaw::HotPixel(520, 401),
            SensorFlaw::DeadColumn(200),        SensorFlaw::BrightColumn(351),
            SensorFlaw::PartialColumn(470, 260)};
}

// The parameter is the sensor variant.
class EachSensor : public LightBoxTest, public testing::WithParamInterface<int> {};
