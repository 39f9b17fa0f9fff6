/*
 * Checks a writer that turns a series of TIFF images into one layered document, and a reader of
 * TIFF strips. Picture computes its samples from a formula, MakeTiff puts them into a TIFF file,
 * and the fixture's Write passes one such file after another to AddLayer. Document then parses the
 * output, and ExpectChannel compares its planes with the formula again, so no reference file is
 * needed. The fixture's output, progress and correction are shared by the calls within a test, so
 * settings must be made before Write.
 */
#include "engine/rawfiles/export/layered_document_writer.h"

#include <gtest/gtest.h>

#include <map>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "tests/support/engine/plain_colors.h"

namespace {

struct Picture {
    std::uint16_t width;
    std::uint16_t height;
    // 1, 3 or 4
    std::uint16_t samples;
    std::uint16_t bits = 8;
    bool bigEndian = true;
    std::uint16_t compression = 1;
    std::uint16_t seed = 0;

    // Channel, column, row and seed all change the value, so swapped planes, shifted rows or
    // mixed-up layers show. With seed 3, channel 1, x 2 and y 1 the level is 3 + 1000 + 14 + 13 =
    // 1030: that gives 1030 & 255 = 6 at 8 bits and 11330 at 16 bits, where both bytes count.
    std::uint16_t GetSample(int x, int y, int channel) const {
        const int level = seed + 1000 * channel + 7 * x + 13 * y;
        return static_cast<std::uint16_t>(bits == 16 ? level * 11 : level & 255);
    }
};

// One strip after a directory, as the final pass writes it.
std::vector<std::uint8_t> MakeTiff(const Picture& picture) {
    CStreamMemory stream;
    stream.SetBigEndian(picture.bigEndian);
    stream.Write(picture.bigEndian ? "MM" : "II", 2);
    stream.WriteUInt16(42);
    stream.WriteUInt32(8);
    constexpr std::uint16_t tagCount = 7;
    // The directory starts at 8 and takes 2 + 7 * 12 + 4 = 90 bytes, so the sample sizes stand at
    // 98 and the pixels at 106. A further tag must be counted in tagCount, or both places are
    // wrong.
    constexpr std::uint32_t bitsOffset = 8 + 2 + tagCount * 12 + 4;
    constexpr std::uint32_t pixelOffset = bitsOffset + 8;
    stream.WriteUInt16(tagCount);
    const auto writeTag = [&](std::uint16_t tag, std::uint16_t type, std::uint32_t count,
                              std::uint32_t value) {
        stream.WriteUInt16(tag);
        stream.WriteUInt16(type);
        stream.WriteUInt32(count);
        // A single short stands in the first two bytes of the four-byte value field in either byte
        // order. Written as a 32-bit number, it would land in the last two bytes of a big-endian
        // file.
        if (type == 3 && count == 1) {
            stream.WriteUInt16(static_cast<std::uint16_t>(value));
            stream.WriteUInt16(0);
        } else {
            stream.WriteUInt32(value);
        }
    };
    writeTag(256, 3, 1, picture.width);
    writeTag(257, 4, 1, picture.height);
    // One sample size fits into the entry itself; three or four do not, and the entry then holds
    // their place in the file.
    writeTag(258, 3, picture.samples, picture.samples == 1 ? picture.bits : bitsOffset);
    writeTag(259, 3, 1, picture.compression);
    // TIFF's photometric values: 1 is grey with black as zero, 2 is RGB, 5 is CMYK.
    writeTag(262, 3, 1, picture.samples == 1 ? 1 : picture.samples == 3 ? 2 : 5);
    writeTag(273, 4, 1, pixelOffset);
    writeTag(277, 3, 1, picture.samples);
    stream.WriteUInt32(0);
    // Four sizes are written whatever the number of samples, which keeps pixelOffset constant.
    for (int i = 0; i < 4; ++i) {
        stream.WriteUInt16(picture.bits);
    }
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            for (int channel = 0; channel < picture.samples; ++channel) {
                const std::uint16_t sample = picture.GetSample(x, y, channel);
                picture.bits == 16 ? stream.WriteUInt16(sample)
                                   : stream.WriteUInt8(static_cast<std::uint8_t>(sample));
            }
        }
    }
    return stream.GetBytes();
}

// Walks a document by the lengths that it names.
class Document {
public:
    // Parses the whole document at once. The checks in here are EXPECTs, so a test that builds a
    // Document also tests its structure. The order of the reads is the order in the file, and
    // ReadRecord relies on height and width being set before it is called.
    explicit Document(const std::vector<std::uint8_t>& bytes) : m_stream(bytes) {
        EXPECT_EQ(m_stream.ReadUInt32(), 0x38425053u);
        EXPECT_EQ(m_stream.ReadUInt16(), 1);
        // Six reserved bytes follow the four of the signature and the two of the version.
        m_stream.Seek(12);
        channels = m_stream.ReadUInt16();
        height = m_stream.ReadUInt32();
        width = m_stream.ReadUInt32();
        depth = m_stream.ReadUInt16();
        mode = m_stream.ReadUInt16();
        EXPECT_EQ(m_stream.ReadUInt32(), 0u);

        const std::int64_t resourcesEnd = ReadEnd();
        while (m_stream.Tell() < resourcesEnd) {
            EXPECT_EQ(m_stream.ReadUInt32(), 0x3842494Du);
            const std::uint16_t id = m_stream.ReadUInt16();
            ReadPascal(2);
            resources[id] = ReadBytes(m_stream.ReadUInt32());
            // Resource data is padded to an even length, but its length field does not count the
            // padding. The seven profile bytes, for example, are followed by one more.
            m_stream.Seek((m_stream.Tell() + 1) / 2 * 2);
        }
        EXPECT_EQ(m_stream.Tell(), resourcesEnd);

        const std::int64_t sectionEnd = ReadEnd();
        const std::int64_t infoLength = m_stream.ReadUInt32();
        const std::int64_t infoEnd = m_stream.Tell() + infoLength;
        EXPECT_EQ(infoLength % 2, 0);
        layers.resize(m_stream.ReadUInt16());
        // The records of the layers come first, then the channel data of the layers in the same
        // order. ReadRecord therefore sizes the vectors, and the second loop fills them.
        for (Layer& layer : layers) {
            ReadRecord(layer);
        }
        for (Layer& layer : layers) {
            for (auto& [id, data] : layer.channels) {
                data = ReadBytes(data.size());
                // The first two bytes of a channel name its compression, and 0 means raw samples.
                // They are removed so that data holds nothing but samples.
                EXPECT_EQ(data[0] + data[1], 0);
                data.erase(data.begin(), data.begin() + 2);
            }
        }
        // One byte may remain, because the layer info is padded to an even length.
        EXPECT_LE(infoEnd - m_stream.Tell(), 1);
        m_stream.Seek(infoEnd);
        EXPECT_EQ(m_stream.ReadUInt32(), 0u);
        EXPECT_EQ(m_stream.Tell(), sectionEnd);
        EXPECT_EQ(m_stream.ReadUInt16(), 0);
        composite = ReadBytes(static_cast<std::size_t>(m_stream.GetSize() - m_stream.Tell()));
    }

    struct Layer {
        std::string name;
        std::vector<std::uint8_t> unicodeName;
        std::vector<std::pair<std::int16_t, std::vector<std::uint8_t>>> channels;
    };

    std::uint16_t channels, depth, mode;
    std::uint32_t width, height;
    std::map<std::uint16_t, std::vector<std::uint8_t>> resources;
    std::vector<Layer> layers;
    std::vector<std::uint8_t> composite;

private:
    // The length must be read before the position is taken, since the end counts from behind the
    // length field. A single expression would leave the order of the two calls open.
    std::int64_t ReadEnd() {
        const std::int64_t length = m_stream.ReadUInt32();
        return m_stream.Tell() + length;
    }

    std::vector<std::uint8_t> ReadBytes(std::size_t count) {
        std::vector<std::uint8_t> bytes(count);
        EXPECT_EQ(m_stream.Read(bytes.data(), static_cast<std::int32_t>(count)), static_cast<int>(count));
        return bytes;
    }

    // Reads a text with a length byte in front, where both together are padded to a multiple of
    // the alignment. The 10 characters of "Shot 0.qvx" at alignment 4 give (10 + 4) / 4 * 4 = 12
    // bytes, of which 11 follow the length byte. An empty name at alignment 2 still has one byte
    // of padding.
    std::string ReadPascal(std::size_t alignment) {
        const std::size_t length = m_stream.ReadUInt8();
        const std::vector<std::uint8_t> text = ReadBytes((length + alignment) / alignment * alignment - 1);
        return std::string(text.begin(), text.begin() + static_cast<std::ptrdiff_t>(length));
    }

    void ReadRecord(Layer& layer) {
        // Top and left are zero, and bottom and right are the size of the document: a layer covers
        // all of it.
        EXPECT_EQ(m_stream.ReadUInt32() + m_stream.ReadUInt32(), 0u);
        EXPECT_EQ(m_stream.ReadUInt32(), height);
        EXPECT_EQ(m_stream.ReadUInt32(), width);
        layer.channels.resize(m_stream.ReadUInt16());
        for (auto& [id, data] : layer.channels) {
            id = m_stream.ReadInt16();
            // This length includes the two bytes for the compression.
            data.resize(m_stream.ReadUInt32());
        }
        EXPECT_EQ(m_stream.ReadUInt32(), 0x3842494Du);
        EXPECT_EQ(m_stream.ReadUInt32(), 0x6E6F726Du);
        // An opacity of 255, and zero for clipping, flags and filler.
        EXPECT_EQ(m_stream.ReadUInt32(), 0xFF000000u);
        const std::int64_t end = ReadEnd();
        EXPECT_EQ(m_stream.ReadUInt32(), 0u);
        EXPECT_EQ(ReadBytes(m_stream.ReadUInt32()).size(), 40u);
        layer.name = ReadPascal(4);
        // Whatever the record still holds after the plain name must be the Unicode name, so its
        // absence is no error here.
        if (m_stream.Tell() < end) {
            EXPECT_EQ(m_stream.ReadUInt32(), 0x3842494Du);
            EXPECT_EQ(m_stream.ReadUInt32(), 0x6C756E69u);
            const std::size_t length = m_stream.ReadUInt32();
            EXPECT_EQ(length % 4, 0u);
            layer.unicodeName = ReadBytes(length);
        }
        EXPECT_EQ(m_stream.Tell(), end);
    }

    CStreamMemory m_stream;
};

class Progress : public CProgress {
public:
    void SetPosition(std::uint32_t position) override { positions.push_back(position); }
    // Counts down with each call: from 2, the third call cancels. From -1 the counter moves away
    // from zero, so nothing is cancelled.
    bool CheckCancel() override { return cancelAfter-- == 0; }

    std::vector<std::uint32_t> positions;
    int cancelAfter = -1;
};

class ProfileColors : public PlainColors {
public:
    bool GetProfileToEmbed(OutputMode, CFileSpec&, ProfileKind&) override { return true; }
    // The result must be the number of bytes written.
    std::int32_t FlattenResolvedProfileEx(CStream& stream, const CFileSpec&, ProfileKind) override {
        stream.Write("profile", 7);
        return 7;
    }
};

class LayeredDocumentTest : public testing::Test {
protected:
    // Adds the pictures in order and returns one result for each, going on after a failure. It
    // does not empty m_output, so a test that reads a document after a second call must clear it
    // first. The writer is gone when the method returns.
    std::vector<std::int16_t> Write(const std::vector<Picture>& pictures, const std::string& stem = "Shot ") {
        std::vector<CFileSpec> sources;
        for (std::size_t i = 0; i < pictures.size(); ++i) {
            sources.emplace_back(stem + std::to_string(i) + ".qvx", 0, 0, false, 0, 0);
        }
        CLayeredDocumentWriter writer(&m_output, sources, &m_progress, m_correction, m_description,
                                      &m_colors);
        std::vector<std::int16_t> results;
        for (const Picture& picture : pictures) {
            CStreamMemory tiff(MakeTiff(picture));
            results.push_back(writer.AddLayer(tiff));
        }
        return results;
    }

    static void ExpectChannel(const std::uint8_t* data, const Picture& picture, int channel) {
        for (int y = 0; y < picture.height; ++y) {
            for (int x = 0; x < picture.width; ++x) {
                std::uint16_t sample = *data++;
                // The document has the high byte first, also where the TIFF file was
                // little-endian.
                if (picture.bits == 16) sample = static_cast<std::uint16_t>(sample << 8 | *data++);
                const int expected = picture.GetSample(x, y, channel);
                const int highest = (1 << picture.bits) - 1;
                // CMYK is stored inverted in the document: a sample of 6 at 8 bits becomes 255 - 6
                // = 249.
                ASSERT_EQ(sample, picture.samples == 4 ? highest - expected : expected) << x << " " << y;
            }
        }
    }

    CStreamMemory m_output;
    Progress m_progress;
    CImageCorrection m_correction;
    CImageDescription m_description;
    ProfileColors m_colors;
};

TEST_F(LayeredDocumentTest, HoldsALayerForEachImage) {
    const struct {
        std::uint16_t samples, bits;
        bool bigEndian;
    } cases[] = {{3, 8, true}, {3, 16, false}, {3, 16, true}, {1, 8, false}, {1, 16, false}, {4, 8, true}};
    for (const auto& [samples, bits, bigEndian] : cases) {
        SCOPED_TRACE(testing::Message() << samples << " samples of " << bits);
        m_output.Seek(0);
        m_output.SetLength(0);
        // Different seeds tell the two layers apart.
        const std::vector<Picture> pictures = {{101, 51, samples, bits, bigEndian, 1, 3},
                                               {101, 51, samples, bits, bigEndian, 1, 77}};
        EXPECT_EQ(Write(pictures), (std::vector<std::int16_t>{0, 0}));

        const Document document(m_output.GetBytes());
        EXPECT_EQ(document.channels, samples);
        // The numbers of the colour modes happen to equal the sample counts: 1 for grey, 3 for
        // RGB, 4 for CMYK.
        EXPECT_EQ(document.mode, samples);
        EXPECT_EQ(document.depth, bits);
        EXPECT_EQ(document.width, 101u);
        EXPECT_EQ(document.height, 51u);
        ASSERT_EQ(document.layers.size(), 2u);
        const std::size_t size = 101 * 51 * bits / 8;
        for (std::size_t i = 0; i < 2; ++i) {
            EXPECT_EQ(document.layers[i].name, "Shot " + std::to_string(i) + ".qvx");
            ASSERT_EQ(document.layers[i].channels.size(), samples + 1u);
            // Channel -1 is the transparency, and 255 throughout makes the layer opaque.
            EXPECT_EQ(document.layers[i].channels[0].first, -1);
            EXPECT_EQ(document.layers[i].channels[0].second, std::vector<std::uint8_t>(size, 255));
            for (int channel = 0; channel < samples; ++channel) {
                ASSERT_EQ(document.layers[i].channels[channel + 1].second.size(), size);
                ExpectChannel(document.layers[i].channels[channel + 1].second.data(), pictures[i], channel);
            }
        }
        ASSERT_EQ(document.composite.size(), size * samples);
        // The composite shows the last layer, which covers the first. Its channels follow one
        // another as whole planes.
        for (int channel = 0; channel < samples; ++channel) {
            ExpectChannel(document.composite.data() + channel * size, pictures[1], channel);
        }
    }
}

TEST_F(LayeredDocumentTest, NamesLayersInUnicodeWhereTheyNeedIt) {
    const Picture picture{3, 2, 1, 8, true, 1, 3};
    Write({picture, picture}, "\u00d6l");
    const Document document(m_output.GetBytes());
    // The name is a count of 7 UTF-16 units, then the units themselves. That makes 4 + 14 = 18
    // bytes, and two zeros fill up to a multiple of four.
    EXPECT_EQ(document.layers.at(0).unicodeName,
              (std::vector<std::uint8_t>{0, 0,   0, 7,   0, 0xD6, 0, 'l', 0, '0',
                                         0, '.', 0, 'q', 0, 'v',  0, 'x', 0, 0}));
}

TEST_F(LayeredDocumentTest, TellsResolutionAndProfile) {
    m_correction.SetEmbedProfile(true);
    const Picture picture{3, 3, 3};
    Write({picture, picture});
    const Document document(m_output.GetBytes());
    // Both directions hold 300 (0x012C) as a 16.16 fixed-point number, then the unit of the
    // resolution and the unit for display.
    EXPECT_EQ(document.resources.at(1005),
              (std::vector<std::uint8_t>{1, 0x2C, 0, 0, 0, 1, 0, 2, 1, 0x2C, 0, 0, 0, 1, 0, 2}));
    EXPECT_EQ(document.resources.at(1039), (std::vector<std::uint8_t>{'p', 'r', 'o', 'f', 'i', 'l', 'e'}));
    EXPECT_EQ(m_progress.positions.back(), 1000u);
}

TEST_F(LayeredDocumentTest, RefusesWhatDoesNotFit) {
    const Picture first{20, 10, 3};
    EXPECT_EQ(Write({first, {20, 11, 3}}).back(), CLayeredDocumentWriter::kOtherKindOfImage);
    EXPECT_EQ(Write({first, {20, 10, 1}}).back(), CLayeredDocumentWriter::kOtherKindOfImage);
    EXPECT_EQ(Write({first, {20, 10, 3, 16}}).back(), CLayeredDocumentWriter::kOtherKindOfImage);
    EXPECT_GT(Write({{20, 10, 3, 8, true, 5}}).back(), 0);
    // One pixel more than the 30000 that the format allows on a side.
    EXPECT_EQ(Write({{30001, 1, 1}}).back(), CLayeredDocumentWriter::kTooLarge);
    EXPECT_EQ(Write(std::vector<Picture>(27, first)).back(), CLayeredDocumentWriter::kTooManyLayers);
    // The earlier calls have counted it down, so it is set right before the call that shall be
    // cancelled.
    m_progress.cancelAfter = 2;
    EXPECT_EQ(Write({first}).back(), CLayeredDocumentWriter::kCancelled);

    CStreamMemory tiff(MakeTiff(first));
    CLayeredDocumentWriter noOutput(nullptr, {CFileSpec()}, nullptr, m_correction, m_description, nullptr);
    EXPECT_EQ(noOutput.AddLayer(tiff), CLayeredDocumentWriter::kNoOutput);
    CLayeredDocumentWriter noImages(&m_output, {}, nullptr, m_correction, m_description, nullptr);
    EXPECT_EQ(noImages.AddLayer(tiff), CLayeredDocumentWriter::kNoImagesExpected);
}

TEST_F(LayeredDocumentTest, RefusesATiffFileThatIsCutShortOrDamaged) {
    const std::vector<std::uint8_t> whole = MakeTiff({20, 10, 3, 8, false});
    // The file has 106 + 20 * 10 * 3 = 706 bytes, and a single missing pixel byte must be enough
    // for a refusal.
    for (std::size_t length = 0; length < whole.size(); ++length) {
        CStreamMemory tiff({whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(length)});
        CTiffStripReader reader;
        EXPECT_FALSE(reader.Open(tiff)) << length;
    }
    // The places below 106 are header, directory and sample sizes, the last four are pixels. The
    // results are ignored, since some damage still leaves a readable image; what counts is that
    // AddLayer returns.
    for (std::size_t place = 0; place < 110; ++place) {
        for (const std::uint8_t value : {0, 1, 0x7F, 0xFF}) {
            std::vector<std::uint8_t> damaged = whole;
            damaged[place] = value;
            CStreamMemory tiff(damaged);
            CStreamMemory output;
            CLayeredDocumentWriter writer(&output, {CFileSpec()}, nullptr, m_correction, m_description,
                                          nullptr);
            (void)writer.AddLayer(tiff);
        }
    }
}

}  // namespace
