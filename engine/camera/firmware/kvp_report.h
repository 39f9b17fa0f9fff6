// What the download to a camera body has to say: its result codes, its catalogue texts and its log.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

// Those that the relay link can cause. ErrorText knows 0 to 19.
enum class [[nodiscard]] KvpResult : std::int16_t{
    kOK = 0,
    kNotConnected = 1,
    kBufferEmpty = 8,
    kReplyTimeOut = 9,
    kWrongCommand = 10,
    kMemoryRequestFailed = 12,
    kMessageTooLong = 13,
    kFlashWriteFailed = 15,
    kNotAcknowledged = 17,
};

// The group kMessZ7FirmwareInfo.
enum class KvpText : std::int32_t {
    kWrongIdentifier = 1,
    kNoCamera = 3,
    kUnknownKind = 5,
    kCameraGone = 6,
    kBootAfterDownload = 7,
    kResetNotSent = 9,
    kCompleted = 10,
    kServiceAfterReset = 11,
    kBootAfterReset = 12,
    kRelayNotReady = 14,
    kCancelEnding = 15,
    kQuestionEnding = 16,
    kUnknownAction = 17,
    kFlashDataFailed = 19,
    kFinalisingFailed = 20,
    kModuleTestFailed = 21,
    kUnknownComparator = 22,
    kEepromFailed = 24,
    kWrongCommandSize = 25,
    kTestCommandFailed = 26,
    kRecoveryQuestion = 28,
    kBootAfterRecovery = 29,
    kRecoveryFailed = 31,
    kNoFirmware = 32,
    kModeUnknown = 33,
    kDateLabel = 34,
    kNameLabel = 35,
    kDescriptionLabel = 36,
    kConfirmation = 37,
    kVerifying = 38,
    kKeysMissing = 39,
    kRemoveLens = 42,
    kWrongVersion = 43,
};

// The group kMessZ7FirmwareError, after the texts of the results.
enum class KvpFailure : std::int32_t { kRead = 21, kOpen = 22, kDownload = 23, kWrongBody = 24 };

std::string GetKvpText(KvpText text);
std::string ErrorText(KvpResult result);

// Gets each line of the log, without a line end. May be empty.
using KvpLogCallback = std::function<void(const std::string&)>;

class CKVPReport {
public:
    explicit CKVPReport(KvpLogCallback log) : m_log(std::move(log)) {}

    void Log(const char* format, ...) const __attribute__((format(printf, 2, 3)));
    // These show a message and return false.
    static bool Fail(KvpText text);
    static bool Fail(KvpFailure failure);
    // Also logs "Error N when ...".
    bool Fail(KvpText text, KvpResult result, const char* when) const;
    // True for yes.
    static bool Ask(const std::string& question);

private:
    KvpLogCallback m_log;
};
