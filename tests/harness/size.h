// The size of pictures in a test: ThreadSanitizer is slow, so `./test --tsan` asks for small ones.
//
//   const auto [width, height] = vc::harness::pictureSize();   // 1920x1080, or what VC_TEST_SIZE says
#pragma once
#include <cstdio>
#include <cstdlib>

namespace vc::harness {

struct Size {
    unsigned width = 1920, height = 1080;
};

inline Size pictureSize(Size usual = {})
{
    const char* wanted = std::getenv("VC_TEST_SIZE");
    Size size;
    return wanted && std::sscanf(wanted, "%ux%u", &size.width, &size.height) == 2 ? size : usual;
}

} // namespace vc::harness
