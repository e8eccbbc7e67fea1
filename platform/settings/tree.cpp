#include "platform/settings/tree.h"
#include <algorithm>

namespace vc::settings {
namespace {

char folded(char c)
{
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
}

// The length of the common prefix of two keys, up to and including its last "/".
std::size_t commonGroups(std::string_view a, std::string_view b)
{
    std::size_t common = 0;
    for (std::size_t i = 0; i < std::min(a.size(), b.size()) && folded(a[i]) == folded(b[i]); ++i)
        if (a[i] == '/') common = i + 1;
    return common;
}

} // namespace

bool ByKey::operator()(std::string_view a, std::string_view b) const
{
    const std::size_t shorter = std::min(a.size(), b.size());
    for (std::size_t i = 0; i < shorter; ++i) {
        const auto x = static_cast<unsigned char>(folded(a[i]));
        const auto y = static_cast<unsigned char>(folded(b[i]));
        if (x != y) return x < y;
    }
    return a.size() < b.size();
}

std::string normalized(std::string_view key)
{
    std::string result;
    result.reserve(key.size());
    for (char c : key)
        if (c != '/' || (!result.empty() && result.back() != '/')) result.push_back(c);
    if (!result.empty() && result.back() == '/') result.pop_back();
    return result;
}

std::pair<Tree::const_iterator, Tree::const_iterator> below(const Tree& tree, std::string_view key)
{
    if (key.empty()) return {tree.begin(), tree.end()};
    std::string bound(key);
    bound.push_back('/');
    const auto first = tree.lower_bound(bound);
    bound.back() = '/' + 1;
    return {first, tree.lower_bound(bound)};
}

bool put(Tree& tree, std::string_view key, Value value)
{
    auto next = tree.lower_bound(key);
    if (next != tree.end() && !ByKey()(key, next->first)) {
        if (next->second == value) return false;
        next->second = std::move(value);
        return true;
    }
    // The entry that shares the most levels with the key is adjacent to its position.
    std::string spelled(key);
    std::size_t common = 0;
    const auto follow = [&](const std::string& neighbour) {
        const std::size_t shared = commonGroups(key, neighbour);
        if (shared <= common) return;
        common = shared;
        spelled.replace(0, shared, neighbour, 0, shared);
    };
    if (next != tree.end()) follow(next->first);
    if (next != tree.begin()) follow(std::prev(next)->first);
    tree.emplace_hint(next, std::move(spelled), std::move(value));
    return true;
}

bool erase(Tree& tree, std::string_view key)
{
    const std::size_t before = tree.size();
    if (const auto found = tree.find(key); found != tree.end()) tree.erase(found);
    const auto [first, end] = below(tree, key);
    tree.erase(first, end);
    return tree.size() != before;
}

void Changes::put(std::string_view key, const Value& value)
{
    settings::put(set, key, value);
}

void Changes::remove(std::string_view key)
{
    erase(set, key);
    removed.emplace(key);
}

bool Changes::applyTo(Tree& tree) const
{
    bool differs = false;
    for (const std::string& key : removed) differs |= erase(tree, key);
    for (const auto& [key, value] : set) differs |= settings::put(tree, key, value);
    return differs;
}

void Changes::applyTo(Changes& earlier) const
{
    for (const std::string& key : removed) earlier.remove(key);
    for (const auto& [key, value] : set) earlier.put(key, value);
}

} // namespace vc::settings
