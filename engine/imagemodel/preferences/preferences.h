#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/foundation/streams/streamable.h"
#include "engine/imagemodel/jpeg_options.h"
#include "engine/imagemodel/preferences/preference_values.h"

class CImageCorrection;
class CImageDescription;
class CImageSetting;

// The user's settings, from the program's start to its end, with the correction and the description of the
// current image. The application keeps the one object; only the main thread uses it.
class CPreferences : public CStreamable {
public:
    CPreferences();
    ~CPreferences() override;

    // The binary form. Data that end early, or records from a newer version, leave the remaining settings
    // at their defaults.
    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    std::uint8_t GetVersion() const override { return 36; }
    std::int16_t GetTypeID() const override { return 4; }
    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    // Leaves the correction and the description alone.
    void SetDefaults();

    // --- The current image ---

    CImageCorrection* GetImageCorrection() { return m_imageCorrection.get(); }
    CImageDescription* GetImageDescription() { return m_imageDescription.get(); }
    // For who still refers to them when the preferences go; nothing is left here.
    std::unique_ptr<CImageCorrection> TakeImageCorrection();
    std::unique_ptr<CImageDescription> TakeImageDescription();

    // Film scanner and cameras each have a setup and corrections of their own. Those that are not the current
    // image's wait here, under their setup's name; null when there are none.
    SettingsOwner GetSettingsOwner() const { return m_values.settingsOwner; }
    void SetSettingsOwner(SettingsOwner owner) { m_values.settingsOwner = owner; }
    void SetAside(bool camera, std::unique_ptr<CImageSetting> settings);
    std::unique_ptr<CImageSetting> TakeBack(bool camera);
    // The flag of those that came from a setup of the user's.
    static constexpr std::uint32_t kIsUserSetup = 1;

    // For a scope in which the current image's settings serve other pictures: a batch, or a client's. What is
    // stored meanwhile, as when the computer shuts down, are those that the user has chosen.
    class Loan {
    public:
        explicit Loan(CPreferences& preferences);
        ~Loan();
        Loan(const Loan&) = delete;
        Loan& operator=(const Loan&) = delete;

    private:
        // Null within another one.
        CPreferences* m_preferences;
    };

    // --- Setups: the current one, and three custom ones from 0 ---

    const std::string& GetCurrentSetup() const { return m_values.setupNames[0]; }
    bool IsCurrentSetupUserDefined() const { return m_values.setupIsUserDefined[0]; }
    void SetCurrentSetup(const std::string& name, bool userDefined) { SetSetup(0, name, userDefined); }
    const std::string& GetCustomSetup(std::int32_t n) const { return m_values.setupNames.at(n + 1); }
    bool IsCustomSetupUserDefined(std::int32_t n) const { return m_values.setupIsUserDefined.at(n + 1); }
    void SetCustomSetup(std::int32_t n, const std::string& name, bool userDefined) {
        SetSetup(n + 1, name, userDefined);
    }
    // After the user has renamed one of the scanner's or the cameras': it is still the chosen one.
    void FollowRenamedSetup(bool camera, const std::string& former, const std::string& name);
    // The settings that were made with a deleted one stay, as a changed default setup.
    void FollowDeletedSetup(bool camera, const std::string& former, const std::string& byDefault);
    // For settings that stand aside. Those with another setup keep it.
    static void ReplaceUserSetup(CImageSetting& own, const std::string& former, const std::string& name,
                                 bool isUserSetup);

    // --- Windows ---

    const CWindowState& GetWindowState(std::int32_t n) const { return m_values.windowStates.at(n); }
    void SetWindowState(std::int32_t n, std::int32_t left, std::int32_t top, std::int32_t width,
                        std::int32_t height, bool open);

    // --- Scanner ---

    std::int32_t GetOpticPos(std::int32_t n) const { return m_values.opticPos.at(n); }
    void SetOpticPos(std::int32_t n, std::int32_t position) { m_values.opticPos.at(n) = position; }
    std::int32_t GetCCDPos(std::int32_t n) const { return m_values.ccdPos.at(n); }
    void SetCCDPos(std::int32_t n, std::int32_t position) { m_values.ccdPos.at(n) = position; }
    std::int32_t GetDrumPos(std::int32_t n) const { return m_values.drumPos.at(n); }
    void SetDrumPos(std::int32_t n, std::int32_t position) { m_values.drumPos.at(n) = position; }
    std::uint16_t GetPowerOff() const { return m_values.powerOff; }
    void SetPowerOff(std::uint16_t minutes) { m_values.powerOff = minutes; }
    std::uint16_t GetLightOff() const { return m_values.lightOff; }
    void SetLightOff(std::uint16_t minutes) { m_values.lightOff = minutes; }
    bool GetUseExternalWhiteCalibration() const { return m_values.useExternalWhiteCalibration; }
    void SetUseExternalWhiteCalibration(bool use) { m_values.useExternalWhiteCalibration = use; }
    bool GetUseCCDCalibration() const { return m_values.useCCDCalibration; }
    void SetUseCCDCalibration(bool use) { m_values.useCCDCalibration = use; }
    std::int32_t GetLastScannerValue() const { return m_values.lastScannerValue; }
    void SetLastScannerValue(std::int32_t value) { m_values.lastScannerValue = value; }
    const CDeviceID& GetSelectedDevice() const { return m_values.selectedDevice; }
    void SetSelectedDevice(const CDeviceID& device) { m_values.selectedDevice = device; }

    // --- Camera ---

    std::int32_t GetCameraType() const { return m_values.cameraType; }
    void SetCameraType(std::int32_t type) { m_values.cameraType = type; }
    // Also of a back whose settings aren't in use yet.
    std::int32_t GetCameraTypeOf(std::uint32_t back) const;
    std::uint16_t GetFlashDelay() const { return m_values.flashDelay; }
    void SetFlashDelay(std::uint16_t delay) { m_values.flashDelay = delay; }
    // Each camera type from 99 to 123 has a delay of its own, and 255 shares the first one. Other types read
    // 150 and keep nothing.
    std::int16_t GetFlashDelay(std::int32_t cameraType) const;
    void SetFlashDelay(std::int32_t cameraType, std::int16_t delay);
    std::int16_t GetCurrentFlashDelay() const { return GetFlashDelay(m_values.cameraType); }
    // Camera type, neutral gains and colour temperature belong to one camera back. This makes another back's
    // current, by its serial number; 0 changes nothing. A new back has none. True when there was another one
    // before.
    bool UseSettingsOfBack(std::uint32_t back);
    std::uint32_t GetBackOfSettings() const { return m_values.ofBack.back; }
    // An input profile tells the colours of one device. The scanner's or the cameras' settings get the one
    // that this device had last, and a new device its own. An empty name changes nothing.
    void UseInputProfileOfDevice(bool camera, const std::string& device);
    // The one in use has just been chosen for it. The device before keeps its former one.
    void GiveInputProfileToDevice(bool camera, const std::string& device, const CFileSpec& former);
    // What the back's own display had last, also in an earlier session: nothing for a new back, 0 while the
    // ISO that was sent may not have arrived.
    std::optional<std::uint32_t> GetIsoOfDisplay(std::uint32_t back) const;
    void SetIsoOfDisplay(std::uint32_t back, std::uint32_t iso);
    void GetNeutralGains(float& red, float& green, float& blue) const;
    void SetNeutralGains(float red, float green, float blue) { m_values.ofBack.gains = {red, green, blue}; }
    std::int16_t GetColorTemperature() const { return m_values.ofBack.colorTemperature; }
    void SetColorTemperature(std::int16_t kelvin) { m_values.ofBack.colorTemperature = kelvin; }
    std::int32_t GetLiveVideoAperture() const { return m_values.liveVideoAperture; }
    void SetLiveVideoAperture(std::int32_t aperture) { m_values.liveVideoAperture = aperture; }
    bool GetControlCamera() const { return m_values.controlCamera; }
    void SetControlCamera(bool control) { m_values.controlCamera = control; }
    bool GetSaveProcessedData() const { return m_values.saveProcessedData; }
    void SetSaveProcessedData(bool save) { m_values.saveProcessedData = save; }

    std::int32_t GetNeutralizationCount() const;
    // Null outside of the list.
    const CNeutralization* GetNeutralization(std::int32_t n) const;
    // The list grows to hold the position.
    void SetNeutralization(std::int32_t n, const CNeutralization& neutralization);
    void AddNeutralization(const CNeutralization& neutralization);
    void RemoveNeutralization(std::int32_t n);

    // --- Thumbnails; "HW" stands for the window onto the images inside a camera back ---

    std::int32_t GetIconSize() const { return m_values.iconSize; }
    void SetIconSize(std::int32_t size) { m_values.iconSize = size; }
    std::int32_t GetHWIconSize() const { return m_values.hwIconSize; }
    void SetHWIconSize(std::int32_t size) { m_values.hwIconSize = size; }
    std::int32_t GetIconOrdering() const { return m_values.iconOrdering; }
    void SetIconOrdering(std::int32_t ordering) { m_values.iconOrdering = ordering; }
    std::int32_t GetHWIconOrdering() const { return m_values.hwIconOrdering; }
    void SetHWIconOrdering(std::int32_t ordering) { m_values.hwIconOrdering = ordering; }
    bool GetSortByApproval() const { return m_values.sortByApproval; }
    void SetSortByApproval(bool sort) { m_values.sortByApproval = sort; }
    bool GetHWSortByApproval() const { return m_values.hwSortByApproval; }
    void SetHWSortByApproval(bool sort) { m_values.hwSortByApproval = sort; }
    const std::string& GetIconFileName() const { return m_values.iconFileName; }
    void SetIconFileName(std::string_view name);
    const CFileSpec& GetIconFolder() const { return m_values.iconFolder; }
    void SetIconFolder(const CFileSpec& folder) { m_values.iconFolder = folder; }

    // --- Recent places: two kinds with two lists each, counted from 0. They are not stored. ---

    // Returns the new entry's position. The first list of a kind keeps only the last ten.
    std::int32_t AddRecent(std::int32_t kind, std::int32_t list, const CFileSpec& place);
    // A negative position removes all.
    void RemoveRecent(std::int32_t kind, std::int32_t list, std::int32_t position);
    // -1 when it is not in the list.
    std::int32_t FindRecent(std::int32_t kind, std::int32_t list, const CFileSpec& place) const;

    // --- Preview and display ---

    const CRGBPixel& GetGridColor() const { return m_values.gridColor; }
    void SetGridColor(const CRGBPixel& color) { m_values.gridColor = color; }
    std::int16_t GetGridLines() const { return m_values.gridLines; }
    void SetGridLines(std::int16_t lines) { m_values.gridLines = lines; }
    const CRGBPixel& GetCropMaskColor() const { return m_values.cropMaskColor; }
    void SetCropMaskColor(const CRGBPixel& color) { m_values.cropMaskColor = color; }
    // 4 or 10.
    std::int16_t GetGradationLines() const { return m_values.gradationLines; }
    void SetGradationLines(std::int16_t lines) { m_values.gradationLines = lines; }
    std::int8_t GetPickerSize() const { return m_values.pickerSize; }
    void SetPickerSize(std::int8_t size) { m_values.pickerSize = size; }
    bool GetAutoAuto() const { return m_values.autoAuto; }
    void SetAutoAuto(bool automatic) { m_values.autoAuto = automatic; }
    void SetUseMonitorFeedback(bool use) { m_values.useMonitorFeedback = use; }
    std::int32_t GetMeasureUnit() const { return m_values.measureUnit; }
    void SetMeasureUnit(std::int32_t unit) { m_values.measureUnit = unit; }
    bool IsSizeInPixels() const { return m_values.measureUnit == 2; }
    bool GetSizeLocked() const { return m_values.sizeLocked; }
    void SetSizeLocked(bool locked) { m_values.sizeLocked = locked; }
    // How many of the user's units an inch is long.
    double GetMeasureFactor() const { return m_values.measureUnit != 0 ? 2.54 : 1.0; }

    // --- Output ---

    // Kind 1 RGB, 2 CMYK, 3 grey. Other kinds give an empty CFileSpec and keep nothing.
    virtual CFileSpec GetDefaultOutProfile(std::int32_t kind) const;
    void SetDefaultOutProfile(std::int32_t kind, const CFileSpec& profile);
    // What once was the default of any kind.
    const std::vector<CFileSpec>& GetFormerOutProfiles() const { return m_values.formerOutProfiles; }
    JpegOptions GetJpegOptions() const { return {static_cast<JpegQuality>(m_values.jpegQuality)}; }
    void SetJpegOptions(const JpegOptions& options) {
        m_values.jpegQuality = static_cast<std::int16_t>(options.quality);
    }
    const std::string& GetByline() const { return m_values.byline; }
    void SetByline(std::string_view text);
    const std::string& GetCopyright() const { return m_values.copyright; }
    void SetCopyright(std::string_view text);
    Credits GetCredits() const { return {GetByline(), GetCopyright()}; }
    // Those above, until others are set.
    Credits GetCreditsOfScans() const { return m_values.creditsOfScans.value_or(GetCredits()); }
    void SetCreditsOfScans(const Credits& credits);
    const CFileSpec& GetLinkToApp() const { return m_values.linkToApp; }
    void SetLinkToApp(const CFileSpec& application) { m_values.linkToApp = application; }
    bool GetUseLink() const { return m_values.useLink; }
    void SetUseLink(bool use) { m_values.useLink = use; }

    // --- Scans into raw files, and batches ---

    bool GetPreviewBatch() const { return m_values.previewBatch; }
    void SetPreviewBatch(bool preview) { m_values.previewBatch = preview; }
    bool GetAutoFrame() const { return m_forcedAutoFrame.value_or(m_values.autoFrame); }
    void SetAutoFrame(bool automatic) { m_values.autoFrame = automatic; }
    // For a scan that leaves no choice. It is never stored, whatever ends the scan.
    void ForceAutoFrame(std::optional<bool> automatic) { m_forcedAutoFrame = automatic; }
    bool GetAutoLevels() const { return m_values.autoLevels; }
    void SetAutoLevels(bool automatic) { m_values.autoLevels = automatic; }
    // Per cent of the scanner's highest resolution.
    std::int16_t GetQvxDPIResize() const { return m_values.qvxDPIResize; }
    void SetQvxDPIResize(std::int16_t percent) { m_values.qvxDPIResize = percent; }
    // In megabytes.
    std::int32_t GetQvxMaxSize() const { return m_values.qvxMaxSize; }
    void SetQvxMaxSize(std::int32_t size) { m_values.qvxMaxSize = size; }
    // 0 automatic, 1 the current crop, 2 the full size.
    std::int32_t GetCropOption() const { return m_values.cropOption; }
    void SetCropOption(std::int32_t option) { m_values.cropOption = option; }
    // 0 automatic, 1 positive, 2 colour negative, 3 black-and-white negative.
    std::int32_t GetFilmTypeOption() const { return m_values.filmTypeOption; }
    void SetFilmTypeOption(std::int32_t option) { m_values.filmTypeOption = option; }
    std::uint8_t GetFeederFromPosition() const { return m_values.feederFromPosition; }
    void SetFeederFromPosition(std::uint8_t position) { m_values.feederFromPosition = position; }
    std::uint8_t GetFeederToPosition() const { return m_values.feederToPosition; }
    void SetFeederToPosition(std::uint8_t position) { m_values.feederToPosition = position; }
    bool GetFeederStickToCurrPos() const { return m_values.feederStickToCurrPos; }
    void SetFeederStickToCurrPos(bool stick) { m_values.feederStickToCurrPos = stick; }
    // The kind of custom setup, 255 for none.
    std::uint8_t GetUseCurrentSetupForQvx() const { return m_values.useCurrentSetupForQvx; }
    void SetUseCurrentSetupForQvx(std::uint8_t kind) { m_values.useCurrentSetupForQvx = kind; }
    const CFileSpec& GetJobFolder() const { return m_values.jobFolder; }
    void SetJobFolder(const CFileSpec& folder) { m_values.jobFolder = folder; }
    const std::string& GetJobName() const { return m_values.jobName; }
    void SetJobName(const std::string& name) { m_values.jobName = name; }

    // --- Order system ---

    // Null where the order system is not installed.
    const CFileSpec* GetOrderFolder() const { return m_orderFolder.get(); }
    void SetOrderFolder(const CFileSpec& folder) { m_orderFolder = std::make_unique<CFileSpec>(folder); }
    const std::string& GetCustomerID() const { return m_values.briselCustomerID; }
    void SetCustomerID(const std::string& id) { m_values.briselCustomerID = id; }
    std::int32_t GetJobID() const { return m_values.briselJobID; }
    void SetJobID(std::int32_t id) { m_values.briselJobID = id; }

protected:
    // Fills in who made the images.
    virtual void SetDefaultCredits() {}

    PreferenceValues m_values;

private:
    // The settings as they are stored.
    struct Stored {
        const CImageCorrection* correction;
        const CImageDescription* description;
        PreferenceValues values;
    };
    Stored GetStored() const;

    void SetSetup(std::int32_t n, const std::string& name, bool userDefined);
    void ReadSetups(CKeyCoder& coder);
    void WriteSetAside(CKeyCoder& coder) const;
    void ReadSetAside(CKeyCoder& coder);

    std::unique_ptr<CImageCorrection> m_imageCorrection;
    std::unique_ptr<CImageDescription> m_imageDescription;
    std::unique_ptr<const CImageSetting> m_usersDuringLoan;
    // The scanner's, then the cameras'.
    std::array<std::unique_ptr<CImageSetting>, 2> m_setAside;
    std::unique_ptr<CFileSpec> m_orderFolder;
    std::optional<bool> m_forcedAutoFrame;
    std::array<std::array<std::vector<CFileSpec>, 2>, 2> m_recentLists;
};
