#include "engine/rawprocessing/dump_file.h"

#include <exception>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"

void WriteDumpFile(const std::string& name, std::string_view contents) {
    if (!gStreamFactory) return;
    try {
        const std::unique_ptr<CStream> file = gStreamFactory->OpenFirmwareFile(name);
        if (!file->IsOK()) return;
        file->SetLength(0);
        file->Write(contents.data(), static_cast<std::int32_t>(contents.size()));
    } catch (const std::exception& error) {
        DebugLog(kDebugLogAlways, "%s was not written: %s", name.c_str(), error.what());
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

void WriteDumpFileInWorkingFolder(const std::string& name, std::string_view contents) {
    CFileSpec file;
    file.SetName(name);
    WriteDumpFileAt(file, contents);
}
