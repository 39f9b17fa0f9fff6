// Output files, and blocks of pixels that other windows have converted.

#include <algorithm>

#include "engine/foundation/stream.h"
#include "engine/foundation/stream_factory.h"
#include "engine/imagemodel/color_services.h"
#include "engine/pipeline/display_correction.h"
#include "engine/pipeline/film_repair_manager.h"
#include "engine/pipeline/image_data.h"
#include "engine/pipeline/image_rotation.h"
#include "engine/pipeline/line_correction.h"
#include "engine/pipeline/line_handler.h"
#include "engine/pipeline/resize.h"

// --- Files ---

std::int16_t CImageData::SaveProcessedImage(const CFileSpec& file, const char* title) {
    const std::unique_ptr<CStream> output = gStreamFactory->OpenFileStream(file);
    // What an older file leaves behind the image would stay in it.
    output->SetLength(0);
    // The directory goes in ahead of the pixels, because RotateImage takes the output's position
    // at its start as the beginning of the image.
    const std::int16_t directoryStatus = CreateTiffDirectory(*output);
    if (directoryStatus != 0) return directoryStatus;

    // Line art is written without turning, and CreateTiffDirectory makes the same exception for
    // its sizes. The two conditions must stay in step.
    const bool rotates = m_description->GetRotation() != 0 && m_correction->GetMode() != kModeLineArt;
    if (!rotates) return WriteProcessedImage(*output, title);
    const std::unique_ptr<CStream> unrotated =
        gStreamFactory->OpenFileStream(CFileSpec("*tempinc*", 0, 0, false, 0, 0));
    const std::int16_t status = WriteProcessedImage(*unrotated, title);
    // Only a finished image is turned. After a cancel or an error rows could be missing, and
    // RotateImage throws when it cannot read them all.
    if (status != kScanFinished) return status;
    constexpr std::int32_t memory = 5000000;
    return WriteRotatedLines(*unrotated, *output, memory) == kScanCancelled ? kScanCancelled : status;
}

// Returns 0 on success and 1 when there is no directory or it does not accept the image. A profile
// without a size or a block is left out and does not fail the file.
std::int16_t CImageData::CreateTiffDirectory(CStream& output) {
    const std::unique_ptr<CImageDirectory> directory = CreateDirectory(output);
    if (!directory) return 1;
    const std::int32_t mode = m_correction->GetMode();
    if (m_correction->GetEmbedProfile()) {
        constexpr std::uint16_t profileTag = 34675;
        constexpr std::uint16_t undefinedType = 7;
        // The size is needed first, since the block is reserved with it before the profile is
        // written there.
        const std::int32_t size = m_colorManager->FlattenProfileToEmbed(mode);
        CStream* const block = size > 0 ? directory->AddTagBlock(profileTag, undefinedType, size) : nullptr;
        if (block) m_colorManager->FlattenProfileToEmbedEx(*block, mode);
    }
    std::int32_t width = m_description->GetOutputWidth();
    std::int32_t height = m_description->GetOutputHeight();
    // The directory has to give the sizes after turning: 3000 by 2000 pixels turned by 90 degrees
    // become rows of 2000 pixels, 3000 of them.
    if (mode != kModeLineArt) m_description->SwapForRotation(width, height);
    constexpr std::uint16_t inch = 2;
    return directory->SetImage(height, width, mode, m_description->GetResolution(), inch) ? 0 : 1;
}

std::int16_t CImageData::WriteRotatedLines(CStream& unrotated, CStream& output, std::int32_t memory) {
    // These are the sizes before turning, as the temporary file holds them; RotateImage works out
    // the new row length itself. 48 bits a pixel become 6 bytes.
    const ImageToRotate image{m_description->GetOutputWidth(), m_description->GetOutputHeight(),
                              GetBitsPerPixel() / 8};
    const auto isCancelled = [this] { return m_progress->CheckCancel(); };
    return RotateImage(unrotated, output, image, m_description->GetRotation(), memory, isCancelled)
               ? 0
               : kScanCancelled;
}

// --- Blocks of pixels ---

void CImageData::ConvertLines(CStream& source, CStream& output, std::int64_t pixelCount) {
    // The correction is made for this many pixels, so no call may pass more. 12000 pixels go
    // through as 5000, 5000 and 2000.
    constexpr std::int32_t chunkPixels = 5000;
    constexpr std::int32_t pixelBytes = 6;
    PrepareCorrections();
    CDisplayCorrection correction(*this, chunkPixels);
    std::vector<std::uint16_t> pixels(3 * chunkPixels);
    while (pixelCount > 0) {
        const auto wanted = static_cast<std::int32_t>(std::min<std::int64_t>(pixelCount, chunkPixels));
        // A short read is accepted and counted in whole pixels; the division drops the bytes of an
        // incomplete one. When not even one pixel arrives, the loop ends before pixelCount is used
        // up.
        const std::int32_t count = source.Read(pixels.data(), wanted * pixelBytes) / pixelBytes;
        if (count == 0) break;
        output.Write(correction.Correct(pixels.data(), count, false), count * pixelBytes);
        pixelCount -= count;
    }
}

namespace {

// Takes the lines that a job reads, cuts their border off and writes them in the size of the output.
class ResizedOutput {
public:
    // Job and resizer are kept as references and must outlive this object. The resizer is set up
    // anew for each job, and only when the widths differ.
    ResizedOutput(const CImageData::ResizeJob& job, CResize& resizer)
        : m_job(job),
          m_resizer(resizer),
          m_line(3 * std::size_t(job.outputWidth)),
          m_linesToSkip(job.read.marginLines),
          m_linesLeft(job.sourceHeight),
          m_outputLinesLeft(job.outputHeight) {
        if (Resizes()) {
            resizer.Init(job.sourceWidth, job.sourceHeight, job.outputWidth, job.outputHeight);
        }
    }

    // Lines count from the top of what was read: the first marginLines are dropped, the next
    // sourceHeight are used, and further ones are ignored.
    void PutLine(const std::uint16_t* line) {
        if (m_linesToSkip > 0) {
            --m_linesToSkip;
            return;
        }
        if (m_linesLeft == 0) return;
        --m_linesLeft;
        // Skips the left margin, three samples for each pixel. The right margin falls away because
        // only the needed width is used.
        line += 3 * m_job.read.marginPixels;
        if (!Resizes()) {
            m_job.output->Write(line, m_job.outputWidth * 6);
            return;
        }
        bool taken = false;
        // One source line can give several output lines when enlarging, or none when reducing. The
        // same line is therefore offered until the resizer has taken it, or until the output has
        // all its lines.
        while (!taken && m_outputLinesLeft > 0) {
            bool ready = false;
            m_resizer.ProcessLine(line, m_line.data(), taken, ready);
            if (!ready) continue;
            m_job.output->Write(m_line.data(), m_job.outputWidth * 6);
            --m_outputLinesLeft;
        }
    }

private:
    // Only the widths decide. With equal widths the lines go out as they are, and outputHeight
    // plays no part.
    bool Resizes() const { return m_job.sourceWidth != m_job.outputWidth; }

    const CImageData::ResizeJob& m_job;
    CResize& m_resizer;
    std::vector<std::uint16_t> m_line;
    std::int32_t m_linesToSkip;
    std::int32_t m_linesLeft;
    std::int32_t m_outputLinesLeft;
};

}  // namespace

void CImageData::ResizeLines(const ResizeJob& job) {
    if (!m_resizer) m_resizer = std::make_unique<CResize>();
    ResizedOutput output(job, *m_resizer);
    CFilmRepairManager* repair = nullptr;
    if (m_correction->GetApplyDust()) {
        SetupDustRepair(job.read.linePixels, job.resolution, ReadsFile() ? 2.0 : 1.0, true);
        // An inactive repair counts as none, so the lines go straight to the output.
        if (m_repair && m_repair->IsActive()) repair = m_repair.get();
    }

    std::vector<std::uint16_t> line(3 * std::size_t(job.read.linePixels));
    const std::int32_t lineBytes = job.read.linePixels * 6;
    const auto takeRepairedLines = [&] {
        // The repair gives lines back at its own pace, so after each line put in, whatever is
        // ready is fetched, be it none or several.
        while (repair->GetLine(line.data()) == CFilmRepairManager::kOK) {
            output.PutLine(line.data());
        }
    };
    for (std::int32_t i = 0; i < job.read.lines; ++i) {
        // A source that ends early ends the job without an error; an incomplete line is not used.
        if (job.source->Read(line.data(), lineBytes) < lineBytes) break;
        if (!repair) {
            output.PutLine(line.data());
        } else {
            repair->PutLine(line.data());
            takeRepairedLines();
        }
    }
    if (!repair) return;
    // The repair must learn that no more lines come before the last ones are fetched, and it is
    // released only after that.
    repair->SetInputFinished();
    takeRepairedLines();
    repair->Release();
}

namespace {

// Ends a chain in memory, in the colours of the output.
class BlockHandler : public CLineHandler {
public:
    BlockHandler(std::int32_t width, CColorServices& colorManager, std::uint16_t* block)
        : CLineHandler(width, nullptr), m_colorManager(colorManager), m_position(block) {}

    // Converts the line in place before copying it. Each call moves m_position on by 3 * m_width
    // samples without a check, so the block needs room for every line that the chain delivers.
    std::int16_t ProcessLine(std::uint16_t* line) override {
        m_colorManager.RGBToRGB(kSourceDestination, line, m_width, kOutRGB);
        m_position = std::copy_n(line, 3 * m_width, m_position);
        return 0;
    }

private:
    CColorServices& m_colorManager;
    std::uint16_t* m_position;
};

}  // namespace

void CImageData::CorrectBlock(std::int32_t width, std::int32_t lineCount, const std::uint16_t* source,
                              std::uint16_t* output) {
    PrepareCorrections();
    CLineCorrection correction(width, *this, std::make_unique<BlockHandler>(width, *m_colorManager, output),
                               nullptr, 0.0f, 1.0f, false);
    for (std::int32_t i = 0; i < lineCount; ++i) {
        correction.ProcessLine(source + 3 * std::size_t(width) * i);
    }
    // The output may be used only after this, as the chain can still hold lines back.
    correction.Flush();
}
