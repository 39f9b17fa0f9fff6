/*
 * Copies a bitmap by decoding a bitmap file buffer built from its header and pixels, then turns
 * that copy to absolute angles.
 */
#include "Win/Source/framework/bitmaps/rotated_image_dib.h"

#include "Win/Source/framework/bitmaps/file_bitmap.h"
#include "Win/Source/framework/bitmaps/image_dib.h"

bool CRotatedImageDIB::CreateFrom(const CImageDIB& bitmap) {
    m_angle = 0;
    return m_image.Decode(CFileBitmap(&bitmap.GetHeader(), bitmap.GetPixels()).GetBuffer());
}

bool CRotatedImageDIB::RotateTo(float angle) {
    if (angle != 0 && angle != 90 && angle != 180 && angle != 270) return false;
    // Only the difference is turned: going from 270 to 90 passes -180 to Rotate.
    if (angle == m_angle || !m_image.Rotate(static_cast<int>(angle - m_angle))) return false;
    m_angle = angle;
    return true;
}
