#include "yuv-frame.h"
#include <mutex>

namespace vc::elements {
namespace {

GstVideoInfo bgraOf(const GstVideoInfo& yuv)
{
    GstVideoInfo info;
    gst_video_info_set_format(&info, GST_VIDEO_FORMAT_BGRA, guint(yuv.width), guint(yuv.height));
    return info;
}

// ---- the memory of a deferred frame

class Deferred {
public:
    Deferred(const GstVideoInfo& info, GstPtr<GstBuffer> source, std::shared_ptr<const FramePool> pictures)
        : info_(info), source_(std::move(source)), pictures_(std::move(pictures))
    {
    }
    ~Deferred()
    {
        if (picture_) gst_buffer_unmap(picture_.get(), &pixels_);
    }
    Deferred(const Deferred&) = delete;
    Deferred& operator=(const Deferred&) = delete;

    gpointer map(GstMapFlags flags)
    {
        const std::lock_guard lock(pictureMutex_);
        if (!picture_ && !convert()) return nullptr;
        if (flags & GST_MAP_WRITE) { // the source would no longer show the same
            const std::lock_guard lock(sourceMutex_);
            source_.reset();
        }
        return pixels_.data;
    }

    // Null after the pixels were written to. It never waits for a conversion.
    GstPtr<GstBuffer> source(GstVideoInfo& info) const
    {
        const std::lock_guard lock(sourceMutex_);
        info = info_;
        return addRef(source_.get());
    }

private:
    bool convert()
    {
        GstVideoFrame frame;
        texture::YuvColours colours;
        GstPtr<GstBuffer> picture = pictures_->acquire();
        if (!picture || !coloursOf(info_, colours) ||
            !gst_video_frame_map(&frame, &info_, source_.get(), GST_MAP_READ))
            return false;
        if (gst_buffer_map(picture.get(), &pixels_, GST_MAP_READWRITE)) {
            texture::fromYuv(yuv(frame), colours, {pixels_.data, info_.width * 4, info_.width, info_.height});
            picture_ = std::move(picture);
        }
        gst_video_frame_unmap(&frame);
        return picture_ != nullptr;
    }

    const GstVideoInfo info_;
    mutable std::mutex sourceMutex_;
    GstPtr<GstBuffer> source_;
    const std::shared_ptr<const FramePool> pictures_;
    std::mutex pictureMutex_;
    GstPtr<GstBuffer> picture_; // mapped as long as it exists
    GstMapInfo pixels_{};
};

struct Memory {
    GstMemory parent;
    Deferred* frame;
};

struct Allocator {
    GstAllocator parent;
};
struct AllocatorClass {
    GstAllocatorClass parent;
};
G_DEFINE_TYPE(Allocator, vc_deferred_allocator, GST_TYPE_ALLOCATOR)

void vc_deferred_allocator_class_init(AllocatorClass* type)
{
    type->parent.free = [](GstAllocator*, GstMemory* memory) {
        delete reinterpret_cast<Memory*>(memory)->frame;
        delete reinterpret_cast<Memory*>(memory);
    };
}

void vc_deferred_allocator_init(Allocator* self)
{
    self->parent.mem_type = "VcDeferredConversion";
    self->parent.mem_map = [](GstMemory* memory, gsize, GstMapFlags flags) {
        return reinterpret_cast<Memory*>(memory)->frame->map(flags);
    };
    self->parent.mem_unmap = [](GstMemory*) {};
    GST_OBJECT_FLAG_SET(self, GST_ALLOCATOR_FLAG_CUSTOM_ALLOC);
}

// Kept until the process ends, like GStreamer's own.
GstAllocator* allocator()
{
    static GstAllocator* const instance = [] {
        auto* const created =
            GST_ALLOCATOR(gst_object_ref_sink(g_object_new(vc_deferred_allocator_get_type(), nullptr)));
        GST_OBJECT_FLAG_SET(created, GST_OBJECT_FLAG_MAY_BE_LEAKED);
        return created;
    }();
    return instance;
}

Deferred* deferredOf(GstBuffer* buffer)
{
    if (gst_buffer_n_memory(buffer) != 1) return nullptr;
    GstMemory* const memory = gst_buffer_peek_memory(buffer, 0);
    return memory->allocator == allocator() ? reinterpret_cast<Memory*>(memory)->frame : nullptr;
}

} // namespace

// ---- YUV frames

bool isYuv8(const GstVideoInfo& info)
{
    switch (GST_VIDEO_INFO_FORMAT(&info)) {
    case GST_VIDEO_FORMAT_YUY2:
    case GST_VIDEO_FORMAT_UYVY:
    case GST_VIDEO_FORMAT_NV12:
    case GST_VIDEO_FORMAT_NV21:
    case GST_VIDEO_FORMAT_I420:
    case GST_VIDEO_FORMAT_YV12:
    case GST_VIDEO_FORMAT_Y42B:
        return !GST_VIDEO_INFO_IS_INTERLACED(&info);
    default:
        return false;
    }
}

// Plane, offset and distance of the samples are in GStreamer's description of each format.
texture::Yuv yuv(const GstVideoFrame& frame)
{
    const auto* format = frame.info.finfo;
    const auto sample = [&](guint component) {
        return static_cast<uint8_t*>(GST_VIDEO_FRAME_COMP_DATA(&frame, component));
    };
    return {sample(0),
            sample(1),
            sample(2),
            GST_VIDEO_FRAME_COMP_STRIDE(&frame, 0),
            GST_VIDEO_FRAME_COMP_STRIDE(&frame, 1),
            format->pixel_stride[0],
            format->pixel_stride[1],
            GST_VIDEO_FRAME_WIDTH(&frame),
            GST_VIDEO_FRAME_HEIGHT(&frame),
            format->h_sub[1] == 1};
}

bool coloursOf(const GstVideoInfo& info, texture::YuvColours& colours)
{
    colours.full = info.colorimetry.range == GST_VIDEO_COLOR_RANGE_0_255;
    return gst_video_color_matrix_get_Kr_Kb(info.colorimetry.matrix, &colours.red, &colours.blue);
}

// ---- deferred frames

DeferredConversion::DeferredConversion(const GstVideoInfo& yuv)
    : info_(yuv), copies_(yuv.size), pictures_(std::make_shared<const FramePool>(bgraOf(yuv).size))
{
}

// The memory of a device must soon return to it, or it would lack buffers, and could not be closed.
GstPtr<GstBuffer> DeferredConversion::owned(GstBuffer* yuv) const
{
    bool isOrdinary = true;
    for (guint i = 0; i < gst_buffer_n_memory(yuv); ++i)
        isOrdinary = isOrdinary && gst_memory_is_type(gst_buffer_peek_memory(yuv, i), GST_ALLOCATOR_SYSMEM);
    if (isOrdinary) return addRef(yuv);

    GstPtr<GstBuffer> copy = copies_.acquire();
    GstVideoFrame from, to;
    if (!copy || !gst_video_frame_map(&from, &info_, yuv, GST_MAP_READ)) return nullptr;
    const bool mapped = gst_video_frame_map(&to, &info_, copy.get(), GST_MAP_WRITE);
    if (mapped) {
        gst_video_frame_copy(&to, &from);
        gst_video_frame_unmap(&to);
    }
    gst_video_frame_unmap(&from);
    return mapped ? std::move(copy) : nullptr;
}

GstPtr<GstBuffer> DeferredConversion::defer(GstBuffer* yuv) const
{
    GstPtr<GstBuffer> source = owned(yuv);
    if (!source) return nullptr;
    const gsize size = bgraOf(info_).size;
    auto* const memory = new Memory{{}, new Deferred(info_, std::move(source), pictures_)};
    gst_memory_init(&memory->parent, GST_MEMORY_FLAG_NO_SHARE, allocator(), nullptr, size, 0, 0, size);
    GstPtr<GstBuffer> buffer(gst_buffer_new());
    gst_buffer_append_memory(buffer.get(), &memory->parent);
    return buffer;
}

bool mapForMixer(GstVideoFrame& frame, const GstVideoInfo& info, GstBuffer* buffer)
{
    GstVideoInfo original;
    const Deferred* const deferred = deferredOf(buffer);
    const GstPtr<GstBuffer> source = deferred ? deferred->source(original) : nullptr;
    return source ? gst_video_frame_map(&frame, &original, source.get(), GST_MAP_READ)
                  : gst_video_frame_map(&frame, &info, buffer, GST_MAP_READ);
}

} // namespace vc::elements
