// Owns an object of a C library and frees it with that library's function.
//
//   const vc::Handle<BIO, BIO_free> file(BIO_new_file(path, "rb"));
#pragma once
#include <memory>
#include <type_traits>

namespace vc {

template <class T, auto release>
using Handle = std::unique_ptr<T, std::integral_constant<decltype(release), release>>;

} // namespace vc
