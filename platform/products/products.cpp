#include "platform/products/products.h"
#include "platform/products/table.h"
#include <algorithm>
#include <charconv>
#include <cstdio>
#include <optional>

namespace vc::products {
namespace {

// The hexadecimal number that follows a lower-case label, in any letter case.
std::optional<std::uint32_t> numberAfter(std::string_view text, std::string_view label)
{
    const auto same = [](char a, char b) { return (a >= 'A' && a <= 'Z' ? a + ('a' - 'A') : a) == b; };
    const auto found = std::search(text.begin(), text.end(), label.begin(), label.end(), same);
    if (found == text.end()) return {};
    const char* begin = &*found + label.size();
    std::uint32_t number = 0;
    if (std::from_chars(begin, text.data() + text.size(), number, 16).ptr == begin) return {};
    return number;
}

} // namespace

std::string Product::key() const
{
    char text[64];
    if (transport == Transport::Usb)
        std::snprintf(text, sizeof text, "vid_%04x&pid_%04x", vendor, ids[0]);
    else
        std::snprintf(text, sizeof text, "ven_%04x&dev_%04x&subsys_%08x", vendor, ids[0], pciSubsystem);
    return text;
}

std::span<const Product> all()
{
    return table();
}

const Product* findUsb(int vendor, int id)
{
    if (id <= 0) return nullptr; // unused places hold 0
    for (const Product& product : table())
        if (product.transport == Transport::Usb && product.vendor == vendor &&
            std::find(product.ids.begin(), product.ids.end(), id) != product.ids.end())
            return &product;
    return nullptr;
}

const Product* findPci(int vendor, int device, std::uint32_t subsystem)
{
    for (const Product& product : table())
        if (product.transport == Transport::Pci && product.vendor == vendor && product.ids[0] == device &&
            product.pciSubsystem == subsystem)
            return &product;
    return nullptr;
}

const Product* ofPath(std::string_view path)
{
    if (const auto vendor = numberAfter(path, "vid_"), id = numberAfter(path, "&pid_"); vendor && id)
        return findUsb(static_cast<int>(*vendor), static_cast<int>(*id));
    const auto vendor = numberAfter(path, "ven_"), device = numberAfter(path, "&dev_"),
               subsystem = numberAfter(path, "&subsys_");
    return vendor && device && subsystem
               ? findPci(static_cast<int>(*vendor), static_cast<int>(*device), *subsystem)
               : nullptr;
}

bool is(Special what, UsbId id)
{
    return std::ranges::any_of(specialTable(), [&](const SpecialProduct& row) {
        return row.what == what && row.vendor == id.vendor && row.product == id.product;
    });
}

bool is(Special what, std::string_view path)
{
    return is(what, UsbId{numberAfter(path, "vid_").value_or(0), numberAfter(path, "&pid_").value_or(0)});
}

UsbId usbIdOf(Special what)
{
    for (const SpecialProduct& row : specialTable())
        if (row.what == what) return {row.vendor, row.product};
    return {};
}

std::string keyOf(int model, std::string_view part)
{
    for (const Product& product : table())
        if (product.model == model && product.part == part) return product.key();
    return {};
}

} // namespace vc::products
