#pragma once

// For a catch (...) block at the border of a window or thread: tells the user what was thrown. The source and
// line help whoever gets the user's report.
void ReportCurrentException(const char* sourceFile, int line);
