// The messages that sources of this SDK send.
#pragma once
#include <qvxsdk/Source/Event/QvxSourceEventMessage.h>

namespace QVXSDK::Source::Event {

class SizeChangedEventMessage : public QvxSourceEventMessage {
public:
    explicit SizeChangedEventMessage(const QvxResolution& size)
        : QvxSourceEventMessage(SOURCE_EVENT_SIZE_CHANGED), mSize(size)
    {
    }
    SizeChangedEventMessage* clone() const override { return new SizeChangedEventMessage(*this); }

    const QvxResolution mSize;
};

class WindowNameChangedEventMessage : public QvxSourceEventMessage {
public:
    explicit WindowNameChangedEventMessage(const QvxWString& name)
        : QvxSourceEventMessage(SOURCE_EVENT_WINDOW_NAME_CHANGED), mWindowName(name)
    {
    }
    WindowNameChangedEventMessage* clone() const override { return new WindowNameChangedEventMessage(*this); }

    const QvxWString mWindowName;
};

class AvatarLoadedEventMessage : public QvxSourceEventMessage {
public:
    explicit AvatarLoadedEventMessage(const QvxImage& image)
        : QvxSourceEventMessage(SOURCE_EVENT_AVATAR_LOADED), mImage(image)
    {
    }
    AvatarLoadedEventMessage* clone() const override { return new AvatarLoadedEventMessage(*this); }

    const QvxImage mImage;
};

} // namespace QVXSDK::Source::Event
