#include "Doldraven/Util/Cloud/CloudApi.h"

#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include "ui/AutoLogger.h"
#include "ui/Desktop.h"
#include "ui/Endpoints.h"
#include "ui/SettingsGroup.h"
#include "ui/WebRequest.h"
#include <QJsonDocument>
#include <QNetworkReply>
#include <QUrl>

namespace {

constexpr std::chrono::seconds REPLY_TIMEOUT(10);

// Whoever tests the services sets this by hand.
bool usesTestServer()
{
    return !SettingsGroup({}, "ServerInfo").get("API_SERVER", "").isEmpty();
}

int networkError(const vc::fetch::Result& result)
{
    using vc::fetch::Error;
    switch (result.error) {
    case Error::None:
        return QNetworkReply::NoError;
    case Error::Unreachable:
        return QNetworkReply::HostNotFoundError;
    case Error::Tls:
        return QNetworkReply::SslHandshakeFailedError;
    case Error::Timeout:
        return QNetworkReply::TimeoutError;
    case Error::Interrupted:
        return QNetworkReply::RemoteHostClosedError;
    case Error::Status:
        break;
    default:
        return QNetworkReply::ProtocolFailure;
    }
    static const QMap<int, int> errors = {{400, QNetworkReply::ProtocolInvalidOperationError},
                                          {401, QNetworkReply::AuthenticationRequiredError},
                                          {403, QNetworkReply::ContentAccessDenied},
                                          {404, QNetworkReply::ContentNotFoundError},
                                          {500, QNetworkReply::InternalServerError},
                                          {503, QNetworkReply::ServiceUnavailableError}};
    return errors.value(result.status, result.status < 400   ? QNetworkReply::ProtocolFailure
                                       : result.status < 500 ? QNetworkReply::UnknownContentError
                                                             : QNetworkReply::UnknownServerError);
}

CloudApi::Reply parseReply(const vc::fetch::Result& result)
{
    const auto json = QJsonDocument::fromJson(QByteArray::fromStdString(result.body));
    CloudApi::Reply reply{result.status, networkError(result), json.object()};
    // For example the login page of a hotel's network.
    if (result.ok() && !json.isObject()) reply.error = QNetworkReply::ProtocolFailure;
    return reply;
}

std::optional<CloudResult> openPage(const QString& address, const std::string& query)
{
    if (Desktop::openAddress(address + '?' + QString::fromStdString(query))) return {};
    return CloudResult{CloudResult::NoBrowser};
}

} // namespace

struct CloudApi::Endpoint {
    enum Method { Get, Post };

    Query query;
    Server server;
    Method method;
    const char* path;
    QStringList fields = {};
};

struct CloudApi::Service {
    QString address;
    QString clientId;
    QString clientSecret;

    bool isSetUp() const { return !address.isEmpty() && !clientId.isEmpty(); }
    QString url(const QString& path) const
    {
        return (address.endsWith('/') ? address : address + '/') + path;
    }
};

const CloudApi::Endpoint& CloudApi::endpoint(Query query)
{
    using enum Query;
    using enum Server;
    using enum Endpoint::Method;
    static const QList<Endpoint> endpoints = {
        {Login, Account, Post, "api/v2/qvx/login/", {"client_id", "client_secret", "email", "password"}},
        {RenewLogin,
         Account,
         Post,
         "api/v2/qvx/token/refresh/",
         {"client_id", "client_secret", "refresh_token"}},
        {Logout, Account, Post, "api/v2/qvx/logout/", {"access_token"}},
        {Register,
         Account,
         Post,
         "api/v2/qvx/register/",
         {"client_id", "client_secret", "email", "password", "name", "country", "birthday"}},
        {Profile, Account, Get, "api/v2/qvx/user-profile/"},
        {CheckBrowserLogin,
         Account,
         Get,
         "api/v2/qvxweb/oauth/token/",
         {"request_id", "request_type", "client_id", "client_secret", "chktime"}},
        {RequestId, Platform, Post, "api/v2/qvx/authentication/request/id/", {"client_id", "client_secret"}},
        {CheckRequestId, Platform, Get, "api/v2/qvx/authentication/request/id/check/%1/"},
        {PlatformAccounts, Platform, Get, "api/v2/qvx/platform/accounts/"},
        {FacebookPages, Platform, Get, "api/v2/qvx/pages/%1/"},
        {SoopToken, Platform, Post, "api/v2/qvx/platform/token/", {"account_id"}},
        {RenewPlatformToken,
         Platform,
         Post,
         "api/v2/qvx/token/refresh/",
         {"refresh_token", "client_id", "client_secret"}},
        {StreamAddress,
         Platform,
         Post,
         "api/v2/qvx/streams/key/",
         {"account_id", "resolution", "frame_rate", "title", "description", "page_id", "privacy"}},
        {SoopStreamAddress, Soop, Post, "broad/rtmp", {"access_token", "platform_type"}},
    };
    return *std::ranges::find(endpoints, query, &Endpoint::query);
}

CloudApi::Service CloudApi::service(Server server) const
{
    const auto value = [](const QString& key) { return Endpoints::value("Cloud/" + key); };
    const bool test = usesTestServer();
    const bool china = server == Server::Account && !test &&
                       (m_chinaAccount || !CorvellCloud::getIsCurrentSetToGlobalServer());
    const QString region = china ? "China" : "Global";
    const QString addressOwner = server == Server::Soop ? "Soop" : test ? "Test" : region;
    return {value(addressOwner + "Address"), value(region + "ClientId"), value(region + "ClientSecret")};
}

CloudResult CloudApi::Reply::failure() const
{
    return {sent ? CloudResult::ServerError : CloudResult::NotSetUp, error};
}

void CloudApi::send(QObject* owner, const Request& request, std::function<void(const Reply&)> handler) const
{
    const Endpoint& target = endpoint(request.query);
    const Service to = service(target.server);
    if (!to.isSetUp()) {
        QMetaObject::invokeMethod(
            owner, [handler] { handler({.sent = false}); }, Qt::QueuedConnection);
        return;
    }

    QMap<QString, QString> values = request.fields;
    values["client_id"] = to.clientId;
    values["client_secret"] = to.clientSecret;
    std::vector<vc::fetch::Field> fields;
    for (const QString& name : target.fields)
        if (values.contains(name)) fields.emplace_back(name.toStdString(), values[name].toStdString());

    QString path = target.path;
    if (!request.pathArgument.isNull()) path = path.arg(QUrl::toPercentEncoding(request.pathArgument));
    vc::fetch::Request web{.url = to.url(path).toStdString(), .totalTimeout = REPLY_TIMEOUT};
    if (target.method == Endpoint::Post) {
        web.headers.push_back(vc::fetch::formType);
        web.body = vc::fetch::form(fields);
    } else if (!fields.empty()) {
        web.url += '?' + vc::fetch::form(fields);
    }
    if (!request.token.isEmpty())
        web.headers.emplace_back("Authorization", "Bearer " + request.token.toStdString());

    connect(new WebRequest(std::move(web), owner), &WebRequest::finished, owner,
            [handler, path = target.path](const vc::fetch::Result& result) {
                const Reply reply = parseReply(result);
                // The body may repeat the request, with its passwords and tokens.
                if (reply.error)
                    UI_LOG(Warning) << "Cloud request" << path << "failed: HTTP status" << reply.status
                                    << "error" << reply.error;
                handler(reply);
            });
}

std::optional<CloudResult> CloudApi::openLoginPage(const QString& requestId, const QString& requestType) const
{
    const Service account = service(Server::Account);
    const QString region = CorvellCloud::getIsCurrentSetToGlobalServer() ? "Global" : "China";
    const QString page = Endpoints::value("Cloud/" + region + (usesTestServer() ? "Test" : "") + "LoginPage");
    if (!account.isSetUp() || page.isEmpty()) return CloudResult{CloudResult::NotSetUp};
    QString host = account.address;
    if (host.endsWith('/')) host.chop(1);
    // The page signs in on behalf of this program, so it expects the client's secret.
    const std::string query = vc::fetch::form({{"auto_login", "1"},
                                               {"auto_logout", "1"},
                                               {"request_host", host.toStdString()},
                                               {"request_id", requestId.toStdString()},
                                               {"request_type", requestType.toStdString()},
                                               {"client_id", account.clientId.toStdString()},
                                               {"client_secret", account.clientSecret.toStdString()}});
    return openPage(page, query);
}

std::optional<CloudResult> CloudApi::openAuthorizePage(const QString& requestId,
                                                       const QString& requestType) const
{
    const Service platform = service(Server::Platform);
    const std::string query = vc::fetch::form({{"client_id", platform.clientId.toStdString()},
                                               {"request_type", requestType.toStdString()},
                                               {"request_id", requestId.toStdString()}});
    return openPage(platform.url("api/v2/qvx/authorize"), query);
}
