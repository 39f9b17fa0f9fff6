// One of each record that is kept in files.
#pragma once

#include <memory>
#include <vector>

#include "engine/foundation/application/window_state.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/time/date_time.h"
#include "engine/imagemodel/curves/curve.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/neutralization.h"
#include "engine/imagemodel/preferences/preferences.h"

using Records = std::vector<std::unique_ptr<CStreamable>>;

// The vector owns the records and knows them only as CStreamable, so a test can treat them all
// alike, and a class that is added here must derive from it. Most are in the state that their
// default constructor leaves.
inline Records MakeRecords() {
    Records records;
    records.push_back(std::make_unique<CDateTime>());
    // Given a size, so that there are pixels in the record as well.
    records.push_back(std::make_unique<CBitMap32Buffer>(40, 3));
    records.push_back(std::make_unique<CPointCurve>());
    records.push_back(std::make_unique<CImageCorrection>());
    records.push_back(std::make_unique<CImageDescription>());
    // Both parts are handed over as unique pointers, so the setting needs no other owner for them.
    records.push_back(std::make_unique<CImageSetting>(std::make_unique<CImageCorrection>(),
                                                      std::make_unique<CImageDescription>()));
    records.push_back(std::make_unique<CPreferences>());
    records.push_back(std::make_unique<CFrameManager>());
    records.push_back(std::make_unique<CFileSpec>());
    records.push_back(std::make_unique<CWindowState>());
    records.push_back(std::make_unique<CNeutralization>());
    return records;
}
