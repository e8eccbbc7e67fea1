#include "qvxsdk/Pipeline/AppSrc.h"
#include "platform/gst/ptr.h"
#include "platform/tsan.h"
#include <gst/app/gstappsrc.h>

namespace QVXSDK {

namespace {

GstBuffer* copyWithoutTimes(GstBuffer* buffer)
{
    GstBuffer* const copy = vc::tsan::acquire(gst_buffer_copy(buffer));
    GST_BUFFER_PTS(copy) = GST_BUFFER_DTS(copy) = GST_CLOCK_TIME_NONE;
    return vc::tsan::release(copy);
}

} // namespace

void pushNow(GstElement* appsrc, GstBuffer* buffer)
{
    gst_app_src_push_buffer(GST_APP_SRC(appsrc), copyWithoutTimes(buffer));
}

void pushNow(GstElement* appsrc, GstSample* sample)
{
    const GstPtr<GstBuffer> buffer(copyWithoutTimes(gst_sample_get_buffer(sample)));
    const GstPtr<GstSample> copy(gst_sample_new(buffer.get(), gst_sample_get_caps(sample), nullptr, nullptr));
    gst_app_src_push_sample(GST_APP_SRC(appsrc), copy.get());
}

// The flag is read by the feeding thread, without a lock.
void onAppSrcNeedData(GstElement*, guint, gpointer wantsData)
{
    __atomic_store_n(static_cast<bool*>(wantsData), true, __ATOMIC_RELAXED);
}

void onAppSrcEnoughData(GstElement*, gpointer wantsData)
{
    __atomic_store_n(static_cast<bool*>(wantsData), false, __ATOMIC_RELAXED);
}

} // namespace QVXSDK
