// The events of a source, and how to read the message that some of them carry.
#pragma once
#include <qvxsdk/QvxImage.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/QvxString.h>

namespace QVXSDK::Source::Event {

enum QvxSourceEvent : int {
    SOURCE_EVENT_ERROR = 0,         // failed, or the captured window or monitor is gone
    SOURCE_EVENT_BACK = 5,          // the window or monitor is back
    SOURCE_EVENT_AVATAR_LOADED = 6, // carries an image; no source of this SDK raises it
    SOURCE_EVENT_WINDOW_NAME_CHANGED = 15,
    SOURCE_EVENT_SIZE_CHANGED = 16,
    SOURCE_EVENT_NOISE_DETECTED = 17,
};

// Valid only during the callback that hands it over; clone() it to keep it.
class QVXSDK_API QvxSourceEventMessage {
public:
    QvxSourceEventMessage(const QvxSourceEventMessage&) = default;
    virtual ~QvxSourceEventMessage();
    virtual QvxSourceEventMessage* clone() const = 0;

    // Return INVALID_PARAMETER and leave the output unchanged for a null message or one of another event.
    static QvxResult parseAvatarLoaded(const QvxSourceEventMessage* message, QvxImage& image);
    static QvxResult parseSizeChanged(const QvxSourceEventMessage* message, QvxResolution& size);
    static QvxResult parseWindowNameChanged(const QvxSourceEventMessage* message, QvxWString& name);

    const QvxSourceEvent mEvent;

protected:
    explicit QvxSourceEventMessage(QvxSourceEvent event) : mEvent(event) {}
};

} // namespace QVXSDK::Source::Event

namespace QVXSDK::Source {
using Event::QvxSourceEvent;
}
