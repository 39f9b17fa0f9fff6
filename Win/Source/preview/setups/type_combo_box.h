#pragma once

// The form's Type combo. It lists what a camera can capture, or the frames of a film scanner's holder.

#include <cstdint>

#include "Win/Source/framework/combo_boxes/setup_combo_box.h"

class CCamera;
enum class CaptureType : std::int32_t;
enum FrameId : std::int32_t;

class CTypeComboBox : public CFrameComboBox {
public:
    // Nothing is selected afterwards.
    void ListCaptureTypes();
    // Disables the capture types that the camera can't take; null can take all.
    void OfferCaptureTypes(CCamera* camera);
    void ListFrames();
    bool ListsCaptureTypes() const { return m_listsCaptureTypes; }

    // --- Among capture types. "Preview", the first, is a single shot into the temporary file. ---

    void ShowCaptureType(CaptureType type, bool temporary);
    CaptureType GetCaptureType() const { return GetCaptureTypeAt(GetCurSel()); }
    bool IsTemporaryCapture() const;

    // --- Among frames. "Customize...", the first, is a command. ---

    // Selects none for a frame that the scanner doesn't have.
    void ShowFrame(FrameId frameId);
    FrameId GetFrame() const;
    bool IsCustomizeSelected() const;

    // --- The user's choice ---

    // False, with the last accepted item back, for an item that names neither a type nor a frame.
    bool CheckChoice();
    void AcceptChoice() { m_nLastTypeSelection = GetCurSel(); }

private:
    static CaptureType GetCaptureTypeAt(int item);

    bool m_listsCaptureTypes = false;
    int m_nLastTypeSelection = -1;
};
