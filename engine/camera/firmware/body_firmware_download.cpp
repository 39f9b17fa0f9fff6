#include "engine/camera/firmware/body_firmware_download.h"

#include "engine/camera/camera.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/firmware/firmware_files.h"
#include "engine/camera/firmware/kvp_lib.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/texts/string_printf.h"
#include "engine/foundation/threads/progress.h"

namespace {

bool HasZ7Body(const CCamera& camera) {
    return camera.GetCameraBody() == kBodyZ7S ||
           (camera.GetCameraBody() == kBodyZ7 && camera.GetProtocol()->GetBackType() == BackType::kBank);
}

// One run, during which the camera is busy.
class BodyDownload {
public:
    BodyDownload(const CKVPReport& report, CCamera& camera, CProgress* progress, const BodyFirmwareKeys& keys)
        : m_report(report), m_camera(camera), m_progress(progress), m_body(progress, camera, report, keys) {}
    ~BodyDownload() {
        m_camera.GetProtocol()->SetProgress(nullptr, 0);
        EndProgress(m_progress);
        m_camera.SetBusy(m_wasBusy);
    }

    bool Run(const CFileSpec& packageFile);

private:
    bool ReadPackage(const CFileSpec& packageFile);
    bool CheckPackage();
    bool Confirm();
    std::optional<BodyMode> FindBody();
    bool RunTests(BodyMode mode);
    bool RunTest(const KvpTest& test, int number, BodyMode mode);
    bool DownloadFiles();
    bool DownloadFile(const KvpFile& file, int number);
    bool CheckBodyAfterFile(int number);
    bool Complete(BodyMode modeAfterReset);

    const CKVPReport& m_report;
    CCamera& m_camera;
    CProgress* m_progress;
    const bool m_wasBusy = m_camera.IsBusy();
    CKVPLib m_body;
    std::vector<std::uint8_t> m_contents;
    KvpPackage m_package;
};

bool BodyDownload::Run(const CFileSpec& packageFile) {
    if (!m_camera.SetBusy(true)) return m_report.Fail(KvpFailure::kDownload);
    if (!ReadPackage(packageFile) || !CheckPackage() || !Confirm()) return false;
    // A link that isn't there fails the first request.
    (void)m_body.Connect();
    std::optional<BodyMode> mode = FindBody();
    if (mode && RunTests(*mode) && DownloadFiles() && m_body.ResetBody() && (mode = m_body.GetBodyMode())) {
        const bool completed = Complete(*mode);
        m_body.RebootBody();
        return completed;
    }
    if (!m_body.RebootBody()) m_report.Fail(KvpFailure::kDownload);
    return false;
}

bool BodyDownload::ReadPackage(const CFileSpec& packageFile) {
    CFileSpec spec = packageFile;
    spec.SetReadOnly(true);
    const auto stream = gStreamFactory->FileExists(spec) ? gStreamFactory->OpenFileStream(spec) : nullptr;
    if (!stream || !stream->IsOK()) return m_report.Fail(KvpFailure::kOpen);
    m_contents = ReadWholeFirmware(*stream);
    return !m_contents.empty() || m_report.Fail(KvpFailure::kRead);
}

bool BodyDownload::CheckPackage() {
    if (m_progress) m_progress->Start(100, GetKvpText(KvpText::kVerifying).c_str());
    const KvpParseResult result = ParseKvpPackage(m_contents, m_package);
    if (result == KvpParseResult::kWrongIdentifier) {
        m_report.Log("Incorrect file identifier!");
        return m_report.Fail(KvpText::kWrongIdentifier);
    }
    m_report.Log("Correct file identifier!");
    if (result == KvpParseResult::kWrongVersion) {
        m_report.Log("Incorrect file version!. Please use the latest version of LumiVista.");
        return m_report.Fail(KvpText::kWrongVersion);
    }
    return result == KvpParseResult::kOK || m_report.Fail(KvpFailure::kRead);
}

bool BodyDownload::Confirm() {
    const std::string date = StringPrintf("%d-%02d-%02d", m_package.year, m_package.month, m_package.day);
    const std::string time = StringPrintf("%02d:%02d", m_package.hour, m_package.minute);
    const std::string name(m_package.name);
    const std::string description(m_package.description);
    m_report.Log("The KVP was created: %s, at %s", date.c_str(), time.c_str());
    m_report.Log("Number: %d, Version: %d", m_package.number, m_package.version);
    m_report.Log("Name: %s", name.c_str());
    m_report.Log("Description: %s", description.c_str());

    std::string question = GetKvpText(KvpText::kDateLabel) + ": " + date + ", @ " + time + "\n";
    if (!name.empty()) question += GetKvpText(KvpText::kNameLabel) + " " + name + "\n";
    if (!description.empty()) question += GetKvpText(KvpText::kDescriptionLabel) + " " + description + "\n";
    if (m_report.Ask(question + "\n" + GetKvpText(KvpText::kConfirmation))) return true;
    m_report.Log("Operator did not wanted to download this package!");
    return false;
}

// Returns the mode in which the body was found, or null when the download cannot begin.
std::optional<BodyMode> BodyDownload::FindBody() {
    const std::optional<BodyMode> mode = m_body.GetBodyMode();
    if (!mode) return std::nullopt;
    m_body.LogMode(*mode, "");
    if (mode == BodyMode::kAbsent) {
        m_report.Fail(KvpText::kNoCamera);
        return std::nullopt;
    }
    return mode != BodyMode::kBoot || m_body.RecoverBody(m_package.files) ? mode : std::nullopt;
}

bool BodyDownload::RunTests(BodyMode mode) {
    m_report.Log("Number of tests in TestList: %d", static_cast<int>(m_package.tests.size()));
    int number = 0;
    for (const KvpTest& test : m_package.tests) {
        if (RunTest(test, ++number, mode)) continue;
        m_report.Log("Test %d failed. Aborting sequence", number);
        return false;
    }
    return true;
}

bool BodyDownload::RunTest(const KvpTest& test, int number, BodyMode mode) {
    m_report.Log("Test entry %d: TestType=%d", number, static_cast<int>(test.kind));
    switch (test.kind) {
        case KvpTest::Kind::kModuleValue:
            m_report.Log("ModTest Test: TestCmd: %02x", test.request.command);
            return m_body.RunModuleTest(test);
        case KvpTest::Kind::kAttachedModule:
            m_report.Log("Attached Module Test: CompValue: %02x, Filter: %02x", test.value, test.mask);
            return mode != BodyMode::kNormal || m_body.RunAttachedModuleTest(test);
    }
    m_report.Log("Unknown test type %d in test entry %d", static_cast<int>(test.kind), number);
    return m_report.Fail(KvpText::kUnknownKind);
}

bool BodyDownload::DownloadFiles() {
    int number = 0;
    for (const KvpFile& file : m_package.files) {
        if (!DownloadFile(file, ++number)) {
            m_report.Log("File download %d failed. Aborting sequence.", number);
            return false;
        }
        if (!CheckBodyAfterFile(number)) return false;
    }
    return true;
}

bool BodyDownload::DownloadFile(const KvpFile& file, int number) {
    m_report.Log("File entry: %d, File type: %d, Total size: %d", number, static_cast<int>(file.kind),
                 file.totalSize);
    m_report.Log("Description: %s", std::string(file.description).c_str());
    switch (file.kind) {
        case KvpFile::Kind::kFlash:
            return m_body.FlashDownload(file);
        case KvpFile::Kind::kEeprom:
            return m_body.EepromDownload(file);
        case KvpFile::Kind::kTestCommands:
            return m_body.RunTestCommands(file);
    }
    m_report.Log("Unknown file type %d in file entry %d", static_cast<int>(file.kind), number);
    return m_report.Fail(KvpText::kUnknownKind);
}

bool BodyDownload::CheckBodyAfterFile(int number) {
    const std::optional<BodyMode> mode = m_body.GetBodyMode();
    if (!mode) return false;
    m_body.LogMode(*mode, " after download entry " + std::to_string(number));
    if (mode == BodyMode::kBoot) return m_report.Fail(KvpText::kBootAfterDownload);
    return mode != BodyMode::kAbsent || m_report.Fail(KvpText::kCameraGone);
}

bool BodyDownload::Complete(BodyMode modeAfterReset) {
    m_body.LogMode(modeAfterReset, " after reset");
    if (modeAfterReset == BodyMode::kService) return m_report.Fail(KvpText::kServiceAfterReset);
    if (modeAfterReset == BodyMode::kBoot) return m_report.Fail(KvpText::kBootAfterReset);
    if (modeAfterReset == BodyMode::kAbsent) return m_report.Fail(KvpText::kCameraGone);
    // Asking for the mode has made the body ready for another download.
    m_body.ResetBody();
    EndProgress(m_progress);
    ShowInfoMessage(GetKvpText(KvpText::kCompleted).c_str());
    m_report.Log("Download completed successfully");
    return true;
}

}  // namespace

bool DownloadBodyFirmware(const KvpLogCallback& log, CCamera& camera, CProgress* progress,
                          const CFileSpec& packageFile) {
    const CKVPReport report(log);
    if (!report.Ask(GetKvpText(KvpText::kRemoveLens))) {
        report.Log("Operator cancelled the downloading!");
        return false;
    }
    if (!gStreamFactory || !*gStreamFactory->GetPathText(packageFile))
        return report.Fail(KvpFailure::kDownload);
    if (!HasZ7Body(camera)) return report.Fail(KvpFailure::kWrongBody);
    const std::optional<BodyFirmwareKeys> keys = LoadBodyFirmwareKeys();
    if (!keys) return report.Fail(KvpText::kKeysMissing);
    return BodyDownload(report, camera, progress, *keys).Run(packageFile);
}
