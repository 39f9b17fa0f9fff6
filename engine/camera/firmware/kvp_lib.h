// The message protocol of a camera body's controllers, and the steps of a firmware download that are built on
// it. It lives for one download. A step that returns false has logged why and told the user.
#pragma once

#include <optional>

#include "engine/camera/firmware/body_firmware_keys.h"
#include "engine/camera/firmware/kvp_package.h"
#include "engine/camera/firmware/kvp_solvane.h"

enum class BodyMode { kNormal = 1, kService = 2, kBoot = 3, kAbsent = 4 };

class CKVPLib {
public:
    // Nothing is owned; the progress may be null.
    CKVPLib(CProgress* progress, CCamera& camera, const CKVPReport& report, const BodyFirmwareKeys& keys);

    KvpResult Connect() { return m_link.Connect(); }
    // A body in normal mode is made ready for a download on the way.
    std::optional<BodyMode> GetBodyMode();
    // As in "Normal mode" + " after reset".
    void LogMode(BodyMode mode, const std::string& when) const;
    bool RunModuleTest(const KvpTest& test);
    bool RunAttachedModuleTest(const KvpTest& test);
    bool FlashDownload(const KvpFile& file);
    bool EepromDownload(const KvpFile& file);
    bool RunTestCommands(const KvpFile& file);
    // Gives a body in boot mode a main program again.
    bool RecoverBody(std::span<const KvpFile> files);
    bool ResetBody();
    bool RebootBody();

private:
    using Message = CKVPSolvane::Message;
    using Payload = std::span<const std::uint8_t>;
    // What is null is not compared.
    struct ReplyFilter {
        std::optional<std::uint8_t> destination;
        std::uint8_t source;
        std::optional<std::uint8_t> kind;
        // With the three bytes before the payload.
        std::size_t leastSize = 4;
    };
    struct ImageKind;

    // --- Messages (kvp_messages.cpp) ---
    KvpResult WaitForReply(Message& reply, std::uint32_t timeOut, const ReplyFilter& filter);
    KvpResult Request(Payload payload, const ReplyFilter& filter, Message& reply,
                      std::uint32_t timeOut = 1000);
    KvpResult RequestModuleTest(std::uint8_t module, const ModuleRequest& request,
                                std::uint32_t* value = nullptr);
    KvpResult RequestAttachedModule(std::uint8_t& information);
    KvpResult PrepareFlash(std::uint8_t module);
    KvpResult RequestFlashWrite(std::uint8_t module, std::uint32_t address, Payload data,
                                std::uint8_t alsoGood);
    KvpResult WriteFlash(std::uint8_t module, std::uint32_t address, Payload data);
    KvpResult FinalizeFlash(std::uint8_t module);
    KvpResult WriteEeprom(std::uint8_t module, std::uint32_t address, Payload data);
    bool GreetAwakeBody(std::uint8_t ownAddress);
    std::optional<BodyMode> ProbeSilentBody();

    // --- Steps (kvp_lib.cpp) ---
    bool RunAction(KvpTest::Action action, std::string_view failureText);
    bool DownloadImage(const KvpFile& file, const ImageKind& kind);
    KvpResult WriteBlocks(const KvpFile& file, const ImageKind& kind);

    static constexpr std::uint8_t kMainController = 0x84;

    CProgress* m_progress;
    CCamera& m_camera;
    const CKVPReport& m_report;
    BodyFirmwareKeys m_keys;
    CKVPSolvane m_link;
};
