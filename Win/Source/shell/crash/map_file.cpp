#include "Win/Source/shell/crash/map_file.h"

#include <iterator>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "platform/base/file.h"

namespace {

constexpr std::string_view kLoadAddress = "PREFERRED LOAD ADDRESS IS ";
constexpr std::string_view kLineNumbers = "LINE NUMBERS FOR ";
constexpr std::string_view kCodeSection = "0001:";
// Where the code section begins, counted from the load address.
constexpr std::uint32_t kCodeStart = 0x1000;
constexpr int kMostLines = 100001;

// The file's lines in capitals, without the empty ones.
class MapLines {
public:
    explicit MapLines(CStdioFile& file) : m_file(file) {}

    bool Next() {
        for (CString line; m_count++ < kMostLines && m_file.ReadString(line);) {
            line.MakeUpper();
            m_line = line.String();
            if (!GetWords().empty()) return true;
        }
        return false;
    }
    bool SkipTo(std::string_view phrase) {
        while (Next()) {
            if (Holds(phrase)) return true;
        }
        return false;
    }
    bool Holds(std::string_view phrase) const { return m_line.find(phrase) != std::string::npos; }
    std::string GetTextAfter(std::string_view phrase) const {
        return m_line.substr(m_line.find(phrase) + phrase.size());
    }
    std::vector<std::string> GetWords() const {
        std::istringstream words(m_line);
        return {std::istream_iterator<std::string>(words), {}};
    }

private:
    CStdioFile& m_file;
    std::string m_line;
    int m_count = 0;
};

// A symbol's line is "section:offset name address [flags] module". The last symbol at or below the address
// names it, once another one has shown where that function ends.
bool FindFunction(MapLines& lines, std::uint32_t address, SourcePlace& place) {
    while (lines.Next() && !lines.Holds(kLineNumbers)) {
        const std::vector<std::string> words = lines.GetWords();
        if (words.size() < 4 || words[0].find(':') == std::string::npos) continue;
        const std::uint32_t start = HexStringToInt(words[2]);
        if (start <= address && start != 0) place = {words.back(), words[1], {}};
        if (start >= address) return !place.function.empty();
    }
    return false;
}

// The entries are "line 0001:offset", several to a row. Finds the one with that offset, or else the two of
// the row around it; empty when there are none.
std::string FindLineInRow(const std::vector<std::string>& words, std::uint32_t offset) {
    std::string lineBefore;
    std::string around;
    for (std::size_t index = 0; index + 1 < words.size(); index += 2) {
        if (!words[index + 1].starts_with(kCodeSection)) continue;
        const std::uint32_t start = HexStringToInt(words[index + 1].substr(kCodeSection.size()));
        if (start == offset) return words[index];
        if (start > offset && !lineBefore.empty() && around.empty())
            around = lineBefore + " - " + words[index];
        lineBefore = start < offset ? words[index] : "";
    }
    return around;
}

bool FindLine(MapLines& lines, std::uint32_t offset, SourcePlace& place) {
    bool isInModule = false;
    while (place.line.empty() && lines.Next()) {
        if (lines.Holds(kLineNumbers))
            isInModule = lines.Holds(place.module);
        else if (isInModule)
            place.line = FindLineInRow(lines.GetWords(), offset);
    }
    return !place.line.empty();
}

}  // namespace

std::uint32_t HexStringToInt(const std::string& text) {
    std::istringstream stream(text);
    std::uint32_t value = 0;
    std::string rest;
    if (!(stream >> std::hex >> value) || stream >> rest)
        throw std::invalid_argument("HexStringToInt(): Invalid format");
    return value;
}

std::optional<SourcePlace> FindInMapFile(CStdioFile& file, std::uint32_t address) {
    MapLines lines(file);
    if (!lines.SkipTo(kLoadAddress)) return std::nullopt;
    const std::uint32_t loadAddress = HexStringToInt(lines.GetTextAfter(kLoadAddress));
    const std::uint32_t offset = address - (address < loadAddress ? 0 : loadAddress) - kCodeStart;
    SourcePlace place;
    const bool found = lines.SkipTo("PUBLICS BY VALUE") && FindFunction(lines, address, place) &&
                       FindLine(lines, offset, place);
    return found ? std::optional(place) : std::nullopt;
}
