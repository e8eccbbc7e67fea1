#include "platform/screen/screencast.h"
#include "platform/handle.h"
#include "platform/log/log.h"
#include "platform/screen/cursor.h"
#include <algorithm>
#include <atomic>
#include <cstring>
#include <pipewire/pipewire.h>
#include <random>
#include <spa/param/video/format-utils.h>
#include <utility>

namespace vc::screen {
namespace {

// Desktops insist on room for their largest cursor: 384 pixels on GNOME.
constexpr int largestCursor = 1024;

std::uint32_t nextId()
{
    static std::atomic<std::uint32_t> next = firstSharedMonitor + std::random_device()() % 0x6000'0000;
    return next++;
}

std::string nextName(Share::Kind kind)
{
    static std::atomic<int> screens = 0, windows = 0;
    return kind == Share::Kind::Screen ? "Screen " + std::to_string(++screens)
                                       : "Window " + std::to_string(++windows);
}

std::mutex listMutex;
std::vector<std::weak_ptr<ScreenCast>>& list()
{
    static std::vector<std::weak_ptr<ScreenCast>> casts;
    return casts;
}

// Reuses the memory of released frames, since the kernel clears fresh pages first.
std::shared_ptr<std::uint8_t> takeMemory(std::size_t size)
{
    struct Pool {
        std::mutex mutex;
        std::vector<std::pair<std::size_t, std::unique_ptr<std::uint8_t[]>>> free;
    };
    static Pool& pool = *new Pool; // frames may outlive static objects
    constexpr std::size_t spare = 4;

    std::unique_ptr<std::uint8_t[]> memory;
    {
        const std::lock_guard lock(pool.mutex);
        const auto found = std::ranges::find(pool.free, size, [](const auto& each) { return each.first; });
        if (found != pool.free.end()) {
            memory = std::move(found->second);
            pool.free.erase(found);
        }
    }
    if (!memory) memory.reset(new std::uint8_t[size]);
    return {memory.release(), [size](std::uint8_t* raw) {
                std::unique_ptr<std::uint8_t[]> returned(raw);
                const std::lock_guard lock(pool.mutex);
                pool.free.emplace_back(size, std::move(returned));
                if (pool.free.size() > spare) pool.free.erase(pool.free.begin());
            }};
}

// The fourth byte of a pixel is undefined.
void copyRow(const std::uint8_t* from, std::uint8_t* to, int width, bool redFirst)
{
    using Four [[gnu::vector_size(16), gnu::aligned(1), gnu::may_alias]] = std::uint32_t;
    using One [[gnu::aligned(1), gnu::may_alias]] = std::uint32_t;
    const auto convert = [redFirst](auto pixels) {
        if (redFirst) pixels = (pixels & 0xff00) | (pixels >> 16 & 0xff) | (pixels & 0xff) << 16;
        return pixels | 0xff000000;
    };
    int x = 0;
    for (; x + 4 <= width; x += 4)
        *reinterpret_cast<Four*>(to + x * 4) = convert(*reinterpret_cast<const Four*>(from + x * 4));
    for (; x < width; ++x)
        *reinterpret_cast<One*>(to + x * 4) = convert(*reinterpret_cast<const One*>(from + x * 4));
}

template <class T>
const T* metaOf(const pw_buffer* buffer, std::uint32_t type)
{
    return static_cast<const T*>(spa_buffer_find_meta_data(buffer->buffer, type, sizeof(T)));
}

// Some desktops send the picture of a turned monitor as the hardware gets it, and report the turn.
texture::Flip uprightFlip(const pw_buffer* buffer)
{
    using enum texture::Flip;
    static constexpr texture::Flip flips[] = {none,       right,     half,     left,
                                              horizontal, upperLeft, vertical, upperRight};
    const auto* turned = metaOf<spa_meta_videotransform>(buffer, SPA_META_VideoTransform);
    return turned && turned->transform < std::size(flips) ? flips[turned->transform] : none;
}

// Owns the memory of the parameters that are built with it.
class Parameters {
public:
    Parameters() { spa_pod_builder_init(&builder_, memory_, sizeof memory_); }

    template <class... Fields>
    void add(std::uint32_t type, std::uint32_t id, Fields... fields)
    {
        spa_pod_frame frame;
        spa_pod_builder_push_object(&builder_, &frame, type, id);
        spa_pod_builder_add(&builder_, fields..., 0);
        list_.push_back(static_cast<const spa_pod*>(spa_pod_builder_pop(&builder_, &frame)));
    }

    const spa_pod** data() { return list_.data(); }
    std::uint32_t size() const { return std::uint32_t(list_.size()); }

private:
    std::uint8_t memory_[4096];
    spa_pod_builder builder_;
    std::vector<const spa_pod*> list_;
};

} // namespace

// The callbacks' data. It outlives the stream, which is destroyed after the thread of its loop has ended.
struct ScreenCast::Connection {
    ScreenCast& cast;
    std::function<void()> changed;
    Handle<pw_thread_loop, pw_thread_loop_destroy> thread;
    Handle<pw_context, pw_context_destroy> context;
    Handle<pw_core, pw_core_disconnect> core;
    Handle<pw_stream, pw_stream_destroy> stream;
    spa_hook hook{};

    bool createStream(Descriptor remote);
};

// What PipeWire calls: process() on its data thread, which this stream has to itself, the others on the
// loop's.
struct ScreenCast::Events {
    static void stateChanged(void* data, pw_stream_state, pw_stream_state state, const char* error)
    {
        auto& connection = *static_cast<Connection*>(data);
        ScreenCast& self = connection.cast;
        if (state != PW_STREAM_STATE_ERROR && state != PW_STREAM_STATE_UNCONNECTED) return;
        {
            const std::lock_guard lock(self.mutex_);
            if (self.closed_ || self.failed_) return;
            self.failed_ = true;
        }
        VC_LOG(Warning, "PipeWire ended %s: %s", self.name_.c_str(), error ? error : "no reason given");
        connection.changed();
    }

    static void formatChanged(void* data, std::uint32_t id, const spa_pod* format)
    {
        auto& connection = *static_cast<Connection*>(data);
        ScreenCast& self = connection.cast;
        spa_video_info_raw raw{};
        if (id != SPA_PARAM_Format || !format || spa_format_video_raw_parse(format, &raw) < 0) return;
        {
            const std::lock_guard lock(self.mutex_);
            self.fullWidth_ = int(raw.size.width);
            self.fullHeight_ = int(raw.size.height);
            self.redFirst_ = raw.format == SPA_VIDEO_FORMAT_RGBx || raw.format == SPA_VIDEO_FORMAT_RGBA;
        }
        const auto cursorSize = [](int side) {
            return int(sizeof(spa_meta_cursor) + sizeof(spa_meta_bitmap)) + side * side * 4;
        };
        Parameters buffers; // at least three, since this object keeps up to two
        buffers.add(SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers,               //
                    SPA_PARAM_BUFFERS_buffers, SPA_POD_CHOICE_RANGE_Int(4, 3, 32), //
                    SPA_PARAM_BUFFERS_dataType,
                    SPA_POD_CHOICE_FLAGS_Int((1 << SPA_DATA_MemFd) | (1 << SPA_DATA_MemPtr)));
        const auto addMeta = [&buffers](std::uint32_t type, int usual, int least, int most) {
            buffers.add(SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta, //
                        SPA_PARAM_META_type, SPA_POD_Id(type),     //
                        SPA_PARAM_META_size, SPA_POD_CHOICE_RANGE_Int(usual, least, most));
        };
        addMeta(SPA_META_Header, sizeof(spa_meta_header), sizeof(spa_meta_header), sizeof(spa_meta_header));
        addMeta(SPA_META_VideoCrop, sizeof(spa_meta_region), sizeof(spa_meta_region),
                sizeof(spa_meta_region));
        addMeta(SPA_META_VideoTransform, sizeof(spa_meta_videotransform), sizeof(spa_meta_videotransform),
                sizeof(spa_meta_videotransform));
        addMeta(SPA_META_Cursor, cursorSize(64), cursorSize(1), cursorSize(largestCursor));
        pw_stream_update_params(connection.stream.get(), buffers.data(), buffers.size());
    }

    static void bufferRemoved(void* data, pw_buffer* buffer)
    {
        static_cast<Connection*>(data)->cast.forget(buffer);
    }

    static void process(void* data)
    {
        auto& connection = *static_cast<Connection*>(data);
        ScreenCast& self = connection.cast;
        while (pw_buffer* const buffer = pw_stream_dequeue_buffer(connection.stream.get()))
            self.receive(buffer, connection);
    }
};

bool ScreenCast::Connection::createStream(Descriptor remote)
{
    static constexpr pw_stream_events events{.version = PW_VERSION_STREAM_EVENTS,
                                             .state_changed = Events::stateChanged,
                                             .param_changed = Events::formatChanged,
                                             .remove_buffer = Events::bufferRemoved,
                                             .process = Events::process};
    static std::once_flag once;
    std::call_once(once, [] { pw_init(nullptr, nullptr); });

    thread.reset(pw_thread_loop_new("screen-cast", nullptr));
    if (thread) context.reset(pw_context_new(pw_thread_loop_get_loop(thread.get()), nullptr, 0));
    if (!context) return false;
    core.reset(pw_context_connect_fd(context.get(), remote.release(), nullptr, 0));
    if (!core) return false;
    // If the node goes away, the session manager must not link the stream to another one, such as a webcam.
    stream.reset(pw_stream_new(core.get(), "Vireocast",
                               pw_properties_new(PW_KEY_MEDIA_TYPE, "Video",       //
                                                 PW_KEY_MEDIA_CATEGORY, "Capture", //
                                                 PW_KEY_MEDIA_ROLE, "Screen",      //
                                                 PW_KEY_NODE_DONT_RECONNECT, "true", nullptr)));
    if (stream) pw_stream_add_listener(stream.get(), &hook, &events, this);
    return stream != nullptr;
}

ScreenCast::ScreenCast(Share::Kind kind) : kind_(kind), id_(nextId()), name_(nextName(kind)) {}

ScreenCast::~ScreenCast()
{
    close();
}

bool ScreenCast::open(Descriptor remote, std::uint32_t node, std::function<void()> changed)
{
    disconnect();
    {
        const std::lock_guard lock(mutex_);
        failed_ = false;
    }
    connection_.reset(new Connection{.cast = *this, .changed = std::move(changed)});
    if (!connection_->createStream(std::move(remote))) return false;

    const spa_rectangle usual{1920, 1080}, smallest{1, 1}, largest{16384, 16384};
    const spa_fraction preferred{60, 1}, variable{0, 1}, fastest{1000, 1};
    Parameters formats;
    formats.add(SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat,               //
                SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video),     //
                SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw), //
                SPA_FORMAT_VIDEO_format,
                SPA_POD_CHOICE_ENUM_Id(5, SPA_VIDEO_FORMAT_BGRx, SPA_VIDEO_FORMAT_BGRx, SPA_VIDEO_FORMAT_BGRA,
                                       SPA_VIDEO_FORMAT_RGBx, SPA_VIDEO_FORMAT_RGBA),               //
                SPA_FORMAT_VIDEO_size, SPA_POD_CHOICE_RANGE_Rectangle(&usual, &smallest, &largest), //
                SPA_FORMAT_VIDEO_framerate, SPA_POD_CHOICE_RANGE_Fraction(&preferred, &variable, &fastest));
    return pw_stream_connect(connection_->stream.get(), PW_DIRECTION_INPUT, node,
                             pw_stream_flags(PW_STREAM_FLAG_AUTOCONNECT | PW_STREAM_FLAG_MAP_BUFFERS |
                                             PW_STREAM_FLAG_RT_PROCESS),
                             formats.data(), formats.size()) >= 0 &&
           pw_thread_loop_start(connection_->thread.get()) >= 0;
}

void ScreenCast::disconnect()
{
    if (connection_ && connection_->thread) pw_thread_loop_stop(connection_->thread.get());
    connection_.reset();
}

void ScreenCast::close()
{
    {
        const std::lock_guard lock(mutex_);
        closed_ = true;
        fullWidth_ = fullHeight_ = 0;
        view_ = {};
        copy_ = rendered_[0] = rendered_[1] = {};
    }
    disconnect();
}

void ScreenCast::list(const std::shared_ptr<ScreenCast>& self)
{
    const std::lock_guard lock(listMutex);
    auto& all = screen::list();
    std::erase_if(all, [](const auto& cast) { return cast.expired(); });
    all.push_back(self);
}

bool ScreenCast::hasFrame() const
{
    const std::lock_guard lock(mutex_);
    return view_.data;
}

bool ScreenCast::failed() const
{
    const std::lock_guard lock(mutex_);
    return failed_;
}

bool ScreenCast::closed() const
{
    const std::lock_guard lock(mutex_);
    return closed_;
}

int ScreenCast::width() const
{
    return monitor().width;
}

Monitor ScreenCast::monitor() const
{
    const std::lock_guard lock(mutex_);
    const auto [width, height] = view_.data ? view_.size() : std::pair(fullWidth_, fullHeight_);
    return {.index = int(id_), .device = name_, .name = name_, .width = width, .height = height};
}

Window ScreenCast::window() const
{
    const Monitor now = monitor();
    return {.handle = handle(), .owner = {}, .title = name_, .width = now.width, .height = now.height};
}

// ---- Frames --------------------------------------------------------------------------------------------

// Nothing when the buffer only reports a movement of the cursor.
std::optional<ScreenCast::View> ScreenCast::viewOf(const pw_buffer* buffer) const
{
    const spa_data& data = buffer->buffer->datas[0];
    const spa_chunk chunk = *data.chunk; // shared memory, which may change between check and use
    const auto* header = metaOf<spa_meta_header>(buffer, SPA_META_Header);
    if (!data.data || !chunk.size || (chunk.flags & SPA_CHUNK_FLAG_CORRUPTED) ||
        (header && (header->flags & SPA_META_HEADER_FLAG_CORRUPTED)))
        return {};
    // A window may come as a part of a larger picture.
    int left = 0, top = 0, right = fullWidth_, bottom = fullHeight_;
    const auto* crop = metaOf<spa_meta_region>(buffer, SPA_META_VideoCrop);
    if (crop && spa_meta_region_is_valid(crop)) {
        const auto [position, size] = crop->region;
        left = std::clamp(position.x, 0, fullWidth_);
        top = std::clamp(position.y, 0, fullHeight_);
        right = int(std::min<std::int64_t>(right, std::int64_t(position.x) + size.width));
        bottom = int(std::min<std::int64_t>(bottom, std::int64_t(position.y) + size.height));
    }
    const std::int64_t stride = chunk.stride ? chunk.stride : fullWidth_ * 4;
    const std::int64_t begin = chunk.offset + top * stride + left * 4;
    const std::int64_t end = chunk.offset + (bottom - 1) * stride + right * 4;
    if (right <= left || bottom <= top || stride < fullWidth_ * 4 || end > data.maxsize) return {};
    return View{static_cast<const std::uint8_t*>(data.data) + begin,
                int(stride),
                right - left,
                bottom - top,
                left,
                top,
                redFirst_,
                uprightFlip(buffer)};
}

// Returns whether the cursor looks different now.
bool ScreenCast::updateCursor(const pw_buffer* buffer)
{
    const spa_meta* const meta = spa_buffer_find_meta(buffer->buffer, SPA_META_Cursor);
    if (!meta || meta->size < sizeof(spa_meta_cursor)) return false;
    const auto* cursor = static_cast<const spa_meta_cursor*>(meta->data);
    const bool wasVisible = std::exchange(cursor_.visible, cursor->id != 0);
    if (!cursor->id) return wasVisible;
    bool changed = !wasVisible || cursor_.x != cursor->position.x || cursor_.y != cursor->position.y;
    cursor_.x = cursor->position.x;
    cursor_.y = cursor->position.y;

    const std::size_t at = cursor->bitmap_offset;
    if (at < sizeof(spa_meta_cursor) || at + sizeof(spa_meta_bitmap) > meta->size) return changed;
    const std::uint8_t* const from = reinterpret_cast<const std::uint8_t*>(cursor) + at;
    spa_meta_bitmap bitmap;
    std::memcpy(&bitmap, from, sizeof bitmap);
    const auto [width, height] = bitmap.size;
    cursor_.width = cursor_.height = 0;
    const std::size_t stride = bitmap.stride > 0 ? std::size_t(bitmap.stride) : width * 4;
    if (bitmap.offset < sizeof bitmap) return true; // an invisible pointer
    if (!width || !height || width > largestCursor || height > largestCursor || stride < width * 4 ||
        at + bitmap.offset + (height - 1) * stride + width * 4 > meta->size)
        return true;
    cursor_.hotX = cursor->hotspot.x;
    cursor_.hotY = cursor->hotspot.y;
    cursor_.width = int(width);
    cursor_.height = int(height);
    cursor_.image.resize(std::size_t(width) * height);
    const bool redFirst = bitmap.format == SPA_VIDEO_FORMAT_RGBA || bitmap.format == SPA_VIDEO_FORMAT_RGBx;
    for (std::size_t row = 0; row < height; ++row) {
        std::uint32_t* const pixels = cursor_.image.data() + row * width;
        std::memcpy(pixels, from + bitmap.offset + row * stride, width * 4);
        if (!redFirst) continue;
        for (std::size_t x = 0; x < width; ++x)
            pixels[x] = (pixels[x] & 0xff00ff00) | (pixels[x] >> 16 & 0xff) | (pixels[x] & 0xff) << 16;
    }
    return true;
}

void ScreenCast::receive(pw_buffer* buffer, Connection& connection)
{
    bool first = false;
    {
        const std::lock_guard lock(mutex_);
        pw_buffer* done = buffer;
        if (updateCursor(buffer)) {
            rendered_[1] = {};
            ++cursorChanges_;
        }
        if (const auto view = viewOf(buffer); view && !closed_) {
            first = !view_.data;
            view_ = *view;
            done = std::exchange(held_, buffer);
            copy_ = rendered_[0] = rendered_[1] = {};
            ++arrivals_;
        }
        if (done) done_.push_back(done);
        const auto returned = std::ranges::find_if(done_, [&](pw_buffer* each) { return each != read_; });
        if (returned != done_.end()) {
            pw_stream_queue_buffer(connection.stream.get(), *returned);
            done_.erase(returned);
        }
    }
    arrived_.notify_all();
    if (first) connection.changed();
}

// Releases the lock while a frame is rendered, and keeps the buffer that the frame is in.
class ScreenCast::Rendering {
public:
    Rendering(ScreenCast& cast, std::unique_lock<std::mutex>& lock) : cast_(cast), lock_(lock)
    {
        cast_.rendering_ = true;
        cast_.read_ = cast_.held_;
        lock_.unlock();
    }
    ~Rendering()
    {
        lock_.lock();
        cast_.read_ = nullptr;
        cast_.rendering_ = false;
        cast_.finished_.notify_all();
    }
    Rendering(const Rendering&) = delete;

private:
    ScreenCast& cast_;
    std::unique_lock<std::mutex>& lock_;
};

// PipeWire takes its buffers away when the format changes. The frame must last until the next one comes.
void ScreenCast::forget(pw_buffer* buffer)
{
    std::unique_lock lock(mutex_);
    finished_.wait(lock, [&] { return read_ != buffer; });
    std::erase(done_, buffer);
    if (held_ != buffer) return;
    held_ = nullptr;
    if (!view_.data) return;
    if (!rendered_[0].pixels) rendered_[0] = render(view_, {});
    copy_ = rendered_[0];
    view_.data = copy_.pixels.get();
    view_.stride = copy_.width * 4;
    view_.width = copy_.width;
    view_.height = copy_.height;
    view_.redFirst = false;
    view_.flip = texture::Flip::none;
}

Frame ScreenCast::render(const View& view, const Cursor& cursor)
{
    const std::size_t row = std::size_t(view.width) * 4;
    const auto pixels = takeMemory(row * std::size_t(view.height));
    for (int y = 0; y < view.height; ++y)
        copyRow(view.data + std::ptrdiff_t(y) * view.stride, pixels.get() + std::size_t(y) * row, view.width,
                view.redFirst);
    if (cursor.width)
        draw({cursor.image.data(), cursor.x - cursor.hotX - view.left, cursor.y - cursor.hotY - view.top,
              cursor.width, cursor.height},
             pixels.get(), view.width, view.height);
    if (view.flip == texture::Flip::none) return {view.width, view.height, pixels, {}};

    const auto [width, height] = view.size();
    const auto upright = takeMemory(row * std::size_t(view.height));
    const texture::Layer layer{.picture = {pixels.get(), view.width * 4, view.width, view.height},
                               .crop = {0, 0, view.width, view.height},
                               .flip = view.flip,
                               .place = {0, 0, width, height},
                               .alpha = texture::Alpha::ignored};
    texture::Mixer().mix({upright.get(), width * 4, width, height}, {}, {&layer, 1});
    return {width, height, upright, {}};
}

Frame ScreenCast::frame(bool cursor, std::uint64_t& seen, std::chrono::steady_clock::time_point deadline)
{
    std::unique_lock lock(mutex_);
    arrived_.wait_until(lock, deadline, [&] { return closed_ || arrivals_ != seen; });
    finished_.wait(lock, [&] { return !rendering_; });
    seen = arrivals_;
    if (!view_.data) return {};
    const bool drawn = cursor && cursor_.visible && cursor_.width;
    if (rendered_[drawn].pixels) return rendered_[drawn];

    const View view = view_;
    const Frame copy = copy_; // may own the view's memory
    const Cursor pointer = drawn ? cursor_ : Cursor();
    const std::uint64_t changes = cursorChanges_;
    Frame frame;
    {
        const Rendering unlocked(*this, lock);
        frame = render(view, pointer);
    }
    if (arrivals_ == seen && (!drawn || cursorChanges_ == changes)) rendered_[drawn] = frame;
    return frame;
}

// ---- The list ------------------------------------------------------------------------------------------

std::vector<std::shared_ptr<ScreenCast>> listedCasts()
{
    std::vector<std::shared_ptr<ScreenCast>> found;
    const std::lock_guard lock(listMutex);
    for (const auto& each : list())
        if (auto cast = each.lock(); cast && !cast->closed()) found.push_back(std::move(cast));
    return found;
}

std::shared_ptr<ScreenCast> findCast(const Target& target)
{
    for (auto& cast : listedCasts()) {
        const bool isWindow = cast->kind() == Share::Kind::Window;
        if (target.window ? isWindow && target.window(cast->window())
                          : !isWindow && target.monitor == int(cast->id()))
            return cast;
    }
    return nullptr;
}

} // namespace vc::screen
