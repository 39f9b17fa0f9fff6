// The hidden variants of the Setup command.
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/service/service_commands.h"
#include "engine/camera/camera.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawprocessing/raw_processor.h"
#include "platform/base/library.h"

namespace {

// Without the library nothing is shown.
void ShowDebugSheet() {
    CLibrary library;
    if (!library.Load(GetApplicationFolder() + "DLLS\\Brannock.dll")) return;
    if (const auto show = library.GetEntry<void(CCameraPreferences*, void*)>("ShowDebugPropertySheet"))
        show(gCameraPreferences, nullptr);
}

void EditCameraDebugValues(CPreviewWindow& form) {
    // A capture that is being developed reads these values and the colour correction.
    form.GetCaptureFlow()->WaitUntilIdle();
    form.GetCaptureFlow()->StopActiveCapture();
    ShowDebugSheet();
    const CCamera* camera = form.GetCurrentCamera();
    if (camera && camera->GetRawProcessor())
        camera->GetRawProcessor()->SetupColorCorrection(camera->GetSensorVariant());
}

}  // namespace

void RunSetupServiceCommand() {
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || !form->GetCaptureFlow()) return;
    if (!form->UseCameraSetups()) return OpenMotorPositions(*form);
    if (IsServiceMode()) form->RunServiceCommand([form] { EditCameraDebugValues(*form); });
}
