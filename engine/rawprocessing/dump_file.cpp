/*
 * Writes and looks up diagnostic files through the global stream factory. Failure to write is not
 * fatal: a missing factory ends the call quietly, and an exception is logged and swallowed.
 */
#include "engine/rawprocessing/dump_file.h"

#include <exception>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"

bool WriteDumpFile(const std::string& name, std::string_view contents) {
    if (!gStreamFactory) return false;
    try {
        const std::unique_ptr<CStream> file = gStreamFactory->OpenFirmwareFile(name);
        if (!file->IsOK()) return false;
        // Drops the old contents first; otherwise a shorter text would leave the tail of the
        // previous one behind it.
        file->SetLength(0);
        file->Write(contents.data(), static_cast<std::int32_t>(contents.size()));
        // Reached only if the stream opened properly and neither call above threw.
        return true;
    } catch (const std::exception& error) {
        DebugLog(kDebugLogAlways, "%s was not written: %s", name.c_str(), error.what());
        return false;
    }
}

void WriteDumpFileAt(const CFileSpec& file, std::string_view contents) {
    if (!gStreamFactory) return;
    try {
        gStreamFactory->WriteFile(file,
                                  {reinterpret_cast<const std::uint8_t*>(contents.data()), contents.size()});
    } catch (const std::exception& error) {
        DebugLog(kDebugLogAlways, "%s was not written: %s", file.GetName().c_str(), error.what());
    }
}

// Sets nothing but the name in the file spec, so no folder is given.
void WriteDumpFileInWorkingFolder(const std::string& name, std::string_view contents) {
    CFileSpec file;
    file.SetName(name);
    WriteDumpFileAt(file, contents);
}

bool HasDumpFile(const std::string& name) {
    // Without a factory the pointer stays null and the test below gives false before touching it.
    const std::unique_ptr<CStream> file = gStreamFactory ? gStreamFactory->OpenFirmwareFile(name) : nullptr;
    return file && file->IsOK() && file->GetSize() > 0;
}
