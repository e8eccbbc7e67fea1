// The requests that the cloud services know, as one table, and how they are sent. Private to CorvellCloud.
#pragma once
#include "Doldraven/Util/Cloud/CloudTypes.h"
#include <QJsonObject>
#include <QMap>
#include <chrono>
#include <optional>

class CloudApi : public QObject {
public:
    // While the user signs in with the browser, the service is asked at this interval, for this long.
    static constexpr std::chrono::seconds browserCheckInterval{3};
    static constexpr std::chrono::minutes browserTimeout{10};

    enum class Query {
        Login,
        RenewLogin,
        Logout,
        Register,
        Profile,
        CheckBrowserLogin,
        RequestId,
        CheckRequestId,
        PlatformAccounts,
        FacebookPages,
        SoopToken,
        RenewPlatformToken,
        StreamAddress,
        SoopStreamAddress,
    };

    struct Request {
        Query query;
        // Only those that the table names for the query are sent. The client's id and secret are added.
        QMap<QString, QString> fields = {};
        QString token = {};
        QString pathArgument = {};
    };

    struct Reply {
        int status = 0; // 0 without a response
        int error = 0;  // a QNetworkReply::NetworkError
        QJsonObject body;
        bool sent = true;

        CloudResult failure() const;
    };

    using QObject::QObject;

    // Calls `handler` from the event loop. Destroying `owner` cancels the request.
    void send(QObject* owner, const Request& request, std::function<void(const Reply&)> handler) const;

    // Open pages in the browser. They return NotSetUp or NoBrowser if that fails.
    std::optional<CloudResult> openLoginPage(const QString& requestId, const QString& requestType) const;
    std::optional<CloudResult> openAuthorizePage(const QString& requestId, const QString& requestType) const;

    // Sends all account requests to the service for China, whatever the user's language.
    void setChinaAccount(bool china) { m_chinaAccount = china; }

private:
    enum class Server { Account, Platform, Soop };
    struct Endpoint;
    struct Service;

    static const Endpoint& endpoint(Query query);
    Service service(Server server) const;

    bool m_chinaAccount = false;
};
