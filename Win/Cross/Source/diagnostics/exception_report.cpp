#include "Win/Cross/Source/diagnostics/exception_report.h"

#include "engine/foundation/application/application_services.h"
#include "platform/base/error.h"

void ReportCurrentException(const char* sourceFile, int line) {
    CString text;
    try {
        throw;
    } catch (const CFileException& failure) {
        if (failure.ReportError() == 0) {
            text = GetLocalizedString("A file read/write operation failed!", 41789);
        }
    } catch (const std::bad_alloc&) {
        text = GetLocalizedString("Out of memory !. You should properly quit LumiVista asap.", 41787);
    } catch (const std::exception& failure) {
        text.Format("Exception thrown:%s in File:%s at Line:%d\n", failure.what(), sourceFile, line);
    } catch (...) {
        text.Format("%s in File:%s at Line:%d\n",
                    GetLocalizedString("Failure: caught an unknown exception.", 41788), sourceFile, line);
    }
    if (!text.IsEmpty()) ShowErrorMessage(text);
}
