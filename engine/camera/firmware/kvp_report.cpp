#include "engine/camera/firmware/kvp_report.h"

#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/texts/string_printf.h"

namespace {

// By KvpResult, for a catalogue that lacks them.
constexpr const char* kErrorTexts[] = {
    "No error!",
    "Device not connected!",
    "No device selected!",
    "Unknown device selected!",
    "Error connecting to device. Another device already connected!",
    "Failed to send message!",
    "Failed to poll for incoming messages!",
    "Failed to load driver!",
    "Receive buffer empty. No Error!",
    "Reply timeout",
    "Wrong testcommand in reply!",
    "Invalid parameter in request!",
    "Error when performing ModMemoryRequest!",
    "Error: Message to long!",
    "Error when connecting to device!",
    "Error when writing to the flash memory!",
    "No WUP connector has been selected for the selected device!",
    "The message was not acknowledged!",
    "Overrun error in receive buffer",
    "User aborted the download",
};

const char* GetBuiltInText(KvpText text) {
    switch (text) {
        case KvpText::kVerifying:
            return "Verifying firmware file please wait...";
        case KvpText::kRemoveLens:
            return "Before continue please make sure that the viewfinder and the lens are removed from the "
                   "camera.\nContinue?";
        case KvpText::kWrongVersion:
            return "Incorrect file version!. Please use the latest version of LumiVista.";
        default:
            return "";
    }
}

const char* GetBuiltInText(KvpFailure failure) {
    switch (failure) {
        case KvpFailure::kRead:
            return "Failed to read the file!";
        case KvpFailure::kOpen:
            return "Failed to open the file!";
        case KvpFailure::kWrongBody:
            return "The camera is not a Z7 type!";
        default:
            return "Downloading Z7 firmware failed!";
    }
}

std::string LookUp(MessageGroupId group, std::int32_t number, const char* builtIn) {
    const std::string text = GetCatalogueText(group, number);
    return text.empty() ? builtIn : text;
}

}  // namespace

std::string GetKvpText(KvpText text) {
    return LookUp(kMessZ7FirmwareInfo, static_cast<std::int32_t>(text), GetBuiltInText(text));
}

std::string ErrorText(KvpResult result) {
    const auto code = static_cast<std::int32_t>(result);
    if (code < 0 || code >= std::ssize(kErrorTexts)) return "Illegal error number";
    return LookUp(kMessZ7FirmwareError, code + 1, kErrorTexts[code]);
}

void CKVPReport::Log(const char* format, ...) const {
    if (!m_log) return;
    std::va_list arguments;
    va_start(arguments, format);
    const std::string line = StringVPrintf(format, arguments);
    va_end(arguments);
    m_log(line);
}

bool CKVPReport::Fail(KvpText text) {
    ShowMessageText(GetKvpText(text).c_str());
    return false;
}

bool CKVPReport::Fail(KvpFailure failure) {
    ShowMessageText(
        LookUp(kMessZ7FirmwareError, static_cast<std::int32_t>(failure), GetBuiltInText(failure)).c_str());
    return false;
}

bool CKVPReport::Fail(KvpText text, KvpResult result, const char* when) const {
    Log("Error %d when %s", static_cast<int>(result), when);
    ShowMessageText((GetKvpText(text) + "\n" + ErrorText(result)).c_str());
    return false;
}

bool CKVPReport::Ask(const std::string& question) {
    return gMessageFactory && gMessageFactory->AskYesNo(question.c_str());
}
