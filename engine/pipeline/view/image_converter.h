// Draws a view of an image on a worker thread. It waits for commands, renders the rectangles that they ask
// for and replies with what is finished. This base holds the command loop and maps between the image's buffer
// (the off-screen side) and the view; a derived class renders.
//
// Queues and owner are not owned. The preview must not change the buffer or the view while a rendering
// runs; the replies tell which part is finished.
#pragma once

#include <optional>

#include "engine/foundation/geometry/xrect.h"
#include "engine/foundation/threads/thread_message.h"

class CBufferHandler;

class CImageConverter {
public:
    CImageConverter() = default;
    virtual ~CImageConverter() = default;
    CImageConverter(const CImageConverter&) = delete;
    CImageConverter& operator=(const CImageConverter&) = delete;

    // Runs until the command to quit.
    virtual void RunLoop();
    virtual CXRect ImageToOffscreenRect(const CXRect& rect) const { return rect.Divided(m_zoom); }
    virtual CXRect OffscreenToImageRect(const CXRect& rect) const { return rect.Scaled(m_zoom); }

    void SetOwner(CBufferHandler* owner) { m_owner = owner; }
    void SetCommandQueue(CThreadMessageQueue* queue) { m_commands = queue; }
    void SetReplyQueue(CThreadMessageQueue* queue) { m_replies = queue; }
    CXRect GetOffscreenRect() const { return m_offscreenRect; }
    CXRect GetImageRect() const { return m_imageRect; }

protected:
    // Renders a rectangle of the view.
    virtual void UpdateRect(const CXRect& rect) {}
    // For a rendering on its way: looks for a new command, replies with it and what is finished so far, and
    // returns whether to stop. A newly requested rectangle is rendered as soon as the present one has
    // stopped.
    bool PollCommand(const CXRect& finished);
    void Reply(ThreadCommand command, const CXRect& rect);

    CThreadMessageQueue* m_commands = nullptr;
    CThreadMessageQueue* m_replies = nullptr;
    double m_zoom = 1.0;
    // The buffer and the view, in pixels of each.
    CXRect m_offscreenRect;
    CXRect m_imageRect;

private:
    void Render(const CXRect& rect);

    CBufferHandler* m_owner = nullptr;
    bool m_quit = false;
    std::optional<CXRect> m_nextRect;
};
