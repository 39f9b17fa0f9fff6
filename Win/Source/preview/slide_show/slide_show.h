#pragma once

// Steps through the browser's images, by hand or as a slide show. During a show the view covers the screen,
// the main window is hidden, and a small controller has the keyboard. The form's controls own it.

#include <memory>

#include "engine/foundation/streams/file_spec.h"
#include "platform/window/window.h"

class CPreviewWindow;
class CSlideShowController;

class CSlideShow {
public:
    explicit CSlideShow(CPreviewWindow& form);
    ~CSlideShow();

    // The user's wish for the next image in the direction of the arrow key. False when none was shown.
    bool Step(UINT key);
    bool ShowImageAt(std::int32_t index);

    // False, and no question, while a show runs.
    bool AskStartSlideShow(bool backwards);
    void ExitSlideShow();
    // The view covers the screen, also while the show is paused.
    bool IsFullScreen() const { return m_isFullScreen; }
    // Shows the next image now, and from then on after each interval.
    void Play();
    // The same without the first step.
    void Resume();
    void Pause();
    bool IsPlaying() const { return m_isPlaying; }
    void ShowPosition(std::int32_t index, std::int32_t count);
    // False when it is not the show's.
    bool OnTimer(std::uintptr_t id);

private:
    bool Show(std::int32_t index, UINT key, bool carrySettingsOver);
    std::int32_t FindSlideAfterCapture(UINT key) const;
    void EnterSlideShow();

    CPreviewWindow& m_form;
    // It stays, hidden, until the next show: a show ends inside the controller's own handlers.
    std::unique_ptr<CSlideShowController> m_pController;
    // That the show has brought last.
    CFileSpec m_slide;
    bool m_backwards = false;
    bool m_isFullScreen = false;
    bool m_isPlaying = false;
    bool m_isStepping = false;
    bool m_hasHiddenTools = false;
};
