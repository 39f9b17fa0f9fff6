/*
 * Exercises the message factory from catalogue lookup to message box. The first tests look up
 * texts by group and number, including the ones that are missing and the folder names that exist
 * without a catalogue. The later ones cover lookups from several threads at once, and error and
 * question boxes whose answers come from a callback instead of a user.
 */
#include "Win/Cross/Source/texts/message_factory_pc.h"

#include <gmock/gmock.h>

#include <thread>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "platform/window/window_constants.h"
#include "tests/Win/Cross/Source/catalogue_fixture.h"

namespace {

using testing::HasSubstr;

using MessageFactoryPCTest = CatalogueFixture;

TEST_F(MessageFactoryPCTest, ShipsTheTextsThatTheProgramAsksFor) {
    EXPECT_THAT(GetLanguageFolderSpec().GetPath(), testing::EndsWith("Language\\English\\Cross\\"));
    const struct {
        MessageGroupId group;
        std::vector<std::int32_t> numbers;
    } asked[] = {
        {kMessScannerErrors, {1, 2, 3, 7, 8, 10, 11, 12, 13, 14, 15, 16, 17, 18}},
        {kMessLocations, {1, 2, 3, 4, 5, 6, 7, 8}},
        {kMessDefaultSetup, {1, 2, 3, 4}},
        {kMessComfirm, {7, 16}},
        {kMessScanner, {3, 4, 6, 7, 8, 9, 10, 11}},
        {kMessDeviceStuff, {11, 12}},
        {kMessCamera, {3, 4, 7, 8}},
        {kMessFrameName, {1, 9, 22, 34, 44, 46, 47}},
        {kMessDevices, {1}},
        {kMessProcessing, {1, 2, 3, 4, 5, 6}},
        {kMessSenseErrors, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 15}},
        {kMessFrameStuff, {7, 8, 9}},
        {kMessScannerProfiles, {1, 2, 3, 4, 5, 6, 7}},
        {kMessColorDeviceErrors, {1}},
        {kMessCaptureError, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}},
        {kMessImageStatus, {1, 2, 3}},
        {kMessCameraProgress, {1, 2, 7, 9, 15, 17, 24, 25, 26, 27, 31, 38}},
        {kMessMiscErrors, {1}},
        {kMessCorrPartNames, {1, 2, 3, 4, 5, 6, 7}},
        {kMessPrefixes, {3, 8, 9}},
        {kMessScannerProgress, {6, 10, 11, 12, 13, 14, 15, 16, 17, 19, 20}},
        {kMessZ7FirmwareInfo, {1, 14, 28, 37, 38, 42, 43}},
        {kMessZ7FirmwareError, {1, 20, 21, 22, 23, 24}},
    };
    // A missing text comes back as a readable "Unknown message" string and not as null, so a gap
    // shows only in the wording.
    for (const auto& [group, numbers] : asked) {
        for (const std::int32_t number : numbers)
            EXPECT_THAT(gMessageFactory->GetMessage(group, number),
                        testing::Not(HasSubstr("Unknown message")));
    }
    EXPECT_STREQ(gMessageFactory->GetMessage(kMessFrameName, 3), "4\"x5\"");
}

TEST_F(MessageFactoryPCTest, SaysWhichTextIsMissing) {
    EXPECT_STREQ(gMessageFactory->GetMessage(kMessCamera, 99),
                 "Unknown message (Id:2012(kMessCamera) Idx:99)");
    // Group 2011 has no name to print, so its parentheses stay empty, while 2012 is printed with
    // its constant.
    EXPECT_STREQ(gMessageFactory->GetMessage(2011, 1), "Unknown message (Id:2011() Idx:1)");
    EXPECT_THAT(GetApplicationStandIn().logLines.front(),
                HasSubstr("GetMessage :Unknown message (Id:2012(kMessCamera)"));
}

TEST_F(MessageFactoryPCTest, FolderNamesNeedNoCatalogue) {
    GetApplicationStandIn().applicationFolder.SetPath("C:\\missing\\");
    // The language folder is worked out again from the missing application folder before the
    // factory is constructed, so this factory finds no catalogue. Location 2 and device text 1
    // still have names then, but location 8 does not.
    SetLanguageFolder();
    CMessageFactoryPC empty;
    EXPECT_STREQ(empty.GetMessage(kMessLocations, 2), "Rolvenfax");
    EXPECT_THAT(empty.GetMessage(kMessLocations, 8), HasSubstr("Unknown message"));
    EXPECT_STREQ(empty.GetMessage(kMessDevices, 1), "Devices");
}

TEST_F(MessageFactoryPCTest, ThreadsDontDisturbEachOther) {
    std::vector<std::thread> threads;
    for (int n = 1; n <= 4; ++n) {
        threads.emplace_back([n] {
            const std::string expected = "Idx:" + std::to_string(100 + n) + ")";
            for (int round = 0; round < 2000; ++round) {
                // Each thread asks for its own missing number, 101 to 104, and looks at the text
                // only after yielding. If the threads shared one result buffer, another thread's
                // number would turn up in it.
                const char* text = gMessageFactory->GetMessage(kMessCamera, 100 + n);
                std::this_thread::yield();
                ASSERT_THAT(text, HasSubstr(expected));
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
}

TEST_F(MessageFactoryPCTest, OneErrorAtATime) {
    std::vector<std::string> boxes;
    // Runs in place of each box. The first call shows more texts while its own box still counts as
    // open, which is how errors pile up in practice.
    const MessageBoxAnswers answers([&](const MessageBoxRequest& request) {
        EXPECT_EQ(request.caption, "LumiVista message");
        boxes.push_back(request.text.String());
        if (boxes.size() == 1) {
            // None of these may open a nested box. "first" is dropped because it is on display
            // already, the repeated "second" is dropped because it is waiting, and the other two
            // are collected.
            for (const char* text : {"first", "second", "third", "second"})
                gMessageFactory->ShowText(text);
            EXPECT_EQ(boxes.size(), 1u);
        }
        return static_cast<int>(IDOK);
    });
    gMessageFactory->ShowText("");
    gMessageFactory->ShowText("first");
    gMessageFactory->ShowText("first");
    // The empty text opened no box. The collected texts follow together in one box, separated by a
    // blank line, and once that is closed "first" is no longer a repeat and is shown again.
    EXPECT_THAT(boxes, testing::ElementsAre("first", "second\n\nthird", "first"));
}

TEST_F(MessageFactoryPCTest, AsksQuestions) {
    for (const auto button : {IDYES, IDNO}) {
        const MessageBoxAnswers answers([&](const MessageBoxRequest& request) {
            // The mask strips the icon and default button bits, so only the set of buttons is
            // compared.
            EXPECT_EQ(request.type & MB_TYPEMASK, MB_YESNO);
            return static_cast<int>(button);
        });
        EXPECT_EQ(gMessageFactory->AskYesNo("Really?"), button == IDYES);
    }
}

}  // namespace
