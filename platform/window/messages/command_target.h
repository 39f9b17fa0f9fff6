// Who handles what: commands, notifications and messages are bound to member functions by a table in each
// class, and each class hands on to the table of the class it derives from.
//
//     const MessageMap& CMainFrame::GetMessageMap() const {
//         static const MessageMap map(CMDIFrameWnd::GetMessageMap(), {
//             On::Command(32789, &CMainFrame::OnSetup),
//             On::Update(32789, &CMainFrame::OnUpdateSetup),
//             On::Clicked(2024, &CMainFrame::OnCapture),
//             On::Control(EN_CHANGE, 1007, &CMainFrame::OnChangeHeight),
//             On::Message(1112, &CMainFrame::OnMediaChanged),
//         });
//         return map;
//     }
//
// The usual window messages (WM_SIZE, WM_TIMER, ...) need no entry: override the virtual function of CWnd.
#pragma once

#include <functional>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/window/messages/message.h"
#include "platform/window/object.h"

class CCmdTarget;
class CMenu;

// The state of one command's user interface (a menu item, a status pane, a button), as an update handler sets
// it. A command without an update handler is enabled when somebody handles it.
class CCmdUI {
public:
    virtual ~CCmdUI() = default;

    virtual void Enable(bool on = true);
    // 0 off, 1 on, 2 neither.
    virtual void SetCheck(int check = 1);
    virtual void SetRadio(bool on = true);
    virtual void SetText(const char* text);

    // Asks the target's update handler; without one, disables the item when nobody handles its command.
    // Returns whether there was an update handler.
    bool DoUpdate(CCmdTarget* target, bool disableIfNoHandler);

    UINT m_nID = 0;
    UINT m_nIndex = 0;            // position in the menu or bar
    UINT m_nIndexMax = 0;         // number of items there
    CMenu* m_pMenu = nullptr;     // the menu that holds the item; null for other items
    CMenu* m_pSubMenu = nullptr;  // set when the item opens a popup
    CWnd* m_pOther = nullptr;     // the window that shows the item when it is not in a menu
    bool m_bEnableChanged = false;
    bool m_bContinueRouting = false;
};

// What a command travels for: to be carried out, to bring its item up to date, or to learn whether anybody
// would carry it out.
enum class CommandStep { Execute, Update, Query };

// One line of a message map.
struct MessageMapEntry {
    enum class Kind { Command, Update, Notify, Reflect, ReflectNotify, Message, Registered, Thread };
    // What a handler may want to know; only the fields of its kind are set.
    struct Event {
        UINT id = 0;
        UINT code = 0;
        CCmdUI* update = nullptr;
        NMHDR* notification = nullptr;
        WPARAM wParam = 0;
        LPARAM lParam = 0;
        LRESULT result = 0;
    };

    Kind kind;
    UINT code;   // message number or notification code
    UINT first;  // ids
    UINT last;
    const UINT* registered = nullptr;
    // Returns false when the event shall go on to the next handler.
    std::function<bool(CCmdTarget&, Event&)> handler;
};

class MessageMap {
public:
    MessageMap() = default;
    MessageMap(const MessageMap& base, std::vector<MessageMapEntry> entries)
        : m_base(&base), m_entries(std::move(entries)) {}

    // Offers the event to the fitting entries, this class's first, until one takes it.
    bool Dispatch(CCmdTarget& target, MessageMapEntry::Kind kind, MessageMapEntry::Event& event) const;
    bool Handles(MessageMapEntry::Kind kind, UINT id, UINT code) const;

private:
    const MessageMap* m_base = nullptr;
    std::vector<MessageMapEntry> m_entries;
};

// What receives commands: windows, documents, the application.
class CCmdTarget : public CObject {
public:
    // Sends a command along the route: here to this object's own map; frames, views and documents ask others
    // too. Override it to see every command first. `code` is 0 for a menu command or the notification code of
    // a control; `item` is set for CommandStep::Update only. Returns whether somebody took it.
    virtual bool OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item = nullptr);

    virtual const MessageMap& GetMessageMap() const;
};

// Writes the entries of a message map. Handlers are members of the class that has the map; each may leave out
// trailing arguments, and one that returns bool returns false to let the command go on along the route.
struct On {
    using Entry = MessageMapEntry;
    using Kind = MessageMapEntry::Kind;
    using Event = MessageMapEntry::Event;

    // Menu commands, accelerators and buttons: void OnSetup(UINT id)
    template <class Class, class Result, class... Arguments>
    static Entry Command(UINT id, Result (Class::*handler)(Arguments...)) {
        return CommandRange(id, id, handler);
    }
    template <class Class, class Result, class... Arguments>
    static Entry CommandRange(UINT first, UINT last, Result (Class::*handler)(Arguments...)) {
        return ControlRange(0, first, last, handler);
    }
    // void OnUpdateSetup(CCmdUI* item)
    template <class Class>
    static Entry Update(UINT id, void (Class::*handler)(CCmdUI*)) {
        return UpdateRange(id, id, handler);
    }
    template <class Class>
    static Entry UpdateRange(UINT first, UINT last, void (Class::*handler)(CCmdUI*)) {
        return {Kind::Update, 0, first, last, nullptr, [handler](CCmdTarget& target, Event& event) {
                    (dynamic_cast<Class&>(target).*handler)(event.update);
                    return true;
                }};
    }

    // A child control's WM_COMMAND notification (BN_CLICKED, EN_CHANGE, CBN_SELCHANGE): void OnChange(UINT
    // id)
    template <class Class, class Result, class... Arguments>
    static Entry Clicked(UINT id, Result (Class::*handler)(Arguments...)) {
        return ControlRange(0, id, id, handler);
    }
    template <class Class, class Result, class... Arguments>
    static Entry Control(UINT code, UINT id, Result (Class::*handler)(Arguments...)) {
        return ControlRange(code, id, id, handler);
    }
    template <class Class, class Result, class... Arguments>
    static Entry ControlRange(UINT code, UINT first, UINT last, Result (Class::*handler)(Arguments...)) {
        return {Kind::Command, code, first, last, nullptr, [handler](CCmdTarget& target, Event& event) {
                    return Call(dynamic_cast<Class&>(target), handler, event.id);
                }};
    }

    // A child control's WM_NOTIFY: void OnDelta(NMHDR* notification, LRESULT* result)
    template <class Class, class Result, class... Arguments>
    static Entry Notify(UINT code, UINT id, Result (Class::*handler)(Arguments...)) {
        return NotifyRange(code, id, id, handler);
    }
    template <class Class, class Result, class... Arguments>
    static Entry NotifyRange(UINT code, UINT first, UINT last, Result (Class::*handler)(Arguments...)) {
        return {Kind::Notify, code, first, last, nullptr, [handler](CCmdTarget& target, Event& event) {
                    return Call(dynamic_cast<Class&>(target), handler, event.notification, &event.result);
                }};
    }

    // The control sees its own notification, before its parent does, which sees it only when the handler
    // returns false: bool OnSelChange()
    template <class Class, class Result>
    static Entry Reflect(UINT code, Result (Class::*handler)()) {
        return {Kind::Reflect, code, 0, ~0U, nullptr, [handler](CCmdTarget& target, Event&) {
                    return Call(dynamic_cast<Class&>(target), handler);
                }};
    }
    template <class Class, class Result, class... Arguments>
    static Entry ReflectNotify(UINT code, Result (Class::*handler)(Arguments...)) {
        return {Kind::ReflectNotify, code, 0, ~0U, nullptr, [handler](CCmdTarget& target, Event& event) {
                    return Call(dynamic_cast<Class&>(target), handler, event.notification, &event.result);
                }};
    }

    // Private messages: LRESULT OnMediaChanged(WPARAM wParam, LPARAM lParam); void returns 0.
    template <class Class, class Result, class... Arguments>
    static Entry Message(UINT message, Result (Class::*handler)(Arguments...)) {
        return {Kind::Message, message, 0, ~0U, nullptr, MessageHandler(handler)};
    }
    // A message from RegisterWindowMessage(); the variable is read when a message arrives.
    template <class Class, class Result, class... Arguments>
    static Entry RegisteredMessage(const UINT& message, Result (Class::*handler)(Arguments...)) {
        return {Kind::Registered, 0, 0, ~0U, &message, MessageHandler(handler)};
    }
    // Posted to the application's thread, not to a window.
    template <class Class, class Result, class... Arguments>
    static Entry ThreadMessage(UINT message, Result (Class::*handler)(Arguments...)) {
        return {Kind::Thread, message, 0, ~0U, nullptr, MessageHandler(handler)};
    }

private:
    // Calls the handler with as many of the values as it takes.
    template <class Class, class Result, class... Arguments, class... Values>
    static Result CallWithFirst(Class& target, Result (Class::*handler)(Arguments...), Values... values) {
        static_assert(sizeof...(Arguments) <= sizeof...(Values), "this handler takes too many arguments");
        const auto all = std::make_tuple(values...);
        return [&]<std::size_t... Index>(std::index_sequence<Index...>)->Result {
            return (target.*handler)(std::get<Index>(all)...);
        }
        (std::index_sequence_for<Arguments...>());
    }
    template <class Class, class Result, class... Arguments, class... Values>
    static bool Call(Class& target, Result (Class::*handler)(Arguments...), Values... values) {
        if constexpr (std::is_same_v<Result, bool>) return CallWithFirst(target, handler, values...);
        CallWithFirst(target, handler, values...);
        return true;
    }
    template <class Class, class Result, class... Arguments>
    static std::function<bool(CCmdTarget&, Event&)> MessageHandler(Result (Class::*handler)(Arguments...)) {
        return [handler](CCmdTarget& target, Event& event) {
            Class& object = dynamic_cast<Class&>(target);
            if constexpr (std::is_void_v<Result>)
                CallWithFirst(object, handler, event.wParam, event.lParam);
            else
                event.result =
                    static_cast<LRESULT>(CallWithFirst(object, handler, event.wParam, event.lParam));
            return true;
        };
    }
};
