/*
 * Fits the shared image class with this application's parts: progress, scanners, the sharpening
 * filter and the directory for output. The constructors hand their parts to the base class at
 * once, while the Make and Create methods build theirs when they are called.
 */
#include "Win/Cross/Source/imaging/image_data_pc.h"

#include "Win/Cross/Source/devices/scanner_scsi_pc.h"
#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/imaging/sharpen_and_blur_pc.h"
#include "Win/Cross/Source/system/processor.h"
#include "engine/devices/scanner/scanner_tiff.h"
#include "engine/imagemodel/color_services.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

CImageDataPC::CImageDataPC(CProgressPC::PositionCallback callback) {
    SetProgress(std::make_unique<CProgressPC>(-1, std::move(callback)));
    SetDeviceScanner(std::make_unique<CScannerSCSIPC>());
}

CImageDataPC::CImageDataPC(std::unique_ptr<CProgress> progress) {
    SetProgress(std::move(progress));
}

CImageDataPC::~CImageDataPC() = default;

void CImageDataPC::TakeColorManager(std::unique_ptr<CColorServices> colorManager) {
    // The base class gets the bare pointer first, since the move empties colorManager. A manager
    // owned before is destroyed only by the move, when the base class has already been given the
    // new one.
    SetColorManager(colorManager.get());
    m_ownColorManager = std::move(colorManager);
}

void CImageDataPC::CheckProfiles() {
    CImageCorrection& correction = *GetCorrection();
    // Works on a copy of the profile, which the setters below put back with volume and folder set
    // to 0.
    const auto forgetFolder = [](CFileSpec profile) {
        profile.SetVRefNum(0);
        profile.SetParID(0);
        return profile;
    };
    correction.SetInputProfile(forgetFolder(correction.GetInputProfile()));
    correction.SetRGBProfile(forgetFolder(correction.GetRGBProfile()));
    correction.SetCMYKProfile(forgetFolder(correction.GetCMYKProfile()));
    correction.SetGrayProfile(forgetFolder(correction.GetGrayProfile()));
}

// Without memory for a filter the lines go on unsharpened.
std::unique_ptr<CSharpenAndBlur> CImageDataPC::MakeSharpenFilter(const FilterJob& job) const {
    try {
        // Without any feature flags the base class's plain filter does. With some,
        // CSharpenAndBlurPC still decides for itself whether it can use vectors.
        if (GetCPUFeatureFlags() == 0) return CImageData::MakeSharpenFilter(job);
        return std::make_unique<CSharpenAndBlurPC>(job.colorManager, job.width, &job.correction,
                                                   &job.settings, job.noiseLevel, job.strength);
    } catch (...) {
        ReportCurrentException(__FILE__, __LINE__);
        // Null tells the caller that there is no filter; the exception ends here.
        return nullptr;
    }
}

std::unique_ptr<CScanner> CImageDataPC::CreateFileScanner() {
    return std::make_unique<CScannerTIFF>();
}

std::unique_ptr<CImageDirectory> CImageDataPC::CreateDirectory(CStream& output) {
    return std::make_unique<CImageFileDirectory>(&output, false);
}
