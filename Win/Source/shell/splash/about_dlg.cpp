/*
 * Shows the splash window and the About box, and runs both by timers. Open makes the window,
 * records it as the current one and starts the display timer; at the first tick the splash goes,
 * while the About box puts up one credit per tick and goes when they run out. There a new line
 * waits until the shrink timer has used up the one before. Time, key and click all end in Dismiss,
 * which detaches the window at once and leaves its destruction to the message loop.
 */
#include "Win/Source/shell/splash/about_dlg.h"

#include "Win/Cross/Source/files/file_fetcher.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/service/device_identification.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/path.h"
#include "platform/base/process.h"
#include "platform/window/drawing/look.h"
#include "platform/window/drawing/window_dc.h"

namespace {

constexpr int kPicture = 430;
constexpr UINT kCommandReadme = 1112;
constexpr COLORREF kTransparent = RGB(255, 0, 255);
constexpr COLORREF kExtraLineColour = RGB(240, 120, 110);
constexpr std::uintptr_t kDisplayTimer = 1;
constexpr std::uintptr_t kShrinkTimer = 2;
constexpr UINT kSplashMilliseconds = 2000;
constexpr UINT kCreditMilliseconds = 5000;
constexpr UINT kShrinkMilliseconds = 40;
constexpr int kFadeMilliseconds = 500;

constexpr CRect kNameRect(28, 272, 422, 316);
constexpr CRect kExtraRect(28, 322, 422, 340);
constexpr CRect kStatusRect(28, 342, 422, 360);

// Who made it, what for, and with what.
constexpr const char* kCredits[] = {
    "Made by Korvelunde Ltd",
    "Scanner and camera control",
    "Raw processing",
    "Colour management",
    "User interface",

    "For Rolvenfax film scanners",
    "and digital camera backs",
    "With thanks to the photographers",
    "who tested it",

    "Built with Qt and Little CMS,",
    "libtiff, libjpeg, libpng and zlib",
    "Thank you for using LumiVista",
};

void DrawLine(CDC& dc, const CString& text, CRect place, COLORREF colour, std::uint32_t alignment = DT_LEFT) {
    dc.SetTextColor(colour);
    dc.DrawText(text, &place, alignment | DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX | DT_END_ELLIPSIS);
}

// UTF-8 marks the bytes of a character after its first with the top bits 10: é is C3 A9, and A9 &
// C0 gives 80.
bool IsContinuationByte(char byte) {
    return (byte & 0xC0) == 0x80;
}

}  // namespace

CAboutDlg::CAboutDlg(Mode mode)
    : m_mode(mode), m_version(GetApp()->GetVersionText()), m_extraLine(GetScanCountText()) {
    if (mode == Mode::About) m_status = GetApp()->GetDeviceIdentification(false);
}

void CAboutDlg::Open(Mode mode) {
    // Comes before the test for quitting, so an open window goes even when no new one may follow.
    DestroyCurrent();
    if (IsAppQuitting()) return;
    auto* window = new CAboutDlg(mode);
    if (!window->Create(AfxGetMainWnd())) return;
    s_current = window;
    if (!window->SetBitmap(kPicture, kTransparent)) return DestroyCurrent();
    // Without a title of its own it has the main window's, and KDE calls the second one "LumiVista <2>".
    window->SetWindowText((mode == Mode::About ? "About " : "Starting ") + GetProductName());
    window->SetFadeTime(kFadeMilliseconds);
    window->SetWindowPos(&wndTopMost, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    window->Show();
    window->SetTimer(kDisplayTimer, mode == Mode::About ? kCreditMilliseconds : kSplashMilliseconds);
}

const MessageMap& CAboutDlg::GetMessageMap() const {
    static const MessageMap map(CSplashScreenEx::GetMessageMap(),
                                {On::Command(kCommandReadme, &CAboutDlg::OpenReadme)});
    return map;
}

void CAboutDlg::OpenReadme() {
    CFileFetcher texts(GetApplicationFolder().String(), {"txt"}, 0);
    const auto& files = texts.FetchFiles();
    if (!files.empty()) StartProgram("WordPad", {HostPath(files.front())});
}

// --- Its end ---

void CAboutDlg::DestroyCurrent() {
    // OnDestroy clears s_current on the way, and PostNcDestroy then deletes the object.
    if (s_current) s_current->DestroyWindow();
}

bool CAboutDlg::DismissOnInput(const MSG& message) {
    const bool isKey = message.message == WM_KEYDOWN || message.message == WM_SYSKEYDOWN;
    const bool isClick = message.message == WM_LBUTTONDOWN || message.message == WM_RBUTTONDOWN ||
                         message.message == WM_MBUTTONDOWN;
    if (!s_current || !(isKey || isClick)) return false;
    // Whoever begins to work beside the splash window does not lose the first click.
    const bool usesIt = message.hwnd == s_current->m_hWnd || (isKey && s_current->m_mode == Mode::About);
    // Clears s_current, so usesIt has to be worked out before. A click on the main window closes
    // the splash but returns false, and so still does its work there.
    s_current->Dismiss();
    return usesIt;
}

// The object lives on until the message loop closes the window.
void CAboutDlg::Dismiss() {
    // Once unregistered, the window is no longer met by a later Open or ShowStartupStatus. Closing
    // by a posted message lets OnTimer, which calls this, return before the object is deleted.
    Unregister();
    KillTimer(kDisplayTimer);
    Hide();
    PostMessage(WM_CLOSE);
}

void CAboutDlg::Unregister() {
    // A dismissed window may be destroyed after Open has recorded a new one, which must stay
    // registered.
    if (s_current == this) s_current = nullptr;
}

void CAboutDlg::OnDestroy() {
    Unregister();
    CSplashScreenEx::OnDestroy();
}

// --- Its texts ---

void ShowStartupStatus(const char* text) {
    CAboutDlg* window = CAboutDlg::GetCurrent();
    if (window && window->GetMode() == CAboutDlg::Mode::Splash) window->SetStatusText(text);
}

void CAboutDlg::SetStatusText(const char* text) {
    if (m_mode == Mode::About && !m_status.IsEmpty()) {
        m_formerStatus = m_status;
        SetTimer(kShrinkTimer, kShrinkMilliseconds);
    }
    m_status = text;
    RedrawWindow(&kStatusRect);
}

// With twelve credits at 5000 ms each, the last appears after 60 seconds and the tick at 65
// seconds closes the box.
void CAboutDlg::OnTimer(std::uintptr_t id) {
    if (id == kShrinkTimer)
        ShrinkFormerStatus();
    else if (m_mode == Mode::About && m_nextCredit < std::size(kCredits))
        ShowNextCredit();
    else
        Dismiss();
}

void CAboutDlg::ShowNextCredit() {
    SetStatusText(kCredits[m_nextCredit++]);
}

// A character goes at the end and at the beginning in turn.
void CAboutDlg::ShrinkFormerStatus() {
    // From "Raw" first the w goes, then the R, then the a. At 40 ms a character, a line of 14 is
    // gone after 560 ms, well before the next credit.
    std::string text = m_formerStatus.String();
    std::size_t first = m_shrinkAtEnd && !text.empty() ? text.size() - 1 : 0;
    // A cut inside a character would leave broken UTF-8: step back to its first byte, then erase
    // that and the continuation bytes that move up into its place.
    while (first > 0 && IsContinuationByte(text[first]))
        --first;
    do
        text.erase(first, 1);
    while (first < text.size() && IsContinuationByte(text[first]));
    m_shrinkAtEnd = !m_shrinkAtEnd;
    m_formerStatus = text;
    if (text.empty()) KillTimer(kShrinkTimer);
    InvalidateRect(&kStatusRect);
}

void CAboutDlg::OnPaint() {
    CPaintDC dc(this);
    dc.DrawBitmap(CPoint(), &GetBitmap());
    dc.SetBkMode(TRANSPARENT);
    CFont large;
    large.CreatePointFont(240, "Arial");
    dc.SelectObject(&large);
    DrawLine(dc, GetProductName(), kNameRect, Look::kText);

    // Also takes the large font out of the device context, since that font is destroyed before dc,
    // and sets the font in which the version is measured below.
    dc.SelectStockObject(DEFAULT_GUI_FONT);
    DrawLine(dc, m_extraLine, kExtraRect, kExtraLineColour);
    DrawLine(dc, m_version, kStatusRect, Look::kTextDisabled, DT_RIGHT);
    CRect status = kStatusRect;
    status.right -= dc.GetTextExtent(m_version + "  ").cx;
    DrawLine(dc, m_formerStatus.IsEmpty() ? m_status : m_formerStatus, status, Look::kText);
}
