// The property sets of the maker's PCI capture cards. No Linux driver offers them; only simulated cards do.
//
//     PropertySets card(node);
//     if (card.supports(hdcp, PropertySets::Readable) && card.get(hdcp, payload)) …
//
// Callers serialise all calls on one card.
#pragma once
#include "platform/link/link.h"

namespace vc::vendor {

enum PropertySet : unsigned {
    SignalPropertySet,    // A1DFC885-1DFB-4A70-8F99-A5CBAF52ACC4
    DevicePropertySet,    // 1BF3FF28-38E7-43A0-840F-CE944918E318
    InfoFramePropertySet, // 8A80D56F-FAC5-4692-A416-CF20D4A18F47
    EDIDPropertySet,      // E1516243-554D-4E04-9A2E-E5396CEFD725
    SplitterPropertySet,  // 3BEF700E-CE26-4C62-9BC8-035B07F2CBCD
    LEDPropertySet,       // 1F92A5BF-FFBC-4093-9C57-BFC0237289DF
};

struct Property {
    PropertySet set;
    unsigned id;
    std::size_t size; // of its payload

    constexpr unsigned code() const { return set << 16 | id; }
};

class PropertySets {
public:
    enum Support { Readable = 1, Writable = 2 };

    explicit PropertySets(const std::string& node) : link_(link::openChannel(node, link::Channel::Properties))
    {
    }
    bool isOpen() const { return link_ != nullptr; }
    bool isUnplugged() const { return link_->isUnplugged(); }

    bool supports(const Property& property, Support access)
    {
        const int mask = link_->size(property.code());
        return mask > 0 && mask & access;
    }

    // `payload` holds the leading bytes of the request and receives the whole answer.
    [[nodiscard]] bool get(const Property& property, link::Bytes& payload)
    {
        payload.resize(property.size);
        return link_->read(property.code(), payload, payload) >= 0;
    }

    // The payload is padded with zeros.
    [[nodiscard]] bool set(const Property& property, link::Bytes payload)
    {
        payload.resize(property.size);
        return link_->write(property.code(), payload) >= 0;
    }

private:
    const std::unique_ptr<link::Link> link_;
};

} // namespace vc::vendor
