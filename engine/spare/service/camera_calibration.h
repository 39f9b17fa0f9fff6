// The factory's calibration of a back on the light box. No command starts it: a service front end makes one
// for the connected camera and polls PrepareBack, then calls RunCalibration, ContinueCalibration for each
// further round, FinishCalibration and WriteToBack, all on one thread. Its functions are spread over the
// files of `run` and `series`. Those that return bool return false after a failure or a cancel.
#pragma once

#include <memory>

#include "engine/camera/device/planes_lease.h"
#include "engine/spare/service/calibration_settings.h"
#include "engine/spare/service/defects/defect_analysis.h"
#include "engine/spare/service/files/calibration_files.h"
#include "engine/spare/service/files/write_back.h"
#include "engine/spare/service/measuring/block_map.h"
#include "engine/spare/service/measuring/charge_transfer.h"
#include "engine/spare/service/series/patch_series_record.h"

class CBackPixelCorrection;
class CCellGrid;
class CY58_ColorCalibration;

enum class CalibrationShot {
    // The image that the back makes of its readout.
    kImage = -16,
    kPlainReadout = -15,
    kCteArea = -10,
    kHorizontalClockArea = -9,
    kVerticalClockArea = -8,
    // The current light and integration time, like those above.
    kCurrentLight = -7,
    // With the white setting.
    kLinearity2 = -6,
    kFastBlack = -5,
    kLinearity = -4,
    kBlank = -3,
    kTiming = -2,
    kBlack = -1,
    // By LightColour. These come corrected.
    kWhite = 0,
    kRed = 1,
    kGreen = 2,
    kBlue = 3,
};

enum class LightPreset { kBright, kLowLight, kOldBright, kRed, kBlue, kLowRed, kLowBlue, kAdcGain, kWhite };

enum class CalibrationFailure { kNone = 0, kDefects = 1, kChargeTransferOrBalance = 2 };

class CCameraCalibration {
public:
    // Camera and host are not owned. The camera's raw processor must be set up for the connected back.
    CCameraCalibration(CCamera& camera, CCalibrationHost& host);
    ~CCameraCalibration();
    CCameraCalibration(const CCameraCalibration&) = delete;
    CCameraCalibration& operator=(const CCameraCalibration&) = delete;

    CalibrationSettings& GetSettings() { return m_settings; }
    CLightBoxRig& GetRig() { return m_rig; }
    CCalibrationHost& GetHost() { return m_host; }
    CBackFiles& GetFiles() { return m_files; }
    const CCDLayout& GetLayout() const { return m_layout; }
    CSensorDefects& GetDefects() { return m_defects; }
    CCDBlockMap& GetBlockMap() { return m_blockMap; }
    SensorPlane GetShotImage() const { return m_shot; }
    SensorPlane GetDarkImage() const { return m_dark; }
    SensorPlane GetFlatImage() const { return m_flat; }
    // Null until the light box has been calibrated.
    const CLightGrid* GetLightGrid() const { return m_lightGrid ? &*m_lightGrid : nullptr; }
    const RoundLevels& GetLightLevels() const { return m_LightLevel; }
    bool AreLevelsInRange() const { return m_bLevelsInRange; }
    // The rounds that were accepted.
    int GetRoundCount() const { return m_nShotIndex; }
    int GetBlackLevel() const { return m_nBlackLevel; }
    const AdcRegisters& GetAdcCodes() const { return m_adcCodes; }
    // Why the finish gave up, if it says.
    const std::string& GetMessage() const { return m_szMessage; }
    // The verdict on the sensor. The files are written whatever it is.
    CalibrationFailure GetFailureCode() const { return m_nFailureCode; }

    // --- The course of a calibration (calibration_run.cpp, rgb_rounds.cpp, finish.cpp) ---

    bool PrepareBack() { return m_rig.PrepareBack(); }
    // Uses the black reference, the blemishes and the curves of an earlier run in the host's folder.
    bool RunCalibration(const CalibrationStep& step, std::string_view backName, CCameraBackParams& params,
                        bool coolDown);
    // The parameters may be null.
    bool ContinueCalibration(const CCameraBackParams* params, const CalibrationStep& step);
    // `scramble` goes into the gain record of a bank back.
    bool FinishCalibration(const CalibrationStep& step, bool scramble = false, bool acceptNoisy = false);
    BackResult WriteToBack(CProgress& progress, const WriteBackOptions& options = {});
    // Takes up an earlier run, so that it can be finished again.
    bool LoadStoredResults(std::string_view backName);
    // Judges the frames of an edition back that has its calibration.
    bool TestCalibration(const CalibrationStep& step);

    // Gives the light and the round of every frame that the host has stored.
    void VisitSeriesFrames(const std::function<void(LightColour, int)>& visit) const;
    // Empty when there is none, and for other backs than bank backs.
    std::string FindCcdFileOnType3() const;

    // --- The planes (camera_calibration.cpp) ---

    void ResetFlat();
    // Takes the gains with which the camera captures.
    void LoadFlatFromProcessor();
    void ClearProcessorDark();
    // These two fill the shot plane: with the dark plane, and with the reciprocals of the gains, where the 0
    // of a defect stays.
    void CopyProcessorDark();
    void InstallFlatGains();

    // --- Shots (shots.cpp) ---

    struct ShotOptions {
        // Applies the dark frame and the flat field.
        bool correct;
        bool dump;
    };
    bool Shoot(CalibrationShot kind, const CalibrationStep& step, ShotOptions options = {});
    void SetCurrentLight(const LightSetting& light, int integrationTime);
    bool ShootLight(const LightSetting& light, int integrationTime, const CalibrationStep& step,
                    ShotOptions options = {});
    void SetLightPreset(LightPreset preset);
    void SetAdcCodes(const AdcRegisters& codes);

    // --- Single steps (adjustments.cpp, blemish_series.cpp, black_series.cpp, curves.cpp) ---

    bool AdjustAdcOffset(const CalibrationStep& step, CCameraBackParams& params);
    bool AdjustAdcGain(const CalibrationStep& step, CCameraBackParams& params);
    bool AdjustLight(bool withDark, std::span<const LightColour> lights, const CalibrationStep& step);
    bool MeasureLightBoxTilt(const CalibrationStep& step);
    bool ShootBlemishSeries(const CalibrationStep& step);
    bool ShootDarkBrightPoints(const CalibrationStep& step);
    bool ShootBlackSeries(const CalibrationStep& step);
    bool CalculateCurves(const CalibrationStep& step, bool extraCurves);
    bool ShootRgbRound(const CalibrationStep& step);
    double MeasureNoise(SensorArea area) const;

    // --- Measurements beside the run; the series write tables into the data log (series/) ---

    struct Timing {
        int bytesPerSecond = 0;
        FlashTiming flash;
    };
    // As RecordTiming has measured it.
    struct RecordedTiming {
        int m_nDataRate = 0;
        std::array<std::int16_t, 2> m_nTimingMs{};
    };
    // These three return null on failure.
    std::optional<Timing> MeasureTiming(const CalibrationStep& step);
    std::optional<int> MeasureFastBlackLevel();
    std::optional<int> MeasureDarkLevel(const CalibrationStep& step);
    bool RecordTiming(const CalibrationStep& step);
    const std::optional<RecordedTiming>& GetRecordedTiming() const { return m_timing; }
    bool ShootBlankFrame(const CalibrationStep& step);
    bool ShootBlackWithoutLightBox(const CalibrationStep& step);
    bool MeasureColourLevels(LightColour colour, const CalibrationStep& step);

    // Of one lamp, counted from 0, or of all four for a negative one. The converter's gain stays raised.
    bool MeasureLinearity(int channel, const CalibrationStep& step, const CCameraBackParams& params);
    // These three shoot a frame again until it continues the line, so only a cancel ends them on a sensor
    // that is not linear.
    bool MeasureLinearity2(const CalibrationStep& step, const SensorRect& region);
    bool MeasureLinearity3(const CalibrationStep& step, const SensorRect& region);
    bool MeasureLinearityCte(const CalibrationStep& step);
    bool MeasureShading(const CalibrationStep& step);

    // It needs the parameters or the record; the other may be null.
    bool ShootWhiteSeries(const CalibrationStep& step, const CCameraBackParams* params, int count,
                          PatchSeriesRecord* record);
    // Always returns false. The record, which may be null, tells how far it got.
    bool ShootLongDarkSeries(const CalibrationStep& step, const CCameraBackParams& params,
                             PatchSeriesRecord* record);
    bool ShootLongDarkSeriesWithAdc(const CalibrationStep& step, const CCameraBackParams& params,
                                    PatchSeriesRecord& record);

private:
    // White, red, green and blue; a colour without samples takes no part.
    using CleanImages = std::array<SensorPlane, 4>;

    bool Is(BackType type) const;
    int GetVariant() const;
    int GetMode() const { return m_defects.GetSummary().m_nCalibrationMode; }
    void ResetSummary();
    // The memory lives as long as the calibration.
    SensorPlane AllocatePlane();
    DefectAnalysis Analyse(const SensorPlane& image, const CalibrationStep& step = {});
    bool SummarizeDefects();

    SensorPlane GetFrameOf(CalibrationShot kind) const;
    void CorrectShot();
    bool DoubleShotMatches(std::span<const std::uint16_t> first) const;

    struct Plan;
    void BeginRun(std::string_view backName, const CCameraBackParams& params);
    Plan MakePlan();
    bool LogSetup(const Plan& plan);
    bool AdjustAdc(const Plan& plan, CCameraBackParams& params, const CalibrationStep& step);
    bool DetectBlemishes(const CalibrationStep& step);
    bool CalibrateLightBox(const CalibrationStep& step);
    bool MakeLightBoxFlat(const Plan& plan, CalibrationStep& rest);
    bool LevelLamps(const Plan& plan, CalibrationStep& rest);
    bool SaveBlackReference(const CalibrationStep& step);
    bool MakeBlackReference(const Plan& plan, CalibrationStep& rest);
    bool DetectBlemishesInColours(const Plan& plan, CalibrationStep& rest);
    bool MakeCurves(const Plan& plan, CalibrationStep& rest);
    void InstallStoredCurves();
    bool ShootFirstRound(const CalibrationStep& step);

    struct OffsetSearch;
    bool MeasureBlackLevel(int integrationTime, const CalibrationStep& step);
    bool WriteAdcSetting(OffsetSearch& search);
    bool SearchBankOffset(OffsetSearch& search);
    bool SearchEditionOffset(OffsetSearch& search);
    bool SearchOffset(OffsetSearch& search);
    bool IsAdcSettingValid() const;
    bool MeasureLight(LightColour colour, const CalibrationStep& step);

    bool ShootBlemishPass(CalibrationStep& rest, int share);
    void MarkRetryColumnsAgain();
    int FindColumnRuns();

    // Else they are averaged, and keep their offset.
    bool AreBlackFramesSummed() const;
    bool SumBlackFrames(CalibrationStep& rest);
    bool AverageBlackFrames(CalibrationStep& rest);
    bool ShootBlackFrame(int index, const CalibrationStep& step);
    bool ShootLongBlack(const CalibrationStep& step);

    bool CharacteriseSensor(const CalibrationStep& step);
    bool MeasureCurves(const CalibrationStep& step, bool extraCurves);
    bool ShootCurves(CurveMeasurements& measured, const LightSetting& fullLight, int time, int total,
                     CalibrationStep& rest);
    bool ShootExtraCurves(CurveMeasurements& measured, const std::vector<PhaseMeans>& black, int time,
                          int total, CalibrationStep& rest);

    bool ShootRoundFrame(LightColour colour, const CalibrationStep& step, PhaseMeans& means);
    bool StoreRoundFrame(LightColour colour, const std::array<double, 4>& drift);
    std::array<double, 4> MeasureDrift(PhaseMeans means);
    bool ShootRoundLight(LightColour colour, const CalibrationStep& step, std::array<double, 4>& drift);
    bool AreRoundLevelsGood() const;
    CCellGrid GetCellGrid() const;

    bool MeasureCteShot(const CalibrationStep& step, double lightFactor);
    bool IsTooNoisy();
    bool AssembleCleanImages(const CleanImages& images, const CalibrationStep& step);
    bool CleanUpImages(const CleanImages& images, CalibrationStep& rest);
    bool ComputeGains(const CalibrationStep& step);
    void CheckSensor(const CleanImages& images);
    bool WriteColorCalibration();
    bool WriteGainFiles(bool scramble);
    bool WriteGainRecord(bool scramble);

    // For the edition back (edition_back.cpp).
    void SetEditionSensorParameters(const EdgeMeasurements& edges, const std::vector<Diffusion>& columns);
    bool ShootEditionLongBlack(const CalibrationStep& step);
    bool WriteSensorCorrectionFile();
    void CorrectStoredReadouts();

    struct LightRamp;
    bool ShootLinearityPair(int number, const LightSetting& light, const CalibrationStep& step);
    bool FitLinearityTime(const CalibrationStep& step, const SensorRect& region);
    bool ShootLightRamp(const LightRamp& ramp, const CalibrationStep& step);
    bool ShootProportionalRamp(const LightSetting& light, double fraction, const SensorRect& region,
                               bool logsLoss, const CalibrationStep& step);
    bool ShootShadingLevel(int level, const LightSetting& light, const CalibrationStep& step);

    bool ShootSteadyWhite(int level, int share, CalibrationStep& rest);
    struct DarkPair;
    bool ShootDarkPair(DarkPair& pair, const char* title, const CalibrationStep& step);
    void LogDarkGrid(DarkPair& pair, PatchSeriesRecord& record);
    void UseAdcOfRecord(const CCameraBackParams& params, const PatchSeriesRecord& record);
    std::optional<int> CentreZeroFrame(const CCameraBackParams& params, PatchSeriesRecord& record,
                                       const CalibrationStep& step);
    bool ShootAdjustedDarkPairs(const CCameraBackParams& params, PatchSeriesRecord& record,
                                const CalibrationStep& step);

    CCamera& m_camera;
    const CPlanesLease m_planes;
    CCalibrationHost& m_host;
    CCDLayout m_layout;
    CalibrationSettings m_settings;
    CLightBoxRig m_rig;
    CBackFiles m_files;
    CSensorDefects m_defects;
    CCDBlockMap m_blockMap;

    // Those of an old back are the raw processor's, which corrects its frames.
    bool m_bOwnsPlanes;
    std::vector<std::vector<std::uint16_t>> m_planeMemory;
    SensorPlane m_shot;
    SensorPlane m_dark;
    SensorPlane m_flat;
    // Of a bank back, and the dark table to which it points.
    std::unique_ptr<CY58_ColorCalibration> m_pColorCalibration;
    std::vector<std::uint16_t> m_darkTable;
    // Of the edition back.
    std::unique_ptr<CBackPixelCorrection> m_pPixelCorrection;

    LightSetting m_LightCurrent{};
    int m_nIntegrationTime = 0;
    // The number of a black frame within its series, and later of the round.
    int m_nShotIndex = 0;
    AdcRegisters m_adcCodes;
    int m_nBlackLevel = 1100;
    RoundLevels m_LightLevel{};
    RoundLevels m_RefLightLevel{};
    PhaseMeans m_RefPhaseMeans{};
    // The contrast of the block map's colour planes.
    double m_fBlockParam = 32;
    std::optional<CLightGrid> m_lightGrid;
    std::optional<RecordedTiming> m_timing;
    bool m_bLevelsInRange = true;
    std::string m_szMessage;
    CalibrationFailure m_nFailureCode = CalibrationFailure::kNone;
};
