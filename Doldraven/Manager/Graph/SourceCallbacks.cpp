#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "Doldraven/Manager/SdkText.h"
#include <qvxsdk/Source/Event/QvxSourceEventMessage.h>

using namespace QVXSDK;
using namespace QVXSDK::Source::Event;

namespace {

void onSourceEvent(int sourceId, QvxSourceEvent event, const QvxSourceEventMessage* message, void* user)
{
    auto* const self = static_cast<SourceCallbacks*>(user);
    QvxWString title;
    QvxResolution size;
    if (event == SOURCE_EVENT_ERROR)
        emit self->sourceLost(sourceId);
    else if (QvxSourceEventMessage::parseWindowNameChanged(message, title) == SUCCESS)
        emit self->windowRenamed(sourceId, toQString(title));
    else if (QvxSourceEventMessage::parseSizeChanged(message, size) == SUCCESS)
        emit self->sourceResized(sourceId, {size.mWidth, size.mHeight});
    else if (event == SOURCE_EVENT_NOISE_DETECTED)
        emit self->noiseDetected(sourceId);
}

void onLevels(const int& sourceId, const int&, const QvxList<double>& levels, void* user)
{
    emit static_cast<SourceCallbacks*>(user)->levelsMeasured(sourceId, {levels.begin(), levels.end()});
}

} // namespace

SourceCallbacks::SourceCallbacks()
{
    // It receives no events, and the worker that destroys the graph deletes it.
    moveToThread(nullptr);
}

QvxFeature<Source::QvxSourceFPS> SourceCallbacks::fpsMeter()
{
    const auto onFps = [](const int& sourceId, const int&, const double& fps, void* user) {
        emit static_cast<SourceCallbacks*>(user)->fpsMeasured(sourceId, fps);
    };
    return {true, {.mCallback = onFps, .mUserData = this}};
}

void SourceCallbacks::subscribeToEvents(Source::QvxSourceProperty& property)
{
    property.mEventCallback = onSourceEvent;
    property.mUserData = this;
}

QvxFeature<Source::QvxSoundLevel> SourceCallbacks::levelMeter()
{
    return {true, {.mCallback = onLevels, .mUserData = this}};
}
