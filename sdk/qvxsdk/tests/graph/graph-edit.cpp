// A graph on air is changed all the time: the picture must not stop, the host must not wait, and nothing may
// stay behind. Runs with GST_TRACERS=leaks.
#include "qvxsdk/Graph/GraphImpl.h"
#include "test-source.h"
#include <chrono>
#include <map>
#include <random>
#include <string>
#include <thread>

using namespace tests;
using namespace std::chrono_literals;

namespace {

class Editor {
public:
    explicit Editor(QvxGraph& graph, QvxGraph& other) : mGraph(graph), mOther(other) {}

    void edit()
    {
        const bool add = mSources.size() + mPreviews.size() < 3 || (draw(2) && mSources.size() < 8);
        if (add)
            draw(4) ? addSource() : addPreview();
        else if (!mPreviews.empty() && (mSources.empty() || !draw(3)))
            time("removePreview", [&] { return mGraph.removePreview(take(mPreviews)); });
        else
            removeSource();
        if (!mPictures.empty()) move();
        set();
    }

    // The longest time of each kind of call, in ms.
    const std::map<std::string, double>& times() const { return mTimes; }

private:
    int draw(int below) { return int(mRandom() % unsigned(below)); }

    int take(std::vector<int>& ids)
    {
        const auto chosen = ids.begin() + draw(int(ids.size()));
        const int id = *chosen;
        ids.erase(chosen);
        return id;
    }

    template <class Work>
    void time(const std::string& name, Work work)
    {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(work(), SUCCESS) << name;
        const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
        mTimes[name] = std::max(mTimes[name], taken.count());
    }

    void addSource()
    {
        int id = -1;
        const int kind = draw(6);
        if (kind == 0)
            time("addSource(graph)", [&] { return mGraph.addSource(graphSource(mOther), id); });
        else if (kind == 1)
            time("addSource(sound)", [&] { return mGraph.addSource(microphone(1 + draw(2)), id); });
        else if (kind == 2)
            time("addSource(screen)", [&] { return mGraph.addSource(screen(), id); });
        else
            time("addSource(picture)", [&] { return mGraph.addSource(camera(), id); });
        mSources.push_back(id);
        if (kind != 1) mPictures.push_back(id);
    }

    void removeSource()
    {
        const int id = take(mSources);
        std::erase(mPictures, id);
        time("removeSource", [&] { return mGraph.removeSource(id); });
    }

    void addPreview()
    {
        int id = -1;
        time("addPreview", [&] { return mGraph.addPreview(0, id); });
        mPreviews.push_back(id);
    }

    void move()
    {
        const int id = mPictures[std::size_t(draw(int(mPictures.size())))];
        Mixer::QvxVideoOverlayInfo place;
        time("getVideoOverlayInfo", [&] { return mGraph.getVideoOverlayInfo(id, place); });
        place.mX = draw(600);
        place.mY = draw(300);
        place.mZOrder = draw(10);
        place.mAlpha = draw(101);
        if (draw(4) == 0) GraphImpl::of(&mGraph)->onSourceChanged(id);
        time("setVideoOverlayInfo", [&] { return mGraph.setVideoOverlayInfo(id, place); });
    }

    // All that changes no source.
    void set()
    {
        Mixer::QvxVideoMixerParam video;
        time("getVideoMixerInfo", [&] { return mGraph.getVideoMixerInfo(video); });
        video.mBackground.mColor.mRed = draw(256);
        video.mLatency = draw(3) * 10;
        video.mFpsInfo.mEnabled = draw(2);
        time("setVideoMixerInfo", [&] { return mGraph.setVideoMixerInfo(video); });
        Mixer::QvxAudioMixerParam audio;
        time("getAudioMixerInfo", [&] { return mGraph.getAudioMixerInfo(audio); });
        time("setAudioMixerInfo", [&] { return mGraph.setAudioMixerInfo({draw(3) * 10}); });
        time("getSourceController", [&] {
            for (const int id : mSources) mGraph.getSourceController(id);
            return SUCCESS;
        });
        time("startPreview", [&] { return mGraph.startPreview(); });
        if (draw(2)) time("stopPreview", [&] { return mGraph.stopPreview(); });
    }

    QvxGraph& mGraph;
    QvxGraph& mOther;
    std::mt19937 mRandom{7};
    std::vector<int> mSources, mPictures, mPreviews;
    std::map<std::string, double> mTimes;
};

void editRunningGraph(int times)
{
    auto feature = makeFeature();
    feature.mVideo.mValue.mPreview.mEnabled = true;
    QvxGraph graph(feature), other(makeFeature());
    for (QvxGraph* each : {&graph, &other}) {
        ASSERT_EQ(each->createGraph(), SUCCESS);
        ASSERT_EQ(each->runGraph(), SUCCESS);
    }
    GraphImpl& impl = *GraphImpl::of(&graph);
    const auto start = std::chrono::steady_clock::now();
    const Flow picture(impl.getVideoTee(), "sink");
    const Flow sound(impl.getAudioTee(), "sink");
    Editor editor(graph, other);
    for (int i = 0; i < times; ++i) {
        editor.edit();
        std::this_thread::sleep_for(10ms);
    }
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    EXPECT_NEAR(picture.count(), seconds * 60, seconds * 6 * slower + 3);
    EXPECT_NEAR(sound.count(), seconds * 100, seconds * 10 * slower + 5);
    EXPECT_LT(picture.pauseMs(), slower == 1 ? 100 : 5000);
    std::printf("%.1f s: %d pictures, longest pause %d ms; %d sounds, %d ms\n", seconds, picture.count(),
                picture.pauseMs(), sound.count(), sound.pauseMs());
    for (const auto& [name, taken] : editor.times()) {
        std::printf("%-22s %6.1f ms\n", name.c_str(), taken);
        EXPECT_LT(taken, slower == 1 ? 100 : 5000) << name;
    }
}

} // namespace

TEST(GraphEdit, GoesOnThrough200Changes)
{
    editRunningGraph(10); // makes what GStreamer keeps for good
    const auto before = liveObjects();
    editRunningGraph(200);
    EXPECT_EQ(sourcesAlive, 0);
    GstElement* const witness = gst_pipeline_new(nullptr); // shows that the tracer sees something
    auto after = liveObjects();
    EXPECT_EQ(after["GstPipeline"], 1);
    gst_object_unref(witness);
    // The SDK's thread may still hold a message.
    std::string left = "?";
    for (int i = 0; i < 40 && !left.empty(); ++i, std::this_thread::sleep_for(50ms)) {
        left.clear();
        for (const auto& [type, count] : liveObjects()) {
            const auto known = before.find(type);
            if (count > (known == before.end() ? 0 : known->second)) left += type + " ";
        }
    }
    EXPECT_EQ(left, "");
}
