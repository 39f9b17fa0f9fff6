// A TIFF file's directories, kept in memory as a tree: the directories of the file's chain, their sub-images,
// and the Exif and maker-note directories below them. Every TIFF file of the system is read and written
// through it.
//
// It works directly on a stream, not owned. Longer data of a tag are written into the file
// when the tag is added; writing a directory writes its entries and links alone. A directory that is deleted
// is not written.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "engine/pipeline/image/image_directory.h"
#include "engine/rawfiles/tiff/tag.h"

class CStream;

class CImageFileDirectory : public CImageDirectory {
public:
    // Reads the file's tree when asked to. Otherwise, and where there is none, it is a new first directory.
    CImageFileDirectory(CStream* stream, bool read);
    // Sets the image and writes the directory.
    CImageFileDirectory(CStream* stream, std::uint32_t length, std::uint32_t width, std::int32_t outputMode,
                        std::uint16_t resolution, std::uint16_t unit);
    // A copy of another directory's image, written as well.
    CImageFileDirectory(CStream* stream, CImageFileDirectory& source);
    ~CImageFileDirectory() override;
    CImageFileDirectory(const CImageFileDirectory&) = delete;
    CImageFileDirectory& operator=(const CImageFileDirectory&) = delete;

    bool IsBigEndian() const;
    // Whether it was read or written.
    bool IsValid() const { return m_bValid; }
    // How the last write ended.
    bool IsWriteOK() const { return m_bWriteOK; }
    CStream* GetStream() const { return m_pStream; }

    // --- The tree ---

    CImageFileDirectory* GetNext() const { return m_pNext.get(); }
    CImageFileDirectory* GetParent() const { return m_pParent; }
    // The Exif directory, or this one's maker note.
    CImageFileDirectory* GetChild() const { return m_pChild.get(); }
    std::uint32_t GetSubIFDCount() const { return static_cast<std::uint32_t>(m_SubIFDs.size()); }
    CImageFileDirectory* GetSubIFD(std::uint32_t index) const;
    // The number of its ancestors; the directory before it in the chain is one.
    std::int32_t GetDepth() const;

    // The new directories are empty and belong to the tree.
    CImageFileDirectory* AppendDirectory();
    CImageFileDirectory* AddSubIFD();
    CImageFileDirectory* SetChildDirectory(std::uint16_t tag);

    // --- Tags. Of two entries with the same number the later one stays. ---

    std::uint32_t GetTagCount() const { return static_cast<std::uint32_t>(m_Tags.size()); }
    std::span<const CTag> GetTags() const { return m_Tags; }
    const CTag* FindTag(std::uint16_t tag) const;
    // -1 when there is none.
    std::int32_t FindTagIndex(std::uint16_t tag) const;
    // These return 0 when there is none.
    std::uint32_t GetTagValue(std::uint16_t tag) const;
    std::uint16_t GetTagType(std::uint16_t tag) const;
    std::uint32_t GetTagDataSize(std::uint16_t tag) const;

    // The stream at data that are outside the entry; null when there are none. The size is what the file
    // really holds of them.
    CStream* SeekTagData(std::uint16_t tag, std::uint32_t& size) const;
    // Reads as many values as the buffer holds and returns their number, -1 without the tag. Fractions become
    // doubles. Data inside the entry come as one 32-bit number.
    std::int32_t GetTagValues(std::uint16_t tag, std::uint32_t& count, std::uint16_t& type,
                              std::uint32_t bufferSize = 0, void* buffer = nullptr) const;
    // Data inside the entry as one number, the first value in its highest part. -1 when there are none.
    std::int32_t GetInlineValue(std::uint16_t tag, std::uint16_t& type, std::uint32_t& count,
                                std::uint32_t& value) const;
    std::string GetString(std::uint16_t tag) const;

    void InsertTag(const CTag& tag);
    // The value as it stands in the entry.
    void AddTagEntry(std::uint16_t tag, std::uint16_t type, std::uint32_t count, std::uint32_t value);
    // Values of at most 4 bytes, the first in the lowest part. 0 for success, -1 when they are longer.
    std::int16_t AddValueTag(std::uint16_t tag, std::uint32_t value, std::uint16_t type,
                             std::uint32_t count = 1);
    // These return false when the file has no room for the data.
    bool AddStringTag(std::uint16_t tag, const std::string& text);
    // An array of the type's values; doubles for fractions, a text with its closing zero for ASCII.
    bool AddTagData(std::uint16_t tag, std::uint16_t type, std::uint32_t count, const void* data);
    CStream* AddTagBlock(std::uint16_t tag, std::uint16_t type, std::uint32_t count) override;
    // Another file's tag. One that isn't there, or whose data are lost, is left out.
    bool CopyTag(const CImageFileDirectory& source, std::uint16_t tag);
    void RemoveTag(std::uint16_t tag);

    // --- The image ---

    std::uint32_t GetImageWidth() const { return m_nImageWidth; }
    std::uint32_t GetImageLength() const { return m_nImageLength; }
    // One of the correction's output types; -1 for an image of another kind.
    std::int32_t GetOutputMode() const { return m_nOutputMode; }
    std::uint16_t GetSamplesPerPixel() const { return m_nSamplesPerPixel; }
    std::uint16_t GetBitsPerSample() const { return m_nBitsPerSample; }
    std::uint16_t GetPhotometric() const { return m_nPhotometric; }
    std::uint16_t GetCompression() const { return m_nCompression; }
    std::uint32_t GetSubfileType() const { return m_nSubfileType; }
    double GetXResolution() const { return m_XResolution.GetValue(); }
    double GetYResolution() const { return m_YResolution.GetValue(); }
    std::uint16_t GetResolutionUnit() const { return m_nResolutionUnit; }
    // Texts of the file as it was read.
    const std::string& GetDescription() const { return m_sDescription; }
    const std::string& GetMake() const { return m_sMake; }
    const std::string& GetModel() const { return m_sModel; }

    // A photometric value above 5 takes the place of the output type's own: raw images have one.
    void SetOutputMode(std::int32_t mode, std::uint16_t photometric);
    void SetImageLength(std::uint32_t length) { Set(m_nImageLength, length); }
    void SetImageWidth(std::uint32_t width) { Set(m_nImageWidth, width); }
    void SetSubfileType(std::uint32_t type) { Set(m_nSubfileType, type); }
    void SetResolutionUnit(std::uint16_t unit) { Set(m_nResolutionUnit, unit); }
    void SetResolution(std::uint16_t pixelsPerUnit);
    bool SetImage(std::uint32_t length, std::uint32_t width, std::int32_t outputMode,
                  std::uint16_t resolution, std::uint16_t unit) override;
    // Takes another directory's image, and writes this one. With the strip table both have the same pixels in
    // the same file; otherwise the pixels are copied.
    bool CopyImageFrom(CImageFileDirectory& source, bool withStripTable);

    std::uint32_t GetStripCount() const { return static_cast<std::uint32_t>(m_Strips.size()); }
    void SetStripCount(std::uint32_t rowsPerStrip, std::uint32_t count);
    // These return 0 for a strip that isn't there.
    std::uint32_t GetStripOffset(std::uint32_t index) const;
    std::uint32_t GetStripByteCount(std::uint32_t index) const;
    // The stream where the strip's pixels are written; null when there is no such strip or no room for it.
    CStream* PrepareStrip(std::uint32_t index, std::uint32_t byteCount);
    // The stream where the strip's pixels are read; null when the file doesn't hold them.
    CStream* SeekStrip(std::uint32_t index, std::uint32_t& byteCount) const;
    // Reads a row from a pixel on as 14-bit samples; CMYK has four for each pixel. False when the file
    // doesn't hold it.
    bool ReadRow(std::uint32_t row, std::uint16_t* values, std::uint32_t firstPixel = 0);

    // --- Writing. Afterwards the stream stands at the first strip. ---

    // This directory alone, and only when it has changed.
    bool Write();
    // With everything below and after it.
    bool WriteAll();
    bool WriteFromRoot();
    // Closes gaps in the file and cuts what is after the last block. Returns the file's new length, 0 when
    // nothing was moved.
    std::uint32_t Compact();

    // --- Changing a file so that no crash can damage it. For the first directory. ---
    //
    // During an update nothing that the file's header leads to is overwritten, except by who writes into a
    // strip whose size stays. Everything goes to unused places, and CommitUpdate turns the header to it.

    // Whether all directories were understood, and the file holds all that they refer to. The data of these
    // tags may end a little beyond it: they are reserved with room to spare.
    bool IsWhole(std::span<const std::uint16_t> roomyTags);
    void BeginUpdate();
    // The next update begins at once. After a failure the tree no longer describes the file.
    bool CommitUpdate();
    // Gives back what the update has added to the file's end. The tree no longer describes the file.
    void AbandonUpdate();
    // Commits, moves blocks into the gaps before them that take them whole, and cuts the file's end.
    bool CompactUpdate();

private:
    static constexpr std::uint16_t kUncompressed = 1;

    struct Strip {
        std::uint32_t offset = 0;
        std::uint32_t byteCount = 0;
    };
    struct Fraction {
        std::uint32_t numerator = 0;
        std::uint32_t denominator = 0;
        double GetValue() const { return denominator ? double(numerator) / denominator : 0; }
    };
    struct Range {
        std::uint32_t offset;
        std::uint64_t end;
    };
    struct Update {
        // What the header on the disk leads to.
        std::vector<Range> keptRanges;
        // Nothing once the header may have been turned.
        std::optional<std::int64_t> formerFileSize;
        bool hasWrittenDirectory = false;
    };
    struct Block;
    class TreeReading;

    void Clear(CStream* stream, std::uint32_t offset = 0);
    template <class Value>
    void Set(Value& field, Value value) {
        if (std::exchange(field, value) != value) m_bDirty = true;
    }
    CImageFileDirectory& GetRoot();
    CTag* FindTagToChange(std::uint16_t tag) { return const_cast<CTag*>(std::as_const(*this).FindTag(tag)); }

    // Whether the file holds these bytes.
    bool Holds(std::uint64_t offset, std::uint64_t size) const;

    // --- Reading ---

    std::uint32_t ReadHeader();
    bool ReadChain(TreeReading& reading, std::uint32_t offset, CImageFileDirectory* parent,
                   std::uint16_t parentTag);
    bool ReadDirectory(TreeReading& reading, std::uint32_t offset, CImageFileDirectory* parent,
                       std::uint16_t parentTag);
    bool ReadEntries(TreeReading& reading);
    void ReadChild(TreeReading& reading);
    bool ReadSubIFDs(TreeReading& reading);
    bool ReadNumbers(TreeReading& reading, const CTag& tag, std::vector<std::uint32_t>& numbers) const;
    bool ParseImageTags(TreeReading& reading);
    bool ParseSizes();
    bool ParseSampleLayout(TreeReading& reading);
    void ParseTexts(TreeReading& reading);
    bool ParseStrips(TreeReading& reading);
    bool ParseResolution();
    std::int32_t FindOutputMode() const;
    Fraction ReadFraction(std::uint16_t tag) const;

    // --- Layout ---

    void CollectBlocks(std::vector<Block>& blocks, std::int32_t depth);
    std::vector<Block> GetFileBlocks();
    // A place in the file; 0 when there is none below 4 GB.
    std::uint32_t FindSpace(std::uint64_t size, std::uint32_t currentOffset, std::uint64_t currentSize);
    std::uint32_t AllocateSpace(std::uint16_t tag, std::uint64_t size);
    // Gives an entry its place; false when there is none.
    bool Place(CTag& tag, std::uint64_t size);
    bool PlaceDirectory();
    void ReserveInFile(std::uint32_t offset, std::uint64_t size);
    bool IsTreeKnown() const;
    static bool CopyBytes(CStream& source, std::uint64_t from, CStream& target, std::uint64_t to,
                          std::uint64_t size);

    // --- Updates ---

    bool IsKept(std::uint32_t offset);
    bool WriteChainAnew();
    bool MoveBlocksIntoGaps();

    // --- Writing ---

    void WriteHeader();
    bool PrepareDirectory();
    bool PrepareMakerNote(CTag& pointer);
    bool PrepareImageTags();
    void PrepareSampleTags();
    bool PrepareStripTags();
    void PrepareResolutionTags();
    bool PlaceImageTags();
    bool PlaceStrips();
    void WriteLinkToThis();
    void UpdateLinks();
    void RewriteLinks();
    void WriteEntries();
    void WriteOffsetArrays();
    void WriteImageArrays();
    void SeekFirstStrip();

    std::uint64_t GetRowBytes() const;
    std::uint64_t GetImageBytes() const;

    CStream* m_pStream = nullptr;
    std::uint32_t m_nOffset = 0;
    std::uint32_t m_nNextOffset = 0;
    std::unique_ptr<CImageFileDirectory> m_pNext;
    CImageFileDirectory* m_pParent = nullptr;
    std::unique_ptr<CImageFileDirectory> m_pChild;
    std::uint16_t m_nChildTag = 0;
    // In ascending order.
    std::vector<CTag> m_Tags;
    // As the file has them.
    std::uint16_t m_nEntryCount = 0;
    std::vector<std::unique_ptr<CImageFileDirectory>> m_SubIFDs;
    // This directory's place in its parent's list.
    std::int32_t m_nSubIFDIndex = -1;

    bool m_bTopLevel = true;
    bool m_bImage = true;
    bool m_bDirty = false;
    bool m_bValid = false;
    bool m_bWriteOK = false;
    bool m_bWriting = false;
    // Entries were dropped because the file doesn't hold their data.
    bool m_bLostEntries = false;
    std::optional<Update> m_update;

    std::uint32_t m_nImageWidth = 0;
    std::uint32_t m_nImageLength = 0;
    std::int32_t m_nOutputMode = -1;
    std::uint16_t m_nSamplesPerPixel = 0;
    std::uint16_t m_nBitsPerSample = 0;
    std::uint16_t m_nPhotometric = 0;
    std::uint16_t m_nCompression = kUncompressed;
    std::uint32_t m_nSubfileType = 0;
    std::uint32_t m_nRowsPerStrip = 0;
    std::vector<Strip> m_Strips;
    Fraction m_XResolution;
    Fraction m_YResolution;
    std::uint16_t m_nResolutionUnit = 0;
    std::string m_sDescription;
    std::string m_sMake;
    std::string m_sModel;
    std::vector<std::uint8_t> m_RowBuffer;
};
