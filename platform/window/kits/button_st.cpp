/*
 * Keeps a button's icons, tip and flatness in its own fields and pushes them all to the native
 * control through ApplyToWindow after a change. Without a native control that does nothing, so
 * PreSubclassWindow applies the fields again and settings made earlier are not lost.
 */
#include "platform/window/kits/button_st.h"

#include "platform/window/controls/native_button.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/resources/resources.h"

bool CButtonST::SetIcon(int in, int out) {
    return SetIcon(in, CSize(), out, CSize());
}

bool CButtonST::SetIcon(int in, CSize inSize, int out, CSize outSize) {
    m_sizeIn = inSize;
    m_sizeOut = outSize;
    // Fails only when a nonzero `in` could not be loaded; an `out` that fails to load just counts
    // as no second icon.
    return SetIcon(in ? LoadIcon(in) : nullptr, out ? LoadIcon(out) : nullptr) && (in == 0 || m_iconIn);
}

bool CButtonST::SetIcon(HICON in, HICON out) {
    m_iconIn = in;
    m_iconOut = out;
    ApplyToWindow();
    return true;
}

void CButtonST::SetTooltipText(const char* text, bool activate) {
    m_tooltip = text;
    ActivateTooltip(activate);
}

void CButtonST::SetTooltipText(int textId, bool activate) {
    SetTooltipText(GetResourceString(textId), activate);
}

void CButtonST::ActivateTooltip(bool activate) {
    m_tooltipActive = activate;
    ApplyToWindow();
}

void CButtonST::SetFlat(bool flat, bool repaint) {
    m_flat = flat;
    ApplyToWindow();
    if (repaint) Invalidate();
}

bool CButtonST::IsCheckBox() const {
    const auto* native = FindControl<NativeButton>(this);
    return native && native->IsCheckable();
}

void CButtonST::SetCheck(int check, bool repaint) {
    // A button without a check state ignores the call.
    if (!IsCheckBox()) return;
    CButton::SetCheck(check);
    if (repaint) Invalidate();
}

void CButtonST::PreSubclassWindow() {
    CButton::PreSubclassWindow();
    ApplyToWindow();
}

void CButtonST::ApplyToWindow() {
    auto* native = FindControl<NativeButton>(this);
    if (!native) return;
    const auto picture = [](HICON icon, CSize size) -> NativeButton::Picture {
        // A zero size stands for the icon's own.
        return {ToQIcon(icon), ToQSize(size == CSize() ? GetIconSize(icon) : size)};
    };
    native->m_icon = m_iconIn;
    // With two icons, `out` is the resting picture and `in` the active one. With `in` alone, it
    // rests and the active picture stays empty.
    native->m_picture = m_iconOut ? picture(m_iconOut, m_sizeOut) : picture(m_iconIn, m_sizeIn);
    native->m_activePicture = m_iconOut ? picture(m_iconIn, m_sizeIn) : NativeButton::Picture();
    native->m_flat = m_flat;
    native->m_widget->setToolTip(m_tooltipActive ? ToQString(m_tooltip.String()) : QString());
    native->m_widget->update();
}

void CXPStyleButtonST::SetThemeHelper(CThemeHelperST* helper, int style) {
    m_helper = helper;
    SetFlat(style != 0, false);
}
