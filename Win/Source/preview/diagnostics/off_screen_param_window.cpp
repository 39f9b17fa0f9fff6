/*
 * Shows the inner state of the preview as text in a diagnostic tool window: rectangles, flags, the
 * image description and the detail view. The free functions at the end are the way in; refreshes
 * and drawing reports pass GetShownWindow first, so a hidden window takes no part. The rectangles
 * of a drawing are handed over and stored, while the other sections read their values anew at each
 * refresh. The toggle buttons work the other way and change flags of the preview itself. One
 * window is made on demand, survives being hidden and lasts until DestroyOffScreenParamWindow.
 */
#include "Win/Source/preview/diagnostics/off_screen_param_window.h"

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/rect_conversion.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/remote/server_dialog.h"
#include "Win/Source/shell/crash/map_file_analyser.h"
#include "Win/Source/tools/detail/detail_view.h"
#include "Win/Source/tools/detail/detail_window.h"
#include "Win/Source/tools/tool_window.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/pipeline/view/image_converter.h"
#include "platform/base/error.h"

namespace {

constexpr UINT kTemplate = 384;

// A rectangle takes six labels in a row, from this one on; a size takes two.
enum Item : UINT {
    // With six labels each, this rectangle fills 1753 to 1758 and the next one begins at 1759. The
    // values must agree with the dialog template.
    kConverterSource = 1753,
    kConverterDestination = 1759,
    kBitmapRect = 1765,
    kUpdateButton = 1771,
    kDrawnSource = 1772,
    kDrawnDestination = 1778,
    kHiresMode = 1784,
    kRedrawButton = 1785,
    kBlitCount = 1786,
    kClientRect = 1788,
    kRefreshCount = 1794,
    kWaitsForHires = 1795,
    kLinesArriving = 1796,
    kHasImage = 1797,
    // The four toggles must stay consecutive, 1798 to 1801, because one CommandRange handles them.
    kToggleWaitsForHires = 1798,
    kToggleHasImage = 1799,
    kToggleLinesArriving = 1800,
    kToggleHiresMode = 1801,
    kInfo = 1802,
    kAlarm = 1803,
    kLastError = 1804,
    kBitmapBytes = 1806,
    kOffScreenSize = 1807,
    kBaseSize = 1809,
    kFullSize = 1811,
    kBitmapValid = 1814,
    kBitmapAddress = 1818,
    kTrackerRect = 1822,
    kWindowRect = 1829,
    kClipBox = 1835,
    kFirstDescriptionField = 1841,
    kSourceKind = 1879,
    kFirstDetailField = 1881,
    kMapFileButton = 1894,
    kNetworkButton = 1961,
    kThreadActive = 2085,
};

// In the order left, top, right, bottom, as ShowEdges takes them. They are listed singly because
// the source's ids have gaps.
constexpr std::array<UINT, 4> kDetailSourceEdges = {1815, 1820, 1821, 1864};
constexpr std::array<UINT, 4> kDetailDestinationEdges = {1865, 1866, 1867, 1868};

const char* YesNo(bool value) {
    return value ? "Yes" : "No";
}

class COffScreenParamWindow : public CToolWindow {
public:
    explicit COffScreenParamWindow(CPreview& view)
        : CToolWindow(view.GetToolManager(), &view, ToolKind::None) {
        Create(kTemplate, nullptr);
        SetProgramIcon(*this);
    }

    // Needs a preview, which the sections use without testing for it. The fields of the detail
    // view keep their last texts while there is no detail window.
    void Refresh() {
        ShowPictures();
        ShowDrawing();
        ShowPreviewFlags();
        ShowDescription();
        if (const TDetailWindow* detail = TDetailWindow::Get()) ShowDetailView(*detail);
    }

    // Stores first, because Refresh shows the members. Drawings made while the window is hidden
    // don't get here, so the count is not that of all drawings.
    void NoteDrawing(const CRect& source, const CRect& destination, const CRect& clipBox) {
        m_source = source;
        m_destination = destination;
        m_clipBox = clipBox;
        ++m_blitCount;
        Refresh();
    }

protected:
    const MessageMap& GetMessageMap() const override {
        static const MessageMap map(
            CToolWindow::GetMessageMap(),
            {
                On::Clicked(kUpdateButton, &COffScreenParamWindow::Refresh),
                On::Clicked(kRedrawButton, &COffScreenParamWindow::OnRedraw),
                On::Clicked(kMapFileButton, &COffScreenParamWindow::OnMapFile),
                On::Clicked(kNetworkButton, &COffScreenParamWindow::OnNetwork),
                On::CommandRange(kToggleWaitsForHires, kToggleHiresMode, &COffScreenParamWindow::OnToggle),
            });
        return map;
    }

private:
    // The order of the list is tied to the ids in the dialog: a text inserted in the middle moves
    // each later one to the next label.
    void ShowTexts(UINT firstId, std::initializer_list<CString> texts) {
        for (const CString& text : texts)
            DlgItemSetText(this, firstId++, text);
    }
    void ShowSize(UINT firstId, CSize size) {
        ShowTexts(firstId, {IntToString(size.cx), IntToString(size.cy)});
    }
    void ShowRect(UINT firstId, const CRect& rect) {
        ShowSize(firstId, rect.Size());
        // Right comes before top here, unlike in ShowEdges. The edges left 10, top 20, right 110,
        // bottom 70 appear as 100, 50, 10, 110, 20, 70, with the size in front.
        ShowTexts(firstId + 2, {IntToString(rect.left), IntToString(rect.right), IntToString(rect.top),
                                IntToString(rect.bottom)});
    }

    void ShowPictures() {
        const CImageDIB& picture = GetPreview()->GetImageDIB();
        ShowRect(kBitmapRect, picture.GetRect());
        DlgItemFormatText(this, kBitmapBytes, "%u", picture.GetTotalBytes());
        // Says only that the rectangle has an area; the address of the bits is shown but not
        // tested.
        SetDlgItemText(kBitmapValid, YesNo(!picture.GetRect().IsRectEmpty()));
        DlgItemFormatText(this, kBitmapAddress, "0x%llx",
                          reinterpret_cast<std::uintptr_t>(picture.GetBits()));
        // Without a converter both rectangles keep the texts of the last refresh.
        if (const CImageConverter* converter = GetPreview()->GetImageConverter()) {
            ShowRect(kConverterSource, ToCRect(converter->GetImageRect()));
            ShowRect(kConverterDestination, ToCRect(converter->GetOffscreenRect()));
        }
    }

    void ShowDrawing() {
        const CPreview& view = *GetPreview();
        ShowRect(kDrawnSource, m_source);
        ShowRect(kDrawnDestination, m_destination);
        ShowRect(kClipBox, m_clipBox);
        ShowSize(kOffScreenSize, view.GetOffScreenRect().Size());
        ShowSize(kBaseSize, view.GetBaseSize());
        ShowSize(kFullSize, view.GetFullSize());
        ShowRect(kClientRect, view.GetClientRect());
        // The position is relative to the parent and only the size comes from the window
        // rectangle, so the values don't change when the whole program window is moved.
        ShowRect(kWindowRect, CRect(GetWindowPosInParent(&view), view.GetWindowRect().Size()));
        ShowRect(kTrackerRect, view.GetCropTracker()->GetRect());
        DlgItemFormatText(this, kLastError, "LastError:%u", GetLastError());
    }

    void ShowPreviewFlags() {
        const CPreview& view = *GetPreview();
        SetDlgItemText(kWaitsForHires, YesNo(view.IsHiresResultAwaited()));
        SetDlgItemText(kHasImage, YesNo(view.HasImage()));
        SetDlgItemText(kLinesArriving, YesNo(view.AreLinesArriving()));
        SetDlgItemText(kHiresMode, YesNo(view.HiresMode()));
        SetDlgItemText(kThreadActive, YesNo(view.IsUpdateThreadAlive()));
        // The alarm is for a hires result that is awaited outside hires mode. Either flag alone
        // can be in order.
        SetDlgItemText(kAlarm, view.IsHiresResultAwaited() && !view.HiresMode() ? "ALARM!" : "");
        // Counted here and not in Refresh, so a click on a toggle raises the number as well.
        DlgItemSetIntText(this, kRefreshCount, ++m_refreshCount);
        DlgItemSetIntText(this, kBlitCount, m_blitCount);
    }

    void ShowDescription() {
        const CImageDescription& image = *GetImageDescription();
        const auto decimal = [](float value) { return FormatCString("%.2f", value); };
        // The description keeps nothing for "PreviewCrop".
        ShowTexts(kFirstDescriptionField, {decimal(image.GetZoom()),
                                           decimal(image.GetCropLeft()),
                                           decimal(image.GetCropTop()),
                                           decimal(image.GetCropRight()),
                                           decimal(image.GetCropBottom()),
                                           GetFrameManager().GetFrameName(image.GetFrame(), -1),
                                           IntToString(image.GetFrameVariant()),
                                           YesNo(image.GetMirror()),
                                           IntToString(image.GetResolution()),
                                           IntToString(static_cast<int>(image.GetCaptureType())),
                                           IntToString(image.GetExposure()),
                                           IntToString(image.GetAperture()),
                                           IntToString(image.GetDescreen()),
                                           YesNo(image.GetMetric()),
                                           "-",
                                           IntToString(image.GetAdaptiveLight()),
                                           YesNo(image.GetStoredFlag()),
                                           IntToString(image.GetRotation()),
                                           IntToString(image.GetResizeLevel()),
                                           IntToString(static_cast<int>(image.GetISO())),
                                           YesNo(image.GetAutoFocus()),
                                           IntToString(image.GetFeederPosition()),
                                           IntToString(image.GetReadVersion())});
        // An opened TIFF is tested first and wins over an active source; any other active source
        // is shown as SCSI.
        SetDlgItemText(kSourceKind, IsTiffSourceActive()                ? "TIFF"
                                    : GetImageData()->GetActiveSource() ? "SCSI"
                                                                        : "Unknown");
    }

    void ShowEdges(std::array<UINT, 4> ids, const CRect& rect) {
        DlgItemFormatText(this, ids[0], "Left:%d", rect.left);
        DlgItemFormatText(this, ids[1], "Top:%d", rect.top);
        DlgItemFormatText(this, ids[2], "Rig:%d", rect.right);
        DlgItemFormatText(this, ids[3], "Bot:%d", rect.bottom);
    }

    void ShowDetailView(const TDetailWindow& window) {
        // Only the first view is shown, even if the window has more.
        const TDetailView& view = window.GetView(0);
        const CRect picture = view.GetPicture().GetRect();
        // Height stands before width here, the reverse of ShowSize.
        ShowTexts(kFirstDetailField, {IntToString(picture.Height()), IntToString(picture.Width()),
                                      YesNo(view.IsMagnifierOn()), IntToString(window.GetZoom())});
        ShowEdges(kDetailSourceEdges, picture);
        ShowEdges(kDetailDestinationEdges, view.ComputeDrawRect());
    }

    // Reverses the flag as the preview has it at the click, not as the label shows it, which may
    // be older. The preview goes on working with the changed flag, so this is more than a change
    // of display.
    void OnToggle(UINT id) {
        CPreview& view = *GetPreview();
        if (id == kToggleWaitsForHires) view.SetWaitHiresResult(!view.IsHiresResultAwaited(), true);
        if (id == kToggleHasImage) view.ExchangeHasImage(!view.HasImage());
        if (id == kToggleLinesArriving) view.SetLinesArriving(!view.AreLinesArriving());
        if (id == kToggleHiresMode) view.SetHiresMode(!view.HiresMode());
        ShowPreviewFlags();
    }
    // Only marks the preview for painting, without erasing the background; the drawing follows
    // with the next paint message.
    void OnRedraw() { GetPreview()->Invalidate(false); }
    void OnNetwork() { ShowRemoteServerDialog(true); }
    void OnMapFile() {
        CMapFileAnaLyser dialog(this);
        DoModalWithAppDisabled(&dialog);
    }

    // From the last NoteDrawing. A plain Refresh shows them again, so they can be older than the
    // values beside them.
    CRect m_source;
    CRect m_destination;
    CRect m_clipBox;
    // Both counts go on after the window was hidden, since the object is kept; a newly made window
    // starts at 0.
    int m_refreshCount = 0;
    int m_blitCount = 0;
};

std::unique_ptr<COffScreenParamWindow> g_pOffScreenParamWindow;

// Null while it is hidden, and once the program quits.
COffScreenParamWindow* GetShownWindow() {
    // The preview is tested too, because a refresh would dereference it.
    return GetPreview() && WindowIsVisible(g_pOffScreenParamWindow.get()) ? g_pOffScreenParamWindow.get()
                                                                          : nullptr;
}

}  // namespace

void ShowOffScreenParamWindow(bool show) {
    // The preview is the parent, so its window has to exist before this one is made.
    if (!GetPreview() || !GetPreview()->m_hWnd) return;
    // Made at the first call, even if that call only asks for hiding.
    if (!g_pOffScreenParamWindow)
        g_pOffScreenParamWindow = std::make_unique<COffScreenParamWindow>(*GetPreview());
    // Filled before it is shown, so that it doesn't appear with the texts from before it was
    // hidden.
    g_pOffScreenParamWindow->Refresh();
    WindowShow(g_pOffScreenParamWindow.get(), show);
}

void DestroyOffScreenParamWindow() {
    g_pOffScreenParamWindow.reset();
}

void RefreshOffScreenParamWindow() {
    if (COffScreenParamWindow* window = GetShownWindow()) window->Refresh();
}

void TraceOffScreenParamRects(CDC* dc, const CRect& source, const CRect& destination) {
    // The clip box is asked for only when the window is shown, so a hidden window costs the
    // drawing no more than the test.
    if (COffScreenParamWindow* window = GetShownWindow())
        window->NoteDrawing(source, destination, GetClipBox(dc));
}

void TraceOffScreenParam(const char* text, int line) {
    RefreshOffScreenParamWindow();
    DlgItemFormatText(GetShownWindow(), kInfo, " %s LineNo:%d", text, line);
}
