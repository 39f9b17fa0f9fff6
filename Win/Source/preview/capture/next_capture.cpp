#include "Win/Source/preview/capture/next_capture.h"

#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "engine/imagemodel/image_description.h"

// The show may also rest on a capture that has just come.
static bool IsSlideShown(const CPreviewWindow& form) {
    return form.IsFullScreen() && form.GetControls().modeSettings.IsStoredInUse();
}

CNextCapture::CNextCapture(CPreviewWindow& form)
    : m_form(form),
      m_isOfCamera(!form.HasForeignSettings() && !IsSlideShown(form)),
      m_isWhole(form.GetPreview()->HasImage() && !form.GetPreview()->HasCrop()),
      m_isOfOtherBack(!form.IsBackOfImageConnected() &&
                      (IsSlideShown(form) || !form.IsPictureOfConnectedBack())),
      m_isOfOtherModel(!IsSlideShown(form) && form.IsPictureOfOtherModel()) {}

void CNextCapture::TakeOver() const {
    CImageDescription& description = *GetImageDescription();
    // After Deselect and Undo the settings tell the whole picture's edges, which have no size of their own.
    if (m_isWhole) description.SetCrop(0, 0, 0, 0);
    const auto dropCrop = [&] {
        description.DropCropAndSize();
        description.RemoveCrop();
        m_form.GetPreview()->GetCropTracker()->Clear();
    };
    if (!m_isOfCamera || m_isOfOtherBack || m_isOfOtherModel) dropCrop();
    if (m_isOfCamera)
        m_form.GetControls().modeSettings.AdoptStored(!m_isOfOtherBack && !m_isOfOtherModel);
    else
        m_form.SwitchSetupList(true, true);
    if (!m_isOfOtherBack) return;
    // The camera's own settings may have come back with that of the former back.
    if (!m_isOfCamera) dropCrop();
    description.SetRotation(0);
    description.SetMirror(false);
    if (m_form.GetControls().IsAttached()) m_form.GetControls().ShowOrientation(0, false);
}
