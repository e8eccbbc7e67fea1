#include "platform/text/text.h"
#include <cstdint>

namespace vc::text {
namespace {

constexpr char32_t replacement = 0xFFFD;

bool isScalar(char32_t c)
{
    return c < 0xD800 || (c > 0xDFFF && c <= 0x10FFFF);
}

// Each `take` removes one character, or the longest valid prefix of one, from the front of the text.

char32_t take(std::string_view& text)
{
    const auto lead = static_cast<uint8_t>(text.front());
    text.remove_prefix(1);
    if (lead < 0x80) return lead;
    if (lead < 0xC2 || lead > 0xF4) return replacement;
    const int following = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    char32_t c = lead & (0x3F >> following);
    // The first continuation byte has a narrower range where it would encode an overlong form, a surrogate or
    // a value beyond U+10FFFF.
    uint8_t low = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    uint8_t high = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    for (int i = 0; i < following; ++i) {
        if (text.empty()) return replacement;
        const auto next = static_cast<uint8_t>(text.front());
        if (next < low || next > high) return replacement;
        c = c << 6 | (next & 0x3F);
        text.remove_prefix(1);
        low = 0x80;
        high = 0xBF;
    }
    return c;
}

char32_t take(std::u16string_view& text)
{
    const char32_t first = text.front();
    text.remove_prefix(1);
    if (isScalar(first)) return first;
    if (first > 0xDBFF || text.empty() || (text.front() & 0xFC00) != 0xDC00) return replacement;
    const char32_t second = text.front();
    text.remove_prefix(1);
    return 0x10000 + ((first & 0x3FF) << 10 | (second & 0x3FF));
}

char32_t take(std::wstring_view& text)
{
    const auto c = static_cast<char32_t>(text.front());
    text.remove_prefix(1);
    return isScalar(c) ? c : replacement;
}

void put(std::string& out, char32_t c)
{
    if (c < 0x80) {
        out += static_cast<char>(c);
        return;
    }
    const int following = c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
    out += static_cast<char>((0xFF80 >> following) | c >> (6 * following));
    for (int i = following - 1; i >= 0; --i) out += static_cast<char>(0x80 | (c >> (6 * i) & 0x3F));
}

void put(std::u16string& out, char32_t c)
{
    if (c >= 0x10000) {
        out += static_cast<char16_t>(0xD7C0 + (c >> 10));
        c = 0xDC00 | (c & 0x3FF);
    }
    out += static_cast<char16_t>(c);
}

void put(std::wstring& out, char32_t c)
{
    out += static_cast<wchar_t>(c);
}

template <class Out, class In>
Out convert(In text)
{
    static_assert(sizeof(wchar_t) == 4);
    Out out;
    out.reserve(text.size());
    while (!text.empty()) put(out, take(text));
    return out;
}

} // namespace

std::string toUtf8(std::wstring_view wide)
{
    return convert<std::string>(wide);
}
std::string toUtf8(std::u16string_view utf16)
{
    return convert<std::string>(utf16);
}
std::wstring toWide(std::string_view utf8)
{
    return convert<std::wstring>(utf8);
}
std::wstring toWide(std::u16string_view utf16)
{
    return convert<std::wstring>(utf16);
}
std::u16string toUtf16(std::string_view utf8)
{
    return convert<std::u16string>(utf8);
}
std::u16string toUtf16(std::wstring_view wide)
{
    return convert<std::u16string>(wide);
}

std::vector<std::string> split(std::string_view text, std::string_view delimiter)
{
    std::vector<std::string> pieces;
    while (!text.empty()) {
        const size_t end = text.find(delimiter);
        if (end > 0) pieces.emplace_back(text.substr(0, end));
        if (end == text.npos) break;
        text.remove_prefix(end + delimiter.size());
    }
    return pieces;
}

std::string_view trimmed(std::string_view text)
{
    const size_t first = text.find_first_not_of(" \t\r");
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

std::string_view truncated(std::string_view utf8, size_t bytes)
{
    if (utf8.size() <= bytes) return utf8;
    while (bytes > 0 && (utf8[bytes] & 0xc0) == 0x80) --bytes;
    return utf8.substr(0, bytes);
}

} // namespace vc::text
