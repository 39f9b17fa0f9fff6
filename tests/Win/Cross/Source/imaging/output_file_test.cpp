// The whole road of a picture: from the scanner through corrections and colours into a file that other
// programs open. They are here, and look at the files.

#include <gmock/gmock.h>
#include <tiffio.h>

#include <cstdio>
#include <cstring>
#include <sstream>
#include <string_view>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "engine/rawfiles/tiff/iptc_handler.h"
#include "platform/colour/color_profile.h"
#include "platform/colour/color_transform.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/engine/scripted_scanner.h"
#include "tests/support/shipped_profiles.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using testing::Each;
using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAreArray;

struct OutputType {
    const char* name;
    OutputMode mode;
    // What other programs call it.
    const char* kind;
    // The profile that the file must embed, by its name in data/icc. Null means that no profile is
    // expected, and ShowPixels then takes the samples as plain grey.
    const char* profile;
};

const OutputType kOutputTypes[] = {
    {"rgb", kModeRGB, "8 sRGB", "AdobeRGB1998.icc"},
    {"rgb16", kModeRGB16, "16 sRGB", "AdobeRGB1998.icc"},
    {"gray", kModeGray, "8 Gray", "Generic Gray Profile.icm"},
    {"lineart", kModeLineArt, "1 Gray", nullptr},
    {"cmyk", kModeCMYK, "8 CMYK", "Generic CMYK Profile.icm"},
    {"gray16", kModeGray16, "16 Gray", "Generic Gray Profile.icm"},
};

// The sides differ, so swapped ones are noticed. Neither is a multiple of 8, so a line art row
// ends within a byte: 37 pixels take 5 bytes, of which the last holds 5 pixels.
constexpr std::int32_t kWidth = 37;
constexpr std::int32_t kHeight = 23;
constexpr char kCaption[] = "K\xC3\xBCste bei Ebbe";

// The texts' second place is known to some programs only; others tell that they pass it over.
bool IsExpectedWarning(const std::string& line) {
    return line.find("Unknown field with tag 34152") != std::string::npos;
}

// The lines that a program prints, its warnings among them.
std::vector<std::string> RunCommand(const std::string& command) {
    // popen passes on the standard output alone, so the shell has to join the warnings to it.
    FILE* const pipe = popen((command + " 2>&1").c_str(), "r");
    std::string output;
    std::array<char, 4096> part;
    while (const std::size_t count = std::fread(part.data(), 1, part.size(), pipe)) {
        output.append(part.data(), count);
    }
    // The pipe has been read to its end by now, so the program cannot hang on a full one. A
    // program that is not installed fails here too, as the shell then returns a status other than
    // 0.
    EXPECT_EQ(pclose(pipe), 0) << command << "\n" << output;
    std::vector<std::string> lines;
    std::istringstream stream(output);
    for (std::string line; std::getline(stream, line);) {
        if (!IsExpectedWarning(line)) lines.push_back(line);
    }
    return lines;
}

// Builds the chain that each test uses: a scripted scanner feeds m_image, which takes corrections,
// description and colour manager by pointer and saves through the global stream factory. SaveImage
// writes a file, ReadWithLibrary reads it back, and GetExpectedPixels computes what it should
// hold. The environment, the path separator and the stream factory belong to the whole process, so
// the destructor puts them back for the next test.
class OutputFileTest : public testing::Test {
protected:
    OutputFileTest() {
        ResetApplicationStandIn();
        CFileSpec::SetPathSeparator('\\');
        for (const char* folder : {"data", "config", "images"}) {
            std::filesystem::create_directory(m_folder.Host(folder));
        }
        setenv("XDG_DATA_HOME", m_folder.Host("data").c_str(), 1);
        setenv("XDG_CONFIG_HOME", m_folder.Host("config").c_str(), 1);
        // The tests work on a copy, because one of them overwrites and deletes profiles.
        std::filesystem::copy(HostPath(ShippedProfile("")), m_folder.Host("data/icc"));
        CreateStreamFactory();

        m_colors = std::make_unique<CICMColorManager>();
        auto scanner = std::make_unique<ScriptedScanner>(kWidth, kHeight);
        // The ownership moves to m_image below. The plain pointer stays so that GetExpectedPixels
        // can ask for the same picture.
        m_scanner = scanner.get();
        // The levels have 14 bits. The greatest is 36 * 400 + 22 * 60 + 2 * 150 = 16020, below
        // 16384, so nothing is clipped, and neighbours differ in both directions.
        m_scanner->picture = [](std::int32_t x, std::int32_t y, std::int32_t channel) {
            return static_cast<std::uint16_t>(x * 400 + y * 60 + channel * 150);
        };
        m_image.SetDeviceScanner(std::move(scanner));
        m_image.SelectImageSource(kSourceScanner);
        m_image.SetColorManager(m_colors.get());
        m_image.SetCorrection(&m_correction);
        m_image.SetDescription(&m_description);
        m_description.SetResolution(300);
        // Exactly 37 by 23 pixels at 300 to the inch of 2.54 cm, so that one pixel of the scan
        // becomes one of the file.
        m_description.SetCrop(0, 0, kWidth * 2.54f / 300, kHeight * 2.54f / 300);
        m_correction.SetGamma(2.0f);
        // Takes back what is added for a film scanner.
        m_correction.SetUSMAmount(-120);
        m_correction.SetApplyCNFilter(false);
        // GetExpectedPixels has the same number for line art; change both together.
        m_correction.SetThreshold(128);
        m_correction.SetConvert(true);
        m_correction.SetEmbedProfile(true);
        m_correction.SetInputProfile(Named("sRGB Profile.icc"));
        m_correction.SetRGBProfile(Named("AdobeRGB1998.icc"));
        m_correction.SetCMYKProfile(Named("Generic CMYK Profile.icm"));
        m_correction.SetGrayProfile(Named("Generic Gray Profile.icm"));
        m_image.UpdateColorWorld();
    }
    ~OutputFileTest() override {
        ReleaseStreamFactory();
        unsetenv("XDG_DATA_HOME");
        unsetenv("XDG_CONFIG_HOME");
        CFileSpec::SetPathSeparator(':');
        ResetApplicationStandIn();
    }

    static CFileSpec Named(const std::string& name) {
        CFileSpec profile;
        profile.SetName(name);
        return profile;
    }

    // A failed ASSERT leaves this method only, and the calling test goes on.
    void SaveImage(const std::string& name) {
        CFileSpec file = Named(name);
        file.SetPath(std::string(m_folder.Program("images\\").String()));
        ASSERT_EQ(m_image.SaveProcessedImage(*gStreamFactory->MakeNewFile(file)), ScanStatus::kFinished);
        // Texts follow when the picture is there.
        const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(file);
        CImageFileDirectory directory(stream.get(), true);
        ASSERT_TRUE(directory.IsValid());
        CIPTCHandler texts;
        texts.AddTag(CTagIPTC(2, CTagIPTC::kCaption, kCaption));
        texts.AddTag(CTagIPTC(2, CTagIPTC::kKeywords, "sea"));
        texts.AddTag(CTagIPTC(2, CTagIPTC::kKeywords, "sky"));
        // Write puts the texts into the directory in memory, and WriteAll then brings the
        // directory into the file. One caption and two keywords make the three lines for a file
        // that exiv2 has to print.
        EXPECT_EQ(texts.Write(directory), 0);
        EXPECT_TRUE(directory.WriteAll());
    }

    // The colours of the output, in the order of the scan.
    std::vector<Bytes> GetExpectedPixels(OutputMode mode) const;

    TemporaryFolder m_folder;
    std::unique_ptr<CICMColorManager> m_colors;
    ScriptedScanner* m_scanner;
    CImageCorrection m_correction;
    CImageDescription m_description;
    // Has pointers to the colour manager, the correction and the description. It is declared after
    // them, so it is destroyed first.
    CImageDataPC m_image{std::make_unique<CProgress>()};
};

// Widens a level of 14 bits to 16, for example 16020 to 64080. The bytes are in the machine's
// order, which is also how the TIFF library hands out samples, whatever the order in the file.
void AppendWord(Bytes& pixel, std::uint16_t level) {
    const auto word = static_cast<std::uint16_t>(level << 2);
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&word);
    pixel.insert(pixel.end(), bytes, bytes + 2);
}

// Sends each pixel of the scan singly through the colour manager, row by row, so that pixel (x, y)
// is at y * kWidth + x. Mirroring and turning are left to FindPlace. The colour manager must have
// the same profiles as for the save that is compared.
std::vector<Bytes> OutputFileTest::GetExpectedPixels(OutputMode mode) const {
    std::vector<Bytes> pixels;
    for (std::int32_t y = 0; y < kHeight; ++y) {
        for (std::int32_t x = 0; x < kWidth; ++x) {
            std::array<std::uint16_t, 3> levels;
            for (std::int32_t channel = 0; channel < 3; ++channel) {
                levels[channel] = m_scanner->picture(x, y, channel);
            }
            Bytes& pixel = pixels.emplace_back();
            if (mode == kModeCMYK) {
                pixel.resize(4);
                // The inks come out as four finished bytes, so the shifting of levels below is
                // skipped.
                m_colors->RGBToCMYK(kSourceDestination, levels.data(), pixel.data(), 1);
                continue;
            }
            const bool isColor = mode == kModeRGB || mode == kModeRGB16;
            if (isColor) {
                m_colors->RGBToRGB(kSourceDestination, levels.data(), 1, kOutRGB);
            } else {
                // Works in place, and from here on only levels[0] counts.
                m_colors->RGBToGray(levels.data(), levels.data(), 1);
                // Line art has no output profile; its threshold applies to the grey level before
                // any such conversion.
                if (mode != kModeLineArt) m_colors->GrayToGray(levels.data(), 1);
            }
            for (std::int32_t channel = 0; channel < (isColor ? 3 : 1); ++channel) {
                if (mode == kModeRGB16 || mode == kModeGray16) {
                    AppendWord(pixel, levels[channel]);
                } else {
                    // From 14 bits to 8: 16020 becomes 250.
                    pixel.push_back(static_cast<std::uint8_t>(levels[channel] >> 6));
                }
            }
            // A level of 128 is still 0, and 129 is the first to give 1.
            if (mode == kModeLineArt) pixel = {static_cast<std::uint8_t>(pixel[0] > 128)};
        }
    }
    return pixels;
}

// A file as the common TIFF library reads it.
struct ReadFile {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    // One entry for each pixel, row by row, with its bytes as read. Line art has one byte of 0 or
    // 1, the form that GetExpectedPixels gives, too.
    std::vector<Bytes> pixels;
    std::string profile;
    float resolution = 0;
};

// Turns a warning of the library into a failure of the running test, unless it is the expected
// one.
void CheckWarning(const char*, const char* format, va_list arguments) {
    std::array<char, 1000> text;
    std::vsnprintf(text.data(), text.size(), format, arguments);
    EXPECT_TRUE(IsExpectedWarning(text.data())) << text.data();
}

ReadFile ReadWithLibrary(const std::string& path) {
    ReadFile file;
    TIFFSetWarningHandler(CheckWarning);
    TIFF* const tiff = TIFFOpen(path.c_str(), "r");
    // The width stays 0, which the size check of the first test reports.
    if (!tiff) return file;
    std::uint16_t samples = 0;
    std::uint16_t bits = 0;
    TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &file.width);
    TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &file.height);
    TIFFGetField(tiff, TIFFTAG_SAMPLESPERPIXEL, &samples);
    TIFFGetField(tiff, TIFFTAG_BITSPERSAMPLE, &bits);
    TIFFGetField(tiff, TIFFTAG_XRESOLUTION, &file.resolution);
    std::uint32_t profileSize = 0;
    const char* profile = nullptr;
    // The profile's memory belongs to the open TIFF, so it is copied before TIFFClose. Without the
    // tag the string stays empty, which is what the tests compare with for line art.
    if (TIFFGetField(tiff, TIFFTAG_ICCPROFILE, &profileSize, &profile))
        file.profile.assign(profile, profileSize);

    Bytes row(TIFFScanlineSize(tiff));
    // 6 for three samples of 16 bits, 4 for CMYK. For line art it is 0, hence the branch of its
    // own below.
    const std::size_t pixelBytes = samples * bits / 8;
    for (std::uint32_t y = 0; y < file.height; ++y) {
        EXPECT_EQ(TIFFReadScanline(tiff, row.data(), y), 1);
        for (std::uint32_t x = 0; x < file.width; ++x) {
            if (bits == 1) {
                // The leftmost pixel is in the highest bit: pixel 10 is in byte 1, shifted right
                // by 5.
                file.pixels.push_back({static_cast<std::uint8_t>(row[x / 8] >> (7 - x % 8) & 1)});
            } else {
                const std::uint8_t* const pixel = row.data() + x * pixelBytes;
                file.pixels.emplace_back(pixel, pixel + pixelBytes);
            }
        }
    }
    TIFFClose(tiff);
    return file;
}

// Where a pixel of the scan is in the file: mirrored first, then turned clockwise.
std::size_t FindPlace(std::int32_t x, std::int32_t y, bool mirror, std::int32_t rotation) {
    // Must come before the turn, as the formulas below take x in the mirrored scan.
    if (mirror) x = kWidth - 1 - x;
    switch (rotation) {
        case 90:
            // Sideways, a row of the file is kHeight long. The scan's first pixel goes to place
            // 22, the right end of the first row.
            return x * kHeight + (kHeight - 1 - y);
        case 180:
            return (kHeight - 1 - y) * kWidth + (kWidth - 1 - x);
        case 270:
            // The scan's first pixel goes to 36 * 23 = 828, the start of the last row.
            return (kWidth - 1 - x) * kHeight + y;
        default:
            return y * kWidth + x;
    }
}

// Saves six types in four rotations, mirrored and not, which makes 48 files. Each is compared with
// the scan pixel by pixel, and then other programs go over all of them at once.
TEST_F(OutputFileTest, HasTheScannersPixelsInEveryTypeAndPosition) {
    std::vector<std::string> descriptions;
    for (const OutputType& type : kOutputTypes) {
        m_correction.SetMode(type.mode);
        // Position does not change colours, so one set serves all eight files of a type.
        const std::vector<Bytes> expected = GetExpectedPixels(type.mode);
        for (const std::int16_t rotation : {0, 90, 180, 270}) {
            for (const bool mirror : {false, true}) {
                m_description.SetRotation(rotation);
                m_description.SetMirror(mirror);
                const std::string name =
                    std::string(type.name) + "-" + std::to_string(rotation) + (mirror ? "m.tif" : ".tif");
                // The line that identify has to print for this file, such as "rgb16-90m.tif 16
                // sRGB".
                descriptions.push_back(name + " " + type.kind);
                SCOPED_TRACE(name);
                SaveImage(name);
                const ReadFile file = ReadWithLibrary(m_folder.Host("images/" + name));
                const bool isSideways = rotation % 180 != 0;
                ASSERT_EQ(file.width, isSideways ? kHeight : kWidth);
                ASSERT_EQ(file.height, isSideways ? kWidth : kHeight);
                EXPECT_EQ(file.resolution, 300);
                EXPECT_EQ(file.profile,
                          type.profile ? m_folder.Read(std::string("data/icc/") + type.profile) : "");
                for (std::int32_t y = 0; y < kHeight; ++y) {
                    for (std::int32_t x = 0; x < kWidth; ++x) {
                        ASSERT_EQ(file.pixels[FindPlace(x, y, mirror, rotation)], expected[y * kWidth + x])
                            << x << ' ' << y;
                    }
                }
            }
        }
    }

    // The shell expands the star, so the path must stay without quotes.
    const std::string files = m_folder.Host("images/*.tif");
    EXPECT_THAT(RunCommand("identify -format '%f %z %[colorspace]\\n' " + files),
                UnorderedElementsAreArray(descriptions));
    EXPECT_THAT(RunCommand("tiffinfo " + files), Each(Not(HasSubstr("Warning"))));
    const std::vector<std::string> texts = RunCommand("exiv2 -P v -g Caption -g Keywords " + files);
    // Three texts in each of 48 files give 144 lines.
    EXPECT_EQ(texts.size(), 3 * descriptions.size());
    EXPECT_EQ(std::ranges::count_if(texts, [](const std::string& line) { return line.ends_with(kCaption); }),
              std::ssize(descriptions));
}

// A file's pixels as another program shows them that knows the embedded profile.
std::vector<ColorRecord> ShowPixels(const ReadFile& file, const OutputType& type) {
    std::vector<ColorRecord> colors;
    for (const Bytes& pixel : file.pixels) {
        ColorRecord& color = colors.emplace_back();
        const bool isDeep = type.mode == kModeRGB16 || type.mode == kModeGray16;
        for (std::size_t i = 0; i < pixel.size() / (isDeep ? 2 : 1); ++i) {
            if (isDeep) {
                // The bytes of a pixel need not be aligned for a word, so they are copied.
                std::memcpy(&color.words[i], &pixel[2 * i], 2);
            } else {
                // 257 spreads a byte over the whole word, as 255 * 257 = 65535. Line art has only
                // 0 and 1, which become 0 and 65535.
                color.words[i] = static_cast<std::uint16_t>(pixel[i] * (type.profile ? 257 : 65535));
            }
        }
        // No transform follows for these, so the grey has to stand in all three channels already.
        if (!type.profile) color.words[1] = color.words[2] = color.words[0];
    }
    if (!type.profile) return colors;
    const auto own = CColorProfile::Open(ShippedProfile(type.profile));
    const auto screen = CColorProfile::Open(ShippedProfile("sRGB Profile.icc"));
    const CColorProfile* const way[] = {own.get(), screen.get()};
    const std::uint32_t intents[] = {kRelativeColorimetric};
    const auto transform = CColorTransform::Create(way, intents, TransformUse::SingleColors);
    // Translates in place: each record is read in the profile's own colour type and overwritten
    // with RGB.
    transform->Translate(colors, transform->GetInputType(), colors.data(), ColorType::RGB);
    return colors;
}

// Scans the preview once, then for each type saves a file and renders the view again with the same
// settings. The file's pixels, taken through their embedded profile to sRGB, must be close to
// those on the view.
TEST_F(OutputFileTest, LooksLikeThePreview) {
    m_description.SetRotation(90);
    m_description.SetMirror(true);
    m_image.CreatePreviewBuffer();
    const CScanSpec spec = m_image.MakePreviewScanSpec();
    // The view is turned, too.
    const auto width = static_cast<std::int32_t>(spec.GetHeight());
    const auto height = static_cast<std::int32_t>(spec.GetWidth());
    std::vector<std::uint32_t> view(spec.GetPixelCount());
    auto* const bits = reinterpret_cast<std::uint8_t*>(view.data());
    ASSERT_EQ(m_image.ScanPreview({bits, width * 4, height, width}, {}), ScanStatus::kFinished);
    std::vector<OutputType> types(std::begin(kOutputTypes), std::end(kOutputTypes));
    // CMYK mode with JPEG switched on: the file is expected in RGB, but with the look of the
    // print. The names matter, as the loop switches JPEG on for those that start with "print".
    types.push_back({"print", kModeCMYK, "8 sRGB", "AdobeRGB1998.icc"});
    // Like an opened TIFF, which has no output profile.
    types.push_back({"print in its own colours", kModeCMYK, "8 sRGB", "sRGB Profile.icc"});
    for (const OutputType& type : types) {
        SCOPED_TRACE(type.name);
        m_correction.SetMode(type.mode);
        m_image.SetMakesJpeg(std::string_view(type.name).starts_with("print"));
        // Nothing sets the RGB profile again afterwards, so this type has to remain the last.
        if (&type == &types.back()) {
            m_correction.SetRGBProfile(CFileSpec());
            m_image.UpdateColorWorld();
        }
        const std::string name = std::string(type.name) + ".tif";
        SaveImage(name);
        const ReadFile file = ReadWithLibrary(m_folder.Host("images/" + name));
        EXPECT_EQ(file.profile, type.profile ? m_folder.Read(std::string("data/icc/") + type.profile) : "");
        const std::vector<ColorRecord> colors = ShowPixels(file, type);
        ASSERT_TRUE(m_image.RenderPreview(bits, width * 4, false));
        for (std::size_t i = 0; i < colors.size(); ++i) {
            // Finds the view's pixel under the middle of a file's pixel, as the two sizes may
            // differ. With 23 pixels on 230, pixel 0 gives 230 / 46 = 5, the middle of its ten.
            const auto place = [](std::size_t pixel, std::size_t size, std::size_t viewSize) {
                return (2 * pixel + 1) * viewSize / (2 * size);
            };
            const std::size_t x = place(i % file.width, file.width, width);
            const std::size_t y = place(i / file.width, file.height, view.size() / width);
            const std::uint32_t shown = view[y * width + x];
            for (std::int32_t channel = 0; channel < 3; ++channel) {
                // Red is in bits 16 to 23 of the view, then green, then blue. The file's words are
                // cut to 8 bits, and 3 levels of difference are allowed.
                ASSERT_NEAR(shown >> (16 - 8 * channel) & 0xFF, colors[i].words[channel] >> 8, 3)
                    << x << ' ' << y << ' ' << channel;
            }
        }
    }
}

TEST_F(OutputFileTest, AProfileThatChangesBetweenTwoSavesCountsForTheSecond) {
    const std::string folder = "data/icc/";
    const std::string output = "AdobeRGB1998.icc";
    const std::string input = m_folder.Read(folder + "sRGB Profile.icc");
    // Checks the embedded profile and the pixels against the colour manager's present state, and
    // returns the pixels so that two saves can be compared.
    const auto save = [&](const std::string& profile) {
        SaveImage("a.tif");
        const ReadFile file = ReadWithLibrary(m_folder.Host("images/a.tif"));
        EXPECT_EQ(file.profile, profile);
        EXPECT_EQ(file.pixels, GetExpectedPixels(kModeRGB));
        return file.pixels;
    };
    const std::vector<Bytes> wide = save(m_folder.Read(folder + output));
    // The chosen name stays the same and only the file's content changes. No UpdateColorWorld
    // follows, so the save itself has to notice.
    m_folder.Write(folder + output, input);
    EXPECT_NE(save(input), wide);
    // Without it the pixels keep the colours of the scan.
    std::filesystem::remove(m_folder.Host(folder + output));
    EXPECT_NE(save(input), wide);

    // What a plain formula gives is no print.
    m_correction.SetMode(kModeCMYK);
    std::filesystem::remove(m_folder.Host("data/icc/Generic CMYK Profile.icm"));
    CFileSpec print = Named("print.tif");
    print.SetPath(std::string(m_folder.Program("images\\").String()));
    // Does not go through SaveImage, which insists on success. The refused save must not leave a
    // file behind either.
    EXPECT_EQ(m_image.SaveProcessedImage(*gStreamFactory->MakeNewFile(print)), ScanStatus::kNoInkProfile);
    EXPECT_FALSE(m_folder.Has("images/print.tif"));
}

}  // namespace
