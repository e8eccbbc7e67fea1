#include "sharednode.h"
#include <algorithm>
#include <cstring>
#include <spa/param/video/format-utils.h>
#include <stdexcept>
#include <vector>

namespace vc::harness {
namespace {

constexpr int framesPerSecond = 60, pointerSize = 8, largestPointer = 384;
constexpr std::uint32_t outside = 0x00ff00ff, white = 0x00ffffff, red = 0xffff0000;
constexpr std::uint32_t cursorRoom =
    sizeof(spa_meta_cursor) + sizeof(spa_meta_bitmap) + largestPointer * largestPointer * 4;

SharedNode& nodeOf(void* data)
{
    return *static_cast<SharedNode*>(data);
}

template <class... Fields>
const spa_pod* object(spa_pod_builder& builder, std::uint32_t type, std::uint32_t id, Fields... fields)
{
    spa_pod_frame frame;
    spa_pod_builder_push_object(&builder, &frame, type, id);
    spa_pod_builder_add(&builder, fields..., 0);
    return static_cast<const spa_pod*>(spa_pod_builder_pop(&builder, &frame));
}

} // namespace

SharedNode::SharedNode(pw_thread_loop* loop, const Look& look) : m_loop(loop), m_look(look)
{
    static constexpr pw_stream_events events{
        .version = PW_VERSION_STREAM_EVENTS,
        .state_changed =
            [](void* node, pw_stream_state, pw_stream_state, const char*) {
                nodeOf(node).m_changed = true;
                pw_thread_loop_signal(nodeOf(node).m_loop, false);
            },
        .param_changed =
            [](void* node, std::uint32_t id, const spa_pod* format) {
                if (id == SPA_PARAM_Format && format) nodeOf(node).setFormat(format);
            },
        .trigger_done = [](void* node) { --nodeOf(node).m_awaited; }};
    m_stream = pw_stream_new_simple(
        pw_thread_loop_get_loop(loop), "desktop",
        pw_properties_new(PW_KEY_MEDIA_CLASS, "Video/Source", PW_KEY_NODE_NAME, "desktop", nullptr), &events,
        this);
    std::uint8_t memory[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory, sizeof memory);
    const spa_pod* formats[] = {format(builder)};
    if (!m_stream || pw_stream_connect(m_stream, PW_DIRECTION_OUTPUT, PW_ID_ANY,
                                       pw_stream_flags(PW_STREAM_FLAG_DRIVER | PW_STREAM_FLAG_MAP_BUFFERS |
                                                       PW_STREAM_FLAG_RT_PROCESS),
                                       formats, 1) < 0)
        throw std::runtime_error("PipeWire refuses the desktop's node");
    m_timer = pw_loop_add_timer(
        pw_thread_loop_get_loop(loop), [](void* node, std::uint64_t) { nodeOf(node).tick(); }, this);
    timespec interval{0, 1'000'000'000 / framesPerSecond};
    pw_loop_update_timer(pw_thread_loop_get_loop(loop), m_timer, &interval, &interval, false);
}

SharedNode::~SharedNode()
{
    pw_loop_destroy_source(pw_thread_loop_get_loop(m_loop), m_timer);
    pw_stream_destroy(m_stream);
}

std::uint32_t SharedNode::id() const
{
    while (pw_stream_get_node_id(m_stream) == PW_ID_ANY)
        if (pw_thread_loop_timed_wait(m_loop, 10) < 0)
            throw std::runtime_error("The desktop's node does not appear");
    return pw_stream_get_node_id(m_stream);
}

const spa_pod* SharedNode::format(spa_pod_builder& builder) const
{
    const spa_rectangle size{std::uint32_t(m_look.width), std::uint32_t(m_look.height)};
    const spa_fraction variable{0, 1}, fastest{framesPerSecond, 1}, slowest{1, 1};
    return object(builder, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat,      //
                  SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video),     //
                  SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw), //
                  SPA_FORMAT_VIDEO_format, SPA_POD_Id(SPA_VIDEO_FORMAT_BGRx), //
                  SPA_FORMAT_VIDEO_size, SPA_POD_Rectangle(&size),            //
                  SPA_FORMAT_VIDEO_framerate, SPA_POD_Fraction(&variable),    //
                  SPA_FORMAT_VIDEO_maxFramerate, SPA_POD_CHOICE_RANGE_Fraction(&fastest, &slowest, &fastest));
}

void SharedNode::setFormat(const spa_pod* format)
{
    spa_video_info_raw raw{};
    if (spa_format_video_raw_parse(format, &raw) < 0) return;
    m_width = int(raw.size.width);
    m_height = int(raw.size.height);
    std::uint8_t memory[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory, sizeof memory);
    const auto meta = [&](std::uint32_t type, std::size_t size) {
        return object(builder, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta, SPA_PARAM_META_type,
                      SPA_POD_Id(type), SPA_PARAM_META_size, SPA_POD_Int(int(size)));
    };
    const spa_pod* parameters[] = {object(builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers,      //
                                          SPA_PARAM_BUFFERS_buffers, SPA_POD_CHOICE_RANGE_Int(4, 2, 16), //
                                          SPA_PARAM_BUFFERS_blocks, SPA_POD_Int(1),                      //
                                          SPA_PARAM_BUFFERS_size, SPA_POD_Int(m_width * m_height * 4),   //
                                          SPA_PARAM_BUFFERS_stride, SPA_POD_Int(m_width * 4)),
                                   meta(SPA_META_VideoCrop, sizeof(spa_meta_region)),
                                   meta(SPA_META_VideoTransform, sizeof(spa_meta_videotransform)),
                                   meta(SPA_META_Cursor, cursorRoom)};
    m_changed = true;
    pw_stream_update_params(m_stream, parameters, m_look.hasCursor ? 4 : 3);
}

void SharedNode::show(const Look& look)
{
    Look pointerOnly = look;
    pointerOnly.pointerX = m_look.pointerX;
    pointerOnly.pointerY = m_look.pointerY;
    const bool resized = look.width != m_look.width || look.height != m_look.height;
    m_changed |= pointerOnly != m_look;
    m_pointerMoved |= pointerOnly != look;
    m_look = look;
    if (!resized) return;
    std::uint8_t memory[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory, sizeof memory);
    const spa_pod* formats[] = {format(builder)};
    pw_stream_update_params(m_stream, formats, 1);
}

void SharedNode::tick()
{
    if (pw_stream_get_state(m_stream, nullptr) != PW_STREAM_STATE_STREAMING) return;
    // PipeWire 1.4 loses a frame that is sent before the last cycle has ended. A consumer that goes away may
    // keep a cycle from ending.
    const auto now = std::chrono::steady_clock::now();
    if (m_awaited > 0 && now - m_triggered < std::chrono::milliseconds(250)) return;
    m_triggered = now;
    // Also without news: a consumer that was late gets the last buffer only in the next cycle. PipeWire
    // reports the end of such a cycle twice.
    m_awaited = send() ? 1 : 2;
    pw_stream_trigger_process(m_stream);
}

bool SharedNode::send()
{
    if (!m_look.moving && !m_changed && !(m_look.hasCursor && m_pointerMoved)) return false;
    pw_buffer* const buffer = pw_stream_dequeue_buffer(m_stream);
    if (!buffer) return false;
    const spa_data& data = buffer->buffer->datas[0];
    const int stride = m_width * 4, size = stride * m_height;
    // Without a new picture, the buffer reports the pointer alone.
    const bool painted = (m_look.moving || m_changed) && m_width == m_look.width &&
                         m_height == m_look.height && data.data && int(data.maxsize) >= size;
    if (painted) paint(static_cast<std::uint8_t*>(data.data), stride);
    *data.chunk = {.offset = 0,
                   .size = std::uint32_t(painted ? size : 0),
                   .stride = stride,
                   .flags = painted ? 0 : int(SPA_CHUNK_FLAG_CORRUPTED)};
    m_changed &= !painted;
    m_frame += painted;
    m_pointerMoved = false;

    if (auto* crop = static_cast<spa_meta_region*>(
            spa_buffer_find_meta_data(buffer->buffer, SPA_META_VideoCrop, sizeof(spa_meta_region))))
        crop->region = {{m_look.x, m_look.y},
                        {std::uint32_t(m_look.inWidth), std::uint32_t(m_look.inHeight)}};
    if (auto* turned = static_cast<spa_meta_videotransform*>(spa_buffer_find_meta_data(
            buffer->buffer, SPA_META_VideoTransform, sizeof(spa_meta_videotransform))))
        turned->transform = m_look.turn;
    if (auto* cursor = static_cast<spa_meta_cursor*>(
            spa_buffer_find_meta_data(buffer->buffer, SPA_META_Cursor, cursorRoom))) {
        *cursor = {.id = 1,
                   .flags = 0,
                   .position = {m_look.pointerX, m_look.pointerY},
                   .hotspot = {1, 1},
                   .bitmap_offset = sizeof(spa_meta_cursor)};
        auto* bitmap = reinterpret_cast<spa_meta_bitmap*>(cursor + 1);
        *bitmap = {.format = SPA_VIDEO_FORMAT_BGRA,
                   .size = {pointerSize, pointerSize},
                   .stride = pointerSize * 4,
                   .offset = sizeof(spa_meta_bitmap)};
        std::fill_n(reinterpret_cast<std::uint32_t*>(bitmap + 1), pointerSize * pointerSize, red);
    }
    pw_stream_queue_buffer(m_stream, buffer);
    return true;
}

void SharedNode::paint(std::uint8_t* to, int stride) const
{
    const bool cropped = m_look.inWidth;
    const int left = m_look.x, width = cropped ? m_look.inWidth : m_width;
    const int top = m_look.y, height = cropped ? m_look.inHeight : m_height;
    std::vector<std::uint32_t> plain(std::size_t(m_width), outside), barred, empty = plain;
    std::fill_n(plain.begin() + left, width, m_look.colour);
    barred = plain;
    const int bar = width / 16;
    std::fill_n(barred.begin() + left + m_frame % (width - bar), bar, white);
    for (int y = 0; y < m_height; ++y) {
        const bool inside = y >= top && y < top + height;
        const bool hasBar = y >= top + height / 4 && y < top + height * 3 / 4;
        std::memcpy(to + std::ptrdiff_t(y) * stride,
                    (hasBar   ? barred
                     : inside ? plain
                              : empty)
                        .data(),
                    std::size_t(stride));
    }
}

} // namespace vc::harness
