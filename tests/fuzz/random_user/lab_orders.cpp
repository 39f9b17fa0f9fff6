/*
 * Saves an order book as plain text and loads it again, with the values in a fixed order and no
 * labels. The scanner, the two films and the counts of frames and orders come first, then a line
 * for each frame and one for each order. Read takes the values in the order in which Write puts
 * them, so a change to one needs the same change to the other.
 */
#include "tests/fuzz/random_user/lab_orders.h"

#include <fstream>
#include <iomanip>

namespace {

// One function for both directions, so that neither forgets a value.
template <class Visit>
void VisitOrder(auto& order, const Visit& visit) {
    visit(order.name), visit(order.frame);
    for (auto& side : order.printed)
        visit(side);
    visit(order.tolerance), visit(order.pixelsPerInch), visit(order.scanner), visit(order.film);
    visit(order.place), visit(order.hasCrop);
}

}  // namespace

void OrderBook::Write(const std::string& path) const {
    std::ofstream file(path);
    file << scanner << ' ' << films[0] << ' ' << films[1] << ' ' << frames.size() << ' ' << orders.size()
         << '\n';
    for (const std::string& frame : frames)
        file << std::quoted(frame) << '\n';
    for (const Order& order : orders) {
        VisitOrder(order, [&file]<class Value>(const Value& value) {
            // Quotes keep a name with spaces, or an empty one, together as one value; without them
            // the values behind it would shift when read.
            if constexpr (std::is_same_v<Value, std::string>)
                file << std::quoted(value) << ' ';
            else
                file << value << ' ';
        });
        file << static_cast<int>(order.frameState) << ' ' << order.shown.size();
        for (const Rgb& field : order.shown)
            file << ' ' << field[0] << ' ' << field[1] << ' ' << field[2];
        file << '\n';
    }
}

void OrderBook::Read(const std::string& path) {
    std::ifstream file(path);
    std::size_t frameCount = 0, orderCount = 0;
    // The counts start at zero and a stream that failed to open leaves them so: without a file
    // both lists end empty, while scanner and films keep their values.
    file >> scanner >> films[0] >> films[1] >> frameCount >> orderCount;
    frames.resize(frameCount);
    for (std::string& frame : frames)
        file >> std::quoted(frame);
    orders.resize(orderCount);
    for (Order& order : orders) {
        VisitOrder(order, [&file]<class Value>(Value& value) {
            if constexpr (std::is_same_v<Value, std::string>)
                file >> std::quoted(value);
            else
                file >> value;
        });
        int state = 0;
        std::size_t fieldCount = 0;
        file >> state >> fieldCount;
        order.frameState = static_cast<FrameState>(state);
        order.shown.resize(fieldCount);
        for (Rgb& field : order.shown)
            file >> field[0] >> field[1] >> field[2];
    }
}
