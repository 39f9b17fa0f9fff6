#pragma once

#include "engine/foundation/texts/text_helpers.h"
#include "engine/imagemodel/setups/setup_handler_batch.h"

// Lists the presets of older versions, ".bpr", too.
class CSetupHandlerBatchPC : public CSetupHandlerBatch {
protected:
    bool IsOwnFile(const CFileSpec& file) const override {
        return CSetupHandlerBatch::IsOwnFile(file) || LowerCase(GetSetupExtension(file.GetName())) == ".bpr";
    }
};
