// The layer's own side of buttons, shared with the kit of themed buttons.
#pragma once

#include <QIcon>
#include <QPushButton>

#include "platform/window/controls/native_control.h"

class NativeButton : public NativeWindow {
public:
    NativeButton(const CREATESTRUCT& create, QWidget* parent);

    LRESULT Procedure(UINT message, WPARAM wParam, LPARAM lParam) override;
    std::unique_ptr<CWnd> MakeObject() const override;
    void SetText(const CString& text) override;
    void StyleChanged() override;

    UINT Type() const { return m_style & BS_TYPEMASK; }
    bool IsCheckable() const;
    bool IsRadio() const { return Type() == BS_RADIOBUTTON || Type() == BS_AUTORADIOBUTTON; }
    bool IsOwnerDrawn() const { return Type() == BS_OWNERDRAW; }
    bool IsPushLike() const { return !IsCheckable() || m_style & BS_PUSHLIKE; }
    void SetCheck(int check);
    // What a click does before it is reported.
    void Toggle();
    QPushButton& Widget() const { return static_cast<QPushButton&>(*m_widget); }

    struct Picture {
        QIcon icon;
        QSize size;
    };
    // The one for the button's present state.
    const Picture& CurrentPicture() const;

    int m_check = 0;
    HICON m_icon = nullptr;
    Picture m_picture;
    Picture m_activePicture;  // while it is checked or under the mouse; `m_picture` without one
    bool m_flat = false;

private:
    void DrawByProgram();
};
