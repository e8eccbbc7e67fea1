#include "qvxsdk/Source/Event/SourceEventMessages.h"
#include "qvxsdk/Log/Logger.h"

namespace QVXSDK::Source::Event {
namespace {

constexpr char logTag[] = "QvxSourceEventMessage";

template <class Message>
const Message* expect(const char* function, const QvxSourceEventMessage* message, QvxSourceEvent event)
{
    if (message && message->mEvent == event) return static_cast<const Message*>(message);
    QVX_LOG_AS(function, WARNING, message ? "invalid message type" : "message is null");
    return nullptr;
}

} // namespace

QvxSourceEventMessage::~QvxSourceEventMessage() = default;

QvxResult QvxSourceEventMessage::parseAvatarLoaded(const QvxSourceEventMessage* message, QvxImage& image)
{
    const auto* loaded = expect<AvatarLoadedEventMessage>(__func__, message, SOURCE_EVENT_AVATAR_LOADED);
    if (!loaded) return INVALID_PARAMETER;
    image = loaded->mImage;
    return SUCCESS;
}

QvxResult QvxSourceEventMessage::parseSizeChanged(const QvxSourceEventMessage* message, QvxResolution& size)
{
    const auto* changed = expect<SizeChangedEventMessage>(__func__, message, SOURCE_EVENT_SIZE_CHANGED);
    if (!changed) return INVALID_PARAMETER;
    size = changed->mSize;
    return SUCCESS;
}

QvxResult QvxSourceEventMessage::parseWindowNameChanged(const QvxSourceEventMessage* message,
                                                        QvxWString& name)
{
    const auto* changed =
        expect<WindowNameChangedEventMessage>(__func__, message, SOURCE_EVENT_WINDOW_NAME_CHANGED);
    if (!changed) return INVALID_PARAMETER;
    name = changed->mWindowName;
    return SUCCESS;
}

} // namespace QVXSDK::Source::Event
