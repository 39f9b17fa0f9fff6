#pragma once

// The zoomable picture beside the form's controls. The preview window creates it, and it deletes itself with
// its window. Main thread only. Each group of functions names its file in view/.
//
// Three coordinate systems meet here, all mirrored and rotated like the image: the window's client area,
// scroll coordinates (the whole zoomed image, from 0, 0), and the pixels of the off-screen picture.
//
// The view always paints m_ImageDIB, and no renderer ever writes there: the update thread has a buffer of its
// own, and the region worker of high-resolution mode renders into m_ShadowImageDIB. So painting never waits.
// After a change of zoom, rotation or mirroring the old pixels are scaled and turned until new ones arrive.

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/view/pixel_lookup.h"
#include "Win/Source/preview/view/preview_image_dib.h"
#include "platform/window/frames/view.h"

class CCameraNeutralCommand;
class CCaptureFlow;
class CColorInfoPickToolHandler;
class CCropTracker;
class CHiresRenderer;
class CImageConverter;
class CImageSetting;
class COleDataObject;
class CPreviewOleDropTarget;
class CPreviewOverlayerImage;
class CPreviewUpdateThread;
class CPreviewWindow;
class CSetupState;
class CSetupStateHistory;
class CToolHandler;
class CToolManager;
class CUndoCommand;
enum class UndoKind : std::int32_t;
struct NeutralizeState;
struct ViewBits;

// What a change of zoom did to high-resolution mode.
enum class ZoomResult { kNormal = 0, kEnteredHires = 1, kStayedHires = 2, kLeftHires = 3, kUnchanged = 4 };

class CPreview : public CScrollView {
public:
    // For UpdatePreview: return only when the picture is on the screen. All other codes act alike.
    static constexpr int kUpdateAndWait = 9999;

    // Without a preview window it has no crop tracker and never renders.
    explicit CPreview(CPreviewWindow* previewWindow = nullptr);
    ~CPreview() override;

    // --- What it has and shows (preview.cpp). The Set functions don't repaint unless they say so. ---

    CPreviewWindow* GetPreviewWindow() const { return m_pPreviewWindow; }
    CCropTracker* GetCropTracker() const { return m_pCropTracker.get(); }
    CToolManager* GetToolManager() const { return m_pToolManager; }
    // Not owned.
    void SetToolManager(CToolManager* manager) { m_pToolManager = manager; }
    CPreviewImageDIB& GetImageDIB() { return m_ImageDIB; }

    bool HasImage() const { return m_bHasImage; }
    // Also refreshes the form's fields and buttons, and repaints.
    void SetHasImage(bool on);
    // Only the flag; returns its former value.
    bool ExchangeHasImage(bool on);
    // The crop's frame or mask. Returns the former value.
    bool SetShowCropTracker(bool show);
    // A mask outside the crop in place of a frame. Colour and transparency come from the preferences.
    void SetCropMaskShown(bool shown) { m_ImageDIB.SetCropMask(shown); }
    bool IsCropMaskShown() const { return m_ImageDIB.HasCropMask(); }
    void SetGridShown(bool shown) { m_bShowGrid = shown; }
    bool IsGridShown() const { return m_bShowGrid; }
    void SetShowColorInfoPoints(bool show) { m_bShowColorInfoPoints = show; }
    // In the status bar's preview pane; 0 clears it.
    void ShowStatusMessage(std::int32_t stringId, bool updateNow = true);

    // --- Coordinates, zoom and scrolling (zoom.cpp) ---

    // The image at its present zoom, from 0, 0.
    CRect GetImageRect() const { return m_rcImage; }
    // The picture as the update thread renders it.
    CRect GetOffScreenRect() const { return m_rcOffScreen; }
    // The image at 100 %, and the source of high-resolution mode.
    CSize GetBaseSize() const { return m_szBaseImage; }
    CSize GetFullSize() const { return m_szFullImage; }
    // The largest spacing of the grid.
    CSize GetGridLimit() const { return {m_rcImage.Width() / 3, m_rcImage.Height() / 3}; }
    // 1 at 100 %.
    float GetZoomFactor() const { return m_fZoom * 0.001f; }
    // Full-size pixels for each pixel of the high-resolution picture.
    int GetDownsampleFactor() const;
    // Pixels of the high-resolution picture for each pixel of the normal one.
    double GetFullScale() const;
    CRect GetVisibleImageRect() const;
    CRect GetVisibleOffScreenRect() const;
    // Between scroll coordinates and m_ImageDIB. The result covers the whole argument.
    CRect ViewToOffScreen(const CRect& rect) const;
    CRect OffScreenToView(const CRect& rect) const;

    // Zooms count tenths of a percent.
    static float NextZoomStep(float zoom, bool up);
    ZoomResult SetZoom(float zoom, bool allowResize = true);
    // These four stop and restart the rendering as needed. The first three keep the window's centre.
    void ZoomIn();
    void ZoomOut();
    void SetZoomPercent(float percent);
    void FitToPage();
    bool CanZoomIn() const;
    bool IsFitted() const;
    // After a change of the output size. With `keepDisplayedSize` the zoom follows.
    void UpdateBaseSize(bool keepDisplayedSize);
    // They nest.
    void LockRedraw();
    void UnlockRedraw(bool redrawNow = true);

    // --- The pictures and their geometry (geometry.cpp) ---

    // Once, when the window exists.
    void InitOffScreenRendering();
    void CreateOffScreenImages(int width, int height);
    // After a change of source, frame, file or rotation. With `setDimensions` the picture follows at once.
    void UpdateGeometry(bool setDimensions = true);
    // Brings the picture to the size and orientation that geometry and zoom ask for.
    void AdjustOffScreenToFrame();
    void RefreshGeometry();
    bool SetDimensions(int width, int height);
    // Mid grey. With `repaint` the view is painted once as empty.
    void ClearPictures(bool repaint);
    // Stops all rendering and lends m_ImageDIB to a pass, until the next UpdatePreview. The size is the one
    // before rotation. No bits without memory.
    ViewBits GetViewBits(std::int32_t width, std::int32_t height);
    // Paints the rows that such a pass has drawn.
    void InvalidateScanLines(std::int32_t first, std::int32_t last);
    bool AreLinesArriving() const { return m_bLinesArriving; }
    void SetLinesArriving(bool arriving) { m_bLinesArriving = arriving; }
    // Shows a file's small picture (packed RGB) fitted to the window, until the next rendering has finished.
    bool ShowEmbeddedPreview(std::span<const std::uint8_t> rgb, int width, int height);
    void ShowShadowImage(bool show, bool refit);

    // --- Rendering (updating.cpp) ---

    // Renders the image anew in the background and records an undo state. False when the form forbids it.
    bool UpdatePreview(int code = 0, bool callerFlag = false, bool recordUndoState = true);
    // Returns when neither worker draws any more. The work goes on at the next idle step, unless a scan runs
    // or the form forbids updates. A change of settings needs no stop.
    void StopRendering();
    // The same for the update thread alone.
    void KillPreviousPreviewThread();
    bool IsUpdateThreadAlive() const;
    // Either worker has something left to do.
    bool IsRendering() const;
    // Returns when the update thread's picture is shown; false when its run was cancelled.
    bool YieldUntilUpdateThreadFinished();
    // Nothing is rendered while a scan or capture delivers lines.
    void SetScanRunning(bool running);
    bool IsScanRunning() const { return m_bScanRunning; }
    // While it is set the window keeps what it shows. The end of a rendering or scan clears it. Returns the
    // former value.
    bool SetUsingShadowBuffer(bool on);
    bool GetDoNotDraw() const { return m_bUsingShadowBuffer; }  // Whether that is set.

    // --- High-resolution mode (hires_mode.cpp) ---

    // Switch it on when the capture flow's large copy of the image is complete, and off before that changes.
    void SetHiresMode(bool on);
    bool IsHiresModeOn() const { return m_bHiresMode; }
    // It is on, and the zoom goes beyond the normal picture.
    bool HiresMode() const;
    bool IsOffScreenComplete() const;
    // For idle time: shows what the region worker has finished and gives it more. True when it showed some.
    bool CheckOffscreen();
    // Points the region worker at the image and the picture as they are now.
    void UpdateHiresDestination();
    // Renders a region, in scroll coordinates, on this thread. False outside high-resolution mode.
    bool RenderRegionNow(const CRect& region);
    // The visible area has not yet been rendered in high resolution. The view keeps this by itself.
    bool IsHiresResultAwaited() const { return m_bWaitHiresResult; }
    bool SetWaitHiresResult(bool wait, bool force = false);
    // For diagnosis; null before InitOffScreenRendering.
    const CImageConverter* GetImageConverter() const;

    // --- Adjustments in real time (updating.cpp) ---

    // Before one begins: waits until the picture that it starts from is shown.
    void CaptureDisplayGammaRamp();
    // Shows the picture, as it was when the adjustment began, through the tables.
    void ApplyRealTimeLUT(const LevelTable& red, const LevelTable& green, const LevelTable& blue);

    // --- Undo (undo_states.cpp) ---

    bool AddUndoState(std::unique_ptr<CUndoCommand> command);
    // Records the current setup.
    void AddUndoStateOfKind(UndoKind kind);
    // For a change that the picture doesn't show. UpdatePreview records those that it does.
    void RecordChange();
    // What is typed into a field until it is left is one step, however many digits it has.
    void BeginTypedStep() { m_typedStep.reset(); }
    void RunTypedChange(const std::function<void()>& change);
    // The exposure that came with the setup goes with the step that the change records.
    void RunSetupChange(const CImageDescription& before, const std::function<void()>& change);
    bool CanUndo() const;
    bool CanRedo() const;
    void Undo();
    void Redo();
    void ClearHistory();
    // What Undo would bring; null for nothing.
    std::unique_ptr<CImageSetting> CopyFormerSetting() const;
    // Undo brings these settings, in place of those in use.
    void BeginHistoryWith(const CImageSetting& setting);
    // For camera captures. The point is given in fractions of the picture as it is shown.
    void NeutralizeAtPoint(double x, double y);
    void SetNeutralGains(double red, double green, double blue);

    // --- Mouse and keyboard (input.cpp) ---

    // Removes the crop.
    void Deselect();
    bool HasCrop() const;
    // Ends a pan whose button went up unnoticed.
    void FinishPendingTool();
    // For the form, which passes keys on. True when the key was used.
    bool HandleKeyDown(UINT key, UINT repeatCount = 1, UINT flags = 0);
    bool HandleKeyUp(UINT key);
    // The 14-bit levels around a point in scroll coordinates, averaged as the preferences say.
    std::array<std::uint16_t, 3> GetPixelValues(CPoint point, bool corrected);
    // Refreshes the read-outs for a point in scroll coordinates.
    void TrackMouse(CPoint point);

    // --- Overlay and dropped files (overlay_and_drop.cpp) ---

    // From the preview window it also switches overlay mode on.
    bool LoadOverlay(const CString& path, bool fromPreviewWindow);
    // Overlay mode is on, and there is a picture.
    bool HasOverlay() const;
    CPreviewOverlayerImage* GetOverlayImage() const { return m_pOverlayImage.get(); }
    // Both repaint.
    void SetOverlayMode(bool on);
    void SetOverlayOpacity(std::uint8_t opacity);
    bool IsOverlayMode() const { return m_bOverlayMode; }
    std::uint8_t GetOverlayOpacity() const { return m_nOverlayOpacity; }
    // Opens a capture that the browser lists, if the user wants that; any other file becomes the overlay.
    bool AcceptDroppedFile(const CString& path);
    // Whether dropped captures become overlays; the drop question sets it too.
    static bool ExchangeDropAsOverlay(bool overlay);
    // False when the data is not in the program's format.
    bool OnDrop(COleDataObject* data);
    void OnDropFiles(const DroppedFiles& files) override;

    void OnDraw(CDC* dc) override;
    // A change of the document changes nothing here.
    void OnUpdate(CView* sender, LPARAM hint, CObject* hintObject) override {}

protected:
    const MessageMap& GetMessageMap() const override;
    int OnCreate(CREATESTRUCT* create) override;
    void OnDestroy() override;
    void OnTimer(std::uintptr_t id) override;
    // OnDraw paints every pixel.
    bool OnEraseBkgnd(CDC* dc) override { return true; }
    void OnSize(UINT type, int width, int height) override;
    void OnVScroll(UINT code, UINT position, CWnd* scrollBar) override;
    bool OnScrollBy(CSize by, bool scroll = true) override;
    bool OnMouseWheel(UINT flags, int delta, CPoint screen) override;
    void OnLButtonDown(UINT flags, CPoint point) override;
    void OnLButtonDblClk(UINT flags, CPoint point) override { OnLButtonDown(flags, point); }
    void OnLButtonUp(UINT flags, CPoint point) override;
    void OnMouseMove(UINT flags, CPoint point) override;
    bool OnSetCursor(CWnd* window, UINT hitTest, UINT message) override;
    void OnKeyDown(UINT key, UINT repeatCount, UINT flags) override;
    void OnKeyUp(UINT key, UINT repeatCount, UINT flags) override;

private:
    bool IsSlideShow() const;
    bool FormHasState(std::uint32_t states) const;
    // Null unless the image is a capture or a stored file of the capture flow.
    CCaptureFlow* GetFlowOfImage() const;

    CSize GetZoomedSize(float zoom) const;
    void SetImageSize(CSize size);
    void ZoomAboutCentre(float zoom);
    float GetFitZoom() const;
    void FinishZoom();

    void ReadSourceSizes();
    void DropCropOutsideImage();
    // Scales and turns the picture that is there.
    bool ResizeOffscreen(CSize size);
    void ReportLowMemory(int line);

    void DrawImage(CDC& dc, const CRect& display);
    void DrawDecorations(CDC& dc);
    void DrawOverlayHint(CDC& dc);
    bool ShowsOverlayHint() const;

    void UpdatePreviewNow(int code);
    // Starts a run.
    void SetUpdateThreadAlive();
    LRESULT OnUpdateThreadFinished(WPARAM run, LPARAM completed);
    void UpdateThreadFinished(bool completed);
    void EndRealTimeAdjustment();
    bool IsAdjustingInRealTime() const;
    // Somebody else is working on the image, so the view starts nothing by itself.
    bool IsBackgroundWorkForbidden() const;
    bool HasBackgroundWork() const;
    // A timer calls CheckOffscreen as long as there is such work.
    void PollWhileWorking();

    bool ShowFinishedRegion();
    void ContinueHires();
    void CancelHires();

    bool IsCurrentStep(std::optional<std::int32_t> serialNumber) const;
    void RestoreSetupState(const CSetupState* state, bool undo);
    void Neutralize(const NeutralizeState& state, bool withGains);
    void RecordNeutralization(const CCameraNeutralCommand& change);

    // Null unless measuring points are shown and may take the mouse from the active tool.
    CColorInfoPickToolHandler* GetCompetingPointTool() const;
    CColorInfoPickToolHandler* GetPointTool() const;
    CToolHandler* GetActiveHandler() const;
    bool CanPan() const;
    bool IsGridDragKeyDown() const;
    void ClickWithTool(UINT flags, CPoint point);
    void MoveTool(UINT flags, CPoint point);
    bool HandleShortcut(UINT key);
    void ShowPanCursor();
    void EndPan();
    void StartPan(CPoint point);
    void PanPreview(CPoint point);
    void DragNDropGrid(CPoint point);

    bool IsListedCapture(const CString& path) const;

    CPreviewWindow* const m_pPreviewWindow;
    CToolManager* m_pToolManager = nullptr;
    CPreviewImageDIB m_ImageDIB;
    CPreviewImageDIB m_ShadowImageDIB;
    std::unique_ptr<CSetupStateHistory> m_SetupHistory;
    // The serial number of the step that is being typed.
    std::optional<std::int32_t> m_typedStep;
    bool m_isTyping = false;
    std::unique_ptr<CCropTracker> m_pCropTracker;
    std::unique_ptr<CPreviewOverlayerImage> m_pOverlayImage;
    std::unique_ptr<CPreviewOleDropTarget> m_DropTarget;
    std::unique_ptr<CPreviewUpdateThread> m_pUpdateThread;
    std::unique_ptr<CHiresRenderer> m_pHiresRenderer;

    CRect m_rcImage{0, 0, 500, 500};
    CRect m_rcOffScreen;
    CSize m_szBaseImage{3072, 2048};
    CSize m_szFullImage{1, 1};
    float m_fZoom = 500;
    // The description's at the last geometry update.
    std::int16_t m_nRotation = 0;
    int m_nRedrawLock = 0;

    bool m_bHasImage = false;
    bool m_bForceZoom = true;
    // The normal picture must be rendered again: high-resolution mode has ended.
    bool m_bNeedRender = false;
    bool m_bLinesArriving = false;
    // A pass holds a pointer into m_ImageDIB.
    bool m_bPictureLent = false;
    bool m_bScanRunning = false;
    bool m_bUsingShadowBuffer = false;
    bool m_bShowShadowImage = false;
    bool m_bHiresMode = false;
    bool m_bWaitHiresResult = false;
    bool m_bPaintSkipped = false;
    bool m_bPolling = false;
    // No undo state is recorded meanwhile.
    bool m_bRestoringState = false;

    bool m_bShowCropTracker = true;
    bool m_bShowGrid = false;
    bool m_bShowColorInfoPoints = false;
    bool m_bOverlayMode = false;
    std::uint8_t m_nOverlayOpacity = 100;

    // In scroll coordinates; outside every image until the mouse has been here.
    CPoint m_ptLastMouse{-7913, -7913};
    CPoint m_ptPanLast;
    HCURSOR m_hSavedCursor = nullptr;
    bool m_bPanCursor = false;
    bool m_bPanning = false;
};
