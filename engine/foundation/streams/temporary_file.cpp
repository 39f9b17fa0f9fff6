/*
 * Chooses between the target's volume and the program's own for a temporary file, and keeps a
 * million bytes free on either.
 */
#include "engine/foundation/streams/temporary_file.h"

#include "engine/foundation/streams/stream_factory.h"

static bool HasRoomBeside(const CFileSpec& file, double bytes) {
    constexpr double reserve = 1000000;
    return bytes < gStreamFactory->GetFreeSpace(GetTemporaryBeside(file)) - reserve;
}

CFileSpec GetTemporaryFor(const CFileSpec& file, double bytes) {
    // Beside the target both files share one volume, hence twice the size. If neither place has
    // room, the target's is taken.
    const bool isOnlyElsewhere = !HasRoomBeside(file, 2 * bytes) && HasRoomBeside({}, bytes);
    return GetTemporaryBeside(isOnlyElsewhere ? CFileSpec() : file);
}

bool HasRoomForPicture(const CFileSpec& file, double bytes, bool needsTemporary) {
    if (!HasRoomBeside(file, bytes)) return false;
    return !needsTemporary || HasRoomBeside(file, 2 * bytes) || HasRoomBeside({}, bytes);
}
