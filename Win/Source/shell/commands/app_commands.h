#pragma once

#include "platform/window/messages/command_target.h"

class CApp;
class CPreviewWindow;

// A command that needs nothing but the preview window. Without that window, while the program quits, and
// while a dialog or a device command runs, it is disabled.
struct FormCommand {
    UINT id;
    void (*run)(CPreviewWindow& form);
    // Null for always, and for never.
    bool (*isEnabled)(CPreviewWindow& form) = nullptr;
    bool (*isChecked)(CPreviewWindow& form) = nullptr;
};

// Null when it is none of these (form_commands.cpp).
const FormCommand* FindFormCommand(UINT id);

// The main menu's commands that no window has taken. The application owns the one object and offers it every
// command before its own.
class CAppCommands : public CCmdTarget {
public:
    explicit CAppCommands(CApp& app) : m_app(app) {}

    bool OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item = nullptr) override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    // For what would disturb a device at work.
    void EnableIfFree(CCmdUI* item);
    void OnUpdateHideTools(CCmdUI* item);
    void OnHideTools();
    void OnRearrangeAll();
    void OnRaiseImportWindow();
    void OnRaiseInfoWindow(UINT id);
    void OnUpdatePageSetup(CCmdUI* item);
    void OnPageSetup();
    void OnUpdateApplyPreset(CCmdUI* item);
    void OnApplyPreset(UINT id);
    void OnAbout();

    CApp& m_app;
};
