#include <gmock/gmock.h>

#include "engine/foundation/application/window_state.h"
#include "engine/foundation/archives/xml_key_coder.h"
#include "engine/foundation/geometry/xpoint.h"
#include "engine/foundation/geometry/xrect.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/time/date_time.h"

namespace {

CFileSpec MakeSpec(const char* path, const char* name, std::int32_t parID = 0) {
    CFileSpec spec(name, 0, parID, false, 0, 0);
    spec.SetPath(path);
    return spec;
}

class FileSpec : public testing::Test {
protected:
    FileSpec() { CFileSpec::SetPathSeparator('\\'); }
    ~FileSpec() override { CFileSpec::SetPathSeparator(':'); }
};

TEST_F(FileSpec, JoinsPathAndName) {
    EXPECT_EQ(MakeSpec("C:\\Scans", "a.tif").GetFullPath(), "C:\\Scans\\a.tif");
    EXPECT_EQ(MakeSpec("C:\\Scans\\", "a.tif").GetFullPath(), "C:\\Scans\\a.tif");
    EXPECT_EQ(MakeSpec("", "a.tif").GetFullPath(), "a.tif");
}

TEST_F(FileSpec, AppendsComponents) {
    CFileSpec spec;
    spec.AppendToName("Data");
    EXPECT_EQ(spec.GetName(), "Data");
    spec.AppendToName("");
    spec.AppendToName("Firmware");
    EXPECT_EQ(spec.GetName(), "Data\\Firmware");

    CFileSpec::SetPathSeparator(':');
    CFileSpec classic;
    classic.AppendToName("Firmware");
    EXPECT_EQ(classic.GetName(), ":Firmware");
    EXPECT_EQ(classic.GetDisplayName(false), "Firmware");
}

TEST_F(FileSpec, ShowsNamesWithoutShortExtensions) {
    EXPECT_EQ(MakeSpec("", "Image.tif").GetDisplayName(false), "Image");
    EXPECT_EQ(MakeSpec("", "Image.tif").GetDisplayName(true), "Image.tif");
    EXPECT_EQ(MakeSpec("", "ab.c").GetDisplayName(false), "ab.c");
    EXPECT_EQ(MakeSpec("", "Archive.jpeg").GetDisplayName(false), "Archive.jpeg");
}

TEST_F(FileSpec, ComparesWhatItNames) {
    EXPECT_TRUE(MakeSpec("C:\\Scans", "Image.tif").IsEqual(MakeSpec("C:\\Scans", "Image.tif")));
    EXPECT_FALSE(MakeSpec("C:\\Scans", "Image.tif").IsEqual(MakeSpec("C:\\Scans", "image.tif")));
    EXPECT_FALSE(MakeSpec("C:\\Scans", "Image.tif").IsEqual(MakeSpec("C:\\scans", "Image.tif")));
    EXPECT_FALSE(MakeSpec("C:\\Scans", "Image.tif", 1).IsEqual(MakeSpec("C:\\Scans", "Image.tif")));
    EXPECT_TRUE(MakeSpec("C:\\A", "b.tif").IsLess(MakeSpec("C:\\B", "a.tif")));
    EXPECT_FALSE(MakeSpec("C:\\B", "a.tif").IsLess(MakeSpec("C:\\A", "b.tif")));
    EXPECT_TRUE(MakeSpec("C:\\A", "a", -1).IsLess(MakeSpec("C:\\A", "a", 0)));
}

// Folders with Japanese names may be as deep as others.
TEST_F(FileSpec, CutsLongTextsByCharacters) {
    const std::string sea = "\xE6\xB5\xB7";
    std::string path;
    for (std::int32_t i = 0; i < 259; ++i) {
        path += sea;
    }
    CFileSpec spec;
    spec.SetPath(path + sea);
    EXPECT_EQ(spec.GetPath(), path);
    spec.SetName(std::string(254, 'x') + "\xC3\xA9y");
    EXPECT_EQ(spec.GetName(), std::string(254, 'x') + "\xC3\xA9");
}

TEST_F(FileSpec, KnowsTheNamesOfTemporaryFiles) {
    for (const char* name : {"*temp*", "*tempinc*"})
        EXPECT_TRUE(MakeSpec("", name).IsTempFile());
    for (const char* name : {"temp", "*TEMP*", ""})
        EXPECT_FALSE(MakeSpec("", name).IsTempFile());
}

TEST_F(FileSpec, KeepsItsFieldsInAnArchive) {
    CFileSpec spec("a.tif", -3, 70000, true, 0xFEDCBA98, 0x54494646);
    spec.SetPath("C:\\Scans & <more>");
    CXmlKeyCoder coder;
    coder.WriteObject("File", &spec);
    CFileSpec read;
    coder.ReadObject("file", &read);
    EXPECT_TRUE(read.IsEqual(spec));
    EXPECT_TRUE(read.IsReadOnly());
    EXPECT_EQ(read.GetCreator(), 0xFEDCBA98);
    EXPECT_EQ(read.GetType(), 0x54494646U);
    EXPECT_EQ(read.GetReadVersion(), 1);
}

TEST(DateTime, ComparesDateBeforeTime) {
    const CDateTime lastSecond(2004, 12, 31, 23, 59, 59);
    const CDateTime newYear(2005, 1, 1, 0, 0, 0);
    EXPECT_TRUE(lastSecond.IsLess(newYear));
    EXPECT_FALSE(newYear.IsLess(lastSecond));
    EXPECT_FALSE(newYear.IsLess(newYear));
}

TEST(XRect, RoundsHalvesAwayFromZeroWhenScaled) {
    const CXRect rect(0, 0, 10, 10);
    EXPECT_TRUE(rect.Scaled(0.25).IsEqual(CXRect(0, 0, 3, 3)));
    EXPECT_TRUE(rect.Scaled(-0.25).IsEqual(CXRect(0, 0, -3, -3)));
    EXPECT_TRUE(rect.Divided(4).IsEqual(CXRect(0, 0, 3, 3)));
}

TEST(XRect, GrowsEvenlyAndStaysInItsBounds) {
    CXRect rect(2, 0, 4, 5);
    rect.GrowAndClip(10, 0, 0, 0, 100, 100);
    EXPECT_TRUE(rect.IsEqual(CXRect(0, 0, 8, 5)));
}

TEST(WindowState, KeepsPlaceAndOpenFlagInAnArchive) {
    CWindowState state;
    state.Set(-5, 6, 700, 800);
    state.m_open = true;
    CXmlKeyCoder coder;
    coder.WriteObject("Window", &state);
    CWindowState read;
    coder.ReadObject("Window", &read);
    EXPECT_TRUE(read.IsEqual(state));
    EXPECT_TRUE(read.m_open);
}

}  // namespace
