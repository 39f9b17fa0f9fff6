#pragma once

#include <cstdint>

#include "Win/Source/shell/save_result.h"
#include "engine/pipeline/source/scan_status.h"
#include "platform/base/string.h"

class CApp;
class CImageData;
class CNewFile;

// Turns the image on the screen into a finished TIFF or JPEG file: a film by a final scan in the foreground,
// a raw capture by a background task. An older file of that name stays until the new one is complete. The
// application owns the one object, which remembers the user's last choices.
class CFinalSave {
public:
    explicit CFinalSave(CApp& app) : m_app(app) {}

    // The user is asked for an empty path. A given one is a batch's, which must not wait for the user: it
    // always gets TIFF data, and a file that cannot be written throws in place of a message.
    SaveResult Run(CString& path);

private:
    // Empty when the user cancels.
    CString AskForPath();
    bool ConfirmProfiles();
    bool ConfirmCopyOfTiff(const CString& path, bool asJpeg);
    CString ProposeName();
    bool AskForQuality(std::int32_t mode);
    static CString DescribeExcess(CImageData& image, bool asJpeg);
    SaveResult SaveStored(CString& path);
    SaveResult ScanAndSave(const CString& path, bool asJpeg);
    SaveResult WriteTiff(const CString& path, const CString& title);
    ScanStatus WriteImage(CNewFile& file, const CString& title);
    SaveResult ConvertToJpeg(const CString& tiffPath, const CString& jpegPath);

    CApp& m_app;
    std::uint32_t m_untitledCount = 0;
    bool m_lastWasJpeg = false;
    bool m_isBatch = false;
};
