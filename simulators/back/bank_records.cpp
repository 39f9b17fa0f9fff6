/*
 * Builds the bank back's binary records: the header of an image, and the gain and dark records as
 * streams. The header is filled at fixed offsets in little-endian order, then the bytes of each
 * word are exchanged, and a thumbnail may follow. Both calibration records start in BeginRecord,
 * get fields of their own and end in FinishRecord. That runs through the whole table once for the
 * byte sum and returns a stream that makes the rows again when they are read, so a sensor has to
 * give the same rows both times.
 */
#include "simulators/back/bank_records.h"

#include <cmath>
#include <numeric>

namespace {

constexpr int kThumbnailScale = 34;
// After the fixed fields and two empty texts.
constexpr std::size_t kThumbnailOffset = 312;
constexpr std::size_t kCheckWordOffset = 25;

// Third stops lie at 3 and 7.
int ToThirdStop(double stops) {
    // The clamp also catches an aperture of 0, whose logarithm is minus infinity.
    const int thirds = static_cast<int>(std::lround(3 * std::max(stops, 0.0)));
    // The added 1 makes the cut-off division come out right: 1, 2 and 3 thirds give 11 / 3 = 3, 21
    // / 3 = 7 and 31 / 3 = 10.
    return (10 * thirds + 1) / 3;
}

// The 8-bit code of a thumbnail's sample: each range of codes has twice the step of the one before.
std::uint8_t Compand(float level) {
    constexpr struct {
        int end, zero;
    } ranges[] = {{16, 0}, {28, 8}, {48, 16}, {96, 32}, {192, 64}, {256, 128}};
    float step = 16;
    for (const auto [end, zero] : ranges) {
        const int code = static_cast<int>(std::max(level, 0.0f) / step) + zero;
        if (code < end) return static_cast<std::uint8_t>(code);
        step *= 2;
    }
    // Reached from a level of 65536 on, where 65536 / 512 + 128 = 256 no longer fits in a byte.
    return 255;
}

void AppendThumbnail(Bytes& header, const COpticalImage& image, const SensorOptics& optics) {
    // The host gives a thumbnail fixed gains.
    constexpr std::array<float, 3> fixedGains = {39.0f / 16, 1, 289.0f / 256};
    constexpr float white = 36000;
    for (const SceneColour& pixel :
         image.RenderSmall(optics.width / kThumbnailScale, optics.height / kThumbnailScale)) {
        // Dividing by the gains that the host is going to apply leaves the sensor's own gains in
        // the picture it shows.
        for (int channel = 0; channel < 3; ++channel)
            header.push_back(
                Compand(white * pixel[channel] * optics.hostGains[channel] / fixedGains[channel]));
    }
}

// Twelve bits lie after the point, and what is finer is cut off toward zero: 0.9045 becomes 3704.
void PutFixedPoint(Bytes& bytes, std::size_t offset, std::span<const float> values) {
    for (std::size_t i = 0; i < values.size(); ++i)
        PutLittleEndian(bytes, offset + 2 * i, 2, static_cast<int>(4096 * values[i]));
}

// The offsets hold before MakeImageHeader exchanges the bytes of each word. A single byte
// therefore ends up in its neighbour's place: what is put at 106 is found at 107 in the finished
// header.
void PutExposure(Bytes& header, const ImageFacts& facts, const SensorModel& model) {
    constexpr int degrees = 29;
    constexpr std::uint8_t highByteFirst = 4;
    header[100] = facts.body.code;
    PutLittleEndian(header, 101, 1, model.variant);
    // Degrees with 8 bits after the point: 29 becomes 7424.
    PutLittleEndian(header, 102, 2, 256 * degrees);
    PutLittleEndian(header, 104, 2, 256 * degrees);
    header[106] = static_cast<std::uint8_t>(ToApertureValue(facts.body.aperture));
    header[107] = static_cast<std::uint8_t>(ToShutterValue(facts.body.shutterMicroseconds));
    PutLittleEndian(header, 108, 2, facts.milliseconds);
    PutLittleEndian(header, 110, 2, facts.milliseconds);
    // Degrees again, but with 6 bits after the point: 270 becomes 17280 and still fits in two
    // bytes.
    PutLittleEndian(header, 112, 2, 64 * facts.rotation);
    header[114] = highByteFirst;
    PutLittleEndian(header, 116, 4, facts.errorBits);
    PutLittleEndian(header, 202, 2, facts.iso);
}

void PutGeometryAndColours(Bytes& header, const SensorModel& model) {
    // The last two values are the edges just past the image, not its size.
    const int geometry[] = {model.width,
                            model.height,
                            model.left,
                            model.top,
                            model.left + model.optics.width,
                            model.top + model.optics.height};
    for (std::size_t i = 0; i < std::size(geometry); ++i)
        PutLittleEndian(header, 120 + 2 * i, 2, geometry[i]);
    constexpr std::uint16_t useStoredGains = 0xC000;
    PutLittleEndian(header, 204, 2, useStoredGains);
    // Three gains take up 206 to 211 and nine matrix numbers 212 to 229, so the rates can begin at
    // 230.
    PutFixedPoint(header, 206, model.optics.hostGains);
    PutFixedPoint(header, 212, model.optics.hostMatrix);
    // Flush time and rate, read rate, pre-flush rate.
    constexpr int rates[] = {137, 30182, 2297, 2297};
    for (std::size_t i = 0; i < std::size(rates); ++i)
        PutLittleEndian(header, 230 + 4 * i, 4, rates[i]);
    header[246] = 8;
}

Bytes BeginRecord(std::size_t length, std::uint32_t signature, int version, const SensorModel& model) {
    const int height = GetTableHeight(model);
    Bytes head(length);
    // The length counts the head as well as the rows.
    PutLittleEndian(head, 0, 4, length + std::size_t{2} * kTableWidth * height);
    PutLittleEndian(head, 4, 4, signature);
    PutLittleEndian(head, 8, 2, version);
    PutLittleEndian(head, 12, 2, 2005);
    std::ranges::copy(Bytes{3, 14, 9, 26, 53}, head.begin() + 14);
    PutLittleEndian(head, 21, 2, kTableWidth);
    PutLittleEndian(head, 23, 2, height);
    return head;
}

// Cuts the table out of the sensor's rows, and gives the head the sum of all bytes.
CDataStream FinishRecord(Bytes head, const SensorModel& model, CDataStream::RowMaker makeSensorRow) {
    auto makeRow = [makeSensorRow, whole = std::vector<std::uint16_t>(model.width)](
                       int row, std::span<std::uint16_t> values) mutable {
        // The frame skips sensor columns at 4083: columns 0 to 4082 come from 34 to 4116, the last
        // seven from 4127 to 4133. The split has to agree with ToSensorColumn, and the sensor's
        // rows need at least 4134 columns.
        constexpr int split = kTableWidth - 7;
        makeSensorRow(ToSensorRow(row), whole);
        std::copy_n(&whole[ToSensorColumn(0)], split, values.begin());
        std::copy_n(&whole[ToSensorColumn(split)], kTableWidth - split, &values[split]);
    };
    // The check word is still 0 here and so adds nothing to its own sum. The type of the start
    // value makes the sum 16 bits wide, and it wraps at 65536.
    auto sum = std::accumulate(head.begin(), head.end(), std::uint16_t{0});
    std::array<std::uint16_t, kTableWidth> values;
    for (int row = 0; row < GetTableHeight(model); ++row) {
        makeRow(row, values);
        for (const std::uint16_t value : values)
            sum = static_cast<std::uint16_t>(sum + (value >> 8) + (value & 0xFF));
    }
    PutLittleEndian(head, kCheckWordOffset, 2, sum);
    return CDataStream(std::move(head), kTableWidth, GetTableHeight(model), makeRow,
                       CDataStream::Order::Packed);
}

}  // namespace

// The aperture is ten times the f-number, and a stop is a factor of the square root of 2, hence
// the doubled logarithm: 56 lies 4.97 stops from f/1 and gives 50.
int ToApertureValue(std::uint32_t aperture) {
    return ToThirdStop(2 * std::log2(aperture / 10.0));
}

// 1/60 s, or 16667 microseconds, lies 7.06 stops from 125 and gives 70.
int ToShutterValue(std::uint32_t microseconds) {
    return ToThirdStop(std::log2(microseconds / 125.0));
}

Bytes MakeImageHeader(const ImageFacts& facts, const SensorModel& model, std::uint32_t serial,
                      const COpticalImage* image) {
    constexpr std::uint8_t version = 1;
    Bytes header = {version, facts.kind};
    header.resize(kThumbnailOffset);
    PutLittleEndian(header, 6, 4, facts.id);
    header[14] = static_cast<std::uint8_t>(facts.shotIndex);
    std::ranges::copy(facts.date, header.begin() + 15);
    // At most 31 characters fill 22 to 52, so the byte at 53 stays 0 and ends the name.
    std::ranges::copy(facts.name.substr(0, 31), header.begin() + 22);
    PutLittleEndian(header, 58, 4, serial);
    PutExposure(header, facts, model);
    PutGeometryAndColours(header, model);
    if (image) {
        header[196] = 1;
        header[197] = kThumbnailScale;
        PutLittleEndian(header, 198, 2, model.optics.width / kThumbnailScale);
        PutLittleEndian(header, 200, 2, model.optics.height / kThumbnailScale);
    }
    // This has to come before the thumbnail is appended, or its samples would change places too.
    SwapWords(header);
    if (image) AppendThumbnail(header, *image, model.optics);
    return header;
}

CDataStream MakeGainRecord(CAreaSensor& sensor, std::uint32_t serial) {
    Bytes head = BeginRecord(64, 0xFFFF0001, 2, sensor.GetModel());
    for (const std::size_t level : {27, 29, 31})
        PutLittleEndian(head, level, 2, 0x8000);
    PutLittleEndian(head, 33, 4, serial);
    return FinishRecord(
        std::move(head), sensor.GetModel(),
        [&sensor](int row, std::span<std::uint16_t> gains) { sensor.GetGains(row, true, gains); });
}

// One illuminant, no grid, and coefficients of 0: this sensor loses no charge and has no crosstalk.
CDataStream MakeDarkRecord(CAreaSensor& sensor, std::uint32_t serial) {
    constexpr std::size_t length = 71 + 26;
    const SensorModel& model = sensor.GetModel();
    Bytes head = BeginRecord(length, 0xFFFF8001, 2, model);
    PutLittleEndian(head, 27, 4, serial);
    // The length of the head is also the place of the first row. As 97 is odd, the head's last
    // byte shares a word of the packed stream with the first byte of the rows.
    PutLittleEndian(head, 32, 4, length);
    PutLittleEndian(head, 36, 2, 1);
    PutLittleEndian(head, 38, 2, 5400);
    PutFixedPoint(head, 40, model.optics.hostGains);
    PutFixedPoint(head, 46, model.optics.hostMatrix);
    PutLittleEndian(head, length - 4, 2, CAreaSensor::kDarkReferenceMilliseconds);
    return FinishRecord(std::move(head), model, [&sensor](int row, std::span<std::uint16_t> levels) {
        sensor.GetDarkLevels(row, levels);
    });
}
