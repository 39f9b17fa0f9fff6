/*
 * Corrects lines by the colour method that the camera preferences name. SetupMethod folds the
 * gains into the matrices of that method and then loads the chroma map. CorrectLine reads the
 * method again for each line, so the setup must have run for the same one. Except where a line is
 * merely copied, pixels pass through a matrix and the inherited tone table, without the shadow and
 * desaturation steps of the base class.
 */
#include "engine/colour/raw_correction/hue_sectors.h"
#include "engine/colour/raw_correction/pixel_steps.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/message_factory.h"

namespace {

// The rows sum to the D50 white: three channels of 1 give 0.9642, 1 and 0.8249.
constexpr CColorMatrix kSensorToXYZ(0.491766, 0.485867, -0.013432, 0.165812, 0.929231, -0.095043, 0.008305,
                                    -0.209424, 1.026028);
constexpr CColorMatrix kRGBToYCbCr(0.2989, 0.5866, 0.1145, -0.1687, -0.3312, 0.5, 0.5, -0.4183, -0.0816);
// Close to the inverse of kRGBToYCbCr: greys return almost unchanged, pure red with a red of about
// 1.04.
constexpr CColorMatrix kYCbCrToRGB(0.999864, 0.07056, 1.502204, 1.000105, -0.446779, -0.701659, 0.999823,
                                   1.768413, 0.007912);

void ShowNotice(const char* text) {
    if (gMessageFactory) gMessageFactory->ShowText(text);
}

// Needs gStreamFactory, which AfterSetup checks first. An absent, empty or malformed file gives
// nothing.
std::optional<ChromaMap> ReadColorMapFile() {
    CFileSpec file = GetApplicationFolderSpec();
    file.AppendToName("Colormaps");
    file.AppendToName("LUTTablemarlo.xml");
    file.SetReadOnly(true);
    if (!gStreamFactory->FileExists(file)) return std::nullopt;
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(file);
    if (!stream->IsOK() || stream->GetSize() <= 0 || stream->GetSize() > INT32_MAX) return std::nullopt;
    const auto archive =
        gStreamFactory->CreateKeyCoder(stream.get(), static_cast<std::int32_t>(stream->GetSize()));
    return archive ? ChromaMap::Read(*archive) : std::nullopt;
}

// Black has no chroma. The result stays just inside the default grid.
inline CColorVector MapChroma(const CColorVector& yCbCr, const ChromaMap& map) {
    const double luma = yCbCr[0];
    const double cb = luma != 0 ? 20 * yCbCr[1] / luma : 0;
    const double cr = luma != 0 ? 20 * yCbCr[2] / luma : 0;
    // This limits the position in the grid, not the mapped value. A cb of 60 is looked up at
    // 52.9999, even if a loaded grid reaches farther.
    const ChromaMap::Chroma mapped = map.Map(
        {cb > -13 ? (cb < 53 ? cb : 52.9999) : -12.9999, cr > -19 ? (cr < 34 ? cr : 33.9999) : -18.99999});
    // The factor 0.05 undoes the 20 above. With luma 1000 and Cb 100 the position is 2, and an
    // unchanged 2 gives 1000 x 2 x 0.05 = 100 again.
    return {luma, luma * mapped.cb * 0.05, luma * mapped.cr * 0.05};
}

}  // namespace

CMarloColorCorrection::CMarloColorCorrection(const CColorMatrix& matrix, const CColorVector& gains,
                                             double gamma)
    : CRawColorCorrection(matrix, gamma) {
    SetupMethod(gains);
}

// Starts from the constants, so new gains replace earlier ones instead of piling up.
void CMarloColorCorrection::SetupMethod(const CColorVector& gains) {
    const CCameraPreferences& preferences = GetCameraPreferences();
    const CColorMatrix sensor = kSensorToXYZ.ScaleColumns(gains);
    switch (preferences.m_nColorMethod) {
        case ColorMethod::kNormal:
            // Applied from right to left: sensor to XYZ, to Adobe RGB, to the luma and chroma that
            // MapChroma takes.
            m_dOutputMatrix =
                kRGBToYCbCr.Multiply(GetOutputColorMatrix(OutputColors::kAdobeRGB)).Multiply(sensor);
            break;
        case ColorMethod::kSingleMatrix:
            m_dOutputMatrix = GetOutputColorMatrix(OutputColors::kOwnColors).Multiply(sensor);
            break;
        case ColorMethod::kSectorsOptimized:
        case ColorMethod::kSectorsFilmCurve:
            m_dSectorMatrix = MakeSectorMatrices(kEditionSectors, gains, preferences);
            SetMatrix(CColorMatrix());
            break;
        case ColorMethod::kNoCorrection:
            // CorrectLine doesn't apply this matrix, but GetMatrix and InverseCorrectLine use it.
            SetMatrix(GetOutputColorMatrix(preferences.m_nOutputColors).ScaleColumns(gains));
            break;
    }
    AfterSetup();
}

void CMarloColorCorrection::AfterSetup() {
    if (!gStreamFactory) return ShowNotice("gStreamFactory is not initialized");
    const std::optional<ChromaMap> map = ReadColorMapFile();
    // The identity grid stands in for a missing file, so kNormal, the one method that reads the
    // map, still works.
    m_chromaMap = map.value_or(ChromaMap());
    if (!map) ShowNotice("The Marlo Color Map file is missing");
}

void CMarloColorCorrection::CorrectLine(std::span<std::uint16_t> destination,
                                        std::span<const std::uint16_t> source) {
    switch (GetCameraPreferences().m_nColorMethod) {
        case ColorMethod::kNormal:
            return ConvertAndTone(*this, destination, source, [this](const CColorVector& pixel) {
                return kYCbCrToRGB.Apply(MapChroma(m_dOutputMatrix.Apply(pixel), m_chromaMap));
            });
        case ColorMethod::kSingleMatrix:
            return ConvertAndTone(*this, destination, source,
                                  [this](const CColorVector& pixel) { return m_dOutputMatrix.Apply(pixel); });
        case ColorMethod::kSectorsOptimized:
        case ColorMethod::kSectorsFilmCurve:
            // The sector follows from the pixel before the gains. For (100, 50, 20) only the first
            // two differences are negative, which gives index 32 + 16 = 48 and sector 3; grey
            // gives index 0 and sector 0.
            return ConvertAndTone(*this, destination, source, [this](const CColorVector& pixel) {
                return SectorMatrix(m_dSectorMatrix, pixel).Apply(pixel);
            });
        case ColorMethod::kNoCorrection:
            return CopyLine(destination, source);
    }
}
