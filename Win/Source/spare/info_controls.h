/*
 * Adds a text and two colours to whichever control class is the template argument. Each value is
 * an optional, so a value never set differs from an empty text or from black. The setters go
 * through Store, which also asks for a repaint; the getters go through Fetch or Split, which
 * report whether there was a value to hand out. A derived class reads the values back when it
 * paints and chooses its own defaults.
 */
#pragma once

#include <optional>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "platform/window/controls/static.h"

// A short text and two colours that a control keeps for a panel. The getters return false, and leave their
// arguments alone, for what was never set.
template <class Control>
class CInfoHolder : public Control {
public:
    void ResetInfo() {
        m_info = {};
        // The base class depends on the template argument, so Invalidate is found only through
        // "this".
        this->Invalidate();
    }

    // At most 63 bytes are kept; null changes nothing.
    void SetInfoText(const char* text) {
        // An empty text is still stored and makes GetInfoText return true; only ResetInfo takes
        // the text away.
        if (text) Store(m_info.text, CString(text).Left(kMaximumLength));
    }
    bool GetInfoText(CString& text) const { return Fetch(m_info.text, text); }

    void SetFillColor(COLORREF colour) { Store(m_info.fill, colour); }
    void SetFillColor(std::uint8_t red, std::uint8_t green, std::uint8_t blue) {
        SetFillColor(RGB(red, green, blue));
    }
    bool GetFillColor(COLORREF& colour) const { return Fetch(m_info.fill, colour); }
    bool GetFillColor(std::uint8_t& red, std::uint8_t& green, std::uint8_t& blue) const {
        return Split(m_info.fill, red, green, blue);
    }

    void SetSecondColor(COLORREF colour) { Store(m_info.second, colour); }
    void SetSecondColor(std::uint8_t red, std::uint8_t green, std::uint8_t blue) {
        SetSecondColor(RGB(red, green, blue));
    }
    bool GetSecondColor(COLORREF& colour) const { return Fetch(m_info.second, colour); }
    bool GetSecondColor(std::uint8_t& red, std::uint8_t& green, std::uint8_t& blue) const {
        return Split(m_info.second, red, green, blue);
    }

private:
    static constexpr int kMaximumLength = 63;

    template <class Value>
    void Store(std::optional<Value>& field, const Value& value) {
        field = value;
        // Repaints even when the new value equals the old one.
        this->Invalidate();
    }
    template <class Value>
    static bool Fetch(const std::optional<Value>& field, Value& value) {
        if (field) value = *field;
        return field.has_value();
    }
    static bool Split(std::optional<COLORREF> colour, std::uint8_t& red, std::uint8_t& green,
                      std::uint8_t& blue) {
        // Either all three components are written or none, so a caller's defaults never mix with a
        // stored colour.
        if (!colour) return false;
        red = GetRValue(*colour);
        green = GetGValue(*colour);
        blue = GetBValue(*colour);
        return true;
    }

    struct Info {
        std::optional<CString> text;
        std::optional<COLORREF> fill;
        std::optional<COLORREF> second;
    } m_info;
};

// Shows its text on its fill colour.
class CInfoWnd : public CInfoHolder<CStatic> {
protected:
    void OnPaint() override;
};

class CInfoCBox : public CInfoHolder<CThemeComboBox> {};
