#include "qvxsdk/Sink/RtmpConnection.h"
#include "platform/tsan.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Sink/EncodedSink.h"
#include <gio/gio.h>
#include <gio/gnetworking.h>
#include <gst/app/gstappsrc.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Sink {
namespace {

constexpr char muxerName[] = "flvmux", sinkName[] = "rtmp2sink";
constexpr int maxUnsentBytes = 64 << 10;

// The kernel would accept up to 4 MB that it cannot send, which hides a stalled server for many seconds and
// delays the stream by as much. rtmp2sink does not expose its socket, so a signal hook sets the option on
// the process's GIO client sockets. It does not limit data in flight, and therefore not the throughput.
void limitUnsentData()
{
    const auto onEvent = [](GSignalInvocationHint*, guint, const GValue* arguments, gpointer) -> gboolean {
        gpointer const connection = g_value_get_object(&arguments[3]);
        if (g_value_get_enum(&arguments[1]) == G_SOCKET_CLIENT_CONNECTED && G_IS_TCP_CONNECTION(connection))
            g_socket_set_option(g_socket_connection_get_socket(G_SOCKET_CONNECTION(connection)), IPPROTO_TCP,
                                TCP_NOTSENT_LOWAT, maxUnsentBytes, nullptr);
        return TRUE;
    };
    static std::once_flag once;
    std::call_once(once, [&] {
        g_type_class_ref(G_TYPE_SOCKET_CLIENT); // registers the signal; kept for the life of the process
        g_signal_add_emission_hook(g_signal_lookup("event", G_TYPE_SOCKET_CLIENT), 0, onEvent, nullptr,
                                   nullptr);
    });
}

std::size_t findPath(const std::string& server)
{
    return server.find('/', server.find("//") + 2);
}

} // namespace

RtmpConnection::RtmpConnection(const std::string& name, const Target& target,
                               const Encoder::EncodedOutput& output)
    : BasePipeline(name, false, false), mServer(target.server), mKey(target.key), mOutput(output),
      mPadding(target.videoCodec, target.videoKbits)
{
    if (target.videoCodec != MEDIA_CODEC_H264) mExtendedTags.emplace(target.videoCodec);
    while (mServer.ends_with('/')) mServer.pop_back();
    // Without a path in the address, the key may begin with the application's name: "live/name?token=a/b".
    const std::size_t slash = mKey.rfind('/', mKey.find('?'));
    if (slash != std::string::npos && findPath(mServer) == std::string::npos) {
        mServer += '/' + mKey.substr(0, slash);
        mKey.erase(0, slash + 1);
    }
    setSecret(mKey);
    limitUnsentData();
}

RtmpConnection::~RtmpConnection()
{
    endPipeline();
    vc::tsan::acquire(&mPadding);
}

bool RtmpConnection::isAvailable()
{
    return GstPtr<GstElementFactory>(gst_element_factory_find(muxerName)) &&
           GstPtr<GstElementFactory>(gst_element_factory_find(sinkName));
}

QvxResult RtmpConnection::implementPipeline()
{
    const auto sources = mOutput.createSources(getPipeline());
    Chain chain(getPipeline());
    GstElement* const muxer = chain.add(muxerName);
    mRtmpSink = chain.add(sinkName);
    if (!sources || !chain.isComplete() || !linkToMuxer(*sources, muxer, "video", "audio"))
        return CREATE_FAILED;
    mSources = *sources;
    g_object_set(muxer, "streamable", TRUE, "encoder", "Quorvane", "metadatacreator", "Quorvane", nullptr);
    // The element ignores a malformed location; without its default host that is an error, not "localhost".
    g_object_set(mRtmpSink, "host", nullptr, nullptr);
    // Some services have an address without a path, whose application has an empty name.
    const std::size_t path = findPath(mServer);
    const bool hasPath = path != std::string::npos;
    g_object_set(mRtmpSink, "location", (mServer + (hasPath ? "/" : "//") + mKey).c_str(), "sync", FALSE,
                 "async", FALSE, "enable-last-sample", FALSE, nullptr);
    // The element splits the location at its last slash, which may be part of the key.
    g_object_set(mRtmpSink, "application", hasPath ? mServer.c_str() + path + 1 : "", "stream", mKey.c_str(),
                 nullptr);
    if (mSources.video) addPadding(mSources.video);
    if (mSources.video && mExtendedTags) mExtendedTags->connect(mSources.video, muxer);
    return SUCCESS;
}

void RtmpConnection::addPadding(GstElement* videoSource)
{
    const auto onBuffer = [](GstPad* pad, GstPadProbeInfo* info, gpointer data) {
        // Filler must not take bandwidth from frames that are waiting.
        constexpr GstClockTime backlog = GST_SECOND / 2;
        if (gst_app_src_get_current_level_time(GST_APP_SRC(GST_PAD_PARENT(pad))) < backlog)
            GST_PAD_PROBE_INFO_DATA(info) =
                vc::tsan::Acquired<BitratePadding>(data)->pad(GST_PAD_PROBE_INFO_BUFFER(info));
        return GST_PAD_PROBE_OK;
    };
    const GstPtr<GstPad> pad(gst_element_get_static_pad(videoSource, "src"));
    gst_pad_add_probe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, onBuffer, vc::tsan::release(&mPadding), nullptr);
}

std::uint64_t RtmpConnection::getSentBytes() const
{
    GstStructure* value = nullptr;
    g_object_get(mRtmpSink, "stats", &value, nullptr);
    const GstPtr<GstStructure> stats(value);
    guint64 bytes = 0;
    if (stats) gst_structure_get_uint64(stats.get(), "out-bytes-total", &bytes);
    return bytes;
}

std::string RtmpConnection::getError() const
{
    std::lock_guard lock(mErrorLock);
    return mError;
}

void RtmpConnection::onBusMessage(GstMessage* message)
{
    if (GST_MESSAGE_TYPE(message) != GST_MESSAGE_ERROR) return;
    std::lock_guard lock(mErrorLock);
    if (mError.empty()) mError = describeError(message);
}

} // namespace QVXSDK::Sink
