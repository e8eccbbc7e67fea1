#include "test-source.h"
#include "platform/tsan.h"
#include "qvxsdk/Pipeline/AppSrc.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"
#include "qvxsdk/Source/SourceHelper.h"
#include <map>

namespace tests {

std::atomic<bool> sourcesFail = false;
std::atomic<bool> sourcesBlock = false;
std::atomic<int> sourcesBlocked = 0;
std::atomic<int> sourcesAlive = 0;
std::atomic<int> cameraPattern = redPattern;

namespace {

using Source::BaseSource;
using Source::SourceArguments;

std::string textureCaps(QvxResolution size, QvxFrameRate rate)
{
    return "video/x-raw(memory:D3D11Memory), format=BGRA, width=" + std::to_string(size.mWidth) +
           ", height=" + std::to_string(size.mHeight) + ", framerate=" + std::to_string(rate.mNumerator) +
           "/" + std::to_string(rate.mDenominator);
}

void block()
{
    if (!sourcesBlock) return;
    ++sourcesBlocked;
    EXPECT_TRUE(waitFor([] { return !sourcesBlock; }));
    --sourcesBlocked;
}

class SmallSource : public BaseSource {
public:
    explicit SmallSource(const SourceArguments& arguments)
        : BaseSource(arguments.pipelineName, true, false), mSourceId(arguments.sourceId)
    {
        ++sourcesAlive;
    }
    ~SmallSource() override { --sourcesAlive; }
    int getSourceId() const override { return mSourceId; }
    void attachProxySrc(GstElement* proxysrc) override
    {
        g_object_set(proxysrc, "proxysink", mSink, nullptr);
    }

protected:
    QvxResult prerunPipeline() override
    {
        block();
        return sourcesFail ? FAILED : SUCCESS;
    }
    QvxResult predestroyPipeline() override
    {
        if (getState() == Running) block();
        return SUCCESS;
    }
    const int mSourceId;
    GstElement* mSink = nullptr;
};

// Red video that other sources may reference.
class Camera : public SmallSource {
public:
    explicit Camera(const SourceArguments& arguments)
        : SmallSource(arguments),
          mProperty(*static_cast<const Source::QvxVideoSourceProperty*>(arguments.property))
    {
    }
    void addReferenceProxyBranch(const void* reference, GstElement* proxysrc) override
    {
        Chain chain(getPipeline());
        GstElement* const sink = chain.add("proxysink");
        chain.play();
        g_object_set(proxysrc, "proxysink", sink, nullptr);
        EXPECT_TRUE(linkToTee(mTee, sink));
        EXPECT_TRUE(mReferences.emplace(reference, sink).second);
    }
    void removeReference(const void* reference) override
    {
        const auto found = mReferences.find(reference);
        if (found == mReferences.end()) return;
        unlinkFromTee(found->second);
        GstHelper::dropElement(found->second);
        mReferences.erase(found);
    }
    ~Camera() override { endPipeline(); }
    const Source::QvxSourceProperty& getProperty() const override { return mProperty; }
    bool hasVideo() const override { return true; }
    bool hasAudio() const override { return false; }
    QvxResolution getResolution() const override { return mProperty.mResolution; }
    QvxFrameRate getFrameRate() const override { return mProperty.mFrameRate; }

private:
    QvxResult implementPipeline() override
    {
        Chain chain(getPipeline());
        GstElement* const source = chain.add("d3d11testsrc");
        chain.addCaps(parseCaps(textureCaps(mProperty.mResolution, mProperty.mFrameRate)));
        mTee = chain.add("tee");
        mSink = chain.add("proxysink");
        if (!chain.isComplete()) return CREATE_FAILED;
        g_object_set(source, "is-live", TRUE, "pattern", cameraPattern.load(), nullptr);
        return SUCCESS;
    }
    const Source::QvxVideoSourceProperty mProperty;
    GstElement* mTee = nullptr;
    std::map<const void*, GstElement*> mReferences;
};

// A red screen.
class Screen : public SmallSource {
public:
    explicit Screen(const SourceArguments& arguments)
        : SmallSource(arguments),
          mProperty(*static_cast<const Source::QvxScreenSourceProperty*>(arguments.property))
    {
    }
    ~Screen() override { endPipeline(); }
    const Source::QvxSourceProperty& getProperty() const override { return mProperty; }
    bool hasVideo() const override { return true; }
    bool hasAudio() const override { return false; }
    QvxResolution getResolution() const override { return mProperty.mScreen.mResolution; }

private:
    QvxResult implementPipeline() override
    {
        Chain chain(getPipeline());
        GstElement* const source = chain.add("d3d11testsrc");
        chain.addCaps(parseCaps(textureCaps(mProperty.mScreen.mResolution, mProperty.mFrameRate)));
        mSink = chain.add("proxysink");
        if (!chain.isComplete()) return CREATE_FAILED;
        g_object_set(source, "is-live", TRUE, "pattern", redPattern, nullptr);
        return SUCCESS;
    }
    const Source::QvxScreenSourceProperty mProperty;
};

class Reference : public SmallSource {
public:
    explicit Reference(const SourceArguments& arguments)
        : SmallSource(arguments),
          mProperty(*static_cast<const Source::QvxReferenceSourceProperty*>(arguments.property)),
          mOther(arguments.otherGraph)
    {
        EXPECT_TRUE(arguments.takeVideo);
    }
    ~Reference() override { endPipeline(); }
    const Source::QvxSourceProperty& getProperty() const override { return mProperty; }
    bool hasVideo() const override { return true; }
    bool hasAudio() const override { return false; }

private:
    QvxResult implementPipeline() override
    {
        Chain chain(getPipeline());
        GstElement* const source = chain.addProxySrc(3);
        mSink = chain.add("proxysink");
        if (!chain.isComplete()) return CREATE_FAILED;
        mOther->getReferences().addProxy(mProperty.mSourceId, this, source);
        return SUCCESS;
    }
    QvxResult predestroyPipeline() override
    {
        if (getState() != NotCreated && GraphAccess::isGraphAlive(mProperty.mGraph))
            mOther->getReferences().release(mProperty.mSourceId, this);
        return SUCCESS;
    }
    const Source::QvxReferenceSourceProperty mProperty;
    GraphAccess* const mOther;
};

class Microphone : public SmallSource {
public:
    explicit Microphone(const SourceArguments& arguments)
        : SmallSource(arguments),
          mProperty(*static_cast<const Source::QvxAudioSourceProperty*>(arguments.property))
    {
    }
    ~Microphone() override { endPipeline(); }
    const Source::QvxSourceProperty& getProperty() const override { return mProperty; }
    bool hasVideo() const override { return false; }
    bool hasAudio() const override { return true; }
    int getChannels() const override { return mProperty.mChannels; }

private:
    QvxResult implementPipeline() override
    {
        Chain chain(getPipeline());
        GstElement* const source = chain.add("audiotestsrc");
        chain.addCaps(parseCaps("audio/x-raw, format=F32LE, layout=interleaved, rate=48000, channels=" +
                                std::to_string(mProperty.mChannels)));
        mSink = chain.add("proxysink");
        if (!chain.isComplete()) return CREATE_FAILED;
        g_object_set(source, "is-live", TRUE, "samplesperbuffer", 480, nullptr);
        return SUCCESS;
    }
    const Source::QvxAudioSourceProperty mProperty;
};

class NoSourceIsLeft : public testing::Environment {
    void TearDown() override { EXPECT_EQ(sourcesAlive, 0); }
};
const auto* const noSourceIsLeft = testing::AddGlobalTestEnvironment(new NoSourceIsLeft);

} // namespace

Source::QvxVideoSourceProperty camera(QvxResolution size, unsigned rate)
{
    Source::QvxVideoSourceProperty property;
    property.mResolution = size;
    property.mFrameRate = {rate, 1};
    return property;
}

Source::QvxAudioSourceProperty microphone(int channels)
{
    Source::QvxAudioSourceProperty property;
    property.mChannels = channels;
    property.mSampleRate = 48000;
    return property;
}

Source::QvxScreenSourceProperty screen(QvxResolution size)
{
    Source::QvxScreenSourceProperty property;
    property.mScreen.mResolution = size;
    property.mFrameRate = {60, 1};
    return property;
}

} // namespace tests

// Replaces the SDK's factory: see CMakeLists.txt.
extern "C" QVXSDK::Source::BaseSource* __real__ZN6QVXSDK6Source12createSourceERKNS0_15SourceArgumentsE(
    const QVXSDK::Source::SourceArguments& arguments);
extern "C" QVXSDK::Source::BaseSource* __wrap__ZN6QVXSDK6Source12createSourceERKNS0_15SourceArgumentsE(
    const QVXSDK::Source::SourceArguments& arguments)
{
    switch (arguments.property->mType) {
    case QVXSDK::Source::SOURCE_TYPE_VIDEO:
        return new tests::Camera(arguments);
    case QVXSDK::Source::SOURCE_TYPE_AUDIO:
    case QVXSDK::Source::SOURCE_TYPE_DESKTOP_AUDIO:
        return new tests::Microphone(arguments);
    case QVXSDK::Source::SOURCE_TYPE_SCREEN:
        return new tests::Screen(arguments);
    case QVXSDK::Source::SOURCE_TYPE_GRAPH:
        return __real__ZN6QVXSDK6Source12createSourceERKNS0_15SourceArgumentsE(arguments);
    case QVXSDK::Source::SOURCE_TYPE_REFERENCE:
        return new tests::Reference(arguments);
    default:
        return nullptr;
    }
}

// The device manager does not list their devices.
extern "C" bool __wrap__ZN6QVXSDK6Source12SourceHelper21isSourcePropertyValidERKNS0_17QvxSourcePropertyE(
    const QVXSDK::Source::QvxSourceProperty&)
{
    return true;
}
