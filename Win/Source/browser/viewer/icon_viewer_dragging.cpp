// Dragging thumbnails out of a viewer, and from the Import window into the Thumbnails window.

#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/shell/app.h"

// Lets the user pull images from the import viewer onto the thumbnails viewer by OLE drag and
// drop. BeginDrag offers the path of one icon in the application's own clipboard format, and the
// drop target lets it through only between those two viewers, in that direction. OnDrop then uses
// the path merely as a sign that something was dragged: what gets opened is up to the handler of
// the import viewer, which must still be visible.
bool CIconViewer::HasSelectionToTransfer() const {
    for (std::int32_t index = 0; index < GetIconCount(); ++index) {
        if (m_pThumbnailHandler->MatchesTransferScope(JobScope::kSelected, *GetImage(index))) return true;
    }
    return false;
}

DROPEFFECT CIconViewer::BeginDrag(std::int32_t index) {
    const std::string path = GetIconFileSpec(index).GetFullPath();
    if (path.empty() || (IsImageBankShown() && !HasSelectionToTransfer())) return DROPEFFECT_NONE;
    COleDataSource source;
    source.CacheGlobalData(GetApp()->GetClipboardFormat(), path + '\0');
    return source.DoDragDrop(this, DROPEFFECT_COPY);
}

bool CIconViewer::OnDrop(const COleDataObject& data) {
    const std::optional<std::string> path = data.GetGlobalData(GetApp()->GetClipboardFormat());
    if (!path) return false;
    const CIconViewer* source = GetImportViewer();
    // The data was stored with a closing zero, so its length cannot reveal an empty path, but its
    // first character can.
    if (*path->c_str() && !IsImageBankShown() && source && source->IsWindowVisible() &&
        source->m_pThumbnailHandler)
        source->m_pThumbnailHandler->OpenBankImage(false, source->GetParent());
    return true;
}

bool CIconViewerOleDropTarget::CanAccept(const CWnd* window, const COleDataObject* data) {
    const CWnd* source = COleDataSource::GetDragSource();
    return source && source == CIconViewer::GetImportViewer() && window &&
           window == CIconViewer::GetThumbnailsViewer() &&
           data->IsDataAvailable(GetApp()->GetClipboardFormat());
}

DROPEFFECT CIconViewerOleDropTarget::OnDragOver(CWnd* window, COleDataObject* data, UINT, CPoint) {
    return CanAccept(window, data) ? DROPEFFECT_COPY : DROPEFFECT_NONE;
}

bool CIconViewerOleDropTarget::OnDrop(CWnd* window, COleDataObject* data, DROPEFFECT, CPoint) {
    // Passing CanAccept also proves that the thumbnails viewer is not null, since it equals a
    // window that is not.
    return CanAccept(window, data) && CIconViewer::GetThumbnailsViewer()->OnDrop(*data);
}
