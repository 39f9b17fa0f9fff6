// What the film scanner's tests share: a catalogue that records its messages, and a scanner with the
// platform's sample conversion.
#pragma once

#include <gmock/gmock.h>

#include <utility>

#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/image_description.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/engine/memory_stream_factory.h"
#include "tests/support/test_clock.h"

// Each text is its group and number, followed by the values that were filled in.
class NumberedCatalogue : public CMessageFactory {
public:
    // Registers itself for the whole program and leaves a null pointer behind, so only one
    // catalogue can be in use at a time.
    NumberedCatalogue() { gMessageFactory = this; }
    ~NumberedCatalogue() override { gMessageFactory = nullptr; }

    const char* GetMessage(std::int32_t groupId, std::int32_t number) override {
        // Kept in a member because the caller gets a bare pointer. The next call overwrites the
        // text.
        m_text = std::to_string(groupId) + "/" + std::to_string(number);
        // These two messages carry placeholders, so that the values filled in show up in the
        // recorded text, as in "2007/10 -5".
        if (groupId == kMessScanner && (number == 9 || number == 10))
            m_text += number == 9 ? " %i %i" : " %i";
        return groupId == kMessFrameName ? "" : m_text.c_str();
    }
    void ShowText(const char* text) override { shown.push_back(text); }
    bool AskYesNo(const char*) override { return true; }
    std::unique_ptr<CProgress> CreateProgress() override { return std::make_unique<CProgress>(); }

    std::vector<std::string> shown;

private:
    std::string m_text;
};

class TestScanner : public CScannerSCSI {
protected:
    void ConvertRawLine(std::span<std::uint16_t> samples) override {
        // Scanners with mode pages have their samples brought down by two bits, so 65535 becomes
        // 16383.
        const int shift = HasModePages() ? 2 : 0;
        for (std::uint16_t& sample : samples) {
            sample >>= shift;
        }
    }
    std::uint8_t GetReadDataType() const override { return 40; }
};

class ScannerSurroundings : public testing::Test {
protected:
    ScannerSurroundings() { ResetApplicationStandIn(); }

    // A failed assertion only leaves this method; the calling test goes on.
    void PutFile(const CFileSpec& file, std::string_view text) { ASSERT_TRUE(WriteScannerFile(file, text)); }
    static void SetDebugValue(DebugValue which, std::uint16_t value) {
        GetApplicationStandIn().debugValues[static_cast<std::size_t>(which)] = value;
    }

    TestClock clock;
    MemoryStreamFactory files;
    NumberedCatalogue catalogue;
};
