// The one place that converts text between UTF-8 (files, GStreamer, GLib), UTF-16 (the suite's elements,
// QString) and wide text (32 bits here). Invalid input never fails: each broken piece becomes U+FFFD.
#pragma once
#include "platform/api.h"
#include <string>
#include <string_view>
#include <vector>

namespace vc::text {

VC_API std::string toUtf8(std::wstring_view wide);
VC_API std::string toUtf8(std::u16string_view utf16);
VC_API std::wstring toWide(std::string_view utf8);
VC_API std::wstring toWide(std::u16string_view utf16);
VC_API std::u16string toUtf16(std::string_view utf8);
VC_API std::u16string toUtf16(std::wstring_view wide);

// Returns the non-empty pieces between the delimiters. The delimiter must not be empty.
VC_API std::vector<std::string> split(std::string_view text, std::string_view delimiter);
// Without the spaces, tabs and carriage returns at both ends. Points into `text`.
VC_API std::string_view trimmed(std::string_view text);
// At most this many bytes from the start, without splitting a character.
VC_API std::string_view truncated(std::string_view utf8, size_t bytes);

} // namespace vc::text
