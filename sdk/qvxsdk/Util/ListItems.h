// The definitions behind QvxList. A source file that includes this makes lists of one more type:
//     template class QVXSDK::QvxList<QVXSDK::Device::QvxDevice>;
#pragma once
#include <qvxsdk/QvxList.h>
#include <stdexcept>

namespace QVXSDK {

template <class T>
QvxList<T>::QvxList() : mItems(new std::vector<T>)
{
}

template <class T>
QvxList<T>::QvxList(const QvxList& other) : mItems(new std::vector<T>(*other.mItems))
{
}

template <class T>
QvxList<T>& QvxList<T>::operator=(const QvxList& other)
{
    if (this != &other) {
        std::vector<T> copy(*other.mItems); // a failure leaves this list as it was
        mItems->swap(copy);
    }
    return *this;
}

template <class T>
QvxList<T>::~QvxList()
{
    delete mItems;
}

template <class T>
std::uint64_t QvxList<T>::size() const
{
    return mItems->size();
}

template <class T>
T& QvxList<T>::at(std::uint64_t index)
{
    return mItems->at(index);
}

template <class T>
T QvxList<T>::at(std::uint64_t index) const
{
    return mItems->at(index);
}

template <class T>
void QvxList<T>::pushBack(T value)
{
    mItems->push_back(std::move(value));
}

template <class T>
void QvxList<T>::erase(std::uint64_t index)
{
    if (index >= mItems->size()) throw std::out_of_range("QvxList::erase");
    mItems->erase(mItems->begin() + static_cast<std::ptrdiff_t>(index));
}

template <class T>
void QvxList<T>::clear()
{
    mItems->clear();
}

template <class T>
T* QvxList<T>::begin()
{
    return mItems->data();
}

template <class T>
T* QvxList<T>::end()
{
    return mItems->data() + mItems->size();
}

template <class T>
const T* QvxList<T>::begin() const
{
    return mItems->data();
}

template <class T>
const T* QvxList<T>::end() const
{
    return mItems->data() + mItems->size();
}

} // namespace QVXSDK
