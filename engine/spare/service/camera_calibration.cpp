/*
 * Sets up the state that a calibration shares, namely the shot, dark and flat planes, the
 * settings, the defects and the summary, and loads or hands over its results. The constructor
 * picks the planes by back type: an old back works directly in the raw processor's memory, the
 * others in memory of their own. Writing to the dark or flat plane of an old back therefore
 * changes what the processor uses, and the destructor makes the camera prepare its calibrations
 * anew. LoadStoredResults refills the same members from files in place of a run.
 */
#include "engine/spare/service/camera_calibration.h"

#include "engine/calibration/edition/pixel_correction.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/rawprocessing/records/color_calibration.h"
#include "engine/spare/service/defects/defect_summary.h"
#include "engine/spare/service/run/run_helpers.h"

// Members are initialised in the order of the header, where m_layout stands before the defects and
// the block map that are built from it.
CCameraCalibration::CCameraCalibration(CCamera& camera, CCalibrationHost& host)
    : m_camera(camera),
      m_planes(camera),
      m_host(host),
      m_layout(CCDLayout::Of(camera)),
      m_rig(camera, host),
      m_files(host, ""),
      m_defects(m_layout.width, m_layout.height, host),
      m_blockMap(m_layout.active) {
    camera.WaitForPreparation();
    CRawProcessor* processor = camera.GetRawProcessor();
    m_bOwnsPlanes = !Is(BackType::kOld);
    const auto planeOf = [&](RawPlane plane) {
        return m_bOwnsPlanes ? AllocatePlane()
                             : SensorPlane{processor->GetPlaneRow(plane, 0), m_layout.width, m_layout.height};
    };
    m_shot = planeOf(RawPlane::kRaw);
    m_dark = planeOf(RawPlane::kDark);
    m_flat = planeOf(RawPlane::kGain);
    // New memory is all zeros, which suits the dark plane, but a gain of 0 marks a defect, so the
    // flat must start at unity.
    if (m_bOwnsPlanes) ResetFlat();

    if (!Is(BackType::kOld)) m_settings.m_LightAdjust = {0, 50, 150, 140, 120, 0};
    // This comes from the default settings. A later change through GetSettings does not alter it
    // by itself.
    m_nIntegrationTime = m_settings.ComputeIntegrationTime();
    m_adcCodes = CCameraBackParams::Of(*camera.GetProtocol()).codes;
    ResetSummary();
    if (Is(BackType::kEdition)) m_pPixelCorrection = std::make_unique<CBackPixelCorrection>();
    if (Is(BackType::kBank)) {
        camera.GetProtocol()->SetTraceEnabled(true);
        m_pColorCalibration = std::make_unique<CY58_ColorCalibration>();
    }
}

// Tracing ends for each type of back, though only a bank back had it switched on here. Only
// borrowed planes need the steps after the return.
CCameraCalibration::~CCameraCalibration() {
    m_camera.GetProtocol()->SetTraceEnabled(false);
    if (m_bOwnsPlanes) return;
    // The planes no longer hold what captures need.
    m_camera.SetCalibrationsPrepared(false);
    m_camera.RecordBlackReference(false);
}

bool CCameraCalibration::Is(BackType type) const {
    return m_camera.GetProtocol()->GetBackType() == type;
}

int CCameraCalibration::GetVariant() const {
    return m_camera.GetProtocol()->GetVariantCode();
}

void CCameraCalibration::ResetSummary() {
    m_defects.GetSummary() = {};
    // The first sensor variant is calibrated in the mode of the 6M one.
    m_defects.GetSummary().m_nCalibrationMode = GetVariant() == kSensorFirst ? kSensor6M : GetVariant();
}

// The plane points into the inner vector's buffer. Growth of m_planeMemory moves the inner vectors
// but not their buffers, so earlier planes stay valid.
SensorPlane CCameraCalibration::AllocatePlane() {
    return {m_planeMemory.emplace_back(m_layout.SampleCount()).data(), m_layout.width, m_layout.height};
}

void CCameraCalibration::ResetFlat() {
    std::ranges::fill(m_flat.All(), kUnityGain);
}

void CCameraCalibration::ClearProcessorDark() {
    std::ranges::fill(m_dark.All(), 0);
}

void CCameraCalibration::CopyProcessorDark() {
    m_shot.CopyFrom(m_dark);
}

// An old back's flat plane is the processor's already. The others hold the image, not the whole readout.
void CCameraCalibration::LoadFlatFromProcessor() {
    if (!m_bOwnsPlanes) return;
    // Samples outside the image keep unity gain, and so does the whole plane for an edition back
    // or when the number of gains does not match the image.
    ResetFlat();
    const std::vector<int> rows = m_layout.GetImageRows();
    const std::vector<int> columns = m_layout.GetImageColumns();
    const std::span<const std::uint16_t> gains = m_camera.GetRawProcessor()->GetGainPlane();
    if (Is(BackType::kEdition) || gains.size() != rows.size() * columns.size()) return;
    auto gain = gains.begin();
    for (const int y : rows) {
        for (const int x : columns)
            m_flat.At(x, y) = *gain++;
    }
}

void CCameraCalibration::InstallFlatGains() {
    // Since 1 << 30 is 32768 squared, a gain of 32768 maps to itself and 65535 to 16384. Gains of
    // 16384 or less would pass 16 bits and are held at 0xFFFF.
    std::ranges::transform(m_flat.All(), m_shot.samples, [](std::uint16_t gain) {
        return static_cast<std::uint16_t>(gain == 0 ? 0 : std::min((1 << 30) / gain, 0xFFFF));
    });
}

std::string CCameraCalibration::FindCcdFileOnType3() const {
    return Is(BackType::kBank) ? m_files.FindCcdFile(true) : "";
}

DefectAnalysis CCameraCalibration::Analyse(const SensorPlane& image, const CalibrationStep& step) {
    return {.layout = m_layout,
            .defects = m_defects,
            .log = m_host,
            .image = image,
            .step = step,
            .variant = GetVariant(),
            .voltsPerCount = m_camera.GetProtocol()->GetLevelScale(),
            .hasColumnPattern = Is(BackType::kOld),
            .pedestal = AreBlackFramesSummed() ? 0 : 500};
}

// The leading :: picks the free function; the plain name would find this member.
bool CCameraCalibration::SummarizeDefects() {
    return ::SummarizeDefects(m_defects, m_layout.active, m_host);
}

BackResult CCameraCalibration::WriteToBack(CProgress& progress, const WriteBackOptions& options) {
    return ::WriteToBack(m_camera, m_host, m_files, options, progress);
}

bool CCameraCalibration::LoadStoredResults(std::string_view backName) {
    m_files = CBackFiles(m_host, backName);
    // A bank back takes up only its defects; rounds, levels and planes stay untouched.
    if (Is(BackType::kBank)) return m_files.LoadDefectsOfGainRecord(m_defects);

    m_settings.m_bShootRed = m_settings.m_bShootGreen = m_settings.m_bShootBlue = true;
    // Rounds count up to the first missing white frame, and a colour stays on only if each of them
    // has its frame. Three white frames with one green missing give three rounds without green.
    for (m_nShotIndex = 0; m_host.LoadSeriesFrame(kWhiteLight, m_nShotIndex); ++m_nShotIndex) {
        m_settings.m_bShootRed &= m_host.LoadSeriesFrame(kRedLight, m_nShotIndex);
        m_settings.m_bShootGreen &= m_host.LoadSeriesFrame(kGreenLight, m_nShotIndex);
        m_settings.m_bShootBlue &= m_host.LoadSeriesFrame(kBlueLight, m_nShotIndex);
    }
    if (LoadImageFile(m_host, "White.raw", m_shot))
        m_LightLevel[kWhiteLight] = ToLevels(RegionPhases(m_shot, m_layout.active));
    std::optional<BlackSeriesRecord> black;
    LoadBlackFile(m_host, m_dark, black);
    LoadBlemishFile(m_host, m_defects);
    if (Is(BackType::kOld)) m_files.LoadOldBackFiles(m_flat, m_defects);
    SummarizeDefects();
    // Only the rounds decide the result; a missing white, black or blemish file does not make it
    // false.
    return m_nShotIndex > 0;
}
