// The browser's model over the images inside a camera back: listing and deleting them.

#include "engine/backstorage/directory/image_directory.h"
#include "engine/backstorage/export/back_image_exporter.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/colour/color_manager.h"
#include "engine/foundation/progress.h"
#include "engine/pipeline/image_data.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

CY58_ImageDirectory* CThumbnailHandler::GetBankSource() const {
    return m_pCamera ? m_pCamera->GetProtocol()->GetImageDirectory() : nullptr;
}

CFileSpec CThumbnailHandler::GetBackDeviceProfile(std::int32_t serial) {
    return {};
}
