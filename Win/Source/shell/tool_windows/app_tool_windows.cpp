// What the rest of the program tells the tool windows through the application.
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/progress_pc.h"
#include "Win/Source/framework/system/tone_generator.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/tool_windows/arrangement.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "Win/Source/tools/exposure/exposure_window.h"
#include "Win/Source/tools/histogram/histogram_window.h"

// While the form is switching, the tool windows are not told, and a later call has to do it.
void CApp::UpdateToolWindows() {
    const CPreviewWindow* form = GetPreviewWindow();
    if (form && !form->HasState(kStateSwitching)) m_pToolWindows->OnImageChanged();
}

void CApp::ResetToolPresets() {
    m_pToolWindows->ResetPresets();
}

void CApp::UpdateHistogramAndExposure() {
    // Either window may be missing without keeping the other from its update.
    if (auto* histogram = FindToolWindow<CHistogramWindow>(ToolWindowId::Histogram))
        histogram->UpdateHistograms();
    if (CExposureWindow* exposure = CExposureWindow::Get()) exposure->UpdateExposureMeter();
}

// May be called again: the tone generator is made once, and Create passes over windows that are
// there already.
void CApp::CreateCameraTools() {
    if (!IsCameraMode()) return;
    constexpr int lowestHertz = 440;
    constexpr int highestHertz = 5000;
    if (!m_pToneGenerator)
        m_pToneGenerator = std::make_unique<CToneGenerator>(lowestHertz, 0, 100, highestHertz);
    m_pToolWindows->Create(ToolCreation::InCameraMode, GetToolManager());
}

void CApp::SaveToolWindowStates() {
    // CToolWindows::SaveStates uses the preferences without a test of its own, so it must not be
    // reached without them.
    if (!m_pPreferences) return;
    if (CProgressPC* window = GetProgressWindow()) {
        // Hidden before its state is taken. The false below says that it is not collapsed, as the
        // same argument does for the tool windows.
        window->Hide();
        m_pPreferences->StoreWindowState(*window, kProgressWindowState, false);
    }
    SaveBrowserState();
    m_pToolWindows->SaveStates();
}
