/*
 * Lays out one to four magnifying views in a row, passes changes of the image on to those shown,
 * and ties them to the picker in the preview. Selecting a view makes it active and switches to the
 * picker tool; SetPickPosition then moves that view's point, FinishPick renders it, and
 * OnViewRendered goes back to the crop tool. All four views exist as long as the window does, and
 * m_viewCount says how many are shown. SetupControls measures the dialog template first, and the
 * layout and size limits build on those measures.
 */
#include "Win/Source/tools/detail/detail_window.h"

#include <algorithm>

#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "Win/Source/tools/detail/detail_view.h"

namespace {

enum Item : UINT {
    kRemoveButton = 304,
    kAddButton = 305,
    // The views' items are numbered in a row, as are the labels from kFirstLabel on: view 3 is
    // item 1702 and its label 1717.
    kFirstView = 1699,
    kZoomInButton = 1704,
    kZoomOutButton = 1705,
    kZoomText = 1706,
    kMagnifierBox = 1707,
    kFirstHoldBox = 1710,
    kLastHoldBox = 1713,
    kFirstLabel = 1714,
};
// By view index. The numbers don't follow the order of the views, so a box must be looked up here
// and not computed from kFirstHoldBox.
constexpr std::array<UINT, TDetailWindow::kMaxViews> kHoldBoxes = {1713, 1712, 1710, 1711};

constexpr int kIconHeld = 413;
constexpr int kIconNotHeld = 414;
constexpr int kIconMagnifier = 367;
// Control and icon.
constexpr std::pair<UINT, int> kButtonIcons[] = {
    {kRemoveButton, 366}, {kAddButton, 365}, {kZoomOutButton, 153}, {kZoomInButton, 152}};

// The zoom buttons double or halve, which gives 100, 200 and 400. SetZoom refuses the 50 or 800
// beyond them.
constexpr int kLowestZoom = 100;
constexpr int kHighestZoom = 400;
constexpr CSize kSmallestView(80, 80);
constexpr CSize kLargestView(300, 300);

constexpr char kIniSection[] = "DetailWindow";
constexpr char kIniViewCount[] = "NoofViews";

int ReadViewCount() {
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    const int count = file.Load() ? file.GetInt(kIniSection, kIniViewCount, 1) : 1;
    // The file may hold any number. The count selects array elements and LayoutViews divides by
    // it, so 0 becomes 1 and 9 becomes 4.
    return std::clamp(count, 1, TDetailWindow::kMaxViews);
}

void WriteViewCount(int count) {
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    if (file.Load()) file.SetInt(kIniSection, kIniViewCount, count);
}

}  // namespace

TDetailWindow::TDetailWindow(CToolManager* toolManager, CPreview* preview, ToolKind kind)
    : CToolWindow(toolManager, preview, kind) {
    // These have no windows yet; SetupControls attaches them to the dialog's items.
    for (int index = 0; index < kMaxViews; ++index)
        m_views[index] = std::make_unique<TDetailView>(*this, index);
}

TDetailWindow::~TDetailWindow() {
    // Done here, while the views and this class's overrides still exist. From the base's
    // destructor OnDestroy below would no longer be reached, and the view count would not be
    // stored.
    DestroyWindow();
}

TDetailWindow* TDetailWindow::Get() {
    return FindToolWindow<TDetailWindow>(ToolWindowId::Detail);
}

const MessageMap& TDetailWindow::GetMessageMap() const {
    static const MessageMap map(
        CToolWindow::GetMessageMap(),
        {
            On::Clicked(kAddButton, &TDetailWindow::AddView),
            On::Clicked(kRemoveButton, &TDetailWindow::RemoveView),
            On::Clicked(kZoomInButton, &TDetailWindow::OnZoomIn),
            On::Clicked(kZoomOutButton, &TDetailWindow::OnZoomOut),
            On::Clicked(kMagnifierBox, &TDetailWindow::OnMagnifierToggled),
            On::CommandRange(kFirstHoldBox, kLastHoldBox, &TDetailWindow::OnHoldClicked),
        });
    return map;
}

// --- Start and end ---

bool TDetailWindow::OnInitDialog() {
    const bool result = CToolWindow::OnInitDialog();
    SetupControls();
    if (GetToolManager()) {
        // The base Target is private, so the conversion has to happen inside this class;
        // std::make_unique could not do it.
        Target* const target = this;
        GetToolManager()->SetHandler(Tool::DetailPicker, std::make_unique<CPreviewPickToolHandler>(
                                                             GetPreview(), LoadCursor(IDC_ARROW), target));
    }
    // Before the stored size is restored, which is that of so many views.
    SetViewCount(ReadViewCount());
    return result;
}

void TDetailWindow::SetupControls() {
    for (int index = 0; index < kMaxViews; ++index) {
        m_views[index]->SubclassDlgItem(kFirstView + index, this);
        m_holdBoxes[index].SubclassDlgItem(kHoldBoxes[index], this);
        m_holdBoxes[index].SetIcon(kIconHeld, kIconNotHeld);
        m_holdBoxes[index].SetTooltipText(m_holdBoxes[index].GetWindowText());
    }
    for (std::size_t index = 0; index < m_buttons.size(); ++index) {
        // The buttons take the order of kButtonIcons, so both arrays need the same length.
        m_buttons[index].SubclassDlgItem(kButtonIcons[index].first, this);
        m_buttons[index].SetIcon(kButtonIcons[index].second);
        m_buttons[index].SetTooltipText(m_buttons[index].GetWindowText());
    }
    m_magnifierBox.SubclassDlgItem(kMagnifierBox, this);
    m_magnifierBox.SetIcon(kIconMagnifier);
    m_magnifierBox.SetTooltipText(m_magnifierBox.GetWindowText());

    // Measured before anything is moved, since LayoutViews would change these places. A first view
    // that ends at 110 and a second that begins at 118 give a gap of 8.
    const CRect first = GetPlace(GetView(0));
    m_viewOrigin = first.TopLeft();
    m_viewGap = GetPlace(GetView(1)).left - first.right;
    // Until this is set it is 0, by which OnSize and OnGetMinMaxInfo know that the controls are
    // not ready.
    m_footerHeight = GetClientRect().bottom - first.bottom;
}

// A picker without its window would only keep the mouse from the crop.
void TDetailWindow::OnShowWindow(bool show, UINT status) {
    CToolWindow::OnShowWindow(show, status);
    CToolManager* tools = GetApp()->GetToolManager();
    if (show || !tools || tools->GetActiveTool() != Tool::DetailPicker) return;
    tools->SelectTool(Tool::Crop);
    RestoreAndDeselectAll();
}

void TDetailWindow::OnDestroy() {
    WriteViewCount(m_viewCount);
    CToolWindow::OnDestroy();
}

// --- All views ---

std::span<const std::unique_ptr<TDetailView>> TDetailWindow::GetShownViews() const {
    // Hidden views get none of the calls below. RemoveView resets a view before it is hidden, so
    // it holds nothing that could become outdated.
    return std::span(m_views).first(m_viewCount);
}

void TDetailWindow::ResetViews() {
    for (const auto& view : GetShownViews())
        view->Reset();
}

void TDetailWindow::ClearViews() {
    for (const auto& view : GetShownViews()) {
        // The ready flags and the lines that were read remain, so a later Reprocess can fill the
        // picture again.
        if (!view->IsHeld()) view->FillPictures();
    }
}

void TDetailWindow::ReprocessViews(bool resample, bool force) {
    using enum TDetailView::Stage;
    for (const auto& view : GetShownViews())
        view->Reprocess(resample ? kResample : kConvert, force);
}

void TDetailWindow::RedisplayViews() {
    for (const auto& view : GetShownViews())
        view->Reprocess(TDetailView::Stage::kDisplay);
}

void TDetailWindow::RereadViews(bool force) {
    for (const auto& view : GetShownViews())
        view->Reread(force);
}

void TDetailWindow::RenderViews() {
    // The reads follow one another, as Render returns after its own has ended.
    for (const auto& view : GetShownViews())
        view->Render();
}

bool TDetailWindow::IsReading() const {
    // True for handlers that run in the middle of a read. CanRender, Reprocess and RemoveView rely
    // on it to leave the reading view alone.
    return std::ranges::any_of(m_views, &TDetailView::IsReading);
}

CWnd& TDetailWindow::GetLabel(int index) const {
    return *GetDlgItem(kFirstLabel + index);
}

// --- Picking a point ---

TDetailView* TDetailWindow::GetActiveView() const {
    const auto views = GetShownViews();
    // Select and AddView deselect all views before SelectView activates one, so the first match is
    // the one wanted.
    const auto active = std::ranges::find_if(views, &TDetailView::IsActive);
    return active == views.end() ? nullptr : active->get();
}

void TDetailWindow::RestoreAndDeselectAll() {
    for (const auto& view : GetShownViews()) {
        view->RestoreFullPicture();
        view->SetActive(false);
    }
}

void TDetailWindow::SelectView(TDetailView& view) {
    // Active before the tool changes, so that the picker's first position already finds its view.
    view.SetActive(true);
    if (GetToolManager()) GetToolManager()->SelectTool(Tool::DetailPicker);
    for (const auto& other : GetShownViews()) {
        // A quick picture would stand still in a view that no longer follows the point. Full
        // pictures stay.
        if (other.get() != &view && !other->HasFullPicture()) other->ClearPictures();
    }
}

void TDetailWindow::SetPickPosition(double x, double y) {
    if (TDetailView* view = GetActiveView(); view && !view->IsHeld()) view->SetPosition(x, y);
}

void TDetailWindow::FinishPick() {
    TDetailView* view = GetActiveView();
    // While the program is busy the view stays active, and the pick can be finished later.
    if (!view || CBusyLock::IsBusy()) return;
    view->Render();
    // Also when Render refused or failed: the pick is over in any case.
    view->SetActive(false);
}

void TDetailWindow::OnViewRendered(int index) {
    // The box may have been ticked while the read let messages run. Left so, it would make the
    // Reprocess that follows in Render skip the new picture.
    GetHoldBox(index).SetCheck(BST_UNCHECKED);
    if (IsMagnifierOn()) {
        // Unticked first, because the view's OnMagnifierToggled reads the box to learn the new
        // state.
        m_magnifierBox.SetCheck(BST_UNCHECKED);
        GetView(0).OnMagnifierToggled();
    }
    if (GetToolManager()) GetToolManager()->SelectTool(Tool::Crop);
}

void TDetailWindow::TrackMagnifier(double x, double y) {
    if (IsWindowVisible() && IsMagnifierOn()) GetView(0).SetPosition(x, y);
}

// --- The buttons ---

void TDetailWindow::AddView() {
    if (m_viewCount == kMaxViews) return;
    // The new view must be counted before the next two calls, which reach the shown views only.
    SetViewCount(m_viewCount + 1);
    RestoreAndDeselectAll();
    SelectView(GetView(m_viewCount - 1));
}

void TDetailWindow::RemoveView() {
    // Reset would clear the renderer of a view that may be in the middle of its read.
    if (m_viewCount == 1 || IsReading()) return;
    TDetailView& last = GetView(m_viewCount - 1);
    // Asked before Reset, which deactivates the view. The selection then passes to the view that
    // is now last.
    const bool wasActive = last.IsActive();
    last.Reset();
    SetViewCount(m_viewCount - 1);
    if (wasActive) GetView(m_viewCount - 1).Select();
}

void TDetailWindow::SetViewCount(int count) {
    // Taken before the count changes: the views keep their size, and the window grows or shrinks
    // around them.
    const CSize view = GetPlace(GetView(0)).Size();
    m_viewCount = count;
    for (int index = 0; index < kMaxViews; ++index) {
        for (const UINT id : {kFirstView + index, kHoldBoxes[index], kFirstLabel + index})
            DlgItemShow(this, id, index < count);
    }
    ResizeWindow(this, GetSizeForViews(view));
    // Needed even though OnSize does the same, since a window whose size stays the same gets no
    // such message.
    LayoutViews();
    UpdateButtons();
}

void TDetailWindow::SetZoom(int zoom) {
    if (zoom < kLowestZoom || zoom > kHighestZoom) return;
    m_zoom = zoom;
    UpdateButtons();
    // The zoom affects only the rectangle in which a picture is drawn, so nothing is read or
    // processed again.
    for (const auto& view : GetShownViews())
        view->Invalidate(false);
}

void TDetailWindow::UpdateButtons() {
    DlgItemEnable(this, kAddButton, m_viewCount < kMaxViews);
    DlgItemEnable(this, kRemoveButton, m_viewCount > 1);
    DlgItemEnable(this, kZoomInButton, m_zoom < kHighestZoom);
    DlgItemEnable(this, kZoomOutButton, m_zoom > kLowestZoom);
    DlgItemFormatText(this, kZoomText, "%d%%", m_zoom);
}

void TDetailWindow::OnHoldClicked(UINT id) {
    // The box's place in the table is the view's index: 1710 gives view 2. The handled range
    // consists of exactly the table's numbers, so the search finds one.
    GetView(static_cast<int>(std::ranges::find(kHoldBoxes, id) - kHoldBoxes.begin())).OnHoldChanged();
}

void TDetailWindow::OnMagnifierToggled() {
    GetView(0).OnMagnifierToggled();
}

// --- Layout ---

CRect TDetailWindow::GetPlace(const CWnd& control) const {
    return {GetWindowPosInParent(&control), control.GetWindowRect().Size()};
}

CSize TDetailWindow::GetSizeForViews(CSize view) const {
    // The zoom's text must stay in sight beside a single small view.
    const int width = std::max(2 * m_viewOrigin.x + m_viewCount * (view.cx + m_viewGap) - m_viewGap,
                               view == kSmallestView ? GetPlace(*GetDlgItem(kZoomText)).right : 0);
    CRect window(0, 0, width, m_viewOrigin.y + view.cy + m_footerHeight);
    CalcWindowRect(&window);
    return window.Size();
}

void TDetailWindow::OnGetMinMaxInfo(MINMAXINFO* info) {
    // Windows sends this message even before the dialog has its controls.
    if (m_footerHeight == 0) return;
    info->ptMinTrackSize = CPoint(GetSizeForViews(kSmallestView));
    info->ptMaxSize = info->ptMaxTrackSize = CPoint(GetSizeForViews(kLargestView));
    // A maximised window takes the largest size but keeps its present corner.
    info->ptMaxPosition = GetWindowRect().TopLeft();
}

void TDetailWindow::OnSize(UINT type, int width, int height) {
    CToolWindow::OnSize(type, width, height);
    // A minimised window has no room to divide, and the views would get negative sizes.
    if (m_footerHeight == 0 || type == SIZE_MINIMIZED) return;
    LayoutViews();
    // After the layout, because the quick pictures are cut to the views' new size.
    for (const auto& view : GetShownViews())
        view->OnSizeChanged();
}

void TDetailWindow::LayoutViews() {
    const CSize client = GetClientRect().Size();
    // GetSizeForViews in reverse: a client width of 336 with three views gives (336 - 20 + 8) / 3
    // - 8 = 100. Pixels left over by the division stay free at the right.
    const CSize size((client.cx - 2 * m_viewOrigin.x + m_viewGap) / m_viewCount - m_viewGap,
                     client.cy - m_viewOrigin.y - m_footerHeight);
    // The distance between two neighbouring buttons of the template also spaces the boxes below
    // the views.
    const int buttonStep = GetPlace(*GetDlgItem(kAddButton)).left - GetPlace(*GetDlgItem(kRemoveButton)).left;
    for (int index = 0; index < kMaxViews; ++index) {
        const CRect view(m_viewOrigin + CSize(index * (size.cx + m_viewGap), 0), size);
        GetView(index).MoveWindow(view);
        CPoint next(view.left, view.bottom + m_viewGap);
        MoveWindowTo(&m_holdBoxes[index], next);
        next.x += buttonStep;
        // Only the first view has the magnifier box, so its label begins one step further right.
        if (index == 0) {
            MoveWindowTo(&m_magnifierBox, next);
            next.x += buttonStep;
        }
        const int height = GetPlace(m_holdBoxes[index]).Height();
        // The label gets what is left of the view's width, and none where the boxes already fill
        // it.
        GetLabel(index).MoveWindow(CRect(next, CSize(std::max(view.right - next.x, 0), height)));
    }
}
