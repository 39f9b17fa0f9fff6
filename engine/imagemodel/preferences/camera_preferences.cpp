/*
 * Makes, replaces and hands out the application's settings record and gives its fields their
 * defaults. The constructor runs SetDefaults, which passes the record through one helper for each
 * group of settings after setting the gammas. gCameraPreferences is the shared state:
 * CreateCameraPreferences and DeleteCameraPreferences own what it points to, and
 * GetCameraPreferences falls back on a constant record while it is null. The record also holds the
 * stream for raw data, which is flushed when it is closed.
 */
#include "engine/imagemodel/preferences/camera_preferences.h"

#include <algorithm>
#include <utility>

#include "engine/foundation/streams/stream_factory.h"

CCameraPreferences* gCameraPreferences = nullptr;

namespace {

// The position counts, because ranges of indexes belong to groups of sensors; a matrix put in
// between would shift those behind it.
constexpr std::array<FloatMatrix, 10> kColorMatrices = {{
    {1.6405f, -0.9672f, 0.3262f, -0.3644f, 1.8143f, -0.4504f, -0.0015f, -0.7549f, 1.7559f},
    {1.6829f, -1.0597f, 0.3768f, -0.0335f, 1.9389f, -0.9054f, -0.0198f, -0.9829f, 2.0026f},
    {1.8012f, -0.9515f, 0.1504f, -0.6453f, 2.0369f, -0.3915f, 0.2442f, -0.8241f, 1.5799f},
    {1.5130f, -0.5955f, 0.1021f, -0.2605f, 1.1933f, 0.0672f, -0.4944f, -0.0443f, 1.5387f},
    {1.5130f, -0.5955f, 0.1021f, -0.2605f, 1.1933f, 0.0672f, -0.4944f, -0.0443f, 1.5387f},
    {1.5882f, -0.8131f, 0.1249f, 0.0401f, 0.8326f, -0.1228f, -0.2506f, -0.0404f, 1.0409f},
    {1.5772f, -0.2097f, -0.3676f, -0.0962f, 1.1905f, -0.0943f, -0.2216f, -0.3618f, 1.5834f},
    {1.0252f, 0.0503f, -0.0754f, -0.1111f, 1.2391f, -0.1280f, 0.0037f, -0.9700f, 1.9663f},
    {2.0420f, -1.2196f, 0.1775f, -0.0962f, 1.1905f, -0.0943f, -0.9802f, 0.5369f, 1.4432f},
    {1.6822f, -0.4497f, -0.2326f, -0.2462f, 1.1005f, 0.1457f, -0.0216f, -0.5368f, 1.5584f},
}};

constexpr std::uint16_t kExtraMatrixCount = 3;
// Only the first kExtraMatrixCount are given; the other three slots are filled with zeros. The
// count has to grow with the list.
constexpr std::array<FloatMatrix, 6> kExtraMatrices = {{
    {1.9445f, -1.3570f, 0.4123f, -0.2010f, 0.7713f, 0.4297f, -0.0257f, -0.4735f, 1.4992f},
    {0.7404f, -0.5110f, 0.7267f, -0.2014f, 1.6410f, -0.5262f, -0.2201f, -0.6346f, 1.7681f},
    {0.9820f, 0.1908f, -0.1727f, -0.0646f, 1.3336f, -0.2691f, 0.0378f, -0.4709f, 1.4331f},
}};

// Leaves out the three gammas, which SetDefaults sets by itself.
void SetColorDefaults(CCameraPreferences& p) {
    p.m_afChannelScale = {1.2011f, 1.1f, 1.4461f};
    p.m_aafColorMatrix = kColorMatrices;
    p.m_nExtraMatrixCount = kExtraMatrixCount;
    p.m_aafExtraMatrix = kExtraMatrices;
    p.m_afXYZMatrix = {0.5652f, 0.2839f, 0.1514f, 0.2822f, 0.5864f, 0.1320f, -0.0150f, 0.0353f, 0.9804f};
    p.m_afWhitePoint = {95.05f, 100.0f, 108.9f};
    p.m_bFixedXYZMatrix = false;
    p.m_fToneParam1 = 0.01f;
    p.m_fToneParam2 = 0.09f;
    p.m_afLumaWeights = {0.299f, 0.587f, 0.114f};
    p.m_fColorScale = 100;
    p.m_fColorParam = 1200;
    p.m_fDefaultColorTemperature = 5700;
    p.m_abColorSwitches.fill(true);
    p.m_bColorDebug = false;
    p.m_bReuseUGain = false;
    p.m_bSimpleColorCorrection = false;
    p.m_nOutputColors = OutputColors::kOwnColors;
    p.m_nColorMethod = ColorMethod::kNormal;
}

void SetSensorDefaults(CCameraPreferences& p) {
    p.m_bSubtractBlack = true;
    p.m_bApplyGainMap = true;
    p.m_nDefectInterpolation = DefectInterpolation::kReplace;
    // As option bits, 40 is 32 + 8, so bits 3 and 5 are on.
    p.m_nDemosaicOptions = 40;
    p.m_bBlackShotAtStart = true;
    p.m_nBlackNoiseLevel = 10;
    p.m_nColumnNoiseLevel = 4;
    p.m_bBlackCalibrationCheck = true;
    p.m_bUseBlackShot = true;
    p.m_bScaleBlackByExposure = true;
    p.m_bBypassCorrections = false;
    p.m_nHighlightRepairRadius = 2;
    // Being on makes the level below count: lines are clipped at 250 of 255.
    p.m_nKneeMode = CCameraPreferences::kKneeOn;
    p.m_fKneeLevel = 250;
    p.m_bUseCalibrationCurves = true;
    p.m_nDarkCorrectionMode = 4;
}

void SetMultiShotDefaults(CCameraPreferences& p) {
    p.m_fShotTolerance = 0.15f;
    p.m_fMotionThreshold = 0.30f;
    p.m_bUseXYZMatrix = true;
    p.m_bSharpenMultiShot = true;
    p.m_bShotPlacementCheck = false;
    p.m_bSixteenShotPositionCorrection = true;
    p.m_bMultiShotOption = false;
    p.m_nSixteenShotSmoothing = 2;
    // Bits 0 to 4 are on.
    p.m_nMultiShotFlags = 31;
    p.m_nDarkLevel = 1200;
}

void SetCaptureDefaults(CCameraPreferences& p) {
    p.m_bSimulateBack = false;
    p.m_bCaptureVariant = false;
    // The array has nine elements; the six that aren't listed become 0.
    p.m_anBackParams = {1023, 57, 150};
    p.m_bShotOption = true;
    p.m_bVirtualBackKind3 = true;
    p.m_bAutoBodyDetection = false;
    p.m_afShotParams = {2, 28, 90, 50, 50, 0};
    p.m_bAlwaysReload = false;
    p.m_nPreviewDumpCounter = 0;
    p.m_bSaveBlackShot = false;
    p.m_BlackShotFile.Clear();
    p.m_bSaveRawData = false;
    p.m_RawDataFile.Clear();
    // Gives up this record's share of the stream without the Flush that CloseRawDataStream does.
    p.m_pRawDataStream.reset();
}

// m_bSpare1 to m_bSpare3 and m_afSpare3 are absent here because SetGammaPreset sets them.
void SetSpareDefaults(CCameraPreferences& p) {
    p.m_afSpare1 = p.m_afSpare2 = {};
    p.m_nSpare = p.m_nSpare2 = 0;
    p.m_nSpare3 = 0;
    p.m_fSpareFloat = 0;
    p.m_fSpare4 = 1;
    p.m_anSpare = {100, 250, 0, 900};
    p.m_bSpareFlag = p.m_bSpare4 = p.m_bSpare5 = p.m_bSpare6 = false;
    p.m_bSpare7 = p.m_bSpare8 = true;
}

// A file name needs at least two characters, and only the kinds 0, 1 and 2 qualify.
bool WantsSave(bool isOn, const CFileSpec& file, std::int32_t kind) {
    return isOn && file.GetName().size() >= 2 && kind >= 0 && kind <= 2;
}

}  // namespace

// Deletes a former record first, so a second call doesn't leak. References obtained from
// GetCameraPreferences before the call are dangling afterwards.
void CreateCameraPreferences() {
    DeleteCameraPreferences();
    gCameraPreferences = new CCameraPreferences;
}

void DeleteCameraPreferences() {
    // The pointer is null before the destructor runs, and deleting null does nothing, so repeated
    // calls are harmless.
    delete std::exchange(gCameraPreferences, nullptr);
}

const CCameraPreferences& GetCameraPreferences() {
    // Built on the first call, even if the application's record exists by then, and kept until the
    // program ends.
    static const CCameraPreferences defaults;
    return gCameraPreferences ? *gCameraPreferences : defaults;
}

CCameraPreferences::CCameraPreferences() {
    // The plain fields have no initialisers in the class, so a new one needs its value in one of
    // the helpers or it stays indeterminate.
    SetDefaults();
}

void CCameraPreferences::SetDefaults() {
    m_nRevision = kRevision;
    // The order matters: the preset is called for the spare fields that it sets, and its gammas of
    // 1.8, 1.8 and 1 are then replaced by the next line.
    SetGammaPreset(0);
    SetGammas(2.02, 13.1, 0.46);
    SetColorDefaults(*this);
    SetSensorDefaults(*this);
    SetMultiShotDefaults(*this);
    SetCaptureDefaults(*this);
    SetSpareDefaults(*this);
}

// An unknown kind isn't refused but gets the gammas 1.8, 0 and 1.
void CCameraPreferences::SetGammaPreset(std::int32_t kind) {
    m_bSpare1 = m_bSpare2 = m_bSpare3 = false;
    m_afSpare3 = {0, 65535, 145};
    switch (kind) {
        case 0:
            return SetGammas(1.8, 1.8, 1);
        case 1:
            return SetGammas(1.8, 20, 1);
        case 2:
            return SetGammas(1.8, 20, 2);
        default:
            return SetGammas(1.8, 0, 1);
    }
}

// Stores floats, so a field set from 2.02 doesn't compare equal to the double 2.02.
void CCameraPreferences::SetGammas(double low, double high, double gammaGamma) {
    m_fGammaLow = static_cast<float>(low);
    m_fGammaHigh = static_cast<float>(high);
    m_fGammaGamma = static_cast<float>(gammaGamma);
}

bool CCameraPreferences::WantsBlackShotSave(std::int32_t kind) const {
    return WantsSave(m_bSaveBlackShot, m_BlackShotFile, kind);
}

bool CCameraPreferences::WantsRawDataSave(std::int32_t kind) const {
    return WantsSave(m_bSaveRawData, m_RawDataFile, kind);
}

void CCameraPreferences::OpenRawDataStream() {
    // Flushes and lets go of an earlier stream before the file is opened, which may be the same
    // one.
    CloseRawDataStream();
    m_pRawDataStream = gStreamFactory->OpenFileStream(m_RawDataFile);
    // After a failed opening the pointer is null, so a null test is enough to know whether raw
    // data can be written. The factory must exist and must return a stream even then, as the
    // result is used at once.
    if (!m_pRawDataStream->IsOK()) m_pRawDataStream.reset();
}

void CCameraPreferences::CloseRawDataStream() {
    // Moving the pointer out leaves the member null before the Flush. The stream itself goes at
    // the end of this statement, unless someone else holds a share.
    if (const std::shared_ptr<CStream> stream = std::move(m_pRawDataStream)) stream->Flush();
}
