// Internal to the products service.
#pragma once
#include "platform/products/products.h"

namespace vc::products {

inline constexpr std::uint16_t makerUsb = 0x3A9F, makerPci = 0x1C7F;
std::span<const Product> table();

} // namespace vc::products
