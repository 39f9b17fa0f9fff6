// The IPTC data sets of an image: caption, keywords, by-line, rights. They are kept in the order in which
// they were read or added.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

class CImageFileDirectory;
class CStream;

class CTagIPTC {
public:
    // What the system itself reads and writes, in the record that is about the picture.
    static constexpr std::uint8_t kApplicationRecord = 2;
    enum DataSet : std::uint8_t {
        kRecordVersion = 0,
        kKeywords = 25,
        kByline = 80,
        kRightsNotice = 116,
        kCaption = 120,
    };

    CTagIPTC() = default;
    CTagIPTC(std::uint8_t record, std::uint8_t dataSet, std::string text)
        : m_nRecord(record), m_nDataSet(dataSet), m_sText(std::move(text)) {}
    bool operator==(const CTagIPTC&) const = default;

    std::string GetText() const { return m_sText; }
    void SetText(const std::string& text) { m_sText = text; }
    std::uint8_t GetDataSet() const { return m_nDataSet; }
    void SetDataSet(std::uint8_t dataSet) { m_nDataSet = dataSet; }
    std::uint8_t GetRecord() const { return m_nRecord; }

    void Write(CStream& stream) const;
    // False when there is no whole data set at the stream's position.
    bool Read(CStream& stream);

private:
    std::uint8_t m_nRecord = kApplicationRecord;
    std::uint8_t m_nDataSet = 0;
    // Any bytes, not only text.
    std::string m_sText;
};

class CIPTCHandler {
public:
    // Keywords come together, each once; any other data set takes the place of the one before.
    void AddTag(const CTagIPTC& tag);
    // All that say something.
    void AddTagsOf(const CIPTCHandler& other);
    // Removes the first one. False when there is none.
    bool RemoveDataSet(std::uint8_t dataSet);
    // An empty one of the application record when there is none.
    CTagIPTC GetTag(std::uint8_t dataSet, std::int32_t occurrence = 0) const;
    std::int32_t GetCount() const { return static_cast<std::int32_t>(m_Tags.size()); }

    // Keeps what it has when the directory has none.
    void Read(const CImageFileDirectory& directory);
    // Puts the data sets into the file, in the three places where other programs look for them; the directory
    // itself is still to be written. 0 for success.
    std::int16_t Write(CImageFileDirectory& directory);
    // The image resource that holds the data sets, as a JPEG file has it.
    std::vector<std::uint8_t> MakeImageResource();

private:
    std::vector<std::uint8_t> MakeRecord();

    std::vector<CTagIPTC> m_Tags;
};

// Whether an image editor has stored paths among its resources, which stand beside the texts.
bool HasPaths(const CImageFileDirectory& directory);
