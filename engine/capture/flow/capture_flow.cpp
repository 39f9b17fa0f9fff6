// The controller's parts, its current image, and the preview of a capture.

#include "engine/capture/flow/capture_flow.h"

#include <algorithm>
#include <utility>

#include "engine/camera/camera.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/flow/camera_pixel_correction.h"
#include "engine/capture/flow/large_copy.h"
#include "engine/capture/flow/shown_picture.h"
#include "engine/capture/flow/stored_image.h"
#include "engine/devices/scanner/scanner_tiff.h"
#include "engine/foundation/streams/unfinished_file.h"
#include "engine/foundation/threads/progress.h"
#include "engine/foundation/time/local_date_time.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/lines/line_correction.h"
#include "engine/pipeline/view/preview_line_handler.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/tasks/task_manager.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// So many rows at once are the back's own preview, which is shown but not kept.
constexpr std::int32_t kBackPreviewRows = 200;
constexpr ImageSize kSizeWithoutCamera{900, 900};

}  // namespace

// Members are built in the order of their declaration, not of this list. m_pCamera must stay
// declared before m_pLargeCopy and m_pPixelCorrection, which read it here. ShownPicture gets the
// controller before the large copy exists, so its constructor must not reach for that.
CCaptureFlow::CCaptureFlow(CaptureFlowParts parts)
    : m_imageData(parts.imageData),
      m_preferences(parts.preferences),
      m_pDeviceManager(parts.deviceManager),
      m_pCamera(parts.camera),
      m_pThumbnailHandler(parts.thumbnailHandler),
      m_pLineCallback(parts.lineCallback ? std::move(parts.lineCallback)
                                         : std::bind_front(&CCaptureFlow::OnCaptureLines, this)),
      m_pNotify(std::move(parts.notify)),
      m_pShown(std::make_unique<ShownPicture>(*this)),
      m_pLargeCopy(std::make_unique<CLargeCopy>(m_pCamera ? m_pCamera->GetImageSize() : kSizeWithoutCamera)),
      m_pPixelCorrection(std::make_unique<CCameraPixelCorrection>(m_pCamera)) {
    m_imageData.SetPreConverter(m_pPixelCorrection.get());
    // The last session has left the crop of such a picture.
    if (const CImageDescription* description = m_imageData.GetDescription())
        m_nCaptureType = static_cast<CaptureType>(description->GetCaptureType());
    m_imageData.SetLeavePicture(std::bind_front(&CCaptureFlow::LeaveCurrentImage, this));
    if (!m_pCamera) return;
    m_pCamera->SetEndDevelopment(std::bind_front(&CCaptureFlow::EndDevelopment, this));
    m_pCamera->SetFindOtherFolder(std::bind_front(&CCaptureFlow::MoveToOtherFolder, this));
    SetCameraPreviewRequest();
}

// The image data and the camera outlive the controller, and the functions they were given are
// bound to this object. They are taken back here so that no later call reaches a destroyed
// controller.
CCaptureFlow::~CCaptureFlow() {
    m_imageData.SetPreConverter(nullptr);
    m_imageData.SetLeavePicture(nullptr);
    if (!m_pCamera) return;
    m_pCamera->SetEndDevelopment(nullptr);
    m_pCamera->SetFindOtherFolder(nullptr);
    m_pCamera->SetCaptureRect({});
}

// Runs from the derived destructor, while that class's overrides can still be called; in the base
// destructor the pure virtual functions have none. Afterwards m_pTaskManager is null, so
// GetTaskManager and GetRawFileLock must not be used any more.
void CCaptureFlow::Shutdown() {
    // The browsers need not hear of what ends now.
    for (CThumbnailHandler** browser : {&m_pThumbnailHandler, &m_pBankHandler}) {
        // The member is null before the browser is told, so whatever it calls in turn finds no
        // browser here.
        if (*browser) std::exchange(*browser, nullptr)->SetCaptureFlow(nullptr);
    }
    StopBackgroundWork();
    m_captures.Clear();
    m_pTaskManager.reset();
    if (m_pCamera) m_pCamera->SetTaskManager(nullptr);
}

void CCaptureFlow::AllocateLargeCopy() {
    std::int64_t pixels = 3072 * 2048;
    if (m_pCamera) {
        const CRawProcessor* processor = m_pCamera->GetRawProcessor();
        pixels = processor ? processor->GetActiveRect().Area() : 0;
    }
    // A camera without a raw processor gives an area of 0, and then nothing is allocated; without
    // a camera it is 3072 * 2048 = 6291456 pixels.
    if (pixels > 0) m_pLargeCopy->Allocate(pixels);
}

void CCaptureFlow::SetPreviewProgress(std::unique_ptr<CProgress> progress) {
    m_pProgress = std::move(progress);
}

CProgress& CCaptureFlow::GetCaptureProgress(bool inPreview) const {
    return inPreview && m_pProgress ? *m_pProgress : *m_imageData.GetProgress();
}

CXMutex& CCaptureFlow::GetRawFileLock() const {
    return m_pTaskManager->GetLock(TaskLock::kRawFile);
}

CDateTime CCaptureFlow::GetCurrentDateTime() {
    return GetLocalDateTime();
}

std::optional<std::int32_t> CCaptureFlow::GetTimeZoneOffset() {
    return GetUniversalTimeOffset();
}

// --- The browser ---

CThumbnailHandler* CCaptureFlow::ExchangeThumbnailHandler(CThumbnailHandler* handler) {
    return std::exchange(m_pThumbnailHandler, handler);
}

CRawImageFile* CCaptureFlow::FindInBrowser(const CFileSpec& file) const {
    return m_pThumbnailHandler ? m_pThumbnailHandler->FindImage(file) : nullptr;
}

void CCaptureFlow::SelectCurrentImage() const {
    if (m_pThumbnailHandler) m_pThumbnailHandler->SetViewCurrentFile(GetCurrentImageSpec());
}

void CCaptureFlow::RefreshInBrowser(const CFileSpec& file, bool changed) const {
    if (m_pThumbnailHandler) m_pThumbnailHandler->RefreshFile(file, false, changed);
}

void CCaptureFlow::ShowProcessingProgress(const CFileSpec& file, std::int16_t tenths) const {
    if (m_pThumbnailHandler) m_pThumbnailHandler->SetProcessingProgress(tenths, file);
}

bool CCaptureFlow::HasRoomFor(std::int64_t bytes) const {
    constexpr std::int64_t reserveKB = 100;
    // The shift rounds down to whole KB: 5000000 bytes count as 4882 KB, so 4982 KB must be free.
    // The reserve covers what the rounding drops. Without a browser the answer is no.
    return m_pThumbnailHandler && m_pThumbnailHandler->GetFreeSpaceKB() >= (bytes >> 10) + reserveKB;
}

// --- The current image ---

const CFileSpec& CCaptureFlow::GetCurrentImageSpec() const {
    return m_pShown->GetFile();
}

void CCaptureFlow::SetCurrentImageSpec(const CFileSpec& spec) {
    m_pShown->SetFile(spec);
}

void CCaptureFlow::FollowMovedImage(const CFileSpec& file) {
    m_pShown->FollowTo(file);
}

SettingForUndo CCaptureFlow::FindLeftSetting() const {
    return m_pShown->FindLeftSetting();
}

bool CCaptureFlow::IsCurrentImage(const CFileSpec& file) const {
    // An empty name stands for no file, so it never counts as current, not even while no image is
    // shown.
    return !file.GetName().empty() && file.IsEqual(GetCurrentImageSpec());
}

bool CCaptureFlow::IsCurrentImageReal() const {
    return m_pShown->IsStored();
}

std::int16_t CCaptureFlow::GetSettingIndex() const {
    return m_pShown->GetSettingIndex();
}

void CCaptureFlow::SetSettingIndex(std::int16_t index) {
    m_pShown->SetSettingIndex(index);
}

void CCaptureFlow::RenumberSetting(std::int16_t index) {
    m_pShown->RenumberSetting(index);
}

bool CCaptureFlow::IsCaptureShown() const {
    return m_nDisplayState == DisplayState::kCapture && !GetCurrentImageSpec().GetName().empty();
}

std::string CCaptureFlow::GetNameToPropose(const CFileSpec& file) const {
    CRawImageFile named;
    named.SetFileSpec(file.IsTempFile() ? m_pThumbnailHandler->GetNewImageFileSpec() : file);
    return named.GetBaseName();
}

void CCaptureFlow::LeaveCurrentImage() {
    m_pShown->Leave();
}

void CCaptureFlow::ClearCurrentImage() {
    // Leaving comes first, as it still needs the image to store its changes. SelectCurrentImage
    // then passes on the spec as it is after that, so the browser follows.
    LeaveCurrentImage();
    SelectCurrentImage();
    m_nDisplayState = DisplayState::kNothing;
    m_pLargeCopy->SetPreviewSize({});
}

void CCaptureFlow::NotifyIfCurrent(const CFileSpec& file) const {
    if (m_pNotify && IsCurrentImage(file)) m_pNotify(CaptureEvent::kApprovalChanged);
}

CScannerTIFF& CCaptureFlow::GetFileScanner() const {
    return dynamic_cast<CScannerTIFF&>(*m_imageData.GetScanner(kSourceFile));
}

// A file that holds only the preview stands for the full image. That need not be a multiple of its size.
bool CCaptureFlow::OpenInFileScanner(const CFileSpec& file, bool previewOnly) {
    CScannerTIFF& scanner = GetFileScanner();
    if (!scanner.OpenFile(file)) return false;
    m_profileOfOpenedFile.Clear();
    if (previewOnly) scanner.SetRealSize(GetFullWidth(), GetFullHeight());
    scanner.ReleaseImage();
    return true;
}

// --- Sizes ---

std::int32_t CCaptureFlow::GetPreviewWidth() const {
    return m_pLargeCopy->GetPreviewSize().width;
}

std::int32_t CCaptureFlow::GetPreviewHeight() const {
    return m_pLargeCopy->GetPreviewSize().height;
}

std::int32_t CCaptureFlow::GetPreviewWidthOrBuffer() const {
    return m_pLargeCopy->IsAllocated() ? m_pLargeCopy->GetSize().width : GetPreviewWidth();
}

std::int32_t CCaptureFlow::GetPreviewHeightOrBuffer() const {
    return m_pLargeCopy->IsAllocated() ? m_pLargeCopy->GetSize().height : GetPreviewHeight();
}

std::int32_t CCaptureFlow::GetFullWidth() const {
    return m_pLargeCopy->GetFullSize().width;
}

std::int32_t CCaptureFlow::GetFullHeight() const {
    return m_pLargeCopy->GetFullSize().height;
}

ImageSize CCaptureFlow::GetSizeOfNextCapture() const {
    const ImageSize sensor = m_pCamera ? m_pCamera->GetImageSize() : ImageSize();
    // A sixteen-shot doubles both sides: a sensor of 2000 x 1500 gives 4000 x 3000, four times the
    // pixels.
    const int scale = m_imageData.GetDescription()->GetCaptureType() == CaptureType::kSixteenShot ? 2 : 1;
    return {scale * sensor.width, scale * sensor.height};
}

std::span<const std::uint16_t> CCaptureFlow::GetLargeCopy() const {
    return m_pLargeCopy->GetPixels();
}

const CBitMap32Buffer& CCaptureFlow::GetMask() const {
    return m_pLargeCopy->GetMask();
}

void CCaptureFlow::SetPreview(std::span<const std::uint16_t> levels, std::int32_t width,
                              std::int32_t height) {
    CImageBuffer* preview = m_imageData.GetPreviewBuffer();
    if (!preview || !preview->SetSize(width, height)) return;
    // Copies as many levels as the span holds, whatever width and height say, so the caller must
    // pass no more than 3 * width * height.
    std::ranges::copy(levels, preview->GetWritableData());
}

void CCaptureFlow::UpdatePreviewGeometry() {
    ImageSize picture;
    if (const CRawProcessor* processor = m_pCamera ? m_pCamera->GetRawProcessor() : nullptr) {
        picture = {processor->GetFrame().ActiveWidth(), processor->GetFrame().ActiveHeight()};
        // A quarter turn to either side swaps the sides: 90 and 270 leave a remainder of 90, while
        // 0 and 180 leave 0. A frame of 3000 x 2000 turned by 90 is then expected as 2000 x 3000.
        if (processor->GetRotation() % 180 != 0) std::swap(picture.width, picture.height);
    }
    m_pLargeCopy->ExpectPicture(picture);
    // The request carries the large copy's subsample, so it is made again once that knows the
    // picture.
    if (m_pCamera) SetCameraPreviewRequest();
}

void CCaptureFlow::SetCameraPreviewRequest() {
    const CRawProcessor* processor = m_pCamera->GetRawProcessor();
    m_pCamera->SetCaptureRect(
        {m_pLineCallback, m_pLargeCopy->GetSubsample(), processor ? processor->GetActiveRect() : CXRect()});
}

// --- The preview of a shot ---

CLineCorrection& CCaptureFlow::BuildPreviewChain() {
    m_imageData.SelectImageSource(kSourceFile);
    m_imageData.PrepareCorrections();
    const std::int32_t width = GetPreviewWidth();
    const std::int32_t height = GetPreviewHeight();
    auto handler = std::make_unique<CPreviewLineHandler>(width, m_imageData, GetPreviewView(width, height));
    AttachPreviewCallback(*handler);
    // Taken before the handler moves into the chain, which owns it from then on. The pointer is
    // good only as long as this m_pLineCorrection; the next call replaces both.
    m_pPreviewHandler = handler.get();
    m_pLineCorrection =
        std::make_unique<CLineCorrection>(width, m_imageData, std::move(handler), m_pPixelCorrection.get(),
                                          0.0f, 1.0f / m_pLargeCopy->GetSubsample(), false);
    m_previewLine.assign(3 * std::size_t(width), 0);
    m_chainLinesLeft = height;
    return *m_pLineCorrection;
}

// `width` is that of the delivered rows and sets the step from one to the next, three levels a
// pixel. The chain has the width of the preview geometry, which may differ; PutPreviewLine copies
// no more than both hold.
void CCaptureFlow::OnCaptureLines(std::int32_t firstRow, std::int32_t rowCount, std::int32_t width,
                                  const std::uint16_t* pixels) {
    if (!pixels) {
        FlushPreviewChain();
        ++m_nPreviewRefresh;
        return;
    }
    if (firstRow == 0) {
        // Only now is it known how the camera was held.
        UpdatePreviewGeometry();
        BuildPreviewChain();
    }
    CImageBuffer* preview = m_imageData.GetPreviewBuffer();
    // A block of 16 rows is kept in the preview buffer, while one of 200 or more is only drawn
    // unless m_bDeveloping is set. The buffer is sized with row 0 alone, and later blocks write
    // into it as it is.
    const bool keep = preview && (m_bDeveloping || rowCount < kBackPreviewRows) &&
                      (firstRow > 0 || preview->SetSize(GetPreviewWidth(), GetPreviewHeight()));
    for (std::int32_t row = firstRow; row < firstRow + rowCount; ++row, pixels += 3 * width) {
        // The address below steps by the length of the chain's line, so the buffer must have the
        // same width: 600 pixels for 1800 levels. Rows that don't fit the buffer are still drawn.
        const bool kept =
            keep && row < preview->GetHeight() && 3 * preview->GetWidth() == std::ssize(m_previewLine);
        PutPreviewLine(pixels, width,
                       kept ? preview->GetWritableData() + row * m_previewLine.size() : nullptr);
    }
}

void CCaptureFlow::PutPreviewLine(const std::uint16_t* line, std::int32_t width, std::uint16_t* keptLine) {
    // Covers three cases: no chain yet, a chain that was flushed, and one that has all its lines.
    // Surplus rows are dropped, and the count never falls below 0.
    if (m_chainLinesLeft.value_or(0) == 0) return;
    --*m_chainLinesLeft;
    // The shorter of the two lengths limits the copy, so a wider line is cut at the right and a
    // narrower one isn't read past its end. The shift takes 16 bits to 14: 65535 becomes 16383.
    std::transform(line, line + std::min(3 * std::size_t(width), m_previewLine.size()), m_previewLine.begin(),
                   [](std::uint16_t level) { return level >> 2; });
    // Copied before the chain gets the line, so the buffer holds the levels from before the
    // chain's corrections.
    if (keptLine) std::ranges::copy(m_previewLine, keptLine);
    // Drawing cannot fail.
    (void)m_pLineCorrection->ProcessLine(m_previewLine.data());
}

void CCaptureFlow::FlushPreviewChain() {
    // Tests whether a count is there, not its value: a chain with 0 lines left is flushed too, as
    // is one cut short. The exchange empties the count, so a second end flushes nothing, and
    // further rows are dropped until a chain is built again.
    if (std::exchange(m_chainLinesLeft, std::nullopt)) (void)m_pLineCorrection->Flush();
}
