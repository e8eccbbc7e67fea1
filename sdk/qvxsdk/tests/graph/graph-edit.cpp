// A graph on air is changed all the time: the picture must not stop, the host must not wait, every recording
// must hold what its time showed, and nothing may stay behind. With real cameras, microphones and screens;
// runs with GST_TRACERS=leaks.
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
        if (!mPictures.empty()) move();
        set();
    }

    void finish()
    {
        while (!mRecords.empty()) removeRecord();
    }

    void report() const
    {
        for (const auto& [name, longest] : mTimes) std::printf("%-24s %6.1f ms\n", name.c_str(), longest);
        std::printf("%d recordings\n", mFiles);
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
    void time(const std::string& name, int limit, Work work)
    {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(work(), SUCCESS) << name;
        const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
        EXPECT_LT(taken.count(), limit * (slower == 1 ? 1 : 50)) << name;
        mTimes[name] = std::max(mTimes[name], taken.count());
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
        if (property != &mMicrophone && property != &nested) mPictures.push_back(id);
    }

    void removeSource()
    {
        const int id = take(mSources);
        std::erase(mPictures, id);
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
        mRecordings[id] = {file, std::chrono::steady_clock::now()};
    }

    // A player finds in the file what its time showed, without a gap.
    void removeRecord()
    {
        const int id = take(mRecords);
        const auto& [file, start] = mRecordings[id];
        const std::chrono::duration<double> length = std::chrono::steady_clock::now() - start;
        time("removeRecord", 500, [&] { return mGraph.removeRecord(id); });
        if (slower != 1) return; // pictures come seconds too late
        const Media media(file);
        // One that begins while the key frame of another is on its way begins with that.
        EXPECT_GT(media.video().frames, length.count() * fps - 2);
        EXPECT_LT(media.video().frames, (length.count() + 0.4) * fps + 2);
        EXPECT_LT(media.longestGap(media.video()), 1.5 / fps);
    }

    void move()
    {
        const int id = mPictures[std::size_t(draw(int(mPictures.size())))];
        Mixer::QvxVideoOverlayInfo place;
        time("getVideoOverlayInfo", 100, [&] { return mGraph.getVideoOverlayInfo(id, place); });
        place.mX = draw(600);
        place.mY = draw(300);
        place.mZOrder = draw(10);
        place.mAlpha = draw(101);
        time("setVideoOverlayInfo", 100, [&] { return mGraph.setVideoOverlayInfo(id, place); });
    }

    // All that changes no source.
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
    std::vector<int> mSources, mPictures, mPreviews, mRecords;
    int mCamera = -1; // there is but one
    int mFiles = 0;
    std::map<int, std::pair<std::string, std::chrono::steady_clock::time_point>> mRecordings;
    std::map<std::string, double> mTimes; // the longest of each kind of call, in ms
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
    const Flow picture(impl.getVideoTee(), "sink");
    const Flow sound(impl.getAudioTee(), "sink");
    for (int i = 0; i < times; ++i) {
        editor.edit();
        std::this_thread::sleep_for(10ms);
    }
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    std::printf("%.1f s: %d pictures, longest pause %d ms; %d sounds, %d ms\n", seconds, picture.count(),
                picture.pauseMs(), sound.count(), sound.pauseMs());
    EXPECT_NEAR(picture.count(), seconds * fps, seconds * fps / 10 * slower + 3);
    EXPECT_NEAR(sound.count(), seconds * 100, seconds * 10 * slower + 5);
    EXPECT_LT(picture.pauseMs(), slower == 1 ? 100 : 5000);
    editor.finish();
    editor.report();
}

} // namespace

TEST(GraphEdit, GoesOnThrough200Changes)
{
    editRunningGraph(30); // makes what GStreamer keeps for good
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
