#include "Doldraven/Util/Analytics/SendingFunction.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/fetch/fetch.h"
#include "ui/AutoLogger.h"
#include "ui/Endpoints.h"
#include <QHostAddress>

using namespace std::chrono_literals;

namespace {
constexpr int longestQueue = 500; // The events of a start with many scenes must fit.
constexpr auto requestTimeout = 30s;
} // namespace

bool SendingFunction::setIdAndApi(const QString& measurementId, const QString& apiSecret)
{
    const std::string address = Endpoints::value("Analytics/Address").toStdString();
    const bool complete = !address.empty() && !measurementId.isEmpty() && !apiSecret.isEmpty();
    const std::lock_guard lock(m_mutex);
    m_url = complete ? address + '?' +
                           vc::fetch::form({{"measurement_id", measurementId.toStdString()},
                                            {"api_secret", apiSecret.toStdString()}})
                     : "";
    return complete;
}

void SendingFunction::sendData(const QByteArray& body)
{
    const std::lock_guard lock(m_mutex);
    if (m_url.empty()) return;
    post([this, url = m_url, text = body.toStdString()] {
        (void)vc::fetch::perform({.url = url,
                                  .headers = {{"Content-Type", "application/json"}},
                                  .body = text,
                                  .totalTimeout = requestTimeout},
                                 m_stop.get_token());
    });
}

void SendingFunction::findPublicIp(std::function<void(const QString&)> found)
{
    post([this, found = std::move(found)] {
        const std::string service = Endpoints::value("Analytics/PublicAddressEcho").toStdString();
        if (service.empty()) return;
        const auto reply =
            vc::fetch::perform({.url = service, .totalTimeout = requestTimeout}, m_stop.get_token());
        if (!reply.ok()) {
            UI_LOG(Warning) << "No public address:" << reply.message.c_str();
            return;
        }
        // The sign-in page of a hotel's network is no address.
        const QString address = QString::fromStdString(reply.body).trimmed();
        if (!QHostAddress(address).isNull()) found(address);
    });
}

void SendingFunction::stop()
{
    m_stop.request_stop();
    m_worker.stop();
}

void SendingFunction::post(std::function<void()> request)
{
    if (m_waiting >= longestQueue) return;
    ++m_waiting;
    m_worker.post([this, request = std::move(request)] {
        --m_waiting;
        if (GlobalSettingController::getInstance()->getAgreeGa()) request();
    });
}
