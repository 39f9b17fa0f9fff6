#pragma once

// A camera back's live picture with a grid and markers drawn into it. The live video window owns the
// overview, which shows the whole sensor under an overlay; the live video detail window owns the detail view.
// The camera is looked up at each use, since a search for devices may replace it. Main thread only.

#include <memory>
#include <optional>

#include "Win/Source/framework/bitmaps/image_dib.h"
#include "platform/window/drag_and_drop.h"
#include "platform/window/window.h"

class CCamera;
class COverlayerImage;
class CPlanesLease;
struct LiveVideoBlock;

// The preview window's; null while there is none.
CCamera* GetLiveCamera();

class CLiveVideoView : public CWnd {
public:
    static constexpr int kDetailSide = 256;

    // A second base class of the overview's window.
    class Owner {
    public:
        virtual ~Owner() = default;
        // The user has clicked this point of the sensor.
        virtual void OpenDetail(CPoint sensor) = 0;
        // The view has switched its overlay by itself.
        virtual void UpdateOverlayControls() = 0;
    };

    // Without an owner it is the detail view.
    explicit CLiveVideoView(Owner* owner = nullptr);
    ~CLiveVideoView() override;

    // --- The picture ---

    // Of the overview, from its next start on. A back that knows how it is held has the last word.
    void SetRotation(std::int16_t rotation);
    // The detail view shows the surroundings of this point of the sensor, and marks its middle.
    void CentreOn(CPoint sensor);
    // Moves one block of a frame, after starting the overview if need be. True when a whole frame is shown.
    bool FetchFrame();
    // Why the video cannot go on, once no frame has come for some seconds; null while it can.
    static const char* GetFailure();
    // Stops the back, if this view has started it, and forgets the picture.
    void Close();
    // As the camera will deliver it.
    CSize GetPictureSize() const;
    bool HasFrame() const { return m_hasFrame; }
    CPoint GetMarkerSensorPosition() const;

    // --- How it is shown ---

    // For both views.
    static void SetGreyPicture(bool grey);
    // Spacing and colour are those of the preview's grid.
    void ShowGrid(bool show);
    bool IsGridShown() const { return m_gridShown; }
    // The largest cell of the grid.
    CSize GetUnitSize() const;
    void HideMarkers();
    // A click then picks the neutral point instead of opening the detail.
    void SetPickMode(bool on) { m_pickMode = on; }

    // --- The overlay ---

    // With `remember` the overlay is switched on, and the preview gets it too. A failure is told to the user.
    bool LoadOverlay(const CString& path, bool remember);
    void ShowOverlay(bool show);
    bool IsOverlayShown() const { return m_overlayShown; }
    void SetOverlayOpacity(std::uint8_t opacity);
    std::uint8_t GetOverlayOpacity() const { return m_overlayOpacity; }

protected:
    void PreSubclassWindow() override;
    void OnPaint() override;
    bool OnEraseBkgnd(CDC* dc) override { return true; }
    void OnSize(UINT type, int width, int height) override;
    void OnLButtonDown(UINT flags, CPoint point) override;
    bool OnSetCursor(CWnd* window, UINT hitTest, UINT message) override;
    void OnDropFiles(const DroppedFiles& files) override;

private:
    // A thumbnail that is dropped here becomes the overlay.
    class CLiveVideoOleDropTarget : public COleDropTarget {
        DROPEFFECT OnDragOver(CWnd* window, COleDataObject* data, UINT keys, CPoint point) override;
        bool OnDrop(CWnd* window, COleDataObject* data, DROPEFFECT effect, CPoint point) override;
    };

    bool IsDetail() const { return m_owner == nullptr; }
    bool StartOverview(CCamera& camera, const CPlanesLease& planes);
    // False when the back is gone or stays silent.
    bool WaitForFrame();
    // From the client area to the picture, and from there to the picture as it lies on the sensor.
    CPoint ToPicture(CPoint client) const;
    CPoint ToSensorOrientation(CPoint picture) const;
    void ClickOverview(CPoint picture, bool picks);

    // live_video_view_marks.cpp
    void Compose();
    CSize GetGridCell() const;
    void DrawGrid(LiveVideoBlock& block) const;
    void DrawReticle(LiveVideoBlock& block) const;
    void DrawDetailFrame(LiveVideoBlock& block) const;
    void DragGrid(CPoint press);

    // live_video_view_overlay.cpp
    bool IsOverlayActive() const { return m_overlayShown && m_overlay; }
    void DrawOverlayHint(CDC& dc) const;

    static inline bool s_greyPicture = false;
    // In either window, or since the video was opened.
    static inline std::optional<std::uint32_t> s_lastFrame;

    Owner* const m_owner;
    // The last frame as it came, and with grid and markers.
    CImageDIB m_frame;
    CImageDIB m_picture;
    std::int16_t m_rotation = 0;
    bool m_started = false;
    bool m_hasFrame = false;
    bool m_gridShown = false;
    bool m_markersShown = false;
    bool m_pickMode = false;
    // In the picture.
    CPoint m_marker;
    std::unique_ptr<COverlayerImage> m_overlay;
    bool m_overlayShown = false;
    std::uint8_t m_overlayOpacity = 100;
    CLiveVideoOleDropTarget m_dropTarget;
};
