#pragma once

#include "engine/foundation/archives/xml_key_coder.h"
#include "platform/base/file.h"
#include "platform/base/string.h"

// A keyed archive in a file. An archive for writing saves itself when it is destroyed, unless an exception is
// on its way then; until the new text is complete on the disk the old file stays as it is. What goes wrong is
// shown to the user.
class CKeyCoderPC : public CXmlKeyCoder {
public:
    enum class Mode { Read, Write };

    CKeyCoderPC(const CString& path, Mode mode);
    ~CKeyCoderPC() override;

    // Writes what the archive holds, once and for all: it doesn't save itself any more.
    bool WriteToFile(const CString& path);
    const std::string& GetText() { return m_document.GetDoc(); }

    // Logs every key in "xmllog.txt".
    static void SetXmlLog(bool on);

private:
    bool Load();
    void PrepareSave();
    void Save();

    CString m_path;
    // Open while there is something to be saved.
    CSafeFile m_output;
    int m_exceptionCount;
};
