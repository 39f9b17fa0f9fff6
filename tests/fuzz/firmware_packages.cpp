// Firmware packages for camera bodies.

#include "engine/camera/firmware/kvp_package.h"
#include "tests/fuzz/fuzzing.h"
#include "tests/support/engine/kvp_builder.h"

// Parses damaged bytes as a firmware package and checks that the texts and blocks it yields lie
// within those bytes. The parts are compared by address, so they must point into the input and not
// into copies. The seed is one built package with tests and three files.
std::vector<std::string> MakeSeeds() {
    KvpBuilder builder;
    builder.TestValue(7, 0x1200, 0xFF00, 5, 0).TestAttached(1, 3, 1);
    builder.AddFile(0x84, 0, {{0x100, {1, 2, 3, 4}}, {0x200, {5}}}).AddFile(0x86, 1, {{8, {6, 7}}});
    const KvpBuilder::Bytes file = builder.AddFile(0x84, 2, {{0x41, {1, 2, 3}}}).Build();
    return {{file.begin(), file.end()}};
}

void ReadDamaged(std::string_view data) {
    const auto expectInside = [&](const auto& part) {
        const auto* const start = reinterpret_cast<const char*>(part.data());
        // A part may end exactly where the data ends. Empty parts are let through, since their
        // pointer need not point into the data.
        if (!part.empty() && (start < data.begin() || start + part.size() > data.end())) std::abort();
    };
    KvpPackage package;
    if (ParseKvpPackage({reinterpret_cast<const std::uint8_t*>(data.data()), data.size()}, package) !=
        KvpParseResult::kOK)
        return;
    expectInside(package.name);
    expectInside(package.description);
    for (const KvpTest& test : package.tests)
        expectInside(test.failureText);
    for (const KvpFile& file : package.files) {
        expectInside(file.description);
        for (const KvpBlock& block : file.blocks)
            expectInside(block.data);
    }
}
