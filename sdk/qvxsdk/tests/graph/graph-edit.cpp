// Edits a running graph at random, with real cameras, microphones and screens. Every call must succeed, every
// recording must be continuous, and nothing may leak (GST_TRACERS=leaks). The longest time of each kind of
// call is printed beside its target; bench/graph runs this program for those figures.
#include "qvxsdk/Graph/GraphImpl.h"
#include "sdk/qvxsdk/tests/sound/sound-graph.h"
#include "sdk/qvxsdk/tests/sources/source-graph.h"
#include "tests/harness/media.h"
#include <map>
#include <random>

using namespace tests;
using vc::harness::Folder;
using vc::harness::Media;

namespace {

constexpr unsigned fps = slower == 1 ? 30 : 10;
constexpr QvxResolution size = slower == 1 ? QvxResolution{640, 360} : QvxResolution{320, 180};

Source::QvxScreenSourceProperty firstScreen()
{
    QvxList<Source::QvxScreenInfo> screens;
    EXPECT_EQ(Source::QvxScreenInfo::getScreens(screens), QVXSDK::SUCCESS);
    Source::QvxScreenSourceProperty property;
    property.mScreen = screens.at(0);
    property.mFrameRate = {fps, 1};
    return property;
}

Source::QvxTextSourceProperty text()
{
    Source::QvxTextSourceProperty property;
    property.mParam.mSize = {300, 80};
    property.mParam.mText.setString("on air");
    return property;
}

class Editor {
public:
    Editor(QvxGraph& graph, QvxGraph& other, const Folder& folder)
        : mGraph(graph), mOther(other), mFolder(folder), mCameras(devices())
    {
        const std::string file = folder / "a.png";
        vc::harness::outputOf({"convert", "-size", "200x100", "xc:red", file});
        mImage.mPath.setString(std::wstring(file.begin(), file.end()).c_str());
        mMicrophone = microphone();
        Encoder::QvxEncoderParam param;
        param.mVideoProfile.mEncoder = Encoder::VIDEO_ENCODER_H264_SOFTWARE;
        param.mVideoProfile.mResultion = size;
        param.mVideoProfile.mBitrate = 1000;
        param.mVideoProfile.mKeyFrameInterval = 10 * fps;
        param.mAudioProfile = {Encoder::AUDIO_ENCODER_AAC, 48000, 2, 128000};
        time("createEncoder", 100, [&] { return mGraph.createEncoder(param, mEncoder); });
    }

    void edit()
    {
        struct Kind {
            std::vector<int>& ids;
            std::size_t most;
            void (Editor::*add)();
            void (Editor::*remove)();
        };
        const Kind kinds[] = {{mSources, 7, &Editor::addSource, &Editor::removeSource},
                              {mSources, 7, &Editor::addSource, &Editor::removeSource},
                              {mPreviews, 2, &Editor::addPreview, &Editor::removePreview},
                              {mRecords, 3, &Editor::addRecord, &Editor::removeRecord}};
        const Kind& kind = kinds[draw(4)];
        const bool add = kind.ids.empty() || (draw(2) && kind.ids.size() < kind.most);
        (this->*(add ? kind.add : kind.remove))();
        if (!mLayers.empty()) move();
        set();
    }

    void finish()
    {
        while (!mRecords.empty()) removeRecord();
    }

    void report() const
    {
        for (const auto& [name, time] : mTimes)
            std::printf("%-24s %6.1f ms (%d)\n", name.c_str(), time.first, time.second);
        std::printf("%d recordings, %d checked for gaps\n", mFiles, mCheckedFiles);
    }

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
    void time(const std::string& name, int target, Work work)
    {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(work(), SUCCESS) << name;
        const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
        mTimes[name] = {std::max(mTimes[name].first, taken.count()), target};
    }

    void addSource()
    {
        const auto screen = firstScreen();
        const auto words = text();
        const auto nested = graphSource(mOther);
        std::vector<std::tuple<const char*, const Source::QvxSourceProperty*, int>> choice = {
            {"addSource(picture)", &mImage, 100},
            {"addSource(text)", &words, 100},
            {"addSource(screen)", &screen, 100},
            {"addSource(graph)", &nested, 100},
            {"addSource(microphone)", &mMicrophone, 1000}};
        const Device::QvxVideoSourceDevice device = mCameras.at(0);
        const auto mode = device.mCapabilities.at(0);
        auto camera = cameraSource(device, mode.mFormat, mode.mResolution);
        camera.mFrameRate = mode.mFrameRates.at(0).mMax;
        if (mCamera < 0) choice.insert(choice.end(), 2, {"addSource(camera)", &camera, 1000});
        const auto& [name, property, limit] = choice[std::size_t(draw(int(choice.size())))];
        int id = -1;
        time(name, limit, [&, property = property] { return mGraph.addSource(*property, id); });
        mSources.push_back(id);
        if (property == &camera) mCamera = id;
        if (property != &mMicrophone && property != &nested) mLayers.push_back(id);
    }

    void removeSource()
    {
        const int id = take(mSources);
        std::erase(mLayers, id);
        time(id == mCamera ? "removeSource(camera)" : "removeSource", 100,
             [&] { return mGraph.removeSource(id); });
        if (id == mCamera) mCamera = -1;
    }

    void addPreview()
    {
        int id = -1;
        time("addPreview", 100, [&] { return mGraph.addPreview(0, id); });
        mPreviews.push_back(id);
    }

    void removePreview()
    {
        time("removePreview", 100, [&] { return mGraph.removePreview(take(mPreviews)); });
    }

    void addRecord()
    {
        Sink::QvxRecordParam param;
        param.mFileFormat = Sink::RECORD_FORMAT_MP4;
        const std::string file = mFolder / (std::to_string(mFiles++) + ".mp4");
        param.mOutputPath.setString(std::wstring(file.begin(), file.end()).c_str());
        int id = -1;
        time("addRecord", 100, [&] { return mGraph.addRecord(param, mEncoder, id); });
        mRecords.push_back(id);
        mRecordings[id] = file;
    }

    // The file has no gap in its frames, unless the encoder has counted drops.
    void removeRecord()
    {
        const int id = take(mRecords);
        const std::string& file = mRecordings[id];
        time("removeRecord", 500, [&] { return mGraph.removeRecord(id); });
        Encoder::QvxEncoderStats stats;
        EXPECT_EQ(mGraph.getEncoderStats(mEncoder, stats), SUCCESS);
        if (stats.mDropCount || !stats.mFrameCount || !std::filesystem::exists(file)) return;
        const Media media(file);
        ++mCheckedFiles;
        EXPECT_LT(media.longestGap(media.video()), 1.5 / fps);
    }

    void move()
    {
        const int id = mLayers[std::size_t(draw(int(mLayers.size())))];
        Mixer::QvxVideoOverlayInfo place;
        time("getVideoOverlayInfo", 100, [&] { return mGraph.getVideoOverlayInfo(id, place); });
        place.mX = draw(600);
        place.mY = draw(300);
        place.mZOrder = draw(10);
        place.mAlpha = draw(101);
        time("setVideoOverlayInfo", 100, [&] { return mGraph.setVideoOverlayInfo(id, place); });
    }

    // Calls everything that does not change a source.
    void set()
    {
        Mixer::QvxVideoMixerParam video;
        time("getVideoMixerInfo", 100, [&] { return mGraph.getVideoMixerInfo(video); });
        video.mBackground.mColor.mRed = draw(256);
        video.mLatency = draw(3) * 10;
        video.mFpsInfo.mEnabled = draw(2);
        time("setVideoMixerInfo", 100, [&] { return mGraph.setVideoMixerInfo(video); });
        Mixer::QvxAudioMixerParam audio;
        time("getAudioMixerInfo", 100, [&] { return mGraph.getAudioMixerInfo(audio); });
        time("setAudioMixerInfo", 100, [&] { return mGraph.setAudioMixerInfo({draw(3) * 10}); });
        time("getSourceController", 100, [&] {
            for (const int id : mSources) mGraph.getSourceController(id);
            return SUCCESS;
        });
        time("startPreview", 100, [&] { return mGraph.startPreview(); });
        if (draw(2)) time("stopPreview", 100, [&] { return mGraph.stopPreview(); });
    }

    QvxGraph& mGraph;
    QvxGraph& mOther;
    const Folder& mFolder;
    const QvxList<Device::QvxVideoSourceDevice> mCameras;
    Source::QvxImageSourceProperty mImage;
    Source::QvxAudioSourceProperty mMicrophone;
    int mEncoder = -1;
    std::mt19937 mRandom{7};
    std::vector<int> mSources, mLayers, mPreviews, mRecords;
    int mCamera = -1; // there is only one
    int mFiles = 0, mCheckedFiles = 0;
    std::map<int, std::string> mRecordings;
    std::map<std::string, std::pair<double, int>>
        mTimes; // the longest call of each kind and its target, in ms
};

void editRunningGraph(int times)
{
    const Folder folder;
    auto feature = makeFeature(size, fps);
    feature.mVideo.mValue.mPreview.mEnabled = true;
    QvxGraph graph(feature), other(makeFeature(size, fps));
    for (QvxGraph* each : {&graph, &other}) {
        ASSERT_EQ(each->createGraph(), SUCCESS);
        ASSERT_EQ(each->runGraph(), SUCCESS);
    }
    GraphImpl& impl = *GraphImpl::of(&graph);
    Editor editor(graph, other, folder);
    const auto start = std::chrono::steady_clock::now();
    const Flow video(impl.getVideoTee(), "sink");
    const Flow audio(impl.getAudioTee(), "sink");
    for (int i = 0; i < times; ++i) {
        editor.edit();
        std::this_thread::sleep_for(10ms);
    }
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    std::printf("%.1f s: %d frames, longest pause %d ms (100); %d audio buffers, %d ms\n", seconds,
                video.count(), video.pauseMs(), audio.count(), audio.pauseMs());
    EXPECT_TRUE(video.advances(5));
    EXPECT_TRUE(audio.advances(5));
    editor.finish();
    editor.report();
}

} // namespace

// Unlike a microphone, desktop audio can be removed from a running graph that has no audio mixer.
TEST(GraphEdit, RemovesDesktopAudioWithoutAMixer)
{
    auto feature = makeFeature(size, fps);
    feature.mAudio.mValue.mMixer.mEnabled = false;
    QvxGraph graph(feature);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    int id;
    ASSERT_EQ(graph.addSource(speaker(), id), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    GstElement* const tee = GraphImpl::of(&graph)->getAudioTee();
    EXPECT_TRUE(Flow(tee, "sink").advances(5));
    EXPECT_EQ(graph.removeSource(id), SUCCESS);
    EXPECT_EQ(GraphImpl::of(&graph)->getAudioTee(), tee);
}

TEST(GraphEdit, KeepsRunningThrough200Changes)
{
    editRunningGraph(30); // creates the objects that GStreamer keeps until exit
    const auto before = liveObjects();
    editRunningGraph(200);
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
