// Asks for a file to open, a name to save under, or a folder, with the desktop's own dialog. Paths have the
// program's form, C:\folder\name.
#pragma once

#include <functional>
#include <vector>

#include "platform/base/string.h"
#include "platform/window/messages/message.h"
#include "platform/window/window_constants.h"

constexpr UINT OFN_READONLY = 0x1;
constexpr UINT OFN_OVERWRITEPROMPT = 0x2;
constexpr UINT OFN_HIDEREADONLY = 0x4;
constexpr UINT OFN_ENABLEHOOK = 0x20;
constexpr UINT OFN_ALLOWMULTISELECT = 0x200;
constexpr UINT OFN_PATHMUSTEXIST = 0x800;
constexpr UINT OFN_FILEMUSTEXIST = 0x1000;
constexpr UINT OFN_EXPLORER = 0x80000;
constexpr UINT OFN_ENABLEINCLUDENOTIFY = 0x400000;
constexpr UINT OFN_ENABLESIZING = 0x800000;

class CFileDialog {
public:
    // The filter has the form "TIFF files (*.tif)|*.tif|All files (*.*)|*.*||". The default extension, with
    // or without its point, is appended to a name that has none.
    explicit CFileDialog(bool open, const char* defaultExtension = nullptr, const char* fileName = nullptr,
                         UINT flags = OFN_HIDEREADONLY | OFN_OVERWRITEPROMPT, const char* filter = nullptr,
                         CWnd* parent = nullptr);
    virtual ~CFileDialog() = default;

    virtual int DoModal();  // IDOK or IDCANCEL

    // After IDOK
    CString GetPathName() const { return m_paths.empty() ? CString() : m_paths.front(); }
    CString GetFolderPath() const;  // without the last separator
    CString GetFileName() const;    // with its extension
    CString GetFileTitle() const;   // without it
    CString GetFileExt() const;     // without the point
    // What the user typed or chose as the name, before anything was added to it.
    CString GetTypedName() const { return m_typedName; }
    int GetFilterIndex() const { return m_filterIndex; }  // counts from 1

    struct Filter {
        CString name;
        CString patterns;  // "*.tif;*.tiff"
    };
    bool m_open;
    bool m_chooseFolder = false;  // folders in place of files
    CString m_title;
    CString m_initialFolder;
    CString m_defaultExtension;
    CString m_fileName;
    std::vector<Filter> m_filters;
    int m_filterIndex = 1;
    UINT m_flags;
    CWnd* m_parent;
    // Besides the names of files that exist: whether somebody is about to write one there. May be empty.
    std::function<bool(const CString& path)> m_isPromised;

protected:
    std::vector<CString> m_paths;
    CString m_typedName;

    friend class FileDialogAnswers;
};

// While one lives, a dialog that the user ends stays open, and grey: whoever has called it couldn't go on
// yet.
class CFileDialogHold {
public:
    CFileDialogHold() { ++s_holds; }
    ~CFileDialogHold();
    CFileDialogHold(const CFileDialogHold&) = delete;
    CFileDialogHold& operator=(const CFileDialogHold&) = delete;
    static bool IsHeld() { return s_holds > 0; }

private:
    static inline int s_holds = 0;
};

// Answers file and folder dialogs while it lives, in place of the user: with paths in the program's form,
// none for Cancel.
class FileDialogAnswers {
public:
    using Answer = std::function<std::vector<CString>(const CFileDialog&)>;
    explicit FileDialogAnswers(Answer answer);
    ~FileDialogAnswers();
    FileDialogAnswers(const FileDialogAnswers&) = delete;
    FileDialogAnswers& operator=(const FileDialogAnswers&) = delete;

private:
    Answer m_former;
};
