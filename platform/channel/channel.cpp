// A channel is a file mapped by its holders. Liveness is tracked by locks on two of its bytes, which the
// kernel releases when a process dies. Creating, joining and leaving happen under a lock of the whole folder,
// so nobody sees a half-created or half-removed channel.
#include "platform/channel/channel.h"
#include "platform/paths/paths.h"
#include <atomic>
#include <cctype>
#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <filesystem>
#include <linux/futex.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace vc {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr uint64_t magic = 0x314c4e4843'5156; // identifies the file type and version
constexpr off_t ownerByte = 0, holderByte = 1, changeByte = 2;
constexpr auto lockTimeout = 1s;  // time-out for a lock held by a hung process
constexpr auto ownerCheck = 10ms; // how soon a waiting reader notices that the owner was killed

struct flock record(short type, off_t byte, off_t count = 1)
{
    struct flock lock {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = byte;
    lock.l_len = count;
    return lock;
}

bool take(int file, short type, off_t byte)
{
    struct flock lock = record(type, byte);
    return fcntl(file, F_OFD_SETLK, &lock) == 0;
}

bool heldByOthers(int file, off_t byte, off_t count = 1)
{
    struct flock lock = record(F_WRLCK, byte, count);
    return fcntl(file, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

// Returns false when `attempt` kept failing because another process hangs.
template <class Attempt>
bool soon(Attempt attempt)
{
    const auto deadline = Clock::now() + lockTimeout;
    while (!attempt()) {
        if (Clock::now() > deadline) return false;
        std::this_thread::sleep_for(50us);
    }
    return true;
}

// Any text can name a channel: "Local\Vireocast Virtual Camera", a device id, a path.
std::string fileName(std::string_view name)
{
    static constexpr char digits[] = "0123456789abcdef";
    std::string file;
    for (const unsigned char c : name) {
        if ((c < 0x80 && std::isalnum(c)) || c == '_' || c == '-' || (c == '.' && !file.empty()))
            file += char(c);
        else
            file += {'%', digits[c >> 4], digits[c & 15]};
    }
    if (file.size() > 200) {
        uint64_t hash = 0xcbf29ce484222325; // FNV-1a: the same in every process
        for (const unsigned char c : name) hash = (hash ^ c) * 0x100000001b3;
        file = file.substr(0, 180) + '~' + std::to_string(hash);
    }
    return file.empty() ? "%" : file;
}

std::filesystem::path channels()
{
    try {
        return paths::runtime() / "channels";
    } catch (const std::exception&) { // the folder belongs to another user: treat it as missing
        return {};
    }
}

bool sameFile(int file, const std::string& path)
{
    struct stat ours {};
    struct stat there {};
    return fstat(file, &ours) == 0 && lstat(path.c_str(), &there) == 0 && ours.st_ino == there.st_ino &&
           ours.st_dev == there.st_dev;
}

// Holds the lock of the folder in which all channels lie.
class Folder {
public:
    explicit Folder(std::filesystem::path path) : path_(std::move(path))
    {
        ::mkdir(path_.c_str(), 0700);
        folder_ = ::open(path_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW);
        if (folder_ < 0) return;
        locked_ = soon([this] { return flock(folder_, LOCK_EX | LOCK_NB) == 0; });
    }
    ~Folder()
    {
        const int error = errno;
        if (locked_) flock(folder_, LOCK_UN); // a child that was just forked may still have it open
        if (folder_ >= 0) ::close(folder_);
        errno = error;
    }
    Folder(const Folder&) = delete;
    explicit operator bool() const { return locked_; }
    std::string file(std::string_view name) const { return path_ / fileName(name); }

    static bool ownerLives(const std::string& path)
    {
        const int file = ::open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
        const bool lives = file >= 0 && heldByOthers(file, ownerByte);
        if (file >= 0) ::close(file);
        return lives;
    }

    // Removes the files of channels whose holders were all killed.
    void sweep() const
    {
        std::error_code ignored;
        for (const auto& entry : std::filesystem::directory_iterator(path_, ignored)) {
            const int file = ::open(entry.path().c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
            if (file < 0) continue;
            if (!heldByOthers(file, ownerByte, 2)) ::unlink(entry.path().c_str());
            ::close(file);
        }
    }

private:
    std::filesystem::path path_;
    int folder_ = -1;
    bool locked_ = false;
};

} // namespace

struct alignas(64) Channel::Control {
    uint64_t magic;
    std::atomic<uint32_t> signals;
};

Channel& Channel::operator=(Channel&& other) noexcept
{
    if (this == &other) return *this;
    leave();
    control_ = std::exchange(other.control_, nullptr);
    mapped_ = std::exchange(other.mapped_, 0);
    file_ = std::exchange(other.file_, -1);
    owner_ = std::exchange(other.owner_, false);
    path_ = std::move(other.path_);
    return *this;
}

// Requires the folder lock. Earlier holders keep their mapping of the unlinked file.
Channel Channel::create(const std::string& path, size_t size, bool owner)
{
    Channel made;
    ::unlink(path.c_str());
    const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW, 0600);
    if (file < 0) return made;
    made.file_ = file;
    made.path_ = path;
    made.mapped_ = sizeof(Control) + size;
    // Allocate now: on a full disk a later write to the mapping would raise SIGBUS.
    int error = 0;
    while ((error = posix_fallocate(file, 0, off_t(made.mapped_))) == EINTR) {
    }
    void* memory =
        error ? MAP_FAILED : mmap(nullptr, made.mapped_, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (!error && memory == MAP_FAILED) error = errno;
    if (error) {
        ::unlink(path.c_str());
        made.release();
        errno = error;
        return made;
    }
    made.control_ = new (memory) Control{};
    made.control_->magic = magic;
    made.owner_ = owner && take(file, F_WRLCK, ownerByte);
    take(file, F_RDLCK, holderByte);
    return made;
}

// Under the lock of the folder.
Channel Channel::attach(const std::string& path)
{
    Channel joined;
    const int file = ::open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
    if (file < 0) return joined;
    joined.file_ = file;
    struct stat info {};
    const bool alive = heldByOthers(file, ownerByte, 2) && fstat(file, &info) == 0 && S_ISREG(info.st_mode) &&
                       size_t(info.st_size) >= sizeof(Control);
    void* memory =
        alive ? mmap(nullptr, size_t(info.st_size), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0) : MAP_FAILED;
    if (memory != MAP_FAILED && static_cast<Control*>(memory)->magic == magic) {
        joined.control_ = static_cast<Control*>(memory);
        joined.mapped_ = size_t(info.st_size);
        joined.path_ = path;
        take(file, F_RDLCK, holderByte);
        return joined;
    }
    if (memory != MAP_FAILED) munmap(memory, size_t(info.st_size));
    joined.release();
    errno = ENOENT;
    return joined;
}

Channel Channel::own(std::string_view name, size_t size)
{
    const Folder folder(channels());
    if (!folder) return {};
    const std::string path = folder.file(name);
    if (Folder::ownerLives(path)) {
        errno = EBUSY;
        return {};
    }
    folder.sweep();
    return create(path, size, true);
}

Channel Channel::join(std::string_view name)
{
    const Folder folder(channels());
    return folder ? attach(folder.file(name)) : Channel();
}

Channel Channel::share(std::string_view name, size_t size)
{
    const Folder folder(channels());
    if (!folder) return {};
    const std::string path = folder.file(name);
    if (Channel present = attach(path)) {
        if (present.bytes().size() >= size) return present;
        present.release();
        errno = EINVAL;
        return {};
    }
    folder.sweep();
    return create(path, size, false);
}

void Channel::leave()
{
    if (!control_) return;
    struct flock all = record(F_UNLCK, ownerByte, 2);
    fcntl(file_, F_OFD_SETLK, &all); // closing is not enough when a child that was just forked has it open
    if (owner_) syscall(SYS_futex, &control_->signals, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
    if (!heldByOthers(file_, ownerByte, 2)) {
        const Folder folder(std::filesystem::path(path_).parent_path());
        if (folder && !heldByOthers(file_, ownerByte, 2) && sameFile(file_, path_)) ::unlink(path_.c_str());
    }
    release();
}

void Channel::release()
{
    if (control_) munmap(control_, mapped_);
    if (file_ >= 0) ::close(file_);
    control_ = nullptr;
    mapped_ = 0;
    file_ = -1;
    owner_ = false;
}

std::span<std::byte> Channel::bytes() const
{
    if (!control_) return {};
    return {reinterpret_cast<std::byte*>(control_) + sizeof(Control), mapped_ - sizeof(Control)};
}

bool Channel::hasOwner() const
{
    return owner_ || (control_ && heldByOthers(file_, ownerByte));
}
bool Channel::hasOthers() const
{
    return control_ && heldByOthers(file_, ownerByte, 2);
}

bool Channel::locked(const std::function<void()>& change) const
{
    // A file lock, because libc trusts the contents of a mutex and would crash on garbage in shared memory.
    if (!control_ || !soon([&] { return take(file_, F_WRLCK, changeByte); })) return false;
    struct Unlock {
        int file;
        ~Unlock() { take(file, F_UNLCK, changeByte); }
    } unlock{file_};
    change();
    return true;
}

void Channel::signal() const
{
    if (!control_) return;
    control_->signals.fetch_add(1, std::memory_order_release);
    // The first waiter wakes the others, so that their number costs the caller nothing. Should it be killed
    // just then, they notice the signal at their next check of the owner.
    syscall(SYS_futex, &control_->signals, FUTEX_WAKE, 1, nullptr, nullptr, 0);
}

uint32_t Channel::signalCount() const
{
    return control_ ? control_->signals.load(std::memory_order_acquire) : 0;
}

bool Channel::wait(uint32_t seen, std::chrono::milliseconds limit) const
{
    const auto deadline = Clock::now() + limit;
    while (signalCount() == seen) {
        const auto left = std::min<Clock::duration>(deadline - Clock::now(), ownerCheck);
        if (left <= Clock::duration::zero() || !hasOwner()) return false;
        const timespec slice{0, std::chrono::duration_cast<std::chrono::nanoseconds>(left).count()};
        if (syscall(SYS_futex, &control_->signals, FUTEX_WAIT, seen, &slice, nullptr, 0) == 0 &&
            signalCount() != seen)
            syscall(SYS_futex, &control_->signals, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
    }
    return true;
}

} // namespace vc
