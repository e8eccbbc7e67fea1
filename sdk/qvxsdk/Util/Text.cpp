#include "platform/text/text.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/Util/Text.h"
#include <algorithm>
#include <glib.h>
#include <stdexcept>

namespace QVXSDK {

std::string base64Encode(std::string_view bytes)
{
    const GstPtr<gchar> text(g_base64_encode(reinterpret_cast<const guchar*>(bytes.data()), bytes.size()));
    std::string result = text.get();
    return result;
}

std::string base64Decode(const std::string& text)
{
    if (text.size() % 4) throw std::invalid_argument("The base64 text is not devisible by 4");
    gsize size = 0;
    const GstPtr<guchar> bytes(g_base64_decode(text.c_str(), &size));
    std::string result(reinterpret_cast<const char*>(bytes.get()), size);
    return result;
}

void replaceAll(std::wstring& text, std::wstring_view pattern, std::wstring_view replacement)
{
    if (pattern.empty()) return;
    for (size_t at = 0; (at = text.find(pattern, at)) != text.npos; at += replacement.size())
        text.replace(at, pattern.size(), replacement);
}

bool isPrintableText(std::string_view text)
{
    return !text.empty() &&
           std::all_of(text.begin(), text.end(), [](char c) { return c >= ' ' && c <= '~'; });
}

std::string utf8FromWide(std::wstring_view text)
{
    return vc::text::toUtf8(text);
}

} // namespace QVXSDK
