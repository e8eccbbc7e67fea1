// Calls to one camera on a thread of its own, because a device can take seconds to answer.
//
//     CameraLink<CameraSettings> camera(deviceId, device);       creates a CameraSettings for that thread
//     camera.post([](CameraSettings& settings) { … });
//     camera.ask([](CameraSettings& settings) { return … },      on the camera's thread,
//                [this](const CameraRanges& ranges) { … });      then on the GUI thread
//
// All links to one camera share its thread, so the camera gets one request at a time. Destroying a link does
// not wait: calls that were posted still reach the camera, and then the object is destroyed on that thread.
// Answers that have not arrived by then are dropped.
#pragma once
#include "platform/api.h"
#include "platform/tasks/queue.h"
#include <QCoreApplication>
#include <QObject>
#include <QPointer>

class VC_API CameraThread {
public:
    explicit CameraThread(const QString& deviceId);
    ~CameraThread();
    Q_DISABLE_COPY_MOVE(CameraThread)

    // A call with a topic replaces one of this object that has the same topic and still waits.
    void post(std::function<void()> call, std::optional<int> topic);

private:
    const std::shared_ptr<vc::tasks::Queue> m_queue;
    const vc::tasks::Queue::Group m_group;
};

template <class Device>
class CameraLink {
public:
    template <class... Arguments>
    explicit CameraLink(const QString& deviceId, Arguments&&... arguments)
        : m_thread(deviceId), m_device(std::make_shared<Device>(std::forward<Arguments>(arguments)...))
    {
    }
    ~CameraLink()
    {
        m_thread.post([device = std::move(m_device)] {}, {});
    }

    void post(std::function<void(Device&)> call, std::optional<int> topic = {})
    {
        m_thread.post([device = m_device, call = std::move(call)] { call(*device); }, topic);
    }

    template <class Query, class Done>
    void ask(Query query, Done done, std::optional<int> topic = {})
    {
        post(
            [query = std::move(query), done = std::move(done), link = QPointer(&m_receiver)](Device& device) {
                QMetaObject::invokeMethod(
                    QCoreApplication::instance(),
                    [done, link, answer = query(device)] {
                        if (link) done(answer);
                    },
                    Qt::QueuedConnection);
            },
            topic);
    }

private:
    CameraThread m_thread;
    std::shared_ptr<Device> m_device;
    QObject m_receiver;
};
