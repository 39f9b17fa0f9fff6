// What a TIFF file says about its picture outside the IPTC data: in XMP data, and in tags of its own.
#pragma once

#include <string>

class CImageFileDirectory;
class CIPTCHandler;

// Adds it where the handler has no text yet.
void AddOtherTexts(const CImageFileDirectory& directory, CIPTCHandler& texts);
// XMP data for a new version of the picture, with what has no place in IPTC data, too. What tells how the
// former one is to be turned and corrected is left out. Empty when nothing else is there.
std::string MakeXmpOfTexts(const CImageFileDirectory& directory);
