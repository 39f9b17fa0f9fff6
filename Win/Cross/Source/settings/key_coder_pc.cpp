/*
 * Reads a keyed archive from an XML file or writes one to it, with the text held in m_document in
 * between. For writing, the constructor opens m_output and starts an empty property list, the
 * caller adds its keys, and the destructor saves. An archive with an empty path opens no file and
 * is only a place to build text, until WriteToFile gives it a destination.
 */
#include "Win/Cross/Source/settings/key_coder_pc.h"

#include <exception>

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/files/whole_file.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/file_system.h"
#include "platform/window/desktop.h"

namespace {

constexpr char kSourceFile[] = "Win\\Cross\\Source\\UKeyCoderPC";

CString BackupPath(const CString& path) {
    return path + "-TEMP.xml";
}

void ShowFailure(const char* format, const CString& path) {
    CString text;
    text.Format(format, path);
    ShowErrorMessage(text);
}

}  // namespace

CKeyCoderPC::CKeyCoderPC(const CString& path, Mode mode)
    : m_path(path), m_exceptionCount(std::uncaught_exceptions()) {
    if (mode == Mode::Read) {
        if (!Load()) ShowFailure("Loading XML file m_sXMLFilePath:%s failed!", m_path);
    } else if (!m_path.IsEmpty()) {
        PrepareSave();
        if (!m_output.IsOpen()) ShowFailure("Saving XML file m_sXMLFilePath:%s failed!", m_path);
    }
}

CKeyCoderPC::~CKeyCoderPC() {
    // A record that threw while it was written has left half an archive behind.
    const bool isComplete = std::uncaught_exceptions() == m_exceptionCount;
    if (m_output.IsOpen() && isComplete) Save();
}

void CKeyCoderPC::SetXmlLog(bool on) {
    const LogWriter writer = [](const std::string& line) { AppendToNamedLog("xmllog.txt", line.c_str()); };
    SetLogWriter(on ? writer : nullptr);
}

bool CKeyCoderPC::Load() try {
    // Emptied first, so that a failed load leaves nothing of an earlier document.
    m_document = CXMarkup();
    CFile file;
    if (m_path.IsEmpty()) return false;
    if (!file.Open(m_path, CFile::modeRead | CFile::shareDenyNone)) {
        ShowInfoMessage("unable to open xml file", "XML parser error");
        return false;
    }
    const CWaitCursor waitCursor;
    const std::string bytes = ReadWholeFile(file);
    std::string text = CXMarkup::DecodeText(bytes);
    // Far fewer characters than bytes hint at binary data: 1000 bytes bring the message when the
    // text has 479 or fewer, since 479 + 20 is below 500. It is only a hint to the user; SetDoc
    // still decides the result.
    if (text.size() + 20 < bytes.size() / 2) {
        ShowInfoMessage("Error converting file to string (may contain binary data)", "XML Parser Error");
    }
    return m_document.SetDoc(std::move(text));
} catch (...) {
    ReportCurrentException(kSourceFile, __LINE__);
    return false;
}

// What stands before the property list of the old file, such as an XML declaration, stays.
void CKeyCoderPC::PrepareSave() try {
    std::string prologue;
    m_output.Open(m_path);
    if (m_output.IsOpen() && FileOrFolderExists(m_path)) {
        CopyFile(m_path, BackupPath(m_path), false);
        Load();
        // Taken out before StartPropertyList begins the new document.
        prologue = m_document.GetPrologue();
    }
    m_document.StartPropertyList(std::move(prologue));
} catch (...) {
    ReportCurrentException(kSourceFile, __LINE__);
}

void CKeyCoderPC::Save() try {
    const std::string& text = m_document.GetDoc();
    m_output.Write(text.data(), text.size());
    m_output.Commit();
    // Comes after the commit, so the backup is still there when writing throws.
    DeleteFile(BackupPath(m_path));
} catch (...) {
    ReportCurrentException(kSourceFile, __LINE__);
}

bool CKeyCoderPC::WriteToFile(const CString& path) try {
    if (!m_document.HasRoot()) return false;
    CSafeFile file(path);
    const std::string& text = m_document.GetDoc();
    file.Write(text.data(), text.size());
    file.Commit();
    // Must come before m_path changes, as the backup belongs to the old path. Closing m_output
    // then keeps the destructor from saving again.
    if (m_output.IsOpen()) DeleteFile(BackupPath(m_path));
    m_output.Close();
    m_path = path;
    return true;
} catch (...) {
    ReportCurrentException(kSourceFile, __LINE__);
    return false;
}
