#include "ui/WebRequest.h"
#include "ui/Texts.h"
#include <QPointer>

using namespace vc::fetch;

WebRequest::WebRequest(Request request, QObject* parent) : QObject(parent)
{
    m_worker = std::jthread([this, request = std::move(request)](std::stop_token stop) {
        Result result = perform(request, stop,
                                [this](const Progress& now) { post([this, now] { emit progress(now); }); });
        post([this, result = std::move(result)] {
            // A receiver may destroy the parent.
            const QPointer<WebRequest> self(this);
            emit finished(result);
            if (self) deleteLater();
        });
    });
}

void WebRequest::cancel()
{
    m_cancelled = true;
    m_worker = {};
    deleteLater();
}

void WebRequest::post(std::function<void()> notify)
{
    const auto deliver = [this, notify = std::move(notify)] {
        if (!m_cancelled) notify();
    };
    QMetaObject::invokeMethod(this, deliver, Qt::QueuedConnection);
}

QString WebRequest::describe(const Result& result)
{
    switch (result.error) {
    case Error::None:
    case Error::Cancelled:
        break;
    case Error::BadRequest:
    case Error::Redirect:
        return uiText("LAB_WEB_BAD_ADDRESS");
    case Error::Unreachable:
        return uiText("LAB_WEB_UNREACHABLE");
    case Error::Tls:
        return uiText("LAB_WEB_INSECURE");
    case Error::Timeout:
        return uiText("LAB_WEB_TIMEOUT");
    case Error::Interrupted:
        return uiText("LAB_WEB_INTERRUPTED");
    case Error::Status:
        return uiText("LAB_WEB_STATUS").arg(result.status);
    case Error::TooLarge:
        return uiText("LAB_WEB_BAD_REPLY");
    case Error::File:
        return uiText("LAB_WEB_CANNOT_SAVE").arg(QString::fromStdString(result.message));
    }
    return {};
}
