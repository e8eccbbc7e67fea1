// The properties of an element as a table of rows, and immutable snapshots of their values.
//
//     static const Property properties[] = {{"amp", Property::integer, -120, 120, 0, Property::readWrite}};
//     installProperties(objectClass, 1, properties);
//     Published<Settings> settings{Settings(properties)};   // any thread may read and publish
//     const double amp = settings.get()->number("amp");
#pragma once
#include <gst/gst.h>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vc::elements {

class Settings;

/// The name of a property serves as its nick and blurb too, unless they are given.
struct Label {
    constexpr Label(const char* name) : Label(name, name, name) {}
    constexpr Label(const char* name, const char* nick, const char* blurb)
        : name(name), nick(nick), blurb(blurb)
    {
    }
    const char *name, *nick, *blurb;
};

/// One row declares a property. `text`, `path`, `structure` and `bytes` start empty. A path arrives as UTF-16
/// in a byte array (from a command line as plain text) and is UTF-8 from there on.
struct Property {
    enum Type { flag, integer, natural, real, choice, text, path, structure, bytes };
    enum Access { write, readWrite, read };

    Label label;
    Type type;
    double min = 0, max = 1, initial = 0;
    Access access = write;
    bool rebuilds = false;                        // audio: a change needs a new engine
    GType (*choices)() = nullptr;                 // choice: the enumeration's type
    double (*compute)(const Settings&) = nullptr; // read-only: computed on every query
};

/// The values of an element's properties. Copies are cheap.
class Settings {
public:
    explicit Settings(std::span<const Property> properties);

    /// These take the index of the table's row. `set` returns whether the value has changed.
    bool set(size_t index, const GValue* value);
    void get(size_t index, GValue* value) const;

    double number(std::string_view name) const { return find(name).number; }
    const std::string& text(std::string_view name) const { return find(name).text; }
    const GstStructure* structure(std::string_view name) const; // or null
    std::span<const uint8_t> bytes(std::string_view name) const;
    /// A field of a structure property. A missing field or structure counts as 0.
    double field(std::string_view name, const char* field) const;

private:
    struct Value {
        double number = 0;
        std::string text;
        std::shared_ptr<void> boxed;
        bool operator==(const Value&) const = default;
    };
    const Value& find(std::string_view name) const;

    std::span<const Property> properties_;
    std::vector<Value> values_;
};

/// The latest snapshot of a Settings class. The lock is held only while the pointer is copied.
template <class T>
class Published {
public:
    explicit Published(T first) : latest_(std::make_shared<const T>(std::move(first))) {}

    std::shared_ptr<const T> get() const
    {
        const std::lock_guard lock(mutex_);
        return latest_;
    }
    void publish(T next)
    {
        auto made = std::make_shared<const T>(std::move(next));
        const std::lock_guard lock(mutex_);
        latest_.swap(made); // the previous snapshot is destroyed without the lock
    }

private:
    mutable std::mutex mutex_;
    std::shared_ptr<const T> latest_;
};

/// Installs the rows with consecutive ids from `firstId` on.
void installProperties(GObjectClass* type, guint firstId, std::span<const Property> properties);

} // namespace vc::elements
