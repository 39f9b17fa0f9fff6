#pragma once

#include <cstdint>
#include <string>
#include <vector>

class CKeyCoder;
class CStream;

// The groups of the message catalogue.
enum MessageGroupId : std::int32_t {
    kMessCamera = 2012,
    kMessCameraProfiles = 2020,
    kMessCameraProgress = 2025,
    kMessCaptureError = 2023,
    kMessColorDeviceErrors = 2021,
    kMessComfirm = 2006,
    kMessCorrPartNames = 2027,
    kMessDefaultSetup = 2002,
    kMessDevices = 2014,
    kMessDeviceStuff = 2010,
    kMessFrameName = 2013,
    kMessFrameStuff = 2017,
    kMessImageStatus = 2024,
    kMessLocations = 2001,
    kMessMiscErrors = 2026,
    kMessModelSpec = 2018,
    kMessPrefixes = 2201,
    kMessProcessing = 2015,
    kMessScanner = 2007,
    kMessScannerErrors = 809,
    kMessScannerProfiles = 2019,
    kMessScannerProgress = 2203,
    kMessZ7FirmwareInfo = 7913,
    kMessZ7FirmwareError = 7914,
    kMessSenseErrors = 2016,
};

// The name of the group's constant above, for messages to developers; empty for any other number.
const char* GetMessageGroupConstant(std::int32_t groupId);

// The texts of one group. The catalogue's file keeps them as an array under the group's name.
class CMessageGroup {
public:
    CMessageGroup(std::int32_t id, std::string name) : m_id(id), m_name(std::move(name)) {}

    std::int32_t GetId() const { return m_id; }
    const std::string& GetName() const { return m_name; }
    void SetName(std::string name) { m_name = std::move(name); }
    std::int32_t GetCount() const { return static_cast<std::int32_t>(m_texts.size()); }
    // The position counts from 0; outside of the group the text is empty.
    const std::string& GetText(std::int32_t position) const;
    void SetTexts(std::vector<std::string> texts) { m_texts = std::move(texts); }
    // Replaces one text; does nothing outside of the group.
    void SetText(std::int32_t position, std::string text);

    // A group without texts writes nothing.
    void Write(CKeyCoder& coder) const;
    void Read(CKeyCoder& coder);
    // For translators: one line of UTF-16 for each text, such as "Camera#0" = "Text";
    void ExportStrings(CStream& stream) const;

private:
    std::int32_t m_id;
    std::string m_name;
    std::vector<std::string> m_texts;
};

// All groups without texts, in the order in which the catalogue's file holds them.
std::vector<CMessageGroup> MakeMessageGroups();
