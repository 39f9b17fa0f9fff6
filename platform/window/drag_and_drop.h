// Dragging data from one window of the program to another, in a format of its own (a number from
// RegisterWindowMessage). Such a drag never leaves the program; files from the desktop come as WM_DROPFILES.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "platform/window/messages/message.h"

enum DROPEFFECT : UINT { DROPEFFECT_NONE = 0, DROPEFFECT_COPY = 1, DROPEFFECT_MOVE = 2 };

// What is being dragged.
class COleDataObject {
public:
    bool IsDataAvailable(UINT format) const { return m_data.contains(format); }
    std::optional<std::string> GetGlobalData(UINT format) const;

protected:
    std::map<UINT, std::string> m_data;
};

class COleDataSource : public COleDataObject {
public:
    void CacheGlobalData(UINT format, std::string bytes) { m_data[format] = std::move(bytes); }
    // Call it while the primary button is down; returns when that is released, with what the target did. A
    // click without movement is no drag: the result is DROPEFFECT_NONE and the window still gets its
    // WM_LBUTTONUP. Escape and the other button cancel.
    DROPEFFECT DoDragDrop(CWnd* source, UINT allowedEffects = DROPEFFECT_COPY);
    // The window that a drag comes from while it lasts, otherwise null.
    static CWnd* GetDragSource();
};

// Takes the drops for a window and those inside it. Usually a member of that window. Points are in its client
// area, `keys` holds MK_ flags.
class COleDropTarget {
public:
    COleDropTarget() = default;
    virtual ~COleDropTarget() { Revoke(); }
    COleDropTarget(const COleDropTarget&) = delete;
    COleDropTarget& operator=(const COleDropTarget&) = delete;

    // False without a window, and when this or the window is registered already.
    bool Register(CWnd* window);
    void Revoke();

    virtual DROPEFFECT OnDragEnter(CWnd* window, COleDataObject* data, UINT keys, CPoint point) {
        return OnDragOver(window, data, keys, point);
    }
    virtual DROPEFFECT OnDragOver(CWnd* window, COleDataObject* data, UINT keys, CPoint point) {
        return DROPEFFECT_NONE;
    }
    virtual void OnDragLeave(CWnd* window) {}
    virtual bool OnDrop(CWnd* window, COleDataObject* data, DROPEFFECT effect, CPoint point) { return false; }

private:
    HWND m_window = nullptr;
};
