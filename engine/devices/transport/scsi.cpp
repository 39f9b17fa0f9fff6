#include "engine/devices/transport/scsi.h"

#include <algorithm>
#include <cstdio>

namespace {

struct CommandName {
    std::uint8_t opcode;
    const char* name;
};

#define NAMED(opcode) \
    { opcode, #opcode }
constexpr CommandName kCommandNames[] = {
    NAMED(kHwiUnitReady),      NAMED(kHwiReqSense),    NAMED(kHwiRead),       NAMED(kHwiWrite),
    NAMED(kHwiInquiry),        NAMED(kHwiReserve),     NAMED(kHwiRelease),    NAMED(kHwiScan),
    NAMED(kHwiSendDiagnostic), NAMED(kHwiSetWindow),   NAMED(kHwiGetWindow),  NAMED(kHwiReadExt),
    NAMED(kHwiWriteExt),       NAMED(kHwiWriteBuffer), NAMED(kHwiReadBuffer), NAMED(kHwiLogSense),
    NAMED(kHwiModeSelect),     NAMED(kHwiModeSense),   NAMED(kHwiBoot),       NAMED(kHwiIShutDown),
    NAMED(kHwiLightSet),       NAMED(kHwiFlashWrite),  NAMED(kHwiScanStop),   NAMED(kHwiScannerReady),
    NAMED(kHwiMotorMove),      NAMED(kHwiMotorGet),    NAMED(kHwiSetFilter),  NAMED(kHwiIOGet),
    NAMED(kHwiIOSet),          NAMED(kHwiSetScanMode),
};
#undef NAMED

struct StatusName {
    std::uint16_t status;
    const char* name;
    const char* description;
};

constexpr StatusName kStatusNames[] = {
    {0x00, "STATUS_GOOD", "Status Good"},
    {0x02, "STATUS_CHKCOND", "Check Condition"},
    {0x04, "STATUS_CONDMET", "Condition Met"},
    {0x08, "STATUS_BUSY", "Busy"},
    {0x10, "STATUS_INTERM", "Intermediate"},
    {0x14, "STATUS_INTCDMET", "Intermediate-condition met"},
    {0x18, "STATUS_RESCONF", "Reservation conflict"},
    {0x22, "STATUS_COMTERM", "Command Terminated"},
    {0x28, "STATUS_QFULL", "Queue full"},
};

constexpr std::uint8_t kDataOutOpcodes[] = {kHwiWrite,      kHwiSetWindow,  kHwiWriteExt,  kHwiWriteBuffer,
                                            kHwiModeSelect, kHwiFlashWrite, kHwiMotorMove, kHwiSetFilter,
                                            kHwiIOSet,      kHwiSetScanMode};

constexpr std::uint8_t ByteOf(std::uint32_t value, int index) {
    return static_cast<std::uint8_t>(value >> (8 * index));
}

}  // namespace

bool IsDataOut(std::uint8_t opcode) {
    return std::ranges::find(kDataOutOpcodes, opcode) != std::end(kDataOutOpcodes);
}

Cdb MakeCdb(std::uint8_t opcode, std::uint32_t address, std::uint32_t length, std::uint8_t byte1) {
    if (GetCdbLength(opcode) == 6)
        return {opcode, ByteOf(address, 2), ByteOf(address, 1), ByteOf(address, 0), ByteOf(length, 0)};
    return {opcode,
            byte1,
            ByteOf(address, 3),
            ByteOf(address, 2),
            ByteOf(address, 1),
            ByteOf(address, 0),
            ByteOf(length, 2),
            ByteOf(length, 1),
            ByteOf(length, 0),
            0};
}

const char* GetCommandName(std::uint8_t opcode) {
    const auto* found = std::ranges::find(kCommandNames, opcode, &CommandName::opcode);
    return found == std::end(kCommandNames) ? "Unknown" : found->name;
}

std::string GetStatusText(ScsiStatus status) {
    const auto value = static_cast<std::uint16_t>(status);
    const auto* found = std::ranges::find(kStatusNames, value, &StatusName::status);
    char text[96];
    if (found == std::end(kStatusNames))
        std::snprintf(text, sizeof text, "Unknown! StatusCode:0x%x", value);
    else
        std::snprintf(text, sizeof text, "StatusCode:%s [0x%x %s]", found->name, value, found->description);
    return text;
}
