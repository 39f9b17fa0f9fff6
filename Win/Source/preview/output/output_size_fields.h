#pragma once

// The form's "Output Size" group: how large the saved image will be, in the user's unit. What is typed counts
// when the field is left, or shortly after the last key. The form's controls own it.

#include <array>
#include <optional>

#include "Win/Source/preview/dpi_combo.h"
#include "Win/Source/preview/output/edit_up_down_arrow.h"

class CImageDescription;
class CPreviewWindow;

// Width and height are those of the image as it is shown, after the rotation.
enum class OutputField { Height, Width, Zoom, Resolution };

constexpr int kLowestResolution = 30;

class COutputSizeFields {
public:
    explicit COutputSizeFields(CPreviewWindow& form);
    void Attach();

    // Both false when it is meant for somebody else.
    bool OnNotification(UINT id, UINT code);
    bool OnTimer(std::uintptr_t id);
    // False when that changes nothing.
    bool CommitPendingEdit();
    // Whether a field has another text than was shown, which isn't committed yet.
    bool HasTypedText();
    // The field shows what it did before. False when nothing was typed.
    bool DropTypedText();
    // For work during which the user types on. The number counts for no picture before the end of the scope,
    // when it may be whole.
    class TypedTextHold {
    public:
        explicit TypedTextHold(COutputSizeFields& fields) : m_fields(fields) { fields.HoldTypedText(); }
        ~TypedTextHold() { m_fields.ReleaseTypedText(); }
        TypedTextHold(const TypedTextHold&) = delete;
        TypedTextHold& operator=(const TypedTextHold&) = delete;

    private:
        COutputSizeFields& m_fields;
    };
    // Null when there is none.
    const CWnd* GetHeldField();

    // --- Showing (output_size_fields.cpp) ---

    // A field that the user is typing into keeps its text: this is also called when a picture or a part of it
    // has arrived.
    void UpdateOutputSize();
    void FillResolutionCombo();
    // For other settings: both, and the units. Drops what was typed and is not yet committed.
    void Refresh();
    // What the field showed before the user touched it.
    const CString& GetShownText(OutputField field) const { return m_shown[static_cast<std::size_t>(field)]; }
    const CDPICombo& GetResolutionCombo() const { return m_resolution; }

    // --- Changing (output_size_commits.cpp). Values beyond the limits are told to the user. ---

    // As if it had been typed into the field.
    void Commit(OutputField field, const CString& text);
    void CommitZoom(float percent);
    // The combo's selected item.
    void CommitChosenResolution();
    // False when the zoom was more than the source can deliver.
    bool ClampZoomToSource();

private:
    void ShowNewZoom();
    enum class Unit { Centimetres = 0, Inches = 1, Pixels = 2 };
    static Unit GetUnit();
    // At the current resolution.
    static float ToCentimetres(float length);
    static float ReadLength(const CString& text);
    // The smallest change of a width or height that the fields show.
    static float GetLengthStep() { return GetUnit() == Unit::Pixels ? 1 : 0.01f; }

    CWnd& GetControl(OutputField field);
    void ScheduleEditCommit(OutputField field);
    void CancelEditCommit();
    void CommitTyped(OutputField field);
    void HoldTypedText();
    void ReleaseTypedText();
    void CommitStep(OutputField field, float number);
    bool IsHalfTyped(OutputField field);
    void Show(OutputField field, const CString& text);
    void ShowLengths(const CImageDescription& description);
    bool IsBeforeFirstCapture() const;
    // The image's description with a crop in any case. Before a camera's first picture it is the sensor's.
    CImageDescription DescribeOutput() const;
    // True when it shows another zoom than before.
    bool ShowZoom();
    void ShowResolution();

    void CommitLength(OutputField field, float length);
    void CommitResolution(const CString& text);
    void SetResolution(int resolution);
    void ShowLimitMessage(const CString& text);

    CPreviewWindow& m_form;
    CEditUpDownArrow m_width;
    CEditUpDownArrow m_height;
    CEditUpDownArrow m_zoom;
    CDPICombo m_resolution;

    std::array<CString, 4> m_shown;
    float m_shownZoom = 0;
    // By the last original that had no room for more.
    float m_limitedZoom = 0;
    std::optional<OutputField> m_nPendingEdit;
    bool m_isTextHeld = false;
    // Counts already, but more digits may follow. So its text stays as it is.
    std::optional<OutputField> m_typedField;
    // The program writes the fields.
    bool m_bUpdatingControls = false;
    bool m_bFillingResolutions = false;
    // A message box takes the focus, which would commit the field once more.
    bool m_bCommitting = false;
};
