/*
 * Fetches camera texts by their enum number from two catalogue groups, shows those of one group as
 * notices and passes those of the other to an optional progress object.
 */
#include "engine/camera/device/camera_texts.h"

#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/threads/progress.h"

std::string GetCameraText(CameraText text, std::int32_t value) {
    return GetCatalogueText(kMessCameraProgress, static_cast<std::int32_t>(text), {std::to_string(value)});
}

void ShowCameraNotice(CameraNotice notice) {
    ShowCatalogueText(kMessCamera, static_cast<std::int32_t>(notice));
}

void StartProgress(CProgress* progress, CameraText text, std::uint32_t steps) {
    // The string is a temporary that lives only until Start returns.
    if (progress) progress->Start(steps, GetCameraText(text).c_str());
}

void SetProgressText(CProgress* progress, CameraText text) {
    if (progress) progress->SetText(GetCameraText(text).c_str());
}

void SetProgressPart(CProgress* progress, double low, double high) {
    if (progress) progress->SetSubRange(low, high);
}

void SetProgressFraction(CProgress* progress, double fraction) {
    if (progress) progress->SetFraction(fraction);
}

void EndProgress(CProgress* progress) {
    if (progress) progress->End();
}

bool IsCancelled(CProgress* progress) {
    // Without a progress object nobody can cancel, so the answer is false.
    return progress && progress->CheckCancel();
}
