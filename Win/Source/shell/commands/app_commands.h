#pragma once

#include "platform/window/messages/command_target.h"

class CApp;

// The main menu's commands that no window has taken. The application owns the one object and offers it every
// command before its own.
class CAppCommands : public CCmdTarget {
public:
    explicit CAppCommands(CApp& app) : m_app(app) {}

private:
    CApp& m_app;
};
