// What the random user of a film lab (lab.cpp) has ordered, and knows of its scanners. Kept from one start of
// the program to the next.
#pragma once

#include "tests/fuzz/random_user/picture_user.h"

// Of a custom frame, since the order.
enum class FrameState { AsOrdered, Moved, Deleted };

// A row of the batch list: which part of which picture its file must show, and how large.
struct Order {
    std::string name;
    Fields shown;
    // In centimetres.
    std::array<double, 2> printed{};
    int tolerance = 0;
    double pixelsPerInch = 0;
    int scanner = 0;
    int film = 0;
    // In a feeder.
    int place = 0;
    // Empty for a built-in one.
    std::string frame;
    FrameState frameState = FrameState::AsOrdered;
    bool hasCrop = false;
    // Then it is for whatever film lies in such a holder.
    bool isOfPreset = false;
};

struct OrderBook {
    std::vector<Order> orders;
    // The custom ones.
    std::vector<std::string> frames;
    // The one that is used, and the film in each.
    int scanner = 0;
    std::array<int, 2> films{};

    void Write(const std::string& path) const;
    void Read(const std::string& path);
};
