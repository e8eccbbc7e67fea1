#include "gst-plugins/src/elementcommon/properties.h"
#include "platform/gst/path.h"

namespace vc::elements {

Settings::Settings(std::span<const Property> properties) : properties_(properties), values_(properties.size())
{
    for (size_t i = 0; i < properties.size(); ++i) values_[i].number = properties[i].initial;
}

bool Settings::set(size_t index, const GValue* value)
{
    Value next;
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
    case Property::choice:
        next.number = g_value_get_enum(value);
        break;
    case Property::text:
        if (const char* text = g_value_get_string(value)) next.text = text;
        break;
    case Property::path:
        next.text = pathFromVariant(g_value_get_variant(value));
        break;
    case Property::structure:
    case Property::bytes:
        if (void* boxed = g_value_dup_boxed(value))
            next.boxed = {boxed, [type = G_VALUE_TYPE(value)](void* owned) { g_boxed_free(type, owned); }};
        break;
    }
    const bool changed = next != values_[index];
    values_[index] = std::move(next);
    return changed;
}

void Settings::get(size_t index, GValue* value) const
{
    const Property& property = properties_[index];
    const Value& stored = values_[index];
    const double number = property.compute ? property.compute(*this) : stored.number;
    switch (property.type) {
    case Property::flag:
        return g_value_set_boolean(value, number != 0);
    case Property::integer:
        return g_value_set_int(value, int(number));
    case Property::natural:
        return g_value_set_uint(value, guint(number));
    case Property::real:
        return g_value_set_float(value, float(number));
    case Property::choice:
        return g_value_set_enum(value, int(number));
    case Property::text:
        return g_value_set_string(value, stored.text.empty() ? nullptr : stored.text.c_str());
    default:
        return; // the other types are write-only
    }
}

const GstStructure* Settings::structure(std::string_view name) const
{
    return static_cast<const GstStructure*>(find(name).boxed.get());
}

std::span<const uint8_t> Settings::bytes(std::string_view name) const
{
    auto* const bytes = static_cast<GBytes*>(find(name).boxed.get());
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
        if (properties_[i].label.name == name) return values_[i];
    g_error("no property \"%.*s\"", int(name.size()), name.data()); // a misspelt property name in the element
}

static GParamSpec* specOf(const Property& property)
{
    static constexpr int access[] = {G_PARAM_WRITABLE, G_PARAM_READWRITE, G_PARAM_READABLE};
    const auto flags = GParamFlags(access[property.access] | G_PARAM_STATIC_STRINGS);
    const auto& [name, nick, blurb] = property.label;
    const double min = property.min, max = property.max, initial = property.initial;
    switch (property.type) {
    case Property::flag:
        return g_param_spec_boolean(name, nick, blurb, initial != 0, flags);
    case Property::integer:
        return g_param_spec_int(name, nick, blurb, int(min), int(max), int(initial), flags);
    case Property::natural:
        return g_param_spec_uint(name, nick, blurb, guint(min), guint(max), guint(initial), flags);
    case Property::real:
        return g_param_spec_float(name, nick, blurb, float(min), float(max), float(initial), flags);
    case Property::choice:
        return g_param_spec_enum(name, nick, blurb, property.choices(), int(initial), flags);
    case Property::text:
        return g_param_spec_string(name, nick, blurb, nullptr, flags);
    case Property::path:
        return g_param_spec_variant(name, nick, blurb, G_VARIANT_TYPE_ARRAY, nullptr, flags);
    case Property::structure:
        return g_param_spec_boxed(name, nick, blurb, GST_TYPE_STRUCTURE, flags);
    case Property::bytes:
        return g_param_spec_boxed(name, nick, blurb, G_TYPE_BYTES, flags);
    }
    return nullptr;
}

void installProperties(GObjectClass* type, guint firstId, std::span<const Property> properties)
{
    for (const Property& property : properties)
        g_object_class_install_property(type, firstId++, specOf(property));
}

} // namespace vc::elements
