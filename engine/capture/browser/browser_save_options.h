#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/imagemodel/jpeg_options.h"

// In the order of the save dialog's list.
enum class BatchSaveMode : std::int32_t { Normal, Preview, Layers, Dng };

// How the browser saves its selection. Its model keeps them from one run to the next.
struct BrowserSaveOptions {
    // A folder with an empty name; for layers, the file.
    CFileSpec m_SaveFolder;
    // Those of an image's name that the folder's disk doesn't take; its file has "_" for them. Such a disk
    // doesn't tell upper from lower case either.
    std::string m_refusedCharacters;
    BatchSaveMode m_SaveMode = BatchSaveMode::Normal;
    // Each image with its own setting and crop, rather than with those of the shown image: that is chosen for
    // one run.
    bool m_bIndividualSettings = true;
    // Also those that have an output size of their own.
    bool m_bFullSize = false;
    // As it was before the questions.
    std::optional<CCaptureFlow::ShownSettings> m_shown;
    bool m_bSaveJpeg = false;
    JpegOptions m_jpegOptions;

    // For the order system.
    bool m_bExportJob = false;
    std::string m_ExportJobName;
    bool m_bDeleteAfterExport = false;
};
