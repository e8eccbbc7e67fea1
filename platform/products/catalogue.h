// How the maker's software catalogue names products.
#pragma once

namespace vc::products {

// The catalogue lists these devices under the key of another one.
inline constexpr struct {
    const char* listed;
    const char* device;
} catalogueAliases[] = {{"vid_3a9f&pid_c52b", "VID_3A9F&PID_E6D4"}};

} // namespace vc::products
