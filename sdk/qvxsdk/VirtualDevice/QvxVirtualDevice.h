// The camera and microphone that this program offers to others: what they can deliver, and what their
// clients do.
#pragma once
#include <memory>
#include <qvxsdk/QvxFormat.h>
#include <qvxsdk/QvxFrameRate.h>
#include <qvxsdk/QvxList.h>
#include <qvxsdk/QvxResolution.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/QvxString.h>

namespace QVXSDK::VirtualDevice {

struct VideoFormatTable;
struct AudioFormatTable;

// A set of formats. Copies share it: what is added through one is seen through all.
class QVXSDK_API QvxVirtualVideoDeviceProperty {
public:
    QvxVirtualVideoDeviceProperty();
    void addSupportedProperty(const QvxVideoFormat& format, const QvxResolution& size,
                              const QvxFrameRate& rate);
    void addSupportedProperty(const QvxVirtualVideoDeviceProperty& other);
    QvxList<QvxVideoFormat> getSupportedFormat() const;
    QvxList<QvxResolution> getSupportedResolution(const QvxVideoFormat& format) const;
    QvxList<QvxFrameRate> getSupportedFrameRate(const QvxVideoFormat& format,
                                                const QvxResolution& size) const;

private:
    std::shared_ptr<VideoFormatTable> mTable;
};

class QVXSDK_API QvxVirtualAudioDeviceProperty {
public:
    QvxVirtualAudioDeviceProperty();
    void addSupportedProperty(const QvxAudioFormat& format, const int& sampleRate, const int& channels);
    void addSupportedProperty(const QvxVirtualAudioDeviceProperty& other);
    QvxList<QvxAudioFormat> getSupportedFormat() const;
    QvxList<int> getSupportedSampleRate(const QvxAudioFormat& format) const;
    QvxList<int> getSupportedChannels(const QvxAudioFormat& format, const int& sampleRate) const;

private:
    std::shared_ptr<AudioFormatTable> mTable;
};

class QVXSDK_API QvxVirtualDevice {
public:
    virtual ~QvxVirtualDevice();

    QvxString mId;
    QvxWString mName;

protected:
    QvxVirtualDevice() = default;
    QvxVirtualDevice(const QvxVirtualDevice&) = default;
    QvxVirtualDevice& operator=(const QvxVirtualDevice&) = default;
};

class QVXSDK_API QvxVirtualVideoDevice : public QvxVirtualDevice {
public:
    virtual void addSupportedProperty(const QvxVirtualVideoDeviceProperty& property);

    QvxVirtualVideoDeviceProperty mProperty;
};

class QVXSDK_API QvxVirtualAudioDevice : public QvxVirtualDevice {
public:
    virtual void addSupportedProperty(const QvxVirtualAudioDeviceProperty& property);

    QvxVirtualAudioDeviceProperty mProperty;
};

enum QvxVirtualDeviceEvent : int {
    CLIENT_CONNECT = 0, // message: its process
    CLIENT_RUNNING = 1,
    CLIENT_STOPPED = 2,
    VIDEO_FORMAT_CHANGE = 3, // message: the format
    OPEN_SETTING_PAGE = 4,
};

// Valid only during the callback that hands it over; clone() it to keep it.
class QVXSDK_API QvxVirtualDeviceEventMessage {
public:
    QvxVirtualDeviceEventMessage(const QvxVirtualDeviceEventMessage&) = default;
    virtual ~QvxVirtualDeviceEventMessage();
    virtual QvxVirtualDeviceEventMessage* clone() const = 0;

    // Return INVALID_PARAMETER and leave the outputs unchanged for a null message or one of another event.
    static QvxResult parseClientConnect(const QvxVirtualDeviceEventMessage* message, int& processId,
                                        QvxString& processName);
    static QvxResult parseVideoFormatChange(const QvxVirtualDeviceEventMessage* message,
                                            QvxVideoFormat& format, QvxResolution& size, QvxFrameRate& rate);

    const QvxVirtualDeviceEvent mEvent;

protected:
    explicit QvxVirtualDeviceEventMessage(QvxVirtualDeviceEvent event) : mEvent(event) {}
};

} // namespace QVXSDK::VirtualDevice
