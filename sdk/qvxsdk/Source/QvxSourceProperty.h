// Describes what a source of a graph shows and how: one record per kind of source, handed to
// QvxGraph::addSource. Capture devices and references have theirs in QvxCaptureSourceProperty.h.
#pragma once
#include <qvxsdk/QvxFeature.h>
#include <qvxsdk/QvxFrameRate.h>
#include <qvxsdk/Source/QvxCaptureTarget.h>
#include <qvxsdk/Source/QvxSourceFeature.h>
#include <qvxsdk/Source/QvxTextParam.h>

namespace QVXSDK::Graph {
class QvxGraph;
}
namespace QVXSDK::Source::Event {
enum QvxSourceEvent : int;
class QvxSourceEventMessage;
} // namespace QVXSDK::Source::Event

namespace QVXSDK::Source {

enum QvxSourceType : int {
    SOURCE_TYPE_VIDEO = 0, // a video capture device
    SOURCE_TYPE_AUDIO = 1, // an audio capture device
    SOURCE_TYPE_DESKTOP_AUDIO = 2,
    SOURCE_TYPE_IMAGE = 6,
    SOURCE_TYPE_SCREEN = 7,
    SOURCE_TYPE_WINDOW = 8,
    SOURCE_TYPE_TEXT = 9,
    SOURCE_TYPE_GRAPH = 12,     // what another graph shows
    SOURCE_TYPE_REFERENCE = 13, // a capture source of another graph
};

// Called on a thread of its own for each event; the message may be null.
using QvxSourceEventCallback = void (*)(int sourceId, Event::QvxSourceEvent event,
                                        const Event::QvxSourceEventMessage* message, void* userData);

class QVXSDK_API QvxSourceProperty {
public:
    virtual ~QvxSourceProperty();

    QvxSourceType mType; // of the kind; assignment never changes it
    QvxSourceEventCallback mEventCallback = nullptr;
    void* mUserData = nullptr;

protected:
    explicit QvxSourceProperty(const QvxSourceType& type) : mType(type) {}
    QvxSourceProperty(const QvxSourceProperty&) = default;
    QvxSourceProperty& operator=(const QvxSourceProperty& other);
};

class QVXSDK_API QvxImageSourceProperty : public QvxSourceProperty {
public:
    QvxImageSourceProperty() : QvxSourceProperty(SOURCE_TYPE_IMAGE) {}

    QvxWString mPath;
    // Holds a place until the real source is open. It sends no frames, so what was seen there stays.
    bool mIsStandIn = false;
    QvxFeature<QvxSourceFPS> mFpsInfo;
};

class QVXSDK_API QvxScreenSourceProperty : public QvxSourceProperty {
public:
    QvxScreenSourceProperty() : QvxSourceProperty(SOURCE_TYPE_SCREEN) {}

    QvxScreenInfo mScreen;
    QvxFrameRate mFrameRate;
    bool mShowCursor = false;
    QvxFeature<QvxSourceFPS> mFpsInfo;
};

class QVXSDK_API QvxWindowSourceProperty : public QvxSourceProperty {
public:
    QvxWindowSourceProperty() : QvxSourceProperty(SOURCE_TYPE_WINDOW) {}

    QvxWindowInfo mWindow;
    QvxFrameRate mFrameRate;
    QvxFeature<QvxSourceFPS> mFpsInfo;
};

class QVXSDK_API QvxTextSourceProperty : public QvxSourceProperty {
public:
    QvxTextSourceProperty() : QvxSourceProperty(SOURCE_TYPE_TEXT) {}

    QvxTextParam mParam;
};

class QVXSDK_API QvxGraphSourceProperty : public QvxSourceProperty {
public:
    QvxGraphSourceProperty() : QvxSourceProperty(SOURCE_TYPE_GRAPH) {}

    Graph::QvxGraph* mGraph = nullptr;
    bool mVideo = true;
    bool mAudio = true;
    bool mMonitor = false; // also play its audio on the default output
    QvxFeature<QvxSourceFPS> mFpsInfo;
};

} // namespace QVXSDK::Source
