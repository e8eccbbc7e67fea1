// File paths as element properties: a GVariant byte array that holds zero-terminated UTF-16. Header-only.
#pragma once
#include "platform/gst/ptr.h"
#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

namespace vc {

// Returns the path as UTF-8; empty if the variant is null or malformed.
inline std::string pathFromVariant(GVariant* variant)
{
    if (!variant || !g_variant_is_of_type(variant, G_VARIANT_TYPE_BYTESTRING)) return {};
    gsize size;
    const auto* bytes = static_cast<const char*>(g_variant_get_fixed_array(variant, &size, 1));
    std::vector<gunichar2> units(size / 2); // a copy: the bytes need not be aligned
    if (units.empty()) return {};
    memcpy(units.data(), bytes, units.size() * 2);
    const auto length = std::find(units.begin(), units.end(), 0) - units.begin();
    const GstPtr<char> converted(g_utf16_to_utf8(units.data(), length, nullptr, nullptr, nullptr));
    return converted ? converted.get() : "";
}

// Returns a floating reference.
inline GVariant* variantFromPath(const std::u16string& path)
{
    return g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, path.c_str(), (path.size() + 1) * sizeof(char16_t),
                                     1);
}

// Lets a command line give such a property as plain text: dar-file=/some/where.
inline void registerPathDeserializer()
{
    static const GstValueTable table = {
        .type = G_TYPE_VARIANT, .deserialize = [](GValue* value, const char* path) -> gboolean {
            glong length;
            gunichar2* units = g_utf8_to_utf16(path, -1, nullptr, &length, nullptr);
            if (!units) return FALSE;
            g_value_set_variant(
                value, g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, units, size_t(length + 1) * 2, 1));
            g_free(units);
            return TRUE;
        }};
    GValue probe = G_VALUE_INIT;
    g_value_init(&probe, G_TYPE_VARIANT);
    // Another plug-in may have registered it already.
    if (!gst_value_deserialize(&probe, "")) gst_value_register(&table);
    g_value_unset(&probe);
}

} // namespace vc
