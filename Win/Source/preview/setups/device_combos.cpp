/*
 * Fills the device combos from the frame manager, the scanner and the image data, and keeps or
 * sets the selection. Callers work with the item data more than with the texts: a frame's id in
 * one combo, a flag for what is offered in another. Each fill empties its combo first, so anything
 * worth keeping has to be read before that.
 */
#include "Win/Source/preview/setups/device_combos.h"

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/framework/combo_boxes/combo_functions.h"
#include "Win/Source/preview/form_access.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/frames/frame_manager.h"

namespace {

constexpr int kPreviewBitmap = 489;

void AddItem(CComboBox& combo, const char* text, std::int32_t data) {
    combo.SetItemData(AddComboString(&combo, text), static_cast<std::uintptr_t>(data));
}

}  // namespace

void FillFrameComboBox(CComboBox& combo, bool withCustomize) {
    const int firstFrame = withCustomize ? 2 : 0;
    // Remembered by name, since the rebuilt list may put the frame elsewhere. With "Customize..."
    // the items 0 and 1 are no frames, so a selection there, like none at all (-1), is forgotten
    // and item 2 gets selected below.
    const CString selected = combo.GetCurSel() >= firstFrame ? combo.GetLBText(combo.GetCurSel()) : CString();
    ResetComboContent(&combo);
    if (withCustomize) {
        AddItem(combo, GetLocalizedString("Customize...", 41731), CFrameManager::kEndOfFrames);
        AddItem(combo, kComboSeparator, CFrameManager::kFrameSeparator);
    }
    CFrameManager& frames = GetFrameManager();
    // Another scanner may have been connected since the list was made.
    if (frames.GetScanner()) frames.RebuildFrameList(true);
    for (std::int32_t n = 0; frames.GetCustomFrameId(n) != CFrameManager::kEndOfFrames; ++n) {
        const FrameId id = frames.GetCustomFrameId(n);
        AddItem(combo,
                id == CFrameManager::kFrameSeparator ? kComboSeparator : frames.GetFrameName(id, -1).c_str(),
                id);
    }
    // The search from -1 covers the whole list. If there are no frames, firstFrame lies past the
    // end and the combo is left without a selection.
    const int item = selected.IsEmpty() ? CB_ERR : combo.FindStringExact(-1, selected);
    combo.SetCurSel(item != CB_ERR ? item : firstFrame);
}

int FindFrameComboIndex(const CComboBox& combo, FrameId frameId) {
    // A negative id ends the loop before its first step.
    for (int item = 0; frameId >= 0 && item < combo.GetCount(); ++item)
        if (combo.GetItemData(item) == static_cast<std::uintptr_t>(frameId)) return item;
    return -1;
}

void FillCaptureTypeComboBox(CComboBox& combo) {
    ResetComboContent(&combo);
    AddComboString(&combo, GetLocalizedString("Preview", 41474), kPreviewBitmap);
    AddComboString(&combo, GetLocalizedString("Single Shot", 41475));
    AddComboString(&combo, GetLocalizedString("Multi Shot", 41476));
    AddComboString(&combo, GetLocalizedString("Micro Step", 41477));
    combo.SetCurSel(-1);
}

void FillQualityComboBox(CComboBox* combo) {
    if (!combo || !GetImageData()) return;
    ResetComboContent(combo);
    AddItem(*combo, GetLocalizedString("Quality", 41539), true);
    combo->SetCurSel(0);
    CScannerSCSI* scanner = GetDeviceScanner();
    if (!scanner) return;

    const CImageDescription& description = *GetImageDescription();
    AddItem(*combo, GetLocalizedString("Speed", 41540),
            scanner->ResizeLevelAffectsTake(&description) ||
                GetScannerModel(scanner->GetModel()).protocolClass == kModePageProtocol);
    AddItem(*combo, GetLocalizedString("True resolution", 41541),
            !GetFrameManager().IsReflective(description.GetFrame()) &&
                GetImageData()->GetActiveSource()->GetVariantFlag());
    // The items follow the resize levels from kResizeQuality on: a level two above it means item
    // 2, "True resolution". It is selected only if its item data is not zero; otherwise "Quality"
    // stays.
    const int item = description.GetResizeLevel() - kResizeQuality;
    if (item > 0 && item < combo->GetCount() && combo->GetItemData(item)) combo->SetCurSel(item);
}
