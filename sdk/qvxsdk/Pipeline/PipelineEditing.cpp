// The second half of GstHelper: editing running pipelines, and temporary pipelines for a single call.
#include "platform/gst/path.h"
#include "platform/gst/ptr.h"
#include "platform/text/text.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <condition_variable>
#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>
#include <mutex>
#include <qvxsdk/QvxResult.h>

using namespace std::chrono_literals;

namespace QVXSDK::GstHelper {
namespace {

const char logTag[] = "GstHelper";
constexpr auto holdLimit = 2s;     // for a buffer on its way through the pad
constexpr auto drainLimit = 200ms; // for draining a chain; the stream is blocked meanwhile
constexpr GstClockTime convertLimit = 2 * GST_SECOND;

// Shared between probes and their caller, because a callback can start just as the caller times out.
struct Shared {
    std::mutex lock;
    std::condition_variable changed;

    virtual ~Shared() = default;

    gulong addProbe(GstPad* pad, GstPadProbeType type, GstPadProbeCallback callback,
                    const std::shared_ptr<Shared>& self)
    {
        {
            std::lock_guard guard(lock);
            shares.push_back(self);
        }
        return gst_pad_add_probe(pad, type, callback, this, dropShare);
    }

private:
    static void dropShare(gpointer data)
    {
        auto* const shared = static_cast<Shared*>(data);
        std::unique_lock guard(shared->lock);
        const auto last = std::move(shared->shares.back());
        shared->shares.pop_back();
        guard.unlock();
    }

    std::vector<std::shared_ptr<Shared>> shares; // one for each probe
};

struct Edit : Shared {
    enum Phase { Waiting, Working, Done, GivenUp } phase = Waiting;
    std::function<bool()> work;
    bool result = false;
};

// Whichever probe fires first does the work; a buffer that comes meanwhile waits for its end.
GstPadProbeReturn edit(GstPad*, GstPadProbeInfo*, gpointer data)
{
    auto* const edit = static_cast<Edit*>(static_cast<Shared*>(data));
    std::unique_lock guard(edit->lock);
    if (edit->phase != Edit::Waiting) {
        edit->changed.wait(guard, [&] { return edit->phase != Edit::Working; });
        return GST_PAD_PROBE_REMOVE;
    }
    edit->phase = Edit::Working;
    guard.unlock();
    const bool result = edit->work();
    guard.lock();
    edit->result = result;
    edit->phase = Edit::Done;
    edit->changed.notify_all();
    return GST_PAD_PROBE_REMOVE;
}

struct Drain : Shared {
    bool done = false;
};

GstPadProbeReturn stopEndOfStream(GstPad*, GstPadProbeInfo* info, gpointer data)
{
    if (GST_EVENT_TYPE(GST_PAD_PROBE_INFO_EVENT(info)) != GST_EVENT_EOS) return GST_PAD_PROBE_PASS;
    auto* const drain = static_cast<Drain*>(static_cast<Shared*>(data));
    std::lock_guard guard(drain->lock);
    drain->done = true;
    drain->changed.notify_all();
    return GST_PAD_PROBE_DROP;
}

// A queue or a stateful filter still holds buffers. EOS pushes them out and is dropped at the end of the
// chain.
void drainChain(GstPad* first, GstPad* last)
{
    const auto shared = std::make_shared<Drain>();
    const gulong probe = shared->addProbe(last, GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM, stopEndOfStream, shared);
    if (gst_pad_send_event(first, gst_event_new_eos())) {
        std::unique_lock guard(shared->lock);
        shared->changed.wait_for(guard, drainLimit, [&] { return shared->done; });
    }
    gst_pad_remove_probe(last, probe);
}

bool linkChain(GstPad* source, const std::vector<GstElement*>& elements, GstPad* next)
{
    GstPad* from = GST_PAD(gst_object_ref(source));
    bool linked = true;
    for (GstElement* element : elements) {
        const GstPtr<GstPad> sink(gst_element_get_static_pad(element, "sink"));
        linked = linked && sink && from && gst_pad_link(from, sink.get()) == GST_PAD_LINK_OK;
        gst_clear_object(&from);
        from = gst_element_get_static_pad(element, "src");
    }
    linked = linked && from && gst_pad_link(from, next) == GST_PAD_LINK_OK;
    gst_clear_object(&from);
    return linked;
}

// An idle probe can fire inside the push of a sticky event. GStreamer then marks that event as received,
// although the new peer has not seen it, and the next frames would run under the old caps. A new event is
// sent again.
void repeatCaps(GstPad* source)
{
    const GstPtr<GstCaps> caps(gst_pad_get_current_caps(source));
    if (!caps) return;
    const GstPtr<GstEvent> event(gst_event_new_caps(caps.get()));
    gst_pad_store_sticky_event(source, event.get());
}

bool hasParent(GstElement* element)
{
    const GstPtr<GstObject> parent(gst_object_get_parent(GST_OBJECT(element)));
    return parent.get();
}

// Inserts after `source`, which is idle. All or nothing.
bool insertAfter(GstElement* anchor, GstPad* source, const std::vector<GstElement*>& elements)
{
    const GstPtr<GstObject> bin(gst_object_get_parent(GST_OBJECT(anchor)));
    const GstPtr<GstPad> next(gst_pad_get_peer(source));
    bool inserted = bin && next.get();
    if (inserted) {
        gst_pad_unlink(source, next.get());
        for (GstElement* element : elements) inserted = inserted && gst_bin_add(GST_BIN(bin.get()), element);
        inserted = inserted && linkChain(source, elements, next.get());
        // Downstream first, so that no element pushes into one that is not running.
        for (auto element = elements.rbegin(); element != elements.rend(); ++element)
            inserted = inserted && gst_element_sync_state_with_parent(*element);
        if (!inserted) {
            for (GstElement* element : elements)
                if (hasParent(element)) dropElement(element);
            gst_pad_link(source, next.get());
        }
        repeatCaps(source);
    }
    return inserted;
}

// Leaves the elements running and without links.
bool cutOut(GstPad* upstream, const std::vector<GstElement*>& elements)
{
    const GstPtr<GstPad> first(gst_pad_get_peer(upstream));
    if (!first) return false;
    gst_pad_unlink(upstream, first.get());
    const GstPtr<GstPad> last(gst_element_get_static_pad(elements.back(), "src"));
    const GstPtr<GstPad> next(last ? gst_pad_get_peer(last.get()) : nullptr);
    if (!next) return true;
    drainChain(first.get(), last.get());
    gst_pad_unlink(last.get(), next.get());
    if (gst_pad_link(upstream, next.get()) != GST_PAD_LINK_OK)
        QVX_LOG(WARNING, "Failed to link past removed elements.");
    repeatCaps(upstream);
    return true;
}

// "custom-colors" of a mixer: four parts from 0 to 1.
GstStructure* colorStructure(const QvxColor& color)
{
    return gst_structure_new("custom-colors", "red", G_TYPE_FLOAT, color.mRed / 255.F, "green", G_TYPE_FLOAT,
                             color.mGreen / 255.F, "blue", G_TYPE_FLOAT, color.mBlue / 255.F, "alpha",
                             G_TYPE_FLOAT, color.mAlpha / 255.F, nullptr);
}

// appsrc ! download ! videoconvert ! filter ! appsink; false when an element or a link is missing.
bool buildConversion(GstElement* pipeline, GstCaps* input, GstCaps* output, QvxGraphicsAPI api,
                     GstElement*& source, GstElement*& sink)
{
    std::vector<GstElement*> chain{createElement(pipeline, "appsrc")};
    if (!hasSystemMemory(input)) chain.push_back(createElement(pipeline, getDownloadName(api).c_str()));
    if (api == Graph::GRAPHICS_API_QUALCOMM) {
        const GstPtr<GstCaps> caps(gst_caps_new_simple("video/x-raw", "format", G_TYPE_STRING,
                                                       getFormatName(api, false).c_str(), nullptr));
        chain.push_back(createElement(pipeline, "capsfilter"));
        if (chain.back()) g_object_set(chain.back(), "caps", caps.get(), nullptr);
    }
    chain.push_back(createElement(pipeline, "videoconvert"));
    chain.push_back(createElement(pipeline, "capsfilter"));
    if (chain.back()) g_object_set(chain.back(), "caps", output, nullptr);
    chain.push_back(createElement(pipeline, "appsink"));
    for (GstElement* element : chain)
        if (!element) return false;
    source = chain.front();
    sink = chain.back();
    g_object_set(source, "format", GST_FORMAT_TIME, "caps", input, nullptr);
    g_object_set(sink, "sync", FALSE, nullptr);
    for (std::size_t i = 1; i < chain.size(); ++i)
        if (!gst_element_link(chain[i - 1], chain[i])) return false;
    return true;
}

GstSample* convert(GstElement* pipeline, GstElement* source, GstElement* sink, GstBuffer* buffer)
{
    gst_element_set_state(pipeline, GST_STATE_PAUSED);
    gst_app_src_push_buffer(GST_APP_SRC(source), gst_buffer_ref(buffer));
    const GstPtr<GstBus> bus(gst_element_get_bus(pipeline));
    const GstPtr<GstMessage> message(gst_bus_timed_pop_filtered(
        bus.get(), convertLimit, static_cast<GstMessageType>(GST_MESSAGE_ERROR | GST_MESSAGE_ASYNC_DONE)));
    GstSample* result = nullptr;
    if (message && GST_MESSAGE_TYPE(message.get()) == GST_MESSAGE_ASYNC_DONE)
        result = gst_app_sink_try_pull_preroll(GST_APP_SINK(sink), 0);
    return result;
}

} // namespace

GVariant* pathBytes(const QvxWString& path)
{
    return vc::variantFromPath(vc::text::toUtf16(std::wstring_view(path.getString())));
}

// The idle probe is only the fallback, because it also fires between the sticky events and the first buffer,
// which would then find the pad unlinked and end the stream.
bool whileIdle(GstPad* pad, std::function<bool()> work, std::chrono::milliseconds limit)
{
    const auto buffer = static_cast<GstPadProbeType>(GST_PAD_PROBE_TYPE_BLOCK | GST_PAD_PROBE_TYPE_BUFFER |
                                                     GST_PAD_PROBE_TYPE_BUFFER_LIST);
    const auto shared = std::make_shared<Edit>();
    const auto begun = [&] { return shared->phase != Edit::Waiting; };
    shared->work = std::move(work);
    const gulong first = shared->addProbe(pad, buffer, edit, shared);
    std::unique_lock guard(shared->lock);
    if (!shared->changed.wait_for(guard, limit, begun)) {
        guard.unlock();
        const gulong second = shared->addProbe(pad, GST_PAD_PROBE_TYPE_IDLE, edit, shared);
        guard.lock();
        if (!shared->changed.wait_for(guard, holdLimit, begun)) shared->phase = Edit::GivenUp;
        guard.unlock();
        gst_pad_remove_probe(pad, first);
        if (second) gst_pad_remove_probe(pad, second);
        guard.lock();
    }
    shared->changed.wait(guard, [&] { return shared->phase != Edit::Working; });
    return shared->result;
}

bool insertElements(GstElement* anchor, const std::vector<GstElement*>& elements)
{
    // Hold our own references, so that a failure leaves no element half released.
    for (GstElement* element : elements) gst_object_ref_sink(element);
    const GstPtr<GstPad> source(gst_element_get_static_pad(anchor, "src"));
    const bool inserted = source && !elements.empty() && whileIdle(source.get(), [&] {
                              return insertAfter(anchor, source.get(), elements);
                          });
    for (GstElement* element : elements) gst_object_unref(element);
    if (!inserted) QVX_LOG(WARNING, "Failed to insert elements behind %s.", GST_OBJECT_NAME(anchor));
    return inserted;
}

bool insertElement(GstElement* anchor, GstElement* element)
{
    return insertElements(anchor, {element});
}

bool blockAndRemoveElements(const std::vector<GstElement*>& elements)
{
    if (elements.empty()) return true;
    const GstPtr<GstPad> sink(gst_element_get_static_pad(elements.front(), "sink"));
    const GstPtr<GstPad> upstream(sink ? gst_pad_get_peer(sink.get()) : nullptr);
    const bool removed =
        upstream && whileIdle(upstream.get(), [&] { return cutOut(upstream.get(), elements); });
    if (!removed) QVX_LOG(WARNING, "Failed to remove elements.");
    // Some take long to stop, for example while they load a model. The stream must not wait for that.
    for (GstElement* element : elements)
        if (removed) dropElement(element);
    return removed;
}

bool removeElement(GstElement* element)
{
    return blockAndRemoveElements({element});
}

bool dropElement(GstElement* element)
{
    if (!element) return true;
    const GstPtr<GstObject> parent(gst_object_get_parent(GST_OBJECT(element)));
    if (!parent) {
        gst_object_unref(element);
        return true;
    }
    gst_element_set_locked_state(element, TRUE); // or a change of the parent's state could wake it again
    gst_element_set_state(element, GST_STATE_NULL);
    gst_bin_remove(GST_BIN(parent.get()), element);
    return true;
}

GstSample* downloadSample(GstSample* sample, QvxVideoFormat target, QvxGraphicsAPI api,
                          const char* pipelineName)
{
    std::string mediaType;
    std::string formatName;
    GstSample* result = nullptr;
    if (getVideoMediaTypeChecked(target, mediaType, formatName) == 0 && !formatName.empty()) {
        const GstPtr<GstCaps> output(
            gst_caps_new_simple(mediaType.c_str(), "format", G_TYPE_STRING, formatName.c_str(), nullptr));
        const GstPtr<GstElement> pipeline(gst_pipeline_new(pipelineName));
        GstElement* source = nullptr;
        GstElement* sink = nullptr;
        if (buildConversion(pipeline.get(), gst_sample_get_caps(sample), output.get(), api, source, sink))
            result = convert(pipeline.get(), source, sink, gst_sample_get_buffer(sample));
        gst_element_set_state(pipeline.get(), GST_STATE_NULL);
    }
    if (!result) QVX_LOG(WARNING, "failed to convert frame");
    return result;
}

QvxResult runPipeline(GstElement* pipeline, GstClockTime timeout)
{
    if (gst_element_set_state(pipeline, GST_STATE_PLAYING) == GST_STATE_CHANGE_FAILURE) {
        QVX_LOG(WARNING, "Failed to run the pipeline.");
        return NOT_READY;
    }
    GstState state = GST_STATE_NULL;
    if (gst_element_get_state(pipeline, &state, nullptr, timeout) == GST_STATE_CHANGE_FAILURE ||
        state != GST_STATE_PLAYING) {
        QVX_LOG(WARNING, "Failed to change pipeline state.");
        return NOT_READY;
    }
    return SUCCESS;
}

void setMixerBackground(GstElement* element, const QvxBackground& background)
{
    enum { Black = 1, Transparent = 3, Color = 6, Image = 7 }; // the element's own numbers
    switch (background.mType) {
    case BACKGROUND_COLOR: {
        const GstPtr<GstStructure> color(colorStructure(background.mColor));
        g_object_set(element, "background", Color, "custom-colors", color.get(), nullptr);
        break;
    }
    case BACKGROUND_IMAGE:
        g_object_set(element, "background", Image, "background-image", pathBytes(background.mImagePath),
                     nullptr);
        break;
    case BACKGROUND_TRANSPARENT:
        g_object_set(element, "background", Transparent, nullptr);
        break;
    default:
        g_object_set(element, "background", Black, nullptr);
    }
}

bool getStructureBoolean(const GstStructure* structure, const char* field, bool& value)
{
    gboolean found = FALSE;
    if (!gst_structure_get_boolean(structure, field, &found)) {
        QVX_LOG(WARNING, "Failed to get %s value.", field);
        return false;
    }
    value = found;
    return true;
}

bool getStructureString(const GstStructure* structure, const char* field, std::string& value)
{
    const char* const found = gst_structure_get_string(structure, field);
    if (found) value = found;
    return found;
}

} // namespace QVXSDK::GstHelper
