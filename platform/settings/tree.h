// The values of one store in key order, and changes to them. Internal to the settings service.
#pragma once
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace vc::settings {

// Ignores the case of ASCII letters. The descendants of a key are contiguous in this order.
struct ByKey {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

// A text is a list of one. Texts that begin with "@" are kept as QSettings writes them, with "@@".
using Value = std::vector<std::string>;
using Tree = std::map<std::string, Value, ByKey>;

// Without a leading, trailing or doubled "/".
std::string normalized(std::string_view key);

// The range of entries below "key/".
std::pair<Tree::const_iterator, Tree::const_iterator> below(const Tree& tree, std::string_view key);

// Both return whether the tree changed. Existing groups keep their spelling.
bool put(Tree& tree, std::string_view key, Value value);
bool erase(Tree& tree, std::string_view key); // with all below

// First the removals, then the values.
struct Changes {
    std::set<std::string, ByKey> removed;
    Tree set;

    bool empty() const { return removed.empty() && set.empty(); }
    void put(std::string_view key, const Value& value);
    void remove(std::string_view key);
    bool applyTo(Tree& tree) const;
    void applyTo(Changes& earlier) const;
};

} // namespace vc::settings
