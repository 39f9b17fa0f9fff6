// The hidden variants of the Setup command.
#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/service/service_commands.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/capture/browser/suspended_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawfiles/tasks/task_manager.h"
#include "engine/rawprocessing/raw_processor.h"
#include "platform/base/library.h"

namespace {

// Without the library nothing is shown.
void ShowDebugSheet(CCameraPreferences& values) {
    CLibrary library;
    if (!library.Load(GetApplicationFolder() + "DLLS\\Brannock.dll")) return;
    if (const auto show = library.GetEntry<void(CCameraPreferences*, void*)>("ShowDebugPropertySheet"))
        show(&values, nullptr);
}

void TakeDebugValues(CPreviewWindow& form, CCameraPreferences values) {
    // Whatever develops a capture, background jobs too, reads these values and the colour correction.
    CCaptureFlow& flow = *form.GetCaptureFlow();
    const CSuspendedFlow suspended(flow);
    const CPlanesLease planes(*form.GetCamera());
    const CMutexProtector noDevelopment(flow.GetTaskManager().GetLock(TaskLock::kCapture));
    // Shots that came meanwhile have named their files there.
    values.m_BlackShotFile = gCameraPreferences->m_BlackShotFile;
    values.m_RawDataFile = gCameraPreferences->m_RawDataFile;
    values.m_pRawDataStream = gCameraPreferences->m_pRawDataStream;
    *gCameraPreferences = values;
    const CCamera* camera = form.GetCurrentCamera();
    if (camera && camera->GetRawProcessor())
        camera->GetRawProcessor()->SetupColorCorrection(camera->GetSensorVariant());
}

}  // namespace

void RunSetupServiceCommand() {
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || !form->GetCaptureFlow()) return;
    if (!form->UseCameraSetups()) return OpenMotorPositions(*form);
    if (!IsServiceMode() || form->IsServiceCommandRunning()) return;
    // Somebody at the camera goes on while the sheet is open.
    CCameraPreferences values = *gCameraPreferences;
    RunWithAppDisabled([&] {
        ShowDebugSheet(values);
        return IDOK;
    });
    form->RunServiceCommand([&] { TakeDebugValues(*form, values); });
}
