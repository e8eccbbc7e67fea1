#include "gst-plugins/src/videocommon/element.h"
#include "platform/gst/path.h"

namespace vc::video {

Settings::Settings(std::span<const Property> properties) : properties_(properties), values_(properties.size())
{
    for (size_t i = 0; i < properties.size(); ++i) values_[i].number = properties[i].initial;
}

Settings Settings::with(size_t index, const GValue* value) const
{
    Settings result = *this;
    Value& next = result.values_[index] = {};
    switch (properties_[index].type) {
    case Property::flag:
        next.number = g_value_get_boolean(value);
        break;
    case Property::integer:
        next.number = g_value_get_int(value);
        break;
    case Property::natural:
        next.number = g_value_get_uint(value);
        break;
    case Property::real:
        next.number = g_value_get_float(value);
        break;
    case Property::text:
        if (const char* text = g_value_get_string(value)) next.text = text;
        break;
    case Property::path:
        next.text = pathFromVariant(g_value_get_variant(value));
        break;
    case Property::structure:
        if (void* copy = g_value_dup_boxed(value))
            next.structure.reset(static_cast<GstStructure*>(copy), gst_structure_free);
        break;
    case Property::bytes:
        if (void* shared = g_value_dup_boxed(value))
            next.bytes.reset(static_cast<GBytes*>(shared), g_bytes_unref);
        break;
    }
    return result;
}

void Settings::read(size_t index, GValue* value) const
{
    const Value& stored = values_[index];
    if (G_VALUE_HOLDS_STRING(value))
        return g_value_set_string(value, stored.text.empty() ? nullptr : stored.text.c_str());
    if (G_VALUE_HOLDS_BOOLEAN(value)) return g_value_set_boolean(value, stored.number != 0);
    GValue number = G_VALUE_INIT;
    g_value_set_double(g_value_init(&number, G_TYPE_DOUBLE), stored.number);
    g_value_transform(&number, value);
}

std::span<const uint8_t> Settings::bytes(std::string_view name) const
{
    GBytes* const bytes = find(name).bytes.get();
    if (!bytes) return {};
    return {static_cast<const uint8_t*>(g_bytes_get_data(bytes, nullptr)), g_bytes_get_size(bytes)};
}

double Settings::field(std::string_view name, const char* field) const
{
    const GstStructure* const fields = structure(name);
    const GValue* const value = fields ? gst_structure_get_value(fields, field) : nullptr;
    GValue number = G_VALUE_INIT;
    g_value_init(&number, G_TYPE_DOUBLE);
    return value && g_value_transform(value, &number) ? g_value_get_double(&number) : 0;
}

const Settings::Value& Settings::find(std::string_view name) const
{
    for (size_t i = 0; i < properties_.size(); ++i)
        if (properties_[i].name == name) return values_[i];
    g_error("no property \"%.*s\"", int(name.size()), name.data()); // a misspelt property name in the element
}

} // namespace vc::video
