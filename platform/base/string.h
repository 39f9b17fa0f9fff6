// 8-bit texts of the system. Their code page is UTF-8; stored texts from before that are Windows-1252
// and are recognised by ValidUtf8().
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

class CString;

// One value for CString::Format(). It knows its own type, so a format meant for another size
// of number, or a wrong one in a translated text, prints something sensible instead of reading stray memory.
class FormatArgument {
public:
    enum class Kind { Integer, Real, Text, Pointer };

    template <std::integral Integer>
    FormatArgument(Integer value)
        : m_kind(Kind::Integer), m_wide(sizeof(Integer) > 4), m_integer(static_cast<std::int64_t>(value)) {}
    template <typename Enum>
    requires std::is_enum_v<Enum> FormatArgument(Enum value)
        : FormatArgument(static_cast<std::underlying_type_t<Enum>>(value)) {}
    FormatArgument(double value) : m_kind(Kind::Real), m_real(value) {}
    FormatArgument(const char* text) : m_kind(Kind::Text), m_text(text ? text : "(null)") {}
    FormatArgument(const std::string& text) : m_kind(Kind::Text), m_text(text) {}
    FormatArgument(std::string_view text) : m_kind(Kind::Text), m_text(text) {}
    FormatArgument(const CString& text);
    FormatArgument(const void* pointer)
        : m_kind(Kind::Pointer), m_wide(true), m_integer(reinterpret_cast<std::intptr_t>(pointer)) {}

    std::int64_t Signed() const;
    std::uint64_t Unsigned() const;
    double Real() const;
    std::string Text() const;

private:
    Kind m_kind;
    bool m_wide = false;
    std::int64_t m_integer = 0;
    double m_real = 0;
    std::string_view m_text;
};

// The printf conversions (%d %i %u %x %X %o %c %s %e %f %g %p, flags, width, precision, any size prefix),
// always in the C locale.
CString FormatText(const char* format, std::initializer_list<FormatArgument> arguments);

class CString {
public:
    CString() = default;
    CString(const char* text) : m_text(text ? text : "") {}
    CString(const char* text, int length) : m_text(text, static_cast<std::size_t>(length)) {}
    CString(const std::string& text) : m_text(text) {}
    CString(std::string&& text) : m_text(std::move(text)) {}
    explicit CString(std::string_view text) : m_text(text) {}
    explicit CString(char character, int count = 1) : m_text(static_cast<std::size_t>(count), character) {}

    operator const char*() const { return m_text.c_str(); }
    const std::string& String() const { return m_text; }

    int GetLength() const { return static_cast<int>(m_text.size()); }
    bool IsEmpty() const { return m_text.empty(); }
    void Empty() { m_text.clear(); }
    template <std::integral Index>
    char operator[](Index index) const {
        return m_text[static_cast<std::size_t>(index)];
    }

    // Positions and counts are bytes. One that falls inside a character moves to the character's start
    // (Right: to its end), so that no part ever holds half a character or more bytes than asked for.
    CString Left(int count) const;
    CString Mid(int first) const;
    CString Mid(int first, int count) const;
    CString Right(int count) const;
    CString SpanIncluding(const char* characters) const;
    CString SpanExcluding(const char* characters) const;
    // The next part between the characters given; `start` moves on and is -1 after the last part.
    CString Tokenize(const char* separators, int& start) const;

    int Find(char character, int start = 0) const;
    int Find(const char* part, int start = 0) const;
    int FindOneOf(const char* characters) const;
    int ReverseFind(char character) const;

    int Replace(char from, char to);
    int Replace(const char* from, const char* to);
    int Remove(char character);
    int Insert(int index, const char* text);
    int Insert(int index, char character);
    int Delete(int index, int count = 1);

    CString& TrimLeft(const char* characters = " \t\r\n\v\f");
    CString& TrimRight(const char* characters = " \t\r\n\v\f");
    CString& Trim(const char* characters = " \t\r\n\v\f");
    CString& TrimLeft(char character);
    CString& TrimRight(char character);
    CString& Trim(char character);

    CString& MakeUpper();
    CString& MakeLower();

    int Compare(const char* other) const;
    int CompareNoCase(const char* other) const;

    template <typename... Arguments>
    void Format(const char* format, const Arguments&... arguments) {
        *this = FormatText(format, {FormatArgument(arguments)...});
    }
    template <typename... Arguments>
    void AppendFormat(const char* format, const Arguments&... arguments) {
        m_text += FormatText(format, {FormatArgument(arguments)...}).m_text;
    }

    CString& operator+=(const CString& other) {
        m_text += other.m_text;
        return *this;
    }
    CString& operator+=(const char* other) {
        m_text += other ? other : "";
        return *this;
    }
    CString& operator+=(char character) {
        m_text += character;
        return *this;
    }

    friend CString operator+(const CString& left, const CString& right) { return left.m_text + right.m_text; }
    friend CString operator+(const CString& left, const char* right) { return CString(left) += right; }
    friend CString operator+(const char* left, const CString& right) { return CString(left) += right; }
    // Only for real characters: a number moves the pointer, as in text + text.GetLength().
    friend CString operator+(const CString& left, std::same_as<char> auto right) {
        return left.m_text + right;
    }
    friend CString operator+(std::same_as<char> auto left, const CString& right) {
        return left + right.m_text;
    }

    friend bool operator==(const CString& left, const CString& right) { return left.m_text == right.m_text; }
    friend bool operator==(const CString& left, const char* right) { return left.Compare(right) == 0; }
    friend auto operator<=>(const CString& left, const CString& right) { return left.Compare(right) <=> 0; }
    friend auto operator<=>(const CString& left, const char* right) { return left.Compare(right) <=> 0; }

private:
    std::string m_text;
};

inline FormatArgument::FormatArgument(const CString& text) : FormatArgument(text.String()) {}

// The text as valid UTF-8: unchanged when it is, otherwise taken as Windows-1252.
CString ValidUtf8(std::string_view text);

// The largest length up to `maximum` that does not end inside a character.
std::size_t CutLength(std::string_view text, std::size_t maximum);
// Fills a fixed text field: as much of the text as fits without cutting a character, then a zero.
void CopyText(char* field, std::size_t fieldSize, std::string_view text);
template <std::size_t Size>
void CopyText(char (&field)[Size], std::string_view text) {
    CopyText(field, Size, text);
}

// Compares texts without regard to letter case, accented letters included. Returns <0, 0 or >0.
int CompareNoCase(std::string_view left, std::string_view right);
