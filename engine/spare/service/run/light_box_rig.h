// A back on the light box, whose controller stands in the place of the camera body: sets the lamps, exposes,
// and brings the frames. The calibration owns it.
#pragma once

#include <optional>

#include "engine/camera/protocol/back_codes.h"
#include "engine/spare/service/adc_codes.h"
#include "engine/spare/service/calibration_step.h"
#include "engine/spare/service/sensor_plane.h"

class CCalibrationLog;
class CCamera;
class CProgress;

// A start delay, then how long each lamp burns, in milliseconds: red, green, blue, white, and one that is
// never sent.
using LightSetting = std::array<float, 6>;

struct Exposure {
    int integrationTime = 0;
    BackShot kind = BackShot::kEditionPlain;
    int count = 1;
    bool firstChunksOnly = false;
    // Into "dump%d.raw" in the firmware folder.
    bool dump = false;
};

class CLightBoxRig {
public:
    CLightBoxRig(CCamera& camera, CCalibrationLog& log);

    // The codes go to the back before the next shot.
    void SetPendingCodes(const AdcRegisters& codes) { m_pendingCodes = codes; }
    bool SetLight(const LightSetting& light);
    bool HasLightFailed() const { return m_bLightFailed; }
    void ForgetLightFailure() { m_bLightFailed = false; }
    // The frame gets the samples in the host's byte order.
    bool TakeExposures(const Exposure& exposure, const SensorPlane& frame, const CalibrationStep& step);
    // From the first data of the last frame to its end, in milliseconds.
    std::uint32_t GetTransferTime() const { return m_transferEnd - m_transferStart.value_or(m_transferEnd); }

    // Clears the sensor of a back that has just started, and makes the light box its body. It does one step
    // for each call, and is polled until it returns true.
    bool PrepareBack();
    void SetSkipPrepare(bool skip) { m_bSkipPrepare = skip; }
    // The number of the light box; negative when it cannot be asked.
    int ReadLightBoxValue();
    int GetTemperature();
    // False on cancel, and when the temperature no longer changes.
    bool WaitForTemperature(int target, const CalibrationStep& step);
    // Waits for 28 degrees, and then for a quarter of an hour.
    bool CoolDown(const CalibrationStep& step);
    // False for a back that cannot be calibrated.
    bool LogFirmware();

private:
    enum class PrepareState {
        kNew = 0,
        kAskStatus = 100,
        kAwaitIdle = 200,
        kSettle = 201,
        kExpose = 202,
        kAwaitCommand = 203,
        kAwaitShot = 204,
        kBeginRead = 205,
        kAwaitRead = 206,
        kEndRead = 207,
        kSetBody = 400,
    };

    PrepareState TakePrepareStep();
    PrepareState AskWhetherRestarted();
    PrepareState StartClearingShot();
    PrepareState FollowClearingShot();
    void MakeLightBoxTheBody();
    bool SendLightByBytes(const LightSetting& light);
    void DrainAuxPort();
    bool Expose(BackShot kind, int index, CProgress& asker, const CalibrationStep& step);
    BackResult FollowEditionShot(BackResult started, CProgress& asker, const CalibrationStep& step,
                                 bool mayRestart);
    bool Transfer(const Exposure& exposure, const SensorPlane& frame, CProgress& asker,
                  const CalibrationStep& step);
    bool HasTestPattern(const SensorPlane& frame, int rows);
    bool Is(BackType type) const;

    CCamera& m_camera;
    CCameraBackProtocol& m_back;
    CCalibrationLog& m_log;
    std::optional<AdcRegisters> m_pendingCodes;
    bool m_bLightFailed = false;
    bool m_bSkipPrepare = false;
    bool m_bPrepareResult = false;
    PrepareState m_nPrepareState = PrepareState::kNew;
    std::uint32_t m_nPrepareTick = 0;
    std::optional<std::uint32_t> m_transferStart;
    std::uint32_t m_transferEnd = 0;
};
