/*
 * Exercises the scenes, the device registry and the simulated scanner as a caller would. The scene
 * tests read points or rows of colours through Render and compare them with the values expected
 * there. The scanner tests pass raw command blocks through Send and look at each result, then ask
 * the scanner what it made of them. A scanner keeps its state between commands, so within a test
 * their order matters.
 */
#include <gmock/gmock.h>

#include <QImage>
#include <QTemporaryDir>

#include "simulators/registry.h"
#include "simulators/scanner/simulated_scanner.h"
#include "simulators/scene/test_cards.h"

namespace {

using enum ScsiResult::Outcome;

SceneColour Sample(const CScene& scene, ScenePoint point) {
    SceneColour colour;
    scene.Render(point, {1e-4f, 0}, {&colour, 1});
    return colour;
}

// The data comes by value, so a test sees only the result, not what a device may write into the
// buffer.
ScsiResult Send(CSimulatedDevice& device, const Bytes& cdb, ScsiDirection direction = ScsiDirection::None,
                Bytes data = {}) {
    ScsiCommand command{.cdbLength = cdb.size(), .direction = direction, .data = data};
    std::ranges::copy(cdb, command.cdb.begin());
    return device.Execute(command);
}

TEST(Scene, PatchesAreWhereTheySay) {
    std::vector<ScenePatch> patches;
    for (int i = 0; i < kChartPatches; ++i)
        patches.push_back(GetChartPatch(i));
    for (int i = 0; i < kGreySteps; ++i)
        patches.push_back(GetGreyStep(i));
    for (const auto& [centre, radius, colour] : patches) {
        // Both coordinates move by the same offset, which probes two opposite corners of a square.
        // A radius of 0.1 gives 0.095 each way, just inside the edge.
        for (const float corner : {-0.95f * radius, 0.95f * radius}) {
            const SceneColour seen = Sample(*GetDrawnScene(), {centre.x + corner, centre.y + corner});
            for (int channel = 0; channel < 3; ++channel)
                EXPECT_FLOAT_EQ(seen[channel], colour[channel]);
        }
    }
}

TEST(Scene, StaysWithinItsRangeEverywhere) {
    std::vector<SceneColour> row(340);
    for (float y = -0.1f; y < 1.1f; y += 0.005f) {
        GetDrawnScene()->Render({-0.1f, y}, {0.005f, 0}, row);
        for (const SceneColour& colour : row) {
            for (int channel = 0; channel < 3; ++channel)
                ASSERT_TRUE(colour[channel] >= 0 && colour[channel] <= 1) << y;
        }
    }
}

TEST(Scene, ComesFromAFile) {
    const QTemporaryDir folder;
    const std::string path = folder.filePath("scene.png").toStdString();
    EXPECT_THROW(LoadScene(path), std::runtime_error);
    QImage image(4, 2, QImage::Format_RGB888);
    image.fill(0);
    image.setPixel(3, 1, qRgb(255, 188, 0));
    ASSERT_TRUE(image.save(path.c_str()));

    const auto scene = LoadScene(path);
    EXPECT_EQ(scene->GetWidth(), 2);
    // A point far outside takes the nearest pixel, here (3, 1); its green of 188 / 255 in sRGB is
    // about 0.503 in linear light.
    EXPECT_NEAR(Sample(*scene, {9, 9}).green, 0.503, 0.001);
    // The lower right pixels have their centres at x = 1.25 and 1.75, so 1.5 is halfway between
    // red 0 and 1. Mixing the encoded values instead would give about 0.21.
    EXPECT_NEAR(Sample(*scene, {1.5f, 0.75f}).red, 0.5, 0.001);
}

TEST(Registry, MakesDevicesByNameAndListsTheKnownOnes) {
    // Blanks around a name are dropped and "none" adds no device, so three entries give two
    // devices.
    const auto devices = MakeSimulatedDevices(" scanner-birch , scanner,none", nullptr);
    ASSERT_EQ(devices.size(), 2u);
    EXPECT_EQ(devices[0]->GetIdentity()->product, "RolvenFax III");
    EXPECT_THAT([] { MakeSimulatedDevices("scanner,toaster", nullptr); },
                testing::ThrowsMessage<std::runtime_error>(testing::ContainsRegex("toaster.*scanner-birch")));
}

TEST(SimulatedScanner, RefusesMalformedCommands) {
    using enum ScsiDirection;
    const struct {
        Bytes cdb;
        ScsiDirection direction;
        std::size_t length;
        std::uint16_t sense;
    } cases[] = {
        {{0x77, 0, 0, 0, 0, 0, 0, 0, 0, 0}, None, 0, kSenseInvalidOpcode},
        {{0xDF, 0, 0, 0, 2, 0, 0, 0, 0, 0}, In, 2, kSenseInvalidField},
        {{0xDF, 0, 0, 0, 2, 0}, Out, 2, kSenseInvalidField},
        {{0x12, 0, 0, 0, 96, 0}, In, 95, kSenseInvalidField},
        {{0x5A, 0, 0x2B, 1, 0, 0, 0, 0, 12, 0}, In, 12, kSenseInvalidField},
        {{0x24, 0, 0, 0, 0, 0, 0, 0, 68, 0}, Out, 68, kSenseInvalidParameter},
        {{0x28, 0, 1, 0, 1, 0, 0, 0, 6, 0}, In, 6, kSenseWrongSequence},
        {{0x2A, 0, 6, 0, 0, 1, 0, 0, 9, 0}, Out, 9, kSenseWrongSequence},
    };
    CSimulatedScanner scanner;
    for (const auto& [cdb, direction, length, sense] : cases) {
        const ScsiResult result = Send(scanner, cdb, direction, Bytes(length));
        EXPECT_EQ(result.outcome, CheckCondition);
        // Sense key and additional sense code, bytes 2 and 12 of fixed-format sense data, are
        // joined into one number for the comparison.
        EXPECT_EQ(result.sense[2] << 8 | result.sense[12], sense) << int{cdb[0]};
    }
    EXPECT_EQ(scanner.GetMalformedCommands().size(), std::size(cases));
}

TEST(SimulatedScanner, IsBrickedByARestartOnHalfAFirmware) {
    CSimulatedScanner scanner;
    EXPECT_EQ(Send(scanner, {0x2A, 0, 5, 0, 0, 1, 0, 0, 8, 0}, ScsiDirection::Out, {4, 0, 0, 0, 10, 0, 0, 0})
                  .outcome,
              Good);
    // Without the command before it, such a write is refused as out of sequence. The restart below
    // still answers Good, so only IsBricked shows the damage.
    EXPECT_EQ(Send(scanner, {0x2A, 0, 6, 0, 0, 1, 0, 0, 2, 0}, ScsiDirection::Out, {1, 2}).outcome, Good);
    EXPECT_EQ(Send(scanner, {0xD0, 0, 0, 6, 0, 0}).outcome, Good);
    EXPECT_TRUE(scanner.IsBricked());
}

}  // namespace
