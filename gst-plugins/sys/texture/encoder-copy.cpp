#include "encoder-copy.h"
#include <atomic>
#include <mutex>
#include <optional>

namespace vc::elements {
namespace {

constexpr int patience = 120; // frames without a request after which no more copies are made

bool isSameFormat(const GstVideoInfo& a, const GstVideoInfo& b)
{
    return GST_VIDEO_INFO_FORMAT(&a) == GST_VIDEO_INFO_FORMAT(&b) && a.width == b.width &&
           a.height == b.height && gst_video_colorimetry_is_equal(&a.colorimetry, &b.colorimetry);
}

} // namespace

class EncoderCopies::Demand {
public:
    // Called for every converted frame. The first of two formats stays until nobody wants it.
    void ask(const GstVideoInfo& info)
    {
        const std::lock_guard lock(mutex_);
        if (unasked_ < patience && !isSameFormat(info, info_)) return;
        info_ = info;
        unasked_ = 0;
    }

    // Called for every mixed frame.
    std::optional<GstVideoInfo> next()
    {
        const std::lock_guard lock(mutex_);
        if (unasked_ >= patience) return std::nullopt;
        ++unasked_;
        return info_;
    }

private:
    std::mutex mutex_;
    GstVideoInfo info_{};
    int unasked_ = patience;
};

namespace {

using Demand = EncoderCopies::Demand;

// What a mixed frame carries. Copies of the frame share it.
struct Attachment {
    Attachment(std::shared_ptr<Demand> demand, const GstVideoInfo& info, GstPtr<GstBuffer> copy)
        : demand(std::move(demand)), info(info), copy(copy.release())
    {
    }
    ~Attachment() { GstPtr<GstBuffer>(copy.load()); }
    Attachment(const Attachment&) = delete;
    Attachment& operator=(const Attachment&) = delete;

    const std::shared_ptr<Demand> demand;
    const GstVideoInfo info;
    std::atomic<GstBuffer*> copy; // until somebody takes it; with a second owner it could not be reused
};

// The picture is locked like one that another buffer shares, so that whoever changes it gets memory of their
// own: the attachment belongs to the buffer as long as that still has this memory.
struct Meta {
    GstMeta parent;
    GstMemory* picture;
    std::shared_ptr<Attachment>* attachment;
};

gboolean init(GstMeta* meta, gpointer, GstBuffer*)
{
    auto* const self = reinterpret_cast<Meta*>(meta);
    self->picture = nullptr;
    self->attachment = nullptr;
    return TRUE;
}

void release(GstMeta* meta, GstBuffer*)
{
    auto* const self = reinterpret_cast<Meta*>(meta);
    if (self->picture) {
        gst_memory_unlock(self->picture, GST_LOCK_FLAG_EXCLUSIVE);
        gst_memory_unref(self->picture);
    }
    delete self->attachment;
}

gboolean transform(GstBuffer* to, GstMeta* meta, GstBuffer*, GQuark type, gpointer);

const GstMetaInfo* metaInfo()
{
    static const GstMetaInfo* const info = [] {
        // Elements that make a new picture do not pass on what belongs to the memory of the old one.
        static const gchar* tags[] = {GST_META_TAG_MEMORY_STR, nullptr};
        return gst_meta_register(gst_meta_api_type_register("VcEncoderCopyAPI", tags), "VcEncoderCopy",
                                 sizeof(Meta), init, release, transform);
    }();
    return info;
}

void attach(GstBuffer* buffer, GstMemory* picture, const std::shared_ptr<Attachment>& attachment)
{
    if (!gst_memory_lock(picture, GST_LOCK_FLAG_EXCLUSIVE)) return;
    auto* const meta = reinterpret_cast<Meta*>(gst_buffer_add_meta(buffer, metaInfo(), nullptr));
    meta->picture = gst_memory_ref(picture);
    meta->attachment = new std::shared_ptr<Attachment>(attachment);
}

gboolean transform(GstBuffer* to, GstMeta* meta, GstBuffer*, GQuark type, gpointer)
{
    const auto* const from = reinterpret_cast<Meta*>(meta);
    if (GST_META_TRANSFORM_IS_COPY(type)) attach(to, from->picture, *from->attachment);
    return TRUE;
}

} // namespace

GstPtr<GstBuffer> takeEncoderCopy(GstBuffer* mixed, const GstVideoInfo& info)
{
    const auto* const meta = reinterpret_cast<Meta*>(gst_buffer_get_meta(mixed, metaInfo()->api));
    if (!meta || gst_buffer_n_memory(mixed) != 1 || gst_buffer_peek_memory(mixed, 0) != meta->picture)
        return nullptr;
    Attachment& attachment = **meta->attachment;
    attachment.demand->ask(info);
    const bool fits =
        attachment.copy && isSameFormat(info, attachment.info); // without a copy, there is no info
    return GstPtr<GstBuffer>(fits ? attachment.copy.exchange(nullptr) : nullptr);
}

std::shared_ptr<Demand> EncoderCopies::createDemand()
{
    return std::make_shared<Demand>();
}

const texture::YuvCopy* EncoderCopies::begin(const GstVideoInfo& mixed)
{
    copy_.reset();
    const std::optional<GstVideoInfo> wanted = demand_->next();
    if (!wanted) pool_.reset();
    if (!wanted || GST_VIDEO_INFO_FORMAT(&mixed) != GST_VIDEO_FORMAT_BGRA || wanted->width != mixed.width ||
        wanted->height != mixed.height || !coloursOf(*wanted, target_.colours))
        return nullptr;
    if (!pool_ || !isSameFormat(*wanted, info_)) {
        info_ = *wanted;
        pool_ = std::make_unique<const FramePool>(info_.size);
    }
    copy_ = pool_->acquire();
    if (!copy_ || !gst_video_frame_map(&frame_, &info_, copy_.get(), GST_MAP_WRITE)) {
        copy_.reset();
        return nullptr;
    }
    target_.frame = yuv(frame_);
    return &target_;
}

void EncoderCopies::end(GstBuffer* mixed)
{
    if (copy_) gst_video_frame_unmap(&frame_);
    if (gst_buffer_n_memory(mixed) == 1)
        attach(mixed, gst_buffer_peek_memory(mixed, 0),
               std::make_shared<Attachment>(demand_, info_, std::move(copy_)));
}

} // namespace vc::elements
