// Lists the connected scanner's frames. The user ticks those that the Frame lists show, and makes and changes
// custom frames; every change is stored at once. The application owns it.
#pragma once

#include <vector>

#include "Win/Source/setups/forms/table_window.h"

struct FrameFormat;
struct HolderAperture;
enum FrameId : std::int32_t;

class CFrameWindow : public CTableWindow {
public:
    using CTableWindow::CTableWindow;

    // Reads the frames again and selects one.
    void ShowFrame(FrameId frameId);

    bool OnInitDialog() override;
    // Return applies the sizes.
    bool HandleKeyDown(MSG* message) override;

protected:
    const MessageMap& GetMessageMap() const override;
    void DoDataExchange(CDataExchange* exchange) override;
    // What was typed counts, unless Escape closes the window.
    void OnClose() override;

private:
    // kNoFrame and null for none.
    FrameId GetSelectedId() const;
    const FrameFormat* GetSelectedFrame() const;
    // Null also while a command runs, which may be scanning with the frame.
    const FrameFormat* GetFrameToChange() const;
    void ShowSelection();
    CString GetSizeTexts() const;
    // Tells the user what is wrong with it.
    static bool CheckName(const CString& name, FrameId ownId);
    static bool MeasureHolder(std::vector<HolderAperture>& apertures);
    // Stores the frames and brings the form into line.
    void PublishChange(FrameId frameToSelect);

    void OnItemChanged(NMHDR* notification);
    void OnTicksChanged();
    void OnApply();
    // False when a number is outside the limits, which the user is told.
    bool Apply();
    void OnNew();
    void OnRename();
    void OnSplit();
    void OnDelete();

    // In centimetres.
    double m_offset = 0;
    double m_width = 0;
    double m_length = 0;
    CString m_shownSizes;
    CString m_lastName;
    bool m_filling = false;
};
