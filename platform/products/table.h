// Internal to the products service.
#pragma once
#include "platform/products/products.h"
#include "platform/products/special.h"

namespace vc::products {

inline constexpr std::uint16_t makerUsb = 0x3A9F, makerPci = 0x1C7F;
std::span<const Product> table();

struct SpecialProduct {
    Special what;
    std::uint16_t product;
    std::uint16_t vendor = makerUsb;
};
std::span<const SpecialProduct> specialTable();

} // namespace vc::products
