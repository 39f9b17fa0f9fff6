// Where a picture was taken: the directory of its own that a TIFF file has for that.
#pragma once

class CImageFileDirectory;

// False when the new file has no room. A directory that can't be read is left out.
bool CopyPlaceDirectory(const CImageFileDirectory& from, CImageFileDirectory& to);
