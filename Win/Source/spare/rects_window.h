#pragma once

#include <vector>

#include "Win/Cross/Source/windows/region_pc.h"
#include "Win/Source/framework/dialogs/theme_dialog.h"
#include "platform/window/frames/view.h"

// Shows regions as coloured shapes with a legend, for a developer who wants to see a crop or a mask. For the
// main thread.

struct RegionEntry {
    // Keeps the region's shape, which a copy of the region would not. Labels are cut to 255 bytes.
    RegionEntry(const CRegionPC& source, COLORREF fill, const char* text);

    std::shared_ptr<const CRgn> region;
    COLORREF colour;
    CString label;
};

// The first entry lies on top.
class CRectsViewer : public CView {
public:
    CRectsViewer() { m_bAutoDelete = false; }

    void AddRegion(const CRegionPC& region, COLORREF colour, const char* label);
    void AddRect(const CRect& rect, COLORREF colour, const char* label) {
        AddRegion(CRegionPC(rect), colour, label);
    }
    // The first entry with that shape and colour.
    void RemoveRegion(const CRegionPC& region, COLORREF colour);
    void RemoveRect(const CRect& rect, COLORREF colour) { RemoveRegion(CRegionPC(rect), colour); }
    void SetRegions(std::vector<RegionEntry> entries);
    void ClearRegions() { SetRegions({}); }

    void OnDraw(CDC* dc) override;

private:
    void DrawLegend(CDC& dc) const;

    std::vector<RegionEntry> m_entries;
};

class CRectsWindow : public CThemeDialog {
public:
    CRectsViewer& GetViewer() { return m_viewer; }
    bool OnInitDialog() override;

protected:
    void OnSize(UINT type, int width, int height) override;

private:
    CRectsViewer m_viewer;
};

// The one window, made on first use and kept until the process ends.
CRectsWindow* GetRectsWindow();
void ShowRectsWindow();
void HideRectsWindow();
void ShowRegions(std::vector<RegionEntry> entries);
void ClearRegions();
void AddRegion(const CRegionPC& region, COLORREF colour, const char* label = nullptr);
void AddRect(const CRect& rect, COLORREF colour, const char* label = nullptr);
void RemoveRegion(const CRegionPC& region, COLORREF colour);
void RemoveRect(const CRect& rect, COLORREF colour);
