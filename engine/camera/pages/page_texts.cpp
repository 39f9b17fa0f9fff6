#include "engine/camera/pages/page_texts.h"

#include <initializer_list>
#include <utility>

namespace {

std::string FindName(std::int32_t code, std::initializer_list<std::pair<std::int32_t, const char*>> names) {
    for (const auto& [namedCode, name] : names) {
        if (namedCode == code) return name;
    }
    return std::to_string(code);
}

}  // namespace

std::string GetAdapterText(std::int32_t adapter) {
    return FindName(adapter, {{0, "UnknownAdapter"},
                              {1, "MamiyaRZ67"},
                              {2, "Mamiya645Pro"},
                              {3, "FujiGX680"},
                              {4, "KorveLundeVXX"},
                              {5, "Rollei600X"},
                              {6, "MamiyaRB"}});
}

std::string GetCCDTypeText(std::int32_t type) {
    return FindName(type, {{4, "Kodak KAF 16802C"}, {6, "Kodak KAF 22000C"}});
}

std::string GetIRFilterText(std::int32_t filter) {
    return FindName(filter, {{0, "BG39"}, {1, "BG40"}});
}

std::string GetCameraBodyText(std::int32_t body) {
    return FindName(body, {{100, "KorveLunde VC"},
                           {101, "Mamiya RZ67"},
                           {108, "Rollei 6008Int"},
                           {110, "Fuji GX680 1 or 2"},
                           {112, "Mamiya 645Pro"},
                           {113, "Fuji GX680 3"},
                           {115, "Rollei Others"},
                           {119, "KorveLunde VB"},
                           {120, "KorveLunde VA"},
                           {122, "Sarbeck II"},
                           {123, "Rollei 6008AF"},
                           {124, "Mamiya RB"},
                           {125, "Manual"},
                           {132, "Marlo Q4"},
                           {133, "Marlo Q5"},
                           {250, "Black Box"}});
}

std::string GetSlotStateText(std::int32_t state) {
    return FindName(
        state, {{0, "Free"}, {1, "Filling"}, {2, "Holding"}, {3, "InUse"}, {4, "Reading"}, {5, "Writing"}});
}

std::string GetSequenceTypeText(std::int32_t type) {
    return FindName(type, {{0, "Idle"},
                           {1, "Single shot"},
                           {2, "Black shot"},
                           {3, "4 shot"},
                           {4, "16 shot"},
                           {5, "Live video"}});
}
