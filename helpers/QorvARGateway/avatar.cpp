#include "helpers/QorvARGateway/avatar.h"
#include "platform/text/text.h"
#include <cstring>

namespace vc::argateway {
namespace {

// Mirthwell repeats the expression table while the avatar loads. From here on it is complete.
constexpr int settledAfter = 5;

constexpr std::size_t expressionNameSize = 32;

// Reads a table from front to back and stops at its end.
class Reader {
public:
    explicit Reader(std::span<const std::byte> data) : left_(data) {}

    bool read(void* to, std::size_t size)
    {
        if (size > left_.size()) return false;
        if (size) std::memcpy(to, left_.data(), size);
        left_ = left_.subspan(size);
        return true;
    }
    template <class T>
    bool read(std::vector<T>& items, std::size_t count)
    {
        if (count > left_.size() / sizeof(T)) return false;
        items.resize(count);
        return read(items.data(), count * sizeof(T));
    }

private:
    std::span<const std::byte> left_;
};

} // namespace

static_assert(offsetof(ArAccessory, dataLength) == 128 && offsetof(ArAccessory, info) == 140 &&
              offsetof(ArAccessory, data) == 160);

struct Avatar::Accessories {
    std::vector<ArAccessoryGroup> groups;
    std::vector<std::int32_t> counts;
    std::vector<ArAccessory> entries;
    std::vector<std::vector<std::uint8_t>> data; // of each entry
    ArAccessoryTable table{};
};

bool Avatar::beginLoad(const wchar_t* path, const Requests::Callback& callback)
{
    if (!path) {
        requests_.refuse(AR_AVATAR_LOAD, callback, AR_BAD_REQUEST);
        return false;
    }
    {
        const std::lock_guard lock(mutex_);
        if (path_ != path) {
            if (!requests_.begin(AR_AVATAR_LOAD, callback)) return false;
            forget();
            path_ = path;
            wantsPicture_ = callback.takesImage;
            return true;
        }
    }
    requests_.refuse(AR_AVATAR_LOAD, callback, AR_SAME_AVATAR);
    return false;
}

// After a failure the user may try the same file again.
void Avatar::onLoadResult(int result)
{
    const std::lock_guard lock(mutex_);
    if (!requests_.isPending(AR_AVATAR_LOAD)) return;
    isAccepted_ = result >= 1;
    if (isAccepted_) return finishLoad();
    path_.clear();
    requests_.end(AR_AVATAR_LOAD, AR_REQUEST_FAILED);
}

void Avatar::onExpressions(std::span<const std::byte> table)
{
    auto expressions = std::make_shared<Expressions>();
    for (Reader reader(table);;) {
        char name[expressionNameSize + 1] = {};
        std::int32_t value = 0;
        if (!reader.read(name, expressionNameSize) || !reader.read(&value, sizeof value)) break;
        expressions->push_back({name, value});
    }
    const std::lock_guard lock(mutex_);
    expressions_ = std::move(expressions);
    ++receptions_;
    finishLoad();
}

void Avatar::onPicture(std::shared_ptr<const Image> picture, std::span<const std::byte> accessories)
{
    std::shared_ptr<Accessories> parsed = parse(accessories);
    const std::lock_guard lock(mutex_);
    picture_ = std::move(picture);
    accessories_ = std::move(parsed);
    finishLoad();
}

// Requires the lock.
void Avatar::finishLoad()
{
    if (isAccepted_ && isSettled() && (!wantsPicture_ || picture_))
        requests_.end(AR_AVATAR_LOAD, AR_DONE, wantsPicture_ ? picture_ : nullptr);
}

void Avatar::reset()
{
    const std::lock_guard lock(mutex_);
    forget();
    path_.clear();
}

// Requires the lock.
void Avatar::forget()
{
    isAccepted_ = false;
    receptions_ = 0;
    expressions_.reset();
    picture_.reset();
    accessories_.reset();
    lent_.clear();
}

// Requires the lock.
bool Avatar::isSettled() const
{
    return receptions_ >= settledAfter;
}

// Requires the lock.
void Avatar::lend(std::shared_ptr<const void> object)
{
    if (std::ranges::find(lent_, object) == lent_.end()) lent_.push_back(std::move(object));
}

bool Avatar::hasExpressions() const
{
    const std::lock_guard lock(mutex_);
    return isSettled();
}

int Avatar::expressionCount()
{
    const std::lock_guard lock(mutex_);
    knownExpressions_ = isSettled() ? expressions_->size() : 0;
    return int(knownExpressions_);
}

bool Avatar::getExpressionNames(const char** names)
{
    const std::lock_guard lock(mutex_);
    const std::size_t count = isSettled() ? std::min(knownExpressions_, expressions_->size()) : 0;
    if (std::any_of(names, names + count, [](const char* name) { return name; })) return false;
    for (std::size_t i = 0; i < count; ++i) names[i] = (*expressions_)[i].name.c_str();
    lend(expressions_);
    return true;
}

std::optional<int> Avatar::expressionValue(std::string_view name) const
{
    const std::lock_guard lock(mutex_);
    if (isSettled())
        for (const Expression& expression : *expressions_)
            if (expression.name == name) return expression.value;
    return std::nullopt;
}

std::shared_ptr<Avatar::Accessories> Avatar::parse(std::span<const std::byte> table)
{
    auto parsed = std::make_shared<Accessories>();
    Reader reader(table);
    std::uint32_t groupCount = 0;
    if (!reader.read(&groupCount, sizeof groupCount) || !reader.read(parsed->groups, groupCount) ||
        !reader.read(parsed->counts, groupCount))
        return nullptr;
    for (const std::int32_t count : parsed->counts)
        for (std::int32_t i = 0; i < count; ++i) {
            ArAccessory entry{};
            std::vector<std::uint8_t> data;
            if (!reader.read(&entry, offsetof(ArAccessory, data)) || !reader.read(data, entry.dataLength))
                return nullptr;
            parsed->entries.push_back(entry);
            parsed->data.push_back(std::move(data));
        }
    for (std::size_t i = 0; i < parsed->entries.size(); ++i) parsed->entries[i].data = parsed->data[i].data();
    parsed->table = {std::int32_t(groupCount), std::int32_t(parsed->entries.size()), parsed->groups.data(),
                     parsed->counts.data(), parsed->entries.data()};
    return parsed;
}

const ArAccessoryTable* Avatar::accessories()
{
    const std::lock_guard lock(mutex_);
    if (!accessories_ || requests_.isPending(AR_AVATAR_LOAD)) return nullptr;
    lend(accessories_);
    return &accessories_->table;
}

int Avatar::accessoryIndex(const wchar_t* name) const
{
    const std::u16string wanted = text::toUtf16(name);
    const std::lock_guard lock(mutex_);
    if (!accessories_) return -1;
    const auto hasName = [&](const ArAccessory& entry) {
        const auto* const begin = reinterpret_cast<const char16_t*>(entry.name);
        return std::u16string_view(begin, std::find(begin, begin + std::size(entry.name), 0)) == wanted;
    };
    const auto entry = std::ranges::find_if(accessories_->entries, hasName);
    return entry == accessories_->entries.end() ? -1 : int(entry - accessories_->entries.begin());
}

void Avatar::changeAccessory(int index, const ArAccessoryInfo& info)
{
    const std::lock_guard lock(mutex_);
    if (accessories_ && std::size_t(index) < accessories_->entries.size())
        accessories_->entries[std::size_t(index)].info = info;
}

} // namespace vc::argateway
