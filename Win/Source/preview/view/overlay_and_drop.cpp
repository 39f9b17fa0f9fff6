// The overlay, and the files that are dropped on the view.

#include <utility>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/preview/dialogs/small_questions.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/view/overlayer_image.h"
#include "Win/Source/preview/view/preview_ole_drop_target.h"
#include "Win/Source/preview/view/view_companions.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "engine/foundation/application/application_services.h"

namespace {

// The user's last choice for a dropped capture.
bool g_bDropAsOverlay = false;

// The application's format alone is not enough: the drag must also have started in an icon viewer.
// Without a drag source the cast gives null and the answer is no.
bool IsDraggedThumbnail(const COleDataObject* data) {
    return data && GetApp() && data->IsDataAvailable(GetApp()->GetClipboardFormat()) &&
           dynamic_cast<const CIconViewer*>(COleDataSource::GetDragSource());
}

}  // namespace

// ---- The overlay

bool CPreview::HasOverlay() const {
    // The mode can be on while no picture is loaded, so both are needed.
    return m_bOverlayMode && m_pOverlayImage;
}

void CPreview::SetOverlayMode(bool on) {
    m_bOverlayMode = on;
    Invalidate(false);
}

// The value is kept even while no overlay is shown, and only the redraw is left out.
void CPreview::SetOverlayOpacity(std::uint8_t opacity) {
    m_nOverlayOpacity = opacity;
    if (HasOverlay()) Invalidate(false);
}

bool CPreview::LoadOverlay(const CString& path, bool fromPreviewWindow) {
    if (path.IsEmpty()) return false;
    // The former overlay goes before the new one is loaded, so a failed load leaves none. An empty
    // path has returned above and changes nothing.
    m_pOverlayImage.reset();
    auto overlay = std::make_unique<CPreviewOverlayerImage>(*this);
    if (overlay->LoadOrTell(path)) m_pOverlayImage = std::move(overlay);
    const bool loaded = m_pOverlayImage != nullptr;
    // A load from the preview window switches the mode on. Any other load keeps the mode as it
    // was, and a failure switches it off.
    SetOverlayMode(loaded && (fromPreviewWindow || m_bOverlayMode));
    if (fromPreviewWindow && m_pPreviewWindow) m_pPreviewWindow->UpdateOverlayControls();
    return loaded;
}

// ---- Drops

bool CPreview::ExchangeDropAsOverlay(bool overlay) {
    // Sets the remembered choice and returns the former one, so that a caller can put it back.
    return std::exchange(g_bDropAsOverlay, overlay);
}

// Needs m_pPreviewWindow, which both callers check beforehand. The extension is compared without
// regard to case.
bool CPreview::IsListedCapture(const CString& path) const {
    const CThumbnailHandler* browser = m_pPreviewWindow->GetThumbnailHandler();
    return browser && path.Right(4).CompareNoCase(".qvx") == 0 && browser->FindImage(MakeFileSpec(path));
}

// A file that is not a listed capture becomes the overlay without a question. For a listed one the
// user is asked, unless Shift is down: then the remembered choice applies at once. Cancelling
// leaves that choice unchanged.
bool CPreview::AcceptDroppedFile(const CString& path) {
    if (!m_pPreviewWindow || IsAppQuitting() || CBusyLock::IsBusy() || IsModalDialogOpen()) return false;
    if (!IsListedCapture(path)) {
        g_bDropAsOverlay = true;
    } else if (!IsShiftKeyDown()) {
        CDragNDropImage question(this, g_bDropAsOverlay);
        if (DoModalWithAppDisabled(&question) != IDOK) return false;
        g_bDropAsOverlay = !question.ShowsImage();
    }
    if (!g_bDropAsOverlay) return m_pPreviewWindow->ShowImage(MakeFileSpec(path));
    if (!LoadOverlay(path, true)) return false;
    Companions::ShowOverlayPath(path);
    return true;
}

void CPreview::OnDropFiles(const DroppedFiles& files) {
    if (files.paths.empty() || !m_pPreviewWindow || !m_pPreviewWindow->GetCaptureFlow()) return;
    const CString& first = files.paths.front();
    // A capture is a picture of its own, unless the user has it in the browser and wants to compare.
    const bool isOpened = IsQvxFileName(first) && (files.paths.size() > 1 || !IsListedCapture(first));
    // Two captures dropped together are opened, even if the first is listed, while a single listed
    // one goes through the question. If the first file is not a capture, it alone is used and the
    // rest are ignored.
    if (!isOpened)
        AcceptDroppedFile(first);
    else if (!IsAppQuitting() && !CBusyLock::IsBusy() && !IsModalDialogOpen())
        m_pPreviewWindow->OpenFiles(files.paths);
}

// True means that the data came in the application's format, even if the file was then refused or
// the path was empty.
bool CPreview::OnDrop(COleDataObject* data) {
    const auto bytes = data && GetApp() ? data->GetGlobalData(GetApp()->GetClipboardFormat()) : std::nullopt;
    if (!bytes) return false;
    // The path ends at the first zero character, whatever follows it in the block.
    const CString path = bytes->c_str();
    if (!path.IsEmpty()) AcceptDroppedFile(path);
    return true;
}

DROPEFFECT CPreviewOleDropTarget::OnDragOver(CWnd* window, COleDataObject* data, UINT keys, CPoint point) {
    return IsDraggedThumbnail(data) ? DROPEFFECT_COPY : DROPEFFECT_NONE;
}

bool CPreviewOleDropTarget::OnDrop(CWnd* window, COleDataObject* data, DROPEFFECT effect, CPoint point) {
    if (!IsDraggedThumbnail(data)) return false;
    // The view gets the drop only if the thumbnail was not opened there first.
    return Companions::OpenDraggedThumbnail(COleDataSource::GetDragSource()) || m_view.OnDrop(data);
}
