#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/foundation/streams/stream.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/preferences/preference_values.h"

// The binary form of the preferences. ExchangeFirstValues and ExchangeOtherValues go through the values in
// their stored order, before and after the image's correction and description; a writer or a reader moves
// them.

// Writes the newest version of the form.
class PreferenceWriter {
public:
    explicit PreferenceWriter(CStream& stream) : m_stream(stream) {}

    bool IsStored(std::int32_t versionBefore) const { return true; }

    template <class Value>
    void Int8(const Value& value) {
        m_stream.WriteInt8(static_cast<std::int8_t>(value));
    }
    template <class Value>
    void Int16(const Value& value) {
        m_stream.WriteInt16(static_cast<std::int16_t>(value));
    }
    template <class Value>
    void Int32(const Value& value) {
        m_stream.WriteInt32(static_cast<std::int32_t>(value));
    }
    void Float(float value) { m_stream.WriteFloat(value); }
    void Text(const std::string& text, std::size_t maximum) { m_stream.WriteString(text); }
    void FilePlace(const CFileSpec& file);
    void FileName(const CFileSpec& file) { m_stream.WriteString(file.GetName()); }
    void WindowState(const CWindowState& state);
    void Device(const CDeviceID& device);
    void ColorAs32(const CRGBPixel& color);

    // What older versions kept in these places is empty now.
    void ObsoleteInt8() { m_stream.WriteInt8(0); }
    void ObsoleteInt32() { m_stream.WriteInt32(0); }
    void ObsoleteSetups();
    void ObsoleteFrames() { m_stream.WriteInt16(0); }

private:
    CStream& m_stream;
};

// Reads any version of the form. A value that the data don't hold whole, and every value after it, stays as
// it is.
class PreferenceReader {
public:
    PreferenceReader(CStream& stream, std::uint8_t version);

    // The correction and the description that follow take the place of the current ones. False when the
    // reading ends with them: they are damaged or from a newer version.
    bool ReadImageRecords(std::unique_ptr<CImageCorrection>& correction,
                          std::unique_ptr<CImageDescription>& description);

    bool IsStored(std::int32_t versionBefore) const { return m_version > versionBefore; }

    template <class Value>
    void Int8(Value& value) {
        if (Has(1)) value = static_cast<Value>(m_stream.ReadInt8());
    }
    void Int8(bool& value) {
        if (Has(1)) value = m_stream.ReadBool();
    }
    template <class Value>
    void Int16(Value& value) {
        if (Has(2)) value = static_cast<Value>(m_stream.ReadInt16());
    }
    template <class Value>
    void Int32(Value& value) {
        if (Has(4)) value = static_cast<Value>(m_stream.ReadInt32());
    }
    void Float(float& value) {
        if (Has(4)) value = m_stream.ReadFloat();
    }
    // The whole text is read, and its first bytes are kept.
    void Text(std::string& text, std::size_t maximum);
    void FilePlace(CFileSpec& file);
    void FileName(CFileSpec& file);
    void WindowState(CWindowState& state);
    void Device(CDeviceID& device);
    void ColorAs32(CRGBPixel& color);

    void ObsoleteInt8() { Skip(1); }
    void ObsoleteInt32() { Skip(4); }
    void ObsoleteSetups();
    void ObsoleteFrames();

private:
    // Whether that many bytes are left; the first time that they aren't ends the reading.
    bool Has(std::int64_t byteCount);
    void Skip(std::int64_t byteCount);
    std::int32_t ReadLegacyMode(std::int64_t descriptionStart);

    CStream& m_stream;
    const std::uint8_t m_version;
    const std::int64_t m_size;
    bool m_ended = false;
};

// `Values` is PreferenceValues, constant for a writer.
template <class Archive, class Values>
void ExchangeFirstValues(Archive& archive, Values& values) {
    archive.FilePlace(values.linkToApp);
    archive.FileName(values.linkToApp);
    archive.Int8(values.useLink);
    for (std::int32_t n = 0; n <= 6; ++n)
        archive.WindowState(values.windowStates[n]);
    archive.Text(values.setupNames[0], 32);
}

template <class Archive, class Values>
void ExchangePositions(Archive& archive, Values& values, std::int32_t first, std::int32_t last) {
    for (std::int32_t n = first; n <= last; ++n) {
        archive.Int32(values.ccdPos[n]);
        archive.Int32(values.opticPos[n]);
        archive.Int32(values.drumPos[n]);
    }
}

// Each value came with a version of the form: the one after the number in IsStored.
template <class Archive, class Values>
void ExchangeOtherValues(Archive& archive, Values& values) {
    ExchangePositions(archive, values, 0, 5);
    archive.Int16(values.powerOff);
    archive.Int16(values.lightOff);
    if (archive.IsStored(1)) archive.Int8(values.previewBatch);
    if (archive.IsStored(2)) archive.ObsoleteSetups();
    if (archive.IsStored(3)) archive.Int8(values.useExternalWhiteCalibration);
    if (archive.IsStored(4)) ExchangePositions(archive, values, 6, 9);
    if (archive.IsStored(5)) archive.Int8(values.pickerSize);
    if (archive.IsStored(6)) ExchangePositions(archive, values, 10, 19);
    if (archive.IsStored(7)) archive.Int8(values.autoAuto);
    if (archive.IsStored(8)) archive.Int8(values.useCCDCalibration);
    if (archive.IsStored(9)) archive.Int16(values.lastScannerValue);
    if (archive.IsStored(10)) {
        archive.Int16(values.cameraType);
        archive.Int16(values.flashDelay);
    }
    if (archive.IsStored(11)) {
        archive.WindowState(values.windowStates[7]);
        archive.WindowState(values.windowStates[8]);
    }
    if (archive.IsStored(12)) {
        for (auto& gain : values.ofBack.gains)
            archive.Float(gain);
    }
    if (archive.IsStored(13)) {
        archive.Int16(values.iconSize);
        archive.Int16(values.iconOrdering);
        archive.Text(values.iconFileName, 255);
        archive.FilePlace(values.iconFolder);
        archive.FileName(values.iconFolder);
        archive.ObsoleteInt8();
    }
    if (archive.IsStored(14)) archive.WindowState(values.windowStates[9]);
    if (archive.IsStored(15)) archive.Int16(values.flashDelays[0]);
    if (archive.IsStored(16)) {
        for (std::size_t n = 1; n < values.flashDelays.size(); ++n)
            archive.Int16(values.flashDelays[n]);
    }
    if (archive.IsStored(17)) archive.ObsoleteFrames();
    if (archive.IsStored(18)) {
        archive.Int16(values.gridLines);
        archive.ColorAs32(values.gridColor);
        archive.Device(values.selectedDevice);
    }
    if (archive.IsStored(19)) {
        archive.Int16(values.processWorkflow);
        archive.Int8(values.sortByApproval);
    }
    if (archive.IsStored(20)) archive.Int8(values.autoFrame);
    if (archive.IsStored(21)) archive.Int16(values.ofBack.colorTemperature);
    if (archive.IsStored(22)) archive.WindowState(values.windowStates[9]);
    if (archive.IsStored(23)) {
        archive.WindowState(values.windowStates[10]);
        archive.WindowState(values.windowStates[11]);
    }
    if (archive.IsStored(24)) {
        archive.Int16(values.qvxDPIResize);
        archive.Int32(values.qvxMaxSize);
    }
    if (archive.IsStored(25)) {
        archive.Text(values.copyright, 255);
        archive.Text(values.byline, 255);
    }
    if (archive.IsStored(26)) archive.Int16(values.liveVideoAperture);
    if (archive.IsStored(27)) archive.ColorAs32(values.cropMaskColor);
    if (archive.IsStored(28)) archive.ObsoleteInt32();
    if (archive.IsStored(29)) archive.Int8(values.useMonitorFeedback);
    if (archive.IsStored(30)) {
        for (std::int32_t n = 12; n <= 20; ++n)
            archive.WindowState(values.windowStates[n]);
    }
    if (archive.IsStored(31)) archive.Int16(values.measureUnit);
    if (archive.IsStored(32)) {
        archive.Int16(values.hwIconSize);
        archive.Int16(values.hwIconOrdering);
        archive.Int16(values.hwIconFlag);
        archive.Int8(values.hwSortByApproval);
    }
    if (archive.IsStored(33)) archive.Int8(values.controlCamera);
    if (archive.IsStored(34)) {
        archive.ObsoleteInt8();
        for (auto& profile : values.defaultOutProfiles) {
            archive.FileName(profile);
            archive.FilePlace(profile);
        }
    }
}
