#include "platform/settings/settings.h"
#include "platform/log/log.h"
#include "platform/paths/paths.h"
#include "platform/settings/file.h"
#include "platform/settings/tree.h"
#include <algorithm>
#include <charconv>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <thread>
#include <unistd.h>

namespace vc::settings {
namespace {

using namespace std::chrono_literals;

bool equal(std::string_view a, std::string_view b)
{
    return !ByKey()(a, b) && !ByKey()(b, a);
}

constexpr char restoredKey[] = "SettingsFile/Restored";

// QSettings treats a leading "@" as a type marker, so it is doubled.
std::string stored(std::string_view text)
{
    std::string result(text.starts_with('@') ? "@" : "");
    return result.append(text);
}

std::string shown(const std::string& text)
{
    constexpr std::string_view bytes = "@ByteArray(";
    if (text.starts_with("@@")) return text.substr(1);
    if (text.starts_with(bytes) && text.ends_with(')'))
        return text.substr(bytes.size(), text.size() - bytes.size() - 1);
    return text;
}

template <class Number>
Number number(std::string_view text)
{
    Number value{};
    const char* end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, value);
    return result.ec == std::errc() && result.ptr == end ? value : Number{};
}

// All stores of the process and the one thread that saves them. Never destroyed: other threads may use
// a store until the process is gone.
struct Stores {
    std::mutex mutex;
    std::condition_variable changed;
    std::map<std::string, Store*, std::less<>> byApplication;
    bool unsaved = false;
    pid_t saver = 0; // the process whose thread saves: a forked child needs one of its own
};

Stores& stores()
{
    static Stores& all = *new Stores;
    return all;
}

void saveForever()
{
    std::unique_lock lock(stores().mutex);
    while (true) {
        stores().changed.wait(lock, [] { return stores().unsaved; });
        stores().unsaved = false;
        lock.unlock();
        std::this_thread::sleep_for(100ms); // changes come in bursts
        const bool saved = flushAll();
        if (!saved) std::this_thread::sleep_for(2s); // a full disk, perhaps
        lock.lock();
        if (!saved) stores().unsaved = true;
    }
}

void saveSoon()
{
    std::lock_guard lock(stores().mutex);
    stores().unsaved = true;
    if (stores().saver != getpid()) {
        stores().saver = getpid();
        std::thread(saveForever).detach();
        static const int atExit = std::atexit([] {
            if (stores().saver == getpid()) flushAll();
        });
        (void)atExit;
    }
    stores().changed.notify_one();
}

} // namespace

struct Store::Data {
    mutable std::mutex mutex; // guards tree and changes; held briefly
    Tree tree;
    Changes changes; // not in the file yet

    std::mutex saving; // guards the file
    File file;

    explicit Data(const std::filesystem::path& path) : file(path)
    {
        File::Loaded loaded = file.read();
        tree = std::move(loaded.tree);
        if (!loaded.restored) return;
        put(tree, restoredKey, {"true"});
        changes.put(restoredKey, {"true"}); // saving it also replaces the damaged file
    }

    const Value* find(std::string_view key) const
    {
        auto found = tree.find(key);
        if (found == tree.end()) found = tree.find(normalized(key));
        return found == tree.end() ? nullptr : &found->second;
    }

    // Calls `convert` with the value's text, or returns `otherwise`.
    template <class Result, class Convert>
    Result get(std::string_view key, const Result& otherwise, Convert convert) const
    {
        std::lock_guard lock(mutex);
        const Value* value = find(key);
        return value ? convert(value->empty() ? std::string() : value->front()) : otherwise;
    }

    void set(std::string_view given, Value value)
    {
        const std::string key = normalized(given);
        if (key.empty()) return;
        bool first = false;
        {
            std::lock_guard lock(mutex);
            first = changes.empty();
            changes.put(key, value);
            put(tree, key, std::move(value));
        }
        if (first) saveSoon();
    }

    // Names below a group: each is cut at the first "/" (groups), has none (values), or is whole.
    enum class Names { Groups, Values, All };
    List names(std::string_view given, Names wanted) const
    {
        const std::string group = normalized(given);
        const std::size_t skip = group.empty() ? 0 : group.size() + 1;
        List result;
        std::lock_guard lock(mutex);
        const auto [first, end] = below(tree, group);
        for (auto entry = first; entry != end; ++entry) {
            const std::string_view name = std::string_view(entry->first).substr(skip);
            const std::size_t slash = name.find('/');
            if (wanted == Names::All || (wanted == Names::Values && slash == name.npos))
                result.emplace_back(name);
            else if (wanted == Names::Groups && slash != name.npos &&
                     (result.empty() || !equal(result.back(), name.substr(0, slash))))
                result.emplace_back(name.substr(0, slash));
        }
        return result;
    }
};

Store::Store(const std::filesystem::path& file) : data_(std::make_unique<Data>(file)) {}
Store::~Store() = default;

bool Store::contains(std::string_view key) const
{
    std::lock_guard lock(data_->mutex);
    return data_->find(key);
}

bool Store::get(std::string_view key, bool otherwise) const
{
    return data_->get(key, otherwise, [](const std::string& text) {
        return !text.empty() && text != "0" && !equal(text, "false");
    });
}

int Store::get(std::string_view key, int otherwise) const
{
    return data_->get(key, otherwise, number<int>);
}

std::int64_t Store::get(std::string_view key, std::int64_t otherwise) const
{
    return data_->get(key, otherwise, number<std::int64_t>);
}

double Store::get(std::string_view key, double otherwise) const
{
    return data_->get(key, otherwise, number<double>);
}

std::string Store::get(std::string_view key, std::string_view otherwise) const
{
    return data_->get(key, std::string(otherwise), shown);
}

std::string Store::get(std::string_view key, const char* otherwise) const
{
    return get(key, std::string_view(otherwise));
}

List Store::get(std::string_view key, const List& otherwise) const
{
    std::lock_guard lock(data_->mutex);
    const Value* value = data_->find(key);
    if (!value) return otherwise;
    List list;
    std::transform(value->begin(), value->end(), std::back_inserter(list), shown);
    return list;
}

void Store::setText(std::string_view key, std::string_view value)
{
    data_->set(key, {stored(value)});
}

void Store::setNumber(std::string_view key, double value)
{
    char text[32];
    setText(key, {text, std::to_chars(text, text + sizeof text, value).ptr});
}

void Store::set(std::string_view key, const List& value)
{
    Value parts;
    std::transform(value.begin(), value.end(), std::back_inserter(parts), stored);
    data_->set(key, std::move(parts));
}

void Store::remove(std::string_view given)
{
    const std::string key = normalized(given);
    if (key.empty() || given.back() == '/') return;
    {
        std::lock_guard lock(data_->mutex);
        erase(data_->tree, key);
        data_->changes.remove(key);
    }
    saveSoon();
}

void Store::copy(std::string_view givenFrom, std::string_view givenTo)
{
    const std::string from = normalized(givenFrom), to = normalized(givenTo);
    if (from.empty() || to.empty() || equal(from, to)) return;
    {
        std::lock_guard lock(data_->mutex);
        Tree copied; // collected first, since `to` may be below `from`
        const auto take = [&](const std::string& key, const Value& value) {
            copied.emplace(to + key.substr(from.size()), value);
        };
        if (const Value* value = data_->find(from)) take(from, *value);
        const auto [first, end] = below(data_->tree, from);
        for (auto entry = first; entry != end; ++entry) take(entry->first, entry->second);
        for (const auto& [key, value] : copied) {
            data_->changes.put(key, value);
            put(data_->tree, key, value);
        }
        if (copied.empty()) return;
    }
    saveSoon();
}

List Store::groups(std::string_view group) const
{
    return data_->names(group, Data::Names::Groups);
}
List Store::values(std::string_view group) const
{
    return data_->names(group, Data::Names::Values);
}
List Store::all(std::string_view group) const
{
    return data_->names(group, Data::Names::All);
}

bool Store::takeRestored()
{
    if (!get(restoredKey, false)) return false;
    remove(restoredKey);
    return true;
}

bool Store::flush()
{
    std::lock_guard saving(data_->saving);
    Changes changes;
    {
        std::lock_guard lock(data_->mutex);
        std::swap(changes, data_->changes);
    }
    const File::Saved saved = data_->file.save(changes);
    if (!saved.written) {
        std::lock_guard lock(data_->mutex);
        data_->changes.applyTo(changes);
        data_->changes = std::move(changes);
        return false;
    }
    if (saved.foreign) {
        Tree tree = data_->file.tree();
        std::lock_guard lock(data_->mutex);
        data_->changes.applyTo(tree);
        data_->tree.swap(tree);
    }
    return true;
}

Store& store(std::string_view application)
{
    std::unique_lock lock(stores().mutex);
    auto found = stores().byApplication.find(application);
    if (found != stores().byApplication.end()) return *found->second;
    auto* const created = new Store(paths::config() / (std::string(application) + ".conf"));
    stores().byApplication.emplace(application, created);
    const bool restored = !created->data_->changes.empty();
    lock.unlock();
    if (restored) saveSoon();
    return *created;
}

bool flushAll()
{
    std::vector<Store*> all;
    {
        std::lock_guard lock(stores().mutex);
        for (const auto& [name, store] : stores().byApplication) all.push_back(store);
    }
    bool saved = true;
    for (Store* store : all) {
        bool changed = false;
        {
            // Changes that another thread is writing count as saved only when it has finished.
            const std::scoped_lock lock(store->data_->saving, store->data_->mutex);
            changed = !store->data_->changes.empty();
        }
        if (changed && !store->flush()) saved = false;
    }
    return saved;
}

std::string segment(std::string_view text)
{
    std::string level;
    for (char c : text) {
        if (c == '/')
            level.append("%2F");
        else if (c == '%')
            level.append("%25");
        else
            level.push_back(c);
    }
    return level;
}

std::string unsegment(std::string_view level)
{
    std::string text;
    for (std::size_t at = 0; at < level.size(); ++at) {
        const std::string_view escape = level.substr(at, 3);
        const bool slash = escape == "%2F", percent = escape == "%25";
        text.push_back(slash ? '/' : level[at]);
        if (slash || percent) at += 2;
    }
    return text;
}

} // namespace vc::settings
