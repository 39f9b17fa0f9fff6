// A KVP package: firmware for a camera body, with the tests that say whether it fits the body. It is checked
// as a whole when it is parsed. Its texts and data point into the file's bytes, which must outlive it.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

// A command to one of the body's controllers that reads or changes something.
struct ModuleRequest {
    std::uint8_t command = 0;
    std::array<std::uint8_t, 3> parameters{};
};

// The enumerations may hold any other byte of a package too.
struct KvpTest {
    enum class Kind : std::uint8_t { kModuleValue = 0, kAttachedModule = 2 };
    enum class Comparator : std::uint8_t { kEqual, kNotEqual, kBelow, kAtMost, kAbove, kAtLeast };
    enum class Action : std::uint8_t { kCancel, kAsk };

    Kind kind{};
    std::uint8_t module = 0;
    ModuleRequest request;
    std::uint32_t value = 0;
    std::uint32_t mask = 0;
    Comparator comparator{};
    Action action{};
    std::string_view failureText;
};

struct KvpBlock {
    // Of a test command: the command, in the low byte.
    std::uint32_t address = 0;
    std::span<const std::uint8_t> data;
    // The next block's offset in the file.
    std::uint32_t next = 0;
};

struct KvpFile {
    enum class Kind : std::uint8_t { kFlash, kEeprom, kTestCommands };

    std::uint8_t module = 0;
    Kind kind{};
    std::uint32_t totalSize = 0;
    std::string_view description;
    std::vector<KvpBlock> blocks;
};

struct KvpPackage {
    std::uint16_t year = 0;
    std::uint8_t month = 0;
    std::uint8_t day = 0;
    std::uint8_t hour = 0;
    std::uint8_t minute = 0;
    std::int32_t number = 0;
    std::int32_t version = 0;
    std::string_view name;
    std::string_view description;
    std::vector<KvpTest> tests;
    std::vector<KvpFile> files;
};

enum class [[nodiscard]] KvpParseResult{kOK, kWrongIdentifier, kWrongVersion, kDamaged};

KvpParseResult ParseKvpPackage(std::span<const std::uint8_t> file, KvpPackage& package);
