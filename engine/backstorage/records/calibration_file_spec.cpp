/*
 * Builds the file spec of a calibration file from its kind, serial number and version, using a
 * table indexed by the kind, whose order must therefore match the enum.
 */
#include "engine/backstorage/records/calibration_file_spec.h"

#include <cstdio>

namespace {

struct FileKind {
    const char* nameFormat;
    const char* type;
};
// By CalibrationFile. The names take the serial number, and those of old backs a version too.
constexpr FileKind kFileKinds[] = {
    {"Back_%d_%d.pix", "pix"}, {"Back_%d_%d.ccd", "ccd"}, {"Back_%d_%d.blk", "blk"}, {"SV%08d.ccd", "ccd"},
    {"SV%08d.cvb", "blk"},     {"SV%08d.xml", "xml"},     {"White_%d.map", "map"}};

// The first letter ends up highest: "pix" becomes 0x00706978. Four letters fill the code; more
// would push out the first.
std::uint32_t ToCode(std::string_view letters) {
    std::uint32_t code = 0;
    for (const char letter : letters)
        code = code << 8 | static_cast<std::uint8_t>(letter);
    return code;
}

}  // namespace

CFileSpec MakeCalibrationFileSpec(const CFileSpec& folder, CalibrationFile kind, std::int32_t serial,
                                  std::int32_t version) {
    const FileKind& file = kFileKinds[static_cast<std::size_t>(kind)];
    char name[40];
    // Formats with a single number ignore the version, as surplus arguments are allowed. Longer
    // names are cut to the buffer.
    std::snprintf(name, sizeof name, file.nameFormat, serial, version);
    CFileSpec spec = folder;
    spec.AppendToName(name);
    spec.SetType(ToCode(file.type));
    spec.SetCreator(ToCode("cLMV"));
    return spec;
}
