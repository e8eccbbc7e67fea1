#include "gst-plugins/src/audiocommon/element.h"

namespace vc::audio {

Settings::Settings(std::span<const Property> properties) : properties_(properties), values_(properties.size())
{
    for (size_t i = 0; i < properties.size(); ++i) values_[i].number = properties[i].initial;
}

size_t Settings::index(std::string_view name) const
{
    for (size_t i = 0; i < properties_.size(); ++i)
        if (properties_[i].name == name) return i;
    g_error("no property \"%.*s\"", int(name.size()), name.data()); // a misspelt property name in the element
}

} // namespace vc::audio
