// The cameras that mfdeviceprovider lists, while they come, change and go.
#include "platform/gst/ptr.h"
#include "tests/harness/camera.h"
#include "tests/harness/process.h"
#include <gmock/gmock.h>
#include <pipewire/pipewire.h>
#include <set>
#include <spa/param/video/format-utils.h>

namespace {

using testing::ElementsAre, testing::IsEmpty;
using vc::harness::eventually;

class Provider {
public:
    Provider()
    {
        gst_init(nullptr, nullptr);
        provider_.reset(gst_device_provider_factory_get_by_name("mfdeviceprovider"));
        EXPECT_TRUE(gst_device_provider_start(provider_.get()));
    }
    ~Provider() { gst_device_provider_stop(provider_.get()); }

    // "Phone 640x480@30" for each mode.
    std::set<std::string> modes() const
    {
        std::set<std::string> modes;
        GList* const devices = gst_device_provider_get_devices(provider_.get());
        for (const GList* at = devices; at; at = at->next) {
            auto* const device = static_cast<GstDevice*>(at->data);
            const GstPtr<GstCaps> caps(gst_device_get_caps(device));
            char* const name = gst_device_get_display_name(device);
            for (guint i = 0; i < gst_caps_get_size(caps.get()); ++i) {
                int width = 0, height = 0, numerator = 0, denominator = 1;
                gst_structure_get(gst_caps_get_structure(caps.get(), i), "width", G_TYPE_INT, &width,
                                  "height", G_TYPE_INT, &height, "framerate", GST_TYPE_FRACTION, &numerator,
                                  &denominator, nullptr);
                modes.insert(std::string(name) + ' ' + std::to_string(width) + 'x' + std::to_string(height) +
                             '@' + std::to_string(numerator / denominator));
            }
            g_free(name);
        }
        g_list_free_full(devices, gst_object_unref);
        return modes;
    }

private:
    GstPtr<GstDeviceProvider> provider_;
};

// A camera as libcamera offers it: two sizes, and no rate.
class SensorCamera {
public:
    SensorCamera()
    {
        pw_init(nullptr, nullptr);
        loop_ = pw_thread_loop_new("sensor", nullptr);
        static constexpr pw_stream_events events{.version = PW_VERSION_STREAM_EVENTS, .process = process};
        pw_thread_loop_lock(loop_);
        stream_ = pw_stream_new_simple(pw_thread_loop_get_loop(loop_), "Sensor",
                                       pw_properties_new(PW_KEY_MEDIA_CLASS, "Video/Source",
                                                         PW_KEY_MEDIA_ROLE, "Camera", PW_KEY_NODE_NAME,
                                                         "sensor", PW_KEY_NODE_DESCRIPTION, "Sensor",
                                                         "api.libcamera.path", "\\_SB_.PC00.LNK1", nullptr),
                                       &events, this);
        std::uint8_t memory[1024];
        spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory, sizeof memory);
        const spa_pod* parameters[3];
        static constexpr spa_rectangle sizes[] = {{1920, 1080}, {640, 480}};
        for (int i = 0; i < 2; ++i)
            parameters[i] = static_cast<const spa_pod*>(spa_pod_builder_add_object(
                &builder, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat, SPA_FORMAT_mediaType,
                SPA_POD_Id(SPA_MEDIA_TYPE_video), SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw),
                SPA_FORMAT_VIDEO_format, SPA_POD_Id(SPA_VIDEO_FORMAT_YUY2), SPA_FORMAT_VIDEO_size,
                SPA_POD_Rectangle(&sizes[i])));
        parameters[2] = static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers, SPA_PARAM_BUFFERS_buffers,
            SPA_POD_CHOICE_RANGE_Int(8, 2, 8), SPA_PARAM_BUFFERS_blocks, SPA_POD_Int(1),
            SPA_PARAM_BUFFERS_size, SPA_POD_Int(640 * 480 * 2), SPA_PARAM_BUFFERS_stride,
            SPA_POD_Int(640 * 2)));
        pw_stream_connect(stream_, PW_DIRECTION_OUTPUT, PW_ID_ANY,
                          pw_stream_flags(PW_STREAM_FLAG_DRIVER | PW_STREAM_FLAG_MAP_BUFFERS), parameters, 3);
        const auto tick = [](void* self, std::uint64_t) {
            pw_stream_trigger_process(static_cast<SensorCamera*>(self)->stream_);
        };
        timespec interval{0, 33'000'000};
        pw_loop* const events_ = pw_thread_loop_get_loop(loop_);
        pw_loop_update_timer(events_, pw_loop_add_timer(events_, tick, this), &interval, &interval, false);
        pw_thread_loop_unlock(loop_);
        pw_thread_loop_start(loop_);
    }
    ~SensorCamera()
    {
        pw_thread_loop_stop(loop_);
        pw_stream_destroy(stream_);
        pw_thread_loop_destroy(loop_);
    }

private:
    static void process(void* self)
    {
        pw_stream* const stream = static_cast<SensorCamera*>(self)->stream_;
        pw_buffer* const buffer = pw_stream_dequeue_buffer(stream);
        if (!buffer) return;
        spa_data& data = buffer->buffer->datas[0];
        data.chunk->offset = 0;
        data.chunk->size = data.maxsize;
        data.chunk->stride = 640 * 2;
        pw_stream_queue_buffer(stream, buffer);
    }

    pw_thread_loop* loop_;
    pw_stream* stream_;
};

TEST(LoopbackCameras, AreThereWhileAProgramWritesAndFollowItsSize)
{
    vc::harness::Cameras cameras;
    for (const std::string phone :
         {"port=5,name=Phone,driver=v4l2 loopback", "port=6,name=Droid,driver=Droidcam"})
        cameras.plug(phone);
    for (const std::string port : {"5", "6"}) cameras.command("write " + port + " none");
    const Provider provider;
    const auto becomes = [&](const auto& expected) {
        return eventually([&] { return testing::Value(provider.modes(), expected); });
    };
    cameras.command("write 6 YUY2:640x480@30");
    EXPECT_TRUE(becomes(ElementsAre("Droid 640x480@30")));
    cameras.command("write 5 YUY2:720x1280@30");
    EXPECT_TRUE(becomes(ElementsAre("Droid 640x480@30", "Phone 720x1280@30")));
    cameras.command("write 5 YUY2:1280x720@30");
    EXPECT_TRUE(becomes(ElementsAre("Droid 640x480@30", "Phone 1280x720@30")));
    // The module is loaded anew, and the node that was the phone's becomes another camera's.
    cameras.unplug("5");
    cameras.plug("port=5,name=Tablet,driver=v4l2 loopback,formats=YUY2:1280x720@30");
    EXPECT_TRUE(becomes(ElementsAre("Droid 640x480@30", "Tablet 1280x720@30")));
    for (const std::string port : {"5", "6"}) cameras.command("write " + port + " none");
    EXPECT_TRUE(becomes(IsEmpty()));
}

TEST(SensorCameras, WorkInEverySize)
{
    const SensorCamera camera;
    const Provider provider;
    EXPECT_TRUE(eventually([&] {
        return testing::Value(provider.modes(), ElementsAre("Sensor 1920x1080@30", "Sensor 640x480@30"));
    }));
    EXPECT_EQ(vc::harness::Process(
                  {"gst-launch-1.0", "-q", "pipewiresrc", "target-object=sensor", "num-buffers=5", "!",
                   "video/x-raw,format=YUY2,width=640,height=480,framerate=30/1", "!", "fakesink"})
                  .wait(),
              0);
}

} // namespace
