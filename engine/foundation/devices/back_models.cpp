#include "engine/foundation/devices/back_models.h"

#include <algorithm>
#include <span>

namespace {

struct NamedCode {
    std::int32_t code;
    const char* name;
};

constexpr NamedCode kBackModels[] = {
    {1, "Vardelle 5130"},   {2, "Vardelle 5170"},  {3, "Vardelle 6190"},   {4, "Skarnvold 6190"},
    {5, "Skarnvold 6190S"}, {6, "Skarnvold 8150"}, {7, "Skarnvold 8150S"}, {8, "Solvane 40"},
    {9, "Solvane 160"},     {11, "Solvane 50C"},   {12, "Solvane 200C"},   {13, "Marlo Ruk"},
    {14, "Quorra"},
};

constexpr NamedCode kBodies[] = {
    {100, "KorveLunde VC"},
    {101, "Mamiya RZ67"},
    {102, "Sinar Expolux"},
    {103, "Rollei SLX"},
    {104, "Rollei 6002"},
    {105, "Rollei 6006"},
    {106, "Rollei 6008"},
    {107, "Rollei 6008SRC"},
    {108, "Rollei 6008 Integral"},
    {109, "Rollei 6003 Integral"},
    {110, "Fuji GX680-II"},
    {111, "Sinar Camera"},
    {112, "Mamiya 645 Pro"},
    {113, "Fuji GX680-III"},
    {114, "Rollei without IO"},
    {115, "Rollei Others"},
    {116, "Rollei Lens Control S"},
    {117, "Rollei 6003 Pro"},
    {118, "Rollei 6001 Pro"},
    {119, "Korvelunde VB"},
    {120, "Korvelunde VA"},
    {121, "Mamiya 645 Pro - Old adaptor"},
    {122, "Sarbeck II"},
    {123, "Rollei 6008 AF"},
    {124, "Mamiya RB"},
    {125, "Flash Sync"},
    {126, "Pinhole"},
    {128, "Korvelunde Z7"},
    {129, "Mamiya AF"},
    {130, "Mamiya AFD"},
    {131, "Contax 645"},
    {132, "Marlo Ruk"},
    {133, "Marlo Ruk5"},
    {134, "Schneider"},
    {135, "Korvelunde Z7S"},
    {250, "Black Box"},
    {253, "LV Special"},
};

const char* FindName(std::span<const NamedCode> table, std::int32_t code, const char* otherwise) {
    const auto found = std::ranges::find(table, code, &NamedCode::code);
    return found != table.end() ? found->name : otherwise;
}

}  // namespace

const char* BackModelName(std::int32_t modelCode) {
    return FindName(kBackModels, modelCode, kUnknownModelName);
}

const char* CameraBodyName(std::int32_t bodyCode) {
    return FindName(kBodies, bodyCode, bodyCode >= 100 && bodyCode <= 255 ? "Generic" : kUnknownModelName);
}
