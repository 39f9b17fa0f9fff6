// What a TIFF file says about its picture outside the IPTC data: in XMP data, and in tags of its own.
#pragma once

class CImageFileDirectory;
class CIPTCHandler;

// Adds it where the handler has no text yet.
void AddOtherTexts(const CImageFileDirectory& directory, CIPTCHandler& texts);
