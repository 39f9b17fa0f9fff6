#include "engine/camera/firmware/kvp_lib.h"

#include <algorithm>

#include "common/clock.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/threads/progress.h"

// What differs between flash and EEPROM images.
struct CKVPLib::ImageKind {
    const char* logName;
    const char* defaultTitle;
    std::size_t pieceSize;
    KvpResult (CKVPLib::*write)(std::uint8_t module, std::uint32_t address, Payload data);
    KvpText failure;
    const char* activity;
};

namespace {

// Null for an unknown comparator.
std::optional<bool> Compare(std::uint32_t value, KvpTest::Comparator comparator, std::uint32_t other) {
    switch (comparator) {
        case KvpTest::Comparator::kEqual:
            return value == other;
        case KvpTest::Comparator::kNotEqual:
            return value != other;
        case KvpTest::Comparator::kBelow:
            return value < other;
        case KvpTest::Comparator::kAtMost:
            return value <= other;
        case KvpTest::Comparator::kAbove:
            return value > other;
        case KvpTest::Comparator::kAtLeast:
            return value >= other;
    }
    return std::nullopt;
}

}  // namespace

CKVPLib::CKVPLib(CProgress* progress, CCamera& camera, const CKVPReport& report, const BodyFirmwareKeys& keys)
    : m_progress(progress),
      m_camera(camera),
      m_report(report),
      m_keys(keys),
      m_link(progress, camera, report) {}

void CKVPLib::LogMode(BodyMode mode, const std::string& when) const {
    constexpr const char* names[] = {"Normal mode", "Service mode", "Boot mode", "No camera connected"};
    m_report.Log("%s%s", names[static_cast<int>(mode) - 1], when.c_str());
}

bool CKVPLib::RunModuleTest(const KvpTest& test) {
    std::uint32_t value = 0;
    if (const KvpResult result = RequestModuleTest(test.module, test.request, &value);
        result != KvpResult::kOK)
        return m_report.Fail(KvpText::kModuleTestFailed, result, "doing the ModTest test.");
    m_report.Log("Value before filtering: %06x", value);
    value &= test.mask;
    m_report.Log("Value after filtering: %06x", value);
    m_report.Log("Comparision value: %06x, comparator: %d", test.value, static_cast<int>(test.comparator));
    const std::optional<bool> holds = Compare(value, test.comparator, test.value);
    if (!holds) {
        m_report.Log("Unknown comparator: %d", static_cast<int>(test.comparator));
        return m_report.Fail(KvpText::kUnknownComparator);
    }
    if (!*holds) return RunAction(test.action, test.failureText);
    m_report.Log("Comparison true.");
    return true;
}

bool CKVPLib::RunAttachedModuleTest(const KvpTest& test) {
    std::uint8_t information = 0;
    if (const KvpResult result = RequestAttachedModule(information); result != KvpResult::kOK)
        return m_report.Fail(KvpText::kModuleTestFailed, result, "doing the Attached Module test.");
    return test.value == (information & test.mask) || RunAction(test.action, test.failureText);
}

bool CKVPLib::RunAction(KvpTest::Action action, std::string_view failureText) {
    const auto endWith = [&](KvpText ending) { return std::string(failureText) + "\n" + GetKvpText(ending); };
    m_report.Log("Comparison false. Checking Action: %d", static_cast<int>(action));
    if (action == KvpTest::Action::kCancel) {
        m_report.Log("Action CANCEL. Just return false");
        ShowMessageText(endWith(KvpText::kCancelEnding).c_str());
        return false;
    }
    if (action != KvpTest::Action::kAsk) {
        m_report.Log("Unknown action: %d", static_cast<int>(action));
        return m_report.Fail(KvpText::kUnknownAction);
    }
    m_report.Log("Action ASK. ask the operator");
    const bool goesOn = m_report.Ask(endWith(KvpText::kQuestionEnding));
    m_report.Log(goesOn ? "Operator answered YES. Return true." : "Operator answered NO. Return false.");
    return goesOn;
}

bool CKVPLib::FlashDownload(const KvpFile& file) {
    return DownloadImage(file, {"FlashDownload", "Performing Flash Download please wait...", 14,
                                &CKVPLib::WriteFlash, KvpText::kFlashDataFailed, "downloading flash data."});
}

bool CKVPLib::EepromDownload(const KvpFile& file) {
    return DownloadImage(file, {"EepromDownload", "Performing EEprom Download...", 8, &CKVPLib::WriteEeprom,
                                KvpText::kEepromFailed, "downloading Eeprom data."});
}

bool CKVPLib::DownloadImage(const KvpFile& file, const ImageKind& kind) {
    const std::string description(file.description);
    m_report.Log("%s: %s", kind.logName, description.c_str());
    if (m_progress) {
        m_progress->Start(file.totalSize,
                          description.empty() ? kind.defaultTitle : (description + "...").c_str());
        m_progress->SetPosition(0);
    }
    m_camera.GetProtocol()->SetProgress(m_progress, 0);
    const std::uint32_t start = GetTickCount();
    const bool isFlash = file.kind == KvpFile::Kind::kFlash;
    KvpResult result = isFlash ? PrepareFlash(file.module) : KvpResult::kOK;
    if (result == KvpResult::kOK) result = WriteBlocks(file, kind);
    if (result != KvpResult::kOK) return m_report.Fail(kind.failure, result, kind.activity);
    if (isFlash && (result = FinalizeFlash(file.module)) != KvpResult::kOK)
        return m_report.Fail(KvpText::kFinalisingFailed, result,
                             "finalising the download to the flash memory.");
    m_report.Log("Download time = %.2f s.", (GetTickCount() - start) * 0.001);
    return true;
}

// There is no cancelling here: the body would be left with half an image.
KvpResult CKVPLib::WriteBlocks(const KvpFile& file, const ImageKind& kind) {
    std::uint32_t bytesDone = 0;
    int number = 0;
    for (const KvpBlock& block : file.blocks) {
        const auto size = static_cast<std::uint32_t>(block.data.size());
        m_report.Log("Flash block %d: Start=%06x, Stop=%06x, Size=%06x, Next=%06x", number++, block.address,
                     block.address + size - 1, size, block.next);
        for (std::uint32_t offset = 0; offset < size; offset += kind.pieceSize) {
            const Payload piece =
                block.data.subspan(offset, std::min<std::size_t>(kind.pieceSize, size - offset));
            const KvpResult result = (this->*kind.write)(file.module, block.address + offset, piece);
            if (result != KvpResult::kOK) return result;
            bytesDone += piece.size();
            if (m_progress) m_progress->SetPosition(std::min(bytesDone, file.totalSize));
        }
    }
    return KvpResult::kOK;
}

bool CKVPLib::RunTestCommands(const KvpFile& file) {
    m_report.Log("TestCmd: %s", std::string(file.description).c_str());
    for (const KvpBlock& block : file.blocks) {
        if (block.data.size() != 3) {
            m_report.Log("Error in TestCmd. Size=%d, shall be 3.", static_cast<int>(block.data.size()));
            return m_report.Fail(KvpText::kWrongCommandSize);
        }
        const ModuleRequest request{static_cast<std::uint8_t>(block.address),
                                    {block.data[0], block.data[1], block.data[2]}};
        if (const KvpResult result = RequestModuleTest(file.module, request); result != KvpResult::kOK)
            return m_report.Fail(KvpText::kTestCommandFailed, result, "send ModTestRequest.");
    }
    return true;
}

bool CKVPLib::RecoverBody(std::span<const KvpFile> files) {
    const auto program = std::ranges::find_if(files, [](const KvpFile& file) {
        return file.module == kMainController && file.kind == KvpFile::Kind::kFlash;
    });
    if (program == files.end()) {
        m_report.Log("No firmware found in this package");
        return m_report.Fail(KvpText::kNoFirmware);
    }
    if (!RunAction(KvpTest::Action::kAsk, GetKvpText(KvpText::kRecoveryQuestion))) return false;
    if (!FlashDownload(*program)) {
        m_report.Log("Flash download failed in recover sequence");
        return m_report.Fail(KvpText::kRecoveryFailed);
    }
    const std::optional<BodyMode> mode = GetBodyMode();
    if (!mode) return false;
    LogMode(*mode, mode == BodyMode::kBoot ? " after reover" : " after recover");
    if (mode == BodyMode::kBoot) return m_report.Fail(KvpText::kBootAfterRecovery);
    return mode != BodyMode::kAbsent || m_report.Fail(KvpText::kCameraGone);
}

bool CKVPLib::RebootBody() {
    const BackResult result = m_link.RestoreBodyLink();
    if (result == BackResult::kOK) {
        m_report.Log("Camera rebooted successfully!");
    } else {
        m_report.Log("Camera rebooting failed res:%i!", static_cast<int>(result));
    }
    return result == BackResult::kOK;
}
