// A graph that captures the harness's microphone or speaker, and a tap on its mixer's output.
#pragma once
#include "platform/tsan.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "test-tools.h"
#include "tests/harness/process.h"
#include "tests/harness/sound.h"
#include "tests/harness/tone.h"
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>
#include <qvxsdk/Source/Controller/QvxSourceController.h>
#include <thread>

namespace tests {

using namespace std::chrono_literals;
using Source::Controller::QvxAudioSourceController;
using vc::harness::eventually;

constexpr double hz = 440, tone = -12;
constexpr unsigned rate = 48000;

// The device that carries this name, with the format in which it is offered.
template <class Property, class Device>
Property soundSource(void (*getList)(QvxList<Device>&), const std::string& name)
{
    Property property;
    EXPECT_TRUE(eventually([&] {
        QvxList<Device> list;
        getList(list);
        for (const Device& device : list) {
            if (device.mDisplayName.getString() != name) continue;
            const auto& capability = device.mCapabilities.at(0);
            property.mDevice = device;
            property.mFormat = capability.mFormat;
            property.mSampleRate = capability.mSampleRate;
            property.mChannels = capability.mChannels.at(0);
            return true;
        }
        return false;
    })) << name;
    return property;
}

inline auto microphone(const std::string& name = "Test Microphone")
{
    return soundSource<Source::QvxAudioSourceProperty>(
        Device::Manager::QvxDeviceManager::getAudioSourceDeviceList, name);
}
inline auto speaker(const std::string& name = "Test Speaker")
{
    return soundSource<Source::QvxDesktopAudioSourceProperty>(
        Device::Manager::QvxDeviceManager::getAudioSinkDeviceList, name);
}

class HearingGraph {
public:
    explicit HearingGraph(const Source::QvxSourceProperty& property) : graph(makeFeature({320, 180}, 30))
    {
        EXPECT_EQ(graph.createGraph(), SUCCESS);
        EXPECT_EQ(graph.runGraph(), SUCCESS);
        EXPECT_EQ(graph.addSource(property, id), SUCCESS);
        mConsumer.emplace(GraphImpl::of(&graph)->getAudioTee());
    }
    template <class Controller = QvxAudioSourceController>
    const Controller& controller()
    {
        return *static_cast<const Controller*>(graph.getSourceController(id));
    }

    // The left channel of what the mixer gives out from now on.
    std::vector<float> listen(std::chrono::milliseconds time, const std::function<void()>& meanwhile = {})
    {
        const std::size_t wanted = std::size_t(time.count()) * rate / 1000;
        Ear ear;
        GstPad* const pad = gst_element_get_static_pad(GraphImpl::of(&graph)->getAudioTee(), "sink");
        const auto hear = [](GstPad*, GstPadProbeInfo* info, gpointer data) {
            static_cast<Ear*>(vc::takeBack(data))->add(GST_PAD_PROBE_INFO_BUFFER(info));
            return GST_PAD_PROBE_OK;
        };
        const gulong probe =
            gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, hear, vc::handOver(&ear), nullptr);
        if (meanwhile) meanwhile();
        EXPECT_TRUE(eventually([&] {
            std::lock_guard guard(ear.lock);
            return ear.samples.size() >= wanted;
        }));
        gst_pad_remove_probe(pad, probe);
        gst_object_unref(pad);
        std::this_thread::sleep_for(20ms); // one may still run
        std::lock_guard guard(ear.lock);
        return ear.samples;
    }
    double level(double frequency = hz)
    {
        const auto samples = listen(300ms);
        return vc::harness::toneLevel(samples, frequency, rate);
    }
    // Waits for that level, or a few seconds; returns the last level measured.
    double waitForLevel(double wanted, double frequency = hz)
    {
        double heard = 0;
        eventually([&] { return std::abs((heard = level(frequency)) - wanted) < 0.1; });
        return heard;
    }

    QvxGraph graph;
    int id = -1;

private:
    std::optional<Consumer> mConsumer;

    struct Ear {
        std::mutex lock;
        std::vector<float> samples;

        void add(GstBuffer* buffer)
        {
            GstMapInfo bytes;
            gst_buffer_map(buffer, &bytes, GST_MAP_READ);
            const std::span all(reinterpret_cast<const float*>(bytes.data), bytes.size / sizeof(float));
            std::lock_guard guard(lock);
            for (std::size_t i = 0; i < all.size(); i += 2) samples.push_back(all[i]);
            gst_buffer_unmap(buffer, &bytes);
        }
    };
};

} // namespace tests
