/*
 * Keeps the user's settings together with the correction and description of the current image, and
 * stores them in two forms: Write and Read use a binary stream where position alone identifies a
 * value, WriteTagged and ReadTagged use named keys. Both readers start from SetDefaults, and both
 * writers take their data from GetStored, which during a Loan yields the user's own setup in place
 * of what is lent. Settings not in use wait in m_setAside, where index false is the scanner and
 * true the camera. UseSettingsOfBack and UseInputProfileOfDevice swap remembered settings in when
 * another device turns up.
 */
#include "engine/imagemodel/preferences/preferences.h"

#include <algorithm>
#include <span>
#include <utility>

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/preferences/preference_archive.h"
#include "engine/imagemodel/setups/setup_handler.h"

namespace {

constexpr std::size_t kTextFieldLength = 255;
constexpr std::int32_t kFirstCameraType = 99;
constexpr std::int16_t kOtherFlashDelay = 150;
constexpr const char* kSetAsideKeys[] = {"ScannerSettings", "CameraSettings"};

// Gives an empty text while there is no message factory, so preferences can also be built without
// one.
std::string CatalogueText(std::int32_t number) {
    return gMessageFactory ? gMessageFactory->GetMessage(kMessPrefixes, number) : "";
}

// Where the flash delay of a camera type stands, -1 for nowhere.
std::int32_t FlashDelayEntry(std::int32_t cameraType, std::size_t count) {
    // Type 255 shares the first entry with type 99. With 25 entries, 99 gives 0 and 123 gives 24,
    // while 98 and 124 give -1.
    if (cameraType == 255) return 0;
    const std::int32_t entry = cameraType - kFirstCameraType;
    return entry >= 0 && entry < static_cast<std::int32_t>(count) ? entry : -1;
}

// The form has a place for the record also when it was taken away.
template <class Record>
void WriteImageRecord(CStream& stream, const Record* record) {
    if (record) {
        record->WriteWithType(stream);
    } else {
        // Read expects both records in turn and gives up the values behind them when one is
        // absent, so a default one is written.
        Record().WriteWithType(stream);
    }
}

template <class Record>
void WriteRecords(CKeyCoder& coder, const char* key, std::span<const Record> records) {
    std::vector<const CStreamable*> pointers;
    for (const Record& record : records) {
        pointers.push_back(&record);
    }
    coder.WriteObjectArray(key, pointers.data(), static_cast<std::int32_t>(pointers.size()));
}

template <class Record>
void ReadRecords(CKeyCoder& coder, const char* key, std::span<Record> records) {
    std::vector<CStreamable*> pointers;
    for (Record& record : records) {
        pointers.push_back(&record);
    }
    auto count = static_cast<std::int32_t>(pointers.size());
    // An empty array could pass a null pointer, which ReadList uses to ask for the count.
    if (count > 0) coder.ReadObjectArray(key, pointers.data(), count);
}

// A list of any length.
template <class Record>
void ReadList(CKeyCoder& coder, const char* key, std::vector<Record>& records) {
    std::int32_t count = 0;
    // The null pointer asks only for the number of stored records; the second call fills that
    // many. A negative count is treated as 0, since as an unsigned size it would be huge.
    coder.ReadObjectArray(key, nullptr, count);
    records.resize(static_cast<std::size_t>(std::max(count, 0)));
    ReadRecords<Record>(coder, key, records);
}

void ReadPositions(CKeyCoder& coder, const char* key, std::array<std::int32_t, kMotorPositionCount>& values) {
    std::int32_t count = kMotorPositionCount;
    coder.ReadLongArray(key, values.data(), count);
}

template <class Integer>
void ReadInteger(CKeyCoder& coder, const char* key, Integer& value) {
    // The assignment is unconditional and narrows: a missing key replaces a default by 0, and 200
    // read into the 8-bit pickerSize becomes -56. Where a default other than 0 has to survive, ask
    // HasKey first.
    value = static_cast<Integer>(coder.ReadLong(key));
}

void ReadTextField(CKeyCoder& coder, const char* key, std::string& text) {
    text = CutCharacters(coder.ReadString(key), kTextFieldLength);
}

// Older files lack these keys, which are written only for values other than the defaults.
void WriteNewerChoices(CKeyCoder& coder, const PreferenceValues& values) {
    // These settings are on by default, so the keys name their opposite: a missing key reads as
    // false and turns into true in ReadNewerChoices.
    if (!values.sizeLocked) coder.WriteBool("SizeUnlocked", true);
    if (!values.useExternalWhiteCalibration) coder.WriteBool("IgnoreExternalWhiteCalibration", true);
    if (!values.useCCDCalibration) coder.WriteBool("IgnoreCCDCalibration", true);
    // This leaves the function, so a key added below it would be skipped whenever the delays are
    // the defaults.
    if (values.flashDelays == PreferenceValues().flashDelays) return;
    const std::vector<std::int32_t> delays(values.flashDelays.begin(), values.flashDelays.end());
    coder.WriteLongArray("FlashDelays", delays.data(), static_cast<std::int32_t>(delays.size()));
}

void ReadNewerChoices(CKeyCoder& coder, PreferenceValues& values) {
    values.sizeLocked = !coder.ReadBool("SizeUnlocked");
    values.useExternalWhiteCalibration = !coder.ReadBool("IgnoreExternalWhiteCalibration");
    values.useCCDCalibration = !coder.ReadBool("IgnoreCCDCalibration");
    std::vector<std::int32_t> delays(values.flashDelays.size());
    auto count = static_cast<std::int32_t>(delays.size());
    // Without the key the delays stay at -1 from SetDefaults. Otherwise only as many as count
    // reports are taken over.
    if (!coder.ReadLongArray("FlashDelays", delays.data(), count)) return;
    for (std::int32_t n = 0; n < count; ++n)
        values.flashDelays[n] = static_cast<std::int16_t>(delays[n]);
}

void WriteCreditsOfScans(CKeyCoder& coder, const PreferenceValues& values) {
    if (!values.creditsOfScans) return;
    // Written even when the byline is empty, because ReadCreditsOfScans recognises separate
    // credits by this key alone.
    coder.WriteString("BylineOfScans", values.creditsOfScans->byline);
    coder.WriteString("CopyrightOfScans", values.creditsOfScans->copyright);
}

void ReadCreditsOfScans(CKeyCoder& coder, PreferenceValues& values) {
    values.creditsOfScans.reset();
    if (!coder.HasKey("BylineOfScans")) return;
    Credits& credits = values.creditsOfScans.emplace();
    ReadTextField(coder, "BylineOfScans", credits.byline);
    ReadTextField(coder, "CopyrightOfScans", credits.copyright);
}

// Each back's serial number, and its ISO.
void WriteIsoOfDisplays(CKeyCoder& coder, const PreferenceValues& values) {
    if (values.isoOfDisplays.empty()) return;
    // The map is flattened: 7 with 100 and 9 with 200 become 7, 100, 9, 200.
    std::vector<std::int32_t> pairs;
    for (const auto& [back, iso] : values.isoOfDisplays)
        pairs.insert(pairs.end(), {back, iso});
    coder.WriteLongArray("ISOsOfDisplays", pairs.data(), static_cast<std::int32_t>(pairs.size()));
}

void ReadIsoOfDisplays(CKeyCoder& coder, PreferenceValues& values) {
    std::int32_t count = 0;
    coder.ReadLongArray("ISOsOfDisplays", nullptr, count);
    std::vector<std::int32_t> pairs(static_cast<std::size_t>(std::max(count, 0)));
    if (!pairs.empty()) coder.ReadLongArray("ISOsOfDisplays", pairs.data(), count);
    // Goes from pair to pair: n = 1 joins entries 0 and 1, n = 3 joins 2 and 3. A last number
    // without a partner is ignored. With a repeated serial number the later pair wins.
    for (std::size_t n = 1; n < pairs.size(); n += 2)
        values.isoOfDisplays[pairs[n - 1]] = pairs[n];
}

void WriteChosenProfiles(CKeyCoder& coder, const PreferenceValues& values) {
    // UseInputProfileOfDevice and GiveInputProfileToDevice fill profilesOfDevices only after a
    // device name is known, so with both names empty there are no profiles to write either.
    if (values.devicesOfProfiles == PreferenceValues().devicesOfProfiles) return;
    coder.WriteStringArray("DevicesOfProfiles", values.devicesOfProfiles.data(), 2);
    std::vector<std::string> texts;
    for (const auto& [device, profile] : values.profilesOfDevices)
        texts.insert(texts.end(), {device, profile});
    if (!texts.empty())
        coder.WriteStringArray("ProfilesOfDevices", texts.data(), static_cast<std::int32_t>(texts.size()));
}

void ReadChosenProfiles(CKeyCoder& coder, PreferenceValues& values) {
    std::int32_t count = 2;
    coder.ReadStringArray("DevicesOfProfiles", values.devicesOfProfiles.data(), count);
    count = 0;
    coder.ReadStringArray("ProfilesOfDevices", nullptr, count);
    std::vector<std::string> texts(static_cast<std::size_t>(std::max(count, 0)));
    if (!texts.empty()) coder.ReadStringArray("ProfilesOfDevices", texts.data(), count);
    for (std::size_t n = 1; n < texts.size(); n += 2)
        values.profilesOfDevices[texts[n - 1]] = texts[n];
}

}  // namespace

CPreferences::CPreferences()
    : m_imageCorrection(std::make_unique<CImageCorrection>()),
      m_imageDescription(std::make_unique<CImageDescription>()) {
    // SetDefaults doesn't touch the correction and the description, so they have to be created
    // above.
    SetDefaults();
}

CPreferences::~CPreferences() = default;

// The member is null afterwards: Write then stores a default correction, and a new one has to be
// in place before UseInputProfileOfDevice runs for the device whose settings are in use.
std::unique_ptr<CImageCorrection> CPreferences::TakeImageCorrection() {
    return std::move(m_imageCorrection);
}

// Leaves null behind as well; UseSettingsOfBack needs a description again before it changes from
// one known back to another.
std::unique_ptr<CImageDescription> CPreferences::TakeImageDescription() {
    return std::move(m_imageDescription);
}

void CPreferences::SetAside(bool camera, std::unique_ptr<CImageSetting> settings) {
    m_setAside[camera] = std::move(settings);
}

std::unique_ptr<CImageSetting> CPreferences::TakeBack(bool camera) {
    return std::move(m_setAside[camera]);
}

// Only the outermost loan keeps a pointer to the preferences. A loan made while m_usersDuringLoan
// is set gets null and does nothing, neither here nor when it ends, so the outer one must outlive
// it.
CPreferences::Loan::Loan(CPreferences& preferences)
    : m_preferences(preferences.m_usersDuringLoan ? nullptr : &preferences) {
    if (!m_preferences) return;
    std::unique_ptr<CImageSetting> users = CSetupHandler::MakeImageSetting(
        preferences.m_imageCorrection.get(), preferences.m_imageDescription.get());
    // The name and the flag are kept in m_values, not in the two records, so they are added for
    // GetStored, which puts them back as entry 0 of the setups.
    users->SetName(preferences.GetCurrentSetup());
    users->SetFlags(preferences.IsCurrentSetupUserDefined() ? kIsUserSetup : 0);
    preferences.m_usersDuringLoan = std::move(users);
}

CPreferences::Loan::~Loan() {
    if (m_preferences) m_preferences->m_usersDuringLoan.reset();
}

// The pointers still belong to this object or to the loan's setting, so the result may not outlive
// them. The values are a copy.
CPreferences::Stored CPreferences::GetStored() const {
    const CImageSetting* users = m_usersDuringLoan.get();
    if (!users) return {m_imageCorrection.get(), m_imageDescription.get(), m_values};
    Stored stored{users->GetCorrection(), users->GetDescription(), m_values};
    // Only the current setup's name and flag come from the loan; the other values are the present
    // ones, including those changed since the loan began.
    stored.values.setupNames[0] = users->GetName();
    stored.values.setupIsUserDefined[0] = (users->GetFlags() & kIsUserSetup) != 0;
    return stored;
}

void CPreferences::FollowRenamedSetup(bool camera, const std::string& former, const std::string& name) {
    // The custom ones are for film.
    const std::size_t count = camera ? 1 : m_values.setupNames.size();
    for (std::size_t n = 0; n < count; ++n) {
        // The entry must be marked as the user's own; one without the mark keeps its name even
        // when it is the same.
        if (m_values.setupIsUserDefined[n] && m_values.setupNames[n] == former) m_values.setupNames[n] = name;
    }
    // The settings that wait can bear the old name too; left alone, they would come back under a
    // name that the setup no longer has.
    if (CImageSetting* aside = m_setAside[camera].get()) ReplaceUserSetup(*aside, former, name, true);
}

// Changes only the settings set aside; the setup names in m_values stay as they are. The
// replacement loses the user flag along with the former name.
void CPreferences::FollowDeletedSetup(bool camera, const std::string& former, const std::string& byDefault) {
    if (CImageSetting* aside = m_setAside[camera].get()) ReplaceUserSetup(*aside, former, byDefault, false);
}

void CPreferences::ReplaceUserSetup(CImageSetting& own, const std::string& former, const std::string& name,
                                    bool isUserSetup) {
    if (!(own.GetFlags() & kIsUserSetup) || own.GetName() != former) return;
    own.SetName(name);
    own.SetFlags(isUserSetup ? kIsUserSetup : 0);
}

void CPreferences::SetDefaults() {
    // Has to come first, since it would wipe the texts set below. The image's records, a running
    // loan and the recent lists aren't reset.
    m_values = PreferenceValues();
    m_setAside = {};
    m_values.iconFileName = CutCharacters(CatalogueText(9), kTextFieldLength);
    m_values.jobName = CatalogueText(8);
    SetDefaultCredits();
}

// The order is the format: version byte, first values, correction, description, other values. Read
// follows the same steps, and both sides share the Exchange functions, so a new value goes at the
// end there under a new version number.
void CPreferences::Write(CStream& stream) const {
    const Stored stored = GetStored();
    stream.WriteUInt8(GetVersion());
    PreferenceWriter writer(stream);
    ExchangeFirstValues(writer, stored.values);
    WriteImageRecord(stream, stored.correction);
    WriteImageRecord(stream, stored.description);
    ExchangeOtherValues(writer, stored.values);
}

void CPreferences::Read(CStream& stream) {
    // Values that the stream is too old or too short to hold keep the defaults set here, apart
    // from the flash delay below.
    SetDefaults();
    m_readVersion = stream.ReadUInt8();
    PreferenceReader reader(stream, m_readVersion);
    ExchangeFirstValues(reader, m_values);
    // On false the records may already have been replaced, while the values after them all stay at
    // their defaults.
    if (!reader.ReadImageRecords(m_imageCorrection, m_imageDescription)) return;
    // The first versions that know a delay had another default for it.
    if (m_readVersion <= 10) m_values.flashDelay = 10;
    // For versions up to 10 IsStored(10) is false, so the delay of 10 stays; from version 11 on
    // the stored one replaces the default of 5.
    ExchangeOtherValues(reader, m_values);
}

void CPreferences::WriteTagged(CKeyCoder& coder) const {
    // The names refer to the Stored object that this declaration keeps until the end of the
    // method, so a loan is respected in all that follows except WriteSetAside, which reads the
    // members.
    const auto [correction, description, values] = GetStored();
    CStreamable::WriteTagged(coder);
    coder.WriteObject("LinkToApp", &values.linkToApp);
    coder.WriteBool("UseLink", values.useLink);
    WriteRecords<CWindowState>(coder, "WindowStates", values.windowStates);
    coder.WriteString("CurrentSetup", values.setupNames[0]);
    coder.WriteLongArray("OpticPos", values.opticPos.data(), kMotorPositionCount);
    coder.WriteLongArray("CCDPos", values.ccdPos.data(), kMotorPositionCount);
    coder.WriteLongArray("DrumPos", values.drumPos.data(), kMotorPositionCount);
    coder.WriteObject("ImageCorrection", correction);
    coder.WriteObject("ImageDescription", description);
    coder.WriteLong("PowerOff", values.powerOff);
    coder.WriteLong("LightOff", values.lightOff);
    coder.WriteBool("PreviewBatch", values.previewBatch);
    coder.WriteLong("PickerSize", values.pickerSize);
    coder.WriteBool("AutoAuto", values.autoAuto);
    coder.WriteLong("CameraType", values.cameraType);
    coder.WriteLong("FlashDelay", values.flashDelay);
    coder.WriteDouble("CameraGainRed", values.ofBack.gains[0]);
    coder.WriteDouble("CameraGainGreen", values.ofBack.gains[1]);
    coder.WriteDouble("CameraGainBlue", values.ofBack.gains[2]);
    coder.WriteLong("IconSize", values.iconSize);
    coder.WriteLong("IconOrdering", values.iconOrdering);
    coder.WriteString("IconFileName", values.iconFileName);
    coder.WriteObject("IconFolder", &values.iconFolder);
    coder.WriteLong("GridLines", values.gridLines);
    coder.WriteObject("GridColor", &values.gridColor);
    coder.WriteLong("SelectedBus", values.selectedDevice.GetBus());
    coder.WriteLong("SelectedUnit", values.selectedDevice.GetUnit());
    coder.WriteLong("ProcessWorkflow", values.processWorkflow);
    coder.WriteBool("SortByApproval", values.sortByApproval);
    coder.WriteBool("AutoFrame", values.autoFrame);
    coder.WriteLong("ColorTemperature", values.ofBack.colorTemperature);
    coder.WriteLong("QvxDPIResize", values.qvxDPIResize);
    coder.WriteLong("QvxMaxSize", values.qvxMaxSize);
    coder.WriteString("Byline", values.byline);
    coder.WriteString("Copyright", values.copyright);
    WriteCreditsOfScans(coder, values);
    coder.WriteLong("LiveVideoAperture", values.liveVideoAperture);
    coder.WriteObject("CropMaskColor", &values.cropMaskColor);
    coder.WriteBool("UseMonitorFeedback", values.useMonitorFeedback);
    coder.WriteLong("MeasureUnit", values.measureUnit);
    coder.WriteLong("HWIconSize", values.hwIconSize);
    coder.WriteLong("HWIconOrdering", values.hwIconOrdering);
    coder.WriteBool("HWSortByApproval", values.hwSortByApproval);
    coder.WriteBool("ControlCamera", values.controlCamera);
    WriteRecords<CFileSpec>(coder, "DefaultOutProfiles", values.defaultOutProfiles);
    // An empty list needs no key, as ReadList makes an empty one of a missing key.
    if (!values.formerOutProfiles.empty())
        WriteRecords<CFileSpec>(coder, "FormerOutProfiles", values.formerOutProfiles);
    coder.WriteBool("SaveProcessedData", values.saveProcessedData);
    if (!values.neutralizations.empty()) {
        WriteRecords<CNeutralization>(coder, "Neutralizations", values.neutralizations);
    }
    coder.WriteLong("LastRecent", values.lastRecent);
    coder.WriteLong("LastRecentImport", values.lastRecentImport);
    // Entry 0 repeats the name under CurrentSetup; ReadSetups uses only this array.
    coder.WriteStringArray("CustomSetups", values.setupNames.data(), 4);
    coder.WriteBoolArray("CustomSetupIsUserDefined", values.setupIsUserDefined.data(), 4);
    coder.WriteLong("CropOption", values.cropOption);
    coder.WriteLong("FilmTypeOption", values.filmTypeOption);
    coder.WriteLong("FeederFromPosition", values.feederFromPosition);
    coder.WriteLong("FeederToPosition", values.feederToPosition);
    coder.WriteBool("FeederStickToCurrPos", values.feederStickToCurrPos);
    coder.WriteBool("AutoLevels", values.autoLevels);
    coder.WriteLong("UseCurrentSetupForQvx", values.useCurrentSetupForQvx);
    coder.WriteLong("GradationLines", values.gradationLines);
    // For older versions; the description has its own.
    coder.WriteBool("AutoFocus", !description || description->GetAutoFocus());
    coder.WriteBool("ShowAllOutputProfiles", values.showAllOutputProfiles);
    coder.WriteLong("JPEGQuality", values.jpegQuality);
    coder.WriteString("BriselCustomerID", values.briselCustomerID);
    coder.WriteLong("BriselJobID", values.briselJobID);
    coder.WriteObject("JobFolder", &values.jobFolder);
    coder.WriteString("JobName", values.jobName);
    WriteNewerChoices(coder, values);
    // ofOtherBacks gets its entries only when a known back is replaced, so back 0 means that there
    // are none to write.
    if (values.ofBack.back != 0) {
        coder.WriteLong("WhiteBalanceBack", static_cast<std::int32_t>(values.ofBack.back));
        WriteRecords<CBackSettings>(coder, "OtherWhiteBalances", values.ofOtherBacks);
    }
    WriteIsoOfDisplays(coder, values);
    WriteChosenProfiles(coder, values);
    WriteSetAside(coder);
}

// A key that is missing reads as 0 or as an empty text, except where the default is kept by name.
void CPreferences::ReadTagged(CKeyCoder& coder) {
    // Also empties the maps that ReadIsoOfDisplays and ReadChosenProfiles add to; without it,
    // entries from before would mix with the stored ones.
    SetDefaults();
    CStreamable::ReadTagged(coder);
    PreferenceValues& values = m_values;
    coder.ReadObject("LinkToApp", &values.linkToApp);
    values.useLink = coder.ReadBool("UseLink");
    ReadRecords<CWindowState>(coder, "WindowStates", values.windowStates);
    ReadPositions(coder, "OpticPos", values.opticPos);
    ReadPositions(coder, "CCDPos", values.ccdPos);
    ReadPositions(coder, "DrumPos", values.drumPos);
    // Fills the existing objects, whereas Read replaces them with new ones.
    coder.ReadObject("ImageCorrection", m_imageCorrection.get());
    coder.ReadObject("ImageDescription", m_imageDescription.get());
    ReadInteger(coder, "PowerOff", values.powerOff);
    ReadInteger(coder, "LightOff", values.lightOff);
    values.previewBatch = coder.ReadBool("PreviewBatch");
    ReadInteger(coder, "PickerSize", values.pickerSize);
    values.autoAuto = coder.ReadBool("AutoAuto");
    ReadInteger(coder, "CameraType", values.cameraType);
    ReadInteger(coder, "FlashDelay", values.flashDelay);
    values.ofBack.gains = {static_cast<float>(coder.ReadDouble("CameraGainRed")),
                           static_cast<float>(coder.ReadDouble("CameraGainGreen")),
                           static_cast<float>(coder.ReadDouble("CameraGainBlue"))};
    ReadInteger(coder, "IconSize", values.iconSize);
    ReadInteger(coder, "IconOrdering", values.iconOrdering);
    ReadTextField(coder, "IconFileName", values.iconFileName);
    coder.ReadObject("IconFolder", &values.iconFolder);
    ReadInteger(coder, "GridLines", values.gridLines);
    coder.ReadObject("GridColor", &values.gridColor);
    // Both numbers are found by key, so the order in which the arguments are evaluated doesn't
    // matter, unlike in PreferenceReader::Device.
    values.selectedDevice = CDeviceID(coder.ReadLong("SelectedBus"), coder.ReadLong("SelectedUnit"));
    ReadInteger(coder, "ProcessWorkflow", values.processWorkflow);
    values.sortByApproval = coder.ReadBool("SortByApproval");
    values.autoFrame = coder.ReadBool("AutoFrame");
    ReadInteger(coder, "ColorTemperature", values.ofBack.colorTemperature);
    ReadInteger(coder, "QvxDPIResize", values.qvxDPIResize);
    ReadInteger(coder, "QvxMaxSize", values.qvxMaxSize);
    ReadTextField(coder, "Byline", values.byline);
    ReadTextField(coder, "Copyright", values.copyright);
    ReadCreditsOfScans(coder, values);
    ReadInteger(coder, "LiveVideoAperture", values.liveVideoAperture);
    coder.ReadObject("CropMaskColor", &values.cropMaskColor);
    values.useMonitorFeedback = coder.ReadBool("UseMonitorFeedback");
    ReadInteger(coder, "MeasureUnit", values.measureUnit);
    ReadInteger(coder, "HWIconSize", values.hwIconSize);
    ReadInteger(coder, "HWIconOrdering", values.hwIconOrdering);
    values.hwSortByApproval = coder.ReadBool("HWSortByApproval");
    values.controlCamera = coder.ReadBool("ControlCamera");
    ReadRecords<CFileSpec>(coder, "DefaultOutProfiles", values.defaultOutProfiles);
    ReadList(coder, "FormerOutProfiles", values.formerOutProfiles);
    if (coder.HasKey("SaveProcessedData")) values.saveProcessedData = coder.ReadBool("SaveProcessedData");
    ReadList(coder, "Neutralizations", values.neutralizations);
    ReadInteger(coder, "LastRecent", values.lastRecent);
    ReadInteger(coder, "LastRecentImport", values.lastRecentImport);
    ReadSetups(coder);
    ReadInteger(coder, "CropOption", values.cropOption);
    ReadInteger(coder, "FilmTypeOption", values.filmTypeOption);
    ReadInteger(coder, "FeederFromPosition", values.feederFromPosition);
    ReadInteger(coder, "FeederToPosition", values.feederToPosition);
    values.feederStickToCurrPos = coder.ReadBool("FeederStickToCurrPos");
    values.autoLevels = coder.ReadBool("AutoLevels");
    ReadInteger(coder, "UseCurrentSetupForQvx", values.useCurrentSetupForQvx);
    ReadInteger(coder, "GradationLines", values.gradationLines);
    // Only 4 and 10 are accepted; the 0 of a missing key becomes 4.
    if (values.gradationLines != 10) values.gradationLines = 4;
    if (coder.HasKey("ShowAllOutputProfiles")) {
        values.showAllOutputProfiles = coder.ReadBool("ShowAllOutputProfiles");
    }
    // Without the test a missing key would turn the default of -1 into 0.
    if (coder.HasKey("JPEGQuality")) ReadInteger(coder, "JPEGQuality", values.jpegQuality);
    values.briselCustomerID = coder.ReadString("BriselCustomerID");
    ReadInteger(coder, "BriselJobID", values.briselJobID);
    coder.ReadObject("JobFolder", &values.jobFolder);
    values.jobName = coder.ReadString("JobName");
    ReadNewerChoices(coder, values);
    // The number passes through a signed integer and keeps its bits: 4000000000 is stored as
    // -294967296 and comes back. A missing key gives 0, and UseSettingsOfBack then assigns the
    // settings to the first back it meets.
    values.ofBack.back = static_cast<std::uint32_t>(coder.ReadLong("WhiteBalanceBack"));
    ReadList(coder, "OtherWhiteBalances", values.ofOtherBacks);
    ReadIsoOfDisplays(coder, values);
    ReadChosenProfiles(coder, values);
    ReadSetAside(coder);
}

// Older files lack these keys.
void CPreferences::WriteSetAside(CKeyCoder& coder) const {
    // While the owner is unknown, nothing set aside is written, even if there is something.
    if (m_values.settingsOwner == SettingsOwner::kUnknown) return;
    coder.WriteLong("SettingsOwner", static_cast<std::int32_t>(m_values.settingsOwner));
    for (const bool camera : {false, true})
        coder.WriteObject(kSetAsideKeys[camera], m_setAside[camera].get());
}

void CPreferences::ReadSetAside(CKeyCoder& coder) {
    ReadInteger(coder, "SettingsOwner", m_values.settingsOwner);
    for (const bool camera : {false, true}) {
        // The object is created only for a key that exists, because null in m_setAside means that
        // nothing waits there.
        if (!coder.HasKey(kSetAsideKeys[camera])) continue;
        m_setAside[camera] = std::make_unique<CImageSetting>();
        coder.ReadObject(kSetAsideKeys[camera], m_setAside[camera].get());
    }
}

// The first custom setup is the current one; its own key is written for older versions.
void CPreferences::ReadSetups(CKeyCoder& coder) {
    std::int32_t count = 4;
    coder.ReadStringArray("CustomSetups", m_values.setupNames.data(), count);
    // Set again because the call above may have changed it to the number it found.
    count = 4;
    coder.ReadBoolArray("CustomSetupIsUserDefined", m_values.setupIsUserDefined.data(), count);
}

void CPreferences::SetSetup(std::int32_t n, const std::string& name, bool userDefined) {
    // Positions outside 0 to 3 throw before anything is changed; a negative one becomes a huge
    // unsigned index.
    m_values.setupNames.at(n) = name;
    m_values.setupIsUserDefined.at(n) = userDefined;
}

void CPreferences::SetWindowState(std::int32_t n, std::int32_t left, std::int32_t top, std::int32_t width,
                                  std::int32_t height, bool open) {
    CWindowState& state = m_values.windowStates.at(n);
    // Takes a size but stores edges: left 100 and width 300 give a right edge of 400.
    state.Set(left, top, left + width, top + height);
    state.m_open = open;
}

std::int16_t CPreferences::GetFlashDelay(std::int32_t cameraType) const {
    const std::int32_t entry = FlashDelayEntry(cameraType, m_values.flashDelays.size());
    // An entry still at its default gives -1, whereas a type without an entry, such as 130, gives
    // 150.
    return entry < 0 ? kOtherFlashDelay : m_values.flashDelays[entry];
}

void CPreferences::SetFlashDelay(std::int32_t cameraType, std::int16_t delay) {
    const std::int32_t entry = FlashDelayEntry(cameraType, m_values.flashDelays.size());
    if (entry >= 0) m_values.flashDelays[entry] = delay;
}

std::int32_t CPreferences::GetCameraTypeOf(std::uint32_t back) const {
    // No back asked for, none known yet, or the one in use: the current type answers for all
    // three.
    if (back == 0 || m_values.ofBack.back == 0 || back == m_values.ofBack.back) return m_values.cameraType;
    const auto own = std::ranges::find(m_values.ofOtherBacks, back, &CBackSettings::back);
    // A back not met before starts with the default type 99.
    if (own == m_values.ofOtherBacks.end()) return PreferenceValues().cameraType;
    // A record with type 0 has none noted, and falls back to the current type.
    return own->cameraType != 0 ? own->cameraType : m_values.cameraType;
}

// Returns true only when one known back gives way to another. If 7 is in use and 9 arrives, the
// settings of 7 go into ofOtherBacks, those of 9 come out of it, and 9 becomes current. When the
// current back is 0, its settings are merely labelled with the new number and the result is false.
bool CPreferences::UseSettingsOfBack(std::uint32_t back) {
    CBackSettings& current = m_values.ofBack;
    if (back == 0 || back == current.back) return false;
    // An older version's doesn't tell whose it is, and goes to the first back.
    const bool isAnother = current.back != 0;
    if (isAnother) {
        CImageDescription& inUse = *m_imageDescription;
        // Camera type, exposure, aperture and ISO live outside the record while a back is in use,
        // so they are copied in before the record is put away.
        current.cameraType = m_values.cameraType;
        current.exposure = inUse.GetExposure();
        current.aperture = inUse.GetAperture();
        current.iso = inUse.GetISO();
        // Must precede the exchange below: once current.back is 0, GetCameraTypeOf would return
        // the type of the former back.
        m_values.cameraType = GetCameraTypeOf(back);
        std::vector<CBackSettings>& others = m_values.ofOtherBacks;
        // Leaves a default record in current, with which a back that isn't found below goes on.
        others.push_back(std::exchange(current, {}));
        const auto own = std::ranges::find(others, back, &CBackSettings::back);
        if (own != others.end()) {
            // Copied and then erased, so that a back stands either in current or in the list,
            // without an outdated second record.
            current = *own;
            others.erase(own);
            // A record without an ISO leaves exposure, aperture and ISO in the description as the
            // former back had them.
            if (current.iso > 0) {
                inUse.SetExposure(current.exposure);
                inUse.SetAperture(current.aperture);
                inUse.SetISO(current.iso);
            }
        }
    }
    current.back = back;
    return isAnother;
}

// Notes which profile the former device had, then gives the correction the one remembered for the
// new device. From A with profile P to an unknown B, P is noted under A and the correction gets
// kDeviceProfileKey; on returning to A it gets P again.
void CPreferences::UseInputProfileOfDevice(bool camera, const std::string& device) {
    std::string& current = m_values.devicesOfProfiles[camera];
    if (device.empty() || device == current) return;
    // The new name is recorded before the returns below, so it holds even when there is no
    // correction to change.
    const std::string former = std::exchange(current, device);
    // Tells where the correction for this kind of device is: in use, or in the settings set aside.
    const bool isInUse =
        m_values.settingsOwner == (camera ? SettingsOwner::kCamera : SettingsOwner::kScanner);
    const CImageSetting* const aside = m_setAside[camera].get();
    // An older version's doesn't tell whose it is, and goes to the first device.
    if (former.empty() || (!isInUse && !aside)) return;

    CImageCorrection& correction = isInUse ? *m_imageCorrection : *aside->GetCorrection();
    const std::string profile = correction.GetInputProfile().GetName();
    m_values.profilesOfDevices[former] = profile;
    const auto own = m_values.profilesOfDevices.find(device);
    // None at all says nothing of a device.
    if (own == m_values.profilesOfDevices.end() && profile.empty()) return;
    CFileSpec ofDevice;
    // A remembered empty name is put back as empty; only a device without an entry gets
    // kDeviceProfileKey.
    ofDevice.SetName(own != m_values.profilesOfDevices.end() ? own->second : kDeviceProfileKey);
    correction.SetInputProfile(ofDevice);
}

// Only changes the records: the correction keeps its profile, which from now on counts as the new
// device's. The former profile is passed in and noted under the device that had it.
void CPreferences::GiveInputProfileToDevice(bool camera, const std::string& device, const CFileSpec& former) {
    std::string& current = m_values.devicesOfProfiles[camera];
    if (device.empty() || device == current || m_values.settingsOwner == SettingsOwner::kStoredImage) return;
    if (!current.empty()) m_values.profilesOfDevices[current] = former.GetName();
    current = device;
}

std::optional<std::uint32_t> CPreferences::GetIsoOfDisplay(std::uint32_t back) const {
    // The same conversion as in SetIsoOfDisplay, so numbers above 2147483647 find their negative
    // keys.
    const auto known = m_values.isoOfDisplays.find(static_cast<std::int32_t>(back));
    if (known == m_values.isoOfDisplays.end()) return std::nullopt;
    return static_cast<std::uint32_t>(known->second);
}

void CPreferences::SetIsoOfDisplay(std::uint32_t back, std::uint32_t iso) {
    m_values.isoOfDisplays[static_cast<std::int32_t>(back)] = static_cast<std::int32_t>(iso);
}

void CPreferences::GetNeutralGains(float& red, float& green, float& blue) const {
    red = m_values.ofBack.gains[0];
    green = m_values.ofBack.gains[1];
    blue = m_values.ofBack.gains[2];
}

std::int32_t CPreferences::GetNeutralizationCount() const {
    return static_cast<std::int32_t>(m_values.neutralizations.size());
}

const CNeutralization* CPreferences::GetNeutralization(std::int32_t n) const {
    // The pointer leads into the vector, so adding, removing or growing through SetNeutralization
    // can invalidate it.
    return n >= 0 && n < GetNeutralizationCount() ? &m_values.neutralizations[n] : nullptr;
}

void CPreferences::SetNeutralization(std::int32_t n, const CNeutralization& neutralization) {
    if (n < 0) return;
    // With one entry, setting position 3 makes four; positions 1 and 2 are default ones.
    if (n >= GetNeutralizationCount()) m_values.neutralizations.resize(n + 1);
    m_values.neutralizations[n] = neutralization;
}

void CPreferences::AddNeutralization(const CNeutralization& neutralization) {
    m_values.neutralizations.push_back(neutralization);
}

void CPreferences::RemoveNeutralization(std::int32_t n) {
    // GetNeutralization serves as the range check; a position outside is ignored.
    if (GetNeutralization(n)) m_values.neutralizations.erase(m_values.neutralizations.begin() + n);
}

void CPreferences::SetIconFileName(std::string_view name) {
    m_values.iconFileName = CutCharacters(name, kTextFieldLength);
}

std::int32_t CPreferences::AddRecent(std::int32_t kind, std::int32_t list, const CFileSpec& place) {
    constexpr std::size_t firstListLimit = 10;
    std::vector<CFileSpec>& places = m_recentLists.at(kind).at(list);
    places.push_back(place);
    // Only list 0 is limited. Its eleventh place pushes out the oldest at the front, so the result
    // is 9 and positions held from before drop by one.
    if (list == 0 && places.size() > firstListLimit) places.erase(places.begin());
    return static_cast<std::int32_t>(places.size()) - 1;
}

void CPreferences::RemoveRecent(std::int32_t kind, std::int32_t list, std::int32_t position) {
    std::vector<CFileSpec>& places = m_recentLists.at(kind).at(list);
    // A negative position clears the whole list, and one past the end does nothing.
    if (position < 0) {
        places.clear();
    } else if (position < std::ssize(places)) {
        places.erase(places.begin() + position);
    }
}

std::int32_t CPreferences::FindRecent(std::int32_t kind, std::int32_t list, const CFileSpec& place) const {
    const std::vector<CFileSpec>& places = m_recentLists.at(kind).at(list);
    // The first match from the front counts, which matters because AddRecent doesn't look for
    // duplicates.
    const auto found =
        std::ranges::find_if(places, [&](const CFileSpec& other) { return other.IsEqual(place); });
    return found == places.end() ? -1 : static_cast<std::int32_t>(found - places.begin());
}

CFileSpec CPreferences::GetDefaultOutProfile(std::int32_t kind) const {
    // Kinds count from 1 in the order RGB, CMYK, grey; other numbers give an empty CFileSpec.
    return kind >= 1 && kind <= 3 ? m_values.defaultOutProfiles[kind - 1] : CFileSpec();
}

void CPreferences::SetDefaultOutProfile(std::int32_t kind, const CFileSpec& profile) {
    if (kind < 1 || kind > 3) return;
    const CFileSpec before = GetDefaultOutProfile(kind);
    const auto isBefore = [&before](const CFileSpec& former) { return former.IsEqualNoCase(before); };
    // The replaced profile is listed once, compared without regard to case. A to B lists A, back
    // to A lists B, and B again adds nothing. The new profile is stored even if it differs only in
    // case.
    if (!isBefore(profile) && !std::ranges::any_of(m_values.formerOutProfiles, isBefore))
        m_values.formerOutProfiles.push_back(before);
    m_values.defaultOutProfiles[kind - 1] = profile;
}

void CPreferences::SetByline(std::string_view text) {
    m_values.byline = CutCharacters(text, kTextFieldLength);
}

void CPreferences::SetCopyright(std::string_view text) {
    m_values.copyright = CutCharacters(text, kTextFieldLength);
}

void CPreferences::SetCreditsOfScans(const Credits& credits) {
    const Credits cut{CutCharacters(credits.byline, kTextFieldLength),
                      CutCharacters(credits.copyright, kTextFieldLength)};
    // The reset makes GetCreditsOfScans answer without separate credits. Credits equal to that
    // answer, after the cut, aren't kept, so WriteCreditsOfScans writes no keys for them.
    m_values.creditsOfScans.reset();
    if (cut != GetCreditsOfScans()) m_values.creditsOfScans = cut;
}
