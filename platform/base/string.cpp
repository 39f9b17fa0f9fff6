/*
 * Implements the string class, printf-like formatting and comparison without regard to case, all
 * on UTF-8 text. Positions and lengths are counted in bytes. Left, Mid, Right and CutLength pass
 * their cuts through CharacterStart, so that they don't split a character. FormatText sets the C
 * locale for its thread and lets a Formatter walk through the format; this rebuilds each directive
 * for snprintf to match the argument that was really given. Case changes and CompareNoCase work
 * character by character with the same lower-case mapping.
 */
#include "platform/base/string.h"

#include <locale.h>

#include <QChar>
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "common/older_texts.h"
#include "common/utf8.h"

namespace {

// Codes from kStrayByte on are not handed to QChar and come back unchanged.
char32_t LowerCode(char32_t code) {
    if (code < 0x80) return code >= 'A' && code <= 'Z' ? code + 32 : code;
    return code < kStrayByte ? QChar::toLower(code) : code;
}

// Maps one code to one code, so "ß" stays as it is and doesn't become "SS".
char32_t UpperCode(char32_t code) {
    if (code < 0x80) return code >= 'a' && code <= 'z' ? code - 32 : code;
    return code < kStrayByte ? QChar::toUpper(code) : code;
}

// Whether a plain char is signed depends on the platform. As a signed char, a byte from 0x80 on is
// negative everywhere.
bool IsAscii(std::string_view text) {
    return std::all_of(text.begin(), text.end(),
                       [](char byte) { return static_cast<signed char>(byte) >= 0; });
}

// ASCII text keeps its length and is changed in place. Other text is built anew, since a
// character's other case may take a different number of bytes: "ı" has two, its capital "I" one.
template <typename Change>
std::string ChangeCharacters(const std::string& text, Change change) {
    std::string changed;
    if (IsAscii(text)) {
        changed = text;
        for (char& character : changed)
            character = static_cast<char>(change(static_cast<char32_t>(character)));
        return changed;
    }
    changed.reserve(text.size());
    for (std::size_t position = 0; position < text.size();) {
        const Utf8Character character = DecodeUtf8At(text, position);
        AppendUtf8(changed, change(character.code));
        position += character.length;
    }
    return changed;
}

// The start of the character that holds this position.
std::size_t CharacterStart(std::string_view text, std::size_t position) {
    // A UTF-8 character has at most four bytes, so its start is at most three bytes back.
    // Continuation bytes are skipped; the first other byte decides. In "aé" (61 C3 A9), position 2
    // finds C3 one byte back with length 2, which reaches beyond the position, so the result is 1.
    // Position 1 finds "a", which ends there, and stays 1.
    for (std::size_t back = 1; back <= 3 && back <= position; ++back) {
        const std::size_t start = position - back;
        if ((static_cast<unsigned char>(text[start]) & 0xC0) == 0x80) continue;
        return DecodeUtf8At(text, start).length > back ? start : position;
    }
    return position;
}

// A negative position becomes 0 and one beyond the end becomes the size, so that substr, insert
// and erase don't throw.
std::size_t ClampPosition(std::string_view text, int position) {
    return std::clamp<std::int64_t>(position, 0, static_cast<std::int64_t>(text.size()));
}

int FoundPosition(std::size_t position) {
    return position == std::string::npos ? -1 : static_cast<int>(position);
}

// Formatting must not follow the user's locale, whatever the program or a library has set.
class CLocaleScope {
public:
    // uselocale changes only the calling thread, so other threads keep their locale. Without this,
    // a German locale would print 1.5 as "1,5".
    CLocaleScope() : m_previous(uselocale(CLocale())) {}
    ~CLocaleScope() { uselocale(m_previous); }
    CLocaleScope(const CLocaleScope&) = delete;
    CLocaleScope& operator=(const CLocaleScope&) = delete;

private:
    static locale_t CLocale() {
        static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
        return locale;
    }
    locale_t m_previous;
};

// The first call only measures, the second writes. The extra byte in the size is for the closing
// zero, which falls on the string's own terminator. The value's type must be the one that the
// directive names, because snprintf can't check it.
template <typename Value>
std::string PrintOne(const std::string& directive, Value value) {
    const int length = std::snprintf(nullptr, 0, directive.c_str(), value);
    std::string text(static_cast<std::size_t>(std::max(length, 0)), '\0');
    std::snprintf(text.data(), text.size() + 1, directive.c_str(), value);
    return text;
}

// Widths and precisions beyond this come from damaged formats.
constexpr int largestFieldWidth = 65536;

// Walks through a format and takes the arguments as it needs them.
class Formatter {
public:
    // Keeps only a view and pointers, so the format and the arguments must outlive the formatter.
    Formatter(std::string_view format, std::initializer_list<FormatArgument> arguments)
        : m_format(format), m_next(arguments.begin()), m_end(arguments.end()) {}

    // Copies plain text up to the next percent sign, or to the end when there is none, and leaves
    // the rest to Directive, which moves m_position on. The result is moved out, so this runs once
    // per object.
    std::string Run() {
        while (m_position < m_format.size()) {
            const std::size_t percent = std::min(m_format.find('%', m_position), m_format.size());
            m_result += m_format.substr(m_position, percent - m_position);
            m_position = percent;
            if (m_position < m_format.size()) Directive();
        }
        return std::move(m_result);
    }

private:
    char Current() const { return m_position < m_format.size() ? m_format[m_position] : '\0'; }

    // Builds a directive of its own from the parsed pieces: stars are replaced by their numbers
    // and size prefixes are dropped. "%-*I64d" with the arguments 8 and 5 is printed with
    // "%-8lld".
    void Directive() {
        const std::size_t start = m_position++;
        std::string directive = "%";
        // The test for zero is needed because strchr also finds the terminator of its list and
        // would take the end of the format for a flag.
        while (Current() && std::strchr("-+ #0", Current()))
            directive += m_format[m_position++];
        const int width = Number();
        // As in C, a negative width from a star means left alignment.
        if (width < 0) directive += '-';
        if (width != 0) directive += std::to_string(std::abs(width));
        int precision = -1;
        if (Current() == '.') {
            ++m_position;
            // A point without digits means precision 0. A negative one from a star counts as none,
            // as in C.
            precision = Number();
            if (precision >= 0) directive += '.' + std::to_string(precision);
        }
        SkipSizePrefix();
        const char conversion = Current();
        if (conversion) ++m_position;
        if (conversion == '%') {
            m_result += '%';
        } else if (!conversion || !std::strchr("diuxXocCsSeEfFgGaAp", conversion)) {
            // An unknown or incomplete directive appears as it was written: "%y" stays "%y". %n is
            // among these, so it never reaches snprintf.
            m_result += m_format.substr(start, m_position - start);
        } else if (m_next != m_end) {
            // When the arguments have run out, the directive prints nothing.
            Convert(directive, conversion, precision, *m_next++);
        }
    }

    int Number() {
        if (Current() == '*') {
            ++m_position;
            // A star takes its argument from the same sequence as the conversions, before the
            // value itself. A missing one counts as 0.
            const std::int64_t value = m_next == m_end ? 0 : (m_next++)->Signed();
            return static_cast<int>(std::clamp<std::int64_t>(value, -largestFieldWidth, largestFieldWidth));
        }
        int value = 0;
        // Limiting after every digit keeps a long row of digits from overflowing the int.
        while (Current() >= '0' && Current() <= '9')
            value = std::min(value * 10 + (m_format[m_position++] - '0'), largestFieldWidth);
        return value;
    }

    // The prefix can be ignored, because each argument knows its own width. I64 and I32 are
    // Microsoft's notation.
    void SkipSizePrefix() {
        if (m_format.substr(m_position, 3) == "I64" || m_format.substr(m_position, 3) == "I32")
            m_position += 3;
        while (Current() && std::strchr("hlLqjztw", Current()))
            ++m_position;
    }

    void Convert(std::string directive, char conversion, int precision, const FormatArgument& argument) {
        switch (conversion) {
            case 'd':
            case 'i':
                // Signed has already widened the value to 64 bits, so "ll" is right for every
                // integer argument.
                m_result += PrintOne(directive + "lld", static_cast<long long>(argument.Signed()));
                break;
            case 'u':
            case 'x':
            case 'X':
            case 'o':
                m_result += PrintOne(directive + "ll" + conversion,
                                     static_cast<unsigned long long>(argument.Unsigned()));
                break;
            case 'c':
            case 'C':
                m_result += PrintOne(directive + 'c', static_cast<int>(argument.Signed()));
                break;
            case 's':
            case 'S': {
                std::string text = argument.Text();
                // The precision counts bytes, and snprintf alone would cut in the middle of a
                // character. "%.2s" of "aé" prints "a".
                if (precision >= 0) text.resize(CutLength(text, static_cast<std::size_t>(precision)));
                m_result += PrintOne(directive + 's', text.c_str());
                break;
            }
            case 'p':
                // Sixteen upper-case digits, whatever flags, width or precision the format has.
                m_result += PrintOne("%016llX", static_cast<unsigned long long>(argument.Unsigned()));
                break;
            default:
                m_result += PrintOne(directive + conversion, argument.Real());
        }
    }

    std::string_view m_format;
    std::size_t m_position = 0;
    const FormatArgument* m_next;
    const FormatArgument* m_end;
    std::string m_result;
};

}  // namespace

std::int64_t FormatArgument::Signed() const {
    // A real number outside the range of the integer has no defined conversion, so it is limited
    // to just below 2^63 on either side: 1e30 gives 9200000000000000000.
    if (m_kind == Kind::Real) return static_cast<std::int64_t>(std::clamp(m_real, -9.2e18, 9.2e18));
    // An unsigned 32-bit value printed with %d shows as the signed number with the same bits.
    return m_wide ? m_integer : static_cast<std::int32_t>(m_integer);
}

// Narrow values are cut to 32 bits again after Signed has extended their sign, so a narrow -1
// prints with %x as ffffffff and a wide one as sixteen f's.
std::uint64_t FormatArgument::Unsigned() const {
    const std::int64_t value = Signed();
    return m_wide || m_kind == Kind::Real ? static_cast<std::uint64_t>(value)
                                          : static_cast<std::uint32_t>(value);
}

double FormatArgument::Real() const {
    return m_kind == Kind::Real ? m_real : static_cast<double>(m_integer);
}

// Lets %s print a number as its digits where C would take it for a pointer.
std::string FormatArgument::Text() const {
    if (m_kind == Kind::Text) return std::string(m_text);
    if (m_kind == Kind::Real) return PrintOne("%g", m_real);
    return std::to_string(m_integer);
}

CString FormatText(const char* format, std::initializer_list<FormatArgument> arguments) {
    const CLocaleScope cLocale;
    return Formatter(format ? format : "", arguments).Run();
}

// Rounds down to a whole character, so the result may be shorter than asked: Left(2) of "aé" is
// "a".
CString CString::Left(int count) const {
    return m_text.substr(0, CharacterStart(m_text, ClampPosition(m_text, count)));
}

CString CString::Mid(int first) const {
    return m_text.substr(CharacterStart(m_text, ClampPosition(m_text, first)));
}

// Both ends are rounded down, so adjoining ranges neither lose nor repeat a character. In "aéb",
// which has four bytes, Mid(0, 2) is "a" and Mid(2, 2) is "éb". The length is limited before it is
// added to the start, so the end stays within the text.
CString CString::Mid(int first, int count) const {
    const std::size_t start = ClampPosition(m_text, first);
    const std::size_t length = std::min(m_text.size() - start, ClampPosition(m_text, count));
    const std::size_t wholeStart = CharacterStart(m_text, start);
    return m_text.substr(wholeStart, CharacterStart(m_text, start + length) - wholeStart);
}

// The start is rounded up, unlike in Mid, so that the result has at most `count` bytes: Right(1)
// of "aé" is empty.
CString CString::Right(int count) const {
    std::size_t start = m_text.size() - ClampPosition(m_text, count);
    const std::size_t characterStart = CharacterStart(m_text, start);
    if (characterStart != start) start = characterStart + DecodeUtf8At(m_text, characterStart).length;
    return m_text.substr(start);
}

CString CString::SpanIncluding(const char* characters) const {
    return m_text.substr(0, m_text.find_first_not_of(characters));
}

CString CString::SpanExcluding(const char* characters) const {
    return m_text.substr(0, m_text.find_first_of(characters));
}

// Call it with start at 0 and repeat until start is -1; an empty result comes with that. Rows of
// separators count as one. For "a,,b" split at commas, the calls give "a" with start 2, "b" with
// start 4, then nothing with -1.
CString CString::Tokenize(const char* separators, int& start) const {
    if (start < 0) return {};
    const std::size_t first = m_text.find_first_not_of(separators, static_cast<std::size_t>(start));
    if (first == std::string::npos) {
        start = -1;
        return {};
    }
    const std::size_t end = std::min(m_text.find_first_of(separators, first), m_text.size());
    start = static_cast<int>(std::min(end + 1, m_text.size()));
    return m_text.substr(first, end - first);
}

int CString::Find(char character, int start) const {
    return start < 0 ? -1 : FoundPosition(m_text.find(character, static_cast<std::size_t>(start)));
}

int CString::Find(const char* part, int start) const {
    return start < 0 ? -1 : FoundPosition(m_text.find(part, static_cast<std::size_t>(start)));
}

int CString::FindOneOf(const char* characters) const {
    return FoundPosition(m_text.find_first_of(characters));
}

int CString::ReverseFind(char character) const {
    return FoundPosition(m_text.rfind(character));
}

int CString::Replace(char from, char to) {
    const auto count = std::count(m_text.begin(), m_text.end(), from);
    std::replace(m_text.begin(), m_text.end(), from, to);
    return static_cast<int>(count);
}

int CString::Replace(const char* from, const char* to) {
    const std::string_view old = from;
    // An empty text would be found at the same position for ever.
    if (old.empty()) return 0;
    std::string changed;
    int count = 0;
    std::size_t position = 0;
    // The search goes on behind each match in the old text, so inserted text isn't searched again
    // and replacing "a" by "aa" ends. A null `to` deletes the matches. m_text changes only after
    // the loop, so both arguments may point into it.
    for (std::size_t found; (found = m_text.find(old, position)) != std::string::npos; ++count) {
        changed.append(m_text, position, found - position).append(to ? to : "");
        position = found + old.size();
    }
    if (count > 0) m_text = changed.append(m_text, position);
    return count;
}

int CString::Remove(char character) {
    return static_cast<int>(std::erase(m_text, character));
}

int CString::Insert(int index, const char* text) {
    m_text.insert(ClampPosition(m_text, index), text);
    return GetLength();
}

int CString::Insert(int index, char character) {
    m_text.insert(ClampPosition(m_text, index), 1, character);
    return GetLength();
}

// Erasing stops at the end of the text however large the count is; a count of zero or less changes
// nothing.
int CString::Delete(int index, int count) {
    if (count > 0) m_text.erase(ClampPosition(m_text, index), static_cast<std::size_t>(count));
    return GetLength();
}

CString& CString::TrimLeft(const char* characters) {
    m_text.erase(0, std::min(m_text.find_first_not_of(characters), m_text.size()));
    return *this;
}

CString& CString::TrimRight(const char* characters) {
    // When every character is to go, npos + 1 wraps to 0 and the whole text is erased.
    m_text.erase(m_text.find_last_not_of(characters) + 1);
    return *this;
}

CString& CString::Trim(const char* characters) {
    return TrimRight(characters).TrimLeft(characters);
}

// A zero as the character makes an empty set, so nothing is trimmed.
CString& CString::TrimLeft(char character) {
    return TrimLeft(std::string(1, character).c_str());
}

CString& CString::TrimRight(char character) {
    return TrimRight(std::string(1, character).c_str());
}

CString& CString::Trim(char character) {
    return Trim(std::string(1, character).c_str());
}

CString& CString::MakeUpper() {
    m_text = ChangeCharacters(m_text, UpperCode);
    return *this;
}

CString& CString::MakeLower() {
    m_text = ChangeCharacters(m_text, LowerCode);
    return *this;
}

// Compares bytes, which for valid UTF-8 gives the order of the character codes. Null counts as an
// empty text.
int CString::Compare(const char* other) const {
    return m_text.compare(other ? other : "");
}

int CString::CompareNoCase(const char* other) const {
    return ::CompareNoCase(m_text, other ? other : "");
}

CString ValidUtf8(std::string_view text) {
    return CString(ToValidUtf8(text));
}

std::size_t CutLength(std::string_view text, std::size_t maximum) {
    return text.size() <= maximum ? text.size() : CharacterStart(text, maximum);
}

// The field ends in a zero unless its size is 0. One byte is kept for it: a field of three bytes
// takes only "a" of "aéb", since "é" would need the third. memmove allows the text to overlap the
// field.
void CopyText(char* field, std::size_t fieldSize, std::string_view text) {
    if (fieldSize == 0) return;
    const std::size_t length = CutLength(text, fieldSize - 1);
    std::memmove(field, text.data(), length);
    field[length] = '\0';
}

// Each side advances by its own character length, because the two cases of a letter may differ in
// their number of bytes. The order is that of the lower-case codes.
int CompareNoCase(std::string_view left, std::string_view right) {
    std::size_t leftPosition = 0;
    std::size_t rightPosition = 0;
    while (leftPosition < left.size() && rightPosition < right.size()) {
        const Utf8Character leftCharacter = DecodeUtf8At(left, leftPosition);
        const Utf8Character rightCharacter = DecodeUtf8At(right, rightPosition);
        const char32_t leftCode = LowerCode(leftCharacter.code);
        const char32_t rightCode = LowerCode(rightCharacter.code);
        if (leftCode != rightCode) return leftCode < rightCode ? -1 : 1;
        leftPosition += leftCharacter.length;
        rightPosition += rightCharacter.length;
    }
    // At least one text has ended here, and the one with a rest is the greater: "ab" against "abc"
    // gives 0 - 1 = -1, equal texts give 0.
    return static_cast<int>(leftPosition < left.size()) - static_cast<int>(rightPosition < right.size());
}
