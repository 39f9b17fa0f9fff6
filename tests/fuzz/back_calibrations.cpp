// What a camera back or its calibration files say about its sensor.

#include "engine/rawprocessing/corrections/ccd_calibration_block.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "engine/rawprocessing/records/color_calibration.h"
#include "tests/engine/rawprocessing/test_sensor.h"
#include "tests/fuzz/fuzzing.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

// Feeds damaged bytes to one of seven readers of calibration, black-shot and preview data.
// MakeSeeds puts the enumerator's value in front of each valid input, and ReadDamaged takes that
// byte modulo kReaderCount, so the order here is part of the seed format. Except for the two
// record readers, the branches work on the one processor that GetSensor keeps between inputs.
// Three of them also call Expose, which sends a made-up image through the sensor after the
// calibration is installed.
enum Reader : char {
    kGainRecord,
    kColorRecord,
    kCurves,
    kOldFiles,
    kColumnList,
    kBlackShot,
    kPreview,
    kReaderCount
};

// Set up once: building the colour correction would take most of the time.
TestSensor& GetSensor() {
    // Built in this order on the first call and destroyed in reverse, so the preferences and the
    // factory outlive the sensor.
    static TestPreferences preferences;
    static MemoryStreamFactory factory;
    static TestSensor sensor(30, 12);
    return sensor;
}

std::span<const std::uint8_t> BytesOf(std::string_view data) {
    return {reinterpret_cast<const std::uint8_t*>(data.data()), data.size()};
}

// At least eight.
Samples WordsOf(std::string_view data) {
    Samples words(std::max<std::size_t>(data.size() / 2, 8));
    // An odd last byte is dropped: five bytes fill two words, and the other six keep their initial
    // value. The floor of eight covers words[7], the highest fixed index that ReadDamaged uses.
    std::copy_n(data.data(), data.size() / 2 * 2, reinterpret_cast<char*>(words.data()));
    return words;
}

std::string TextOf(const Samples& words) {
    return {reinterpret_cast<const char*>(words.data()), 2 * words.size()};
}

template <class Record>
void AddBothForms(std::vector<std::string>& seeds, Reader reader, const Record& record) {
    // The buffer is sized from the record's header, so the record must be filled in before it
    // comes here.
    std::vector<std::uint8_t> block(StoredSizeOfBlock(record.GetHeader().size));
    record.Pack(block);
    seeds.push_back(char{reader} + std::string(block.begin(), block.end()));
    seeds.push_back(char{reader} + WrittenBy([&](CStream& stream) { record.Write(stream); }));
}

// The mode goes into the global preferences and stays there, so each caller passes the one it
// needs. Samples wrap at 16 bits: row 5, column 0 gives 200 * 331 = 66200, stored as 664.
void Expose(std::uint8_t darkCorrectionMode) {
    TestSensor& sensor = GetSensor();
    gCameraPreferences->m_nDarkCorrectionMode = darkCorrectionMode;
    sensor.Shoot([](std::int32_t row, std::int32_t column) { return (row * 40 + column) * 331 % 65536; });
}

}  // namespace

std::vector<std::string> MakeSeeds() {
    std::vector<std::string> seeds;
    Samples values(12, 0x8123);
    CY58_CCDCalibration gainMap;
    gainMap.SetGeometry(4, 3, 1, 77, values);
    AddBothForms(seeds, kGainRecord, gainMap);
    CY58_ColorCalibration colors;
    colors.SetGeometry(4090, 4090, 1, 77);
    colors.SetGrid(1, 1, 2, values);
    AddBothForms(seeds, kColorRecord, colors);

    const std::string table =
        TextOf({3, 1, 2, 0, 0, 0, 20, 500, 1000, 100, 300, 3000, 500, 900, 9000, 700, 950});
    const std::string levels = TextOf(Samples(12, 4096)) + TextOf(Samples(12, 8192));
    // Only the thirteenth of the sixteen words varies. With 1 the levels follow at once; with 2
    // ten more words come before them.
    const auto model = [](std::uint16_t sections) {
        return TextOf({2, 2, 1, 3, 0, 0, 793, 472, 0, 3000, 0xFFFF, 3000, sections, 0, 0, 0});
    };
    // ReadDamaged takes the three leading words off. The third is both the second argument of
    // AdjustLevels and, by its lowest bit, the flag for SetCCDCalibration: set here, clear in the
    // next two seeds.
    seeds.push_back(char{kCurves} + TextOf({1, 2, 1}) + table + table);
    seeds.push_back(char{kCurves} + TextOf({4, 3, 0}) + table + table + model(1) + levels);
    seeds.push_back(char{kCurves} + TextOf({7, 3, 0}) + table + table + model(2) +
                    TextOf({1000, 9000, 10, 99, 5, 0, 1, 0, 50, 20}) + levels + TextOf({7, 8}));
    // The length is given because the text holds zero bytes; without it the string would end after
    // eight characters.
    seeds.push_back(char{kOldFiles} + std::string("PIXFILE\5\0\0\0\0\0\0\0\2", 16) + std::string(16, '\0') +
                    TextOf({0, 9, 9, 0, 12, 16}));

    CRawProcessor& processor = GetSensor().processor;
    processor.GetColumnCorrection().AddColumn(7);
    processor.GetColumnCorrection().AddColumn(21);
    seeds.push_back(char{kColumnList} +
                    WrittenBy([&](CStream& stream) { processor.WriteColumnCorrection(stream); }));
    seeds.push_back(char{kBlackShot} + TextOf({4, 5, 300, 40, 10, 0, 20, 3, 9, 500, 600}));
    seeds.push_back(char{kPreview} + TextOf({90, 3, 2, 2, 1}) + std::string(24, 'x'));
    return seeds;
}

void ReadDamaged(std::string_view data) {
    CRawProcessor& processor = GetSensor().processor;
    // Must come before the stream and the words are made: it cuts its byte off the data, so that
    // all forms of the input start at the same place.
    const std::size_t reader = TakeChoice(data, kReaderCount);
    CStreamMemory stream = ToStream(data);
    const Samples words = WordsOf(data);
    Samples buffer(64);
    if (reader == kGainRecord) {
        CY58_CCDCalibration record;
        record.SetData(buffer);
        CY58_CCDCalibration::CheckBlock(BytesOf(data));
        record.Unpack(BytesOf(data));
        record.UnpackBlock(BytesOf(data), true);
        record.UnpackBlock(BytesOf(data), false);
        if (record.Read(stream)) record.Write(stream);
    } else if (reader == kColorRecord) {
        CY58_ColorCalibration record;
        if (record.Read(stream)) record.Write(stream);
        record.SetGrid(0, 0, 0, buffer);
        record.Unpack(BytesOf(data), false);
        record.SetTableBuffer(buffer);
        record.Unpack(BytesOf(data), true);
    } else if (reader == kCurves) {
        // The block gets the words from the fourth on, which is at least five values even for
        // empty input.
        CCDCalibrationBlock block{words[0], words[1], Samples(words.begin() + 3, words.end())};
        AdjustLevels(block, static_cast<std::int16_t>(words[2]));
        processor.SetCCDCalibration(&block, words[2] & 1);
        Expose(0);
        // The processor outlives both this input and the block, so it is not left with the block's
        // address.
        processor.SetCCDCalibration(nullptr, false);
    } else if (reader == kOldFiles) {
        // Both files have the same bytes, but each stream keeps its own reading position.
        CStreamMemory list = ToStream(data);
        processor.LoadCalibration(&stream, &list);
        Expose(0);
        processor.LoadCalibration(nullptr, nullptr);
    } else if (reader == kColumnList) {
        processor.ReadColumnCorrection(&stream);
        processor.GetColumnCorrection().PrepareArrays();
        // The first and third numbers are held to 0 to 15, the others may be any 16-bit value. The
        // same words also serve as the samples.
        processor.CorrectColumns({words[0] % 16, words[1], words[2] % 16, words[3], words[4]}, words);
    } else if (reader == kBlackShot) {
        const BlackShotRecord record{words[1],
                                     static_cast<std::int16_t>(words[2]),
                                     words[3],
                                     {{words[4], words[5], words[6], words[7], words.back()}}};
        processor.InstallBlackShot(&stream, &record, nullptr);
        // The first word picks a mode from 0 to 10; the seed's 4 stays 4.
        Expose(words[0] % 11);
    } else {
        processor.SetPreviewSampling(
            {[](std::int32_t, std::int32_t, std::int32_t, const std::uint16_t*) {}, 4, {}});
        // The settings are read from the start of the same bytes that are passed as the preview.
        // The fifth word is used twice, as a number and by its lowest bit as a flag.
        processor.ProcessHardwarePreview(
            BytesOf(data),
            {static_cast<float>(words[0]), static_cast<std::uint8_t>(words[1]), words[2], words[3]},
            static_cast<std::int16_t>(words[4]), words[4] & 1);
    }
}
