// Internal to the products service.
#pragma once
#include "platform/products/products.h"
#include "platform/products/special.h"

namespace vc::products {

inline constexpr std::uint16_t makerUsb = 0x3A9F, makerPci = 0x1C7F;
std::span<const Product> table();
std::span<const std::pair<Special, std::uint16_t>> specialTable();

} // namespace vc::products
