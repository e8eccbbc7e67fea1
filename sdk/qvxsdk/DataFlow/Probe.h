// Pad probes and signal handlers from lambdas. GStreamer owns the lambda and may still be running it after
// the probe is removed, so capture shared state by value.
#pragma once
#include "platform/tsan.h"
#include <gst/gst.h>
#include <memory>

namespace QVXSDK::DataFlow {

template <class T>
void destroyData(gpointer data)
{
    std::default_delete<T>()(static_cast<T*>(vc::tsan::acquire(data)));
}

// `probe` is called as GstPadProbeReturn(GstPad*, GstPadProbeInfo*).
template <class Probe>
gulong addProbe(GstPad* pad, int type, Probe probe)
{
    const auto call = [](GstPad* pad, GstPadProbeInfo* info, gpointer data) -> GstPadProbeReturn {
        return (*vc::tsan::Acquired<Probe>(data))(pad, info);
    };
    return gst_pad_add_probe(pad, GstPadProbeType(type), call, vc::tsan::release(new Probe(std::move(probe))),
                             destroyData<Probe>);
}

// `Arguments` are those of a signal without a result, between the instance and the user data.
template <class... Arguments, class Handler>
void connectSignal(GstElement* element, const char* signal, Handler handler)
{
    const auto call = +[](GstElement*, Arguments... arguments, gpointer data) {
        (*vc::tsan::Acquired<Handler>(data))(arguments...);
    };
    g_signal_connect_data(
        element, signal, G_CALLBACK(call), vc::tsan::release(new Handler(std::move(handler))),
        [](gpointer data, GClosure*) { destroyData<Handler>(data); }, GConnectFlags{});
}

} // namespace QVXSDK::DataFlow
