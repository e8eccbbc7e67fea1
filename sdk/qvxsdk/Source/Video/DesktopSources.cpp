// Monitor and window sources, and the lists to choose from:
//
//     qvxscsrc ! texture in the graph's format ! proxysink
//
// The capture element waits for a missing target and resumes by itself. A separate watch reports the target's
// changes to the host.
#include "platform/screen/screen.h"
#include "platform/text/text.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/ProxiedSource.h"
#include "qvxsdk/Util/ToString.h"

namespace QVXSDK::Source {
namespace {

using namespace vc;
using screen::Watch;

const char logTag[] = "DesktopSource";

QvxWString toString(const std::string& utf8)
{
    QvxWString text;
    text.setString(text::toWide(utf8).c_str());
    return text;
}

class DesktopSource : public VideoOnlySource {
protected:
    explicit DesktopSource(const SourceArguments& arguments)
        : VideoOnlySource(arguments), mMixerFrameRate(arguments.mixerFrameRate)
    {
    }

    // Also updates the capture element.
    virtual screen::Target choose(GstElement* capture) = 0;
    // On the watch's thread.
    virtual void onRenamed(const std::string&) {}

    GstElement* mCapture = nullptr; // of the pipeline
    Watch::State mKnown;            // to the host: from its property, then from the events

private:
    QvxResult implementPipeline() override
    {
        Chain chain(getPipeline());
        mCapture = chain.add("qvxscsrc");
        if (!mCapture) return CREATE_FAILED;
        mTarget = choose(mCapture);
        const QvxFrameRate wanted = getFrameRate();
        chain.addCaps(parseCaps("video/x-raw, framerate=" +
                                QVXSDK::toString(wanted.mNumerator ? wanted : mMixerFrameRate)));
        addTexture(chain);
        return finishVideo(chain);
    }

    QvxResult postrunPipeline() override
    try {
        mWatch = std::make_unique<Watch>(
            mTarget, mKnown, [this](Watch::Event event, const Watch::State& state) { report(event, state); });
        return SUCCESS;
    } catch (const std::exception& error) {
        QVX_LOG(WARNING, "%s", error.what());
        return OPERATION_FAILED;
    }

    QvxResult predestroyPipeline() override
    {
        mWatch.reset();
        return SUCCESS;
    }

    QvxResult postdestroyPipeline() override
    {
        mCapture = nullptr;
        return VideoOnlySource::postdestroyPipeline();
    }

    void report(Watch::Event event, const Watch::State& state)
    {
        mKnown = state;
        if (event == Watch::Event::Renamed) return onRenamed(state.name);
        if (event == Watch::Event::Resized) {
            const Event::SizeChangedEventMessage message({state.width, state.height});
            return postEvent(Event::SOURCE_EVENT_SIZE_CHANGED, &message);
        }
        postEvent(event == Watch::Event::Back ? Event::SOURCE_EVENT_BACK : Event::SOURCE_EVENT_ERROR);
    }

    const QvxFrameRate mMixerFrameRate;
    screen::Target mTarget;
    std::unique_ptr<Watch> mWatch;
};

// --- Monitors -----------------------------------------------------------------------------------------

QvxScreenInfo describe(const screen::Monitor& monitor)
{
    return {monitor.index, toString(monitor.name), {monitor.width, monitor.height}};
}

class ScreenSource final : public SourceOf<QvxScreenSourceProperty, DesktopSource>, public ScreenOperations {
public:
    explicit ScreenSource(const SourceArguments& arguments) : SourceOf(arguments)
    {
        const auto& [index, name, size] = mProperty.mScreen;
        mKnown = {text::toUtf8(name.getString()), size.mWidth, size.mHeight};
    }
    ~ScreenSource() override { endPipeline(); }

    QvxResolution getResolution() const override { return mProperty.mScreen.mResolution; }
    QvxFrameRate getFrameRate() const override { return mProperty.mFrameRate; }

    QvxResult getCursorState(bool& shown) const override
    {
        shown = mProperty.mShowCursor;
        return SUCCESS;
    }
    QvxResult setCursorState(const bool& shown) override
    {
        mProperty.mShowCursor = shown;
        if (mCapture) g_object_set(mCapture, "show-cursor", shown, nullptr);
        return SUCCESS;
    }

private:
    // Indexes shift when a monitor is removed, so the name takes precedence. Those of shares do not, and
    // their names are not unique: another share may be private.
    void find()
    {
        const QvxScreenInfo wanted = mProperty.mScreen;
        const bool isShared = wanted.mIndex >= screen::firstSharedMonitor;
        int best = 0;
        for (const screen::Monitor& monitor : screen::monitors()) {
            const QvxScreenInfo info = describe(monitor);
            if (isShared && info.mIndex != wanted.mIndex) continue;
            const int fit = 2 * (info.mName == wanted.mName) + (info.mIndex == wanted.mIndex);
            if (fit <= best) continue;
            best = fit;
            mProperty.mScreen = info;
        }
    }

    screen::Target choose(GstElement* capture) override
    {
        find();
        const int index = mProperty.mScreen.mIndex;
        g_object_set(capture, "monitor-index", index, "show-cursor", mProperty.mShowCursor,
                     "black-when-missing", TRUE, nullptr);
        return screen::monitorAt(index);
    }
};

// --- Windows ------------------------------------------------------------------------------------------

QvxWindowInfo describe(const screen::Window& window)
{
    return {window.handle, toString(window.owner), toString(window.title), window.width, window.height};
}

class WindowSource final : public SourceOf<QvxWindowSourceProperty, DesktopSource> {
public:
    explicit WindowSource(const SourceArguments& arguments) : SourceOf(arguments)
    {
        const QvxWindowInfo& window = mProperty.mWindow;
        mKnown = {text::toUtf8(window.mTitle.getString()), window.mWidth, window.mHeight};
    }
    ~WindowSource() override { endPipeline(); }

    QvxResolution getResolution() const override
    {
        return {mProperty.mWindow.mWidth, mProperty.mWindow.mHeight};
    }
    QvxFrameRate getFrameRate() const override { return mProperty.mFrameRate; }

private:
    // The X server reuses the id of a closed window.
    screen::Target choose(GstElement* capture) override
    {
        const QvxWindowInfo& wanted = mProperty.mWindow;
        g_object_set(capture, "window-handle", guint64(wanted.mHandle), nullptr);
        if (!wanted.mProcessName.isEmpty())
            g_object_set(capture, "window-owner", GstHelper::pathBytes(wanted.mProcessName), nullptr);
        return {-1, [handle = wanted.mHandle,
                     owner = text::toUtf8(wanted.mProcessName.getString())](const screen::Window& window) {
                    return window.handle == handle && (owner.empty() || window.owner == owner);
                }};
    }

    void onRenamed(const std::string& title) override
    {
        const Event::WindowNameChangedEventMessage message(toString(title));
        postEvent(Event::SOURCE_EVENT_WINDOW_NAME_CHANGED, &message);
    }
};

} // namespace

BaseSource* makeScreenSource(const SourceArguments& arguments)
{
    return new ScreenSource(arguments);
}

BaseSource* makeWindowSource(const SourceArguments& arguments)
{
    return new WindowSource(arguments);
}

QvxResult QvxScreenInfo::getScreens(QvxList<QvxScreenInfo>& screens)
{
    for (const screen::Monitor& monitor : screen::monitors()) screens.pushBack(describe(monitor));
    return SUCCESS;
}

QvxResult QvxWindowInfo::getWindows(QvxList<QvxWindowInfo>& windows)
{
    for (const screen::Window& window : screen::windows()) windows.pushBack(describe(window));
    return SUCCESS;
}

} // namespace QVXSDK::Source
