#include <qvxsdk/QvxString.h>

namespace QVXSDK {

template <class C>
QvxBasicString<C>::QvxBasicString() : mText(new std::basic_string<C>)
{
}

template <class C>
QvxBasicString<C>::QvxBasicString(const QvxBasicString& other) : mText(new std::basic_string<C>(*other.mText))
{
}

template <class C>
QvxBasicString<C>& QvxBasicString<C>::operator=(const QvxBasicString& other)
{
    *mText = *other.mText;
    return *this;
}

template <class C>
QvxBasicString<C>::~QvxBasicString()
{
    delete mText;
}

template <class C>
void QvxBasicString<C>::setString(const C* text)
{
    // assign() copes with a text that points into this very string.
    if (text)
        mText->assign(text);
    else
        mText->clear();
}

template <class C>
const C* QvxBasicString<C>::getString() const
{
    return mText->c_str();
}

template <class C>
bool QvxBasicString<C>::isEmpty() const
{
    return mText->empty();
}

template <class C>
std::size_t QvxBasicString<C>::size() const
{
    return mText->size();
}

template <class C>
bool QvxBasicString<C>::operator==(const QvxBasicString& other) const
{
    return *mText == *other.mText;
}

template class QvxBasicString<char>;
template class QvxBasicString<wchar_t>;
template class QvxBasicString<char16_t>;

} // namespace QVXSDK
