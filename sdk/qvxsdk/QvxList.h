// The only collection that crosses the SDK's boundary. A list owns its elements and copies them deeply;
// they are allocated and freed inside the SDK. Element types are those that the SDK itself hands out.
#pragma once
#include <cstdint>
#include <qvxsdk/QvxExport.h>
#include <vector>

namespace QVXSDK {

template <class T>
class QVXSDK_API QvxList {
public:
    QvxList();
    QvxList(const QvxList& other);
    QvxList& operator=(const QvxList& other);
    ~QvxList();

    std::uint64_t size() const;
    T& at(std::uint64_t index);      // std::out_of_range unless index < size()
    T at(std::uint64_t index) const; // the same, a copy
    void pushBack(T value);
    void erase(std::uint64_t index); // std::out_of_range unless index < size()
    void clear();

    // For range loops; valid until the list changes.
    T* begin();
    T* end();
    const T* begin() const;
    const T* end() const;

private:
    std::vector<T>* mItems;
};

} // namespace QVXSDK
