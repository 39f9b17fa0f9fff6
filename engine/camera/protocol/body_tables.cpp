#include "engine/camera/protocol/body_tables.h"

#include <algorithm>
#include <initializer_list>

#include "engine/camera/protocol/camera_back_protocol.h"

namespace {

bool IsOneOf(std::int32_t body, std::initializer_list<std::int32_t> bodies) {
    return std::ranges::find(bodies, body) != bodies.end();
}

}  // namespace

CCameraBackProtocol::BodyTimings CCameraBackProtocol::GetBodyTimingDefaults(std::int32_t body) {
    if (IsOneOf(body, {100, 119})) return {33, 95};
    if (body == 101) return {166, 166};
    if (IsOneOf(body, {102, 114, 115})) return {200, 200};
    if (IsOneOf(body, {108, 117, 118})) return {45, 45};
    if (body == 110) return {88, 88};
    if (IsOneOf(body, {112, 121, 129, 130, 131})) return {94, 106};
    if (body == 113) return {170, 301};
    if (body == 116) return {309, 309};
    if (body == 120) return {33, 135};
    if (body == 122) return {154, 154};
    if (IsOneOf(body, {128, 134, 135})) return {0, 0};
    return {80, 80};
}

bool CCameraBackProtocol::IsKnownOldBackBody(std::int32_t body) {
    return (body >= 100 && body <= 120) || IsOneOf(body, {122, kBodyDigital, 253, kBodyGeneric});
}

bool IsRolleiWithControls(std::int32_t body) {
    return IsOneOf(body, {108, 116, 117, 118});
}

bool IsControlledByAllBacks(std::int32_t body) {
    return IsRolleiWithControls(body) || body == 123;
}

bool IsControlledByBankBacks(std::int32_t body) {
    return IsOneOf(body, {128, 134, 135});
}

bool IsOfferedForBankBacks(std::int32_t body) {
    return (body >= 122 && body <= 131) ||
           IsOneOf(body, {100, 101, 108, 110, 112, 113, 115, 116, 119, 120, 134, 135});
}

std::int32_t ToBankBodyCode(std::int32_t body) {
    if (body == kBodyRolleiIntegral) return kBodyRolleiWithoutIO;
    return IsOfferedForBankBacks(body) || body == kBodyRolleiWithoutIO || body == kBodyDigital
               ? body
               : kBodyUnsupported;
}

std::int32_t FromBankBodyCode(std::int32_t code) {
    return code == kBodyRolleiWithoutIO ? kBodyRolleiIntegral : code;
}

bool IsOfferedForAdapter(std::int32_t body, std::uint8_t adapter) {
    if (body == kBodyUnsupported)
        return adapter >= 1 && adapter <= kAdapterFlashSync && adapter != kAdapterZ7S;
    switch (adapter) {
        case 1:
            return body == 101;
        case 2:
            return body == 112;
        case 3:
            return IsOneOf(body, {110, 113});
        case 4:
            return IsOneOf(body, {100, 116, 119, 120, 122, 134});
        case 5:
            return IsOneOf(body, {108, 115, 116, 123});
        case 6:
            return body == 124;
        case 7:
            return body == 128;
        case 8:
            return IsOneOf(body, {129, 130});
        case 9:
            return body == 131;
        case kAdapterZ7S:
            return IsOneOf(body, {128, 135});
        case kAdapterFlashSync:
            return IsOneOf(body, {100, 119, 120, 125});
        default:
            return false;
    }
}

bool FitsAdapter(std::int32_t body, std::uint8_t adapter) {
    const bool hasOneBody = adapter == 2 || adapter == 7 || adapter == 9;
    if (!hasOneBody && body != 116) return true;
    return body != kBodyUnsupported && IsOfferedForAdapter(body, adapter);
}
