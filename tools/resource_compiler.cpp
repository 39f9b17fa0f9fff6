// Checks the resource scripts and writes all resource files into one source file of the library:
// resource_compiler OUTPUT FOLDER FILE...
#include <fstream>
#include <iostream>
#include <sstream>

#include "platform/window/resources/resource_script.h"

static std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    std::ostringstream content;
    content << file.rdbuf();
    // An empty file passes: inserting nothing sets the fail bit of content, not of file.
    if (!file) throw std::runtime_error(path + ": cannot be read");
    return content.str();
}

static void WriteLiteral(std::ostream& output, const std::string& content) {
    constexpr std::size_t charactersInLine = 120;
    for (std::size_t i = 0; i < content.size(); ++i) {
        if (i % charactersInLine == 0) output << (i ? "\"\n\"" : "\"");
        // Unsigned, because a negative char would spoil the octal digits: byte 228 gives 3, 4, 4
        // and is written as \344.
        const auto byte = static_cast<unsigned char>(content[i]);
        if (byte >= ' ' && byte <= '~' && byte != '"' && byte != '\\' && byte != '?') {
            output << content[i];
        } else {
            // Three digits, so that a digit which follows is not taken for part of the number.
            output << '\\' << char('0' + byte / 64) << char('0' + byte / 8 % 8) << char('0' + byte % 8);
        }
    }
    // Empty content never enters the loop, so both quotes are still due here.
    output << (content.empty() ? "\"\"" : "\"");
}

int main(int argc, char** argv) try {
    if (argc < 3) throw std::runtime_error("usage: resource_compiler OUTPUT FOLDER FILE...");
    const std::string folder = std::string(argv[2]) + "/";
    // Collected in memory, so that an exception in the loop leaves an existing output file as it
    // was.
    std::ostringstream output;
    output << "#include \"platform/window/resources/resources.h\"\n\nstatic constexpr ResourceFile files[] = "
              "{\n";
    // One set is passed to each script in argument order and never written out.
    ResourceSet resources;
    for (int i = 3; i < argc; ++i) {
        const std::string content = ReadFile(folder + argv[i]);
        if (std::string_view(argv[i]).ends_with(".rc"))
            ReadResourceScript(folder + argv[i], content, resources);
        output << "{\"" << argv[i] << "\", {";
        WriteLiteral(output, content);
        // The size is given because content may hold zero bytes.
        output << ", " << content.size() << "}},\n";
    }
    // The closing empty entry keeps the array valid without any FILE, and the span includes it.
    output << "{\"\", \"\"}};\n\nstd::span<const ResourceFile> GetCompiledResources() { return files; }\n";

    std::ofstream file(argv[1], std::ios::binary);
    file << output.str();
    // Flushing brings out write errors while they can still be reported; a failed open ends here,
    // too.
    if (!file.flush()) throw std::runtime_error(std::string(argv[1]) + ": cannot be written");
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
}
