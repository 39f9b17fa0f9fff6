#pragma once

// A compact sheet with the pages "Corrections" and "Output size", to be embedded in another window, which
// owns it. It opens on the page that was in front last.

#include "Win/Source/spare/compact_sheet/corrections_page.h"
#include "Win/Source/spare/compact_sheet/output_page.h"

class CControlLiteSheet : public CPropertySheet {
public:
    enum Page { kCorrectionsPage = 0, kOutputPage = 1, kBothPages = 2 };

    explicit CControlLiteSheet(const char* caption = "", CWnd* parent = nullptr, UINT firstPage = 0)
        : CPropertySheet(caption, parent, firstPage) {}
    ~CControlLiteSheet() override;

    bool CreateInRect(const CRect& rect, CWnd* parent);
    void RefreshPages(Page which);
    CCorrectionsPage& GetCorrectionsPage() { return m_corrections; }

    // Both take the number that the control has on the preview window's form.
    static UINT MapOutputPageControlId(UINT id, Page page);
    CWnd* GetPageControl(UINT id, Page page) const;
    bool IsPageButtonControl(const CWnd* control, Page page) const;

protected:
    void OnDestroy() override;

private:
    void RestoreActivePage();

    CCorrectionsPage m_corrections;
    COutputPage m_output;
};
