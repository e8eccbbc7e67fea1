// A harness camera in a running graph. The camera numbers its frames, so a test can identify them.
#pragma once
#include "qvxsdk/Graph/GraphImpl.h"
#include "test-tools.h"
#include "tests/harness/camera.h"
#include "tests/harness/process.h"
#include <gst/video/video.h>
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>
#include <qvxsdk/Source/Controller/QvxSourceController.h>
#include <set>
#include <thread>

namespace tests {

using namespace std::chrono_literals;

constexpr QvxResolution small{640, 480};

inline QvxList<Device::QvxVideoSourceDevice> devices()
{
    QvxList<Device::QvxVideoSourceDevice> list;
    Device::Manager::QvxDeviceManager::getVideoSourceDeviceList(list);
    return list;
}

inline Source::QvxVideoSourceProperty cameraSource(const Device::QvxDevice& device,
                                                   QvxVideoFormat format = VIDEO_FORMAT_YUY2,
                                                   QvxResolution size = small)
{
    Source::QvxVideoSourceProperty property;
    property.mDevice = device;
    property.mFormat = format;
    property.mResolution = size;
    property.mFrameRate = {60, 1};
    return property;
}

inline unsigned numberOf(const Picture& picture)
{
    return vc::harness::pictureNumber(reinterpret_cast<const std::uint8_t*>(picture.pixels.data()),
                                      std::size_t(picture.width) * 4, unsigned(picture.width), 4);
}

// Those of all frames in a recording of this width.
inline std::vector<unsigned> numbersIn(const std::string& file, int width)
{
    const int square = width / 40;
    const std::string marks = "crop=" + std::to_string(8 * square) + ":" + std::to_string(square) + ":0:0";
    // A byte for each of the eight squares that show the number.
    const std::string squares =
        vc::harness::outputOf({"ffmpeg", "-v", "error", "-i", file, "-vf",
                               marks + ",scale=8:1:flags=area,format=gray", "-f", "rawvideo", "-"});
    std::vector<unsigned> numbers(squares.size() / 8);
    for (std::size_t i = 0; i < squares.size(); ++i)
        numbers[i / 8] = numbers[i / 8] << 1 | (std::uint8_t(squares[i]) > 127);
    return numbers;
}

constexpr auto patience = 20s; // generous: a busy machine must not fail a test

template <class Condition>
bool within(std::chrono::milliseconds limit, Condition condition)
{
    for (const auto end = std::chrono::steady_clock::now() + limit; std::chrono::steady_clock::now() < end;
         std::this_thread::sleep_for(5ms))
        if (condition()) return true;
    return condition();
}

inline bool isNear(std::uint32_t a, std::uint32_t b)
{
    for (int shift = 0; shift < 24; shift += 8)
        if (std::abs(int(a >> shift & 255) - int(b >> shift & 255)) > 6) return false;
    return true;
}

// A graph that runs, with a source in it.
struct RunningGraph {
    explicit RunningGraph(QvxResolution size = small) : graph(makeFeature(size))
    {
        EXPECT_EQ(graph.createGraph(), SUCCESS);
        EXPECT_EQ(graph.runGraph(), SUCCESS);
        tee = GraphImpl::of(&graph)->getVideoTee();
        consumer.emplace(tee);
    }
    explicit RunningGraph(const Source::QvxSourceProperty& property, QvxResolution size = small)
        : RunningGraph(size)
    {
        EXPECT_EQ(graph.addSource(property, id), SUCCESS);
    }
    const Source::Controller::QvxVideoSourceController& controller()
    {
        return *static_cast<const Source::Controller::QvxVideoSourceController*>(
            graph.getSourceController(id));
    }

    // The second of the camera's eight bars.
    std::uint32_t yellow()
    {
        const Picture picture = grab(tee);
        return picture.at(picture.width * 3 / 16, picture.height / 4);
    }
    bool shows(std::uint32_t colour)
    {
        if (within(patience, [&] { return isNear(yellow(), colour); })) return true;
        std::printf("It is %08x.\n", yellow());
        return false;
    }
    bool moves()
    {
        std::set<unsigned> numbers;
        return within(patience, [&] { return numbers.insert(numberOf(grab(tee))), numbers.size() > 5; });
    }

    QvxGraph graph;
    int id = -1;
    GstElement* tee = nullptr;
    std::optional<Consumer> consumer;
};

// An element of this kind in the source's pipeline; null without one.
inline GstPtr<GstElement> findElement(RunningGraph& shown, const char* factory)
{
    GstElement* const pipeline = GraphImpl::of(&shown.graph)->findSource(shown.id)->getPipeline();
    const GstPtr<GstIterator> found(gst_bin_iterate_all_by_element_factory_name(GST_BIN(pipeline), factory));
    GValue value = G_VALUE_INIT;
    if (gst_iterator_next(found.get(), &value) != GST_ITERATOR_OK) return nullptr;
    GstPtr<GstElement> element(GST_ELEMENT(g_value_dup_object(&value)));
    g_value_unset(&value);
    return element;
}

} // namespace tests
