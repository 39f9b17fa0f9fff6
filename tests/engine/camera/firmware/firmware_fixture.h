// A camera with a bank back, a firmware folder, and a catalogue whose texts are their numbers.
#pragma once

#include "engine/foundation/texts/message_factory.h"
#include "tests/engine/camera/device/camera_fixture.h"

class AnsweringCatalogue : public CMessageFactory {
public:
    AnsweringCatalogue() { gMessageFactory = this; }
    ~AnsweringCatalogue() override { gMessageFactory = nullptr; }

    const char* GetMessage(std::int32_t group, std::int32_t number) override {
        m_text = std::to_string(group) + "/" + std::to_string(number);
        return m_text.c_str();
    }
    void ShowText(const char* text) override { shown.push_back(text); }
    bool AskYesNo(const char* text) override {
        asked.push_back(text);
        return asked.size() != refusedQuestion;
    }
    std::unique_ptr<CProgress> CreateProgress() override { return std::make_unique<CProgress>(); }

    std::vector<std::string> shown;
    std::vector<std::string> asked;
    // Counts from 1.
    std::size_t refusedQuestion = 0;

private:
    std::string m_text;
};

class CameraWithOverrides : public TestCamera {
public:
    FirmwareOverrides GetFirmwareOverrides() override { return {firmware, fpga}; }

    Bytes firmware;
    Bytes fpga;
};

inline Bytes BytesOf(std::string_view text, std::size_t size = 0) {
    Bytes bytes(text.begin(), text.end());
    while (bytes.size() < size)
        bytes.push_back(static_cast<std::uint8_t>(bytes.size() * 7 % 251));
    return bytes;
}

struct FirmwareRig {
    FirmwareRig() { ResetApplicationStandIn(); }

    void Attach(ScriptedBack& transport) {
        transport.Connect();
        camera.AttachInterface(&transport, false);
        transport.sent.clear();
    }
    static CFileSpec SpecOf(const std::string& name) { return {name, 0, 0, false, 0, 0}; }
    void PutFile(const std::string& name, const Bytes& contents) { files.WriteFile(SpecOf(name), contents); }

    TestClock clock;
    MemoryStreamFactory files;
    AnsweringCatalogue catalogue;
    HookedProgress progress;
    CameraWithOverrides camera;
};
