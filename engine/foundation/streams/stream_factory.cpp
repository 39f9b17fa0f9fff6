/*
 * Holds the global factory pointer and the factory's few shared default methods.
 */
#include "engine/foundation/streams/stream_factory.h"

CStreamFactory* gStreamFactory = nullptr;

const char* CStreamFactory::GetPathText(const CFileSpec& spec) {
    thread_local std::string text;
    text = spec.GetName();
    return text.c_str();
}

std::unique_ptr<CStream> CStreamFactory::OpenFirmwareFile(const std::string& name) {
    const std::string path = GetFirmwarePath(name);
    // Without a backslash, npos + 1 wraps to 0 and the whole text becomes the name.
    const std::size_t nameStart = path.find_last_of('\\') + 1;
    CFileSpec spec;
    spec.SetPath(path.substr(0, nameStart));
    spec.SetName(path.substr(nameStart));
    return OpenFileStream(spec);
}
