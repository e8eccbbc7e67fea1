// Sends one HTTP request for Qt code: platform/fetch on a worker thread, with signals on the object's own
// thread.
//
//   auto* request = new WebRequest({.url = address, .file = target}, this);
//   connect(request, &WebRequest::finished, this, [](const vc::fetch::Result& result) { … });
//
// It starts at once, emits finished() exactly once and then deletes itself; hold it in a QPointer. After
// cancel(), or when it is destroyed with its parent, no signal follows.
#pragma once
#include "platform/fetch/fetch.h"
#include <QObject>
#include <thread>

class VC_API WebRequest : public QObject {
    Q_OBJECT
public:
    WebRequest(vc::fetch::Request request, QObject* parent);

    // Returns once the transfer has ended and its partial file is gone.
    void cancel();

    // Explains a failure to the user, in one sentence.
    static QString describe(const vc::fetch::Result& result);

signals:
    void progress(const vc::fetch::Progress& progress);
    void finished(const vc::fetch::Result& result);

private:
    void post(std::function<void()> notify);

    bool m_cancelled = false;
    std::jthread m_worker;
};
