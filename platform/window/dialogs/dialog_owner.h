// The window behind one of Qt's own dialogs, for as long as the dialog runs. It gets the keyboard back
// afterwards, which some desktops would hand to any other window.
#pragma once

#include <QPointer>
#include <QWidget>

#include "platform/window/window.h"

class DialogOwner {
public:
    // Null means the active window.
    explicit DialogOwner(const CWnd* owner);
    ~DialogOwner();
    DialogOwner(const DialogOwner&) = delete;
    DialogOwner& operator=(const DialogOwner&) = delete;

    QWidget* GetWidget() const { return m_widget; }

private:
    const QPointer<QWidget> m_widget;
};
