#pragma once

// The limits of a scan into a raw capture file, for its window and its page of the preferences.
namespace ScanQvx {

// Of the scanner's highest resolution; also the default.
constexpr int kHighestPercentage = 100;
constexpr int kMostMegabytes = 9999;
constexpr int kDefaultMegabytes = 1000;

}  // namespace ScanQvx
