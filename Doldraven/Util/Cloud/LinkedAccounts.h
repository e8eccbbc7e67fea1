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

    void readFacebookPages(QObject* context, const QString& token, const QString& accountId,
                           const Done& done);
    const QList<FbPageInfo>& facebookPages() const { return m_pages; }

    void fetchAddress(bool fromSoop, const StreamAddressRequest& request,
                      const std::function<void(const StreamAddress&)>& done);
    void renewToken(const QString& targetId, const std::function<void(bool)>& done);

private:
    const CloudApi& m_api;
    std::unique_ptr<AccountLink> m_link;
    QList<FbPageInfo> m_pages;
    // Callers that wait for the renewal of a target. A second request would present a token that is used up.
    QMap<QString, QList<std::function<void(bool)>>> m_renewals;
};
