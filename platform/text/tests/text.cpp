#include "platform/text/text.h"
#include <gtest/gtest.h>
#include <random>

using namespace vc::text;

TEST(Text, ConvertsBetweenAllThree)
{
    const struct {
        std::string utf8;
        std::u16string utf16;
        std::wstring wide;
    } cases[] = {
        {"", u"", L""},
        {"a/b c", u"a/b c", L"a/b c"},
        {"Größe €", u"Größe €", L"Größe €"},
        {"\U0001F3A5 \U0010FFFF", u"\U0001F3A5 \U0010FFFF", L"\U0001F3A5 \U0010FFFF"},
        {"\uD7FF\uE000\uFFFF", u"\uD7FF\uE000\uFFFF", L"\uD7FF\uE000\uFFFF"},
        {std::string("a\0b", 3), std::u16string(u"a\0b", 3), std::wstring(L"a\0b", 3)},
    };
    for (const auto& text : cases) {
        SCOPED_TRACE(text.utf8);
        EXPECT_EQ(toUtf16(text.utf8), text.utf16);
        EXPECT_EQ(toUtf16(text.wide), text.utf16);
        EXPECT_EQ(toWide(text.utf8), text.wide);
        EXPECT_EQ(toWide(text.utf16), text.wide);
        EXPECT_EQ(toUtf8(text.utf16), text.utf8);
        EXPECT_EQ(toUtf8(text.wide), text.utf8);
    }
}

TEST(Text, ReplacesWhatIsBroken)
{
    const struct {
        std::string_view utf8;
        std::u16string_view expected;
    } cases[] = {
        {"a\x80z", u"a\uFFFDz"},                           // begins in the middle
        {"a\xC3", u"a\uFFFD"},                             // cut off
        {"\xE2\x82z", u"\uFFFDz"},                         // cut off by the next character
        {"\xF0\x9F\x8E\xC3\xA9", u"\uFFFD\u00E9"},         // which survives
        {"\xC0\xAF", u"\uFFFD\uFFFD"},                     // overlong encoding of "/"
        {"\xE0\x80\xAF", u"\uFFFD\uFFFD\uFFFD"},           // the same in three bytes
        {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD"},           // half of a surrogate pair
        {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD"}, // beyond the last character
        {"\xFF", u"\uFFFD"},
    };
    for (const auto& text : cases) EXPECT_EQ(toUtf16(text.utf8), text.expected) << text.utf8;

    const char16_t halves[] = {0xDC00, 'a', 0xD800, 0xD83C, 0xDFA5, 0xD800};
    EXPECT_EQ(toUtf8(std::u16string_view(halves, 6)), "\uFFFDa\uFFFD\U0001F3A5\uFFFD");
    const wchar_t outside[] = {0xD800, 'a', 0x110000, -1};
    EXPECT_EQ(toUtf8(std::wstring_view(outside, 4)), "\uFFFDa\uFFFD\uFFFD");
}

// The output is always well formed: a second pass through any conversion changes nothing.
TEST(Text, AnyBytesGiveWellFormedText)
{
    std::mt19937 random(1);
    for (int round = 0; round < 20000; ++round) {
        std::string bytes(random() % 12, '\0');
        for (char& byte : bytes) byte = static_cast<char>(random() % 4 ? 0x80 + random() % 0x80 : random());
        const std::wstring wide = toWide(bytes);
        const std::string clean = toUtf8(wide);
        ASSERT_EQ(toWide(clean), wide);
        ASSERT_EQ(toUtf8(toUtf16(bytes)), clean);
    }
}
