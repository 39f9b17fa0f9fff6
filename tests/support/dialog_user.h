#pragma once

// Works a single dialog as its user would, without the rest of the program. With the environment variable
// CONTACT_SHEET set to a folder, SavePicture writes there.

#include <gmock/gmock.h>

#include <QApplication>
#include <QTest>
#include <QTimer>
#include <functional>

#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/dialogs/dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/native/native_window.h"
#include "platform/window/resources/resources.h"

namespace user {

inline QWidget* WidgetOf(const CWnd& dialog, UINT id) {
    return NativeWindow::WidgetOf(dialog.GetDlgItem(id));
}

inline void Click(CWnd& dialog, UINT id) {
    QWidget* widget = WidgetOf(dialog, id);
    QTest::mouseClick(widget, Qt::LeftButton, {}, QPoint(6, widget->height() / 2));
}

inline void Press(CWnd& dialog, UINT id, Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
    dialog.SetActiveWindow();
    QApplication::processEvents();
    dialog.GetDlgItem(id)->SetFocus();
    QTest::keyClick(WidgetOf(dialog, id), key, modifiers);
}

// An entry of a combo box, as with the mouse.
inline void Choose(CWnd& dialog, UINT id, int index) {
    auto& combo = dynamic_cast<CComboBox&>(*dialog.GetDlgItem(id));
    combo.SetCurSel(index);
    for (const UINT code : {CBN_SELENDOK, CBN_SELCHANGE})
        dialog.SendMessage(WM_COMMAND, MAKEWPARAM(id, code), ToParameter(combo.m_hWnd));
}

inline void SavePicture(QWidget* widget, const char* name) {
    const QString folder = qEnvironmentVariable("CONTACT_SHEET");
    if (!folder.isEmpty()) widget->grab().save(folder + "/" + name + ".png");
}

inline void SavePicture(const CWnd& window, const char* name) {
    SavePicture(NativeWindow::WidgetOf(&window), name);
}

inline void AddResources(std::string_view script) {
    const ResourceFile file{"test.rc", script};
    AddResourceFiles({&file, 1});
}

// Acts on the next modal dialog once it runs; the action must close it.
inline void InNextDialog(std::function<void(CDialog&)> act) {
    QTimer::singleShot(0, [act] {
        for (CWnd* window : CWnd::GetTopLevelWindows()) {
            auto* dialog = dynamic_cast<CDialog*>(window);
            if (!dialog || !dialog->IsInModalLoop()) continue;
            act(*dialog);
            return;
        }
        ADD_FAILURE() << "no dialog runs";
    });
}

// Notes the texts of message boxes and gives all the same answer.
struct Boxes {
    std::vector<std::string> texts;
    int answer = IDOK;
    MessageBoxAnswers answers{[this](const MessageBoxRequest& request) {
        texts.push_back(request.text.String());
        return answer;
    }};
};

}  // namespace user
