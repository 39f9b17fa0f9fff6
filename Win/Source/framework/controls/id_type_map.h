#pragma once

#include <compare>
#include <cstdint>
#include <map>

#include "Win/Source/framework/controls/dialog_items.h"

// The role of a control as four characters, the first in the highest byte: "ok  ", "canc", "name".
struct IDType {
    constexpr IDType(std::uint32_t number) : value(number) {}
    constexpr IDType(const char (&letters)[5]) {
        for (int i = 0; i < 4; ++i)
            value = value << 8 | static_cast<std::uint8_t>(letters[i]);
    }
    constexpr auto operator<=>(const IDType&) const = default;

    std::uint32_t value = 0;
};

// A second base class of dialogs that name their controls by role, so that shared code works with any
// template. A code that was not registered is taken as the control's number.
//
// SetFocus, GetClientRect and GetWindowRect exist in CWnd too: a dialog that calls them says
// `using CWnd::SetFocus; using CIDTypeMap::SetFocus;`.
class CIDTypeMap {
public:
    virtual ~CIDTypeMap() = default;

    // Registers the dialog's codes with SetID. The dialog calls it before it first uses a code.
    virtual void InitIDTypes() = 0;
    virtual void SetWnd(CWnd* owner) { m_idOwner = owner; }
    // For dialogs whose codes also name values that are not controls.
    virtual void SetValue(IDType code, int value, bool redraw) {}

    void SetID(IDType code, UINT id) { m_ids[code] = id; }
    UINT& GetIDRef(IDType code) { return m_ids[code]; }
    UINT GetID(IDType code) const;
    void RemoveID(IDType code) { m_ids.erase(code); }

    // ---- The functions of dialog_items.h by code

    CWnd* GetItem(const CWnd* dialog, IDType code) const { return DlgItemGet(dialog, GetID(code)); }
    void SetText(CWnd* dialog, IDType code, const CString& text) const {
        DlgItemSetText(dialog, GetID(code), text);
    }
    void SetStdText(CWnd* dialog, IDType code, const std::string& text) const {
        DlgItemSetStdText(dialog, GetID(code), text);
    }
    void SetTextChars(CWnd* dialog, IDType code, const char* text) const {
        DlgItemSetTextChars(dialog, GetID(code), text);
    }
    CString GetText(const CWnd* dialog, IDType code) const { return DlgItemGetText(dialog, GetID(code)); }
    std::string GetStdText(const CWnd* dialog, IDType code) const {
        return DlgItemGetStdText(dialog, GetID(code));
    }
    void SetInt(CWnd* dialog, IDType code, int value) const { DlgItemSetInt(dialog, GetID(code), value); }
    void SetIntText(CWnd* dialog, IDType code, int value) const {
        DlgItemSetIntText(dialog, GetID(code), value);
    }
    int GetInt(const CWnd* dialog, IDType code) const { return DlgItemGetInt(dialog, GetID(code)); }

    void Show(CWnd* dialog, IDType code, bool show) const { DlgItemShow(dialog, GetID(code), show); }
    void Hide(CWnd* dialog, IDType code, bool hide) const { DlgItemHide(dialog, GetID(code), hide); }
    void Enable(CWnd* dialog, IDType code, bool enable) const { DlgItemEnable(dialog, GetID(code), enable); }
    bool IsEnabled(const CWnd* dialog, IDType code) const { return DlgItemIsEnabled(dialog, GetID(code)); }
    CWnd* SetFocus(CWnd* dialog, IDType code) const { return DlgItemSetFocus(dialog, GetID(code)); }
    CRect GetClientRect(const CWnd* dialog, IDType code) const {
        return DlgItemGetClientRect(dialog, GetID(code));
    }
    CRect GetWindowRect(const CWnd* dialog, IDType code) const {
        return DlgItemGetWindowRect(dialog, GetID(code));
    }
    void Flash(CWnd* dialog, IDType code) const { DlgItemFlash(dialog, GetID(code)); }
    void FocusSelectAll(CWnd* dialog, IDType code) const { DlgItemFocusSelectAll(dialog, GetID(code)); }
    void MoveCaretToEnd(CWnd* dialog, IDType code) const { DlgItemMoveCaretToEnd(dialog, GetID(code)); }

    void SetCheck(CWnd* dialog, IDType code, bool check) const {
        DlgItemSetCheck(dialog, GetID(code), check);
    }
    bool GetCheck(const CWnd* dialog, IDType code) const { return DlgItemGetCheck(dialog, GetID(code)); }
    void SetButtonIcon(CWnd* dialog, IDType code, std::uint16_t iconId) const {
        DlgItemSetButtonIcon(dialog, GetID(code), iconId);
    }

    void SelectString(CWnd* dialog, IDType code, const CString& text) const {
        DlgItemSelectString(dialog, GetID(code), text);
    }
    int FindString(const CWnd* dialog, IDType code, const CString& text, bool ignoreCase) const {
        return DlgItemFindString(dialog, GetID(code), text, ignoreCase);
    }
    int SelectMatchingString(CWnd* dialog, IDType code, const CString& text, bool ignoreCase) const {
        return DlgItemSelectMatchingString(dialog, GetID(code), text, ignoreCase);
    }
    CString GetSelectedText(const CWnd* dialog, IDType code) const {
        return DlgItemGetSelectedText(dialog, GetID(code));
    }
    void SetCurSel(CWnd* dialog, IDType code, int index) const {
        DlgItemSetCurSel(dialog, GetID(code), index);
    }
    int GetCurSel(const CWnd* dialog, IDType code) const { return DlgItemGetCurSel(dialog, GetID(code)); }
    int GetCount(const CWnd* dialog, IDType code) const { return DlgItemGetCount(dialog, GetID(code)); }
    void ResetContent(CWnd* dialog, IDType code) const { DlgItemResetContent(dialog, GetID(code)); }
    int AddString(CWnd* dialog, IDType code, const CString& text) const {
        return DlgItemAddString(dialog, GetID(code), text);
    }
    bool EnableComboItem(CWnd* dialog, IDType code, int index, bool enable) const {
        return DlgItemEnableComboItem(dialog, GetID(code), index, enable);
    }

    void SetSliderPos(CWnd* dialog, IDType code, int position) const {
        DlgItemSetSliderPos(dialog, GetID(code), position);
    }
    int GetSliderPos(const CWnd* dialog, IDType code) const {
        return DlgItemGetSliderPos(dialog, GetID(code));
    }
    void SetSpinRangeQuiet(CWnd* dialog, IDType code, int low, int high) const {
        DlgItemSetSpinRange(dialog, GetID(code), low, high);
    }
    void GetSpinRange(const CWnd* dialog, IDType code, int& low, int& high) const {
        DlgItemGetSpinRange(dialog, GetID(code), low, high);
    }
    // Also repaints the arrows when they become usable or useless.
    void SetSpinRange(CWnd* dialog, IDType code, int low, int high) const;

    // ---- The same on the window given to SetWnd

    void SetOwnerItemText(IDType code, const CString& text) const { SetText(m_idOwner, code, text); }
    CString GetOwnerItemText(IDType code) const { return GetText(m_idOwner, code); }
    void SetOwnerItemInt(IDType code, int value) const { SetInt(m_idOwner, code, value); }
    int GetOwnerItemInt(IDType code) const { return GetInt(m_idOwner, code); }
    void SetOwnerItemCheck(IDType code, bool check) const { SetCheck(m_idOwner, code, check); }
    bool GetOwnerItemCheck(IDType code) const { return GetCheck(m_idOwner, code); }

private:
    CWnd* m_idOwner = nullptr;
    std::map<IDType, UINT> m_ids;
};
