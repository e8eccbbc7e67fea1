#include "pipewirenode.h"
#include "filters/virtualcamera.h"
#include "platform/log/log.h"
#include <spa/param/video/format-utils.h>
#include <utility>

namespace vc::virtualcamera {
namespace {

// In the order of PixelFormat.
constexpr spa_video_format videoFormats[] = {SPA_VIDEO_FORMAT_YUY2, SPA_VIDEO_FORMAT_BGR,
                                             SPA_VIDEO_FORMAT_BGRA};

// Owns the memory of the parameters that are built with it.
class Parameters {
public:
    Parameters() { spa_pod_builder_init(&builder_, memory_.data(), uint32_t(memory_.size())); }

    template <class... Fields>
    void add(uint32_t type, uint32_t id, Fields... fields)
    {
        spa_pod_frame frame;
        spa_pod_builder_push_object(&builder_, &frame, type, id);
        spa_pod_builder_add(&builder_, fields..., 0);
        finish(frame);
    }

    // Programs list a format with a single size. Those of a choice are hidden from them, but work if they are
    // asked for.
    void addFormat(PixelFormat pixels, int interval, std::span<const Size> sizes)
    {
        const spa_fraction preferred{framesPerSecond(interval), 1}, slow{30, 1}, fast{60, 1};
        const bool isYuv = pixels == PixelFormat::Yuy2;
        const auto matrix = isYuv ? SPA_VIDEO_COLOR_MATRIX_BT601 : SPA_VIDEO_COLOR_MATRIX_RGB;
        const auto range = isYuv ? SPA_VIDEO_COLOR_RANGE_16_235 : SPA_VIDEO_COLOR_RANGE_0_255;
        spa_pod_frame frame, choice;
        spa_pod_builder_push_object(&builder_, &frame, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat);
        spa_pod_builder_add(&builder_,                                                                    //
                            SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video),                       //
                            SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw),                   //
                            SPA_FORMAT_VIDEO_format, SPA_POD_Id(videoFormats[int(pixels)]),               //
                            SPA_FORMAT_VIDEO_colorMatrix, SPA_POD_Id(matrix),                             //
                            SPA_FORMAT_VIDEO_colorRange, SPA_POD_Id(range),                               //
                            SPA_FORMAT_VIDEO_transferFunction, SPA_POD_Id(SPA_VIDEO_TRANSFER_SRGB),       //
                            SPA_FORMAT_VIDEO_colorPrimaries, SPA_POD_Id(SPA_VIDEO_COLOR_PRIMARIES_BT709), //
                            SPA_FORMAT_VIDEO_framerate,
                            SPA_POD_CHOICE_ENUM_Fraction(3, &preferred, &slow, &fast), 0);
        spa_pod_builder_prop(&builder_, SPA_FORMAT_VIDEO_size, 0);
        const auto addSize = [&](Size size) {
            spa_pod_builder_rectangle(&builder_, uint32_t(size.width), uint32_t(size.height));
        };
        if (sizes.size() == 1) {
            addSize(sizes[0]);
        } else {
            spa_pod_builder_push_choice(&builder_, &choice, SPA_CHOICE_Enum, 0);
            addSize(sizes[0]); // the default
            for (const Size size : sizes) addSize(size);
            spa_pod_builder_pop(&builder_, &choice);
        }
        finish(frame);
    }

    // A consumer without a preference gets the first.
    void addFormats(const std::vector<Size>& listed)
    {
        const Format stored = storedFormat();
        addFormat(stored.pixels, stored.interval, {&stored.size, 1});
        std::vector<Size> hidden;
        std::ranges::copy_if(offeredSizes, std::back_inserter(hidden),
                             [&](Size size) { return !std::ranges::count(listed, size); });
        for (size_t pixels = 0; pixels < std::size(videoFormats); ++pixels)
            for (const Size& size : listed)
                if (Format{size, stored.interval, PixelFormat(pixels)} != stored)
                    addFormat(PixelFormat(pixels), stored.interval, {&size, 1});
        for (size_t pixels = 0; pixels < std::size(videoFormats); ++pixels)
            addFormat(PixelFormat(pixels), stored.interval, hidden);
    }

    const spa_pod** data() { return list_.data(); }
    uint32_t size() const { return uint32_t(list_.size()); }

private:
    void finish(spa_pod_frame& frame)
    {
        list_.push_back(static_cast<const spa_pod*>(spa_pod_builder_pop(&builder_, &frame)));
    }

    std::vector<uint8_t> memory_ = std::vector<uint8_t>(16384);
    spa_pod_builder builder_;
    std::vector<const spa_pod*> list_;
};

std::optional<Format> parseFormat(const spa_pod* parameter)
{
    spa_video_info_raw raw{};
    if (!parameter || spa_format_video_raw_parse(parameter, &raw) < 0) return {};
    const auto pixels = std::ranges::find(videoFormats, raw.format);
    const Size size{int(raw.size.width), int(raw.size.height)};
    if (pixels == std::end(videoFormats) || !std::ranges::count(offeredSizes, size)) return {};
    const int64_t interval =
        raw.framerate.num ? int64_t(10'000'000) * raw.framerate.denom / raw.framerate.num : 0;
    return Format{size, offeredInterval(interval), PixelFormat(pixels - videoFormats)};
}

PipeWireNode& nodeOf(void* data)
{
    return *static_cast<PipeWireNode*>(data);
}

} // namespace

std::unique_ptr<PipeWireNode> PipeWireNode::create(pw_loop* loop, const std::string& name)
{
    std::unique_ptr<PipeWireNode> node(new PipeWireNode(loop, name));
    return node->connect() ? std::move(node) : nullptr;
}

PipeWireNode::~PipeWireNode()
{
    format_.reset();
    capture_.reset();
    if (stream_) pw_stream_destroy(stream_);
    if (frameEvent_) pw_loop_destroy_source(loop_, frameEvent_);
}

bool PipeWireNode::connect()
{
    static constexpr pw_stream_events events{
        .version = PW_VERSION_STREAM_EVENTS,
        .state_changed =
            [](void* node, pw_stream_state, pw_stream_state state, const char* error) {
                if (error) VC_LOG(Warning, "PipeWire: %s", error);
                nodeOf(node).streaming_ = state == PW_STREAM_STATE_STREAMING;
                nodeOf(node).updateCapture();
            },
        .param_changed =
            [](void* node, uint32_t id, const spa_pod* parameter) {
                if (id == SPA_PARAM_Format) nodeOf(node).setFormat(parameter);
            },
        .add_buffer = [](void* node,
                         pw_buffer* buffer) { nodeOf(node).buffers_[buffer] = nodeOf(node).sequence_; },
        .remove_buffer = [](void* node, pw_buffer* buffer) { nodeOf(node).buffers_.erase(buffer); },
        .process = [](void* node) { nodeOf(node).process(); }};
    const auto onFrame = [](void* node, uint64_t) {
        if (nodeOf(node).capture_) pw_stream_trigger_process(nodeOf(node).stream_);
    };
    frameEvent_ = pw_loop_add_event(loop_, onFrame, this);
    // A session priority below that of hardware keeps the user's webcam the default camera.
    stream_ = pw_stream_new_simple(loop_, name_.c_str(),
                                   pw_properties_new(PW_KEY_MEDIA_CLASS, "Video/Source",     //
                                                     PW_KEY_MEDIA_ROLE, "Camera",            //
                                                     PW_KEY_NODE_NAME, pipeWireNodeName,     //
                                                     PW_KEY_NODE_DESCRIPTION, name_.c_str(), //
                                                     PW_KEY_NODE_NICK, name_.c_str(),        //
                                                     PW_KEY_NODE_VIRTUAL, "true",            //
                                                     PW_KEY_PRIORITY_SESSION, "1", nullptr),
                                   &events, this);
    if (!frameEvent_ || !stream_) return false;

    Parameters formats;
    formats.addFormats(listed_ = listedSizes());
    return pw_stream_connect(stream_, PW_DIRECTION_OUTPUT, PW_ID_ANY,
                             pw_stream_flags(PW_STREAM_FLAG_DRIVER | PW_STREAM_FLAG_MAP_BUFFERS),
                             formats.data(), formats.size()) >= 0;
}

void PipeWireNode::updateSizes()
{
    std::vector<Size> sizes = listedSizes();
    if (sizes == listed_) return;
    listed_ = std::move(sizes);
    Parameters formats;
    formats.addFormats(listed_);
    pw_stream_update_params(stream_, formats.data(), formats.size());
}

bool PipeWireNode::isConnected() const
{
    return pw_stream_get_state(stream_, nullptr) > PW_STREAM_STATE_UNCONNECTED;
}

void PipeWireNode::setFormat(const spa_pod* parameter)
{
    capture_.reset();
    format_ = parseFormat(parameter);
    if (!format_) return;
    storeFormat(*format_);

    Parameters buffers;
    buffers.add(SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers,                 //
                SPA_PARAM_BUFFERS_buffers, SPA_POD_CHOICE_RANGE_Int(8, 2, 8),    //
                SPA_PARAM_BUFFERS_blocks, SPA_POD_Int(1),                        //
                SPA_PARAM_BUFFERS_size, SPA_POD_Int(int(format_->frameBytes())), //
                SPA_PARAM_BUFFERS_stride, SPA_POD_Int(int(format_->stride())));
    buffers.add(SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta,        //
                SPA_PARAM_META_type, SPA_POD_Id(SPA_META_Header), //
                SPA_PARAM_META_size, SPA_POD_Int(int(sizeof(spa_meta_header))));
    pw_stream_update_params(stream_, buffers.data(), buffers.size());
    updateCapture();
}

void PipeWireNode::updateCapture()
{
    if (!streaming_ || !format_) {
        capture_.reset();
    } else if (!capture_) {
        isReady_ = false;
        capture_.emplace(*format_, [this, format = *format_](const auto& frame) { receive(frame, format); });
    }
}

// PipeWire may take its buffers away at any time on the loop's thread, so only that thread touches them.
void PipeWireNode::receive(const texture::Picture& frame, const Format& format)
{
    converting_.time = std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
    converting_.bytes.resize(format.frameBytes());
    convert(frame, format, converting_.bytes.data());
    {
        const std::lock_guard lock(mutex_);
        std::swap(ready_, converting_);
        isReady_ = true;
    }
    pw_loop_signal_event(loop_, frameEvent_);
}

// Consumers count themselves into a buffer while they hold it. One that dies or hangs never counts itself
// out, and would sooner or later leave no buffer for the others.
pw_buffer* PipeWireNode::takeBuffer()
{
    constexpr uint64_t longestHold = 60; // frames
    for (const auto& [buffer, lastUse] : buffers_) {
        auto* busy = static_cast<spa_meta_busy*>(
            spa_buffer_find_meta_data(buffer->buffer, SPA_META_Busy, sizeof(spa_meta_busy)));
        if (!busy) continue;
        const std::atomic_ref holders(busy->count);
        if (sequence_ - lastUse > longestHold || int32_t(holders.load()) < 0) holders = 0;
    }
    // The call fails for a buffer that is held, and moves it to the end of the queue.
    for (size_t i = 0; i < buffers_.size(); ++i)
        if (pw_buffer* const buffer = pw_stream_dequeue_buffer(stream_)) {
            buffers_[buffer] = sequence_;
            return buffer;
        }
    return nullptr;
}

void PipeWireNode::process()
{
    const std::lock_guard lock(mutex_);
    if (!capture_ || !std::exchange(isReady_, false)) return;
    const uint64_t sequence = sequence_++;
    pw_buffer* const buffer = takeBuffer();
    if (!buffer) return; // the consumers hold all buffers

    const spa_data& data = buffer->buffer->datas[0];
    const bool fits = data.data && data.maxsize >= ready_.bytes.size();
    if (fits) std::memcpy(data.data, ready_.bytes.data(), ready_.bytes.size());
    *data.chunk = {.size = fits ? uint32_t(ready_.bytes.size()) : 0,
                   .stride = int32_t(format_->stride()),
                   .flags = int32_t(fits ? SPA_CHUNK_FLAG_NONE : SPA_CHUNK_FLAG_CORRUPTED)};
    if (void* header = spa_buffer_find_meta_data(buffer->buffer, SPA_META_Header, sizeof(spa_meta_header)))
        *static_cast<spa_meta_header*>(header) = {.pts = ready_.time, .seq = sequence};
    pw_stream_queue_buffer(stream_, buffer);
}

} // namespace vc::virtualcamera
