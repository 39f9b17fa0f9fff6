// What belongs to the user of a file in a folder, in a form that can be compared. See `run` in this folder.
#pragma once

#include <filesystem>
#include <set>
#include <string>

class CImageCorrection;
class CImageDescription;

// How a picture looks: all settings but those of the device and the names of profiles, which the stored ones
// have in another form.
std::string DescribeLook(const CImageCorrection& correction, const CImageDescription& description);

// The lines that differ, as "key: now for before".
std::string CompareLooks(const std::string& now, const std::string& before);

struct WatchedFile {
    // Of a capture file. Its development changes the rest of it, which is the program's own.
    std::string look;
    // Of the other settings in its list.
    std::multiset<std::string> otherLooks;
    std::string byline;
    std::string caption;
    bool isApproved = false;
    std::string captureDate;
    // Of any other file.
    std::string bytes;
};

WatchedFile ReadWatchedFile(const std::filesystem::path& path);
