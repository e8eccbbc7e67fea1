// One attempt to link an account of a streaming platform to a stream target. Destroying it ends the attempt.
// Private to CorvellCloud.
//
// The target is written only once everything is known, so an attempt that fails leaves nothing behind.
#pragma once
#include "Doldraven/Util/Cloud/CloudApi.h"
#include <QDeadlineTimer>

class LinkedAccounts;

class AccountLink : public QObject {
public:
    using Done = std::function<void(const CloudResult&)>;

    // When `context` is gone, the attempt ends at the next reply.
    AccountLink(const CloudApi& api, LinkedAccounts& accounts, CDN_TYPE platform, const QString& targetId,
                QObject* context, Done done);

private:
    using Handler = void (AccountLink::*)(const CloudApi::Reply&);

    void send(const CloudApi::Request& request, Handler handler);
    void onRequestId(const CloudApi::Reply& reply);
    void checkRequestId();
    void onRequestIdChecked(const CloudApi::Reply& reply);
    void onPlatformAccounts(const CloudApi::Reply& reply);
    void onSoopToken(const CloudApi::Reply& reply);
    void store();

    const CloudApi& m_api;
    LinkedAccounts& m_accounts;
    const CDN_TYPE m_platform;
    const QString m_targetId;
    const QPointer<QObject> m_context;
    const Done m_done;
    const QDeadlineTimer m_deadline;
    QString m_requestId;
    // What the replies have told so far.
    QJsonObject m_tokens;
    QJsonObject m_account;
    QJsonObject m_soopTokens;
};
