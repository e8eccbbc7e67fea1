// The three kinds of text that cross the SDK's boundary. A handle is never null, owns its text and
// copies it deeply; the characters are allocated and freed inside the SDK.
#pragma once
#include <cstddef>
#include <qvxsdk/QvxExport.h>
#include <string>

namespace QVXSDK {

template <class C>
class QVXSDK_API QvxBasicString {
public:
    QvxBasicString();
    QvxBasicString(const QvxBasicString& other);
    QvxBasicString& operator=(const QvxBasicString& other);
    ~QvxBasicString();

    void setString(const C* text); // up to its terminator; null sets the empty text
    const C* getString() const;    // never null; valid until the handle changes
    bool isEmpty() const;
    std::size_t size() const; // code units without the zero

    bool operator==(const QvxBasicString& other) const;
    bool operator!=(const QvxBasicString& other) const { return !(*this == other); }

private:
    std::basic_string<C>* mText;
};

using QvxString = QvxBasicString<char>;        // UTF-8
using QvxWString = QvxBasicString<wchar_t>;    // UTF-32: wchar_t has 32 bits
using QvxU16String = QvxBasicString<char16_t>; // UTF-16

} // namespace QVXSDK
