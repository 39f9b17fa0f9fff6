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
    for (const char* special : {"\\", "\"", "`", "$"})
        argument.replace(special, QString("\\") + special);
    return '"' + argument.replace("\\", "\\\\").replace("%", "%%").replace("\n", "\\n") + '"';
}

QString MakeMenuEntry(const DesktopEntry& entry) {
    return QString(
               "[Desktop Entry]\nType=Application\nName=%1\nExec=%2 %f\nIcon=%3\nMimeType=%4;\n"
               "Categories=Graphics;Photography;Scanning;\n")
        .arg(ToQString(entry.name.String()),
             QuoteForExec(QString::fromStdString(HostPath(entry.programPath))), ToQString(entry.id.String()),
             ToQString(entry.mimeType.String()));
}

// The files are TIFF inside: as a subclass with a heavier name pattern, the type wins over that.
QString MakeMimeType(const DesktopEntry& entry) {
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

class Installer {
public:
    explicit Installer(const std::string& dataFolder) : m_folder(QString::fromStdString(dataFolder)) {}

    // True when the file is new or changed.
    bool Write(const QString& name, const QByteArray& content) {
        const QString path = m_folder.filePath(name);
        if (QFile former(path); former.open(QIODevice::ReadOnly) && former.readAll() == content) return false;
        QDir().mkpath(QFileInfo(path).path());
        QSaveFile file(path);
        const bool written =
            file.open(QIODevice::WriteOnly) && file.write(content) == content.size() && file.commit();
        m_failed |= !written;
        return written;
    }

    void WriteIcon(const QString& name, int id) {
        const std::string_view svg = FindPicture("icons", std::to_string(id));
        if (svg.find("<svg") != std::string_view::npos)
            Write("icons/hicolor/scalable/" + name + ".svg", QByteArray(svg.data(), std::ssize(svg)));
    }

    bool HasFailed() const { return m_failed; }

private:
    QDir m_folder;
    bool m_failed = false;
};

}  // namespace

bool InstallDesktopEntry(const DesktopEntry& entry) {
    const std::string folder = HostPath(GetKnownFolder(KnownFolder::LocalApplicationData));
    if (folder.empty()) return false;
    Installer installer(folder);
    const QString id = ToQString(entry.id.String());
    installer.WriteIcon("apps/" + id, entry.programIcon);
    installer.WriteIcon("mimetypes/" + ToQString(entry.mimeType.String()).replace('/', '-'), entry.fileIcon);
    // A desktop without these two programs keeps no such caches.
    if (installer.Write("mime/packages/" + id + ".xml", MakeMimeType(entry).toUtf8()))
        StartProgram("update-mime-database", {folder + "/mime"}, ProgramWindow::Hidden);
    if (installer.Write("applications/" + id + ".desktop", MakeMenuEntry(entry).toUtf8()))
        StartProgram("update-desktop-database", {folder + "/applications"}, ProgramWindow::Hidden);
    return !installer.HasFailed();
}
