/*
 * Registers the program with a freedesktop.org desktop by writing small files below the user's
 * data folder. A DesktopEntry gives the file names through EntryFiles and the contents through the
 * Make functions, and DataFolder writes or removes them. DataFolder reports whether a file really
 * changed, and the caches are refreshed only then. Failures collect in its flag, so the remaining
 * steps still run and the caller gets one answer at the end.
 */
#include "platform/window/desktop_entry.h"

#include <QDir>
#include <QFileInfo>
#include <QSaveFile>

#include "platform/base/known_folders.h"
#include "platform/base/path.h"
#include "platform/base/process.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/resources/resources.h"

namespace {

// An argument of an Exec line is escaped twice: inside its quotes, and as a value of the file.
QString QuoteForExec(QString argument) {
    // The backslash must come first. Later in the list it would double the backslashes that were
    // just added for the other characters.
    for (const char* special : {"\\", "\"", "`", "$"})
        argument.replace(special, QString("\\") + special);
    // The second round, for the file itself: a dollar sign that became \$ is written as \\$, and
    // one backslash in a path ends up as four. A percent sign is doubled because Exec lines use it
    // for codes such as %f.
    return '"' + argument.replace("\\", "\\\\").replace("%", "%%").replace("\n", "\\n") + '"';
}

// `files` is %F for a program that opens several at once, otherwise %f.
QString MakeProgramEntry(const CString& name, const CString& programPath, const char* files,
                         const CString& mimeType) {
    // One arg call with four strings fills all places in a single pass. With chained calls, a %1
    // inside the program's name or path would be taken for a place to fill.
    return QString("[Desktop Entry]\nType=Application\nName=%1\nExec=%2 %3\nMimeType=%4;\n")
        .arg(ToQString(name.String()), QuoteForExec(QString::fromStdString(HostPath(programPath))),
             QString(files), ToQString(mimeType.String()));
}

QString MakeMenuEntry(const DesktopEntry& entry) {
    return MakeProgramEntry(entry.name, entry.programPath, "%F", entry.mimeType) +
           "Icon=" + ToQString(entry.id.String()) + "\nCategories=Graphics;Photography;Scanning;\n";
}

// The files are TIFF inside: as a subclass with a heavier name pattern, the type wins over that.
QString MakeMimeType(const DesktopEntry& entry) {
    // The texts go into XML attributes and elements, where a bare &, < or quotation mark would
    // break the file.
    const auto escaped = [](const CString& text) { return ToQString(text.String()).toHtmlEscaped(); };
    return QString(R"(<?xml version="1.0" encoding="UTF-8"?>
<mime-info xmlns="http://www.freedesktop.org/standards/shared-mime-info">
  <mime-type type="%1">
    <comment>%2</comment>
    <sub-class-of type="image/tiff"/>
    <glob pattern="*%3" weight="80"/>
  </mime-type>
</mime-info>
)")
        .arg(escaped(entry.mimeType), escaped(entry.fileDescription), escaped(entry.extension));
}

// Relative to the user's data folder.
struct EntryFiles {
    explicit EntryFiles(const DesktopEntry& entry)
        : id(ToQString(entry.id.String())), typeName(ToQString(entry.mimeType.String()).replace('/', '-')) {}

    // Members are initialised in the order of their declaration, so id and typeName must stay
    // above the paths that are built from them. The slash in the type becomes a dash, or it would
    // name a subfolder: image/x-lumivista-raw gives image-x-lumivista-raw.svg.
    const QString id;
    const QString typeName;
    const QString menuEntry = "applications/" + id + ".desktop";
    const QString viewerEntry = "applications/" + id + "-viewer.desktop";
    const QString mimeType = "mime/packages/" + id + ".xml";
    const QString programIcon = "icons/hicolor/scalable/apps/" + id + ".svg";
    const QString fileIcon = "icons/hicolor/scalable/mimetypes/" + typeName + ".svg";
};

class DataFolder {
public:
    // True when the file is new or changed.
    bool Write(const QString& name, const QByteArray& content) {
        // Nothing is lost by this quiet return: without a data folder m_failed has been true from
        // the start.
        if (m_path.empty()) return false;
        const QString path = PathOf(name);
        // An equal file is left alone, so installing the same entry again starts no cache program.
        if (QFile former(path); former.open(QIODevice::ReadOnly) && former.readAll() == content) return false;
        QDir().mkpath(QFileInfo(path).path());
        // QSaveFile writes to a temporary file and replaces the real one in commit. When writing
        // fails, the former file stays whole.
        QSaveFile file(path);
        const bool written =
            file.open(QIODevice::WriteOnly) && file.write(content) == content.size() && file.commit();
        m_failed |= !written;
        return written;
    }

    // An id without an SVG picture is skipped and does not count as a failure.
    void WriteIcon(const QString& name, int id) {
        const std::string_view svg = FindPicture("icons", std::to_string(id));
        if (svg.find("<svg") != std::string_view::npos) Write(name, QByteArray(svg.data(), std::ssize(svg)));
    }

    // True when the file was there and is gone.
    bool Remove(const QString& name) {
        // A file that isn't there is no failure, so an entry can be removed twice.
        if (m_path.empty() || !QFile::exists(PathOf(name))) return false;
        const bool removed = QFile::remove(PathOf(name));
        m_failed |= !removed;
        return removed;
    }

    // A desktop without these two programs keeps no such caches.
    void UpdateTypeCache() const {
        StartProgram("update-mime-database", {m_path + "/mime"}, ProgramWindow::Hidden);
    }
    void UpdateProgramCache() const {
        StartProgram("update-desktop-database", {m_path + "/applications"}, ProgramWindow::Hidden);
    }

    bool HasFailed() const { return m_failed; }

private:
    QString PathOf(const QString& name) const { return QDir(QString::fromStdString(m_path)).filePath(name); }

    // Must stay above m_failed, whose first value is computed from it.
    const std::string m_path = HostPath(GetKnownFolder(KnownFolder::LocalApplicationData));
    bool m_failed = m_path.empty();
};

}  // namespace

bool InstallDesktopEntry(const DesktopEntry& entry) {
    const EntryFiles files(entry);
    DataFolder folder;
    folder.WriteIcon(files.programIcon, entry.programIcon);
    folder.WriteIcon(files.fileIcon, entry.fileIcon);
    if (folder.Write(files.mimeType, MakeMimeType(entry).toUtf8())) folder.UpdateTypeCache();
    if (folder.Write(files.menuEntry, MakeMenuEntry(entry).toUtf8())) folder.UpdateProgramCache();
    return !folder.HasFailed();
}

// The files are found by the names that the id and the MIME type give, so the entry needs the same
// two as when it was installed.
bool RemoveDesktopEntry(const DesktopEntry& entry) {
    const EntryFiles files(entry);
    DataFolder folder;
    folder.Remove(files.programIcon);
    folder.Remove(files.fileIcon);
    folder.Remove(files.viewerEntry);
    if (folder.Remove(files.mimeType)) folder.UpdateTypeCache();
    if (folder.Remove(files.menuEntry)) folder.UpdateProgramCache();
    return !folder.HasFailed();
}

// The viewer gets an entry of its own, kept out of the menus by NoDisplay. It has to be written
// before xdg-mime runs, which is told just the file name, such as lumivista-viewer.desktop,
// without the folder. After a failed write xdg-mime is not started.
bool SetDefaultViewer(const DesktopEntry& entry, const CString& viewerPath) {
    const EntryFiles files(entry);
    DataFolder folder;
    const QString text =
        MakeProgramEntry(entry.name + " file viewer", viewerPath, "%f", entry.mimeType) + "NoDisplay=true\n";
    if (folder.Write(files.viewerEntry, text.toUtf8())) folder.UpdateProgramCache();
    const std::string name = QFileInfo(files.viewerEntry).fileName().toStdString();
    return !folder.HasFailed() && StartProgram("xdg-mime", {"default", name, entry.mimeType.String()},
                                               ProgramWindow::Hidden) == kProgramStarted;
}
