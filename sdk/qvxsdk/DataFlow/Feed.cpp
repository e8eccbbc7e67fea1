#include "qvxsdk/DataFlow/Feed.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/DataFlow/Probe.h"

namespace QVXSDK::DataFlow {

void Feed::publishFrom(GstPad* pad, GstClockTime (*getLatency)(GstPad* pad)) const
{
    addProbe(pad, GST_PAD_PROBE_TYPE_BUFFER,
             [samples = samples, getLatency](GstPad* pad, GstPadProbeInfo* info) {
                 const GstPtr<GstCaps> caps(gst_pad_get_current_caps(pad));
                 const GstPtr<GstSample> sample(
                     gst_sample_new(GST_PAD_PROBE_INFO_BUFFER(info), caps.get(), nullptr, nullptr));
                 if (caps) samples.notify(sample.get(), getLatency(pad));
                 return GST_PAD_PROBE_OK;
             });
}

FeedReader::FeedReader(const Feed& feed, const Demand& downstream, Feed::Samples::Listener listener)
    : mSamples(feed.samples.connect([downstream, listener](GstSample* sample, GstClockTime latency) {
          if (downstream.getLevel() != Demand::Idle) listener(sample, latency);
      })),
      mClaim(feed.demand, Demand::Idle),
      mObserver(downstream.observe([this](Demand::Level level) { mClaim.set(level); }))
{
}

} // namespace QVXSDK::DataFlow
