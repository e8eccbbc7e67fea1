// Posts usage events to the collection service that "endpoints.ini" names, one after the other.
//
//   sender.setIdAndApi(measurementId, apiSecret);
//   sender.sendData(body);
//
// Thread-safe, and nothing blocks but stop(). Failures are neither logged nor repeated. An event is dropped
// if the user withdraws the consent before it is sent, or if too many are waiting because the network is
// down.
#pragma once
#include "platform/tasks/queue.h"
#include <QString>
#include <atomic>
#include <functional>
#include <mutex>
#include <stop_token>

class SendingFunction {
public:
    // Returns false if nothing can be sent, because one of the values or the service's address is empty.
    bool setIdAndApi(const QString& measurementId, const QString& apiSecret);
    void sendData(const QByteArray& body);
    // Asks the echo service for this network's public address. `found` runs on the worker thread, and only if
    // there is one. Like the events, this needs the user's consent.
    void findPublicIp(std::function<void(const QString&)> found);

    // Cancels what is under way. Nothing is sent afterwards.
    void stop();

private:
    void post(std::function<void()> request);

    std::mutex m_mutex;
    std::string m_url;
    std::atomic<int> m_waiting = 0;
    std::stop_source m_stop;
    vc::tasks::Queue m_worker;
};
