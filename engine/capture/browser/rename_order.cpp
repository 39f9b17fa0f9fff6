/*
 * Follows each file to the one that still holds its new name, and lists such a chain from its far
 * end back.
 */
#include "engine/capture/browser/rename_order.h"

#include <map>

std::vector<std::size_t> GetRenameOrder(std::span<const std::string> formerNames,
                                        std::span<const std::string> newNames) {
    std::map<std::string, std::size_t> owners;
    for (std::size_t file = 0; file < formerNames.size(); ++file)
        owners[formerNames[file]] = file;
    std::vector<std::size_t> order;
    std::vector<bool> isPlaced(formerNames.size());
    for (std::size_t first = 0; first < formerNames.size(); ++first) {
        // Each waits for the one that still has its name.
        std::vector<std::size_t> waiting;
        // Also stops at a placed file, so files that swap names end the walk.
        for (std::size_t file = first; !isPlaced[file];) {
            isPlaced[file] = true;
            waiting.push_back(file);
            const auto owner = owners.find(newNames[file]);
            if (owner == owners.end()) break;
            file = owner->second;
        }
        // With a to b and b to c the walk finds 0, 1; reversed, 1 goes first.
        order.insert(order.end(), waiting.rbegin(), waiting.rend());
    }
    return order;
}
