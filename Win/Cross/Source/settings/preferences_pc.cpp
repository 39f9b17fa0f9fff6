/*
 * Loads the preferences at the start and writes them back to the files in the settings folder. The
 * constructor tries the keyed file, falls back on the binary one and then reads the folder links
 * and lists. SavePreferences writes the frames, the binary and the keyed file in turn, while
 * KeepPreferences writes only the keyed one on another thread. Both go through m_keeping, which
 * keeps two writes of that file from overlapping.
 */
#include "Win/Cross/Source/settings/preferences_pc.h"

#include <chrono>
#include <cstdlib>
#include <sstream>

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/whole_file.h"
#include "Win/Cross/Source/settings/key_coder_pc.h"
#include "Win/Cross/Source/settings/preferences_version_check.h"
#include "Win/Cross/Source/settings/setup_information.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/colour/profile_files.h"

namespace {

constexpr char kDefaultSetupName[] = "KMORVUP_DEFAULT_NONAME_SETUP";

CString FramesPath() {
    return JoinFolder(GetSettingsFolderSpec().GetFullPath()) + "FramesPref.prf";
}

// The record is written to memory first, so the file isn't touched until all its bytes are there.
// Only file exceptions become false; others pass on to the caller.
bool SaveRecord(const CString& path, const CStreamable& record) try {
    CStreamMemory stream;
    record.Write(stream);
    const std::vector<std::uint8_t>& bytes = stream.GetBytes();
    WriteWholeFile(path, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    return true;
} catch (const CFileException&) {
    return false;
}

// The stream has its own copy of the contents, so the file can be replaced while the stream is in
// use.
std::unique_ptr<CStream> OpenRecord(const CString& path) try {
    const std::string contents = ReadWholeFile(path);
    return std::make_unique<CStreamMemory>(std::vector<std::uint8_t>(contents.begin(), contents.end()));
} catch (const CFileException&) {
    return nullptr;
}

}  // namespace

CPreferencesPC::CPreferencesPC() {
    // Also true for a file that is there but lacks the version key, as LoadKeyed returns false for
    // both.
    m_keyedFileMissing = !LoadKeyed();
    if (m_keyedFileMissing) {
        LoadBinary();
        // The old positions are wanted only when the binary file has brought none for the first
        // motor.
        if (GetCCDPos(0) == 0) ReadLegacyPositions();
    }
    if (InitUserLinks()) {
        ReadUserLinks();
        ReadLocations(0);
        ReadLocations(1);
    }
}

// The preferences themselves aren't written here. A write that KeepPreferences has begun is still
// finished, because the destruction of a future from std::async waits for its thread.
CPreferencesPC::~CPreferencesPC() {
    SetDefaultFolders();
    WriteUserLinks();
    WriteLocations(0);
    WriteLocations(1);
}

CString CPreferencesPC::GetPrefPath(bool keyed) {
    return JoinFolder(GetSettingsFolderSpec().GetFullPath()) + GetPrefFileName(keyed);
}

// False when there is no such file or it holds no preferences.
bool CPreferencesPC::LoadKeyed() {
    if (!PathExists(GetPrefPath(true))) return false;
    CKeyCoderPC coder(GetPrefPath(true), CKeyCoderPC::Mode::Read);
    if (!coder.HasKey("streamableVersion")) {
        KeepDamagedFile(GetPrefPath(true));
        return false;
    }
    ReadTagged(coder);
    if (CompareNoCase(GetByline(), "tavrin ltd") == 0) SetByline("Korvelunde Ltd");
    CheckVersion(false);
    return true;
}

void CPreferencesPC::LoadBinary() {
    // The reset must come before OpenPrefStream, which makes a missing file from the values that
    // are valid at that moment.
    if (!PathExists(GetPrefPath(false))) ResetPreferences();
    const std::unique_ptr<CStream> stream = OpenPrefStream();
    if (!stream) return;
    // The first versions wrote the other byte order.
    const std::uint8_t version = stream->ReadUInt8();
    // A single byte reads the same in either order, so the version can be read before the order is
    // known: 9 leaves big-endian off, 10 turns it on. The stream then goes back to 0, so that Read
    // starts with the version byte.
    stream->SetBigEndian(version >= 10);
    stream->Seek(0);
    Read(*stream);
    CheckVersion(true);
}

void CPreferencesPC::CheckVersion(bool binary) {
    const CString message =
        GetLocalizedString("Preference file (Pref.prf) is too old!. New file created.", 41846);
    // Sets aside the file that was just read: "Pref.prf" when binary is true, "Pref.xml"
    // otherwise. The reset must precede the saving, so that the new files hold the defaults. The
    // locals are captured by reference, so the function must not be kept beyond this call.
    const auto beginAnew = [&] {
        KeepDamagedFile(GetPrefPath(!binary));
        ResetPreferences();
        if (binary) SaveBinary();
        SaveKeyed();
    };
    CPreferencesVersionCheck(*this, message, beginAnew).Check();
}

void CPreferencesPC::ResetPreferences() {
    SetDefaults();
    SetCurrentSetup(kDefaultSetupName, false);
    if (CImageCorrection* correction = GetImageCorrection()) {
        correction->ResetToneSettings();
        correction->SetDefaults();
    }
    if (CImageDescription* description = GetImageDescription()) description->SetDefaults();
}

std::unique_ptr<CStream> CPreferencesPC::OpenPrefStream() {
    if (!PathExists(GetPrefPath(false))) SaveBinary();
    return OpenRecord(GetPrefPath(false));
}

std::unique_ptr<CStream> CPreferencesPC::OpenFramesPrefStream() {
    if (!PathExists(FramesPath())) SaveFrames();
    return OpenRecord(FramesPath());
}

void CPreferencesPC::KeepPreferences() {
    // Asks without waiting. While the last write is running this call does nothing; m_keptText
    // stays as it was, so a later call still sees the change. Assigning a new future over a
    // running one would block the caller.
    if (m_keeping.valid() && m_keeping.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;
    // With an empty path the archive opens no file and its destructor saves nothing; it only
    // builds the text to compare.
    CKeyCoderPC coder("", CKeyCoderPC::Mode::Write);
    WriteTagged(coder);
    if (m_keptText == coder.GetText()) return;
    m_keptText = coder.GetText();
    // The thread gets copies of path and text, so the preferences may change while it writes.
    m_keeping = std::async(std::launch::async, [path = GetPrefPath(true), text = m_keptText] {
        try {
            WriteWholeFile(path, text);
        } catch (const CFileException&) {
            DebugLog(kDebugLogAlways, "The preferences could not be kept.");
        }
    });
}

bool CPreferencesPC::SavePreferences() {
    // A background write that ended later would put older text over the file saved here.
    if (m_keeping.valid()) m_keeping.wait();
    // Makes the next KeepPreferences write in any case, as it has no text to compare with.
    m_keptText.clear();
    // Both results are kept until the end, so one failed file doesn't stop the others from being
    // written.
    const bool framesSaved = SaveFrames();
    const bool binarySaved = SaveBinary();
    // Shows its failure itself: what goes wrong is told once.
    if (!SaveKeyed()) return false;
    if (framesSaved && binarySaved) return true;
    ShowErrorMessage(GetLocalizedString("A file read/write operation failed!", 41789));
    return false;
}

void CPreferencesPC::KeepDamagedFrames() {
    KeepDamagedFile(FramesPath());
}

bool CPreferencesPC::SaveFrames() {
    return SaveRecord(FramesPath(), GetFrameManager());
}

bool CPreferencesPC::SaveBinary() {
    return SaveRecord(GetPrefPath(false), *this);
}

bool CPreferencesPC::SaveKeyed() {
    CKeyCoderPC coder("", CKeyCoderPC::Mode::Write);
    WriteTagged(coder);
    return coder.WriteToFile(GetPrefPath(true));
}

// Older installations kept the positions of the scanner's motors beside the program, as in CCD3=1200.
void CPreferencesPC::ReadLegacyPositions() {
    std::istringstream tokens;
    try {
        tokens.str(ReadWholeFile(JoinFolder(GetApplicationFolderSpec().GetFullPath()) + "Tavrin.ini"));
    } catch (const CFileException&) {
        return;
    }
    for (std::string token; tokens >> token;) {
        const std::size_t equals = token.find('=');
        if (equals == std::string::npos || equals == 0) continue;
        // The digit right before the equals sign is the motor: in "CCD3=1200" the sign is at 4,
        // the character at 3 gives index 3, and the value is 1200. A token that starts with the
        // sign has no such character and was skipped above.
        const int index = token[equals - 1] - '0';
        if (index < 0 || index > 5) continue;
        const auto value = static_cast<std::int32_t>(std::strtol(token.c_str() + equals + 1, nullptr, 10));
        if (token.starts_with("CCD")) {
            SetCCDPos(index, value);
        } else if (token.starts_with("OPTIC")) {
            SetOpticPos(index, value);
        } else if (token.starts_with("DRUM")) {
            SetDrumPos(index, value);
        }
    }
    // When position 5 has no CCD value, it takes all three values from position 2, so that they
    // belong together.
    if (GetCCDPos(5) != 0) return;
    SetCCDPos(5, GetCCDPos(2));
    SetOpticPos(5, GetOpticPos(2));
    SetDrumPos(5, GetDrumPos(2));
}

void CPreferencesPC::SetDefaultCredits() {
    SetCopyright("");
    CString company;
    if (GetSetupCompanyName(company)) SetByline(company.String());
}

CFileSpec CPreferencesPC::GetDefaultOutProfile(std::int32_t kind) const {
    CFileSpec profile = CPreferences::GetDefaultOutProfile(kind);
    // The range is tested before the array is read, as kind 1 uses element 0. A profile whose name
    // isn't the placeholder of its kind is returned unchanged.
    if (kind < 1 || kind > 3 || profile.GetName() != kDefaultProfileKeys[kind - 1]) return profile;
    switch (kind) {
        case 1:
            profile.SetName(FindAdobeRGBProfile()
                                ? GetPathBaseName(GetAdobeRGBProfileSpec().GetName()).String()
                                : "Adobe RGB (1998)");
            break;
        case 2:
            profile.SetName("Generic CMYK Profile");
            break;
        case 3:
            profile.SetName("Generic Gray Profile");
            break;
    }
    return profile;
}

CFileSpec GetAdobeRGBProfileSpec() {
    CFileSpec found;
    // The order is the preference: the first name that leads to a colour profile wins. When none
    // does, the result stays empty, which is what FindAdobeRGBProfile tests.
    for (const char* name :
         {"Adobe RGB (1998).icc", "Adobe RGB (1998).icm", "AdobeRGB1998.icc", "AdobeRGB1998.icm"}) {
        const CString path = GetInstalledProfilePath(name);
        if (!IsColorProfileFile(path)) continue;
        SetFileSpecFromPath(found, path);
        break;
    }
    return found;
}

bool FindAdobeRGBProfile() {
    return !GetAdobeRGBProfileSpec().GetName().empty();
}
