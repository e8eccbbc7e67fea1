#include "studio.h"
#include "platform/text/text.h"
#include "tests/harness/camera.h"
#include "tests/harness/media.h"
#include "tests/harness/tone.h"
#include <algorithm>
#include <source_location>
#include <utility>

#include <X11/Xlib.h>

namespace tests {

using namespace QVXSDK;
using Device::Manager::QvxDeviceManager;

namespace {

constexpr int firstGrey = 40, greyStep = 20; // of the scenes' images
constexpr int sampleRate = 48000;
constexpr double ignoredEnd = 0.25; // seconds at either end of a file in which silence does not count

void check(QvxResult result, std::source_location where = std::source_location::current())
{
    if (result != SUCCESS)
        throw std::runtime_error("line " + std::to_string(where.line()) + ": " + std::to_string(result));
}

Graph::Mixer::QvxVideoOverlayInfo place(int x, int y, QvxResolution size)
{
    Graph::Mixer::QvxVideoOverlayInfo overlay;
    overlay.mX = x;
    overlay.mY = y;
    overlay.mSize = size;
    return overlay;
}

Source::QvxGraphSourceProperty graphSource(Graph::QvxGraph& graph, bool video)
{
    Source::QvxGraphSourceProperty property;
    property.mGraph = &graph;
    property.mVideo = video;
    return property;
}

Source::QvxReferenceSourceProperty reference(Graph::QvxGraph& graph, int sourceId)
{
    Source::QvxReferenceSourceProperty property;
    property.mGraph = &graph;
    property.mSourceId = sourceId;
    return property;
}

template <class Property, class Device>
Property audioSource(void (*getDevices)(QvxList<Device>&), const std::string& name)
{
    Property property;
    const bool found = vc::harness::eventually([&] {
        QvxList<Device> devices;
        getDevices(devices);
        for (const Device& device : devices) {
            if (device.mDisplayName.getString() != name) continue;
            property.mDevice = device;
            property.mFormat = device.mCapabilities.at(0).mFormat;
            property.mSampleRate = device.mCapabilities.at(0).mSampleRate;
            property.mChannels = device.mCapabilities.at(0).mChannels.at(0);
            return true;
        }
        return false;
    });
    if (!found) throw std::runtime_error(name + " is missing");
    return property;
}

std::unique_ptr<Graph::QvxGraph> createGraph(const Graph::QvxGraphFeature& feature)
{
    auto graph = std::make_unique<Graph::QvxGraph>(feature);
    check(graph->createGraph());
    check(graph->setAudioMixerInfo({20}));
    return graph;
}

} // namespace

Studio::Studio(const Options& options)
    : mOptions(options),
      mOrientations(options.twins ? std::vector{Landscape, Portrait} : std::vector{Landscape}),
      mDisplay(XOpenDisplay(nullptr), XCloseDisplay)
{
    if (!mDisplay) throw std::runtime_error("there is no display");
    for (int index = 0; index < options.scenes; ++index)
        for (const Orientation orientation : mOrientations) addScene(index, orientation);
    const int height = options.size.mHeight / 2;
    mPreviewWindows[Landscape] = createWindow(0, 100, {height * 16 / 9, height});
    mPreviewWindows[Portrait] = createWindow(1000, 100, {height * 9 / 16, height});
    switchTo(0);
}

Studio::~Studio()
{
    for (Output& output : mOutputs) output.graph.reset();
    for (auto& scenes : mScenes) scenes.clear();
}

QvxResolution Studio::sizeOf(Orientation orientation) const
{
    const QvxResolution size = mOptions.size;
    return orientation == Landscape ? size : QvxResolution{size.mHeight, size.mWidth};
}

Graph::QvxGraphFeature Studio::featureOf(Orientation orientation) const
{
    Graph::QvxGraphFeature feature;
    feature.mAudio.mEnabled = feature.mAudio.mValue.mMixer.mEnabled = true;
    feature.mVideo.mEnabled = feature.mVideo.mValue.mMixer.mEnabled = true;
    auto& mixer = feature.mVideo.mValue.mMixer.mValue;
    mixer.mResolution = sizeOf(orientation);
    mixer.mFrameRate = {mOptions.fps * 100, 100};
    mixer.mBackground.mType = BACKGROUND_TRANSPARENT;
    return feature;
}

std::uint64_t Studio::createWindow(int x, int y, QvxResolution size)
{
    XSetWindowAttributes attributes{};
    attributes.override_redirect = True;
    Display* const display = mDisplay.get();
    const Window window =
        XCreateWindow(display, DefaultRootWindow(display), x, y, size.mWidth, size.mHeight, 0, CopyFromParent,
                      InputOutput, nullptr, CWOverrideRedirect, &attributes);
    XMapRaised(display, window);
    XSync(display, False);
    return window;
}

void Studio::addScene(int index, Orientation orientation)
{
    auto feature = featureOf(orientation);
    if (orientation == Landscape) {
        feature.mVideo.mValue.mPreview.mEnabled = true;
        feature.mVideo.mValue.mPreview.mValue.mWindowId = unsigned(createWindow(index * 170, 0, {160, 90}));
    }
    QvxGraph& graph = *mScenes[orientation].emplace_back(createGraph(feature));
    check(graph.runGraph());
    if (orientation == Landscape && mOptions.thumbnails) check(graph.startPreview());
    addCamera(graph, orientation);

    const int unit = sizeOf(orientation).mWidth / 16;
    const std::string file = mFolder / (std::to_string(index) + ".png");
    const std::string grey = "xc:gray(" + std::to_string(firstGrey + index * greyStep) + ")";
    if (orientation == Landscape)
        vc::harness::outputOf({"convert", "-size", "400x200", grey, "PNG24:" + file});
    Source::QvxImageSourceProperty image;
    image.mPath.setString(vc::text::toWide(file).c_str());
    int id = -1;
    check(graph.addSource(image, place(12 * unit, 0, {4 * unit, 2 * unit}), id));

    Source::QvxTextSourceProperty text;
    text.mParam.mSize = {8 * unit, unit};
    text.mParam.mText.setString(("Scene " + std::to_string(index)).c_str());
    check(graph.addSource(text, place(unit, 7 * unit, text.mParam.mSize), id));

    if (orientation == Portrait)
        check(graph.addSource(graphSource(scene(index), false), id));
    else if (mOptions.microphone)
        addMicrophone(graph);
}

void Studio::addCamera(QvxGraph& graph, Orientation orientation)
{
    const int width = sizeOf(orientation).mWidth;
    const auto overlay = place(0, 0, {width, width * 9 / 16});
    int id = -1;
    if (mCameraId >= 0) return check(graph.addSource(reference(scene(0), mCameraId), overlay, id));
    QvxList<Device::QvxVideoSourceDevice> cameras;
    QvxDeviceManager::getVideoSourceDeviceList(cameras);
    Source::QvxVideoSourceProperty camera;
    camera.mDevice = cameras.at(0);
    camera.mFormat = VIDEO_FORMAT_YUY2;
    camera.mResolution = width == 1920 ? QvxResolution{1920, 1080} : QvxResolution{640, 480};
    camera.mFrameRate = {mOptions.fps > 30 ? 60u : 30u, 1};
    check(graph.addSource(camera, overlay, mCameraId));
}

void Studio::addMicrophone(QvxGraph& graph)
{
    int id = -1;
    if (mMicrophoneId >= 0) return check(graph.addSource(reference(scene(0), mMicrophoneId), id));
    check(graph.addSource(audioSource<Source::QvxAudioSourceProperty>(
                              QvxDeviceManager::getAudioSourceDeviceList, "Test Microphone"),
                          mMicrophoneId));
}

void Studio::switchTo(int index)
{
    for (const Orientation orientation : mOrientations) {
        int& preview = mPreviewIds[orientation];
        if (preview >= 0) check(mScenes[orientation].at(std::size_t(mOnAir))->removePreview(preview));
        check(mScenes[orientation].at(std::size_t(index))->addPreview(mPreviewWindows[orientation], preview));
    }
    mOnAir = index;
    if (!mOutputs[Landscape].graph) return;
    unlinkOutputs();
    linkOutputs(index);
}

void Studio::unlinkOutputs()
{
    for (const Orientation orientation : mOrientations)
        check(mOutputs[orientation].graph->removeSource(mOutputs[orientation].sourceId));
}

void Studio::linkOutputs(int index)
{
    for (const Orientation orientation : mOrientations) {
        Output& output = mOutputs[orientation];
        check(output.graph->addSource(graphSource(*mScenes[orientation].at(std::size_t(index)), true),
                                      output.sourceId));
    }
}

void Studio::startOutputs()
{
    auto audioOnly = featureOf(Landscape);
    audioOnly.mVideo.mEnabled = false;
    mDefaultAudio = createGraph(audioOnly);
    check(mDefaultAudio->runGraph());
    int id = -1;
    check(mDefaultAudio->addSource(audioSource<Source::QvxDesktopAudioSourceProperty>(
                                       QvxDeviceManager::getAudioSinkDeviceList, "Test Speaker"),
                                   id));
    for (const Orientation orientation : mOrientations) {
        auto feature = featureOf(orientation);
        feature.mVideo.mValue.mMixer.mEnabled = false;
        mOutputs[orientation].graph = createGraph(feature);
    }
    // The landscape graph gets its source before it runs, the portrait graph afterwards.
    if (mOptions.twins) check(mOutputs[Portrait].graph->runGraph());
    linkOutputs(mOnAir);
    check(mOutputs[Landscape].graph->runGraph());
    for (const Orientation orientation : mOrientations)
        check(mOutputs[orientation].graph->addSource(graphSource(*mDefaultAudio, false), id));
}

int Studio::createEncoder(Orientation orientation)
{
    Encoder::QvxEncoderParam param;
    param.mVideoProfile.mEncoder = Encoder::VIDEO_ENCODER_H264_SOFTWARE;
    param.mVideoProfile.mResultion = sizeOf(orientation);
    param.mVideoProfile.mBitrate = 6000;
    param.mVideoProfile.mFrameRate = {mOptions.fps, 1};
    param.mVideoProfile.mKeyFrameInterval = 2 * int(mOptions.fps);
    param.mVideoProfile.mH264Profile = Encoder::H264_PROFILE_HIGH;
    param.mAudioProfile = {Encoder::AUDIO_ENCODER_AAC, sampleRate, 2, 160000};
    int id = -1;
    check(mOutputs[orientation].graph->createEncoder(param, id));
    return id;
}

std::filesystem::path Studio::startRecording(Orientation orientation)
{
    const std::filesystem::path file = mFolder / (std::to_string(mRecordings++) + ".mp4");
    Sink::QvxRecordParam param;
    param.mFileFormat = Sink::RECORD_FORMAT_MP4;
    param.mOutputPath.setString(vc::text::toWide(file.string()).c_str());
    Encoding encoding{mOutputs[orientation].graph.get(), createEncoder(orientation), -1, false};
    check(encoding.graph->addRecord(param, encoding.encoderId, encoding.sinkId));
    mEncodings.push_back(encoding);
    return file;
}

void Studio::startStream(const std::string& server, const std::string& key)
{
    Sink::QvxRTMPStreamParam param;
    param.mServer.setString(server.c_str());
    param.mPath.setString(key.c_str());
    Encoding encoding{mOutputs[Landscape].graph.get(), createEncoder(Landscape), -1, true};
    check(encoding.graph->addStream(param, encoding.encoderId, encoding.sinkId));
    mEncodings.push_back(encoding);
}

void Studio::waitForFrames(unsigned count)
{
    const auto framesOf = [](const Encoding& encoding) {
        Encoder::QvxEncoderStats stats;
        check(encoding.graph->getEncoderStats(encoding.encoderId, stats));
        return stats.mFrameCount;
    };
    std::vector<std::uint64_t> targets;
    for (const Encoding& encoding : mEncodings) targets.push_back(framesOf(encoding) + count);
    for (std::size_t i = 0; i < targets.size(); ++i)
        if (!vc::harness::eventually([&] { return framesOf(mEncodings[i]) >= targets[i]; }, 30))
            throw std::runtime_error("an encoder receives no frames");
}

std::uint64_t Studio::stopEncoding()
{
    std::uint64_t drops = 0;
    for (const auto& [graph, encoderId, sinkId, isStream] : std::exchange(mEncodings, {})) {
        Encoder::QvxEncoderStats stats;
        check(graph->getEncoderStats(encoderId, stats));
        drops += stats.mDropCount;
        check(isStream ? graph->removeStream(sinkId) : graph->removeRecord(sinkId));
        check(graph->destroyEncoder(encoderId));
    }
    return drops;
}

// --- Footage --------------------------------------------------------------------------------------------

Footage::Footage(const std::filesystem::path& file, unsigned fps)
{
    // The top of the frame at a fixed width, where both orientations have the same layout.
    constexpr unsigned width = 320, height = 40;
    const std::string pixels =
        vc::harness::outputOf({"ffmpeg", "-v", "quiet", "-i", file, "-an", "-fps_mode", "passthrough", "-vf",
                               "crop=iw:iw/8:0:0,scale=320:40", "-pix_fmt", "gray", "-f", "rawvideo", "-"});
    for (std::size_t at = 0; at + width * height <= pixels.size(); at += width * height) {
        const auto* const frame = reinterpret_cast<const std::uint8_t*>(pixels.data()) + at;
        const double level = double(frame[20 * width + 280] - firstGrey) / greyStep;
        const int scene = int(std::lround(level));
        frames.push_back({std::abs(level - scene) < 0.4 ? std::max(scene, -1) : -1,
                          frame[30 * width + 20] > 128, vc::harness::pictureNumber(frame, width, width)});
    }
    const vc::harness::Media media(file);
    samples = media.samples();
    absentAudio =
        std::max(media.longestAudioHole(), media.video().duration - media.audio().duration - ignoredEnd);
    longestFrameGap = media.longestGap(media.video());

    // A player keeps showing a frame during a gap in the timestamps.
    const std::vector<double>& times = media.video().times;
    const std::vector<Frame> decoded = std::exchange(frames, {});
    for (std::size_t i = 0; i < std::min(decoded.size(), times.size()); ++i) {
        for (; i && double(frames.size()) + 0.5 < (times[i] - times[0]) * fps; ++missingFrames)
            frames.push_back(decoded[i - 1]);
        frames.push_back(decoded[i]);
    }
}

std::vector<std::size_t> Footage::sceneChanges() const
{
    std::vector<std::size_t> changes;
    for (std::size_t i = 1; i < frames.size(); ++i)
        if (frames[i].scene != frames[i - 1].scene) changes.push_back(i);
    return changes;
}

int Footage::incompleteFrames() const
{
    return int(
        std::ranges::count_if(frames, [](Frame frame) { return frame.scene < 0 || !frame.hasCamera; }));
}

int Footage::repeatedFrames() const
{
    int repeated = 0;
    for (std::size_t i = 1; i < frames.size(); ++i)
        repeated += frames[i].cameraNumber == frames[i - 1].cameraNumber;
    return repeated;
}

int Footage::newFrames(std::size_t first, std::size_t count) const
{
    int changes = 0;
    for (std::size_t i = first; i < first + count; ++i)
        changes += frames[i].cameraNumber != frames[i - 1].cameraNumber;
    return changes;
}

int Footage::fewestNewFrames(unsigned window) const
{
    int fewest = int(window);
    for (std::size_t first = 1; first + window <= frames.size(); ++first)
        fewest = std::min(fewest, newFrames(first, window));
    return fewest;
}

double Footage::longestSilence(double hz) const
{
    constexpr std::size_t window = sampleRate / 200, margin = std::size_t(sampleRate * ignoredEnd);
    std::size_t longest = 0, run = 0;
    for (std::size_t at = margin; at + margin < samples.size(); at += window) {
        const bool silent = vc::harness::toneLevel({&samples[at], window}, hz, sampleRate) < -36;
        run = silent ? run + window : 0;
        longest = std::max(longest, run);
    }
    return std::max(double(longest) / sampleRate, absentAudio);
}

} // namespace tests
