// What service staff wants to know of the film detector's decisions: lines of text in files of their own.
#pragma once

bool WritesFilmDiagnosis();
[[gnu::format(printf, 2, 3)]] void AppendFilmDiagnosis(const char* fileName, const char* format, ...);
