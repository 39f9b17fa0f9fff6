/*
 * Checks a job that maps output files to their sources, writes a job.inf into its folder and
 * deletes the sources on request. A MemoryStreamFactory stands in for the disk, so the tests look
 * up files and their bytes in its map by full path. AddFile comes first; SetDone and RemoveFile
 * then name an output, not a source.
 */
#include "engine/rawfiles/export/export_job.h"

#include <gtest/gtest.h>

#include "tests/support/engine/memory_stream_factory.h"

namespace {

CFileSpec MakeSpec(const std::string& name) {
    CFileSpec spec;
    spec.SetPath("C:\\Jobs");
    spec.SetName(name);
    return spec;
}

class ExportJobTest : public testing::Test {
protected:
    // The keys of the factory's map contain backslashes, so the static separator must not depend
    // on the platform.
    ExportJobTest() { CFileSpec::SetPathSeparator('\\'); }

    std::string GetJobFile() {
        const auto file = m_factory.files.find("C:\\Jobs\\42\\job.inf");
        if (file == m_factory.files.end()) return "(none)";
        const std::vector<std::uint8_t>& bytes = file->second->GetBytes();
        return std::string(bytes.begin(), bytes.end());
    }

    MemoryStreamFactory m_factory;
    CExportJob m_job{42, MakeSpec("42"), true, "C17", "A1"};
};

TEST_F(ExportJobTest, DescribesTheJob) {
    m_job.AddFile(MakeSpec("1.qvx"), MakeSpec("b.tif"));
    m_job.AddFile(MakeSpec("2.qvx"), MakeSpec("a.tif"));
    m_job.AddFile(MakeSpec("3.qvx"), MakeSpec("b.tif"));
    // b.tif was added twice and keeps its last source; a.tif stands before it at index 0.
    EXPECT_EQ(m_job.GetSourceFile(1)->GetName(), "3.qvx");
    EXPECT_EQ(m_job.GetSourceFile(2), nullptr);

    m_job.SetDone(MakeSpec("a.tif"));
    m_job.SetDone(MakeSpec("unknown.tif"));
    EXPECT_FALSE(m_job.AllDone());
    m_job.SetDone(MakeSpec("b.tif"));
    EXPECT_TRUE(m_job.AllDone());

    // The old file is longer than the new text, so bytes left over from it would show.
    m_factory.files["C:\\Jobs\\42\\job.inf"] =
        std::make_shared<CStreamMemory>(std::vector<std::uint8_t>(1000, 'x'));
    EXPECT_TRUE(m_job.WriteJobFile());
    EXPECT_EQ(GetJobFile(), "CustomerID = C17\r\nCode = A1\r\nSort = 000042\r\na.tif:1:X\r\nb.tif:1:X\r\n");
}

TEST_F(ExportJobTest, WritesLongTextsAndAnyNumber) {
    const std::string customer(400, 'c');
    const CExportJob job(-5, MakeSpec("42"), false, customer, "");
    // A job without outputs has nothing left to do.
    EXPECT_TRUE(job.AllDone());
    EXPECT_TRUE(job.WriteJobFile());
    // The sign counts among the six characters of the number.
    EXPECT_EQ(GetJobFile(), "CustomerID = " + customer + "\r\nCode = \r\nSort = -00005\r\n");
}

TEST_F(ExportJobTest, SaysWhenThereIsNoJobFile) {
    m_factory.lockedFile = "C:\\Jobs\\42\\job.inf";
    EXPECT_FALSE(m_job.WriteJobFile());
    EXPECT_EQ(GetJobFile(), "(none)");
}

TEST_F(ExportJobTest, DeletesSourcesOnlyWhenAsked) {
    m_factory.OpenFileStream(MakeSpec("1.qvx"));
    m_job.AddFile(MakeSpec("1.qvx"), MakeSpec("b.tif"));
    m_job.SetDeleteSources(false);
    m_job.DeleteSources();
    EXPECT_EQ(m_factory.files.size(), 1u);
    m_job.SetDeleteSources(true);
    m_job.DeleteSources();
    EXPECT_TRUE(m_factory.files.empty());
}

TEST_F(ExportJobTest, KeepsASourceOfWhichOneOutputFailed) {
    m_factory.OpenFileStream(MakeSpec("1.qvx"));
    m_job.AddFile(MakeSpec("1.qvx"), MakeSpec("a.tif"));
    m_job.AddFile(MakeSpec("1.qvx"), MakeSpec("b.tif"));
    // The output a.tif failed, so the source must stay although b.tif was made from it too.
    m_job.RemoveFile(MakeSpec("a.tif"));
    m_job.SetDeleteSources(true);
    m_job.DeleteSources();
    EXPECT_EQ(m_factory.files.size(), 1u);
}

}  // namespace
