// The controls of the batch scan window.
#pragma once

namespace BatchItem {

enum : unsigned {
    kAdd = 1002,
    kShow,
    kUpdate,
    kChangeFile,
    kRemove,
    kClear,
    kPresets,
    kSavePreset,
    kDeletePreset,
    kPreviewEach,
    kProgress,
    kScan,
    kStop,
    kPositionLabel = 1467,
    kPosition = 1468,
};

}  // namespace BatchItem
