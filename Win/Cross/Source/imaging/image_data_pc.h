#pragma once

#include "Win/Cross/Source/windows/progress_pc.h"
#include "engine/pipeline/image/image_data.h"

// The application's image: shows its passes in the progress window, and has room for longer rings of lines.
class CImageDataPC : public CImageData {
public:
    // The callback learns of every position of a pass. Only this image has the film scanner.
    explicit CImageDataPC(CProgressPC::PositionCallback callback = {});
    // For a background job, which has a progress of its own.
    explicit CImageDataPC(std::unique_ptr<CProgress> progress);
    ~CImageDataPC() override;

    // Where nobody else owns the colour manager.
    void TakeColorManager(std::unique_ptr<CColorServices> colorManager);

    // The correction's profiles are found by their names alone.
    void CheckProfiles();

    std::unique_ptr<CSharpenAndBlur> MakeSharpenFilter(const FilterJob& job) const override;

protected:
    std::int32_t GetLineBufferBudget() const override { return 20000000; }
    std::unique_ptr<CScanner> CreateFileScanner() override;
    std::unique_ptr<CImageDirectory> CreateDirectory(CStream& output) override;

private:
    std::unique_ptr<CColorServices> m_ownColorManager;
};
