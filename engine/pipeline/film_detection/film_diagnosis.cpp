/*
 * Appends formatted lines to named firmware files. Callers ask WritesFilmDiagnosis first, since
 * AppendFilmDiagnosis doesn't look at the debug value itself.
 */
#include "engine/pipeline/film_detection/film_diagnosis.h"

#include <algorithm>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <exception>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/streams/stream_factory.h"

bool WritesFilmDiagnosis() {
    return GetDebugValue(DebugValue::kFilmDiagnosis) == 40;
}

void AppendFilmDiagnosis(const char* fileName, const char* format, ...) {
    char text[400];
    va_list values;
    va_start(values, format);
    const std::int32_t length = std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    try {
        const std::unique_ptr<CStream> stream = gStreamFactory->OpenFirmwareFile(fileName);
        if (!stream->IsOK()) return;
        stream->Seek(stream->GetSize());
        // vsnprintf returns the length of the uncut text, so a text of 500 characters is written
        // as the 399 that fit before the terminating zero.
        stream->Write(text, std::min<std::int32_t>(length, sizeof text - 1));
    } catch (const std::exception&) {
        // A scan goes on without its diagnosis.
    }
}
