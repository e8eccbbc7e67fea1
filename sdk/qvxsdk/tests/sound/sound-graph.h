// A graph that captures the harness's microphone or speaker, and a tap on its mixer's output.
#pragma once
#include "qvxsdk/DataFlow/Probe.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "test-tools.h"
#include "tests/harness/process.h"
#include "tests/harness/sound.h"
#include "tests/harness/tone.h"
#include <deque>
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

// Records one channel of the audio that passes a pad: the left one of two, unless told otherwise.
class Ear {
public:
    Ear(GstElement* element, const char* pad, std::size_t channels = 2, std::size_t channel = 0)
        : mPad(gst_element_get_static_pad(element, pad))
    {
        const auto hear = [heard = mHeard, channels, channel](GstPad*, GstPadProbeInfo* info) {
            const BufferMap map(GST_PAD_PROBE_INFO_BUFFER(info), GST_MAP_READ);
            const float* const samples = map.data<const float>();
            std::lock_guard guard(heard->lock);
            for (std::size_t i = channel; i < map.size() / sizeof(float); i += channels)
                heard->samples.push_back(samples[i]);
            return GST_PAD_PROBE_OK;
        };
        mProbe = DataFlow::addProbe(mPad.get(), GST_PAD_PROBE_TYPE_BUFFER, hear);
    }
    ~Ear() { gst_pad_remove_probe(mPad.get(), mProbe); }
    Ear(const Ear&) = delete;

    std::vector<float> samples() const
    {
        std::lock_guard guard(mHeard->lock);
        return {mHeard->samples.begin(), mHeard->samples.end()};
    }

private:
    struct Heard {
        std::mutex lock;
        std::deque<float> samples; // growing, a vector would stall the mixer
    };

    const std::shared_ptr<Heard> mHeard = std::make_shared<Heard>();
    const GstPtr<GstPad> mPad;
    gulong mProbe = 0;
};

inline double longestSilenceMs(const std::vector<float>& samples)
{
    int longest = 0, silent = 0;
    for (const float sample : samples) {
        silent = std::abs(sample) < 1e-5 ? silent + 1 : 0;
        longest = std::max(longest, silent);
    }
    return longest * 1000. / rate;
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
    std::vector<float> listen(std::chrono::milliseconds time)
    {
        const std::size_t wanted = std::size_t(time.count()) * rate / 1000;
        const Ear ear(GraphImpl::of(&graph)->getAudioTee(), "sink");
        EXPECT_TRUE(eventually([&] { return ear.samples().size() >= wanted; }));
        return ear.samples();
    }
    // The first element of this kind in the source's own pipeline.
    GstElement* elementOfSource(const char* factory) const
    {
        GstElement* const pipeline = GraphImpl::of(&graph)->findSource(id)->getPipeline();
        GstIterator* const elements = gst_bin_iterate_all_by_element_factory_name(GST_BIN(pipeline), factory);
        GValue element = G_VALUE_INIT;
        EXPECT_EQ(gst_iterator_next(elements, &element), GST_ITERATOR_OK) << factory;
        auto* const found = GST_ELEMENT(g_value_get_object(&element));
        g_value_unset(&element);
        gst_iterator_free(elements);
        return found;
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
};

} // namespace tests
