/*
 * Works out motor positions from one table of rows indexed by key. The constructor loads the
 * model's defaults; calibrated rows can then replace them, and ApplyFormatDefaults without a reset
 * puts back what is implausible. FillDefaultTables belongs after that, because it computes the
 * fixed formats from the calibrated rows through GetPositions. That method fits a thin lens to
 * four calibrated rows and falls back on Interpolate between two of them when the fit fails.
 */
#include "engine/devices/scanner/optics/optics_table.h"

#include <cmath>
#include <ranges>
#include <vector>

#include "engine/devices/scanner/scanner_codes.h"

namespace {

constexpr std::int32_t kOptionBResolution = 3200;

// The lambda keeps its own copy of the model, as the filter runs only when the caller iterates.
auto GetDefaultsOf(std::int32_t model) {
    return GetFormatDefaults() | std::views::filter([model](const FormatDefault& row) {
               return row.modelMask & GetScannerModelBit(model);
           });
}

// A start position must lie on the drum, a calibrated value within a tenth of its default.
bool IsPlausible(const FormatDefault& standard, std::int64_t value) {
    // A default of 576000 accepts 518400 to 633600. The 64-bit value keeps the product from
    // overflowing.
    if (standard.nominalResolution == 0)
        return 10 * std::abs(value - standard.row.value) <= standard.row.value;
    const bool isStartPosition =
        standard.key == 0 || standard.key == 1 || standard.key == 4 || standard.key == 10;
    return !isStartPosition || (value >= 1 && value <= 100000);
}

// Newton's divided difference of the highest order.
double DividedDifference(std::span<const double> x, std::span<const double> y) {
    // For x of 1, 2, 3 and y of 1, 4, 9 the result is (5 - 3) / 2 = 1, the factor of the square.
    // Equal x values divide by zero, which FitLensModel rejects at its end.
    if (x.size() == 1) return y[0];
    const std::size_t rest = x.size() - 1;
    return (DividedDifference(x.last(rest), y.last(rest)) - DividedDifference(x.first(rest), y.first(rest))) /
           (x.back() - x.front());
}

}  // namespace

COpticsTable::COpticsTable(std::int32_t model, std::int32_t sensorKind)
    : m_model(model), m_sensorKind(sensorKind) {
    ApplyFormatDefaults(true);
}

// The clamp keeps the difference of two positions, at most 200 million, within 32 bits.
void COpticsTable::CopyMotorPositions(const OpticsRows& rows) {
    std::ranges::transform(rows, m_rows.begin(), [](const OpticsRow& row) {
        return OpticsRow{ClampPosition(row.focus), ClampPosition(row.zoom), ClampPosition(row.value)};
    });
}

const FormatDefault* COpticsTable::FindDefault(std::int32_t key) const {
    for (const FormatDefault& standard : GetDefaultsOf(m_model)) {
        if (standard.key == key) return &standard;
    }
    return nullptr;
}

double COpticsTable::GetMagnification(double resolution) const {
    return resolution * GetPixelPitch() / kCentimetresPerInch;
}

float COpticsTable::KeyResolution(std::int32_t key) const {
    if (GetScannerModel(m_model).kind == ScannerKind::kFixedResolution) return 3200;
    const FormatDefault* const standard = FindDefault(key);
    return standard ? static_cast<float>(standard->row.value / 100) : 0.0f;
}

std::int32_t COpticsTable::GetSensorCentreDefault() const {
    const FormatDefault* const standard = FindDefault(kSensorCentreKey);
    return standard ? standard->row.value : 4000;
}

// Pixels on both sides of it are read, so a centre that the scanner misstates must not count.
std::int32_t COpticsTable::GetSensorCentre() const {
    const std::int32_t usual = GetSensorCentreDefault();
    const std::int32_t tolerance = m_model == kScannerAlder ? 100 : usual / 10;
    const std::int32_t centre = m_rows[kSensorCentreKey].value;
    return std::abs(centre - usual) <= tolerance ? centre : usual;
}

std::int32_t COpticsTable::GetStartPosition(FrameCategory category) const {
    const ScannerKind kind = GetScannerModel(m_model).kind;
    if (kind == ScannerKind::kDrum && category == kCategoryPrint) return m_rows[4].value;
    if (kind == ScannerKind::kFlatbed && category == kCategoryFlatbed) return m_rows[10].value;
    if (kind == ScannerKind::kFixedResolution && category == kCategoryLongFilm) return m_rows[0].value;
    return m_rows[1].value;
}

// --- Defaults ---

bool COpticsTable::ApplyFormatDefaults(bool reset) {
    // Older calibrations of these scanners lack keys 16 to 19, which then follow from their neighbours.
    const bool interpolatesLaterKeys = !HasModePages(m_model) && m_model != kScannerAlder;
    constexpr std::int32_t firstLaterKey = 16;
    // These wait until the loop has checked all rows, because Interpolate reads keys 3, 7, 9 and
    // 14, which may themselves be replaced.
    std::vector<const FormatDefault*> missing;
    bool setsOptionB = false;
    for (const FormatDefault& standard : GetDefaultsOf(m_model)) {
        OpticsRow& row = m_rows[standard.key];
        if (!reset && IsPlausible(standard, row.value)) continue;
        row.value = standard.row.value;
        // A repair gives a fixed format only its value back and leaves its focus and zoom to
        // FillDefaultTables. So without a reset no 3200 row is set, and the result is false.
        if (!reset && standard.nominalResolution != 0) continue;
        if (!reset && interpolatesLaterKeys && standard.key >= firstLaterKey) {
            missing.push_back(&standard);
        } else {
            row = standard.row;
            setsOptionB |= standard.nominalResolution == kOptionBResolution;
        }
    }
    for (const FormatDefault* standard : missing) {
        const double resolution = standard->row.value / 100.0;
        const MotorPositions positions = standard->category == kCategoryFlatbed
                                             ? Interpolate(14, 9, resolution)
                                             : Interpolate(7, 3, resolution);
        m_rows[standard->key] = {positions.focus, positions.zoom, standard->row.value};
    }
    return setsOptionB;
}

bool COpticsTable::FillDefaultTables(FrameCategory category) {
    const FrameCategory group =
        GetScannerModel(m_model).kind == ScannerKind::kDrum ? kCategoryFilm : category;
    bool setsOptionB = false;
    for (const FormatDefault& standard : GetDefaultsOf(m_model)) {
        // Calibrated rows are skipped: they are what GetPositions reads, so the loop never changes
        // its own input.
        if (standard.category != category || standard.nominalResolution == 0) continue;
        const MotorPositions positions = GetPositions(group, standard.nominalResolution);
        m_rows[standard.key] = {positions.focus, positions.zoom, standard.row.value};
        setsOptionB |= standard.nominalResolution == kOptionBResolution;
    }
    return setsOptionB;
}

bool COpticsTable::CheckOpticsPlausible() const {
    return std::ranges::all_of(GetDefaultsOf(m_model), [this](const FormatDefault& standard) {
        return (HasModePages(m_model) && standard.nominalResolution != 0) ||
               IsPlausible(standard, m_rows[standard.key].value);
    });
}

// --- Positions ---

// The fit needs no resolutions, which the calibration only meets roughly. With d = z0 - zoom and s = c3 * d,
// the focus is a + b * d + c / d. So focus * d is a parabola in the zoom: its third divided difference is 0,
// which gives z0, and its coefficients give the rest.
std::optional<COpticsTable::LensModel> COpticsTable::FitLensModel(FrameCategory category) const {
    std::array<double, 4> zoom, focus, product;
    for (std::size_t i = 0; i < zoom.size(); ++i) {
        const OpticsRow& row = m_rows[GetStandardKeys(category)[i]];
        zoom[i] = row.zoom;
        focus[i] = row.focus;
        product[i] = zoom[i] * focus[i];
    }
    // The third difference of (z0 - zoom) * focus is z0 times that of focus, minus that of
    // product. Setting it to 0 gives z0.
    const double z0 = DividedDifference(zoom, product) / DividedDifference(zoom, focus);

    std::array<double, 3> d, parabola;
    for (std::size_t i = 0; i < d.size(); ++i) {
        d[i] = z0 - zoom[i];
        parabola[i] = focus[i] * d[i];
    }
    const double b = DividedDifference(d, parabola);
    // The slope between the first two points of the parabola is a + b * (d[0] + d[1]).
    const double a = (parabola[1] - parabola[0]) / (d[1] - d[0]) - b * (d[0] + d[1]);
    const double c = parabola[0] - (a + b * d[0]) * d[0];

    const double c3 = std::sqrt(b / c);
    const double c2 = -c3 / b;
    // Unset or equal rows, or b and c of opposite sign, end in a NaN or an infinity here. Written
    // as !(c3 > 0), the test rejects a NaN too.
    if (!std::isfinite(c2) || !(c3 > 0)) return std::nullopt;
    return LensModel{.c0 = a * c2 + 2, .c1 = c3 * z0 + 1, .c2 = c2, .c3 = c3};
}

MotorPositions COpticsTable::GetPositions(FrameCategory category, double resolution) const {
    // Turns away a NaN as well as zero, for which 1 / m has no value.
    if (!(resolution > 0)) return {};
    const std::optional<LensModel> lens = FitLensModel(category);
    if (!lens) {
        return Interpolate(GetFormatKeyForResolution(category, true, resolution),
                           GetFormatKeyForResolution(category, false, resolution), resolution);
    }
    const double m = GetMagnification(resolution);
    return {.focus = ClampPosition((lens->c0 - (2 + m + 1 / m)) / lens->c2),
            .zoom = ClampPosition((lens->c1 - (1 + 1 / m)) / lens->c3)};
}

MotorPositions COpticsTable::Defocus(MotorPositions positions, double resolution,
                                     std::int32_t descreen) const {
    const double ratio = std::pow(GetMagnification(resolution), 2);
    // At a magnification of 1 and a descreen value of 50 the step is about 17678, which moves the
    // focus by 35355 and the zoom by 17678.
    const double step = descreen * 500 / std::sqrt(ratio * ratio + 1);
    return {positions.focus + ClampPosition((ratio + 1) * step),
            positions.zoom + ClampPosition(ratio * step)};
}

// Linear between the two keys, plus the thin lens's deviation from that line.
MotorPositions COpticsTable::Interpolate(std::int32_t keyA, std::int32_t keyB, double resolution) const {
    const OpticsRow& a = m_rows[keyA];
    const OpticsRow& b = m_rows[keyB];
    // Without two distinct resolutions there is no line to follow, and mb - ma would be zero.
    if (a.value <= 0 || b.value <= 0 || a.value == b.value) return {a.focus, a.zoom};
    const double ma = GetMagnification(a.value / 100.0);
    const double mb = GetMagnification(b.value / 100.0);
    const double m = GetMagnification(resolution);
    // Between keys of 1440 and 5760, a resolution of 2800 weighs key B by 1360 / 4320, about 0.31.
    // Beyond the keys the weight stays at 0 or 1.
    const double weightB = std::clamp((m - ma) / (mb - ma), 0.0, 1.0);
    const auto blend = [weightB](double atA, double atB) { return (1 - weightB) * atA + weightB * atB; };

    const double zoomTravel = b.zoom - a.zoom;
    // In the lens model zoom is a constant minus L / m, and focus a constant minus L * (m + 1 /
    // m). Two rows thus give L twice, as ma * mb * zoomTravel / (mb - ma) and as (zoomTravel +
    // a.focus - b.focus) / (mb - ma); this is the mean of both.
    const double lensConstant = (ma * mb * zoomTravel + zoomTravel + a.focus - b.focus) / (mb - ma) / 2;
    return {.focus = ClampPosition(blend(a.focus, b.focus) -
                                   lensConstant * (m + 1 / m - blend(ma + 1 / ma, mb + 1 / mb))),
            .zoom = ClampPosition(blend(a.zoom, b.zoom) - lensConstant * (1 / m - blend(1 / ma, 1 / mb)))};
}

std::int32_t COpticsTable::GetFormatKeyForResolution(FrameCategory category, bool lower,
                                                     double resolution) const {
    const auto keys = GetStandardKeys(category);
    std::size_t stop = 1;
    // With 576000, 280000, 144000 and 96000 in the rows, a resolution of 2000 lies between keys 16
    // and 7. Ending at the last index keeps both keys valid, and resolutions outside the range get
    // the outermost pair.
    while (stop + 1 < keys.size() && m_rows[keys[stop]].value > 100 * resolution)
        ++stop;
    return keys[lower ? stop - 1 : stop];
}
