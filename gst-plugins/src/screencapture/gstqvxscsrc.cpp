// qvxscsrc: captures a monitor or a window, even a covered one.
//
//   gst-launch-1.0 qvxscsrc monitor-index=0 ! videoconvert ! autovideosink
//
// When the target changes size, "captured-size" is notified and the caps are renegotiated. A frame rate
// requested downstream overrides "capture-interval", whose whole milliseconds cannot express 60 fps. While
// the target is missing no frames are pushed, or one black frame if "black-when-missing" is set; capture
// resumes when it returns.
#include "gstqvxscsrc.h"
#include "lists.h"
#include "platform/gst/ptr.h"
#include <condition_variable>
#include <deque>
#include <gst/video/video.h>
#include <mutex>
#include <optional>

using namespace vc;
using screencapture::Bytes;

GST_DEBUG_CATEGORY_STATIC(category);
#define GST_CAT_DEFAULT category

namespace {

enum Property {
    MaxFrameBufferSize = 1,
    CaptureInterval,
    WindowList,
    WindowHandle,
    WindowOwner,
    WindowName,
    MonitorList,
    MonitorIndex,
    CapturedSize,
    ShowCursor,
    BlackWhenMissing
};
enum Signal { SizeSignal, StateSignal, ErrorSignal, SignalCount };
guint signals[SignalCount];

struct Settings {
    int monitor = -1;
    guint64 window = 0;
    std::optional<Bytes> owner, name;
    guint interval = 40, maxFrames = 30;
    bool cursor = false, black = false;
};

} // namespace

struct _GstQvxScSrc {
    GstPushSrc parent;

    Settings* settings; // set by the application; guarded by the object lock
    GQueue *windows, *monitors;
    struct Live* live;
};

struct Live {
    // From the capture thread to the streaming thread.
    std::mutex mutex;
    std::condition_variable wake;
    std::deque<screen::Frame> frames;
    bool flushing = false, pausing = false;
    int lastWidth = 1, lastHeight = 1;
    std::unique_ptr<screen::Capture> capture;

    // Fixed when playing starts; locked because any thread may query the latency.
    int rate[2] = {25, 1};
    guint maxFrames = 0;

    // Streaming thread only.
    int width = 0, height = 0;
    bool fits = false, everFitted = false;
    GstVideoInfo info = {};
};

G_DEFINE_FINAL_TYPE(GstQvxScSrc, gst_qvx_sc_src, GST_TYPE_PUSH_SRC)
GST_ELEMENT_REGISTER_DEFINE(qvxscsrc, "qvxscsrc", GST_RANK_NONE, gst_qvx_sc_src_get_type())

static GstStaticPadTemplate sourceTemplate =
    GST_STATIC_PAD_TEMPLATE("src", GST_PAD_SRC, GST_PAD_ALWAYS,
                            GST_STATIC_CAPS("video/x-raw, format = (string) { RGB, RGBA, BGRA }"));

// ---- What is captured ----------------------------------------------------------------------------------

static Settings settingsOf(GstQvxScSrc* self)
{
    GST_OBJECT_LOCK(self);
    Settings copy = *self->settings;
    GST_OBJECT_UNLOCK(self);
    return copy;
}

static std::function<bool(const screen::Window&)> named(const Settings& chosen)
{
    return [owner = *chosen.owner, name = *chosen.name](const screen::Window& window) {
        return screencapture::isNamed(window, owner, name);
    };
}

// Capturing prefers the names to the handle; "captured-size" prefers the handle.
static std::optional<screen::Target> targetOf(const Settings& chosen)
{
    if (chosen.monitor != -1) return screen::monitorAt(chosen.monitor);
    if (chosen.owner && chosen.name) return screen::Target{-1, named(chosen)};
    if (!chosen.window) return {};
    if (!chosen.owner) return screen::windowWith(chosen.window);
    return screen::Target{-1, [handle = chosen.window, owner = *chosen.owner](const screen::Window& window) {
                              return window.handle == handle && screencapture::isOwnedBy(window, owner);
                          }};
}

static std::pair<int, int> sizeOf(const Settings& chosen)
{
    if (chosen.monitor != -1) {
        for (const auto& monitor : screen::monitors())
            if (monitor.index == chosen.monitor) return {monitor.width, monitor.height};
        return {};
    }
    const auto test = chosen.window                 ? screen::windowWith(chosen.window).window
                      : chosen.owner && chosen.name ? named(chosen)
                                                    : nullptr;
    if (!test) return {};
    for (const auto& window : screen::windows())
        if (test(window)) return {window.width, window.height};
    return {};
}

// ---- Capturing -----------------------------------------------------------------------------------------

// What downstream accepts, as near as possible to the interval that was set.
static void chooseRate(GstQvxScSrc* self, guint milliseconds, int (&rate)[2])
{
    const int interval = int(CLAMP(milliseconds, 1U, guint(G_MAXINT)));
    rate[0] = 1000;
    rate[1] = interval;
    GstCaps* allowed = gst_pad_get_allowed_caps(GST_BASE_SRC_PAD(self));
    if (allowed && !gst_caps_is_empty(allowed) && !gst_caps_is_any(allowed)) {
        const GstPtr<GstStructure> first(gst_structure_copy(gst_caps_get_structure(allowed, 0)));
        int numerator = 0, denominator = 1;
        if (gst_structure_has_field(first.get(), "framerate"))
            gst_structure_fixate_field_nearest_fraction(first.get(), "framerate", 1000, interval);
        if (gst_structure_get_fraction(first.get(), "framerate", &numerator, &denominator) && numerator > 0) {
            rate[0] = numerator;
            rate[1] = denominator;
        }
    }
    gst_clear_caps(&allowed);
}

static void keep(GstQvxScSrc* self, const screen::Frame& frame)
{
    Live& live = *self->live;
    const std::lock_guard lock(live.mutex);
    if (live.maxFrames && live.frames.size() > live.maxFrames) live.frames.pop_front();
    live.frames.push_back(frame);
    live.lastWidth = frame.width;
    live.lastHeight = frame.height;
    live.wake.notify_one();
}

// Use the size of the last frame, so that a downstream crop still fits.
static void keepBlack(GstQvxScSrc* self)
{
    screen::Frame frame;
    {
        const std::lock_guard lock(self->live->mutex);
        frame.width = self->live->lastWidth;
        frame.height = self->live->lastHeight;
    }
    const std::size_t count = std::size_t(frame.width) * frame.height;
    const std::shared_ptr<guint32[]> pixels(new guint32[count]);
    std::fill_n(pixels.get(), count, 0xff000000);
    frame.pixels = {pixels, reinterpret_cast<const std::uint8_t*>(pixels.get())};
    frame.time = std::chrono::steady_clock::now();
    keep(self, frame);
}

static bool start(GstQvxScSrc* self)
{
    Live& live = *self->live;
    const Settings chosen = settingsOf(self);
    int rate[2];
    chooseRate(self, chosen.interval, rate);
    {
        const std::lock_guard lock(live.mutex);
        std::copy(rate, rate + 2, live.rate);
    }
    live.maxFrames = chosen.maxFrames;
    const auto target = targetOf(chosen);
    if (!target) {
        GST_WARNING_OBJECT(self, "no monitor and no window is chosen: no frames will come");
        return true;
    }
    screen::Capture::Listener listener;
    listener.frame = [self](const screen::Frame& frame) { keep(self, frame); };
    listener.present = [self, ofMonitor = chosen.monitor != -1, black = chosen.black](bool present) {
        if (!present && black) keepBlack(self);
        if (ofMonitor)
            g_signal_emit(self, signals[StateSignal], 0, present);
        else if (!present)
            g_signal_emit(self, signals[ErrorSignal], 0);
    };
    listener.failed = [self](const std::string& why) {
        GST_ELEMENT_ERROR(self, RESOURCE, READ, ("Capturing the screen ended: %s", why.c_str()), (nullptr));
    };
    try {
        const std::chrono::nanoseconds interval(gst_util_uint64_scale_int(GST_SECOND, rate[1], rate[0]));
        auto capture = std::make_unique<screen::Capture>(*target, interval, std::move(listener));
        capture->showCursor(chosen.cursor);
        const std::lock_guard lock(live.mutex);
        live.capture = std::move(capture);
    } catch (const std::exception& error) {
        GST_ELEMENT_ERROR(self, RESOURCE, OPEN_READ, ("Cannot capture the screen: %s", error.what()),
                          (nullptr));
        return false;
    }
    return true;
}

// Queued frames would be stale when the element plays again.
static void stop(GstQvxScSrc* self)
{
    Live& live = *self->live;
    std::unique_lock lock(live.mutex);
    auto capture = std::move(live.capture);
    lock.unlock();
    // Waits for a frame in flight, which needs the lock.
    capture.reset();
    lock.lock();
    live.frames.clear();
}

static GstStateChangeReturn changeState(GstElement* element, GstStateChange change)
{
    GstQvxScSrc* self = GST_QVX_SC_SRC(element);
    if (change == GST_STATE_CHANGE_PAUSED_TO_PLAYING && !start(self)) return GST_STATE_CHANGE_FAILURE;
    // The second case: the state change failed elsewhere after this element had started.
    if (change == GST_STATE_CHANGE_PLAYING_TO_PAUSED || change == GST_STATE_CHANGE_PAUSED_TO_READY)
        stop(self);
    const auto setPausing = [&live = *self->live](bool pausing) {
        const std::lock_guard lock(live.mutex);
        live.pausing = pausing;
    };
    setPausing(change == GST_STATE_CHANGE_PLAYING_TO_PAUSED);
    const auto result = GST_ELEMENT_CLASS(gst_qvx_sc_src_parent_class)->change_state(element, change);
    setPausing(false);
    return result;
}

// ---- Streaming -----------------------------------------------------------------------------------------

// During a pause, create() goes on waiting: if it returned only after the element plays again, the base class
// would end the streaming thread.
static gboolean unlock(GstBaseSrc* source)
{
    Live& live = *GST_QVX_SC_SRC(source)->live;
    const std::lock_guard lock(live.mutex);
    if (live.pausing) return TRUE;
    live.flushing = true;
    live.wake.notify_one();
    return TRUE;
}

static gboolean unlockStop(GstBaseSrc* source)
{
    Live& live = *GST_QVX_SC_SRC(source)->live;
    const std::lock_guard lock(live.mutex);
    live.flushing = false;
    return TRUE;
}

// Caps for the current frame's size. BGRA comes first because the X server delivers it.
static bool negotiateSize(GstQvxScSrc* self)
{
    Live& live = *self->live;
    const GstPtr<GstCaps> wanted(gst_caps_from_string("video/x-raw, format = (string) { BGRA, RGBA, RGB }"));
    gst_caps_set_simple(wanted.get(), "width", G_TYPE_INT, live.width, "height", G_TYPE_INT, live.height,
                        "framerate", GST_TYPE_FRACTION, live.rate[0], live.rate[1], nullptr);
    const GstPtr<GstCaps> possible(gst_pad_peer_query_caps(GST_BASE_SRC_PAD(self), wanted.get()));
    GstCaps* caps = gst_caps_intersect_full(wanted.get(), possible.get(), GST_CAPS_INTERSECT_FIRST);
    live.fits = !gst_caps_is_empty(caps);
    if (live.fits) {
        caps = gst_caps_fixate(caps);
        live.fits =
            gst_video_info_from_caps(&live.info, caps) && gst_base_src_set_caps(GST_BASE_SRC(self), caps);
    }
    gst_caps_unref(caps);
    // A downstream element that fixed the old size is notified and will adapt. Until then, drop frames
    // instead of failing the pipeline.
    if (!live.fits && live.everFitted && !GST_PAD_IS_FLUSHING(GST_BASE_SRC_PAD(self)))
        GST_ELEMENT_WARNING(self, CORE, NEGOTIATION,
                            ("Frames of %dx%d are left out: they do not fit.", live.width, live.height),
                            (nullptr));
    live.everFitted |= live.fits;
    return live.fits;
}

// The size is unknown before the first frame.
static gboolean negotiate(GstBaseSrc* source)
{
    GstQvxScSrc* self = GST_QVX_SC_SRC(source);
    return !self->live->width || negotiateSize(self) || self->live->everFitted;
}

static gboolean startStreaming(GstBaseSrc* source)
{
    Live& live = *GST_QVX_SC_SRC(source)->live;
    live.width = live.height = 0;
    live.fits = live.everFitted = false;
    return TRUE;
}

static void convert(const screen::Frame& frame, GstVideoFrame& to)
{
    const guint8* from = frame.pixels.get();
    const int step = GST_VIDEO_FRAME_COMP_PSTRIDE(&to, 0);
    for (int y = 0; y < frame.height; ++y) {
        guint8* pixel = static_cast<guint8*>(GST_VIDEO_FRAME_PLANE_DATA(&to, 0)) +
                        gsize(y) * GST_VIDEO_FRAME_PLANE_STRIDE(&to, 0);
        for (int x = 0; x < frame.width; ++x, from += 4, pixel += step) {
            pixel[0] = from[2];
            pixel[1] = from[1];
            pixel[2] = from[0];
            if (step == 4) pixel[3] = 255;
        }
    }
}

static GstBuffer* wrap(const screen::Frame& frame, const GstVideoInfo& info)
{
    GstBuffer* buffer = nullptr;
    if (GST_VIDEO_INFO_FORMAT(&info) == GST_VIDEO_FORMAT_BGRA) {
        // Zero-copy and read-only, since the next frame may share this memory.
        using Pixels = std::shared_ptr<const std::uint8_t>;
        const gsize size = GST_VIDEO_INFO_SIZE(&info);
        buffer = gst_buffer_new_wrapped_full(
            GST_MEMORY_FLAG_READONLY, const_cast<guint8*>(frame.pixels.get()), size, 0, size,
            new Pixels(frame.pixels), [](gpointer pixels) { delete static_cast<Pixels*>(pixels); });
    } else {
        buffer = gst_buffer_new_allocate(nullptr, GST_VIDEO_INFO_SIZE(&info), nullptr);
        GstVideoFrame picture;
        if (!buffer || !gst_video_frame_map(&picture, &info, buffer, GST_MAP_WRITE)) {
            gst_clear_buffer(&buffer);
            return nullptr;
        }
        convert(frame, picture);
        gst_video_frame_unmap(&picture);
    }
    gst_buffer_add_video_meta(buffer, GST_VIDEO_FRAME_FLAG_NONE, GST_VIDEO_INFO_FORMAT(&info),
                              guint(frame.width), guint(frame.height));
    return buffer;
}

// The running time at capture, however long the frame was queued.
static GstClockTime timeOf(GstQvxScSrc* self, const screen::Frame& frame)
{
    const GstPtr<GstClock> clock(gst_element_get_clock(GST_ELEMENT(self)));
    if (!clock) return GST_CLOCK_TIME_NONE;
    const GstClockTime age =
        GstClockTime(std::chrono::nanoseconds(std::chrono::steady_clock::now() - frame.time).count());
    const GstClockTime now = gst_clock_get_time(clock.get()),
                       before = gst_element_get_base_time(GST_ELEMENT(self)) + age;
    return now > before ? now - before : 0;
}

static GstFlowReturn create(GstPushSrc* source, GstBuffer** buffer)
{
    GstQvxScSrc* self = GST_QVX_SC_SRC(source);
    Live& live = *self->live;
    for (;;) {
        screen::Frame frame;
        {
            std::unique_lock lock(live.mutex);
            live.wake.wait(lock, [&] { return live.flushing || !live.frames.empty(); });
            if (live.flushing) return GST_FLOW_FLUSHING;
            frame = std::move(live.frames.front());
            live.frames.pop_front();
        }
        if (frame.width != live.width || frame.height != live.height) {
            live.width = frame.width;
            live.height = frame.height;
            live.fits = false;
            g_signal_emit(self, signals[SizeSignal], 0, frame.width, frame.height);
            negotiateSize(self);
        }
        if (!live.fits) {
            if (live.everFitted) continue;
            return GST_PAD_IS_FLUSHING(GST_BASE_SRC_PAD(self)) ? GST_FLOW_FLUSHING : GST_FLOW_NOT_NEGOTIATED;
        }
        *buffer = wrap(frame, live.info);
        if (!*buffer) {
            GST_ELEMENT_ERROR(self, RESOURCE, WRITE, (nullptr), ("Can't write to buffer"));
            return GST_FLOW_ERROR;
        }
        GST_BUFFER_PTS(*buffer) = timeOf(self, frame);
        GST_BUFFER_DURATION(*buffer) = gst_util_uint64_scale_int(GST_SECOND, live.rate[1], live.rate[0]);
        return GST_FLOW_OK;
    }
}

static gboolean answer(GstBaseSrc* source, GstQuery* query)
{
    if (GST_QUERY_TYPE(query) != GST_QUERY_LATENCY)
        return GST_BASE_SRC_CLASS(gst_qvx_sc_src_parent_class)->query(source, query);
    GstQvxScSrc* self = GST_QVX_SC_SRC(source);
    GstClockTime frame;
    {
        const std::lock_guard lock(self->live->mutex);
        frame = gst_util_uint64_scale_int(GST_SECOND, self->live->rate[1], self->live->rate[0]);
    }
    const guint most = settingsOf(self).maxFrames;
    gst_query_set_latency(query, TRUE, frame, most ? frame * (most + 1ULL) : GST_CLOCK_TIME_NONE);
    return TRUE;
}

// ---- The object ----------------------------------------------------------------------------------------

static void setBytes(GstQvxScSrc* self, std::optional<Bytes>& to, const GValue* value, const char* name)
{
    GVariant* given = g_value_get_variant(value);
    if (given && !g_variant_is_of_type(given, G_VARIANT_TYPE_BYTESTRING)) {
        GST_WARNING_OBJECT(self, "%s must be an array of bytes", name);
        return;
    }
    to.reset();
    if (!given) return;
    gsize length = 0;
    const auto* bytes = static_cast<const guint8*>(g_variant_get_fixed_array(given, &length, 1));
    to.emplace(bytes, bytes + length);
}

static void getBytes(const std::optional<Bytes>& from, GValue* value)
{
    if (from)
        g_value_set_variant(value,
                            g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, from->data(), from->size(), 1));
}

static void setProperty(GObject* object, guint id, const GValue* value, GParamSpec* spec)
{
    GstQvxScSrc* self = GST_QVX_SC_SRC(object);
    GST_OBJECT_LOCK(self);
    Settings& chosen = *self->settings;
    switch (id) {
    case MaxFrameBufferSize:
        chosen.maxFrames = g_value_get_uint(value);
        break;
    case CaptureInterval:
        chosen.interval = g_value_get_uint(value);
        break;
    case WindowHandle:
        chosen.window = g_value_get_uint64(value);
        break;
    case WindowOwner:
        setBytes(self, chosen.owner, value, spec->name);
        break;
    case WindowName:
        setBytes(self, chosen.name, value, spec->name);
        break;
    case MonitorIndex:
        chosen.monitor = g_value_get_int(value);
        break;
    case ShowCursor:
        chosen.cursor = g_value_get_boolean(value);
        break;
    case BlackWhenMissing:
        chosen.black = g_value_get_boolean(value);
        break;
    default:
        G_OBJECT_WARN_INVALID_PROPERTY_ID(object, id, spec);
    }
    const bool cursor = chosen.cursor;
    GST_OBJECT_UNLOCK(self);

    if (id != ShowCursor) return;
    const std::lock_guard lock(self->live->mutex);
    if (self->live->capture) self->live->capture->showCursor(cursor);
}

static void getProperty(GObject* object, guint id, GValue* value, GParamSpec* spec)
{
    GstQvxScSrc* self = GST_QVX_SC_SRC(object);
    const Settings chosen = settingsOf(self);
    switch (id) {
    case MaxFrameBufferSize:
        g_value_set_uint(value, chosen.maxFrames);
        break;
    case CaptureInterval:
        g_value_set_uint(value, chosen.interval);
        break;
    case WindowList:
        screencapture::freeWindows(self->windows);
        g_value_set_pointer(value, self->windows = screencapture::listWindows());
        break;
    case WindowHandle:
        g_value_set_uint64(value, chosen.window);
        break;
    case WindowOwner:
        getBytes(chosen.owner, value);
        break;
    case WindowName:
        getBytes(chosen.name, value);
        break;
    case MonitorList:
        screencapture::freeMonitors(self->monitors);
        g_value_set_pointer(value, self->monitors = screencapture::listMonitors());
        break;
    case MonitorIndex:
        g_value_set_int(value, chosen.monitor);
        break;
    case CapturedSize: {
        const auto [width, height] = sizeOf(chosen);
        g_value_take_string(value, g_strdup_printf("%dx%d", width, height));
        break;
    }
    case ShowCursor:
        g_value_set_boolean(value, chosen.cursor);
        break;
    case BlackWhenMissing:
        g_value_set_boolean(value, chosen.black);
        break;
    default:
        G_OBJECT_WARN_INVALID_PROPERTY_ID(object, id, spec);
    }
}

static void finalize(GObject* object)
{
    GstQvxScSrc* self = GST_QVX_SC_SRC(object);
    screencapture::freeWindows(self->windows);
    screencapture::freeMonitors(self->monitors);
    delete self->live;
    delete self->settings;
    G_OBJECT_CLASS(gst_qvx_sc_src_parent_class)->finalize(object);
}

static void gst_qvx_sc_src_init(GstQvxScSrc* self)
{
    self->settings = new Settings;
    self->live = new Live;
    gst_base_src_set_live(GST_BASE_SRC(self), TRUE);
    gst_base_src_set_format(GST_BASE_SRC(self), GST_FORMAT_TIME);
}

static void installProperties(GObjectClass* object)
{
    const auto text = G_PARAM_STATIC_STRINGS;
    const auto both = GParamFlags(G_PARAM_READWRITE | text), read = GParamFlags(G_PARAM_READABLE | text);
    const auto add = [object](Property id, GParamSpec* spec) {
        g_object_class_install_property(object, id, spec);
    };
    const auto same = [](auto make, const char* name, const char* nick, auto... rest) {
        return make(name, nick, nick, rest...);
    };
    add(MaxFrameBufferSize,
        same(g_param_spec_uint, "max-frame-buffer-size", "Max Frame Buffer Size", 0U, G_MAXUINT, 30U, both));
    add(CaptureInterval,
        same(g_param_spec_uint, "capture-interval", "Capture Interval (ms)", 0U, G_MAXUINT, 40U, both));
    add(WindowList, same(g_param_spec_pointer, "window-list", "Get window list", read));
    add(WindowHandle, same(g_param_spec_uint64, "window-handle", "Window Handle", guint64(0), G_MAXUINT64,
                           guint64(0), both));
    add(WindowOwner,
        same(g_param_spec_variant, "window-owner", "Window Owner", G_VARIANT_TYPE_ARRAY, nullptr, both));
    add(WindowName,
        same(g_param_spec_variant, "window-name", "Window Name", G_VARIANT_TYPE_ARRAY, nullptr, both));
    add(MonitorList, same(g_param_spec_pointer, "monitor-list", "Get monitor list", read));
    add(MonitorIndex, g_param_spec_int("monitor-index", "Monitor Index",
                                       "The monitor Index you want to capture", -1, G_MAXINT, -1, both));
    add(CapturedSize,
        g_param_spec_string("captured-size", "Captured Size", "Window/Screen Size", nullptr, read));
    add(ShowCursor, g_param_spec_boolean("show-cursor", "Show Cursor",
                                         "Show the mouse pointer in the picture", FALSE, both));
    add(BlackWhenMissing,
        g_param_spec_boolean("black-when-missing", "Black When Missing",
                             "Send a black frame when the monitor or window is missing", FALSE, both));
}

static void gst_qvx_sc_src_class_init(GstQvxScSrcClass* type)
{
    GST_DEBUG_CATEGORY_INIT(category, "qvxscsrc", 0, "Screen and window capture");
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->get_property = getProperty;
    object->finalize = finalize;
    installProperties(object);
    const auto signal = [type](const char* name, guint count, auto... types) {
        return g_signal_new(name, G_TYPE_FROM_CLASS(type), G_SIGNAL_RUN_LAST, 0, nullptr, nullptr, nullptr,
                            G_TYPE_NONE, count, types...);
    };
    signals[SizeSignal] = signal("captured-size", 2, G_TYPE_INT, G_TYPE_INT);
    signals[StateSignal] = signal("stream-state", 1, G_TYPE_BOOLEAN);
    signals[ErrorSignal] = signal("source-error", 0);

    auto* element = GST_ELEMENT_CLASS(type);
    element->change_state = changeState;
    gst_element_class_add_static_pad_template(element, &sourceTemplate);
    gst_element_class_set_static_metadata(element, "Quorvane Window/Screen Caputure Source", "Source/Video",
                                          "Read frames from window/screen", "Quorvane");
    auto* source = GST_BASE_SRC_CLASS(type);
    source->start = startStreaming;
    source->negotiate = negotiate;
    source->unlock = unlock;
    source->unlock_stop = unlockStop;
    source->query = answer;
    GST_PUSH_SRC_CLASS(type)->create = create;
}
