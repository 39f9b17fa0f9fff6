#include "platform/window/dialogs/file_dialog.h"

#include <QAbstractItemView>
#include <QAction>
#include <QApplication>
#include <QComboBox>
#include <QCompleter>
#include <QDialogButtonBox>
#include <QEvent>
#include <QFileDialog>
#include <QFileIconProvider>
#include <QFileSystemModel>
#include <QFocusEvent>
#include <QHeaderView>
#include <QItemSelectionModel>
#include <QLineEdit>
#include <QListView>
#include <QMessageBox>
#include <QMimeDatabase>
#include <QPushButton>
#include <QShortcut>
#include <QSignalBlocker>
#include <QTimer>
#include <QTreeView>
#include <algorithm>
#include <optional>

#include "platform/base/path.h"
#include "platform/window/dialogs/dialog_owner.h"
#include "platform/window/native/display_server.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/user_beside_work.h"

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

// With their points. Empty for all files.
QStringList GetExtensionsOf(const CFileDialog::Filter& filter) {
    QStringList extensions;
    for (const QString& pattern : ToQString(filter.patterns.String()).split(u';', Qt::SkipEmptyParts))
        extensions += pattern.trimmed().mid(1);
    return extensions.contains(QStringLiteral(".*")) ? QStringList() : extensions;
}

// The filters count from 1.
QString GetExtensionOf(const CFileDialog& dialog, int filterIndex) {
    const bool hasFilter = filterIndex > 0 && filterIndex <= std::ssize(dialog.m_filters);
    return hasFilter ? GetExtensionsOf(dialog.m_filters[filterIndex - 1]).value(0) : QString();
}

// A point in a name doesn't make what follows it a type: "Portrait f1.8" still lacks one. The extension of
// any offered type counts, since that is what the file will be.
QString WithoutExtension(const CFileDialog& dialog, const QString& name) {
    for (const CFileDialog::Filter& filter : dialog.m_filters) {
        for (const QString& extension : GetExtensionsOf(filter))
            if (name.endsWith(extension, Qt::CaseInsensitive)) return name.chopped(extension.size());
    }
    return name;
}

QString WithExtension(const CFileDialog& dialog, const QString& name, int filterIndex) {
    if (dialog.m_open || dialog.m_chooseFolder || QFileInfo(name).isDir()) return name;
    if (WithoutExtension(dialog, name) != name) return name;
    const QString chosen = GetExtensionOf(dialog, filterIndex);
    if (!chosen.isEmpty()) return name + chosen;
    const bool isComplete = dialog.m_defaultExtension.IsEmpty() || QFileInfo(name).fileName().contains(u'.');
    return isComplete ? name : name + u'.' + ToQString(dialog.m_defaultExtension.String());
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

void ProposeAgain(QLineEdit& field, const QString& name) {
    field.setText(name);
    field.selectAll();
    // Else an empty list of completions opens once the folder is read, and swallows the click on Save.
    if (QCompleter* completer = field.completer()) {
        completer->setCompletionPrefix(name);
        completer->popup()->hide();
    }
}

// Qt's own dialog enters a folder whose name is typed, but leaves that name in the field: Save then stays
// grey, or makes a file of the folder's name.
void ProposeAgainInTypedFolder(QFileDialog& dialog, const QString& name) {
    auto* field = dialog.findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
    const auto* files = dialog.findChild<QFileSystemModel*>(QStringLiteral("qt_filesystem_model"));
    if (!field || !files) return;
    const auto propose = [field, name, former = dialog.directory()](const QString& folder) mutable {
        const QString typed = std::exchange(former, folder).absoluteFilePath(field->text());
        if (QFileInfo(typed).isDir()) ProposeAgain(*field, name);
    };
    QObject::connect(files, &QFileSystemModel::rootPathChanged, field, propose, Qt::QueuedConnection);
}

// The desktop's own icons are looked for in hundreds of folders, under GNOME by several names for each type
// of file: the dialog stayed black for seconds.
class PlainIcons : public QFileIconProvider {
public:
    using QFileIconProvider::icon;
    QIcon icon(const QFileInfo& file) const override { return icon(file.isDir() ? Folder : File); }
    // Qt's own opens each file, and a slow disk would make the dialog wait for all of them.
    QString type(const QFileInfo& file) const override {
        const auto byName = QMimeDatabase::MatchExtension;
        return file.isDir() ? QFileIconProvider::type(file)
                            : QMimeDatabase().mimeTypeForFile(file.fileName(), byName).comment();
    }

    // Never destroyed: Qt is gone by the time that static objects are.
    static PlainIcons& Get() {
        static PlainIcons& icons = *new PlainIcons;
        return icons;
    }
};

// Qt's own takes "Day 2" for something inside the shown folder "Day", and empties the field when it is
// chosen: "Day" was taken then.
class PathCompleter : public QCompleter {
public:
    PathCompleter(QFileSystemModel& files, QObject* parent) : QCompleter(&files, parent), m_files(files) {}

    QString pathFromIndex(const QModelIndex& index) const override {
        const QString path = index.data(QFileSystemModel::FilePathRole).toString();
        const QString shown = m_files.rootDirectory().filePath(QStringLiteral(".")).chopped(1);
        return path.startsWith(shown) ? path.mid(shown.size()) : path;
    }

    QStringList splitPath(const QString& path) const override {
        QDir folder = m_files.rootDirectory();
        QString rest = path;
        if (rest.startsWith(QStringLiteral("~/"))) rest.replace(0, 1, QDir::homePath());
        while (rest.startsWith(QStringLiteral("../")) && folder.cdUp())
            rest.remove(0, 3);
        return QCompleter::splitPath(folder.absoluteFilePath(rest));
    }

private:
    const QFileSystemModel& m_files;
};

class DesktopDialog : public QFileDialog {
public:
    DesktopDialog(const CFileDialog& request, const DialogOwner& owner)
        : QFileDialog(owner.GetWidget()), m_request(request) {
        setIconProvider(&PlainIcons::Get());
        if (!request.m_title.IsEmpty()) setWindowTitle(ToQString(request.m_title.String()));
        const bool opens = request.m_open || request.m_chooseFolder;
        setAcceptMode(opens ? AcceptOpen : AcceptSave);
        setFileMode(request.m_chooseFolder                   ? Directory
                    : !request.m_open                        ? AnyFile
                    : request.m_flags & OFN_ALLOWMULTISELECT ? ExistingFiles
                                                             : ExistingFile);
        setOption(DontConfirmOverwrite, !AsksToReplace());
        for (const CFileDialog::Filter& filter : request.m_filters)
            m_filters += ToQtFilter(filter);
        if (!m_filters.isEmpty() && !request.m_chooseFolder) {
            setNameFilters(m_filters);
            selectNameFilter(m_filters.value(request.m_filterIndex - 1, m_filters.first()));
        }
        Propose();
        FitColumns(*this);
        LeaveFilesAlone();
        if (auto* types = findChild<QComboBox*>(QStringLiteral("fileTypeCombo")))
            types->installEventFilter(this);
        QObject::connect(this, &QFileDialog::filterSelected, this, [this] {
            TakeTypeIntoName();
            GoOnWithName();
        });
        QObject::connect(this, &QFileDialog::directoryEntered, this, &DesktopDialog::GoOnWithName);
        if (QLineEdit* field = GetNameField()) {
            QObject::connect(field, &QLineEdit::textChanged, this, &DesktopDialog::KeepTypedName);
            QObject::connect(field, &QLineEdit::textEdited, this, [this] { m_isProposed = false; });
            field->installEventFilter(this);
            if (auto* files = findChild<QFileSystemModel*>(QStringLiteral("qt_filesystem_model")))
                field->setCompleter(new PathCompleter(*files, this));
        }
    }

    // Empty for Cancel.
    QStringList Choose() {
        const auto run = [this] {
            GiveKeysToNextWindow(*this);
            return exec();
        };
        while (run() == Accepted) {
            QStringList files = selectedFiles();
            if (files.isEmpty()) break;
            const QString typed = std::exchange(files.first(), Complete(files.first()));
            // A dialog that is not Qt's own has asked about the name as it was typed.
            const bool hasAsked = files.first() == typed && QFileInfo::exists(typed);
            if (hasAsked || !AsksToReplace() || MayReplace(files.first())) return files;
            selectFile(QFileInfo(typed).fileName());
            SelectProposedName();
        }
        return {};
    }

    int GetFilterIndex() const { return static_cast<int>(m_filters.indexOf(selectedNameFilter())) + 1; }
    // Empty where the dialog is not Qt's own.
    const QString& GetTypedName() const { return m_typedName; }

    void accept() override {
        TryToAccept();
        if (!isVisible()) return;
        // The next name takes the place of the refused one, or is for a file in the folder that was entered.
        // On the button it would be lost, and its Return would save.
        if (GetNameField() && qobject_cast<QPushButton*>(focusWidget())) GetNameField()->setFocus();
        SelectProposedName();
    }

    void ReleaseResult() {
        if (!m_heldResult) return;
        setEnabled(true);
        done(*std::exchange(m_heldResult, std::nullopt));
    }

protected:
    void done(int result) override {
        if (!CFileDialogHold::IsHeld()) return QFileDialog::done(result);
        m_heldResult = result;
        setEnabled(false);
    }

    // Whatever may choose another type comes here first.
    bool eventFilter(QObject* object, QEvent* event) override {
        QLineEdit* const field = GetNameField();
        // The first click is for another name, the next one sets the caret.
        if (object == field && event->type() == QEvent::MouseButtonRelease &&
            std::exchange(m_isProposed, false))
            QTimer::singleShot(0, field, [field] {
                if (!field->hasSelectedText()) field->selectAll();
            });
        if (object == field)
            return (event->type() == QEvent::FocusIn && GoOnWithEarlyName(*field)) ||
                   QFileDialog::eventFilter(object, event);
        if (auto* save = qobject_cast<QPushButton*>(object)) {
            // Qt greys it for paths of folders, and sometimes of files, that are there already.
            if (event->type() == QEvent::EnabledChange && field && !field->text().isEmpty())
                save->setEnabled(true);
            return QFileDialog::eventFilter(object, event);
        }
        // In a text that is read it would open the list, and nobody is there to close it.
        if (event->type() == QEvent::KeyPress) {
            constexpr quint64 pauseInText = 100;
            const auto& key = static_cast<const QKeyEvent&>(*event);
            const quint64 pause = key.timestamp() - std::exchange(m_lastKeyOnTypes, key.timestamp());
            if (key.key() == Qt::Key_Space && pause < pauseInText) return true;
        }
        const bool isInput = event->type() == QEvent::KeyPress || event->type() == QEvent::MouseButtonPress ||
                             event->type() == QEvent::Wheel;
        if (field && isInput) m_nameBeforeType = field->text();
        return QFileDialog::eventFilter(object, event);
    }

private:
    // Completes the name before Qt looks whether there is such a file.
    void TryToAccept() {
        if (QLineEdit* field = GetNameField()) {
            m_typedName = field->text();
            if (acceptMode() == AcceptSave && m_typedName.contains(u'"')) {
                // Qt reads them as marks between several files, and would save under the last part.
                QMessageBox::warning(this, windowTitle(),
                                     tr("The name of a file can't contain quotation marks."));
                return;
            }
            const QString path = directory().absoluteFilePath(m_typedName);
            if (acceptMode() == AcceptSave && !m_typedName.isEmpty() && QDir(path) == directory()) {
                // The folder is shown already.
                return ProposeAgain(*field, m_proposedName);
            }
            // Qt would do nothing, without a word.
            constexpr qsizetype longestName = 255;
            if (acceptMode() == AcceptSave &&
                QFileInfo(Complete(path)).fileName().toUtf8().size() > longestName) {
                QMessageBox::warning(this, windowTitle(), tr("The name of the file is too long."));
                return;
            }
            if (!m_typedName.isEmpty()) SetName(*field, m_typedName + Complete(path).mid(path.size()));
            if (acceptMode() == AcceptSave) LetNameCount(*field);
        }
        QFileDialog::accept();
    }

    // Qt's dialog would delete a whole folder for good, and move it into another one when the mouse slips.
    void LeaveFilesAlone() const {
        for (const char* list : {"listView", "treeView"})
            if (auto* view = findChild<QAbstractItemView*>(list))
                view->setDragDropMode(QAbstractItemView::NoDragDrop);
        if (auto* command = findChild<QAction*>(QStringLiteral("qt_delete_action")))
            command->setVisible(false);
        for (QShortcut* key : findChildren<QShortcut*>())
            if (key->key() == QKeySequence(QKeySequence::Delete)) key->setEnabled(false);
    }
    // Who has clicked a folder or a type in its list types a name next, which would choose another one there.
    void GoOnWithName() {
        if (!GetStartOfClick() || !GetNameField() || acceptMode() != AcceptSave) return;
        GetNameField()->setFocus();
        SelectProposedName();
    }
    void SelectProposedName() {
        QLineEdit* const field = GetNameField();
        if (!field || acceptMode() != AcceptSave) return;
        field->selectAll();
        m_isProposed = true;
    }
    // Qt selects the whole name when the dialog gets the keyboard, which may be after the first letters.
    bool GoOnWithEarlyName(QLineEdit& field) {
        if (!isActiveWindow() || std::exchange(m_hasHadKeyboard, true) || m_isProposed) return false;
        QFocusEvent instead(QEvent::FocusIn, Qt::OtherFocusReason);
        QApplication::sendEvent(&field, &instead);
        return true;
    }
    quint64 m_lastKeyOnTypes = 0;
    // Null where the dialog is not Qt's own.
    QLineEdit* GetNameField() const { return findChild<QLineEdit*>(QStringLiteral("fileNameEdit")); }

    // While a name is typed, Qt selects in its list whatever has that name so far, and may forget to let go
    // of it: with "Day" still selected, "Day" was taken for "Day 2". In a window that isn't active it also
    // puts the selected name in the place of the typed path.
    void KeepTypedName(const QString& typed) {
        QLineEdit* field = GetNameField();
        if (focusWidget() != field) return;
        findChild<QListView*>(QStringLiteral("listView"))->clearSelection();
        if (field->text() != typed) SetName(*field, typed);
    }

    // Unseen by Qt, which selects a file of that name and then leaves only its last part in the field.
    static void SetName(QLineEdit& field, const QString& name) {
        const QSignalBlocker blocker(field);
        field.setText(name);
    }

    // Qt takes what is selected in its list before what the field says. Only a folder that the user has
    // chosen there is to be opened.
    void LetNameCount(const QLineEdit& field) {
        const auto* list = findChild<QListView*>(QStringLiteral("listView"));
        if (!list || field.text().isEmpty()) return;
        const auto isFolder = [](const QModelIndex& row) {
            return QFileInfo(row.data(QFileSystemModel::FilePathRole).toString()).isDir();
        };
        QItemSelectionModel& selection = *list->selectionModel();
        if (field.text().contains(u'/') || !std::ranges::any_of(selection.selectedRows(), isFolder))
            selection.clearSelection();
    }

    // Qt has put the new type in the place of whatever followed the last point.
    void TakeTypeIntoName() {
        QLineEdit* field = GetNameField();
        if (!field || acceptMode() != AcceptSave) return;
        const QString bareName = WithoutExtension(m_request, m_nameBeforeType);
        const QString extension = GetExtensionOf(m_request, GetFilterIndex());
        const bool hadType = bareName != m_nameBeforeType;
        SetName(*field, hadType && !extension.isEmpty() ? bareName + extension : m_nameBeforeType);
    }

    void Propose() {
        const PathParts given = SplitPath(m_request.m_fileName);
        const CString folder =
            m_request.m_initialFolder.IsEmpty() ? given.drive + given.directory : m_request.m_initialFolder;
        // A remembered one may have gone with its stick.
        if (const QDir start(QString::fromStdString(HostPath(folder))); !folder.IsEmpty() && start.exists()) {
            setDirectory(start);
        } else if (directory() == QDir::current()) {
            // The current folder is the program's own, where the user has no files.
            setDirectory(QDir::home());
        }
        QString name = ToQString((given.name + given.extension).String());
        if (acceptMode() == AcceptSave) name.replace(u'"', u'\'');
        if (!name.isEmpty()) selectFile(name);
        if (acceptMode() != AcceptSave) return;
        m_proposedName = name;
        ProposeAgainInTypedFolder(*this, name);
        const auto* buttons = findChild<QDialogButtonBox*>();
        if (QPushButton* save = buttons ? buttons->button(QDialogButtonBox::Save) : nullptr)
            save->installEventFilter(this);
    }

    QString Complete(const QString& path) const { return WithExtension(m_request, path, GetFilterIndex()); }
    bool AsksToReplace() const { return m_request.m_flags & OFN_OVERWRITEPROMPT; }

    bool MayReplace(const QString& path) {
        const auto isPromised = [&] {
            return m_request.m_isPromised && m_request.m_isPromised(ProgramPath(path.toStdString()));
        };
        if (!QFileInfo::exists(path) && !isPromised()) return true;
        const QString question =
            tr("%1 already exists.\nDo you want to replace it?").arg(QFileInfo(path).fileName());
        return QMessageBox::warning(parentWidget(), windowTitle(), question,
                                    QMessageBox::Yes | QMessageBox::No, QMessageBox::No) == QMessageBox::Yes;
    }

    const CFileDialog& m_request;
    QStringList m_filters;
    QString m_typedName;
    QString m_proposedName;
    // Nobody has typed or clicked in the field since.
    bool m_isProposed = true;
    bool m_hasHadKeyboard = false;
    QString m_nameBeforeType;
    std::optional<int> m_heldResult;
};

}  // namespace

CFileDialogHold::~CFileDialogHold() {
    if (--s_holds > 0) return;
    for (QWidget* window : QApplication::topLevelWidgets())
        if (auto* dialog = dynamic_cast<DesktopDialog*>(window))
            QTimer::singleShot(0, dialog, [dialog] { dialog->ReleaseResult(); });
}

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
        for (CString& path : m_paths) {
            const QString host = QString::fromStdString(HostPath(path));
            path += WithExtension(*this, host, m_filterIndex).mid(host.size()).toStdString();
        }
        return m_paths.empty() ? IDCANCEL : IDOK;
    }

    const DialogOwner owner(m_parent);
    DesktopDialog dialog(*this, owner);
    for (const QString& path : dialog.Choose())
        m_paths.push_back(ProgramPath(path.toStdString()));
    if (m_paths.empty()) return IDCANCEL;
    m_filterIndex = dialog.GetFilterIndex();
    m_typedName =
        dialog.GetTypedName().isEmpty() ? GetFileName() : CString(FromQString(dialog.GetTypedName()));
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

FileDialogAnswers::FileDialogAnswers(Answer answer)
    : m_former(std::exchange(TestAnswer(), std::move(answer))) {}

FileDialogAnswers::~FileDialogAnswers() {
    TestAnswer() = std::move(m_former);
}
