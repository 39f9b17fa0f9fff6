#pragma once

// The two lists of a properties window. Each belongs to its page, and sends its commands to that window.

#include <string>
#include <vector>

#include "platform/window/controls/list_box.h"

class CImageSetting;
class CQvxInfoWindow;
class CRawImageFile;

// Draws striped rows, which hold no data of their own.
class CInfoListBox : public CListBox {
public:
    explicit CInfoListBox(CQvxInfoWindow& owner) : m_owner(owner) {}

    // -1 when none is selected.
    int GetFirstSelected() const;

    void DrawItem(DRAWITEMSTRUCT* item) override;
    void MeasureItem(MEASUREITEMSTRUCT* item) override;

protected:
    static constexpr int kRowHeight = 18;

    // No row is selected afterwards.
    void SetRowCount(int count);
    virtual void DrawRow(CDC& dc, int row, const CRect& rect) = 0;
    void OnKeyDown(UINT key, UINT repeatCount, UINT flags) override;

    CQvxInfoWindow& m_owner;
};

class CKeywordList : public CInfoListBox {
public:
    using CInfoListBox::CInfoListBox;

    const std::vector<std::string>& GetKeywords() const { return m_keywords; }
    // The same keywords again keep their selection.
    void SetKeywords(std::vector<std::string> keywords);
    void Add(const std::string& keyword);
    void DeleteSelected();

private:
    void DrawRow(CDC& dc, int row, const CRect& rect) override;

    std::vector<std::string> m_keywords;
};

// A row for each stored setting of the owner's file.
class CSettingsList : public CInfoListBox {
public:
    using CInfoListBox::CInfoListBox;

    // Keeps the selection while the number of settings stays.
    void Refill();
    // As the only selected one, and in view.
    void SelectRow(int row);

private:
    void DrawRow(CDC& dc, int row, const CRect& rect) override;
    void OnKeyDown(UINT key, UINT repeatCount, UINT flags) override;
};
