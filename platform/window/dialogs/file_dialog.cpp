#include "platform/window/dialogs/file_dialog.h"

#include <QAbstractItemView>
#include <QCompleter>
#include <QFileDialog>
#include <QFileSystemModel>
#include <QHeaderView>
#include <QLineEdit>
#include <QTreeView>

#include "platform/base/path.h"
#include "platform/window/application.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

namespace {

FileDialogAnswers::Answer& TestAnswer() {
    static FileDialogAnswers::Answer answer;
    return answer;
}

// Pairs of a name and its patterns, with "|" between all of them.
std::vector<CFileDialog::Filter> ReadFilters(const char* text) {
    std::vector<CFileDialog::Filter> filters;
    const QStringList parts = ToQString(text ? text : "").split(u'|');
    for (qsizetype i = 0; i + 1 < parts.size() && !parts[i].isEmpty(); i += 2)
        filters.push_back({FromQString(parts[i]), FromQString(parts[i + 1])});
    return filters;
}

// The desktop finds names in both letter cases, and adds the patterns to the name by itself.
QString ToQtFilter(const CFileDialog::Filter& filter) {
    const QString name = ToQString(filter.name.String()).section(u'(', 0, 0).trimmed();
    QStringList patterns;
    for (const QString& pattern : ToQString(filter.patterns.String()).split(u';', Qt::SkipEmptyParts)) {
        const QString trimmed = pattern.trimmed();
        if (trimmed == u"*.*") {
            patterns += QStringLiteral("*");
            continue;
        }
        patterns += trimmed;
        if (trimmed.toUpper() != trimmed) patterns += trimmed.toUpper();
    }
    return QStringLiteral("%1 (%2)").arg(name, patterns.join(u' '));
}

// That of its first pattern; empty for all files.
QString GetExtensionOf(const CFileDialog::Filter& filter) {
    const QString extension =
        ToQString(filter.patterns.String()).section(u';', 0, 0).section(u'.', 1).trimmed();
    return extension.contains(u'*') ? QString() : extension;
}

QWidget* FindOwnerWidget(CWnd* owner) {
    if (!owner) owner = CWnd::GetActiveWindow();
    if (!owner) owner = AfxGetMainWnd();
    QWidget* widget = NativeWindow::WidgetOf(owner);
    return widget ? widget->window() : nullptr;
}

// Qt's own dialog, which stands in where the desktop has none, cuts sizes and dates short.
void FitColumns(QFileDialog& dialog) {
    const auto* list = dialog.findChild<QTreeView*>(QStringLiteral("treeView"));
    if (!list) return;
    QHeaderView& header = *list->header();
    header.setStretchLastSection(false);
    header.setSectionResizeMode(QHeaderView::ResizeToContents);
    header.setSectionResizeMode(0, QHeaderView::Stretch);
    dialog.resize(780, 480);
}

// Qt's own dialog enters a folder whose name is typed, but leaves that name in the field: Save then stays
// grey, or makes a file of the folder's name.
void ProposeAgainInTypedFolder(QFileDialog& dialog, const QString& name) {
    auto* field = dialog.findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
    const auto* files = dialog.findChild<QFileSystemModel*>(QStringLiteral("qt_filesystem_model"));
    if (!field || !files) return;
    const auto propose = [field, name, former = dialog.directory()](const QString& folder) mutable {
        const QString typed = std::exchange(former, folder).absoluteFilePath(field->text());
        if (!QFileInfo(typed).isDir()) return;
        field->setText(name);
        field->selectAll();
        // Else an empty list of completions opens once the folder is read, and swallows the click on Save.
        if (QCompleter* completer = field->completer()) {
            completer->setCompletionPrefix(name);
            completer->popup()->hide();
        }
    };
    QObject::connect(files, &QFileSystemModel::rootPathChanged, field, propose, Qt::QueuedConnection);
    // With the usual extension added, a subfolder's name would not be recognized.
    const auto holdExtension = [&dialog, held = QString()](const QString& text) mutable {
        if (!dialog.defaultSuffix().isEmpty()) held = dialog.defaultSuffix();
        const bool isFolder = !text.isEmpty() && QFileInfo(dialog.directory(), text).isDir();
        dialog.setDefaultSuffix(isFolder ? QString() : held);
    };
    QObject::connect(field, &QLineEdit::textChanged, &dialog, holdExtension);
}

}  // namespace

CFileDialog::CFileDialog(bool open, const char* defaultExtension, const char* fileName, UINT flags,
                         const char* filter, CWnd* parent)
    : m_open(open), m_fileName(fileName), m_filters(ReadFilters(filter)), m_flags(flags), m_parent(parent) {
    m_defaultExtension = defaultExtension;
    m_defaultExtension.TrimLeft('.');
}

int CFileDialog::DoModal() {
    m_paths.clear();
    m_typedName.Empty();
    if (TestAnswer()) {
        m_paths = TestAnswer()(*this);
        m_typedName = GetFileName();
        return m_paths.empty() ? IDCANCEL : IDOK;
    }

    QFileDialog dialog(FindOwnerWidget(m_parent));
    if (!m_title.IsEmpty()) dialog.setWindowTitle(ToQString(m_title.String()));
    dialog.setAcceptMode(m_open || m_chooseFolder ? QFileDialog::AcceptOpen : QFileDialog::AcceptSave);
    dialog.setFileMode(m_chooseFolder                   ? QFileDialog::Directory
                       : !m_open                        ? QFileDialog::AnyFile
                       : m_flags & OFN_ALLOWMULTISELECT ? QFileDialog::ExistingFiles
                                                        : QFileDialog::ExistingFile);
    dialog.setOption(QFileDialog::DontConfirmOverwrite, !(m_flags & OFN_OVERWRITEPROMPT));

    QStringList filters;
    for (const Filter& filter : m_filters)
        filters += ToQtFilter(filter);
    if (!filters.isEmpty() && !m_chooseFolder) {
        dialog.setNameFilters(filters);
        dialog.selectNameFilter(filters.value(m_filterIndex - 1, filters.first()));
    }
    if (!m_defaultExtension.IsEmpty()) {
        const QString usual = ToQString(m_defaultExtension.String());
        dialog.setDefaultSuffix(usual);
        // Who chooses another type of file means its extension.
        QObject::connect(&dialog, &QFileDialog::filterSelected,
                         [this, &dialog, filters, usual](const QString& name) {
                             const qsizetype index = filters.indexOf(name);
                             const QString chosen = index < 0 ? QString() : GetExtensionOf(m_filters[index]);
                             dialog.setDefaultSuffix(chosen.isEmpty() ? usual : chosen);
                         });
    }

    const PathParts given = SplitPath(m_fileName);
    const CString folder = m_initialFolder.IsEmpty() ? given.drive + given.directory : m_initialFolder;
    if (!folder.IsEmpty()) {
        dialog.setDirectory(QString::fromStdString(HostPath(folder)));
    } else if (dialog.directory() == QDir::current()) {
        // The current folder is the program's own, where the user has no files.
        dialog.setDirectory(QDir::home());
    }
    const CString name = given.name + given.extension;
    if (!name.IsEmpty()) dialog.selectFile(ToQString(name.String()));

    FitColumns(dialog);
    if (!m_open && !m_chooseFolder) ProposeAgainInTypedFolder(dialog, ToQString(name.String()));
    if (dialog.exec() != QDialog::Accepted) return IDCANCEL;
    for (const QString& path : dialog.selectedFiles())
        m_paths.push_back(ProgramPath(path.toStdString()));
    if (m_paths.empty()) return IDCANCEL;
    m_filterIndex = static_cast<int>(filters.indexOf(dialog.selectedNameFilter())) + 1;
    const auto* nameField = dialog.findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
    m_typedName =
        nameField && !nameField->text().isEmpty() ? CString(FromQString(nameField->text())) : GetFileName();
    return IDOK;
}

CString CFileDialog::GetFolderPath() const {
    if (m_chooseFolder) return GetPathName();
    const PathParts parts = SplitPath(GetPathName());
    CString folder = parts.drive + parts.directory;
    if (folder.GetLength() > 3) folder.TrimRight('\\');
    return folder;
}

CString CFileDialog::GetFileName() const {
    const PathParts parts = SplitPath(GetPathName());
    return parts.name + parts.extension;
}

CString CFileDialog::GetFileTitle() const {
    return SplitPath(GetPathName()).name;
}

CString CFileDialog::GetFileExt() const {
    return SplitPath(GetPathName()).extension.Mid(1);
}

CString ChooseFolder(const char* title, const char* initialFolder, CWnd* parent) {
    CFileDialog dialog(true, nullptr, nullptr, 0, nullptr, parent);
    dialog.m_chooseFolder = true;
    dialog.m_title = title;
    dialog.m_initialFolder = initialFolder;
    return dialog.DoModal() == IDOK ? dialog.GetPathName() : CString();
}

FileDialogAnswers::FileDialogAnswers(Answer answer)
    : m_former(std::exchange(TestAnswer(), std::move(answer))) {}

FileDialogAnswers::~FileDialogAnswers() {
    TestAnswer() = std::move(m_former);
}
