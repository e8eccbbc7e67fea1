// Small text helpers of the SDK's own code.
#pragma once
#include <string>
#include <string_view>

namespace QVXSDK {

// Standard base64 with padding, without line breaks.
std::string base64Encode(std::string_view bytes);
// std::invalid_argument for a length that is not a multiple of 4.
std::string base64Decode(const std::string& text);

// What was inserted is not searched again.
void replaceAll(std::wstring& text, std::wstring_view pattern, std::wstring_view replacement);
bool isPrintableText(std::string_view text); // ASCII from space to tilde, and not empty
std::string utf8FromWide(std::wstring_view text);

} // namespace QVXSDK
