// Texts and paths in any encoding: from the command line, drops, file names, and other programs.
#include "Win/Cross/Source/files/path.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Source/framework/texts/code_pages.h"
#include "engine/foundation/archives/xmarkup.h"
#include "engine/foundation/texts/text_helpers.h"
#include "platform/base/host_mounts.h"
#include "platform/base/path.h"
#include "tests/fuzz/fuzzing.h"

// Sends one damaged text through the helpers for paths, command lines, file names and encodings,
// one after another. No result is compared, so a round only shows whether they get through the
// text. The seeds hold drive, share and Unix paths, a quoted command line, valid UTF-8 beside
// stray bytes, text behind a UTF-16 byte order mark, and escaped characters.
std::vector<std::string> MakeSeeds() {
    return {"C:\\folder\\..\\name.ext",
            "\\\\server\\share\\\xC3\xA9\x80~1.qvx",
            "/home/user/\xE2\x82\xAC.tif",
            "\"C:\\a b\\c.exe\" \"d e\" f",
            std::string("\xFF\xFE<\0p\0\xD8\x3D\xDE\x00", 10),
            "\\040x\\x41y"};
}

void ReadDamaged(std::string_view data) {
    const std::string text(data);
    const CString path = ProgramPath(text);
    HostPath(path);
    HostPath(text);
    StoredPath(text);
    CanonicalPath(text);
    FullPath(text);
    RelativePath("C:\\folder\\other", text);
    LongPath(text);
    ArgumentsOfCommandLine(Unquoted(text));
    GetLongPath(text);
    JoinFolder(GetPathFolder(text), GetFileNameFromPath(text, false));
    CString errorText;
    ValidateFileName(text, errorText);
    ValidUtf8(text).MakeUpper();
    CompareNoCase(text, CString(text).MakeLower().String());
    // c_str() ends at the first zero byte: of the seed with ten bytes only three get here.
    const std::wstring wide = MultiByteToWideString(text.c_str(), CP_WESTERN);
    WideToMultiByteString(wide.c_str(), CP_UTF8);
    Utf8ToWide(text.c_str());
    // Small, so that longer texts reach the limit that is passed along.
    char buffer[5];
    DecodeUtf8(text.c_str(), buffer, sizeof buffer);
    std::string shortened = CutText(text, 5);
    ReplaceEllipsis(shortened);
    CXMarkup::DecodeText(data);
    UnescapedHostName(text);
}
