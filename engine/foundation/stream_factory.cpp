/*
 * Gives a file's name as C text that lasts until the same thread's next call.
 */
#include "engine/foundation/stream_factory.h"

CStreamFactory* gStreamFactory = nullptr;

const char* CStreamFactory::GetPathText(const CFileSpec& spec) {
    thread_local std::string text;
    text = spec.GetName();
    return text.c_str();
}
