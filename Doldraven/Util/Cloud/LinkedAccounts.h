// The streaming accounts that are linked to stream targets: links them, renews their tokens and fetches their
// stream addresses. Private to CorvellCloud.
#pragma once
#include "Doldraven/Util/Cloud/AccountLink.h"
#include <memory>

// How the service calls a platform.
struct PlatformNames {
    QString requestType;
    QString provider;
};
PlatformNames platformNames(CDN_TYPE platform);

// Ids arrive as text or as numbers.
QString textOf(const QJsonValue& value);

class LinkedAccounts : public QObject {
public:
    using Done = std::function<void(const CloudResult&)>;

    LinkedAccounts(const CloudApi& api, QObject* parent) : QObject(parent), m_api(api) {}

    // Replaces a link that is under way, whose callback is then dropped.
    void link(CDN_TYPE platform, const QString& targetId, QObject* context, const Done& done);
    // Returns false if there is none.
    bool endLink() { return std::exchange(m_link, nullptr) != nullptr; }

    // Of an account that is being linked, and of one that is linked to a target.
    void readFacebookPages(QObject* context, const QString& token, const QString& accountId,
                           const Done& done);
    void readFacebookPages(const QString& targetId, const Done& done);
    const QList<FbPageInfo>& facebookPages() const { return m_pages; }

    using AddressDone = std::function<void(const StreamAddress&)>;
    void fetchAddress(const StreamAddressRequest& request, const AddressDone& done);
    void fetchSoopAddress(const StreamAddressRequest& request, const AddressDone& done);
    // PlatformLinked if the target has a new token, LinkExpired if the service refused to renew the old one.
    void renewToken(const QString& targetId, const Done& done);

private:
    // Receives an empty reply with the reason if the account cannot be used.
    using Handler = std::function<void(const QJsonObject& reply, const CloudResult& failure)>;

    // Sends a request with the token of a target. A token that has run out is renewed once.
    void sendFor(const QString& targetId, CloudApi::Request request, const Handler& handler,
                 bool mayRenew = true);
    CloudResult storePages(const QJsonObject& reply, const CloudResult& failure);

    const CloudApi& m_api;
    std::unique_ptr<AccountLink> m_link;
    QList<FbPageInfo> m_pages;
    // Callers that wait for the renewal of a target. A second request would present a token that is used up.
    QMap<QString, QList<Done>> m_renewals;
};
