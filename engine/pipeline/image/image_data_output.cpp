// Output files, and blocks of pixels that other windows have converted.

#include <algorithm>

#include "engine/foundation/streams/stream_direct_memory.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/temporary_file.h"
#include "engine/imagemodel/color_services.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/image/image_directory.h"
#include "engine/pipeline/image/image_rotation.h"
#include "engine/pipeline/image/scan_guards.h"
#include "engine/pipeline/lines/line_correction.h"
#include "engine/pipeline/lines/line_handler.h"
#include "engine/pipeline/lines/stage_line_handlers.h"
#include "engine/pipeline/view/display_correction.h"

// --- Files ---

ScanStatus CImageData::SaveProcessedImage(CStream& output, const CFileSpec& location, const char* title,
                                          const std::function<void()>& onRotation) {
    // Lasts until the function returns, and so covers the directory as well as all the pixels.
    const CProfileHold profiles(m_colorManager);
    // The colour manager must have this correction's profiles before it is asked about inks, and
    // before the directory embeds one. The checks that follow come before the first write to the
    // output.
    UpdateColorWorld();
    if (GetFileMode() == kModeCMYK && m_colorManager && !m_colorManager->CanMakeInks())
        return ScanStatus::kNoInkProfile;
    // This changes the description itself, so the full crop stays set after the save.
    if (!m_description->HasCrop()) ResetCropToFullImage();
    if (GetLongerOutputSide() > kLongestOutputSide) return ScanStatus::kNotWritten;
    if (!CreateTiffDirectory(output)) return ScanStatus::kNotWritten;
    // Without a turn the pixels go right behind the directory. Otherwise the directory, which
    // already states the turned size, waits in the output while the unturned picture is written to
    // a temporary file.
    if (m_description->GetRotation() == 0) return WriteProcessedImage(output, title);

    const std::unique_ptr<CStream> unrotated =
        gStreamFactory->OpenFileStream(GetTemporaryFor(location, static_cast<double>(GetOutputByteSize())));
    const ScanStatus status = WriteProcessedImage(*unrotated, title);
    // An incomplete picture is not turned, and its status goes back to the caller as it is.
    if (!IsWholeScan(status)) return status;
    if (onRotation) onRotation();
    return WriteRotatedLines(*unrotated, output) ? status : ScanStatus::kCancelled;
}

ScanStatus CImageData::SaveProcessedImage(CNewFile& file, const char* title,
                                          const std::function<void()>& onRotation,
                                          const std::function<bool(CStream& output)>& addTexts) {
    CStream& output = file.GetStream();
    const ScanStatus status = SaveProcessedImage(output, output.GetFileSpec(), title, onRotation);
    if (!IsWholeScan(status)) return status;
    // The texts are written once the pixels are complete and before the commit. Each early return
    // leaves the file uncommitted.
    if (addTexts && !addTexts(output)) return ScanStatus::kNotWritten;
    file.Commit();
    return status;
}

// Without an override there is no directory, and saving ends with ScanStatus::kNotWritten.
std::unique_ptr<CImageDirectory> CImageData::CreateDirectory(CStream& output) {
    return nullptr;
}

bool CImageData::CreateTiffDirectory(CStream& output) {
    const std::unique_ptr<CImageDirectory> directory = CreateDirectory(output);
    if (!directory) return false;
    const OutputMode mode = GetFileMode();
    if (m_correction->GetEmbedProfile()) {
        // TIFF's tag for an embedded ICC profile, whose bytes have the type "undefined".
        constexpr std::uint16_t profileTag = 34675;
        constexpr std::uint16_t undefinedType = 7;
        // The first call tells the size, for which the directory reserves a block, and the second
        // fills that block. With no size or no block the image is still written, without a
        // profile.
        const std::int32_t size = m_colorManager->FlattenProfileToEmbed(mode);
        CStream* const block = size > 0 ? directory->AddTagBlock(profileTag, undefinedType, size) : nullptr;
        if (block) m_colorManager->FlattenProfileToEmbedEx(*block, mode);
    }
    std::int32_t width = m_description->GetOutputWidth();
    std::int32_t height = m_description->GetOutputHeight();
    // The directory describes the picture as it will lie in the file: 3000 by 2000 pixels after a
    // quarter turn are 2000 by 3000. WriteRotatedLines needs the sizes before the turn and doesn't
    // swap them.
    m_description->SwapForRotation(width, height);
    constexpr std::uint16_t inch = 2;
    return directory->SetImage(height, width, mode, m_description->GetResolution(), inch);
}

bool CImageData::WriteRotatedLines(CStream& unrotated, CStream& output) {
    constexpr std::int32_t memory = 5000000;
    const ImageToRotate image{m_description->GetOutputWidth(), m_description->GetOutputHeight(),
                              GetBitsPerPixel()};
    const auto isCancelled = [this] { return m_progress->CheckCancel(); };
    return RotateImage(unrotated, output, image, m_description->GetRotation(), memory, isCancelled);
}

// --- Blocks of pixels ---

void CImageData::ConvertLines(CStream& source, CStream& output, std::int64_t pixelCount) {
    constexpr std::int32_t chunkPixels = 5000;
    constexpr std::int32_t pixelBytes = 6;
    CDisplayCorrection correction(*this, chunkPixels);
    std::vector<std::uint16_t> pixels(3 * chunkPixels);
    while (pixelCount > 0) {
        // Works in pieces that fit the buffer: 12000 pixels go as 5000, 5000 and 2000.
        const auto wanted = static_cast<std::int32_t>(std::min<std::int64_t>(pixelCount, chunkPixels));
        const std::int32_t count = source.Read(pixels.data(), wanted * pixelBytes) / pixelBytes;
        // A source that ends early ends the loop, which would otherwise never finish.
        if (count == 0) break;
        output.Write(correction.Correct(pixels.data(), count, false), count * pixelBytes);
        pixelCount -= count;
    }
}

namespace {

std::unique_ptr<CLineHandler> MakeResizingChain(const CImageData::ResizeJob& job) {
    auto writer = std::make_unique<CLineHandler>(job.outputWidth, job.output);
    // Only the widths decide: with equal widths the lines go straight to the writer, whatever the
    // heights are.
    if (job.sourceWidth == job.outputWidth) return writer;
    auto resizer = std::make_unique<CLineHandlerResize>(nullptr, job.sourceWidth, job.sourceHeight,
                                                        job.outputWidth, job.outputHeight);
    resizer->SetNext(std::move(writer));
    return resizer;
}

}  // namespace

void CImageData::ResizeLines(const ResizeJob& job) {
    RepairRun repairRun;
    CFilmRepairManager* repair = nullptr;
    if (m_correction->GetApplyDust()) {
        // The repair sees the lines as they were read, margins included, so it gets the full width
        // and not that of the part to be kept.
        SetupDustRepair(job.read.linePixels, job.resolution, true);
        repairRun.Begin(m_repair.get());
        // An inactive repair counts as none, and the lines then pass on directly.
        if (m_repair && m_repair->IsActive()) repair = m_repair.get();
    }

    std::vector<std::uint16_t> line(3 * std::size_t(job.read.linePixels));
    const std::int32_t lineBytes = job.read.linePixels * 6;
    const std::unique_ptr<CLineHandler> chain = MakeResizingChain(job);
    // Counts from the first line inside the margin. With 4 margin lines it starts at -4, so lines
    // -4 to -1 are dropped, 0 to sourceHeight - 1 go on, and those of the lower margin are dropped
    // again.
    std::int32_t row = -job.read.marginLines;
    const auto passOn = [&] {
        if (row >= 0 && row < job.sourceHeight)
            (void)chain->ProcessLine(line.data() + 3 * job.read.marginPixels);
        ++row;
    };
    const auto passRepairedLinesOn = [&] {
        // One line put in may bring out none or several, so all that are ready are taken. The row
        // counter goes by the lines that come out, not by those read, which keeps the margins
        // right despite the delay.
        while (repair->GetLine(line.data()) == CFilmRepairManager::kOK) {
            passOn();
        }
    };
    for (std::int32_t i = 0; i < job.read.lines; ++i) {
        // A short line ends the reading, but lines that the repair still holds are passed on
        // below.
        if (job.source->Read(line.data(), lineBytes) < lineBytes) break;
        if (!repair) {
            passOn();
        } else {
            repair->PutLine(line.data());
            passRepairedLinesOn();
        }
    }
    if (!repair) return;
    // Must come before the last round, as it tells the repair to give out the final lines without
    // waiting for more.
    repair->SetInputFinished();
    passRepairedLinesOn();
}

// The block becomes the preview of a file, which keeps the colours of its source.
void CImageData::CorrectBlock(std::int32_t width, std::int32_t lineCount, const std::uint16_t* source,
                              std::uint16_t* output) {
    PrepareCorrections();
    const std::size_t lineSamples = 3 * std::size_t(width);
    // The chain writes straight into the caller's memory, which must hold 3 * width * lineCount
    // samples: 1440000 of them, or 2880000 bytes, for 800 by 600 pixels.
    CStreamDirectMemory block(output, static_cast<std::uint32_t>(lineSamples * lineCount * sizeof *output));
    CLineCorrection correction(width, *this, std::make_unique<CLineHandler>(width, &block), nullptr, 0.0f,
                               1.0f, false);
    for (std::int32_t i = 0; i < lineCount; ++i) {
        correction.ProcessLine(source + lineSamples * i);
    }
    (void)correction.Flush();
}
