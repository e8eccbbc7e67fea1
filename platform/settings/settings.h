// Persistent settings: one tree of values per application, shared by the whole process and stored in
// $XDG_CONFIG_HOME/Quorvane/<application>.conf, an INI file that QSettings can read.
//
//   using vc::settings::store;
//   store().set("Global/AutoUpdate", false);
//   store().get("Global/AutoUpdate", true)              the default decides the type
//   store("Halvorin").get("server_port", "12345")
//   store().remove("StreamProfile/" + segment(id));     with all that lies below
//
// Any thread may call. Reads and writes touch memory only; a written value is visible to the process at once
// and reaches the file within 200 ms. Changes by other processes are preserved and appear with the next write
// or flush. The file is always complete, even if the process is killed. One that was damaged from outside is
// replaced with its last good copy.
//
// A key is a path with "/" between its levels. Case is ignored and the first spelling is kept; a leading,
// trailing or doubled "/" is ignored. A value and a group may have the same name.
#pragma once
#include "platform/api.h"
#include <concepts>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace vc::settings {

using List = std::vector<std::string>;

class VC_API Store {
public:
    bool contains(std::string_view key) const; // a value, not a group

    // A missing value returns the default; one that does not convert returns false, 0 or the raw text.
    bool get(std::string_view key, bool otherwise) const;
    int get(std::string_view key, int otherwise) const;
    std::int64_t get(std::string_view key, std::int64_t otherwise) const;
    double get(std::string_view key, double otherwise) const;
    std::string get(std::string_view key, std::string_view otherwise) const;
    std::string get(std::string_view key, const char* otherwise) const;
    List get(std::string_view key, const List& otherwise) const;

    // An empty key sets nothing.
    void set(std::string_view key, std::integral auto value)
    {
        if constexpr (std::same_as<decltype(value), bool>)
            setText(key, value ? "true" : "false");
        else
            setText(key, std::to_string(value));
    }
    void set(std::string_view key, std::floating_point auto value) { setNumber(key, value); }
    void set(std::string_view key, std::convertible_to<std::string_view> auto const& value)
    {
        setText(key, value);
    }
    void set(std::string_view key, const List& value);

    // Removes the value and everything below it. A key that is empty or ends in "/" removes nothing: it is a
    // group joined with an empty name.
    void remove(std::string_view key);
    // Copies the value and everything below it, overwriting existing values.
    void copy(std::string_view from, std::string_view to);

    // Names one level below a group ("" for the top), in alphabetical order.
    List groups(std::string_view group) const;
    List values(std::string_view group) const;
    // Every value below a group, as paths relative to it.
    List all(std::string_view group) const;

    // Whether the file was damaged and the values are those of its copy, for a program that can tell the
    // user. True once, also when another process has loaded them first.
    bool takeRestored();

    // Writes pending changes and reloads those of other processes; takes milliseconds. Values are also saved
    // without it, including at exit(). Returns false when the file could not be written; saving is then
    // retried.
    bool flush();

    Store(const Store&) = delete;
    Store& operator=(const Store&) = delete;

private:
    friend VC_API Store& store(std::string_view);
    friend VC_API bool flushAll();
    explicit Store(const std::filesystem::path& file);
    ~Store();
    void setText(std::string_view key, std::string_view value);
    void setNumber(std::string_view key, double value);

    struct Data;
    std::unique_ptr<Data> data_;
};

// The store of an application; lives as long as the process.
VC_API Store& store(std::string_view application = "Vireocast");

// For a program that ends without exit(), as by _exit() or std::quick_exit().
VC_API bool flushAll();

// Escapes any text, such as a device id containing "/", into one path level, and back.
VC_API std::string segment(std::string_view text);
VC_API std::string unsegment(std::string_view level);

} // namespace vc::settings
