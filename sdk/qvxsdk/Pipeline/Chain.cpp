#include "qvxsdk/Pipeline/Chain.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"

namespace QVXSDK {
namespace {

const char logTag[] = "Chain";

void limitQueue(GstElement* queue, unsigned maxBuffers)
{
    g_object_set(queue, "leaky", 2, "max-size-buffers", maxBuffers, "max-size-bytes", 0, "max-size-time",
                 guint64{0}, nullptr);
}

// A source that failed before negotiating cannot answer latency queries. One failed query makes a mixer treat
// all inputs as non-live and wait for them, so the next stall anywhere would freeze the whole mix.
gboolean reportAsLive(GstPad* pad, GstObject* parent, GstQuery* query)
{
    if (gst_pad_query_default(pad, parent, query)) return TRUE;
    if (GST_QUERY_TYPE(query) != GST_QUERY_LATENCY) return FALSE;
    gst_query_set_latency(query, TRUE, 0, GST_CLOCK_TIME_NONE);
    return TRUE;
}

} // namespace

GstElement* Chain::add(const std::string& factory)
{
    if (!mComplete) return nullptr;
    GstElement* const element = GstHelper::createElement(factory.c_str());
    mComplete = element && add(element);
    return mComplete ? element : nullptr;
}

bool Chain::add(GstElement* element)
{
    gst_bin_add(GST_BIN(mBin), element);
    mElements.push_back(element);
    return link(element);
}

GstElement* Chain::addCaps(GstCaps* caps)
{
    GstElement* const filter = caps ? add("capsfilter") : nullptr;
    if (filter) g_object_set(filter, "caps", caps, nullptr);
    if (caps) gst_caps_unref(caps);
    mComplete = filter;
    return filter;
}

GstElement* Chain::addQueue(unsigned maxBuffers)
{
    GstElement* const queue = add("queue");
    if (queue) limitQueue(queue, maxBuffers);
    return queue;
}

GstElement* Chain::addSafeQueue(unsigned maxBuffers)
{
    GstElement* const guard = add("errorignore");
    if (guard) g_object_set(guard, "convert-to", GST_FLOW_OK, "ignore-eos", TRUE, nullptr);
    return addQueue(maxBuffers);
}

// "proxysrc" contains a queue that would hold 10 MB, little more than one frame, and then block the other
// pipeline.
GstElement* Chain::addProxySrc(unsigned maxBuffers)
{
    GstElement* const source = add("proxysrc");
    if (!source) return nullptr;
    GstIterator* const queues = gst_bin_iterate_all_by_element_factory_name(GST_BIN(source), "queue");
    const auto limit = [](const GValue* queue, gpointer max) {
        limitQueue(GST_ELEMENT(g_value_get_object(queue)), *static_cast<unsigned*>(max));
    };
    gst_iterator_foreach(queues, limit, &maxBuffers);
    gst_iterator_free(queues);
    const GstPtr<GstPad> output(gst_element_get_static_pad(source, "src"));
    gst_pad_set_query_function(output.get(), reportAsLive);
    return source;
}

bool Chain::link(GstElement* next)
{
    if (mLast && !gst_element_link(mLast, next)) {
        QVX_LOG(WARNING, "%s does not fit behind %s.", GST_OBJECT_NAME(next), GST_OBJECT_NAME(mLast));
        mComplete = false;
        return false;
    }
    mLast = next;
    return true;
}

void Chain::play()
{
    for (auto element = mElements.rbegin(); element != mElements.rend(); ++element)
        gst_element_sync_state_with_parent(*element);
}

void Chain::drop()
{
    for (GstElement* element : mElements) GstHelper::dropElement(element);
    mElements.clear();
}

GstCaps* parseCaps(const std::string& text)
{
    GstCaps* const caps = gst_caps_from_string(text.c_str());
    if (!caps) QVX_LOG(WARNING, "Invalid caps \"%s\".", text.c_str());
    return caps;
}

bool addGhostPad(GstElement* bin, GstElement* element, const char* name)
{
    const GstPtr<GstPad> pad(gst_element_get_static_pad(element, name));
    return pad && gst_element_add_pad(bin, gst_ghost_pad_new(name, pad.get()));
}

} // namespace QVXSDK
