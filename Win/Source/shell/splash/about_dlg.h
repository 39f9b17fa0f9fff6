#pragma once

#include "platform/window/kits/splash_screen_ex.h"

// The splash window of the program's start, and the About box: a picture with the version and a status line.
// There is at most one. It goes after its time or at the first key or click, and then deletes itself.
class CAboutDlg : public CSplashScreenEx {
public:
    enum class Mode { Splash, About };

    // Replaces the current one. Nothing happens while the program quits.
    static void Open(Mode mode);
    // Null while there is none.
    static CAboutDlg* GetCurrent() { return s_current; }
    // Without fading.
    static void DestroyCurrent();
    // The application offers it every message. True when the message is used up.
    static bool DismissOnInput(const MSG& message);

    Mode GetMode() const { return m_mode; }
    // Paints at once, since start-up runs before the message loop.
    void SetStatusText(const char* text);
    const CString& GetStatusText() const { return m_status; }

protected:
    const MessageMap& GetMessageMap() const override;
    void OnPaint() override;
    void OnTimer(std::uintptr_t id) override;
    void OnDestroy() override;
    void PostNcDestroy() override { delete this; }

private:
    explicit CAboutDlg(Mode mode);
    // Shows the first text file of the application folder, if there is one.
    void OpenReadme();
    void Dismiss();
    void Unregister();
    void ShowNextCredit();
    void ShrinkFormerStatus();

    static inline CAboutDlg* s_current = nullptr;

    const Mode m_mode;
    CString m_version;
    CString m_status;
    // What is left of the line before, which the About box takes away letter by letter.
    CString m_formerStatus;
    bool m_shrinkAtEnd = true;
    CString m_extraLine;
    std::size_t m_nextCredit = 0;
};
